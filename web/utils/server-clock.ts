// The time as the server has it: telephones and old office computers may be hours wrong.

/** Less is the way that the answer took, in ms. */
const MATTERS = 30_000

/** Changes when somebody sets the device's clock. */
const setting = () => Date.now() - performance.now()
let known = { offset: 0, setting: 0 }

/** What is to be added to the device's clock, in ms, as the server has just said. */
export function compareClocks(offset: number) {
  known = { offset: Math.abs(offset) < MATTERS ? 0 : Math.round(offset), setting: setting() }
}

/** Milliseconds. A clock that was set since the comparison counts as it is. */
export const rightNow = () => Date.now() + (Math.abs(setting() - known.setting) < MATTERS ? known.offset : 0)
