// What stood in for the weighbridge's tickets (spreadsheets, purchases that were typed in) counts no more beside them.
import type { Backend } from '#backend/services'
import { COL } from '#records/garden'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import { isProductionTeam } from '#records/units'
import { unitFinder } from '#sanluong/yield/core/acceptance-sheet'
import { normCode } from '#utils/text'
import { onWrite } from '#backend/jobs/index'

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
  const units = documents.list(COL.doi).filter(({ data }) => isProductionTeam(data))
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
/**
 * A purchase that was typed in before its ticket came is one truck: tanks have the typed one. It stays one when the
 * ticket is corrected, until the typed one is deleted.
 */
export function replacePurchases(
  documents: Backend['documents'],
  before: readonly StoredHarvest[],
  now: readonly StoredHarvest[],
) {
  const typed = new Map(now.flatMap(({ id, data }) => (data.manual ? [[id, data] as const] : [])))
  // Who types a truck beside its weighed ticket knows of both.
  const known = new Set(before.flatMap(({ id, data }) => (data.muNuoc && !data.replaced ? id : [])))
  const isLoadOf = (one: HarvestRecord, ticket: HarvestRecord) =>
    one.importDate === ticket.importDate &&
    areaOf(one) === areaOf(ticket) &&
    normCode(one.donVi) === normCode(ticket.donVi) &&
    Math.abs((one.muNuoc ?? 0) - (ticket.muNuoc ?? 0)) < SAME_LOAD
  const tickets = now.filter(
    ({ id, data }) => data.source === 'WEX_PURCHASE' && !data.manual && data.muNuoc && !known.has(id),
  )
  const standsFor = ({ data: { replaced } }: StoredHarvest) => typeof replaced === 'string' && typed.has(replaced)
  const taken = new Set(tickets.filter(standsFor).map(({ data }) => data.replaced))
  for (const ticket of tickets) {
    if (standsFor(ticket)) continue
    const replaced = [...typed].find(([id, one]) => !taken.has(id) && isLoadOf(one, ticket.data))?.[0] ?? false
    taken.add(replaced) // the seller may come again
    if (replaced !== (ticket.data.replaced ?? false)) documents.update(`${HARVEST}/${ticket.id}`, { replaced })
  }
}

/** The ticket counts again when the truck that was typed in for it is deleted, also long after its day. */
onWrite(HARVEST, ({ backend: { documents }, before, after }) => {
  if (!before?.manual || after) return
  const day = documents.list(HARVEST, { where: [['importDate', '==', before.importDate]] })
  replacePurchases(documents, day, day)
})
