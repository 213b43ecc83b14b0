// What the tab "Năng suất theo lô" shows: the year's table, with later days on top, or any days computed now.
import { showAlert } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { unitSelects } from '#components/fields/unit-selects'
import { allPanelPeriods, panelsOn } from '#sanluong/catalogs'
import { collectedPerTree, judgeByGroup, type Judged } from '#sanluong/yield/core/collection'
import { baseTable, findLots, laterDays, withDays, type BaseState, type ShownLot } from '#sanluong/yield/core/lot-table'
import { tableYear } from '#sanluong/yield/core/closing-day'
import { workerName } from '#sanluong/core/names'
import type { Unallocated } from '#sanluong/yield/core/yield-allocate'
import { lotIndexOf } from '#sanluong/yield/core/yield-tables'
import { onChanged } from '#utils/news'
import { cycleStart } from './cycle-start'
import { readYieldTable } from './lot-yield'
import { recentAnswer, FIVE_MINUTES } from '#sanluong/memo'
import { DOIS, catalogVersion, LOS, TOS } from '#sanluong/page'
import { SanluongYield } from './yield'
import { yieldByLot } from './yield-server'
import { today } from '#utils/dates'
import { publish } from '#utils/modules'
import { sum } from '#utils/numbers'
import { pointLabel } from '#utils/map/reception-points'

export interface Totals {
  weighings: number
  harvest: number
  /** Accepted dry kg, and what of it no lot got; the year's table does not know them. */
  official?: number
  unalloc?: number
}
/** The year's table on screen; `themTu` and `themDen`: the days that were added to it. */
export type Base = BaseState & { themTu?: string; themDen?: string }

export const yieldTab = {
  lots: [] as ShownLot[],
  totals: undefined as Totals | undefined,
  base: undefined as Base | undefined,
  /** Left over by the server's last computation of some days; none: the device's own list holds. */
  left: undefined as readonly Unallocated[] | undefined,
  onDevice: false,
  hesoTsc: 0,
  /** The days on screen; and those of the date fields, for the next computation. */
  days: { from: '', to: '' },
  from: '',
  to: '',
  search: '',
  /** What is going on, in place of the table; and what went wrong. */
  working: '',
  problem: '',
  retry: () => {},
  /** The server has never computed its table. */
  noTable: false,
  /** Beside the button that adds later days. */
  later: '',
}

export const unitFilter = unitSelects({
  catalogs: { teams: () => DOIS, points: () => TOS, pointName: ({ ten_to }) => pointLabel(ten_to) },
})

/** The table without later days: they are added to it anew each time, so that no day counts twice. */
let stored: { lots: ShownLot[]; totals: Totals } | undefined
let reading = 0

function begin(working: string) {
  Object.assign(yieldTab, { working, problem: '', later: '', noTable: false })
  redraw()
  return ++reading
}
function end(mine: number, change: Partial<typeof yieldTab>) {
  if (mine !== reading) return
  Object.assign(yieldTab, { working: '' }, change)
  redraw()
}
const lotIndex = () => lotIndexOf(LOS)

export async function loadYieldFromBase() {
  const mine = begin('Đang đọc bảng qui trả đã tính sẵn…')
  try {
    const { state, rows } = await readYieldTable()
    if (mine !== reading) return
    const { lots, base } = baseTable(rows, state, lotIndex(), tableYear(state))
    if (!lots.length && !base.asOf) return end(mine, { noTable: true, lots: [], base: undefined })
    const { weighings = 0, harvest = 0 } = state
    stored = { lots, totals: { weighings, harvest } }
    const days = { from: base.from || yieldTab.from, to: base.ngayChot || yieldTab.to }
    const hesoTsc = SanluongYield.getHesoTsc()
    end(mine, { ...stored, base, left: undefined, onDevice: false, hesoTsc, days, ...days })
  } catch (error) {
    end(mine, { problem: `Không đọc được bảng chốt: ${reasonOf(error)}`, retry: () => void loadYieldFromBase() })
  }
}

