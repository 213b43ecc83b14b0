// The form of the sample book: what the laboratory prepares on one day for one factory, row by row; or one stored sample.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { type Choice, choices, suggestions } from '#components/choices'
import { dateField } from '#components/date-field'
import { askOnce, busyButton, type Dialog, openDialog } from '#components/dialog'
import { drawNow, redraw } from '#components/screens'
import { selectField } from '#components/select-field'
import { showToast } from '#components/toast'
import { SAMPLE_HELD } from '#records/laboratory-held'
import type { SvrFlag, SvrSample } from '#records/laboratory-samples'
import type { PackingType } from '#records/packaging'
import { type Checks, checksFor, firstTaken, lotsTaken, runOf, type TypedRow } from '#chatluong/samples/core/batch'
import { getGradeIndicatorsAt, SAMPLE_GRADE_OPTIONS } from '#chatluong/terms/core/constants'
import { INDICATOR_KEYS, INDICATOR_LABELS } from '#chatluong/terms/core/indicators'
import { productionYear } from '#chatluong/terms/core/lot-identity'
import { ANY_NUMBER, productionNumber } from '#chatluong/sampling/core/quantity-rules'
import { liquidationDates } from '#chatluong/samples/core/sample-book'
import { _dongBoHangTestsSVR, _ghiHangXuongPhieuSVR } from '#chatluong/sheets/grades'
import { factoryChoices, presentPeople } from '#chatluong/frame/organisation'
import { baleList, lotWeightTon, palletList, wrapList } from '#chatluong/catalogs/packing-types'
import { lots, samples } from './samples'
import { getQtyRuleForLot } from '#chatluong/sampling/sampling-quantities'
import { materialSources, sourceName } from './sources'
import { userName } from '#utils/current-user'
import { daysBetween, showDay, today } from '#utils/dates'
import { faultsOf } from '#utils/declared'
import { changed } from '#utils/news'
import { showNumber } from '#utils/numbers'
import {
  collectGradeRows,
  type Common,
  finishedLots,
  type GradeRow,
  getNextPKN,
  saveBatch,
  saveSample,
} from './sample-entry'
import { filter, followDay } from './sample-state'

interface Entry extends Common {
  /** The stored sample that is being changed. */
  edited?: SvrSample
  auto: boolean
  start: string
  boxes: Checks
  /** A grade was chosen: colour and viscosity follow it. */
  byGrade: boolean
  rows: TypedRow[]
}
let entry: Entry
let dialog: Dialog
let lastRow = 0

const isOpen = () => !!dialog?.element.isConnected
function typed() {
  dialog.changed = true
  redraw()
}

// ---- rows

export function addSampleGradeRow(
  grade = '',
  from: number | string = '',
  to: number | string = '',
  source = '',
  bale = '',
  wrap = '',
  pallet = '',
) {
  const offered = (list: readonly PackingType[], id: string) =>
    list.some((type) => type.id === id && type.status === 'active') ? id : ''
  const row: TypedRow = {
    idx: ++lastRow,
    grade: SAMPLE_GRADE_OPTIONS.includes(grade) ? grade : '',
    materialSource: (materialSources.find(({ id }) => id === source) ?? materialSources[0])?.id ?? '',
    baleTypeId: offered(baleList.rows, bale),
    wrapTypeId: offered(wrapList.rows, wrap),
    palletTypeId: offered(palletList.rows, pallet),
    from: String(from),
    to: String(to),
  }
  entry.rows.push(row)
  return row
}
function removeSampleGradeRow(idx: number) {
  entry.rows = entry.rows.filter((row) => row.idx !== idx)
  updateSampleCheckboxes()
  typed()
}

/** Enter goes down, and begins a further row like the last one. */
function nextRow(event: KeyboardEvent, row: TypedRow, field: 'from' | 'to') {
  if (event.key !== 'Enter' || event.isComposing) return
  event.preventDefault() // it would save the form
  const at = entry.rows.indexOf(row)
  if (!entry.edited && at === entry.rows.length - 1 && runOf(row).qty) {
    const { grade, materialSource, baleTypeId, wrapTypeId, palletTypeId } = row
    addSampleGradeRow(grade, '', '', materialSource, baleTypeId, wrapTypeId, palletTypeId)
  }
  drawNow()
  document.getElementById(`grade-${entry.rows[at + 1] ? 'from' : field}-${(entry.rows[at + 1] ?? row).idx}`)?.focus()
}

