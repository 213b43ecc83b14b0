// The lots of one factory and month with their figures and verdicts, for whoever puts a shipment together.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { reasonOf } from '#utils/reason'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { capped } from '#components/tables/unroll'
import { isCentrifuge, sameFactory } from '#records/factories'
import { SAMPLE_GRADE_OPTIONS } from '#chatluong/terms/core/constants'
import { emptyLot, resultsOf, type SvrLot } from '#chatluong/verdicts/core/evaluate'
import { svrIndicators } from '#chatluong/terms/core/indicators'
import { type LotKey, lotKey } from '#chatluong/terms/core/lot-identity'
import {
  asSpreadsheet,
  rankingBlocks,
  figuresIn,
  type RankedLot,
  rankingColumns,
  rankingFigures,
  showFigure,
} from '#chatluong/statistics/core/ranking'
import { judgedLabels } from '#chatluong/verdicts/core/standards-rules'
import { figureTitles } from '#chatluong/reports/core/summary-report'
import { loadLibrary } from '#chatluong/frame/libraries'
import { factoryFullName, factoryChoices } from '#chatluong/frame/organisation'
import { judgeLot, reportLots } from '#chatluong/reports/report-lots'
import { samples } from '#chatluong/samples/samples'
import { planLoaded } from '#chatluong/sampling/sampling-loaded'
import { statusOf } from '#chatluong/shipping/core/order-status'
import { orders, orderStatuses } from '#chatluong/shipping/shipping-store'
import { testedLots } from '#chatluong/verdicts/tested-lots'
import { monthRange, showDay, thisMonth } from '#utils/dates'
import { BaoCaoExcel } from '#utils/papers/excel-report'
import { publish } from '#utils/modules'

/**
 * Heads both the screen and the workbook.
 */
const TITLE = 'CHẤT LƯỢNG LÔ ĐỂ XUẤT HÀNG'

/**
 * What the screen, the copy and the workbook share. The rows belong to the month and factory
 * beside them, so these two change through `ask`, which empties the rows. The grade merely filters
 * rows that are already read.
 */
const ranking = {
  rows: [] as RankedLot[],
  /** Ticked lots by their number. */
  sel: {} as Record<string, boolean>,
  month: '',
  factory: '',
  grade: '',
}
/**
 * Tells two kinds of empty table apart: `new` has not been read, while `shown` was read and may
 * have no lots.
 */
let state: 'new' | 'loading' | 'shown' = 'new'
let problem = ''

/**
 * An empty grade lets every row through. Screen, copy and workbook take their lots from here, so
 * the three agree on what the grade hides.
 */
const shownLots = () => ranking.rows.filter(({ grade }) => !ranking.grade || grade === ranking.grade)

/** With which instruction each lot left, or is going to leave. */
function shipments() {
  // Filled from the orders as they are in memory, so the orders must be loaded first; `readRows`
  // sees to that.
  const found = new Map<LotKey, string>()
  for (const order of orders.rows) {
    const status = statusOf(order)
    // For a delivered order this is false, and the filter in the next step drops it together with
    // empty fields.
    const waits = status !== 'delivered' && `${orderStatuses[status].label}, chưa giao`
    const text = [order.orderNo, showDay(order.orderDate), order.customer, waits].filter(Boolean).join(' · ')
    // A lot may be split over several orders: the text found so far comes first and the new one
    // follows after a semicolon. An order without chosen lots adds nothing.
    for (const key of order.selectedLots ?? []) found.set(key, [found.get(key), text].filter(Boolean).join('; '))
  }
  return found
}

/** Indicators with more results than the lot needs. */
const testedAgain = (all: SvrLot, judged: SvrLot) =>
  svrIndicators
    .map((key) => ({ key, more: resultsOf(all, key).length - resultsOf(judged, key).length }))
    .filter(({ more }) => more > 0)
    .map(({ key, more }) => `${judgedLabels[key]} +${more} mẫu`)
    .join(', ')

/**
 * Works on lists already in memory and does not wait for anything, so it must run after the loads
 * in `readRows`.
 */
