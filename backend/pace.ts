// How much of something each address, account or name gets: so much at once, and what was used comes back over time.

/** More keys than this are nobody's regular use; the oldest are forgotten. */
const MOST_KEYS = 50_000

export class Pace {
  /** By key, when all that was taken will have come back. */
  private readonly until = new Map<string, number>()

  /** `atOnce` can be taken in one go; after that one comes back every `every` milliseconds. */
  constructor(
    private readonly atOnce: number,
    private readonly every: number,
  ) {}

  has(key: string, amount = 1): boolean {
    const now = Date.now()
    return Math.max(this.until.get(key) ?? 0, now) + amount * this.every - now <= this.atOnce * this.every
  }

  /** Takes some if there is enough left; else takes nothing and answers false. */
  take(key: string, amount = 1): boolean {
    if (!this.has(key, amount)) return false
    this.spend(key, amount)
    return true
  }

  /** Takes some however little is left: what it was is known only afterwards. `has(key, 0)` asks whether anything is. */
  spend(key: string, amount: number) {
    const until = Math.max(this.until.get(key) ?? 0, Date.now()) + amount * this.every
    this.until.delete(key) // the latest stand at the end
    this.until.set(key, until)
    if (this.until.size > MOST_KEYS) this.until.delete(this.until.keys().next().value!)
  }

  /** Forgets what was taken. */
  free(key: string) {
    this.until.delete(key)
  }

  clear() {
    this.until.clear()
  }
}
