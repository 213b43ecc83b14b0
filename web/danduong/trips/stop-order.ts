// In which order a trip over several places is short.
import { metresApart } from '#danduong/routing/geometry'
import type { Lot, LngLat } from '#danduong/routing/route'

export const stopPosition = ({ _navTarget, center }: Lot): LngLat => _navTarget ?? [center[1], center[0]]
/** Always the nearest place next. */
export function nearestFirst(places: Lot[], from: LngLat): Lot[] {
  const rest = [...places]
  const order: Lot[] = []
  for (let at = from; rest.length; at = stopPosition(order.at(-1)!)) {
    const next = rest.reduce((best, one) =>
      metresApart(at, stopPosition(one)) < metresApart(at, stopPosition(best)) ? one : best,
    )
    order.push(...rest.splice(rest.indexOf(next), 1))
  }
  return order
}
