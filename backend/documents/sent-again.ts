// A page that is closed right after a save has not heard that it is stored, and the next page sends it again. Entries that
// may only be added would be refused then, and the person told that they are lost.
import { createHash } from 'node:crypto'
import type { Commit, Store, Write } from './contract'

/** Commits that are remembered. */
const MAX_COMMITS = 20_000
/** An id that the page's database client has drawn: nobody makes another document with it. */
const DRAWN = /\/[A-Za-z0-9]{20}$/

type Answer = Pick<Commit, 'time' | 'writeResults'>

export class SentAgain {
  private readonly added = new Map<string, Answer & { paths: string[] }>()

  constructor(private readonly store: Store) {}

  /** Does the work, but for what the same account has added before: while that stands unchanged, or where it is refused now. */
  once(uid: string, writes: readonly Write[], work: () => Commit): Answer {
    const name = createHash('sha1')
      .update(`${uid} ${JSON.stringify(writes)}`)
      .digest('base64')
    const earlier = this.added.get(name)
    const now = earlier?.paths.map((path) => this.store.read(path)) ?? []
    if (earlier && now.every((one) => one?.updated === earlier.time)) return earlier
    try {
      const { time, writeResults, changes } = work()
      if (changes.every(({ path, before }) => !before && DRAWN.test(path)))
        this.added.set(name, { time, writeResults, paths: changes.map(({ path }) => path) })
      if (this.added.size > MAX_COMMITS) this.added.delete(this.added.keys().next().value!)
      return { time, writeResults }
    } catch (error) {
      if (earlier && now.every(Boolean)) return earlier
      throw error
    }
  }
}
