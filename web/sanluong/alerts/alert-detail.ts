// One alert: what happened to it, its comments, and the steps that the signed-in person may take.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import { askReason, type Dialog, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { failure, redraw, typed } from '#components/screens'
import { showToast } from '#components/toast'
import { openLoDossier } from '#sanluong/dossier-opening'
import { type Alert, mayTakeNow, SanluongAlerts } from './alerts'
import { type AlertEntry, ALERTS, type Assignee, type GardenAlert } from '#records/alerts'
import { cannotActNote } from '#records/personnel'
import { allPeople, loadPeople } from '#sanluong/people'
import { db, doc, getDoc } from '#utils/db'
import { showDay, showDayTime } from '#utils/dates'
import { publish } from '#utils/modules'
import { openAssign } from './alert-assign'
import { alertHolder } from './core/alert-rules'
import { onAlertChange } from './alert-badges'
import { alertProgress, alertStatusBadge, chosenPhoto, thumbnail } from './alert-parts'

/**
 * The alert whose dialog is open, or undefined when there is none. body() draws from it at each
 * redraw, while refresh() and _loadAlComments() write into it. They wait for the network first, so
 * they compare ids before writing: by then the person may have closed the dialog or opened another
 * alert. comments stays undefined until they have been read, and unread says that the last reading
 * failed.
 */
let shown: { alert: Alert; comments?: AlertEntry[]; unread?: boolean; dialog?: Dialog } | undefined

/**
 * Goes to the document itself, so it also finds an alert that the list of active ones does not
 * hold. With 'estimate', a server time that is still being written comes as a local guess instead
 * of null. The id is the document's key and is added here. Gives undefined when there is no such
 * document; a failed read is thrown to the caller.
 */
async function read(id: string): Promise<Alert | undefined> {
  const data = (await getDoc(doc(db, ALERTS, id))).data({ serverTimestamps: 'estimate' }) as GardenAlert | undefined
  return data && { ...data, id }
}

/** The list may be older than the last step: others work on the same alert. */
async function refresh(id: string) {
  // A failed read is only logged and leaves the copy on the screen as it was.
  const alert = await read(id).catch((error: unknown) => console.warn('[alerts]', error))
  if (alert && shown?.alert.id === id) shown.alert = alert
  redraw()
  const listed = SanluongAlerts.getActive().find((one) => one.id === id)
  // The whole list is read again only if the status has moved on, for example listed as 'assigned'
  // but stored as 'inprogress'. Then onAlertChange brings the badges and the tab up to date. An
  // alert that is not in the list needs no reload.
  if (alert && listed && alert.status !== listed.status) await SanluongAlerts.load().then(onAlertChange)
}

async function _loadAlComments(id: string) {
  // A failure gives undefined and an alert without entries gives an empty list; the two lines that
  // set comments and unread rely on this difference.
  const all = await SanluongAlerts.loadComments(id).catch((error: unknown) => console.warn('[alerts]', error))
  if (shown?.alert.id !== id) return
  // The same collection also holds entries of other kinds, such as 'assign' from the automatic
  // routing; those are not shown as comments.
  shown.comments = all?.filter(({ kind }) => kind === 'comment')
  shown.unread = !all
  redraw()
}

async function addAlertComment() {
  if (!shown) return
  // The id is taken before the waiting starts, so the comment goes to the alert it was written on,
  // whatever is open afterwards.
  const { id } = shown.alert
  const text = typed('alCmtText')
  const file = chosenPhoto('alCmtImg')
  if (!text && !file) return showToast('Nhập bình luận hoặc chọn ảnh.', 'warning')
  try {
    await SanluongAlerts.addComment(id, { text, file })
    // Cleared only once the comment is stored: after a failure the text and the photo stay in the
    // form for another try.
    clear('alCmtText', 'alCmtImg')
    await _loadAlComments(id)
  } catch (error) {
    showToast(`Lỗi gửi bình luận: ${reasonOf(error)}`, 'error')
  }
}

/**
 * Setting the value to '' also drops the file chosen in a file field. A field that is not on the
 * page is skipped, as the comment form is drawn only for those who may write.
 */
function clear(...ids: string[]) {
  for (const id of ids) {
    const field = document.getElementById(id) as HTMLInputElement | null
    if (field) field.value = ''
  }
}

