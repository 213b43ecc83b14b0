// Dry rubber (quy khô): what a weight of latex or coagulum is without its water. This is its one rounding rule.
import { round } from './numbers'

/** In kg. Records keep two decimals; sheets that are filled in by hand have one. */
export const dryRubber = (kg: number, drcPercent: number, decimals = 2) => round((kg * drcPercent) / 100, decimals)
