/*
 * Checks the statement rules from voucher to payment: reading papers into lines, joining receipts
 * to invoices, finding rates, adding up by payee, and telling what looks paid twice. Each test
 * builds small lines and statements on top of the defaults, calls the functions directly and
 * compares plain values, with no screen or storage involved. Some tests go on changing the
 * statement they began with, so their steps depend on order. The last test covers purchase
 * packages that look like periodic payments.
 */
import { expect, test } from 'vitest'
import type { Statement, StatementLine } from '#records/payment-statements'
import { withoutDuplicates, withoutEmptyPayers, kiemBangKe, laTenNguoi, nguoiGoiY, newPayer } from './clean-up'
import { dauHieuDinhKy, thangCuaGoi } from './periodic'
import { bangKeMoi, dienGiaiNguoi, fillRates, changeDayOrCurrency, thuTuTepBk, tinhBangKe, vndDong } from './statement'
import { newStatementLine, dongTuChungTu, gopCapTach, timCapTach } from './vouchers'

/**
 * The defaults are USD and a blank amount, so a case that names no currency is in dollars.
 */
const line = (more: Partial<StatementLine>): StatementLine => ({ ...newStatementLine(), ...more })
const statement = (more: Partial<Statement>): Statement => ({ ...bangKeMoi('2026-08'), ...more })

test('dong of a line: the amount, what the card was charged with, or by the rate', () => {
  // A VND amount ignores the rate, and a charge on the card wins over 20 × 26,000 = 520,000. By
  // rate, 20 × 26,000.13 = 520,002.6 is rounded to 520,003; without a rate the line counts 0.
  const cases: [number, Partial<StatementLine>][] = [
    [500_000, { tien_te: 'VND', so_tien: 500_000, ty_gia: 26_000 }],
    [531_000, { so_tien: 20, ty_gia: 26_000, vnd_sao_ke: 531_000 }],
    [520_003, { so_tien: 20, ty_gia: 26_000.13 }],
    [0, { so_tien: 20 }],
  ]
  for (const [vnd, lines] of cases) expect(vndDong(line(lines)), JSON.stringify(lines)).toBe(vnd)
})

test('payment sheets: one text for a policy or a supplier, by whoever gets the money', () => {
  // Suppliers in ncc_khop are parted by semicolons and matched without regard to capitals, so this
  // policy covers both "ANTHROPIC, PBC" and "Open AI".
  const policy = { id: 'a', ten: 'phí AI', can_cu: 'Tờ trình 12', ncc_khop: 'Anthropic; open ai', nguoi: '' }
  const vnd = (ncc: string, so_tien: number, more = {}) => line({ ncc, so_tien, tien_te: 'VND', nguoi: 'Lan', ...more })
  const own = statement({
    chu_truong: [policy],
    dong: [
      vnd('ANTHROPIC, PBC', 100, { ngay_tt: '2026-08-05' }),
      vnd('Canva', 7, { nguoi: '' }),
      vnd('Open AI', 10, { ngay_tt: '2026-08-17' }),
      vnd('Open AI', 20, { ngay_tt: '2026-08-17' }),
      vnd('Anthropic', 5, { ct: '-' }),
      vnd('anthropic', 6, { ct: 'deleted' }),
    ],
  })
  const { total, payees } = tinhBangKe(own)
  // Lan gets 100 + 10 + 20 + 5 + 6 = 141. The policy takes 130 of it; the lines whose ct is "-" or
  // an id of no policy leave it and make up the supplier's 11. The 17th, paid on twice, is written
  // once.
  expect([total, payees.map((one) => [one.name, one.total])]).toEqual([148, [['Lan', 141], ['', 7]]]) // prettier-ignore
  expect(dienGiaiNguoi(payees[0]!, own)).toEqual([
    { wording: 'Thanh toán phí AI tháng 08 năm 2026 (thanh toán ngày 05/08, 17/08) theo Tờ trình 12', amount: 130 },
    { wording: 'Thanh toán chi phí Anthropic tháng 08 năm 2026', amount: 11 },
  ])
  // Gathering everything for one person takes effect only once that person has a name; until then
  // the two payees remain.
  expect(tinhBangKe({ ...own, gop_mot_nguoi: true }).payees).toHaveLength(2) // nobody was named
  expect(tinhBangKe({ ...own, gop_mot_nguoi: true, nguoi_nhan_gop: 'An' }).payees.map((one) => one.total)).toEqual([148]) // prettier-ignore
})

