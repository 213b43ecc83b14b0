// The summary report on the page: the lots of a period with their figures and verdicts, narrowed by source and results.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { openDialog } from '#components/dialog'
import { numberField } from '#components/fields/number-field'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { tiles } from '#components/tables/tiles'
import { capped } from '#components/tables/unroll'
import { sameFactory } from '#records/factories'
import type { SvrSample } from '#records/laboratory-samples'
import type { JudgedIndicator, Standard } from '#records/laboratory-standards'
import { resultDecimals, valuesOf } from '#chatluong/verdicts/core/evaluate'
import type { DateKind } from '#chatluong/sheets/core/gathering'
import { judgedLabels, shortLabels, standardLabels } from '#chatluong/verdicts/core/standards-rules'
import {
  figureGroups,
  reportFigures,
  figureTitles,
  filteredIndicators,
  filterTexts,
  type IndicatorFilters,
  passesFilters,
  presetStart,
  type ReportLot,
  reportLotOf,
  type ReportPreset,
} from '#chatluong/reports/core/summary-report'
import { factoryFullName, factoryChoices } from '#chatluong/frame/organisation'
import { sampleList, samples } from '#chatluong/samples/samples'
import { planLoaded } from '#chatluong/sampling/sampling-loaded'
import { materialSources, sourceName } from '#chatluong/samples/sources'
import { activeStandard, getActiveSpecs } from '#chatluong/verdicts/standards'
import { readValue, writeValue } from '#utils/lists/catalog-store'
import { showDay, showDayTime, thisMoment, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { onNewDay } from '#utils/page/present'
import { deviation, mean, showNumber } from '#utils/numbers'
import { byNumber, type JudgedLot, judgeLot, reportLots } from './report-lots'
import { exportReportPDF } from './summary-pdf'

/**
 * The table head breaks these at the space into two lines; the PDF gets them whole.
 */
const dateLabels: Record<DateKind, string> = { sampleDate: 'NGÀY SX', prepDate: 'NGÀY SOẠN' }

/**
 * What the person has chosen and how the last reading went. `from` stays empty until the summary
 * is first opened, and reopenSummary and the handler for a new day take that as the sign that
 * there is nothing to go on with.
 */
const report = {
  by: 'sampleDate' as DateKind,
  preset: 'month' as ReportPreset | 'custom',
  from: '',
  to: '',
  factory: '',
  source: '',
  standard: undefined as Standard | undefined,
  filters: {} as IndicatorFilters,
  loading: false,
  /** The server could not be asked: the figures are the device's. */
  stale: false,
  loadedAt: undefined as Date | undefined,
}
/**
 * What the table shows: kept rows, bare lots or judged ones. A cell finds its lot by its place in
 * here, so rows and table must come from the same drawing.
 */
let rows: JudgedLot[] = []
/** What figures and verdicts rest on has been read on this page, or could not be. */
let settled = false
/** Only the lots are known yet: their results are still being read. */
let isBare = false
/**
 * The reading under way, shared by those who ask meanwhile; undefined when there is none.
 */
let reading: Promise<void> | undefined

/** The lots of the month, as this device showed them last: until the server has answered. */
interface Kept {
  /**
   * Only the start is kept and compared. The end moves on daily, so yesterday's table still serves
   * today, but last month's does not.
   */
  from: string
  /**
   * Verdicts depend on it: rows judged by another standard are not shown.
   */
  standard: Standard | undefined
  at: Date | undefined
  rows: JudgedLot[]
}
const KEPT = 'summaryReport'
/**
 * Bridges the wait with the table of an earlier visit. The choice is checked after the store has
 * answered, because by then the server's figures may have come or the person may have narrowed the
 * list, and older rows must not replace that.
 */
async function showKept() {
  const kept = await readValue<Kept>(KEPT)
  if (settled || !kept || kept.from !== report.from || kept.standard !== report.standard || isNarrowed()) return
  rows = kept.rows
  // Kept rows have results, so they may take the place of bare lots, and showLots then leaves them
  // alone.
  isBare = false
  report.loadedAt = kept.at && new Date(kept.at)
  redraw()
}
/**
 * Anything but the plain month by production day. The standard is not among these: it is stored
 * with the rows and compared separately.
 */
const isNarrowed = () =>
  report.preset !== 'month' || report.by !== 'sampleDate' || !!report.factory || !!report.source || hasFilters()
/**
 * Counting the keys is enough, because an indicator that loses both its limits is deleted from the
 * filters.
 */
const hasFilters = () => Object.keys(report.filters).length > 0
/**
 * Stores the table for the next visit. Stale, narrowed or empty ones are left out, so that they do
 * not replace the last full month read from the server. A failed write only costs the quick start,
 * hence no more than a warning in the console.
 */
function keep() {
  const { from, standard, loadedAt: at, stale } = report
  if (!stale && !isNarrowed() && rows.length)
    void writeValue(KEPT, { from, standard, at, rows } satisfies Kept).catch(console.warn)
}

/** The lots in the order of the table. */
const lotsInOrder: ReportLot[] = []

/** Samples are there long before the sheets. */
function showLots() {
  // With filters on results nothing can be shown yet, since bare lots have no results to pass
  // them. Rows that already have figures stay; bare ones are built again when the samples change.
  if (settled || !sampleList.fresh || hasFilters() || (rows.length && !isBare)) return
  isBare = true
  // No results are handed over, so each lot waits as 'pending', and the cells show '…' as long as
  // isBare holds.
  const bare = (sample: SvrSample) => ({ lot: reportLotOf(sample, undefined, report.by), status: 'pending' as const })
  rows = chosenSamples().map((sample) => ({ ...bare(sample), verdict: '…', state: '' }))
  rows.sort((one, other) => byNumber(one.lot, other.lot))
  redraw()
}
// The samples may be read before or after the summary is opened; showLots itself decides whether
// there is anything to do.
onChanged('samplesRead', showLots)

/**
 * Both ends of the period count. Days are compared as text, which works because year, month and
 * day stand in that order. A sample without the chosen date has '' there, which lies before any
 * start, so it drops out.
 */
const chosenSamples = () => {
  const { from, to, by, factory, source } = report
  return samples.filter((sample) => {
    const day = sample[by] || ''
    return (
      !sample.deletedAt &&
      day >= from &&
      day <= to &&
      (!factory || sameFactory(sample.factory, factory)) &&
      (!source || (sample.materialSource ?? '') === source)
    )
  })
}

/** From what the page knows. */
function compute() {
  // Called by a changed choice before the results are there: rows of the former choice go first,
  // or showLots would take kept ones for good and leave them standing.
  if (!settled) {
    rows = []
    showLots()
    return redraw()
  }
  isBare = false
  const { by, filters, standard } = report
  // Emptied in place, as the array is a constant. It is filled only from results that were read,
  // never from kept or bare rows, so the PDF cannot print those. From here on rows has the same
  // lots in the same order.
  lotsInOrder.length = 0
  lotsInOrder.push(...reportLots(chosenSamples(), by).filter((lot) => passesFilters(lot, filters)))
  rows = lotsInOrder.map((lot) => judgeLot(lot, standard))
  redraw()
}

/**
 * Whoever asks during a reading gets the same promise. It is cleared before those waiting for it
 * go on, and that is what lets the `load` chained in loadAnew start a new reading instead of
 * joining the old one.
 */
const load = () => (reading ??= readAll().finally(() => (reading = undefined)))
/**
 * The one further reading that is lined up: three clicks on "Tải lại" during a reading lead to one
 * more, not three. It also takes place when the first one fails.
 */
let next: Promise<void> | undefined
/** Whoever asks while the lists are being read may have seen somebody store since: they are read once more. */
const loadAnew = () =>
  reading
    ? (next ??= reading
        .catch(() => {})
        .then(load)
        .finally(() => (next = undefined)))
    : load()
/**
 * Reads everything, then judges and keeps it. The order matters: the period is brought up to date
 * first, `settled` is set before compute, which would otherwise put up bare lots only, and keep
 * comes last because it stores the rows that compute has made.
 */
async function readAll() {
  report.loading = true
  keepUp()
  redraw()
  // The standard in force before reading. If the chosen one still equals it afterwards, it follows
  // whatever the reading brought; one that the person picked differently stays.
  const usual = activeStandard()
  try {
    report.stale = !(await planLoaded({ again: true }))
    if (report.standard === usual) report.standard = activeStandard()
    report.loadedAt = thisMoment()
  } finally {
    settled = true
    report.loading = false
  }
  compute()
  keep()
}

/** "Hôm nay" is another day on a page that stays open over night. */
function keepUp() {
  // Only presets move with the calendar. Dates chosen by hand stay as they are.
  const { preset } = report
  if (preset !== 'custom') Object.assign(report, { from: presetStart(preset, today()), to: today() })
}

/**
 * 'custom' changes no dates: the person starts from those of the preset shown before.
 */
function setReportPreset(preset: ReportPreset | 'custom') {
  report.preset = preset
  keepUp()
  compute()
}
// Without a start the summary has never been opened, and there is nothing to move on.
onNewDay(() => report.from && setReportPreset(report.preset))

/**
 * The standard and period come first, because showKept compares the stored table with them. It is
 * not waited for: the reading starts at once, and whichever table is ready first is shown.
 */
async function openSummaryReportModal() {
  report.standard = activeStandard()
  setReportPreset('month')
  if (!settled) void showKept()
  await load()
}
/** As the person left it. */
export const reopenSummary = () => (report.from ? load() : openSummaryReportModal())

/**
 * The date fields hand in 'custom' together with the date. Under a preset the next keepUp would
 * overwrite the day just chosen.
 */
const set = (change: Partial<typeof report>) => {
  Object.assign(report, change)
  compute()
}

/**
 * Reads anew, then refuses figures that are incomplete. The choices are taken only after the
 * reading, so that the heading of the PDF fits a period or filter changed meanwhile.
 */
async function print() {
  await loadAnew() // what is shown may be this device's older table, or the morning's
  if (report.stale) throw new Error('Chưa đọc được đủ số liệu từ máy chủ. Kiểm tra mạng rồi thử lại.')
  if (!lotsInOrder.length) return showToast('Không có lô nào để in.', 'warning')
  const { from, to, by, factory, source, standard, filters } = report
  await exportReportPDF({
    data: lotsInOrder,
    dateFrom: from,
    dateTo: to,
    dateLabel: dateLabels[by],
    factoryLabel: factory ? factoryFullName(factory) : 'TẤT CẢ NHÀ MÁY',
    filterText: filterTexts(source && sourceName(source), filters).join(' · '),
    standard,
    wide: true,
  })
}

// ---- the results behind a figure

function showReportDetail(at: number, key: JudgedIndicator) {
  // Looked up in rows, not in lotsInOrder, which is still empty while a kept table is shown. Bare
  // lots have no results to open.
  const lot = rows[at]?.lot
  if (!lot || isBare) return
  const values = valuesOf(lot, key)
  // Three deviations, as the upper bound needs them: with a mean of 0.03 and a deviation of 0.01
  // the spread is 0.03 and the bound 0.06. Dividing by 3 gives Sd back. Where there is no
  // deviation it counts as 0, and the bound equals the mean.
  const spread = 3 * (deviation(values) ?? 0)
  const show = (value: number | null) => showNumber(value, resultDecimals[key])
  // Min and Max of no values would be infinite, but the dialog shows this foot only when there are
  // values.
  const foot = [
    ['TB', mean(values)],
    ['Min', Math.min(...values)],
    ['Max', Math.max(...values)],
    ...(key === 'CB' || key === 'TRO'
      ? [
          ['Sd', spread / 3],
          ['X̄+3Sd', (mean(values) ?? 0) + spread],
        ]
      : []),
  ] as [string, number][]
  openDialog({
    title: `${judgedLabels[key]} — Lô ${lot.lot}`,
    leaveOutside: true,
    // The values were taken when the dialog opened, so a reading that ends meanwhile does not
    // change them.
    body: () =>
      values.length
        ? html`<table class="table k-table">
            <thead>
              <tr>
                <th>Mẫu</th>
                <th class="k-num">Kết quả</th>
              </tr>
            </thead>
            <tbody>
              ${values.map(
                (value, sample) =>
                  html`<tr>
                    <td>${sample + 1}</td>
                    <td class="k-num">${show(value)}</td>
                  </tr>`,
              )}
            </tbody>
            <tfoot>
              ${foot.map(
                ([label, value]) =>
                  html`<tr class="table-light">
                    <td>${label}</td>
                    <td class="k-num">${label === 'X̄+3Sd' ? html`<b>${show(value)}</b>` : show(value)}</td>
                  </tr>`,
              )}
            </tfoot>
          </table>`
        : html`<p class="mb-0">Không có dữ liệu</p>`,
  })
}

// ---- the screen

const presets: [ReportPreset | 'custom', string, string][] = [
  ['today', 'rpToday', 'Hôm nay'],
  ['week', 'rpWeek', 'Tuần này'],
  ['month', 'rpMonth', 'Tháng này'],
  ['year', 'rpYear', 'Năm nay'],
  ['custom', 'rpCustom', 'Tùy chọn'],
]

function controls() {
  const { by, preset, from, to, factory, source, standard } = report
  const select = (id: string, label: string, options: unknown, change: (value: string) => void) =>
    selectField(id, label, options, change)
  const sources = materialSources.map(({ id, name, suffix }) => ({
    value: id,
    label: suffix ? `${name} (${suffix})` : name,
  }))
  return html`<div class="k-bar">
      <div class="btn-group" role="group" aria-label="Khoảng thời gian">
        ${presets.map(
          ([key, id, label]) =>
            html`<button
              type="button"
              id=${id}
              class=${key === preset ? 'btn btn-outline-secondary active' : 'btn btn-outline-secondary'}
              aria-pressed=${key === preset}
              @click=${() => setReportPreset(key)}
            >
              ${label}
            </button>`,
        )}
      </div>
      ${dateField({ id: 'reportDateFrom', label: 'Từ ngày', value: from, change: (value) => value && set({ from: value, preset: 'custom' }) })}
      ${dateField({ id: 'reportDateTo', label: 'Đến ngày', value: to, change: (value) => value && set({ to: value, preset: 'custom' }) })}
      <span class="k-push d-flex gap-2">
        ${button('🔄 Tải lại', loadAnew, { title: 'Đọc lại số liệu' })}
        ${busyButton('🖨 Xuất PDF', print, { busy: 'Đang lập…' })}
      </span>
    </div>
    <div class="k-bar mt-2">
      ${select(
        'reportDateType',
        'Tính theo',
        choices(
          [
            { value: 'sampleDate', label: 'Ngày sản xuất' },
            { value: 'prepDate', label: 'Ngày soạn mẫu' },
          ],
          by,
        ),
        (value) => set({ by: value as DateKind }),
      )}
      ${select('reportFactory', 'Nhà máy', choices(factoryChoices(), factory, 'Tất cả nhà máy'), (value) => set({ factory: value }))}
      ${select('reportMaterialSource', 'Nguồn nguyên liệu', choices(sources, source, 'Tất cả nguồn'), (value) => set({ source: value }))}
      ${select(
        'reportStandard',
        'Tiêu chuẩn',
        choices(
          Object.entries(standardLabels).map(([value, label]) => ({ value, label })),
          standard,
        ),
        (value) => set({ standard: value as Standard }),
      )}
    </div>
    ${filterFields()}`
}

function filterFields() {
  const { filters } = report
  // Counts indicators, not limits: one with both 'từ' and 'đến' is one. The number stays visible
  // when the fields are folded away.
  const count = filteredIndicators.filter(({ key }) => filters[key]).length
  const field = (key: JudgedIndicator, id: string, label: string, end: 'min' | 'max') =>
    numberField({
      id: `rpt${id}${end === 'min' ? 'Min' : 'Max'}`,
      label: `${label} ${end === 'min' ? 'từ' : 'đến'}`,
      placeholder: end === 'min' ? 'từ' : 'đến',
      value: filters[key]?.[end] ?? '',
      // The other end is kept. The check is for a number rather than for a truthy value, so a
      // limit of 0 counts. With neither end left the key is removed, as hasFilters relies on that.
      change(value) {
        const limits = { ...filters[key], [end]: value }
        if (typeof limits.min === 'number' || typeof limits.max === 'number') filters[key] = limits
        else delete filters[key]
        compute()
      },
    })
  return html`<details class="mt-2">
    <summary>Lọc theo kết quả ${count ? html`<span class="k-st info">${count} chỉ tiêu</span>` : nothing}</summary>
    <div class="row g-2 mt-1">
      ${filteredIndicators.map(
        ({ key, id, label }) =>
          html`<div class="col-6 col-md-3 col-xl">
            <span class="form-label d-block">${label}</span>
            <div class="d-flex gap-1">${field(key, id, label, 'min')} ${field(key, id, label, 'max')}</div>
          </div>`,
      )}
    </div>
  </details>`
}

/**
 * What is not A, B or RH counts as waiting, so the tiles add up to the total: of 10 lots with 6 A,
 * 1 B and 1 RH they show '6 + 1 (B)', 1 and 2. Bare lots have no verdicts yet, hence '…' instead
 * of zeros.
 */
function counters() {
  const count = (status: string) => rows.filter((row) => row.status === status).length
  const [passed, warned, failed] = [count('A'), count('B'), count('RH')]
  const { from, to, standard, loadedAt, loading } = report
  return html`${tiles([
      { label: 'Tổng số lô', value: rows.length },
      { label: 'Đạt hạng', value: isBare ? '…' : warned ? `${passed} + ${warned} (B)` : passed },
      { label: 'Rớt hạng', value: isBare ? '…' : failed },
      { label: 'Chờ KN', value: isBare ? '…' : rows.length - passed - warned - failed },
    ])}
    <p class="text-secondary mb-0">
      ${showDay(from)} → ${showDay(to)} · ${shortLabels[standard ?? activeStandard()]}
      ${loadedAt ? html` · Tải lúc: ${showDayTime(loadedAt)}` : nothing} ${loading ? ' · Đang đọc số mới…' : nothing}
    </p>`
}

/**
 * By the status of a judged lot; the text beside it is the verdict.
 */
const looks = { A: 'text-success', B: 'text-warning-emphasis', RH: 'text-danger', pending: 'text-secondary' }
/**
 * Puts a break before each piece but the first.
 */
const split = (...lines: string[]) => lines.map((line, at) => (at ? html`<br />${line}` : line))

/**
 * `at` must be the place in rows, since a click on a figure hands it to showReportDetail. The
 * grade's limits are taken for the chosen standard, so changing it changes what is marked as bad.
 */
function line({ lot, status, verdict, state }: JudgedLot, at: number) {
  return html`<tr>
    <td>${showDay(lot.testDate).slice(0, 5)}</td>
    <td class="k-name k-called"><b>${lot.lot}</b></td>
    <td data-label="Lô NM">${lot.nm}</td>
    <td>${lot.grade}</td>
    ${reportFigures(lot, getActiveSpecs(lot.grade, report.standard), true).map(
      ({ text, bad, column }) =>
        html`<td
          class="k-num ${bad ? 'text-danger fw-bold' : column.judged ? 'fw-bold' : ''} ${column.judged && text !== '-' ? '' : 'k-off'}"
          data-label="${judgedLabels[column.of]} ${figureTitles[column.figure]}"
          role="button"
          title="Xem từng kết quả"
          @click=${() => showReportDetail(at, column.of)}
        >
          ${isBare ? '…' : text}
        </td>`,
    )}
    <td class="k-end k-lead px-1">
      <b class=${looks[status]}>${verdict}</b
      >${state === 'Đủ KQ' ? nothing : html`<br /><small class="text-wrap">${state}</small>`}
    </td>
  </tr>`
}

/** More of them only make the page slow: the PDF has all. */
const BATCH_SIZE = 250

function table(shown: readonly JudgedLot[]) {
  // Wide, as in `line`: head and cells take their columns from the same choice, and would not line
  // up if only one of them changed.
  const groups = figureGroups(true)
  return html`<div class="card k-scroll" style="max-height:75vh">
    <table class="table table-hover k-table k-tight k-stack k-led k-named" id="summaryReportTable">
      <thead class="k-heads text-center">
        <tr>
          <th rowspan="3" title="Cột này hiện đúng loại ngày đang dùng để lọc ở trên">
            ${split(...dateLabels[report.by].split(' '))}
          </th>
          <th colspan="2" rowspan="2">SỐ LÔ</th>
          <th rowspan="3">${split('HẠNG', 'DỰ KIẾN')}</th>
          ${groups.map(({ title, columns }) => html`<th colspan=${columns.length}>${title}</th>`)}
          <th rowspan="3" class="k-end px-1">${split('ĐẠT', 'HẠNG')}</th>
        </tr>
        <tr>
          ${groups.map(({ unit, columns }) => html`<th colspan=${columns.length}>${unit}</th>`)}
        </tr>
        <tr>
          <th class="k-name">P.KN</th>
          <th>NM</th>
          ${groups.flatMap(({ columns }) =>
            columns.map(
              ({ figure }) =>
                html`<th title=${figure === 'range' ? 'R = Xmax - Xmin (độ rộng kết quả trong lô)' : nothing}>
                  ${figureTitles[figure]}
                </th>`,
            ),
          )}
        </tr>
      </thead>
      <tbody>
        ${capped(shown, BATCH_SIZE, 31, line, (rest) => `… và ${rest} lô nữa: xuất PDF để xem đủ, hoặc chọn khoảng ngắn hơn`)}
      </tbody>
    </table>
  </div>`
}

/**
 * A failed reading puts its notice above the table and does not replace it, so the device's
 * figures stay usable. The empty message waits until loading has ended; before that the skeleton
 * stands there.
 */
export const summaryReport = () =>
  html`<section class="card card-body">${controls()}</section>
    ${
      report.stale
        ? failure('Chưa đọc được đủ số liệu từ máy chủ.', 'Bảng dưới đây là bản trên máy.', () => void load())
        : nothing
    }
    ${
      rows.length
        ? html`${counters()} ${table(rows)}`
        : html`<div class="card">
            ${report.loading ? skeleton('Đang tải dữ liệu...') : empty('Không có dữ liệu trong khoảng thời gian này')}
          </div>`
    }`

publish({ openSummaryReportModal, setReportPreset, showReportDetail, exportReportPDF })
