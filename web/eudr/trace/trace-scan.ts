// Reads a trace code with the camera.
import { html } from 'lit-html'
import { type Dialog, openDialog } from '#components/dialog'
import { mount } from '#components/page/mount'
import { showToast } from '#components/toast'
import { type Asked, readPayload } from './trace-address'
import { bilingual } from './trace-language'

/**
 * Set while the scanner is open. startScan also reads it after the camera prompt to learn whether
 * the person has closed the dialog in the meantime.
 */
let dialog: Dialog | undefined
let stream: MediaStream | undefined
let frame = 0

/**
 * Can be called at any time, also twice or with nothing open.
 */
export function stopScan() {
  cancelAnimationFrame(frame)
  for (const track of stream?.getTracks() ?? []) track.stop()
  stream = undefined
  // Cleared before closing, because the dialog's closed callback is this same function: the second
  // call then finds no dialog and ends.
  const open = dialog
  dialog = undefined
  open?.close()
}

export async function startScan(found: (asked: Asked) => unknown) {
  const decode = await import('jsqr').then(
    ({ default: read }) => read,
    () => undefined,
  )
  // Checked before the dialog opens, so a failed download shows a message and no empty window.
  if (!decode) return showToast(bilingual('Chưa tải thư viện quét QR', 'QR scanning library not loaded'), 'error')
  stopScan()
  const start = async (box: HTMLElement) => {
    const video = box as HTMLVideoElement
    try {
      const opened = await navigator.mediaDevices.getUserMedia({ video: { facingMode: 'environment' } })
      // stopScan had no stream to stop at that moment, so the camera just granted would stay on.
      if (!dialog) return opened.getTracks().forEach((track) => track.stop()) // closed meanwhile
      stream = opened
      video.srcObject = opened
      await video.play()
    } catch (error) {
      const reason = (error as Error).message
      showToast(bilingual(`Không truy cập được camera: ${reason}`, `Cannot access the camera: ${reason}`), 'error')
      return stopScan()
    }
    const canvas = document.createElement('canvas')
    const surface = canvas.getContext('2d', { willReadFrequently: true })!
    const look = () => {
      // stopScan clears the stream, which also ends this loop.
      if (!stream) return
      const { videoWidth: width, videoHeight: height } = video
      // The width is 0 until the video knows its size, and getImageData throws on an empty area.
      if (width && video.readyState >= video.HAVE_CURRENT_DATA) {
        Object.assign(canvas, { width, height })
        surface.drawImage(video, 0, 0)
        const text = decode(surface.getImageData(0, 0, width, height).data, width, height)?.data
        if (text) {
          // Camera and dialog are shut before the result is passed on, so one code is reported
          // once.
          stopScan()
          return void found(readPayload(text))
        }
      }
      frame = requestAnimationFrame(look)
    }
    look()
  }
  dialog = openDialog({
    title: bilingual('📷 Quét mã QR', '📷 Scan QR code'),
    cancel: bilingual('Đóng', 'Close'),
    guard: false,
    body: () =>
      html`<video class="w-100 rounded bg-dark" playsinline muted ${mount((box) => void start(box))}></video>`,
    closed: stopScan,
  })
}
