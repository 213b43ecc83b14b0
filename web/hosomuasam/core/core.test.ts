/*
 * Pins the rules of a package from typed text to finished wording: numbers, days, names, prices,
 * procedure, warnings and the merging of two clerks' work. Most cases build a package with
 * `priced` and goods with `line`, then change the one field that matters. Money is checked against
 * an independent calculation in whole numbers, and the amount in words is read back by a small
 * parser. Limits are tried at the exact value and one step beyond, so a changed comparison shows
 * at once.
 */
import { expect, test } from 'vitest'
import type { ProcurementPackage, GoodsLine, IndexEntry } from '#records/procurement'
import { congNgay, type DateMove, docNgay, docNgayGanNhat, ngayCanDoi, ngayGoiY, tuDoiNgaySau } from './dates'
import { vanBanCuaGoi } from './document-sets'
import { cungLoai, kiemBaoGiaDocLap, kiemChiaNho, checkInvoices, tyLeDeu } from './independence'
import { docSo, doGiongTen, gonDaySo, tenThuong } from './names'
import { dinhDangSo, asNumber } from './numbers'
import { cauTienDo, chiMucCuaGoi, emptyLine, goiMoi, lyDoMacDinh } from './package'
import { totalPercent } from './document-sets'
import { chiaDot, tinhDuToan, tinhHopDong } from './prices'
import { checkGoodsLine, lyDoPhatSinh, quyTrinhGoi } from './procedure'
import { mergeGoods, mergeField } from './together'

/**
 * VAT is 0 here and not '', because an empty rate stands for the default one and would add tax to
 * the sums.
 */
const line = (more: Partial<GoodsLine> = {}): GoodsLine => ({
  ten: 'Máy in',
  dvt: 'cái',
  sl: 1,
  g: ['', '', ''],
  dg: '',
  vat: 0,
  ...more,
})
/**
 * Three equal prices, one piece and no tax make the estimate exactly `price`, which the tests of
 * limits rely on. `more` comes last and may replace the goods, too.
 */
const priced = (price: number, more: Partial<ProcurementPackage> = {}): ProcurementPackage => ({
  ...goiMoi(undefined, 'u', '2026-10-01'),
  items: [line({ g: [price, price, price] })],
  ...more,
})

test('two clerks type the prices of two quotations into the same goods', () => {
  const goods = (ten: string, g: GoodsLine['g'], more = {}) => ({ ...emptyLine(), ten, g, ...more })
  const shown = [goods('Máy in', ['', '', '']), goods('Mực', ['', '', ''])]
  const mine = [goods('Máy in', [5, '', '']), goods('Mực', [1, '', ''])]
  // Merging compares three states: what the clerk was shown, what he made of it and what is stored
  // by now. He typed 5 for the first quotation, the other clerk 6 for the second and a VAT rate;
  // none of it may be lost.
  expect(mergeGoods(shown, mine, [goods('Máy in', ['', 6, ''], { vat: 8 }), shown[1]!])).toEqual([
    goods('Máy in', [5, 6, ''], { vat: 8 }),
    mine[1],
  ])
  const others: [string, GoodsLine[]][] = [
    ['the same price', [goods('Máy in', [7, '', '']), shown[1]!]],
    ['a line taken out, and another one behind it', [goods('Mực', ['', '', '']), goods('Giấy', ['', '', ''])]],
    ['a line more', [...shown, goods('Giấy', ['', '', ''])]],
  ]
  // undefined means that the two versions cannot be joined. Both filled the same cell (5 and 7),
  // or lines went or came, so that a position no longer stands for the same goods.
  for (const [what, stored] of others) expect(mergeGoods(shown, mine, stored), what).toBeUndefined()
})

