/*
 * Checks the path of a supply letter from raw text to the messages the clerk sees: reading an
 * answer, matching names and departments, comparing with the order, and listing what blocks or
 * informs. The functions are called directly on small tables, and the products and departments are
 * picked so that careless matching would hit the wrong row. The letter cases share one base letter
 * and override single fields by spreading, so the base itself must raise no check. The last test
 * goes full circle, from printed markup back to the data it was made of.
 */
import { expect, test } from 'vitest'
import { printedRequest } from '#backend/vpp/functions/supply-letters'
import { letterMarkup } from '#vpp/cart/request-letter'
import { canhBaoVanBan, type CheckedLetter } from './checks'
import { doGiong, khoaTen, khopDonVi, khopSanPham, soVoiDon } from './matching'
import { chuanHoaKetQuaAI, jsonInText } from './reading'

test('names are compared by their key', () => {
  const keys = ['Giấy A4 70 gsm', 'Băng keo - 5 cm', 'Kẹp (loại lớn)', 'Bìa 20 x 30 x 5 cm', 'bìa 20*30×5cm'].map(
    khoaTen,
  )
  // The last two inputs differ in capitals, blanks and the multiplication sign, yet end in one
  // key. Three sizes in a row also show that the middle number can join on both sides.
  expect(keys).toEqual(['giấy a4 70gsm', 'băng keo 5cm', 'kẹp loại lớn', 'bìa 20x30x5cm', 'bìa 20x30x5cm'])
})

/**
 * The rows collide on purpose: "Viết Thiên Long" is another name of one product and the own name
 * of a second, two names differ only in an accent, and two papers only in weight.
 */
const products = [
  { id: 'a80', name: 'Giấy A4 80gsm' },
  { id: 'a70', name: 'Giấy A4 70gsm' },
  { id: 'xanh', name: 'Bút bi xanh', tenGoiKhac: ['Viết Thiên Long'] },
  { id: 'do', name: 'Bút bi đỏ' },
  { id: 'tl', name: 'Viết Thiên Long' },
  { id: 'ma', name: 'Mã vạch' },
  { id: 'mã', name: 'Má vạch' },
]

test.each([
  ['giấy a4 70 GSM', 'a70', 'name'],
  ['viết thiên long', 'xanh', 'other-name'], // another name wins over a product's own
  ['but bi do', 'do', 'name'],
  ['ma vach', null, ''], // two products without their accents
  ['Giấy A4 60gsm', null, ''],
])('%s is %s', (name, id, foundBy) => {
  // toMatchObject leaves the suggestions unchecked, so a row with null says only that no product
  // was settled on.
  expect(khopSanPham(name, products)).toMatchObject({ productId: id, foundBy })
})

test('suggestions need the same numbers, and go down where colours differ', () => {
  // The numbers are 4 and 70 against 4 and 80, so the likeness is 0 although all other words
  // agree.
  expect(doGiong('Giấy A4 70gsm Bãi Bằng', 'Giấy A4 80gsm Bãi Bằng')).toBe(0)
  // Two of three words agree on each side, 2 × 2 / 6, and the differing colours multiply that by
  // 0.3, which gives 0.2.
  expect(doGiong('Bút bi xanh', 'Bút bi đỏ')).toBeCloseTo((2 / 3) * 0.3)
  // Three shared words out of four and three give 6 / 7, rounded to 0.86. The red pen shares two
  // words but loses by its colour and falls below the limit.
  expect(khopSanPham('Bút bi xanh TL', products).suggestions).toEqual([{ id: 'xanh', likeness: 0.86 }])
})

const departments = [
  { name: 'Phòng Kế hoạch', code: 'KHVT' },
  { name: 'Phòng Kỹ thuật', code: 'KT' },
  { name: 'Phòng Tài chính Kế toán', code: 'TCKT' },
]
// "Kho tàng" has the initials "kt", which is also a code, but two initials are too few to count.
// "Phòng" alone keeps its word as the key, and no department's key begins with it.
test.each([
  ['PHÒNG KẾ HOẠCH', 'Phòng Kế hoạch'],
  ['Ky thuat', 'Phòng Kỹ thuật'],
  ['P. Kỹ thuật', 'Phòng Kỹ thuật'],
  ['TCKT', 'Phòng Tài chính Kế toán'],
  ['Kho tàng', undefined],
  ['Tài chính', 'Phòng Tài chính Kế toán'],
  ['Phòng', undefined],
])('%s is the department %s', (text, name) => {
  // The optional chaining turns the null of a failed match into the undefined that the table
  // expects.
  expect(khopDonVi(text, departments)?.name).toBe(name)
})

test('a letter is compared with its order by the sums of each product', () => {
  const order = [
    { productId: 'a70', name: 'Giấy', unit: 'Ram', quantity: 5 },
    { productId: 'do', name: 'Bút đỏ', unit: 'Cây', quantity: 1 },
    { productId: 'ma', name: 'Mã vạch', unit: 'Cuộn', quantity: 1 },
  ]
  const line = (productId: string, sl: number) => ({ productId, ten: productId, sl })
  // The two lines of 2 and 3 add up to the 5 ordered, so they count as one product that is the
  // same. A changed product carries the order's name, an added one the letter's.
  expect(soVoiDon([line('a70', 2), line('a70', 3), line('do', 4), line('tl', 1)], order)).toEqual({
    same: 1,
    changed: [{ ten: 'Bút đỏ', ordered: 1, signed: 4 }],
    added: [{ ten: 'tl', sl: 1 }],
    missing: [{ ten: 'Mã vạch', sl: 1 }],
  })
})

