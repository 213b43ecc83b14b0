// The time as the server has it: telephones and old office computers may be hours wrong. Each page asks at its start and
// when it comes back to the front; until the answer is there it goes by what an earlier page has heard.
import { deviceValue, keepOnDevice } from './device-store'

/** Less is the way that the answer took, in ms. */
const MATTERS = 30_000
const GAP = 60_000
const KEPT = 'serverClock'
const onPage = 'document' in globalThis && /^https?:$/.test(globalThis.location?.protocol ?? '')

/** Changes when somebody sets the device's clock. */
const setting = () => Date.now() - performance.now()

/** In between somebody may have put the clock right; the server's never goes back. */
function offsetBefore() {
  const { offset = 0, at = 0 } = (onPage && deviceValue<{ offset: number; at: number }>(KEPT)) || {}
  return (offset > 0 ? Date.now() < at : Date.now() + offset >= at) ? offset : 0
}

let known = { offset: offsetBefore(), setting: setting() }
const hearers = new Set<() => void>()

/** What is to be added to the device's clock, in ms, as the server has just said. */
export function compareClocks(offset: number) {
  const before = known.offset
  known = { offset: Math.abs(offset) < MATTERS ? 0 : Math.round(offset), setting: setting() }
  if (onPage) keepOnDevice(KEPT, known.offset ? { offset: known.offset, at: rightNow() } : undefined)
  if (Math.abs(known.offset - before) >= MATTERS) for (const hear of hearers) hear()
}

/** Milliseconds. A clock that was set since the comparison counts as it is. */
export const rightNow = () => Date.now() + (Math.abs(setting() - known.setting) < MATTERS ? known.offset : 0)

/** Calls whenever the device turns out to be wrong, or right again; at once when it is known to be wrong. */
export function onClock(hear: () => void) {
  hearers.add(hear)
  if (known.offset) hear()
}

let asked = -GAP
async function ask() {
  const sent = performance.now()
  if (sent - asked < GAP || document.hidden) return
  asked = sent
  const { headers } = await fetch('/version.json', { method: 'HEAD', cache: 'no-store', credentials: 'omit' })
  const said = Date.parse(headers.get('date') ?? '')
  const way = performance.now() - sent
  if (said && way < MATTERS) compareClocks(said + way / 2 - Date.now())
}

if (onPage) {
  const look = () => void ask().catch(() => {}) // without a network the device's clock must do
  look()
  document.addEventListener('visibilitychange', look)
  addEventListener('online', look)
}
