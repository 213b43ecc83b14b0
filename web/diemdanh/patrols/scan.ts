// A surprise check: who works on this lot? The camera looks at the person; the device says the name, or raises an alarm.
import { html } from 'lit-html'
import { button } from '#components/button'
import { showToast } from '#components/toast'
import { reasonOf } from '#utils/reason'
import { cameraView, frameOf, jpegOf, switchCamera, toggleFlash, zoomControl } from '#diemdanh/camera/camera'
import type { Person } from '#diemdanh/checkin/core/record'
import { openResult } from '#diemdanh/checkin/result'
import { addWatermark } from '#diemdanh/checkin/watermark'
import { recognizeFaceFromImage } from '#diemdanh/faces/matching'
import { faceModels } from '#diemdanh/faces/models'
import { getAllRegisteredFaces } from '#diemdanh/faces/store'
import { addCard, hideLoading, showLoading } from '#diemdanh/page'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { showPatrolAlert, showPatrolNoDataAlert } from './alarm'
import { savePatrolLog } from './log'

interface Identified extends Person {
  code?: string
  department?: string
}

/**
 * `confidence` is a percentage; at 0, the default, its line is left out.
 */
function showPatrolResult(person: Identified, confidence = 0) {
  const { name, employeeCode, code: short = '', department, assignedLot, lookalike } = person
  const code = employeeCode || short
  const sure = html`<b class="text-success">${showNumber(confidence, 1)}%</b>`
  openResult({
    title: 'Kết quả kiểm tra',
    words: ['✅', 'Đã xác minh!', `${name} - ${code}`],
    facts: {
      'Họ tên': name,
      'Mã NV': code || '--',
      ...(lookalike && { 'Cũng có thể là': `${lookalike.name} - ${lookalike.employeeCode}` }),
      'Phòng ban': department || '--',
      'Lô phân công': assignedLot || '--',
      ...(confidence > 0 && { 'Độ chính xác': sure }),
    },
    next: ['Kiểm tra tiếp', captureAndIdentify],
  })
}

/** Answers what is still under way: the next scan does not wait for the network. */
async function identify(frame: HTMLCanvasElement): Promise<{ saving?: Promise<unknown> }> {
  const { success, employee, confidence, reason, message } = await recognizeFaceFromImage(frame)
  hideLoading()
  if (success && employee) {
    // Shown before the photo is encoded and marked, so the person does not wait for either.
    showPatrolResult(employee, confidence)
    navigator.vibrate?.(100)
    const proof = await addWatermark(await jpegOf(frame))
    // Wrapped in an object because an async function that returned the bare promise would wait for
    // it, and with it the next scan.
    return { saving: savePatrolLog('IDENTIFIED', employee, proof) }
  }
  // With nobody to compare with, the face says nothing about the person: no patrol is saved and no
  // stranger reported.
  if (reason === 'NO_REGISTERED') {
    showPatrolNoDataAlert()
    return {}
  }
  const photo = await jpegOf(frame)
  // Not awaited, so the alarm opens while the watermark and the saving go on. It gets the unmarked
  // photo and this promise.
  const saving = addWatermark(photo).then((proof) => savePatrolLog('UNKNOWN', undefined, proof))
  showPatrolAlert(photo, message, saving)
  navigator.vibrate?.([200, 100, 200, 100, 200])
  // The toast follows a finished saving; a failure passes it by and reaches the `catch` in
  // `captureAndIdentify`.
  return { saving: saving.then(() => showToast(message || 'Không nhận diện được', 'warning')) }
}

function fail(error: unknown) {
  console.error('[patrol]', error)
  showToast(`Lỗi: ${reasonOf(error)}`, 'error')
}

let busy = false
async function captureAndIdentify() {
  if (busy) return
  if (!faceModels.ready) return showToast('Đang tải AI models... Vui lòng đợi', 'warning')
  // Set before the first `await`, so a second tap is turned away even while the faces are still
  // being read. The checks above return without having to reset it.
  busy = true
  try {
    if (!(await getAllRegisteredFaces()).length) {
      showToast('⚠️ Chưa có dữ liệu khuôn mặt! Vui lòng đồng bộ từ Cloud.', 'warning')
      return showPatrolNoDataAlert()
    }
    const frame = frameOf('patrolCameraVideo')
    // The returns inside `try` pass through `finally` too, which frees the next scan.
    if (!frame) return showToast('Camera chưa có hình. Nhấn "Bắt đầu Camera" trước.', 'warning')
    showLoading('Đang xác minh danh tính...')
    const { saving } = await identify(frame)
    // The saving outlives this call and its `try`, so it needs its own handler; otherwise its
    // failure would go unreported on the screen.
    saving?.catch(fail)
  } catch (error) {
    fail(error)
  } finally {
    // `identify` hides the cover once the recognition has answered; this one counts when the
    // recognition throws.
    hideLoading()
    busy = false
  }
}

const hint = html`<div class="k-cam-say">Quét khuôn mặt để kiểm tra</div>`

addCard(
  'patrol',
  10,
  'patrolCamera',
  () =>
    html`<h2 class="h5">🔍 Kiểm tra đột xuất</h2>
      <p>Quét khuôn mặt để xác minh danh tính người đang làm việc trên lô.</p>
      <div class="k-cam" style="aspect-ratio:4/3">${cameraView('patrolCameraVideo', hint)}</div>
      <div class="d-flex align-items-center justify-content-around my-3">
        ${button('⚡', () => toggleFlash('patrolCameraVideo'), { title: 'Đèn' })}
        <button type="button" id="patrolScanBtn" class="k-shoot" @click=${captureAndIdentify}>
          <span class="k-icon" aria-hidden="true">🔍</span>Quét
        </button>
        ${button('🔄', () => switchCamera('patrolCameraVideo'), { title: 'Chuyển camera' })}
      </div>
      ${zoomControl('patrolCameraVideo')}`,
)

publish({ captureAndIdentify, showPatrolResult })
