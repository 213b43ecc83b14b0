// The office-supplies page: who is here, what they may do, and the tabs that follow from it.
import '#utils/page/console-gate'
import '#utils/account/read-only-guard'
import { html, nothing } from 'lit-html'
import { openDialog } from '#components/dialog'
import { goToTab, openLinked, startFrame } from '#components/page/frame'
import { lbOpen } from '#components/pictures/lightbox'
import { redraw } from '#components/screens'
import '#components/toast'
import { accountChip, logout } from '#profile/account'
import { startPage } from '#profile/start'
import type { CurrentUser } from '#utils/current-user'
import { dayOf, showDay, showDayTime } from '#utils/dates'
import { safeUrl } from '#utils/html'
import { whenIdle } from '#utils/page/idle'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { slots, type SupplyUser, userPermissions } from '#vpp/page'
import { learnDuties, loadPersonnelData } from '#vpp/people'
import { tabs } from './tabs'

/** What runs from the sign-in on: the bell, push messages, given names. */
const background = import.meta.glob(['./background/*.ts', '!**/*.test.ts'])

/** Hidden tabs that were asked for by name. */
const asked = new Set<string>()
/**
 * The filter runs at each call, so a hidden tab such as `approve` joins the bar as soon as its key
 * is in `asked`.
 */
const groups = () => [{ label: 'Văn phòng phẩm', tabs: tabs.filter(({ key, hidden }) => !hidden || asked.has(key)) }]

/** `part`: one of the tab's screens, as `showTab('warehouse', 'purchaseList')`. */
export function showTab(key: string, part?: string) {
  // The key goes in before `goToTab`, so that `groups` already lists a hidden tab when the frame
  // looks for it. Nothing takes it out again: the tab stays listed until the page is reloaded.
  asked.add(key)
  return goToTab(key, part)
}

/**
 * Drops empty names and keeps the first of equal ones: `['A', '', 'A', 'B']` gives `A | B`. With
 * no name left the result is an empty string, on which `duties` relies for its fallback.
 */
const distinct = (all: string[]) => [...new Set(all.filter(Boolean))].join(' | ')

/** Positions and departments of the person, under the title. */
function duties() {
  const user = me.record as SupplyUser | undefined
  if (!user) return nothing
  // Positions are not merged as departments are: each one is shown, and those that are not primary
  // carry `(KN)`.
  const positions = user.allPositions.map((one) => `${one.positionName}${one.isPrimary ? '' : ' (KN)'}`).join(' | ')
  const departments = distinct(user.allPositions.map((one) => one.departmentName)) || user.departmentName
  return [positions, departments].filter(Boolean).join(' · ')
}

/**
 * The `Record` type demands a label for each flag of `userPermissions`, so a new right does not
 * compile until it is named here. The dialog lists rights in this order.
 */
const rightNames: Record<keyof typeof userPermissions, string> = {
  isAdmin: 'Quản trị văn phòng phẩm',
  isApprover: 'Lãnh đạo đơn vị',
  isLDKhoi: 'Lãnh đạo khối',
  isCVP: 'Chánh văn phòng',
  isLD: 'Lãnh đạo',
  isWarehouse: 'Thủ kho: xuất hàng',
  isVanthu: 'Văn thư: đợt đăng ký, sản phẩm, văn bản',
  canViewReport: 'Xem báo cáo',
  canExportReport: 'Xuất báo cáo',
}

function showMyRights() {
  const held = Object.entries(rightNames).filter(([flag]) => userPermissions[flag as keyof typeof userPermissions])
  openDialog({
    title: '🔑 Quyền của tôi',
    body: () =>
      html`<ul class="m-0">
        <li>Đăng ký và nhận văn phòng phẩm</li>
        ${held.map(([, name]) => html`<li>${name}</li>`)}
      </ul>`,
  })
}

/**
 * `slots.topBar` is read at each drawing. The bell is pushed there by a background module after
 * the frame has started, and appears with that module's `redraw`.
 */
const tools = () =>
  html`${slots.topBar.map((view) => view())}
    <button type="button" class="btn btn-sm" id="btnMyPerms" title="Quyền của tôi" @click=${showMyRights}>🔑</button>
    ${accountChip()}`

async function open(user: CurrentUser) {
  // Nothing below starts until this has settled; if it rejects, there is no frame and no
  // background work.
  await learnDuties(user)
  startFrame({
    title: '📎 Văn phòng phẩm',
    subtitle: duties,
    groups,
    // Only the first letter changes: `cvpReview` gives `tabContentCvpReview`. The key must not be
    // empty, since `key[0]` would then be undefined and the call would throw.
    box: (key) => `tabContent${key[0]!.toUpperCase()}${key.slice(1)}`,
    user: tools,
  })
  // The modules load side by side and are not awaited. One that fails is logged with its path and
  // holds up neither the others nor the linked tab.
  for (const [path, load] of Object.entries(background)) load().catch((error) => console.error(`[${path}]`, error))
  void whenIdle(5000).then(loadPersonnelData)
  await openLinked()
  redraw()
}

/**
 * An empty address skips `safeUrl` and reaches `lbOpen` as it is.
 */
const viewProductImage = (address: string, name: string) => lbOpen(address && safeUrl(address), name)

publish({ showTab, viewProductImage, logout, formatDate: showDay, formatDateTime: showDayTime, formatDateInput: dayOf })
publish({
  switchWarehouseTab: (part: string) => showTab('warehouse', part),
  switchReportTab: (part: string) => showTab('reports', part),
})
startPage({ open, onlyStaff: true })
