// What reading and reckoning whole seasons of yield takes: done in a thread beside.
import type { Operation } from '#backend/documents/admin'
import { onThread, type Reader } from '#backend/threads/index'
import { COL, type CycleStart } from '#records/garden'
import { HANDOVERS } from '#records/handovers'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import { FORMER_PLACES, type FormerPlaces, type Lot } from '#records/lots'
import { isProductionTeam, type Unit } from '#records/units'
import { WEIGHINGS } from '#records/weighings'
import {
  LOT_YIELD,
  POINT_DAYS,
  WORKER_DAYS,
  WORKER_YIELD,
  YIELD_STATE,
  type LotYieldRecord,
  type PointDay,
  type WorkerDay,
  type YieldState,
} from '#records/yield-tables'
import { DEFAULT_CYCLE_START } from '#sanluong/core/constants'
import { goneLots } from '#sanluong/lots/core/gone-lots'
import { sumPairs } from '#sanluong/workers/core/worker-lines'
import { harvestDays } from '#sanluong/yield/core/harvest-days'
import { officialTotal, type TeamNames } from '#sanluong/yield/core/yield-allocate'
import { createYieldEngine, type QueryCondition, type YieldSource } from '#sanluong/yield/core/yield-engine'
import { dayTables, lotIndexOf, yearTables } from '#sanluong/yield/core/yield-tables'
import type { ReturnedRow } from '#sanluong/yield/yield-server'
import { addDays, dayOf } from '#utils/dates'
import { round, sum } from '#utils/numbers'

const BY_DAY = [
  [WEIGHINGS, 'ngay'],
  [HANDOVERS, 'ngay'],
  [HARVEST, 'importDate'],
] as const

const sourceOf = (documents: Reader): YieldSource => ({
  list: async <T>(name: string, where: QueryCondition[] = []) => documents.list<T>(name, { where }),
  get: async <T>(path: string) => documents.get<T>(path) ?? undefined,
})

/** A new engine reads everything anew; keep it for one piece of work only. */
export function yieldEngine({ documents }: { documents: Reader }, cutoff = cycleStart(documents)) {
  // The engine reports whatever fails in it, also an index that is made at the first time.
  for (const [name, day] of BY_DAY) documents.list(name, { where: [[day, '>', 'index']] })
  const engine = createYieldEngine()
  engine.init({ db: sourceOf(documents), cutoff })
  return engine
}

function cycleStart(documents: Reader) {
  const stored = documents.get<CycleStart>(`${COL.config}/cycle_reset`)
  return stored ? (stored.date ?? '') : DEFAULT_CYCLE_START
}

function lotsAndTeams(documents: Reader) {
  const teams: TeamNames[] = documents
    .list<Unit>(COL.doi)
    .filter(({ data }) => isProductionTeam(data))
    .map(({ id, data }) => ({
      idphongban: data.idphongban || id,
      ten_doi: data.ten_doi,
      tenCu: data.tenCu,
      tenTu: data.tenTu,
    }))
  return { lots: lotIndexOf(lotsEver(documents)), teams }
}

/** Also those that have left the catalog: what they yielded stays their team's, by their hectares. */
function lotsEver(documents: Reader) {
  const all = <Row extends object>(name: string) => documents.list<Row>(name).map(({ id, data }) => ({ ...data, id }))
  const lots = all<Lot>(COL.lo)
  return [...lots, ...goneLots(lots, all<FormerPlaces>(FORMER_PLACES))]
}

const between = (field: string, from: string, to: string): QueryCondition[] => [
  [field, '>=', from],
  [field, '<=', to],
]

/** What each worker got back for each panel over these days. */
export const returnedLatex = onThread(
  import.meta.url,
  'returnedLatex',
  (documents, { from, to }: { from: string; to: string }) => {
    const found = documents.list<WorkerDay>(WORKER_DAYS, { where: between('ngay', from, to) })
    const rows = sumPairs(found.map(({ data }) => data)).map(
      ({ idnhanvien, phanCaoId, doiId, toId, n, qkNuoc, qkChen, qkDong, qkDay, qk }): ReturnedRow => [
        idnhanvien,
        phanCaoId,
        doiId,
        toId,
        n,
        qkNuoc,
        qkChen,
        qkDong,
        qkDay,
        qk,
      ],
    )
    return { rows, docs: found.length }
  },
)

/** The factories' accepted latex of these days, added up by day. */
export const harvestByDay = onThread(
  import.meta.url,
  'harvestByDay',
  (documents, { from, to }: { from: string; to: string }) => {
    const found = documents.list<HarvestRecord>(HARVEST, { where: between('importDate', from, to) })
    return harvestDays(found.map(({ data }) => data))
  },
)

/** The yield of all lots over these days; `cutoff` is the cycle start, if it is not the stored one. */
export const lotYield = onThread(
  import.meta.url,
  'lotYield',
  async (documents, { from, to, cutoff }: { from: string; to: string; cutoff?: string }) => {
    const engine = yieldEngine({ documents }, cutoff)
    const { lots, teams } = lotsAndTeams(documents)
    return { ...(await engine.allocateFor(from, to, lots, teams)), hesoTsc: engine.getHesoTsc() }
  },
)

// ---- the tables

/** Days that are reckoned at a time. */
const BATCH_DAYS = 7

function* stretchesOf(from: string, to: string) {
  for (let first = from; first <= to; first = addDays(first, BATCH_DAYS)) {
    const last = addDays(first, BATCH_DAYS - 1)
    yield [first, last < to ? last : to] as const
  }
}