test('two clerks store signed copies, days and files of different documents at one moment', () => {
  const file = (path: string) => ({ ten: path, path, cot: ['0'] })
  // Each row holds the field, then shown, mine, stored and the result. In the first row "gone"
  // stays away because this clerk removed it, while "c" from the other one is kept. Two values for
  // one key of `da_ky` give undefined, but in `da_tai` one's own value wins. `ncc` is not joined
  // here, although the clerks changed different parts of it.
  const cases: [string, unknown, unknown, unknown, unknown][] = [
    ['da_ky', { a: 1, gone: 1 }, { a: 1, b: 2 }, { a: 1, gone: 1, c: 3 }, { a: 1, b: 2, c: 3 }],
    ['da_ky', {}, { a: 1 }, { a: 2 }, undefined],
    ['ngay', { dn: '2026-12-01' }, { dn: '2026-12-02' }, { dn: '2026-12-01', tm: '2026-12-03' }, { dn: '2026-12-02', tm: '2026-12-03' }], // prettier-ignore
    ['tep_bg', undefined, [file('a')], [file('b')], [file('a'), file('b')]],
    ['da_tai', undefined, { a: 1 }, { a: 2, b: 2 }, { a: 1, b: 2 }],
    ['ncc', { ten: 'A' }, { ten: 'A', tk: '1' }, { ten: 'B' }, undefined],
  ]
  for (const [name, shown, mine, stored, both] of cases)
    expect(mergeField(name, shown, mine, stored), name).toEqual(both)
})

test('numbers are read as people here type them, and written so that they read back', () => {
  // A dot before three digits groups thousands, so "1.500" is 1500 but "1.5" is one and a half.
  // What is no finite number becomes 0, not NaN, which would spoil every sum it enters.
  const cases: [unknown, number][] = [
    ['1.500', 1500],
    ['1.5', 1.5],
    ['2,5', 2.5],
    ['1.234.567,5', 1234567.5],
    ['12 000', 12000],
    ['-1.000', -1000],
    ['abc', 0],
    [Infinity, 0],
    [null, 0],
  ]
  for (const [typed, number] of cases) expect(asNumber(typed), String(typed)).toBe(number)
  expect([1234567, 2.5, 0.0125].map(dinhDangSo)).toEqual(['1.234.567', '2,5', '0,0125'])
})

/**
 * The place of a word in this list is its value, so the order matters.
 */
const DIGITS = 'không một hai ba bốn năm sáu bảy tám chín'.split(' ')
/** The other way round: words back to the amount. */
function amountOf(words: string): bigint {
  // `digit` waits for the word that gives it its place, `group` collects up to the next "nghìn",
  // "triệu" or "tỷ", and `total` holds what is below one "tỷ". "hai mươi bốn" goes from digit 2 to
  // group 20, then digit 4.
  let [total, group, digit] = [0n, 0n, 0n]
  // Counts units of "tỷ", that is 1,000,000,000. The word may come twice: "một nghìn tỷ hai trăm
  // tỷ" gives 1000, then 1000 + 200.
  let trillions = 0n
  for (const word of words.replace(/ đồng$/, '').split(' ')) {
    if (word === 'trăm') [group, digit] = [group + digit * 100n, 0n]
    else if (word === 'mươi') [group, digit] = [group + digit * 10n, 0n]
    else if (word === 'mười') group += 10n
    else if (word === 'nghìn') [total, group, digit] = [total + (group + digit) * 1000n, 0n, 0n]
    else if (word === 'triệu') [total, group, digit] = [total + (group + digit) * 1_000_000n, 0n, 0n]
    else if (word === 'tỷ') [trillions, total, group, digit] = [trillions + total + group + digit, 0n, 0n, 0n]
    else if (word !== 'lẻ') digit = word === 'mốt' ? 1n : word === 'lăm' ? 5n : BigInt(DIGITS.indexOf(word))
  }
  return trillions * 1_000_000_000n + total + group + digit
}

