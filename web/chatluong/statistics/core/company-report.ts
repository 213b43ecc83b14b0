// Reports for the company and its group: how they name grades, and the sheets of the yearly quality report.
import type { JudgedIndicator } from '#records/laboratory-standards'
import type { ColumnKind, ReportColumn, ReportSheet } from '#utils/papers/excel-report'
import { resultDecimals, type Statistics, statistics, type SvrLot } from '#chatluong/verdicts/core/evaluate'

// ---- grades

const given: Record<string, string> = {
  CV50: 'SVRCV50',
  CV60: 'SVRCV60',
  L: 'SVR L',
  '3L': 'SVR 3L',
  '5': 'SVR 5',
  '10': 'SVR 10T',
  '10T': 'SVR 10T',
  '10C': 'SVR 10c',
  '10C1': 'SVR 10c1',
  '10C2': 'SVR 10c2',
  '10C3': 'SVR 10c3',
  '10C4': 'SVR 10c4',
  '20': 'SVR 20',
}
/**
 * Each short name becomes two keys, itself and the same with "SVR " before it, so '10C2' and 'SVR
 * 10C2' both lead to 'SVR 10c2'. The keys must be in capitals with single spaces, since
 * `canonicalGrade` brings a spelling to that form before it looks it up.
 */
const canonical = new Map(
  Object.entries(given).flatMap(([name, grade]) => [name, `SVR ${name}`].map((one) => [one, grade])),
)
// Only this spelling, without a space before the bracket, is known. The key has to be in capitals
// and composed letters (NFC) to match what the lookup makes of typed text.
canonical.set('SVR 10(TẠP)', 'SVR 10T')

/** One name for all spellings of a grade; others stay as they are. */
export const canonicalGrade = (grade = '') =>
  canonical.get(grade.normalize('NFC').trim().toUpperCase().replace(/\s+/g, ' ')) ?? grade

/** As people write it. */
export const gradeLabel = (grade: string) => grade.replace(/^SVRCV/, 'SVR CV')

// ---- results of many lots

const resultKeys = ['CB', 'TRO', 'BH', 'NITO', 'PRI', 'Po', 'MAU', 'ML'] as const
export type ResultKey = (typeof resultKeys)[number]
/**
 * The lists are flat: once a result is in, nothing tells which lot it came from. `lots` holds
 * keys, so that its size counts distinct lots.
 */
export type GradeResults = Record<ResultKey, number[]> & { lots: Set<string> }
export type ByGrade = Record<string, GradeResults>
/** By the number of the month. */
export type FactoryYear = Map<number, ByGrade>

const noResults = (): GradeResults => ({
  lots: new Set(),
  CB: [],
  TRO: [],
  BH: [],
  NITO: [],
  PRI: [],
  Po: [],
  MAU: [],
  ML: [],
})
const lotValues = (lot: SvrLot, key: ResultKey) => (key === 'PRI' ? lot.PRI_pri : key === 'Po' ? lot.PRI_po : lot[key])

/**
 * Changes `months` in place and makes the month and the grade when a first lot needs them. Call it
 * once for each lot: a repeated key leaves the set as it was, but the results would be pushed a
 * second time and weigh double in the mean.
 */
export function addLot(months: FactoryYear, month: number, grade: string, key: string, lot: SvrLot) {
  let grades = months.get(month)
  if (!grades) months.set(month, (grades = {}))
  const own = (grades[grade] ??= noResults())
  own.lots.add(key)
  for (const one of resultKeys) own[one].push(...lotValues(lot, one))
}

/**
 * Both ends are included, and a month without lots is passed over. The same month as `first` and
 * `last` gives a copy of that month alone, which is how the sheet of a single month is made.
 */
export function joinMonths(months: FactoryYear, first: number, last: number): ByGrade {
  const found: ByGrade = {}
  for (let month = first; month <= last; month++)
    for (const [grade, results] of Object.entries(months.get(month) ?? {})) {
      const own = (found[grade] ??= noResults())
      for (const lot of results.lots) own.lots.add(lot)
      // `concat` makes a new list, so the months keep their own and can be joined again for
      // another sheet.
      for (const key of resultKeys) own[key] = own[key].concat(results[key])
    }
  return found
}

