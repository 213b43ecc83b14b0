/*
 * These tests pin down the settlement of materials from a single figure up to the stored record.
 * The first ones call pure functions: reading and showing numbers, choosing the month in work,
 * working out norms, and parsing sheets given as arrays of rows. The later ones run against a test
 * backend, where a month goes out through `fillSheet`, comes back through `readMonthSheets` and is
 * stored by `storeImport`, with a colleague's edits made in between. They set the shared object
 * `TabVatTu` directly, so its months, norms and pending import are emptied after each test.
 */
import { Workbook } from 'exceljs'
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { MATERIALS_SETTLEMENT, monthId, NORMS_ID, SETTLED_SITE, type SettledMonth } from '#records/materials-settlement'
import '#sanxuat/perm'
import { doc, db, setDoc } from '#utils/db'
import { readSheets } from '#utils/papers/excel'
import { publish } from '#utils/modules'
import { figureText, readFigure } from './core/numbers'
import {
  readMonthSheets,
  docSheetQT,
  checkRunningTotals,
  sectionOfHeading,
  otherYear,
  sameMonth,
  unreadFigures,
  untilNow,
  withFigures,
} from './core/sheets'
import { bangQT, monthInWork } from './core/table'
import { latexOf, TabVatTu } from './settlement'
import { fillSheet, storeImport, monthsThere } from './spreadsheets'

// A lone dot before three digits groups thousands, unless the number starts with 0: 1.234 is 1234,
// but 0.065 stays a fraction. With both signs present, the later one is the decimal sign. Text
// without digits gives null, not 0, so that an empty cell differs from a zero.
test.each([
  ['1.234', 1234],
  ['-1.234', -1234],
  ['0.065', 0.065],
  ['1,234.5', 1234.5],
  ['1.234,5', 1234.5],
  ['12,5', 12.5],
  ['12.5 kg', 12.5],
  ['kg', null],
  ['', null],
])('"%s" reads as %s', (text, value) => expect(readFigure(text)).toBe(value))

// What rounds to zero loses its minus sign as well, and null shows as an empty text. The second
// argument limits the decimals.
test('numbers show without zeros at the end', () => {
  expect([1234.5, 2.5, 0.0004, -0.0001, null].map((value) => figureText(value))).toEqual([
    '1.234,5',
    '2,5',
    '0',
    '0',
    '',
  ])
  expect(figureText(12.34, 1)).toBe('12,3')
})

// The 15th itself still belongs to the month before, and in January that is December of the
// previous year.
test('the month in work is the last one until the 15th', () => {
  expect(monthInWork('2026-01-10')).toEqual({ nam: 2025, thang: 12 })
  expect(monthInWork('2026-05-15')).toEqual({ nam: 2026, thang: 4 })
  expect(monthInWork('2026-05-16')).toEqual({ nam: 2026, thang: 5 })
})

const month = (thang: number, data: Partial<SettledMonth>): SettledMonth => ({
  factory: SETTLED_SITE,
  nam: 2026,
  thang,
  ...data,
})