test('ten thousand packages: tax by rate, contract price, instalments and amounts in words are exact', () => {
  // A fixed seed makes each run produce the same packages, so a failure can be repeated.
  let seed = 20261014
  const random = (below: number) => {
    // `Math.imul` keeps the product to 32 bits, where a plain multiplication would lose low
    // digits. The mask clears the sign, so the remainder below is never negative.
    seed = (Math.imul(seed, 1103515245) + 12345) & 0x7fffffff
    return seed % below
  }
  // Half a dong and more goes up; all in whole hundredths, so nothing is lost on the way.
  const rounded = (hundredths: bigint) => (hundredths + 50n) / 100n
  for (let at = 0; at < 10_000; at++) {
    // Prices go from 1 to 100,000,000 and quantities from 0.01 to 50 in hundredths. An empty VAT
    // rate is among the choices, so the default is tried as well.
    const items = Array.from({ length: 1 + random(12) }, () =>
      line({ dg: 1 + random(10 ** (3 + random(6))), sl: (1 + random(5000)) / 100, vat: [0, 5, 8, 10, ''][random(5)] }),
    )
    const bases = new Map<bigint, bigint>()
    for (const { dg, sl, vat } of items) {
      // An empty rate is 8 here, the same default that `tinhHopDong` gets below. Such lines share
      // one base with those that say 8, and this decides how often the tax is rounded.
      const rate = BigInt(vat === '' ? 8 : vat!)
      // A quantity times 100 may miss the whole number by a tiny fraction, and BigInt throws on
      // fractions; hence `Math.round`. Each line is rounded to whole dong before it joins its
      // base.
      const amount = rounded(BigInt(dg) * BigInt(Math.round(Number(sl) * 100)))
      bases.set(rate, (bases.get(rate) ?? 0n) + amount)
    }
    // Base times percent is again in hundredths, so the same rounding serves, once for each rate.
    const taxes = [...bases].map(([rate, base]) => rounded(base * rate))
    const price = [...bases.values(), ...taxes].reduce((a, b) => a + b)
    const contract = tinhHopDong(items, 8)
    expect(BigInt(contract.gia)).toBe(price)
    // The second argument is the message of a failure: it shows the words that were read back
    // wrongly.
    expect(amountOf(docSo(contract.gia)), docSo(contract.gia)).toBe(price)

    const shares = Array.from({ length: 1 + random(4) }, () => random(41))
    const parts = chiaDot(contract.gia, shares.map((pct) => ({ pct }))) // prettier-ignore
    for (const [n, pct] of shares.slice(0, -1).entries())
      expect(BigInt(parts[n]!.tien)).toBe(((price * BigInt(pct)) / 100_000n) * 1000n)
    // Every instalment but the last is rounded down to whole thousands. The last takes the rest,
    // whatever its own percentage says, so the sum is the contract price to the dong.
    expect(parts.reduce((sum, { tien }) => sum + tien, 0)).toBe(contract.gia)
  }
})

test('amounts in words keep to the documents’ forms', () => {
  // A fraction below half a dong is "không đồng". Empty groups are left out, as in 1000000001, but
  // a last group below one hundred is still introduced by "không trăm".
  const cases: [number, string][] = [
    [0.4, 'không đồng'],
    [24, 'hai mươi bốn đồng'],
    [1005, 'một nghìn không trăm lẻ năm đồng'],
    [1000000001, 'một tỷ không trăm lẻ một đồng'],
    [1200000000000, 'một nghìn tỷ hai trăm tỷ đồng'],
    [-1500, 'âm một nghìn năm trăm đồng'],
  ]
  for (const [amount, words] of cases) expect(docSo(amount)).toBe(words)
})

