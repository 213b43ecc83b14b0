// Top bar, the six tabs at the thumb, and their cards.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { topBar } from '#components/page/frame'
import { tabsInAddress } from '#components/page/place'
import { drawNow, redraw, show } from '#components/screens'
import * as page from '#diemdanh/page'
import { showMyPermissions } from '#diemdanh/my-permissions'
import { nameOfPerson } from '#records/personnel'
import { showDay, timeNow, today, weekday } from '#utils/dates'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { safeUrl } from '#utils/html'
import { onNewDay } from '#utils/page/present'
import { settings } from '#utils/settings'

/**
 * The order is that of the buttons at the thumb. The last entry is the id of the element that
 * holds the cards of the tab.
 */
const tabs: readonly [key: page.TabKey, icon: string, label: string, box: string][] = [
  ['checkin', '📷', 'Điểm danh', 'tabCheckin'],
  ['patrol', '🔍', 'Kiểm tra', 'tabPatrol'],
  ['enrollment', '🙂', 'Khuôn mặt', 'tabEnrollment'],
  ['review', '✅', 'Duyệt', 'tabReview'],
  ['report', '📊', 'Báo cáo', 'tabReport'],
  ['gpsTracking', '📍', 'GPS', 'tabGpsTracking'],
]

let current: page.TabKey = 'checkin'
/** Until the page is ready the address says what will be opened. */
let isOpened = false
export const currentTab = () => current
/**
 * Holds '1' or '0' on the device. No entry at all means that the rights were never known here, and
 * then the row of tabs stays invisible until they are.
 */
const REVIEWS = 'diemdanh_reviews'
/** Fixed at the start: changed rights show at the next one. Until they are known, as last time: the tabs at the thumb stay where they are. */
const rights = { reviews: deviceText(REVIEWS) === '1', known: deviceText(REVIEWS) !== null }
/**
 * Only review and report depend on the right. The row of tabs and `openTab` both go by this list,
 * so a tab that is not shown cannot be opened either.
 */
const offered = () => tabs.filter(([key]) => rights.reviews || (key !== 'review' && key !== 'report'))

/**
 * Has to run once the rights are known: it makes the tabs visible and stores the answer that the
 * next start begins with. `Number` turns true into 1, which is read back as '1'.
 */
export function applyTabPermissions() {
  Object.assign(rights, { reviews: page.seesReviews(), known: true })
  keepOnDevice(REVIEWS, Number(rights.reviews))
  redraw()
}

/** False for a tab that this person does not have. */
export function openTab(key: page.TabKey) {
  // Checked before anything changes, so a refusal leaves the present tab as it is. Keys from the
  // address also arrive here, where the cast to a tab key proves nothing; an unknown one is
  // refused in the same way.
  if (!offered().some(([one]) => one === key)) return false
  current = key
  isOpened = true
  scrollTo(0, 0)
  // Drawn at once and not at the next redraw: whatever `tabOpened` starts finds its tab already
  // visible.
  drawNow()
  page.tabOpened(key)
  return true
}
// Before the first tab is opened there is nothing to refresh, and `current` is merely its starting
// value.
onNewDay(() => isOpened && page.tabOpened(current)) // its figures are those of the day

/**
 * Without a record the card says that it is loading and shows dots for the picture. With a record
 * but no name, the name is 'User' and the picture the letter U. As the fallback is never empty,
 * taking its first letter cannot fail.
 */
function userCard() {
  const user = page.myRecord()
  const name = nameOfPerson(user) || 'User'
  const { position, department, concurrent } = page.headerNames
  return html`<button type="button" class="k-user" id="userAvatarHeader" title="Tài khoản" aria-haspopup="menu">
    ${
      user?.photoUrl
        ? html`<img class="k-avatar" src=${safeUrl(user.photoUrl)} alt="" />`
        : html`<span class="k-avatar" aria-hidden="true">${user ? name[0]!.toUpperCase() : '...'}</span>`
    }
    <span class="d-none d-lg-block">
      <span id="currentUserName">${user ? name : 'Đang tải...'}</span>
      <small
        ><span id="userPositionHeader">${position || '--'}</span> ·
        <span id="userDepartmentHeader">${department || '--'}</span></small
      >
      <small id="userConcurrentHeader" ?hidden=${!concurrent.length}>KN: ${concurrent.join(', ')}</small>
    </span>
  </button>`
}

