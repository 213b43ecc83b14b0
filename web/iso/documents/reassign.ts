// Moves a document to another department and owner.
import { html } from 'lit-html'
import { openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { searchSelect } from '#components/fields/select'
import { showToast } from '#components/toast'
import { getDeptName, getPersonName } from '#iso/names'
import { docOf, isIsoAdmin } from '#iso/page'
import { departmentItems, personItemsOf } from '#iso/pickers/people'
import { ISO_DOCUMENTS } from '#records/iso-documents'
import { db, doc, serverTimestamp, writeBatch } from '#utils/db'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { noteStep } from './history'

export const mayReassign = () => isIsoAdmin()

/**
 * `before` keeps the state at opening and `next` is a copy that the two pickers change. Comparing
 * them on saving tells which fields to write, so `before` must stay untouched.
 */
export function openReassignDoc(id: string) {
  const document = docOf(id)
  if (!mayReassign()) return showToast('Cần quyền quản trị ISO', 'error')
  if (!document) return showToast('Không tìm thấy tài liệu', 'error')
  const before = { department: document.department ?? '', owner: document.owner ?? '' }
  const next = { ...before }
  openDialog({
    id: 'modalReassignDoc',
    title: 'Đổi phòng ban / chủ tài liệu',
    // Runs again on each redraw. Choosing a department redraws because the owner list is built
    // from `next.department`; the owner already chosen stays in `next.owner` and is passed along
    // with it.
    body: () =>
      html`<p>
          <b>${document.docCode}</b> — ${document.title}<br />
          <span class="text-secondary"
            >Hiện tại: ${getDeptName(before.department) || 'Chưa phân phòng ban'} ·
            ${getPersonName(before.owner) || 'chưa có chủ tài liệu'}</span
          >
        </p>
        <span class="form-label">Phòng ban</span>
        ${searchSelect({
          label: 'Phòng ban',
          items: departmentItems(),
          placeholder: '— Chưa phân phòng ban —',
          value: next.department,
          choose: (department) => {
            next.department = department
            redraw()
          },
        })}
        <span class="form-label mt-3 d-block">Chủ tài liệu</span>
        ${searchSelect({
          label: 'Chủ tài liệu',
          items: personItemsOf(next.department, next.owner),
          placeholder: '— Chưa có chủ tài liệu —',
          value: next.owner,
          choose: (owner) => (next.owner = owner),
        })}`,
    save: {
      label: 'Lưu',
      run: async () => {
        // With nothing changed there is neither a write nor a history entry.
        if (next.department === before.department && next.owner === before.owner) return
        const batch = writeBatch(db)
        // Holds just what differs: a new owner alone gives `{ owner }`, so a department that
        // somebody else changed while the dialog was open is not written back to its old value.
        const changes = {
          ...(next.department !== before.department && { department: next.department }),
          ...(next.owner !== before.owner && { owner: next.owner }),
        }
        batch.update(doc(db, ISO_DOCUMENTS, id), { ...changes, updatedAt: serverTimestamp(), updatedBy: me.id })
        // The comment names both pairs, also the one that stayed the same, and an empty name
        // becomes a dash: "Phòng ban: — → Kho · Chủ tài liệu: — → —".
        const name = (text: string) => text || '—'
        const departments = `${name(getDeptName(before.department))} → ${name(getDeptName(next.department))}`
        const owners = `${name(getPersonName(before.owner))} → ${name(getPersonName(next.owner))}`
        const comment = `Phòng ban: ${departments} · Chủ tài liệu: ${owners}`
        // The history entry joins the same batch, so the change and its trace are stored together
        // or not at all.
        noteStep(batch, { documentId: id, step: 'reassign_dept', toUid: null, comment })
        await batch.commit()
        showToast('Đã cập nhật phòng ban / chủ tài liệu', 'success')
      },
    },
  })
}

publish({ openReassignDoc })
