// The personnel page: who is here, what he may see, and the people of the company.
import '#utils/page/console-gate'
import '#utils/account/read-only-guard'
import { reasonOf } from '#utils/reason'
import { goToTab, startFrame } from '#components/page/frame'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { APP } from '#nhansu/core/rights'
import { loading, NhansuMain } from '#nhansu/page'
import { NhansuPerms } from '#nhansu/permissions'
import { NhansuServices } from '#nhansu/services'
import { NhansuState } from '#nhansu/state'
import { accountChip, logout } from '#profile/account'
import { startPage } from '#profile/start'
import type { Personnel } from '#records/personnel'
import { type CurrentUser, setCurrentUser } from '#utils/current-user'
import { db } from '#utils/db'
import { Permissions } from '#utils/account/permissions'

/** The first load is done: from now on a change of rights reads everything again. */
let booted = false
/**
 * Set before the move begins, so it is tried at most once per page load, even if it fails.
 */
let moved = false

/**
 * Gives the account chip its role label. A plain 'user' or a missing role gives an empty string,
 * and a role without a label is shown by its key.
 */
function duty() {
  // The read-only guard shows auditors as administrators.
  const user: { role?: string; _realRole?: string } = NhansuState.currentUser ?? {}
  // The real role comes first, or an auditor would be labelled as an administrator.
  const role = user._realRole ?? user.role
  return role && role !== 'user' ? (NhansuState.ROLE_LABELS[role] ?? role) : ''
}

startFrame({
  title: '👥 Nhân sự',
  groups: () => [
    { label: 'Nhân sự', tabs: [{ key: 'nhansu', label: 'Nhân sự', fill: true, file: () => import('#nhansu/tab') }] },
  ],
  // A function, because `currentUser` is not yet set when the frame starts.
  user: () => accountChip(duty()),
})

/**
 * Takes the page from a known user to loaded data: the tab is brought up first, then rights and
 * teams are read, then the people. A failure in any awaited step sets the failed state and shows a
 * toast.
 */
async function open(user: CurrentUser) {
  const { uid } = user
  NhansuState.currentUser = user
  void goToTab()
  try {
    if (await NhansuPerms.isSingleSessionEnabled()) NhansuPerms.startSessionListener(uid, NhansuPerms.forceLogout)
    // These three reads do not wait for each other, but position roles are merged only after their
    // own load. All must succeed before `loadAll` starts.
    await Promise.all([
      Permissions.loadPositionBasedRoles(db).then(() => Permissions.mergePositionRolesIntoCache()),
      Permissions.loadRoleDefinitionsFromFirestore(db),
      NhansuServices.loadManagedTeams(uid).then((teams) => (NhansuState.managedTeams = teams)),
    ])
    await NhansuMain.loadAll()
    booted = true
    // Recorded before subscribing: the listeners report once at their start, and that report must
    // compare as unchanged or everything would be read twice.
    known = rights()
    NhansuPerms.subscribeRoleDefs(uid, rightsChanged)
    // Not awaited, so a failed move leaves a warning in the console and the page stays usable.
    movePrivateData().catch((error: unknown) => console.warn('[personnel]', error))
  } catch (error) {
    console.error(error)
    loading.state = 'failed'
    redraw()
    showToast(`Lỗi tải dữ liệu: ${reasonOf(error)}`, 'error')
  }
}

/**
 * The rights at the last load, as text. `open` assigns it although it is declared further down,
 * which works because `startPage` is called at the end of the file.
 */
let known = ''
/**
 * Turned into text so that two states compare by content; fresh objects would differ on each call.
 */
const rights = () =>
  JSON.stringify([Permissions.isGlobalAdmin(), Permissions.getAppRights(APP), Permissions.getRoleDefinitions(APP)])

/** The listeners also tell what they find at their start. */
async function rightsChanged() {
  if (!booted || rights() === known) return
  // Updated before the first await, so a second signal with the same rights returns at once while
  // the reload is still running.
  known = rights()
  try {
    const { id } = NhansuState.currentUser!
    await Permissions.loadRights() // his role may mean something else by now
    const record = await NhansuServices.loadCurrentUser(id)
    // If no record comes back, the user already held is kept.
    if (record) NhansuState.currentUser = setCurrentUser(id, record)
    await NhansuMain.refresh()
  } catch (error) {
    console.error('[personnel]', error)
  }
}

/** Identity cards and bank accounts that older records show to everybody. */
async function movePrivateData() {
  if (moved || NhansuState.currentUser?.role !== 'admin') return
  moved = true
  type Older = Personnel & { id: string; cccd?: string; bankAccount?: object | null }
  // `filter` keeps the same objects, so the deletions below also clear these fields in
  // `allPersonnel`.
  const pending = (NhansuState.allPersonnel as Older[]).filter(({ cccd, bankAccount }) => cccd || bankAccount)
  if (!pending.length) return
  const { migrated } = await NhansuServices.migratePersonnelPrivate(pending)
  // If nothing was moved, the fields stay on the loaded people.
  if (!migrated) return
  console.info(`[personnel] private data of ${migrated} people moved`)
  for (const person of pending) {
    delete person.cccd
    delete person.bankAccount
  }
}

/**
 * `alert` blocks until it is dismissed, so the message is read before the sign-out begins.
 */
async function refuse() {
  alert('Không tìm thấy thông tin nhân sự — liên hệ admin')
  await logout()
}

startPage({ open, onlyStaff: refuse })