test('the estimate takes the mean of what was quoted and rounds the tax once for each rate', () => {
  // The means are 110,000 and 52,000, so the sum is 330,000 + 104,000 = 434,000. The tax is 26,400
  // at the default 8% and 10,400 at 10%. '110.000' stays text to show that typed prices are read,
  // too.
  const estimate = tinhDuToan(
    [line({ g: [100000, '110.000', 120000], sl: 3, vat: '' }), line({ g: [50000, 50000, 56000], sl: 2, vat: 10 })],
    8,
  )
  expect(estimate).toMatchObject({ tong: 434000, vat: 36800, tc: 470800 })
  // `muc` holds the numbers of the lines, counted from 1 as the documents print them.
  expect(estimate.vats.map(({ pct, muc }) => [pct, muc])).toEqual([[8, [1]], [10, [2]]]) // prettier-ignore
  const alike = line({ dg: 1005, vat: 8 })
  // 3 × 1005 = 3015, and 8% of that is 241.2, so 241. Rounded line by line it would be 3 × 80 =
  // 240.
  expect(tinhHopDong([alike, alike, alike], 8).vat).toBe(241)
  expect(chiaDot(10_000_999, [{ pct: 50 }, { pct: 50 }]).map(({ tien }) => tien)).toEqual([5_000_000, 5_000_999])
  // With '' as the third argument the shares go down to whole dong instead of thousands: half of
  // 999 is 499. The last one gets the remaining 500 although it says 10%.
  expect(chiaDot(999, [{ pct: 50 }, { pct: 10 }], '').map(({ tien }) => tien)).toEqual([499, 500])
  expect(totalPercent([{ pct: 28.4 }, { pct: '35,8' }, { pct: 35.8 }])).toBe(100)
})

test('names', () => {
  expect(tenThuong('CÔNG TY TNHH THIẾT BỊ AN PHÁT')).toBe('Công ty TNHH Thiết Bị An Phát')
  expect(doGiongTen('Công ty TNHH An Phát', 'AN PHÁT')).toBe(1)
  // A run of three is drawn together, a pair such as 5 and 6 is not.
  expect(gonDaySo([1, 2, 3, 5, 6, 8])).toBe('1–3, 5, 6, 8')
})

test('days are read with the nearest year', () => {
  // Seen from 2026-12-20, "5/1" is nearer in the coming year and "20/11" in the current one. null
  // is a day that does not exist or cannot be read, '' an empty field. Eight digits are read day
  // first, so "20261224" would need a month 26.
  const cases: [string, string | null][] = [
    ['5/1', '2027-01-05'],
    ['20/11', '2026-11-20'],
    ['5 10', '2026-10-05'],
    ['31/2', null],
    ['29/2/2028', '2028-02-29'],
    ['5/10/26', '2026-10-05'],
    ['2026-10-5', '2026-10-05'],
    ['', ''],
    ['24122026', '2026-12-24'],
    ['20261224', null],
  ]
  for (const [typed, day] of cases) expect(docNgayGanNhat(typed, '2026-12-20'), typed).toBe(day)
  // Without a day to compare with, a missing year is not guessed.
  expect(docNgay('5/10')).toBeNull()
  expect([congNgay('2026-12-31', 1), congNgay('2026-1-5', 1)]).toEqual(['2027-01-01', ''])
})

