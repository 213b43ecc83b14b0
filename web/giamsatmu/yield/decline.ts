// The check for workers whose latex has dropped: on request, kept for five minutes.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { redraw } from '#components/screens'
import { readerOf } from '#components/tables/reading'
import { capped } from '#components/tables/unroll'
import { standsForGroup, cnName, doiName, showFigure, hasLeftByNow, figureTile, figureTiles } from '#giamsatmu/page'
import { unitChoice } from '#giamsatmu/unit-choice'
import { WORKER_DAYS, type WorkerDay } from '#records/yield-tables'
import { showShortDay, today } from '#utils/dates'
import { judgeTrends, type Trend, trends, windowOf } from './core/decline'
import { rowsOfDays } from './tables'

interface Check {
  rows: Trend[]
  /** Daily rows read. */
  doc: number
  /**
   * First and last day of the rows read, both included: windowOf gives from, and den is the day of
   * the check itself.
   */
  from: string
  den: string
  /**
   * Milliseconds from Date.now(), taken after the read has ended; the five minutes run from there.
   */
  at: number
}
/**
 * Stands outside state and is written only after a whole read, so a failed read leaves the earlier
 * check in place.
 */
let kept: Check | undefined
const state = { loading: false, problem: '' }
const units = unitChoice({ team: 'sgDoi' }, { first: 'Tất cả đội' })
const read = readerOf(state)

/**
 * The button of the card calls this without force; the link under the result passes true to get
 * fresh figures at once.
 */
export async function ktSutGiam(force = false) {
  // Cleared here because the shortcut below never reaches read, and the card shows a problem
  // before a kept check. Otherwise the error of a failed forced read would go on hiding figures
  // that are still within their five minutes.
  state.problem = ''
  // 300,000 ms are five minutes: a check from 10:00:00 is only redrawn at 10:04:59 and read anew
  // from 10:05:00.
  if (!force && kept && Date.now() - kept.at < 300_000) return redraw()
  await read(async () => {
    const to = today()
    const { from } = windowOf(to)
    const found = await rowsOfDays<WorkerDay>(WORKER_DAYS, from, to)
    const rows = trends(
      found.map(({ data }) => data),
      to,
      standsForGroup,
    )
    kept = { rows, doc: found.length, from, den: to, at: Date.now() }
  })
}

/** Draws the kept result for the chosen team. */
export const sgRender = redraw

/**
 * Takes delta as a percentage. Only a negative one is red; a delta of 0 is green and gets no plus
 * sign.
 */
const line = ({ id, doiId, before, now, delta, daysBefore, daysNow }: Trend) =>
  html`<tr>
    <td>${doiName[doiId] || doiId}</td>
    <td>${id}</td>
    <td><strong>${cnName(id)}</strong> ${hasLeftByNow(id) ? html`<span class="k-st">đã nghỉ việc</span>` : nothing}</td>
    <td class="k-num" data-label="7 ngày trước">${showFigure(before, 1)}</td>
    <td class="k-num" data-label="7 ngày gần">${showFigure(now, 1)}</td>
    <td class="k-num fw-bold ${delta < 0 ? 'text-danger' : 'text-success'}">
      ${delta > 0 ? '+' : ''}${showFigure(delta, 1)}%
    </td>
    <td class="text-center" data-label="Ngày cạo">${daysBefore} → ${daysNow}</td>
  </tr>`

/**
 * An empty list draws nothing, not even its heading. The seven headings must keep the order of the
 * seven cells in line.
 */
