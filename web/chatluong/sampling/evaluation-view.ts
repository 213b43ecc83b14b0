// Judging one lot by variables: mean and spread of each indicator against the limits. Nothing is stored here. Means and
// spreads are typed, or taken from the results of a lot that the laboratory has tested.
import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import type { JudgedIndicator } from '#records/laboratory-standards'
import { fmtK } from '#chatluong/sampling/core/acceptability'
import { valuesOf } from '#chatluong/verdicts/core/evaluate'
import {
  type EvaluatedIndicator,
  hasLimit,
  judgeSample,
  planForIndicator,
  SVR_LIMITS,
} from '#chatluong/sampling/core/lot-evaluation'
import { lotKey } from '#chatluong/terms/core/lot-identity'
import { longestRun, NEEDED_RUN } from '#chatluong/sampling/core/sampling-chain'
import { factoryChoices } from '#chatluong/frame/organisation'
import { labLots } from '#chatluong/samples/samples'
import { materialSources } from '#chatluong/samples/sources'
import { testedLots } from '#chatluong/verdicts/tested-lots'
import { deviation, mean, readNumber, round, showNumber } from '#utils/numbers'
import { planLoaded } from './sampling-loaded'
import { inspectionChain, getCurrentInspectionMode, getPhaseForFactoryGrade, beginsReduced } from './sampling-plan'

/**
 * Keeps one lot in the module variable lot and draws its judgement from it. Typing, choosing or
 * fetching results changes that state; evaluationPanel then works out the standing once and hands
 * it to the phase cards and to the table, so that both speak of the same phase and mode. The
 * standing decides the method and k of a row, the entered mean and spread decide Q, and the rows
 * together decide the lot. A grade and a factory must be chosen before the standing or the table
 * can be worked out.
 */
type Typed = Record<string, { mean: string; sd: string }>
/**
 * A function and not a constant, because values is an object that is filled in place: one shared
 * blank would carry the numbers of the last lot into the next.
 */
const blank = () => ({
  grade: '',
  factory: '',
  source: '',
  date: '',
  lotPKN: '',
  lotNM: '',
  /** Chosen by hand; a source that begins with reduced inspection stays in phase 2. */
  phase: null as 1 | 2 | null,
  values: {} as Typed,
})
let lot = blank()

function setSampPhase(phase: 1 | 2) {
  lot.phase = phase
  redraw()
}
function resetSampEval() {
  lot = blank()
  redraw()
}

/**
 * Needs a grade that is a key of SVR_LIMITS; the plan functions are asked by its label, not by the
 * key. A combination that begins reduced is in phase 2 whatever was pressed; otherwise the phase
 * chosen by hand wins, and without one the computed phase. The run is capped, so a chain longer
 * than needed reads as full and not as more than full.
 */
function standing() {
  const { label } = SVR_LIMITS[lot.grade]!
  const { factory, source } = lot
  const computed = getPhaseForFactoryGrade(factory, label, source)
  return {
    phase: beginsReduced(label, source) ? 2 : (lot.phase ?? computed),
    mode: getCurrentInspectionMode(factory, label, source),
    run: Math.min(NEEDED_RUN, longestRun(inspectionChain(factory, label, source))),
  }
}
type Standing = ReturnType<typeof standing>

// ---- from the lot's own results

const keys: Record<string, JudgedIndicator> = {
  'Tạp chất': 'CB',
  Tro: 'TRO',
  Nitơ: 'NITO',
  'Bay hơi': 'BH',
  P0: 'P0',
  PRI: 'PRI',
  Màu: 'MAU',
  'ML(1+4)': 'ML',
}
/**
 * Written the way it would be typed, with at most four decimals: 0.25 becomes "0,25". null becomes
 * an empty box, not a zero that would pass for a measured value.
 */
const text = (value: number | null) => (value === null ? '' : String(round(value, 4)).replace('.', ','))

/**
 * Replaces the whole lot in one step near the end. The exits for a missing number, a failed load
 * and an unknown lot come before that step, so they leave what was typed untouched.
 */