// ---- "Phụ lục 18"

export const columnKinds: Record<number, ColumnKind> = { 0: 'so', 1: 'so1', 2: 'so2', 3: 'so3' }

type Figure = keyof Statistics
const titles: Record<Figure, string> = { mean: 'X', sd3: '3Sd', upper: 'X+3Sd', max: 'Xmax', min: 'Xmin' }
const spread: readonly Figure[] = ['mean', 'sd3', 'upper']
const both: readonly Figure[] = ['min', 'mean', 'max']
/**
 * `key` names the list in `GradeResults`, `of` the indicator whose decimals apply; they differ for
 * Po, which is 'P0' among the indicators. The headings and the cells both run through this table,
 * so a change here moves the two together.
 */
const groups: readonly { key: ResultKey; of: JudgedIndicator; title: string; figures: readonly Figure[] }[] = [
  { key: 'CB', of: 'CB', title: 'TẠP CHẤT', figures: spread },
  { key: 'TRO', of: 'TRO', title: 'TRO', figures: spread },
  { key: 'BH', of: 'BH', title: 'BAY HƠI', figures: ['mean', 'max'] },
  { key: 'NITO', of: 'NITO', title: 'NITƠ', figures: both },
  { key: 'Po', of: 'P0', title: 'Po', figures: both },
  { key: 'PRI', of: 'PRI', title: 'PRI', figures: both },
  { key: 'MAU', of: 'MAU', title: 'MÀU', figures: both },
  { key: 'ML', of: 'ML', title: "ML (1'+4) 100°C", figures: both },
]

/** Without a spread there is nothing to add to the mean. */
export const statisticOf = (found: Statistics | undefined, name: Figure) =>
  !found || (!found.sd3 && (name === 'sd3' || name === 'upper')) ? null : found[name]

/**
 * Compares by character code, so 'SVR 10T' comes before 'SVR 5'.
 */
const compare = (one: string, other: string) => (one < other ? -1 : Number(one > other))

/** `month`: its number, or the name of several months, "Tháng 1-6". */
export function testResultsSheet(factory: string, month: string | number, year: number, grades: ByGrade): ReportSheet {
  const number = Number(month)
  // The name of several months turns into NaN and fails this test. The number 3 gives "THÁNG 03"
  // and the sheet "T3", while "Tháng 3-5" stays as the period and names the sheet "Thang 3-5".
  const isMonth = Number.isInteger(number) && number > 0
  const period = isMonth ? `THÁNG ${String(number).padStart(2, '0')}` : String(month)
  const columns = groups.flatMap(({ of, title, figures }) =>
    figures.map((one): ReportColumn => ({
      ten: titles[one],
      nhom: title,
      rong: 6.5,
      kieu: columnKinds[resultDecimals[of]],
    })),
  )
  return {
    sheet: isMonth ? `T${number}` : String(month).replace('Tháng', 'Thang'),
    huong: 'ngang',
    maBM: ['Phụ lục 18', 'TT-QLCL-04/05/1'],
    tieuDe: 'BẢNG TỔNG HỢP KẾT QUẢ KIỂM NGHIỆM CAO SU SVR',
    phuDe: `${period} · NĂM ${year} · NHÀ MÁY: ${factory}`,
    cot: [
      { ten: 'PKN', nhom: 'TỔNG SỐ LÔ', rong: 6, kieu: 'so' },
      { ten: 'Nhà máy', nhom: 'TỔNG SỐ LÔ', rong: 6.5, kieu: 'so' },
      { ten: 'Hạng dự kiến', rong: 10, kieu: 'ma' },
      ...columns,
    ],
    dong: Object.entries(grades)
      .filter(([, { lots }]) => lots.size)
      .sort(([one], [other]) => compare(one, other))
      .map(([grade, results]) => [
        results.lots.size,
        results.lots.size,
        gradeLabel(grade),
        ...groups.flatMap(({ key, of, figures }) => {
          // Statistics are worked out anew from the pooled results, not averaged from figures of
          // lots or months. When nothing is found for an indicator, its cells are null, and the
          // row keeps its length.
          const found = statistics(results[key], resultDecimals[of])
          return figures.map((one) => statisticOf(found, one))
        }),
      ]),
    ky: ['LẬP BIỂU', 'PHÒNG QLCL'],
  }
}

