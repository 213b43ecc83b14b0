// Indexes that would help the pages' queries. To make one reads all documents, and everybody waits meanwhile: it is made
// when nobody asks for anything, or where several people miss the same one.
import type { WantedIndex } from './contract'

interface Wish {
  wanted: WantedIndex
  people: Set<string>
}

/** Milliseconds without a question, and between two indexes that people wait for. */
const quiet = 2000
const apart = 10_000
/** With many documents one takes long: everybody waits for at most a hundredth of the time. */
const rarely = 100
/** Not longer than half a minute: some jobs write every minute. */
const longQuiet = (took: number) => Math.min(Math.max(quiet, 20 * took), 30_000)
const most = 200

export class Wishes {
  private readonly wishes = new Map<string, Wish>()
  private last = 0
  private made = -Infinity
  /** What everybody waited for the last ones, in milliseconds. */
  private took = 0
  private readonly timer = setInterval(() => {
    if (this.wishes.size && performance.now() - this.last > longQuiet(this.took)) this.makeFirst()
  }, quiet / 2).unref()

  constructor(private readonly make: (wanted: WantedIndex) => void) {}

  /** Somebody asks or writes: this is no moment for an index. */
  atWork() {
    this.last = performance.now()
  }

  note(wanted: WantedIndex, uid: string) {
    const key = JSON.stringify(wanted)
    const wish = this.wishes.get(key) ?? { wanted, people: new Set() }
    if (this.wishes.size < most) this.wishes.set(key, wish)
    wish.people.add(uid)
    const rest = Math.max(apart, rarely * this.took)
    if (wish.people.size > 1 && performance.now() - this.made > rest) this.makeFirst(key)
  }

  private makeFirst(key = this.wishes.keys().next().value!) {
    const { wanted } = this.wishes.get(key) ?? {}
    this.wishes.delete(key)
    const start = performance.now()
    try {
      if (wanted) this.make(wanted)
    } catch (error) {
      console.warn('An index could not be made:', String(error)) // the lists come more slowly
    }
    this.made = performance.now()
    this.took = Math.max(this.made - start, this.took / 2) // some are there already
  }

  close() {
    clearInterval(this.timer)
  }
}
