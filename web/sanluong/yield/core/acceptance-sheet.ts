// The factory's acceptance spreadsheet of one day: one line for each unit, with the fresh weight, the DRC and the dry
// rubber. It stands in for the weighbridge system when that cannot supply a day.
import type { HarvestRecord } from '#records/harvest'
import { teamsByUnit } from '#sanluong/core/unit-team'
import { dayOf, instantOf } from '#utils/dates'
import { amountsOf, readNumber, round, showNumber } from '#utils/numbers'
import { belowHeading, isFailed, isHeadAgain, maybeDay } from '#utils/papers/excel'
import { unaccented, normCode } from '#utils/text'
import type { TeamNames } from './yield-allocate'

export type SheetRecord = Required<
  Pick<
    HarvestRecord,
    'donVi' | 'muNuoc' | 'drc' | 'qkMuNuoc' | 'qkMuChen' | 'qkMuDong' | 'qkMuDay' | 'tongQKho' | 'importDate' | 'month'
  >
> & { source: 'EXCEL' }

/** What is wrong with the sheet, in words for whoever chose it. */
export class SheetError extends Error {}

/** The headings stand in one of the first rows. */
const HEADING_ROWS = 12
/** Where the dry field latex stands when no heading names it. */
const DRY_COLUMN = 5

/** "22,5" is 22.5; a text without digits ("-") is nothing; what has digits and is no number is refused. */
function numberIn(cell: unknown, read: typeof readNumber, where: string) {
  if (typeof cell === 'number') return cell
  const text = String(cell ?? '')
  if (!/\d/.test(text) && !isFailed(cell)) return 0
  const number = read(text.replace(/[^\d.,-]/g, ''))
  if (number === null) throw new SheetError(`${where}: không đọc được số "${text.trim()}".`)
  return number
}

/** Fails, with what is wrong, when a table is missing or a figure cannot be true: then nothing of it may be stored. */
export function readAcceptanceSheet(rows: readonly (readonly unknown[])[], day: string): SheetRecord[] {
  const texts = rows.slice(0, HEADING_ROWS).map((row) => row.map(unaccented))
  const isUnit = (text: string) => text.includes('don vi')
  const isDrc = (text: string) => text.includes('drc')
  const isHeading = (row: readonly string[] = []) => row.some(isUnit) && row.some(isDrc)
  let heading = texts.findIndex(isHeading)
  if (heading < 0) throw new SheetError('Không thấy dòng tiêu đề (cần cột "Đơn vị" + "DRC")')
  while (isHeading(texts[heading + 1])) heading++ // of two lines the lower one names the columns
  const column = (fits: (text: string) => boolean) => texts[heading]!.findIndex(fits)
  const unit = column(isUnit)
  const fresh = column((text) => text.includes('mu nuoc'))
  const drcAt = column(isDrc)
  const named = column((text) => /q\.kho|quy kho|q kho/.test(text))
  const dry = named < 0 ? DRY_COLUMN : named
  const all = column((text) => text.includes('tong') && text.includes('kho'))

  const first = belowHeading(rows, heading)
  const amounts = new Map([fresh, dry, all].map((at) => [at, amountsOf(rows.slice(first).map((row) => row[at]))]))
  return rows.flatMap((row, at) => {
    const unitName = String(row[unit] ?? '')
      .normalize('NFC')
      .trim()
    if (at < first || !unitName || isHeadAgain(row, texts[heading]!) || /tổng|cộng/i.test(unitName)) return []
    const where = `Dòng ${at + 1} (${unitName})`
    if (isFailed(unitName)) throw new SheetError(`${where}: không đọc được tên đơn vị.`)
    const kg = (place: number) => (place < 0 ? 0 : numberIn(row[place], amounts.get(place)!, where))
    let drc = numberIn(row[drcAt], readNumber, where)
    // A cell formatted as percent holds 0.225 where people see 22,5%.
    if (typeof row[drcAt] === 'number' && drc > 0 && drc < 1) drc = round(drc * 100, 6)
    if (drc < 0 || drc > 100) throw new SheetError(`${where}: DRC ${String(row[drcAt]).trim()} phải từ 0 đến 100%.`)
    const [muNuoc, qkMuNuoc] = [kg(fresh), kg(dry)]
    // Cup lump may stand in the dry weight too; a figure whose thousands were misread is further off.
    const times = (muNuoc * drc) / 100 / qkMuNuoc
    if (muNuoc && drc && qkMuNuoc && (times > 50 || times < 1 / 50))
      throw new SheetError(
        `${where}: mủ nước ${showNumber(muNuoc)} kg, DRC ${showNumber(drc)}% không hợp với quy khô ${showNumber(qkMuNuoc)} kg.`,
      )
    return [
      {
        donVi: unitName,
        muNuoc,
        drc,
        qkMuNuoc,
        qkMuChen: 0,
        qkMuDong: 0,
        qkMuDay: 0,
        tongQKho: kg(all) || qkMuNuoc,
        importDate: day,
        month: day.slice(0, 7),
        source: 'EXCEL' as const,
      },
    ]
  })
}

