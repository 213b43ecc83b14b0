// The attendance page: who is here, also without a network, and then everything else in a fixed order. Subjects are
// brought by the files in `background/`.
import '#utils/page/console-gate'
import '#utils/page/console-filter'
import '#utils/account/read-only-guard'
import type { User } from 'firebase/auth'
import { ask } from '#components/dialog'
import { drawNow, redraw } from '#components/screens'
import { showOfflineIndicator, watchNetwork } from '#diemdanh/network'
import * as page from '#diemdanh/page'
import { startPage } from '#profile/start'
import { UserProfile } from '#profile/user-profile'
import type { CatalogName } from '#records/catalogs'
import {
  DEPARTMENTS,
  POSITIONS,
  nameOfDepartment,
  nameOfPosition,
  type Department,
  type Position,
} from '#records/departments'
import { EMPLOYEE_POSITIONS, type EmployeePosition, type Personnel, nameOfPerson } from '#records/personnel'
import { auth } from '#utils/server/backend'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { readWhole } from '#utils/lists/whole-collection'
import type { CurrentUser } from '#utils/current-user'
import { collection, db } from '#utils/db'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { deviceUser } from '#utils/account/identity'
import { modules, publish } from '#utils/modules'
import { watchOtherDevices } from '#utils/account/one-device'
import { Permissions } from '#utils/account/permissions'
import { settings } from '#utils/settings'
import { breathe } from '#utils/page/slices'
import { signOutHere } from '#utils/account/sign-out'
import { applyTabPermissions, currentTab, openTab, startFrame, updateDateTime } from './frame'

const subjects = import.meta.glob(['./background/*.ts', '!**/*.test.ts'])
const COPY = 'diemdanh_user'

/** The person as the device knows him, for a start without a network. Nobody gets the copy of somebody else. */
function loadCachedUser(uid: string): Partial<page.AttendanceUser> | null {
  const own = deviceValue<Partial<page.AttendanceUser> | null>(COPY)
  if (own && typeof own === 'object' && own.uid === uid) return own
  const portal = deviceUser()
  if (!portal || (portal.id || portal.uid) !== uid) return null
  const { email, username, role = 'user', department = '', phone = '' } = portal
  const address = email || (username ? `${username}@${settings.mailDomain}` : '')
  return { uid, email: address, name: nameOfPerson(portal) || 'User', role, department, phone }
}

const nameIn = async (catalog: CatalogName, id: string | undefined) => {
  if (!id) return ''
  const rows = await CatalogCache.list<Department & Position & { id: string }>(db, catalog).catch(() => [])
  const row = rows.find((one) => one.id === id)
  return nameOfDepartment(row) || nameOfPosition(row)
}

/** Positions beside the main one; older ones stand in the person's own record. Nobody waits for them. */
async function nameConcurrent(uid: string, older: readonly EmployeePosition[]) {
  const whose = { any: [['userId', '==', uid] as const, ['personnelId', '==', uid] as const] }
  const held = await readWhole(collection(db, EMPLOYEE_POSITIONS), whose).catch(() => [])
  const all: EmployeePosition[] = [...older, ...held.map(({ data }) => data)]
  const names = all.flatMap(({ isPrimary, positionName }) => (isPrimary || !positionName ? [] : positionName))
  page.headerNames.concurrent = [...new Set(names)]
  redraw()
}

/** The record with the names that it refers to. */
async function withNames(uid: string, record: Personnel, email: string | null) {
  const { assignments = [] } = record
  const primary = assignments.find(({ isPrimary }) => isPrimary)
  const last = loadCachedUser(uid)
  const same = last?.department === record.department && last?.position === record.position
  /** Over a weak network the catalogs take seconds: then the name of the last start serves, if he still works there. */
  const soon = (name: Promise<string>, kept: string | undefined) =>
    same && kept ? Promise.race([name, new Promise<string>((done) => setTimeout(() => done(kept), 1000))]) : name
  const [departmentName, positionName] = await Promise.all([
    primary?.departmentName || soon(nameIn(DEPARTMENTS, record.department), last?.departmentName),
    primary?.positionName || soon(nameIn(POSITIONS, record.position), last?.positionName),
  ])
  const name = nameOfPerson({ email: email ?? '', ...record })
  void nameConcurrent(uid, assignments)
  return { ...record, uid, name, departmentName, positionName, role: record.role || ('user' as const) }
}

