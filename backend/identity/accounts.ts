// The accounts, their passwords and their sessions.
import { createHash, randomBytes } from 'node:crypto'
import { openDatabase } from '#backend/database'
import { Pace } from '#backend/pace'
import {
  type Account,
  type AccountChange,
  type Attempt,
  IdentityError,
  type IdentityOptions,
  isEmail,
} from './contract'
import { openGuesses } from './guesses'
import { hashPassword, isWeak, matchesHash, type Turn } from './passwords'
import { makeToken, readToken } from './tokens'

const schema = `
  create table if not exists accounts(
    uid text primary key, email text not null unique, hash text not null, name text not null, photo text not null,
    disabled integer not null, locked integer not null, claims text not null, created integer not null,
    seen integer not null, session text not null, since integer not null);
  create table if not exists makers(uid text primary key, by text not null, chosen integer not null);
  create table if not exists standings(uid text primary key, standing integer not null, known text not null);
  create table if not exists guarded(uid text primary key, until integer not null);
  create table if not exists codes(code text primary key, uid text not null, kind text not null, until integer not null);
  create table if not exists secrets(name text primary key, value blob not null);`

/** Older stores have two tables in place of \`makers\`. */
const older = `
  create table if not exists strange_passwords(uid, by);
  create table if not exists hands(uid, by);
  insert or ignore into makers select uid, by, 0 from strange_passwords where by <> uid;
  insert or ignore into makers select uid, by, uid not in (select uid from strange_passwords) from hands;
  drop table strange_passwords;
  drop table hands;`

interface Row {
  uid: string
  email: string
  hash: string
  name: string
  photo: string
  disabled: number
  locked: number
  claims: string
  created: number
  seen: number
  /** Changes when the account is signed out everywhere; tokens carry it. */
  session: string
  since: number
}

const HOUR = 3_600_000
/** Sign-ins to one account within a quarter of an hour before one is right: of one sender, and of all together. */
const MAX_GUESSES = 20
const ALL_GUESSES = 100
/** An account is made so soon after it was announced, in one go. */
const ANNOUNCED = HOUR / 12
const MOST_EXPECTED = 5000
const LETTERS_AN_HOUR = 5
const GUARDED_MS = 7 * 24 * HOUR

/** The password of an account is as its maker gave it, its owner's own, or was so until he was asked for another one. */
const [GIVEN, OWN, ASKED] = [0, 1, 2]
/** A device that was not used for so long signs in again; each renewal begins anew. */
const SESSION_MS = 60 * 24 * HOUR

const random = (bytes: number) => randomBytes(bytes).toString('base64url')
const digest = (code: string) => createHash('sha256').update(code).digest('base64url')

const toAccount = (row: Row): Account => ({
  uid: row.uid,
  email: row.email,
  displayName: row.name,
  photoUrl: row.photo,
  disabled: !!row.disabled,
  lockedUntil: row.locked,
  claims: JSON.parse(row.claims) as Record<string, unknown>,
  createdAt: row.created,
  lastLoginAt: row.seen,
})

function cleanEmail(email: string) {
  const clean = email.trim().toLowerCase()
  if (!isEmail(clean)) throw new IdentityError('INVALID_EMAIL')
  return clean
}

function checkStrength(password: string, email: string) {
  if (password.length < 6)
    throw new IdentityError('WEAK_PASSWORD', 'WEAK_PASSWORD : Password should be at least 6 characters')
  if (isWeak(password, email)) throw new IdentityError('WEAK_PASSWORD', 'WEAK_PASSWORD : Too easy to guess')
}

export type Accounts = ReturnType<typeof openAccounts>

