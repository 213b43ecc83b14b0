// A year's yield against its standard, and the workbook that tells lots and season.
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { HARVEST } from '#records/harvest'
import { YEAR_PLANS } from '#records/plans'
import { YIELD_TRACKING, type YieldTracking } from '#records/yield-tracking'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { db, doc, setDoc } from '#utils/db'
import { addSheet, newWorkbook, workbookBytes } from '#utils/papers/excel'
import { SEASON_SHARES } from './constants'
import { daysOfYear, monthShares, seasonPassed, standardPercents } from './core/season'
import { actualsOf, yearPlanKg, seriesOf, type Sources, trackOf } from './core/series'
import { dayInCell, numberInCell, curveOf, readTracking, trackingSheets } from './core/tracking-sheet'
import { SanluongTheoDoi, trackingChoice } from './tracking'
import { SanluongTdImport } from './tracking-import'

/**
 * January 12 and eleven months of 8 make exactly 100 percent.
 */
const even = Object.fromEntries(SEASON_SHARES.map((_, at) => [at + 1, at ? 8 : 12]))
/**
 * Only January has a yield, so the share of the season that has passed can be worked out by hand;
 * the team is the first two letters of the code.
 */
const lot = (code: string, first: number, to = '1') => ({
  loKey: lotKeyOf(code),
  ma: code,
  doi: code.slice(0, 2),
  to,
  dienTich: 10,
  tuoi: 5,
  thang: SEASON_SHARES.map((_, at) => (at ? 0 : first)),
})
/**
 * The season is given for 2025 alone, so every share asked for 2026 has to come from an earlier
 * year. The harvest ends on 31 January, which makes that month a full one.
 */
const record: YieldTracking = {
  nam: 2026,
  ngayCuoi: '2026-01-31',
  hsNam: null,
  kh: { Cty: 500_000, VA: 100_000 },
  mua: { 2025: even },
  curve: [{ tuoi: 5, nsNam: 1000 }],
  hsLn: null,
  mhThamSo: { a: 1.5 },
  uoc: { Cty: 480_000 },
  ngay: [{ d: '2026-01-31', Cty: 30, VA: 10, QB: 20, SV: 0, TR: 0, UB: 0, JV: 0 }],
  lo: [lot('VA-1', 1001), lot('QB2', 800)],
}
const sources = (more: Partial<Sources> = {}): Sources => ({ nam: 2026, record, panels: [], keyOf: lotKeyOf, ...more })

// A cell may hold a serial day number, whose fraction is the time of day and falls away, or a text
// with the day somewhere in it. The last two are numbers for days in 1941 and 2119, which are
// refused with an empty text.
test.each([
  [45292, '2024-01-01'],
  [45292.7, '2024-01-01'],
  ['ngày 2024-03-05, thứ ba', '2024-03-05'],
  [15000, ''],
  [80000, ''],
])('the day in %s', (cell, day) => expect(dayInCell(cell)).toBe(day))

test('the season: this year, earlier years, the usual one; a model only where it is one of a year', () => {
  expect(numberInCell('1 234,5')).toBe(1234.5)
  expect(monthShares({ 2025: even }, 2026, 'kh')[0]).toBe(12)
  // January is the mean of 12 and 6. February has 8 in one year and nothing in the other, and the
  // gap counts as 0, so the mean is 4.
  expect(monthShares({ 2024: even, 2025: { 1: 6 } }, 2026, 'bq').slice(0, 2)).toEqual([9, 4])
  expect(monthShares({}, 2026, 'kh')).toBe(SEASON_SHARES)
  // Ten of 31 days at a January share of 6 give 6 × 10 / 31, about 1.94.
  expect(seasonPassed([6, ...SEASON_SHARES.slice(1)], '2026-01-10')).toBeCloseTo(1.94, 2)
  const days = daysOfYear(2028)
  expect(days).toHaveLength(366)
  // All the weight lies on the first 183 days of the leap year, so the curve is full at index 182.
  const model = days.map((d, at) => ({ d, v: at < 183 ? 1 : 0 }))
  expect(standardPercents(days, model, SEASON_SHARES)[182]).toBe(100)
  // A model of 300 days does not cover the 366, so the month shares take over and the curve still
  // ends at 100.
  expect(standardPercents(days, model.slice(0, 300), SEASON_SHARES).at(-1)).toBeCloseTo(100)
  // Weights that add up to 0 cannot be turned into percents; the month shares step in, and 31
  // January stands at January's share.
  const none = model.map(({ d }) => ({ d, v: 0 }))
  expect(standardPercents(days, none, SEASON_SHARES)[30]).toBeCloseTo(SEASON_SHARES[0]!)
})

