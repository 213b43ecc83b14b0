// The turn card: the manoeuvre ahead with its arrow and distance, the one after it, and the rest of the way.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { openDialog } from '#components/dialog'
import { redraw, show } from '#components/screens'
import { page } from '#danduong/page'
import type { RouteStep } from '#danduong/routing/route'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { publish } from '#utils/modules'
import {
  clockIn,
  extractRoadName,
  formatDistance,
  formatDuration,
  getStepIcon,
  getTurnIcon,
  nextTurnIcon,
  panelIcon,
  translateInstructionDisplay,
  type TurnArrow,
  turnArrow,
  turnProgress,
} from './words'

/**
 * Metres to the turn; at 49 the card is urgent, at exactly 50 it is not yet.
 */
const URGENT_METRES = 50

/**
 * The one state behind the card. The exported functions change it and call `redraw`, and
 * `cardView` reads it; a change without `redraw` would not ask for a new drawing.
 */
const card = {
  shown: false,
  arrow: turnArrow() as TurnArrow,
  text: 'Đi thẳng',
  road: '',
  distance: 500,
  /** The progress bar is measured against it. */
  currentTurnInitialDistance: 0,
  total: '',
  eta: '',
  arrival: '--:--',
  destination: '',
}

/**
 * Both lists and the card word a step through this, so that they read the same.
 */
const displayOf = ({ maneuver: { instruction, type, modifier } }: RouteStep) =>
  translateInstructionDisplay(instruction, type, modifier)

/** Puts a step on the card; nothing is spoken. */
export function showTurnInstruction(step: RouteStep) {
  const { type = '', modifier = '', instruction = '' } = step.maneuver
  // Has to be asked before `shown` is set below. Only a card that was hidden gets its kept place
  // back, and a frame later, because `place` measures the card and a hidden one may have no size.
  if (!card.shown) requestAnimationFrame(putBack)
  // Both distances start out equal, so the bar is full at a new step and shrinks as
  // `updateTurnProgress` lowers `distance`.
  Object.assign(card, {
    shown: true,
    arrow: turnArrow(type, modifier),
    text: displayOf(step),
    road: extractRoadName(instruction),
    distance: step.distance,
    currentTurnInitialDistance: step.distance,
  })
  redraw()
}
/**
 * The same function under a second name, published for callers that use that name.
 */
const showTurnInstructionSilent = showTurnInstruction

function updateTurnArrow(type: string, modifier: string) {
  card.arrow = turnArrow(type, modifier)
  redraw()
}
/**
 * Leaves `currentTurnInitialDistance` as it is: with 400 m at the start of the step, 100 m here
 * makes a bar of 25 percent.
 */
export function updateTurnProgress(currentDistance: number) {
  card.distance = currentDistance
  redraw()
}
/**
 * Takes seconds, whereas `updateArrival` takes minutes and a finished clock text. `clockIn` counts
 * in minutes, hence the division by 60.
 */
export function updateTurnInstructionInfo(totalDistance: number, durationSeconds: number, destinationName = '') {
  Object.assign(card, {
    total: formatDistance(totalDistance),
    eta: formatDuration(durationSeconds),
    arrival: clockIn(durationSeconds / 60), // not that of an earlier trip
    destination: destinationName || '--',
  })
  redraw()
}
/**
 * Does not touch the destination, which stays as `updateTurnInstructionInfo` set it.
 */
export function updateArrival(distance: number, minutes: number, clock: string) {
  Object.assign(card, { total: formatDistance(distance), eta: formatDuration(minutes * 60), arrival: clock })
  redraw()
}
/**
 * The contents stay in `card`; with `shown` off, the next step counts as a fresh opening and the
 * card is put back to its kept place.
 */
export function hideTurnCard() {
  card.shown = false
  redraw()
}

/**
 * Paths for a 24 by 24 view box. The angles in `turnArrow` rely on the arrow pointing right when
 * it is not rotated.
 */
