// The hectares that somebody says were worked in a lot, held against the lot's own.
import { round, showNumber } from '#utils/numbers'

/** Two numbers differ by more than this share before the area is doubted; beyond the other it is a slip of the keys. */
const [MORE, MUCH_MORE] = [1.02, 5]

/** Undefined: it fits, or nobody knows the lot's area. */
export function beyondLotArea(worked: number | null | undefined, lotArea: unknown) {
  const area = Number(lotArea) || 0
  if (!worked || !area || worked <= round(area * MORE, 6)) return undefined
  return {
    impossible: worked > area * MUCH_MORE,
    text: `Diện tích ${showNumber(worked, 2)} ha lớn hơn diện tích lô trong danh mục (${showNumber(area, 2)} ha).`,
  }
}