async function loadFinishedLotsForSampling() {
  const { factory, sampleDate, rows } = entry
  if (!factory) return showToast('Chọn Nhà Máy trước', 'warning')
  // All samples of the form get its production day: lots of other days would be stored under a wrong one.
  if (!sampleDate) return showToast('Chọn Ngày Sản Xuất trước', 'warning')
  try {
    const key = (grade = '', source = '', from = '') => `${grade}|${source}|${from.trim()}`
    const there = new Set(rows.filter(({ from }) => from).map((row) => key(row.grade, row.materialSource, row.from)))
    const found = (await finishedLots(factory, sampleDate)).filter(
      (lot) => !there.has(key(lot.grade, lot.materialSource, lot.fromBatchNM || lot.batchNM)),
    )
    if (!found.length) return showToast(`Không có lô thành phẩm mới từ Sản xuất cho NM ${factory}`, 'info')
    entry.rows = rows.filter(({ from, to }) => from || to) // the empty row of the beginning
    for (const lot of found)
      addSampleGradeRow(
        lot.grade,
        lot.fromBatchNM || lot.batchNM,
        lot.toBatchNM || lot.batchNM,
        lot.materialSource,
        lot.baleTypeId,
        lot.wrapTypeId,
        lot.palletTypeId,
      )
    updateSampleCheckboxes()
    typed()
    showToast(`Đã nạp ${found.length} lô từ Sản xuất → kiểm tra Hạng/Nguồn rồi lưu`)
  } catch (error) {
    console.error('[finished lots]', error)
    showToast(`Lỗi tải lô từ Sản xuất: ${(error as Error).message}`, 'error')
  }
}

// ---- what follows from other fields

const year = () => productionYear(entry) || today().slice(0, 4)
const firstNumber = () => (entry.auto ? getNextPKN(year()) : productionNumber(entry.start))

function updateSampleCheckboxes() {
  const grades = entry.rows.map(({ grade }) => grade).filter(Boolean)
  if (!grades.length) return
  entry.boxes = checksFor(grades, entry.sampleDate)
  entry.byGrade = true
}

let taken: { of: object; year: string; lots: ReadonlySet<string> } | undefined
/** Does a lot of the row have its sample already? Made anew only after the book has changed. */
function isTaken(row: TypedRow) {
  const book = lots()
  if (taken?.of !== book || taken.year !== year())
    taken = { of: book, year: year(), lots: lotsTaken(samples, year(), entry.edited?.id) }
  return !!firstTaken(collectGradeRows([row]), entry.factory, taken.lots)
}

