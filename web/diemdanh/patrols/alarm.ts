// The red screen about a stranger, and the notice that this device knows no faces yet.
import { html, nothing } from 'lit-html'
import { whenSent } from '#utils/network'
import { reasonOf } from '#utils/reason'
import { drawNow, show } from '#components/screens'
import { showToast } from '#components/toast'
import { goToTab } from '#diemdanh/page'
import { publish } from '#utils/modules'
import { type SavedPatrol, sendStrangerAlert } from './log'

/**
 * Draws one full-screen alert in either of two forms: a stranger with the scanned picture, or a
 * device without face data. Both share this state, which `draw` merges and paints at once, so the
 * later call decides which form shows. A report from the stranger form first waits until the
 * patrol is saved.
 */
const alarm = {
  open: false,
  noData: false,
  /** Address of the scanned picture. */
  photo: '',
  message: '',
  saving: undefined as Promise<SavedPatrol> | undefined,
}

/**
 * Fields left out of `change` keep their value: closing leaves the picture and `saving` as they
 * are. The host element is made on the first call and found by its id afterwards.
 */
function draw(change: Partial<typeof alarm>) {
  Object.assign(alarm, change)
  if (!document.getElementById('patrolAlertPlace')) {
    document.body.append(Object.assign(document.createElement('div'), { id: 'patrolAlertPlace' }))
    show('patrolAlertPlace', view)
  }
  drawNow()
  // The button exists only once `drawNow` has painted; after closing there is none, and nothing is
  // focused.
  document.querySelector<HTMLElement>('#patrolAlert .btn-primary')?.focus()
}

export function showPatrolAlert(picture: Blob, message = '', saving?: Promise<SavedPatrol>) {
  // The last picture's address outlives the closing and is released here, so at most one is held.
  URL.revokeObjectURL(alarm.photo)
  // `saving` is passed even when undefined, so a report cannot pick up an earlier alarm's patrol.
  draw({ open: true, noData: false, photo: URL.createObjectURL(picture), message, saving })
}
const closePatrolAlert = () => draw({ open: false })

export const showPatrolNoDataAlert = () => draw({ open: true, noData: true })
const closePatrolNoDataAlert = closePatrolAlert

/** The managers have heard by themselves, unless there was no network. */
async function reportUnknown() {
  // Taken before the wait, since a new alarm may replace the shared state meanwhile. With no
  // patrol being saved, the button only closes the screen.
  const { saving } = alarm
  closePatrolAlert()
  if (!saving) return
  try {
    const sent = await sendStrangerAlert(await saving)
    if (sent) showToast('🚨 Đã báo cho quản lý bộ phận', 'success')
    else showToast(`Cảnh báo sẽ được gửi ${whenSent()}`, 'warning')
  } catch (error) {
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
}

function switchToEnrollmentTab() {
  closePatrolAlert()
  goToTab('enrollment')
}

const stranger = () =>
  html`<div class="display-4" aria-hidden="true">🚨</div>
    <h2 class="text-danger">NGƯỜI LẠ!</h2>
    <p>Không tìm thấy trong hệ thống</p>
    <img id="unknownPhoto" class="mx-auto" src=${alarm.photo} alt="Người vừa quét" />
    ${alarm.message ? html`<p class="mt-2 mb-0">${alarm.message}</p>` : nothing}
    <div class="d-grid gap-2 mt-3">
      <button type="button" class="btn btn-primary" @click=${closePatrolAlert}>Đã ghi nhận</button>
      <button type="button" class="btn btn-outline-secondary" @click=${reportUnknown}>🚨 Báo cáo</button>
    </div>`

const noData = () =>
  html`<div class="display-4" aria-hidden="true">⚠️</div>
    <h2 class="h4 text-warning-emphasis">Chưa có dữ liệu khuôn mặt!</h2>
    <p>Vui lòng vào tab "<b>Đăng ký</b>" và nhấn "<b>Đồng bộ Cloud</b>"<br />để tải dữ liệu khuôn mặt về thiết bị.</p>
    <div class="d-grid gap-2">
      <button type="button" class="btn btn-primary" @click=${switchToEnrollmentTab}>📥 Đi đến Đồng bộ</button>
      <button type="button" class="btn btn-outline-secondary" @click=${closePatrolNoDataAlert}>Đóng</button>
    </div>`

/**
 * While closed this empties the host but leaves it in place for the next alarm.
 */
const view = () =>
  alarm.open
    ? html`<div id="patrolAlert" class="k-alarm" role="alertdialog" aria-modal="true" aria-label="Cảnh báo">
        <div class="card p-4 text-center">${alarm.noData ? noData() : stranger()}</div>
      </div>`
    : nothing

publish({ showPatrolNoDataAlert, closePatrolNoDataAlert, showPatrolAlert, closePatrolAlert })
publish({ reportUnknown, switchToEnrollmentTab })
