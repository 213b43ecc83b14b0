// Enrols a face: consent, five photos, and the numbers by which devices know the person.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import { ask, showAlert } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { drawNow, redraw } from '#components/screens'
import { showToast } from '#components/toast'
import {
  cameraView,
  cameraFacing,
  frameOf,
  initCamera,
  jpegOf,
  stopAllCameras,
  switchCamera,
} from '#diemdanh/camera/camera'
import { storePhoto } from '#diemdanh/checkin/evidence'
import { renderMyFace } from '#diemdanh/checkin/own-face'
import { enrollAngles } from '#diemdanh/constants'
import { knownAs } from '#diemdanh/faces/core/match'
import { extractFaceDescriptor } from '#diemdanh/faces/matching'
import { faceModels } from '#diemdanh/faces/models'
import { getAllRegisteredFaces, saveFaceDescriptor } from '#diemdanh/faces/store'
import {
  isAuditor,
  addCard,
  createImageFromBlob,
  hideLoading,
  isSecurityGuard,
  seesReviews,
  showLoading,
  whenOpened,
} from '#diemdanh/page'
import { type FaceEnrolment, FACES } from '#records/faces'
import { thisMoment } from '#utils/dates'
import { db, doc, serverTimestamp, setDoc } from '#utils/db'
import { publish } from '#utils/modules'
import { allowedUnits, catalogue, loadCat, unitOfWorker } from './catalogue'
import { type FaceConsent, hoiDongYKhuonMat } from './consent'
import { refreshRoster, rosterView } from './roster'

/**
 * These fields go together: without `doiId` the other two are ignored, both when a person is
 * selected and when the record is saved.
 */
interface Unit {
  doiId?: string
  toId?: string
  maNV?: string
}
/**
 * The consent is a required field, so nobody can be put into the enrolment without one.
 */
interface Selected extends Unit {
  id: string
  name: string
  employeeCode: string
  department: string
  khuonMatDongY: FaceConsent
}
/**
 * Position matters: the number of photos taken picks the next entry of enrollAngles, and the first
 * photo is the one the descriptor is computed from.
 */
interface Photo {
  angle: string
  photo: Blob
  /** Its address on this page. */
  preview: string
  /**
   * Part of the stored file's name. It is set once at the press, so a repeated save arrives at the
   * same name for the same photo.
   */
  at: number
}

/**
 * One enrolment at a time, shared by the camera steps, the saving and the card. The visible step
 * is derived from it by stepNow, so changing these values is what moves the card on.
 */
const enrolment = {
  person: undefined as Selected | undefined,
  photos: [] as Photo[],
  /** Whether the first photo shows a face; undefined until all is saved. */
  faceFound: undefined as boolean | undefined,
  /** Where it shows none, the face of an earlier enrolment goes on counting, whoever's it was. */
  hasFormerFace: false,
}
/**
 * The test is for undefined, not for falsehood: a saved enrolment without a recognisable face has
 * `faceFound` false and is still at step 3.
 */
const stepNow = () => (!enrolment.person ? 1 : enrolment.faceFound === undefined ? 2 : 3)

/**
 * Object addresses hold their photos in memory until revoked, so the old ones are released before
 * the list is dropped. The list is replaced, not emptied: captureEnrollPhoto notices by the new
 * array that the enrolment has changed while it waited.
 */
function begin(person?: Selected) {
  for (const { preview } of enrolment.photos) URL.revokeObjectURL(preview)
  Object.assign(enrolment, { person, photos: [], faceFound: undefined })
  showStep()
}
/**
 * Drawing comes first, so that the scroll acts on the new step's layout.
 */
function showStep() {
  drawNow()
  document.getElementById('enrolPlace')?.scrollIntoView({ block: 'start' })
}

export async function selectEnrollEmployee(id: string, name: string, code: string, department: string, unit?: Unit) {
  const uid = me.id
  // Asked before anything is changed: after a refusal, an enrolment already under way stays as it
  // was.
  const asked = { laChinhMinh: id === uid, ten: name, nguoiGhiUid: uid, toast: showToast }
  const khuonMatDongY = await hoiDongYKhuonMat(asked)
  if (!khuonMatDongY) return
  // Without a `doiId` the spread adds nothing, and save then looks the unit up by the employee
  // code.
  begin({ id, name, employeeCode: code, department, ...(unit?.doiId && unit), khuonMatDongY })
  // After begin, because the video element belongs to the photo step and exists once that step is
  // drawn.
  void initCamera('enrollCameraVideo')
}

