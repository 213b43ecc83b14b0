// The cameras of the stations: a strip of their latest pictures on the dashboard, and one of them in large, or live.
import { html, nothing } from 'lit-html'
import { type Dialog, openDialog } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { mount } from '#components/page/mount'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { LIVE_MINUTES } from '#moitruong/constants'
import { page, stName } from '#moitruong/page'
import type { StationCamera } from '#records/environment'
import { showDay } from '#utils/dates'
import { safeUrl } from '#utils/html'
import { loadPlayer, type Player, smoothLive } from './live'
import { camerasOf, camImgUrl, isOld, liveOf } from './store'

/**
 * What one station's strip shows. An empty `problem` means that the list was read. A picture
 * without an entry in `pictures` is still awaited, which differs from null.
 */
interface Strip {
  cams: StationCamera[]
  problem: string
  /** Addresses by path and time; null: the picture could not be fetched. */
  pictures: Map<string, string | null>
}
const strips = new Map<string, Strip>()
/**
 * Date and time are part of the key, so a new picture under the same path counts as another one
 * and is fetched.
 */
const taken = ({ path, date, t }: StationCamera) => `${path} ${date} ${t}`

/** Asks for the pictures of all stations; each strip for itself. */
export const loadCamStrips = () => Promise.all(page.STATIONS.map(({ tag }) => loadStrip(tag)))

async function loadStrip(tag: string) {
  try {
    const cams = await camerasOf(tag)
    const before = strips.get(tag)?.pictures
    const pictures = new Map<string, string | null>()
    for (const cam of cams) {
      // Addresses already known are carried over, which spares a request and keeps the picture on
      // screen. A null isn't carried over, so a failed picture is tried again at the next load.
      const known = before?.get(taken(cam))
      if (known) pictures.set(taken(cam), known)
    }
    // Stored and drawn before any picture is asked for, so names and times appear at once and the
    // pictures follow one by one.
    strips.set(tag, { cams, problem: '', pictures })
    redraw()
    for (const cam of cams)
      if (cam.path && !pictures.has(taken(cam)))
        void camImgUrl(cam.path, `${cam.date} ${cam.t}`)
          .catch((error: unknown) => (console.warn('[camera]', error), null))
          .then((address) => {
            // Writes into the map of its own load. An answer that arrives after a newer load has
            // replaced the strip changes nothing there.
            pictures.set(taken(cam), address)
            redraw()
          })
  } catch (error) {
    console.warn('[camera]', error)
    strips.set(tag, { cams: [], problem: reasonOf(error), pictures: new Map() })
    redraw()
  }
}

function cell(tag: string, cam: StationCamera, at: number, { pictures }: Strip) {
  const { name, path, t } = cam
  const old = isOld(cam)
  // Three outcomes: an address shows the picture, null says that it couldn't be loaded, and
  // undefined leaves the place blank while waiting. If the browser can't show the image, its error
  // handler stores null and so switches to the words.
  const address = pictures.get(taken(cam))
  // Only hours and minutes fit here: "08:15:30" becomes "08:15". The title keeps the full time.
  const caption = `📷 ${name}${t ? ` · ${t.slice(0, 5)}` : ''}${old ? ' · cũ' : ''}`
  return html`<button
    type="button"
    class="btn btn-outline-secondary p-0 overflow-hidden text-start"
    style="flex:1 1 9rem;max-width:18rem${old ? ';opacity:.65' : ''}"
    title=${`${name}${t ? ` — chụp ${t}` : ''}`}
    @click=${() => openCam(tag, at)}
  >
    <span class="d-grid" style="aspect-ratio:16/9;place-items:center;background:#e8eee4"
      >${
        !path
          ? 'Chưa có ảnh'
          : address
            ? html`<img
                src=${safeUrl(address)}
                alt=${name}
                style="width:100%;height:100%;object-fit:cover"
                @error=${() => {
                  pictures.set(taken(cam), null)
                  redraw()
                }}
              />`
            : address === null
              ? 'Không tải được ảnh'
              : nothing
      }</span
    >
    <span class="d-block px-2 py-1 fw-normal text-truncate">${caption}</span>
  </button>`
}

export const cameraStrip = (tag: string) => {
  const strip = strips.get(tag)
  // Before the first load there is no strip, so both defaults apply and the element is hidden.
  // Cells are drawn only for cameras taken from a strip, which is why it can be asserted below.
  const { cams = [], problem = '' } = strip ?? {}
  return html`<div class="cam-strip" data-tag=${tag} ?hidden=${!cams.length && !problem}>
    ${
      problem
        ? html`<div class="card-body text-danger">📷 Không tải được ảnh camera: ${problem}</div>`
        : html`<div class="card-body d-flex flex-wrap gap-2 pt-0">
            ${cams.map((cam, at) => cell(tag, cam, at, strip!))}
          </div>`
    }
  </div>`
}

// ---- one camera in large

const live = {
  dialog: null as Dialog | null,
  picture: '',
  /** What stands in the live area: words, a motion picture, or the player. */
  show: nothing as unknown,
  isOn: false,
  isPlaying: false,
}
let timer: ReturnType<typeof setTimeout> | undefined
/**
 * Numbers the live attempts. Each stopLive raises it, so an attempt still waiting can tell that it
 * has been overtaken.
 */
let run = 0

/**
 * Ends whatever is live: outdates pending attempts, cancels the automatic stop and clears the live
 * area. The dialog and the still picture are left alone.
 */
function stopLive() {
  run++
  clearTimeout(timer)
  Object.assign(live, { show: nothing, isOn: false, isPlaying: false })
}

