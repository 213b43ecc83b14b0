// The yield-tracking workbook of the technical department, in and out. Its sheets: "Ngày" (kg of each day by team), "KH"
// (plans, estimates, the months' shares of several years), "SL lô" (months of each lot), "Model" (the season by days).
import type { AgeYield, DayRow, DayWeight, Kilograms, LotRow, YieldTracking } from '#records/yield-tracking'
import { dayOf } from '#utils/dates'
import { isFailed, readTable, type PlainSheet, type ReadSheet } from '#utils/papers/excel'
import { readAmount, readNumber, round, sum } from '#utils/numbers'
import { unaccented } from '#utils/text'
import { TOO_EARLY_PERCENT } from '#sanluong/tracking/constants'
import { monthShares, seasonPassed } from './season'
import { teamCodeOfUnit, COMPANY_CODE, DOI, THANG } from './series'

export interface ParsedTracking extends YieldTracking {
  stat: { soNgay: number; soLo: number; khopLo: number; khCty: number; thCty: number }
  /** Lots that the catalog lacks. */
  lechMa: string[]
  /** Rows of the lot table that are no lots: totals and blocks of their own. */
  boQua: number
}

const COLUMNS = [COMPANY_CODE, ...DOI] as const

/** A spreadsheet's serial day, or the day in a text; '' for none. */
export function dayInCell(cell: unknown) {
  if (typeof cell !== 'number') return /\d{4}-\d\d-\d\d/.exec(String(cell ?? ''))?.[0] ?? dayOf(String(cell ?? ''))
  if (cell <= 20_000 || cell >= 80_000) return ''
  return new Date(Date.UTC(1899, 11, 30 + Math.floor(cell))).toISOString().slice(0, 10)
}
/** "1 234,5" is 1234.5; null for what is no number. */
export function numberInCell(cell: unknown) {
  if (typeof cell === 'number') return Number.isFinite(cell) ? cell : null
  const text = String(cell ?? '').replace(/\s/g, '')
  return (
    readNumber(text) ?? readNumber(/^(-?\d+(,\d+)?)(?![\da-z]|,\d+[a-z])/i.exec(text.replace(/(ha|kg|%)$/i, ''))?.[1])
  )
}
/** An empty cell is no figure; "2O,5" is none either, and would be missing from what is reckoned with it. */
function measured(cell: unknown, where: string) {
  const number = numberInCell(cell)
  if (number === null && (/\d/.test(textOf(cell)) || isFailed(cell)))
    throw new Error(`${where}: không đọc được số "${textOf(cell)}".`)
  return number
}
/** As a text "1.234" is a thousand and more: nobody weighs a year's latex in grams. */
function kg(cell: unknown, where: string) {
  const text = textOf(cell).replace(/\s*kg\.?$/i, '')
  const number = typeof cell === 'number' ? cell : readAmount(text)
  if (number === null && (/\d/.test(text) || isFailed(cell)))
    throw new Error(`${where}: không đọc được số "${textOf(cell)}".`)
  return number ?? 0
}
const textOf = (cell: unknown) => String(cell ?? '').trim()

function sheetOf(sheets: readonly ReadSheet[], name: string) {
  return sheets.find((sheet) => unaccented(sheet.name) === unaccented(name))?.rows
}

const monthNames = Object.fromEntries(
  THANG.map((name, at) => [name, [name, `Tháng ${at + 1}`, `Th ${at + 1}`]]),
) as Record<string, string[]>

/** Rows of one name and its value above or beside a table. */
function valueOf(rows: readonly unknown[][], label: string) {
  for (const row of rows) {
    const at = row.findIndex((cell) => unaccented(cell) === unaccented(label))
    if (at >= 0) return numberInCell(row[at + 1])
  }
  return null
}

function readDays(rows: readonly unknown[][]) {
  const names = { d: ['Ngày'], ...Object.fromEntries(COLUMNS.map((column) => [column, [column]])) }
  const columns: Record<string, readonly string[]> = {
    ...names,
    [COMPANY_CODE]: [COMPANY_CODE, 'Toàn công ty', 'Công ty', 'Toàn Cty'],
  }
  const table = readTable(rows, columns, ['d'])
  if (!table || !DOI.some((code) => table.columns[code] !== undefined))
    throw new Error('Sheet "Ngày" cần một hàng tiêu đề có "Ngày" và mã các đội (VA, QB…).')
  const days = new Map<string, DayRow>()
  // Days to come may look up what is not there yet.
  const isWeighed = table.records.map((record) => DOI.some((code) => Number(record[code]) > 0))
  for (const [at, record] of table.records.entries()) {
    const d = dayInCell(record.d)
    const where = `Sheet "Ngày", dòng ${record.line}`
    // Sums of a month or a week are no days; "12/25/2026" is a day that would be missing.
    if (!d && (/\d[-/.]\d+[-/.]\d/.test(textOf(record.d)) || isFailed(record.d)))
      throw new Error(`${where}: không đọc được ngày "${textOf(record.d)}".`)
    if (!d) continue
    if (days.has(d)) throw new Error(`${where}: ngày ${d} có hai dòng.`)
    const weight = (column: string) =>
      at > isWeighed.lastIndexOf(true) && isFailed(record[column]) ? 0 : kg(record[column], where)
    const row: DayRow = { d, ...Object.fromEntries(DOI.map((code) => [code, weight(code)])) }
    row[COMPANY_CODE] = weight(COMPANY_CODE) || sum(DOI.map((code) => Number(row[code])))
    days.set(d, row)
  }
  const all = [...days.values()].sort((a, b) => (a.d < b.d ? -1 : 1))
  const years = new Set(all.map(({ d }) => d.slice(0, 4)))
  if (years.size > 1) throw new Error(`Sheet "Ngày" có ngày của nhiều năm: ${[...years].join(', ')}.`)
  return all
}

