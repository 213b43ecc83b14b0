// What the parts of the administration tab share: who may write, the lists, and what is said after a save.
import { html, nothing } from 'lit-html'
import { showConfirm } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import type { Form } from '#components/forms/modal-form'
import { saveForm } from '#components/forms/save-form'
import { failure, skeleton } from '#components/screens'
import { longList } from '#components/tables/unroll'
import { SxPerm } from '#sanxuat/perm'
import { collection, db, deleteDoc, doc, serverTimestamp } from '#utils/db'
import { notify } from '#utils/notify'

/** Auditors see what administrators see. */
export const isFactoryAdmin = () => SxPerm.isAdmin()
export const mayAdminister = () => isFactoryAdmin() && me.writes

/** Before every write; the access rules ask again. */
export function requireAdmin(refusal: string): boolean {
  if (mayAdminister()) return true
  notify(refusal, 'error')
  return false
}

/** Waits for a write and says what became of it; a refusal is thrown. */
export async function tellSaved(write: Promise<unknown>, message: string) {
  await write
  notify(message, 'success')
}

/** `what` begins the message: "Lỗi lưu kho: ". */
export function tellFailed(what: string, error: unknown): false {
  console.error('[administration]', error)
  notify(`${what}${reasonOf(error)}`, 'error')
  return false
}

/** Says at the field and in a toast what is wrong there. */
export function tellWrong(form: Form, key: string, message: string): false {
  form.setFieldError(key, message)
  notify(message, 'error')
  return false
}

/** Stores what the form holds, of a known record only what was changed. `noun` ends the messages: "chức vụ". */
export async function storeFields(name: string, fields: object, before: { id: string } | undefined, noun: string) {
  const updatedAt = serverTimestamp()
  try {
    return await saveForm({
      at: before ? doc(db, name, before.id) : collection(db, name),
      shown: before,
      mine: fields,
      waits: true,
      stamps: before ? { updatedAt } : { createdAt: updatedAt, updatedAt },
      done: before ? `Cập nhật ${noun} thành công` : `Thêm ${noun} thành công`,
    })
  } catch (error) {
    return tellFailed(`Lỗi lưu ${noun}: `, error)
  }
}

/** Asks first. False when it is still there. */
export async function askAndDelete(name: string, id: string, noun: string) {
  if (!requireAdmin(`Chỉ admin được xóa ${noun}`)) return false
  if (!(await showConfirm(`Bạn có chắc muốn xóa ${noun} này?`))) return false
  try {
    await tellSaved(deleteDoc(doc(db, name, id)), `Đã xóa ${noun}`)
  } catch (error) {
    return tellFailed('Lỗi xóa: ', error)
  }
  return true
}

// ---- lists

export type ReadingState = 'quiet' | 'loading' | 'ready' | 'failed'

export interface ListOptions<Row> {
  /** Heads of the columns. */
  heads: readonly string[]
  rows: readonly Row[]
  cells: (row: Row, number: number) => unknown
  empty: unknown
  state?: ReadingState
  again?: () => unknown
}

/** A numbered list in a card; earlier rows stay when a reading fails. The cells say what they are on a phone. */
export const numberedList = <Row extends { id: string }>({
  heads,
  rows,
  cells,
  empty,
  state,
  again,
}: ListOptions<Row>) =>
  html`<div class="card">
    ${
      state === 'failed'
        ? html`<div class="card-body">
            ${failure('Không tải được danh sách.', 'Kiểm tra mạng rồi thử lại.', () => void again?.())}
          </div>`
        : nothing
    }
    ${
      !rows.length && state && state !== 'ready'
        ? state === 'failed'
          ? nothing
          : skeleton()
        : html`<div class="k-scroll">
            <table class="table table-hover k-table k-stack k-led k-named">
              <thead>
                <tr>
                  ${heads.map((head) => html`<th class=${head === 'Thao tác' ? 'text-end' : ''}>${head}</th>`)}
                </tr>
              </thead>
              <tbody>
                ${
                  rows.length
                    ? longList(
                        rows,
                        heads.length,
                        (row, at) =>
                          html`<tr data-id=${row.id}>
                            ${cells(row, at + 1)}
                          </tr>`,
                        ({ id }) => id,
                      )
                    : html`<tr>
                        <td colspan=${heads.length}><div class="k-state">${empty}</div></td>
                      </tr>`
                }
              </tbody>
            </table>
          </div>`
    }
  </div>`

/** The last cell of a row: its buttons, for who may press them. */
export const rowActions = (
  ...buttons: readonly (false | { icon: unknown; title: string; run: () => unknown; danger?: boolean })[]
) =>
  html`<td class="text-end">
    ${buttons.map((button) =>
      button
        ? html`<button
            type="button"
            class=${button.danger ? 'btn btn-link text-danger' : 'btn btn-link'}
            title=${button.title}
            data-write
            @click=${button.run}
          >
            ${button.icon}
          </button>`
        : nothing,
    )}
  </td>`

export const editButton = (run: () => unknown) => ({ icon: '✏️ Sửa', title: 'Sửa', run })
export const deleteButton = (run: () => unknown) => ({ icon: '🗑️ Xóa', title: 'Xóa', run, danger: true })

export const addButton = (label: string, run: () => unknown) =>
  html`<button type="button" class="btn btn-primary" data-write @click=${run}>${label}</button>`
