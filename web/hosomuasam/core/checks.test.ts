/*
 * Runs the checks, the steps, the progress and the way from a finding to its field on packages
 * built in memory, all seen from one fixed day. Small builders overlay a new package or goods line
 * with what a case needs, and the results are compared by finding text, step number or field path.
 * The expected texts are the Vietnamese messages themselves, so rewording a message can break a
 * test here. Some tests change their package between two expectations, so the order of those lines
 * matters.
 */
import { expect, test } from 'vitest'
import type { ProcurementPackage, GoodsLine } from '#records/procurement'
import { kiemDinhKem, kiemNguoiKyHdkt, kiemTra } from './checks'
import { practiceDeadline, duLieuTapDuot } from './practice'
import { buocCuaLoi, oCuaLoi } from './findings'
import { withAllFields, goiMoi } from './package'
import { tienDoGoi } from './progress'
import { buocHienTai, cacBuoc } from './steps'

/**
 * Every count of days below starts from here: a deadline on 2026-10-23 is 3 days away, one on
 * 2026-10-19 is at -1.
 */
const now = '2026-10-20'
/**
 * Complete for the checks of goods, apart from its three equal quotation prices; the contractor's
 * price is blank.
 */
const line = (more: Partial<GoodsLine> = {}): GoodsLine => ({
  ten: 'Bàn',
  dvt: 'cái',
  sl: 1,
  g: [1_000_000, 1_000_000, 1_000_000],
  dg: '',
  yc: '- Gỗ',
  vat: 8,
  ...more,
})
/**
 * The overlay is shallow: a nested part such as tm or hd replaces the default as a whole. Hence
 * the tests spread the old part, or set one member afterwards.
 */
const goi = (more: Partial<ProcurementPackage> = {}): ProcurementPackage => ({
  ...goiMoi(undefined, 'u', now),
  ten_goi: 'mua bàn',
  ...more,
})
/**
 * The index is empty, so no other package can add a finding.
 */
const check = (one: ProcurementPackage) => kiemTra(one, { id: 'a', packageIndex: [], now })

test('progress: the state follows the nearest deadline, the acceptance and the payment', () => {
  const tm = (han: string) => ({ ngay: { dn: '2026-10-01', tm: '2026-10-02' }, tm: { han } })
  const signed = (days: Record<string, string>, more: Partial<ProcurementPackage> = {}) => ({ ngay: days, ...more })
  // Taken from a new package so that the "accepted" case can change the payment term and keep the
  // other contract fields.
  const { hd } = goi()
  // The border of "sap_han" lies between 3 and 4 days. A contract of 1 October is due on the 16th
  // with the default duration, and on the 31st once the appendix makes it 30 days. Acceptance on
  // 30 September with 15 days to pay ran out on 15 October, hence overdue. An acceptance dated
  // tomorrow does not count yet, so the contract's deadline stands at -4. Payment outweighs a
  // missed deadline.
  const cases: [string, Partial<ProcurementPackage>, object][] = [
    ['new', {}, { state: 'moi', lastDocument: '', nextDocument: 'Giấy đề nghị' }],
    [
      'letter',
      signed({ dn: now }),
      { state: 'dang_lam', lastDocument: 'Giấy đề nghị', nextDocument: 'Thư mời báo giá', doneCount: 0 },
    ],
    ['3 days', tm('2026-10-23'), { state: 'sap_han' }],
    ['4 days', tm('2026-10-24'), { state: 'dang_lam' }],
    ['yesterday', tm('2026-10-19'), { state: 'qua_han', nextDeadline: { daysLeft: -1 } }],
    ['estimate', { ...tm('2026-10-19'), ngay: { tm: '2026-10-02', ttdt: now } }, { state: 'dang_lam', deadlines: [] }],
    [
      'contract',
      signed({ hd: '2026-10-01' }),
      { nextDeadline: { name: 'Hạn giao hàng / thực hiện HĐ', day: '2026-10-16' } },
    ],
    [
      'appendix',
      signed({ hd: '2026-10-01' }, { pl: { co: true, tg: 30, lydo: '' } }),
      { nextDeadline: { name: 'Hạn thực hiện HĐ (đã gia hạn)', day: '2026-10-31', daysLeft: 11 } },
    ],
    [
      'accepted',
      signed({ nt: '2026-09-30' }, { hd: { ...hd, tt_han: 15 } }),
      { state: 'cho_tt', note: 'Nghiệm thu 30/09/2026 — chưa thanh toán (20 ngày) — QUÁ hạn thanh toán' },
    ],
    [
      'to be accepted',
      signed({ hd: '2026-10-01', nt: '2026-10-21' }),
      { state: 'qua_han', nextDeadline: { daysLeft: -4 }, note: '' },
    ],
    [
      'paid',
      { ...tm('2026-10-19'), thanh_toan: { xong: true, ngay: now } },
      { state: 'xong', note: 'Đã thanh toán 20/10/2026' },
    ],
  ]
  // Only the members named in a case are compared, but the empty list of deadlines must match
  // exactly.
  for (const [what, more, expected] of cases) expect(tienDoGoi(goi(more), now), what).toMatchObject(expected)
  // The advance request and the draft contract are no documents to count.
  expect(tienDoGoi(goi(), now).documentCount).toBe(11)
})

