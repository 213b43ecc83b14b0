// The rows of the sample book's form: which lots of which grade get a sample, and how they are packed. The factory's
// finished lots may fill them.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { type Choice, choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { drawNow, redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { sameFactory } from '#records/factories'
import type { FinishedLot } from '#records/finished-lots'
import type { SvrSample } from '#records/laboratory-samples'
import type { PackingType } from '#records/packaging'
import { firstTaken, lotsTaken, runOf, type TypedLots } from '#chatluong/samples/core/batch'
import { SAMPLE_GRADE_OPTIONS } from '#chatluong/terms/core/constants'
import { productionYear } from '#chatluong/terms/core/lot-identity'
import { baleList, lotWeightTon, palletList, wrapList } from '#chatluong/catalogs/packing-types'
import { labLots, samples } from './samples'
import { materialSources, sourceName, sourceOf } from './sources'
import { today } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { collectGradeRows, finishedLots, olderTold } from './sample-entry'

/** What the rows go by in their form. */
export interface RowsForm {
  rows: TypedLots[]
  /** The stored sample that is being changed: it has one row. */
  edited?: SvrSample
  factory: string
  /** The day of production. */
  sampleDate: string
  typed: () => void
  /** Typed, and the grades are others. */
  regraded: () => void
}

let lastRow = 0

/** Lots are numbered anew each year. */
export const entryYear = (form: RowsForm) => productionYear(form) || today().slice(0, 4)

/** A further row; what the catalogs no longer offer is left out. */
export function addEntryRow(form: RowsForm, like: Partial<TypedLots> = {}) {
  const offered = (list: readonly PackingType[], id = '') =>
    list.some((type) => type.id === id && type.status === 'active') ? id : ''
  const { grade = '', materialSource, baleTypeId, wrapTypeId, palletTypeId, from = '', to = '' } = like
  form.rows.push({
    idx: ++lastRow,
    grade: SAMPLE_GRADE_OPTIONS.includes(grade) ? grade : '',
    materialSource: (materialSources.find(({ id }) => id === materialSource) ?? materialSources[0])?.id ?? '',
    baleTypeId: offered(baleList.rows, baleTypeId),
    wrapTypeId: offered(wrapList.rows, wrapTypeId),
    palletTypeId: offered(palletList.rows, palletTypeId),
    from,
    to,
  })
}
/** On a slow network the company's sources come after the form was opened: each row keeps the one that it shows. */
export function takeSources({ rows }: RowsForm) {
  for (const row of rows) {
    if (sourceOf(row.materialSource)) continue
    const name = sourceName(row.materialSource)
    row.materialSource = materialSources.find((one) => one.name === name)?.id ?? row.materialSource
  }
}
function removeRow(form: RowsForm, gone: TypedLots) {
  form.rows = form.rows.filter((row) => row !== gone)
  form.regraded()
}

/** Enter goes down, and begins a further row like the last one. */
function nextRow(event: KeyboardEvent, form: RowsForm, row: TypedLots, field: 'from' | 'to') {
  if (event.key !== 'Enter' || event.isComposing) return
  event.preventDefault() // it would save the form
  const at = form.rows.indexOf(row)
  if (!form.edited && at === form.rows.length - 1 && runOf(row).qty) addEntryRow(form, { ...row, from: '', to: '' })
  drawNow()
  document.getElementById(`grade-${form.rows[at + 1] ? 'from' : field}-${(form.rows[at + 1] ?? row).idx}`)?.focus()
}

/** The laboratory has given a lot of the day another grade than the factory: it is sampled all the same. */
const isRegraded = (lots: readonly FinishedLot[], sampleDate: string) => (lot: FinishedLot) =>
  samples.some(
    (one) =>
      !one.deletedAt &&
      one.sampleDate === sampleDate &&
      one.batchNM === lot.batchNM &&
      sameFactory(one.factory, lot.factory ?? '') &&
      (one.materialSource || '') === (lot.materialSource || '') &&
      !lots.some(({ batchNM, grade }) => batchNM === one.batchNM && grade === one.grade),
  )

/** Rows that a factory's lots of one production day have filled, by their `idx`. */
const filledFor = new Map<number, string>()