export async function captureEnrollPhoto() {
  const { person, photos } = enrolment
  // Undefined once every angle has its photo, which makes further presses do nothing.
  const next = enrollAngles[photos.length]
  if (!person || !next) return
  const frame = frameOf('enrollCameraVideo')
  if (!frame) return showToast('Camera chưa có hình. Chờ vài giây rồi chụp lại.', 'warning')
  const photo = await jpegOf(frame)
  // Other presses can get in while the picture is being encoded. A different array means that the
  // enrolment was cancelled or begun anew; a different next angle means that another photo has
  // already taken this place.
  if (enrolment.photos !== photos || enrollAngles[photos.length] !== next) return // pressed twice
  photos.push({ angle: next.angle, photo, preview: URL.createObjectURL(photo), at: Date.now() })
  redraw()
  // The last photo starts the saving by itself. If that fails, the photos remain and the card
  // offers a button that calls saveEnrollment again.
  if (photos.length === enrollAngles.length) await saveEnrollment()
}

/** The wrong person was chosen, or stood before the camera. */
class OtherPerson extends Error {}

/** From then on both would wait for a reviewer at each check-in. */
async function askAboutTwin({ id, name, employeeCode }: Selected, descriptor: number[]) {
  const person = { employeeId: id, employeeName: name, employeeCode, descriptor, timestamp: '' }
  // An unreadable device list counts as empty, so the enrolment goes on without the question.
  const other = knownAs(await getAllRegisteredFaces().catch(() => []), person)
  if (!other) return
  // The loading display makes way for the question; save shows it again before the uploads.
  hideLoading()
  const title = `Khuôn mặt này đã đăng ký cho ${other.employeeName}`
  const text = `${other.employeeName} (${other.employeeCode}) và ${name} (${employeeCode}) sẽ khó phân biệt: mỗi lần điểm danh phải chờ duyệt.\n\nĐúng là hai người khác nhau thì lưu; nhầm người thì chụp lại.`
  // Thrown rather than returned, so that keepFace and save both stop before storing anything.
  // saveEnrollment catches it and starts the photos again for the same person.
  if (!(await ask({ title, text, yes: 'Vẫn lưu', no: 'Chụp lại', danger: true }))) throw new OtherPerson()
}

/** What this device knows of the face; undefined where none was found. */
async function keepFace(person: Selected, photo: Blob) {
  const { id, name, employeeCode } = person
  // Models that are not ready have the same outcome as a photo without a face: the photos are
  // still saved, but without a descriptor.
  if (!faceModels.ready) return undefined
  showLoading('Đang phân tích khuôn mặt với AI...')
  const descriptor = await extractFaceDescriptor(await createImageFromBlob(photo))
  if (!descriptor) return undefined
  // The question comes before the face is stored, so answering no leaves this device's faces
  // untouched.
  await askAboutTwin(person, Array.from(descriptor))
  // A failure here costs just the copy on this device: the descriptor is still returned and goes
  // into the enrolment record.
  await saveFaceDescriptor(id, name, employeeCode, descriptor, photo).catch((error) => console.warn('[faces]', error))
  return Array.from(descriptor)
}

/** Nothing for people who are no workers. */
async function unitOf(code: string): Promise<Unit> {
  // Without a catalogue the enrolment is not held up. A record saved with no `doiId` is one of
  // those that fixLegacy later tries to place.
  await loadCat().catch((error) => console.warn('[enrolment]', error))
  return unitOfWorker(code) ?? {}
}

