/*
 * Exercises the life of a signed document: a raw answer is normalised into a reading, the reading
 * is stored as a signed copy in `da_ky`, and status, collation and the checks compare it with the
 * package. Differences can then be applied as corrections and undone, or condensed into lessons
 * across packages. Most cases build a new package with `pack`, look a document up with `vb` and
 * store its copy with `sign`; later steps mutate that same package, so the order of statements
 * within a test matters.
 */
import { describe, expect, test } from 'vitest'
import type { ProcurementPackage, LessonRecord, SignedCopy, SignedReading } from '#records/procurement'
import { kiemTra } from './checks'
import { chuanGio, cungNguoi, type Difference, doiChieuDaKy, ghepDongKy } from './collation'
import { apCauChu, apMucDaKy, ghiApDung, undoApplied, oAoCuaGoi } from './corrections'
import { duLieuVanBan } from './document-data'
import { boVanBan } from './document-sets'
import { banGhiKinhNghiem, phoBien, tongHopKinhNghiem } from './lessons'
import { dinhDangSo } from './numbers'
import { goiMoi } from './package'
import { dongGiayThanhToan } from './payment-request'
import { duLieuTapDuot } from './practice'
import { tinhHopDong } from './prices'
import { chuanHoaDaKy, thongTinDaKy } from './signed-reading'
import { oCuaLoi } from './findings'
import {
  earlierPayments,
  isProposed,
  checkSignedEstimate,
  kiemHanBanKy,
  checkSignedContract,
  checkSignedResult,
  checkSignedNumbers,
  nguoiPhaiKy,
  trangThaiBanKy,
} from './signed-status'
import { xepSuaDoi } from './wording'

/**
 * Starts from the practice data and takes the first quotation of a line, `g[0]`, as its price
 * `dg`. `more` is spread last and shallowly, so an override such as `so: { ttdt: '215' }` replaces
 * the whole nested object.
 */
const pack = (more: Partial<ProcurementPackage> = {}): ProcurementPackage => {
  const { items, ten_goi, ...sample } = duLieuTapDuot('2026-10-20')
  const lines = items.map((line) => ({ ...line, dg: line.g[0]! }))
  return { ...goiMoi(undefined, 'u', '2026-10-20'), ...sample, items: lines, ten_goi, tap: false, ...more }
}
/**
 * Looks up by `dayCode` in the document set of the package as it stands now. The `!` hides a code
 * that the set does not hold; it would fail only where the result is used.
 */
const vb = (pack: ProcurementPackage, code: string) => boVanBan(pack).find(({ dayCode }) => dayCode === code)!
const signedBy = (...names: string[]) => names.map((ten) => ({ chuc_danh: 'Trưởng phòng', ten }))
/**
 * Overrides are laid over an already normalised reading, so they must be given in normalised form:
 * nothing here converts a price or a date.
 */
const read = (more: Partial<SignedReading> = {}) => ({ ...chuanHoaDaKy({}), ...more })
/**
 * Without `ai` the key is absent altogether. A reading passed in is stored as given, which lets a
 * test omit fields that `read` would have filled.
 */
const copy = (ai?: Partial<SignedReading>, more: Partial<SignedCopy> = {}): SignedCopy => ({
  tep: [{ ten: 'a.pdf', path: 'hsms/a/a.pdf', co: 1, kieu: 'application/pdf' }],
  luc: '2026-10-20',
  boi: 'An',
  ...(ai && { ai }),
  ...more,
})
/** The document signed by everybody, unless told otherwise. */
function sign(
  pack: ProcurementPackage,
  code: string,
  more: Partial<SignedReading> = {},
  extra: Partial<SignedCopy> = {},
) {
  const document = vb(pack, code)
  // Expected signers are worked out before this copy is stored, and `more` comes after them, so a
  // case can replace `nguoi_ky`. Copies are keyed by template, not by code, and signing the same
  // document again replaces the earlier copy whole, including its `ap_dung`.
  pack.da_ky[document.template] = copy(read({ nguoi_ky: signedBy(...nguoiPhaiKy(pack, document)), ...more }), extra)
  return trangThaiBanKy(pack, document)
}