const glyphs = {
  arrow: 'M3 10.2h10.5L9 5.7 11.4 3.3 20.1 12l-8.7 8.7L9 18.3l4.5-4.5H3z',
  roundabout:
    'M12 4a8 8 0 0 1 7.6 5.5l2.1-.9-1.2 5.6-5-2.9 2-.8A5.8 5.8 0 0 0 6.5 10L4.3 9.4A8 8 0 0 1 12 4zm0 16a8 8 0 0 1-7.6-5.5l-2.1.9 1.2-5.6 5 2.9-2 .8A5.8 5.8 0 0 0 17.500 14l2.200.6A8 8 0 0 1 12 20z',
  flag: 'M5 3h2v1h12l-3 4.500 3 4.500H7v8H5z',
}

function cardView() {
  const element = document.getElementById('turnInstruction')!
  const urgent = card.distance < URGENT_METRES
  // The template fills the inside of the element only, so its classes are set by hand. They are
  // replaced as a whole: a class added elsewhere is lost at the next drawing.
  element.className = ['dd-turn', card.shown && 'show', card.arrow.state, urgent && 'urgent'].filter(Boolean).join(' ')
  if (!card.shown) return nothing
  // Undefined at the last step, which hides the preview and leaves its two fields empty.
  const next = page.currentRouteSteps[page.currentStepIndex + 1]
  return html`<header class="dd-grip" @pointerdown=${drag}>
      <span><span aria-hidden="true">⠿</span> Kéo để di chuyển</span>
      ${button(page.voiceEnabled ? '🔊' : '🔇', () => press.toggleQuickMute(), {
        look: page.voiceEnabled ? '' : 'muted',
        id: 'voiceMuteBtn',
        title: 'Tắt/bật giọng nói',
      })}
      ${button('🗺️', () => press.toggleRouteOverview(), {
        look: page.isOverviewMode ? 'on' : '',
        id: 'overviewBtn',
        title: 'Tổng quan đường đi',
      })}
      <button type="button" title="Danh sách bước" @click=${showSteps}>📋</button>
    </header>
    <div class="dd-turn-main">
      <div id="turnIcon">
        <svg
          id="turnArrowSvg"
          viewBox="0 0 24 24"
          style="transform:rotate(${card.arrow.rotation}deg)"
          aria-hidden="true"
        >
          <path d=${glyphs[card.arrow.glyph]} fill="currentColor" />
        </svg>
      </div>
      <div class="flex-fill">
        <b id="turnDistance">${formatDistance(card.distance)}</b>
        <div id="turnText">${card.text}</div>
        <div id="turnRoad" ?hidden=${!card.road}>${card.road}</div>
      </div>
    </div>
    <div class="dd-bar">
      <div id="turnProgressBar" style="width:${turnProgress(card.distance, card.currentTurnInitialDistance)}%"></div>
    </div>
    <div id="turnNextPreview" ?hidden=${!next}>
      Tiếp theo
      <span id="turnNextIcon">${next && nextTurnIcon(next.maneuver.type, next.maneuver.modifier)}</span>
      <span id="turnNextText">${next && displayOf(next)}</span>
    </div>
    <footer>
      <span>📍 <span id="turnTotalDist">${card.total}</span></span>
      <span>⏱ <span id="turnEta">${card.eta}</span></span>
      <span id="turnArrivalTime">Đến lúc ${card.arrival}</span>
      <strong id="turnDestination">${card.destination}</strong>
      <button type="button" class="btn btn-danger" @click=${() => press.cancelNavigation()}>■ Dừng dẫn đường</button>
    </footer>`
}

// ---- the list of all steps

function showSteps() {
  openDialog({
    title: 'Danh sách bước',
    leaveOutside: true,
    // A function, so that the marked step is read from `page` whenever the body is drawn. Turns
    // and road ends take their icon from the modifier, since `getStepIcon` knows no plain 'turn'
    // and has no direction for 'end of road'.
    body: () =>
      html`<ol class="list-group">
        ${page.currentRouteSteps.map(
          (step, i) =>
            html`<li
              class=${i === page.currentStepIndex ? 'list-group-item active' : 'list-group-item'}
              aria-current=${i === page.currentStepIndex ? 'step' : nothing}
            >
              ${
                ['turn', 'end of road'].includes(step.maneuver.type ?? '')
                  ? getTurnIcon('turn', step.maneuver.modifier ?? '')
                  : getStepIcon(step.maneuver.type ?? '')
              }
              ${displayOf(step)} <small class="d-block">${formatDistance(step.distance)}</small>
            </li>`,
        )}
      </ol>`,
  })
}

