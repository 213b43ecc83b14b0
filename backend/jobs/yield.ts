// Builds the yield tables anew each night: the year so far, closed at yesterday. Also the engine for server functions.
import { setImmediate as breathe } from 'node:timers/promises'
import type { Operation } from '#backend/documents/admin'
import type { Backend } from '#backend/services'
import { COL, type CycleStart } from '#records/garden'
import type { Lot } from '#records/lots'
import { isProductionTeam, type Unit } from '#records/units'
import {
  LOT_YIELD,
  POINT_DAYS,
  WORKER_DAYS,
  WORKER_YIELD,
  YIELD_STATE,
  type LotYieldRecord,
  type YieldState,
} from '#records/yield-tables'
import { DEFAULT_CYCLE_START } from '#sanluong/core/constants'
import type { Team } from '#sanluong/yield/core/yield-allocate'
import { createYieldEngine, type Condition, type YieldSource } from '#sanluong/yield/core/yield-engine'
import { lotIndexOf, yearTables } from '#sanluong/yield/core/yield-tables'
import { addDays, today } from '#utils/dates'
import { daily } from './index'

/** Days that are read in one go: between them the server answers others. */
const PART = 7

export function* partsOf(from: string, to: string, days = PART) {
  for (let first = from; first <= to; first = addDays(first, days)) {
    const last = addDays(first, days - 1)
    yield [first, last < to ? last : to] as const
  }
}

const sourceOf = ({ documents }: Backend): YieldSource => ({
  async list<T>(name: string, where: Condition[] = []) {
    const [[field, , from] = [], [, , to] = []] = where
    if (!field || !from || !to || where.length !== 2) return documents.list<T>(name, { where })
    const found: { id: string; data: T }[] = []
    for (const [first, last] of partsOf(from, to, 1)) {
      const part: Condition[] = [
        [field, '>=', first],
        [field, '<=', last],
      ]
      for (const one of documents.list<T>(name, { where: part })) found.push(one)
      await breathe()
    }
    return found
  },
  get: async <T>(path: string) => documents.get<T>(path) ?? undefined,
  rest: () => breathe(),
})

/** A new engine reads everything anew; keep it for one piece of work only. */
export function yieldEngine(backend: Backend, cutoff = cycleStart(backend)) {
  const engine = createYieldEngine()
  engine.init({ db: sourceOf(backend), cutoff })
  return engine
}

export function cycleStart({ documents }: Backend) {
  const stored = documents.get<CycleStart>(`${COL.config}/cycle_reset`)
  return stored ? (stored.date ?? '') : DEFAULT_CYCLE_START
}

export function lotsAndTeams({ documents }: Backend) {
  const teams: Team[] = documents
    .list<Unit>(COL.doi)
    .filter(({ data }) => isProductionTeam(data))
    .map(({ id, data }) => ({ idphongban: data.idphongban || id, ten_doi: data.ten_doi }))
  return { lots: lotIndexOf(documents.list<Lot>(COL.lo).map(({ id, data }) => ({ ...data, id }))), teams }
}

// ---- the tables

type Rows = ReadonlyMap<string, object>

const same = (row: object, stored: object): boolean =>
  Object.entries(row).every(([name, value]) => {
    const other = (stored as Record<string, unknown>)[name]
    return value && typeof value === 'object' ? !!other && same(value as object, other) : value === other
  })

/** What makes the stored rows equal to these. */
function changes<Row extends object>(collection: string, rows: Rows, stored: { id: string; data: Row }[]) {
  const before = new Map(stored.map(({ id, data }) => [id, data]))
  const written: Operation[] = []
  for (const [id, row] of rows) {
    const old = before.get(id)
    if (!old || !same(row, old)) written.push({ set: `${collection}/${id}`, data: row })
  }
  const gone = stored.filter(({ id }) => !rows.has(id))
  return { operations: [...written, ...gone.map(({ id }): Operation => ({ delete: `${collection}/${id}` }))], gone }
}

async function rebuild(backend: Backend) {
  const { documents } = backend
  const cutoff = cycleStart(backend)
  const asOf = addDays(today(), -1)
  // A cycle that begins today has emptied tables of its own year.
  const year = Number((cutoff > asOf ? cutoff : asOf).slice(0, 4))
  const newYear = `${year}-01-01`
  const { lots, teams } = lotsAndTeams(backend)
  const engine = yieldEngine(backend, cutoff)
  const tables = yearTables(year, lots, teams)
  const counts = { weighings: 0, harvest: 0, dailyCount: 0 }

  for (const [from, to] of partsOf(newYear, asOf)) {
    const { period, rules } = await engine.fetchPeriod(from, to)
    const { workerDays, pointDays } = tables.add(period, rules)
    counts.weighings += period.weighings.length + period.outside.weighings.length
    counts.harvest += period.harvest.length + period.outside.harvest.length
    counts.dailyCount += workerDays.size + pointDays.size
    for (const [name, rows] of [
      [WORKER_DAYS, workerDays],
      [POINT_DAYS, pointDays],
    ] as const) {
      const days: Condition[] = [
        ['ngay', '>=', from],
        ['ngay', '<=', to],
      ]
      const { operations } = changes(name, rows, documents.list<object>(name, { where: days }))
      if (operations.length) documents.commit(operations)
      await breathe()
    }
  }

  // The yearly tables and the day that they hold change at once.
  const { lots: lotRows, workers } = tables.finish()
  const storedLots = documents.list<LotYieldRecord>(LOT_YIELD)
  const ofYear = storedLots.filter(({ id, data }) => data.year === year || lotRows.has(id))
  const storedWorkers = documents.list<{ year: number }>(WORKER_YIELD)
  const workerChanges = changes(WORKER_YIELD, workers, storedWorkers)
  const state: YieldState = {
    asOf,
    wpAsOf: asOf,
    from: cutoff > newYear ? cutoff : newYear,
    computedAt: new Date(),
    weighings: counts.weighings,
    harvest: counts.harvest,
  }
  documents.commit([
    ...changes(LOT_YIELD, lotRows, ofYear).operations,
    ...workerChanges.operations,
    { set: YIELD_STATE, data: state },
  ])
  return {
    lotCount: lotRows.size,
    wpCount: workers.size,
    ...counts,
    cleaned: workerChanges.gone.filter(({ data }) => data.year === year).length,
  }
}

const last = new WeakMap<Backend, Promise<unknown>>()

/** One after the other: each is complete, and sees what was stored before it was asked for. */
export function rebuildYield(backend: Backend) {
  const run = (last.get(backend) ?? Promise.resolve()).then(() => rebuild(backend))
  last.set(
    backend,
    run.catch(() => {}),
  )
  return run
}

daily('yield', '02:15', rebuildYield)
