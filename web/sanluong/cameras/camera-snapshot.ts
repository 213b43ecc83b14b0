// A still picture from a camera, which may have to be woken for it.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { keyed } from 'lit-html/directives/keyed.js'
import { type Dialog, openDialog, showAlert } from '#components/dialog'
import { redraw } from '#components/screens'
import type { CameraPicture } from '#records/cameras'
import { copyText } from '#utils/page/clipboard'
import { showDayTime, thisMoment } from '#utils/dates'
import { callFunction } from '#utils/server/functions'
import { safeUrl } from '#utils/html'
import { notify } from '#utils/notify'
import { settings } from '#utils/settings'
import { reasonOf } from '#utils/reason'
import { cameraOf, type PlacedCamera } from './camera-store'

/** The maker's storage gives a picture out some seconds after it was taken. */
const AGAIN = { times: 5, ms: 3000 }

/**
 * One request for a picture. `trouble` wins over everything else in the view; without it, missing
 * `seconds` means still waiting, and a number means that the picture is visible.
 */
interface Shot {
  dialog?: Dialog
  camera: PlacedCamera
  started: number
  picture?: CameraPicture
  attempt: number
  /** Seconds until it could be seen. */
  seconds?: number
  trouble: string
}
let shot: Shot | undefined
/** Rises with every picture that is asked for: only the newest answer counts. */
let counter = 0

const NO_SERIAL = 'Camera này chưa có số sê-ri'

export async function chupAnh(id: string) {
  const camera = cameraOf(id)
  if (!camera) return
  if (!camera.serial) return notify(NO_SERIAL, 'error')
  const turn = ++counter
  // Asking again starts with fresh state but keeps the open dialog, so the old picture and failure
  // vanish without the window closing.
  const mine: Shot = { dialog: shot?.dialog, camera, started: Date.now(), attempt: 0, trouble: '' }
  shot = mine
  // Opens a dialog only if none was taken over. `shot` must be set before this, since the title
  // and the view read it.
  mine.dialog ??= openDialog({
    title: html`<span id="camSnapTitle">${titleView()}</span>`,
    id: 'camSnapOv',
    size: 'lg',
    leaveOutside: true,
    guard: false,
    body: view,
    // Blocked while a picture is on its way; free again after a failure or once the picture is
    // seen.
    buttons: () =>
      button('📸 Chụp lại', () => shot && void chupAnh(shot.camera.id), {
        disabled: !shot?.trouble && shot?.seconds === undefined,
      }),
    // Raising the counter makes an answer or a planned retry that arrives after the closing count
    // as outdated.
    closed() {
      counter++
      shot = undefined
    },
  })
  redraw()
  try {
    const picture = await callFunction<CameraPicture | null>('sanluongCamSnap', { camId: id }, settings.plainRegion)
    if (turn !== counter) return
    // Thrown inside the try, so an answer without a picture is shown just like a failed call.
    if (!picture?.url) throw new Error('Camera không trả về ảnh')
    mine.picture = { ...picture, chupLuc: picture.chupLuc || thisMoment().toISOString() }
  } catch (error) {
    if (turn !== counter) return
    mine.trouble = reasonOf(error)
  }
  redraw()
}

const titleView = () => {
  const { ten = '', loName, loCode } = shot?.camera ?? {}
  return `📷 ${ten}${loName || loCode ? ` — Lô ${loName || loCode}` : ''}`
}

/**
 * Called when the image does not load. Attempts 1 to 5 follow the first one, each after 3 seconds,
 * so it gives up after six loads and about 15 seconds of waiting.
 */
function failed(mine: Shot) {
  const turn = counter
  if (mine.attempt >= AGAIN.times) {
    mine.trouble = 'Camera đã chụp nhưng ảnh chưa tải về được. Bấm “Chụp lại”.'
    return redraw()
  }
  setTimeout(() => {
    // Without this test a retry could still change a shot that was closed or replaced during the
    // pause.
    if (turn !== counter) return
    mine.attempt++
    redraw()
  }, AGAIN.ms)
}

function view() {
  if (!shot) return nothing
  const mine = shot
  const { camera, picture, attempt, seconds, trouble, started } = mine
  // Counts from the request, so waking the camera and the retries are included.
  const loaded = () => {
    mine.seconds = Math.round((Date.now() - started) / 1000)
    redraw()
  }
  // Each attempt has another key, so lit builds a new image element and the browser asks for the
  // same address again. The element stays hidden until it has loaded, as its load event is what
  // ends the waiting.
  const image =
    picture && !trouble
      ? keyed(
          `${started} ${attempt}`,
          html`<img
            class="w-100"
            alt=${camera.ten}
            src=${safeUrl(picture.url)}
            ?hidden=${seconds === undefined}
            @load=${loaded}
            @error=${() => failed(mine)}
          />`,
        )
      : nothing
  return html`${
    trouble
      ? html`<div class="k-state text-danger" role="alert">⚠ ${trouble}</div>`
      : seconds === undefined
        ? html`<div class="k-state" role="status">
            ⏳ Đang đánh thức camera và chụp ảnh…
            <small class="text-secondary">Camera chạy SIM 4G, đang ngủ thì mất 10–25 giây.</small>
          </div>`
        : nothing
  }
  ${image}
  ${
    seconds === undefined || !picture
      ? nothing
      : html`<p class="text-secondary mt-2 mb-0">
          Chụp lúc ${showDayTime(picture.chupLuc)} · ${seconds}
          giây${picture.daDanhThuc ? ' (có đánh thức camera)' : ''} · Ảnh tĩnh — xem video trực tiếp thì dùng app Imou
          Life.
        </p>`
  }`
}

export const closeSnapshot = () => shot?.dialog?.close()

/** For the maker's phone application, which shows the live picture. */
export async function chepSN(id: string) {
  const serial = cameraOf(id)?.serial
  if (!serial) return notify(NO_SERIAL, 'error')
  // If the clipboard refuses, the number is shown in an alert to be copied by hand.
  if (await copyText(serial)) notify(`Đã sao chép SN ${serial} — mở app Imou Life rồi dán vào ô tìm kiếm.`, 'success')
  else await showAlert(`Máy không cho sao chép tự động. Số sê-ri: ${serial}`, 'Sao chép tay')
}
