// Takes one still picture, shows it, and checks the person in from it.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { frameOf, showCameraFlash } from '#diemdanh/camera/camera'
import { faceEngine } from '#diemdanh/faces/engine'
import { matchFaceWithDatabase } from '#diemdanh/faces/matching'
import { faceModels } from '#diemdanh/faces/models'
import { hideLoading, showLoading } from '#diemdanh/page'
import { publish } from '#utils/modules'
import { keptText } from './capture'
import { momentAndPlace, saveCheckin, type Taken } from './record'
import { showResult } from './result'
import { addWatermark } from './watermark'

export const photoMode = { on: false }
/** Time and place are those of the photo, however late somebody is recognised in it. */
let taken: (Taken & { picture: HTMLCanvasElement; photo: Blob; address: string }) | undefined

const switched: (() => unknown)[] = []
/** Runs when the mode is switched on: nothing else may then scan the picture. */
export const whenPhotoMode = (run: () => unknown) => void switched.push(run)

export function togglePhotoMode() {
  photoMode.on = !photoMode.on
  clearPhotoPreview()
  if (!photoMode.on) return
  for (const run of switched) run()
  showToast('Photo Mode: Chụp ảnh rồi nhận diện', 'info')
}

async function capturePhoto() {
  const picture = frameOf('cameraVideo')
  if (!picture) return showToast('Camera chưa có hình. Nhấn "Bắt đầu Camera" trước.', 'warning')
  showCameraFlash()
  const now = momentAndPlace()
  const photo = await addWatermark(picture)
  clearPhotoPreview()
  taken = { ...now, picture, photo, address: URL.createObjectURL(photo) }
  redraw()
}

function clearPhotoPreview() {
  if (taken) URL.revokeObjectURL(taken.address)
  taken = undefined
  redraw()
}

let busy = false
async function recognizeFromPhoto() {
  if (busy) return
  if (!taken) return showToast('Chưa chụp ảnh', 'error')
  if (!faceModels.ready) return showToast('Face models chưa sẵn sàng. Vui lòng đợi.', 'error')
  busy = true
  showLoading('Đang nhận diện...')
  try {
    const { picture, photo, at, place } = taken
    const [face] = await (await faceEngine()).look(picture, { single: true })
    if (!face) return showToast('Không phát hiện khuôn mặt trong ảnh', 'error')
    const { employee, confidence = 0 } = await matchFaceWithDatabase(face.descriptor)
    if (!employee) return showResult('error', undefined, 'Không nhận diện được. Vui lòng thử lại.')
    const percent = Math.round(confidence)
    const end = await saveCheckin(employee, 'PHOTO_RECOGNITION', photo, percent, { at, place })
    if (end === 'waits') showResult('pending', employee, undefined, false)
    else if (end === 'kept') showResult('pending', undefined, keptText(employee), false)
    else showResult('success', employee, `Độ chính xác: ${percent}%`)
    clearPhotoPreview()
  } catch (error) {
    console.error('[photo]', error)
    showToast(`Lỗi nhận diện: ${reasonOf(error)}`, 'error')
  } finally {
    busy = false
    hideLoading()
  }
}

/** Over the camera's picture. */
export const photoPreview = () =>
  taken
    ? html`<div id="photoPreview" class="k-cam-over">
        <img src=${taken.address} alt="Ảnh vừa chụp" style="width:100%;height:100%;object-fit:cover" />
      </div>`
    : nothing

export const photoControls = () =>
  html`<div id="photoControls" class="d-grid gap-2 my-3">
    ${button('📷 Chụp ảnh', capturePhoto, { look: 'btn btn-primary' })}
    ${button('🔍 Nhận diện', recognizeFromPhoto, { id: 'recognizePhotoBtn', disabled: !taken })}
    ${button('🔄 Chụp lại', clearPhotoPreview, { disabled: !taken })}
  </div>`

publish({ togglePhotoMode, capturePhoto, clearPhotoPreview, recognizeFromPhoto })
