// Files of one worker share modules and their state: each starts without what an earlier one replaced or read.
import { afterAll, vi } from 'vitest'
import { modules, publishedFunctions } from '#utils/modules'
import { Permissions } from '#utils/account/permissions'
import { QCache } from '#sanxuat/qcache'
import { compareClocks } from '#utils/server/server-clock'

QCache.drop()
compareClocks(0) // an earlier file's device was hours wrong
publishedFunctions.clear() // its page was another one
modules._invalidateSchedDoc?.()
Permissions.clearCache() // of whom an earlier file signed in
Reflect.deleteProperty(modules, 'currentUser') // records would be written in the name of whom the server does not know
// Without a window nothing is drawn, whatever pages the modules of an earlier file belong to.
globalThis.requestAnimationFrame ??= () => 0
// Whoever signed in on a day of another year has his sign-in renewed in that year: beyond what a timer can wait, that is at once,
// thousands of times.
const LONGEST = 2 ** 31 - 1
const wait = globalThis.setTimeout
if (!wait.name.startsWith('patient'))
  globalThis.setTimeout = Object.assign(function patientTimeout(work: () => void, ms = 0, ...rest: []) {
    return wait(work, Math.min(ms, LONGEST), ...rest)
  }, wait)
afterAll(() => {
  vi.unstubAllGlobals() // later it would put a closed window's own into the next one
  vi.useRealTimers() // the next one has another day
})
