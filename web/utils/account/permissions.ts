// `Permissions`: what the signed-in person may do, answered from memory, and his roles in the applications. Only the loading
// operations touch the back end.
import { PERSONNEL, type AppRights, type Personnel, roleOf, positionOf } from '#records/personnel'
import type { PositionRole, RoleDefinition } from '#records/rights'
import {
  answered,
  collection,
  doc,
  getDocs,
  isWhole,
  onSnapshot,
  query,
  where,
  type Firestore,
  type Query,
} from '#utils/db'
import { postFunction } from '#utils/server/functions'
import { whenNetworkReturns } from '#utils/network'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import { askServer, needsOwnPassword, loadRights, mayDo, placesOf, takeRights } from './own-rights'

/**
 * What one position gives in one application. `departments` stands beside the roles and not under
 * `scopes`, so the scope questions do not read it.
 */
export interface PositionRights {
  roles: string[]
  departments: string[]
  source: 'position_role'
  positionId: string
  positionName?: string
}

/** Everything that is known of the person's rights. */
export interface PersonRights {
  userId?: string
  personnelId?: string
  positionId?: string
  /**
   * The result of `seenRole`, not the stored role: an auditor has `admin` here.
   */
  globalRole: string
  appRolesCache: Record<string, AppRights>
  userRoles: unknown[]
  /**
   * By application id, and kept apart from `appRolesCache` until `merge` joins the two.
   */
  positionRoles: Record<string, PositionRights>
}

type Definitions = Record<string, RoleDefinition[]>
type UserData = Omit<Personnel, 'role'> & {
  role?: string
  id?: string
  uid?: string
  personnelId?: string
  positionId?: string
}
type Stop = () => void

const appIds = {
  sanxuat: 'sanxuat',
  diemdanh: 'diemdanh',
  vpp: 'vpp',
  nhansu: 'nhansu',
  itam: 'itam',
  'iso-hoso': 'iso-hoso',
  sanluong: 'sanluong',
} as const

const POSITION_ROLES = 'positionRoles'
const ROLE_DEFINITIONS = 'roleDefinitions'

/**
 * The one person that all questions are about. Loading and listening put a new record here, and
 * code that waits in between must check whether its person is still the one.
 */
let person: PersonRights | null = null
/**
 * Null until a first load succeeds; until then roles are known by name but allow nothing.
 */
let definitions: Definitions | null = null
let stopDefinitions: Stop | undefined
let stopPerson: Stop | undefined

/** An auditor sees what an administrator sees; writes are refused by the read-only guard and the access rules. */
const seenRole = (user: { role?: string; isAdmin?: boolean }) =>
  ['admin', 'auditor'].includes(roleOf(user)) ? 'admin' : user.role || 'user'

/**
 * `Object.hasOwn` keeps an id such as `constructor` from finding something inherited by the
 * object.
 */
const entryOf = (appId: string) =>
  person && Object.hasOwn(person.appRolesCache, appId) ? person.appRolesCache[appId] : undefined
const isAdmin = () => person?.globalRole === 'admin'

/**
 * A person without an entry or without scopes is in no place, unless he is an administrator; `*`
 * stands for every place of that kind.
 */
function inScope(kind: 'departments' | 'teams' | 'factories', appId: string, id: string) {
  const scope = entryOf(appId)?.scopes?.[kind] ?? []
  return isAdmin() || scope.includes('*') || scope.includes(id)
}

/** What each of the person's roles allows, in role order. */
function granted(appId: string) {
  // A role without a definition adds nothing. Two roles may allow the same thing, so the list can
  // hold duplicates, which callers that show it remove.
  const known = definitions?.[appId] ?? []
  return (entryOf(appId)?.roles ?? []).flatMap((role) => known.find(({ roleId }) => roleId === role)?.permissions ?? [])
}

const byApp = (list: RoleDefinition[]) => {
  const grouped: Definitions = {}
  for (const one of list) (grouped[one.appId] ??= []).push(one)
  return grouped
}

const log = (what: string, error: unknown) => console.error(`[Permissions] ${what}:`, error)

