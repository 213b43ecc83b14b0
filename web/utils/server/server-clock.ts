// The time as the server has it: telephones and old office computers may be hours wrong. `components/page/clock` asks for it;
// until the answer is there a page goes by what an earlier one has heard.
import { deviceValue } from '#utils/device-store'

/** Less is the way that the answer took, in ms. */
export const CLOCK_TOLERANCE = 30_000
export const CLOCK_KEY = 'serverClock'

/**
 * Whether the device is still wrong by so much: somebody may have put its clock right since `then`, a time of the server,
 * which never goes back.
 */
const isStillWrong = (offset: number, then: number) =>
  offset > 0 ? Date.now() < then - CLOCK_TOLERANCE : Date.now() + offset >= then - CLOCK_TOLERANCE

function offsetBefore() {
  const { offset = 0, at = 0 } = deviceValue<{ offset: number; at: number }>(CLOCK_KEY) ?? {}
  return isStillWrong(offset, at) ? offset : 0
}

/** `began`: the server's time when the page's own count was 0. */
const comparison = (offset: number) => ({ offset, began: Date.now() + offset - performance.now() })
let known = comparison('document' in globalThis ? offsetBefore() : 0)
const hearers: (() => void)[] = []

/** What is to be added to the device's clock, in ms, as the server has just said. */
export function compareClocks(offset: number) {
  const before = known.offset
  known = comparison(Math.abs(offset) < CLOCK_TOLERANCE ? 0 : Math.round(offset))
  if (Math.abs(known.offset - before) >= CLOCK_TOLERANCE) for (const hear of hearers) hear()
}

/** Milliseconds. The page's count stands still while a telephone sleeps: it says only how late it is at least. */
export const rightNow = () =>
  Date.now() + (known.offset && isStillWrong(known.offset, known.began + performance.now()) ? known.offset : 0)

/** Calls whenever the device turns out to be wrong, or right again. */
export const onClockChange = (hear: () => void) => void hearers.push(hear)
