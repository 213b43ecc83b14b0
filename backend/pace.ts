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

  /** Further ahead than anybody can come by using it: the clock was wrong, and has been put right since. */
  private busyUntil(key: string, now: number) {
    const until = this.until.get(key) ?? 0
    return until - now > 10 * this.atOnce * this.every ? now : Math.max(until, now)
  }

  has(key: string, amount = 1): boolean {
    const now = Date.now()
    return this.busyUntil(key, now) + amount * this.every - now <= this.atOnce * this.every
  }

  /** Takes some if there is enough left; else takes nothing and answers false. */
  take(key: string, amount = 1): boolean {
    if (!this.has(key, amount)) return false
    this.spend(key, amount)
    return true
  }

  /** Takes some however little is left: what it was is known only afterwards. `has(key, 0)` asks whether anything is. */
  spend(key: string, amount: number) {
    const until = this.busyUntil(key, Date.now()) + amount * this.every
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
