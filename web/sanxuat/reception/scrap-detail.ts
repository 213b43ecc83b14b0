// The entries of one storage compartment for scrap latex, corrected in their rows.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { keyed } from 'lit-html/directives/keyed.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { type Dialog, openDialog } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { numberField, readTyped, typedNumber } from '#components/fields/number-field'
import { withProgress } from '#components/page/progress'
import { empty, redraw } from '#components/screens'
import { bounds } from '#components/forms/stands'
import { SCRAP_ENTRY_FIELDS, type ScrapEntry } from '#records/scrap-storage'
import { SxPerm } from '#sanxuat/perm'
import { showDay } from '#utils/dates'
import { dryRubber } from '#utils/dry-rubber'
import { publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { showNumber, sum } from '#utils/numbers'
import { scrapKinds } from './core/scrap-storage'
import { latexCells, latexHeads, mayReceive } from './scrap-cells'
import {
  correctEntry,
  type ScrapCorrection,
  deleteMiscLog,
  type StoredScrapEntry,
  loadMiscStorage,
  miscStorageLogs,
} from './scrap-storage'

/**
 * Name of the compartment on display. The title, the body and the row buttons read it when they
 * are drawn or clicked, so changing it and redrawing is enough to turn the open dialog to another
 * compartment.
 */
let shown = ''
/**
 * Set only while the dialog stands open; showCompartmentDetail decides by it whether to open one
 * or just redraw.
 */
let detail: Dialog | undefined
/** The entry that is being corrected, what its fields first showed and what stands in them now. */
let editing:
  | { id: string; entry: StoredScrapEntry; before: Record<string, string>; values: Record<string, string> }
  | undefined

/**
 * Text that readTyped finds no number in counts as 0, which the check before saving then refuses
 * as a weight.
 */
const number = (text = '') => readTyped(text, { amount: true }) ?? 0
const drc = (text = '') => readTyped(text) ?? 0

/**
 * Puts one row into correction. An entry that has left the list meanwhile is passed over silently.
 * Figures go into `before` as typedNumber writes them, because changes are found later by
 * comparing texts: a raw number there would differ from its own field at once.
 */
function editMiscLog(id: string) {
  const entry = miscStorageLogs.find((one) => one.id === id)
  if (!entry || !SxPerm.guard('tiepnhan', 'edit')) return
  const before = {
    date: entry.date,
    type: entry.miscType,
    weight: typedNumber(entry.weight, { amount: true }),
    drc: typedNumber(entry.drcPercent),
    target: entry.targetProduct ?? '',
  }
  // `values` is a copy of its own, so typing leaves `before` as it was. Only one row is corrected
  // at a time: starting on another replaces this object and what was typed in it.
  editing = { id, entry: { ...entry }, before, values: { ...before } }
  redraw()
}

/** Only what was changed: somebody else may have corrected the rest meanwhile. */
function corrections({ before, values }: NonNullable<typeof editing>): ScrapCorrection {
  // Compared with the first text, not with the last keystroke: a weight changed and then typed
  // back yields no correction. A cleared date is left out too, as the empty string adds nothing
  // when spread.
  const changed = (name: string) => values[name] !== before[name]
  return {
    ...(changed('date') && values.date && { date: values.date }),
    ...(changed('type') && { miscType: values.type }),
    ...(changed('weight') && { weight: number(values.weight) }),
    ...(changed('drc') && { drcPercent: drc(values.drc) }),
    ...(changed('target') && { targetProduct: values.target }),
  }
}

/**
 * Stores the correction of one row, then reads the list again. A call for a row that is no longer
 * being corrected does nothing.
 */
async function saveEditMiscLog(id: string, name: string) {
  if (editing?.id !== id) return
  // Written as a negation so that NaN is refused along with zero and negative weights.
  if (!(number(editing.values.weight) > 0)) return notify('Vui lòng nhập trọng lượng', 'error')
  // Both are taken before the first wait, since closing the dialog sets `editing` to undefined.
  const { entry } = editing
  const changes = corrections(editing)
  try {
    // Then the list is drawn anew, without another row that somebody would open meanwhile.
    await withProgress('Đang lưu…', async () => {
      // With nothing changed no transaction runs and the list is only read again. `entry` goes
      // along as the state this person saw, so that correctEntry can compare it with the stored
      // one.
      if (Object.keys(changes).length) await correctEntry(id, changes, entry)
      await loadMiscStorage()
    })
  } catch (error) {
    console.error('[scrap storage]', error)
    // `editing` is kept here, so the row stays open with what was typed and can be saved again.
    return notify(`Lỗi: ${reasonOf(error)}`, 'error')
  }
  notify('Đã cập nhật!', 'success')
  showCompartmentDetail(name)
}

/**
 * deleteMiscLog asks, reports its own errors and reloads, so the dialog is drawn anew whether the
 * entry was deleted or the question was declined.
 */
async function deleteMiscLogFromDetail(id: string, name: string) {
  await deleteMiscLog(id)
  showCompartmentDetail(name)
}

/**
 * Needs `editing` to be set; detailRow calls it only for the entry whose id stands there.
 */
function editRow(entry: StoredScrapEntry) {
  const { values, before } = editing!
  // One handler on the table row serves all its fields, which are told apart by their names as the
  // events bubble up. It hears both `input` and `change`; the second one brings a value already
  // held and is dropped without another redraw.
  const type = ({ target }: Event) => {
    const { name, value } = target as HTMLInputElement
    if (!editing || !name || values[name] === value) return
    values[name] = value
    redraw()
  }
  // Until weight or DRC differs from the first text, the stored dry weight is shown, which may
  // have been entered by hand and need not equal the product. correctEntry recalculates under the
  // same condition, so the row shows beforehand what will be stored.
  const touched = values.weight !== before.weight || values.drc !== before.drc
  const dry = touched ? dryRubber(number(values.weight), drc(values.drc)) : entry.dryWeight
  // `name` is the key in `values`, `held` the field of the record whose bounds apply: the DRC
  // field uses `drc` for the one and `drcPercent` for the other.
  const figure = (id: string, name: string, label: string, held: keyof ScrapEntry, amount = false) =>
    numberField({
      id,
      name,
      label,
      amount,
      value: readTyped(values[name] ?? '', { amount }),
      ...bounds(SCRAP_ENTRY_FIELDS, held),
    })
  const select = (id: string, name: string, label: string, options: { value: string; label: string }[]) =>
    html`<select class="form-select" style="min-width:6.5rem" id=${id} name=${name} aria-label=${label}>
      ${choices(options, values[name])}
    </select>`
  return html`<tr class="table-active" @input=${type} @change=${type}>
    <td>
      ${dateField({ id: 'editLogDate', name: 'date', label: 'Ngày', value: values.date, ...bounds(SCRAP_ENTRY_FIELDS, 'date') })}
    </td>
    <td class="k-wrap">${entry.vehicleNo || '-'}</td>
    <td>
      ${select(
        'editLogType',
        'type',
        'Loại mủ',
        Object.entries(scrapKinds).map(([value, { short }]) => ({ value, label: short })),
      )}
    </td>
    <td>${figure('editLogWeight', 'weight', 'Khối lượng tươi', 'weight', true)}</td>
    <td>${figure('editLogDRC', 'drc', 'DRC', 'drcPercent')}</td>
    <td class="k-num"><output id="editLogDry">${showNumber(dry, 1)}</output></td>
    <td>
      ${select('editLogTarget', 'target', 'Sản phẩm', [
        { value: '', label: '--' },
        ...['SVR10', 'SVR20', 'SVR20*'].map((value) => ({ value, label: value })),
        { value: 'ngoaile', label: 'NL' },
      ])}
    </td>
    <td class="text-end text-nowrap">
      ${busyButton('✔', () => saveEditMiscLog(entry.id, shown), { title: 'Lưu', busy: ' ' })}
      <button type="button" class="btn btn-outline-secondary" title="Hủy" @click=${() => showCompartmentDetail(shown)}>
        ✖
      </button>
    </td>
  </tr>`
}

/**
 * The pencil and the bin depend on separate rights, so a person may see either one alone.
 */
const detailRow = (entry: StoredScrapEntry) =>
  editing?.id === entry.id
    ? editRow(entry)
    : html`<tr>
        <td>${showDay(entry.date)}</td>
        ${latexCells(entry)}
        <td class="text-end text-nowrap">
          ${
            mayReceive('edit')
              ? button('✏️', () => editMiscLog(entry.id), {
                  look: 'action-btn edit btn btn-link',
                  title: 'Sửa',
                  writes: true,
                })
              : nothing
          }
          ${
            SxPerm.offersDeletion('tiepnhan')
              ? button('🗑️', () => deleteMiscLogFromDetail(entry.id, shown), {
                  look: 'action-btn delete btn btn-link text-danger',
                  title: 'Xóa',
                  writes: true,
                })
              : nothing
          }
        </td>
      </tr>`

/**
 * Rows are matched by entry id, so a reload that changes their order moves them instead of
 * refilling them. The `keyed` flag builds a row anew when it enters or leaves correction.
 */
function detailBody() {
  const entries = miscStorageLogs.filter(({ compartment }) => compartment === shown)
  if (!entries.length) return empty('Ngăn này chưa có bản ghi nào')
  // Sums the listed entries, not the totals stored with the compartment. A row under correction
  // counts with its stored figures until it is saved.
  const of = (field: 'weight' | 'dryWeight') => showNumber(sum(entries.map((entry) => entry[field])), 1)
  return html`<div class="k-scroll">
    <table class="table table-hover k-table">
      <thead>
        <tr>
          <th>Ngày</th>
          <th>Xe</th>
          <th>Loại</th>
          ${latexHeads}
        </tr>
      </thead>
      <tbody id="compDetailBody">
        ${repeat(
          entries,
          ({ id }) => id,
          (entry) => keyed(editing?.id === entry.id, detailRow(entry)),
        )}
      </tbody>
      <tfoot>
        <tr>
          <td colspan="3">TỔNG (${entries.length} lần nhập)</td>
          <td class="k-num">${of('weight')}</td>
          <td></td>
          <td class="k-num">${of('dryWeight')}</td>
          <td colspan="2"></td>
        </tr>
      </tfoot>
    </table>
  </div>`
}

/** Also draws it anew, without what was being corrected. */
export function showCompartmentDetail(name: string) {
  // Cleared before either way out, so that neither a redraw nor a new dialog shows a row still
  // open for correction.
  editing = undefined
  shown = name
  if (detail) return redraw()
  detail = openDialog({
    id: 'compartmentDetailModal',
    // A getter, because the dialog outlives a change of `shown` and a plain string would keep the
    // first name.
    get title() {
      return `Ngăn ${shown}`
    },
    size: 'xl',
    guard: false,
    body: detailBody,
    // Without this the next call would redraw a dialog that is gone instead of opening one.
    closed() {
      detail = undefined
      editing = undefined
    },
  })
}

// `recalcEditDry` is a plain redraw, since editRow works out the dry weight each time it is drawn.
publish({
  showCompartmentDetail,
  editMiscLog,
  recalcEditDry: redraw,
  saveEditMiscLog,
  deleteMiscLogFromDetail,
})
