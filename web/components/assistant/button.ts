// Where the button stands: in the page's top bar, where it covers nothing, until the person drags it elsewhere. A press
// without a movement is a tap.
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { BUTTON_PLACE_KEY } from './state'

interface Place {
  /** Left and top edge as fractions of the window. */
  x: number
  y: number
}

const MARGIN_PX = 6
const TREMBLE_PX = 6 // a finger trembles so many px
const inside = (at: number, size: number, room: number) => Math.max(MARGIN_PX, Math.min(at, room - size - MARGIN_PX))

export const docViTri = () => {
  const place = deviceValue<Place>(BUTTON_PLACE_KEY)
  return Number.isFinite(place?.x) && Number.isFinite(place?.y) ? place : undefined
}

function put(button: HTMLElement, left: number, top: number) {
  Object.assign(button.style, {
    left: `${inside(left, button.offsetWidth || 180, innerWidth)}px`,
    top: `${inside(top, button.offsetHeight || 60, innerHeight)}px`,
    right: 'auto',
    bottom: 'auto',
  })
}

const inSight = (kind: string) =>
  [...document.querySelectorAll<HTMLElement>(kind)].find((bar) => bar.getClientRects().length)
/** The page's top bar; undefined while none is in sight. */
export const topBar = () => inSight('.k-top')

/** Without a place the button goes back to the top bar, or a first page's heading, or to its corner on a page without one. */
export function datViTri(button: HTMLElement, place: Place | undefined) {
  const home = (!place && (topBar() ?? inSight('.k-hero'))) || document.body
  if (button.parentElement !== home) {
    // It comes late: the title gives way, and what stands at the end of the bar stays under the finger.
    const title = home.querySelector(':scope > .k-title')
    if (title) title.after(button)
    else home.append(button)
  }
  if (place) put(button, place.x * innerWidth, place.y * innerHeight)
  else Object.assign(button.style, { left: '', top: '', right: '', bottom: '' })
}

/** `dropped`: it stands elsewhere now. */
export function keoTha(button: HTMLElement, tap: () => void, dropped = () => {}) {
  let press: { id: number; x: number; y: number; left: number; top: number; dragging: boolean } | undefined
  let wasDragged = false
  const end = () => {
    press = undefined
    button.classList.remove('hoiai-keo')
  }
  button.addEventListener('pointerdown', (event) => {
    if (event.pointerType === 'mouse' && event.button !== 0) return
    const { left, top } = button.getBoundingClientRect()
    button.setPointerCapture(event.pointerId) // a quick hand leaves the button before it has moved
    wasDragged = false
    press = { id: event.pointerId, x: event.clientX, y: event.clientY, left, top, dragging: false }
  })
  button.addEventListener('pointermove', (event) => {
    if (press?.id !== event.pointerId) return
    const [right, down] = [event.clientX - press.x, event.clientY - press.y]
    if (!press.dragging) {
      if (Math.abs(right) + Math.abs(down) < TREMBLE_PX) return
      press.dragging = true
      button.classList.add('hoiai-keo')
    }
    event.preventDefault()
    put(button, press.left + right, press.top + down)
  })
  button.addEventListener('pointerup', (event) => {
    if (press?.id !== event.pointerId) return
    const { dragging } = press
    const { left, top } = button.getBoundingClientRect()
    end()
    if (!dragging) return
    wasDragged = true
    keepOnDevice(BUTTON_PLACE_KEY, { x: left / innerWidth, y: top / innerHeight })
    dropped()
  })
  button.addEventListener('pointercancel', (event) => {
    if (press?.id === event.pointerId) end()
  })
  // Not before the click: what opens under the finger would get it. Keys click without a pointer.
  button.addEventListener('click', ({ detail }) => {
    if (!detail || !wasDragged) tap()
  })
}
