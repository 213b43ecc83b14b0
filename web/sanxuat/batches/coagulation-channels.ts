// Coagulation: into which troughs a batch is poured, and what each of them holds. The rows are fields of the
// form with numbered ids: `muongNo_1`, `phMuong_1`, `klTuoi_1`, `klKho_1`.
import './coagulation-acid'
import { batchParams } from './core/batch-params'
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { sheetKeys } from '#components/forms/entry-sheet'
import { redraw } from '#components/screens'
import { readTyped } from '#components/fields/number-field'
import { selectField } from '#components/fields/select-field'
import type { Trough } from '#records/production-batches'
import type { StageParams } from '#records/production-stages'
import { familyOf } from '#sanxuat/core/stages'
import {
  batchesBeside,
  rangeNumbers,
  repeatedNumbers,
  troughPh,
  troughRanges,
  type TroughRange,
  troughsInUse,
  troughSplit,
} from '#sanxuat/rolling/core/troughs'
import { TCCSValidator } from '#sanxuat/standards'
import { splitText } from '#sanxuat/rolling/trough-choices'
import { numberInput, stageParts } from '#sanxuat/processing/form-fields'
import {
  onFieldChange,
  formState,
  fieldNumber,
  fieldAmount,
  setField,
  setFieldList,
  leaveField,
  restoreTyped,
  fieldText,
  typeInField,
  type TypedFields,
} from '#sanxuat/processing/form-state'
import { listLoaders, productInForm } from '#sanxuat/processing/stage-parameters'
import { batches } from '#sanxuat/processing/processing-state'
import { dryRubber } from '#utils/dry-rubber'
import { round, showNumber } from '#utils/numbers'

/** As typed; `auto`: made from the number of troughs, and it follows that. */
interface TypedRange {
  /**
   * Both ends stay text as typed, so a range may be half filled or invalid while it is edited;
   * getMuongRanges decides what counts.
   */
  from: string
  to: string
  auto?: boolean
}

const typedRanges = () => (formState.lists.ranges ?? []) as readonly TypedRange[]
const rowCount = () => Number(fieldText('muongRows')) || 0
/**
 * A fraction is cut off, so 7.9 asks for 7 troughs.
 */
const wanted = () => Math.trunc(fieldAmount('paramSoMuong'))
const rows = () => Array.from({ length: rowCount() }, (_, at) => at + 1)

// ---- ranges

const whole = (typed: string) => (/^\d+$/.test(typed.trim()) ? Number(typed) : null)

/**
 * Reads the typed ranges as numbers. A range whose start is not plain digits is left out, and one
 * without a valid end covers just its first trough: "5" and "" become 5 to 5.
 */
export function getMuongRanges(): TroughRange[] {
  return typedRanges().flatMap(({ from, to }) => {
    const first = whole(from)
    return first === null ? [] : [{ from: first, to: whole(to) ?? first }]
  })
}

/** Tanks of a day are poured one behind the other. */
const nextTrough = () => Math.max(0, ...getOtherHoChannelFill().keys()) + 1

/**
 * Keeps the automatic range in step with the number of troughs. It leaves the ranges alone once
 * there are several, or one that was typed. If other batches use troughs up to 10, a count of 20
 * makes 11 to 30; lowering the count to 5 makes 11 to 15, because an automatic range keeps its
 * start.
 */
function ensureDefaultMuongRange(count: number) {
  const [made, ...others] = typedRanges()
  if (count <= 0 || others.length || (made && !made.auto)) return
  const from = made ? Number(made.from) : nextTrough()
  setFieldList('ranges', [{ from: String(from), to: String(from + count - 1), auto: true }])
}

/**
 * The ranges must be stored before the rows are generated, since generateMuongRows reads them from
 * the form and not from an argument.
 */
function changeRanges(ranges: readonly TypedRange[]) {
  setFieldList('ranges', ranges)
  generateMuongRows()
  redraw()
}

function counter() {
  const numbers = rangeNumbers(getMuongRanges())
  if (!wanted() && !numbers.length) return 'Nhập số mương trước'
  // Negative when the ranges hold more numbers than were asked for: 20 wanted and 22 assigned
  // gives -2, shown as a surplus of 2.
  const missing = wanted() - numbers.length
  const twice = repeatedNumbers(numbers)
  return html`Đã gán <b>${numbers.length}</b>/${wanted()}
    mương${
      missing > 0
        ? html` · còn <b class="text-danger">${missing}</b>`
        : missing < 0
          ? html` · <b class="text-danger">dư ${-missing}</b>`
          : wanted()
            ? html` · <b class="text-success">đủ ✓</b>`
            : nothing
    }${twice.length ? ` · ⚠ trùng: ${twice.join(', ')}` : nothing}`
}