function rank(): RankedLot[] {
  const { from, to } = monthRange(ranking.month)
  // Days are compared as text, which works for year-month-day. A sample without a date becomes an
  // empty text, sorts before the first day and is left out.
  const chosen = samples.filter(
    ({ deletedAt, sampleDate = '', factory }) =>
      !deletedAt && sampleDate >= from && sampleDate <= to && sameFactory(factory, ranking.factory),
  )
  // The same lots are read twice: here with every result, and below by `reportLots` as they are
  // judged. The figures in a row come from the first reading, its verdict from the second, and the
  // difference between the two fills the column of repeated tests.
  const every = testedLots(new Set(chosen.map(lotKey)), { every: true })
  const shipped = shipments()
  return reportLots(chosen).map((lot) => {
    const key = lot.key!
    // A lot without any tested entry still gets its row, with the figures of an empty lot.
    const all = every.get(key) ?? emptyLot(lot.lot)
    return {
      lot: lot.lot,
      nm: lot.nm,
      grade: lot.grade,
      ...rankingFigures(all),
      xepLoai: judgeLot(lot).verdict,
      xuat: shipped.get(key) ?? '',
      kiem: testedAgain(all, lot),
    }
  })
}

/** The rows as the server has them now. False when somebody chose another month meanwhile: its own press asks for it. */
async function readRows() {
  // Copied before the wait, because `ask` may change the shared object while the server answers.
  const { month, factory } = ranking
  const read = await Promise.all([planLoaded({ again: true }), orders.load()])
  // Stands before the test for failed reads, so that a false answer for a month already left does
  // not raise an error over the new choice.
  if (month !== ranking.month || factory !== ranking.factory) return false
  if (read.includes(false)) throw new Error('Chưa đọc được đủ số liệu từ máy chủ. Kiểm tra mạng rồi thử lại.')
  // Replaced only once both reads have succeeded; a failure leaves the earlier rows in place.
  ranking.rows = rank()
  return true
}

async function preview() {
  // Drawn at once with the old problem cleared, so the skeleton shows while the rows are read.
  state = 'loading'
  problem = ''
  redraw()
  try {
    // No redraw is needed here: `ask` has already reset the state and drawn the screen for the
    // other choice, and setting `shown` now would call its unread table empty.
    if (!(await readRows())) return
    // Ticks go only after a successful read, since they refer to lots of the table before it.
    ranking.sel = {}
    state = 'shown'
  } catch (error) {
    // Back to `new`, or the skeleton would stay; the reason appears above the table with a way to
    // try again.
    problem = reasonOf(error)
    state = 'new'
  }
  redraw()
}

// ---- out of the page

async function copyTicked() {
  // Ticks are looked up among the lots on show. One that was ticked and then hidden by the grade
  // is not copied, though its tick is kept.
  const ticked = shownLots().filter(({ lot }) => ranking.sel[lot])
  if (!ticked.length) return showToast('Tick chọn ít nhất 1 lô trước khi Copy', 'warning')
  const { html: table, text } = asSpreadsheet(ticked)
  try {
    // Where the browser has no ClipboardItem, plain text is copied and the table's formatting is
    // lost.
    if (typeof ClipboardItem === 'undefined') await navigator.clipboard.writeText(text)
    else {
      // Both forms go into one clipboard item, and the program that pastes picks the one it
      // understands.
      const forms = { 'text/html': table, 'text/plain': text }
      const blobs = Object.entries(forms).map(([type, content]) => [type, new Blob([content], { type })])
      await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(blobs) as Record<string, Blob>)])
    }
    showToast(`Đã copy ${ticked.length} lô — sang Excel bấm Ctrl+V`, 'success')
  } catch (error) {
    // The browser can refuse the clipboard, for instance without permission. The full error goes
    // to the console and its message to the user.
    console.error(error)
    showToast(`Không copy được: ${(error as Error).message}`, 'error')
  }
}

