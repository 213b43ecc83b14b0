// The faces on this device: how many, who, a closer look, and their deletion by administrators of attendance.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { ask, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { addCard, hideLoading, isDiemdanhAdmin, showLoading, whenOpened } from '#diemdanh/page'
import { FACES } from '#records/faces'
import { showDayTime } from '#utils/dates'
import { db, deleteField, doc, serverTimestamp, updateDoc } from '#utils/db'
import { safeUrl } from '#utils/html'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import {
  clearFaceStore,
  countFaces,
  deleteFaceDescriptor,
  type FaceRecord,
  facesChanged,
  getAllRegisteredFaces,
  whenFacesChange,
} from './store'

/** How many people this device recognises. */
export const knownFaces = { count: 0 }

/**
 * A failure is logged and the last known number stays on the card, as the count is no reason to
 * disturb the page.
 */
export async function updateRegisteredFacesCount() {
  try {
    knownFaces.count = await countFaces()
    redraw()
  } catch (error) {
    console.warn('[faces]', error)
  }
}

/**
 * Undefined until the first successful reading, which is different from an empty array: nothing is
 * drawn for the one, a hint to enrol for the other.
 */
let faces: FaceRecord[] | undefined
let failed = false
/**
 * Whether the details element is unfolded, kept here so that a redraw does not fold it. The toggle
 * handler compares the element with it, so a toggle event that brings no change does not start
 * another reading.
 */
let open = false

/** The list is read when somebody looks at it. */
export async function loadLocalFaces() {
  // The count stands on the card even while the list is folded, so it is refreshed before the
  // check below and without waiting for it.
  void updateRegisteredFacesCount()
  if (!open) return
  try {
    faces = await getAllRegisteredFaces()
    failed = false
  } catch (error) {
    console.error('[faces]', error)
    // The faces of the last good reading stay in `faces`, but `list` looks at `failed` first and
    // shows the error. The next successful reading clears it.
    failed = true
  }
  redraw()
}

/**
 * Takes the first letter of the whole name, and '?' when the name is missing or empty.
 */
const letter = ({ employeeName }: FaceRecord) => employeeName?.[0] ?? '?'
const taken = ({ timestamp }: FaceRecord) => (timestamp ? showDayTime(timestamp) : 'N/A')

const row = (face: FaceRecord) =>
  html`<li class="list-group-item d-flex align-items-center gap-2">
    ${
      face.thumbnail
        ? html`<img class="k-avatar" src=${safeUrl(face.thumbnail)} alt="" />`
        : html`<span class="k-avatar" aria-hidden="true">${letter(face)}</span>`
    }
    <span class="flex-fill" style="min-width:0">
      <b>${face.employeeName || 'Unknown'}</b><br />
      <small class="text-secondary">${face.employeeCode || face.employeeId} · 📅 ${taken(face)}</small>
    </span>
    ${button('👁️', () => showFacePreview(face.employeeId), { title: 'Xem ảnh' })}
    ${
      isDiemdanhAdmin()
        ? button('🗑️', () => confirmDeleteLocalFace(face.employeeId, face.employeeName), { title: 'Xóa (Admin)' })
        : nothing
    }
  </li>`

const list = () => {
  if (failed) return html`<p class="text-danger">Lỗi tải dữ liệu</p>`
  if (!faces) return nothing
  if (!faces.length)
    return html`<div class="k-state">
      <span class="k-icon" aria-hidden="true">🚫</span>Chưa có khuôn mặt nào được đăng ký trên thiết bị này
      <small>Đăng ký mới hoặc "Tải từ Cloud" để đồng bộ</small>
    </div>`
  return html`<ul class="list-group">
    ${repeat(faces, ({ employeeId }) => employeeId, row)}
  </ul>`
}

// The body is a function that reads the variables above at each drawing, so the loaders just set
// them and call `redraw`. The button that clears everything needs both an administrator and at
// least one face that was read.
addCard(
  'enrollment',
  60,
  'localFacesPlace',
  () =>
    html`<div class="card mb-3">
      <div class="card-body">
        <h2 class="h5">📲 Khuôn mặt trên máy này</h2>
        <p class="mb-2">Máy này nhận diện được ${knownFaces.count} người</p>
        <details
          ?open=${open}
          @toggle=${(event: Event) => {
            const now = (event.target as HTMLDetailsElement).open
            if (now === open) return
            open = now
            void loadLocalFaces()
          }}
        >
          <summary class="py-2">Xem danh sách trên máy</summary>
          <div id="localFacesList" style="max-height:300px;overflow:auto">${list()}</div>
          ${
            isDiemdanhAdmin() && faces?.length
              ? html`<button type="button" class="btn btn-outline-secondary w-100 mt-2" @click=${clearLocalFaces}>
                  🗑️ Xóa tất cả khuôn mặt trên máy
                </button>`
              : nothing
          }
        </details>
      </div>
    </div>`,
)
// Every change of the store and every opening of the page go through the same loader, which
// updates the count and, if the list is unfolded, the list.
whenFacesChange(loadLocalFaces)
whenOpened(['enrollment'], loadLocalFaces)

