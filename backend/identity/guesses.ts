// Wrong passwords. Five of them close an account for a quarter of an hour to the address that they came from: closed to
// everybody, any stranger could keep the whole company out. When it is guessed at from many places, it still opens from
// those where its owner has been.
import { Pace } from '#backend/pace'

const MAX_TRIES = 5
const MAX_TRIES_OF_ALL = 25
const PAUSE_MS = 15 * 60_000
const MOST_NAMES = 50_000
/** A telephone gets another address each time it changes the network. */
const MOST_PLACES = 50

/**
 * Of one sender for all names together: a whole shift signs in behind one address, and some of them mistype. Each mistake
 * counts twice, at the sign-in and when the page tells of it.
 */
const BURST = 200
const INTERVAL_MS = 5000

/** All senders together. */
const ALL = ''

interface Tries {
  count: number
  until: number
}

export function openGuesses() {
  /** By name, also of accounts that don't exist: strangers must not learn which do. Then by sender. */
  const wrong = new Map<string, Map<string, Tries>>()
  const bySender = new Pace(BURST, INTERVAL_MS)
  /** By name: from where the owner signed in, or went on working. */
  const home = new Map<string, Set<string>>()
  const isHome = (name: string, sender: string) => !!home.get(name)?.has(sender)
  const places = (name: string, sender: string) => (isHome(name, sender) ? [sender] : [sender, ALL])
  const most = (place: string) => (place === ALL ? MAX_TRIES_OF_ALL : MAX_TRIES)

  return {
    isHome,
    welcome(name: string, sender: string) {
      const known = home.get(name) ?? new Set()
      home.delete(name)
      known.delete(sender)
      home.set(name, known.add(sender))
      if (known.size > MOST_PLACES) known.delete(known.values().next().value!) // the oldest
      if (home.size > MOST_NAMES) home.delete(home.keys().next().value!)
    },
    /** When this sender may try this name again: milliseconds since 1970, 0 for now. */
    closedUntil(name: string, sender: string) {
      for (const place of places(name, sender)) {
        const tries = wrong.get(name)?.get(place)
        if (tries && tries.count >= most(place) && tries.until > Date.now()) return tries.until
      }
      return 0
    },
    /** Counts a try before the password is looked at, so that those side by side count, too; answers how many are left. */
    count(name: string, sender: string) {
      const now = Date.now()
      if (wrong.size > MOST_NAMES) wrong.delete(wrong.keys().next().value!) // the oldest
      const tried = wrong.get(name) ?? new Map<string, Tries>()
      wrong.set(name, tried)
      let left = MAX_TRIES
      for (const place of places(name, sender)) {
        const before = tried.get(place)
        const count = (before && before.until > now ? before.count : 0) + 1
        tried.set(place, { count, until: now + PAUSE_MS })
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
      home.clear()
      bySender.clear()
    },
  }
}