async function exportRanking() {
  // Asks for a preview first: without rows there is nothing to compare the workbook with.
  if (!shownLots().length) return showToast('Bấm Xem trước, hoặc kỳ này không có lô', 'warning')
  if (!(await readRows())) return // the preview may be the morning's
  // The table on screen takes over the rows just read, so it matches the workbook. Ticks survive,
  // as this path does not clear them.
  redraw()
  // Taken after the read, and regardless of ticks: the workbook holds every lot that the grade
  // lets through.
  const rows = shownLots()
  await loadLibrary('excel')
  const { factory, month, grade } = ranking
  // The month is text, so 2026-07 splits into 2026 and 07 and keeps its zero.
  const [year, number] = month.split('-')
  const code = { kieu: 'ma' } as const
  // Columns and row values are matched by position. The figures stand between the grade and the
  // verdict in both lists, so `figuresIn` must follow the order of `rankingColumns`; a new column
  // needs its value at the same place.
  await BaoCaoExcel.xuat({
    tenTep: `ChatLuongLoXuatHang_${factory}_${month}.xlsx`,
    sheet: 'Lo xuat hang',
    huong: 'ngang',
    tieuDe: TITLE,
    phuDe: `Nhà máy ${factoryFullName(factory).replace(/^Nhà máy /, '')} · Tháng ${number}/${year}${grade && ` · Hạng ${grade}`} (theo ngày sản xuất)`,
    cot: [
      { ten: 'STT', rong: 5, kieu: 'stt' },
      { ten: 'Lô P.KN', rong: 9, ...code },
      { ten: 'Lô NM', rong: 9, ...code },
      { ten: 'Hạng dự kiến', rong: 10, ...code },
      ...rankingColumns.map((column) => ({ ...column, rong: 7, ...code })),
      { ten: 'Xếp loại', rong: 12, ...code },
      { ten: 'Đã xuất (CTGH)', rong: 26, kieu: 'chu', xuong: true },
      { ten: 'Kiểm lại', rong: 22, kieu: 'chu', xuong: true },
    ],
    dong: rows.map((row, at) => [
      at + 1,
      row.lot,
      row.nm,
      row.grade,
      ...figuresIn(row).map(showFigure),
      row.xepLoai,
      row.xuat || 'Chưa xuất',
      row.kiem,
    ]),
    ky: ['NGƯỜI DUYỆT', 'NGƯỜI LẬP BIỂU'],
  })
}

// ---- the screen

/** Another month or factory: the rows are not theirs. */
function ask(change: Partial<typeof ranking>) {
  // Changes the object in place, because the published `_xhState` refers to the same one. The
  // empty rows and ticks come last and win over anything in `change`. The grade is kept unless
  // `change` names it.
  Object.assign(ranking, change, { rows: [], sel: {} })
  state = 'new'
  problem = ''
  redraw()
}

function tickAll({ target }: Event) {
  // Touches the lots on show alone; ticks of lots hidden by the grade stay as they were.
  for (const { lot } of shownLots()) ranking.sel[lot] = (target as HTMLInputElement).checked
  redraw()
}

/**
 * Figures are paired with `rankingColumns` by position to find their name and group. Only a mean
 * that has a value is set in full strength; the other figures, and a mean of "-", are toned down.
 * An empty shipment text reads as not shipped, as in the workbook.
 */
const line = (row: RankedLot) =>
  html`<tr class=${ranking.sel[row.lot] ? 'table-active' : ''}>
    <td class="k-tickbox">
      <input
        type="checkbox"
        class="form-check-input"
        aria-label="Chọn lô ${row.lot}"
        .checked=${!!ranking.sel[row.lot]}
        @change=${() => {
          ranking.sel[row.lot] = !ranking.sel[row.lot]
          redraw()
        }}
      />
    </td>
    <td class="k-name k-called"><b>${row.lot}</b></td>
    <td data-label="Lô NM">${row.nm}</td>
    <td class="text-nowrap">${row.grade}</td>
    ${figuresIn(row).map((figure, at) => {
      const { ten, nhom } = rankingColumns[at]!
      const mean = ten === figureTitles.mean && figure !== '-'
      return html`<td class=${mean ? 'k-num' : 'k-num k-off'} data-label=${nhom}>${showFigure(figure)}</td>`
    })}
    <td class=${row.xepLoai === 'Rớt hạng' ? 'text-danger fw-bold k-end k-lead' : 'fw-bold k-end k-lead'}>
      ${row.xepLoai}
    </td>
    <td class="k-wrap">${row.xuat || html`<span class="text-secondary">Chưa xuất</span>`}</td>
    <td class="k-wrap">${row.kiem}</td>
  </tr>`

