// Long work on the page's own thread in slices: between them the page answers the person's hand.

/** ms; on a phone the same work takes four times as long. */
export const SLICE_MS = 8

const channel = typeof MessageChannel === 'function' ? new MessageChannel() : undefined
const waiting: (() => void)[] = []
if (channel) {
  channel.port1.onmessage = () => waiting.shift()?.()
  ;(channel.port1 as { unref?: () => void }).unref?.()
}
/** Lets the browser answer and draw; a timer would wait some milliseconds each time. */
export const breathe = () =>
  new Promise<void>((done) => {
    if (!channel) return setTimeout(done)
    waiting.push(done)
    channel.port2.postMessage(0)
  })

/**
 * Between two slices the browser answers the person's hand and goes on: what somebody waits for stands in no queue behind the
 * page's other work. What began in an idle moment goes on in idle moments (`whileIdle`).
 */
const goOn = (): Promise<void> => globalThis.scheduler?.yield?.() ?? breathe()

/** `await pause()` between steps of long work: it waits once a slice is full. Nothing to wait for else. */
export function slicePause() {
  let end = performance.now() + SLICE_MS
  const again = () => void (end = performance.now() + SLICE_MS)
  return () => (performance.now() < end ? undefined : goOn().then(again))
}

/** So many are put in order between two stops. */
const BATCH_SIZE = 250

/** `[...all].sort(compare)` with stops, for who works in turns: thousands of names hold a phone up. */
export function* sortInTurns<One>(all: readonly One[], compare: (a: One, b: One) => number): Generator<void, One[]> {
  let runs: One[][] = []
  for (let at = 0; at < all.length; at += BATCH_SIZE) {
    runs.push(all.slice(at, at + BATCH_SIZE).sort(compare))
    yield
  }
  while (runs.length > 1) {
    const longer: One[][] = []
    for (let at = 0; at < runs.length; at += 2) longer.push(yield* merging(runs[at]!, runs[at + 1] ?? [], compare))
    runs = longer
  }
  return runs[0] ?? []
}

function* merging<One>(one: readonly One[], other: readonly One[], compare: (a: One, b: One) => number) {
  const merged: One[] = []
  for (let [a, b] = [0, 0]; a < one.length || b < other.length;) {
    const isFirst = b >= other.length || (a < one.length && compare(one[a]!, other[b]!) <= 0)
    merged.push(isFirst ? one[a++]! : other[b++]!)
    if (merged.length % BATCH_SIZE === 0) yield
  }
  return merged
}

/** The same in slices. */
export async function sortInSlices<One>(all: readonly One[], compare: (a: One, b: One) => number) {
  const pause = slicePause()
  for (const steps = sortInTurns(all, compare); ; await pause()) {
    const { done, value } = steps.next()
    if (done) return value
  }
}

/** `all.map(work)`, in slices. */
export async function mapInSlices<One, Made>(all: readonly One[], work: (one: One) => Made): Promise<Made[]> {
  const made: Made[] = []
  const pause = slicePause()
  for (const one of all) {
    made.push(work(one))
    const full = pause()
    if (full) await full
  }
  return made
}