export async function takeFinishedLots(form: RowsForm) {
  const { factory, sampleDate } = form
  if (!factory) return showToast('Chọn Nhà Máy trước', 'warning')
  // All samples of the form get its production day: lots of other days would be stored under a wrong one.
  if (!sampleDate) return showToast('Chọn Ngày Sản Xuất trước', 'warning')
  const of = `${factory} ${sampleDate}`
  const rows = form.rows.filter(({ idx }) => (filledFor.get(idx) ?? of) === of)
  try {
    const key = (grade = '', source = '', from = '') => `${grade}|${source}|${from.trim()}`
    const there = new Set(rows.filter(({ from }) => from).map((row) => key(row.grade, row.materialSource, row.from)))
    const { lots, older } = await finishedLots(factory, sampleDate)
    const sampled = isRegraded(lots, sampleDate)
    const found = lots.filter(
      (lot) => !sampled(lot) && !there.has(key(lot.grade, lot.materialSource, lot.fromBatchNM || lot.batchNM)),
    )
    form.rows = rows.filter(({ from, to }) => from || to) // the empty row of the beginning
    let added = 0
    for (const { fromBatchNM, toBatchNM, batchNM, ...lot } of found) {
      addEntryRow(form, { ...lot, from: String(fromBatchNM || batchNM), to: String(toBatchNM || batchNM) })
      if (isSampled(form, form.rows.at(-1)!)) form.rows.pop()
      else {
        filledFor.set(lastRow, of)
        added++
      }
    }
    if (!form.rows.length) addEntryRow(form)
    form.regraded()
    if (older.length) return showToast([`Đã nạp ${added} lô từ Sản xuất.`, olderTold(older)].join(' '), 'warning')
    if (!added) return showToast(`Không có lô thành phẩm mới từ Sản xuất cho NM ${factory}`, 'info')
    showToast(`Đã nạp ${added} lô từ Sản xuất → kiểm tra Hạng/Nguồn rồi lưu`, 'success')
  } catch (error) {
    console.error('[finished lots]', error)
    showToast(`Lỗi tải lô từ Sản xuất: ${(error as Error).message}`, 'error')
  }
}

let taken: { form: RowsForm; of: object; year: string; lots: ReadonlySet<string> } | undefined
/** Does a lot of the row have its sample already? Made anew only after the book has changed. */
function isTaken(form: RowsForm, row: TypedLots) {
  const book = labLots()
  const year = entryYear(form)
  if (taken?.form !== form || taken.of !== book || taken.year !== year)
    taken = { form, of: book, year, lots: lotsTaken(samples, year, form.edited?.id) }
  return !!firstTaken(collectGradeRows([row]), form.factory, taken.lots)
}

/** A lot that stands in the book would only keep the others from being saved. Of a run all have to stand there. */
function isSampled(form: RowsForm, row: TypedLots) {
  const { from, qty } = runOf(row)
  const numbers = Array.from({ length: qty }, (_, at) => String(from + at))
  return qty > 0 && numbers.every((lot) => isTaken(form, { ...row, from: lot, to: lot }))
}

// ---- the view

const select = (
  id: string,
  label: string,
  list: readonly Choice[],
  value: string,
  change: (value: string) => void,
  first?: string,
) =>
  html`<select
    class="form-select form-select-sm"
    style="min-width:7.2rem"
    id=${id}
    aria-label=${label}
    @change=${({ target }: Event) => change((target as HTMLSelectElement).value)}
  >
    ${choices(list, value, first)}
  </select>`

/** A stored value that the list does not have is offered as well. */
const withKept = (list: Choice[], kept: string, label = kept) =>
  list.some(({ value }) => value === kept) ? list : [...list, { value: kept, label: label || '--' }]

const packing = (list: readonly PackingType[], kept: string, more: (type: PackingType) => string = () => '') =>
  list
    .filter(({ id, status }) => status === 'active' || id === kept)
    .map((type) => ({ value: type.id, label: `${type.name ?? type.code ?? type.id}${more(type)}` }))

