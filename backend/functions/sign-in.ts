// Wrong passwords are counted, and five of them lock an account for a quarter of an hour.
import type { Backend } from '#backend/services'
import { settings } from '#utils/settings'
import { everybody, plain, text } from './registry'

const TRIES = 5
const PAUSE = 15 * 60_000
const MOST_NAMES = 50_000

/** By e-mail address, also of accounts that don't exist: strangers must not learn which do. */
const wrong = new Map<string, { count: number; until: number }>()

export type Attempt =
  | { right: true; locked: false }
  | { right: false; locked: false; remaining: number }
  | { right: false; locked: true; permanent?: true; remainingMinutes?: number }

/** Looks at a password for somebody and counts it if it is wrong. */
export async function tryPassword({ identity }: Backend, email: string, password: string): Promise<Attempt> {
  const now = Date.now()
  const account = identity.getUserByEmail(email)
  if (account?.disabled) return { right: false, locked: true, permanent: true }
  const locked = (until: number): Attempt => ({
    right: false,
    locked: true,
    remainingMinutes: Math.ceil((until - now) / 60_000),
  })
  if (account && account.lockedUntil > now) return locked(account.lockedUntil)

  if (wrong.size > MOST_NAMES) wrong.delete(wrong.keys().next().value!) // the oldest
  let entry = wrong.get(email)
  if (!entry || entry.until <= now) wrong.set(email, (entry = { count: 0, until: 0 }))
  if (entry.count >= TRIES) return locked(entry.until)
  const tries = ++entry.count // before the look: guesses that come side by side count, too
  entry.until = now + PAUSE
  if (await identity.checkPassword(email, password)) {
    wrong.delete(email)
    return { right: true, locked: false }
  }
  if (tries < TRIES) return { right: false, locked: false, remaining: TRIES - tries }
  if (account) {
    await identity.updateUser(account.uid, { lockedUntil: now + PAUSE })
    wrong.delete(email)
  }
  return locked(now + PAUSE)
}

export const emailOf = (username: string) => {
  const name = username.trim().toLowerCase()
  return name.endsWith(`@${settings.mailDomain}`) ? name : `${name}@${settings.mailDomain}`
}

plain('trackFailedLoginHttp', everybody, ({ data, backend }) => {
  const username = text(data.username, 200)
  if (!username || typeof data.password !== 'string' || !data.password) return {}
  return tryPassword(backend, emailOf(username), data.password)
})