async function takeResults() {
  const number = lot.lotPKN.trim()
  if (!number) return showToast('Nhập số P.KN của lô trước', 'warning')
  if (!(await planLoaded())) throw new Error('Chưa đọc được đủ số liệu từ máy chủ. Kiểm tra mạng rồi thử lại.')
  // The key is year and number: a day in 2026 and number 145 give 2026/145. Without a day the year
  // is unknown, and the latest lot of that number is taken.
  const sample = lot.date ? labLots().get(`${lot.date.slice(0, 4)}/${number}`) : labLots().latest(number)
  if (!sample) return showToast(`Không có lô P.KN ${number} trong sổ soạn mẫu`, 'warning')
  const results = testedLots(new Set([lotKey(sample)])).get(lotKey(sample))
  // Samples carry the label while the panel works with the key, so the key is searched by its
  // label. An unknown grade gives '', and values stays empty.
  const grade = Object.entries(SVR_LIMITS).find(([, { label }]) => label === sample.grade)?.[0] ?? ''
  const values: Typed = {}
  for (const { name } of SVR_LIMITS[grade]?.indicators ?? []) {
    // The name must have an entry in keys. The exclamation mark only quiets the type check, so an
    // indicator added to SVR_LIMITS needs its line there too.
    const all = results ? valuesOf(results, keys[name]!) : []
    values[name] = { mean: text(mean(all)), sd: text(deviation(all)) }
  }
  const { factory = '', materialSource: source = '', sampleDate: date = '', batchNM: lotNM = '' } = sample
  // Starting from blank drops a phase chosen by hand for the lot before; the phase is then
  // computed for this combination.
  lot = { ...blank(), lotPKN: number, grade, factory, source, date, lotNM, values }
  redraw()
  // The other fields are filled in by now. Without a grade the panel shows its prompt in place of
  // the table, and this tells why.
  if (!grade) showToast(`Hạng ${sample.grade ?? ''} không có giới hạn trong kế hoạch lấy mẫu`, 'warning')
}

// ---- the phase

function phaseBlock({ phase, mode, run }: Standing) {
  // Pressing a card stores its phase as the choice by hand, which standing still overrules for a
  // combination that begins reduced.
  const card = (own: 1 | 2, id: string, look: string, title: string, state: unknown) =>
    html`<div class="col-12 col-md-6">
      <button
        type="button"
        id=${id}
        class=${phase === own ? `card card-body w-100 text-start border-2 ${look}` : 'card card-body w-100 text-start opacity-75'}
        aria-pressed=${phase === own}
        title="Chọn giai đoạn này"
        @click=${() => setSampPhase(own)}
      >
        <b>${title}</b>${state}
      </button>
    </div>`
  // Matters for the wording in phase 1 alone: once phase 2 applies, its card says so even with a
  // shorter run.
  const done = run >= NEEDED_RUN
  const second =
    phase === 2
      ? html`<span class="text-primary">Đang áp dụng</span>`
      : done
        ? html`<span class="text-success">Đủ điều kiện!</span>`
        : html`<span class="text-secondary">Chưa đủ điều kiện</span>`
  // Phase 1 has one wording whatever the mode; the mode is looked up in phase 2 only.
  const now =
    phase === 1
      ? 'GĐ1: Đánh giá KSTK (PP "s")'
      : { reduced: 'GĐ2: Giảm mẫu (PP "σ")', tight: 'GĐ2: KT Ngặt (PP "σ")', normal: 'GĐ2: KT Thường (PP "σ")' }[mode]
  return html`<div id="sampPhaseStatus" class="mb-3">
    <div class="row g-2">
      ${card(
        1,
        'sampPhase1Card',
        'border-warning',
        'Giai đoạn 1',
        html`<span id="sampPhase1Progress">${run}/${NEEDED_RUN} lô qualified liên tiếp (best)</span>`,
      )}
      ${card(2, 'sampPhase2Card', 'border-primary', 'Giai đoạn 2', html`<span id="sampPhase2Status">${second}</span>`)}
    </div>
    <p
      id="sampCurrentPhase"
      class=${phase === 1 ? 'mt-2 mb-0 p-2 rounded bg-warning-subtle' : 'mt-2 mb-0 p-2 rounded bg-primary-subtle'}
    >
      <b>${now}</b>
    </p>
  </div>`
}