test('documents keep their order; what is signed stays', () => {
  const ngay = { dn: '2026-10-05', tm: '2026-10-06', ttdt: '2026-10-06', qddt: '2026-10-08', yc: '2026-10-09' }
  const pack = priced(1000, { ngay, tm: { han: '2026-10-09' } })
  const moved = (moves: DateMove[]) => Object.fromEntries(moves.map(({ code, to }) => [code, to]))
  // The deadline `tm.han` is 2026-10-09, and these three days must come after it. This call just
  // proposes: the days in the package are as before, and the next step moves them.
  expect(moved(ngayCanDoi(pack))).toEqual({ ttdt: '2026-10-10', qddt: '2026-10-10', yc: '2026-10-10' })
  pack.da_ky = { '05-quyet-dinh-du-toan': { tep: [], luc: '', boi: '' }, '06-yeu-cau-mua-sam': true }
  // With the signed copy in place `qddt` keeps its day, though it now lies before the `ttdt` that
  // was moved. The bare `true` of the other document does not stop `yc` from moving.
  expect(moved(tuDoiNgaySau(pack))).toEqual({ ttdt: '2026-10-10', yc: '2026-10-10' })
  expect(pack.ngay).toMatchObject({ ttdt: '2026-10-10', qddt: '2026-10-08' })
  expect(tuDoiNgaySau({ ...pack, tap: true, ngay })).toEqual([])

  const open = { ngay: { tm: '2026-10-01' }, tm: { han: '2026-10-09' } }
  // The usual gap of three days would give 2026-10-04, which is before the deadline, so the day
  // after the deadline wins.
  expect(ngayGoiY(open, 'ttdt', { khoang: { 'tm>ttdt': { ngay: 3, n: 2 } } })).toBe('2026-10-10')
  expect(ngayGoiY(open, 'hd')).toBe('2026-10-10')
  expect(ngayGoiY({ ngay: {}, tm: {} }, 'tm')).toBe('')
})

test('the estimate decides the procedure, at its exact limits', () => {
  // Estimate, changed fields, suggested procedure and level. 50,000,000 is already past `duoi_50`,
  // while 200,000,000 still belongs to `nho_le`. An empty `han_muc_nho_le` falls back to that
  // limit, and a higher one moves it.
  const cases: [number, Partial<ProcurementPackage>, string, string][] = [
    [0, {}, 'nho_le', 'chua_gia'],
    [49_999_999, {}, 'duoi_50', 'ok'],
    [50_000_000, { hinh_thuc: 'duoi_50' }, 'nho_le', 'loi'],
    [200_000_000, { han_muc_nho_le: '' }, 'nho_le', 'ok'],
    [200_000_001, {}, 'chi_dinh', 'loi'],
    [250_000_000, { han_muc_nho_le: 300_000_000 }, 'nho_le', 'ok'],
    [500_000_001, { hinh_thuc: 'chi_dinh' }, 'chao_hang', 'luuy'],
    [10_000_000_001, { hinh_thuc: 'chao_hang' }, 'rong_rai', 'loi'],
    [0, { hinh_thuc: 'chao_hang' }, 'nho_le', 'luuy'],
  ]
  for (const [price, more, suggested, level] of cases)
    expect(quyTrinhGoi(priced(price, more)), `${price}`).toMatchObject({ suggested, level })
  const items = [line({ ten: 'Phân bón NPK', g: [600_000_000] })]
  // The name of the goods alone rules out the chosen procedure here, whatever the estimate says.
  expect(quyTrinhGoi(priced(0, { hinh_thuc: 'chi_dinh', items })).problem).toBe('có mặt hàng KHÔNG được chỉ định thầu')
  expect(quyTrinhGoi(priced(215_430_000)).problem).toBe(
    'giá 215,4 triệu vượt hạn mức nhỏ lẻ 200 triệu — phải chỉ định thầu rút gọn',
  )
  const numbers = (more: Partial<ProcurementPackage>) => vanBanCuaGoi(priced(1, more)).length
  const once = { ...priced(1).hd, dot: [{ pct: 100, dk: '' }] }
  // A contract with one instalment needs one document less than the default, `chi_dinh` one more.
  expect([numbers({}), numbers({ hd: once }), numbers({ hinh_thuc: 'chi_dinh' })]).toEqual([13, 12, 14])
})

