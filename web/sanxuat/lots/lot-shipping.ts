// A lot leaves the store when it is put into a container on the traceability page. Here people see what some numbers of a
// bought-in run weigh; nothing is shipped.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { button } from '#components/button'
import { type Dialog, openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import type { FinishedLot } from '#records/finished-lots'
import { lotCode } from '#sanxuat/lots/core/finished-lots'
import { chosenNumbers, lotRange, rangeText, remainingNumbers, type TypedRange } from '#sanxuat/lots/core/lot-ranges'
import { notify } from '#utils/notify'
import { round, showNumber } from '#utils/numbers'
import { liveLot } from './factory-lots'

/**
 * Belongs to the one dialog that is open; `openShipModal` empties it for the next lot. Both ends
 * stay text as typed, so a half-filled range can be kept.
 */
let rows: (TypedRange & { key: number })[] = []
/**
 * Only counts up, also across dialogs, so the key of a removed range does not come back and
 * `repeat` keeps each row with its own inputs.
 */
let keys = 0
let dialog: Dialog | undefined

/** `prefill`: with the first numbers that are still here. */
export function addShipSeg(id: string, prefill = false) {
  // A lot that is not at hand adds nothing and gives no message; `openShipModal` has reported that
  // before it calls this.
  const lot = liveLot(id)
  if (!lot) return
  const left = prefill ? remainingNumbers(lot) : []
  // The end of the first unbroken run: from 3, 4, 5, 8 it finds index 2, so the range becomes 3 to
  // 5. The last number matches in any case, having no successor. An empty list gives -1, and both
  // ends stay blank.
  const end = left.findIndex((number, at) => left[at + 1] !== number + 1)
  rows = [...rows, { key: ++keys, from: String(left[0] ?? ''), to: String(left[end] ?? '') }]
  redraw()
}

export function removeShipSeg(button: HTMLElement, _id: string) {
  // Data attributes are text, hence the comparison with `String(row.key)`. A button outside a
  // range finds no key and removes nothing.
  const key = button.closest<HTMLElement>('[data-seg]')?.dataset.seg
  rows = rows.filter((row) => String(row.key) !== key)
  redraw()
}

/**
 * Redrawing is enough, because `summary` works out the totals from `rows` and no sums are stored.
 */
export const shipRecalc = (_id: string) => redraw()

/**
 * Changes no data, and neither does `unshipLot`: both only tell people where the step is done.
 */
export const saveShip = () =>
  notify('Sổ Lô không xuất kho: hãy thêm lô vào container bên app EUDR, lô sẽ tự trừ khỏi tồn kho.', 'warning')
export const unshipLot = (_id: string) =>
  notify(
    'Hoàn tác xuất cũng làm bên app EUDR: bỏ lô khỏi container hoặc xoá container thì lô tự về tồn kho.',
    'warning',
  )

function summary(lot: FinishedLot) {
  const { numbers, reason } = chosenNumbers(lot, rows)
  const { isRange, balesEach, weightEach } = lotRange(lot)
  // Bales are rounded after multiplying: 3 lots of 33.4 give 100, where rounding each first would
  // give 99. A reason replaces the totals only if no number is left; otherwise it stands below
  // them.
  const count = numbers.length
  if (reason && !count) return html`<span class="text-danger">⚠ ${reason}</span>`
  return html`Tổng chọn xuất:
    <strong class="text-success">${count} lô</strong> ${isRange && count ? `(${rangeText(numbers)})` : nothing} ·
    ${showNumber(Math.round(count * balesEach))} bành · ${showNumber(round(count * weightEach, 2))} kg
    ${reason ? html`<div class="small text-danger">⚠ ${reason}</div>` : nothing}`
}

function segment(lot: FinishedLot, row: (typeof rows)[number]) {
  const { first, last } = lotRange(lot)
  // Typing writes straight into the row that `rows` holds, so the next drawing and the summary see
  // it without a new array.
  const input = (end: 'from' | 'to', label: string, hint: number) =>
    html`<input
      class="form-control w-auto"
      type="number"
      min=${first}
      max=${last}
      placeholder=${hint}
      aria-label=${label}
      .value=${row[end]}
      @input=${({ target }: Event) => {
        row[end] = (target as HTMLInputElement).value
        shipRecalc(lot.id)
      }}
    />`
  return html`<div class="k-bar align-items-center mb-2" data-seg=${row.key}>
    ${input('from', 'Từ lô', first)} → ${input('to', 'Đến lô', last)}
    ${button('×', ({ currentTarget }: Event) => removeShipSeg(currentTarget as HTMLElement, lot.id), {
      title: 'Xóa khoảng',
    })}
  </div>`
}

export function openShipModal(id: string) {
  const lot = liveLot(id)
  if (!lot) return notify('Không tìm thấy lô', 'error')
  const { isRange } = lotRange(lot)
  // Emptied and refilled before the dialog opens, so its first drawing shows the prefilled range
  // and nothing of the previous lot.
  rows = []
  addShipSeg(id, true)
  dialog = openDialog({
    id: 'shipModal',
    title: `Chọn xuất lô ${lotCode(lot)}`,
    guard: false,
    // A function, so that a drawing reads the current `rows`. The lot itself is the one found on
    // opening. Ranges can be edited only for a lot that is a range; others show the summary alone.
    body: () =>
      html`<p>
          Lô rời kho khi được thêm vào container bên app EUDR. Ở đây chỉ tính số bành và khối lượng của các lô chọn.
        </p>
        <div id="ship_segs">
          ${
            isRange
              ? repeat(
                  rows,
                  ({ key }) => key,
                  (row) => segment(lot, row),
                )
              : nothing
          }
        </div>
        ${isRange ? button('+ Thêm khoảng', () => addShipSeg(id), { look: 'btn btn-outline-secondary mb-3' }) : nothing}
        <div id="ship_sum" role="status">${summary(lot)}</div>`,
    // Cleared on closing, so that a later `closeShipModal` does nothing.
    closed: () => void (dialog = undefined),
  })
}
export const closeShipModal = () => dialog?.close()
