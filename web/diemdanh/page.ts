// What all parts of the attendance page share: who is here, where, the cards of its tabs, and short helpers. A subject
// brings its cards with `addCard`; the page's frame draws them.
import { html } from 'lit-html'
import { forget, showLater } from '#components/page/drawing'
import { redraw, show, type View } from '#components/screens'
import { showToast } from '#components/toast'
import { scopeOf } from '#nhansu/core/rights'
import type { CurrentUser } from '#utils/current-user'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import type { MessageType } from '#utils/notify'
import { where } from '#utils/db'
import { Permissions } from '#utils/account/permissions'
import type { Right } from '#utils/account/rights'
import { GPS_SETTINGS } from './constants'
import {
  administersAttendance,
  guards,
  type Known,
  leads,
  managesAttendance,
  reviews,
  seesEverybody,
} from './core/roles'
import type {} from './native'

export const APP = 'diemdanh'

// ---- who is here

/** The person's record with the names of department and position. */
export interface AttendanceUser extends CurrentUser {
  departmentName?: string
  positionName?: string
  displayName?: string
}
export const myRecord = () => (me.record as AttendanceUser | null | undefined) ?? null

/** For the header. */
export const headerNames = { position: '', department: '', concurrent: [] as string[] }

const isGlobalAdmin = () => Permissions.isGlobalAdmin() || myRecord()?.role === 'admin'
/** The departments that the person's role reaches; none: all of them. */
export const departmentsOfRole = () => {
  const { type, ids } = scopeOf(Permissions.getAppRights(APP))
  return type === 'department' ? ids : []
}
const known = (): Known => ({
  ...myRecord(),
  admin: isGlobalAdmin(),
  roles: Permissions.getAppRoles(APP),
  limited: departmentsOfRole().length > 0,
})
/** Each answers for who is here at that moment: by the record, or by what the server knows besides. */
const asks = (question: (who: Known) => boolean, right?: Right) => () =>
  !!myRecord() && (question(known()) || (!!right && me.sees(right)))

export const isDiemdanhAdmin = asks(administersAttendance, 'attendance')
export const isDiemdanhManager = asks(managesAttendance, 'attendance.all')
export const isSecurityGuard = asks(guards)
/** May approve at once and watch the guards. */
export const isManager = asks(leads, 'attendance.lead:*')
/** Of those who see the check-ins that wait, some only watch. */
export const mayDecide = asks(leads, 'attendance.decide:*')
/** Sees the tabs for review and reports. */
export const seesReviews = asks(reviews, 'attendance.review:*')
/** The people of all units. */
export const seesAllUnits = asks(seesEverybody, 'attendance.all')
/** Heads read the check-ins of their own people: with this condition in each query, and none for who sees all. */
export const ofMyPeople = () => {
  const places = Permissions.placesOf('attendance.review')
  return places ? [where('departmentId', 'in', places.length ? places.slice(0, 30) : ['-'])] : []
}
export const isCompanyAdmin = asks((who) => !!who.admin)
/** The read-only role, which otherwise passes for an administrator. */
export const isAuditor = () =>
  String((myRecord() as { _realRole?: string } | null)?._realRole ?? myRecord()?.role ?? '').toLowerCase() === 'auditor'

// ---- where the device is, as the last fix said

export interface Place {
  latitude: number
  longitude: number
  /** Metres. */
  accuracy: number
}
export const here = { position: null as Place | null }

// ---- the cards of the tabs

export type TabKey = 'checkin' | 'patrol' | 'enrollment' | 'review' | 'report' | 'gpsTracking'
interface Card {
  id: string
  tab: TabKey
  order: number
  view: View
}
const cards: Card[] = []
const opening: [tabs: readonly TabKey[], run: () => unknown][] = []

/** A card of a tab, drawn into the element with this id; lower orders stand above. */
export function addCard(tab: TabKey, order: number, id: string, view: View) {
  cards.push({ tab, order, id, view })
  cards.sort((a, b) => a.order - b.order)
  show(id, view)
  // A phone draws them one after the other: from above, or each would push the others down.
  for (const below of cards.filter((card) => card.order > order)) {
    forget(below.id)
    showLater(below.id, below.view)
  }
}
export const cardsOf = (tab: TabKey) => cards.filter((card) => card.tab === tab)

/** Runs at each opening of one of these tabs. */
export const whenOpened = (tabs: readonly TabKey[], run: () => unknown) => void opening.push([tabs, run])
export function tabOpened(tab: TabKey) {
  for (const [tabs, run] of opening)
    if (tabs.includes(tab))
      Promise.resolve()
        .then(run)
        .catch((error) => console.error(`[${tab}]`, error))
}

/** As a press on the tab does. */
export const goToTab = (tab: TabKey) => document.querySelector<HTMLElement>(`[data-tab=${tab}]`)?.click()

/** Badges and buttons at the right of the top bar. */
export const headerTools: { order: number; view: View }[] = []
export function addToHeader(order: number, view: View) {
  headerTools.push({ order, view })
  headerTools.sort((a, b) => a.order - b.order)
}

// ---- messages

const loading = { text: 'Đang xử lý...', on: false }
/** Covers the page during a long step. */
export function showLoading(text = 'Đang xử lý...') {
  Object.assign(loading, { text, on: true })
  redraw()
}
export function hideLoading() {
  loading.on = false
  redraw()
}
export const loadingOverlay = () =>
  html`<div
    id="loadingOverlay"
    class=${loading.on ? 'show' : ''}
    ?hidden=${!loading.on}
    role="status"
    style="position:fixed;inset:0;z-index:1080;background:rgba(255,255,255,.88)"
  >
    <div class="k-state" style="padding-top:35vh">
      <span class="spinner-border" aria-hidden="true"></span>
      <span id="loadingText">${loading.text}</span>
    </div>
  </div>`

// ---- helpers

/** Fails when the picture cannot be decoded. */
export async function createImageFromBlob(picture: Blob): Promise<HTMLImageElement> {
  const image = new Image()
  const address = URL.createObjectURL(picture)
  try {
    image.src = address
    await image.decode()
    return image
  } finally {
    URL.revokeObjectURL(address)
  }
}

/** "350 m", "1,2 km". */
export const formatDistance = (metres: number) =>
  metres < 1000 ? `${Math.round(metres)} m` : `${(metres / 1000).toFixed(1).replace('.', ',')} km`

publish({ showToast: (message: unknown, type: MessageType = 'info') => showToast(message, type) }, 'instead')
publish({ showLoading, hideLoading, createImageFromBlob, GPS_SETTINGS })
publish({
  isDiemdanhAdmin,
  isDiemdanhManager,
  isSecurityGuard,
  isManager,
  xemTatCaDD: isManager,
  _laAdminToanCuc: isCompanyAdmin,
  _laGiamSat: isAuditor,
})
