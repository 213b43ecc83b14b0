// Checks people in as the camera sees them: one after the other, or everybody in view at once.
import { html } from 'lit-html'
import { showAlert } from '#components/dialog'
import { whenSent } from '#utils/network'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { frameOf, isCameraOn, jpegOf, showCameraFlash } from '#diemdanh/camera/camera'
import {
  DETECTION_INTERVAL,
  MULTIPLE_FACES_COOLDOWN,
  MULTIPLE_FACES_INTERVAL,
  RECOGNITION_COOLDOWN,
} from '#diemdanh/constants'
import { faceEngine } from '#diemdanh/faces/engine'
import { matchFaceWithDatabase } from '#diemdanh/faces/matching'
import { faceModels } from '#diemdanh/faces/models'
import { getAllRegisteredFaces } from '#diemdanh/faces/store'
import { incrementTodayRecognitionsCount, showSuccessAnimation } from '#diemdanh/faces/success'
import { sendLocalNotification } from '#diemdanh/notices/notices'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { clearFaceOverlay, drawDetectionBox, drawFaceBoxWithLabel } from './boxes'
import { isGuardBlocked } from './gates'
import { blockIfNoOwnFace } from './own-face'
import { whenPhotoMode } from './photo-mode'
import { type Person, saveCheckin } from './record'
import { scanning, updateCameraHint } from './screen'
import { isOfTeam, isTeamChosen } from './team'
import { addWatermark } from './watermark'

interface Mode {
  on: boolean
  timer?: ReturnType<typeof setInterval>
  /** A look is still under way: the next one waits its turn. */
  looking: boolean
}
const live: Mode = { on: false, looking: false }
const many: Mode = { on: false, looking: false }

/** When anybody was last recognised, and each person checked in; milliseconds. */
let lastRecognitionTime = 0
const recentlyCheckedInUsers = new Map<string, number>()
/** A doubtful look is remembered apart: whoever only looks like somebody does not keep him from his check-in. */
const keyOf = ({ id, isUnsure }: Person) => (isUnsure ? `${id}?` : id)
const wasSeen = (key: string) => Date.now() - (recentlyCheckedInUsers.get(key) ?? 0) < MULTIPLE_FACES_COOLDOWN
/** Who is checked in already and turns his head gives no second one; of two who look alike it may be the other. */
const isRecent = (person: Person) => wasSeen(keyOf(person)) || (!person.lookalike && wasSeen(person.id))

/** Looks that may fail to say who it is until a reviewer has to: the next one may be clearer. */
const MAX_DOUBTS = 3
const doubts = new Map<string, number>()
function mayGetClearer(person: Person) {
  if (!person.isUnsure) {
    doubts.delete(`${person.id}?`)
    return false
  }
  const count = (doubts.get(keyOf(person)) ?? 0) + 1
  doubts.set(keyOf(person), count % MAX_DOUBTS)
  return count < MAX_DOUBTS
}

function run(mode: Mode, every: number, look: () => Promise<unknown>) {
  stop(mode)
  mode.timer = setInterval(async () => {
    if (mode.looking || !mode.on || !faceModels.ready || !isCameraOn('cameraVideo')) return
    mode.looking = true
    try {
      await look()
    } catch (error) {
      console.warn('[hands-free]', error)
    }
    mode.looking = false
  }, every)
}
function stop(mode: Mode) {
  clearInterval(mode.timer)
  mode.timer = undefined
  clearFaceOverlay()
}

const facesOf = async (frame: HTMLCanvasElement) => (await faceEngine()).look(frame)

/** Stores it with the picture in which the person was found; what fails is told, and tried again at the next look. */
async function record(
  person: Person,
  confidence: number,
  method: 'FACE_ID_LIVE' | 'FACE_ID_MULTIPLE',
  frame: HTMLCanvasElement,
) {
  if (isRecent(person)) return false // both ways of looking may have seen him
  recentlyCheckedInUsers.set(keyOf(person), Date.now())
  try {
    const end = await saveCheckin(person, method, await addWatermark(await jpegOf(frame)), confidence)
    if (end === 'waits') return false // told by who sent it
    const [label, icon] = method === 'FACE_ID_LIVE' ? ['Live Detection', '🎯'] : ['Multiple Faces', '👥']
    incrementTodayRecognitionsCount()
    const text = `${person.name} - ${showNumber(confidence, 1)}% (${label})`
    sendLocalNotification('✅ Điểm danh thành công', text, icon)
    showCameraFlash()
    if (end === 'kept') showToast(`${person.name}: đã lưu offline, sẽ gửi ${whenSent()}`, 'info')
    return true
  } catch (error) {
    recentlyCheckedInUsers.delete(keyOf(person))
    console.error('[hands-free]', error)
    showToast(`Chưa lưu được điểm danh của ${person.name}: ${reasonOf(error)}`, 'error')
    return false
  }
}

// ---- one after the other

const SCANNING = '🎯 Live Detection đang hoạt động...'

async function toggleLiveDetection() {
  if (!live.on && (blockIfNoOwnFace() || isGuardBlocked() || !isTeamChosen())) return
  live.on = !live.on
  redraw()
  if (live.on) await startLiveDetection()
  else {
    stop(live)
    updateCameraHint('')
  }
}

