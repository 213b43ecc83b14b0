// `TabMES`: the processing tab as other pages' modules and the console call it. In the field everybody imports the files
// below themselves.
import { redraw } from '#components/screens'
import { accumulateNow } from '#sanxuat/batches/accumulation'
import { batchDay } from '#sanxuat/rolling/core/troughs'
import { exportBatches, getFilteredBatchesForStep, loadBatches } from '#sanxuat/batches/batch-list'
import {
  getMaterialSources,
  getTscDrcFactor,
  loadMaterialSources,
  loadTscDrcFactors,
  sourceOfTankType,
  tankSourceInfo,
} from '#sanxuat/batches/material-sources'
import { loadLineRecords } from '#sanxuat/lines/day-records'
import { advanceLineRecord, completeLineRecord, revertLineRecord } from '#sanxuat/lines/record-moves'
import { timelineEntry } from '#sanxuat/timeline'
import { modules, publish } from '#utils/modules'
import { initMESDate, goToDay, syncMesDate } from './day-in-view'
import {
  createBatchFromTank,
  editBatch,
  fillOtherStageParams,
  lockOrigin,
  offerTanks,
  openLineRecordModal,
} from './forms'
import { setField } from './form-state'
import { renderMESProcessChain, selectStage } from './process-chain-bar'
import { processing, mesTankData } from './processing-state'
import { lotsMadeOf, releaseBatches, releaseCompartment, deleteBatch, deleteLineRecord } from './record-removal'
import { showStage } from './stage-in-view'
import { loadTanksInView, openHoBatch, selectTank, tanksChanged } from './tanks-in-view'
import {
  initWorkspaceTabs,
  onMESProductChange,
  selectProductionLine,
  selectWorkspace,
  syncLegacyProductionLine,
} from './workspaces'
import { onChanged } from '#utils/news'

/**
 * Entries are mostly the imported functions themselves, so arguments, results and errors pass
 * straight through. Several names share one function: `applyBatchFilters`, `renderBatches`,
 * `populateProductDropdown` and `_toggleHoDep` each only redraw, and a caller finds its function
 * by the name used here.
 */
export const TabMES = {
  /** `shown`: stays there; else a page that stood open over night turns to the new day. */
  async init(shown?: string) {
    initWorkspaceTabs()
    // The day first: what is asked for later also comes later.
    const day = shown ? goToDay(shown) : initMESDate()
    renderMESProcessChain()
    // Asked for without waiting for the day. `init` ends when the day and the batches are both
    // there and fails if either fails; the material sources are not waited for and may arrive
    // later.
    const year = loadBatches()
    void loadMaterialSources()
    await Promise.all([day, year])
  },
  loadBatches,
  loadLineRecords,
  applyBatchFilters: redraw,
  renderBatches: redraw,
  initWorkspaceTabs,
  selectWorkspace,
  populateProductDropdown: redraw,
  onMESProductChange,
  syncLegacyProductionLine,
  updateStageChipLabels: renderMESProcessChain,
  selectProductionLine,
  selectStage,
  renderStepDashboard: showStage,
  loadMESTanks: loadTanksInView,
  tanksChanged,
  selectMESTank: selectTank,
  openHoBatch,
  initMESDate,
  onMESDateChange: goToDay,
  syncMesDate,
  exportBatches,
  // Getters, because the stage changes while the page is open: a plain property would keep the
  // value it had when this module was loaded.
  getCurrentStage: () => processing.stage as string,
  getCurrentWorkspace: () => processing.workspace,
  getMesTankData: () => mesTankData,

  // ---- batches
  loadMaterialSources,
  /** The choice in the open form stays without an id. */
  populateMaterialSourceSelect(id?: string) {
    // Tested against undefined, not for being falsy: an empty string is written to the field and
    // clears the choice, while a call without an argument leaves it alone.
    if (id !== undefined) setField('batchMaterialSource', id)
    redraw()
  },
  getMaterialSources,
  loadTscDrcFactors,
  getTscDrcFactor,
  _matSourceFromTankSource: sourceOfTankType,
  _tankSourceInfo: tankSourceInfo,
  _updateCoagAccumulation: accumulateNow,
  _timelineEntry: timelineEntry,
  populateBatchSourceTank: offerTanks,
  populateBatchHoSelect: offerTanks,
  _toggleHoDep: redraw,
  createBatchFromTank,
  editBatch,
  fillOtherStageParams,
  saveBatch: () => modules.saveBatch?.(), // there while its form is open
  deleteBatch,

  // ---- line records
  openLineRecordModal,
  async saveLineRecord() {
    // Being async, this reaches the caller as a rejected promise. `saveBatch` above instead gives
    // undefined when its form is closed, so its caller cannot tell that from a save without a
    // result.
    if (!modules.saveLineRecord) throw new Error('The form of the line record is not open.')
    return modules.saveLineRecord()
  },
  advanceLineRecord,
  revertLineRecord,
  completeLineRecord,
  deleteLineRecord,
  _revertLinkedBatches: releaseBatches,
  _revertMuTapCompartment: releaseCompartment,
  _recordHasLots: lotsMadeOf,
  _setNguonGocLock: lockOrigin,
}

// Registered once, when the module is first imported. It draws the chain and the tabs again but
// loads no batches itself.
onChanged('factory', () => {
  renderMESProcessChain()
  initWorkspaceTabs()
})

// Runs on import, so a page has to import this module before others can find these names. Some
// functions stand here under a bare name as well as inside `TabMES`.
publish({
  TabMES,
  _batchDateISO: batchDay,
  loadBatches,
  deleteBatch,
  applyBatchFilters: redraw,
  getFilteredBatchesForStep,
  selectProductionLine,
  selectStage,
  initProductionLineSelector: initWorkspaceTabs,
  renderStepDashboard: showStage,
  renderLineRecordDashboard: showStage,
})
/**
 * Merged into the shared interface; `typeof` makes the type follow the object, so a new entry
 * needs no second declaration.
 */
declare module '#utils/modules' {
  interface Modules {
    TabMES: typeof TabMES
  }
}
