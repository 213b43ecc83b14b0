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
  repeated,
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
  follow,
  form,
  number,
  positive,
  put,
  putList,
  settle,
  takeBack,
  text,
  type,
  type TypedFields,
} from '#sanxuat/processing/form-state'
import { listLoaders, product } from '#sanxuat/processing/stage-parameters'
import { batches } from '#sanxuat/processing/processing-state'
import { dryRubber } from '#utils/dry-rubber'
import { round, showNumber } from '#utils/numbers'

/** As typed; `auto`: made from the number of troughs, and it follows that. */
interface TypedRange {
  from: string
  to: string
  auto?: boolean
}

const typedRanges = () => (form.lists.ranges ?? []) as readonly TypedRange[]
const rowCount = () => Number(text('muongRows')) || 0
const wanted = () => Math.trunc(positive('paramSoMuong'))
const rows = () => Array.from({ length: rowCount() }, (_, at) => at + 1)

// ---- ranges

const whole = (typed: string) => (/^\d+$/.test(typed.trim()) ? Number(typed) : null)

export function getMuongRanges(): TroughRange[] {
  return typedRanges().flatMap(({ from, to }) => {
    const first = whole(from)
    return first === null ? [] : [{ from: first, to: whole(to) ?? first }]
  })
}

/** Tanks of a day are poured one behind the other. */
const nextTrough = () => Math.max(0, ...getOtherHoChannelFill().keys()) + 1

function ensureDefaultMuongRange(count: number) {
  const [made, ...others] = typedRanges()
  if (count <= 0 || others.length || (made && !made.auto)) return
  const from = made ? Number(made.from) : nextTrough()
  putList('ranges', [{ from: String(from), to: String(from + count - 1), auto: true }])
}

function changeRanges(ranges: readonly TypedRange[]) {
  putList('ranges', ranges)
  generateMuongRows()
  redraw()
}

