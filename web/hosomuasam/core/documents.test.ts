/*
 * Checks what a package turns into: its set of documents, their printed values, the payment
 * request, the requirements, the marks of downloads and the replacement of wording. The packages
 * are plain objects made by `goi` and `line`, so each test states just the fields it is about.
 * Expected sums are small enough to work out by hand, as the lines carry no VAT.
 */
import { expect, test } from 'vitest'
import type { ProcurementPackage, GoodsLine } from '#records/procurement'
import { canCuNghiemThu, duLieuVanBan } from './document-data'
import { dongGiayThanhToan } from './payment-request'
import { boVanBan, APPOINTMENT_DOCUMENTS, vanBanCuaGoi } from './document-sets'
import { dauVanBan } from './fingerprint'
import { goiMoi } from './package'
import { luaChonNhaThau, ycKyThuat } from './requirements'
import { withoutSigners, gopThayChu, thayChuXml, xepSuaDoi } from './wording'

/**
 * No contract price, and quotations whose second and third columns tie at 90: tests on the lowest
 * price rely on both.
 */
const line = (more: Partial<GoodsLine> = {}): GoodsLine => ({
  ten: 'Bàn',
  dvt: 'cái',
  sl: 1,
  g: [100, 90, 90],
  dg: '',
  vat: 0,
  ...more,
})
/**
 * The overrides are laid on flat: a nested part such as `hd` replaces the whole default and must
 * be complete.
 */