test('a receipt finds its invoice by number, else by amount within 31 days', () => {
  // What tells the two kinds apart is so_bn: a line that has one is a receipt, and an invoice here
  // has none.
  const invoice = (so_hd: string, so_tien: number, ngay_hd = '', more = {}) =>
    line({ so_hd, so_tien, ngay_hd, ...more })
  const receipt = (so_tien: number, ngay_tt = '', so_hd = '') => line({ so_bn: 'R1', so_tien, ngay_tt, so_hd })
  // Pairs are [invoice position, receipt position]. In "nearest" the invoices lie 20 and 3 days
  // from the receipt, so the second wins. From 4 July to 5 August is 32 days, one too many. An
  // equal number pairs 9 with 20 despite the amounts.
  const cases: [string, [number, number][], StatementLine[]][] = [
    ['number', [[1, 0]], [receipt(9, '', 'inv 0012'), invoice('INV-0012', 20)]],
    ['nearest', [[1, 2]], [invoice('A1', 20.004, '2026-08-25'), invoice('A2', 20.004, '2026-08-08'), receipt(20, '2026-08-05')]],
    ['half a cent', [[0, 1]], [invoice('A1', 20.005), receipt(20)]],
    ['a cent', [], [invoice('A1', 20.01), receipt(20)]],
    ['no dates: the first', [[0, 2]], [invoice('A1', 20), invoice('A2', 20), receipt(20)]],
    ['32 days', [], [invoice('A1', 20, '2026-07-04'), receipt(20, '2026-08-05')]],
    ['nothing', [], [invoice('A1', 0), receipt(0)]],
    ['currency', [], [invoice('A1', 20, '', { tien_te: 'EUR' }), receipt(20)]],
    ['another service of that price', [], [invoice('A1', 20, '', { ncc: 'Canva' }), { ...receipt(20), ncc: 'Zoom, Inc.' }]],
  ] // prettier-ignore
  for (const [what, pairs, lines] of cases) expect(timCapTach(lines), what).toEqual(pairs)

  // The unrelated first line must come through untouched, while the merged one takes 20.004 from
  // the invoice and the payment day, card and rate from the receipt.
  const { lines, pairCount } = gopCapTach([
    line({ ncc: 'Khác' }),
    { ...receipt(20, '2026-08-05'), the4: '4242', ncc: 'X', ty_gia: 26_000 },
    invoice('A1', 20.004, '2026-08-01', { nguoi: 'Lan' }),
  ])
  expect([lines.length, pairCount]).toEqual([2, 1])
  expect(lines[1]).toMatchObject({ so_hd: 'A1', so_bn: 'R1', so_tien: 20.004, ngay_tt: '2026-08-05', ngay_hd: '2026-08-01', the4: '4242', ncc: 'X', nguoi: 'Lan', ty_gia: 26_000 }) // prettier-ignore
})

test('what the AI read becomes lines; two papers of one number are one', () => {
  // One payer may have several cards in one field; the line's 4242 has to match a whole entry of
  // it.
  const nguoi = [{ ...newPayer('Trần Thị Lan'), the4: '1111; 4242' }]
  const read = [
    { loai: 'hoa_don', so_hd: 'INV-1', ncc: 'Claude', ngay_hd: '2026-08-01', ngay_tt: '2026-08-01', tong: '1,020.50', tien_te: 'usd' },
    { loai: 'bien_nhan', so_hd: 'INV-1', so_bien_nhan: '77', ngay_tt: '2026-08-03', tong: null, the4: 'Visa •••• 4242' },
    null,
    { ncc: 'Không số', tong: 5, ngay_hd: '2026-08-09' },
  ] // prettier-ignore
  const lines = dongTuChungTu({ chung_tu: read }, { nguoi })
  expect(lines).toHaveLength(2)
  // "1,020.50" is read as 1020.5 and the receipt's null total does not wipe it. The receipt's
  // payment day, the 3rd, replaces the invoice's 1st.
  expect(lines[0]).toMatchObject({ so_hd: 'INV-1', so_bn: '77', so_tien: 1020.5, tien_te: 'USD', ngay_tt: '2026-08-03', the4: '4242', nguoi: 'Trần Thị Lan', ty_gia: '' }) // prettier-ignore
  expect(lines[1]).toMatchObject({ so_tien: 5, ngay_tt: '2026-08-09', nguoi: '' })
  // An answer that is not a list gives no lines instead of throwing.
  expect(dongTuChungTu({ chung_tu: 'x' }, { nguoi })).toEqual([])
})

