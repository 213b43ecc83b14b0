// In which order a trip over several places is short.
import { metres } from '#danduong/routing/geometry'
import type { Lot, LngLat } from '#danduong/routing/route'

export const placeOf = ({ _navTarget, center }: Lot): LngLat => _navTarget ?? [center[1], center[0]]
/** Always the nearest place next. */
export function nearestFirst(places: Lot[], from: LngLat): Lot[] {
  const rest = [...places]
  const order: Lot[] = []
  for (let at = from; rest.length; at = placeOf(order.at(-1)!)) {
    const next = rest.reduce((best, one) => (metres(at, placeOf(one)) < metres(at, placeOf(best)) ? one : best))
    order.push(...rest.splice(rest.indexOf(next), 1))
  }
  return order
}