test('goods lines', () => {
  const check = (more: Partial<GoodsLine>, pack: Partial<ProcurementPackage> = {}) => {
    const [findings, withoutVat]: [Parameters<typeof checkGoodsLine>[3], number[]] = [[], []]
    checkGoodsLine(line(more), 0, priced(1, { ngay: { dn: '2026-10-02' }, ...pack }), findings, withoutVat)
    return [...findings.map(({ noi }) => noi), ...withoutVat]
  }
  // The highest price may be half as much again as the lowest: 150 against 100 passes, 151 is
  // reported.
  expect(check({ g: [100, 120, 150] })).toEqual([])
  expect(check({ g: [100, 120, 151] })[0]).toContain('(100 / 120 / 151)')
  expect(check({ g: [1, 2], vat: '' })).toEqual(['Mục 1 (Máy in): mới có 2/3 báo giá.', 1])
  expect(check({ g: [1] }, { hinh_thuc: 'duoi_50' })).toEqual([])
  // The request is dated in October 2026, so a fee for September is asked for too late, and one
  // for October is in time.
  expect(check({ g: [1, 1, 1], ten: 'Cước thuê bao tháng 9 năm 2026' })[0]).toContain('giấy đề nghị lập 10/2026')
  expect(check({ g: [1, 1, 1], ten: 'Cước thuê bao tháng 10 năm 2026' })).toEqual([])
})

test('wordings that follow from the package', () => {
  const pack = priced(1, { mo_ta: 'Nhằm tăng năng suất.', ten_goi: 'mua bàn ghế', dia_diem: 'kho A' })
  // The full stop of the description has to go, because the sentence runs on after it.
  expect(lyDoMacDinh(pack)).toMatch(/^Nhằm tăng năng suất, Phòng Kế hoạch đề xuất Ban Tổng Giám đốc xem xét việc mua/)
  const dn_lydo = lyDoMacDinh({ ...pack, mo_ta: '' })
  expect(lyDoPhatSinh({ dn_lydo })).toBe('Căn cứ vào tình hình thực tế và nhu cầu sử dụng tại kho A')
  // "còn lại" (the rest) makes no sense where one instalment is the whole price, so it is dropped
  // from the condition.
  expect(cauTienDo([{ dk: 'còn lại sau khi nghiệm thu', tien: 15000 }])).toBe(
    'Bên A thanh toán cho bên B một (01) lần, bằng 100% giá trị hợp đồng sau khi nghiệm thu. ' +
      'Tương ứng với số tiền: 15.000 VNĐ, bằng chữ: mười lăm nghìn đồng.',
  )
})

test('quotations that depend on each other', () => {
  // Two lines with the same ratio may be chance, so no even difference is reported for them; the
  // three lines below are enough.
  expect(tyLeDeu([line({ g: [100, 105] }), line({ g: [200, 210] })], 0, 1)).toBe(0)
  const items = [100, 200, 400].map((price) => line({ g: [price, price * 1.05, price + 7] }))
  const ncc = { mst: '0301', dt: '0912 345 678', dd: 'Lê Văn An' }
  // The two phone numbers differ in prefix and punctuation and still have to be recognised as one.
  // The third firm shares the tax code of the first, and two of the days lie outside 2026-10-03 to
  // 2026-10-09.
  const bao_gia = [
    { ten: 'An Phát', ncc, ngay: '2026-10-02' },
    { ten: 'Bình Minh', ncc: { ...ncc, mst: '0302', dt: '+84 912.345.678' }, ngay: '2026-10-20' },
    { ten: 'Cường Thịnh', ncc: { mst: '0301' } },
  ]
  const pack = priced(1, { items, bao_gia, ngay: { tm: '2026-10-03' }, tm: { han: '2026-10-09' } })
  const found = kiemBaoGiaDocLap(pack).map(({ noi }) => noi)
  expect(found).toHaveLength(5)
  expect(found[0]).toContain('trùng số điện thoại 0912 345 678, người đại diện Lê Văn An')
  expect(found[1]).toContain('× 1,05 ở MỌI dòng (chênh đều 5%)')
  expect(found[2]).toContain('CÙNG mã số thuế 0301')
  expect(found.slice(3).map((text) => /TRƯỚC|SAU/.exec(text)?.[0])).toEqual(['TRƯỚC', 'SAU'])
})