test('sellers number their invoices anew each year: two first invoices are two payments', () => {
  const first = (ncc: string, tong: number) => ({ loai: 'hoa_don', so_hd: '00000001', ncc, tong, tien_te: 'VND' })
  const read = [first('Viễn thông Mẫu', 1_250_000), first('Phần mềm Hạt Giống', 3_300_000), first('CTY VIỄN THÔNG MẪU', 1_250_000)] // prettier-ignore
  const lines = dongTuChungTu({ chung_tu: read }, { nguoi: [] })
  // All three papers bear 00000001. The third is the first seller again, in capitals and with
  // "CTY" before the name, so it joins the first line and 1,250,000 is counted once.
  expect(lines.map(({ ncc, so_tien }) => [ncc, so_tien])).toEqual([
    ['Viễn thông Mẫu', 1_250_000],
    ['Phần mềm Hạt Giống', 3_300_000],
  ])
  // The second argument holds the other statements. The same payment found there is an error, but
  // another seller's invoice of that number is not.
  const told = (paid: StatementLine) => kiemBangKe(statement({ dong: [lines[0]!] }), [{ ten: 'a', dong: [paid] }])
  expect([told(lines[0]!), told(lines[1]!)].map((all) => all.filter(({ muc }) => muc === 'loi').length)).toEqual([1, 0])
})

test('rates by day and currency; those kept under the day alone are of USD', () => {
  // The cash and selling rates are tiny, so taking the wrong one would show at once in the
  // expected figures.
  const rate = (chuyen_khoan: number) => ({ chuyen_khoan, tien_mat: 1, ban: 2 })
  const paid = { ngay_tt: '2026-08-05', so_tien: 1 }
  const own = statement({
    vcb: { '2026-08-05': rate(26_000), '2026-08-05_EUR': rate(30_000) },
    dong: [line(paid), line({ ...paid, tien_te: 'EUR' }), line({ ...paid, ty_gia: 25_000 }), line({ ...paid, tien_te: 'SGD' })],
  }) // prettier-ignore
  expect(fillRates(own, false)).toBe(2)
  // The typed 25,000 is kept, and SGD stays blank for want of a rate, hence a count of 2.
  expect(own.dong.map(({ ty_gia }) => ty_gia)).toEqual([26_000, 30_000, 25_000, ''])
  own.dong[0]!.so_hd = 'INV-1'
  const findings = kiemBangKe({ ...own, gop_mot_nguoi: true, nguoi_nhan_gop: 'An' }, [{ ten: 'Tháng 7', dong: [line({ so_hd: 'inv 1' })] }]) // prettier-ignore
  expect(findings.map(({ muc, noi }) => `${muc} ${noi.slice(0, 6)}`)).toEqual([
    'loi Dòng 1',
    'luuy Dòng 3',
    'loi Dòng 4',
  ])
  // With true, rates already there are replaced too, the typed one included; only SGD is left out
  // of the count.
  expect(fillRates(own, true)).toBe(3)
  const [ofBank, , typed] = own.dong as [(typeof own.dong)[0], unknown, (typeof own.dong)[0]]
  // This rate differs from the bank's for the old day, so it counts as typed and survives the
  // move. The bank's own rate is cleared, because the new day has none.
  typed.ty_gia = 25_000
  for (const one of [ofBank, typed]) changeDayOrCurrency(own, one, () => (one.ngay_tt = '2026-08-06'))
  expect([ofBank.ty_gia, typed.ty_gia], 'paid on another day').toEqual(['', 25_000])
})

test('an invoice in two lines of one statement is told; the same number of another seller is not', () => {
  const invoice = (ncc: string, so_hd: string, ngay_tt: string) =>
    line({ ncc, so_hd, ngay_tt, tien_te: 'VND', so_tien: 9, nguoi: 'An' })
  const dong = [
    invoice('OpenRouter Inc', 'INV-0012', '2026-12-31'),
    invoice('FPT Cloud', 'INV-0012', '2026-12-31'),
    invoice('Openrouter, Inc.', 'inv 0012', '2027-01-01'),
  ]
  expect(kiemBangKe(statement({ dong }), []).map(({ noi }) => noi)).toEqual([
    'Dòng 3 (Openrouter, Inc.): hoá đơn inv 0012 đã có ở dòng 1 — kiểm để không thanh toán hai lần',
  ])
})