/** The day that the title above the table names; '' for none: yesterday's sheet looks like today's. */
export function titledDay(rows: readonly (readonly unknown[])[]): string {
  const heading = rows.findIndex((row) => row.some((cell) => unaccented(cell).includes('drc')))
  for (const cell of rows.slice(0, Math.max(heading, 0)).flat()) {
    const [, day, month, year] =
      /(\d{1,2})(?:[-/.]| tháng )(\d{1,2})(?:[-/.]| năm )(\d{4})/i.exec(String(cell ?? '').normalize('NFC')) ?? []
    const named = maybeDay(cell) ? dayOf(cell as number) : dayOf(day && `${day}/${month}/${year}`)
    if (named) return named
  }
  return ''
}

/** The weighbridge and people write one team in several ways. */
export function unitFinder(teams: readonly TeamNames[]) {
  const teamOf = teamsByUnit(teams)
  return ({ donVi = '', maKH = '', importDate }: Partial<HarvestRecord>) =>
    teamOf(donVi || maKH, importDate)?.idphongban || normCode(donVi)
}

/** What of the sheet the day holds already: the same lines, or other figures of the same units. */
export function countedBefore(
  sheet: readonly SheetRecord[],
  stored: readonly Partial<HarvestRecord>[],
  teams: readonly TeamNames[] = [],
) {
  const own = stored.filter(({ source, replaced }) => source !== 'WEX_PURCHASE' && !replaced)
  const unitOf = unitFinder(teams)
  const units = new Set(own.map(unitOf))
  const line = (one: Partial<HarvestRecord>) => [unitOf(one), one.muNuoc, one.tongQKho].join('|')
  const lines = new Set(own.filter(({ source }) => source === 'EXCEL').map(line))
  return {
    units: [...new Set(sheet.filter((one) => units.has(unitOf(one))).map(({ donVi }) => donVi))],
    whole: sheet.every((record) => lines.has(line(record))),
  }
}

/** The sheet that was imported before and is nearest to this one, with all its lines: the same, or the one that this corrects. */
export function sheetBefore<Stored extends Partial<HarvestRecord>>(
  sheet: readonly SheetRecord[],
  stored: readonly Stored[],
  teams: readonly TeamNames[] = [],
): Stored[] {
  const unitOf = unitFinder(teams)
  const units = new Set(sheet.map(unitOf))
  const line = (one: Partial<HarvestRecord>) => [unitOf(one), one.muNuoc, one.tongQKho].join('|')
  const lines = new Set(sheet.map(line))
  const time = ({ importedAt }: Stored) => instantOf(importedAt)?.getTime() ?? 0
  const own = stored.filter(({ source, replaced }) => source === 'EXCEL' && !replaced)
  const [nearest] = [...new Set(own.filter((one) => units.has(unitOf(one))).map(time))]
    .map((at) => ({ at, records: own.filter((one) => time(one) === at) }))
    .map((one) => ({ ...one, alike: one.records.filter((record) => lines.has(line(record))).length }))
    .sort((one, other) => other.alike - one.alike || other.at - one.at)
  return nearest?.records ?? []
}