/** What the person has without the position's roles. */
const own = new WeakMap<PersonRights, PersonRights['appRolesCache']>()

/** The position's roles join those that the person has; those that joined before make room. */
function merge(one: PersonRights) {
  // The cache is rebuilt in place from `before`, the state at the first merge. Merging twice
  // therefore adds nothing twice, and roles of a former position do not stay behind.
  const { appRolesCache, positionRoles } = one
  const before = own.get(one) ?? { ...appRolesCache }
  own.set(one, before)
  for (const appId of Object.keys(appRolesCache)) delete appRolesCache[appId]
  Object.assign(appRolesCache, before)
  for (const [appId, { roles, departments, source }] of Object.entries(positionRoles)) {
    const entry = Object.hasOwn(appRolesCache, appId) ? appRolesCache[appId] : undefined
    // A new entry is made instead of changing the old one, which `before` still holds. Own
    // `['admin']` with `['admin', 'supervisor']` from the position gives `['admin',
    // 'supervisor']`; the person's scopes stay as they were.
    appRolesCache[appId] = entry
      ? { ...entry, roles: [...new Set([...(entry.roles ?? []), ...roles])], hasPositionRoles: true }
      : { roles: [...roles], departments, source }
  }
}
/** Merged once, the position's roles stay in the record when a listener replaces it. */
let merged = false

/** Lists that the server itself has not answered yet, and how to read them again. */
const awaited = new Map<string, () => Promise<unknown>>()

/** Of a list that lies here in part, the rest would be rights that the person loses: then it fails. */
async function rows<Row>(from: Query, name: string, again: () => Promise<unknown>) {
  const found = await getDocs(from)
  // Noted before `answered` is called, so that the list is still awaited when that call fails.
  // There is one note for each name: a later read of the same list replaces the earlier one.
  if (found.metadata.fromCache) awaited.set(name, again)
  else awaited.delete(name)
  return answered(found).docs.map((one) => ({ ...(one.data() as Row), id: one.id }))
}

export async function readAwaited() {
  if (!awaited.size) return
  // The values are copied first, because each read changes `awaited` while it runs. The readers
  // log their own failures, so one that fails does not stop the others.
  await Promise.all([...awaited.values()].map((again) => again()))
  // Only after all reads, and only if the roles were merged before: fresh position roles lie apart
  // until they are joined again.
  if (person && merged) merge(person)
  changed('rights')
}
whenNetworkReturns(readAwaited)

/**
 * With a department the person needs one of the roles and that department in his scope; without
 * one the role is enough.
 */
function qualifies(appId: string, roles: string[], departmentId?: string) {
  return departmentId
    ? Permissions.canManageDepartment(appId, departmentId, roles)
    : Permissions.hasAnyAppRole(appId, roles)
}

/**
 * Apart from `may`, `placesOf` and `needsOwnPassword`, which `own-rights` answers, the questions
 * read `person` and `definitions`, and say no or give an empty result before loading. For position
 * roles the order is: set the person, load the roles, merge them. Methods call each other through
 * `Permissions` and not `this`, so they can be passed on as plain functions.
 */