/** The photos stay until all of it is saved; what has arrived is not sent again. */
async function save(person: Selected, photos: Photo[]) {
  if (!navigator.onLine) throw new Error('Không có mạng. Ảnh vẫn còn ở đây: nhấn "Lưu lại" khi có mạng.')
  const { id, name, employeeCode, department, khuonMatDongY } = person
  // The empty defaults keep undefined out of the record, which Firestore refuses as a field value
  // by default.
  const { doiId, toId = '', maNV = '' } = person.doiId ? person : await unitOf(employeeCode)
  // Before the uploads, so that a face rejected as the wrong person's costs no traffic. The first
  // photo exists because saveEnrollment has checked the number.
  const faceDescriptor = await keepFace(person, photos[0]!.photo)
  showLoading('Đang upload ảnh...')
  const faceImages: FaceEnrolment['faceImages'] = []
  for (const { angle, photo, at } of photos) {
    const url = await storePhoto(`face_enrollments/enroll_${id}_${angle}_${at}.jpg`, photo)
    // A time from this side, since Firestore does not accept a server timestamp inside an array.
    faceImages.push({ angle, url, uploadedAt: thisMoment().toISOString() })
  }
  showLoading('Đang lưu vào hệ thống...')
  // A marker that the server replaces with its own time when it writes; the cast merely satisfies
  // the Date type of the record.
  const now = serverTimestamp() as unknown as Date
  // Unit and descriptor are left out when unknown. As the write below names just the keys present
  // here, an earlier `faceDescriptor` then stays in the document, while the fields named are
  // replaced whole.
  const record: FaceEnrolment = {
    name,
    employeeCode,
    department,
    faceImages,
    hasOfflineDescriptor: !!faceDescriptor,
    enrolledAt: now,
    lastUpdated: now,
    enrolledBy: me.id,
    status: 'active',
    khuonMatDongY: { ...khuonMatDongY, at: now },
    ...(doiId && { doiId, toId, maNV }),
    ...(faceDescriptor && { faceDescriptor }),
  }
  // Whole fields: of an earlier consent nothing stays.
  await setDoc(doc(db, FACES, id), record, { mergeFields: Object.keys(record) })
  // False is no failure: photos and consent are saved, but no descriptor came of the first photo.
  return !!faceDescriptor
}

export async function saveEnrollment() {
  const { person, photos } = enrolment
  if (!person || photos.length < enrollAngles.length) return
  showLoading('Đang lưu thông tin...')
  try {
    // `faceFound` reaches the shared state after save has finished, so the card cannot show the
    // last step while something is still being stored.
    const faceFound = await save(person, photos)
    // The device's list is needed solely to tell whether an earlier face of this person is still
    // held; with a new face the question does not arise.
    const faces = faceFound ? [] : await getAllRegisteredFaces().catch(() => [])
    Object.assign(enrolment, { faceFound, hasFormerFace: faces.some(({ employeeId }) => employeeId === person.id) })
  } catch (error) {
    // begin drops the photos but keeps the person and the consent. The camera is still running, as
    // it is stopped further down, so new photos can be taken at once.
    if (error instanceof OtherPerson) return begin(person)
    console.error('[enrolment]', error)
    hideLoading()
    return showAlert(`Lỗi: ${reasonOf(error)}`)
  }
  if (person.id === me.id) renderMyFace('yes')
  hideLoading()
  stopAllCameras()
  showStep()
  await refreshRoster()
}

export async function resetEnrollment() {
  begin()
  stopAllCameras()
  await refreshRoster()
}

// ---- the card

const steps = ['Thông tin', 'Chụp ảnh', 'Hoàn tất']
const indicator = () => {
  // At step 2 the first label is marked done, the second current and the third plain. At step 3
  // all are marked done, the last one too.
  const now = stepNow()
  return html`<ol class="d-flex flex-wrap gap-1 p-0 mb-3 list-unstyled">
    ${steps.map((label, at) => {
      const done = at + 1 < now || now === 3
      const look = done ? 'k-st ok' : at + 1 === now ? 'k-st info' : 'k-st'
      return html`<li aria-current=${at + 1 === now ? 'step' : nothing}>
        <span class=${look}>${label}</span>
      </li>`
    })}
  </ol>`
}

const oval = html`<svg viewBox="0 0 300 400" aria-hidden="true" style="position:absolute;inset:0;pointer-events:none">
  <ellipse cx="150" cy="185" rx="105" ry="140" fill="none" stroke="#fff" stroke-width="3" stroke-dasharray="12 8" />
</svg>`