/** Adds the days after the table's last one; once more brings today's figures up to date. */
export async function ylThemNgayLe() {
  const { base } = yieldTab
  if (!base || !stored) return
  // On 1 January the table is still that of the old year: the new one's latex has no place in it.
  const year = tableYear(base)
  const last = [today(), `${year}-12-31`].sort()[0]!
  const days = laterDays(base, last)
  const say = (later: string) => {
    yieldTab.later = later
    redraw()
  }
  if (!base.ngayChot) return say('Chưa rõ bảng chốt đến ngày nào.')
  if (!days && last < today()) return say(`Bảng chốt là của năm ${year}, đã đủ. Năm mới: bấm Tháng này rồi 🔎 Xem.`)
  if (!days) return say('Bảng chốt đã gồm tới hôm nay.')
  say(`⏳ đang tính ${days.from} → ${days.to}…`)
  try {
    const { lots, dem } = await yieldByLot(days.from, days.to, cycleStart)
    if (yieldTab.base !== base) return // meanwhile something else is shown
    const { weighings, harvest } = stored.totals
    Object.assign(yieldTab, {
      lots: withDays(stored.lots, lots),
      totals: { weighings: weighings + dem.weighings, harvest: harvest + dem.harvest },
      base: { ...base, themTu: days.from, themDen: days.to },
      // Of New Year's first days the table holds nothing yet.
      days: { from: stored.lots.length ? yieldTab.days.from : days.from, to: days.to },
      to: days.to,
    })
    say('')
  } catch (error) {
    if (yieldTab.base === base) say(`Lỗi tính bù: ${reasonOf(error)}`)
  }
}

// ---- any days

export function ylDefaultDates() {
  if (!yieldTab.from || !yieldTab.to) Object.assign(yieldTab, { from: today(), to: today() })
}

/** Answers nothing when the server cannot do it: then the device computes. */
async function onServer(from: string, to: string): Promise<Partial<typeof yieldTab> | undefined> {
  const cutoff = cycleStart
  try {
    const answer = await recentAnswer(`ylsrv|${from}|${to}|${cutoff}`, FIVE_MINUTES, () => yieldByLot(from, to, cutoff))
    const { lots, unallocList, hesoTsc, dem, official, unalloc } = answer
    return { lots, left: unallocList, hesoTsc, totals: { ...dem, official, unalloc }, onDevice: false }
  } catch (error) {
    console.warn('[sanluongYieldByLot]', error)
    return undefined
  }
}

async function onDevice(from: string, to: string): Promise<Partial<typeof yieldTab>> {
  const counts = await SanluongYield.load(from, to)
  const lots = SanluongYield.allocateByLot(lotIndex(), DOIS)
  const totals = { ...counts, official: SanluongYield.totalOfficial(), unalloc: SanluongYield.unallocated() }
  return { lots, left: undefined, hesoTsc: SanluongYield.getHesoTsc(), totals, onDevice: true }
}

export async function loadYield() {
  ylDefaultDates()
  const { from, to } = yieldTab
  Object.assign(yieldTab, { lots: [], totals: undefined, base: undefined })
  const mine = begin('Đang tính trên máy chủ…')
  let found = await onServer(from, to)
  if (mine !== reading) return
  try {
    if (!found) {
      yieldTab.working = 'Máy chủ không trả lời — đang tải toàn bộ phiếu cân về máy để tính (chậm)…'
      redraw()
      found = await onDevice(from, to)
    }
    end(mine, { ...found, days: { from, to } })
  } catch (error) {
    if (mine !== reading) return
    const problem = `Lỗi tải: ${reasonOf(error)}`
    end(mine, { problem, retry: () => void loadYield() })
    await showAlert(problem)
  }
}

// ---- what is shown of it

/** The lots within team, point and search, highest yield first, and whom the search found. */
export function shownLots() {
  const { lots, search: text, days } = yieldTab
  const { team, point } = unitFilter
  const found = findLots(lots, { text, team, point, ...days }, allPanelPeriods(), workerName)
  return { ...found, lots: found.lots.sort((a, b) => b.nangsuat - a.nangsuat) }
}

/** Accepted dry kg of the whole company on trucks that wait for a TSC. */
export function waitingKg() {
  const { official, unalloc = 0 } = yieldTab.totals ?? {}
  const kg = official === undefined ? 0 : official - unalloc - sum(yieldTab.lots.map(({ qk }) => qk))
  return kg >= 0.5 ? kg : 0
}

export function unallocatedRubber() {
  const { team, point } = unitFilter
  return (yieldTab.left ?? SanluongYield.unallocList()).filter(
    ({ doi, to }) => (!team || doi === team) && (!point || to === point),
  )
}

// ---- how well the trees are tapped

let known: { lots: unknown; generation: number; judged: Judged[] } | undefined

/** All lots of the tab that can be judged, whatever its filters show. */
const gsThuThap = () => collectedPerTree(yieldTab.lots, LOS, panelsOn())

export function judgedLots() {
  if (known?.lots !== yieldTab.lots || known.generation !== catalogVersion)
    known = { lots: yieldTab.lots, generation: catalogVersion, judged: judgeByGroup(gsThuThap()) }
  return known.judged
}
export const lotsToSupervise = () => judgedLots().filter(({ band }) => band === 'red')

/** The table that stood here is old. */
onChanged('yield', () => {
  const wasOpen = !!yieldTab.base
  yieldTab.base = stored = undefined
  if (wasOpen) void loadYieldFromBase()
})

publish({ gsThuThap, loadYieldFromBase, loadYield, ylThemNgayLe, ylDefaultDates })