/** The steps in the sheet of the destination, whose area `navInstructions` it fills. */
function showInstructions(steps: RouteStep[]) {
  // Without the sheet on the page there is nothing to fill, and the call does nothing.
  const area = document.getElementById('navInstructions')
  if (!area) return
  area.hidden = false
  area.style.display = ''
  show(
    'navInstructions',
    () =>
      html`${steps.map(
        (step) =>
          html`<div class="dd-step">
            <span aria-hidden="true">${panelIcon(step.maneuver.type)}</span>
            <span>${displayOf(step)}<small>${formatDistance(step.distance)}</small></span>
          </div>`,
      )}`,
  )
}

// ---- the card is moved by its header, and stays there on this device

const PLACE = 'turnInstructionPos'

/** Within the window: the top bar and a little room on the other sides stay free. */
const placeInside = (
  { x, y }: { x: number; y: number },
  card: { width: number; height: number },
  view: { width: number; height: number },
) => ({
  x: Math.max(10, Math.min(x, view.width - card.width - 10)),
  y: Math.max(70, Math.min(y, view.height - card.height - 10)),
})

function place(at: { x: number; y: number }) {
  const element = document.getElementById('turnInstruction')!
  const { width, height } = element.getBoundingClientRect()
  // With a card of 360 by 200 in a window of 400 by 800, x stays within 10 to 30 and y within 70
  // to 590. If the card is too large to fit, the outer `Math.max` wins and it sticks to the left
  // and top limits.
  const { x, y } = placeInside(at, { width, height }, { width: innerWidth, height: innerHeight })
  Object.assign(element.style, { position: 'fixed', left: `${x}px`, top: `${y}px`, right: 'auto', margin: '0' })
  // The place after limiting, not the one asked for; this is what `drag` keeps.
  return { x, y }
}

function drag(event: PointerEvent) {
  // A press on a button in the header must stay a click and not begin a drag.
  if ((event.target as Element).closest('button')) return
  const grip = event.currentTarget as HTMLElement
  const { left, top } = grip.parentElement!.getBoundingClientRect()
  // Where in the card the finger took hold. With the card's left edge at 20 and the press at 50,
  // dx is 30, so a move to 100 puts the edge at 70 and the card does not jump.
  const [dx, dy] = [event.clientX - left, event.clientY - top]
  // Moves go on reaching the header even when the pointer runs ahead of it.
  grip.setPointerCapture(event.pointerId)
  let last: { x: number; y: number } | undefined
  const move = (now: PointerEvent) => (last = place({ x: now.clientX - dx, y: now.clientY - dy }))
  grip.addEventListener('pointermove', move)
  const end = () => {
    grip.removeEventListener('pointermove', move)
    // A mere tap never sets `last`, so it does not overwrite the kept place.
    if (last) keepOnDevice(PLACE, last)
  }
  grip.addEventListener('pointerup', end, { once: true })
  // The browser can take a pointer away in the middle of a drag; the place reached by then is kept
  // as well.
  grip.addEventListener('pointercancel', end, { once: true })
}

function putBack() {
  const kept = deviceValue<{ x: number; y: number } | null>(PLACE)
  // Nothing kept, or something without two numbers, leaves the card where the page puts it.
  // `place` limits the point anew, as the window may be smaller than when it was kept.
  if (Number.isFinite(kept?.x) && Number.isFinite(kept?.y)) place(kept!)
}

type Buttons = Record<'toggleQuickMute' | 'toggleRouteOverview' | 'cancelNavigation', () => void>
let press: Buttons
export function startTurnCard(buttons: Buttons) {
  // Must be set before the view is shown, because the buttons of the card call through it.
  press = buttons
  show('turnInstruction', cardView)
}

publish({ showTurnInstruction, showTurnInstructionSilent, updateTurnInstructionInfo, updateTurnProgress })
publish({ updateTurnArrow, showInstructions })
