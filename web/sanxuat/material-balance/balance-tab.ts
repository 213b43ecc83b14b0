// Raw material beside product: by source, by tank or compartment, for the days that are chosen.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { drawLater } from '#components/tables/behind'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { empty, failure, redraw, skeleton } from '#components/screens'
import type { PhonePlace } from '#components/tables/plain-table'
import { tiles } from '#components/tables/tiles'
import { type ScreenColumn, screenTable } from '#sanxuat/lytam/screen-table'
import { addDays, followCurrent, showDay, showDayTime, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { showNumber, sum } from '#utils/numbers'
import { reckonAnew, balanceSourceName, balance, renderCanDoi, type BalanceReport } from './balance'
import { balanceCharts, lossText, signedKg, verdictColours } from './balance-charts'
import { exportBalance, compartmentState, tankState } from './balance-export'
import { bySource, judgeLoss, type SourceTotal } from './core/by-source'
import { type CompartmentBalanceRow, compartmentTotals } from './core/compartment-rows'
import { balanceOf, isInWork, type MergedRow } from './core/tank-balance'

/**
 * Whole numbers only. The share on a source card passes through it too, so 33.4 % of the raw
 * material reads as 33 %.
 */
const kg = (value: number) => showNumber(value, 0)

// ---- days

export function choosePeriod(kind: string) {
  const now = today()
  // Both ends count, so "7d" goes back six days: from 2026-03-05 it starts at 2026-02-27. "month"
  // keeps the first seven characters of today's ISO day and puts "-01" behind them, which gives
  // 2026-03-01.
  const from = { today: now, '7d': addDays(now, -6), month: `${now.slice(0, 7)}-01` }[kind]
  // A kind that is not in the table yields undefined and leaves the chosen days as they are; the
  // report is still asked for below.
  if (from) Object.assign(balance, { from, to: now })
  return renderCanDoi()
}

/**
 * Takes one end of the range from a date field and loads the report for the result. The other end
 * keeps its value unless the two would stand in the wrong order.
 */
function choose(change: Partial<Pick<typeof balance, 'from' | 'to'>>) {
  Object.assign(balance, change)
  // ISO days compare as text. The first day wins whichever field was changed: with 2026-03-05 as
  // start, an end of 2026-03-02 becomes 2026-03-05. An empty end is left alone, because the loader
  // reads it as the first day.
  if (balance.to && balance.to < balance.from) balance.to = balance.from
  // Not awaited: the loader redraws by itself and turns a failed load into the state "failed".
  void renderCanDoi()
}

/**
 * A function and not a constant, so that each drawing reads the days that stand in the shared
 * balance at that moment.
 */
const bar = () =>
  html`<div class="k-bar">
    ${dateField({ id: 'canDoiDate', label: 'Từ ngày', value: balance.from, change: (from) => choose({ from }) })}
    ${dateField({ id: 'canDoiDateTo', label: 'Đến ngày', value: balance.to, change: (to) => choose({ to }) })}
    <div class="btn-group">
      ${[
        ['today', 'Hôm nay'],
        ['7d', '7 ngày'],
        ['month', 'Tháng này'],
      ].map(([kind, label]) => button(label, () => choosePeriod(kind!)))}
    </div>
    <span class="k-push d-flex flex-wrap gap-2">
      ${busyButton('🔄 Tính lại', reckonAnew, { look: 'btn btn-outline-secondary', busy: 'Đang tính…' })}
      ${busyButton('📥 Xuất Excel', exportBalance, { look: 'btn btn-outline-secondary', busy: 'Đang xuất…' })}
    </span>
  </div>`

// ---- losses

/** A loss of a quarter fills it. */
const levelBar = (hh: number, colour: string) =>
  html`<span
    class="d-none d-md-inline-block rounded overflow-hidden align-middle ms-1"
    style="width:42px;height:5px;background:var(--k-line)"
    ><span class="d-block h-100" style="width:${Math.min(100, 4 * Math.abs(hh))}%;background:${colour}"></span
  ></span>`

/** Text wants darker colours than bars do. */
const inks = { within: 'var(--k-ok)', loss: 'var(--k-bad)', gain: 'var(--k-ca3)' }

/**
 * The verdict picks both colours, one for the text and one for the bar. With a limit of 5, a loss
 * of 5.1 is "loss", -5.1 is "gain" and 5 is still "within". The sign is kept in the text, while
 * the bar shows the size only.
 */
function loss(hh: number, limit: number) {
  const colour = verdictColours[judgeLoss(hh, limit)]
  return html`<span class="text-nowrap" style="color:${inks[judgeLoss(hh, limit)]}">${lossText(hh)}</span
    >${levelBar(hh, colour)}`
}

// ---- by source

/** In the order of the cards. */
const colours = ['--k-c1', '--k-c2', '--k-c3', '--k-c4', '--k-c5', '--k-c6']

/**
 * One card for a source. NL and TP cover all its tanks, but difference and loss only those that
 * are through, so without such a tank a word about the work stands in their place. A seventh
 * source starts again with the first colour.
 */
function sourceCard(
  { id, nl, tp, ho, hoDone, xe, nlPend, diff, hh }: SourceTotal,
  at: number,
  total: number,
  limit: number,
) {
  // The guard keeps a period without any raw material, where no tank has a DRC yet, from dividing
  // by zero. 250 kg of 1000 give 25.
  const share = total > 0 ? (nl / total) * 100 : 0
  return html`<div class="k-kpi">
    <div class="d-flex flex-wrap justify-content-between gap-2">
      <span>
        <strong style="color:var(${colours[at % colours.length]!})">${balanceSourceName(id)}</strong>
        <small class="text-secondary" title="Mã nguồn lưu trong hồ phối liệu (eudrBlending.sourceType)"
          >${id || '(trống)'}</small
        >
      </span>
      <span class="text-secondary">${hoDone}/${ho} hồ · ${xe} xe · ${kg(share)}% NL</span>
    </div>
    <div class="d-flex flex-wrap justify-content-between gap-2">
      <span>NL <strong>${kg(nl)}</strong> → TP <strong>${kg(tp)}</strong></span>
      ${
        hoDone
          ? html`<strong style="color:${inks[judgeLoss(hh, limit)]}">${signedKg(diff)} · ${lossText(hh)}</strong>`
          : html`<span class="text-secondary">${tp > 0 ? 'đang chế biến' : 'chưa có TP'}</span>`
      }
    </div>
    ${nlPend > 0 ? html`<div class="text-secondary">còn ${kg(nlPend)} kg NL đang chế biến</div>` : nothing}
  </div>`
}

// ---- tables

/** On a phone a row has its loss beside the name, and the two weights below. */
const figure = <Row>(
  head: string,
  cell: (row: Row) => unknown,
  total: unknown,
  phone?: PhonePlace,
): ScreenColumn<Row> => ({ head, short: head.replace(' (kg)', ''), look: 'r', cell, total, phone })
/**
 * For columns that a phone leaves out altogether; they have no total either.
 */
const aside = <Row>(head: string, cell: (row: Row) => unknown): ScreenColumn<Row> => ({ head, cell, phone: 'none' })

/**
 * Draws one row for each tank. Tanks that are still worked show their weights, but neither
 * difference nor loss, since their product is not complete.
 */
function tankTable({ rows, limit }: BalanceReport) {
  // The total of the difference comes from here and not from the two weight totals beside it. One
  // tank through with 10 → 9 kg and one in work with 30 → 2 kg make NL 40 and TP 11, yet the
  // difference is -1 and the loss 10 %.
  const { nl, tp, diff, hh, through } = balanceOf(rows)
  const columns: ScreenColumn<MergedRow>[] = [
    {
      head: 'Hồ',
      phone: 'name',
      // Compared strictly with 0: pb is null where the stored days do not tell the number of
      // batches, and such a tank must not be marked as having none.
      cell: ({ label, pb }) => [
        label,
        pb === 0
          ? html` <span class="k-st warn" title="Không có mẻ sản xuất nào nối với hồ này">chưa có mẻ</span>`
          : nothing,
      ],
    },
    aside('Ngày SX', ({ date }) => showDay(date)),
    aside('Sản phẩm', ({ product }) => product),
    aside('Nguồn', ({ source }) => balanceSourceName(source)),
    figure(
      'Xe',
      ({ numXe, xeList }) => html`<span title=${xeList.join(', ')}>${numXe || ''}</span>`,
      sum(rows.map(({ numXe }) => numXe)),
      'none',
    ),
    figure('NL (kg)', (row) => kg(row.nl), kg(nl)),
    figure('TP (kg)', (row) => (row.tp ? kg(row.tp) : ''), kg(tp)),
    figure('Chênh lệch', (row) => (isInWork(row) ? '' : signedKg(row.diff)), through ? signedKg(diff) : '', 'none'),
    {
      ...figure(
        'Hao hụt',
        (row) => (isInWork(row) ? '' : loss(row.hh, limit)),
        through ? loss(hh, limit) : '',
        'first',
      ),
      short: '',
    },
    { head: 'Trạng thái', phone: 'bare', cell: (row) => (row.nl ? tankState(row) : 'Chưa có DRC') },
  ]
  return screenTable(columns, rows, { last: `TỔNG CỘNG (${rows.length} hồ)` })
}

/**
 * The counterpart of the tank table for a factory that works coagulum. D has two meanings in one
 * column: what is still expected of an open compartment, and what is missing from a closed one.
 */
function compartmentTable({ compartments, limit }: BalanceReport) {
  const total = compartmentTotals(compartments)
  // Takes anything with an hh, so rows and the total share it. Null means that nothing is closed
  // yet and leaves the cell blank, whereas a loss of 0 is shown.
  const lossOf = ({ hh }: Pick<CompartmentBalanceRow, 'hh'>) => (hh === null ? '' : loss(hh, limit))
  const columns: ScreenColumn<CompartmentBalanceRow>[] = [
    { head: 'Ngăn', phone: 'name', cell: ({ ngan }) => ngan },
    aside('Nguồn', ({ source }) => balanceSourceName(source)),
    { head: 'Trạng thái', phone: 'bare', cell: ({ status }) => compartmentState(status) },
    aside('Mở ngăn', ({ mo }) => showDay(mo)),
    aside('Nhập cuối', ({ cuoi }) => showDay(cuoi)),
    figure('NL đã nhập', ({ A }) => kg(A), kg(total.A)),
    figure('Đã ra lô', ({ B }) => kg(B), kg(total.B)),
    figure('Số lô', ({ lots }) => lots || '', total.lots, 'none'),
    figure('Đang chế biến', ({ C }) => kg(C), kg(total.C)),
    figure('Còn lại / Chênh lệch', ({ D }) => kg(D), kg(total.D)),
    { ...figure('Hao hụt', lossOf, lossOf(total), 'first'), short: '' },
  ]
  return screenTable(columns, compartments, { last: `TỔNG CỘNG (${compartments.length} ngăn)` })
}

// ---- the whole

/** How old the figures are, and what they leave out. */
function origin({ at, left, nXe, limit, compartments }: BalanceReport) {
  // Only a report that was reckoned on the page from its tanks has "left"; for stored days and for
  // compartments the defaults make both remarks disappear.
  const { others = [], compartments: bins = 0 } = left ?? {}
  // A part that does not apply is an empty string and is filtered out before joining, so no
  // separator is left over.
  const parts = [
    at ? `Số liệu tính lúc ${showDayTime(at)}` : 'Số liệu tính từ hồ, mẻ và lô hiện có',
    compartments.length ? '' : `${nXe} xe`,
    `định mức hao hụt ${showNumber(limit)}%`,
    others.length ? `bỏ ${others.length} hồ của nhà máy khác` : '',
    bins ? `${bins} ngăn mủ tạp tính riêng` : '',
  ]
  return html`<p class="text-secondary m-0" title=${others.slice(0, 8).join('\n')}>
    ${parts.filter(Boolean).join(' · ')}
  </p>`
}

function tankReport(report: BalanceReport) {
  const { rows, limit } = report
  // Without a tank that is through, the last two tiles show a dash, because a difference of 0
  // would read as a result. The total of raw material is also handed to the cards, whose shares
  // therefore refer to the whole period.
  const { nl, tp, diff, hh, through, inWork } = balanceOf(rows)
  return html`${tiles(
      [
        { label: '📥 Nguyên liệu', value: nl, decimals: 0, unit: 'kg' },
        { label: '📦 Thành phẩm', value: tp, decimals: 0, unit: 'kg' },
        { label: '⚖️ Chênh lệch', value: through ? `${signedKg(diff)} kg` : '–' },
        {
          label: 'Hao hụt',
          value: through ? lossText(hh) : '–',
          note: inWork ? `chưa tính ${kg(inWork)} kg đang chế biến` : undefined,
        },
      ],
      'Cả kỳ',
    )}
    <section class="k-kpis" style="grid-template-columns:repeat(auto-fit,minmax(20rem,1fr))" aria-label="Theo nguồn">
      ${bySource(rows).map((source, at) => sourceCard(source, at, nl, limit))}
    </section>
    ${drawLater(() => tankTable(report))} ${drawLater(() => balanceCharts(report))}`
}

/**
 * The order of the questions matters. While the server reckons, or after a failure, the shared
 * balance still holds the report of an earlier load, so the state is asked first and old figures
 * are not shown as current ones.
 */
function body() {
  const { report, state } = balance
  if (state === 'refreshing') return html`<p class="k-state">⏳ Đang tính lại trên máy chủ…</p>`
  if (state === 'failed')
    return failure('Không tính được cân đối.', 'Kiểm tra mạng rồi thử lại.', () => void renderCanDoi(true))
  if (!report || state === 'loading') return skeleton()
  // The report itself decides which table is drawn: the loader fills either the tanks or the
  // compartments and leaves the other list empty.
  const compartments = report.compartments.length > 0
  if (!report.rows.length && !compartments)
    return empty('Không có hồ hoặc ngăn nào trong kỳ', 'Chọn khoảng ngày khác.', '⚖️')
  return html`${origin(report)} ${compartments ? compartmentTable(report) : tankReport(report)}`
}

export const view = () =>
  html`${bar()}
    <div class="d-grid gap-3" id="canDoiBody">${body()}</div>`

const weekAgo = () => addDays(today(), -6)
const follow = { from: followCurrent(weekAgo), to: followCurrent(today) }

/**
 * Sets the days when the tab is opened, then loads. On the first visit both are empty and become
 * the last seven days; later the chosen ones are passed through the two followers, which live as
 * long as the module.
 */
export function open() {
  balance.from = follow.from(balance.from || weekAgo())
  balance.to = follow.to(balance.to || today())
  return renderCanDoi()
}

// The second name only draws again what is already held; it loads nothing.
publish({ _cdQuick: choosePeriod, _renderCanDoiTable: redraw })
