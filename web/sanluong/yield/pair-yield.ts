// Dry rubber of this year by worker and panel: the server's table, and the days since then computed here.
import { WORKER_YIELD, type WorkerYear, type YieldState } from '#records/yield-tables'
import { today, thisYear } from '#utils/dates'
import { collection, db, getDocsFromServer, query, where } from '#utils/db'
import { publish } from '#utils/modules'
import { recentAnswer, FIVE_MINUTES } from '#sanluong/memo'
import { closingDay } from './core/closing-day'
import { laterDays } from './core/lot-table'
import { workerPanelKey } from './core/yield-allocate'
import { yieldTableState, readOfOneRun } from './lot-yield'
import { DOIS } from '#sanluong/page'
import { SanluongYield } from './yield'

/** The last day of the server's table; '' before its first computation. */
const tableDay = ({ wpAsOf, asOf, computedAt }: Partial<YieldState>) => closingDay(wpAsOf || asOf, computedAt)

/** Kilograms by worker and panel after the table's last day, up to today. */
async function _wpDelta(state?: Partial<YieldState>): Promise<Record<string, number>> {
  const days = laterDays({ ngayChot: tableDay(state ?? (await yieldTableState())) }, today())
  if (!days) return {}
  const { from, to } = days
  return recentAnswer(`wpDelta|${from}|${to}`, FIVE_MINUTES, () =>
    SanluongYield.allocateByWorkerPhanCao(from, to, DOIS),
  )
}

export interface PairYield {
  /** Kilograms by `workerPanelKey`. */
  map: Record<string, number>
  /** Has the server ever computed its table? */
  ready: boolean
  asOf: string
}

/** This year's yield of a worker on each panel, or of a panel by each worker. */
export async function readPairYield(field: 'idnhanvien' | 'phanCaoId', value: string): Promise<PairYield> {
  const found = query(collection(db, WORKER_YIELD), where(field, '==', value))
  const { state, rows } = await readOfOneRun(() => getDocsFromServer(found))
  const [later, asOf] = [await _wpDelta(state), tableDay(state)]
  const year = thisYear()
  const map: Record<string, number> = {}
  for (const row of rows.docs) {
    const { idnhanvien, phanCaoId, qk, year: of } = row.data() as WorkerYear
    if (of === year) map[workerPanelKey(idnhanvien, phanCaoId)] = qk || 0
  }
  for (const [pair, kg] of Object.entries(later)) {
    const [worker, panel] = pair.split('~~')
    if ((field === 'idnhanvien' ? worker : panel) === value) map[pair] = (map[pair] ?? 0) + kg
  }
  return { map, ready: !!asOf, asOf }
}

publish({ _wpDelta, _wpForKey: readPairYield })