export const Permissions = {
  APP_IDS: appIds,

  // Questions

  may: mayDo,
  placesOf,
  isGlobalAdmin: isAdmin,
  hasAppRole: (appId: string, role: string) => isAdmin() || !!entryOf(appId)?.roles?.includes(role),
  // An empty list of roles is met by an administrator only.
  hasAnyAppRole: (appId: string, roles: string[]) =>
    isAdmin() || roles.some((role) => Permissions.hasAppRole(appId, role)),
  // Counts a role of the position also when it is loaded but not merged yet.
  hasAppRoleWithPosition: (appId: string, role: string) =>
    Permissions.hasAppRole(appId, role) || !!person?.positionRoles[appId]?.roles.includes(role),
  hasDepartmentScope: (appId: string, id: string) => inScope('departments', appId, id),
  hasTeamScope: (appId: string, id: string) => inScope('teams', appId, id),
  hasFactoryScope: (appId: string, id: string) => inScope('factories', appId, id),

  /** By the person's roles alone. */
  hasPermission(appId: string, permission: string) {
    // For `approve:lddv` this is `approve:*`. A role may thus hold the exact permission, its whole
    // group, or `*`.
    const every = `${permission.split(':')[0]}:*`
    return isAdmin() || granted(appId).some((held) => held === permission || held === every || held === '*')
  },

  /** What was denied to the person goes before what was granted, and that before the roles. */
  hasPermissionWithOverrides(appId: string, permission: string) {
    if (isAdmin()) return true
    // Here `own` is what was granted or denied to this person by name, not the map of the same
    // name above. Both lists are compared by exact text.
    const own = entryOf(appId)?.customPermissions
    if (own?.denied?.includes(permission)) return false
    return !!own?.granted?.includes(permission) || Permissions.hasPermission(appId, permission)
  },

  // Two conditions in turn: the roles must allow the permission, and the place must be in the
  // person's scope. The singular `factory` is looked up under `scopes.factories`.
  canDoInScope(appId: string, permission: string, scopeType: string, scopeId: string) {
    if (!Permissions.hasPermission(appId, permission)) return false
    if (scopeType === 'department') return inScope('departments', appId, scopeId)
    if (scopeType === 'team') return inScope('teams', appId, scopeId)
    if (scopeType === 'factory') return inScope('factories', appId, scopeId)
    return true
  },

  getAllPermissions: (appId: string) => (isAdmin() ? ['*'] : [...new Set(granted(appId))]),

  getEffectivePermissions(appId: string) {
    if (isAdmin()) return ['*']
    const own = entryOf(appId)?.customPermissions
    const all = new Set([...granted(appId), ...(own?.granted ?? [])])
    // Denials go last, so they also remove what was granted by name. Only the same text is
    // removed: denying `report:view` leaves `approve:*` in the list.
    for (const denied of own?.denied ?? []) all.delete(denied)
    return [...all]
  },

  getAppRoles: (appId: string) => entryOf(appId)?.roles ?? [],
  /** Everything that was granted to the person in an application, with the roles of the position once they are merged. */
  getAppRights: entryOf,
  getAppScopes: (appId: string) => entryOf(appId)?.scopes ?? {},
  getRoleDefinitions: (appId: string) => definitions?.[appId] ?? [],

  canManageDepartment: (appId: string, departmentId: string, roles: string[]) =>
    Permissions.hasAnyAppRole(appId, roles) && Permissions.hasDepartmentScope(appId, departmentId),

  // Loading: a failure leaves what is known as it is

  initFromUserData(user: UserData) {
    // The new record has no position roles yet, so a listener must not merge until
    // `mergePositionRolesIntoCache` has run for this person.
    merged = false
    person = {
      userId: user.uid,
      personnelId: user.id ?? user.personnelId,
      positionId: positionOf(user),
      globalRole: seenRole(user),
      appRolesCache: { ...user.appRolesCache },
      userRoles: [],
      positionRoles: {},
    }
    return person
  },

  loadRights,
  needsOwnPassword,
  take: takeRights,

  async loadCurrentUserPermissions() {
    try {
      // `askServer` also renews the rights behind `may`. `person` is replaced only after the
      // answer, so a failure leaves the former record in place.
      const { userId, globalRole, appRolesCache, userRoles } = await askServer()
      merged = false
      person = {
        userId,
        globalRole: seenRole({ role: globalRole }),
        appRolesCache: appRolesCache ?? {},
        userRoles: userRoles ?? [],
        positionRoles: {},
      }
    } catch (error) {
      log('getUserRolesHttp', error)
    }
    return person
  },

  async loadPositionBasedRoles(db: Firestore, positionId = person?.positionId) {
    const found: Record<string, PositionRights> = {}
    if (!positionId) return found
    // Remembered because `person` can change while the query runs.
    const asked = person
    try {
      const ofPosition = query(collection(db, POSITION_ROLES), where('positionId', '==', positionId))
      // Without the position id, so that the later read takes the position which the person has by
      // then.
      const again = () => Permissions.loadPositionBasedRoles(db)
      for (const one of await rows<PositionRole>(ofPosition, POSITION_ROLES, again)) {
        // A document without departments counts for all of them. If two documents name the same
        // application, the later one replaces the earlier.
        const { appId, roles = [], departments = ['*'], positionName } = one
        found[appId] = { roles, departments, source: 'position_role', positionId, positionName }
      }
    } catch (error) {
      log(POSITION_ROLES, error)
      return {}
    }
    // Meanwhile another person may have taken the place.
    if (person && (!asked || asked.userId === person.userId)) person.positionRoles = found
    // The result is stored by comparing user ids and not records, since a listener may have put a
    // newer record of the same person in place. The roles count in `appRolesCache` only after a
    // merge.
    return found
  },

  mergePositionRolesIntoCache() {
    if (!person) return
    merge(person)
    merged = true
  },

  async loadRoleDefinitions(appId = '') {
    try {
      type Answer = { roleDefinitions: RoleDefinition[]; groupedByApp: Definitions }
      const answer = await postFunction<Answer>('getRoleDefinitionsHttp', { appId })
      definitions = answer.groupedByApp
      return answer
    } catch (error) {
      log('getRoleDefinitionsHttp', error)
      // The caller gets an empty answer, while `definitions` keeps what was known before.
      return { roleDefinitions: [], groupedByApp: {} }
    }
  },

  loadRoleDefinitionsFromFirestore,

  // Live

  /** The callback gets the application's list, or without an application the whole map. */
  subscribeToRoleDefinitions(
    db: Firestore,
    appId?: string,
    onChange?: (changed: RoleDefinition[] | Definitions) => void,
  ) {
    // There is one listener for role definitions in the whole page: a second subscription ends the
    // first, whoever made it.
    stopDefinitions?.()
    stopDefinitions = onSnapshot(
      collection(db, ROLE_DEFINITIONS),
      (found) => {
        // The map is replaced as a whole, so from a partial list the missing roles would lose
        // their permissions.
        if (!isWhole(found)) return
        // The document's id is put last and wins over a field `id` in the data.
        definitions = byApp(found.docs.map((one) => ({ ...(one.data() as RoleDefinition), id: one.id })))
        onChange?.(appId ? (definitions[appId] ?? []) : definitions)
      },
      (error) => log(ROLE_DEFINITIONS, error),
    )
    return stopDefinitions
  },

  subscribeToUserPermissions(
    db: Firestore,
    userId: string,
    onChange?: (rights: PersonRights) => void,
  ): Stop | undefined {
    stopPerson?.()
    // Emptied at once, so that the return below does not leave a listener behind that has already
    // ended.
    stopPerson = undefined
    if (!userId) {
      console.warn('[Permissions] No userId provided for subscription')
      return undefined
    }
    // The first snapshot brings the record as it stands. Only later ones are changes, after which
    // the server is asked for the rights anew.
    let isFirst = true
    stopPerson = onSnapshot(
      doc(db, PERSONNEL, userId),
      (snapshot) => {
        if (!snapshot.exists()) return
        if (!isFirst) askServer().catch((error: unknown) => log('getUserRolesHttp', error))
        isFirst = false
        const user = snapshot.data() as UserData
        // Another person's record gives nothing to the new one. For the same person the position
        // and its roles are carried over, as the snapshot holds only the personnel record.
        const before = person?.userId === userId || person?.personnelId === userId ? person : null
        const next: PersonRights = {
          userId,
          personnelId: before?.personnelId,
          positionId: positionOf(user) ?? before?.positionId,
          globalRole: seenRole(user),
          appRolesCache: { ...user.appRolesCache },
          userRoles: [],
          positionRoles: before?.positionRoles ?? {},
        }
        person = next
        if (!before) merged = false
        // Roles of the former position must not be merged into the new one, so they are dropped
        // and loaded again. The callback runs at once without position roles, and a second time
        // when they have been joined.
        if (merged && next.positionId !== before?.positionId) {
          next.positionRoles = {}
          void Permissions.loadPositionBasedRoles(db).then(() => {
            if (person !== next) return
            merge(next)
            onChange?.(next)
          })
        } else if (merged) merge(next)
        onChange?.(next)
      },
      (error) => log(PERSONNEL, error),
    )
    return stopPerson
  },

  subscribeToAllPermissions(
    db: Firestore,
    userId: string,
    appId?: string,
    onChange?: (change: { type: 'roles' | 'user'; permissions: PersonRights | null }) => void,
  ) {
    // The listeners' own arguments are dropped; the callback gets the person as known at that
    // moment, which is null if definitions arrive first.
    const tell = (type: 'roles' | 'user') => () => onChange?.({ type, permissions: person })
    const unsubscribeRoles = Permissions.subscribeToRoleDefinitions(db, appId, tell('roles'))
    const unsubscribeUser = Permissions.subscribeToUserPermissions(db, userId, tell('user'))
    // Without a user id there is no listener for the person, hence the optional call.
    const unsubscribeAll = () => {
      unsubscribeRoles()
      unsubscribeUser?.()
    }
    return { unsubscribeRoles, unsubscribeUser, unsubscribeAll }
  },

  unsubscribeFromRoleDefinitions() {
    stopDefinitions?.()
    stopDefinitions = undefined
  },

  unsubscribeFromUserPermissions() {
    stopPerson?.()
    stopPerson = undefined
  },

  /** At sign-out. */
  clearCache() {
    // The listeners end first, since a snapshot that came later would fill the emptied state
    // again.
    Permissions.unsubscribeFromUserPermissions()
    Permissions.unsubscribeFromRoleDefinitions()
    // Otherwise the returning network would read lists for somebody who has signed out.
    awaited.clear()
    person = null
    // The rights behind `may` live in `own-rights` and have to be emptied separately.
    takeRights([])
    definitions = null
    merged = false
  },

  // Screens

  toggleElementByPermission(element: HTMLElement | null, appId: string, roles: string[], departmentId?: string) {
    // A missing element is passed over, so callers need not check that the page has it.
    if (element) element.hidden = !qualifies(appId, roles, departmentId)
  },

  enableElementByPermission(element: HTMLElement | null, appId: string, roles: string[], departmentId?: string) {
    if (!element) return
    const refused = !qualifies(appId, roles, departmentId)
    // Buttons and fields have `disabled`; a link has not, and there only the classes show the
    // refusal.
    if ('disabled' in element) element.disabled = refused
    for (const look of ['disabled', 'opacity-50', 'cursor-not-allowed']) element.classList.toggle(look, refused)
  },
}