test('steps: under 50 million there are three, and only what is mandatory holds them back', () => {
  const short = goi({
    hinh_thuc: 'duoi_50',
    dia_diem: 'kho',
    items: [line({ dvt: '' })],
    ngay: { dn: now },
    chung_tu: { dn_duyet: true },
  })
  // The missing unit holds the package at step 1, although its request is dated and approved;
  // filling it in lets it move to step 2.
  expect([cacBuoc(short).length, buocHienTai(cacBuoc(short))]).toEqual([3, 1])
  short.items[0]!.dvt = 'cái'
  expect(buocHienTai(cacBuoc(short))).toBe(2)
  // The contractor belongs to step 3 on this short way, against step 4 on the longer one, and is
  // later because the package stands at 2.
  expect(check(short).filter(({ nhom }) => nhom === 'Nhà thầu')[0]).toMatchObject({ step: 3, isLater: true })

  const practice = { ...goi(), ...duLieuTapDuot(now) }
  practice.tm = { ...practice.tm, han: practiceDeadline(now) }
  const steps = cacBuoc(practice)
  expect([steps.length, buocHienTai(steps)]).toEqual([6, 2])
  expect(tienDoGoi(practice, now)).toMatchObject({ doneCount: 2 })
})

// withAllFields must run first: it fills the gaps from a new package, and the nameless line then
// comes out as an ordinary finding.
test('an older package, in which parts of fields are missing, is checked like others', () => {
  const older = { ten_goi: 'mua bàn', items: [{ dvt: 'cái' }], hd: { tg: 10 } } as unknown as ProcurementPackage
  expect(check(withAllFields(older, goi())).map(({ noi }) => noi)).toContain('Mục 1: chưa có tên hàng.')
})

// Messages count from 1 and paths from 0, so "Mục 3" leads to items.2 and "Báo giá 2" to
// bao_gia.1. Step 0 stands for findings whose subject and text give no step.
test('findings lead to their step and to the field that mends them', () => {
  const cases: [nhom: string, noi: string, step: number, where: string][] = [
    ['Hàng hoá', 'Mục 3: chưa có đơn vị tính.', 1, 'hang items.2.dvt'],
    ['Hàng hoá', 'Mục 2: thuế suất VAT 7%', 2, 'hang items.1.vat'],
    ['Hàng hoá', 'Chưa có mặt hàng nào', 1, 'hang btnThemDong'],
    ['Nhà thầu', 'Nhà thầu chưa có số tài khoản', 4, 'hd ncc.tk'],
    ['Nhà thầu', 'chưa được đối chiếu', 4, 'hd btnDaDoiChieu'],
    ['Chứng cứ', 'Báo giá 2 (A) đã có giá', 2, 'hang bao_gia.1.ten'],
    ['Hình thức', 'Gói phát sinh ngoài kế hoạch chưa', 3, 'chung ps_lydo'],
    ['Ngày', 'BB thương thảo, hoàn thiện hợp đồng ghi ngày', 0, 'vb ngay.bbtt'],
    ['Ngày', 'Hạn nhận báo giá 1/1', 0, 'vb tm.han'],
    ['Số văn bản', 'QĐ phê duyệt kết quả trùng số', 0, 'vb so.qdkq'],
    ['Người ký', 'Chưa chọn', 0, 'chung '],
  ]
  // Path and button share one column of the table; "chung " with its trailing space means that the
  // finding has neither, just a tab.
  for (const [nhom, noi, step, where] of cases) {
    const { tab, path, buttonId } = oCuaLoi({ nhom, noi })
    expect([buocCuaLoi({ nhom, noi }), `${tab} ${path ?? buttonId ?? ''}`], noi).toEqual([step, where])
  }
})

