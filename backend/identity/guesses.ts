// Wrong passwords. Five of them close an account for a quarter of an hour to the address that they came from: closed to
// everybody, any stranger could keep the whole company out. Only when it is guessed at from many places nobody gets in.
import { Pace } from '#backend/pace'

const TRIES = 5
const EVERYWHERE = 25
const PAUSE = 15 * 60_000
const MOST_NAMES = 50_000

/**
 * Of one sender for all names together: a whole shift signs in behind one address, and some of them mistype. Each mistake
 * counts twice, at the sign-in and when the page tells of it.
 */
const AT_ONCE = 200
const EVERY = 5000

/** All senders together. */
const ALL = ''

interface Tries {
  count: number
  until: number
}

export function openGuesses() {
  /** By name, also of accounts that don't exist: strangers must not learn which do. Then by sender. */
  const wrong = new Map<string, Map<string, Tries>>()
  const bySender = new Pace(AT_ONCE, EVERY)
  const most = (place: string) => (place === ALL ? EVERYWHERE : TRIES)

  return {
    /** When this sender may try this name again: milliseconds since 1970, 0 for now. */
    closedUntil(name: string, sender: string) {
      for (const place of [sender, ALL]) {
        const tries = wrong.get(name)?.get(place)
        if (tries && tries.count >= most(place) && tries.until > Date.now()) return tries.until
      }
      return 0
    },
    /** Counts a try before the password is looked at, so that those side by side count, too; answers how many are left. */
    count(name: string, sender: string) {
      const now = Date.now()
      if (wrong.size > MOST_NAMES) wrong.delete(wrong.keys().next().value!) // the oldest
      const places = wrong.get(name) ?? new Map<string, Tries>()
      wrong.set(name, places)
      let left = TRIES
      for (const place of [sender, ALL]) {
        const before = places.get(place)
        const count = (before && before.until > now ? before.count : 0) + 1
        places.set(place, { count, until: now + PAUSE })
        left = Math.min(left, most(place) - count)
      }
      return left
    },
    forget: (name: string) => void wrong.delete(name),
    /** Whether this sender has guessed too much at whatever names. */
    tired: (sender: string) => !bySender.has(sender),
    failed: (sender: string) => void bySender.take(sender),
    clear() {
      wrong.clear()
      bySender.clear()
    },
  }
}