function photosView({ name }: Selected) {
  const { photos } = enrolment
  const full = photos.length >= enrollAngles.length
  // Held at the last angle, because after the final photo the count points past the end. With five
  // angles and three photos, index 3 is shown as photo 4/5; with five photos it stays at 5/5.
  const angle = enrollAngles[Math.min(photos.length, enrollAngles.length - 1)]!
  const over = html`${oval}
    <div class="k-cam-say">Đưa khuôn mặt vào khung hình bầu dục</div>`
  return html`<div class="k-narrow">
    <div class="text-center mb-2">
      <b>${name}</b><br />
      <span class="fs-3" id="enrollAngleIcon" aria-hidden="true">${angle.icon}</span>
      <b class="fs-5" id="enrollAngleText" role="status">${angle.text}</b>
      <div>Ảnh ${Math.min(photos.length + 1, enrollAngles.length)}/${enrollAngles.length}</div>
    </div>
    <div class="k-cam" style="aspect-ratio:3/4;width:min(100%,36vh);margin:0 auto">
      ${cameraView('enrollCameraVideo', over)}
    </div>
    ${
      full
        ? html`<div class="d-grid my-3">${busyButton('Lưu lại', saveEnrollment, { look: 'btn btn-primary' })}</div>`
        : html`<div class="d-flex align-items-center justify-content-around my-3">
            <span>${cameraFacing.mode === 'user' ? 'Camera trước' : 'Camera sau'}</span>
            <button type="button" id="enrollCaptureBtn" class="k-shoot" @click=${captureEnrollPhoto}>
              <span class="k-icon" aria-hidden="true">📷</span>Chụp
            </button>
            ${button('🔄', () => switchCamera('enrollCameraVideo'), { title: 'Chuyển camera' })}
          </div>`
    }
    <div class="d-flex gap-2 mb-2">
      ${photos.map(({ preview }) => html`<img src=${preview} alt="" width="50" height="50" style="object-fit:cover" />`)}
    </div>
    <button type="button" class="btn btn-outline-secondary w-100" @click=${resetEnrollment}>Hủy</button>
  </div>`
}

const doneView = ({ name }: Selected) =>
  html`<div class="text-center" role="status">
    <div class="display-4" aria-hidden="true">✅</div>
    <p class="h4">Đăng ký thành công!</p>
    <p>${name}</p>
    ${
      enrolment.faceFound
        ? nothing
        : html`<p class="alert alert-warning">
            Ảnh đã lưu, nhưng chưa thấy rõ khuôn mặt trong ảnh nhìn thẳng:
            ${enrolment.hasFormerFace ? 'máy vẫn nhận ra người này theo khuôn mặt đăng ký lần trước' : 'máy chưa nhận ra người này'}.
            Cần chụp lại.
          </p>`
    }
    <button type="button" class="btn btn-primary" @click=${resetEnrollment}>Đăng ký nhân viên khác</button>
  </div>`

/** Guards, and people of no unit, enrol themselves alone; supervisors only look on. */
const enrolsOthers = () =>
  !isAuditor() && (seesReviews() || !isSecurityGuard()) && (!catalogue || !!allowedUnits().length)

// A person already chosen gets past the check, so somebody who may not enrol others can still
// finish their own enrolment. Until the catalogue has loaded, the lack of a unit hides nothing.
addCard('enrollment', 10, 'enrolPlace', () => {
  const { person } = enrolment
  if (!person && !enrolsOthers()) return nothing
  const step = !person ? rosterView() : stepNow() === 2 ? photosView(person) : doneView(person)
  return html`<div class="card mb-3">
    <div class="card-body">
      <h2 class="h5">
        ${person && person.id === me.id ? '🙂 Đăng ký khuôn mặt của bạn' : '👤 Đăng ký khuôn mặt cho nhân viên'}
      </h2>
      ${indicator()}${step}
    </div>
  </div>`
})
// Opening another of these pages releases the camera, while the person and the photos taken so far
// stay in `enrolment`.
whenOpened(['checkin', 'patrol'], () => enrolment.person && stopAllCameras())

publish({ selectEnrollEmployee, captureEnrollPhoto, saveEnrollment, resetEnrollment })