/** Below this order they are badges: on a phone they stand one above the other. */
const FIRST_BUTTON = 30
/**
 * The lower bound belongs to the range, the upper one does not, so no tool is drawn twice: order
 * 29 is among the badges, order 30 among the buttons. The tools themselves come from the list of
 * the same name in `page`.
 */
const headerTools = (from: number, to: number) =>
  page.headerTools.flatMap(({ order, view }) => (order >= from && order < to ? [view()] : []))

const tools = () =>
  html`<span class="d-flex align-items-center gap-2 ms-auto">
    <span class="d-grid d-md-flex gap-1 gap-md-2">${headerTools(0, FIRST_BUTTON)}</span>
    ${headerTools(FIRST_BUTTON, Infinity)}
    ${
      page.myRecord()
        ? button('🔐', showMyPermissions, {
            look: 'btn btn-sm d-none d-md-inline-flex',
            id: 'btnMyPerms',
            title: 'Xem quyền của tôi',
          })
        : nothing
    }
    ${userCard()}
  </span>`

const clockText = () => `${weekday(today())}, ${showDay(today())} ${timeNow()}`
/** The clock alone is written anew every second, not the page. */
export function updateDateTime() {
  const clock = document.getElementById('currentDateTime')
  // Compares the text on the page with the present one, so a call that would change nothing causes
  // no redraw. Before the first draw there is no clock and nothing happens.
  if (clock && clock.textContent !== clockText()) redraw()
}

/**
 * All tabs stay in the document and only `hidden` changes, so a tab keeps its contents while
 * another is in front. The sections are left empty here and carry just their ids; keyed by id,
 * each stays the same element when cards are added around it. The row of tabs is hidden by
 * `visibility`, which keeps its space, so the page does not jump when it appears. A tap cancels
 * the jump of the link and goes through `openTab`.
 */
const view = () =>
  html`${topBar({
      title: 'Điểm Danh & Kiểm Soát',
      subtitle: html`<span id="currentDateTime" class="d-none d-sm-inline">${clockText()}</span>`,
      user: tools(),
    })}
    ${tabs.map(
      ([key, , , box]) =>
        html`<main
          id=${box}
          class=${key === current ? 'k-main flex-fill w-100 align-content-start active' : 'k-main flex-fill w-100 align-content-start'}
          ?hidden=${key !== current}
        >
          ${repeat(
            page.cardsOf(key),
            ({ id }) => id,
            ({ id }) => html`<section id=${id}></section>`,
          )}
        </main>`,
    )}
    <nav class="k-nav" aria-label="Chức năng" style=${rights.known ? '' : 'visibility:hidden'}>
      ${repeat(
        offered(),
        ([key]) => key, // a tap that has begun on one tab does not end on another
        ([key, icon, label]) =>
          html`<a
            class=${key === current ? 'tab-btn active' : 'tab-btn'}
            href="#${key}"
            data-tab=${key}
            aria-current=${key === current ? 'page' : nothing}
            @click=${(event: Event) => {
              event.preventDefault()
              openTab(key)
            }}
            ><span class="k-icon" aria-hidden="true">${icon}</span>${label}</a
          >`,
      )}
    </nav>
    ${page.loadingOverlay()}`

export function startFrame() {
  // Until a tab has been opened, `front` answers undefined and not 'checkin', so the starting
  // value is not taken for a choice and the address keeps its say.
  tabsInAddress({
    front: () => (isOpened ? current : undefined),
    open: (key) => openTab(key as page.TabKey),
    hash: true,
  })
  document.title += ` - ${settings.brandName}`
  show('page', view)
}
