// The yield of each lot over any days, computed by the server when it is asked for; with a chart and an Excel report.
import { html, nothing } from 'lit-html'
import { chart, type ChartConfig } from '#components/pictures/chart'
import { dateRange, presets } from '#components/fields/date-range'
import { busyButton } from '#components/busy-button'
import { redraw } from '#components/screens'
import { readerOf } from '#components/tables/reading'
import { unroll } from '#components/tables/unroll'
import { showToast } from '#components/toast'
import { cycleStart, dates, doiName, showFigure, figureTile, figureTiles, toNameHT } from '#giamsatmu/page'
import { unitChoice } from '#giamsatmu/unit-choice'
import { POINT_DAYS, type PointDay } from '#records/yield-tables'
import type { YieldByLot } from '#sanluong/yield/yield-server'
import { showDay, today } from '#utils/dates'
import { BaoCaoExcel } from '#utils/papers/excel-report'
import { publish } from '#utils/modules'
import { round } from '#utils/numbers'
import { keepPresent } from '#utils/page/present'
import { isLong, slipsOf, yieldMeasure } from './core/period'
import { callYield, rowsOfDays } from './tables'

const more = unroll()

/**
 * One lot as the server answers it, derived from the answer's type so that a change there shows up
 * here when compiling.
 */
type Lot = YieldByLot['lots'][number]

const state = {
  loading: false,
  problem: '',
  /** The last answer, and the days that it is about. */
  answer: undefined as YieldByLot | undefined,
  from: '',
  to: '',
  /** Tapping panels and workers with latex on these days, by team and point. */
  points: [] as PointDay[],
}
/** A filter chooses among the lots that are there: nothing is computed anew. */
const units = unitChoice({ team: 'yDoi', point: 'yTo2' }, { first: 'Tất cả đội', day: () => dates.yFrom })

const read = readerOf(state)
/**
 * Asks for the lots and the daily rows at the same time. The lots are essential, so their failure
 * rejects the whole read; the daily rows only feed the yield tile and may be lacking.
 */
export const loadYield = () =>
  read(async () => {
    // Only an empty date is filled with today; a day that the user chose stays.
    dates.yFrom ||= today()
    dates.yTo ||= today()
    // Copied before waiting: both requests and the stored from and to use the same days, even if
    // the date fields change while the server is still computing.
    const { yFrom: from, yTo: to } = dates
    const [answer, points] = await Promise.all([
      callYield(from, to),
      rowsOfDays<PointDay>(POINT_DAYS, from, to).catch((error) => {
        // Without daily rows the page goes on with an empty list; yieldTile then counts no workers
        // and takes panels from the lots alone.
        console.warn('[bảng ngày]', error)
        return []
      }),
    ])
    // The days travel with the answer, because the tiles, the chart and the Excel report must name
    // the days computed, not those now in the fields.
    return { answer, from, to, points: points.map(({ data }) => data) }
  })

keepPresent(dates, 'yFrom', today)
// The read option asks the server only when there is an answer to replace, so a page that was
// never computed does not start a request here.
keepPresent(dates, 'yTo', today, { read: () => state.answer && loadYield() })

/** The first opening asks the server, later ones show what is there. */
export const open = () => (state.answer?.lots.length || state.loading ? redraw() : loadYield())
/**
 * Drops the answer but keeps its days and points. The next open finds no lots and asks the server
 * again, unless a read is already running.
 */
export const forgetLots = () => (state.answer = undefined)

/**
 * The days of the answer come first: choosing a longer range before pressing the button must not
 * turn the figures on screen from kg per panel into kg per hectare. The date fields count only
 * while no days are stored.
 */
export const isLongPeriod = () => isLong(state.from || dates.yFrom, state.to || dates.yTo)
/** What lots are compared by: over a few days kg of a panel, over more kg of a hectare. */
export const comparedYield = (lot: Lot) =>
  isLongPeriod() ? lot.nangsuat : lot.soPhanCao ? lot.qk / lot.soPhanCao : lot.n ? lot.qk / lot.n : 0
/**
 * Must branch on the same test as comparedYield, or the chart would name one measure and draw the
 * other.
 */