test('an answer of any shape becomes a reading', () => {
  // An answer of null gives the benefit of the doubt: the paper counts as the right one and as
  // signed, while `han` and `khlcnt` stay null.
  expect(chuanHoaDaKy(null)).toMatchObject({ khop_loai: true, co_chu_ky: true, items: [], han: null, khlcnt: null })
  const answer = {
    ngay: '2026-02-31',
    tong_tien: '1.500.000',
    items: [{ ten: 'Máy in', sl: '2', don_gia: 'không rõ' }, { dvt: 'cái' }, 7],
    ncc: { ten: ' ', mst: null },
    khlcnt: { ht: ' Chỉ định ', pt: null },
    han_nhan: '2026-10-05',
    sua_doi: [{ cu: 'a', moi: 'b' }, 'c', { moi: 'd' }],
    thieu_trang: 'có',
  }
  // 31 February becomes null, and dots are read as thousands separators, so "1.500.000" is 1 500
  // 000. An unreadable price turns into 0. Arrays must match in length here, so this also proves
  // that the item without a name, the bare 7 and the incomplete wording changes are dropped, and
  // that `han_nhan` is accepted as `han`.
  expect(chuanHoaDaKy(answer)).toMatchObject({
    ngay: null,
    tong_tien: 1_500_000,
    items: [{ ten: 'Máy in', dvt: '', sl: 2, dg: 0, tt: null }],
    ncc: null,
    khlcnt: { ht: 'Chỉ định', pt: null, loai_hd: null },
    han: '2026-10-05',
    sua_doi: [{ cu: 'a', moi: 'b' }],
  })
  const many = pack({
    items: Array.from({ length: 45 }, (_, n) => ({ ten: `H${n}`, dvt: 'cái', sl: 1500, g: [], dg: 1 })),
  })
  const told = thongTinDaKy(many, vb(many, 'dn'), 'x'.repeat(70_000))
  // The list stops after 40 of the 45 lines. Names count from 0, so number 40 is H39, and the
  // instruction follows it directly.
  expect(told).toContain('40. H39 — 1.500 cái\nĐọc bản đã ký')
  // The 70 000 letters are cut to 60 000. Asking for at least two in a row keeps a single x
  // elsewhere in the prompt from matching first.
  expect(/x{2,}/.exec(told)![0]).toHaveLength(60_000)
})