// ---- one face

export async function showFacePreview(employeeId: string) {
  try {
    // Read from the store again instead of from `faces`, which is undefined or out of date while
    // the list is folded.
    const face = (await getAllRegisteredFaces()).find((one) => one.employeeId === employeeId)
    if (!face) return showToast('Không tìm thấy dữ liệu khuôn mặt', 'error')
    openDialog({
      id: 'facePreviewModal',
      title: face.employeeName || 'Unknown',
      leaveOutside: true,
      body: () =>
        html`<div class="text-center">
          ${
            face.thumbnail
              ? html`<img src=${safeUrl(face.thumbnail)} alt="" class="rounded" style="width:200px" />`
              : html`<span class="k-avatar display-4 rounded mx-auto" style="width:120px;height:120px"
                  >${letter(face)}</span
                >`
          }
          <p class="mt-2 mb-0">${face.employeeCode || face.employeeId}<br />📅 ${taken(face)}</p>
          ${face.thumbnail ? nothing : html`<p class="text-warning-emphasis">⚠️ Ảnh sẽ được lưu khi đăng ký mới</p>`}
        </div>`,
    })
  } catch (error) {
    showToast(`Lỗi hiển thị ảnh: ${reasonOf(error)}`, 'error')
  }
}

/**
 * Deletes in two steps, on the device and then in the shared record. If the first fails, nothing
 * else is touched; if the second fails, the device has already forgotten the face and the person
 * gets a warning instead of a success.
 */
export async function confirmDeleteLocalFace(employeeId: string, employeeName: string) {
  // Checked here as well as in the row, because the function is also published and can be called
  // without the button.
  if (!isDiemdanhAdmin()) return showToast('⛔ Chỉ Admin mới có quyền xóa khuôn mặt!', 'error')
  const text = '• Bấm OK = Xóa cả LOCAL và CLOUD (tất cả thiết bị)\n• Bấm Cancel = Hủy bỏ'
  const title = `🔴 ADMIN: Xóa khuôn mặt của "${employeeName}"?`
  if (!(await ask({ title, text, yes: 'OK', no: 'Cancel', danger: true }))) return
  showLoading('Đang xóa...')
  try {
    await deleteFaceDescriptor(employeeId)
  } catch (error) {
    hideLoading()
    return showToast(`Lỗi xóa khuôn mặt: ${reasonOf(error)}`, 'error')
  }
  try {
    // The record stays, marked as deleted with the time and the person who did it; just the
    // descriptor is taken out of it.
    await updateDoc(doc(db, FACES, employeeId), {
      faceDescriptor: deleteField(),
      hasOfflineDescriptor: false,
      status: 'deleted',
      deletedAt: serverTimestamp(),
      deletedBy: me.id,
    })
    showToast(`Đã xóa "${employeeName}" khỏi tất cả thiết bị`, 'success')
  } catch (error) {
    showToast(`Đã xóa local, lỗi xóa Cloud: ${reasonOf(error)}`, 'warning')
  }
  hideLoading()
  // Runs after a failed cloud step too, since the device's own list has changed in both cases.
  facesChanged()
  // roster.ts listens to this news and reads the state of its unit again.
  changed('faceEnrolments')
}

/** On this device only. */
export async function clearLocalFaces() {
  // Asks for the right before the confirmation, as in the deletion of one face. The shared records
  // are not touched, so the people remain enrolled.
  if (!isDiemdanhAdmin()) return showToast('⛔ Chỉ Admin mới có quyền xóa!', 'error')
  const title = '⚠️ XÓA TẤT CẢ khuôn mặt LOCAL?'
  if (!(await ask({ title, text: 'Thao tác này không thể hoàn tác!', yes: 'OK', no: 'Cancel', danger: true }))) return
  showLoading('Đang xóa dữ liệu local...')
  try {
    await clearFaceStore()
    showToast('✅ Đã xóa tất cả khuôn mặt local!', 'success')
  } catch (error) {
    showToast(`❌ Lỗi xóa dữ liệu: ${reasonOf(error)}`, 'error')
  } finally {
    // In `finally`, so the loading sign also goes away when clearing the store fails.
    hideLoading()
  }
}

publish({ updateRegisteredFacesCount, loadLocalFaces, confirmDeleteLocalFace, showFacePreview, clearLocalFaces })
/**
 * Adds this news to the shared list of names, so that `changed` here and `onChanged` in roster.ts
 * agree on its name and on its having no content.
 */
declare module '#utils/news' {
  interface News {
    /** An enrolled face was deleted for all devices. */
    faceEnrolments: void
  }
}
