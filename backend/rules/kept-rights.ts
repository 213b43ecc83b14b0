// What each person may do, kept until something changes that rights follow from.
import { Admin, type Condition } from '#backend/documents/admin'
import type { Caller, Data } from '#backend/contract'
import { type Store, StoreError } from '#backend/documents/contract'
import { fromFields } from '#backend/documents/plain'
import type { Identity } from '#backend/identity/contract'
import { COL } from '#records/garden'
import { type Personnel, PERSONNEL, roleOf } from '#records/personnel'
import { today } from '#utils/dates'
import { ALL, hasRight, type Rights } from '#utils/account/rights'
import {
  isSameValue,
  rightsAbove,
  rightsCollections,
  rightsFields,
  rightsMoved,
  stepOf,
  type WholeReader,
} from './rights-given'
import type { Reader } from './place-ids'
import { rightsOf } from './rights-of'

interface Book {
  rights: Map<string, Rights>
  /** What was read for them of the collections that `rightsCollections` names. */
  read: Map<string, unknown>
  /** Whom a colleague has made a leader today, and no administrator has seen to since: it may be a slip. */
  slips: Set<string>
  /** Some rights end with a day; tests begin with other data. */
  of: string
}
const books = new WeakMap<Store, Book>()

/** Who knows whose password: see `Account.passwordBy`. */
type Passwords = Pick<Identity, 'getUser' | 'guard'>
const passwords = new WeakMap<Store, Passwords>()
/** At the start, so that what follows a write finds the rights as it left them. */
export function watchRights(store: Store, identity: Passwords) {
  passwords.set(store, identity)
  open(store)
}
/** After a new password. */
export const forgetRights = (store: Store) => books.get(store)?.rights.clear()

/** The documents as they stand; what many people's rights follow from is read once. */
export function readerOf(store: Store): WholeReader {
  const documents = new Admin(store)
  const { read } = bookOf(store)
  const once = <Found>(collection: string, key: string, look: () => Found): Found => {
    if (collection === PERSONNEL || !rightsCollections.has(collection)) return look()
    if (!read.has(key)) read.set(key, look())
    return read.get(key) as Found
  }
  const documentAt = (path: string) => {
    try {
      return documents.get(path)
    } catch (error) {
      if (error instanceof StoreError) return null // records name what they belong to with texts of any kind
      throw error
    }
  }
  const list = (collection: string, where: Condition[] = []) =>
    once(collection, JSON.stringify([collection, where]), () =>
      documents.list(collection, { where }).map(({ id, data }) => ({ ...data, id })),
    )
  return {
    get: (path) => once(path.slice(0, path.indexOf('/')), path, () => documentAt(path)),
    find: (collection, ...where) => list(collection, [where]),
    all: (collection) => list(collection),
  }
}

/**
 * The first right that these documents would bring about and that this person may not give; '' for none. Server
 * functions, which write past the judge, ask for themselves. Null as a document: a deletion.
 *
 * Whoever sets colleagues' passwords could make a leader one of them for a minute: his is the administrators' from here on.
 * But not after a slip that is put right: one wrong level makes leaders of all who hold a position.
 */
export function gainedBy(store: Store, uid: string, writes: Record<string, object | null>): string {
  const mine = rightsIn(store, uid)
  const { slips } = bookOf(store)
  if (mine.has(ALL)) {
    for (const [collection, id] of Object.keys(writes).map((path) => path.split('/')))
      if (collection === PERSONNEL) slips.delete(id!)
      else slips.clear()
    return ''
  }
  const written = new Map(Object.entries(writes)) as Map<string, Data | null>
  const { gained, lowered, raised } = rightsMoved(readerOf(store), written, uid, mine)
  for (const one of lowered) if (!slips.has(one)) passwords.get(store)?.guard(one, uid)
  for (const one of raised) slips.add(one)
  return gained
}

/** Of these the other fields change every day. */
const fields: Record<string, readonly string[]> = { [PERSONNEL]: rightsFields, [COL.workers]: ['idphongban'] }

const forget = ({ rights, read }: Book) => {
  rights.clear()
  read.clear()
}

function open(store: Store) {
  const book: Book = { rights: new Map(), read: new Map(), slips: new Set(), of: '' }
  books.set(store, book)
  store.onCommit(({ changes }) => {
    for (const { path, before, after } of changes) {
      const collection = path.slice(0, path.indexOf('/'))
      const names = fields[collection]
      if (!(names || rightsCollections.has(collection)) || (!book.rights.size && !book.read.size)) continue
      const [old, next] = names ? [before, after].map((one) => one && fromFields(one.fields)) : []
      if (!names || names.some((name) => !isSameValue(old?.[name], next?.[name]))) forget(book)
    }
  })
  return book
}

function bookOf(store: Store) {
  const book = books.get(store) ?? open(store)
  const of = `${store.id} ${today()}`
  if (book.of !== of) {
    forget(book)
    book.slips.clear()
  }
  book.of = of
  return book
}

const NONE: Rights = new Set()
/** Partners have none of these rights, even if one stands among the people. */
export const rightsHeldBy = (store: Store, caller: Caller | null): Rights =>
  caller && caller.claims.userType !== 'partner' ? rightsIn(store, caller.uid) : NONE

/** Does somebody get more rights with a password of his own? */
export function awaitsPassword(store: Store, uid: string) {
  if (passwords.get(store)?.getUser(uid)?.passwordBy === undefined) return false
  const now = rightsIn(store, uid)
  return [...rightsOf(readerOf(store), uid)].some((right) => !hasRight(now, right))
}

export function rightsIn(store: Store, uid: string): Rights {
  const book = bookOf(store)
  const known = book.rights.get(uid)
  if (known) return known
  const reader = readerOf(store)
  const { passwordBy: maker, standing = 0 } = passwords.get(store)?.getUser(uid) ?? {}
  const rights = maker ? within(reader, uid, maker, standing) : rightsOf(reader, uid)
  book.rights.set(uid, rights)
  return rights
}

const recordOf = ({ get }: Reader, uid: string) => get(`${PERSONNEL}/${uid}`) as Personnel | null

/**
 * Who set the password of an account can act as it: until its owner has chosen one, it has no more rights over others than
 * he, or than he had when he left; and than came with the standing in which the owner chose one before.
 */
function within(reader: Reader, uid: string, maker: string, standing: number): Rights {
  const theirs = rightsOf(reader, maker, { ...recordOf(reader, maker), status: 'active', disabled: false })
  const person = recordOf(reader, uid)
  if (theirs.has(ALL) || !person) return rightsOf(reader, uid)
  const rights = new Set(rightsOf(reader, uid, roleOf(person) === 'admin' ? { ...person, ...ORDINARY } : person))
  for (const right of rightsAbove(rights, theirs)) if (stepOf(right) > standing) rights.delete(right)
  return rights
}
const ORDINARY = { role: 'user', isAdmin: false } as const
