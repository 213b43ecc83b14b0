// The quantity table: how many samples each factory, grade and material source needs of each indicator today. A press on a
// cell opens its versions.
import { html, nothing } from 'lit-html'
import { choices, type Choice } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { ask, openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { QTY_RULES, type QtyRule } from '#records/laboratory-plan'
import type { SvrFlag } from '#records/laboratory-samples'
import { getGradeIndicatorsAt, SAMPLE_GRADE_OPTIONS } from '#chatluong/terms/core/constants'
import { INDICATOR_KEYS, INDICATOR_LABELS, indicatorOf } from '#chatluong/terms/core/indicators'
import { type AffectedLot, quantityRuleImpact, type Candidate } from '#chatluong/sampling/core/rule-impact'
import { asStoredNow } from '#chatluong/frame/lists'
import { factoryFullName, factoryChoices } from '#chatluong/frame/organisation'
import { isCertifiedIn } from '#chatluong/samples/core/settled'
import { samples } from '#chatluong/samples/samples'
import { orders } from '#chatluong/shipping/shipping-store'
import { countFilledSamples } from '#chatluong/sheets/sheets'
import { materialSources, sourceName, sourceOf } from '#chatluong/samples/sources'
import { isLotPublished } from '#chatluong/reports/report-locks'
import { lotKey, lotNames, type Numbered } from '#chatluong/terms/core/lot-identity'
import { actor } from '#chatluong/trash/action-log'
import { isDay, showDay, thisMoment, today } from '#utils/dates'
import { collection, db, doc } from '#utils/db'
import { inTransactions } from '#utils/documents/batches'
import { publish } from '#utils/modules'
import { planLoaded } from './sampling-loaded'
import {
  quantityByStandard,
  currentRule,
  getSampleQtyForLot,
  loadSampleQtyRules,
  ruleList,
  sampleQtyRules,
} from './sampling-quantities'
import { mayEditSampleQuantity, whyNoSampleQuantity } from './sampling-rights'

/**
 * Crosses factories, grades and sources into rows and shows the rule in force for each indicator.
 * The choices in filter decide the rows; pressing a cell loads rule-form, which in turn uses the
 * counting and wording helpers from here. seedQtyRulesFromCurrent derives rules from the sampling
 * plan for the combinations in the sample book, tells which lots would become short, and writes
 * after consent. Both ways of issuing share impactOf and shortWarning, so they count lots alike.
 * The rules have to be loaded before the filter is preset or anything is derived.
 */
export interface RuleCombination {
  factory: string
  factoryName: string
  grade: string
  source: string
  sourceName: string
}

export const sourceLabel = (source: string) => (source ? sourceName(source) : '(không nguồn)')
/** "từ lô 120K", or "từ 01/03/2026". */
export const fromText = ({ fromBatchNM, fromDate, materialSource }: QtyRule) =>
  fromBatchNM > 0 ? `từ lô ${fromBatchNM}${sourceOf(materialSource)?.suffix ?? ''}` : `từ ${showDay(fromDate)}`

/**
 * For the source, undefined means all and '' means lots without one, so the two must not be mixed
 * up. For factory and grade '' means all. The choices outlast the dialog, except ruled, which is
 * set at each opening.
 */
const filter = { factory: '', grade: '', source: undefined as string | undefined, ruled: false }

/** Lots may have no source, and older ones a source that the list no longer has: they have their rules, too. */
function sourcesInUse(): Choice[] {
  const listed = materialSources.map(({ id, name }) => ({ value: id, label: name }))
  // A set, because many lots share a source. Withdrawn rules count as well, so their source stays
  // in the choice.
  const used = new Set([...samples, ...sampleQtyRules].map(({ materialSource = '' }) => materialSource))
  const others = [...used].filter((id) => !materialSources.some((one) => one.id === id))
  return [...listed, ...others.map((id) => ({ value: id, label: sourceLabel(id) }))]
}

/**
 * Gives every pairing, whether lots of it exist or not: 2 factories, 3 grades and 4 sources make
 * 24 rows. An argument left out does not narrow the list.
 */
function ruleCombinations(ofFactory = '', ofGrade = '', ofSource?: string): RuleCombination[] {
  // Compared with undefined, as a test for an empty value would take "no source" for "all
  // sources".
  const sources = sourcesInUse().filter(({ value }) => ofSource === undefined || value === ofSource)
  return factoryChoices()
    .filter(({ value }) => !ofFactory || value === ofFactory)
    .flatMap(({ value: factory, label: factoryName }) =>
      SAMPLE_GRADE_OPTIONS.filter((grade) => !ofGrade || grade === ofGrade).flatMap((grade) =>
        sources.map(({ value: source, label }) => ({ factory, factoryName, grade, source, sourceName: label })),
      ),
    )
}

/**
 * Loaded at the press and not at the top: rule-form imports from here, and an import at the top
 * would close a circle between the two.
 */
const edit = async (combination: RuleCombination, flag: SvrFlag) =>
  (await import('./rule-form')).openQtyRuleEdit(combination.factory, combination.grade, combination.source, flag)

function cell(combination: RuleCombination, flag: SvrFlag) {
  const { factory, grade, source } = combination
  // The indicators that the grade has today. For a grade without a known set no cell is switched
  // off.
  const set = getGradeIndicatorsAt(grade, today())
  if (set && !set[flag])
    return html`<td class="text-center text-secondary k-off" title="Hạng ${grade} không có chỉ tiêu này">—</td>`
  const rule = currentRule(factory, grade, source, flag)
  const text = rule
    ? html`<b class="fs-5">${rule.qty}</b><br /><small class="text-secondary fw-normal">${fromText(rule)}</small>`
    : html`<span class="text-danger">Chưa QĐ</span>`
  // aria-disabled only announces the state and does not stop a click, so the handler asks may
  // again. The button stays reachable, and its title tells why it does nothing.
  const may = mayEditSampleQuantity(flag)
  return html`<td class="text-center p-0" data-label=${INDICATOR_LABELS[flag]}>
    <button
      type="button"
      class=${may ? 'btn btn-link text-reset text-decoration-none w-100 lh-sm' : 'btn btn-link text-reset text-decoration-none w-100 lh-sm opacity-50'}
      style=${may ? nothing : 'cursor:not-allowed'}
      aria-disabled=${!may}
      aria-label="${INDICATOR_LABELS[flag]}, ${grade}, ${combination.sourceName}: ${rule ? rule.qty : 'chưa quy định'}"
      title=${may ? 'Xem và ban hành số mẫu' : whyNoSampleQuantity(flag).replaceAll('"', '')}
      @click=${() => may && edit(combination, flag)}
    >
      ${text}
    </button>
  </td>`
}

function table() {
  const all = ruleCombinations(filter.factory, filter.grade, filter.source)
  // One indicator with a rule in force is enough to keep a row; its other cells may still be
  // without one.
  const shown = filter.ruled
    ? all.filter(({ factory, grade, source }) =>
        INDICATOR_KEYS.some((flag) => currentRule(factory, grade, source, flag)),
      )
    : all
  if (!shown.length) return html`<p class="text-secondary">Không có tổ hợp nào khớp bộ lọc</p>`
  return html`<div class="k-scroll" style="max-height:60vh">
    <table class="table k-table k-stack k-fields">
      <thead>
        <tr>
          <th>Nhà máy</th>
          <th>Hạng</th>
          <th>Nguồn NL</th>
          ${INDICATOR_KEYS.map((flag) => html`<th class="text-center">${INDICATOR_LABELS[flag]}</th>`)}
        </tr>
      </thead>
      <tbody>
        ${shown.map(
          (one) =>
            html`<tr>
              <td>${one.factoryName}</td>
              <td class="k-two"><b>${one.grade}</b></td>
              <td>${one.sourceName}</td>
              ${INDICATOR_KEYS.map((flag) => cell(one, flag))}
            </tr>`,
        )}
      </tbody>
    </table>
  </div>`
}

/**
 * The select needs a value of its own for "all", because '' is already the choice of lots without
 * a source.
 */
const ALL = '*'
const withAll = (list: readonly (string | Choice)[]) => [{ value: ALL, label: 'Tất cả' }, ...list]
/**
 * Leads back to '' for factory and grade. The source does not use it, as its "all" is undefined.
 */
const chosen = (value: string) => (value === ALL ? '' : value)

const body = () =>
  html`<div class="k-bar align-items-end mb-2">
      ${selectField('qtyRuleFactory', 'Nhà máy', choices(withAll(factoryChoices()), filter.factory || ALL), (value) => (filter.factory = chosen(value)))}
      ${selectField('qtyRuleGrade', 'Hạng', choices(withAll(SAMPLE_GRADE_OPTIONS), filter.grade || ALL), (value) => (filter.grade = chosen(value)))}
      ${selectField('qtyRuleSource', 'Nguồn NL', choices(withAll(sourcesInUse()), filter.source ?? ALL), (value) => (filter.source = value === ALL ? undefined : value))}
      <label class="form-check mb-2">
        <input
          class="form-check-input"
          type="checkbox"
          id="qtyRuleOnlyRuled"
          .checked=${filter.ruled}
          @change=${({ target }: Event) => {
            filter.ruled = (target as HTMLInputElement).checked
            redraw()
          }}
        />
        Chỉ tổ hợp đã quy định
      </label>
    </div>
    ${table()}
    ${mayEditSampleQuantity() ? nothing : html`<p class="text-secondary mt-2 mb-0">Chỉ xem — ${whyNoSampleQuantity()}</p>`}`

export async function openSampleQtySettings() {
  await planLoaded()
  // With live rules the table opens on the combinations that have some. Before the first rule
  // exists this must stay off, or the table would open empty. It is read after the load for that
  // reason.
  filter.ruled = INDICATOR_KEYS.length > 0 && sampleQtyRules.some(({ archivedAt }) => !archivedAt)
  openDialog({
    id: 'sampleQtySettingsModal',
    title: '📊 Bảng số mẫu',
    size: 'xl',
    guard: false,
    // The warning shows when reading failed and the list is not fresh; the table from the device
    // stays usable below it.
    body: () =>
      ruleList.problem && !ruleList.fresh
        ? html`<p class="alert alert-danger">Không đọc được bảng số mẫu từ máy chủ; dưới đây là bản trên máy.</p>
            ${body()}`
        : body(),
    buttons: () =>
      mayEditSampleQuantity()
        ? busyButton('🌱 Tạo bảng ban đầu', seedQtyRulesFromCurrent, {
            look: 'btn btn-outline-secondary',
            busy: 'Đang tạo…',
          })
        : nothing,
  })
}

// ---- the first table, from what the sampling plan gives

function askForDay() {
  // Answers with the day, or with '' when the dialog is closed without confirming. The caller
  // takes '' as a refusal.
  return new Promise<string>((answer) => {
    let day = '2026-07-20'
    let given = ''
    openDialog({
      title: 'Tạo bảng số mẫu ban đầu',
      guard: false,
      body: () =>
        html`<label class="form-label" for="qtySeedDate">Ngày áp dụng cho toàn bộ bảng ban đầu:</label>
          ${dateField({ id: 'qtySeedDate', value: day, change: (value) => (day = value) })}`,
      save: {
        label: 'Tiếp tục',
        run() {
          if (!isDay(day)) throw new Error('Ngày không hợp lệ (YYYY-MM-DD)')
          // Set after the check and nowhere else, so closing the dialog cannot pass on the day
          // that was merely filled in.
          given = day
        },
      },
      // Runs after confirming as well as after cancelling; given tells the two apart.
      closed: () => answer(given),
    })
  })
}

/** For the lots that are in the book, and not published. */
export const impactOf = (candidate: Candidate) =>
  quantityRuleImpact(
    candidate,
    samples.filter((sample) => !isLotPublished(lotKey(sample))),
    (sample) => getSampleQtyForLot(sample, candidate.indicator),
    (sample) => countFilledSamples(sample, indicatorOf(candidate.indicator)).filled,
  )

/** For the question before it: lots that would wait for results again, by name those that customers hold a certificate of. */
export async function shortWarning(lots: readonly AffectedLot[]) {
  // The empty text is also a signal: callers show another sentence, or nothing, in its place.
  if (!lots.length) return ''
  // Certificates are looked up in the orders, so these are brought up to date before the question
  // is put.
  await asStoredNow(orders)
  // The lots of the count use other field names than lotKey and isCertifiedIn expect, so they are
  // renamed first.
  const certified = lots
    .map(({ pkn, date }): Numbered => ({ batchPKN: pkn, sampleDate: date }))
    .filter((lot) => orders.rows.some((order) => isCertifiedIn(order, lot)))
  const names = lotNames(certified.map(lotKey)).join(', ')
  // names is '' when no certificate is found, and the second sentence then falls away.
  return `⚠️ ${lots.length} lô đang ĐỦ mẫu sẽ chuyển sang THIẾU mẫu (Chờ KN).${
    names && `\nTrong đó ${certified.length} lô ĐÃ CẤP GIẤY CHỨNG NHẬN: P.KN ${names}.`
  }`
}

const REASON = 'Bảng ban đầu — chốt theo số mẫu đang áp dụng khi chuyển sang bảng thủ công'

/**
 * Asks twice at most: once if live rules exist, and again with the full count before writing. Up
 * to that second consent nothing is stored.
 */
async function seedQtyRulesFromCurrent() {
  if (!mayEditSampleQuantity()) return showToast(whyNoSampleQuantity(), 'error')
  const live = sampleQtyRules.filter(({ archivedAt }) => !archivedAt).length
  const title = `Bảng đã có ${live} dòng đang hiệu lực.`
  if (live && !(await ask({ title, text: 'Tạo tiếp sẽ THÊM phiên bản mới đè lên. Tiếp tục?', yes: 'Tiếp tục' }))) return
  const fromDate = await askForDay()
  if (!fromDate) return
  // The quantities are derived from the loaded data and then fixed as rules, so an incomplete load
  // has to stop here.
  if (!(await planLoaded())) throw new Error('Chưa đọc được đủ số liệu từ máy chủ. Kiểm tra mạng rồi thử lại.')

  // Keyed by joined text, because two arrays with the same content are different keys to a Map. A
  // hundred lots of one factory, grade and source make one entry.
  const combinations = new Map<string, readonly [factory: string, grade: string, source: string]>()
  // Deleted lots and those without factory or grade give no rule; a lot without a source counts
  // under ''.
  for (const { deletedAt, factory, grade, materialSource = '' } of samples)
    if (!deletedAt && factory && grade)
      combinations.set([factory, grade, materialSource].join('|'), [factory, grade, materialSource])
  if (!combinations.size) return showToast('Chưa có lô nào để suy ra hiện trạng', 'warning')

  const { id: createdBy, name } = actor()
  const createdByName = name === 'Unknown' ? '' : name
  const createdAt = thisMoment().toISOString()
  // Counts per indicator the combinations left out for lack of the right: 12 combinations give 12
  // beside its label in the note.
  const skipped = new Map<SvrFlag, number>()
  const rules: Omit<QtyRule, 'id'>[] = []
  for (const [factory, grade, materialSource] of combinations.values()) {
    // The same choice as in the cells of the table, so no rule is made for an indicator that the
    // grade does not have.
    const set = getGradeIndicatorsAt(grade, today())
    for (const indicator of INDICATOR_KEYS.filter((flag) => !set || set[flag])) {
      // A quantity of 0 makes no rule; the cell then stays without one.
      const qty = quantityByStandard(factory, grade, indicator, materialSource)
      if (!mayEditSampleQuantity(indicator)) skipped.set(indicator, (skipped.get(indicator) ?? 0) + 1)
      else if (qty > 0)
        rules.push({
          factory,
          grade,
          materialSource,
          indicator,
          qty,
          fromBatchNM: 0,
          fromDate,
          reason: REASON,
          createdAt,
          createdBy,
          createdByName,
        })
    }
  }
  const left = [...skipped].map(([flag, count]) => `${INDICATOR_LABELS[flag]} (${count})`).join(', ')
  const note = left
    ? `\n\n⚠️ BỎ QUA ${left} — bạn không được phân công các chỉ tiêu này. Nhờ người phụ trách tạo phần còn lại.`
    : ''
  if (!rules.length) return showToast(`Không có dòng nào bạn được phép tạo.${note}`, 'warning')
  // The table asks what the plan gives; samples may have been agreed otherwise.
  const short = new Map(
    rules.flatMap((rule) =>
      impactOf({ ...rule, source: rule.materialSource ?? '' }).toShort.map((lot) => [`${lot.date}|${lot.pkn}`, lot]),
    ),
  )
  // The lots in short are kept by day and number, so one that becomes short in three indicators is
  // counted once here.
  const changes =
    (await shortWarning([...short.values()])) || 'Số mẫu lấy đúng bằng hiện trạng nên không lô nào đổi trạng thái.'
  const sure = await ask({
    title: `Sẽ tạo ${rules.length} dòng cho ${combinations.size} tổ hợp, áp dụng từ ${showDay(fromDate)}.`,
    text: `${changes}${note}\n\nTiếp tục?`,
    yes: 'Tạo bảng',
  })
  if (!sure) return
  showToast(`Đang tạo ${rules.length} dòng...`, 'info')
  let written = 0
  // Written in slices: 950 rules go as 400, 400 and 150. A slice that fails is logged, and the
  // next is still tried.
  for (let at = 0; at < rules.length; at += 400)
    try {
      written += await inTransactions(db, rules.slice(at, at + 400), (batch, rule) =>
        batch.set(doc(collection(db, QTY_RULES)), rule),
      )
    } catch (error) {
      console.warn('seed batch error:', (error as Error).message)
    }
  // The new records were not put into the list one by one, so it is read again before the result
  // is announced.
  await loadSampleQtyRules()
  // Counts what was reported as written, so a failed slice shows as a smaller number and a
  // warning.
  showToast(`Đã tạo ${written}/${rules.length} dòng bảng số mẫu`, written === rules.length ? 'success' : 'warning')
}

/**
 * One wording for the dialog and for the question before issuing, so both name the combination
 * alike.
 */
export const scopeText = (factory: string, grade: string, source: string, indicator: SvrFlag) =>
  [factoryFullName(factory), grade, sourceLabel(source), `chỉ tiêu ${INDICATOR_LABELS[indicator]}`].join(' · ')

const names = { openSampleQtySettings, seedQtyRulesFromCurrent }
publish(names)
