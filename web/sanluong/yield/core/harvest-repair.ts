// Accepted harvest put in order: records that the weighbridge system gave twice, and ranges that are fetched anew.
import type { HarvestRecord } from '#records/harvest'
import { addDays, lastDay } from '#utils/dates'

/** Lines of one ticket may differ in a single kind of latex, and stand at 0 dry kg until they are accepted. */
const keyOf = (record: Partial<HarvestRecord>) =>
  [
    ...[record.importDate, record.soCt, record.donVi].map((text) => text || ''),
    ...[record.muNuoc, record.tongQKho, record.muChen, record.muDay, record.muDong].map((kg) => kg || 0),
  ].join('|')

/** All but the first of equal acceptance records; purchases and rows of spreadsheets are left alone. */
export function duplicateRecords<Found extends { data: Partial<HarvestRecord> }>(records: readonly Found[]) {
  const accepted = records.filter(({ data }) => data.source === 'WEX')
  const seen = new Set<string>()
  const again = accepted.filter(({ data }) => {
    const key = keyOf(data)
    if (seen.has(key)) return true
    seen.add(key)
    return false
  })
  return { scanned: accepted.length, again }
}

/** A range cut at the ends of its months. */
export function cutByMonth(from: string, to: string) {
  const pieces: { from: string; to: string }[] = []
  for (let first = from; first <= to;) {
    const end = lastDay(first.slice(0, 7))
    pieces.push({ from: first, to: end < to ? end : to })
    first = addDays(end, 1)
  }
  return pieces
}
