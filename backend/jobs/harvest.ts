// Accepted harvest comes from the weighbridge system Wex: by itself while the factories weigh, and on request.
import { newId, type Operation } from '#backend/documents/admin'
import { wexTickets } from '#backend/outside/wex'
import type { Backend } from '#backend/services'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import { addDays, timeNow, today } from '#utils/dates'
import { every } from './index'

export interface ImportRange {
  from: string
  to: string
  /** "A01" or "A02"; empty: both. */
  area?: string
  /** Also remove what Wex has no ticket for any more. */
  clear?: boolean
}

type Stored = { id: string; data: HarvestRecord }

const isImported = ({ source, manual }: HarvestRecord) => (source === 'WEX' || source === 'WEX_PURCHASE') && !manual
const areaOf = ({ wexDvcs }: Pick<HarvestRecord, 'wexDvcs'>) => (wexDvcs ?? '').toUpperCase()
const ticketOf = (record: HarvestRecord) =>
  record.soCt && [record.source, record.importDate, areaOf(record), record.soCt].join('|')
/** What older records without a ticket number are known by. */
const loadOf = ({ source, importDate, soXe, donVi, tongQKho }: HarvestRecord) =>
  [source, importDate, soXe, donVi, tongQKho].join('|')
const same = (record: HarvestRecord, stored: HarvestRecord) =>
  Object.entries(record).every(([name, value]) => (stored[name as keyof HarvestRecord] || '') === (value || ''))

/**
 * Makes the days hold what Wex holds. Records keep their ids, so that nothing changes the second time; rows of
 * spreadsheets and purchases that were typed in stay.
 */
export async function importHarvest(backend: Backend, { from, to, area = '', clear = false }: ImportRange) {
  const records = (await wexTickets(backend, from, to))
    .filter((ticket) => !area || areaOf(ticket) === area)
    .map((ticket): HarvestRecord => ({ ...ticket, month: ticket.importDate.slice(0, 7) }))

  // From here on nobody else writes in between.
  const { documents } = backend
  const days: [string, '>=' | '<=', string][] = [
    ['importDate', '>=', from],
    ['importDate', '<=', to],
  ]
  const stored = documents
    .list<HarvestRecord>(HARVEST, { where: days })
    .filter(({ data }) => isImported(data) && (!area || areaOf(data) === area))
  // One day may have been taken back there. Of several it has lost its tickets, and pay of former months goes by ours.
  if (clear && !records.length && new Set(stored.map(({ data }) => data.importDate)).size > 1)
    throw new Error(`Wex has no ticket at all from ${from} to ${to}`)
  const known = new Map<string, Stored[]>()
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
  for (const record of others) {
    const old = find(record, () => true)
    counts[old ? 'changed' : 'added']++
    operations.push({ set: `${HARVEST}/${old?.id ?? newId()}`, data: record, merge: true })
  }
  const answered = new Set(records.map(ticketOf))
  for (const { id, data } of stored) {
    // A further record of a ticket is a duplicate, whether the days are cleared or not.
    if (kept.has(id) || !(clear || (data.soCt && answered.has(ticketOf(data))))) continue
    counts.removed++
    operations.push({ delete: `${HARVEST}/${id}` })
  }
  if (operations.length) documents.commit(operations)
  const purchases = records.filter(({ source }) => source === 'WEX_PURCHASE').length
  return { ...counts, harvest: records.length - purchases, purchases }
}

every('wex', 30, (backend) => {
  const time = timeNow()
  if (time < '10:00' || time > '17:15') return undefined
  // Tickets of yesterday's last trucks get their DRC today.
  return importHarvest(backend, { from: addDays(today(), -1), to: today() })
})
