// Accounts as the server's own code sees them.
import type { Caller, Service } from '#backend/contract'

export interface Account {
  uid: string
  email: string
  displayName: string
  photoUrl: string
  /** Shut out at once, everywhere. For a pause after wrong passwords use `lockedUntil`. */
  disabled: boolean
  /** Milliseconds since 1970; until then nobody signs in to this account. Who is signed in stays so. */
  lockedUntil: number
  claims: Record<string, unknown>
  createdAt: number
  lastLoginAt: number
  /** The account of who set the password, until the owner has chosen one. Undefined: nobody else knows it. */
  passwordBy?: string
  /** Of who is asked for another password: how far he stood above others when he chose the one that he has. */
  standing?: number
}

/** Who set a password at the machine. Nobody of this name has rights, so its owner has none until he chooses one. */
export const TERMINAL = 'terminal'

/** Programs of the company sign in, too, where latex is weighed and where it is bought: the claim `userType` says it. */
export const STATION_TYPES = ['weighing', 'purchase'] as const
export type StationType = (typeof STATION_TYPES)[number]

/** What may be set; a new password signs the account out on every device. */
export interface AccountChange {
  email?: string
  password?: string
  /** With `password`: who sets it for somebody else. Absent: its owner. */
  passwordBy?: string
  displayName?: string
  photoUrl?: string
  disabled?: boolean
  lockedUntil?: number
  claims?: Record<string, unknown>
}

/** A letter that the identity service wants sent. */
export interface IdentityMail {
  to: string
  kind: 'PASSWORD_RESET'
  code: string
}

export interface IdentityOptions {
  file: string
  /** Tests only: passwords cost next to nothing to check. */
  cheapHash?: boolean
  /** Tests only: whoever asks gets an account. */
  anybody?: boolean
  onMail?: (mail: IdentityMail) => void
  /** After each new password. `isShared`: somebody else may know it, or has known the one before. */
  onPassword?: (uid: string, isShared: boolean) => void
}

export const isEmail = (typed: string) =>
  typed.length <= 254 && /^[\w.!#$%&'*+/=?^`{|}~-]+@[a-z0-9-]+(\.[a-z0-9-]+)*$/i.test(typed)

/** `code` is the protocol's: `EMAIL_EXISTS`, `WEAK_PASSWORD`, `INVALID_EMAIL`, `USER_NOT_FOUND` … */
export class IdentityError extends Error {
  constructor(
    readonly code: string,
    message = code,
  ) {
    super(message)
  }
}

/** What became of a password that somebody gave. */
export type Attempt =
  | { right: true; locked: false }
  | { right: false; locked: false; remaining: number }
  | { right: false; locked: true; permanent?: true; remainingMinutes?: number }

export interface Identity extends Service {
  /**
   * Who a bearer token stands for. Null for a token that is foreign, too old, revoked or of a disabled account:
   * answer "unauthenticated", not "permission denied", so that the page fetches a new token and keeps its writes.
   */
  verify: (token: string | null | undefined) => Caller | null
  createUser: (user: AccountChange & { uid?: string; email: string; password: string }) => Promise<Account>
  /** `check` may still refuse it: a new password takes a while. */
  updateUser: (uid: string, change: AccountChange, check?: () => void) => Promise<Account>
  /** False when there was no such account. */
  deleteUser: (uid: string) => boolean
  getUser: (uid: string) => Account | null
  getUserByEmail: (email: string) => Account | null
  listUsers: () => Account[]
  /** Who last set the account's password for its owner, who may have chosen another one since. */
  makerOf: (uid: string) => string | undefined
  /**
   * How far its owner stands above others now. If this `asks`, a password that he chose in a lower standing counts as that of who
   * made the account, until he chooses one that nobody else knows, or comes down again; else it is good for this standing, too.
   * Says whether he is asked from now on.
   */
  followStanding: (uid: string, standing: number, asks: boolean) => boolean
  /** For a week only administrators set its password: `from` whom it is guarded may have made it himself. */
  guard: (uid: string, from?: string) => void
  isGuarded: (uid: string) => boolean
  /** The account if the password is right, also when it is disabled or locked. */
  checkPassword: (email: string, password: string) => Promise<Account | null>
  /**
   * The same for somebody at a page: wrong ones are counted by name and by the address that they come from, and close the
   * account for a while.
   */
  tryPassword: (email: string, password: string, sender: string) => Promise<Attempt>
  /** Somebody who may do so is about to make an account for this address, in one go; nobody else can. */
  expectAccount: (email: string, by: string) => void
  /** Ends every session of the account; its devices must sign in again. */
  revokeSessions: (uid: string) => void
  /** A fresh bearer token without a sign-in, for tests and the server's own calls. */
  tokenFor: (uid: string) => string
  clear: () => void
}
