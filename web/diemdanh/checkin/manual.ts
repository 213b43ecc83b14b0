// Checks somebody in without a face: after failed tries, or for people who refused its use.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { busyButton } from '#components/busy-button'
import { showAlert } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { personalPhoto } from '#diemdanh/personal-photo'
import { drawNow, redraw, typed } from '#components/screens'
import { frameOf, jpegOf } from '#diemdanh/camera/camera'
import { allowedUnits, catalogue, loadCat } from '#diemdanh/enrolment/catalogue'
import { type Enrolled, enrolmentId, type RosterWorker } from '#diemdanh/enrolment/core/roster'
import { getAllRegisteredFaces } from '#diemdanh/faces/store'
import { addCard, hideLoading, isManager, showLoading } from '#diemdanh/page'
import { NO_FACE_REASON } from '#records/checkins'
import type { FaceEnrolment } from '#records/faces'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { db } from '#utils/db'
import { callFunction } from '#utils/server/functions'
import { publish } from '#utils/modules'
import { attempts, keptText } from './capture'
import { findPeople, type Listed, peopleOf } from './core/people'
import { MANUAL_REASONS } from './core/record'
import { byHand, saveCheckin } from './record'
import { showResult } from './result'
import { updateCameraHint } from './screen'
import { addWatermark } from './watermark'

const reasons = { '': '-- Chọn lý do --', ...MANUAL_REASONS }

const form = { open: false, hint: '', reason: '', problem: '' }
const PHOTO = 'Chọn tên người lao động và lý do. Ảnh trong camera được lưu làm bằng chứng.'

// ---- people

const MAX_AGE_MS = 600_000
let people: { list: Listed[]; at: number } | undefined

/** Of the units whose faces this person's device may keep; the numbers of the faces stay at the server. */
async function enrolled(): Promise<[id: string, face: FaceEnrolment][]> {
  await loadCat()
  const units = allowedUnits()
  if (!units.length) return []
  const isAll = units.length > 1 && units.length === catalogue?.units.length
  const asked = isAll ? [''] : units.map(({ id }) => id)
  const found = await Promise.all(asked.map((unit) => callFunction<Enrolled[]>('unitFaces', { unit })))
  return found.flat().flatMap((face) => (face.status === 'active' ? [[face.id, face]] : []))
}
/** Without a network. */
const onDevice = async (): Promise<[id: string, face: FaceEnrolment][]> =>
  (await getAllRegisteredFaces()).map(({ employeeId, employeeName: name, employeeCode }) => [
    employeeId,
    { name, employeeCode },
  ])

/** Who may be checked in from this device. */
export async function knownPeople() {
  if (people && Date.now() - people.at < MAX_AGE_MS) return people.list
  let fresh = true
  const [faces, staff] = await Promise.all([
    enrolled().catch(async (error) => {
      fresh = false
      const known = await onDevice().catch(() => [])
      if (!known.length) throw error
      return known
    }),
    CatalogCache.list<Personnel & { id: string }>(db, PERSONNEL).catch(() => []),
  ])
  const list = peopleOf(
    faces,
    staff.map((person) => [person.id, person]),
    listed(catalogue?.workers),
  )
  if (fresh) people = { list, at: Date.now() }
  return list
}

function listed(workers: readonly RosterWorker[] = []) {
  const own = new Set(allowedUnits().map(({ id }) => id))
  return workers.map(({ code, name, unit }) => {
    const elsewhere = own.has(unit) ? '' : catalogue!.units.find(({ id }) => id === unit)?.name
    return { id: enrolmentId(catalogue!, code), name, code, own: own.has(unit), elsewhere }
  })
}

/** With who has left since: photos of the last days of a contract wait for their reviewer until the next week. */
export async function peopleOn(day: string): Promise<Listed[]> {
  const now = await knownPeople()
  const known = new Set(now.map(({ id }) => id))
  const left = listed(catalogue?.leftSince(day)).filter(({ id }) => !known.has(id))
  return [...peopleOf([], [], left), ...now]
}

