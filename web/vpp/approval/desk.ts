// The orders that wait at one level of the older approval, as a list with ticks and filters; on phones as cards.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { isDialogOpen } from '#components/dialog-stack'
import { empty, redraw } from '#components/screens'
import { narrow } from '#components/page/narrow'
import type { SupplyOrder } from '#records/supplies'
import { whenPageReturns } from '#utils/lists/coming-back'
import { me } from '#utils/me'
import { compareText } from '#utils/text'
import { isInScope, type Scope } from '#vpp/core/department-scope'
import { downloadOrderButton } from '#vpp/orders/download'
import { editOrderAsApprover } from '#vpp/orders/editor'
import { viewOrder } from '#vpp/orders/order-view'
import { newestFirst, countPieces, readOrders, codeOf } from '#vpp/orders/steps'
import { loadPersonnelData } from '#vpp/people'
import { type ReadingState, reading } from '#components/tables/reading'
import { filterSelect } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { type Level, type LevelKey, levels } from '#vpp/core/approval-levels'
import { shownAt } from './decide'
import { swipeCards } from './swipe'

/**
 * The state of one approval level. makeDesk builds it, and the functions below take it as their
 * first argument and change it in place, so code that destructures `ticked` or `chosen` goes on
 * seeing the current values.
 */
export interface Desk {
  key: LevelKey
  level: Level
  list: ReadingState<SupplyOrder[]>
  /**
   * Ids and not orders, so a tick survives a reload that brings new order objects.
   */
  ticked: Set<string>
  /**
   * An empty `department` stands for no filter by department.
   */
  chosen: { session: string; department: string }
  /** Shown by department in place of the list. */
  byDepartment: boolean
}

/** `scope`: asked when the departments are known. */
export function makeDesk(key: LevelKey, failed: string, scope: () => Scope | undefined): Desk {
  const level = levels[key]
  const list = reading(
    failed,
    async () => {
      // Both are read side by side, but the orders can only be narrowed once both are there, since
      // the scope is worked out from the departments.
      const [orders, known] = await Promise.all([readOrders([['status', '==', level.waits]]), loadPersonnelData()])
      // Without the departments the scope cannot be told, so the whole reading fails and no list
      // is returned.
      if (!known) throw new Error('Không đọc được danh mục đơn vị.')
      // Asked at each load and not once in makeDesk, because the departments are not yet known
      // when the desk is made.
      const within = scope()
      const found = orders.filter((order) => isInScope(order, within)).sort(newestFirst)
      // Ticks of orders that have left the list are dropped: with a and b ticked and only b found,
      // b remains. A Set may lose entries while it is walked. `desk` is declared further down, but
      // it is first touched after the `await`, when it exists.
      for (const id of desk.ticked) if (!found.some((one) => one.id === id)) desk.ticked.delete(id)
      return found
    },
    true,
  )
  const desk: Desk = {
    key,
    level,
    list,
    ticked: new Set(),
    chosen: { session: '', department: '' },
    byDepartment: false,
  }
  // A function is stored and not the data, so whoever asks later gets the list as it stands then,
  // also after a reload.
  shownAt.set(level, () => list.data)
  // What is decided is compared with the list: behind a question it stays as the person has read it.
  whenPageReturns(() => isDialogOpen() || list.load())
  return desk
}

/**
 * The sign is a mere symbol, so the title serves a second time as the name that screen readers
 * speak.
 */
export const action = (sign: string, title: string, press: () => unknown) =>
  html`<button type="button" class="btn btn-link" title=${title} aria-label=${title} @click=${press}>${sign}</button>`

/** Cards are decided by a swipe, departments by their own buttons. */
export const hasTicks = ({ byDepartment }: Desk) => me.writes && !byDepartment && !narrow.matches

/** The ids of the ticked rows, in the order of the rows; a warning when there are none. */
export function tickedIn({ ticked }: Desk, rows: readonly SupplyOrder[]) {
  // Goes through the rows and not through the ticks: with a and c ticked and only a and b shown,
  // the answer is a alone. The tick of c stays for when its row is shown again.
  const ids = rows.flatMap(({ id }) => (ticked.has(id) ? id : []))
  // The warning is given here, so callers just stop on an empty answer.
  if (!ids.length) showToast('Chọn ít nhất 1 đơn', 'warning')
  return ids
}