test('tidying: repeated lines, records that are no person, the order of vouchers', () => {
  const same = { so_hd: 'A1', so_tien: 20, ngay_tt: '2026-08-05' }
  expect(withoutDuplicates([line(same), line({ ...same, ncc: 'x' }), line({ ...same, so_tien: 21 }), line({}), line({})])).toHaveLength(4) // prettier-ignore
  expect(
    withoutDuplicates([line({ ...same, ncc: 'Viễn thông Mẫu' }), line({ ...same, ncc: 'Cửa hàng in' })]),
  ).toHaveLength(2)
  // A single given name is refused along with addresses, departments and companies.
  const names = ['Trần Thị Lan', 'lan@dorvan.example', 'Phòng Kế hoạch', 'Lan', 'Công ty An Phát', 'Ban Giám đốc']
  expect(names.filter(laTenNguoi)).toEqual(['Trần Thị Lan'])
  // Only x@y goes: z@y has a card, and a line points to w@y.
  const nguoi = [newPayer('x@y'), { ...newPayer('z@y'), the4: '1' }, newPayer('w@y')]
  expect(withoutEmptyPayers({ nguoi, dong: [line({ nguoi: 'w@y' })] })).toHaveLength(2)
  const chu_truong = [{ id: 'a', ten: '', can_cu: '', ncc_khop: '', nguoi: 'Trần Thị Lan; Lê An' }]
  // Lan is a payer already, recognised without accents, so she is not offered; Lê An comes once,
  // in the policy's spelling.
  expect(nguoiGoiY({ chu_truong, nguoi: [newPayer('tran thi lan')] }, 'lê an')).toEqual(['Lê An'])
  const file = (ten: string) => ({ ten, path: ten, co: 1, luc: '' })
  const tep = ['khac.pdf', 'receipt-2.pdf', 'Invoice INV_0012.pdf'].map(file)
  // INV_0012 in a file name matches inv-0012. A bare "2" does not bring receipt-2.pdf forward,
  // though its line stands first.
  expect(thuTuTepBk({ tep, dong: [line({ so_hd: '2' }), line({ so_hd: 'inv-0012' })] }).map(({ ten }) => ten[0])).toEqual(['I', 'k', 'r']) // prettier-ignore
})

test('packages that are really periodic payments, and their month', () => {
  const pack = (ten_goi: string, more = {}) => ({ ten_goi, bao_gia: [], ...more })
  expect(dauHieuDinhKy(pack('Thanh toán cước dịch vụ AI tháng 8/2026'))).toHaveLength(1)
  // Near misses: "hai" contains the letters "ai", buying a server is a purchase, and paying for
  // something is no sign by itself.
  for (const name of ['Chi phí hai máy bơm', 'Mua máy chủ cloud', 'Thanh toán tiền điện'])
    expect(dauHieuDinhKy(pack(name)), name).toEqual([])
  // The same file name twice counts as one file, and the quotation is not counted.
  const tep_bg = ['Invoice-1.pdf', 'Invoice-1.pdf', 'báo giá.pdf'].map((ten) => ({ ten, cot: ['0'], path: '', co: 1, kieu: '', luc: '', boi: '' })) // prettier-ignore
  expect(dauHieuDinhKy(pack('mua máy', { tep_bg, bao_gia: [{ ten: ' OpenAI ' }] }))).toEqual([
    '1 file hoá đơn / biên nhận đưa vào ô báo giá',
    'đơn vị báo giá “OpenAI”',
  ])
  const months: [string, string][] = [
    ['phí AI tháng 8/2025', '2025-08'],
    ['phí AI tháng 12', '2025-12'],
    ['phí AI tháng 02', '2026-02'],
    ['phí AI thang 12 năm 2025', '2025-12'],
    ['phí AI tháng 8/26', '2026-08'],
    ['phí AI tháng 13', '2026-01'],
    ['phí AI', '2026-01'],
  ]
  // Without a year, the month nearest to the given day is meant: in January 2026, month 12 is last
  // December and month 02 is next month. Month 13 does not exist, so the day's own month is used.
  for (const [name, month] of months) expect(thangCuaGoi({ ten_goi: name }, '2026-01-03'), name).toBe(month)
})