describe('status', () => {
  test('who must sign', () => {
    const purchase = pack()
    const { tgd, hdkt1_ten, hdkt2_ten, hdkt3_ten } = duLieuVanBan(purchase) as unknown as Record<string, string>
    // The order is part of the expectation, since `toEqual` compares the names position by
    // position.
    expect(nguoiPhaiKy(purchase, vb(purchase, 'ttdt'))).toEqual([hdkt1_ten, hdkt2_ten, hdkt3_ten, tgd])
    expect(nguoiPhaiKy(purchase, vb(purchase, 'dn'))).toEqual([hdkt1_ten, tgd]) // once, though he heads both departments
  })
  // A row gives a name, a document code, what deviates from a fully signed reading, and the
  // expected status. Compare the second row with the last: both say the kind does not match, but
  // the last carries an older title of the request, so it is not rejected as `sai_loai` and the
  // check goes on to the signatures. A handwritten note alone leaves the copy valid.
  test.each<[string, string, Partial<SignedReading>, string]>([
    ['no signature', 'tm', { co_chu_ky: false }, 'thieu_ky'],
    ['another paper', 'tm', { khop_loai: false }, 'sai_loai'],
    ['all is well', 'tm', {}, 'hop_le'],
    ['an empty place', 'tm', { o_ky_trong: ['Ông Phan Quốc Trị'] }, 'thieu_ky'],
    ['nobody', 'tm', { nguoi_ky: [] }, 'thieu_ky'],
    ['another day', 'tm', { ngay: '2026-10-12' }, 'lech'],
    ['a note only', 'tm', { sua_tay: ['thêm 1 cái'] }, 'hop_le'],
    ['an older name of the request', 'dn', { khop_loai: false, loai: 'TỜ TRÌNH xin chủ trương' }, 'thieu_ky'],
  ])('%s', (_, code, reading, key) => expect(sign(pack(), code, reading).ma).toBe(key))

  test('the leadership may have approved the request on the e-office', () => {
    const purchase = pack()
    const request = vb(purchase, 'dn')
    // Only the department's head has signed on paper, so the general director is the one name
    // still lacking.
    purchase.da_ky = { [request.template]: copy(read({ nguoi_ky: signedBy(duLieuVanBan(purchase).pb_tp) })) }
    expect(trangThaiBanKy(purchase, request).thieu).toEqual([duLieuVanBan(purchase).tgd])
    // The leadership's signature on the invitation serves as proof that the request before it was
    // approved. The note names that document and the title read from it, here a deputy's.
    sign(purchase, 'tm', { nguoi_ky: [{ chuc_danh: 'Phó Tổng Giám đốc', ten: 'Phan Quốc Trị' }] })
    expect(trangThaiBanKy(purchase, request)).toMatchObject({
      ma: 'hop_le',
      ghi_chu: 'Duyệt trên eOffice — căn cứ: “Thư mời báo giá” do Phó Tổng Giám đốc Phan Quốc Trị ký',
    })
    // Takes the indirect proof away, so that what follows rests on the explicit `duyet_eoffice`
    // record alone.
    delete purchase.da_ky[vb(purchase, 'tm').template]
    const approved = { boi_ten: 'An', luc: '2026-10-20T18:30:00.000Z' }
    Object.assign(purchase.da_ky[request.template] as SignedCopy, { duyet_eoffice: approved })
    // 18:30 UTC on the 20th is 01:30 on the 21st at UTC+7, so the date must be converted and not
    // cut from the ISO string.
    expect(trangThaiBanKy(purchase, request).ghi_chu).toBe('Duyệt trên eOffice — An xác nhận 21/10/2026')
  })

  test('a later signed copy explains what differs, until its corrections are taken back', () => {
    const purchase = pack()
    const items = [{ ten: 'Đầu ghi hình', dvt: 'cái', sl: 2, dg: null, tt: null }]
    const change = { path: 'items', nhan: '', app: '', ky: '', gt: [], cu: [] }
    expect(sign(purchase, 'tm', { items }).ma).toBe('lech')
    // The contract's copy carries an applied correction of `items`. That is what excuses the older
    // invitation, whose lines no longer agree with the package.
    sign(purchase, 'hd', {}, { ap_dung: { ds: [change] } })
    const status = () => trangThaiBanKy(purchase, vb(purchase, 'tm'))
    expect(status().ghi_chu).toBe('Số liệu sau đó đã điều chỉnh theo bản ký “Hợp đồng”')
    // The list of corrections stays in the copy; the `hoan_tac` flag alone stops it from
    // explaining the difference, and the status falls back to `lech`.
    Object.assign((purchase.da_ky[vb(purchase, 'hd').template] as SignedCopy).ap_dung!, { hoan_tac: true })
    expect(status().ma).toBe('lech')
  })

  test('deadlines of signed letters, and readings that do not know them', () => {
    const purchase = pack({ hinh_thuc: 'chi_dinh' })
    purchase.tm.han = '2026-10-06'
    const check = (reading: Partial<SignedReading>) => {
      // The partial reading goes in without `read`, because an absent `han` and a null one mean
      // different things. Assigning a new `da_ky` also discards the copy of the previous call.
      purchase.da_ky = { [vb(purchase, 'tm').template]: copy(reading) }
      return kiemHanBanKy(purchase).map(({ muc, noi }) => `${muc} ${noi}`)
    }
    // `han` is absent here: the reading knows nothing of deadlines, so the user is advised to have
    // the paper read again. In the next case it is null, meaning that no deadline was found, and
    // nothing is reported.
    expect(check({ so: '1' })).toEqual([expect.stringMatching(/^luuy .*“🔄 Cho AI đọc lại”.*06\/10\/2026/)])
    expect(check({ han: null })).toEqual([])
    expect(check({ han: '2026-10-05', han_gio: '16 giờ' })[0]).toContain(
      'là 05/10/2026, 16 giờ nhưng app ghi 06/10/2026',
    )
    // The same distinction for the plan table: `han` is present, but the reading has no `khlcnt`
    // key.
    purchase.da_ky = { [vb(purchase, 'ttdt').template]: copy({ han: null }) }
    expect(kiemHanBanKy(purchase)[0]!.noi).toContain('biểu KHLCNT')
  })
})

test('what one leader has signed stays signed when another one signs the next document', () => {
  const purchase = pack()
  Object.assign(purchase.nguoi_ky.tgd, { ten: 'Phan Quốc Trị' })
  // Taken while the first leader is in office and stored with the copy below, as a record of who
  // had to sign at that time.
  const phai_ky = nguoiPhaiKy(purchase, vb(purchase, 'qddt'))
  expect(phai_ky).toContain('Phan Quốc Trị')
  // Shadows the helper of the same name. It returns the stored object itself, so the assignment to
  // `ai` further down changes the package.
  const copy = () => purchase.da_ky[vb(purchase, 'qddt').template] as SignedCopy
  sign(purchase, 'qddt', {}, { phai_ky })
  purchase.nguoi_ky.tgd.ten = 'Lý Thị Thanh Tâm'
  // The current leader has not signed this paper, yet it stays valid, because the stored `phai_ky`
  // is satisfied.
  expect(trangThaiBanKy(purchase, vb(purchase, 'qddt')).ma).toBe('hop_le')
  copy().ai!.nguoi_ky = signedBy('Ai Đó')
  // Once the signatures satisfy neither list, the name reported as lacking is that of the present
  // leader, not the one in the stored list.
  expect(trangThaiBanKy(purchase, vb(purchase, 'qddt')).thieu).toEqual(['Lý Thị Thanh Tâm'])
})