// ---- the year of a factory

interface Split {
  /** Tonnes that met the standard, and that fell out of their grade. */
  pass: number
  rh: number
}
export interface MonthRow {
  month: string | number
  grades: Record<string, Split>
  /** Tonnes of exceptions. */
  nl: number
  totalPass: number
  pct: number
  rh: number
  /**
   * Running sum of passed, downgraded and exceptional tonnes from January to this month.
   */
  cumTotal: number
}
export interface FactorySheet {
  fName: string
  /**
   * The grades in the order of their columns. Headings, monthly rows and the total row follow this
   * one list, and a grade left out of it is not shown even if a row has it.
   */
  cols: readonly string[]
  dataRows: readonly MonthRow[]
  tcGrades: Record<string, Split>
  grandNL: number
  grandPass: number
  grandPct: number
  grandRH: number
  grandTotal: number
  /** What readers must know of the figures. */
  notes?: readonly string[]
}

export function qualitySheet(input: FactorySheet, year: number): ReportSheet {
  const { fName, cols, dataRows, tcGrades, grandNL, grandPass, grandPct, grandRH, grandTotal, notes = [] } = input
  const tons = { rong: 8, kieu: 'so2' } as const
  const TOTAL = 'TỔNG CỘNG'
  // Two cells for each grade, passed and then downgraded, in the order of the headings below. A
  // grade missing from a month gives two zeros, so the later cells do not shift.
  const cells = (grades: Record<string, Split>) =>
    cols.flatMap((grade) => [grades[grade]?.pass || 0, grades[grade]?.rh || 0])
  return {
    sheet: fName,
    huong: 'ngang',
    tieuDe: `TỔNG HỢP CHẤT LƯỢNG MỦ SVR QUA KẾT QUẢ KIỂM NGHIỆM NĂM ${year}`,
    phuDe: `Phòng QLCL · Nhà máy: ${fName}`,
    donVi: 'Đơn vị tính: tấn',
    cot: [
      { ten: 'Tháng', rong: 6, kieu: 'ma' },
      { ten: 'Hạng dự kiến theo TCCS 112', rong: 10, kieu: 'ma' },
      ...cols.flatMap((grade) => {
        // 'SVR 10T' becomes '10T' and 'SVRCV50' becomes 'CV50', since the space is optional in the
        // pattern.
        const short = grade.replace(/^SVR\s*/, '')
        return [
          { ten: `${short} (tấn)`, nhom: gradeLabel(grade), ...tons },
          { ten: `${short} RH (tấn)`, nhom: gradeLabel(grade), ...tons },
        ]
      }),
      { ten: 'NL (tấn)', rong: 7.5, kieu: 'so2' },
      { ten: 'Đạt TCCS 112 (tấn)', nhom: TOTAL, rong: 10, kieu: 'so2' },
      { ten: '%', nhom: TOTAL, rong: 7, kieu: 'pt' },
      { ten: 'RH (tấn)', nhom: TOTAL, ...tons },
      { ten: 'Lũy kế (tấn)', rong: 10, kieu: 'so2' },
    ],
    dong: dataRows.map(({ month, grades, nl, totalPass, pct, rh, cumTotal }) => [
      month,
      'TCCS',
      ...cells(grades),
      ...[nl, totalPass, pct, rh, cumTotal].map((value) => value || 0),
    ]),
    tong: {
      nhan: 'TC',
      gia: [null, null, ...cells(tcGrades), grandNL, grandPass, grandPct, grandRH, grandTotal],
    },
    // One line, where it can: with a second one the twelve months and their signatures need another page.
    ghiChu: [
      ['Ghi chú: * RH: Rớt hạng · * TCCS: tiêu chuẩn cơ sở 112:2022/NORTANE · * NL: Ngoại lệ', ...notes].join(' · '),
    ],
    ky: ['LẬP BIỂU', 'PHÒNG QLCL'],
  }
}
