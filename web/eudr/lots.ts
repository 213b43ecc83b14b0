// Finished lots for the whole traceability page: one list that everybody asks, the book on its tab, the form.
import { publish } from '#utils/modules'
import { _facBadge, _originBadge, _shipped, _shipReset, _stockBadge, _thuMuaKg, _twinBadge } from './lots/badges'
import { lotBook } from './lots/book'
import { lotChanges } from './lots/changes'
import {
  _guessSource,
  _lotFactory,
  _materialComp,
  _nextLotNumber,
  _planLots,
  _sourceToPartner,
  _srcSuffix,
  _suggestLotNumber,
} from './lots/form'
import { lotStore } from './lots/store'

export const EudrLots = {
  ...lotStore,
  ...lotBook,
  ...lotChanges,
  _facBadge,
  _originBadge,
  _shipped,
  _shipReset,
  _stockBadge,
  _thuMuaKg,
  _twinBadge,
  _guessSource,
  _lotFactory,
  _materialComp,
  _nextLotNumber,
  _planLots,
  _sourceToPartner,
  _srcSuffix,
  _suggestLotNumber,
  /** For a lot, or for a new one. */
  openModal: async (id?: string) => (await import('./lots/form-view')).openModal(id),
}

publish({ EudrLots })
declare module '#utils/modules' {
  interface Modules {
    EudrLots: typeof EudrLots
  }
}