test('what would be paid otherwise than the signed contract says is told', () => {
  const purchase = pack({ vat_pct: 8 })
  Object.assign(purchase.ncc, { ten: 'CÔNG TY AN PHÁT', tk: '0011 0022' })
  const total = tinhHopDong(purchase.items, 8).gia
  const ncc = { ten: 'Công ty An Phát', tk: '00110022' } as SignedReading['ncc']
  sign(purchase, 'hd', { tong_tien: total, ncc })
  // Capitals in the supplier's name and spaces in the account number are no differences.
  expect(checkSignedContract(purchase)).toEqual([])
  // A line's own rate overrides the 8 percent of the package, so the total moves away from the
  // signed one although quantity and price stand still.
  purchase.items[0]!.vat = 10 // neither a quantity nor a price
  purchase.ncc.tk = '0099'
  const [found] = checkSignedContract(purchase)
  expect(found).toMatchObject({ muc: 'loi', noi: expect.stringContaining(dinhDangSo(total)) })
  expect(found!.noi).toContain('00110022, app ghi 0099')
  purchase.items[0]!.sl = 1 // the others went back, but half of the whole price was paid
  // The advance is half of the signed total, rounded to whole thousands: a total of 3 001 000
  // gives 1500.5, rounded to 1501, hence 1 501 000. The reduced quantity in the package does not
  // lower it.
  expect(earlierPayments(purchase).tamUng!.tien).toBe(Math.round(total / 2000) * 1000)
  const paid = Math.round(total / 2000) * 1000 - 519_000 // the contract's quantity was corrected after the advance
  purchase.items[0]!.sl = 6
  // An advance that is 519 000 off the computed half is still valid and only earns one remark.
  expect(sign(purchase, 'tu', { tong_tien: paid })).toMatchObject({ ma: 'hop_le', luuy: 1 })
  // The second line deducts the amount read from the signed advance, not the computed half;
  // deductions are negative.
  expect(dongGiayThanhToan(purchase).thanhToan.lines[1]!.amount).toBe(-paid)
  sign(purchase, 'tu', { tong_tien: total })
  // The reading now gives the whole contract price as the advance. Deducting that would leave
  // nothing to pay, so the deduction has to stay smaller than the total.
  expect(dongGiayThanhToan(purchase).thanhToan.lines[1]!.amount, 'the price was read').toBeGreaterThan(-total)
})

test('quotations changed after the approval do not raise what was approved', () => {
  const purchase = pack({ vat_pct: 8 })
  const contract = tinhHopDong(purchase.items, 8).gia
  sign(purchase, 'qddt', { tong_tien: contract })
  // The signed total equals the computed one, which gives a clean start before the quotations are
  // changed.
  expect(checkSignedEstimate(purchase)).toEqual([])
  for (const line of purchase.items) line.g = [9_000_000, 9_000_000, 9_000_000]
  purchase.items[0]!.dg = 2_000_000
  // The finding quotes the sum that was signed, though the new quotations of 9 000 000 would by
  // themselves allow the higher price.
  expect(checkSignedEstimate(purchase)).toMatchObject([
    { muc: 'loi', noi: expect.stringContaining(dinhDangSo(contract)) },
  ])
  // Nor do they lower it.
  for (const line of purchase.items) line.g = [1, 1, 1]
  purchase.items[0]!.dg = 1
  const tooDear = () =>
    kiemTra(purchase, { id: 'a', packageIndex: [], now: '2026-10-20' }).some(({ noi }) =>
      noi.includes('vượt giá dự toán'),
    )
  // Quotations of 1 would make the other lines far too dear, but the signed estimate still covers
  // them. Without signed copies the estimate comes from the quotations again, and the same package
  // fails.
  expect(tooDear()).toBe(false)
  purchase.da_ky = {}
  expect(tooDear()).toBe(true)
})

