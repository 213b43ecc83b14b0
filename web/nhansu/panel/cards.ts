// The people of the chosen unit as cards, in the order that their department gives them.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { reasonOf } from '#utils/reason'
import { empty, redraw } from '#components/screens'
import { unlessTyped } from '#components/fields/unless-typed'
import { unroll } from '#components/tables/unroll'
import { showToast } from '#components/toast'
import { byName, type Employee, isFound, LAST } from '#nhansu/core/people'
import { NhansuPerms } from '#nhansu/permissions'
import { NhansuServices } from '#nhansu/services'
import { NhansuState } from '#nhansu/state'
import { safeUrl } from '#utils/html'
import { toldApart } from '#utils/lists/namesakes'

/** Another list begins with its first cards. */
let further = unroll()
/**
 * The key of the list that `further` belongs to; `cards` replaces the two together.
 */
let shownFor = ''

/** The department whose order counts; none for the whole company and its factories. */
function orderingDepartment() {
  // A team and the people without a team use the number of the department above them, so a person
  // has one number per department whichever of these units is chosen.
  const { type, id, deptId } = NhansuState.selection
  return type === 'department' ? id : type === 'team' || type === 'unteamed' ? deptId : undefined
}

/** The whole number that stands in front; null for none, undefined for what cannot be an order. */
function readOrder(typed: string): number | null | undefined {
  if (!typed.trim()) return null
  // `parseInt` stops at the first character that is no digit: "3.7" gives 3 and "12a" gives 12.
  // "abc" gives NaN, which fails the comparison just as -1 does, so both end as undefined.
  const order = parseInt(typed, 10)
  return order >= 0 ? order : undefined
}

/**
 * Writes to the store first and touches the person in memory only after that has succeeded, so a
 * failed write leaves `orderByDept` as it was.
 */
