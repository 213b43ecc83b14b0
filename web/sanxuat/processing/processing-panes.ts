// Panes inside a stage's view: tanks or work while latex is treated, and the sub-panes of a dashboard.
import { redraw } from '#components/screens'
import { worksCoagulum } from '#sanxuat/page'
import { modules, publish } from '#utils/modules'
import { processing } from './processing-state'

export const panes = {
  /** What was chosen last for the treatment: the tank board, or batches and sheets. */
  treatment: 'ho' as 'ho' | 'work',
  /** Is the tank board, and is the work in sight? Is there a choice between them? */
  tanks: true,
  work: false,
  choice: true,
  /** In the dashboard of a stage: batches or tanks, and the rolling line whose records are shown. */
  step: 'lo' as 'lo' | 'ho',
  line: '',
}

let started = false

export function applyXulymuSubtabs(stage: string) {
  const treating = stage === 'xulymu'
  const scrap = worksCoagulum()
  panes.choice = treating && !scrap
  panes.tanks = treating && (scrap || panes.treatment === 'ho')
  panes.work = !panes.tanks
  if (panes.tanks) openBlending()
  redraw()
}

export function chooseTreatmentPane(pane: typeof panes.treatment) {
  panes.treatment = pane
  applyXulymuSubtabs(processing.stage)
}

/** Starts the tank board once; later calls redraw it. */
function openBlending() {
  const board = modules.EudrBlending
  if (!board) return
  if (started) return board.render()
  started = true
  Promise.resolve(board.init()).catch((error: Error) => console.warn('EudrBlending init:', error.message))
}

/** The batches or the tanks of the stage in view. */
export function switchStepSubtab(_button: HTMLElement, pane: typeof panes.step) {
  panes.step = pane
  redraw()
}

/** Shows the records of one rolling line; without a network those of all. */
export function filterDCSubtab(_tab: HTMLElement, line: string) {
  panes.line = line
  redraw()
}

publish({ _ensureBlendingInited: openBlending, applyXulymuSubtabs, filterDCSubtab, switchStepSubtab })
