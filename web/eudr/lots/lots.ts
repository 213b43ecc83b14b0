// Finished lots for the whole traceability page: one list that everybody asks, the book on its tab, the form.
import { publish } from '#utils/modules'
import {
  factoryBadge,
  originBadge,
  shippedBales,
  forgetShipped,
  stockBadge,
  purchaseShare,
  twinBadge,
} from './lot-badges'
import { lotList, openForm } from './lot-list'
import { gradeCascade } from './grade-cascade'
import { lotChanges } from './lot-changes'
import {
  likelySource,
  lotFactory,
  materialShares,
  nextLotNumber,
  plannedLots,
  partnerBySource,
  suggestedLotNumber,
} from './lot-form'
import { lotStore, suffixOf } from './lot-store'

/**
 * Later entries win: a name in `lotChanges` would replace the same name from `lotStore`, and the
 * single functions below replace both. The spread copies values once, when the module loads, so
 * state that is reassigned later has to be reached through a function, as `getBaleTypes` does.
 */
export const EudrLots = {
  ...lotStore,
  ...lotList,
  ...lotChanges,
  ...gradeCascade,
  _facBadge: factoryBadge,
  _originBadge: originBadge,
  _shipped: shippedBales,
  _shipReset: forgetShipped,
  _stockBadge: stockBadge,
  _thuMuaKg: purchaseShare,
  _twinBadge: twinBadge,
  _guessSource: likelySource,
  _lotFactory: lotFactory,
  _materialComp: materialShares,
  _nextLotNumber: nextLotNumber,
  _planLots: plannedLots,
  _sourceToPartner: partnerBySource,
  _srcSuffix: suffixOf,
  _suggestLotNumber: suggestedLotNumber,
  openModal: openForm,
}

// Runs on import, so loading this module is enough to register the object.
publish({ EudrLots })