function rowView(form: RowsForm, row: TypedLots) {
  const { idx } = row
  const pick = (field: 'materialSource' | 'baleTypeId' | 'wrapTypeId' | 'palletTypeId') => (value: string) => {
    row[field] = value
    form.typed()
  }
  const number = (field: 'from' | 'to', hint: string) =>
    html`<input
      class="form-control form-control-sm"
      style="width:6rem"
      id="grade-${field}-${idx}"
      inputmode="numeric"
      autocomplete="off"
      placeholder=${hint}
      aria-label="Lô nhà máy: ${hint}"
      .value=${live(row[field])}
      @input=${({ target }: Event) => {
        row[field] = (target as HTMLInputElement).value
        redraw()
      }}
      @keydown=${(event: KeyboardEvent) => nextRow(event, form, row, field)}
    />`
  const { qty } = runOf(row)
  const begun = !!(row.from || row.to)
  const trouble = !begun || !qty ? '' : !row.grade ? 'thiếu hạng' : isTaken(form, row) ? 'đã có trong sổ' : ''
  return html`<tr>
    <td data-label="Hạng">
      ${select(
        `grade-${idx}`,
        'Hạng',
        withKept(
          ['', ...SAMPLE_GRADE_OPTIONS].map((grade) => ({ value: grade, label: grade || '--' })),
          row.grade,
        ),
        row.grade,
        (grade) => {
          row.grade = grade
          form.regraded()
        },
      )}
    </td>
    <td class="k-whole" data-label="Nguồn NL">
      ${select(
        `grade-source-${idx}`,
        'Nguồn nguyên liệu',
        withKept(
          materialSources.map(({ id, name, suffix }) => ({ value: id, label: suffix ? `${name} (${suffix})` : name })),
          row.materialSource,
          sourceName(row.materialSource),
        ),
        row.materialSource,
        pick('materialSource'),
      )}
    </td>
    <td data-label="Lô NM từ">${number('from', 'Bắt đầu')}</td>
    <td data-label="đến">${number('to', 'Kết thúc')}</td>
    <td class="k-num" data-label="Số lô">
      <b class=${begun && !qty ? 'text-danger' : ''}>${qty}</b
      >${trouble && html`<br /><span class="text-danger">${trouble}</span>`}
    </td>
    <td class="k-whole" data-label="Loại bành">
      ${select(
        `grade-bale-${idx}`,
        'Loại bành',
        packing(baleList.rows, row.baleTypeId, ({ id }) => {
          const { baleWeight, balesPerPackage, packagesPerLot } = baleList.byId(id)!
          const tons = lotWeightTon(Number(baleWeight) || 0, Number(balesPerPackage) || 0, Number(packagesPerLot) || 0)
          return ` (${showNumber(tons, 2)}T)`
        }),
        row.baleTypeId,
        pick('baleTypeId'),
        '--',
      )}
    </td>
    <td data-label="Loại bọc">
      ${select(`grade-wrap-${idx}`, 'Loại bọc', packing(wrapList.rows, row.wrapTypeId), row.wrapTypeId, pick('wrapTypeId'), '--')}
    </td>
    <td data-label="Loại palet">
      ${select(`grade-pallet-${idx}`, 'Loại palet', packing(palletList.rows, row.palletTypeId), row.palletTypeId, pick('palletTypeId'), '--')}
    </td>
    <td class="text-end">
      ${
        form.edited
          ? nothing
          : button('×', () => removeRow(form, row), { look: 'btn btn-link text-danger', title: 'Xóa dòng' })
      }
    </td>
  </tr>`
}

export const rowsView = (form: RowsForm) =>
  html`<div class="k-scroll mt-3">
      <table class="table k-table k-edit k-stack k-fields">
        <thead>
          <tr>
            <th>Hạng</th>
            <th>Nguồn NL</th>
            <th>Lô NM từ</th>
            <th>đến</th>
            <th class="k-num">Số lô</th>
            <th>Loại bành</th>
            <th>Loại bọc</th>
            <th>Loại palet</th>
            <th></th>
          </tr>
        </thead>
        <tbody id="sampleGradeRows">
          ${repeat(
            form.rows,
            ({ idx }) => idx,
            (row) => rowView(form, row),
          )}
        </tbody>
      </table>
    </div>
    ${
      form.edited
        ? nothing
        : html`<div class="k-bar mt-2">
            ${button('➕ Thêm dòng', () => {
              addEntryRow(form)
              form.typed()
            })}
            ${busyButton('📥 Nạp lô từ Sản xuất', () => takeFinishedLots(form), { look: 'btn btn-outline-secondary', busy: 'Đang nạp…' })}
          </div>`
    }`
