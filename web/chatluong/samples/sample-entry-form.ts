// The form of the sample book: what the laboratory prepares on one day for one factory, or one stored sample. Its rows are
// `sample-entry-rows`.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { choices, suggestions } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { askOnce, type Dialog, openDialog } from '#components/dialog'
import { drawNow, redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { hasBeenRead } from '#components/tables/server-list'
import { showToast } from '#components/toast'
import { LAB_SAMPLE_FIELDS } from '#records/laboratory-fields'
import type { SvrFlag, SvrSample } from '#records/laboratory-samples'
import { type Checks, checksFor, runOf, typedNumber, type TypedLots } from '#chatluong/samples/core/batch'
import { getGradeIndicatorsAt } from '#chatluong/terms/core/constants'
import { INDICATOR_KEYS, INDICATOR_LABELS } from '#chatluong/terms/core/indicators'
import { ANY_NUMBER, productionNumber } from '#chatluong/sampling/core/quantity-rules'
import { liquidationDates } from '#chatluong/samples/core/sample-book'
import { updateSheetGrades, writeGradeToSheets } from '#chatluong/sheets/grades'
import { factoryChoices, peopleNames } from '#chatluong/frame/organisation'
import { me } from '#utils/me'
import { samples } from './samples'
import { getQtyRuleForLot, ruleList } from '#chatluong/sampling/sampling-quantities'
import { sourceName, sourcesRead } from './sources'
import { daysBetween, showDay, today } from '#utils/dates'
import { faultsOf } from '#utils/documents/declared'
import { networkIsAway, whenSent } from '#utils/network'
import { changed } from '#utils/news'
import {
  collectGradeRows,
  type Common,
  type GradeRow,
  getNextPKN,
  knowsNumbers,
  saveBatch,
  saveSample,
} from './sample-entry'
import { addEntryRow, type RowsForm, rowsView, takeSources, entryYear } from './sample-entry-rows'
import { sampleFilter, followToday } from './sample-state'

/**
 * The whole state of the open form: the shared fields of the batch, its rows, the numbering and
 * the ticked indicators. Handlers change it in place and then ask for a redraw, since an
 * assignment alone draws nothing. `start` counts in manual numbering; with `auto` the number comes
 * from the sample book.
 */
interface Entry extends Common, RowsForm {
  auto: boolean
  start: string
  boxes: Checks
  /** A grade was chosen: colour and viscosity follow it. */
  byGrade: boolean
}
/**
 * Replaced as a whole at each opening and left standing after the dialog closes. The functions
 * below read it directly, so there can be one form at a time, which `openSampleForm` sees to.
 */
let entry: Entry
let dialog: Dialog

/**
 * Undefined before the first opening, and detached from the page once closed, so no separate flag
 * has to be kept in step.
 */
const isOpen = () => !!dialog?.element.isConnected
/**
 * The common end of an edit: `set`, the numbering choice and the rows come through here, so the
 * dialog knows of unsaved input and the view catches up.
 */
function typed() {
  dialog.changed = true
  redraw()
}

// ---- what follows from other fields

const firstNumber = () => (entry.auto ? (knowsNumbers() ? getNextPKN(entryYear(entry)) : '') : typedNumber(entry.start))

/**
 * Replaces all boxes by what the chosen grades need on the production day, so ticks made by hand
 * are lost at the next change of grade or day. Without a grade the boxes stay as they are.
 * `byGrade` is not taken back while the form is open.
 */
function updateSampleCheckboxes() {
  const grades = entry.rows.map(({ grade }) => grade).filter(Boolean)
  if (!grades.length) return
  entry.boxes = checksFor(grades, entry.sampleDate)
  entry.byGrade = true
}

const set =
  <Field extends keyof Common>(field: Field) =>
  (value: string) => {
    // Stored first, because `updateSampleCheckboxes` reads the production day from `entry` and
    // would otherwise use the old one.
    entry[field] = value
    if (field === 'sampleDate') {
      // A new production day overwrites liquidation dates typed before it; those that differ from
      // the usual have to be entered afterwards.
      Object.assign(entry, liquidationDates(value))
      updateSampleCheckboxes()
    }
    typed()
  }

// ---- the view

const day = (id: string, label: string, field: keyof Common, required = false) =>
  html`<div class="col-6 col-lg-3">
    <label class="form-label ${required ? 'k-req' : ''}" for=${id}>${label}</label>
    ${dateField({ id, value: entry[field], change: set(field) })}
  </div>`

/**
 * In the choice of mode the order matters. `start` is taken while `auto` still has its old value,
 * so a switch to manual begins with the number just suggested: a suggested 120 stays in the field
 * as "120". `drawNow` then lifts the read-only state before the field gets the focus.
 */
function numbering() {
  // A stored sample keeps its number; the field is there to be read.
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
        placeholder=${entry.auto ? 'Đang đọc sổ mẫu…' : nothing}
        .value=${live(entry.auto ? String(firstNumber()) : entry.start)}
        @input=${({ target }: Event) => {
          entry.start = (target as HTMLInputElement).value
          redraw()
        }}
      />
    </div>`
}

/**
 * Once a grade was chosen, colour and viscosity are locked and the other boxes stay free. `live`
 * compares with the real state of the checkbox, which a click changes without the template
 * knowing; otherwise a recalculated value equal to the last drawn one would not be applied.
 */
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
  const pairs = new Map<string, TypedLots>()
  for (const row of rows) {
    // One line per grade and source, however many rows share them. The first such row stands for
    // the pair, and its first lot number is the one the rule is looked up with.
    const key = `${row.grade}|${row.materialSource}`
    if (row.grade && !pairs.has(key)) pairs.set(key, row)
  }
  // Before the rules are read, each indicator would be listed as having no rule, so nothing is
  // shown until then.
  if (!factory || !pairs.size || !hasBeenRead(ruleList)) return nothing
  // With the day still empty, the rules of today are shown.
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
  // For new entries alone: a sample being edited would find itself among those already prepared.
  const { edited, prepDate, factory } = entry
  if (edited || !prepDate || !factory) return nothing
  const there = samples.filter((one) => !one.deletedAt && one.prepDate === prepDate && one.factory === factory)
  if (!there.length)
    return html`<div class="alert alert-success py-2 my-2">Chưa có lô nào được soạn cho nhà máy này vào ngày này.</div>`
  // Grouped by grade in the order of first appearance, with "?" for samples without one. The
  // arrays are built here, so sorting them by number below leaves the shared `samples` in its own
  // order.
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
  const { factory, preparer } = entry
  const factories = factoryChoices()
  // A stored sample may name a factory that is no longer offered. Adding it keeps the select from
  // showing another value than the one that would be saved.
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
        <datalist id="sample-people">${suggestions(peopleNames())}</datalist>
      </div>
      ${day('liquidDate6', 'Thanh lý mẫu SVR', 'liquidDate6')} ${day('liquidDate9', 'Thanh lý mẫu CV', 'liquidDate9')}
    </div>
    ${preparedBefore()} ${rowsView(entry)} ${indicatorBoxes()} ${quantities()}`
}

/**
 * Counts lots, not rows: a row of 9 lots and one of a single lot make 10, the number on the save
 * button.
 */
const lotsEntered = () => collectGradeRows(entry.rows).reduce((sum, { qty }) => sum + qty, 0)

/** Rows that somebody began, and that cannot be saved. */
const leftOut = () => entry.rows.filter((row) => row.from.trim() && !(row.grade && runOf(row).qty))

/** Days from production to the preparation of its sample, and from that to its entry, at most. */
const USUAL_WAIT = 31

/** Lots of one row, at most: "200 đến 2009" was meant for 209. */
const USUAL_LOTS = 40

/** A slip of a year would give the lots numbers of another one. Days that a stored sample has already stay. */
function isMeant(runs: readonly GradeRow[]) {
  const { edited, prepDate, sampleDate, liquidDate6, liquidDate9 } = entry
  const days = { prepDate, sampleDate, liquidDate6, liquidDate9 }
  // Keeps the days that differ from the stored ones. For a new entry there is nothing stored, so
  // each filled day counts; an edit that moves just `liquidDate6` has that one checked.
  const entered = Object.fromEntries(
    Object.entries(days).filter(([name, value]) => value !== (edited?.[name as keyof typeof days] ?? '')),
  )
  const faults = faultsOf(LAB_SAMPLE_FIELDS, entered, undefined, days)
  // Faults come in two kinds: one not marked `unlikely` stops the save with its text, the others
  // are put to the user as a question.
  const fault = faults.find(({ unlikely }) => !unlikely)
  if (fault) throw new Error(fault.text)
  const unlikely = faults.map(({ text }) => text)
  // With neither the preparation nor the production day changed, the checks below on waiting time,
  // lot counts and numbering are passed over, so that correcting an old sample does not ask about
  // its age.
  if (edited && !entered.prepDate && !entered.sampleDate) return askOnce(unlikely, dialog)
  // Produced on 1 March and prepared on 5 April makes 35 days, above the 31 of `USUAL_WAIT`, so it
  // is asked about.
  const wait = daysBetween(sampleDate, prepDate)
  const between = `Sản xuất ${showDay(sampleDate)}, soạn mẫu ${showDay(prepDate)}: cách nhau ${wait} ngày.`
  // The limit itself passes: a row of 40 lots goes through in silence, one of 41 is named in the
  // question.
  const many = runs
    .filter(({ qty }) => qty > USUAL_LOTS)
    .map(({ grade, from, to, qty }) => `${grade}: lô ${from} đến ${to} là ${qty} lô.`)
  // Rows that will be skipped are named before the save, with the reason: no grade chosen, or a
  // lot number that gives no run.
  const left = leftOut().map(({ from, to, grade }) => {
    const lots = `Lô ${from}${to && ` đến ${to}`}`
    return `${lots}: ${grade ? 'số lô không đúng' : 'chưa chọn hạng'}, dòng này sẽ KHÔNG được lưu.`
  })
  // Out of habit December's numbers are typed in January: the whole year would go on behind them.
  const [first, next] = [typedNumber(entry.start), getNextPKN(entryYear(entry))]
  // Just for numbers typed by hand, and when the book's numbers are known, as there is no next
  // number to compare with otherwise. With 5 as the next, a start at 45 passes and 46 is
  // questioned.
  const isAhead = !edited && !entry.auto && knowsNumbers() && first > next + USUAL_LOTS
  const ahead = `Số P.KN bắt đầu ${first}: số kế tiếp của năm ${entryYear(entry)} là ${next}.`
  const isOld = daysBetween(prepDate, today()) > USUAL_WAIT
  const old = `Soạn mẫu ${showDay(prepDate)}: đã lâu, xem lại năm.`
  // One question for all doubts together. The caller takes a falsy answer as a no and saves
  // nothing.
  return askOnce(
    [
      ...(isAhead ? [ahead] : []),
      ...(isOld ? [old] : []),
      ...(wait > USUAL_WAIT ? [between] : []),
      ...many,
      ...left,
      ...unlikely,
    ],
    dialog,
  )
}

/** For the company's lists, ms: without a network the device's copies do. */
const LONGEST_WAIT = 15_000

/**
 * Goes from checks to waiting, to the question, to the save, and last to the parts that show the
 * result. A throw carries a message for the user, false means that the user declined, undefined
 * that the save went through. Nothing is stored before `isMeant` has agreed.
 */
async function confirmSaveSampleBatch() {
  const { edited, auto, start, boxes, rows, factory, prepDate, sampleDate, liquidDate6, liquidDate9 } = entry
  const preparer = entry.preparer.trim()
  if (!factory) throw new Error('Chọn nhà máy.')
  if (!prepDate || !sampleDate) throw new Error('Chọn ngày soạn mẫu và ngày sản xuất.')
  // Sources, and how many samples a lot needs, as the company has them: not the usual ones.
  const patience = new Promise((done) => setTimeout(done, networkIsAway() ? 500 : LONGEST_WAIT))
  // Whichever ends first: both lists read, or the time is up, and then the save goes on with what
  // the device has. A reading that rejects before that ends the save with its error.
  await Promise.race([Promise.all([sourcesRead(), ruleList.fresh || ruleList.load()]), patience])
  // Before the rows are collected, so that what it fills in reaches the runs. A stored sample
  // keeps the source chosen in the form.
  if (!edited) takeSources(entry)
  const runs = collectGradeRows(rows)
  if (!runs.length) throw new Error('Chưa có dòng nào đủ hạng và số lô.')
  const common = { factory, prepDate, sampleDate, liquidDate6, liquidDate9, preparer }
  if (!(await isMeant(runs))) return false
  const batch = { common, rows: runs, boxes }
  // A copy from before the save, for the comparisons of day and grade below: `saveSample` is
  // handed `edited` itself. For a new entry this is an empty object, and its days are undefined.
  const before = { ...edited }
  if (edited) {
    await saveSample(edited, batch)
    // The list goes along to its new day.
    if (sampleFilter.prepDate === before.prepDate) sampleFilter.prepDate = prepDate
    // Each filter moves by itself, and just when it stood on the sample's old day; a filter on
    // another day stays.
    if (sampleFilter.sampleDate === before.sampleDate) sampleFilter.sampleDate = sampleDate
  } else {
    const from = typedNumber(start)
    // Refuses an empty, unreadable or zero start, which matters in manual mode alone. With `auto`
    // the start goes as undefined and the number is left to `saveBatch`.
    if (!auto && !from) throw new Error('Số P.KN bắt đầu phải là số nguyên lớn hơn 0.')
    // The message uses the `first` that comes back, not the number in the form, which was a
    // suggestion. With 120 as first and 9 samples it reads 120–128.
    const { first, count, waiting } = await saveBatch({ ...batch, start: auto ? undefined : from })
    const left = leftOut().length
    const said = [
      `${waiting ? 'Đã lưu offline!' : 'Đã soạn'} ${count} mẫu, P.KN ${count > 1 ? `${first}–${first + count - 1}` : first}.`,
      waiting && `Sẽ gửi ${whenSent()}.`,
      left && `Bỏ qua ${left} dòng chưa đủ hạng, số lô.`,
    ]
    showToast(said.filter(Boolean).join(' '), waiting || left ? 'warning' : 'success')
    // The list shows what was entered.
    Object.assign(sampleFilter, { prepDate, sampleDate: '', status: '', search: '' })
  }
  // Both days, because a moved sample changes the sheets of the day it leaves as well as those of
  // its new one.
  changed('sheets', { kind: 'SVR', days: [prepDate, before.prepDate] })
  if (edited) {
    // Old and new days together, so the new grade is looked for on the sheets of either.
    const days = [prepDate, sampleDate, before.prepDate, before.sampleDate]
    // Not awaited, like the writing of the grade below: the sample is stored by now, and the
    // dialog need not wait for the sheets.
    void updateSheetGrades()
    // The form of a stored sample is filled as a single row, so the first run is the sample
    // itself.
    const [{ grade }] = runs as [GradeRow]
    if (grade !== before.grade) void writeGradeToSheets(String(edited.batchPKN), grade, days)
  }
  redraw()
  return undefined
}

/** For a new entry, or on a stored sample. */
export function openSampleForm(sample?: SvrSample) {
  // A second call while the form is open does nothing, which keeps what was typed there from being
  // replaced.
  if (isOpen()) return
  // Has to come before the filter's day is read below as the default for a new entry.
  followToday()
  const {
    factory = '',
    prepDate = '',
    sampleDate = '',
    liquidDate6 = '',
    liquidDate9 = '',
    preparer = '',
  } = sample ?? {}
  // A new entry starts on the day the list is filtered by, or else today, with the user as
  // preparer. A stored sample keeps its own values even where they are empty, so an old gap is not
  // filled unnoticed. Indicators without a stored mark start unticked.
  entry = {
    edited: sample && { ...sample }, // as it is shown: others may change it meanwhile
    factory,
    prepDate: sample ? prepDate : sampleFilter.prepDate || today(),
    sampleDate,
    liquidDate6,
    liquidDate9,
    preparer: sample ? preparer : me.name,
    auto: true,
    start: '',
    boxes: Object.fromEntries(INDICATOR_KEYS.map((flag) => [flag, !!sample?.[flag]])) as Checks,
    byGrade: false,
    rows: [],
    typed,
    // The rows' hook for a changed grade: boxes first, then the redraw, so both appear together.
    regraded() {
      updateSampleCheckboxes()
      typed()
    },
  }
  // Has to come before the sample is filled in, which writes to `rows[0]`.
  addEntryRow(entry)
  if (sample) {
    const { grade = '', materialSource = '', baleTypeId = '', wrapTypeId = '', palletTypeId = '' } = sample
    // What the catalogs no longer offer stays chosen.
    const from = sample.batchNM ?? ''
    // The stored lot number goes in as the start of the run and `to` is left alone, as a stored
    // sample is one lot.
    Object.assign(entry.rows[0]!, { grade, materialSource, baleTypeId, wrapTypeId, palletTypeId, from })
    // Locks colour and viscosity if the grade has indicators for the production day, but leaves
    // the boxes as stored; they are recalculated when the grade or the day changes.
    entry.byGrade = !!getGradeIndicatorsAt(grade, sampleDate)
  }
  // Comes last because `body` and the label of the button read `entry`, which has to be complete
  // by then.
  dialog = openDialog({
    id: 'sampleModal',
    title: sample ? `Sửa mẫu P.KN ${sample.batchPKN ?? ''}` : 'Soạn mẫu SVR',
    size: 'xl',
    body,
    save: {
      // A getter, so the count follows the rows each time the label is read: 10 lots give "Lưu 10
      // mẫu", none the wording without a number.
      get label() {
        const count = lotsEntered()
        return sample ? '💾 Lưu mẫu' : count ? `💾 Lưu ${count} mẫu` : '💾 Lưu mẫu'
      },
      run: confirmSaveSampleBatch,
    },
  })
}