export function departmentFilter({ chosen, list }: Desk, id: string) {
  // Taken from the whole loaded list and not from the filtered rows; otherwise choosing one
  // department would remove the others from the choice.
  const names = [...new Set((list.data ?? []).map(({ department }) => department).filter(Boolean))].sort(compareText)
  // When the chosen department's last order has left the list, the choice falls back to all
  // departments. This happens while drawing, so call it before the rows are filtered.
  if (!names.includes(chosen.department)) chosen.department = ''
  return filterSelect(
    id,
    'Đơn vị',
    choices(names, chosen.department, '-- Tất cả đơn vị --'),
    (value) => (chosen.department = value),
  )
}

/**
 * What differs from level to level in the table; the columns and the ticks are common to them.
 */
export interface Look {
  none: string
  /** Behind the requester's name. */
  about?: (order: SupplyOrder) => unknown
  date: { heading: string; show: (order: SupplyOrder) => unknown }
  /** Between viewing and downloading. */
  actions: (order: SupplyOrder) => unknown
  editTitle: string
  /**
   * Left out, it counts as allowed: the table tests for `false` alone.
   */
  mayEdit?: boolean
}

/** After the approver's edit of an order's quantities. */
const edit = (desk: Desk, id: string) => editOrderAsApprover(id, () => void desk.list.load())

export function ordersTable(desk: Desk, rows: readonly SupplyOrder[], look: Look) {
  // Must come before `every` below, which is true for an empty list.
  if (!rows.length) return html`<div class="card">${empty(look.none)}</div>`
  // The desk's key goes along as the role under which a swipe is entered.
  if (narrow.matches) return swipeCards(desk.key, rows, () => void desk.list.load())
  const { ticked } = desk
  // Judged by the rows given, so with a filter on, the box in the heading speaks for the visible
  // orders.
  const all = rows.every(({ id }) => ticked.has(id))
  // Serves one row with a single id and the heading with the ids of the given rows. The Set is
  // changed in place, which lit-html does not notice, hence the redraw.
  const tick = (ids: string[], on: boolean) => {
    for (const id of ids)
      if (on) ticked.add(id)
      else ticked.delete(id)
    redraw()
  }
  const box = (label: string, checked: boolean, ids: string[]) =>
    me.writes
      ? html`<input
          type="checkbox"
          class="form-check-input"
          aria-label=${label}
          .checked=${checked}
          @change=${({ target }: Event) => tick(ids, (target as HTMLInputElement).checked)}
        />`
      : nothing
  // Viewing and downloading are open to those who may only read; editing and the level's own
  // actions need the right to write.
  const row = (order: SupplyOrder) => {
    const { id, requesterName, department } = order
    return html`<tr>
      <td>${box(`Chọn đơn ${codeOf(order)}`, ticked.has(id), [id])}</td>
      <td>${codeOf(order)}</td>
      <td>${requesterName} ${look.about?.(order)}</td>
      <td class="k-wrap">${department}</td>
      <td class="k-num">${countPieces(order)}</td>
      <td>${look.date.show(order)}</td>
      <td class="text-end text-nowrap">
        ${action('👁', 'Xem chi tiết', () => viewOrder(id))}
        ${me.writes && look.mayEdit !== false ? action('✏️', look.editTitle, () => edit(desk, id)) : nothing}
        ${me.writes ? look.actions(order) : nothing} ${downloadOrderButton(order)}
      </td>
    </tr>`
  }
  return html`<div class="card">
    <div class="k-scroll">
      <table class="table table-hover k-table">
        <thead>
          <tr>
            <th>
              ${box(
                'Chọn tất cả',
                all,
                rows.map(({ id }) => id),
              )}
            </th>
            <th>Mã đơn</th>
            <th>Người đăng ký</th>
            <th>Đơn vị</th>
            <th class="k-num">Số SP</th>
            <th>${look.date.heading}</th>
            <th class="text-end">Thao tác</th>
          </tr>
        </thead>
        <tbody>
          ${repeat(rows, ({ id }) => id, row)}
        </tbody>
      </table>
    </div>
  </div>`
}
