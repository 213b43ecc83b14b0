// Who the signed-in person is, and which applications the menu holds. Loaded after the sign-in, with the documents.
import type { User } from 'firebase/auth'
import type { ItReach } from '#records/it-assets'
import { isEmployed, type Personnel, PERSONNEL, roleOf } from '#records/personnel'
import type { DepartmentAccess } from '#records/rights'
import { collection, db, doc, getDocFromServer, getDocsFromServer } from '#utils/db'
import { postFunction } from '#utils/server/functions'
import { Permissions } from '#utils/account/permissions'
import { applications, mayOpen, type Person } from '#utils/account/applications'

const ENDING = '_department_access'

export interface Menu {
  /** Of the applications. */
  pages: string[]
  /** Undefined for people without a record. */
  name?: string
  /** For administrators: what is wrong with the server, in sentences. */
  troubles?: string[]
}

/** The IT console keeps a list of viewers of its own, beside the roles. */
async function isItViewer() {
  try {
    return (await postFunction<ItReach>('itamReach')).views
  } catch (error) {
    console.warn('[portal]', error)
    return false // one application less, but a menu
  }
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
  const pages = (person: Person, access: Record<string, DepartmentAccess> = {}) =>
    applications.filter((one) => mayOpen(one, person, access)).map(({ page }) => page)

  const { claims } = await user.getIdTokenResult()
  const record = (await getDocFromServer(doc(db, PERSONNEL, user.uid))).data() as Personnel | undefined
  const name = record?.hoTen || record?.name
  if (claims.userType === 'partner') return { pages: pages({ partner: true }), name }
  if (!record || !isEmployed(record)) return { pages: [], name }

  const { appRolesCache } = Permissions.initFromUserData({ ...record, uid: user.uid })
  const isAdmin = roleOf(record) === 'admin'
  const [{ docs }, viewsComputers, troubles] = await Promise.all([
    getDocsFromServer(collection(db, 'appPermissions')),
    isItViewer(),
    isAdmin ? serverTroubles() : undefined,
    Permissions.loadPositionBasedRoles(db),
    Permissions.loadRights().catch((error) => console.warn('[portal]', error)), // pages then know them without a line, too
  ])
  Permissions.mergePositionRolesIntoCache()
  const access: Record<string, DepartmentAccess> = {}
  for (const one of docs) {
    const named = one.data() as DepartmentAccess
    access[named.appId || one.id.replace(ENDING, '')] = named
  }
  const granted = Object.entries(appRolesCache).flatMap(([id, { roles, customPermissions }]) =>
    roles?.length || customPermissions?.granted?.length ? id : [],
  )
  if (viewsComputers) granted.push('itam')
  if (Permissions.may('open.sanxuat')) granted.push('sanxuat') // given at the factories themselves
  const seesAll = Permissions.isGlobalAdmin()
  return { pages: pages({ seesAll, department: record.department, granted }, access), name, troubles }
}