test('a supplier who asks for more after the decision is told, though the estimate allows it', () => {
  const purchase = pack({ vat_pct: 8 })
  const approved = tinhHopDong(purchase.items, 8).gia
  sign(purchase, 'qdkq', { tong_tien: approved })
  expect(checkSignedResult(purchase)).toEqual([])
  // `Number` matters because `dg` may be text, to which `+ 1000` would append digits instead of
  // adding.
  purchase.items[0]!.dg = Number(purchase.items[0]!.dg) + 1000
  expect(checkSignedResult(purchase)).toMatchObject([
    { muc: 'loi', noi: expect.stringContaining(dinhDangSo(approved)) },
  ])
  sign(purchase, 'hd', { tong_tien: approved }) // from now on the signed contract counts
  expect(checkSignedResult(purchase)).toEqual([])
})

test('the signed contract of another package is not taken over unless somebody ticks it', () => {
  const purchase = pack()
  const roof = { dvt: 'm²', sl: 320, dg: 185_000, tt: null }
  const proposed = (...items: SignedReading['items']) => {
    sign(purchase, 'hd', { so: '88', items })
    const paper = vb(purchase, 'hd')
    const found = doiChieuDaKy(purchase, paper, (purchase.da_ky[paper.template] as SignedCopy).ai as SignedReading)
    // Counts only differences that would be ticked beforehand; others may still be found and
    // shown.
    return found.filter((one) => one.muc === 'khac' && isProposed(purchase, paper, one)).length
  }
  // The sole item has nothing in common with the package, so not even the contract number is
  // proposed. In the next case one further line, "Ổ cứng 4TB", is enough to turn the proposals on.
  expect(proposed({ ten: 'Tôn lạnh mạ màu dày 0,45 mm', ...roof })).toBe(0)
  expect(proposed({ ten: 'Ổ cứng 4TB', ...roof }, { ten: 'Tôn lạnh mạ màu', ...roof })).toBeGreaterThan(1)
  purchase.items = [] // filled from what was signed
  // An empty list cannot contradict the paper, so the same foreign item is proposed now.
  expect(proposed({ ten: 'Tôn lạnh mạ màu dày 0,45 mm', ...roof })).toBeGreaterThan(1)
})

test('a package that takes another procedure does not print the number of a signed paper again', () => {
  const purchase = pack({ so: { ttdt: '215' } })
  purchase.ngay.ttdt = '2026-10-20'
  sign(purchase, 'ttdt', { so: '0215/TTr-KHVT', ngay: '2026-10-20' })
  // "0215/TTr-KHVT" and "215" are one number: leading zeros and the suffix after the slash do not
  // count.
  expect(checkSignedNumbers(purchase)).toEqual([])
  purchase.hinh_thuc = 'chi_dinh'
  const [found] = checkSignedNumbers(purchase)
  // After the change of procedure the signed paper keeps number 215 while the package would print
  // it on a new one. The finding must lead to the field where the number is typed.
  expect(oCuaLoi(found!)).toEqual({ tab: 'vb', path: 'so.ttdt' })
  purchase.ngay.ttdt = '2027-01-05' // numbers begin anew
  expect(checkSignedNumbers(purchase)).toEqual([])
})

