// Is it a living person? What the points of a face say about a blink, a smile and a turned head.
import type { Face } from '#diemdanh/faces/engine'

type Point = Face['points'][number]
const apart = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y)

/** How far an eye is open: height over width of its six points. */
const calculateEAR = ([left, topLeft, topRight, right, bottomRight, bottomLeft]: Point[]) =>
  (apart(topLeft!, bottomLeft!) + apart(topRight!, bottomRight!)) / (2 * apart(left!, right!))

const LEAST_EYE_OPENING = 0.21
const LEAST_SMILE = 0.7
/** Of the width of the face. */
const LEAST_TURN = 0.12

export interface Signs {
  blinkCount: number
  lastEyeOpen: boolean
  /** Where the nose was at the first look, from one side of the face (0) to the other (1). */
  initialNoseX: number | null
}
export const atRest = (): Signs => ({ blinkCount: 0, lastEyeOpen: true, initialNoseX: null })

/** Two changes from open to closed. */
export function checkBlinkChallenge(points: Point[], signs: Signs) {
  const open = (calculateEAR(points.slice(36, 42)) + calculateEAR(points.slice(42, 48))) / 2 >= LEAST_EYE_OPENING
  if (!open && signs.lastEyeOpen) signs.blinkCount++
  signs.lastEyeOpen = open
  if (signs.blinkCount < 2) return false
  signs.blinkCount = 0
  return true
}

export const checkSmileChallenge = (happy = 0) => happy >= LEAST_SMILE

/** The person's left is the right of the picture. */
export function checkTurnLeftChallenge(points: Point[], signs: Signs) {
  const [start, end, nose] = [points[0]!.x, points[16]!.x, points[30]!.x]
  const place = (nose - start) / (end - start)
  signs.initialNoseX ??= Math.min(place, 0.55) // somebody may have turned already
  return place - signs.initialNoseX >= LEAST_TURN
}
