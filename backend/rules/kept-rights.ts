// What each person may do, kept until something changes that rights follow from.
import { Admin } from '#backend/documents/admin'
import type { Store } from '#backend/documents/contract'
import { fromFields } from '#backend/documents/plain'
import { PERSONNEL } from '#records/personnel'
import { today } from '#utils/dates'
import { decisive, follows, type Reader, rightsOf, same, within } from './rights-of'
import type { Rights } from '#utils/rights'

interface Kept {
  rights: Map<string, Rights>
  /** Some rights end with a day; tests begin with other data. */
  of: string
}
const books = new WeakMap<Store, Kept>()

export const readerOf = (store: Store): Reader => {
  const documents = new Admin(store)
  return {
    get: (path) => documents.get(path),
    find: (collection, ...where) =>
      documents.list(collection, { where: [where] }).map(({ id, data }) => ({ ...data, id })),
  }
}

export function rightsIn(store: Store, uid: string, asked: readonly string[] = []): Rights {
  let book = books.get(store)
  if (!book) {
    const made: Kept = { rights: new Map(), of: '' }
    books.set(store, (book = made))
    store.onCommit(({ changes }) => {
      for (const { path, before, after } of changes) {
        const at = path.indexOf('/')
        const collection = path.slice(0, at)
        if (collection === PERSONNEL) {
          const [old, next] = [before, after].map((one) => one && fromFields(one.fields))
          if (decisive.some((field) => !same(old?.[field], next?.[field]))) made.rights.clear()
        } else if (follows.has(collection)) made.rights.clear()
      }
    })
  }
  const of = `${store.id} ${today()}`
  if (book.of !== of) {
    book.rights.clear()
    book.of = of
  }
  const known = book.rights.get(uid)
  if (known) return known
  const at = readerOf(store)
  let rights = rightsOf(at, uid)
  const maker = at.get(`passwordsBy/${uid}`)?.by as string | undefined // the server takes it out when the owner chooses one
  if (maker && maker !== uid && !asked.includes(maker)) rights = within(rights, rightsIn(store, maker, [...asked, uid]))
  book.rights.set(uid, rights)
  return rights
}
