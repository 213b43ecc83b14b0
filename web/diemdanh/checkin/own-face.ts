// Who checks others in is known to the company himself: the state of the own face, and the way to enrol it.
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { knownFaces } from '#diemdanh/faces/device-list'
import { getAllRegisteredFaces } from '#diemdanh/faces/store'
import { recognisedToday } from '#diemdanh/faces/success'
import { addCard, goToTab, myRecord } from '#diemdanh/page'
import { untilRead } from '#diemdanh/until-read'
import { type FaceEnrolment, FACES, holdsFace } from '#records/faces'
import { db, doc, getDoc } from '#utils/db'
import { me } from '#utils/me'
import { publish } from '#utils/modules'

export const ownFace = { status: 'unknown' as 'unknown' | 'yes' | 'no' }

/** Also for whoever has just enrolled it. */
export function renderMyFace(status = ownFace.status) {
  ownFace.status = status
  redraw()
}

export const checkMyFace = () => untilRead('faces', lookForMyFace)

async function lookForMyFace() {
  const uid = me.id
  if (!uid || ownFace.status === 'yes') return
  try {
    const found = await getDoc(doc(db, FACES, uid))
    const enrolled = holdsFace(found.data() as FaceEnrolment | undefined)
    if (!enrolled && found.metadata.fromCache) throw new Error('an old copy: he may have enrolled on another device')
    renderMyFace(enrolled ? 'yes' : 'no')
  } catch (error) {
    const faces = await getAllRegisteredFaces().catch(() => [])
    if (!faces.some(({ employeeId }) => employeeId === uid)) throw error
    renderMyFace('yes')
  }
}

/** True when the action must stop. */
export function blockIfNoOwnFace() {
  if (ownFace.status !== 'no') return false
  showToast('🙂 Bạn cần đăng ký khuôn mặt của mình trước khi điểm danh', 'warning')
  document.getElementById('myFaceBanner')?.scrollIntoView({ block: 'center', behavior: 'smooth' })
  return true
}

export function startSelfEnroll() {
  const user = myRecord()
  if (!user?.uid) return
  goToTab('enrollment')
  const { uid, name = '', employeeCode = uid, departmentName = '' } = user
  import('#diemdanh/enrolment/enrol').then(
    ({ selectEnrollEmployee }) => selectEnrollEmployee(uid, name, employeeCode || uid, departmentName),
    () => showToast('Phần đăng ký khuôn mặt chưa tải xong. Thử lại sau.', 'warning'),
  )
}

addCard('checkin', 5, 'myFacePlace', () =>
  ownFace.status === 'no'
    ? html`<div id="myFaceBanner" class="alert alert-warning d-flex gap-3">
        <span class="fs-2" aria-hidden="true">🙂</span>
        <div>
          <b>Bạn chưa đăng ký khuôn mặt</b>
          <p class="mb-2">
            Mỗi tài khoản phải đăng ký khuôn mặt của chính mình thì mới điểm danh được. Mất khoảng 1 phút: chụp 5 ảnh
            theo hướng dẫn.
          </p>
          <button type="button" class="btn btn-primary" @click=${startSelfEnroll}>Đăng ký ngay</button>
        </div>
      </div>`
    : nothing,
)

const colours = { yes: 'var(--k-ok)', no: 'var(--k-bad)', unknown: 'var(--k-line)' }
const words = { yes: 'Đã đăng ký', no: 'Chưa đăng ký', unknown: 'Đang kiểm tra…' }
addCard(
  'checkin',
  40,
  'checkinTiles',
  () =>
    html`<div class="k-kpis mb-3">
      <div class="k-kpi" id="myFaceCard" style="border-left-color:${colours[ownFace.status]}">
        🙂 Khuôn mặt của bạn<b id="myFaceStatus">${words[ownFace.status]}</b>
        <span id="registeredFacesCount">Máy này nhận diện được ${knownFaces.count} người</span>
      </div>
      <div class="k-kpi">✅ Điểm danh hôm nay<b id="todayRecognitionsCount">${recognisedToday()}</b></div>
    </div>`,
)
publish({ checkMyFace, renderMyFace, startSelfEnroll })
