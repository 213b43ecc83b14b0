// The yield engine: loads a period and answers every question about its dry rubber. The same file runs on pages and in
// the server's nightly job, so that their figures agree; whoever makes an engine gives it the way to the documents.
import type { DrcFactor, TscFactor } from '#records/coefficients'
import { COL } from '#records/garden'
import { HANDOVERS, type Handover } from '#records/handovers'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import { OUTSIDE_GARDENS, type OutsideGarden } from '#records/outside-gardens'
import { WEIGHINGS, type Loai, type Weighing } from '#records/weighings'
import { addDays } from '#utils/dates'
import {
  allocateToLots,
  allocateToPaid,
  allocateToWorkers,
  fieldByPoint,
  officialTotal,
  joinPeriod,
  waitingTotal,
  type LotAllocation,
  type LotIndex,
  type Period,
  type PointField,
  type TeamNames,
} from './yield-allocate'
import { withOwnDays } from './night-trucks'
import { fieldRules, zeroKg, type KgByKind, type FieldRules } from './yield-factors'
import { gardenLookup } from './yield-outside'

/** A read that fails must reject: an empty answer would be taken for a day without latex. */
export interface YieldSource {
  list: <T>(collection: string, where?: QueryCondition[]) => Promise<{ id: string; data: T }[]>
  get: <T>(path: string) => Promise<T | undefined>
}
export type QueryCondition = [field: string, operator: '==' | '>=' | '<=', value: string]

export interface WorkerYield {
  idnhanvien: string
  ten: string
  idphongban: string
  idbophan: string
  /** Accepted dry kg. */
  qk: number
  byLoai: KgByKind
  /** The same by the reception points where it was weighed: some change theirs in the middle of a month. */
  byPoint: Record<string, number>
}

export interface PeriodTotals extends LotAllocation {
  /** Accepted dry kg, also of trucks that wait and of outside gardens. */
  official: number
  /** Part of it on trucks that wait for the TSC of a point. */
  choTsc: number
  fieldByTo: Record<string, PointField>
  /** Numbers of records. */
  harvest: number
  weighings: number
  deliveries: number
}

const minute = 60_000
const lifetimes = { factors: 10 * minute, gardens: 5 * minute, period: 5 * minute }
const mostPeriods = 6

/** Remembers what was read, but never a failure; calls at the same time share one read. */
function remembered<Value>(lifetime: number, read: () => Promise<Value>) {
  let kept: { at: number; value: Promise<Value> } | undefined
  return () => {
    if (kept && Date.now() - kept.at < lifetime) return kept.value
    const mine = (kept = { at: Date.now(), value: read() })
    mine.value.catch(() => {
      if (kept === mine) kept = undefined
    })
    return mine.value
  }
}

