// The line group and the product at work in the processing tab.
import { redraw, typed } from '#components/screens'
import type { FactoryCode } from '#records/factories'
import { loadCoagAccumulation } from '#sanxuat/batches/accumulation'
import { productionLines } from '#sanxuat/core/stages'
import { renderDailyShiftSchedule } from '#sanxuat/shifts/shift-panel'
import { modules } from '#utils/modules'
import { mes, publishState, workspace, workspacesHere } from './processing-state'
import { showStage } from './stage-in-view'
import { loadTanks } from './tanks-in-view'

export function initWorkspaceTabs() {
  const offered = workspacesHere()
  if (!workspace()) {
    mes.workspace = offered[0]?.id ?? ''
    mes.product = ''
  }
  syncLegacyProductionLine()
  redraw()
}

export function syncLegacyProductionLine() {
  const lines = productionLines[modules.currentFactory as FactoryCode] ?? []
  mes.line = mes.product
    ? (lines.find(({ products }) => products.includes(mes.product))?.id ?? 'all')
    : mes.workspace === 'muTap'
      ? 'tccs102'
      : 'all'
  publishState()
}

export async function selectWorkspace(id: string) {
  if (mes.workspace === id) return
  Object.assign(mes, { workspace: id, product: '', tankNo: undefined, tankId: '' })
  syncLegacyProductionLine()
  if (mes.date) {
    await loadTanks(mes.date)
    void renderDailyShiftSchedule(mes.date)
  }
  showStage()
  void loadCoagAccumulation()
}

export function onMESProductChange() {
  mes.product = typed('mesProductSelect')
  syncLegacyProductionLine()
  showStage()
}

export function selectProductionLine(id: string) {
  const made = productionLines[modules.currentFactory as FactoryCode]?.find((line) => line.id === id)?.products ?? []
  const home = workspacesHere().find(({ products }) => products.some(({ code }) => made.includes(code)))
  if (home) return selectWorkspace(home.id)
  mes.line = id
  publishState()
  redraw()
}