test('norms: a typed one goes first, a computed one follows output and configuration, also in past months', () => {
  const months = {
    1: month(1, { sl: { ha: 100 }, tt: { lt_nh3: 1500 }, dmTay: { lt_zno: 7 } }),
    2: month(2, { sl: { ha: 50, la: 10 }, tt: { lt_nh3: 1000, x: 4 }, them: { x: { s: 'LT', g: '', t: 'Muối' } } }),
  }
  // Month 2 is in view here, so the `lk` fields add up months 1 and 2.
  const row = (id: string, norms = {}) => bangQT(months, 2, norms).find((one) => one.id === id)
  // The catalogue gives 16 per tonne of HA and 11.5 per tonne of LA: month 2 is 50 × 16 + 10 ×
  // 11.5 = 915, month 1 is 1600, together 2515.
  expect(row('lt_nh3')).toMatchObject({ tt: 1000, dm: 915, dmNguon: 'dm', cl: 85, lkTT: 2500, lkDM: 2515, lkCL: -15 })
  // A changed norm also reaches back: month 1 becomes 100 × 10 = 1000, month 2 becomes 500 + 115 =
  // 615. LA keeps its 11.5.
  expect(row('lt_nh3', { norm: { lt_nh3: { ha: 10 } } })).toMatchObject({ dm: 615, lkDM: 1615 })
  expect(row('lt_nh3', { cach: { lt_nh3: 'tt' } })).toMatchObject({ dm: 1000, dmNguon: 'tt', cl: 0, lkDM: 2500 })
  // The 7 typed in month 1 stands, and the computed 7.5 of month 2 is added to it.
  expect(row('lt_zno')).toMatchObject({ tt: null, dm: 7.5, cl: null, lkTT: 0, lkDM: 14.5 })
  // A row of the month's own has no catalogue norm, so its use counts as its norm; without a group
  // it lands in `hc`.
  expect(row('x')).toMatchObject({ t: 'Muối', g: 'hc', them: true, dm: 4, pt: 100 })
  expect(row('va_do')).toMatchObject({ dm: null, dmNguon: 'thieu', lkTT: null, lkCL: null })
})

test('latex of a month: weighed, counted or by litres', () => {
  const rows = {
    a: { loai: 'HA', kgTay: 900, kg: 1 },
    b: { loai: 'HA', lit: 100 },
    c: { loai: 'LA', lit: 100, tyTrong: 0.95 },
  }
  // HA is 900 from `kgTay`, which goes before `kg`, plus 100 litres × 0.94, the density used when
  // none is given. A day whose only mass is 0 is not counted.
  expect(latexOf([{ tc: rows as never }, { tc: { d: { loai: 'HA', kg: 0 } } }, {}])).toEqual({
    kg: { HA: 994, LA: 95 },
    days: 1,
  })
})

