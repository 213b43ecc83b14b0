// The IT console: who is here and what he may do, then the company's computers as their agents report them.
import '#utils/page/console-gate'
import '#utils/account/read-only-guard'
import { html } from 'lit-html'
import { topBar } from '#components/page/frame'
import { empty, redraw, show, skeleton } from '#components/screens'
import { applyItamPerms, itamCan } from '#itam/access'
import { deviceTable, fillDeptFilter } from '#itam/devices/list'
import { loadOrg, loadVolume, page, subscribeDevices } from '#itam/page'
import { accountChip, logout } from '#profile/account'
import { startPage } from '#profile/start'
import { IT_CONFIG, type ItAccess } from '#records/it-assets'
import type { CurrentUser } from '#utils/current-user'
import { db, doc, getDoc } from '#utils/db'
import { whenOthersRest } from '#utils/page/idle'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { loadCfgState, toolbar } from './toolbar'

/**
 * Takes the place of toolbar, panels and list while `page.state` is `refused`. The link with the
 * empty address loads the same page again.
 */
const gate = () =>
  html`<main id="gate">
    ${empty(
      'Bạn chưa được xem thiết bị CNTT.',
      html`<span>Quản trị viên thêm người xem trong phần Cấu hình của trang này.</span>
        <span><a href="">↻ Thử lại</a> · <a href="/">← Trang chủ</a></span>`,
      '🔒',
    )}
  </main>`

/** Before, nobody knows how many buttons stand above the list: it would move away from under the finger. */
let knowsRights = false

/**
 * Reads `page` and `knowsRights` at each drawing. Both panels stay in the page and are only
 * hidden, so their elements can be found by id before they are opened.
 */
const view = () =>
  html`${topBar({ title: '💻 Thiết bị CNTT', user: accountChip() })}
  ${
    page.state === 'refused'
      ? gate()
      : html`<main id="appWrap" class="k-main">
          ${toolbar()}
          <section id="execPanel" class="d-grid gap-2" ?hidden=${page.panel !== 'exec'}></section>
          <section id="linuxPanel" ?hidden=${page.panel !== 'linux'}></section>
          ${knowsRights ? deviceTable() : html`<div class="card">${skeleton()}</div>`}
        </main>`
  }`

async function readSwitch() {
  const access = await getDoc(doc(db, IT_CONFIG, 'access')).then(
    (snapshot) => snapshot.data() as ItAccess | undefined,
    () => undefined,
  )
  publish({ ITAM_ACCESS_CONTROL: access?.enabled === true })
}

/**
 * Shows the page with a skeleton first, then settles the rights, and only then draws the table and
 * subscribes to the devices.
 */
async function open({ role }: CurrentUser) {
  // Compared in lower case, so `Admin` counts too; a missing role becomes an empty string and
  // gives false.
  publish({ IS_ADMIN: String(role ?? '').toLowerCase() === 'admin' })
  show('page', view)
  // Awaited, so that the switch is published before the rights are applied.
  await readSwitch()
  applyItamPerms()
  knowsRights = true
  // `knowsRights` is a plain variable, and setting it draws nothing; this call replaces the
  // skeleton with the table.
  redraw()
  subscribeDevices(fillDeptFilter)
  // Whoever may manage the settings gets `loadCfgState`, which brings the settings module with it;
  // the others get `loadVolume`.
  await Promise.all([loadOrg(), itamCan('settings:manage') ? loadCfgState() : loadVolume()])
  void whenOthersRest()
    .then(() => import('./background/rules')) // nothing on the page needs them
    .catch((error) => console.error('[ITAM]', error))
}

// Rights that change while the page is open are applied again without a reload.
onChanged('rights', applyItamPerms)

publish({ logout })
startPage({ open })