/**
 * The heading has two rows: a block spans as many columns as it has figures, and their names stand
 * below it, so the order of `rankingBlocks` must match the cells of `line`. The box at the top is
 * ticked when every row passed in is ticked, and follows when one is cleared.
 */
const table = (rows: readonly RankedLot[]) =>
  html`<div class="card k-scroll" style="max-height:75vh">
    <table class="table table-hover k-table k-tight k-stack k-led k-named" id="xhTable">
      <thead class="k-heads text-center">
        <tr>
          <th rowspan="2">
            <input
              type="checkbox"
              class="form-check-input"
              aria-label="Chọn tất cả"
              .checked=${rows.every(({ lot }) => ranking.sel[lot])}
              @change=${tickAll}
            />
          </th>
          <th rowspan="2" class="k-name">Lô P.KN</th>
          <th rowspan="2">Lô NM</th>
          <th rowspan="2">Hạng<br />dự kiến</th>
          ${rankingBlocks.map(({ title, figures }) => html`<th colspan=${figures.length}>${title}</th>`)}
          <th rowspan="2" class="k-end">Xếp loại</th>
          <th rowspan="2">Đã xuất (CTGH)</th>
          <th rowspan="2">Kiểm lại</th>
        </tr>
        <tr>
          ${rankingBlocks.flatMap(({ figures }) => figures.map((figure) => html`<th>${figureTitles[figure]}</th>`))}
        </tr>
      </thead>
      <tbody>
        ${capped(rows, 600, 29, line, 'lô')}
      </tbody>
    </table>
  </div>`

export function rankingView() {
  const rows = shownLots()
  // Counts within the shown rows, so the number on the copy button equals the lots that it copies.
  const ticked = rows.filter(({ lot }) => ranking.sel[lot]).length
  const { month, factory, grade } = ranking
  // Choosing a factory or month empties the table and waits for a press on the preview, whereas a
  // grade filters what is there without a read. While loading, the skeleton comes before any rows;
  // an empty table then explains itself by `state`.
  return html`<section class="card card-body">
      <h2 class="h6">${TITLE}</h2>
      <div class="k-bar">
        ${selectField('xhFactory', 'Nhà máy', choices(factoryChoices(), factory), (value) => ask({ factory: value }))}
        <div>
          <label class="form-label" for="xhMonth">Tháng sản xuất</label>
          ${dateField({ id: 'xhMonth', month: true, value: month, change: (value) => value && ask({ month: value }) })}
        </div>
        ${selectField(
          'xhGrade',
          'Hạng',
          choices(SAMPLE_GRADE_OPTIONS, grade, 'Tất cả hạng'),
          (value) => (ranking.grade = value),
        )}
        ${busyButton('👁 Xem trước', preview, { id: 'xhPreview', busy: 'Đang tính…' })}
        <span class="k-push d-flex gap-2">
          ${button(html`📋 Copy${ticked ? ` ${ticked} lô` : nothing}`, copyTicked, { id: 'xhCopy' })}
          ${busyButton('📥 Xuất Excel', exportRanking, { look: 'btn btn-outline-secondary', busy: 'Đang lập…' })}
        </span>
      </div>
    </section>
    ${problem ? failure('Không lập được bảng.', problem, () => void preview()) : nothing}
    ${
      state === 'loading'
        ? html`<div class="card">${skeleton('Đang tải dữ liệu...')}</div>`
        : rows.length
          ? table(rows)
          : html`<div class="card">
              ${
                state === 'shown'
                  ? empty('Không có lô nào của nhà máy trong tháng này', 'Chọn tháng, nhà máy hoặc hạng khác.')
                  : empty('Chưa có bảng', 'Chọn nhà máy và tháng, rồi bấm Xem trước.', '🚚')
              }
            </div>`
    }`
}

export function openRanking() {
  // An earlier choice survives leaving the screen and coming back; the current month fills in only
  // when none was set.
  ranking.month ||= thisMonth()
  // Starts with the first factory on the list that is not a centrifuge one, or with none if there
  // is no such factory. Nothing is read until the preview is pressed.
  ranking.factory ||= factoryChoices().find(({ value }) => !isCentrifuge(value))?.value ?? ''
  redraw()
}

publish({ _xhState: ranking, _xhFiltered: shownLots, _xhCopySelected: copyTicked, _xhExportExcel: exportRanking })
