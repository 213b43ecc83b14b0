// Moves a worker to another unit or reception point from a day on; the ledger of panels keeps what was before.
import { html } from 'lit-html'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { ask, type Dialog, openDialog, showAlert } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { COL } from '#records/garden'
import type { Worker } from '#records/workers'
import { loadPc } from '#sanluong/catalogs'
import { doiName, toName } from '#sanluong/core/names'
import { refill, type WithId, WORKERS } from '#sanluong/page'
import { SanluongAssign } from '#sanluong/panels/assign'
import { panelsLeftAt } from '#sanluong/panels/worker-moves'
import { handOverFault } from '#sanluong/panels/core/hand-over-day'
import { dayOf, showDay, thisMoment, today } from '#utils/dates'
import { db, doc, getDocFromServer, updateDoc } from '#utils/db'
import { publish } from '#utils/modules'
import { unitOptions } from './add-worker'
import { mayEditWorkersOf } from './hr-access'
import { unitChoices, pointChoices } from './register'

export const workerById = (id: string) => WORKERS.find((worker) => worker.id === id)

/** What was stored, in the page's register: readers of the list see it at once. */
export function changeInRegister(worker: WithId<Worker>, change: Partial<Worker>) {
  // Looked up by id, because the caller's object may come from an earlier reading of the list.
  // Keys given as undefined are copied too, which is how a place that is empty on the server gets
  // emptied here.
  const now = workerById(worker.id)
  if (now) Object.assign(now, change)
  refill(WORKERS, WORKERS) // names and places are kept by the list's generation
  redraw()
}

export function openWorkerForm(id: string) {
  const worker = workerById(id)
  if (!worker) return
  if (!mayEditWorkersOf(worker.idphongban))
    return void showAlert('Bạn không có quyền sửa công nhân của đội này (ngoài phạm vi được cấp).')
  const { idphongban: unit = '', idbophan: point = '' } = worker
  // Missing places become '' so that they can be compared with the stored ones on saving. The
  // starting place is kept apart from the choice, since the selects overwrite the latter.
  const form: Form = { unit, point, day: today(), from: { unit, point } }
  // Offers only units whose workers this user may edit; saveWorker checks the chosen one again.
  const units = unitChoices(({ idphongban }) => mayEditWorkersOf(idphongban))
  // Shown for information only; nothing here writes the leaving day.
  const left = dayOf(worker.ngay_nghi_viec)
  openDialog({
    id: 'wkOv',
    title: `✎ ${worker.ten_nhanvien || ''} (${worker.idnhanvien})`,
    body: () =>
      html`<div class="d-grid gap-3">
        ${selectField(
          'wk_doi',
          'Đơn vị',
          unitOptions(units, form.unit, '— Chọn đơn vị —'),
          (value) => Object.assign(form, { unit: value, point: '' }),
          { required: true },
        )}
        ${selectField(
          'wk_to',
          'Điểm tiếp nhận',
          choices(form.unit ? pointChoices(form.unit) : [], form.point, '— Chọn điểm tiếp nhận —'),
          (value) => (form.point = value),
        )}
        <div>
          <label class="form-label" for="wk_ngay">Chuyển từ ngày</label>
          ${dateField({ id: 'wk_ngay', value: form.day, judge: (day) => handOverFault(day), change: (day) => (form.day = day) })}
          <div class="form-text">
            Người này chuyển đi và phần cạo trống ngay khi lưu, trừ phần cạo đã thuộc điểm đến; sổ phân công ghi theo
            ngày trên. Chuyển cho ngày mai thì lưu sau khi đã cân xong mủ hôm nay.
          </div>
        </div>
        <div>
          <span class="form-label">Ngày nghỉ việc</span>
          <div>${left ? showDay(left) : html`<span class="text-secondary">Đang làm việc</span>`}</div>
          <div class="form-text">Sửa trong hồ sơ nhân sự.</div>
        </div>
      </div>`,
    save: { label: '💾 Lưu', busy: 'Đang lưu…', run: (dialog) => saveWorker(dialog, worker, form) },
  })
}

/**
 * The form's own copy of the choices: the worker in the register stays as he is until the server
 * has taken the change. The unit is required, the point may stay empty.
 */
interface Form {
  unit: string
  point: string
  day: string
  /** Where the worker was when the form was opened. */
  from: { unit: string; point: string }
}

/**
 * Makes sure the worker is still where the form found him, then either stamps the record, when the
 * place is unchanged, or hands the move to transferWorker.
 */
