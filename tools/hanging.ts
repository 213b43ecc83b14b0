// A test that waits for what never comes ends within a minute. Its second go says where it waits.
import { readFileSync } from 'node:fs'
import { clearInterval, setInterval } from 'node:timers'
import { promiseHooks } from 'node:v8'
import { type RunnerTestCase, TestRunner } from 'vitest'

/** How long nothing happens before a test counts as hanging, and how often that is looked at, s. */
const [HANGS, LOOK] = [40, 5]
/** A worker that only waits still answers timers: this part of the time it may be busy. */
const AT_REST = 0.3

/** Seconds that this process has worked or has waited for a core: on a busy machine a slow test is none that hangs. */
function busy() {
  try {
    const [worked, queued] = readFileSync('/proc/self/schedstat', 'utf8').split(' ')
    return (Number(worked) + Number(queued)) / 1e9
  } catch {
    return process.uptime() // another system than Linux: the test's time limit ends it
  }
}

/** Notes each `await` until it goes on. That is slow, so only a test that has failed once pays for it. */
function noteWaits() {
  const waits = new Map<Promise<unknown>, { stack?: string }>()
  function init(promise: Promise<unknown>) {
    const place = {}
    Error.captureStackTrace(place, init)
    waits.set(promise, place)
  }
  const goesOn = (promise: Promise<unknown>) => void waits.delete(promise)
  const stop = promiseHooks.createHook({ init, before: goesOn, settled: goesOn }) as unknown as () => void
  return { waits, stop }
}

export default class HangingRunner extends TestRunner {
  async runTask(test: RunnerTestCase) {
    const noted = test.result?.retryCount ? noteWaits() : undefined
    let watch: NodeJS.Timeout | undefined
    const hangs = new Promise<never>((_, fail) => {
      let [before, still] = [busy(), 0]
      watch = setInterval(() => {
        const now = busy()
        still = now - before < AT_REST * LOOK ? still + LOOK : 0
        before = now
        if (still < HANGS) return
        noted?.stop()
        const error = new Error(`Hangs: nothing has happened for ${HANGS} s`)
        const waits = [...(noted?.waits.values() ?? [])].reverse()
        const here = waits.find(({ stack }) => stack?.includes(test.file.filepath))
        if (here) error.stack = here.stack!.replace(/^.*/, String(error))
        fail(error)
      }, LOOK * 1000)
    })
    try {
      await Promise.race([TestRunner.getTestFn(test)(), hangs])
    } finally {
      clearInterval(watch)
      noted?.stop()
    }
  }
}
