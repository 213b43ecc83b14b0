// A vehicle's route played again on a fast clock.
import type { RoutePoint } from '#records/vehicle-routes'
import { metresBetween } from '#utils/map/geo'

export const routeKilometres = (points: readonly RoutePoint[]) =>
  points.reduce((sum, point, at) => sum + (at ? metresBetween(points[at - 1]!, point) : 0), 0) / 1000

/** Milliseconds between two steps. */
export const STEP_MS = 100

export interface Playback {
  points: readonly RoutePoint[]
  at: number
  /** The time on the road; unset: it begins at the point that is shown. */
  clock?: number
}

/** One step, so many times faster than the road. A pause of the vehicle plays as one. False: the route has ended. */
export function stepPlayback(play: Playback, speed: number): boolean {
  const { points } = play
  const last = points.length - 1
  const now = points[play.at]?.t
  if (now === undefined) {
    play.at = Math.min(last, play.at + 1)
    play.clock = undefined // the next point may have a time again
  } else {
    play.clock = (play.clock ?? now) + STEP_MS * speed
    while (play.at < last && (points[play.at + 1]!.t ?? 0) <= play.clock) play.at++
  }
  return play.at < last
}