// ---- weights

const poured = () => fieldAmount('paramKLPhaLoang_TD') - fieldAmount('paramKLBotDayHo')

/** Equal troughs, and the last one takes the rest. */
function calcMuongDistribution() {
  const count = wanted()
  // With nothing left after the froth, or no number of troughs, the weights already in the rows
  // stay as they are.
  if (poured() <= 0 || !count) return
  // For example 1000 kg in 3 troughs gives 333.3 kg each; the rounding remainder falls to the last
  // trough.
  setField('paramKLMoiMuong', round(poured() / count, 1))
  spread()
}

/**
 * Runs after the even division above and also when the weight per trough is typed by hand. In both
 * cases the rows are weighed anew, so weights typed into single troughs are replaced.
 */
function spread() {
  const each = fieldAmount('paramKLMoiMuong')
  if (!each || !wanted()) return
  formState.hints.muongDistHint = splitText(poured(), each, wanted(), fieldAmount('paramKLBotDayHo'))
  // This has to come before the rows, which are made from the ranges: a new form has no range yet
  // and would get no rows.
  ensureDefaultMuongRange(wanted())
  generateMuongRows(true)
}

function calcBotDayHo() {
  const foam = fieldAmount('paramKLBotDayHo')
  formState.hints.botDayHoHint = foam
    ? `Trừ ${showNumber(foam)} kg mủ bọt/đáy khỏi tổng KL trước khi chia mương`
    : 'Lượng mủ bọt và đáy hồ sinh ra từ hồ này — tự trừ khỏi tổng KL'
  // The froth lowers what is poured, so the shares of all troughs have to be worked out again.
  calcMuongDistribution()
}

/** The DRC after dilution as it was saved with the treatment. */
function dilutedDrc() {
  const batch = batches.find(({ id }) => id === fieldText('batchId'))
  // The parameters of the treatment stage come first, then those held directly on the batch. If
  // neither has a usable number the result is 0, which calcKLQuyKho takes as unknown.
  const stored = batch && (batchParams(batch, 'xulymu')?.paramDRCSau ?? batch.techParams?.paramDRCSau)
  return Number(stored) || 0
}

/**
 * Derives the dry weight of one row from its fresh weight. If the fresh weight or the DRC is
 * missing, the dry weight is emptied, so no figure from an earlier input remains.
 */
function calcKLQuyKho(row: number) {
  const fresh = fieldAmount(`klTuoi_${row}`)
  const drc = dilutedDrc()
  setField(`klKho_${row}`, fresh && drc ? dryRubber(fresh, drc, 1) : '')
}

// ---- rows

const columns = ['muongNo', 'phMuong', 'klTuoi', 'klKho'] as const