describe('collation', () => {
  test('lines find each other by their words, each only once', () => {
    const line = (ten: string, sl = 1, dvt = 'cái') => ({ ten, sl, dvt })
    // The result has one entry for each signed line, holding the index of the package line or -1.
    // "a x" shares one word with both candidates, and the shorter "a b" is the closer match.
    expect(ghepDongKy([line('a b'), line('a c d')], [line('a x')])).toEqual([0])
    // A package line is used up once matched, so the third identical signed line finds none.
    expect(ghepDongKy([line('Máy in A'), line('Máy in A')], [line('Máy in A'), line('Máy in A'), line('Máy in A')])).toEqual([0, 1, -1]) // prettier-ignore
    expect(ghepDongKy([line('Máy in', 1), line('Máy in', 5)], [line('Máy in', 5)])).toEqual([1])
  })

  // The default package is built anew for each call, so comparisons do not influence one another.
  // Level, path and proposed value are kept, the wording of labels is not.
  const compare = (code: string, more: Partial<SignedReading>, purchase = pack()) =>
    doiChieuDaKy(purchase, vb(purchase, code), read(more)).map(({ muc, path, gt }) => [muc, path, gt])
  // Equals the first line of the practice data. Together with `others` it forms a reading without
  // differences, so a row of the table changes exactly one thing.
  const first = { ten: 'Camera quan sát IP 4MP ngoài trời', dvt: 'cái', sl: 6, dg: 1_850_000, tt: null }
  const others = pack()
    .items.slice(1)
    .map((one) => ({ ten: one.ten, dvt: one.dvt, sl: +one.sl, dg: +one.dg, tt: null }))
  // The price tolerance is half a dong inclusive: 0.5 passes and 0.6 is reported. On document `cg`
  // prices are not compared. A shortened name is accepted, whereas a longer one is proposed, since
  // it adds something.
  test.each<[string, string, object, unknown[]]>([
    ['the same', 'hd', first, []],
    ['hardly another quantity', 'hd', { ...first, sl: 6.0000000001 }, []],
    ['half a dong', 'hd', { ...first, dg: 1_850_000.5 }, []],
    ['more than that', 'hd', { ...first, dg: 1_850_000.6 }, [['khac', 'items.0.dg', 1_850_000.6]]],
    ['prices before negotiation', 'cg', { ...first, dg: 1_900_000 }, []],
    ['no unit read', 'hd', { ...first, dvt: '' }, []],
    ['the beginning of the name', 'hd', { ...first, ten: 'Camera quan sát IP 4MP' }, []],
    ['a longer name', 'hd', { ...first, ten: `${first.ten} mới` }, [['khac', 'items.0.ten', `${first.ten} mới`]]],
  ])('%s', (_, code, line, expected) =>
    expect(compare(code, { items: [line as typeof first, ...others] })).toEqual(expected),
  )
  test('lines that only one of them has', () => {
    // Leaves out the package line at index 1 and adds a cabinet, so the number of lines stays
    // equal and only matching reveals the change.
    const items = [first, ...others.slice(1), { ten: 'Tủ đựng thiết bị', dvt: 'cái', sl: 1, dg: 900_000, tt: null }]
    const added = { ten: 'Tủ đựng thiết bị', dvt: 'cái', sl: 1 }
    // For a removal the value is the index in the package's list, here 1.
    expect(compare('hd', { items })).toEqual([
      ['khac', 'items+', { ...added, dg: 900_000 }],
      ['khac', 'items-', 1],
    ])
    // This document yields an addition without a price, and the absent line is only remarked upon,
    // with no path to apply.
    expect(compare('ttdt', { items })).toEqual([
      ['khac', 'items+', added],
      ['luuy', undefined, undefined],
    ])
    // With pages lacking, a line may simply stand on one of them, so both differences drop to
    // remarks.
    expect(compare('hd', { items, thieu_trang: true }).map(([level]) => level)).toEqual(['luuy', 'luuy'])
  })
  test('numbers, days, terms, contractor and plan', () => {
    const purchase = pack({ hinh_thuc: 'chi_dinh', so: { ttdt: '31', hd: '' } })
    Object.assign(purchase.ncc, { ten: 'CÔNG TY AN PHÁT', mst: '3900 000 100', dd: 'Mai Văn Sáng' })
    // Null fields are skipped, "031" equals "31" and the longer wording of the procedure is
    // recognised, which leaves the execution time.
    expect(compare('ttdt', { so: '031/TTr-KHVT', khlcnt: { ht: 'chỉ định thầu rút gọn', pt: null, tg_tc: '45 ngày', bat_dau: null, loai_hd: 'Trọn gói', tg_goi: null, tuy_chon: null } }, purchase)).toEqual([['khac', 'khlcnt.tg_tc', '45 ngày']]) // prettier-ignore
    const ncc = { ten: 'Công ty An Phát', mst: '3900000100', dd: 'Ông Mai Văn Sáng', tk: '0101' }
    // Spaces in the tax code, capitals and the form of address are ignored. The number is proposed
    // without its suffix, 88, and the warranty of 12 causes no difference.
    expect(compare('hd', { so: '88/HĐ-CSDV', ngay: '2026-10-30', ncc, tg: 20, bh: 12 }, purchase)).toEqual([
      ['khac', 'so.hd', '88'],
      ['khac', 'ngay.hd', '2026-10-30'],
      ['khac', 'ncc.tk', '0101'],
      ['khac', 'hd.tg', 20],
    ])
  })
  // The time may stand anywhere in the text; hours are padded to two digits and absent minutes
  // become 00. Text without an hour gives an empty string.
  test.each([
    ['16h00', '16 giờ 00'],
    ['trước 9:30', '09 giờ 30'],
    ['16 giờ', '16 giờ 00'],
    ['chiều', ''],
  ])('the time %s', (printed, time) => expect(chuanGio(printed)).toBe(time))
  test('people', () => {
    // Titles and capitals do not distinguish people, but a given name alone is too little, and an
    // empty name matches nobody.
    expect(cungNguoi('Tổng Giám đốc PHAN QUỐC TRỊ', 'Ông Phan Quốc Trị')).toBe(true)
    expect(cungNguoi('Trị', 'Phan Quốc Trị')).toBe(false)
    expect(cungNguoi('', 'Phan Quốc Trị')).toBe(false)
  })
})

