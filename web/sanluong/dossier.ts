// `SanluongDossier`: what the page knows of one garden lot, in a drawer with a tab for each subject. How a subject joins
// it: `dossier/README.md`.
import { showToast } from '#components/toast'
import type { Plot } from '#records/plots'
import { publish } from '#utils/modules'
import { type StoredDate, showDay } from '#utils/dates'
import { escapeHtml } from '#utils/html'
import { onChanged } from '#utils/news'
import { readNumber, showNumber } from '#utils/numbers'
import { centroidOf } from './lots/core/lot-area'
import { gardenContext } from './dossier/garden'
import { hideDrawer, openTab, scrollUp, showDrawer } from './dossier/drawer'
import { type DossierActions, type DossierContext, resolveLot, uniqPc, visiblePanels } from './dossier/record'
import { addDossierTab, reloadTab, drawer, type DossierTab, readAhead, visibleTabs } from './dossier/state'
import { SchemaRender } from './lots/lot-schema'
// Its own tabs, which come before others of the same place.
import './dossier/tabs/overview'
import './dossier/tabs/record'
import './dossier/tabs/yield'
import './dossier/tabs/panels'
import './dossier/tabs/alerts'
import './dossier/tabs/diary'

export type { DossierContext, DossierRecord } from './dossier/record'
export type { DossierTab } from './dossier/state'

type Way = [leaves: boolean, go: (actions: Partial<DossierActions>, code: string, argument: string) => unknown]
/** The buttons that lead back into the page, and whether the drawer closes for them. */
const ways: Record<string, Way> = {
  map: [true, (page, code) => page.goMap?.(code)],
  catalog: [true, (page, code) => page.openCatalog?.(code)],
  pc: [true, (page, code) => page.openPc?.(code)],
  yield: [true, (page, code) => page.openYield?.(code)],
  sodat: [true, (page, code) => page.openSoDat?.(code)],
  edit: [false, (page, code) => page.editLo?.(drawer.lot!.loDocId, code)],
  'alert-new': [false, (page, code) => page.newAlert?.(code, drawer.lot!.name)],
  'alert-detail': [false, (page, _, id) => page.openAlert?.(id)],
}

function press(action: string, argument: string) {
  if (action === 'close') SanluongDossier.close()
  else if (action === 'tab') openTab(argument)
  else SanluongDossier.act(action, argument)
}

Object.assign(drawer.context, gardenContext)

export const SanluongDossier = {
  /** Puts other answers in the place of the garden page's. */
  init(context: Partial<DossierContext>) {
    Object.assign(drawer.context, context)
    return SanluongDossier
  },
  ctx: () => drawer.context,
  /** Adds a tab, or replaces the one with its id. */
  register: (tab: DossierTab) => addDossierTab(tab),

  /** Shows a lot, on this tab or the first. */
  open(codeOrPlot: string | Plot, tab?: string) {
    const lot = resolveLot(codeOrPlot, drawer.context)
    if (!lot.code) return showToast('Không xác định được lô.', 'error')
    drawer.lot = lot
    drawer.tab = tab || visibleTabs()[0]?.id || ''
    drawer.open = true
    reloadTab()
    showDrawer(press, () => SanluongDossier.close())
    scrollUp()
    void readAhead(lot)
  },
  /** Shows another tab; whoever changed something in its own tab calls it to be asked again. */
  openTab,
  close() {
    if (!drawer.open) return
    drawer.open = false
    hideDrawer()
  },
  isOpen: () => drawer.open,
  /** The page's lists have changed. */
  refresh() {
    if (!drawer.open || !drawer.lot) return
    drawer.lot = resolveLot(drawer.lot.code, drawer.context)
    reloadTab()
  },

  resolve: (codeOrPlot: string | Plot) => resolveLot(codeOrPlot, drawer.context),
  /** The lot that is shown, or was last. */
  record: () => drawer.lot,
  /** Carries out what a `data-act` of the drawer names. */
  act(action: string, argument = '') {
    const { lot, context, tabs } = drawer
    if (!lot) return
    const way = Object.hasOwn(ways, action) ? ways[action] : undefined
    if (way) {
      const [leaves, go] = way
      if (leaves) SanluongDossier.close()
      return go(context.actions ?? {}, lot.code, argument)
    }
    if (action === 'export') return import('./dossier/export').then(({ exportDossier }) => exportDossier(lot, context))
    const owner = tabs.find(({ actions }) => actions && Object.hasOwn(actions, action))
    return owner?.actions![action]!(lot, context, argument)
  },

  uniqPc,
  pcVisible: (lot = drawer.lot) => visiblePanels(lot, drawer.context),
  centroidOf,
  dateOf: (value: StoredDate) => (value ? showDay(value) : ''),
  num: (value: unknown, decimals = 0) => showNumber(readNumber(value) ?? 0, decimals),
  esc: escapeHtml,
}

for (const topic of ['gardenLots', 'gardenAlerts', 'lotYield'] as const)
  onChanged(topic, () => SanluongDossier.refresh())

const named = (name: 'doiName' | 'toName' | 'workerName') => (value: string) => drawer.context[name]?.(value) || value
const names: Record<string, (value: string) => string> = {
  doi: named('doiName'),
  to: named('toName'),
  worker: named('workerName'),
  user: (value) => drawer.context.userName?.(value) ?? '',
}
SchemaRender.setRefResolver((kind, value) => (Object.hasOwn(names, kind) ? names[kind]!(value) : value))

publish({ SanluongDossier })