export const comparedYieldName = () => (isLongPeriod() ? 'năng suất (kg/ha)' : 'bình quân 1 phần cạo (kg)')

/**
 * A null, undefined or NaN figure counts as 0, so one incomplete row does not spoil the sum.
 */
const total = <Row>(rows: readonly Row[], of: (row: Row) => number) =>
  rows.reduce((sum, row) => sum + (of(row) || 0), 0)

/**
 * An empty choice lets every lot through. The filter makes a new array, so sorting by dry rubber
 * leaves the order inside state.answer alone, which the Excel report uses.
 */
const shownLots = () =>
  (state.answer?.lots ?? [])
    .filter(
      ({ idphongban, idbophan }) =>
        (!units.team || idphongban === units.team) && (!units.point || idbophan === units.point),
    )
    .sort((a, b) => b.qk - a.qk)

/**
 * Panels are counted from the lots that pass the filters on screen, workers from the days matching
 * team and point. The two agree when the caller passes the current choice, as renderYield does.
 */
export function yieldTile(qk: number, dienTich: number, slips: Record<string, { n: number }>, team = '', point = '') {
  const days = state.points.filter(({ doiId, toId }) => (!team || doiId === team) && (!point || toId === point))
  // Falls back to the daily rows when the lots carry no panels: lots with 0 and 0 and days with 40
  // and 38 give 78.
  const panels = total(shownLots(), ({ soPhanCao }) => soPhanCao) || total(days, ({ soPhanCao }) => soPhanCao)
  const { value, label, note } = yieldMeasure(
    {
      qk,
      dienTich,
      slips: slipsOf(slips, team, point),
      panels,
      workers: total(days, ({ soCN }) => soCN),
      from: state.from,
      to: state.to,
    },
    showFigure,
  )
  // Only undefined becomes a dash; a yield of 0 is still shown as a figure.
  return figureTile(value === undefined ? '—' : showFigure(value, 1), label, '', note)
}

/** Each bar says its figure. */
const figures = {
  id: 'figures',
  // The chart library calls this once the bars are drawn, so the text lies on top of them.
  afterDatasetsDraw(drawn: any) {
    const { ctx, data } = drawn
    // Paired with restore below, so that the font, alignment and colour do not leak into whatever
    // is drawn next on the same canvas.
    ctx.save()
    ctx.font = `bold 13px ${getComputedStyle(document.body).fontFamily}`
    ctx.textAlign = 'center'
    ctx.fillStyle = '#17221b'
    // Bar elements and data values share their index, which is how each bar finds its own figure.
    for (const [at, bar] of drawn.getDatasetMeta(0).data.entries()) {
      const value = data.datasets[0].data[at]
      // A bar of 0 gets no text. Canvas y grows downwards, so subtracting 5 puts the figure just
      // above the top of the bar.
      if (value) ctx.fillText(showFigure(value), bar.x, bar.y - 5)
    }
    ctx.restore()
  },
}

/**
 * Draws the lots as given, without sorting or cutting. The caller must pass the best fifteen in
 * order, since the title promises a top 15.
 */
export function drawYChart(lots: readonly Lot[]) {
  // The padding at the top and the 8% of grace on the axis leave room for the figure over the
  // highest bar.
  const config = {
    type: 'bar',
    data: {
      labels: lots.map(({ ten_lo, code }) => ten_lo || code),
      datasets: [{ label: comparedYieldName(), data: lots.map((lot) => round(comparedYield(lot), 1)) }],
    },
    options: {
      layout: { padding: { top: 8 } },
      scales: { y: { beginAtZero: true, grace: '8%' } },
      plugins: { legend: { display: false }, title: { display: true, text: `Top 15 lô theo ${comparedYieldName()}` } },
    },
    plugins: [figures],
  } as ChartConfig
  return chart(config, { label: `15 lô cao nhất theo ${comparedYieldName()}`, id: 'yChart' })
}

/** Is there something to export? */
export function hasSomethingToExport() {
  // Not a silent test: when there are no lots it also tells the user so in a toast.
  if (state.answer?.lots.length) return true
  showToast('Chưa có số liệu để xuất. Chọn khoảng ngày rồi bấm "Tính".', 'info')
  return false
}