function counter() {
  const numbers = rangeNumbers(getMuongRanges())
  if (!wanted() && !numbers.length) return 'Nhập số mương trước'
  const missing = wanted() - numbers.length
  const twice = repeated(numbers)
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

const poured = () => positive('paramKLPhaLoang_TD') - positive('paramKLBotDayHo')

/** Equal troughs, and the last one takes the rest. */
function calcMuongDistribution() {
  const count = wanted()
  if (poured() <= 0 || !count) return
  put('paramKLMoiMuong', round(poured() / count, 1))
  spread()
}

function spread() {
  const each = positive('paramKLMoiMuong')
  if (!each || !wanted()) return
  form.hints.muongDistHint = splitText(poured(), each, wanted(), positive('paramKLBotDayHo'))
  ensureDefaultMuongRange(wanted())
  generateMuongRows(true)
}

function calcBotDayHo() {
  const foam = positive('paramKLBotDayHo')
  form.hints.botDayHoHint = foam
    ? `Trừ ${showNumber(foam)} kg mủ bọt/đáy khỏi tổng KL trước khi chia mương`
    : 'Lượng mủ bọt và đáy hồ sinh ra từ hồ này — tự trừ khỏi tổng KL'
  calcMuongDistribution()
}

/** The DRC after dilution as it was saved with the treatment. */
function dilutedDrc() {
  const batch = batches.find(({ id }) => id === text('batchId'))
  const stored = batch && (batchParams(batch, 'xulymu')?.paramDRCSau ?? batch.techParams?.paramDRCSau)
  return Number(stored) || 0
}

function calcKLQuyKho(row: number) {
  const fresh = positive(`klTuoi_${row}`)
  const drc = dilutedDrc()
  put(`klKho_${row}`, fresh && drc ? dryRubber(fresh, drc, 1) : '')
}

// ---- rows

const columns = ['muongNo', 'phMuong', 'klTuoi', 'klKho'] as const

/** One row for each number of the ranges. What was typed stays with its trough; `reweigh` gives all their share anew. */
function generateMuongRows(reweigh = false) {
  const topUp = positive('boSungKL')
  if (topUp && rowCount()) put(`klTuoi_${rowCount()}`, number('boSungKLGoc') ?? '')
  const current = rows().map((row) => Object.fromEntries(columns.map((column) => [column, text(`${column}_${row}`)])))
  // Between "đến 20" and "từ 11" there are too many rows, or too few: what was weighed is taken from before.
  if (reweigh || current.length === wanted()) putList('wholeRows', current)
  const before = (form.lists.wholeRows ?? current) as typeof current
  const numbers = rangeNumbers(getMuongRanges())
  const each = positive('paramKLMoiMuong')
  const last = troughSplit(poured(), each, wanted()).last
  // What is poured is shared among as many troughs as were asked for: surplus rows get nothing.
  const share = (row: number) => {
    if (!(each > 0 && last >= 0) || row > wanted()) return null
    return row === wanted() ? last : each
  }
  // While nobody has weighed a trough, the shares go by the place of the row.
  const fresh = (one: (typeof before)[number]) => readTyped(one.klTuoi!, { amount: true })
  const isShared = before.every((one, at) => fresh(one) === share(at + 1))
  put('muongRows', numbers.length)
  numbers.forEach((trough, at) => {
    const row = at + 1
    const place = before[at]
    const isSame = ({ muongNo }: (typeof before)[number]) => muongNo === String(trough)
    const same = current.find((one) => isSame(one) && (one.phMuong || one.klTuoi)) ?? before.find(isSame)
    // Renumbered: the row keeps what was measured in it.
    const own = same ?? (place && !numbers.includes(Number(place.muongNo)) ? place : undefined)
    put(`muongNo_${row}`, trough)
    put(`phMuong_${row}`, own?.phMuong)
    if (own && !reweigh && (isShared ? fresh(own) === share(row) : own.klTuoi || own.klKho)) {
      put(`klTuoi_${row}`, own.klTuoi)
      put(`klKho_${row}`, own.klKho)
    } else {
      put(`klTuoi_${row}`, share(row))
      calcKLQuyKho(row)
    }
  })
  if (numbers.length) put('boSungKLGoc', number(`klTuoi_${numbers.length}`) ?? '')
  if (topUp) calcBoSung()
}

/** What is typed lies on the device with the troughs of the rows: they may be others when it comes back. */
export interface TypedBatch extends TypedFields {
  troughs?: string[]
}
export const troughsByRow = () => rows().map((row) => text(`muongNo_${row}`))
const ofRow = /^(muongNo|phMuong|klTuoi|klKho)_(\d+)$|^(muongRows|wholeRows)$/
const withoutRows = <Value>(all: Record<string, Value>) =>
  Object.fromEntries(Object.entries(all).filter(([name]) => !ofRow.test(name)))

export function takeBackBatch({ troughs = [], ...kept }: TypedBatch) {
  takeBack({ ...kept, texts: withoutRows(kept.texts), lists: withoutRows(kept.lists) })
  if ('ranges' in kept.lists) generateMuongRows()
  for (const [name, typed] of Object.entries(kept.texts)) {
    const [, column, row] = ofRow.exec(name) ?? []
    const at = row && column !== 'muongNo' ? troughsByRow().indexOf(troughs[Number(row) - 1]!) : -1
    if (at >= 0) put(`${column}_${at + 1}`, typed)
  }
}

/** What other batches of the day have poured, by trough. */
const getOtherHoChannelFill = () => troughsInUse(batchesBeside(batches, text('batchId'), text('batchDate')))

/** Numbers that occur twice in this batch, or that another batch of the day uses. It only warns. */
export function validateMuongDuplicate(used = getOtherHoChannelFill()) {
  const numbers = rows().flatMap((row) => number(`muongNo_${row}`) || [])
  const twice = repeated(numbers)
  const others = [...new Set(numbers)].filter((trough) => used.has(trough)).sort((a, b) => a - b)
  const warnings = [
    twice.length && `Trùng trong hồ: mương ${twice.join(', ')}`,
    others.length && `Trùng với hồ khác: ${others.map((one) => `mương ${one} (${used.get(one)!.batchNo})`).join(', ')}`,
  ].filter(Boolean)
  return { doubles: new Set([...twice, ...others]), warning: warnings.length ? `⚠️ ${warnings.join(' · ')}` : '' }
}

export const collectMuongData = (): Trough[] =>
  rows().map((row) => {
    const trough: Trough = {
      muong: Math.trunc(positive(`muongNo_${row}`)) || row,
      ph: number(`phMuong_${row}`) || null,
      klTuoi: number(`klTuoi_${row}`) || null,
      klKho: number(`klKho_${row}`) || null,
    }
    const [batchId, kl] = [text('boSungBatchId'), positive('boSungKL')]
    if (row === rowCount() && batchId && kl)
      trough.boSung = { batchId, batchNo: batches.find(({ id }) => id === batchId)?.batchNo ?? '', kl }
    return trough
  })

export function loadMuongData(channels: unknown, ranges?: readonly TroughRange[]) {
  const troughs = Array.isArray(channels) ? (channels as Trough[]) : []
  const numbers = troughs.map(({ muong }) => Number(muong))
  // Numbers could be typed past the ranges: the rows say which troughs were filled.
  const isMeant = !!ranges?.length && (!troughs.length || rangeNumbers(ranges).join() === numbers.join())
  const given = isMeant ? ranges : troughRanges(numbers)
  if (troughs.length && !positive('paramSoMuong')) put('paramSoMuong', troughs.length)
  const [{ from, to } = { from: 0, to: 0 }] = given
  const auto = given.length === 1 && [1, nextTrough()].includes(from) && to - from + 1 === wanted()
  putList(
    'ranges',
    given.map((range): TypedRange => ({ from: String(range.from), to: String(range.to), auto })),
  )
  put('muongRows', troughs.length)
  troughs.forEach((trough, at) => {
    put(`muongNo_${at + 1}`, trough.muong)
    put(`phMuong_${at + 1}`, troughPh(trough))
    put(`klTuoi_${at + 1}`, trough.klTuoi)
    put(`klKho_${at + 1}`, trough.klKho)
  })
  const last = troughs.at(-1)
  const added = last?.boSung
  put('boSungOpen', '')
  put('boSungBatchId', added?.batchId)
  put('boSungKL', added?.kl)
  put('boSungKLGoc', last?.klTuoi ? round(last.klTuoi - (added?.kl ?? 0), 2) : '')
  if (added) calcBoSung()
}

// ---- what another batch adds to the last trough

function calcBoSung() {
  const last = rowCount()
  if (!last) return
  const [base, added] = [positive('boSungKLGoc'), positive('boSungKL')]
  const total = round(base + added, 1)
  put(`klTuoi_${last}`, total)
  calcKLQuyKho(last)
  form.hints.boSungHint = added
    ? `Gốc: ${showNumber(base)} + BS: ${showNumber(added)} = ${showNumber(total)} kg`
    : nothing
}

export function clearBoSung() {
  put('boSungOpen', '')
  put('boSungBatchId', '')
  put('boSungKL', '')
  form.hints.boSungHint = nothing
  const [last, base] = [rowCount(), positive('boSungKLGoc')]
  if (last && base) {
    put(`klTuoi_${last}`, round(base, 1))
    calcKLQuyKho(last)
  }
  redraw()
}

/** Batches of the same day, for the select of the top-up. */
const topUpSources = () =>
  batchesBeside(batches, text('batchId'), text('batchDate')).map(({ id, batchNo, product: made, inputWeight }) => ({
    value: id,
    label: `${batchNo || id} (${made}, ${showNumber(inputWeight ?? 0)} kg)`,
  }))

function topUp() {
  if (!rowCount()) return nothing
  if (!text('boSungOpen') && !text('boSungBatchId'))
    return html`<div>
      ${button(
        '➕ Bổ sung mủ từ hồ khác vào mương cuối',
        () => {
          put('boSungOpen', '1')
          redraw()
        },
        { look: 'btn btn-link px-0', id: 'boSungToggle' },
      )}
    </div>`
  return html`<div class="k-bar align-items-end" id="boSungForm">
    ${selectField(
      'boSungBatchId',
      'Bổ sung từ hồ',
      choices(topUpSources(), text('boSungBatchId'), '-- Chọn hồ --'),
      (value) => {
        type('boSungBatchId', value)
        settle('boSungBatchId')
      },
    )}
    <span><label class="form-label" for="boSungKL">Bổ sung (kg)</label>${numberInput('boSungKL')}</span>
    <button type="button" class="btn btn-outline-secondary" @click=${clearBoSung}>Bỏ bổ sung</button>
    <span class="form-text" id="boSungHint">${form.hints.boSungHint}</span>
  </div>`
}

// ---- the block below the fields of the coagulation

const rangeRow = (range: TypedRange, at: number) => {
  const change = (part: 'from' | 'to') => (event: Event) => {
    const value = (event.target as HTMLInputElement).value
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
  const trough = number(`muongNo_${row}`)
  const ph = number(`phMuong_${row}`)
  const phMark = ph === null ? '' : TCCSValidator.validateMuongPH(ph, product()).ok ? 'param-ok' : 'param-warning'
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
const SPLIT = 6

function block() {
  const used = getOtherHoChannelFill()
  const { doubles, warning } = validateMuongDuplicate(used)
  const mine = new Map([...used].filter(([trough]) => doubles.has(trough)))
  const half = rowCount() > SPLIT ? Math.ceil(rowCount() / 2) : rowCount()
  const tables = [rows().slice(0, half), rows().slice(half)].filter(({ length }) => length)
  return html`<div class="d-grid gap-2">
    <div class="k-bar align-items-center" id="muongRangeBuilder">
      <b>Dải mương</b> ${typedRanges().map(rangeRow)}
      <button
        type="button"
        class="btn btn-outline-secondary"
        @click=${() => changeRanges([...typedRanges().map((one) => ({ ...one, auto: false })), { from: '', to: '' }])}
      >
        + Thêm dải
      </button>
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

stageParts.taodong = () => (familyOf(product()) === 'other' ? block() : nothing)
listLoaders.taodong = ({ channels, muongRanges }: StageParams) =>
  loadMuongData(channels, muongRanges as TroughRange[] | undefined)

follow({
  paramKLPhaLoang_TD: calcMuongDistribution,
  paramSoMuong: calcMuongDistribution,
  paramKLMoiMuong: spread,
  paramKLBotDayHo: calcBotDayHo,
  boSungKL: calcBoSung,
  /** Else the next change of a weight would number the rows by the ranges again. */
  'muongNo_*'() {
    const ranges = troughRanges(collectMuongData().map(({ muong }) => muong!))
    putList(
      'ranges',
      ranges.map(({ from, to }): TypedRange => ({ from: String(from), to: String(to) })),
    )
  },
  'klTuoi_*'(row) {
    if (row === rowCount()) put('boSungKLGoc', round(positive(`klTuoi_${row}`) - positive('boSungKL'), 2) || '')
    calcKLQuyKho(row)
  },
})