const table = (title: string, colour: string, rows: Trend[]) =>
  rows.length
    ? html`<h3 class="h6 mt-3" style="color:${colour}">${title} (${rows.length})</h3>
        <div class="k-scroll" style="max-height:26rem">
          <table class="table table-hover k-table k-stack">
            <thead>
              <tr>
                <th>Đội</th>
                <th>Mã CN</th>
                <th>Công nhân</th>
                <th class="k-num">BQ 7 ngày trước<br />(kg/ngày)</th>
                <th class="k-num">BQ 7 ngày gần<br />(kg/ngày)</th>
                <th class="k-num">Thay đổi</th>
                <th class="text-center">Ngày cạo<br />trước → gần</th>
              </tr>
            </thead>
            <tbody>
              ${capped(rows, 60, 7, line, 'công nhân')}
            </tbody>
          </table>
        </div>`
    : nothing

function result({ rows, doc, from, den }: Check) {
  // The team is applied while drawing, so another choice needs no read. The number of rows read in
  // the first tile still covers all teams, as doc is not filtered.
  const mine = rows.filter(({ doiId }) => !units.team || doiId === units.team)
  // Declines and stops are lists with a table each, while rises is a mere number. The sentence
  // that nobody declines needs both lists empty: one stopped worker is enough to suppress it.
  const { declines, stops, rises } = judgeTrends(mine)
  return html`${figureTiles([
      figureTile(
        showFigure(mine.length),
        'Công nhân so sánh được',
        'var(--k-info)',
        `${showFigure(doc)} dòng qui trả · ${showShortDay(from)} → ${showShortDay(den)}`,
      ),
      figureTile(showFigure(declines.length), 'Sụt giảm ≥25%', 'var(--k-bad)', 'so bình quân kg/ngày cạo'),
      figureTile(showFigure(stops.length), 'Không có mủ 7 ngày gần', 'var(--k-warn)', 'kỳ trước vẫn có sản lượng'),
      figureTile(showFigure(rises), 'Tăng ≥10%', 'var(--k-ok)'),
    ])}
    ${table('Ngừng có sản lượng 7 ngày gần nhất', 'var(--k-warn)', stops)}
    ${table('Sụt giảm sản lượng', 'var(--k-bad)', declines)}
    ${
      declines.length || stops.length
        ? nothing
        : html`<p class="my-3">Không có công nhân nào sụt giảm ≥25% trong 7 ngày gần nhất.</p>`
    }
    <p class="form-text">
      Bình quân tính trên <strong>số ngày thực có mủ</strong> nên nghỉ phép, mưa hay nhịp cạo d3/d4 không bị tính nhầm
      là sụt giảm. Bỏ qua công nhân có dưới 2 ngày cạo ở kỳ trước hoặc nền dưới 5 kg/ngày (số quá nhỏ, so sánh không có
      ý nghĩa).
      <button type="button" class="btn btn-link p-0" @click=${() => void ktSutGiam(true)}>↻ Đọc lại số mới</button>
    </p>`
}

/**
 * Loading wins over a problem and a problem over the kept check, so figures never stand beside an
 * error. The team choice depends on kept alone and can therefore stay visible above one.
 */
export const decline = () =>
  html`<section class="card mt-3">
    <div class="card-header k-bar align-items-center">
      <h2 class="h5 m-0">📉 Công nhân sụt giảm sản lượng</h2>
      <span class="k-push"
        >${busyButton('🔍 Kiểm tra', () => ktSutGiam(), { look: 'btn btn-outline-secondary', busy: 'Đang đọc…' })}</span
      >
    </div>
    <div class="card-body">
      ${kept ? html`<div class="k-bar mb-3">${units.select('team')}</div>` : nothing}
      <div id="sgBox">
        ${
          state.loading
            ? html`<p class="m-0" role="status">⏳ Đang đọc bảng qui trả theo ngày (14 ngày)…</p>`
            : state.problem
              ? html`<div class="alert alert-danger m-0" role="alert">Lỗi đọc qui trả theo ngày: ${state.problem}</div>`
              : kept
                ? result(kept)
                : html`<p class="m-0 text-secondary">
                    So bình quân mỗi ngày cạo của từng công nhân: 7 ngày gần nhất với 7 ngày trước đó.
                  </p>`
        }
      </div>
    </div>
  </section>`
