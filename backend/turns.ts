// One process answers everybody: nobody keeps it busy for long.
import { setImmediate as breathe } from 'node:timers/promises'
import { getHeapStatistics } from 'node:v8'
import { Pace } from './pace'

/** What one account may take at once, in milliseconds; of all time that passes it gets back this part. */
const BURST_MS = 30_000
const REFILL_SHARE = 1 / 4
const busy = new Pace(BURST_MS, 1 / REFILL_SHARE)

/** Does the work and remembers how long it took; answers `refuse` to whoever has kept everybody waiting for too long. */
export function atPace<Result>(uid: string, work: () => Result, refuse: () => Error): Result {
  if (!hasTime(uid)) throw refuse()
  const [start, used] = [performance.now(), process.cpuUsage()]
  try {
    return work()
  } finally {
    // On a machine that has other work, too, much of the time passes without any for this one.
    const { user, system } = process.cpuUsage(used)
    busy.spend(uid, Math.min(performance.now() - start, (user + system) / 1000))
  }
}
/** When so much of the process's memory is taken, only whoever has used little time goes on: milliseconds. */
const SHORT_MEMORY_SHARE = 0.6
const LITTLE_MS = 5000
let looked = -Infinity
let isShort = false
function memoryIsShort() {
  if (performance.now() - looked > 500) {
    looked = performance.now()
    const { used_heap_size: used, heap_size_limit: limit } = getHeapStatistics()
    isShort = used > SHORT_MEMORY_SHARE * limit
  }
  return isShort
}

export const hasTime = (uid: string) => busy.has(uid, memoryIsShort() ? BURST_MS - LITTLE_MS : 0)
/** The same where the work was not one call. */
export const spendTime = (uid: string, milliseconds: number) => busy.spend(uid, milliseconds)
/**
 * What a thread did for the account, one thing after the other: no more than comes back meanwhile. Pages with ten years of
 * records have seconds of it at each opening, and people press F5; what the thread brings counts by itself.
 */
export const spendBeside = (uid: string, milliseconds: number) => spendTime(uid, milliseconds * REFILL_SHARE)
/** A long list lies in memory until the page has taken it in, in several forms: some 75 ms for a million letters. */
export const spendRoom = (uid: string, letters: number) => busy.spend(uid, letters / 13_000)
/** Tests begin anew. */
export const forgetBusy = () => busy.clear()

let last: Promise<unknown> = Promise.resolve()
/** One after the other, with everybody else between: a hundred questions at once hold nobody up for longer than one. */
export const myTurn = () => (last = last.then(() => breathe()))

/** What follows many writes at once is done in turns of so long, with everybody else's requests between, ms. */
const TURN_MS = 30
export class Turn {
  private since = performance.now()

  get isOver() {
    return performance.now() - this.since > TURN_MS
  }

  /** Others may have written by the time that this goes on. */
  async next() {
    await breathe()
    this.since = performance.now()
  }
}