test('an answer is read whatever its form, and nothing is taken for a signature', () => {
  // Three digits after a dot make thousands, two make a fraction, and a comma is a decimal sign.
  // "5 ram" is not taken as a number and gives 0.
  const items = ['2.330', '1,5', '2.33', '5 ram', 7].map((so_luong) => ({ ten_hang: 'Giấy', so_luong }))
  // The registration code is found in the remark despite its long dash and line break. The text
  // 'true' is no signature, since only a real boolean may count, and the empty item yields no
  // line.
  const answer = {
    ghi_chu_ai: 'mã vpp–2612-\nab2c',
    loai_de_nghi: '?',
    co_duyet_lanh_dao: 'true',
    mat_hang: [...items, {}],
  }
  const read = chuanHoaKetQuaAI(jsonInText({ text: `Đây: ${JSON.stringify(answer)} xong` }))
  expect(read).toMatchObject({
    ma_dk: 'VPP-2612-AB2C',
    loai_de_nghi: 'mua_vpp',
    co_duyet_lanh_dao: false,
    nguoi_ky: [],
  })
  expect(read.mat_hang.map(({ sl }) => sl)).toEqual([2330, 1.5, 2.33, 0, 7])
  expect(() => jsonInText({ text: 'không' })).toThrow('AI không trả về dữ liệu đúng dạng — bấm "Đọc lại"')
  expect(() => jsonInText({ text: '{', finishReason: 'MAX_TOKENS' })).toThrow('bị cắt giữa chừng')
})

const session = { name: 'Quý 1', startDate: new Date('2026-02-01'), endDate: new Date('2026-02-28') }
const lines = [{ ten: 'Giấy', sl: 2, productId: 'a70', isDropped: false }]
/**
 * The date is exactly 31 days before the session starts, the last day that raises no remark.
 */
const good = chuanHoaKetQuaAI({
  co_duyet_lanh_dao: true,
  so_van_ban: '5/ĐN',
  ngay_van_ban: '1/1/2026',
  mat_hang: [{ ten: 'Giấy', sl: 2 }],
})
const letter = {
  reading: good,
  department: 'Kho',
  lines,
  orderOfFile: '',
  orderOfNumber: '',
  orderOfCode: '',
  comparison: null,
}
// Each expectation is the kind followed by a part of the message, in the order in which the checks
// are returned.
test.each<[string, Partial<CheckedLetter>, string[]]>([
  ['31 days before the session', {}, []],
  ['32 days before it', { reading: { ...good, ngay_van_ban: '31/12/2025' } }, ['informs nằm xa thời gian đợt "Quý 1"']],
  ['92 days after it', { reading: { ...good, ngay_van_ban: '31-05-2026' } }, []],
  ['every line dropped', { lines: [{ ...lines[0]!, isDropped: true }] }, ['blocks Đã bỏ hết', 'informs đã bỏ 1 dòng']],
  ['no quantity', { lines: [{ ...lines[0]!, sl: 0 }] }, ['blocks chưa có số lượng']],
  ['accepted before', { orderOfCode: 'VPP-1' }, ['blocks không nhận lần thứ hai']],
])('a letter: %s', (_, more, expected) => {
  const checks = canhBaoVanBan({ ...letter, ...more }, session)
  // The length is compared first, so that an extra, unexpected check fails the case too.
  expect(checks).toHaveLength(expected.length)
  for (const [at, text] of expected.entries()) {
    const [kind, ...words] = text.split(' ')
    expect(checks[at]).toMatchObject({ kind, text: expect.stringContaining(words.join(' ')) as string })
  }
})

test('the letter that the page prints is read as it was written', () => {
  // The names hold numbers of their own, which must not be mistaken for the quantity.
  const items = [
    { productId: 'x', name: 'Giấy ghi chú 3 x 3', unit: 'Xấp', quantity: 2 },
    { productId: 'y', name: 'Kẹp bướm 25 mm', unit: 'Hộp', quantity: 10 },
  ]
  const about = {
    department: 'Phòng Kỹ thuật',
    requesterName: 'An',
    sessionName: 'Đợt Quý 1/2026',
    maDK: 'VPP-2602-AB2C',
  }
  const markup = letterMarkup({ ...about, items, createdAt: new Date('2026-02-05') })
  // Ends of rows and blocks have to become line breaks before the remaining tags turn into blanks;
  // the other way round all the text would run together.
  const text = markup
    .replace(/<style>.*<\/style>/s, '')
    .replace(/<(?:br|\/tr|\/p|\/div|\/h1)[^>]*>/g, '\n')
    .replace(/<[^>]+>/g, ' ')
  expect(printedRequest(text)).toMatchObject({ co_duyet_lanh_dao: false })
  expect(printedRequest(`${text}\nKý số: Phó Tổng Giám đốc Lê Văn Quang`)).toMatchObject({
    ma_dk: about.maDK,
    don_vi: about.department,
    ngay_van_ban: '05/02/2026',
    nguoi_lap: 'An',
    co_duyet_lanh_dao: true,
    nguoi_ky: [{ chuc_danh: 'Phó Tổng Giám đốc', ho_ten: 'Lê Văn Quang' }],
    mat_hang: [
      { ten_hang: 'Giấy ghi chú 3 x 3', dvt: 'Xấp', so_luong: '2' },
      { ten_hang: 'Kẹp bướm 25 mm', so_luong: '10' },
    ],
  })
})
