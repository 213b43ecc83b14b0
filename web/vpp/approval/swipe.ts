// Waiting orders as cards: dragged far enough to the right an order is approved, to the left refused.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { askReason } from '#components/dialog'
import type { SupplyOrder } from '#records/supplies'
import { showDay } from '#utils/dates'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { levels, type LevelKey } from '#vpp/core/approval-levels'
import { countOf } from '#vpp/core/lines'
import { viewOrder } from '#vpp/orders/order-view'
import { codeOf } from '#vpp/orders/steps'
import { compareWithPrevious } from './compare'
import { approval, decideTogether, entry, refusal, tell } from './decide'

/** Pixels. */
export const swipeState = { startX: 0, currentX: 0, startY: 0, isDragging: false, threshold: 100 }
/** A finger that goes farther up or down than this, and than aside, scrolls the list. */
const SCROLL_PX = 10
/**
 * Compared strictly, as is the threshold for approving: at exactly 100 pixels to either side
 * nothing is decided.
 */
const REFUSED_PX = -100
/**
 * Limits only how far the card follows the finger; the decision uses the full distance.
 */
const MAX_PX = 150
/**
 * One length for the card's slide, the wait before the decision and the shrinking of the
 * container, so that each step begins when the one before has ended.
 */
const SLIDE_MS = 300

/**
 * Works for start and move. When the last finger is lifted `touches` is empty, which is why the
 * end of a swipe relies on the `currentX` kept from the last move.
 */
const pointer = (event: TouchEvent | MouseEvent) => ('touches' in event ? event.touches[0]! : event)
/**
 * The event may come from a text or button inside the card, so the card is looked for upwards.
 */
const cardOf = ({ target }: Event) => (target as HTMLElement).closest<HTMLElement>('.swipe-card')

/**
 * The marks lie beside the card in its container, not inside it, so they stay in place while the
 * card slides off them.
 */
function hints(card: HTMLElement, offset: number) {
  const hint = (side: string, shown: boolean) => {
    const mark = card.parentElement?.querySelector<HTMLElement>(`.swipe-actions.${side}`)
    if (mark) mark.style.opacity = shown ? '1' : '0'
  }
  // Shown well before the decision: at -50 the refusal mark is visible, yet letting go there only
  // brings the card back.
  hint('left', offset < -30)
  hint('right', offset > 30)
}

function handleSwipeStart(event: TouchEvent | MouseEvent) {
  const card = cardOf(event)
  if (!card) return
  const { clientX: x, clientY: startY } = pointer(event)
  // `currentX` starts at the same place as `startX`, so a tap without a move has a distance of 0
  // and decides nothing.
  Object.assign(swipeState, { isDragging: true, startX: x, currentX: x, startY })
  card.classList.add('swiping')
  // Removes the transition left by an earlier swipe; with it the card would trail behind the
  // finger.
  card.style.transition = ''
}

function handleSwipeMove(event: TouchEvent | MouseEvent) {
  const card = cardOf(event)
  // The mouse also moves over cards with no button pressed, and those events must not shift them.
  if (!swipeState.isDragging || !card) return
  const { clientX, clientY } = pointer(event)
  swipeState.currentX = clientX
  // Compared with the vertical way next: 30 aside and 40 down is scrolling and cancels the swipe,
  // while 30 aside and 20 down goes on.
  const offset = clientX - swipeState.startX
  // Some browsers go on telling of a finger with which they scroll.
  if (Math.abs(clientY - swipeState.startY) > Math.max(SCROLL_PX, Math.abs(offset))) return handleSwipeCancel(event)
  // Held within the limit on both sides: a distance of 180 moves the card by 150, and -40 by -40.
  card.style.transform = `translateX(${Math.max(-MAX_PX, Math.min(MAX_PX, offset))}px)`
  hints(card, offset)
  // Keeps the browser from scrolling or selecting text during a swipe. The first 10 pixels are
  // left alone, and an event that cannot be cancelled is skipped.
  if (Math.abs(offset) > 10 && event.cancelable) event.preventDefault()
}

/**
 * The common end for finger, mouse and cancelled swipes. The caller gives the two decisions, and
 * at most one of them runs.
 */
