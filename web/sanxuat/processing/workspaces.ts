// The line group and the product at work in the processing tab.
import { redraw, typed } from '#components/screens'
import type { FactoryCode } from '#records/factories'
import { loadCoagAccumulation } from '#sanxuat/batches/accumulation'
import { productionLines } from '#sanxuat/core/stages'
import { renderDailyShiftSchedule } from '#sanxuat/shifts/shift-panel'
import { modules } from '#utils/modules'
import { processing, publishState, workspace, workspacesHere } from './processing-state'
import { showStage } from './stage-in-view'
import { loadTanksInView } from './tanks-in-view'

export function initWorkspaceTabs() {
  const offered = workspacesHere()
  // A workspace that is still offered stays selected together with its product; only one that
  // cannot be found gives way to the first on offer.
  if (!workspace()) {
    processing.workspace = offered[0]?.id ?? ''
    processing.product = ''
  }
  syncLegacyProductionLine()
  redraw()
}

/**
 * Derives the line from product and workspace, so call it after changing either. A product leads
 * to the first line that makes it, or to 'all' if none does.
 */
export function syncLegacyProductionLine() {
  const lines = productionLines[modules.currentFactory as FactoryCode] ?? []
  processing.line = processing.product
    ? (lines.find(({ products }) => products.includes(processing.product))?.id ?? 'all')
    : processing.workspace === 'muTap'
      ? 'tccs102'
      : 'all'
  publishState()
}

export async function selectWorkspace(id: string) {
  if (processing.workspace === id) return
  // Set before the tanks are loaded, because loadTanksInView asks the current workspace whether it
  // shows any. Product and tank belonged to the old workspace.
  Object.assign(processing, { workspace: id, product: '', tankNo: undefined, tankId: '' })
  syncLegacyProductionLine()
  if (processing.date) {
    await loadTanksInView(processing.date)
    void renderDailyShiftSchedule(processing.date)
  }
  showStage()
  void loadCoagAccumulation()
}

export function onMESProductChange() {
  processing.product = typed('mesProductSelect')
  syncLegacyProductionLine()
  showStage()
}

/**
 * Selects the first workspace sharing a product with the line. An unknown id has no products,
 * finds no workspace and is only stored as the line.
 */
export function selectProductionLine(id: string) {
  const made = productionLines[modules.currentFactory as FactoryCode]?.find((line) => line.id === id)?.products ?? []
  const home = workspacesHere().find(({ products }) => products.some(({ code }) => made.includes(code)))
  if (home) return selectWorkspace(home.id)
  processing.line = id
  publishState()
  redraw()
}