test('a sheet: sections, own rows, explanation and signers; subtotals are no items', () => {
  expect(['II/ Dây chuyền ly tâm', 'Hệ thống xử lý nước thải', 'X / Cho vật tư', 'NH3'].map(sectionOfHeading)).toEqual([
    'LT',
    'XL',
    'CT',
    '',
  ])
  // The NH3 row above the first section is ignored. Within the section two names of one material
  // add up, 1200 + 50 = 1250, and an unknown name gets an id made of its section and text. Củi has
  // only running totals and is dropped.
  const read = docSheetQT([
    ['Tháng 5 năm 2026'],
    ['ĐƠN VỊ', 'THỰC TẾ'],
    ['NH3', 5, 5],
    ['II/ Dây chuyền ly tâm'],
    ['2/ Nhiên liệu'],
    ['NH3', '1.200', 1100, '', '', 5200, 5000],
    ['Amoniac (NH3)', 50, ''],
    ['Than đá', '', 12],
    ['Củi', '', '', '', '', 9, 9],
    ['Cộng (2)', 1250],
    ['Giải trình:'],
    ['NH3 vượt\r\n do bồn lâu ngày'],
    ['QUẢN ĐỐC', '', '', '', '', 'LẬP BẢNG'],
    ['', '', '', '', '', 'Lan'],
    ['Hùng'],
  ])
  expect(read).toEqual({
    thang: 5,
    nam: 2026,
    tt: { lt_nh3: 1250 },
    dmTay: { lt_nh3: 1100, x_lt_than_đa: 12 },
    them: { x_lt_than_đa: { s: 'LT', g: 'nl', t: 'Than đá', dv: '' } },
    lk: { lt_nh3: { tt: 5200, dm: 5000 } },
    giaiTrinh: 'NH3 vượt do bồn lâu ngày',
    ky: { quanDoc: 'Hùng', lapBang: 'Lan' },
    la: ['Than đá'],
  })
  const title = [['Tháng 5 năm 2026']]
  const months = readMonthSheets(
    [' t 3 ', 'Tháng 1', 'T4', 'T5', 'T13'].map((ten, at) => ({ ten, aoa: at > 1 ? title : [] })),
  )
  // The month in the title wins over the sheet's name, so even T13 is taken as month 5. Without a
  // title, ' t 3 ' still counts by its name, while 'Tháng 1' does not.
  expect(months.map(({ thang }) => thang)).toEqual([3, 5, 5, 5])
  const wrong = readMonthSheets([
    { ten: 'T4', aoa: [['II/ Dây chuyền ly tâm'], ['NH3', '1.2.3', '#REF!'], ['Củi', '-', '']] },
  ])
  expect(unreadFigures(wrong)).toContain('T4 dòng 2 (NH3): "1.2.3", "#REF!"')
  const unitsPutIn = [['ĐƠN VỊ', 'ĐVT', 'THỰC TẾ', 'ĐỊNH MỨC'], ['II/ Dây chuyền ly tâm'], ['NH3', 'kg', 5, 6]]
  const template = [['ĐƠN VỊ', 'THỰC TẾ', 'ĐỊNH MỨC'], ['II/ Dây chuyền ly tâm'], ['NH3', '', 6]]
  // T1 has an extra unit column, which moves the actual figures from B to C; T2 has a norm but no
  // actual figure.
  const edited = withFigures([unitsPutIn, template].flatMap((aoa, at) => readMonthSheets([{ ten: `T${at + 1}`, aoa }])))
  expect(edited.empty).toEqual(['T2'])
  expect(unreadFigures(edited.months)).toContain('T1 THỰC TẾ ở cột C, mẫu là cột B')
  expect(sameMonth(months)).toContain('T4, T5, T13 cùng ghi tháng 5')
  const years = readMonthSheets([1, 2].map((one) => ({ ten: `T${one}`, aoa: [[`THÁNG ${one} NĂM ${2028 - one}`]] })))
  expect(otherYear(years)).toContain('Sheet T2 ghi năm 2026, không phải 2027')
  expect(untilNow(years, 2027, '2027-01')).toMatchObject({ months: [{ thang: 1 }], later: ['T2'] })
  expect(checkRunningTotals([read])).toEqual({
    lech: [{ id: 'lt_nh3', ten: 'Amoniac (NH3)', tuCong: 1250, excel: 5200 }],
    tong: 1,
  })
  // 1250 from the file and 3950 from the stored month 2 make the 5200 of the sheet.
  expect(
    checkRunningTotals([read], { 2: { tt: { lt_nh3: 3950 } } }).lech,
    'the page has the month that the file lacks',
  ).toEqual([])
})

afterEach(() => {
  Object.assign(TabVatTu, { _thangs: {}, _ch: {}, _nhap: null })
})