export function handleSwipeEnd(
  card: HTMLElement,
  orderId: string,
  approve: (id: string) => unknown,
  refuse: (id: string) => unknown,
) {
  // After the mouse button is released the pointer also leaves the card at some time; the flag,
  // cleared below, keeps that second event from deciding again.
  if (!swipeState.isDragging) return
  // Must be read before the next line sets both positions back to 0.
  const offset = swipeState.currentX - swipeState.startX
  Object.assign(swipeState, { isDragging: false, startX: 0, currentX: 0 })
  card.classList.remove('swiping')
  card.style.transition = `transform ${SLIDE_MS}ms`
  hints(card, 0)
  // With the threshold at 100, a distance of 101 approves, -101 refuses, and 100, -100 or 0 gives
  // undefined.
  const decided = offset > swipeState.threshold ? approve : offset < REFUSED_PX ? refuse : undefined
  // The percentage refers to the card's own width, so it slides out fully on a screen of whatever
  // size; an empty value lets it glide back.
  card.style.transform = decided ? `translateX(${offset > 0 ? 100 : -100}%)` : ''
  // Waits for the slide to end, so that a question or message does not appear over a moving card.
  if (decided) setTimeout(() => void decided(orderId), SLIDE_MS)
}

/** The browser has taken the finger for its own scrolling: nothing is decided. */
function handleSwipeCancel(event: Event) {
  const card = cardOf(event)
  // Makes the distance 0, so handleSwipeEnd only tidies up and brings the card back; the empty id
  // and functions passed below are not used.
  swipeState.currentX = swipeState.startX
  if (card)
    handleSwipeEnd(
      card,
      '',
      () => {},
      () => {},
    )
}

/**
 * The id must match the one that renderSwipeApprovalCard puts on the container.
 */
const containerOf = (id: string) => document.getElementById(`swipe-${id}`)
/**
 * Undoes the slide when a decision was not made or not saved. The transition set at the end of the
 * swipe is still on the card, so it glides back.
 */
function comeBack(id: string) {
  const card = containerOf(id)?.querySelector<HTMLElement>('.swipe-card')
  if (card) card.style.transform = ''
}

/** The decided order leaves the list softly. */
function leave(id: string) {
  const container = containerOf(id)
  if (container) {
    // The height is measured first because a transition of `max-height` needs a definite value to
    // start from.
    const { height } = container.getBoundingClientRect()
    container.style.cssText = `max-height:${height}px;overflow:hidden;transition:all ${SLIDE_MS}ms`
    const gone = { opacity: '0', maxHeight: '0', margin: '0', padding: '0' }
    // Set one frame later, so that the browser has the starting height before the end values
    // arrive; set together, they would leave nothing to animate.
    requestAnimationFrame(() => Object.assign(container.style, gone))
  }
  // Resolves after the same time even if the container is gone, so the caller's reload still
  // follows.
  return new Promise<void>((done) => setTimeout(done, SLIDE_MS))
}

/** Neither the history nor a notice tells it. */
export async function swipeApproveOrder(id: string, role: LevelKey, reload = () => {}) {
  const level = levels[role]
  const write = { level, to: level.approved, fields: entry(role, approval('Duyệt nhanh (swipe)')) }
  // No `reload` is passed to `tell`: the list is read again only after the card has left,
  // otherwise the redraw would cut the movement short.
  const done = await tell(decideTogether([id], write), {
    done: () => '✅ Đã duyệt đơn',
    failed: 'Lỗi duyệt đơn',
  })
  if (done) await leave(id)
  else comeBack(id)
  // Also after a failure, so the cards again show what is stored.
  reload()
}

async function swipeRejectOrder(id: string, role: LevelKey, reload = () => {}) {
  const level = levels[role]
  const reason = await askReason('Từ chối đơn này?', { label: 'Lý do từ chối', yes: 'Từ chối đơn', danger: true })
  // Nothing was written, so the card only returns and the list is not read again.
  if (!reason) return comeBack(id)
  // Unlike the approval by swipe, a refusal enters the reason in the history and the notice as
  // well.
  const write = {
    level,
    to: level.refused,
    fields: entry(role, refusal(reason)),
    history: { action: 'rejected', notes: reason },
    notice: { action: 'rejected', notes: reason } as const,
  }
  const done = await tell(decideTogether([id], write), {
    done: () => 'Đã từ chối đơn',
    failed: 'Lỗi từ chối đơn',
  })
  if (done) await leave(id)
  else comeBack(id)
  reload()
}