/** One row for each number of the ranges. What was typed stays with its trough; `reweigh` gives all their share anew. */
function generateMuongRows(reweigh = false) {
  const topUp = fieldAmount('boSungKL')
  // The last row shows its own latex plus the top-up. Its own weight is put back before the rows
  // are read, or the top-up would be carried along as latex of that trough. With 300 kg of its own
  // and 50 kg added, the row goes from 350 to 300 here, and calcBoSung adds the 50 to the new last
  // row at the end.
  if (topUp && rowCount()) setField(`klTuoi_${rowCount()}`, fieldNumber('boSungKLGoc') ?? '')
  const current = rows().map((row) =>
    Object.fromEntries(columns.map((column) => [column, fieldText(`${column}_${row}`)])),
  )
  // Between "đến 20" and "từ 11" there are too many rows, or too few: what was weighed is taken from before.
  if (reweigh || current.length === wanted()) setFieldList('wholeRows', current)
  // Until a complete set of rows has been stored, the rows as they stand now serve as the earlier
  // state.
  const before = (formState.lists.wholeRows ?? current) as typeof current
  const numbers = rangeNumbers(getMuongRanges())
  const each = fieldAmount('paramKLMoiMuong')
  const last = troughSplit(poured(), each, wanted()).last
  // What is poured is shared among as many troughs as were asked for: surplus rows get nothing.
  const share = (row: number) => {
    // Null means that no share can be given: no weight per trough, a negative rest, or a row
    // beyond the wanted number. With 4 wanted, 300 each and a rest of 100, rows 1 to 3 get 300,
    // row 4 gets 100 and row 5 gets null.
    if (!(each > 0 && last >= 0) || row > wanted()) return null
    return row === wanted() ? last : each
  }
  // While nobody has weighed a trough, the shares go by the place of the row.
  const fresh = (one: (typeof before)[number]) => readTyped(one.klTuoi!, { amount: true })
  // One weight that differs from the share of its place is enough to make this false; from then on
  // the weights follow their trough number and not their place.
  const isShared = before.every((one, at) => fresh(one) === share(at + 1))
  // Must be set before calcBoSung runs below, which finds the last trough by this count.
  setField('muongRows', numbers.length)
  numbers.forEach((trough, at) => {
    const row = at + 1
    // The earlier row at the same place is used when the trough number itself is not found, but
    // only if its old number has disappeared. Changing 1 to 3 into 11 to 13 thus keeps the values
    // in their rows, while a number that still exists keeps its values for its own row.
    const place = before[at]
    const isSame = ({ muongNo }: (typeof before)[number]) => muongNo === String(trough)
    // The present row wins if it holds a pH or a fresh weight. An empty one gives way to the
    // stored set, so a trough that dropped out during an edit gets its values back.
    const same = current.find((one) => isSame(one) && (one.phMuong || one.klTuoi)) ?? before.find(isSame)
    // Renumbered: the row keeps what was measured in it.
    const own = same ?? (place && !numbers.includes(Number(place.muongNo)) ? place : undefined)
    setField(`muongNo_${row}`, trough)
    setField(`phMuong_${row}`, own?.phMuong)
    // Untouched shares are kept only where they still fit the place. If troughs 1 to 4 hold 300,
    // 300, 300 and 100 and the range becomes 4 to 7, trough 4 moves to row 1 and gets 300 instead
    // of its 100. Once a trough was weighed by hand, a fresh or dry weight is enough to keep both.
    if (own && !reweigh && (isShared ? fresh(own) === share(row) : own.klTuoi || own.klKho)) {
      setField(`klTuoi_${row}`, own.klTuoi)
      // Copied and not derived again, so a dry weight typed by hand survives.
      setField(`klKho_${row}`, own.klKho)
    } else {
      setField(`klTuoi_${row}`, share(row))
      calcKLQuyKho(row)
    }
  })
  // Takes the last row's weight without the top-up, so it must stand before calcBoSung, which adds
  // the top-up to it.
  if (numbers.length) setField('boSungKLGoc', fieldNumber(`klTuoi_${numbers.length}`) ?? '')
  if (topUp) calcBoSung()
}

/** What is typed lies on the device with the troughs of the rows: they may be others when it comes back. */
export interface TypedBatch extends TypedFields {
  /**
   * The trough number of each row at the time of typing, with row 1 at index 0.
   */
  troughs?: string[]
}
export const troughsByRow = () => rows().map((row) => fieldText(`muongNo_${row}`))
/**
 * The first part catches fields of a single row and yields column and row; the second catches the
 * row count and the stored set, for which both groups stay undefined.
 */
const ofRow = /^(muongNo|phMuong|klTuoi|klKho)_(\d+)$|^(muongRows|wholeRows)$/
const withoutRows = <Value>(all: Record<string, Value>) =>
  Object.fromEntries(Object.entries(all).filter(([name]) => !ofRow.test(name)))

/**
 * Restores a typed batch in three steps: everything that doesn't belong to a row, then the rows
 * from the restored ranges, then the typed cells. The cells come last because generating rows
 * would overwrite them.
 */
export function takeBackBatch({ troughs = [], ...kept }: TypedBatch) {
  restoreTyped({ ...kept, texts: withoutRows(kept.texts), lists: withoutRows(kept.lists) })
  // Without typed ranges the rows already in the form remain, and the cells are matched against
  // those.
  if ('ranges' in kept.lists) generateMuongRows()
  for (const [name, typed] of Object.entries(kept.texts)) {
    const [, column, row] = ofRow.exec(name) ?? []
    // A cell goes to the row that now holds its trough. If klTuoi_2 was typed for trough 12 and
    // the rows are now 12 and 13, it returns as klTuoi_1. A cell whose trough is gone is dropped.
    const at = row && column !== 'muongNo' ? troughsByRow().indexOf(troughs[Number(row) - 1]!) : -1
    if (at >= 0) setField(`${column}_${at + 1}`, typed)
  }
}