export function closeCam() {
  live.dialog?.close()
}

function openCam(tag: string, i: number) {
  const cam = strips.get(tag)?.cams[i]
  if (!cam) return
  stopLive()
  // Otherwise the picture of the camera opened before would show until the new one arrives.
  live.picture = ''
  const { path, date, t, web } = cam
  live.dialog = openDialog({
    title: `📷 ${stName(tag)} — ${cam.name}`,
    size: 'xl',
    cancel: '✕ Đóng',
    leaveOutside: true,
    guard: false,
    // Needed for every way of closing: without it the timer would still fire later, and a
    // connection under way would start playing with no dialog.
    closed() {
      stopLive()
      live.dialog = null
    },
    // Reads `live` at each call, so changes to it appear after a redraw. While the live area is
    // on, the still picture and its caption give way to it.
    body: () => html`
      ${
        live.isOn
          ? nothing
          : path
            ? live.picture &&
              html`<img class="img-fluid d-block mx-auto" src=${safeUrl(live.picture)} alt=${cam.name} />`
            : html`<p>Camera này chưa có ảnh trong 2 ngày gần đây.</p>`
      }
      <div>${live.show}</div>
      <p class="mt-2 mb-0">
        ${
          live.isPlaying
            ? html`<b>🔴 Đang xem trực tiếp</b> · tự dừng sau ${LIVE_MINUTES} phút`
            : path && !live.isOn
              ? html`Ảnh chụp lúc <b>${showDay(date)} ${t}</b> · tự chụp mỗi 5 phút`
              : nothing
        }
      </p>
    `,
    buttons: () => html`
      ${
        web
          ? html`<a
              class="btn btn-link"
              href=${safeUrl(web)}
              target="_blank"
              rel="noopener noreferrer"
              title="Trang quản trị của camera (cần tài khoản camera)"
              >Trang camera ↗</a
            >`
          : nothing
      }
      <button type="button" class="btn btn-primary" @click=${() => playLive(tag, i)}>▶ Xem trực tiếp</button>
    `,
  })
  // Asked for after the dialog is open, so that it appears at once; a failure gives only a toast,
  // and live viewing stays available.
  if (path)
    camImgUrl(path, `${date} ${t}`).then(
      (address) => {
        live.picture = address
        redraw()
      },
      (error: unknown) => showToast(`Không tải được ảnh: ${reasonOf(error)}`, 'error'),
    )
}

async function playLive(tag: string, i: number) {
  const cam = strips.get(tag)?.cams[i]
  if (!cam || !live.dialog) return
  stopLive()
  // Must come after stopLive, which raises `run`; taken earlier, the number would be outdated at
  // once and the attempt would give up on itself.
  const mine = run
  Object.assign(live, { isOn: true, show: html`<p>⏳ Đang kết nối camera…</p>` })
  redraw()
  try {
    const { mode, url } = await liveOf(tag, cam.cam)
    // An mjpeg stream plays in a plain image, so the player is loaded only for other modes. Its
    // failure is wrapped, so that the message tells it apart from a failure of the camera.
    if (mode !== 'mjpeg')
      await loadPlayer().catch((error: unknown) => {
        throw new Error(`Không tải được trình phát video (${reasonOf(error)})`)
      })
    if (mine !== run) return // closed, or another one was started
    live.show = mode === 'mjpeg' ? motionPicture(url, cam.name) : html`<div ${mount((box) => playIn(box, url))}></div>`
    live.isPlaying = true
    // stopLive also turns `isOn` off, so it is set again to keep the still picture hidden while
    // the pause message and its button stand there.
    timer = setTimeout(() => {
      stopLive()
      live.isOn = true
      live.show = html`<p>⏸ Đã tự dừng sau ${LIVE_MINUTES} phút để tiết kiệm băng thông.</p>
        <button type="button" class="btn btn-outline-secondary" @click=${() => playLive(tag, i)}>▶ Xem tiếp</button>`
      redraw()
    }, LIVE_MINUTES * 60_000)
  } catch (error) {
    // The failure of an overtaken attempt must not replace what the newer one shows.
    if (mine !== run) return
    live.show = html`<p class="text-danger">Không xem trực tiếp được: ${reasonOf(error)}</p>`
  }
  redraw()
}

/** As wide as the dialog, but wholly in sight. */
const FIT = 'width:min(100%, 106vh);aspect-ratio:16/9;object-fit:contain'
const LOST = html`<p class="text-danger">Không kết nối được camera (trạm chặn hoặc camera mất mạng)</p>`
/**
 * Serves both kinds of stream. Stopping first cancels the timer, which would otherwise replace
 * this message with the one about the automatic stop.
 */
function lost() {
  stopLive()
  Object.assign(live, { isOn: true, show: LOST })
  redraw()
}

const motionPicture = (url: string, name: string) =>
  html`<img class="d-block mx-auto" style=${FIT} src=${safeUrl(url)} alt="${name}, trực tiếp" @error=${lost} />`

/**
 * Builds the player inside the box that mount provides and returns a function that removes it
 * again. playLive has awaited loadPlayer by then, so the element's code is there before the
 * element is created.
 */
function playIn(box: HTMLElement, url: string) {
  const player = document.createElement('video-stream') as Player
  player.mode = 'mse'
  player.style.cssText = `display:block;margin:auto;background:#111;${FIT}`
  // Attached before `src` is set, so that an error at the very start is heard as well.
  player.addEventListener('error', ({ message }) => {
    console.warn('[camera]', message)
    lost()
  })
  box.append(player)
  player.src = url
  smoothLive(player)
  return () => player.remove()
}
