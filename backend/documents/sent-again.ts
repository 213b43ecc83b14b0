// A page that is closed right after a save has not heard that it is stored, and the next page sends it again. Entries that
// may only be added would be refused then, and the person told that they are lost.
import { createHash } from 'node:crypto'
import type { Change, Commit, Store, Write } from './contract'

/** Commits that are remembered. */
const MOST = 20_000

type Answer = Pick<Commit, 'time' | 'writeResults'>

export class SentAgain {
  private readonly taken = new Map<string, Answer & { isThere: () => boolean }>()

  constructor(private readonly store: Store) {}

  /** What was changed may have been changed again since, by somebody whose word holds; what was made only has to stand. */
  private isThere({ path, before, after }: Change) {
    const value = before ? 'updated' : 'created'
    const stood = after?.[value]
    return () => this.store.read(path)?.[value] === stood
  }

  /** Does the work. If it is refused, though the same account has had the same stored, that answer holds. */
  once(uid: string, writes: readonly Write[], work: () => Commit): Answer {
    const name = createHash('sha1')
      .update(`${uid} ${JSON.stringify(writes)}`)
      .digest('base64')
    try {
      const { time, writeResults, changes } = work()
      const there = changes.map((change) => this.isThere(change))
      this.taken.set(name, { time, writeResults, isThere: () => there.every((one) => one()) })
      if (this.taken.size > MOST) this.taken.delete(this.taken.keys().next().value!)
      return { time, writeResults }
    } catch (error) {
      const earlier = this.taken.get(name)
      if (earlier?.isThere()) return earlier
      throw error
    }
  }
}