// ---- the table

const none = html`<span class="text-secondary">—</span>`

function evaluated({ phase, mode }: Standing) {
  const { indicators } = SVR_LIMITS[lot.grade]!
  const rows = indicators.map((indicator) => {
    const { method, k } = planForIndicator(indicator, phase as 1 | 2, mode)
    const typed = lot.values[indicator.name]
    // Without a limit there is nothing to compare with: the row stays without a judgement and is
    // left out of the verdict below.
    const judgement = hasLimit(indicator)
      ? judgeSample(indicator, readNumber(typed?.mean), readNumber(typed?.sd), k)
      : undefined
    return { indicator, method, k, judgement }
  })
  const judged = rows.filter(({ indicator }) => hasLimit(indicator))
  const some = judged.some(({ judgement }) => judgement)
  const passed = judged.every(({ judgement }) => judgement?.passed)
  // undefined is a third answer beside pass and fail: no row is judged yet. every answers true for
  // an empty list, so without some a grade that has no limits would read as passed.
  return { rows, verdict: some ? passed : undefined }
}

/**
 * Tested against null because 0 can be a limit, too. Both limits show as a range, U alone with ≤
 * and L alone with ≥.
 */
const limits = ({ U, L }: EvaluatedIndicator) =>
  U !== null && L !== null
    ? `${showNumber(L)} – ${showNumber(U)}`
    : U !== null
      ? `≤ ${showNumber(U)}`
      : L !== null
        ? `≥ ${showNumber(L)}`
        : '—'

/**
 * Redraws at each keystroke, so Q and the verdict follow the typing. The order of the spread
 * matters: empty defaults, then what the row already holds, then the new text. With a mean of 0,02
 * entered, typing 0,01 as the spread keeps both.
 */
function field(indicator: EvaluatedIndicator, at: number, what: 'mean' | 'sd') {
  const { name } = indicator
  return html`<input
    class="form-control form-control-sm text-end"
    id="sampEval_${what}_${at}"
    inputmode="decimal"
    autocomplete="off"
    aria-label="${name}: ${what === 'mean' ? 'trung bình' : 'độ lệch chuẩn'}"
    ?disabled=${!hasLimit(indicator)}
    .value=${live(lot.values[name]?.[what] ?? '')}
    @input=${({ target }: Event) => {
      lot.values[name] = { mean: '', sd: '', ...lot.values[name], [what]: (target as HTMLInputElement).value }
      redraw()
    }}
  />`
}

/**
 * The position of a row only makes the ids of its cells, as the entries are kept by indicator
 * name. Method and k appear before anything is typed; Q and the result show a dash until the row
 * is judged.
 */
function evaluationTable(now: Standing) {
  const { rows, verdict } = evaluated(now)
  return html`<div id="sampEvalTableWrap">
    <h2 class="h6">Hạng <span id="sampEvalGradeLabel">${SVR_LIMITS[lot.grade]!.label}</span></h2>
    <div class="k-scroll">
      <table class="table k-table k-edit">
        <thead>
          <tr>
            <th>Chỉ tiêu</th>
            <th>Giới hạn</th>
            <th>Trung bình X̄</th>
            <th>Độ lệch chuẩn</th>
            <th>PP</th>
            <th class="k-num">k</th>
            <th class="k-num">Q</th>
            <th class="text-center">Kết quả</th>
          </tr>
        </thead>
        <tbody>
          ${rows.map(({ indicator, method, k, judgement }, at) => {
            const look = judgement?.passed ? 'text-success' : 'text-danger'
            return html`<tr>
              <td><b>${indicator.name}</b></td>
              <td>${limits(indicator)}</td>
              <td>${field(indicator, at, 'mean')}</td>
              <td>${field(indicator, at, 'sd')}</td>
              <td>${method === 's' ? 's' : 'σ'}</td>
              <td class="k-num">${fmtK(k)}</td>
              <td class="k-num" id="sampEval_Q_${at}">
                ${judgement ? html`<span class=${look}>${judgement.Q}</span>` : none}
              </td>
              <td class="text-center" id="sampEval_res_${at}">
                ${judgement ? html`<b class=${look}>${judgement.passed ? 'A' : 'NA'}</b>` : none}
              </td>
            </tr>`
          })}
        </tbody>
      </table>
    </div>
    <p class="fs-5 mb-0">
      Lô:
      <b
        id="sampEvalLotResult"
        class=${verdict === undefined ? 'text-secondary' : verdict ? 'text-success' : 'text-danger'}
        >${verdict === undefined ? '—' : verdict ? 'ĐẠT (A)' : 'KHÔNG ĐẠT (NA)'}</b
      >
    </p>
  </div>`
}

