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
const most = 200

export class Wishes {
  private readonly wishes = new Map<string, Wish>()
  private last = 0
  private made = -Infinity
  private readonly timer = setInterval(() => {
    if (this.wishes.size && performance.now() - this.last > quiet) this.makeFirst()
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
    if (wish.people.size > 1 && performance.now() - this.made > apart) this.makeFirst(key)
  }

  private makeFirst(key = this.wishes.keys().next().value!) {
    const { wanted } = this.wishes.get(key) ?? {}
    this.wishes.delete(key)
    this.made = performance.now()
    try {
      if (wanted) this.make(wanted)
    } catch (error) {
      console.warn('An index could not be made:', String(error)) // the lists come more slowly
    }
  }

  close() {
    clearInterval(this.timer)
  }
}
