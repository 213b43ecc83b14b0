// The cameras of the page: opened by a press, front or rear, with torch and zoom where the device has them.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { showAlert } from '#components/dialog'
import { drawNow, redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'

/** The videos of the check-in, of patrols and of enrolments. */
export type CameraId = 'cameraVideo' | 'patrolCameraVideo' | 'enrollCameraVideo'

interface Camera {
  stream?: MediaStream
  /** The last request: what an earlier one brings is closed again. */
  asked: number
  zoom: number
  range: { min: number; max: number; step: number }
  /** The camera itself zooms; otherwise its picture is enlarged. */
  supportsHardware: boolean
}
const AS_IS = { min: 1, max: 5, step: 0.1 }
const camera = (): Camera => ({ asked: 0, zoom: 1, range: AS_IS, supportsHardware: false })
const cameras = { cameraVideo: camera(), patrolCameraVideo: camera(), enrollCameraVideo: camera() }

/** One for all: the next camera that opens looks the way that was chosen last. */
export const cameraFacing = { mode: 'user' as 'user' | 'environment' }
export const isCameraOn = (id: CameraId) => !!cameras[id].stream

/** What browsers know of a camera beyond the standard types. */
type More = { torch?: boolean; zoom?: { min?: number; max?: number; step?: number } }
const trackOf = (id: CameraId) => cameras[id].stream?.getVideoTracks()[0]
const abilities = (id: CameraId) => (trackOf(id)?.getCapabilities?.() ?? {}) as More
const demand = (id: CameraId, wish: object) => trackOf(id)?.applyConstraints({ advanced: [wish] })

function stop(id: CameraId) {
  const one = cameras[id]
  one.asked++
  for (const track of one.stream?.getTracks() ?? []) track.stop()
  one.stream = undefined
}
export function stopAllCameras() {
  for (const id of Object.keys(cameras) as CameraId[]) stop(id)
  redraw()
}

async function open(id: CameraId) {
  const one = cameras[id]
  stop(id)
  const asked = one.asked
  const size = { width: { ideal: 640 }, height: { ideal: 480 } }
  const stream = await navigator.mediaDevices.getUserMedia({ video: { facingMode: cameraFacing.mode, ...size } })
  if (one.asked !== asked) return stream.getTracks().forEach((track) => track.stop())
  Object.assign(one, { stream, zoom: 1 })
  // Taken away by a locked screen or another application: the start button comes back.
  trackOf(id)?.addEventListener('ended', () => {
    if (one.stream !== stream) return
    stop(id)
    redraw()
  })
  const { zoom } = abilities(id)
  one.supportsHardware = !!zoom
  one.range = { min: zoom?.min || AS_IS.min, max: zoom?.max || AS_IS.max, step: zoom?.step || AS_IS.step }
  drawNow()
}

export async function initCamera(id: CameraId) {
  try {
    await open(id)
  } catch (error) {
    console.error('[camera]', error)
    redraw()
    await showAlert('Không thể truy cập camera. Vui lòng cấp quyền camera.', 'Camera')
  }
}

export async function switchCamera(id: CameraId = 'cameraVideo') {
  const turn = () => (cameraFacing.mode = cameraFacing.mode === 'user' ? 'environment' : 'user')
  turn()
  try {
    await open(id)
    showToast(cameraFacing.mode === 'user' ? 'Camera trước' : 'Camera sau', 'success')
  } catch (error) {
    console.error('[camera]', error)
    turn()
    redraw()
    showToast('Không thể chuyển camera', 'error')
  }
}

export function toggleFlash(id: CameraId = 'cameraVideo') {
  if (!isCameraOn(id)) return
  if (!abilities(id).torch) return showToast('Thiết bị không hỗ trợ đèn flash', 'warning')
  const on = (trackOf(id)!.getSettings() as { torch?: boolean }).torch
  demand(id, { torch: !on })?.catch((error) => console.warn('[torch]', error))
  showToast(on ? 'Đèn flash tắt' : 'Đèn flash bật', 'info')
}

async function setZoom(id: CameraId, level: number) {
  const one = cameras[id]
  one.zoom = level
  if (one.supportsHardware)
    try {
      await demand(id, { zoom: level })
    } catch (error) {
      console.warn('[zoom]', error)
      one.supportsHardware = false
    }
  redraw()
}

/** The slider with its value, for a camera that looks at things far away. */
export function zoomControl(id: CameraId) {
  const { zoom, range } = cameras[id]
  return html`<label class="d-flex align-items-center gap-2 my-2">
    <span class="text-nowrap">🔍 Zoom</span>
    <input
      type="range"
      class="form-range flex-fill"
      min=${range.min}
      max=${range.max}
      step=${range.step}
      .value=${String(zoom)}
      @input=${(event: Event) => setZoom(id, Number((event.target as HTMLInputElement).value))}
    />
    <b style="min-width:3rem">${showNumber(zoom, 1)}x</b>
  </label>`
}

// ---- the picture

/** With `autoplay` it would stand still while it is scrolled away, and the next photo show whoever was there before. */
export const playVideo = ({ target }: Pick<Event, 'target'>) =>
  void (target as HTMLVideoElement).play().catch(console.warn)

const videoOf = (id: CameraId) => document.getElementById(id) as HTMLVideoElement | null

/** A telephone that slept may have stopped the picture. */
if (typeof document !== 'undefined')
  document.addEventListener('visibilitychange', () => {
    for (const id of Object.keys(cameras) as CameraId[]) {
      const video = videoOf(id)
      if (!document.hidden && isCameraOn(id) && video?.paused) playVideo({ target: video })
    }
  })

/**
 * The video with a button over it while it is off. `over` lies on the picture. `live`: the template would otherwise hand
 * the stream over at every redraw, and the picture go black.
 */
export function cameraView(id: CameraId, over: unknown = nothing) {
  const { stream, zoom, supportsHardware } = cameras[id]
  const enlarged = zoom > 1 && !supportsHardware ? `transform:scale(${zoom})` : ''
  return html`<video
      id=${id}
      muted
      playsinline
      style=${enlarged}
      .srcObject=${live(stream ?? null)}
      @loadedmetadata=${playVideo}
    ></video>
    ${over}
    ${
      stream
        ? nothing
        : html`<div class="k-cam-off">
            <span class="display-4" aria-hidden="true">📷</span>
            <span>Nhấn nút bên dưới để bật camera</span>
            <button type="button" class="btn btn-primary" @click=${() => start(id)}>📸 Bắt đầu Camera</button>
          </div>`
    }`
}

/** On small telephones the picture stands in the middle then, with its button below. */
async function start(id: CameraId) {
  await initCamera(id)
  videoOf(id)?.parentElement?.scrollIntoView({ block: 'center', behavior: 'smooth' })
}

/** The picture that the camera shows now, as large as the camera gives it; undefined while there is none. */
export function frameOf(id: CameraId) {
  const video = videoOf(id)
  if (!video?.videoWidth || video.paused || !isCameraOn(id)) return undefined // a picture that stands still shows the last person
  const canvas = document.createElement('canvas')
  Object.assign(canvas, { width: video.videoWidth, height: video.videoHeight })
  canvas.getContext('2d')!.drawImage(video, 0, 0)
  return canvas
}

export const jpegOf = (canvas: HTMLCanvasElement, quality = 0.8) =>
  new Promise<Blob>((done, fail) =>
    canvas.toBlob(
      (picture) => (picture ? done(picture) : fail(new Error('Không chụp được ảnh'))),
      'image/jpeg',
      quality,
    ),
  )

/** The whole screen lights up: a picture was taken. */
export function showCameraFlash() {
  const flash = Object.assign(document.createElement('div'), { className: 'k-flash' })
  document.body.append(flash)
  setTimeout(() => flash.remove(), 300)
}

publish({ initCamera, stopAllCameras, switchCamera, toggleFlash, showCameraFlash })