const set =
  <Field extends keyof Common>(field: Field) =>
  (value: string) => {
    entry[field] = value
    if (field === 'sampleDate') {
      Object.assign(entry, liquidationDates(value))
      updateSampleCheckboxes()
    }
    typed()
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

function gradeRow(row: TypedRow) {
  const { idx } = row
  const pick = (field: 'materialSource' | 'baleTypeId' | 'wrapTypeId' | 'palletTypeId') => (value: string) => {
    row[field] = value
    typed()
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
      @keydown=${(event: KeyboardEvent) => nextRow(event, row, field)}
    />`
  const { qty } = runOf(row)
  const begun = !!(row.from || row.to)
  const trouble = !begun || !qty ? '' : !row.grade ? 'thiếu hạng' : isTaken(row) ? 'đã có trong sổ' : ''
  return html`<tr>
    <td>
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
          updateSampleCheckboxes()
          typed()
        },
      )}
    </td>
    <td>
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
    <td>${number('from', 'Bắt đầu')}</td>
    <td>${number('to', 'Kết thúc')}</td>
    <td class="k-num">
      <b class=${begun && !qty ? 'text-danger' : ''}>${qty}</b
      >${trouble && html`<br /><span class="text-danger">${trouble}</span>`}
    </td>
    <td>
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
    <td>
      ${select(`grade-wrap-${idx}`, 'Loại bọc', packing(wrapList.rows, row.wrapTypeId), row.wrapTypeId, pick('wrapTypeId'), '--')}
    </td>
    <td>
      ${select(`grade-pallet-${idx}`, 'Loại palet', packing(palletList.rows, row.palletTypeId), row.palletTypeId, pick('palletTypeId'), '--')}
    </td>
    <td>
      ${
        entry.edited
          ? nothing
          : html`<button
              type="button"
              class="btn btn-link text-danger"
              title="Xóa dòng"
              aria-label="Xóa dòng"
              @click=${() => removeSampleGradeRow(idx)}
            >
              ×
            </button>`
      }
    </td>
  </tr>`
}

const day = (id: string, label: string, field: keyof Common, required = false) =>
  html`<div class="col-6 col-lg-3">
    <label class="form-label ${required ? 'k-req' : ''}" for=${id}>${label}</label>
    ${dateField({ id, value: entry[field], change: set(field) })}
  </div>`

function numbering() {
  if (entry.edited)
    return html`<label class="form-label" for="samplePKN">Số P.KN</label>
      <input class="form-control" id="samplePKN" disabled .value=${entry.edited.batchPKN ?? ''} />`
  return html`<label class="form-label" for="pknStart">Số P.KN bắt đầu</label>
    <div class="input-group">
      <select
        class="form-select"
        id="pknMode"
        aria-label="Cách đánh số"
        @change=${({ target }: Event) => {
          entry.start = String(firstNumber())
          entry.auto = (target as HTMLSelectElement).value === 'auto'
          typed()
          drawNow()
          if (!entry.auto) document.getElementById('pknStart')?.focus()
        }}
      >
        ${choices(
          [
            { value: 'auto', label: 'Tự động' },
            { value: 'manual', label: 'Nhập tay' },
          ],
          entry.auto ? 'auto' : 'manual',
        )}
      </select>
      <input
        class="form-control"
        id="pknStart"
        inputmode="numeric"
        ?readonly=${entry.auto}
        .value=${live(entry.auto ? String(firstNumber()) : entry.start)}
        @input=${({ target }: Event) => {
          entry.start = (target as HTMLInputElement).value
          redraw()
        }}
      />
    </div>`
}

const indicatorBoxes = () =>
  html`<fieldset class="k-bar mt-3">
    <legend class="form-label w-auto m-0 fs-6">Chỉ tiêu</legend>
    ${INDICATOR_KEYS.map((flag: SvrFlag) => {
      const follows = entry.byGrade && (flag === 'chkMAU' || flag === 'chkML')
      return html`<label
        class=${follows ? 'form-check m-0 opacity-75' : 'form-check m-0'}
        title=${follows ? 'Tự động theo hạng SVR (không sửa tay)' : nothing}
      >
        <input
          class="form-check-input"
          type="checkbox"
          id=${flag}
          ?disabled=${follows}
          .checked=${live(entry.boxes[flag])}
          @change=${({ target }: Event) => (entry.boxes[flag] = (target as HTMLInputElement).checked)}
        />
        ${INDICATOR_LABELS[flag]}
      </label>`
    })}
  </fieldset>`

/** What the quantity table asks for each grade and source of the form. */
function quantities() {
  const { factory, prepDate, rows } = entry
  const pairs = new Map<string, TypedRow>()
  for (const row of rows) {
    const key = `${row.grade}|${row.materialSource}`
    if (row.grade && !pairs.has(key)) pairs.set(key, row)
  }
  if (!factory || !pairs.size) return nothing
  const on = prepDate || today()
  return html`<div class="form-text" id="samplePhaseInfo">
    ${[...pairs.values()].map(({ grade, materialSource, from }) => {
      const grades = getGradeIndicatorsAt(grade, on)
      const asked = INDICATOR_KEYS.filter((flag) => !grades || grades[flag]).map((flag) => {
        const rule = getQtyRuleForLot(factory, grade, materialSource, flag, on, productionNumber(from) || ANY_NUMBER)
        return { label: INDICATOR_LABELS[flag], qty: rule?.qty }
      })
      const known = asked.filter(({ qty }) => qty !== undefined).map(({ label, qty }) => `${label}: ${qty}`)
      const unknown = asked.filter(({ qty }) => qty === undefined).map(({ label }) => label)
      return html`<div>
        📊 ${grade}${materialSource && ` (${sourceName(materialSource)})`}:
        ${known.join(' · ')}${
          unknown.length
            ? html`<span class="text-danger"> — chưa có quy định số mẫu: ${unknown.join(', ')}</span>`
            : nothing
        }
      </div>`
    })}
  </div>`
}

/** The samples that were prepared for the factory on that day before. */
function preparedBefore() {
  const { edited, prepDate, factory } = entry
  if (edited || !prepDate || !factory) return nothing
  const there = samples.filter((one) => !one.deletedAt && one.prepDate === prepDate && one.factory === factory)
  if (!there.length)
    return html`<div class="alert alert-success py-2 my-2">Chưa có lô nào được soạn cho nhà máy này vào ngày này.</div>`
  const grades = new Map<string, SvrSample[]>()
  for (const one of there) grades.set(one.grade || '?', [...(grades.get(one.grade || '?') ?? []), one])
  return html`<div class="alert alert-warning py-2 my-2">
    <b>Đã soạn ${there.length} lô cho ngày này:</b>
    <div class="k-scroll">
      <table class="table table-sm k-table w-auto" style="--bs-table-bg:transparent">
        <thead>
          <tr>
            <th>Hạng</th>
            <th>Số lô</th>
            <th>Lô NM</th>
            <th>P.KN</th>
          </tr>
        </thead>
        <tbody>
          ${[...grades].map(([grade, own]) => {
            own.sort((one, other) => productionNumber(one.batchPKN) - productionNumber(other.batchPKN))
            const [first, last] = [own[0]!.batchPKN, own.at(-1)!.batchPKN]
            return html`<tr>
              <td>${grade}</td>
              <td class="k-num">${own.length}</td>
              <td class="k-wrap">
                ${own.map(({ batchNM, materialSuffix = '' }) => `${batchNM}${materialSuffix}`).join(', ')}
              </td>
              <td>${first === last ? first : `${first}-${last}`}</td>
            </tr>`
          })}
        </tbody>
      </table>
    </div>
  </div>`
}

function body() {
  const { rows, edited, factory, preparer } = entry
  const factories = factoryChoices()
  if (factory && !factories.some(({ value }) => value === factory)) factories.push({ value: factory, label: factory })
  return html`<div class="row g-2">
      ${selectField(
        'sampleFactory',
        'Nhà máy',
        choices(factories, factory, '-- Chọn --'),
        (value) => set('factory')(value),
        { look: 'col-12 col-lg-3', required: true },
      )}
      ${day('samplePrepDate', 'Ngày soạn mẫu', 'prepDate', true)}
      ${day('sampleProductionDate', 'Ngày sản xuất', 'sampleDate', true)}
      <div class="col-12 col-lg-3">${numbering()}</div>
      <div class="col-12 col-lg-3">
        <label class="form-label" for="samplePreparer">Người soạn</label>
        <input
          class="form-control"
          id="samplePreparer"
          list="sample-people"
          autocomplete="off"
          .value=${live(preparer)}
          @input=${({ target }: Event) => (entry.preparer = (target as HTMLInputElement).value)}
        />
        <datalist id="sample-people">
          ${suggestions([...new Set(presentPeople().map(({ hoTen, name }) => hoTen || name || ''))])}
        </datalist>
      </div>
      ${day('liquidDate6', 'Thanh lý mẫu SVR', 'liquidDate6')} ${day('liquidDate9', 'Thanh lý mẫu CV', 'liquidDate9')}
    </div>
    ${preparedBefore()}
    <div class="k-scroll mt-3">
      <table class="table k-table k-edit">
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
          ${repeat(rows, ({ idx }) => idx, gradeRow)}
        </tbody>
      </table>
    </div>
    ${
      edited
        ? nothing
        : html`<div class="k-bar mt-2">
            <button
              type="button"
              class="btn btn-outline-secondary"
              @click=${() => {
                addSampleGradeRow()
                typed()
              }}
            >
              ➕ Thêm dòng
            </button>
            ${busyButton('📥 Nạp lô từ Sản xuất', loadFinishedLotsForSampling, { look: 'btn btn-outline-secondary', busy: 'Đang nạp…' })}
          </div>`
    }
    ${indicatorBoxes()} ${quantities()}`
}

const lotsEntered = () => collectGradeRows(entry.rows).reduce((sum, { qty }) => sum + qty, 0)

/** Days from production to the preparation of its sample, at most. */
const USUAL_WAIT = 31

/** Lots of one row, at most: "200 đến 2009" was meant for 209. */
const USUAL_LOTS = 40

/** A slip of a year would give the lots numbers of another one. Days that a stored sample has already stay. */
function isMeant(runs: readonly GradeRow[]) {
  const { edited, prepDate, sampleDate } = entry
  if (edited?.prepDate === prepDate && edited.sampleDate === sampleDate) return true
  const [fault] = faultsOf(SAMPLE_HELD, { prepDate, sampleDate })
  if (fault) throw new Error(fault.text)
  const wait = daysBetween(sampleDate, prepDate)
  const days = `Sản xuất ${showDay(sampleDate)}, soạn mẫu ${showDay(prepDate)}: cách nhau ${wait} ngày.`
  const many = runs
    .filter(({ qty }) => qty > USUAL_LOTS)
    .map(({ grade, from, to, qty }) => `${grade}: lô ${from} đến ${to} là ${qty} lô.`)
  return askOnce([...(wait > USUAL_WAIT ? [days] : []), ...many], dialog)
}

async function confirmSaveSampleBatch() {
  const { edited, auto, start, boxes, rows, factory, prepDate, sampleDate, liquidDate6, liquidDate9 } = entry
  const preparer = entry.preparer.trim()
  if (!factory) throw new Error('Chọn nhà máy.')
  if (!prepDate || !sampleDate) throw new Error('Chọn ngày soạn mẫu và ngày sản xuất.')
  const runs = collectGradeRows(rows)
  if (!runs.length) throw new Error('Chưa có dòng nào đủ hạng và số lô.')
  const common = { factory, prepDate, sampleDate, liquidDate6, liquidDate9, preparer }
  if (!(await isMeant(runs))) return false
  const batch = { common, rows: runs, boxes }
  const before = { ...edited }
  if (edited) await saveSample(edited, batch)
  else {
    const from = productionNumber(start)
    if (!auto && !from) throw new Error('Số P.KN bắt đầu phải là số nguyên lớn hơn 0.')
    const { first, count, waiting } = await saveBatch({ ...batch, start: auto ? undefined : from })
    const left = rows.filter((row) => row.from && !(row.grade && runOf(row).qty)).length
    const said = [
      `${waiting ? 'Đã lưu offline!' : 'Đã soạn'} ${count} mẫu, P.KN ${count > 1 ? `${first}–${first + count - 1}` : first}.`,
      waiting && 'Sẽ gửi khi có mạng.',
      left && `Bỏ qua ${left} dòng chưa đủ hạng, số lô.`,
    ]
    showToast(said.filter(Boolean).join(' '), waiting || left ? 'warning' : 'success')
    // The list shows what was entered.
    Object.assign(filter, { prepDate, sampleDate: '', status: '', search: '' })
  }
  changed('sheets', { kind: 'SVR', days: [prepDate, before.prepDate] })
  if (edited) {
    const days = [prepDate, sampleDate, before.prepDate, before.sampleDate]
    _dongBoHangTestsSVR()
    const [{ grade }] = runs as [GradeRow]
    if (grade !== before.grade) void _ghiHangXuongPhieuSVR(String(edited.batchPKN), grade, days)
  }
  redraw()
  return undefined
}

/** For a new entry, or on a stored sample. */
export function openSampleForm(sample?: SvrSample) {
  if (isOpen()) return
  taken = undefined
  followDay()
  const {
    factory = '',
    prepDate = '',
    sampleDate = '',
    liquidDate6 = '',
    liquidDate9 = '',
    preparer = '',
  } = sample ?? {}
  entry = {
    edited: sample && { ...sample }, // as it is shown: others may change it meanwhile
    factory,
    prepDate: sample ? prepDate : filter.prepDate || today(),
    sampleDate,
    liquidDate6,
    liquidDate9,
    preparer: sample ? preparer : userName(),
    auto: true,
    start: '',
    boxes: Object.fromEntries(INDICATOR_KEYS.map((flag) => [flag, !!sample?.[flag]])) as Checks,
    byGrade: false,
    rows: [],
  }
  if (sample) {
    const { grade = '', materialSource = '', baleTypeId = '', wrapTypeId = '', palletTypeId = '' } = sample
    // What the catalogs no longer offer stays chosen.
    Object.assign(addSampleGradeRow(), { grade, materialSource, baleTypeId, wrapTypeId, palletTypeId })
    entry.rows[0]!.from = sample.batchNM ?? ''
    entry.byGrade = !!getGradeIndicatorsAt(grade, sampleDate)
  } else addSampleGradeRow()
  dialog = openDialog({
    id: 'sampleModal',
    title: sample ? `Sửa mẫu P.KN ${sample.batchPKN ?? ''}` : 'Soạn mẫu SVR',
    size: 'xl',
    body,
    save: {
      get label() {
        const count = lotsEntered()
        return sample ? '💾 Lưu mẫu' : count ? `💾 Lưu ${count} mẫu` : '💾 Lưu mẫu'
      },
      run: confirmSaveSampleBatch,
    },
  })
}
