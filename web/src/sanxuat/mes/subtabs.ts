// Panes inside a stage's view: tanks or work while latex is treated, and the sub-panes of a dashboard.
import { redraw } from '#components/screens'
import { modules, publish } from '#utils/modules'

export const panes = {
  /** What was chosen last for the treatment: the tank board, or batches and sheets. */
  treatment: 'ho' as 'ho' | 'work',
  /** Is the tank board, and is the work in sight? Is there a choice between them? */
  tanks: true,
  work: false,
  choice: true,
}

let started = false

export function applyXulymuSubtabs(stage: string) {
  const treating = stage === 'xulymu'
  const scrap = !!modules._factoryIsMuTap?.()
  panes.choice = treating && !scrap
  panes.tanks = treating && (scrap || panes.treatment === 'ho')
  panes.work = !panes.tanks
  if (panes.tanks) _ensureBlendingInited()
  redraw()
}

export function chooseTreatmentPane(pane: typeof panes.treatment) {
  panes.treatment = pane
  applyXulymuSubtabs(modules.TabMES?.getCurrentStage() ?? 'xulymu')
}

/** Starts the tank board once; later calls redraw it. */
export function _ensureBlendingInited() {
  const board = modules.EudrBlending
  if (!board) return
  if (started) return board.render()
  started = true
  Promise.resolve(board.init()).catch((error: Error) => console.warn('EudrBlending init:', error.message))
}

const dashboardOf = (element: Element) => element.closest('.step-dashboard') ?? document.getElementById('stepDashboard')

export function switchStepSubtab(button: HTMLElement, pane: string) {
  const dashboard = dashboardOf(button)
  if (!dashboard) return
  for (const tab of dashboard.querySelectorAll('.step-subtab')) tab.classList.toggle('active', tab === button)
  for (const one of dashboard.querySelectorAll<HTMLElement>('.step-subpane')) one.hidden = one.dataset.pane !== pane
}

/** Shows the batches of one rolling line. */
export function filterDCSubtab(tab: HTMLElement, line: string) {
  for (const one of tab.parentElement?.children ?? []) one.classList.toggle('active', one === tab)
  for (const group of document.querySelectorAll<HTMLElement>('#stepDashboard [data-line-group]')) {
    const shown = group.dataset.lineGroup === line
    group.classList.toggle('active', shown)
    group.hidden = !shown
  }
}

publish({ _ensureBlendingInited, applyXulymuSubtabs, filterDCSubtab, switchStepSubtab })
declare module '#utils/modules' {
  interface Modules {
    applyXulymuSubtabs: typeof applyXulymuSubtabs
    switchStepSubtab: typeof switchStepSubtab
    filterDCSubtab: typeof filterDCSubtab
  }
}
