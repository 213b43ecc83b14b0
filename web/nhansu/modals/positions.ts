// The catalog of positions and its dialog.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { button } from '#components/button'
import { askOnce, openDialog } from '#components/dialog'
import { type Form, ModalForm } from '#components/forms/modal-form'
import { mayBeNamed } from '#components/forms/same-name'
import { empty } from '#components/screens'
import { guards, leads, reviews, seesEverybody } from '#diemdanh/core/roles'
import { NhansuPerms } from '#nhansu/permissions'
import { NhansuServices } from '#nhansu/services'
import { NhansuState } from '#nhansu/state'
import { nameOfPosition } from '#records/departments'
import { confirmDeletion, positionsByLevel, store, wholeNumber, wrong } from './shared'

/**
 * The position form opened last. It lives outside the function because the delete and save
 * handlers are written before `create` has returned; they read it only when they run.
 */
let form: Form | undefined

/** What the attendance page reads from the words of a position's name. */
const duties = {
  'quản lý điểm danh của đơn vị': leads,
  'duyệt và báo cáo điểm danh': reviews,
  'xem điểm danh toàn công ty': seesEverybody,
  'trực ca bảo vệ': guards,
}
/**
 * Counts by the field `position` alone, leaves out disabled people, and knows only those whom the
 * page has loaded for the signed-in person.
 */
const holdersOf = (id: string) => NhansuState.allPersonnel.filter((one) => one.position === id && !one.disabled).length

/** Another name may take rights from everybody in the position, or give them some. */
function renamed(id: string, from: string, to: string): string[] {
  const people = holdersOf(id)
  // Each duty is asked with the old and the new name, and stays in the list only if the two
  // answers differ. If 4 people hold a position whose new name no longer satisfies `leads`, the
  // one line says that 4 people lose that duty.
  const rights = Object.entries(duties).filter(([, has]) => has({ positionName: from }) !== has({ positionName: to }))
  // With no holders, or no former name, there is nobody to warn about and the list is empty.
  return people && from
    ? rights.map(([name, has]) => `${people} người sẽ ${has({ positionName: to }) ? 'có thêm' : 'mất'} quyền: ${name}.`)
    : []
}

/**
 * Without an `id` the form makes a new position. An `id` that is no longer among the loaded
 * positions opens nothing.
 */
export function openPosForm(id?: string) {
  const stored = NhansuState.positions.find((one) => one.id === id)
  if (id && !stored) return
  NhansuState.editingPosId = id ?? null
  // The button is offered only for a stored position, so `id` is set whenever this runs. The form
  // closes only after the deletion has succeeded.
  const remove = () =>
    confirmDeletion('chức vụ', NhansuState.posName(id), form, () => NhansuServices.deletePosition(id!))
  form = ModalForm.create('hrPosition', {
    saveLabel: 'Lưu',
    leaveOutside: false,
    titleConfig: { create: '💼 Thêm chức vụ', edit: '✏️ Sửa chức vụ' },
    fields: [
      { key: 'name', label: 'Tên *' },
      { key: 'code', label: 'Mã' },
      { key: 'level', label: 'Bậc (level, 1=cao nhất)', type: 'number', min: 1, max: 100 },
      { key: 'description', label: 'Mô tả', type: 'textarea', rows: 2, full: true },
    ],
    footerExtra: stored ? button('🗑️ Xóa', remove, { look: 'btn btn-outline-danger me-auto' }) : undefined,
    // The checks come before the write: an empty name, then the names already in use, then the
    // rights that would change. Returning false means that nothing was stored.
    async onSave(typed) {
      // Texts lose their outer blanks. A level is cut to a whole number: 2.7 becomes 2, while 0 or
      // an empty field becomes null, which means no level.
      const fields = {
        name: String(typed.name ?? '').trim(),
        code: String(typed.code ?? '').trim(),
        level: wholeNumber(typed.level),
        description: String(typed.description ?? '').trim(),
      }
      if (!fields.name) return wrong(form!, 'name', 'Nhập tên chức vụ')
      const others = NhansuState.positions.map(nameOfPosition)
      if (!(await mayBeNamed(fields.name, others, form!, nameOfPosition(stored)))) return false
      if (stored && !(await askOnce(renamed(stored.id, nameOfPosition(stored), fields.name), form!))) return false
      // The empty message keeps `store` from showing its own toast. After a success it starts
      // reading everything again but does not wait for that.
      return store(() => NhansuServices.savePosition(id, fields, stored), '')
    },
  })
  // The name goes through `nameOfPosition`, so the field starts with the same text that the checks
  // above take as the former name.
  form.open(stored && { ...stored, name: nameOfPosition(stored) })
}

export function openPositionsList() {
  const edits = NhansuPerms.canManageDepartments(NhansuState.currentUser!)
  openDialog({
    title: '💼 Danh mục chức vụ',
    guard: false,
    body: () => {
      // Sorted at each drawing from the current state. Positions without a level count as 999:
      // levels 3, none and 1 appear as 1, 3, none.
      const all = positionsByLevel()
      return html`${edits ? button('➕ Thêm chức vụ', () => openPosForm(), { look: 'btn btn-primary mb-2' }) : nothing}
      ${
        all.length
          ? html`<ul class="list-group">
              ${repeat(
                all,
                ({ id }) => id,
                ({ id, level, code, ...one }) =>
                  html`<li class="list-group-item d-flex align-items-center gap-2">
                    <span class="flex-fill">
                      💼
                      <b>${nameOfPosition(one)}</b>
                      ${level ? html`<span class="k-st info">Bậc ${level}</span>` : nothing}
                      <span class="d-block text-secondary"
                        >${holdersOf(id)} nhân viên${code ? ` · ${code}` : nothing}</span
                      >
                    </span>
                    ${
                      edits
                        ? html`<button
                            type="button"
                            class="btn btn-link"
                            title="Sửa"
                            aria-label="Sửa ${name}"
                            @click=${() => openPosForm(id)}
                          >
                            ✏️
                          </button>`
                        : nothing
                    }
                  </li>`,
              )}
            </ul>`
          : empty('Chưa có chức vụ')
      }`
    },
  })
}