let found: Listed[] | undefined
export async function searchEmployeeForManual(text: string) {
  form.problem = ''
  if (text.trim().length < 2) {
    found = undefined
    return redraw()
  }
  try {
    const list = await knownPeople()
    if (typed('searchEmployee') === text) found = findPeople(list, text)
  } catch (error) {
    form.problem = `Không tải được danh sách: ${reasonOf(error)}`
  }
  redraw()
}

export function selectManualEmployee(person: Listed) {
  byHand.person = person
  redraw()
}

const row = (person: Listed) => {
  const { id, name, employeeCode, assignedLot, elsewhere, photo } = person
  return html`<button
    type="button"
    class=${byHand.person?.id === id ? 'list-group-item d-flex gap-2 text-start w-100 bg-warning-subtle' : 'list-group-item d-flex gap-2 text-start w-100'}
    aria-pressed=${byHand.person?.id === id}
    @click=${() => selectManualEmployee(person)}
  >
    ${
      photo
        ? html`<img class="k-avatar" src=${personalPhoto(photo)} alt="" />`
        : html`<span class="k-avatar" aria-hidden="true">${name[0]}</span>`
    }
    <span><b>${name}</b><br /><small>${employeeCode} • ${assignedLot || elsewhere || 'Chưa phân lô'}</small></span>
  </button>`
}

const MAX_ROWS = 30
export const renderManualEmployeeList = () =>
  found?.length
    ? html`<div class="list-group">${repeat(found.slice(0, MAX_ROWS), ({ id }) => id, row)}</div>
        ${found.length > MAX_ROWS ? html`<p class="text-secondary my-2">… còn ${found.length - MAX_ROWS} người: gõ thêm tên hoặc mã.</p>` : nothing}`
    : found
      ? html`<p class="text-center text-secondary">Không tìm thấy</p>`
      : nothing

// ---- the form

/** After failed tries. */
export function showManualOverride() {
  form.open = true
  form.hint = 'Không nhận diện được sau 3 lần. Vui lòng điểm danh thủ công.'
  updateCameraHint('Vui lòng điểm danh thủ công')
  drawNow()
  document.getElementById('manualOverrideSection')?.scrollIntoView({ block: 'start', behavior: 'smooth' })
}

function withoutFace() {
  const after = isManager()
    ? 'Bạn là người quản lý — xác nhận của bạn được ghi nhận ngay.'
    : 'Bản ghi sẽ chờ quản lý trực tiếp duyệt.'
  return `Dành cho người không đồng ý dùng khuôn mặt: chọn tên người lao động. Không chụp ảnh, không nhận diện. ${after}`
}
/** For somebody who does not agree to the use of his face: nothing is photographed. */
export function moDiemDanhKhongKhuonMat() {
  form.open = true
  form.reason = NO_FACE_REASON
  form.hint = withoutFace()
  drawNow()
  document.getElementById('manualOverrideSection')?.scrollIntoView({ block: 'start', behavior: 'smooth' })
  document.getElementById('searchEmployee')?.focus({ preventScroll: true })
}

/** A broken camera is still broken for the next one. */
function withBrokenCamera() {
  moDiemDanhKhongKhuonMat()
  Object.assign(form, { reason: 'camera_broken', hint: PHOTO })
  redraw()
}

/** What the record says: the code, or the words that were typed for another reason. */
const getExceptionReason = () => (form.reason === 'other' ? typed('otherReason') : form.reason)

/** What is missing, in words. */
function missing() {
  if (!byHand.person) return 'Chọn người cần điểm danh.'
  if (!form.reason) return 'Chọn lý do.'
  return getExceptionReason() ? '' : 'Nhập lý do.'
}