export function createYieldEngine() {
  let source: YieldSource | undefined
  let cutoff = ''
  let rules: FieldRules = fieldRules([])
  let last: Period = joinPeriod([], [], [], new Map())
  let lastAllocation: LotAllocation = { lots: [], unalloc: 0, unallocList: [] }
  const periods = new Map<string, () => Promise<Period>>()

  async function reading<Value>(what: string, read: (source: YieldSource) => Promise<Value>) {
    if (!source) throw new Error('Bộ tính sản lượng chưa sẵn sàng')
    try {
      return await read(source)
    } catch (error) {
      console.warn(`[SanluongYield] ${what}:`, error)
      throw new Error(`Không đọc được ${what}: ${error instanceof Error ? error.message : error}`, { cause: error })
    }
  }
  async function records<T>(what: string, collection: string, where: QueryCondition[] = []) {
    const found = await reading(what, ({ list }) => list<T>(collection, where))
    return found.map(({ data }) => data)
  }

  async function readRules() {
    const [factors, tsc] = await Promise.all([
      records<DrcFactor>('hệ số DRC', COL.heso),
      reading('hệ số TSC', ({ get }) => get<TscFactor>(`${COL.config}/heso_tsc_drc`)),
    ])
    rules = fieldRules(factors, tsc?.value || undefined)
    return rules
  }
  const readGardens = async () =>
    gardenLookup(await reading('danh mục vườn ngoài', ({ list }) => list<OutsideGarden>(OUTSIDE_GARDENS)))
  const catalogs = () => ({
    rules: remembered(lifetimes.factors, readRules),
    gardens: remembered(lifetimes.gardens, readGardens),
  })
  let known = catalogs()

  /** Nothing from before the cycle start. */
  const firstOf = (from: string) => (from > cutoff ? from : cutoff)
  /** Both days included, each only when it is given. */
  const bounds = (field: string, from: string, to: string): QueryCondition[] => [
    ...(from ? [[field, '>=', from] as QueryCondition] : []),
    ...(to ? [[field, '<=', to] as QueryCondition] : []),
  ]
  const readHarvest = async (from: string, to: string) => {
    const found = await records<HarvestRecord>('nghiệm thu của nhà máy', HARVEST, bounds('importDate', from, to))
    return found.filter(({ replaced }) => !replaced)
  }

  const keyOf = (from: string, to: string) => `${from}~${to}~${cutoff}`
  async function fetchPeriod(from = '', to = ''): Promise<{ period: Period; rules: FieldRules }> {
    const key = keyOf(from, to)
    let read = periods.get(key)
    if (!read) {
      read = remembered(lifetimes.period, async () => {
        // A truck of the last night has the next day's date, and one of the night before the first day's.
        const first = firstOf(from)
        const [before, after] = [first && addDays(first, -1), to && addDays(to, 1)]
        const [gardens, weighings, harvest, handovers] = await Promise.all([
          known.gardens(),
          records<Weighing>('phiếu cân', WEIGHINGS, bounds('ngay', first, to)),
          readHarvest(before, after),
          records<Handover>('phiếu giao xe', HANDOVERS, bounds('ngay', before, after)),
        ])
        const isInside = (day: string) => day >= first && (!to || day <= to)
        return joinPeriod(
          weighings,
          withOwnDays(harvest, handovers).filter(({ importDate }) => isInside(importDate)),
          handovers.filter(({ ngay }) => isInside(ngay)),
          gardens,
        )
      })
    }
    // The period asked for last stands last; the first one goes.
    periods.delete(key)
    periods.set(key, read)
    if (periods.size > mostPeriods) periods.delete(periods.keys().next().value!)
    const [current, period] = await Promise.all([known.rules(), read()])
    return { period, rules: current }
  }

  return {
    /** `cutoff` is the cycle start: what is older does not count. */
    init(options: { db: YieldSource; cutoff?: string | null }) {
      source = options.db
      cutoff = options.cutoff ?? ''
    },
    setCutoff(day?: string | null) {
      cutoff = day ?? ''
    },
    /** Everything is read anew, or only this period with the factors: weighings and factors are also corrected elsewhere. */
    forget(from?: string, to = '') {
      if (from) periods.delete(keyOf(from, to))
      else periods.clear()
      known = catalogs()
    },

    // ---- the period on screen

    async load(from?: string, to?: string) {
      const { period } = await fetchPeriod(from, to)
      last = period
      const { weighings, harvest, handovers } = period
      return { weighings: weighings.length, harvest: harvest.length, deliveries: handovers.length }
    },
    rows: () => last.weighings,
    harvest: () => last.harvest,
    totalOfficial: () => officialTotal(last),
    allocateByLot(lots: LotIndex, teams: TeamNames[]) {
      lastAllocation = allocateToLots(last, lots, teams, rules)
      return lastAllocation.lots
    },
    unallocated: () => lastAllocation.unalloc,
    unallocList: () => lastAllocation.unallocList,

    // ---- factors in force

    getHesoTsc: () => rules.tsc,
    getDrc: (kind: Loai, team: string | undefined, day: string) => rules.getDrc(kind, team, day),
    fieldQkByLoai: (weighing: Weighing) => rules.fieldQkByLoai(weighing),

    // ---- any period, the one on screen stays

    fetchPeriod,

    async allocateFor(from: string, to: string, lots: LotIndex, teams: TeamNames[]): Promise<PeriodTotals> {
      const { period, rules } = await fetchPeriod(from, to)
      return {
        ...allocateToLots(period, lots, teams, rules),
        official: officialTotal(period),
        choTsc: waitingTotal(period),
        fieldByTo: fieldByPoint(period.weighings, rules),
        harvest: period.harvest.length,
        weighings: period.weighings.length,
        deliveries: period.handovers.length,
      }
    },

    /** Accepted dry kg by `workerPanelKey`. */
    async allocateByWorkerPhanCao(from: string, to: string, teams: TeamNames[]) {
      const { period, rules } = await fetchPeriod(from, to)
      const pairs: Record<string, number> = {}
      allocateToWorkers(period, teams, rules, (pair, _kind, kg) => {
        pairs[pair] = (pairs[pair] ?? 0) + kg
      })
      return pairs
    },

    /** For the pay sheet. Those left out keep their share: it goes to nobody else. */
    async allocateForWorker(from: string, to: string, teams: TeamNames[], without?: ReadonlySet<string>) {
      const { period, rules } = await fetchPeriod(from, to)
      const workers = new Map<string, WorkerYield>()
      allocateToPaid(period, teams, rules, (workerId, kind, kg, { point }) => {
        if (without?.has(workerId)) return
        let worker = workers.get(workerId)
        if (!worker) {
          worker = { idnhanvien: workerId, ten: '', idphongban: '', idbophan: '', qk: 0, byLoai: zeroKg(), byPoint: {} }
          workers.set(workerId, worker)
        }
        worker.qk += kg
        worker.byLoai[kind] += kg
        worker.byPoint[point] = (worker.byPoint[point] ?? 0) + kg
      })
      // Name, team and point are those of the latest weighing.
      const latest = new Map<string, string>()
      for (const { idnhanvien = '', ngay, ten_nvns, idphongban, idbophan } of period.weighings) {
        const worker = workers.get(idnhanvien)
        if (!worker || ngay < (latest.get(idnhanvien) ?? '')) continue
        latest.set(idnhanvien, ngay)
        worker.ten = ten_nvns || worker.ten
        worker.idphongban = idphongban ?? ''
        worker.idbophan = idbophan ?? ''
      }
      return [...workers.values()]
    },
  }
}