test('a package is checked for what its documents would print', () => {
  const file = { ten: 'a', path: 'a', co: 1, kieu: '', luc: now, boi: 'u' }
  // A package with nothing to mend up to its present step. The three quotations have the same
  // price, which is why the duplicate-price finding is filtered out below.
  const good = goi({
    dia_diem: 'kho',
    items: [line()],
    bao_gia: ['A', 'B', 'C'].map((ten) => ({ ten })),
    tep_bg: [{ ...file, cot: ['0', '1', '2'] }],
    ngay: { dn: '2026-10-01', tm: '2026-10-02' },
  })
  good.tm.han = '2026-10-09'
  good.hinh_thuc = 'nho_le'
  const reached = (one: ProcurementPackage) => check(one).filter(({ isLater }) => !isLater).map(({ noi }) => noi) // prettier-ignore
  expect(reached(good).filter((text) => !text.includes('TRÙNG GIÁ'))).toEqual([])
  expect(check(good).some(({ isLater }) => isLater)).toBe(true)
  // Contractor findings must wait for their step: lacking files alone do not bring them up, a
  // dated contract does.
  const bank = (one: ProcurementPackage) =>
    reached(one).some((text) => text.includes('chưa có tên nhà thầu') || text.includes('nhà thầu'))
  expect([bank({ ...good, tep_bg: [] }), bank({ ...good, tep_bg: [], ngay: { ...good.ngay, hd: now } })]).toEqual([
    false,
    true,
  ])

  // The file covers columns 0 and nt, so the second and third quotations remain without one. The
  // first 13 characters are just the number and the firm.
  expect(kiemDinhKem({ ...good, tep_bg: [{ ...file, cot: ['0', 'nt'] }] }).map(({ noi }) => noi.slice(0, 13))).toEqual([
    'Báo giá 2 (B)',
    'Báo giá 3 (C)',
  ])
  const { tgd, ...others } = good.nguoi_ky
  // A name of one space must count as missing, just like an empty one.
  const nobody = {
    ...good,
    nguoi_ky: { ...others, tgd: { ...tgd, ten: ' ' }, tp_tckt: { ...others.tp_tckt, ten: '' } },
  }
  expect(kiemNguoiKyHdkt(nobody).map(({ noi }) => noi.split(' — ')[0])).toEqual([
    'Chưa chọn lãnh đạo phê duyệt',
    'Phòng tham gia ký 2 (TCKT) chưa có người ký',
  ])

  // Each value breaks one rule. The invitation of 2 October precedes the request of the 5th. At 8%
  // VAT the contractor's 2.000.000 becomes 2.160.000, above the estimate of 1.080.000. The
  // contract of 12 October allows 3 days, so acceptance on the 20th is after the 15th. Instalments
  // of 50 and 40 make 90%.
  const wrong = goi({
    items: [line({ dg: 2_000_000 })],
    ngay: { dn: '2026-10-05', tm: '2026-10-02', ttdt: '2026-10-12', qddt: '2026-10-12', hd: '2026-10-12', nt: now },
    so: { ttdt: '7/TTr-KHVT', qddt: '12', hd: '12' },
  })
  wrong.hd = { ...wrong.hd, tg: 3, dot: [{ pct: 50, dk: 'a' }, { pct: 40, dk: 'b' }] } // prettier-ignore
  const all = check(wrong).map(({ nhom, noi }) => `${nhom}: ${noi}`).join('\n') // prettier-ignore
  for (const found of [
    'Ngày: Thư mời báo giá ghi ngày 02/10/2026 — sớm nhất phải là 05/10/2026',
    'Ngày: Chưa ghi Hạn nhận báo giá',
    'Ngày: Biên bản nghiệm thu ngày 20/10/2026 sau hạn thực hiện 15/10/2026',
    'Tiền: Giá hợp đồng 2.160.000 đ vượt giá dự toán được duyệt 1.080.000 đ',
    'Thanh toán: Các đợt thanh toán cộng lại 90%',
    'Nhà thầu: Chưa có tên nhà thầu',
    'Số văn bản: Tờ trình phê duyệt dự toán: phần “/TTr…” được in sẵn sau số — chỉ ghi “7”',
  ])
    expect(all).toContain(found)
  expect(all).not.toContain('trùng số') // decisions and contracts count by themselves
})

test('a purchase of January that still cites the plan of the year before says so, others do not', () => {
  // The plan's own year is blank here, so the year comes from its date, 2026.
  const cited = (more: Partial<ProcurementPackage>) =>
    check(goi({ hinh_thuc: 'chi_dinh', kh_ms: { so: '1152', ngay: '2026-01-15', nam: '' }, ...more })).filter(
      ({ noi }) => noi.includes('kế hoạch mua sắm năm 2026'),
    )
  // Taking the list apart also proves that there is exactly one finding, and that it is a notice,
  // not an error.
  const [found, ...more] = cited({ ngay_tao: '2027-01-04' })
  expect([found?.muc, found && oCuaLoi(found).path, more]).toEqual(['luuy', 'kh_ms.so', []])
  // Begun in December, or decided in December for the new year.
  expect(cited({ ngay_tao: '2027-01-04', ngay: { dn: '2026-12-28' } })).toEqual([])
  // A stated year outweighs the date: decided on 2026-12-30 for 2027, the plan fits a purchase of
  // January 2027.
  expect(cited({ ngay_tao: '2027-01-04', kh_ms: { so: '7', ngay: '2026-12-30', nam: '2027' } })).toEqual([])
})
