// A lot whose code was corrected keeps its dossier: what was recorded under the former code stays there, and is read with it.
import { lotKeyOf, lotsByKey } from '#sanluong/core/lot-key'
import { catalogVersion, LOS } from '#sanluong/page'

let known: { of: number; now: Map<string, string> } | undefined
function former() {
  if (known?.of === catalogVersion) return known.now
  const now = new Map<string, string>()
  for (const [key, lot] of lotsByKey(LOS)) {
    const own = lotKeyOf(lot.idvc_danhmuc_lo || lot.id)
    if (key !== own) now.set(key, own)
  }
  known = { of: catalogVersion, now }
  return now
}

/** The key of the lot that had this one. */
export const currentLotKey = (key: string) => former().get(key) ?? key

/** All keys under which records of the lot stand, its own first. */
export const keysOfLot = (key: string) => [key, ...[...former()].flatMap(([old, now]) => (now === key ? old : []))]

/** The key of the lot that bears this code, or bore it. */
export const lotKeyNow = (code: unknown) => currentLotKey(lotKeyOf(code))
