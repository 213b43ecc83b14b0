// Lots with all their results, from every test sheet of the page. The summary of a day has its own: it also shows what is
// being typed.
import type { SvrLot } from './core/evaluate'
import { type LotKey, lotNumber } from '#chatluong/terms/core/lot-identity'
import { gatherLots } from './core/lot-status'
import { labLots } from '#chatluong/samples/samples'
import { sheetsNaming, testsSVR } from '#chatluong/sheets/sheets'
import { neededResults } from './verdict'

/**
 * The results by which lots are judged, everywhere: of each indicator as many as the lot needs. `only`: these lots, which
 * is much faster than all. `every`: also what lies beyond, and repeated tests, for figures that name all results.
 */
export const testedLots = (only?: ReadonlySet<LotKey>, { every = false } = {}): Map<LotKey, SvrLot> =>
  gatherLots({
    sheets: only ? sheetsNaming([...only].map(lotNumber)) : testsSVR,
    book: labLots(),
    needed: neededResults,
    only,
    every,
  })
