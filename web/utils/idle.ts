/** Settles when the browser has nothing else to do, at the latest after this time, ms. */
export const whenIdle = (latest: number) =>
  new Promise<void>((done) => {
    if (typeof requestIdleCallback === 'function') requestIdleCallback(() => done(), { timeout: latest })
    else setTimeout(done, latest / 2)
  })
