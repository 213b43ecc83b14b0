// Finished lots for the whole traceability page: one list that everybody asks, the book on its tab, the form.
import { publish } from '#utils/modules'
import { _facBadge, _originBadge, _shipped, _shipReset, _stockBadge, _thuMuaKg, _twinBadge } from './lot-badges'
import { lotBook, openForm } from './lot-list'
import { gradeCascade } from './grade-cascade'
import { lotChanges } from './lot-changes'
import {
  _guessSource,
  _lotFactory,
  _materialComp,
  _nextLotNumber,
  _planLots,
  _sourceToPartner,
  _srcSuffix,
  _suggestLotNumber,
} from './lot-form'
import { lotStore } from './lot-store'

export const EudrLots = {
  ...lotStore,
  ...lotBook,
  ...lotChanges,
  ...gradeCascade,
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
  openModal: openForm,
}

publish({ EudrLots })