test('actuals by team, plans in kg and tonnes, and each level of the series', () => {
  const bucket = (t: number) => ({ mn: 0, qkn: 0, chenF: 0, chenQ: 0, dayF: 0, dayQ: 0, dongF: 0, dongQ: 0, t })
  // The unknown store counts for the company only, so Cty is 100 + 50 + 7 = 157, and the __tm
  // entry is left out. The day with a zero total gives no row and does not move the last day.
  const actuals = actualsOf(2026, {
    '2026-01-02': { 'NT Veloa': bucket(100), 'Đội SX Quenby': bucket(50), 'Kho khác': bucket(7), __tm: bucket(99) },
    '2026-01-05': { 'NT Veloa': bucket(0) },
  })
  expect(actuals).toEqual({ nam: 2026, ngay: { '2026-01-02': { Cty: 157, VA: 100, QB: 50 } }, ngayCuoi: '2026-01-02' })
  // Team x has no prefix: it gets no entry of its own but counts in the company's sum of
  // 4,000,000. Where khTapDoan is given it wins over that sum, and its tonnes become kg.
  const doi = { v: { khNam: 3_000_000 }, x: { khNam: 1_000_000 } }
  const prefix = (team: string) => (team === 'v' ? 'VA' : '')
  expect(yearPlanKg({ doi, khTapDoan: 15_000 }, prefix)).toEqual({ VA: 3_000_000, Cty: 15_000_000 })
  expect(yearPlanKg({ doi }, prefix)).toEqual({ VA: 3_000_000, Cty: 4_000_000 })

  // The plan that was read wins over the 100,000 in the workbook.
  expect(seriesOf(sources({ actuals, plan: { VA: 9 } }), 'doi', 'VA')).toMatchObject({
    tong: 100,
    kh: 9,
    ten: 'Đội Veloa',
  })
  // Without accepted harvest the daily rows and the plan of the workbook are used.
  expect(seriesOf(sources(), 'cty', '')).toMatchObject({ tong: 30, kh: 500_000, donVi: 'ngày' })
  expect(seriesOf(sources({ actuals, record: undefined }), 'lo', 'VA1')).toMatchObject({ thieuFile: true })
  expect(seriesOf(sources(), 'to', 'VA|1')).toMatchObject({ tong: 1001, ten: 'Điểm tiếp nhận VA — 1' })
  expect(seriesOf(sources(), 'lo', 'none')).toBeUndefined()
  // Two workers with equal areas on one lot share its 1,001 kg; half is 500.5, which is rounded to
  // 501.
  const panels = ['a', 'b'].map((idnhanvien) => ({ idvc_danhmuc_lo: 'VA1', idnhanvien, dien_tich: 2 }))
  expect(seriesOf(sources({ panels }), 'cn', 'a')).toMatchObject({
    thuc: [501, ...SEASON_SHARES.slice(1).map(() => 0)],
    tong: 501,
  })

  const track = trackOf(seriesOf(sources(), 'to', 'VA|1')!, [12, 20, 100], monthShares({ 2025: even }, 2026, 'kh'))
  expect(track.actual.slice(0, 3)).toEqual([1001, null, null]) // ends where the harvest has come to
  expect(track).toMatchObject({ planned: false, target: (1001 / 12) * 100 })
  // The same lot with an earlier last day, so that January counts only in part.
  const until = (ngayCuoi: string) => seriesOf(sources({ record: { ...record, ngayCuoi } }), 'lo', 'VA1')!
  const shares = monthShares({ 2025: even }, 2026, 'kh')
  // Twenty of 31 days are about 7.74 % of the season, which puts the year near 12,930 kg instead
  // of the 8,342 of a full January.
  expect(trackOf(until('2026-01-20'), [12, 20, 100], shares).target).toBeCloseTo((1001 / ((12 * 20) / 31)) * 100)
  expect(trackOf(until('2026-01-02'), [12, 20, 100], shares).target, 'two days tell nothing of a year').toBe(0)
})