/** Of one application its list, else the whole map. The collection is small and read whole. */
async function loadRoleDefinitionsFromFirestore(db: Firestore): Promise<Definitions>
async function loadRoleDefinitionsFromFirestore(db: Firestore, appId: string): Promise<RoleDefinition[]>
/**
 * The collection is read whole even for one application, and the list is picked out afterwards.
 */
async function loadRoleDefinitionsFromFirestore(db: Firestore, appId?: string) {
  try {
    // Keeps the application asked for, so that a read after the network returns replaces the same
    // part of `definitions`.
    const again = () => (appId ? loadRoleDefinitionsFromFirestore(db, appId) : loadRoleDefinitionsFromFirestore(db))
    const grouped = byApp(await rows<RoleDefinition>(collection(db, ROLE_DEFINITIONS), ROLE_DEFINITIONS, again))
    if (!appId) return (definitions = grouped)
    const list = grouped[appId] ?? []
    // Only this application's list is replaced; those of the others stay as they were loaded.
    definitions = { ...definitions, [appId]: list }
    return list
  } catch (error) {
    log(ROLE_DEFINITIONS, error)
    // Empty in the shape the caller expects, a list or a map; `definitions` is left alone.
    return appId ? [] : {}
  }
}

// The declaration below adds the published name to `Modules` and takes its type from the object,
// so a new method needs no second entry.
publish({ Permissions })
declare module '#utils/modules' {
  interface Modules {
    Permissions: typeof Permissions
  }
}