test('an exported month comes back unchanged, and its output stays', async () => {
  const id = `${MATERIALS_SETTLEMENT}/${monthId(2026, 5)}`
  const stored = month(5, {
    sl: { ha: 100, la: 20 },
    tt: { lt_nh3: 1234.5, va_do: 0.065, xl_men: -5, x_ct_gie_lau: 3 }, // given back
    them: { x_ct_gie_lau: { s: 'CT', g: 'ct', t: 'Giẻ lau', dv: '' } },
    giaiTrinh: 'Dòng một\nDòng hai',
  })
  const { documents } = await withBackend({
    [id]: stored,
    [`${MATERIALS_SETTLEMENT}/${NORMS_ID}`]: { factory: SETTLED_SITE, suaBoi: 'Hoa' },
    'categoryPersonnel/hoa': { hoTen: 'Hoa', status: 'active' },
  })
  publish({ currentUser: { id: 'tester', uid: 'tester', role: 'admin', name: 'Bình' } })
  Object.assign(TabVatTu, { _nam: 2026, _thang: 5, _thangs: { 5: stored }, _ch: { ky: { quanDoc: 'Hùng' } } })
  const book = new Workbook()
  fillSheet(book.addWorksheet('T5'))
  const sheets = await readSheets((await book.xlsx.writeBuffer()) as ArrayBuffer)
  const list = readMonthSheets(sheets.map(({ name, rows }) => ({ ten: name, aoa: rows })))
  // The negative figure, the small fraction and the line break in the explanation must all survive
  // the way through the workbook.
  expect(list[0]).toMatchObject({
    tt: stored.tt,
    them: stored.them,
    giaiTrinh: stored.giaiTrinh,
    ky: { quanDoc: 'Hùng' },
  })

  documents.update(id, { tt: { old: 1 } })
  // With another year in view, too, the preview says what it would replace.
  Object.assign(TabVatTu, { _nam: 2027, _thangs: {} })
  // The year in view has no months loaded, so this can only come from the backend.
  const co = await monthsThere(2026, 5)
  expect(co[5]).toMatchObject({ tt: { old: 1 } })
  TabVatTu._nhap = {
    ten: 'a.xlsx',
    nam: 2026,
    ds: list,
    kiem: checkRunningTotals(list),
    laterSheets: [],
    emptySheets: [],
    storedMonths: co,
  }
  documents.update(id, { tt: { old: 2 } }) // a colleague's, since then
  // The first attempt is refused because `old` changed from 1 to 2 after the preview. It also
  // notes the newer state, so the second attempt goes through.
  expect(await storeImport()).toBe(false)
  expect(documents.get(id)).toMatchObject({ tt: { old: 2 } })
  expect(await storeImport()).toBe(true)
  // The norm was computed when exported, 100 × 16 + 20 × 11.5 = 1830, and comes back as a typed
  // one.
  expect(documents.get(id)).toMatchObject({ sl: stored.sl, tt: stored.tt, nguon: 'excel', dmTay: { lt_nh3: 1830 } })
  expect(documents.get<SettledMonth>(id)!.tt).not.toHaveProperty('old')
  expect(documents.get(`${MATERIALS_SETTLEMENT}/${NORMS_ID}`)).toMatchObject({ ky: { quanDoc: 'Hùng' } })

  TabVatTu._nam = 2026
  TabVatTu._thang = 5
  // An empty text takes the figure out of the record instead of storing 0.
  expect(await TabVatTu.luuO('tt', 'va_do', '')).toBe(true)
  await vi.waitFor(() =>
    expect(documents.get<SettledMonth>(id)!.tt).toEqual({ lt_nh3: 1234.5, xl_men: -5, x_ct_gie_lau: 3 }),
  )
  expect(await TabVatTu.luuO('tt', 'va_do', 'x')).toBe('refused')

  // A colleague entered another number while the cell still showed the old one; one's own last entry is none.
  documents.update(id, { tt: { lt_nh3: 1250 } })
  const told = vi.fn()
  publish({ showToast: told })
  await TabVatTu.luuO('tt', 'lt_nh3', '1300', '1.234,5')
  // The store now holds 1300, which is not what the cell showed, but this page wrote it itself, so
  // no second warning follows.
  await TabVatTu.luuO('tt', 'lt_nh3', '1310', '1.234,5')
  await vi.waitFor(() =>
    expect(told).toHaveBeenCalledWith(expect.stringContaining('1.250 (bạn nhập 1.300)'), 'warning'),
  )
  expect(told).toHaveBeenCalledTimes(1)
})

test('who only watches the settlement changes nothing past the page', async () => {
  await withBackend({}, { as: { uid: 'u', role: 'user' } })
  // `setDoc` goes around `requireRight`, so the refusal has to come from the backend.
  await expect(setDoc(doc(db, MATERIALS_SETTLEMENT, monthId(2026, 5)), month(5, {}))).rejects.toThrow('permission')
})
