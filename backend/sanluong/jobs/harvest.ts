// Accepted harvest comes from the weighbridge system Wex: by itself while the factories weigh, and on request.
import { newId, type Operation } from '#backend/documents/admin'
import { wexTickets } from '#backend/outside/wex'
import type { Backend } from '#backend/services'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import { addDays, timeNow, today } from '#utils/dates'
import { daily, every } from '#backend/jobs/index'
import { areaOf, replacePurchases, replaceSheets, type StoredHarvest } from './replaced-harvest'

export interface ImportRange {
  from: string
  to: string
  /** "A01" or "A02"; empty: both. */
  area?: string
  /** Also remove what Wex has no ticket for any more; 'answered': only of days for which it has others. */
  clear?: boolean | 'answered'
  /** From this day on the import looks where a truck may have gone, or come from, whose ticket got another day. */
  around?: string
  /** Up to this day it does so after the range, where one came from. */
  until?: string
}
const WEEK = 7

const isImported = ({ source, manual }: HarvestRecord) => (source === 'WEX' || source === 'WEX_PURCHASE') && !manual
/** The weighbridge's list of one day. */
const bookOf = (record: HarvestRecord) => [record.source, record.importDate, areaOf(record)].join('|')
const ticketOf = (record: HarvestRecord) => record.soCt && `${bookOf(record)}|${record.soCt}`
const truckOf = (record: HarvestRecord) => record.soXe && [bookOf(record), record.soXe, record.donVi].join('|')
/** What older records without a ticket number are known by. */
const loadOf = ({ source, importDate, soXe, donVi, tongQKho }: HarvestRecord) =>
  [source, importDate, soXe, donVi, tongQKho].join('|')
/** Numbers may begin anew each day: the fresh weights tell one load from the next. */
const loadOnAnyDay = (record: HarvestRecord) => {
  const { source, soCt, soXe, donVi, muNuoc, muChen, muDay, muDong } = record
  return [source, areaOf(record), soCt, soXe, donVi, ...[muNuoc, muChen, muDay, muDong].map((kg) => kg || 0)].join('|')
}
const same = (record: HarvestRecord, stored: HarvestRecord) =>
  Object.entries(record).every(([name, value]) => (stored[name as keyof HarvestRecord] || '') === (value || ''))

/**
 * Makes the days hold what Wex holds. Records keep their ids, so that nothing changes the second time; rows of
 * spreadsheets and purchases that were typed in stay.
 */
