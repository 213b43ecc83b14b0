/**
 * Runs when the next frame stands there: to measure the page costs nothing then. Before it, or in the middle of one, the
 * browser has to lay out everything for the answer, and once more afterwards.
 */
export const afterFrame = (run: () => void) => void requestAnimationFrame(() => setTimeout(run))

/** Settles when the browser has nothing else to do, at the latest after this time, ms. */
export const whenIdle = (latest: number) =>
  new Promise<void>((done) => {
    if (typeof requestIdleCallback === 'function') requestIdleCallback(() => done(), { timeout: latest })
    else setTimeout(done, latest / 2)
  })

/**
 * `work` begins in such a moment, and what it does in slices (`utils/page/slices`) goes on in such moments: it holds up
 * nothing that somebody waits for. Behind `await whenIdle()` slices come first, as everywhere.
 */
export const whileIdle = <Result>(latest: number, work: () => Result | Promise<Result>) =>
  new Promise<Result>((done, fail) => {
    const begin = () => {
      try {
        done(work())
      } catch (error) {
        fail(error)
      }
    }
    if (typeof requestIdleCallback === 'function') requestIdleCallback(begin, { timeout: latest })
    else setTimeout(begin, latest / 2)
  })

/** Nothing holds up others for longer, ms. */
const TIMEOUT_MS = 30_000
const late = () => new Promise((done) => setTimeout(done, TIMEOUT_MS, 'late'))

/** The service worker brings what nobody has asked for yet: not before this ends, or the page is closed. */
export const holdNetwork = (until: Promise<unknown>) =>
  void globalThis.navigator?.locks
    ?.request('line', { mode: 'shared' }, () => Promise.race([until, late()]))
    .catch(() => {}) // a page that is being closed

const first = new Set<Promise<unknown>>()
/** What the person waits for: the network, and a weak phone's time, are its own until it ends. */
export function goesFirst(work: Promise<unknown>) {
  const over: Promise<unknown> = work.then(
    () => first.delete(over),
    () => first.delete(over),
  )
  first.add(over)
  holdNetwork(over)
}

/** Settles when nothing of that is left and the browser is idle; after half a minute it waits no longer. */
export async function whenOthersRest() {
  const end = late()
  while (first.size) if ((await Promise.race([Promise.all(first), end])) === 'late') break
  await whenIdle(1000)
}