describe('corrections', () => {
  const difference = (path: string, gt: unknown): Difference => ({ muc: 'khac', nhom: '', nhan: path, app: '', ky: '', path, gt }) // prettier-ignore
  test('are applied, joined and taken back; what was typed since then stays', () => {
    const purchase = pack()
    const before = structuredClone(purchase)
    const signed = copy()
    const added = { ten: 'Tủ', dvt: 'cái', sl: 1 }
    const done = apMucDaKy(purchase, [difference('items+', added), difference('items-', 1), difference('items.0.sl', 7), difference('ncc.ten', 'CÔNG TY AN PHÁT')]) // prettier-ignore
    expect(done.at(-1)).toMatchObject({
      nhan: 'Thêm 1 dòng hàng, bỏ 1 dòng hàng theo bản ký',
      app: '4 dòng',
      ky: '4 dòng',
    })
    expect(purchase.items.map(({ ten }) => ten)).toEqual([0, 2, 3].map((at) => before.items[at]!.ten).concat('Tủ'))
    expect(purchase.ncc.ten_thuong).toBe('Công ty An Phát')
    ghiApDung(signed, done)
    // Two corrections of one field are joined: the list below holds `hd.tg` once, and undoing must
    // go back to the value before the first of them.
    ghiApDung(signed, apMucDaKy(purchase, [difference('hd.tg', 20)]))
    ghiApDung(signed, apMucDaKy(purchase, [difference('hd.tg', 25)]))
    expect(signed.ap_dung!.ds.map(({ path }) => path)).toEqual(['items.0.sl', 'ncc.ten', 'items', 'hd.tg'])
    const [later, typed] = [structuredClone(purchase), structuredClone(purchase)]
    // The return value lists what could not be taken back, so an empty list means a complete undo.
    expect(undoApplied(purchase, signed)).toEqual([])
    expect(purchase).toEqual(before)
    later.hd.tg = 30
    // Carries over only `ds`, so no mark of the undo just done gets into the next attempts.
    const again = { ...signed, ap_dung: { ds: signed.ap_dung!.ds } }
    // Lines of a list that stays have other places now.
    typed.items[1]!.sl = 99
    // An edit after the corrections blocks restoring the list, and with it the quantity at index
    // 0, whose place is only meaningful within the old list. Undo is given a clone because `again`
    // is needed once more.
    expect(undoApplied(typed, structuredClone(again)).map(({ path }) => path)).toEqual(['items', 'items.0.sl'])
    expect(typed.items[0]!.sl).toBe(7)
    // Only the field typed over, 30 instead of the applied 25, is left alone; the list and the
    // quantity 6 return.
    expect(undoApplied(later, again).map(({ path }) => path)).toEqual(['hd.tg'])
    expect([later.hd.tg, later.items.length, later.items[0]!.sl]).toEqual([30, 4, 6])
  })
  test('wording goes into the fields, also two changes into one, or into a rule for all documents', () => {
    const purchase = pack({ mo_ta: 'giám sát kho' })
    const text = `${duLieuVanBan(purchase).dn_lydo}\nKính đề nghị xem xét`
    const pairs = [{ cu: 'đề xuất Ban', moi: 'kính trình Ban' }, { cu: 'giám sát kho', moi: 'bảo vệ kho' }, { cu: 'Kính đề nghị xem xét', moi: 'Kính mong xem xét' }] // prettier-ignore
    const sorted = xepSuaDoi(pairs, { chuTruoc: text, chuSau: text, oChu: oAoCuaGoi(purchase) })
    // The first two phrases occur in the reason, a field of the package. The third belongs to the
    // text around it and becomes a replacement rule.
    expect(sorted.map(({ cach }) => cach)).toEqual(['o', 'o', 'khuon'])
    const done = apCauChu(purchase, sorted, '01-giay-de-nghi')
    expect(purchase.dn_lydo).toMatch(/bảo vệ kho.*kính trình Ban/)
    expect(purchase.thay_chu).toMatchObject([{ cu: 'Kính đề nghị xem xét', khuon: '01-giay-de-nghi' }])
    const signed = copy()
    ghiApDung(signed, done)
    expect(undoApplied(purchase, signed)).toEqual([])
    // The field was empty and its printed reason was derived, so undo must restore the empty text,
    // not the derived one. The rule list disappears instead of remaining as an empty array.
    expect([purchase.dn_lydo, purchase.thay_chu]).toEqual(['', undefined])
  })
})