async function saveOrder(input: HTMLInputElement, person: Employee, department: string) {
  // A number field gives '' for what it cannot read.
  const order = input.validity.badInput ? undefined : readOrder(input.value)
  // Only undefined is refused. Null goes on, because an emptied field is a valid wish: to take the
  // number away.
  if (order === undefined) {
    input.value = ''
    return showToast('Số không hợp lệ', 'error')
  }
  try {
    await NhansuServices.setEmployeeOrder(person.id, department, order)
  } catch (error) {
    return showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
  // Takes out this department's entry and keeps those of the others. From { a: 1, b: 2 }, saving
  // null for a leaves { b: 2 }, and saving 5 gives { b: 2, a: 5 }.
  const { [department]: _before, ...others } = person.orderByDept ?? {}
  person.orderByDept = order === null ? others : { ...others, [department]: order }
  input.value = String(order ?? '') // "3.7" is stored as 3
  // The cards are sorted while they are drawn, so this moves the person to the new place.
  redraw()
}

/**
 * `LAST` stands for having no number and is shown as an empty field. Enter only leaves the field;
 * saving hangs on the change event that follows when the value was edited.
 */
const orderField = (person: Employee, department: string) => {
  const order = NhansuState.effOrder(person, department)
  return html`<input
    class="form-control form-control-sm text-end px-1"
    style="width:3.6rem"
    type="number"
    min="0"
    max="9999"
    placeholder="—"
    title="Thứ tự trong PB này — gõ số rồi Enter để lưu"
    aria-label="Thứ tự của ${person.hoTen}"
    .value=${unlessTyped(order === LAST ? '' : order)}
    @keydown=${({ key, target }: KeyboardEvent) => key === 'Enter' && (target as HTMLElement).blur()}
    @change=${({ target }: Event) => saveOrder(target as HTMLInputElement, person, department)}
  />`
}

/**
 * How a card asks for a dialog. The panel passes its `handleAction` in, and since the panel
 * imports this module, importing it back would make a circle.
 */
export type Run = (action: string, id?: string) => unknown

function card(person: Employee, name: string, department: string | undefined, run: Run) {
  const { currentUser, managedTeams, ROLE_LABELS, deptName, posName, teamName } = NhansuState
  // One answer for this person decides both the order field and the pencil; the details stay open
  // to everyone who sees the card.
  const edits = !!currentUser && NhansuPerms.canEditEmployee(currentUser, person, managedTeams)
  const work = [posName(person.position), deptName(person.department), teamName(person.team)].filter(Boolean)
  // The plain role `user` and a missing role get no badge; a role without a label shows its key.
  const role = person.role && person.role !== 'user' ? (ROLE_LABELS[person.role] ?? person.role) : ''
  // Clicks on the order field and the buttons bubble up to the card. Without this test, typing a
  // number would open the details, and the pencil would open two dialogs.
  const open = ({ target }: Event) => {
    if (!(target as Element).closest('input, button')) run('detail-emp', person.id)
  }
  return html`<article
    class="card h-100 ${person.disabled ? 'opacity-50' : ''}"
    data-id=${person.id}
    style="cursor:pointer"
    @click=${open}
  >
    <div class="d-flex gap-2 p-2 align-items-center">
      <span class="position-relative flex-shrink-0" aria-hidden="true">
        ${
          person.photoUrl
            ? html`<img class="k-avatar" src=${safeUrl(person.photoUrl)} alt="" loading="lazy" />`
            : html`<span class="k-avatar text-body ${NhansuState.genderClass(person.gender)}"
                >${NhansuState.getInitials(person.hoTen)}</span
              >`
        }
        <span
          class="position-absolute bottom-0 end-0 border border-white rounded-circle ${
            person.disabled ? 'bg-secondary' : 'bg-success'
          }"
          style="width:.7rem;height:.7rem"
        ></span>
      </span>
      <div class="flex-fill lh-sm" style="min-width:0">
        <strong>${name}</strong>
        ${role ? html`<span class="k-st info">${role}</span>` : nothing}
        ${person.disabled ? html`<span class="k-st">Nghỉ việc</span>` : nothing}
        <div class="text-secondary">${work.join(' · ')}</div>
      </div>
      ${department && edits ? orderField(person, department) : nothing}
      <div class="d-flex flex-shrink-0 no-print">
        ${
          edits
            ? html`<button
                type="button"
                class="btn btn-link px-1"
                title="Sửa"
                aria-label="Sửa ${name}"
                @click=${() => run('edit-emp', person.id)}
              >
                ✏️
              </button>`
            : nothing
        }
        <button
          type="button"
          class="btn btn-link px-1"
          title="Chi tiết"
          aria-label="Chi tiết ${name}"
          @click=${() => run('detail-emp', person.id)}
        >
          👁️
        </button>
      </div>
    </div>
  </article>`
}

export function cards(run: Run) {
  const { allPersonnel, searchTerm, statusFilter, selection } = NhansuState
  const department = orderingDepartment()
  const people = NhansuState.filterPersonnel(allPersonnel)
  const shown = toldApart(people, ({ hoTen, employeeCode }) => ({ name: hoTen, code: employeeCode }))
  // Equal numbers, such as those of several people without one, fall back to the order of names.
  people.sort((a, b) => NhansuState.effOrder(a, department) - NhansuState.effOrder(b, department) || byName(a, b))
  const search = searchTerm.trim()
  if (!people.length) {
    // Counts the matches among all loaded people, whatever their status. Without a search the
    // count stays 0 and no button is offered.
    const others = search ? allPersonnel.filter((person) => isFound(person, search)).length : 0
    const showAll = () => {
      NhansuState.statusFilter = 'all'
      redraw()
    }
    return empty(
      search ? `Không có ai trong toàn công ty khớp “${search}”` : 'Không có nhân sự',
      others
        ? button(`Xem ${others} người ở trạng thái khác`, showAll, { look: 'btn btn-outline-secondary mt-2' })
        : nothing,
    )
  }
  // What makes it another list: the unit, the status and the search. A redraw with the same key,
  // for instance after a number was saved, keeps as many cards unrolled as before.
  const list = `${selection.type} ${selection.id} ${statusFilter} ${search}`
  if (list !== shownFor) [further, shownFor] = [unroll(), list]
  return html`<p class="text-secondary mb-2">${people.length} người</p>
    <div class="row row-cols-1 row-cols-lg-2 row-cols-xxl-3 g-2">
      ${further(people, 0, (person) => html`<div class="col">${card(person, shown(person), department, run)}</div>`, 'người')}
    </div>`
}
