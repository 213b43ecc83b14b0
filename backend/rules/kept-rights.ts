// What each person may do, kept until something changes that rights follow from.
import { Admin } from '#backend/documents/admin'
import type { Caller, Data } from '#backend/contract'
import { type Store, StoreError } from '#backend/documents/contract'
import { fromFields } from '#backend/documents/plain'
import type { Identity } from '#backend/identity/contract'
import { COL } from '#records/garden'
import { isEmployed, type Personnel, PERSONNEL } from '#records/personnel'
import { today } from '#utils/dates'
import type { Rights } from '#utils/account/rights'
import { decisive, follows, gained, type Hand, leads, same } from './rights-given'
import type { Reader } from './place-ids'
import { rightsOf, within } from './rights-of'

interface Book {
  rights: Map<string, Rights>
  /** What was read for them of the collections that `follows` names. */
  read: Map<string, unknown>
  /** Some rights end with a day; tests begin with other data. */
  of: string
}
const books = new WeakMap<Store, Book>()

/** Who knows whose password: see `Account.passwordBy` and `makersOf`. */
type Passwords = Pick<Identity, 'getUser' | 'madeBy' | 'makersOf'>
const passwords = new WeakMap<Store, Passwords>()
export const watchPasswords = (store: Store, identity: Passwords) => void passwords.set(store, identity)
/** After a new password. */
export const forgetRights = (store: Store) => books.get(store)?.rights.clear()

/** The documents as they stand; what many people's rights follow from is read once. */
export function readerOf(store: Store): Reader {
  const documents = new Admin(store)
  const { read } = bookOf(store)
  const once = <Found>(collection: string, key: string, look: () => Found): Found => {
    if (collection === PERSONNEL || !follows.has(collection)) return look()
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
  return {
    get: (path) => once(path.slice(0, path.indexOf('/')), path, () => documentAt(path)),
    find: (collection, ...where) =>
      once(collection, JSON.stringify([collection, where]), () =>
        documents.list(collection, { where: [where] }).map(({ id, data }) => ({ ...data, id })),
      ),
  }
}

/** The accounts that somebody made or gave a password; older records name their maker themselves. */
export function handOf(store: Store, by: string): Hand {
  const [reader, identity] = [readerOf(store), passwords.get(store)]
  return {
    has: (uid) => !!identity?.makersOf(uid).includes(by) || reader.get(`${PERSONNEL}/${uid}`)?.createdBy === by,
    all: () => [
      ...(identity?.madeBy(by) ?? []),
      ...reader.find(PERSONNEL, 'createdBy', '==', by).map(({ id }) => String(id)),
    ],
  }
}

/** Did he make this account, or ever give it a password? Then he may be the one who uses it. */
export const isOfOwnMaking = (store: Store, uid: string, by: string) => handOf(store, by).has(uid)

/**
 * The first right that these documents would bring about and that this person may not give; null for none. Server
 * functions, which write past the judge, ask for themselves. Null as a document: a deletion.
 */
export const gainedBy = (store: Store, uid: string, writes: Record<string, object | null>) =>
  gained(
    readerOf(store),
    new Map(Object.entries(writes)) as Map<string, Data | null>,
    uid,
    () => rightsIn(store, uid),
    handOf(store, uid),
  )

/** Of these the other fields change every day. */
const fields: Record<string, readonly string[]> = { [PERSONNEL]: decisive, [COL.workers]: ['idphongban'] }

const forget = ({ rights, read }: Book) => {
  rights.clear()
  read.clear()
}

function open(store: Store) {
  const book: Book = { rights: new Map(), read: new Map(), of: '' }
  books.set(store, book)
  store.onCommit(({ changes }) => {
    for (const { path, before, after } of changes) {
      const collection = path.slice(0, path.indexOf('/'))
      const names = fields[collection]
      if (!(names || follows.has(collection)) || (!book.rights.size && !book.read.size)) continue
      const [old, next] = names ? [before, after].map((one) => one && fromFields(one.fields)) : []
      if (!names || names.some((name) => !same(old?.[name], next?.[name]))) forget(book)
    }
  })
  return book
}

function bookOf(store: Store) {
  const book = books.get(store) ?? open(store)
  const of = `${store.id} ${today()}`
  if (book.of !== of) forget(book)
  book.of = of
  return book
}

const NONE: Rights = new Set()
/** Partners stand among the people, too, and have none of these rights. */
export const rightsHeldBy = (store: Store, caller: Caller | null): Rights =>
  caller && caller.claims.userType !== 'partner' ? rightsIn(store, caller.uid) : NONE

/** `asked`: for whom the question is on its way, where two people set each other's password. */
export function rightsIn(store: Store, uid: string, asked: readonly string[] = []): Rights {
  const book = bookOf(store)
  const known = book.rights.get(uid)
  if (known) return known
  const reader = readerOf(store)
  const maker = passwords.get(store)?.getUser(uid)?.passwordBy
  let rights = rightsOf(reader, uid)
  if (maker === uid) rights = withoutLead(reader, uid)
  else if (maker && !asked.includes(maker)) rights = within(rights, asHeld(store, reader, maker, [...asked, uid]))
  if (!asked.length) book.rights.set(uid, rights)
  return rights
}

export const leadsAnybody = (rights: Rights) => [...rights].some(leads)

/** Of who begins to lead, and has not yet chosen a password that nobody else may know. */
function withoutLead(reader: Reader, uid: string): Rights {
  const person = reader.get(`${PERSONNEL}/${uid}`) as Personnel | null
  const rights = rightsOf(reader, uid, person && { ...person, role: 'user', isAdmin: false })
  return new Set([...rights].filter((right) => !leads(right)))
}

/** Who has left still knows the password: what he held then counts. */
function asHeld(store: Store, reader: Reader, uid: string, asked: readonly string[]) {
  const person = reader.get(`${PERSONNEL}/${uid}`) as Personnel | null
  if (!person || isEmployed(person)) return rightsIn(store, uid, asked)
  return rightsOf(reader, uid, person && { ...person, status: 'active', disabled: false })
}