/** All lots of the answer, whatever is filtered. */
export async function exportYield() {
  if (!hasSomethingToExport()) return
  const { lots } = state.answer!
  const { from, to } = state
  // A divisor of 0 gives null instead of Infinity. Otherwise one decimal: 1,250 kg over 48 panels
  // is 26.04 and becomes 26.
  const each = (qk: number, by: number) => (by ? round(qk / by, 1) : null)
  // Rounds each lot before adding, so the total equals the column as printed: three lots of 10.4
  // kg print as 10 each and total 30, not 31.
  const kg = total(lots, ({ qk }) => Math.round(qk))
  // Here the sum is rounded once at the end: three areas of 1.04 ha print as 1 each but total 3.1.
  // The kg per hectare of the total row is divided by this rounded figure.
  const hectares = round(
    total(lots, ({ dienTich }) => dienTich),
    1,
  )
  const panels = total(lots, ({ soPhanCao }) => soPhanCao)
  const slips = total(lots, ({ n }) => n)
  // Columns, the cells of each row and the values of the total row are matched by position, ten of
  // each; a new column has to be added in all three. The two averages in the total row divide the
  // totals, so large lots weigh more than in a mean of the column.
  await BaoCaoExcel.xuat({
    tenTep: `Sanluong_${from}_${to}.xlsx`,
    sheet: 'SanLuong',
    huong: 'ngang',
    tieuDe: 'SẢN LƯỢNG – NĂNG SUẤT THEO LÔ',
    phuDe: `Từ ngày ${showDay(from)} đến ngày ${showDay(to)} · ${lots.length} lô`,
    cot: [
      { ten: 'STT', rong: 5, kieu: 'stt' },
      { ten: 'Đội', rong: 14, kieu: 'chu' },
      { ten: 'Điểm tiếp nhận', rong: 22, kieu: 'chu' },
      { ten: 'Lô', rong: 11, kieu: 'ma' },
      { ten: 'Diện tích (ha)', rong: 10, kieu: 'so2' },
      { ten: 'Quy khô (kg)', rong: 11, kieu: 'so' },
      { ten: 'Số phần cạo', rong: 9, kieu: 'so' },
      { ten: 'kg / phần cạo', rong: 9, kieu: 'so2' },
      { ten: 'Năng suất (kg/ha)', rong: 11, kieu: 'so2' },
      { ten: 'Số phiếu', rong: 8, kieu: 'so' },
    ],
    dong: lots.map(({ idphongban, idbophan, ten_lo, code, dienTich, qk, soPhanCao, nangsuat, n }, at) => [
      at + 1,
      doiName[idphongban] || idphongban || '',
      toNameHT(idbophan),
      ten_lo || code,
      round(dienTich, 1),
      Math.round(qk),
      soPhanCao || 0,
      each(qk, soPhanCao),
      round(nangsuat, 1),
      n,
    ]),
    tong: {
      nhan: `TỔNG CỘNG (${lots.length} lô)`,
      gia: [null, null, null, null, hectares, kg, panels, each(kg, panels), each(kg, hectares), slips],
    },
    ghiChu: ['Năng suất = quy khô / diện tích lô; kg / phần cạo = quy khô / số phần cạo có mủ trong kỳ.'],
  })
}

const measure = () => (isLongPeriod() ? 'kg/ha' : 'kg/phần cạo')

/**
 * A lot without area or panels leaves the cell empty, and nothing removes the data-label attribute
 * as well, so no label stands without a figure.
 */
const line = (lot: Lot) =>
  html`<tr>
    <td>${doiName[lot.idphongban] || lot.idphongban}</td>
    <td>${toNameHT(lot.idbophan)}</td>
    <td data-label="Lô"><strong>${lot.ten_lo || lot.code}</strong></td>
    <td class="k-num" data-label=${lot.dienTich ? 'Diện tích (ha)' : nothing}>
      ${lot.dienTich ? showFigure(lot.dienTich, 1) : ''}
    </td>
    <td class="k-num" data-label="Quy khô (kg)">${showFigure(lot.qk)}</td>
    <td class="k-num" data-label=${lot.soPhanCao ? 'Phần cạo' : nothing}>
      ${lot.soPhanCao ? showFigure(lot.soPhanCao) : ''}
    </td>
    <td class="k-num" data-label=${measure()}>${showFigure(comparedYield(lot), 1)}</td>
  </tr>`