/** What other batches of the day have poured, by trough. */
const getOtherHoChannelFill = () => troughsInUse(batchesBeside(batches, fieldText('batchId'), fieldText('batchDate')))

/** Numbers that occur twice in this batch, or that another batch of the day uses. It only warns. */
export function validateMuongDuplicate(used = getOtherHoChannelFill()) {
  // Empty and zero numbers are left out, so rows without a number don't count as repeats of each
  // other.
  const numbers = rows().flatMap((row) => fieldNumber(`muongNo_${row}`) || [])
  const twice = repeatedNumbers(numbers)
  const others = [...new Set(numbers)].filter((trough) => used.has(trough)).sort((a, b) => a - b)
  const warnings = [
    twice.length && `Trùng trong hồ: mương ${twice.join(', ')}`,
    others.length && `Trùng với hồ khác: ${others.map((one) => `mương ${one} (${used.get(one)!.batchNo})`).join(', ')}`,
  ].filter(Boolean)
  // The set marks the cells of both kinds of clash, while the text keeps them apart. Without a
  // clash the text is empty, and that hides the alert.
  return { doubles: new Set([...twice, ...others]), warning: warnings.length ? `⚠️ ${warnings.join(' · ')}` : '' }
}

/**
 * Turns the rows into the records to be stored. A row without a trough number gets its position as
 * number, and an empty or zero pH or weight becomes null.
 */
export const collectMuongData = (): Trough[] =>
  rows().map((row) => {
    const trough: Trough = {
      muong: Math.trunc(fieldAmount(`muongNo_${row}`)) || row,
      ph: fieldNumber(`phMuong_${row}`) || null,
      klTuoi: fieldNumber(`klTuoi_${row}`) || null,
      klKho: fieldNumber(`klKho_${row}`) || null,
    }
    const [batchId, kl] = [fieldText('boSungBatchId'), fieldAmount('boSungKL')]
    // The top-up belongs to the last trough alone, and is recorded only when both its source batch
    // and its weight are given.
    if (row === rowCount() && batchId && kl)
      trough.boSung = { batchId, batchNo: batches.find(({ id }) => id === batchId)?.batchNo ?? '', kl }
    return trough
  })

/**
 * Fills the form from a stored batch. The weights are taken as stored instead of being generated,
 * so measured values are not replaced by shares.
 */
export function loadMuongData(channels: unknown, ranges?: readonly TroughRange[]) {
  const troughs = Array.isArray(channels) ? (channels as Trough[]) : []
  const numbers = troughs.map(({ muong }) => Number(muong))
  // Numbers could be typed past the ranges: the rows say which troughs were filled.
  const isMeant = !!ranges?.length && (!troughs.length || rangeNumbers(ranges).join() === numbers.join())
  const given = isMeant ? ranges : troughRanges(numbers)
  // Has to happen before the test for an automatic range, which compares the length of the range
  // with this number.
  if (troughs.length && !fieldAmount('paramSoMuong')) setField('paramSoMuong', troughs.length)
  const [{ from, to } = { from: 0, to: 0 }] = given
  // A loaded range follows the number of troughs again if it looks like a default one: a single
  // range, starting at 1 or at the next free trough, and exactly as long as wanted.
  const auto = given.length === 1 && [1, nextTrough()].includes(from) && to - from + 1 === wanted()
  setFieldList(
    'ranges',
    given.map((range): TypedRange => ({ from: String(range.from), to: String(range.to), auto })),
  )
  setField('muongRows', troughs.length)
  troughs.forEach((trough, at) => {
    setField(`muongNo_${at + 1}`, trough.muong)
    setField(`phMuong_${at + 1}`, troughPh(trough))
    setField(`klTuoi_${at + 1}`, trough.klTuoi)
    setField(`klKho_${at + 1}`, trough.klKho)
  })
  const last = troughs.at(-1)
  const added = last?.boSung
  setField('boSungOpen', '')
  setField('boSungBatchId', added?.batchId)
  setField('boSungKL', added?.kl)
  // The stored weight includes the top-up: 350 kg with 50 kg added gives a base of 300.
  setField('boSungKLGoc', last?.klTuoi ? round(last.klTuoi - (added?.kl ?? 0), 2) : '')
  if (added) calcBoSung()
}