/** A code, or the name that the office writes. */
const columnOf = (unit: unknown) =>
  COLUMNS.find((one) => unaccented(one) === unaccented(unit)) ??
  (/^(toan )?(cong ty|cty)$/.test(unaccented(unit)) ? COMPANY_CODE : teamCodeOfUnit(textOf(unit)))

function readPlans(rows: readonly unknown[][]) {
  const [kh, uoc]: [Kilograms, Kilograms] = [{}, {}]
  const plans = readTable(rows, { donVi: ['Đơn vị'], kh: ['Kế hoạch năm'], uoc: ['Ước cả năm'] }, ['donVi', 'kh'])
  const unitOf = (column: number | undefined) =>
    /\(tan\b/.test(unaccented(rows[plans!.heading]![column ?? -1])) ? 1000 : 1 // "(tấn)" stands in the heading
  for (const { line, donVi, ...cells } of plans?.records ?? []) {
    const column = columnOf(donVi)
    if (!column) continue
    const [planned, expected] = [cells.kh, cells.uoc].map((cell) => kg(cell, `Sheet "KH", dòng ${line}`)) as [
      number,
      number,
    ]
    if (planned > 0) kh[column] = planned * unitOf(plans!.columns.kh)
    if (expected > 0) uoc[column] = expected * unitOf(plans!.columns.uoc)
  }
  const mua: YieldTracking['mua'] = {}
  const shares = readTable(rows, { nam: ['Năm'], ...monthNames } as Record<string, readonly string[]>, [
    'nam',
    'T1',
    'T12',
  ])
  for (const record of shares?.records ?? []) {
    const year = Number(/\b20\d\d\b/.exec(textOf(record.nam))?.[0])
    const months = THANG.map((name) => numberInCell(record[name]) ?? 0)
    if (!year || !sum(months)) continue
    const whole = sum(months) < 2 ? 100 : 1 // cells formatted as percentages hold parts of one
    mua[year] = Object.fromEntries(months.map((share, at) => [at + 1, round(share * whole, 4)]))
  }
  return { kh, uoc, mua }
}

function readLots(rows: readonly unknown[][], keyOf: (code: unknown) => string) {
  const table = readTable(
    rows,
    {
      ma: ['Mã lô'],
      doi: ['Đội'],
      to: ['Điểm tiếp nhận', 'Điểm TN', 'Tổ'],
      dienTich: ['Diện tích'],
      tuoi: ['Tuổi cạo'],
      ...monthNames,
    } as Record<string, readonly string[]>,
    ['ma', 'T1', 'T12'],
  )
  if (!table) throw new Error('Sheet "SL lô" cần các cột "Mã lô" và "T1" đến "T12".')
  const lo: LotRow[] = []
  const seen = new Set<string>()
  let skipped = 0
  for (const record of table.records) {
    const ma = textOf(record.ma)
    const lotKey = keyOf(ma)
    const prefix = DOI.find((code) => lotKey.startsWith(code))
    if (!prefix || !/\d/.test(lotKey)) {
      skipped++
      continue
    }
    const doi = DOI.find((code) => unaccented(code) === unaccented(record.doi)) ?? prefix
    const where = `Sheet "SL lô", dòng ${record.line}`
    const place = `${lotKey}|${unaccented(record.to)}`
    if (seen.has(place)) throw new Error(`${where}: lô ${ma} có hai dòng.`)
    seen.add(place)
    lo.push({
      loKey: lotKey,
      ma,
      doi,
      to: textOf(record.to),
      dienTich: measured(record.dienTich, where),
      tuoi: measured(record.tuoi, where),
      thang: THANG.map((name) => round(kg(record[name], where), 1)),
    })
  }
  return { lo, skipped }
}

/** By tapping age, brought from the part of the season that has passed to a full year. */
export function curveOf(lots: readonly LotRow[], part: number): AgeYield[] {
  const ages = new Map<number, { kg: number; ha: number }>()
  for (const { tuoi, dienTich, thang } of lots) {
    const age = Math.floor(tuoi ?? 0)
    if (age < 1 || !dienTich) continue
    const sums = ages.get(age) ?? { kg: 0, ha: 0 }
    ages.set(age, sums)
    sums.kg += sum(thang)
    sums.ha += dienTich
  }
  if (part * 100 < TOO_EARLY_PERCENT) return []
  return [...ages]
    .sort(([a], [b]) => a - b)
    .map(([tuoi, { kg: all, ha }]) => ({ tuoi, nsNam: round(all / ha / part, 1) }))
}

function readModel(rows: readonly unknown[][] | undefined) {
  const table = rows && readTable(rows, { d: ['Ngày'], v: ['HS_ln'] })
  if (!table) return { hsLn: null, mhThamSo: {} }
  const hsLn = table.records.flatMap(({ d, v }): DayWeight[] => {
    const day = dayInCell(d)
    const weight = numberInCell(v)
    return day && weight !== null ? [{ d: day, v: weight }] : []
  })
  // Above the table stand the parameters, a name and its number in each row.
  const parameters = rows.slice(0, table.heading).flatMap(([name, value]): [string, number][] => {
    const number = numberInCell(value)
    return textOf(name) && number !== null ? [[textOf(name), number]] : []
  })
  return { hsLn: hsLn.length ? hsLn : null, mhThamSo: Object.fromEntries(parameters) }
}

export function readTracking(
  sheets: readonly ReadSheet[],
  keyOf: (code: unknown) => string,
  /** Keys of the lots in the catalog. */
  known: ReadonlySet<string>,
): ParsedTracking {
  const [days, plans, lots] = ['Ngày', 'KH', 'SL lô'].map((name) => {
    const rows = sheetOf(sheets, name)
    if (!rows) throw new Error(`Không thấy sheet "${name}".`)
    return rows
  }) as [unknown[][], unknown[][], unknown[][]]
  const dates = readDays(days)
  const nam = Number(dates[0]?.d.slice(0, 4)) || 0
  const lastDay = dates.reduce((last, row) => (Number(row[COMPANY_CODE]) > 0 ? row.d : last), '')
  const { kh, uoc, mua } = readPlans(plans)
  const { lo, skipped } = readLots(lots, keyOf)
  const hsNam = valueOf(days, 'Hệ số năm')
  const part = hsNam ?? (lastDay ? seasonPassed(monthShares(mua, nam, 'kh'), lastDay) / 100 : 0)
  return {
    nam,
    ngayCuoi: lastDay,
    hsNam,
    kh,
    mua,
    uoc,
    ngay: dates,
    lo,
    curve: curveOf(lo, part),
    ...readModel(sheetOf(sheets, 'Model')),
    stat: {
      soNgay: dates.length,
      soLo: lo.length,
      khopLo: lo.filter(({ loKey }) => known.has(loKey)).length,
      khCty: kh[COMPANY_CODE] ?? 0,
      thCty: sum(dates.map((row) => Number(row[COMPANY_CODE]))),
    },
    lechMa: [...new Map(lo.map(({ loKey, ma }) => [loKey, ma]))].flatMap(([key, code]) =>
      known.has(key) ? [] : [code],
    ),
    boQua: skipped,
  }
}

/** The workbook that `readTracking` takes, with these figures. */
export function trackingSheets(record: YieldTracking): PlainSheet[] {
  const { nam, hsNam, ngay, kh, uoc, mua, lo, hsLn, mhThamSo } = record
  return [
    {
      name: 'Ngày',
      rows: [
        [`THEO DÕI SẢN LƯỢNG NĂM ${nam} (kg quy khô)`],
        hsNam === null ? [] : ['Hệ số năm', hsNam],
        ['Ngày', ...COLUMNS],
        ...ngay.map((row) => [row.d, ...COLUMNS.map((column) => row[column] || null)]),
      ],
      widths: [14, ...COLUMNS.map(() => 12)],
    },
    {
      name: 'KH',
      rows: [
        ['Đơn vị', 'Kế hoạch năm (kg)', 'Ước cả năm (kg)'],
        ...COLUMNS.map((column) => [column, kh[column], uoc[column]]),
        [],
        ['Năm', ...THANG],
        ...Object.entries(mua).map(([year, months]) => [Number(year), ...THANG.map((_, at) => months[at + 1])]),
      ],
    },
    {
      name: 'SL lô',
      rows: [
        ['Mã lô', 'Đội', 'Điểm tiếp nhận', 'Diện tích (ha)', 'Tuổi cạo', ...THANG],
        ...lo.map(({ ma, doi, to, dienTich, tuoi, thang }) => [ma, doi, to, dienTich, tuoi, ...thang]),
      ],
    },
    {
      name: 'Model',
      rows: [...Object.entries(mhThamSo), [], ['Ngày', 'HS_ln'], ...(hsLn ?? []).map(({ d, v }) => [d, v])],
    },
  ]
}
