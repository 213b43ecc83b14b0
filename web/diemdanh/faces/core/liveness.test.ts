/*
 * Feeds made-up face points to the blink and turn checks, look by look with shared signs, to pin
 * their thresholds and what they remember between looks.
 */
import { expect, test } from 'vitest'
import { atRest, checkBlinkChallenge, checkTurnLeftChallenge } from './liveness'

/** 68 points: eyes 10 wide and as open as said, the nose at its place between the ends of the jaw. */
const points = (open: number, nose = 0.5) => {
  // With `open` 0.3 the lids lie at 1.5 and -1.5, so the ratio is (3 + 3) / (2 × 10) = 0.3, the
  // value asked for.
  const face = Array.from({ length: 68 }, () => ({ x: 0, y: 0 }))
  for (const at of [36, 42])
    [0, 3, 7, 10, 7, 3].forEach((x, k) => (face[at + k] = { x, y: [0, 1, 1, 0, -1, -1][k]! * open * 5 }))
  face[16] = { x: 100, y: 0 }
  face[30] = { x: 100 * nose, y: 0 }
  return face
}

test('two changes from open to closed are two blinks, however long the eyes stay closed', () => {
  const signs = atRest()
  const looks = [0.1, 0.1, 0.1, 0.3, 0.2].map((open) => checkBlinkChallenge(points(open), signs))
  // Three closed looks count one blink, 0.3 opens the eyes again, and 0.2 is the second.
  expect(looks).toEqual([false, false, false, false, true])
  expect(checkBlinkChallenge(points(0.21), signs)).toBe(false)
  expect(signs).toMatchObject({ blinkCount: 0, lastEyeOpen: true })
})

test('a head turns to its own left, also when it was turned at the first look', () => {
  const turn = (...noses: number[]) => {
    const signs = atRest()
    return noses.map((nose) => checkTurnLeftChallenge(points(0.3, nose), signs))
  }
  // Measured from the first look: 0.3 - 0.5 is the wrong way, 0.65 - 0.5 = 0.15 reaches 0.12.
  expect(turn(0.5, 0.3, 0.65)).toEqual([false, false, true])
  // The start is capped at 0.55, which leaves 0.15.
  expect(turn(0.7)).toEqual([true])
})