const goi = (more: Partial<ProcurementPackage> = {}): ProcurementPackage => ({
  ...goiMoi(undefined, 'u', '2026-10-01'),
  ten_goi: 'mua bàn',
  ...more,
})
const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`
/**
 * The w:tab in here defines a tab stop and is no tab in the text; it must survive a replacement.
 */
const paragraph = (...runs: string[]) =>
  `<w:p w:id="1"><w:pPr><w:tabs><w:tab w:val="left"/></w:tabs></w:pPr>${runs.join('')}</w:p>`

test('wording is replaced across runs, never across a tab or a line break', () => {
  // In the first case the new text goes, escaped, into the run where the match begins; the middle
  // run is emptied and the last keeps its rest. A no-break space equals a space on either side. Of
  // 25 matches 20 are replaced, and the inserted "abab" is not searched again.
  const cases: [body: string, cu: string, moi: string, text: string[], count: number][] = [
    [paragraph(run('Giá gói '), run('thầu'), run(' là 5')), 'gói thầu là', 'hàng &', ['Giá hàng &amp;', '', ' 5'], 1],
    [paragraph(run('gói'), '<w:r><w:tab/></w:r>', run('thầu gói thầu')), 'gói thầu', 'lô', ['gói', 'thầu lô'], 1],
    [paragraph(run('gói\u00A0thầu')), 'gói thầu', '', [''], 1],
    [paragraph(run('gói thầu')), 'gói\u00A0thầu', 'lô', ['lô'], 1],
    [paragraph(run('ab '.repeat(25))), 'ab', 'abab', ['abab '.repeat(20) + 'ab '.repeat(5)], 20],
    [`<w:p/>${paragraph(run('khác'))}`, 'gói', 'x', ['khác'], 0],
  ]
  for (const [body, cu, moi, text, count] of cases) {
    const { xml, dem } = thayChuXml(body, [{ cu, moi }])
    expect([...xml.matchAll(/<w:t(?:\s[^>]*)?>([^<]*)/g)].map(([, found]) => found)).toEqual(text)
    expect(dem).toEqual([count])
    expect(xml).toContain('<w:tab w:val="left"/>')
  }
})

test("a signed copy's other wording goes into fields, into all documents, or before somebody's eyes", () => {
  const text = 'Thanh toán 100 VNĐ trong 15 ngày, lắp tại kho A, bảo hành tại chỗ, số 7'
  const ways = (cu: string, moi: string) =>
    xepSuaDoi([{ cu, moi }], {
      chuTruoc: text,
      chuSau: text.replace('số 7', 'số 8'),
      oChu: [{ path: 'dia_diem', gt: 'kho A và kho A' }],
    }).map(({ cach }) => cach)[0]
  // Pairs with no old text, or differing in spaces alone, are dropped. The search minds capitals,
  // so "Bảo hành" is not found. A change of an accent or of a number is left to somebody's eyes,
  // while "kho A" is found in a field.
  expect(
    [
      ['', 'x'],
      ['kho  A', 'kho A'],
      ['không có', 'x'],
      ['số 7', 'số 8'],
      ['Bảo hành tại chỗ', 'bảo hành'],
      ['bảo hành tại chỗ', 'bảo hánh tại chỗ'],
      ['trong 15 ngày', 'trong 20 ngày'],
      ['kho A', 'kho B'],
      ['VNĐ', 'đồng'],
      ['bảo hành tại chỗ', 'bảo hành tại xưởng'],
    ].map(([old, next]) => ways(old!, next!)),
  ).toEqual([undefined, undefined, 'khong_thay', 'da_khop', 'khong_thay', 'xem', 'xem', 'o', 'xem', 'khuon'])
  const rule = (cu: string, moi: string) => ({ cu, moi, khuon: '', luc: '' })
  // The newer rule for "a" replaces the older one and goes to the end.
  expect(gopThayChu([rule('a', '1'), rule('b', '2')], [rule('a', '3')]).map(({ moi }) => moi)).toEqual(['2', '3'])
})

test('who stood in for the head signs one document, not all that come later', () => {
  const pairs = [
    { cu: 'Phan Quốc Trị', moi: 'Lý Thị Thanh Tâm' },
    { cu: 'TỔNG GIÁM ĐỐC', moi: 'KT. TỔNG GIÁM ĐỐC' },
    { cu: 'TỔNG GIÁM ĐỐC', moi: 'PHÓ TỔNG GIÁM ĐỐC' },
    { cu: 'trình Tổng Giám đốc', moi: 'trình Ban Giám đốc' },
  ]
  const signers = [{ ten: 'Lý Thị Thanh Tâm', chuc_danh: 'Phó Tổng Giám đốc' }, { ten: 'Phan Quốc Trị' }]
  expect(withoutSigners(pairs, signers)).toEqual([pairs[3]])
})

test('the set follows the form, the appendix and the advance', () => {
  const once = { ...goi().hd, dot: [{ pct: 100, dk: '' }] }
  const pl = { co: true, tg: 30, lydo: '' }
  // The full tender set has 14 papers. A single instalment of 100% leaves out the advance request
  // and a missing appendix one more, hence 12; the appointment set has 15.
  const counts = [goi({ hd: once }), goi({ pl }), goi({ hinh_thuc: 'chi_dinh', pl }), goi({ hinh_thuc: 'duoi_50' })]
  expect(counts.map((one) => vanBanCuaGoi(one).length)).toEqual([12, 14, 15, 1])
})

test('the acceptance names every dated paper of a direct appointment', () => {
  const ngay = Object.fromEntries(APPOINTMENT_DOCUMENTS.map(({ dayCode: code }) => [code ?? '', '2026-10-05']))
  const direct = goi({ hinh_thuc: 'chi_dinh', ngay, so: { hd: ' 12 ' }, pl: { co: true, tg: 30, lydo: '' } })
  const sentences = canCuNghiemThu(direct, duLieuVanBan(direct))
  expect(sentences).toHaveLength(7)
  expect(sentences[2]).toBe(
    'Quyết định số ……/QĐ-CSDV, ngày 05/10/2026 về việc phê duyệt dự toán và kế hoạch lựa chọn nhà thầu, gói thầu “mua bàn”.',
  )
  expect(sentences[5]).toContain('số 12/HĐ-CSDV')
  // `direct` holds this same object, so its appendix loses the day, too; `co` stays true and the
  // sentence still goes.
  delete ngay.pl
  expect(canCuNghiemThu(direct, duLieuVanBan(direct))).toHaveLength(6)
})

test('printed values of direct appointments', () => {
  const data = (more: Partial<ProcurementPackage>) => duLieuVanBan(goi({ hinh_thuc: 'chi_dinh', ...more }))
  const plan = (so: string) => data({ kh_ms: { so, ngay: '', nam: '' } }).kh_ms_so
  expect(['858 / qđ-csdv', '858', ''].map(plan)).toEqual(['858', '858', '……'])
  // An emptied cell stays empty, whereas null counts as never written.
  expect([
    data({}).kl_tg_tc,
    data({ khlcnt: { tg_tc: '' } }).kl_tg_tc,
    data({ khlcnt: { tg_tc: null } }).kl_tg_tc,
  ]).toEqual(['30 ngày', '', '30 ngày'])
  const quoted = data({ bao_gia: [{ ten: 'CÔNG TY TNHH AN PHÁT' }, { ten: ' ' }, { ten: 'Cty Bình MINH' }] })
  expect([quoted.so_bg, quoted.bg_ds, data({}).so_bg]).toEqual(['02', 'Công ty TNHH An Phát, Cty Bình MINH', '03'])
  expect(data({ ps_lydo: 'máy hỏng;. ' }).ps_lydo).toBe('Máy hỏng.')
})

test('prices that are not known yet leave room to write: no contract is over 0 dong or a part of the goods', () => {
  const data = duLieuVanBan(goi({ items: [line({ dg: 80, g: ['', '', ''] }), line({ g: ['', '', ''] })] }))
  expect([data.hd_gia, data.dt_tc, data.Dt_chu, data.Hd_chu]).toEqual(['……', '……', '……', undefined])
  expect(data.dot[0]!.cau).toContain('số tiền …… VNĐ (bằng chữ: ……)')
  // The second column has a price but no entry in bao_gia, and still gets a row; the third has
  // neither and gets none.
  const unnamed = duLieuVanBan(goi({ items: [line({ g: [80, 70, ''] })], bao_gia: [{ ten: ' ' }] }))
  expect(unnamed.bao_gia.map(({ ten, ghi_chu }) => [ten, ghi_chu])).toEqual([
    ['……', ''],
    ['……', 'Giá thấp nhất'],
  ])
})

test('the payment request: advance, its deduction, and the short path', () => {
  const items = [line({ sl: 1000, dg: 100_000 })]
  const { tamUng, thanhToan } = dongGiayThanhToan(goi({ items }))
  expect([tamUng!.total, thanhToan.lines.map(({ amount }) => amount), thanhToan.total, thanhToan.inWords]).toEqual([
    50_000_000,
    [100_000_000, -50_000_000],
    50_000_000,
    'Năm mươi triệu đồng.',
  ])
  // 186 is 2 × 93, the rounded mean of 100, 90 and 90: the typed 80 does not count while the other
  // line has no contract price. With it the sum would be 173.
  const short = dongGiayThanhToan(goi({ hinh_thuc: 'duoi_50', items: [line({ dg: 80 }), line()] }))
  expect([short.tamUng, short.thanhToan.total]).toEqual([null, 186])
})

test('requirements come from the best quotation that has them', () => {
  // The second column is the first of the two cheapest. It has no text for the first item, so "c"
  // comes from the equally cheap third column, not "a" from the dearest.
  const items = [line({ kt: ['a', '', 'c'] }), line({ yc: 'own' }), line({ kt: ['', ' ', ''] })]
  const one = goi({ items, bao_gia: [{ ten: 'A' }, { ten: 'B' }, { ten: 'C' }] })
  expect(luaChonNhaThau(one).map(({ price, isLowest }) => [price, isLowest])).toEqual([
    [300, false],
    [270, true],
    [270, true],
  ])
  expect(ycKyThuat(one)).toEqual({ bestColumn: 1, texts: ['c', 'own', ''], sourceColumns: [2, null, null] })
})

test('a download is out of date when its own data change, not by later documents', () => {
  const before = goi({ ngay: { dn: '2026-10-01' }, items: [line()] })
  const set = boVanBan(before)
  const marks = (one: ProcurementPackage) => set.map((paper) => dauVanBan(one, paper, set))
  const [old, later, units, goods] = [
    before,
    { ...before, ngay: { hd: '2026-11-01', dn: '2026-10-01' } },
    { ...before, sd_ds: [{ ten: '', xh: 'Ông', cv: '', dv: '' }] }, // the screen's empty row
    { ...before, items: [line({ sl: 2 })] },
  ].map(marks)
  // The changed package also lists its days in another order, so neither a later day nor the order
  // of keys may alter the mark of the request. The last paper does depend on the contract's day.
  expect(later![0]).toBe(old![0])
  expect(later!.at(-1)).not.toBe(old!.at(-1))
  expect(units).toEqual(old)
  expect(goods!.some((mark, at) => mark === old![at])).toBe(false)
})