test('the workbook gives back what it was made of; totals among the lots are told, and real yields by age', () => {
  // The names get a space in front and capitals, so the sheets must be found without an exact
  // match.
  const sheets = trackingSheets(record).map(({ name, rows }) => ({
    name: ` ${name.toUpperCase()}`,
    rows: [...rows] as unknown[][],
  }))
  // The row of totals is skipped and counted in boQua, while SV9 is a lot like the others.
  sheets[2]!.rows.push(['CỘNG VA', '', '', 20, '', 1001], ['SV9', 'SV', '2', 4, 6, 400])
  // The Set holds the lot keys that are known, so QB2 and SV9 are read but reported in lechMa.
  const read = readTracking(sheets, lotKeyOf, new Set(['VA1']))
  expect(read).toMatchObject({ nam: 2026, ngayCuoi: '2026-01-31', kh: record.kh, uoc: record.uoc, mua: record.mua })
  expect(read).toMatchObject({ ngay: record.ngay, mhThamSo: { a: 1.5 }, hsLn: null, boQua: 1, lechMa: ['QB2', 'SV9'] })
  expect(read.lo.slice(0, 2)).toEqual(record.lo)
  // The yields come from the lots and not from the 1,000 in the record's own curve. Age 6 has only
  // SV9: 400 kg from 4 ha in 12 % of the season.
  expect(read.curve).toEqual([
    { tuoi: 5, nsNam: 750.4 }, // 1,801 kg from 20 ha in 12 % of the season
    { tuoi: 6, nsNam: 833.3 },
  ])
  // With so little of the season passed, no yearly yield is estimated.
  expect(curveOf(record.lo, 0.01)).toEqual([])
  // Shares written as fractions of 1 come back as percents.
  const parts = trackingSheets({
    ...record,
    mua: { 2025: Object.fromEntries(SEASON_SHARES.map((one, at) => [at + 1, one / 100])) },
  })
  expect(readTracking(parts as never, lotKeyOf, new Set()).mua[2025]![1]).toBe(SEASON_SHARES[0])
  // The unit in the heading decides: 2.500,5 under tonnes is 2,500,500 kg, while 2.400.000 under
  // kg stays as it is. Dots part the thousands and the comma the decimals.
  const office = [
    ['Đơn vị', 'Kế hoạch năm (tấn)', 'Ước cả năm (kg)'],
    ['Công ty', '15.000', ''],
    ['Đội SX Veloa', '2.500,5', '2.400.000'],
  ]
  const named = sheets.map((sheet) => (/KH/.test(sheet.name) ? { ...sheet, rows: office } : sheet))
  const plans = { kh: { Cty: 15_000_000, VA: 2_500_500 }, uoc: { VA: 2_400_000 } }
  expect(readTracking(named, lotKeyOf, new Set())).toMatchObject(plans)
  // Puts other daily rows in place of the first sheet and leaves the rest as they are.
  const days = (...rows: unknown[][]) => [{ name: 'Ngày', rows: [['Ngày', 'VA'], ...rows] }, ...sheets.slice(1)]
  // The month's subtotal row is passed over, and 05/01/2026 is read day first, as 5 January.
  const kept = readTracking(days(['Tháng 1', 9], ['05/01/2026', '1.234 kg']), lotKeyOf, new Set()).ngay
  expect(kept).toMatchObject([{ d: '2026-01-05', VA: 1234 }])
  // There is no month 25, and 1.2.3 is no number. Both stop the reading, and the message names row
  // 2 because the heading is row 1.
  for (const row of [
    ['12/25/2026', 5],
    ['05/01/2026', '1.2.3'],
  ])
    expect(() => readTracking(days(row), lotKeyOf, new Set())).toThrow('Sheet "Ngày", dòng 2')
  expect(() => readTracking(sheets.slice(1), lotKeyOf, new Set())).toThrow('Không thấy sheet "Ngày"')
  // The sheets are shared by the whole test and SV9 was added further up, so this second row has
  // to come after the readings that must succeed.
  sheets[2]!.rows.push(['SV9', 'SV', '2', 4, 6, 400]) // would count twice
  expect(() => readTracking(sheets, lotKeyOf, new Set())).toThrow('lô SV9 có hai dòng')
})

test('imported twice, the year is the same; years are kept apart, and a failed reading is no empty one', async () => {
  const { documents } = await withBackend({
    [`${HARVEST}/a`]: { importDate: '2026-02-03', donVi: 'NT Veloa', tongQKho: 40 },
    [`${YEAR_PLANS}/2026`]: { year: 2026, khTapDoan: 2 },
  })
  // Must come before parse, while no file has been read yet.
  await expect(SanluongTdImport.commit()).rejects.toThrow('Chưa đọc file.')
  const book = await newWorkbook()
  for (const sheet of trackingSheets(record)) addSheet(book, sheet)
  await SanluongTdImport.parse(new Blob([await workbookBytes(book)]))
  await SanluongTdImport.commit()
  // The time of writing is taken out, as it may differ between two imports of the same file.
  const { updatedAt: _first, ...first } = documents.get(`${YIELD_TRACKING}/2026`)!
  // Adds the season of another year between the imports; the second one must leave it there and
  // not replace the whole map.
  documents.commit([{ set: `${YIELD_TRACKING}/2026`, data: { mua: { 2019: even } }, merge: true }])
  await SanluongTdImport.commit()
  const { updatedAt: _second, ...second } = documents.get(`${YIELD_TRACKING}/2026`)!
  expect(second).toEqual({ ...first, mua: { 2019: even, 2025: even } })

  await SanluongTheoDoi.show(2026, true)
  // The 40 kg are the accepted harvest, which goes before the workbook's 30, and the plan of 2
  // tonnes is 2,000 kg.
  expect(SanluongTheoDoi.chuoi()).toMatchObject({ tong: 40, kh: 2000 })
  // Reading another year must not change which year the tab shows.
  await SanluongTheoDoi.load(2025)
  expect(trackingChoice.nam).toBe(2026)
  expect(SanluongTheoDoi.uocNam()).toBe(480_000)

  vi.spyOn(console, 'warn').mockReturnValue()
  // With nobody signed in the forced reading fails, which is logged and does not throw.
  await withBackend({}, { as: null })
  await SanluongTheoDoi.load(2026, true)
  expect(SanluongTheoDoi.uocNam()).toBe(480_000) // what was there stays
  await withBackend({}, { as: { uid: 'head', role: 'user' } })
  // A plain user may not write the tracking record, whatever the page offers.
  const forged = setDoc(doc(db, YIELD_TRACKING, '2026'), { nam: 2026 })
  await expect(forged).rejects.toMatchObject({ code: 'permission-denied' })
})
