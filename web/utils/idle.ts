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