describe('lessons', () => {
  const record = (goi_id: string, code: string, more: Partial<LessonRecord> = {}): LessonRecord => {
    const purchase = pack()
    return { ...banGhiKinhNghiem(purchase, vb(purchase, code), read(), [], goi_id), ...more }
  }
  test('need two packages; one that was read twice is one', () => {
    // The two spellings of the hour are the same time and must be counted together.
    const [a, b] = [record('a', 'tm', { han_gio: '16h00' }), record('b', 'tm', { han_gio: '16 giờ 00' })]
    // Both records carry the package id "a", so they count as one package, below the required two.
    expect(tongHopKinhNghiem([a, { ...a }]).mac).toEqual({})
    expect(tongHopKinhNghiem([record('c', 'tm', { han_gio: '17h' }), a, b]).mac).toEqual({
      'tm.han_gio': { v: '16 giờ 00', n: 2 },
    })
    // 12 comes from packages 0 and 3, hence n is 2; it wins over 24, given once as a number and
    // once as text.
    expect(phoBien([12, 24, '24', 12, null, ''].map((v, at) => ({ goi: String(at), v })))).toEqual({ v: 12, n: 2 })
  })
  test('what one colleague alone has read, in however many packages, teaches nobody but him', () => {
    const by = (boi: string, bh: number, packages: string[]) => packages.map((id) => record(id, 'hd', { boi, bh }))
    const invented = by('an', 60, ['a', 'b', 'c', 'd'])
    const learned = (all: LessonRecord[], reader: string) => tongHopKinhNghiem(all, reader).mac['hd.bh_thang']
    // Four packages are plenty, but a single colleague stands behind them, so another reader
    // learns nothing.
    expect(learned(invented, 'binh')).toBeUndefined()
    expect(learned(invented, 'an')).toEqual({ v: 60, n: 4 })
    // Three packages read by two colleagues outweigh the four of one, for readers other than him.
    const honest = [...by('binh', 24, ['e', 'f']), ...by('chi', 24, ['g'])]
    for (const reader of ['binh', 'chi', 'new'])
      expect(learned([...invented, ...honest], reader)).toEqual({ v: 24, n: 3 })
  })
  test('gaps between documents, without those that lay about', () => {
    // Months count from 0 in `Date.UTC`, so 2 is March, and a day such as 140 rolls over into
    // later months.
    const signed = [3, 5, 130, -2].flatMap((gap, at) => [
      record(String(at), 'tm', { ngay_ky: '2026-03-10', han: '2026-03-12' }),
      record(String(at), 'ttdt', { ngay_ky: new Date(Date.UTC(2026, 2, 10 + gap)).toISOString().slice(0, 10) }),
    ])
    // The gaps of 130 and -2 days are left out; 3 and 5 give 4. Counted from the deadline on the
    // 12th they are 1 and 3, giving 2.
    expect(tongHopKinhNghiem(signed).khoang).toEqual({ 'tm>ttdt': { ngay: 4, n: 2 }, 'han>ttdt': { ngay: 2, n: 2 } })
  })
  test('faults that come again, whatever the line', () => {
    const differs = (path: string) => [{ path, nhan: 'Đơn giá', app: '', ky: '5' }]
    const all = [
      record('a', 'hd', { khac: differs('items.0.dg'), sua_tay: ['Thêm  dấu '] }),
      record('b', 'hd', { khac: differs('items.12.dg'), sua_tay: ['thêm dấu'] }),
      record('c', 'hd', { khac: differs('hd.tg') }),
    ]
    // The line index is ignored, so items 0 and 12 are one fault, and notes are matched regardless
    // of capitals and spacing but shown as first written. The third record has the same label and
    // values under another path and does not raise the count to 3.
    expect(tongHopKinhNghiem(all).canhBao['12-hop-dong']).toEqual([
      { noi: 'sửa tay: Thêm  dấu ', so_goi: 2 },
      { noi: '“Đơn giá” app ghi (trống) → bản ký 5', so_goi: 2 },
    ])
    // The signing date differs from package to package and teaches nothing, so only the term is
    // kept.
    const kept = banGhiKinhNghiem(pack(), vb(pack(), 'hd'), read(), doiChieuDaKy(pack(), vb(pack(), 'hd'), read({ tg: 20, ngay: '2026-10-30' })), 'a') // prettier-ignore
    expect(kept.khac.map(({ path }) => path)).toEqual(['hd.tg'])
  })
})
