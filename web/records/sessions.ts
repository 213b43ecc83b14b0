// Who is signed in where: `user_sessions`, one document per account; and the older user records in `users`.
import type { StoredDate } from './values'

export const SESSIONS = 'user_sessions'

export interface Session {
  userId?: string
  username?: string
  loginTime?: StoredDate
  logoutTime?: StoredDate
  /** "Chrome on Android" */
  device?: string
  status?: 'online' | 'offline'
  /** Token of the device that signed in last, where only one device may be signed in. */
  sessionToken?: string
}

export const LEGACY_USERS = 'users'

/** Read only. The document id is the account id, or another one: then `uid` and `email` tell whose it is. */
export interface LegacyUser {
  email?: string
  uid?: string
  name?: string
  role?: string
  photoUrl?: string
}

/** Who opened which part of the older single-page shell. Entries are only added. */
export const PAGE_VISITS = 'user_visits'