export async function importHarvest(backend: Backend, range: ImportRange) {
  const { from, to, area = '', clear = false, around, until = to } = range
  const records = (await wexTickets(backend, from, to))
    .filter((ticket) => !area || areaOf(ticket) === area)
    .map((ticket): HarvestRecord => ({ ...ticket, month: ticket.importDate.slice(0, 7) }))

  // From here on nobody else writes in between.
  const { documents } = backend
  const days: [string, '>=' | '<=' | '<', string][] = [
    ['importDate', '>=', from],
    ['importDate', '<=', to],
  ]
  const all = documents.list(HARVEST, { where: days })
  // A truck that was sent on to the factories of the other area is stored as theirs.
  const here = new Set(records.map((record) => `${record.soCt}|${loadOf(record)}`))
  const isOfArea = (data: HarvestRecord) =>
    areaOf(data) === area || (data.soCt && here.has(`${data.soCt}|${loadOf(data)}`))
  const stored = all.filter(({ data }) => isImported(data) && (!area || isOfArea(data)))
  // One day may have been taken back there. Of several it has lost its tickets, and pay of former months goes by ours.
  const daysThere = new Set(records.map(({ importDate }) => importDate))
  const lost = new Set(stored.flatMap(({ data }) => (daysThere.has(data.importDate) ? [] : data.importDate)))
  if (clear === true && !records.length && lost.size > 1)
    throw new Error(`Wex has no ticket at all from ${from} to ${to}`)
  const left = clear === true && lost.size > 1 ? lost : new Set<string>()
  const known = new Map<string, StoredHarvest[]>()
  for (const one of stored)
    for (const key of [ticketOf(one.data), loadOf(one.data)]) if (key) known.set(key, [...(known.get(key) ?? []), one])

  const operations: Operation[] = []
  const counts = { added: 0, changed: 0, removed: 0 }
  const kept = new Set<string>()
  const find = (record: HarvestRecord, fits: (stored: HarvestRecord) => boolean) => {
    const found = [ticketOf(record), loadOf(record)]
      .flatMap((key) => (key && known.get(key)) || [])
      .find(({ id, data }) => !kept.has(id) && fits(data))
    if (found) kept.add(found.id)
    return found
  }
  // Equal ones first: a ticket may have several lines.
  const others = records.filter((record) => !find(record, (data) => same(record, data)))
  const answered = new Set(records.map(ticketOf))
  const withdrawn = stored
    .filter(({ data }) => data.soCt && !answered.has(ticketOf(data)))
    .map(({ id, data }) => ({ id, book: bookOf(data), truck: truckOf(data), load: loadOnAnyDay(data) }))
  const books = new Set(records.map(bookOf))
  const loads = new Set(others.map(loadOnAnyDay))
  /** Is one of them known of these days outside the range? */
  const comeFrom = (first: string, last: string) => {
    const where: typeof days = [
      ['importDate', '>=', first],
      ['importDate', '<=', last],
    ]
    const there = others.length ? documents.list(HARVEST, { where }) : []
    return there.some(({ data }) => data.soCt && loads.has(loadOnAnyDay(data)))
  }
  if (around && (withdrawn.some(({ book }) => books.has(book)) || comeFrom(around, addDays(from, -1))))
    return importHarvest(backend, { ...range, from: around, around: undefined })
  const later = [addDays(to, WEEK), until].sort()[0]!
  if (later > to && comeFrom(addDays(to, 1), later)) return importHarvest(backend, { ...range, to: later })
  /**
   * A truck whose ticket was issued again under another number, or was put on another day, is still one truck: its latex
   * would be there twice, and tanks would no longer know it.
   */
  const issuedAnew = (record: HarvestRecord) => {
    const truck = truckOf(record)
    if (!truck) return undefined
    const left = withdrawn.filter(({ id }) => !kept.has(id))
    const load = loadOnAnyDay(record)
    // The vehicle may have come again on the day that its first load was taken from.
    const found =
      left.find((one) => one.load === load) ?? left.find((one) => one.truck === truck && !loads.has(one.load))
    if (found) kept.add(found.id)
    return found
  }
  for (const record of others) {
    const old = find(record, () => true) ?? issuedAnew(record)
    counts[old ? 'changed' : 'added']++
    operations.push({ set: `${HARVEST}/${old?.id ?? newId()}`, data: record, merge: true })
  }
  for (const { id, data } of stored) {
    const isCleared = clear === 'answered' ? books.has(bookOf(data)) : clear && !left.has(data.importDate)
    // A further record of a ticket is a duplicate, whether the days are cleared or not.
    if (kept.has(id) || !(isCleared || (data.soCt && answered.has(ticketOf(data))))) continue
    counts.removed++
    operations.push({ delete: `${HARVEST}/${id}` })
  }
  if (operations.length) documents.commit(operations)
  const now = documents.list(HARVEST, { where: days })
  replacePurchases(documents, all, now)
  const replaced = replaceSheets(documents, all, now)
  const purchases = records.filter(({ source }) => source === 'WEX_PURCHASE').length
  return { ...counts, replaced, left: left.size, harvest: records.length - purchases, purchases }
}

/** Days for which the factories still correct tickets; what a broken network left out for some days comes with them. */
const CORRECTED_DAYS = 31
export const corrected = () => addDays(today(), -CORRECTED_DAYS)

every('wex', 30, (backend) => {
  const time = timeNow()
  if (time < '10:00' || time > '17:15') return undefined
  // Tickets of yesterday's last trucks get their DRC today. Those that were taken back there would count on here.
  return importHarvest(backend, { from: addDays(today(), -1), to: today(), clear: 'answered', around: corrected() })
})

daily('wex corrections', '17:45', (backend) =>
  importHarvest(backend, { from: corrected(), to: today(), clear: 'answered' }),
)