/**
 * Runs one step on the open alert and reads the alert again afterwards, also after a failure, so
 * that the buttons fit what is stored now. The text kept in written is forgotten only when the
 * work succeeds.
 */
async function step(work: () => Promise<unknown>) {
  const id = shown?.alert.id
  try {
    await work()
    written = undefined
  } catch (error) {
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
  if (id) await refresh(id)
}

/** The text of a step that failed stands in its question again. */
let written: { id: string; text: string } | undefined
/**
 * The id is compared so that text meant for one alert does not turn up in a question about
 * another.
 */
const writtenFor = (id: string) => (written?.id === id ? written.text : '')

async function submitAlert(id: string) {
  const note = await askReason('Mô tả kết quả xử lý (gửi duyệt):', {
    optional: true,
    label: 'Kết quả',
    yes: 'Gửi duyệt',
    value: writtenFor(id),
  })
  // null means that the question was cancelled. An empty note goes on, since the result is
  // optional here.
  if (note === null) return
  // Kept before sending: if the step fails, writtenFor() offers this text the next time the
  // question is asked.
  written = { id, text: note }
  await step(async () => {
    // The photo of the result comes from the file field of the comment form. It is read at the
    // moment of sending and cleared only after success, so it is not sent again with the next
    // comment.
    await SanluongAlerts.submitReview(id, { note, file: chosenPhoto('alCmtImg') })
    clear('alCmtImg')
  })
}

async function reject(id: string) {
  const reason = await askReason('Lý do từ chối:', { yes: 'Từ chối', value: writtenFor(id) })
  if (reason === null) return
  written = { id, text: reason }
  await step(() => SanluongAlerts.reject(id, reason))
}

/**
 * Leaves the row out for an empty value. body() relies on this: its joined lists become '' when
 * they have no parts, and its conditions give false or undefined.
 */
const fact = (name: string, value: unknown) =>
  value
    ? html`<dt>${name}</dt>
        <dd>${value}</dd>`
    : nothing

/** Whom it waits for, until the result is reported. */
function handler({ status }: Alert, { assignedToId, assignedToName }: Partial<Assignee> = {}) {
  // No person is found while the people are still loading. openAlertDetail() redraws once they are
  // there, and the note is then worked out again.
  const person = allPeople.find(({ id }) => id === assignedToId)
  return assignedToName && assignedToName + (status === 'pending' || status === 'resolved' ? '' : cannotActNote(person))
}

/** The dossier lies under the dialogs: this one goes first, unless somebody wants to keep the comment in it. */
async function openLot({ lotId }: Alert) {
  await shown?.dialog?.leave()
  // The closed callback of the dialog empties shown. If it is still set after leave(), the dialog
  // has stayed open and the dossier must not open beneath it.
  if (!shown) return openLoDossier(lotId, 'canhbao')
}

function body() {
  if (!shown) return nothing
  const { alert, comments, unread } = shown
  const { i, n } = SanluongAlerts.typeOf(alert.alertType)
  const { id } = alert
  const quiet = 'btn btn-outline-secondary'
  return html`<div class="d-grid gap-3">
    <div class="d-flex flex-wrap gap-2 align-items-center">
      <b>${i} ${n}</b> ${alertStatusBadge(alert)} <span class="ms-auto">${alertProgress(alert)}</span>
    </div>
    <div class="d-flex gap-3">
      ${thumbnail(alert.imageUrl)}
      <p class="m-0 k-lines">${alert.note || html`<span class="text-secondary">Không có mô tả.</span>`}</p>
    </div>
    <dl class="k-facts m-0">
      ${fact(
        'Lô',
        html`<button type="button" class="btn btn-link p-0" title="Mở hồ sơ lô" @click=${() => openLot(alert)}>
            ${alert.lotName || alert.lotId}</button
          >${alert.team ? ` · ${alert.team}` : ''}`,
      )}
      ${fact('Người báo', `${alert.createdByName ?? ''} · ${showDayTime(alert.createdAt)}`)}
      ${fact('Phụ trách', [handler(alert, alertHolder(alert)), alert.assignedTeam].filter(Boolean).join(' · '))}
      ${fact('Phối hợp', (alert.cooperations ?? []).map(({ assignedToName }) => assignedToName).join(', '))}
      ${fact('Thực hiện', handler(alert, alert.executor))} ${fact('Hạn', showDay(alert.dueDate))}
      ${fact('Ghi chú giao', [alert.assignNote, alert.execNote].filter(Boolean).join(' · '))}
      ${fact('Kết quả', alert.handledAt && `${alert.handleNote || 'Đã xử lý'}${alert.handledByName ? ` (${alert.handledByName})` : ''}`)}
      ${fact('Lý do từ chối', alert.status === 'inprogress' && alert.rejectReason)}
    </dl>
    ${thumbnail(alert.handleImageUrl)}
    <div class="k-bar" id="alSteps">
      ${
        mayTakeNow('assign', alert)
          ? button('📌 Giao xử lý', () => openAssign(alert, 'tp', () => refresh(id)), { look: quiet })
          : nothing
      }
      ${
        mayTakeNow('assign_exec', alert)
          ? button('👷 Giao nhân viên', () => openAssign(alert, 'exec', () => refresh(id)), { look: quiet })
          : nothing
      }
      ${mayTakeNow('submit', alert) ? button('📨 Báo hoàn tất', () => submitAlert(id), { look: quiet }) : nothing}
      ${
        mayTakeNow('approve', alert)
          ? html`${busyButton('✅ Duyệt hoàn thành', () => step(() => SanluongAlerts.approve(id, alert)))}
              <button type="button" class=${quiet} @click=${() => reject(id)}>↩ Từ chối</button>`
          : nothing
      }
    </div>
    <section>
      <h3 class="h6">Bình luận</h3>
      <div class="d-grid gap-2" id="alComments">
        ${unread ? failure('Chưa tải được bình luận.', 'Kiểm tra mạng rồi thử lại.', () => _loadAlComments(id)) : nothing}
        ${comments && !comments.length ? html`<span class="text-secondary">Chưa có bình luận.</span>` : nothing}
        ${repeat(
          comments ?? [],
          (one) => (one as AlertEntry & { id: string }).id,
          ({ text, imageUrl, byName, at }) =>
            html`<div class="border rounded p-2">
              ${text ? html`<div class="k-lines">${text}</div>` : nothing} ${thumbnail(imageUrl)}
              <small class="text-secondary">${byName} · ${showDayTime(at).replace(/\/\d{4}/, '')}</small>
            </div>`,
        )}
      </div>
      ${
        me.writes
          ? html`<div class="d-grid gap-2 mt-2">
              <textarea
                class="form-control"
                id="alCmtText"
                rows="2"
                aria-label="Bình luận"
                placeholder="Viết bình luận…"
              ></textarea>
              <div class="d-flex gap-2">
                <input class="form-control" type="file" accept="image/*" id="alCmtImg" aria-label="Ảnh" />
                ${busyButton('💬 Gửi', addAlertComment, { look: 'btn btn-outline-secondary text-nowrap' })}
              </div>
            </div>`
          : nothing
      }
    </section>
  </div>`
}

export async function openAlertDetail(id: string) {
  // An alert from the list opens at once and is checked against the stored one afterwards; any
  // other has to be read before there is something to show.
  const listed = SanluongAlerts.getActive().find((one) => one.id === id)
  let alert = listed
  if (!alert)
    try {
      alert = await read(id)
      if (!alert) return showToast('Không tìm thấy cảnh báo', 'warning')
    } catch (error) {
      return showToast(`Không mở được cảnh báo: ${reasonOf(error)}`, 'error')
    }
  shown?.dialog?.close()
  // A new object for each opening. The closed callback compares it by identity, so an earlier
  // dialog that finishes closing late cannot wipe the state of this one, even when both show the
  // same alert.
  const mine = (shown = { alert })
  const dialog = openDialog({
    id: 'alDetailOv',
    title: `Cảnh báo lô ${alert.lotName || alert.lotId}`,
    body,
    closed: () => {
      if (shown === mine) shown = undefined
    },
  })
  shown.dialog = dialog
  // The people are needed only for the note beside a handler's name, so the dialog does not wait
  // for them, and a failure is only logged.
  void loadPeople({ again: false }).then(redraw, console.warn)
  // An alert that was not listed has just been read, so only a listed one is refreshed.
  await Promise.all([_loadAlComments(id), listed && refresh(id)])
}

publish({ _loadAlComments, addAlertComment, openAlertDetail, submitAlert })
