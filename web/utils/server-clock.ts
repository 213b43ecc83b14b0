// The time as the server has it: telephones and old office computers may be hours wrong. `components/clock` asks for it;
// until the answer is there a page goes by what an earlier one has heard.
import { deviceValue } from './device-store'

/** Less is the way that the answer took, in ms. */
export const MATTERS = 30_000
export const CLOCK = 'serverClock'

/** Changes when somebody sets the device's clock. */
const setting = () => Date.now() - performance.now()

/** Since that page somebody may have put the clock right; the server's never goes back. */
function offsetBefore() {
  const { offset = 0, at = 0 } = deviceValue<{ offset: number; at: number }>(CLOCK) ?? {}
  return (offset > 0 ? Date.now() < at : Date.now() + offset >= at) ? offset : 0
}

let known = { offset: 'document' in globalThis ? offsetBefore() : 0, setting: setting() }
const hearers: (() => void)[] = []

/** What is to be added to the device's clock, in ms, as the server has just said. */
export function compareClocks(offset: number) {
  const before = known.offset
  known = { offset: Math.abs(offset) < MATTERS ? 0 : Math.round(offset), setting: setting() }
  if (Math.abs(known.offset - before) >= MATTERS) for (const hear of hearers) hear()
}

/** Milliseconds. A clock that was set since the comparison counts as it is. */
export const rightNow = () => Date.now() + (Math.abs(setting() - known.setting) < MATTERS ? known.offset : 0)

/** Calls whenever the device turns out to be wrong, or right again. */
export const onClock = (hear: () => void) => void hearers.push(hear)
