// The finished-lot book by the name that lot cards, sheets and simulators call: its lots, its catalogs, planning and packing.
import { redraw } from '#components/screens'
import { BALE_TYPES, PALLET_TYPES, WRAP_TYPES } from '#records/packaging'
import { factoriesOfStore } from '#sanxuat/lots/core/finished-lots'
import { gradeOf, packageCells, packInOrder } from '#sanxuat/lots/core/lot-planner'
import {
  raiseLotCounter,
  reserveLotNumbers,
  nextLotNumber,
  catalogs,
  loadTypes,
  loadWarehouses,
  sourceOf,
} from './lot-book'
import { createAutoLots } from './lot-making'
import { planAutoLots, trolleyDryWeights } from './lots'
import { packedTrolleysOf, originOfBatches } from './rubber-source'
import { publish } from '#utils/modules'
import { lotBookState, getLots, loadFinishedLots, PRODUCT_LABELS } from './factory-lots'
import { closeExtLotModal, extRecalc, openBoughtLots, saveExternalLot } from './bought-lots'
import { closeLotModal, openLotModal, saveLot, setSourceRecords } from './finished-lot-form'
import { migrateOldLots, repairLotInfo } from './lot-book-maintenance'
import { deleteOpeningLot, openIncompleteLotsModal, saveOpeningLot } from './unfinished-lots'
import { printKienForLot, traceLotProduction } from './lot-origin'
import {
  addShipSeg,
  closeShipModal,
  openShipModal,
  removeShipSeg,
  saveShip,
  shipRecalc,
  unshipLot,
} from './lot-shipping'
import { deleteLot, restoreLot, undoLastTopUp } from './finished-lot-trash'

const show = (trash: boolean) => () => {
  lotBookState.trash = trash
  redraw()
}

export const TabFinishedLots = {
  // ---- the book
  loadFinishedLots,
  getLots,
  renderLots: show(false),
  renderTrash: show(true),
  getProductLabels: () => PRODUCT_LABELS,
  lotScopeFactories: factoriesOfStore,
  _lotScopeFactories: factoriesOfStore,

  // ---- catalogs
  getBaleTypes: () => catalogs.baleTypes,
  getWrapTypes: () => catalogs.wrapTypes,
  getPalletTypes: () => catalogs.palletTypes,
  getSources: () => catalogs.sources,
  getExtSources: () => catalogs.sources,
  getSrcById: sourceOf,
  getExtSrcById: sourceOf,
  loadBaleTypes: () => loadTypes(BALE_TYPES),
  loadWrapTypes: () => loadTypes(WRAP_TYPES),
  loadPalletTypes: () => loadTypes(PALLET_TYPES),
  loadWarehouses,

  // ---- planning and packing
  planAutoLots,
  trolleyDryWeights,
  createAutoLots,
  _packSequential: packInOrder,
  _cellsFromPack: packageCells,
  _gradeFromRec: gradeOf,
  _lotOriginFromBatches: originOfBatches,
  _aggregateCrateAllocations: packedTrolleysOf,
  _suggestNextNum: nextLotNumber,
  _reserveLotNumbers: reserveLotNumbers,
  _bumpLotCounter: raiseLotCounter,

  // ---- dialogs
  openLotModal,
  closeLotModal,
  saveLot,
  setSourceRecords,
  updateLotCodePreview: redraw, // the code is part of the form, which draws what it holds
  openIncompleteLotsModal,
  renderIncompleteLots: redraw,
  saveOpeningLot,
  deleteOpeningLot,
  openExtLotModal: openBoughtLots,
  extRecalc,
  saveExternalLot,
  closeExtLotModal,
  openShipModal,
  addShipSeg,
  removeShipSeg,
  shipRecalc,
  saveShip,
  closeShipModal,
  unshipLot,

  // ---- one lot
  traceLotProduction,
  printKienForLot,
  deleteLot,
  restoreLot,
  undoLastTopUp,

  // ---- for administrators, from the console
  migrateOldLots,
  repairLotInfo,
}

publish({ TabFinishedLots })
