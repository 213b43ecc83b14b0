// Somebody who leaves the route gets a new one from where they are. The clock is an argument.
import { OFF_ROUTE_CONSECUTIVE, OFF_ROUTE_THRESHOLD, REROUTE_COOLDOWN } from '#danduong/constants'

/** Metres: a worse fix says nothing about the road. */
export const GOOD_ACCURACY = 50
/** Metres: a worse fix, of a radio mast, does not even tell whether somebody is at a turn or at the lot. */
export const MAST_ACCURACY = 100

export interface OffRoute {
  /** The test may run. */
  enabled: boolean
  /** Found off the route; a new one is under way. */
  isOff: boolean
  /** Fixes off the route, one after the other. */
  count: number
  /** When the last new route was asked for, in ms. */
  lastReroute: number
}
export const onRoute = (): OffRoute => ({ enabled: true, isOff: false, count: 0, lastReroute: -Infinity })

/** Answers true when a new route is due. `away`: metres from the route. */
export function leavesRoute(state: OffRoute, away: number, accuracy: number, now: number): boolean {
  if (!state.enabled || accuracy > GOOD_ACCURACY || now - state.lastReroute < REROUTE_COOLDOWN) return false
  if (away <= OFF_ROUTE_THRESHOLD) {
    Object.assign(state, { count: 0, isOff: false })
    return false
  }
  if (++state.count < OFF_ROUTE_CONSECUTIVE || state.isOff) return false
  Object.assign(state, { enabled: false, isOff: true, count: 0, lastReroute: now })
  return true
}