export function openAccounts({ file, cheapHash = false, anybody = false, onMail, onPassword }: IdentityOptions) {
  const db = openDatabase(file, schema + older)
  db.prepare('insert or ignore into secrets values(?, ?)').run('tokens', randomBytes(32))
  const secret = Buffer.from((db.prepare('select value from secrets').get() as { value: Uint8Array }).value)

  const byUid = db.prepare('select * from accounts where uid = ?')
  const byEmail = db.prepare('select * from accounts where email = ?')
  const find = (uid: unknown) => (typeof uid === 'string' && (byUid.get(uid) as Row | undefined)) || null
  const store = db.prepare(`insert or replace into accounts
    values(:uid, :email, :hash, :name, :photo, :disabled, :locked, :claims, :created, :seen, :session, :since)`)
  const save = (row: Row) => {
    const other = byEmail.get(row.email) as Row | undefined
    if (other && other.uid !== row.uid) throw new IdentityError('EMAIL_EXISTS')
    store.run({ ...row })
    return accountOf(row)
  }

  /** Who last set the password for its owner, also after he has chosen one. */
  const makers = {
    of: db.prepare(`select by, chosen, ifnull(standing, 0) standing, ifnull(known, '') known
      from makers left join standings using(uid) where uid = ?`),
    give: db.prepare(`insert or replace into makers values(?, ?, ${GIVEN})`),
    turn: db.prepare('update makers set chosen = ? where uid = ?'),
    /** In which standing the owner chose his own, and the earlier ones that others may know. */
    stand: db.prepare('insert or replace into standings values(?, ?, ?)'),
    forget: db.prepare('delete from makers where uid = ?'),
  }
  const makerOf = (uid: string) =>
    makers.of.get(uid) as { by: string; chosen: number; standing: number; known: string } | undefined
  /** All that others may know, with the present one. */
  const knownOf = (uid: string) => {
    const { known = '', chosen } = makerOf(uid) ?? {}
    const present = chosen === GIVEN || chosen === ASKED ? find(uid)!.hash : ''
    return [...known.split(' '), present].filter((hash) => hash)
  }
  const accountOf = (row: Row): Account => {
    const { by, chosen, standing } = makerOf(row.uid) ?? {}
    return {
      ...toAccount(row),
      ...((chosen === GIVEN || chosen === ASKED) && { passwordBy: by }),
      ...(chosen === ASKED && { standing }),
    }
  }
  /** In one go: an account without the note would count as its owner's own. */
  const saveWithPassword = db.transaction((row: Row, by: string | undefined) => {
    makers.stand.run(row.uid, 0, knownOf(row.uid).join(' '))
    if (by === undefined) makers.turn.run(OWN, row.uid)
    else makers.give.run(row.uid, by)
    return save(row)
  })
  const saveAndTell = (row: Row, by: string | undefined) => {
    const isShared = (by ?? accountOf(row).passwordBy) !== undefined
    const saved = saveWithPassword(row, by)
    onPassword?.(row.uid, isShared)
    return saved
  }

  async function create(user: AccountChange & { uid?: string; email: string; password: string }, turn?: Turn) {
    const email = cleanEmail(user.email)
    checkStrength(user.password, email)
    if (byEmail.get(email)) throw new IdentityError('EMAIL_EXISTS')
    const hash = await hashPassword(user.password, turn ?? { key: email }, cheapHash)
    if (user.uid && find(user.uid)) throw new IdentityError('DUPLICATE_LOCAL_ID')
    const now = Date.now()
    const row = {
      uid: user.uid ?? random(21),
      email,
      hash,
      name: user.displayName ?? '',
      photo: user.photoUrl ?? '',
      disabled: user.disabled ? 1 : 0,
      locked: user.lockedUntil ?? 0,
      claims: JSON.stringify(user.claims ?? {}),
      created: now,
      seen: 0,
      session: random(9),
      since: now,
    }
    return saveAndTell(row, user.passwordBy)
  }

  /** Whoever knows the password of a leader could choose another one and then this one again: its owner would not notice. */
  async function checkIsNew(uid: string, password: string) {
    const { chosen = OWN, standing = 0 } = makerOf(uid) ?? {}
    if (chosen === OWN && !standing) return
    for (const known of knownOf(uid))
      if (await matchesHash(password, known, { key: uid }))
        throw new IdentityError('PASSWORD_DOES_NOT_MEET_REQUIREMENTS')
  }

  async function update(uid: string, change: AccountChange, check?: () => void) {
    const email = change.email === undefined ? undefined : cleanEmail(change.email)
    if (change.password !== undefined) checkStrength(change.password, email ?? get(uid)?.email ?? '')
    const hash =
      change.password === undefined ? undefined : await hashPassword(change.password, { key: uid }, cheapHash)
    if (hash && change.passwordBy === undefined) await checkIsNew(uid, change.password!)
    const row = find(uid) // read after the hash was made: others may have changed the account meanwhile
    if (!row) throw new IdentityError('USER_NOT_FOUND')
    check?.()
    if (hash || change.lockedUntil !== undefined) wrong.forget(row.email)
    const next = {
      ...row,
      email: email ?? row.email,
      name: change.displayName ?? row.name,
      photo: change.photoUrl ?? row.photo,
      disabled: Number(change.disabled ?? row.disabled),
      locked: change.lockedUntil ?? row.locked,
      claims: change.claims ? JSON.stringify(change.claims) : row.claims,
      ...(hash && { hash, session: random(9), since: Date.now() }),
    }
    return hash ? saveAndTell(next, change.passwordBy) : save(next)
  }

  const guesses = new Pace(MAX_GUESSES, HOUR / 4 / MAX_GUESSES)
  const allGuesses = new Pace(ALL_GUESSES, HOUR / 4 / ALL_GUESSES)
  const wrong = openGuesses()
  const letters = [new Pace(1, HOUR / 60), new Pace(LETTERS_AN_HOUR, HOUR / LETTERS_AN_HOUR)]

  const nobody = hashPassword(random(9), { key: '' }, cheapHash) // an unknown address takes as long as a wrong password
  async function check(email: string, password: string) {
    const key = email.trim().toLowerCase()
    const row = byEmail.get(key) as Row | undefined
    const turn = { key: row?.uid ?? key, stranger: !row }
    return (await matchesHash(password, row?.hash ?? (await nobody), turn)) && row ? accountOf(row) : null
  }

  async function tryPassword(email: string, password: string, sender: string): Promise<Attempt> {
    const key = email.trim().toLowerCase()
    const account = getByEmail(key)
    if (account?.disabled) return { right: false, locked: true, permanent: true }
    const closed = () => Math.max(account?.lockedUntil ?? 0, wrong.closedUntil(key, sender)) - Date.now()
    const locked = (): Attempt => ({ right: false, locked: true, remainingMinutes: Math.ceil(closed() / 60_000) })
    if (closed() > 0) return locked()
    if (wrong.tired(sender)) throw new IdentityError('TOO_MANY_ATTEMPTS_TRY_LATER')
    const remaining = wrong.count(key, sender)
    if (await check(key, password)) {
      wrong.forget(key)
      return { right: true, locked: false }
    }
    wrong.failed(sender)
    return remaining > 0 ? { right: false, locked: false, remaining } : locked()
  }

  async function signIn(email: string, password: string, sender: string) {
    const key = cleanEmail(email)
    const from = `${key} ${sender}`
    // Before the look: guesses that come side by side count, too.
    if (wrong.tired(sender) || !guesses.take(from) || !(wrong.isHome(key, sender) || allGuesses.take(key)))
      throw new IdentityError('TOO_MANY_ATTEMPTS_TRY_LATER')
    const row = byEmail.get(key) as Row | undefined
    // Before the password is looked at: a lock that still tells right from wrong would not stop anybody.
    if (row && (row.disabled || row.locked > Date.now())) throw new IdentityError('USER_DISABLED')
    if (wrong.closedUntil(key, sender)) throw new IdentityError('USER_DISABLED')
    const account = await check(key, password)
    if (!account) {
      wrong.failed(sender)
      throw new IdentityError('INVALID_LOGIN_CREDENTIALS')
    }
    guesses.free(from)
    allGuesses.free(key)
    wrong.welcome(key, sender)
    try {
      db.prepare('update accounts set seen = ? where uid = ?').run(Date.now(), account.uid)
    } catch (error) {
      console.error('identity', error) // a full disk: whoever can make room must get in
    }
    return account
  }

  /** `signedIn`: when the password was last given, in seconds. */
  function tokens(uid: string, signedIn = Math.floor(Date.now() / 1000)) {
    const row = find(uid)
    if (!row) throw new IdentityError('USER_NOT_FOUND')
    const iat = Math.floor(Date.now() / 1000)
    const common = { sub: uid, session: row.session, auth_time: signedIn, iat, jti: random(9) }
    const idToken = makeToken(
      {
        ...(JSON.parse(row.claims) as object),
        ...common,
        use: undefined,
        user_id: uid,
        exp: iat + 3600,
        email: row.email,
        // The portal asks for one of his own.
        ...(accountOf(row).passwordBy !== undefined && { givenPassword: true }),
        ...(row.name && { name: row.name }),
        firebase: { identities: { email: [row.email] }, sign_in_provider: 'password' },
      },
      secret,
    )
    return { idToken, refreshToken: makeToken({ ...common, use: 'refresh' }, secret), expiresIn: '3600' }
  }

  /** The account behind a token, and when its owner last gave the password. */
  function open(token: unknown, use?: 'refresh') {
    const payload = typeof token === 'string' ? readToken(token, secret) : null
    if (!payload || payload.use !== use) throw new IdentityError(use ? 'INVALID_REFRESH_TOKEN' : 'INVALID_ID_TOKEN')
    const row = find(payload.sub)
    if (!row || row.session !== payload.session) throw new IdentityError('TOKEN_EXPIRED')
    if (row.disabled) throw new IdentityError('USER_DISABLED')
    const end = use ? Number(payload.iat) * 1000 + SESSION_MS : Number(payload.exp) * 1000
    if (end <= Date.now()) throw new IdentityError('TOKEN_EXPIRED')
    return { account: accountOf(row), since: row.since, signedIn: Number(payload.auth_time) }
  }

  const get = (uid: string) => {
    const row = find(uid)
    return row && accountOf(row)
  }
  const getByEmail = (email: string) => {
    const row = byEmail.get(email.trim().toLowerCase()) as Row | undefined
    return row ? accountOf(row) : null
  }

  /** By address: until when it may be made, and by whom. */
  const expected = new Map<string, { until: number; by: string }>()

  return {
    create,
    update,
    check,
    tryPassword,
    expectAccount(this: void, email: string, by: string) {
      const now = Date.now()
      for (const [old, { until }] of expected) if (until < now || expected.size > MOST_EXPECTED) expected.delete(old)
      expected.set(cleanEmail(email), { until: now + ANNOUNCED, by })
    },
    /** Who makes the account now, and knows its password; undefined: nobody may. After a refusal it is announced anew. */
    takeExpected(email: string) {
      const key = cleanEmail(email)
      const found = expected.get(key)
      expected.delete(key)
      return found && found.until > Date.now() ? found.by : anybody ? '' : undefined
    },
    signIn,
    /** Whose session goes on from here. */
    welcome: ({ email }: Account, sender: string) => wrong.welcome(email, sender),
    tokens,
    open,
    get,
    getByEmail,
    list: () => (db.prepare('select * from accounts order by email').all() as Row[]).map(accountOf),
    makerOf: (uid: string) => makerOf(uid)?.by,
    followStanding(this: void, uid: string, now: number, asks: boolean) {
      const before = makerOf(uid)
      if (!before || before.chosen === GIVEN) return false
      const wasAsked = before.chosen === ASKED
      const standing = asks || wasAsked ? Math.min(before.standing, now) : now
      const isAsked = standing < now
      if (isAsked !== wasAsked) makers.turn.run(isAsked ? ASKED : OWN, uid)
      if (standing !== before.standing) makers.stand.run(uid, standing, before.known)
      return isAsked && !wasAsked
    },
    guard(this: void, uid: string, from = '') {
      const maker = makerOf(uid)
      if (!find(uid) || (maker?.chosen === GIVEN && maker.by === from)) return // he knows the password that he gave
      db.prepare('insert or replace into guarded values(?, ?)').run(uid, Date.now() + GUARDED_MS)
    },
    isGuarded: (uid: string) => !!db.prepare('select 1 from guarded where uid = ? and until > ?').get(uid, Date.now()),
    remove: (uid: string) => {
      makers.forget.run(uid)
      return db.prepare('delete from accounts where uid = ?').run(uid).changes > 0
    },
    revoke: (uid: string) =>
      void db.prepare('update accounts set session = ?, since = ? where uid = ?').run(random(9), Date.now(), uid),

    /** Sends a code that is good for an hour; an unknown address gets none, and the page does not learn it. */
    sendCode(email: string) {
      const account = getByEmail(cleanEmail(email))
      if (!account || !letters.every((pace) => pace.take(account.uid))) return
      const code = random(24)
      db.prepare('delete from codes where uid = ? or until < ?').run(account.uid, Date.now())
      db.prepare('insert into codes values(?, ?, ?, ?)').run(
        digest(code),
        account.uid,
        'PASSWORD_RESET',
        Date.now() + HOUR,
      )
      onMail?.({ to: account.email, kind: 'PASSWORD_RESET', code })
    },
    /** With a new password the code is used up. */
    async redeemCode(code: string, password?: string) {
      const found = db.prepare('select * from codes where code = ?').get(digest(code)) as
        | { uid: string; until: number }
        | undefined
      const account = found && get(found.uid)
      if (!found || !account) throw new IdentityError('INVALID_OOB_CODE')
      if (found.until < Date.now()) throw new IdentityError('EXPIRED_OOB_CODE')
      if (password === undefined) return account
      checkStrength(password, account.email)
      if (!db.prepare('delete from codes where code = ?').run(digest(code)).changes)
        throw new IdentityError('INVALID_OOB_CODE')
      return update(account.uid, { password })
    },
    clear: () => {
      db.exec('delete from accounts; delete from makers; delete from standings; delete from guarded; delete from codes')
      for (const each of [guesses, allGuesses, wrong, expected, ...letters]) each.clear()
    },
    close: () => db.close(),
  }
}