let files: Promise<unknown>
const meanwhile = () =>
  (files = Promise.all(
    Object.entries(subjects).map(([file, bring]) => bring().catch((error) => console.error(`[${file}]`, error))),
  ))

let isCopy = false
function kept(uid: string) {
  isCopy = true
  showOfflineIndicator()
  return loadCachedUser(uid) as Personnel | null
}

async function open(user: CurrentUser, { email }: User) {
  const { uid } = user
  if (!isCopy) {
    Object.assign(user, await withNames(uid, user, email))
    keepOnDevice(COPY, user)
    void Permissions.loadRoleDefinitionsFromFirestore(db, page.APP).catch(console.warn)
  }
  const { departmentName = '', positionName = '' } = page.myRecord()!
  Object.assign(page.headerNames, { department: departmentName, position: positionName })
  updateHeaderUserInfo()
  void startSessionListener(uid)
  await files
  await initializeApp()
}

/** The account menu opens at the avatar. */
let isMounted = false
function updateHeaderUserInfo() {
  drawNow()
  if (isMounted || !page.myRecord()?.id) return
  UserProfile.init({ db, auth, getCurrentUser: page.myRecord, onUpdated: updateHeaderUserInfo, onLogout: logout })
  UserProfile.attachToTrigger('#userAvatarHeader')
  isMounted = true
}

export async function startSessionListener(uid: string) {
  if (uid) watchOtherDevices(uid)
}

export async function logout(sure = false) {
  if (!sure && !(await ask({ title: 'Đăng xuất', text: 'Bạn có chắc muốn đăng xuất?', yes: 'Đăng xuất' }))) return
  if (modules.NativeGps?.isNativeApp()) await modules.NativeGps.stopShift('Đăng xuất khỏi app').catch(console.warn)
  await signOutHere()
  location.assign('/')
}

/** Starts one of the subjects, by the name of its entry point. A failure stops nothing else. */
async function start<Name extends string>(name: Name, file: Promise<Record<Name, () => unknown>>) {
  try {
    await (await file)[name]()
  } catch (error) {
    console.error(`[${name}]`, error)
  }
}

export async function initializeApp() {
  setInterval(updateDateTime, 1000)
  applyTabPermissions()
  void start('loadTeams', import('#diemdanh/checkin/team')) // before the models, which are large
  void start('initGPS', import('#diemdanh/place/position'))
  void start('checkMyFace', import('#diemdanh/checkin/own-face'))
  if (page.isSecurityGuard()) void start('initSecurityGuardGps', import('#diemdanh/guard/sharing'))
  await start('initOfflineDB', import('#diemdanh/offline/store')) // without it a manager at a desk can still review and watch
  void start('initFaceModels', import('#diemdanh/faces/models'))
  void start('initNotifications', import('#diemdanh/notices/notices'))
  watchNetwork()
  void start('loadLocalFaces', import('#diemdanh/faces/device-list'))
  void start('initFaceRoster', import('#diemdanh/enrolment/roster'))
  void start('loadReviewQueue', import('#diemdanh/review/review'))
  void start('loadReportData', import('#diemdanh/report/report'))
  const asked = location.hash.slice(1) || (new URLSearchParams(location.search).has('baocao') ? 'gpsTracking' : '')
  const pressed = currentTab() !== 'checkin' // meanwhile
  if (pressed || !asked || !openTab(asked as page.TabKey)) openTab(currentTab())
  redraw()
}

publish({ initializeApp, updateHeaderUserInfo, loadCachedUser, startSessionListener, logout })

await breathe() // a weak phone has just taken the page's code in
startFrame()
startPage({ meanwhile, open, kept, field: true })