async function evidence() {
  if (form.reason === NO_FACE_REASON) return undefined
  const frame = frameOf('cameraVideo')
  if (frame) return addWatermark(await jpegOf(frame))
  if (form.reason === 'camera_broken') return undefined
  throw new Error('Camera chưa có hình. Bật camera để chụp ảnh làm bằng chứng.')
}

export async function submitManualCheckin() {
  const { person } = byHand
  if (!person || missing()) return
  byHand.reason = getExceptionReason()
  const noFace = form.reason === NO_FACE_REASON
  const isBroken = form.reason === 'camera_broken'
  const approved = noFace && isManager()
  showLoading('Đang lưu điểm danh...')
  let end
  try {
    end = await saveCheckin(undefined, 'MANUAL_OVERRIDE', await evidence())
  } catch (error) {
    hideLoading()
    return showAlert(`Lỗi: ${reasonOf(error)}`)
  }
  hideLoading()
  Object.assign(byHand, { person: undefined, reason: '' })
  Object.assign(form, { open: false, reason: '', problem: '' })
  attempts.failed = 0
  found = undefined
  updateCameraHint('')
  // The next one is entered the same way: the camera may be off, and nobody is to be photographed unasked.
  const next = noFace ? moDiemDanhKhongKhuonMat : isBroken ? withBrokenCamera : undefined
  if (end === 'kept') showResult('pending', undefined, keptText(person), true, next)
  else showResult(approved && end === 'stored' ? 'success' : 'pending', person, undefined, true, next)
}

const section = () =>
  html`<div id="manualOverrideSection" class="card mb-3 border-warning">
    <div class="card-body">
      <h2 class="h5">⚠️ Điểm danh thủ công</h2>
      <p id="manualOverrideHint">${form.hint}</p>
      <label class="form-label" for="searchEmployee">Tìm nhân viên</label>
      <input
        id="searchEmployee"
        class="form-control"
        type="search"
        autocomplete="off"
        placeholder="Nhập mã hoặc tên nhân viên..."
        @input=${(event: Event) => searchEmployeeForManual((event.target as HTMLInputElement).value.trim())}
      />
      ${form.problem ? html`<p class="text-danger" role="alert">${form.problem}</p>` : nothing}
      <div id="manualEmployeeList" class="my-2" style="max-height:18rem;overflow:auto">
        ${renderManualEmployeeList()}
      </div>
      <label class="form-label" for="exceptionReason">Lý do</label>
      <select
        id="exceptionReason"
        class="form-select mb-2"
        .value=${form.reason}
        @change=${(event: Event) => {
          form.reason = (event.target as HTMLSelectElement).value
          form.hint = form.reason === NO_FACE_REASON ? withoutFace() : PHOTO // what it says of photos is true
          redraw()
        }}
      >
        ${Object.entries(reasons).map(([value, label]) => html`<option value=${value} ?selected=${value === form.reason}>${label}</option>`)}
      </select>
      ${
        form.reason === 'other'
          ? html`<div id="otherReasonGroup" class="mb-2">
              <label class="form-label" for="otherReason">Mô tả lý do</label>
              <input id="otherReason" class="form-control" placeholder="Nhập lý do..." @input=${redraw} />
            </div>`
          : nothing
      }
      ${busyButton('Xác nhận điểm danh thủ công', submitManualCheckin, {
        id: 'submitManualBtn',
        look: 'btn btn-primary w-100',
        disabled: !!missing(),
      })}
      ${missing() ? html`<small class="text-secondary">${missing()}</small>` : nothing}
    </div>
  </div>`

addCard(
  'checkin',
  25,
  'checkinByHand',
  () =>
    html`<button type="button" class="btn btn-outline-secondary w-100 mb-3" @click=${moDiemDanhKhongKhuonMat}>
        🙋 Điểm danh không dùng khuôn mặt
      </button>
      ${form.open ? section() : nothing}`,
)

publish({ showManualOverride, moDiemDanhKhongKhuonMat, submitManualCheckin })