/**
 * One message across the table; the 7 must follow the number of headings in renderYield.
 */
const whole = (content: unknown) =>
  html`<tr>
    <td colspan="7">${content}</td>
  </tr>`

export function renderYield() {
  const lots = shownLots()
  // Handed over at every drawing, so this list follows the filters and is ordered by dry rubber.
  publish({ _yListHienTai: lots })
  const qk = total(lots, (lot) => lot.qk)
  const hectares = total(lots, ({ dienTich }) => dienTich)
  const { answer } = state
  // Sorted on a copy, because the table below keeps its order by dry rubber while the chart ranks
  // by the compared yield. For a few days, 300 kg from 4 panels is 75; with no panels but 3 slips
  // it is 100.
  const best = [...lots].sort((a, b) => comparedYield(b) - comparedYield(a)).slice(0, 15)
  // Tiles and chart depend on the answer alone, while the table body looks at loading, then the
  // problem, then the lots.
  return html`${
      answer
        ? html`${figureTiles([
            figureTile(showFigure(qk), 'Quy khô (kg)', '', `${showDay(state.from)} – ${showDay(state.to)}`),
            figureTile(showFigure(lots.length), 'Số lô có mủ', '', `${showFigure(hectares, 1)} ha`),
            yieldTile(qk, hectares, answer.fieldByTo, units.team, units.point),
            figureTile(
              showFigure(slipsOf(answer.fieldByTo, units.team, units.point)),
              'Phiếu cân',
              '',
              answer.choTsc ? `${showFigure(answer.choTsc)} kg QK của cả công ty chờ TSC` : '',
            ),
          ])}
          ${lots.length ? html`<div class="card card-body my-3">${drawYChart(best)}</div>` : ''}`
        : ''
    }
    <section class="card mt-3">
      <div class="k-scroll" style="max-height:36rem">
        <table class="table table-hover k-table k-stack">
          <thead>
            <tr>
              <th>Đội</th>
              <th>Điểm tiếp nhận</th>
              <th>Lô</th>
              <th class="k-num">Diện tích (ha)</th>
              <th class="k-num">Quy khô (kg)</th>
              <th class="k-num">Phần cạo</th>
              <th class="k-num">${measure()}</th>
            </tr>
          </thead>
          <tbody id="yRows">
            ${
              state.loading
                ? whole('Đang tải…')
                : state.problem
                  ? whole(
                      html`<span class="text-danger">Lỗi: ${state.problem}</span>
                        <button type="button" class="btn btn-link" data-again @click=${loadYield}>↻ Thử lại</button>`,
                    )
                  : lots.length
                    ? more(lots, 7, line, 'lô')
                    : whole('Không có lô nào có mủ trong khoảng ngày này.')
            }
          </tbody>
        </table>
      </div>
    </section>`
}

/**
 * A change of dates is only stored and redrawn; this handler does not compute. The figures stay
 * those of the earlier days until the button calls loadYield.
 */
export const view = () =>
  html`<div class="k-bar align-items-end mb-3">
      ${dateRange({
        kept: true,
        from: dates.yFrom,
        to: dates.yTo,
        fromId: 'yFrom',
        toId: 'yTo',
        max: today(),
        presets: [presets.yesterday, presets.week, presets.month],
        change({ from, to }) {
          Object.assign(dates, { yFrom: from, yTo: to })
          redraw()
        },
      })}
      ${busyButton('Tính', loadYield, { busy: 'Đang tính…' })} ${units.select('team')} ${units.select('point')}
      <span class="k-push"
        >${busyButton('📥 Xuất Excel', exportYield, { look: 'btn btn-outline-secondary', busy: 'Đang xuất…' })}</span
      >
    </div>
    ${renderYield()}
    <p class="form-text">Tính từ nghiệm thu của nhà máy và phiếu cân kể từ ngày ${showDay(cycleStart)}.</p>`
