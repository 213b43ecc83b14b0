// The positions that a person holds beside the main one.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { openDialog } from '#components/dialog'
import { withProgress } from '#components/page/progress'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { showToast } from '#components/toast'
import type { Row } from '#nhansu/core/people'
import { NhansuPerms } from '#nhansu/permissions'
import { NhansuServices } from '#nhansu/services'
import { NhansuState } from '#nhansu/state'
import type { Assignment, EmployeePosition } from '#records/personnel'
import { showDay } from '#utils/dates'
import { confirmDialog, departmentChoices, store } from './shared'

/**
 * The values are those of `assignmentType`; 'primary' also sets `isPrimary` when an entry is
 * added.
 */
const kinds = [
  { value: 'primary', label: 'Chính' },
  { value: 'concurrent', label: 'Kiêm nhiệm' },
]

/** What the form offers again at the next addition. */
const last = { type: 'concurrent', day: '' }

/**
 * The state lives in the variables below, and the dialog reads them afresh each time it is drawn.
 * Whoever changes one must call `redraw`, or the screen stays as it was.
 */
export function openMultiPosition(id: string) {
  // Undefined means not read yet and shows the skeleton; an empty list means read and shows the
  // text for nothing found.
  let entries: Row<EmployeePosition>[] | undefined
  let older: Assignment[] = []
  let broken = false
  let adding = false

  // Both lists are read together and assigned together. If either read fails, neither variable
  // changes and the failure screen appears, so half a list is not taken for the whole.
  const load = async () => {
    broken = false
    try {
      ;[entries, older] = await Promise.all([
        NhansuServices.loadEmployeePositions(id),
        NhansuServices.loadOlderPositions(id),
      ])
    } catch (error) {
      console.error('[personnel]', error)
      broken = true
    }
    redraw()
  }
  // Every write of this dialog goes through here. After a failed one the list is left alone and
  // the answer is false. After a good one the list is read again, and the answer is true even if
  // that reading fails, since `load` keeps its own errors.
  const change = async (work: () => Promise<unknown>, message: string) => {
    // Meanwhile nothing can be chosen: the form closes after the write, and a later choice would be lost.
    if (!(await store(() => withProgress('Đang lưu…', work), message))) return false
    await load()
    return true
  }

  async function add() {
    // The selects are read from the page at the press, because their choices are held in no
    // variable. The `!` relies on the form being open, which it is whenever its button can be
    // pressed.
    const field = (name: string) => element.querySelector<HTMLSelectElement>(`[name=${name}]`)!.value
    const [departmentId, positionId] = [field('department'), field('position')]
    if (!departmentId || !positionId) return showToast('Chọn phòng ban + chức vụ', 'error')
    // Remembered before the write, so a failed attempt keeps the chosen kind too.
    last.type = field('type')
    // Names are stored beside the ids, and the rows show them first. The `Z` puts the start at
    // midnight UTC: '2024-03-05' stays the 5th. Without it the text would be local time, which at
    // UTC+7 is still 17:00 UTC on the 4th.
    const entry: EmployeePosition = {
      userId: id,
      departmentId,
      departmentName: NhansuState.deptName(departmentId),
      positionId,
      positionName: NhansuState.posName(positionId),
      isPrimary: last.type === 'primary',
      assignmentType: last.type as 'primary' | 'concurrent',
      startDate: last.day ? new Date(`${last.day}T00:00Z`) : null,
    }
    // The form closes only after a successful write; after a failure it stays open for another
    // try. `change` has already redrawn with the form still open, so the second redraw is needed
    // to remove it.
    if (await change(() => NhansuServices.addEmployeePosition(entry), 'Đã thêm')) adding = false
    redraw()
  }

  const within = NhansuPerms.departmentsFor(NhansuState.currentUser!)
  // No list of departments means no limit: the optional call gives undefined and `?? true` lets
  // all through. An empty list is a limit, and lets none through.
  const departments = departmentChoices(NhansuState.departments).filter(({ value }) => within?.includes(value) ?? true)
  const show = (wanted: boolean) => {
    adding = wanted
    redraw()
  }
  const addForm = () =>
    html`<fieldset class="card card-body mt-3">
      <div class="row g-2">
        <label class="col-12 col-md-6"
          >Phòng ban
          <select class="form-select" name="department">
            ${choices(departments, undefined, '-- Chọn --')}
          </select>
        </label>
        <label class="col-12 col-md-6"
          >Chức vụ
          <select class="form-select" name="position">
            ${choices(
              NhansuState.positions.map((one) => ({ value: one.id, label: NhansuState.posName(one.id) })),
              undefined,
              '-- Chọn --',
            )}
          </select>
        </label>
        <label class="col-6"
          >Loại
          <select class="form-select" name="type">
            ${choices(kinds, last.type)}
          </select>
        </label>
        <div class="col-6">
          Bắt đầu ${dateField({ label: 'Bắt đầu', value: last.day, change: (day) => (last.day = day) })}
        </div>
      </div>
      <div class="k-bar justify-content-end mt-3">
        <button type="button" class="btn btn-outline-secondary" @click=${() => show(false)}>Hủy</button>
        ${busyButton('Thêm', add)}
      </div>
    </fieldset>`

  const button = (title: string, icon: string, run: () => unknown, look = '') =>
    html`<button type="button" class="btn btn-link ${look}" title=${title} @click=${run}>${icon}</button>`
  // Returns the click handler and does nothing by itself. The deletion starts only after the
  // confirmation and then reloads the list through `change`.
  const end = (work: () => Promise<unknown>) => () => confirmDialog('Xóa chức vụ này?', () => change(work, 'Đã xóa'))

  // Serves both lists. Entries of the newer kind bring their id as `entry`; older ones have none
  // and so get no button to make them primary. The title falls back from the stored name to the
  // one looked up, then to the bare id.
  const row = (
    { positionName, positionId = '', departmentName, departmentId = '', isPrimary, startDate }: EmployeePosition,
    ended: () => Promise<unknown>,
    entry?: string,
  ) =>
    html`<li class="list-group-item d-flex align-items-center">
      <span class="flex-fill">
        <b>${positionName || NhansuState.posName(positionId) || positionId}</b>${isPrimary ? ' ⭐' : nothing}
        <span class="d-block text-secondary"
          >${departmentName || NhansuState.deptName(departmentId)}${startDate ? ` · từ ${showDay(startDate)}` : nothing}</span
        >
      </span>
      ${
        isPrimary || !entry
          ? nothing
          : button('Đặt chính', '⭐', () =>
              change(() => NhansuServices.setPrimaryEmployeePosition(id, entry), 'Đã đặt chính'),
            )
      }
      ${button('Xóa', '🗑️', end(ended), 'text-danger')}
    </li>`

  // `add` searches inside this element. It is declared further up, but can run only from a button
  // of the open dialog, when the constant has its value.
  const { element } = openDialog({
    title: '👔 Quản lý kiêm nhiệm',
    guard: false,
    // The order of the cases matters: failure comes before the check for missing entries, since
    // after a failed first reading `entries` is still undefined and the skeleton would stay for
    // good.
    body: () =>
      html`<p class="text-center fw-bold">${NhansuState.allPersonnel.find((one) => one.id === id)?.hoTen ?? ''}</p>
        ${
          broken
            ? failure('Không tải được chức vụ kiêm nhiệm.', 'Kiểm tra mạng rồi thử lại.', () => void load())
            : !entries
              ? skeleton()
              : entries.length || older.length
                ? html`<ul class="list-group">
                    ${repeat(
                      entries,
                      (one) => one.id,
                      (one) => row(one, () => NhansuServices.deleteEmployeePosition(one.id), one.id),
                    )}
                    ${older.map((one) => row(one, () => NhansuServices.deleteOlderPosition(id, one)))}
                  </ul>`
                : empty('Chưa có chức vụ kiêm nhiệm')
        }
        ${adding ? addForm() : nothing}`,
    // While the form is open it has its own buttons, so this one steps aside.
    buttons: () =>
      adding
        ? nothing
        : html`<button type="button" class="btn btn-primary" @click=${() => show(true)}>➕ Thêm</button>`,
  })
  // Started after the dialog is open, so the skeleton shows while the lists are on their way.
  void load()
}