// ---- what another batch adds to the last trough

function calcBoSung() {
  // Works from the base and not from the row's present weight, so a repeated run doesn't add the
  // top-up twice. With a base of 300 and 50 added, the last row becomes 350 each time.
  const last = rowCount()
  if (!last) return
  const [base, added] = [fieldAmount('boSungKLGoc'), fieldAmount('boSungKL')]
  const total = round(base + added, 1)
  setField(`klTuoi_${last}`, total)
  calcKLQuyKho(last)
  formState.hints.boSungHint = added
    ? `Gốc: ${showNumber(base)} + BS: ${showNumber(added)} = ${showNumber(total)} kg`
    : nothing
}

export function clearBoSung() {
  setField('boSungOpen', '')
  setField('boSungBatchId', '')
  setField('boSungKL', '')
  formState.hints.boSungHint = nothing
  const [last, base] = [rowCount(), fieldAmount('boSungKLGoc')]
  // With no base known, the weight in the last row stays as it is.
  if (last && base) {
    setField(`klTuoi_${last}`, round(base, 1))
    calcKLQuyKho(last)
  }
  redraw()
}

/** Batches of the same day, for the select of the top-up. */
const topUpSources = () =>
  batchesBeside(batches, fieldText('batchId'), fieldText('batchDate')).map(
    ({ id, batchNo, product: made, inputWeight }) => ({
      value: id,
      label: `${batchNo || id} (${made}, ${showNumber(inputWeight ?? 0)} kg)`,
    }),
  )

function topUp() {
  if (!rowCount()) return nothing
  // A chosen source keeps the fields open as well, because loading a batch resets the flag for
  // opening them.
  if (!fieldText('boSungOpen') && !fieldText('boSungBatchId'))
    return html`<div>
      ${button(
        '➕ Bổ sung mủ từ hồ khác vào mương cuối',
        () => {
          setField('boSungOpen', '1')
          redraw()
        },
        { look: 'btn btn-link px-0', id: 'boSungToggle' },
      )}
    </div>`
  return html`<div class="k-bar align-items-end" id="boSungForm">
    ${selectField(
      'boSungBatchId',
      'Bổ sung từ hồ',
      choices(topUpSources(), fieldText('boSungBatchId'), '-- Chọn hồ --'),
      (value) => {
        typeInField('boSungBatchId', value)
        leaveField('boSungBatchId')
      },
    )}
    <span><label class="form-label" for="boSungKL">Bổ sung (kg)</label>${numberInput('boSungKL')}</span>
    <button type="button" class="btn btn-outline-secondary" @click=${clearBoSung}>Bỏ bổ sung</button>
    <span class="form-text" id="boSungHint">${formState.hints.boSungHint}</span>
  </div>`
}

// ---- the block below the fields of the coagulation

const rangeRow = (range: TypedRange, at: number) => {
  const change = (part: 'from' | 'to') => (event: Event) => {
    const value = (event.target as HTMLInputElement).value
    // An edit by hand ends the automatic state, so a later change of the number of troughs doesn't
    // overwrite this range.
    changeRanges(typedRanges().map((one, place) => (place === at ? { ...one, [part]: value, auto: false } : one)))
  }
  return html`<span class="input-group w-auto muong-range-row" data-auto=${range.auto ? '1' : nothing}>
    <span class="input-group-text">Từ</span>
    <input
      class="form-control mrFrom"
      inputmode="numeric"
      size="3"
      aria-label="Từ mương"
      .value=${range.from}
      @change=${change('from')}
    />
    <span class="input-group-text">đến</span>
    <input
      class="form-control mrTo"
      inputmode="numeric"
      size="3"
      aria-label="Đến mương"
      .value=${range.to}
      @change=${change('to')}
    />
    ${button('✕', () => changeRanges(typedRanges().filter((_, place) => place !== at)), { title: 'Bỏ dải mương' })}
  </span>`
}

