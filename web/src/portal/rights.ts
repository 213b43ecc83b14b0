// Who the signed-in person is, and which applications the menu holds. Loaded after the sign-in, with the documents.
import type { User } from 'firebase/auth'
import { isEmployed, type Personnel, PERSONNEL, roleOf, nameOfPerson } from '#records/personnel'
import { db, doc, getDocFromServer } from '#utils/db'
import { postFunction } from '#utils/server/functions'
import { Permissions } from '#utils/account/permissions'
import { applications } from '#utils/account/applications'

export interface Menu {
  /** Of the applications. */
  pages: string[]
  /** Undefined for people without a record. */
  name?: string
  /** For administrators: what is wrong with the server, in sentences. */
  troubles?: string[]
}

/** The embedded back end minds itself; a hosted one has no such function. */
async function serverTroubles() {
  try {
    return (await postFunction<{ troubles: string[] }>('serverTroubles')).troubles
  } catch (error) {
    console.warn('[portal]', error)
    return undefined
  }
}

/** Throws when the server cannot be asked. */
export async function readMenu(user: User): Promise<Menu> {
  const { claims } = await user.getIdTokenResult()
  const record = (await getDocFromServer(doc(db, PERSONNEL, user.uid))).data() as Personnel | undefined
  const name = nameOfPerson(record) || user.displayName || undefined
  if (claims.userType === 'partner')
    return { pages: applications.flatMap(({ page, partners }) => (partners ? page : [])), name }
  if (!record) return { pages: ['app-danduong'], name } // a driver of the latex trucks
  if (!isEmployed(record)) return { pages: [], name }

  const [troubles] = await Promise.all([
    roleOf(record) === 'admin' ? serverTroubles() : undefined,
    Permissions.loadRights(), // pages then know them without a network, too
  ])
  return { pages: applications.flatMap(({ id, page }) => (Permissions.may(`open.${id}`) ? page : [])), name, troubles }
}