test('one need in several packages', () => {
  const entry = (ten_goi: string, price: number, more: Partial<IndexEntry> = {}): IndexEntry => ({
    ...chiMucCuaGoi(priced(price, { ten_goi }), '2026-10-01'),
    id: ten_goi,
    ...more,
  })
  const related = entry('mua máy in cho phòng Kế hoạch', 20_000_000, { tao_boi_ten: 'Văn' })
  const pack = priced(30_000_000, { ten_goi: 'mua máy in laser', hinh_thuc: 'duoi_50' })
  // Each of these must be left out for a reason of its own: deleted, of another year, of another
  // department, or for other goods.
  const others = [
    { ...related, da_xoa: true },
    { ...related, nam: '2025' },
    { ...related, pb_ma: 'TCKT' },
    entry('sửa chữa mái kho', 90_000_000, { hang: ['Tôn lợp'] }),
  ]
  // The package's own entry is in the index, too, and must not be added to itself, even at a price
  // of 1e9.
  expect(kiemChiaNho(pack, 'own', [entry('own', 1e9, { id: 'own' }), ...others], '2026-10-01')).toEqual([])
  // 20,000,000 and 30,000,000 reach the 50,000,000 at which `duoi_50` ends.
  expect(kiemChiaNho(pack, 'own', [related, ...others], '2026-10-01')[0]?.noi).toContain(
    'có 1 gói CÙNG LOẠI khác: “mua máy in cho phòng Kế hoạch” 20.000.000 đ (01/10/2026, Văn). Cộng cả gói này = 50.000.000 đ',
  )
  // 170,000,000 + 30,000,000 is exactly the limit of `nho_le`, which is still allowed.
  expect(
    kiemChiaNho({ ...pack, hinh_thuc: 'nho_le' }, 'own', [{ ...related, gia: 170_000_000 }], '2026-10-01'),
  ).toEqual([])
  const paidFor = (so: string, mst = '0301', ten = 'Công ty TNHH Sao Đồng') => ({
    ncc: { ...pack.ncc, mst, ten },
    hoa_don: { so, kyhieu: 'C26TAA', ngay: '' },
  })
  const paidTwice = (one: object, other: object) => {
    // The same invoice is also indexed under the id "own". As `told` expects a single finding,
    // counting that entry would fail the test.
    const invoiced = { ...chiMucCuaGoi({ ...pack, ...other }, '2026-10-01'), id: 'other' }
    return checkInvoices({ ...pack, ...one }, 'own', [invoiced, { ...invoiced, id: 'own' }]).map(({ noi }) => noi)
  }
  const told = [expect.stringMatching(/đã có ở gói “mua máy in laser” —/)]
  // Leading zeros do not make another invoice: "123" and "0000123" are the same number.
  expect(paidTwice(paidFor('123'), paidFor('0000123'))).toEqual(told)
  expect(paidTwice(paidFor('124'), paidFor('0000123'))).toEqual([])
  // One field may hold several invoice numbers, and a single one in common is enough.
  for (const mst of ['', '0301'])
    expect(paidTwice(paidFor('124', mst), paidFor('0000123, 0000124', mst)), 'two deliveries').toEqual(told)
  // Where a tax code is missing on either side, the name decides, without its legal form and in
  // any case of letters.
  for (const mst of ['', '0301'])
    expect(paidTwice(paidFor('123', ''), paidFor('123', mst, 'SAO ĐỒNG')), mst).toEqual(told)
  expect(paidTwice(paidFor('123', ''), paidFor('123', '', 'Công ty TNHH Lộc Ninh'))).toEqual([])
  // Sharing "mua máy" does not make two purchases alike, sharing "camera quan sát" does.
  const kinds = (a: string, b: string) => cungLoai({ ten_goi: a, hang: [] }, { ten_goi: b, hang: [] })
  expect(kinds('lắp đặt camera quan sát', 'bổ sung camera quan sát nhà kho')).toBe(true)
  expect(kinds('mua máy in', 'mua máy bơm nước')).toBe(false)
})