type Rows<Row> = ReadonlyMap<string, Row>

const same = (row: object, stored: object): boolean =>
  Object.entries(row).every(([name, value]) => {
    const other = (stored as Record<string, unknown>)[name]
    return value && typeof value === 'object' ? !!other && same(value as object, other) : value === other
  })

/** What makes the stored rows equal to these. */
function changes<Row extends object>(collection: string, rows: Rows<Row>, stored: { id: string; data: Row }[]) {
  const before = new Map(stored.map(({ id, data }) => [id, data]))
  const operations: { operation: Operation; row: Row }[] = []
  for (const [id, row] of rows) {
    const old = before.get(id)
    if (!old || !same(row, old)) operations.push({ operation: { set: `${collection}/${id}`, data: row }, row })
  }
  const gone = stored.filter(({ id }) => !rows.has(id))
  for (const { id, data } of gone) operations.push({ operation: { delete: `${collection}/${id}` }, row: data })
  return { operations, gone }
}

/** Operations that are to be stored at once, as soon as the last of them is there. */
export interface TablePart {
  operations: Operation[]
  last: boolean
}
type Tell = (part: TablePart) => Promise<void>
/** Operations in one part: to take over more would keep others waiting. */
const BATCH_SIZE = 2000

/** The first day of a year that has rows: that year's cycle began there, whatever the setting says by now. */
function firstKept(documents: Reader, begin: string) {
  const [first] = documents.list<PointDay>(POINT_DAYS, { where: [['ngay', '>=', begin]], orderBy: 'ngay', limit: 1 })
  const december = `${begin.slice(0, 4)}-12-01`
  return first && first.data.ngay < december ? first.data.ngay : december
}

/** The year so far, closed at the day before: tells what has to be written. */
export const reckonYear = onThread(import.meta.url, 'reckonYear', async (documents, computedAt: Date, tell: Tell) => {
  async function store(operations: Operation[]) {
    for (let at = 0; at < operations.length; at += BATCH_SIZE)
      await tell({ operations: operations.slice(at, at + BATCH_SIZE), last: at + BATCH_SIZE >= operations.length })
  }
  const cutoff = cycleStart(documents)
  const asOf = addDays(dayOf(computedAt), -1)
  // A cycle that begins today has emptied tables of its own year.
  const year = Number((cutoff > asOf ? cutoff : asOf).slice(0, 4))
  const newYear = `${year}-01-01`
  const { lots, teams } = lotsAndTeams(documents)
  const engine = yieldEngine({ documents }, cutoff)
  const tables = yearTables(year, lots, teams)
  const counts = { weighings: 0, harvest: 0, dailyCount: 0 }
  let accepted = 0

  async function storeDays(from: string, to: string, { workerDays, pointDays }: ReturnType<typeof dayTables>) {
    counts.dailyCount += workerDays.size + pointDays.size
    // The rows of a day change at once.
    const days = new Map<string, Operation[]>()
    for (const [name, rows] of [
      [WORKER_DAYS, workerDays],
      [POINT_DAYS, pointDays],
    ] as const) {
      const stored = documents.list<{ ngay: string }>(name, { where: between('ngay', from, to) })
      for (const { operation, row } of changes<{ ngay: string }>(name, rows, stored).operations) {
        const day = days.get(row.ngay)
        if (day) day.push(operation)
        else days.set(row.ngay, [operation])
      }
    }
    for (const operations of days.values()) await store(operations)
  }

  for (const [from, to] of stretchesOf(newYear, asOf)) {
    const { period, rules } = await engine.fetchPeriod(from, to)
    counts.weighings += period.weighings.length + period.outside.weighings.length
    counts.harvest += period.harvest.length + period.outside.harvest.length
    accepted += officialTotal(period)
    await storeDays(from, to, tables.add(period, rules))
  }

  // In January the old year is closed: its last trucks are accepted, and what was wrong in any month is put right.
  if (asOf.slice(5, 7) === '01') {
    const lastYear = `${year - 1}-01-01`
    // A cycle that began with the year leaves the old one as it was.
    const since = cutoff < newYear ? cutoff : firstKept(documents, lastYear)
    const old = yieldEngine({ documents }, since)
    for (const [from, to] of stretchesOf(lastYear, addDays(newYear, -1))) {
      if (cutoff >= newYear && to < since) continue
      const { period, rules } = await old.fetchPeriod(from, to)
      await storeDays(from, to, dayTables(period, teams, rules))
    }
  }

  // The yearly tables and the day that they hold change at once.
  const { lots: lotRows, workers } = tables.finish()
  const storedLots = documents.list<LotYieldRecord>(LOT_YIELD)
  const ofYear = storedLots.filter(({ id, data }) => data.year === year || lotRows.has(id))
  const workerChanges = changes<{ year: number }>(WORKER_YIELD, workers, documents.list(WORKER_YIELD))
  const state: YieldState = {
    asOf,
    wpAsOf: asOf,
    from: cutoff > newYear ? cutoff : newYear,
    computedAt,
    weighings: counts.weighings,
    harvest: counts.harvest,
    chuaQuiTra: round(accepted - sum([...lotRows.values()].map(({ qk }) => qk)), 2),
  }
  await store([
    ...[...changes(LOT_YIELD, lotRows, ofYear).operations, ...workerChanges.operations].map((one) => one.operation),
    { set: YIELD_STATE, data: state },
  ])
  return {
    lotCount: lotRows.size,
    wpCount: workers.size,
    ...counts,
    cleaned: workerChanges.gone.filter(({ data }) => data.year === year).length,
  }
})
