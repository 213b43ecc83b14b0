// Lots that have left the catalog, as they were. Felled ones do: last year's yield, and goods of their rubber, still name them.
import type { FormerPlaces, Lot } from '#records/lots'
import { lotKeyOf, lotsByKey } from '#sanluong/core/lot-key'

type Known = Lot & { id: string }
/** Tells it from the lots that the catalog has. */
export type GoneLot = Known & { gone: true }

/** `former`: the documents of `FORMER_PLACES`. Lots that only got another code or team are in the catalog. */
export function goneLots(lots: readonly Known[], former: readonly (FormerPlaces & { id: string })[]): GoneLot[] {
  const known = lotsByKey(lots)
  return former.flatMap(({ id, lo }) =>
    lo && !known.has(lotKeyOf(lo.idvc_danhmuc_lo)) ? [{ ...lo, id, gone: true as const }] : [],
  )
}