async function saveWorker(dialog: Dialog, opened: WithId<Worker>, form: Form) {
  const refuse = (problem: string) => {
    dialog.problem = `✕ ${problem}`
    return false
  }
  if (!form.unit) return refuse('Chọn đội')
  // The list may have been read again while the form was open; the object it was opened with
  // serves when he is no longer in it.
  const worker = workerById(opened.id) ?? opened
  const { idnhanvien, ten_nhanvien } = worker
  const { unit: oldUnit, point: oldPoint } = form.from
  // A move needs the right at both ends, for the unit he leaves and for the one he joins.
  if (!mayEditWorkersOf(oldUnit) || !mayEditWorkersOf(form.unit))
    return refuse('Bạn không có quyền sửa/chuyển đội công nhân này (ngoài phạm vi được cấp).')
  // Asked of the server and not of the local cache, which may not know yet of a move made on
  // another computer.
  const stored = (await getDocFromServer(doc(db, COL.workers, worker.id))).data() as Worker | undefined
  if (!stored) return refuse('Công nhân này vừa bị xóa ở máy khác.')
  // A missing field counts as '', just as in the form. Without that, a worker who never had a
  // reception point would seem to have been moved.
  if ((stored.idphongban ?? '') !== oldUnit || (stored.idbophan ?? '') !== oldPoint) {
    changeInRegister(worker, { idphongban: stored.idphongban, idbophan: stored.idbophan })
    // The newly found place becomes the starting point, so a second press of Save passes this
    // check. What the user chose stays in the form.
    form.from = { unit: stored.idphongban ?? '', point: stored.idbophan ?? '' }
    const place = [doiName(stored.idphongban), toName(stored.idbophan)].filter(Boolean).join(' / ')
    return refuse(`Công nhân này vừa được chuyển sang ${place || '—'} ở máy khác. Xem lại rồi bấm Lưu.`)
  }
  const isToOtherUnit = form.unit !== oldUnit
  const by = me.id
  const place = { idphongban: form.unit, idbophan: form.point }
  try {
    // Nothing moves, so no panel is freed and the chosen day is not used; only the place and the
    // stamp of the change are written.
    if (!isToOtherUnit && form.point === oldPoint) {
      const change = { ...place, updatedAt: thisMoment().toISOString(), updatedBy: by }
      await updateDoc(doc(db, COL.workers, worker.id), change)
      changeInRegister(worker, change)
      return true
    }
    // The same panel may come up in several assignments but is offered once: rows for P1, P1 and
    // P2 make two panels.
    const own = [...new Set((await panelsLeftAt(idnhanvien, form.point)).map(({ idvc_phancao }) => idvc_phancao))]
    const title = `Nhận lại ${own.length} phần cạo cũ còn trống?`
    const text = `${ten_nhanvien || idnhanvien} từng cạo ${own.join(', ')}, chưa ai nhận từ ngày chuyển đi.`
    // Asked only when there is something to take back. Declining does not stop the move; it only
    // leaves those panels empty.
    const takeBack = !!own.length && (await ask({ title, text, yes: 'Nhận lại', no: 'Để trống' }))
    // A change of unit goes in as 'doi', a change of point within the unit as 'to'. An emptied day
    // falls back to today.
    const { closedCount, freedPhanCao } = await SanluongAssign.transferWorker({
      idnhanvien,
      tenNhanVien: ten_nhanvien,
      workerDocId: worker.id,
      loai: isToOtherUnit ? 'doi' : 'to',
      tuDoi: oldUnit,
      tuTo: oldPoint,
      denDoi: form.unit,
      denTo: form.point,
      ngayHieuLuc: form.day || today(),
      capThucHien: isToOtherUnit ? 'tochuc' : 'doi',
      by,
      freePhanCao: true,
      takeBack,
    })
    // Only after the transfer has gone through, so a failed one leaves the register with the old
    // place.
    changeInRegister(worker, place)
    // The transfer has closed assignments, so the page's panels are out of date. They are read
    // again in the background, without holding up the dialog.
    void loadPc()
    void showAlert(
      `✅ Đã luân chuyển ${isToOtherUnit ? 'ĐỘI' : 'ĐIỂM TIẾP NHẬN'}.\nĐóng ${closedCount} phân công cũ, giải phóng ${freedPhanCao} phần cạo (đội cần phân người mới)${takeBack ? `, nhận lại ${own.join(', ')}` : ''}.`,
    )
    return true
  } catch (error) {
    // Also catches a failed search for former panels. The form keeps its choices for another try.
    return refuse(`Lỗi lưu: ${reasonOf(error)}`)
  }
}

publish({ openWorkerForm })
