// Long work on the page's own thread in slices: between them the page answers the person's hand.

/** ms; on a phone the same work takes four times as long. */
export const SLICE = 8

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

/** `await pause()` between steps of long work: it waits once a slice is full. */
export function inTurns() {
  let end = performance.now() + SLICE
  return async () => {
    if (performance.now() < end) return
    await breathe()
    end = performance.now() + SLICE
  }
}

/** `all.map(work)`, in slices. */
export async function mapInSlices<One, Made>(all: readonly One[], work: (one: One) => Made): Promise<Made[]> {
  const made: Made[] = []
  let end = performance.now() + SLICE
  for (const one of all) {
    made.push(work(one))
    if (performance.now() < end) continue
    await breathe()
    end = performance.now() + SLICE
  }
  return made
}