function troughRow(row: number, doubles: ReadonlySet<number>, used: ReturnType<typeof getOtherHoChannelFill>) {
  const trough = fieldNumber(`muongNo_${row}`)
  const ph = fieldNumber(`phMuong_${row}`)
  // An empty pH gets no mark; it is neither within nor outside the limits.
  const phMark = ph === null ? '' : TCCSValidator.validateMuongPH(ph, productInForm()).ok ? 'param-ok' : 'param-warning'
  const twice = trough !== null && doubles.has(trough)
  const cell = (id: string, label: string, mark = '') =>
    html`<td>${numberInput(id, { label: `${label}, mương ${trough ?? row}`, mark, small: true })}</td>`
  return html`<tr>
    ${cell(`muongNo_${row}`, 'Số mương', twice ? 'is-invalid text-danger' : '')} ${cell(`phMuong_${row}`, 'pH', phMark)}
    ${cell(`klTuoi_${row}`, 'KL tươi')} ${cell(`klKho_${row}`, 'KL khô')}
    ${used.size ? html`<td class="k-num text-secondary">${showNumber(used.get(trough ?? 0)?.kg)}</td>` : nothing}
  </tr>`
}

/** From here on the rows stand in two tables side by side. */
const MAX_ROWS_IN_ONE_TABLE = 6

function block() {
  const used = getOtherHoChannelFill()
  const { doubles, warning } = validateMuongDuplicate(used)
  // Just the troughs that this batch shares with others. The column for other tanks appears only
  // when there are such troughs, and troughRow tests the same map so that head and cells match.
  const mine = new Map([...used].filter(([trough]) => doubles.has(trough)))
  // Rounded up, so the first table takes the odd row: 7 rows are split into 4 and 3.
  const half = rowCount() > MAX_ROWS_IN_ONE_TABLE ? Math.ceil(rowCount() / 2) : rowCount()
  const tables = [rows().slice(0, half), rows().slice(half)].filter(({ length }) => length)
  return html`<div class="d-grid gap-2">
    <div class="k-bar align-items-center" id="muongRangeBuilder">
      <b>Dải mương</b> ${typedRanges().map(rangeRow)}
      ${button('+ Thêm dải', () =>
        changeRanges([...typedRanges().map((one) => ({ ...one, auto: false })), { from: '', to: '' }]),
      )}
      <span id="muongRangeCounter">${counter()}</span>
    </div>
    <div class="alert alert-danger py-2 m-0" id="muongDuplicateWarning" role="status" ?hidden=${!warning}>
      ${warning}
    </div>
    <div class="row g-3" id="muongRowsContainer" @keydown=${sheetKeys}>
      ${tables.map(
        (part) =>
          html`<div class=${tables.length > 1 ? 'col-12 col-lg-6' : 'col-12 col-lg-8'}>
            <table class="table k-table k-edit m-0">
              <thead>
                <tr>
                  <th>Mương</th>
                  <th>pH</th>
                  <th>KL tươi</th>
                  <th>KL khô</th>
                  ${mine.size ? html`<th class="k-num">Hồ khác (kg)</th>` : nothing}
                </tr>
              </thead>
              <tbody>
                ${part.map((row) => troughRow(row, doubles, mine))}
              </tbody>
            </table>
          </div>`,
      )}
    </div>
    ${topUp()}
  </div>`
}

// Products of another family get no trough block at this stage.
stageParts.taodong = () => (familyOf(productInForm()) === 'other' ? block() : nothing)
listLoaders.taodong = ({ channels, muongRanges }: StageParams) =>
  loadMuongData(channels, muongRanges as TroughRange[] | undefined)

onFieldChange({
  paramKLPhaLoang_TD: calcMuongDistribution,
  paramSoMuong: calcMuongDistribution,
  paramKLMoiMuong: spread,
  paramKLBotDayHo: calcBotDayHo,
  boSungKL: calcBoSung,
  /** Else the next change of a weight would number the rows by the ranges again. */
  'muongNo_*'() {
    // The ranges are rebuilt from the numbers now in the rows and carry no automatic flag, so they
    // are treated as typed.
    const ranges = troughRanges(collectMuongData().map(({ muong }) => muong!))
    setFieldList(
      'ranges',
      ranges.map(({ from, to }): TypedRange => ({ from: String(from), to: String(to) })),
    )
  },
  'klTuoi_*'(row) {
    // What is typed into the last row includes the top-up, so the base is found by subtraction:
    // 350 typed with 50 added leaves 300. Without this, calcBoSung would go back to the old base.
    if (row === rowCount())
      setField('boSungKLGoc', round(fieldAmount(`klTuoi_${row}`) - fieldAmount('boSungKL'), 2) || '')
    calcKLQuyKho(row)
  },
})
