// One press: a picture, a name, a record. After three failures the form for a check-in by hand opens.
import { showToast } from '#components/toast'
import { whenSent } from '#utils/network'
import { reasonOf } from '#utils/reason'
import { frameOf, jpegOf, showCameraFlash } from '#diemdanh/camera/camera'
import { recognizeFaceOffline } from '#diemdanh/faces/matching'
import { faceModels } from '#diemdanh/faces/models'
import { facesArriving, getAllRegisteredFaces } from '#diemdanh/faces/store'
import { incrementTodayRecognitionsCount, showSuccessAnimation } from '#diemdanh/faces/success'
import { sendLocalNotification } from '#diemdanh/notices/notices'
import { saveToOfflineQueue } from '#diemdanh/offline/queue'
import { hideLoading, showLoading } from '#diemdanh/page'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { isGuardBlocked } from './gates'
import { blockIfNoOwnFace } from './own-face'
import { type Person, saveCheckin } from './record'
import { showResult } from './result'
import { isTeamChosen } from './team'
import { addWatermark } from './watermark'

/** Presses that ended without a check-in since the last one that did. */
export const attempts = { failed: 0 }
const MAX_FAILED = 3

const NO_FACES = '⚠️ Chưa có dữ liệu khuôn mặt!'

/** What a check-in says when it waits for the network. */
export const keptText = ({ name }: Pick<Person, 'name'>) => `${name}: sẽ gửi ${whenSent()}`

/**
 * The message is a function because the count is known only after it has been raised: the first
 * failure reads 1/3, the second 2/3. The third shows no message but opens the form, and so does
 * each later one until the count is set back to 0.
 */
function fail(kind: 'warning' | 'error', message: (count: number) => string) {
  attempts.failed++
  if (attempts.failed >= MAX_FAILED) void import('./manual').then(({ showManualOverride }) => showManualOverride())
  else showResult(kind, undefined, message(attempts.failed))
}

let busy = false
export async function captureAndRecognize() {
  // Nothing is awaited between these checks and the next line, so two quick presses cannot both
  // get through.
  if (busy || blockIfNoOwnFace() || isGuardBlocked() || !isTeamChosen()) return
  busy = true
  try {
    await capture()
  } finally {
    // Also after an early return or an error, or the button would stay dead until the page is
    // loaded again.
    busy = false
  }
}

async function capture() {
  // Undefined means that the store could not be read, an empty list that it holds nobody. Only the
  // empty list ends the press here; after a failed read the picture is still taken.
  const faces = await getAllRegisteredFaces().catch(() => undefined) // a device that keeps none says so below
  if (faces && !faces.length && facesArriving.now)
    return showResult('warning', undefined, 'Khuôn mặt của đơn vị đang tải về máy. Đợi vài giây rồi chụp lại.')
  if (faces && !faces.length) {
    showToast(`${NO_FACES} Vui lòng đồng bộ từ Cloud.`, 'warning')
    const way = 'Vui lòng vào tab "Đăng ký" → "Đồng bộ Cloud" để tải dữ liệu.'
    return showResult('warning', undefined, `${NO_FACES}\n\n${way}`)
  }
  const frame = frameOf('cameraVideo')
  if (!frame) return showToast('Camera chưa có hình. Nhấn "Bắt đầu Camera" trước.', 'warning')
  showCameraFlash()
  showLoading('Đang nhận diện khuôn mặt...')
  try {
    // Made before the models are looked at, so a photo that goes into the queue carries its
    // watermark too.
    const photo = await addWatermark(await jpegOf(frame))
    // Without models the photo is kept with no name. This does not count as a failed attempt, and
    // neither does a missing picture or an empty store.
    if (!faceModels.ready) {
      await saveToOfflineQueue('checkin', photo)
      return showResult('pending', undefined, `Không nhận diện được. Đã lưu offline, sẽ xử lý ${whenSent()}`, false)
    }
    const found = await recognizeFaceOffline(frame) // the picture that is kept as evidence, not the next one
    const { employee, confidence = 0, reason, message } = found
    if (!found.success || !employee) {
      if (reason === 'NO_REGISTERED') return showResult('warning', undefined, `${NO_FACES}\nVui lòng đồng bộ từ Cloud.`)
      // A reason other than NO_MATCH, such as a picture that gave no usable face, brings its own
      // message if it has one. Only NO_MATCH is announced as a stranger, with two pulses of 200
      // ms.
      if (reason !== 'NO_MATCH')
        return fail('warning', (count) => message || `Không nhận diện được (${count}/${MAX_FAILED})`)
      navigator.vibrate?.([200, 100, 200])
      return fail('warning', (count) => `⚠️ NGƯỜI LẠ - Không có trong hệ thống\n(Lần thử ${count}/${MAX_FAILED})`)
    }
    showLoading('Đang lưu điểm danh...')
    const end = await saveCheckin(employee, 'FACE_ID_OFFLINE', photo, confidence)
    // Only after the record is saved: if saveCheckin throws, the press counts as a failure below.
    attempts.failed = 0
    // This check-in still waits for a decision, so there is no success animation, no count for
    // today and no notification.
    if (end === 'waits') return showResult('pending', employee, undefined, false)
    showSuccessAnimation(employee.name, confidence, 'FACE_ID_OFFLINE')
    incrementTodayRecognitionsCount()
    sendLocalNotification('✅ Điểm danh thành công', `${employee.name} - ${showNumber(confidence, 1)}%`, '🔒')
    // A check-in kept for the network is celebrated and counted like a sent one; only the result
    // says that it goes out later.
    if (end === 'kept') showResult('pending', undefined, keptText(employee), false)
    else showResult('success', employee)
  } catch (error) {
    console.error('[checkin]', error)
    fail('error', () => `Lỗi xử lý: ${reasonOf(error)}`)
  } finally {
    // Covers every way out after showLoading, the returns included, so the loading sign does not
    // stay over the page.
    hideLoading()
  }
}

publish({ captureAndRecognize })