// ---- the panel

/** Another combination has a phase of its own. */
const select = (id: string, label: string, what: 'grade' | 'factory' | 'source', list: Parameters<typeof choices>[0]) =>
  selectField(
    id,
    label,
    choices(list, lot[what], '-- Chọn --'),
    (value) => {
      lot[what] = value
      lot.phase = null
      // Entries are kept by indicator name, so numbers typed for one grade would otherwise be
      // judged against the limits of the next. A change of factory or source leaves them alone.
      if (what === 'grade') lot.values = {}
    },
    { look: 'col-12 col-md-4' },
  )
/**
 * These two change no figure on the panel, so typing stores the text without a redraw. That is why
 * live is needed: lit compares with the value it last drew, and after typing 145 and clearing the
 * lot it would see '' both times and leave 145 in the box.
 */
const input = (id: string, label: string, what: 'lotPKN' | 'lotNM') =>
  html`<div class="col-6 col-md-2">
    <label class="form-label" for=${id}>${label}</label>
    <input
      class="form-control"
      id=${id}
      autocomplete="off"
      .value=${live(lot[what])}
      @input=${({ target }: Event) => (lot[what] = (target as HTMLInputElement).value)}
    />
  </div>`

export function evaluationPanel() {
  // The source may stay empty and is then passed on as ''.
  const ready = lot.grade && lot.factory
  const now = ready ? standing() : undefined
  return html`<section class="card card-body">
    <div class="row g-2 mb-2">
      ${select(
        'sampEvalGrade',
        'Hạng',
        'grade',
        Object.entries(SVR_LIMITS).map(([value, { label }]) => ({ value, label })),
      )}
      ${select('sampEvalFactory', 'Nhà máy', 'factory', factoryChoices())}
      ${select(
        'sampEvalSource',
        'Nguồn NL',
        'source',
        materialSources.map(({ id, name, suffix }) => ({ value: id, label: suffix ? `${name} (${suffix})` : name })),
      )}
    </div>
    <div class="row g-2 mb-3 align-items-end">
      <div class="col-12 col-md-3">
        <label class="form-label" for="sampEvalDate">Ngày sản xuất</label>
        ${dateField({
          id: 'sampEvalDate',
          value: lot.date,
          change(value) {
            lot.date = value
            redraw()
          },
        })}
      </div>
      ${input('sampEvalLotPKN', 'Số P.KN', 'lotPKN')} ${input('sampEvalLotNM', 'Lô nhà máy', 'lotNM')}
      <div class="col-12 col-md-5 k-bar">
        ${busyButton('📥 Lấy kết quả của lô', takeResults, { look: 'btn btn-outline-secondary', busy: 'Đang lấy…' })}
        <button type="button" class="btn btn-outline-secondary" @click=${resetSampEval}>Xóa trắng</button>
      </div>
    </div>
    ${now ? html`${phaseBlock(now)} ${evaluationTable(now)}` : html`<p class="text-secondary mb-0">Chọn hạng và nhà máy để đánh giá lô.</p>`}
  </section>`
}
