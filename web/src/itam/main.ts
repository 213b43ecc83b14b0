// The IT console: who is here and what he may do, then the company's computers as their agents report them.
import '#utils/console-gate'
import '#utils/read-only-guard'
import type { User } from 'firebase/auth'
import { html } from 'lit-html'
import { topBar } from '#components/frame'
import { empty, show } from '#components/screens'
import { applyItamPerms, itamCan } from '#itam/access'
import { APP } from '#itam/core/rights'
import { deviceTable, fillDeptFilter } from '#itam/devices/list'
import { loadOrg, loadVolume, page, subscribeDevices } from '#itam/page'
import { accountChip, logout, mountProfile } from '#profile/account'
import { IT_CONFIG, type ItAccess } from '#records/it-assets'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { type CurrentUser, setCurrentUser } from '#utils/current-user'
import { db, doc, getDoc } from '#utils/db'
import { deviceValue } from '#utils/device-store'
import { publish } from '#utils/modules'
import { watchOtherDevices } from '#utils/one-device'
import { Permissions } from '#utils/permissions'
import { getDocSoon } from '#utils/read-soon'
import { whenSignedIn } from '#utils/signed-in'
import { loadCfgState, toolbar } from './toolbar'

const gate = () =>
  html`<main id="gate">
    ${empty(
      'Bạn chưa được xem thiết bị CNTT.',
      html`<span>Quản trị viên thêm người xem trong phần Cấu hình của trang này.</span>
        <span><a href="">↻ Thử lại</a> · <a href="/">← Trang chủ</a></span>`,
      '🔒',
    )}
  </main>`

const view = () =>
  html`${topBar({ title: '💻 Thiết bị CNTT', user: accountChip() })}
  ${
    page.state === 'refused'
      ? gate()
      : html`<main id="appWrap" class="k-main">
          ${toolbar()}
          <section id="execPanel" class="d-grid gap-2" ?hidden=${page.panel !== 'exec'}></section>
          <section id="linuxPanel" ?hidden=${page.panel !== 'linux'}></section>
          ${deviceTable()}
        </main>`
  }`

/** A copy of the person's record that another page left here, and else the record itself. */
async function recordOf(uid: string): Promise<Personnel> {
  const kept = deviceValue<CurrentUser>('currentUser')
  if (kept?.role && (kept.uid ?? kept.id) === uid) return kept
  try {
    return ((await getDocSoon(doc(db, PERSONNEL, uid))).data() as Personnel | undefined) ?? {}
  } catch {
    return {}
  }
}

function takeIn(uid: string, record: Personnel) {
  const user = setCurrentUser(uid, record)
  publish({ IS_ADMIN: String(user.role ?? '').toLowerCase() === 'admin' })
  return user
}

/** Rights change while a page is away: the copy on the device may be older. */
async function refreshRights(user: CurrentUser) {
  try {
    const { role, appRolesCache } = ((await getDoc(doc(db, PERSONNEL, user.uid))).data() ?? {}) as Personnel
    const rights = appRolesCache ?? user.appRolesCache ?? {}
    return takeIn(user.uid, { ...user, appRolesCache: rights, ...(role && { role }) })
  } catch (error) {
    console.error('[ITAM] refresh appRolesCache:', (error as Error).message)
    return user
  }
}

async function loadPermissions(user: CurrentUser) {
  try {
    Permissions.initFromUserData(user)
    await Promise.all([
      Permissions.loadPositionBasedRoles(db).then(() => Permissions.mergePositionRolesIntoCache()),
      Permissions.loadRoleDefinitionsFromFirestore(db, APP),
    ])
  } catch (error) {
    console.error('[ITAM] Permissions:', (error as Error).message)
  }
}

async function readSwitch() {
  const access = await getDoc(doc(db, IT_CONFIG, 'access')).then(
    (snapshot) => snapshot.data() as ItAccess | undefined,
    () => undefined,
  )
  publish({ ITAM_ACCESS_CONTROL: access?.enabled === true })
}

async function signedIn({ uid, email }: User) {
  const user = takeIn(uid, { email: email ?? '', ...(await recordOf(uid)) })
  show('page', view)
  mountProfile()
  watchOtherDevices(uid)
  await Promise.all([refreshRights(user).then(loadPermissions), readSwitch()])
  applyItamPerms()
  subscribeDevices(fillDeptFilter)
  await Promise.all([loadOrg(), itamCan('settings:manage') ? loadCfgState() : loadVolume()])
}

publish({ logout })
whenSignedIn(signedIn)