async function startLiveDetection() {
  const refuse = () => {
    live.on = false
    stop(live)
    redraw()
  }
  if (!faceModels.ready) {
    refuse()
    return showAlert('AI models chưa sẵn sàng. Vui lòng đợi.')
  }
  const faces = await getAllRegisteredFaces().catch(() => [])
  if (!live.on) return
  if (!faces.length) {
    refuse()
    const text = '⚠️ Chưa có dữ liệu khuôn mặt! Vui lòng đồng bộ từ Cloud trước khi bật Live Detection.'
    return showToast(text, 'warning')
  }
  run(live, DETECTION_INTERVAL, performLiveDetection)
  updateCameraHint(SCANNING)
}

async function performLiveDetection() {
  const frame = frameOf('cameraVideo')
  if (!frame) return
  const faces = await facesOf(frame)
  if (!live.on) return
  if (!many.on) {
    clearFaceOverlay(frame)
    for (const { box } of faces) drawDetectionBox(box)
  }
  if (!faces[0] || Date.now() - lastRecognitionTime < RECOGNITION_COOLDOWN) return
  const { employee, confidence = 0 } = await matchFaceWithDatabase(faces[0].descriptor)
  if (!employee || isRecent(employee) || mayGetClearer(employee)) return // whoever stays before the camera is not checked in again and again
  lastRecognitionTime = Date.now()
  if (await isOfTeam(employee.id)) void performAutoCheckin(employee, confidence, frame)
  else showToast(`⚠️ ${employee.name} không thuộc tổ đang điểm danh!`, 'warning')
}

async function performAutoCheckin(employee: Person, confidence: number, frame: HTMLCanvasElement) {
  if (!(await record(employee, confidence, 'FACE_ID_LIVE', frame))) return
  showSuccessAnimation(employee.name, confidence, 'FACE_ID_LIVE')
  updateCameraHint(`✅ ${employee.name} - ${showNumber(confidence, 1)}%`)
  setTimeout(() => live.on && updateCameraHint(SCANNING), 3000)
}

// ---- everybody at once

function toggleMultipleFaces() {
  if (!many.on && !isTeamChosen()) return
  many.on = !many.on
  if (many.on) {
    if (live.on) void toggleLiveDetection()
    run(many, MULTIPLE_FACES_INTERVAL, performMultipleFacesDetection)
  } else stop(many)
  updateCameraHint(many.on ? '👥 Chế độ nhiều người - Đứng vào khung hình' : live.on ? SCANNING : '')
}

async function performMultipleFacesDetection() {
  const frame = frameOf('cameraVideo')
  if (!frame) return
  const faces = await facesOf(frame)
  const matches = await Promise.all(faces.map(({ descriptor }) => matchFaceWithDatabase(descriptor)))
  if (!many.on) return
  clearFaceOverlay(frame)
  for (const [at, { employee, confidence = 0 }] of matches.entries()) {
    const { box } = faces[at]!
    if (!employee) {
      drawFaceBoxWithLabel(box, 'Không nhận diện được', 0)
      continue
    }
    const recent = isRecent(employee)
    drawFaceBoxWithLabel(box, `${employee.name}${employee.isUnsure ? '?' : ''}`, confidence, recent)
    if (!recent && !mayGetClearer(employee) && (await isOfTeam(employee.id)))
      void record(employee, confidence, 'FACE_ID_MULTIPLE', frame)
  }
}

// ---- the switches

const row = (
  mode: Mode,
  [id, icon, label]: readonly [string, string, string],
  [rest, busy]: readonly [string, string],
  toggle: () => unknown,
) =>
  html`<button
    type="button"
    id=${id}
    class=${mode.on ? 'btn btn-outline-secondary active w-100 mb-2' : 'btn btn-outline-secondary w-100 mb-2'}
    role="switch"
    aria-checked=${mode.on}
    @click=${toggle}
  >
    <span class="fs-4" aria-hidden="true">${icon}</span>
    <span class="flex-fill text-start">${label}<br /><small class="fw-normal">${mode.on ? busy : rest}</small></span>
    <span class="form-check form-switch m-0">
      <input
        class="form-check-input"
        type="checkbox"
        disabled
        aria-hidden="true"
        aria-label=${label}
        .checked=${mode.on}
        style="pointer-events:none;opacity:1"
      />
    </span>
  </button>`

Object.assign(scanning, {
  busy: () => live.on || many.on,
  dimmed: () => many.on,
  controls: () =>
    html`${row(live, ['liveDetectionToggle', '🎯', 'Live Detection'], ['Nhận diện tự động', '🟢 Đang quét...'], toggleLiveDetection)}
    ${row(many, ['multipleFacesToggle', '👥', 'Multiple Faces'], ['Nhận diện nhiều người', 'Đang quét nhiều khuôn mặt...'], toggleMultipleFaces)}`,
})
whenPhotoMode(() => live.on && toggleLiveDetection())

publish({ toggleLiveDetection, toggleMultipleFaces })
