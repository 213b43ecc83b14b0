// The menu's "La bàn": where the device points, and in which direction the destination lies.
import { html, nothing } from 'lit-html'
import { openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { page } from '#danduong/page'
import { ownLngLat } from '#danduong/position/marker'
import { calculateBearing, calculateDistance } from '#danduong/routing/geometry'
import { formatDistance } from '#danduong/turns/words'

const names = ['Bắc', 'Đông Bắc', 'Đông', 'Đông Nam', 'Nam', 'Tây Nam', 'Tây', 'Tây Bắc']
/**
 * The degrees are first brought into 0 to 360, also from negative values, then rounded to the
 * nearest of eight sectors of 45°. -10 becomes 350, 350 / 45 rounds to 8, and the last % 8 turns
 * that into 0, "Bắc".
 */
const directionName = (degrees: number) => names[Math.round((((degrees % 360) + 360) % 360) / 45) % 8]!

type Turned = DeviceOrientationEvent & { webkitCompassHeading?: number }
/** iPhones ask before they tell. */
type Asking = { requestPermission?: () => Promise<string> }

/** Degrees from north, when the device knows them. */
function headingOf({ webkitCompassHeading, absolute, alpha }: Partial<Turned>): number | undefined {
  // webkitCompassHeading already counts clockwise from north. alpha counts the other way round,
  // hence 360 - alpha: 90 becomes 270. Without the absolute flag its zero need not be north, so
  // such a reading is refused.
  if (typeof webkitCompassHeading === 'number') return webkitCompassHeading
  return absolute && typeof alpha === 'number' ? (360 - alpha) % 360 : undefined
}

export async function openCompass() {
  let heading: number | undefined
  const turn = (event: Event) => {
    const angle = screen.orientation?.angle ?? 0
    const read = headingOf(event as Turned)
    // An event without a usable heading leaves the last known one standing.
    if (read === undefined) return
    // The reading belongs to the device's upright position; adding the screen's angle makes it
    // hold for the top of the picture as it is held. 350° with the screen turned by 90° gives 440,
    // so 80°.
    heading = (read + angle) % 360
    redraw()
  }
  try {
    // Where requestPermission does not exist, the optional calls simply yield undefined. The
    // answer is not looked at: after a refusal the dialog opens all the same, only without
    // readings.
    await (globalThis.DeviceOrientationEvent as Asking | undefined)?.requestPermission?.()
  } catch (error) {
    console.warn('[La bàn]', error)
  }
  // Browsers differ in which of the two events carries an absolute heading, so both are heard and
  // headingOf sorts out the unusable ones.
  const kinds = ['deviceorientationabsolute', 'deviceorientation']
  for (const kind of kinds) addEventListener(kind, turn)
  openDialog({
    title: '🧭 La bàn',
    leaveOutside: true,
    guard: false,
    // Removal needs the very same function that was added. Without it, every turn of the device
    // would go on asking for a redraw after closing.
    closed: () => kinds.forEach((kind) => removeEventListener(kind, turn)),
    body() {
      // While driving the receiver knows the direction, too.
      const north = heading ?? page.currentPosition?.heading ?? undefined
      const [at, lot] = [ownLngLat(), page.selectedLot]
      // ownLngLat gives longitude first, the bearing wants latitude first, hence the swapped
      // indices.
      const way = at && lot && calculateBearing(at[1], at[0], ...lot.center)
      // The whole rose turns against the heading, so what lies ahead stands at the top. The arrow
      // sits inside it: facing 90° with the destination at 120°, it ends up 30° to the right of
      // the top.
      return html`<div class="dd-compass" style="transform:rotate(${-(north ?? 0)}deg)" aria-hidden="true">
          <b style="transform:rotate(0deg)">B</b><span style="transform:rotate(90deg)">Đ</span>
          <span style="transform:rotate(180deg)">N</span><span style="transform:rotate(270deg)">T</span>
          ${way === undefined ? nothing : html`<i style="transform:rotate(${way}deg)">▲</i>`}
        </div>
        <p class="fs-4 text-center mb-1">
          ${north === undefined ? 'Máy chưa cho biết hướng — cầm ngang và xoay nhẹ' : html`<b>${Math.round(north)}° ${directionName(north)}</b>`}
        </p>
        ${
          way === undefined || !lot || !at
            ? nothing
            : html`<p class="text-center mb-0">
                ▲ ${lot.name}: hướng ${directionName(way)},
                ${formatDistance(calculateDistance(at[1], at[0], ...lot.center))}
              </p>`
        }`
    },
  })
}