function renderSwipeApprovalCard(order: SupplyOrder, role: LevelKey, reload = () => {}) {
  const { id, requesterName, department, createdAt, items } = order
  // Finds the card from the event and ties this order's id and role to the two decisions, which
  // handleSwipeEnd knows only as functions.
  const end = (event: Event) => {
    const card = cardOf(event)
    if (!card) return
    handleSwipeEnd(
      card,
      id,
      () => swipeApproveOrder(id, role, reload),
      () => swipeRejectOrder(id, role, reload),
    )
  }
  // Without the right to write no swipe listeners are bound, and the card is only for reading. The
  // move listener must not be passive, because a passive one cannot call preventDefault with
  // effect; the start listener never does so.
  const touch = me.writes
    ? {
        start: { handleEvent: handleSwipeStart, passive: true },
        move: { handleEvent: handleSwipeMove, passive: false },
      }
    : undefined
  // The mark for a swipe to the left sits at the right edge, since that is the side the card
  // uncovers.
  const mark = (side: string, sign: string) =>
    html`<span
      class="swipe-actions ${side} position-absolute top-50 translate-middle-y fs-2 ${side === 'left' ? 'end-0 me-3' : 'start-0 ms-3'}"
      style="opacity:0"
      aria-hidden="true"
      >${sign}</span
    >`
  const button = (label: string, press: () => unknown) =>
    html`<button
      type="button"
      class="btn btn-outline-secondary flex-fill"
      @click=${(event: Event) => {
        event.stopPropagation()
        void press()
      }}
    >
      ${label}
    </button>`
  // Up to three products are named: with 5 items this is 2 and '(+2 SP khác)' follows; with 2
  // items it is -1 and nothing is added.
  const more = items.length - 3
  // `overflow-hidden` makes a card that has slid out disappear, and `touch-action:pan-y` leaves
  // scrolling up and down to the browser while sideways movement comes to the handlers.
  return html`<div class="swipe-card-container position-relative overflow-hidden mb-2" id="swipe-${id}">
    ${mark('left', '❌')} ${mark('right', '✅')}
    <article
      class="swipe-card card p-3 position-relative"
      style="touch-action:pan-y"
      @touchstart=${touch?.start ?? nothing}
      @touchmove=${touch?.move ?? nothing}
      @touchend=${touch ? end : nothing}
      @touchcancel=${touch ? handleSwipeCancel : nothing}
      @mousedown=${touch ? handleSwipeStart : nothing}
      @mousemove=${touch ? handleSwipeMove : nothing}
      @mouseup=${touch ? end : nothing}
      @mouseleave=${touch ? end : nothing}
    >
      <strong>${requesterName || 'N/A'}</strong>
      <span class="text-secondary">${department}</span>
      <span>Đơn #${codeOf(order)} · ${showDay(createdAt)}</span>
      <span>Sản phẩm: <strong>${items.length}</strong> · Tổng SL: <strong>${countOf(items)}</strong></span>
      <p class="my-2">
        ${
          items
            .slice(0, 3)
            .map(({ name, productName, quantity }) => `${name || productName} x${quantity}`)
            .join(', ') || 'Không có sản phẩm'
        }${more > 0 ? ` (+${more} SP khác)` : ''}
      </p>
      <div class="d-flex gap-2">
        ${button('👁 Chi tiết', () => viewOrder(id))} ${button('🔄 So sánh', () => compareWithPrevious(id))}
      </div>
    </article>
  </div>`
}

/**
 * The cards are keyed by order id, so each keeps its own element when the list changes. The swipe
 * writes styles straight onto that element, and without keys they could end up on a neighbour's
 * card.
 */
export const swipeCards = (key: LevelKey, orders: readonly SupplyOrder[], reload: () => void) =>
  html`${me.writes ? html`<p class="text-secondary">Kéo sang phải để duyệt, sang trái để từ chối.</p>` : nothing}
  ${repeat(
    orders,
    ({ id }) => id,
    (order) => renderSwipeApprovalCard(order, key, reload),
  )}`

// `reload` is optional in both functions, so they can be called with an id and a role alone; the
// card and its container may then be absent as well.
publish({ swipeApproveOrder, swipeRejectOrder })
