// Dry rubber of this year by worker and panel: the server's table, and the days since then computed here.
import { WORKER_YIELD, type WorkerYear } from '#records/yield-tables'
import { addDays, today } from '#utils/dates'
import { collection, db, getDocsFromServer, query, where } from '#utils/db'
import { onChanged } from '#utils/news'
import { closingDay } from './core/closing-day'
import { workerPanelKey } from './core/yield-allocate'
import { _wpMeta } from './lot-yield'
import { DOIS } from '#sanluong/page'
import { SanluongYield } from './yield'

let delta: Promise<Record<string, number>> | undefined
onChanged('yield', () => (delta = undefined))

/** The last day of the server's table; '' before its first computation. */
async function tableDay() {
  const { wpAsOf, asOf, computedAt } = await _wpMeta()
  return closingDay(wpAsOf || asOf, computedAt)
}

async function sinceTable() {
  const [day, now] = [await tableDay(), today()]
  // The table of an older year says nothing about this one.
  const from = [addDays(day, 1), `${now.slice(0, 4)}-01-01`].sort().at(-1)!
  return day && from <= now ? SanluongYield.allocateByWorkerPhanCao(from, now, DOIS) : {}
}

/** Kilograms by worker and panel since the table's last day, computed once; a failure is tried again by the next call. */
export function _wpDelta() {
  delta ??= sinceTable()
  const mine = delta
  mine.catch(() => delta === mine && (delta = undefined))
  return mine
}

export interface PairYield {
  /** Kilograms by `workerPanelKey`. */
  map: Record<string, number>
  /** Has the server ever computed its table? */
  ready: boolean
  asOf: string
}

/** This year's yield of a worker on each panel, or of a panel by each worker. */
export async function _wpForKey(field: 'idnhanvien' | 'phanCaoId', value: string): Promise<PairYield> {
  const [{ docs }, later, asOf] = await Promise.all([
    getDocsFromServer(query(collection(db, WORKER_YIELD), where(field, '==', value))),
    _wpDelta(),
    tableDay(),
  ])
  const year = Number(today().slice(0, 4))
  const map: Record<string, number> = {}
  for (const found of docs) {
    const { idnhanvien, phanCaoId, qk, year: of } = found.data() as WorkerYear
    if (of === year) map[workerPanelKey(idnhanvien, phanCaoId)] = qk || 0
  }
  for (const [pair, kg] of Object.entries(later)) {
    const [worker, panel] = pair.split('~~')
    if ((field === 'idnhanvien' ? worker : panel) === value) map[pair] = (map[pair] ?? 0) + kg
  }
  return { map, ready: !!asOf, asOf }
}
