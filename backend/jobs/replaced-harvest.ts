// What stood in for the weighbridge's tickets (spreadsheets, purchases that were typed in) counts no more beside them.
import type { Backend } from '#backend/services'
import { COL } from '#records/garden'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import { isProductionTeam, type Unit } from '#records/units'
import { unitFinder } from '#sanluong/yield/core/acceptance-sheet'
import { normCode } from '#utils/text'

export type StoredHarvest = { id: string; data: HarvestRecord }

export const areaOf = ({ wexDvcs }: Pick<HarvestRecord, 'wexDvcs'>) => (wexDvcs ?? '').toUpperCase()

/**
 * A spreadsheet stands in for days that Wex cannot supply. Once it has, a day late, both would count; rows that somebody
 * added knowingly to what Wex had already go on counting.
 */
export function replaceSheets(
  documents: Backend['documents'],
  before: readonly StoredHarvest[],
  now: readonly StoredHarvest[],
) {
  const sheets = before.filter(({ data }) => data.source === 'EXCEL')
  if (!sheets.length) return 0
  const units = documents.list<Unit>(COL.doi).filter(({ data }) => isProductionTeam(data))
  const unitOf = unitFinder(units.map(({ id, data }) => ({ ...data, idphongban: data.idphongban || id })))
  const unitDay = (record: HarvestRecord) => `${record.importDate}|${unitOf(record)}`
  const [had, has] = [before, now].map(
    (some) => new Set(some.flatMap(({ data }) => (data.source === 'WEX' && data.tongQKho ? unitDay(data) : []))),
  ) as [Set<string>, Set<string>]
  let count = 0
  for (const { id, data } of sheets) {
    const key = unitDay(data)
    const replaced = has.has(key) && (!!data.replaced || !had.has(key))
    if (replaced === !!data.replaced) continue
    documents.update(`${HARVEST}/${id}`, { replaced })
    if (replaced) count++
  }
  return count
}

/** Kg by which two weighings of one load differ. */
const SAME_LOAD = 0.05
/** A purchase that was typed in before its ticket came is one truck: tanks have the typed one. */
export function replacePurchases(
  documents: Backend['documents'],
  before: readonly StoredHarvest[],
  now: readonly StoredHarvest[],
) {
  const typed = now.filter(({ data }) => data.manual)
  const known = new Set(before.map(({ id }) => id))
  const isLoadOf = (one: HarvestRecord, ticket: HarvestRecord) =>
    one.importDate === ticket.importDate &&
    areaOf(one) === areaOf(ticket) &&
    normCode(one.donVi) === normCode(ticket.donVi) &&
    Math.abs((one.muNuoc ?? 0) - (ticket.muNuoc ?? 0)) < SAME_LOAD
  for (const { id, data } of now) {
    if (data.source !== 'WEX_PURCHASE' || data.manual || !data.muNuoc || (known.has(id) && !data.replaced)) continue
    const at = typed.findIndex((one) => isLoadOf(one.data, data))
    if (at >= 0) typed.splice(at, 1) // the seller may come again
    if (at >= 0 !== !!data.replaced) documents.update(`${HARVEST}/${id}`, { replaced: at >= 0 })
  }
}
