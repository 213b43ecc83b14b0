// `SanluongVcTong`: visits and inventories of all lots, as the dossier has them for one. It reads, and writes nothing.
import { reasonOf } from '#utils/reason'
import { redraw, typed } from '#components/screens'
import { showToast } from '#components/toast'
import { LOT_CONDITIONS, type LotCondition } from '#records/lot-conditions'
import type { Declaration } from '#records/declaration'
import { LOT_VISIT_FIELDS, type LotVisit, GARDEN_VISITS } from '#records/lot-visits'
import { openLoDossier } from '#sanluong/dossier-opening'
import { frame, switchTab } from '#sanluong/frame'
import { keptLots } from '#sanluong/lots/kept-lots'
import { TOS } from '#sanluong/page'
import type { Visit } from '#sanluong/visits/visits'
import { completeRecord } from '#utils/documents/complete'
import { collection, db } from '#utils/db'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { breathe, mapInSlices } from '#utils/page/slices'
import { readMany } from '#utils/lists/whole-collection'
import {
  compareInventories,
  conditionRows,
  inventoriesOf,
  listedLots,
  periodsOf,
  visitRows,
} from './core/overview-rows'

export type OverviewView = 'giamsat' | 'hientrang' | 'biendong'
export const overviewTab = {
  shown: 'giamsat' as OverviewView,
  chart: false,
  /** Undefined until they have been read: each by the first view that shows it. */
  visits: undefined as Visit[] | undefined,
  conditions: undefined as LotCondition[] | undefined,
  loading: false,
  problem: '',
  visit: { from: '', to: '', team: '', point: '', result: '', topic: '' },
  condition: { period: '', team: '', onlyMissing: false },
  change: { from: '', to: '', team: '', kind: '' },
}

// ---- reading

const lists = {
  async visits() {
    const found = await readMany<Visit>(collection(db, GARDEN_VISITS))
    const visits = await mapInSlices(found, ({ id, data }) => ({
      ...completeRecord<LotVisit>(LOT_VISIT_FIELDS as Declaration, data),
      id,
    }))
    overviewTab.visits = visits.sort((one, other) => (one.ngay === other.ngay ? 0 : one.ngay < other.ngay ? 1 : -1))
    await breathe()
    shownVisits() // joined with their lots before the tab is drawn, not in the same go
  },
  async conditions() {
    overviewTab.conditions = (await readMany<LotCondition>(collection(db, LOT_CONDITIONS))).map(({ data }) => data)
    choosePeriods()
  },
}
type List = keyof typeof lists
/** Inventories of ten years are many megabytes: who looks at visits does not wait for them. */
export const shownList = (): List => (overviewTab.shown === 'giamsat' ? 'visits' : 'conditions')

const stale = new Set<List>(['visits', 'conditions'])
let reading: Promise<void> | undefined

async function read(list: List, quiet: boolean) {
  stale.delete(list)
  Object.assign(overviewTab, { loading: true, problem: '' })
  redraw()
  try {
    await lists[list]()
  } catch (error) {
    stale.add(list)
    console.warn('[vctong]', error)
    overviewTab.problem = `Không tải được dữ liệu tổng hợp: ${reasonOf(error)}`
    if (!quiet) showToast(overviewTab.problem, 'error')
  }
  overviewTab.loading = false
  redraw()
}

async function load(quiet = false) {
  if (reading || !stale.has(shownList())) return reading
  reading = read(shownList(), quiet)
  await reading
  reading = undefined
  // Somebody saved or chose another view meanwhile; after a failure the next opening tries again.
  if (!overviewTab.problem) await load(quiet)
}

/** The newest inventory of the garden, and the one before it; a choice stays as long as its period is there. */
function choosePeriods() {
  const periods = periodsOf(overviewTab.conditions!)
  const [newest = '', before = newest] = inventoriesOf(overviewTab.conditions!, overviewLots().size)
  const { condition, change } = overviewTab
  if (!periods.includes(condition.period)) condition.period = newest
  if (!periods.includes(change.from)) change.from = before
  if (!periods.includes(change.to)) change.to = newest
}

// ---- what is shown

export const overviewLots = keptLots(listedLots)

export const shownVisits = () =>
  visitRows(overviewTab.visits ?? [], overviewLots(), { ...overviewTab.visit, search: typed('vcTim') })
export const shownConditions = () => conditionRows(overviewLots(), overviewTab.conditions ?? [], overviewTab.condition)
export const shownChanges = () => compareInventories(overviewLots(), overviewTab.conditions ?? [], overviewTab.change)

export const sourceName = ({ nguon }: LotCondition) => (nguon === 'kkvc' ? 'Excel KKVC' : 'app')

export const SanluongVcTong = {
  /** A name that others call; nothing is left to set up. */
  init: () => SanluongVcTong,
  open: () => SanluongVcTong.render(),
  render() {
    redraw()
    return load()
  },
  setView(view: string) {
    overviewTab.shown = view === 'hientrang' || view === 'biendong' ? view : 'giamsat'
    return SanluongVcTong.render()
  },
  /** A reception point of another team is chosen no longer. */
  onDoiChange() {
    const { visit } = overviewTab
    const point = TOS.find(({ idbophan }) => idbophan === visit.point)
    if (visit.team && point?.idphongban !== visit.team) visit.point = ''
    return SanluongVcTong.render()
  },
  setBdKieu(mode: string) {
    overviewTab.chart = mode === 'chart'
    redraw()
  },
  goLo: (code: string, dossierTab: string) => openLoDossier(code, dossierTab),
  /** Somebody saved a visit or an inventory: all is read again when it is looked at. */
  invalidate() {
    stale.add('visits').add('conditions')
    // Without a network its failure must not take the place of "saved on this device".
    if (frame.tab === 'vctong' && frame.mode === 'sanluong') void load(true)
  },
  exportXlsx: async () => (await import('./overview-export')).exportXlsx(),
  exportBienDong: async () => (await import('./overview-export')).exportBienDong(),
}

/** From another tab: the visits since a day. */
export async function showVisits(from: string, result = '') {
  Object.assign(overviewTab.visit, { from, to: '', team: '', point: '', result, topic: '' })
  if (await switchTab('vctong')) await SanluongVcTong.setView('giamsat')
}
export async function showConditions(period: string) {
  Object.assign(overviewTab.condition, { period, team: '', onlyMissing: false })
  if (await switchTab('vctong')) await SanluongVcTong.setView('hientrang')
}

onChanged('lotRecords', () => SanluongVcTong.invalidate())

publish({ SanluongVcTong })
