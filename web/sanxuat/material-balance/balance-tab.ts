// Raw material beside product: by source, by tank or compartment, for the days that are chosen.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { dateField } from '#components/date-field'
import { busyButton } from '#components/dialog'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { tiles } from '#components/tiles'
import { addDays, following, showDay, showDayTime, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { showNumber, sum } from '#utils/numbers'
import { _cdForceRefresh, _cdSrcName, balance, renderCanDoi, type Report } from './balance'
import { charts, lossText, signed, verdictColours } from './balance-charts'
import { _exportCanDoiExcel, compartmentState, tankState } from './balance-export'
import { bySource, judge, type SourceTotal } from './core/by-source'
import { type CompartmentRow, compartmentTotals } from './core/compartment-rows'
import { balanceOf, isInWork, type MergedRow } from './core/tank-balance'

const kg = (value: number) => showNumber(value, 0)

// ---- days

export function _cdQuick(kind: string) {
  const now = today()
  const from = { today: now, '7d': addDays(now, -6), month: `${now.slice(0, 7)}-01` }[kind]
  if (from) Object.assign(balance, { from, to: now })
  return renderCanDoi()
}

function choose(change: Partial<Pick<typeof balance, 'from' | 'to'>>) {
  Object.assign(balance, change)
  if (balance.to && balance.to < balance.from) balance.to = balance.from
  void renderCanDoi()
}

const bar = () =>
  html`<div class="k-bar">
    ${dateField({ id: 'canDoiDate', label: 'Từ ngày', value: balance.from, change: (from) => choose({ from }) })}
    ${dateField({ id: 'canDoiDateTo', label: 'Đến ngày', value: balance.to, change: (to) => choose({ to }) })}
    <div class="btn-group">
      ${[
        ['today', 'Hôm nay'],
        ['7d', '7 ngày'],
        ['month', 'Tháng này'],
      ].map(
        ([kind, label]) =>
          html`<button type="button" class="btn btn-outline-secondary" @click=${() => _cdQuick(kind!)}>
            ${label}
          </button>`,
      )}
    </div>
    <span class="k-push d-flex flex-wrap gap-2">
      ${busyButton('🔄 Tính lại', _cdForceRefresh, { look: 'btn btn-outline-secondary', busy: 'Đang tính…' })}
      ${busyButton('📥 Xuất Excel', _exportCanDoiExcel, { look: 'btn btn-outline-secondary', busy: 'Đang xuất…' })}
    </span>
  </div>`

// ---- losses

/** A loss of a quarter fills it. */
const _bar = (hh: number, colour: string) =>
  html`<span
    class="d-none d-md-inline-block rounded overflow-hidden align-middle ms-1"
    style="width:42px;height:5px;background:var(--k-line)"
    ><span class="d-block h-100" style="width:${Math.min(100, 4 * Math.abs(hh))}%;background:${colour}"></span
  ></span>`

/** Text wants darker colours than bars do. */
const inks = { within: 'var(--k-ok)', loss: 'var(--k-bad)', gain: 'var(--k-ca3)' }

function loss(hh: number, limit: number) {
  const colour = verdictColours[judge(hh, limit)]
  return html`<span class="text-nowrap" style="color:${inks[judge(hh, limit)]}">${lossText(hh)}</span
    >${_bar(hh, colour)}`
}

// ---- by source

/** In the order of the cards. */
const colours = ['--k-c1', '--k-c2', '--k-c3', '--k-c4', '--k-c5', '--k-c6']

function sourceCard(
  { id, nl, tp, ho, hoDone, xe, nlPend, diff, hh }: SourceTotal,
  at: number,
  total: number,
  limit: number,
) {
  const share = total > 0 ? (nl / total) * 100 : 0
  return html`<div class="k-kpi">
    <div class="d-flex flex-wrap justify-content-between gap-2">
      <span>
        <strong style="color:var(${colours[at % colours.length]!})">${_cdSrcName(id)}</strong>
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
          ? html`<strong style="color:${inks[judge(hh, limit)]}">${signed(diff)} · ${lossText(hh)}</strong>`
          : html`<span class="text-secondary">đang chế biến</span>`
      }
    </div>
    ${nlPend > 0 ? html`<div class="text-secondary">còn ${kg(nlPend)} kg NL đang chế biến</div>` : nothing}
  </div>`
}

// ---- tables

/** On a phone there is room for the figures alone. */
const WIDE = 'd-none d-md-table-cell'
const aside = ['Ngày SX', 'Sản phẩm', 'Nguồn', 'Xe', 'Chênh lệch', 'Trạng thái', 'Mở ngăn', 'Nhập cuối', 'Số lô']

/** With the first and the last of the columns that hold numbers. */
const head = (columns: readonly string[], [first, last]: readonly [number, number]) =>
  html`<thead>
    <tr>
      ${columns.map((column, at) => {
        const figures = at >= first && at <= last ? 'k-num' : ''
        return html`<th class="${figures} ${aside.includes(column) ? WIDE : ''}">${column}</th>`
      })}
    </tr>
  </thead>`

const tankRow = (row: MergedRow, limit: number) => {
  const isThrough = !isInWork(row)
  return html`<tr>
    <td class="text-wrap">
      <strong class="text-nowrap">${row.label}</strong>
      ${row.pb === 0 ? html`<span class="k-st warn" title="Không có mẻ sản xuất nào nối với hồ này">chưa có mẻ</span>` : nothing}
    </td>
    <td class=${WIDE}>${showDay(row.date)}</td>
    <td class=${WIDE}>${row.product}</td>
    <td class=${WIDE}>${_cdSrcName(row.source)}</td>
    <td class="k-num ${WIDE}" title=${row.xeList.join(', ')}>${row.numXe || ''}</td>
    <td class="k-num">${kg(row.nl)}</td>
    <td class="k-num">${row.tp ? kg(row.tp) : ''}</td>
    <td class="k-num ${WIDE}">${isThrough ? signed(row.diff) : ''}</td>
    <td class="k-num">${isThrough ? loss(row.hh, limit) : ''}</td>
    <td class=${WIDE}>${row.nl ? tankState(row) : 'Chưa có DRC'}</td>
  </tr>`
}

function tankTable({ rows, limit }: Report) {
  const { nl, tp, diff, hh, through } = balanceOf(rows)
  return html`<div class="card">
    <div class="k-scroll" style="max-height:75vh">
      <table class="table table-hover k-table">
        ${head(['Hồ', 'Ngày SX', 'Sản phẩm', 'Nguồn', 'Xe', 'NL (kg)', 'TP (kg)', 'Chênh lệch', 'Hao hụt', 'Trạng thái'], [4, 8])}
        <tbody>
          ${repeat(
            rows,
            ({ id, label, date }) => id || `${label}|${date}`,
            (row) => tankRow(row, limit),
          )}
        </tbody>
        <tfoot>
          <tr>
            <td class="text-wrap">TỔNG CỘNG (${rows.length} hồ)</td>
            <td class=${WIDE} colspan="3"></td>
            <td class="k-num ${WIDE}">${sum(rows.map(({ numXe }) => numXe))}</td>
            <td class="k-num">${kg(nl)}</td>
            <td class="k-num">${kg(tp)}</td>
            <td class="k-num ${WIDE}">${through ? signed(diff) : ''}</td>
            <td class="k-num">${through ? loss(hh, limit) : ''}</td>
            <td class=${WIDE}></td>
          </tr>
        </tfoot>
      </table>
    </div>
  </div>`
}

const compartmentRow = (row: CompartmentRow, limit: number) =>
  html`<tr>
    <td><strong>${row.ngan}</strong></td>
    <td class=${WIDE}>${_cdSrcName(row.source)}</td>
    <td class=${WIDE}>${compartmentState(row.status)}</td>
    <td class=${WIDE}>${showDay(row.mo)}</td>
    <td class=${WIDE}>${showDay(row.cuoi)}</td>
    <td class="k-num">${kg(row.A)}</td>
    <td class="k-num">${kg(row.B)}</td>
    <td class="k-num ${WIDE}">${row.lots || ''}</td>
    <td class="k-num">${kg(row.C)}</td>
    <td class="k-num">${kg(row.D)}</td>
    <td class="k-num">${row.hh === null ? '' : loss(row.hh, limit)}</td>
  </tr>`

function compartmentTable({ compartments, limit }: Report) {
  const total = compartmentTotals(compartments)
  return html`<div class="card">
    <div class="k-scroll">
      <table class="table table-hover k-table">
        ${head(['Ngăn', 'Nguồn', 'Trạng thái', 'Mở ngăn', 'Nhập cuối', 'NL đã nhập', 'Đã ra lô', 'Số lô', 'Đang chế biến', 'Còn lại / Chênh lệch', 'Hao hụt'], [5, 10])}
        <tbody>
          ${repeat(
            compartments,
            ({ id }) => id,
            (row) => compartmentRow(row, limit),
          )}
        </tbody>
        <tfoot>
          <tr>
            <td>TỔNG CỘNG (${compartments.length} ngăn)</td>
            <td class=${WIDE} colspan="4"></td>
            <td class="k-num">${kg(total.A)}</td>
            <td class="k-num">${kg(total.B)}</td>
            <td class="k-num ${WIDE}">${total.lots}</td>
            <td class="k-num">${kg(total.C)}</td>
            <td class="k-num">${kg(total.D)}</td>
            <td class="k-num">${total.hh === null ? '' : loss(total.hh, limit)}</td>
          </tr>
        </tfoot>
      </table>
    </div>
  </div>`
}

// ---- the whole

/** How old the figures are, and what they leave out. */
function origin({ at, left, nXe, limit, compartments }: Report) {
  const { others = [], compartments: bins = 0 } = left ?? {}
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

function tankReport(report: Report) {
  const { rows, limit } = report
  const { nl, tp, diff, hh, through, inWork } = balanceOf(rows)
  return html`${tiles(
      [
        { label: '📥 Nguyên liệu', value: nl, decimals: 0, unit: 'kg' },
        { label: '📦 Thành phẩm', value: tp, decimals: 0, unit: 'kg' },
        { label: '⚖️ Chênh lệch', value: through ? `${signed(diff)} kg` : '–' },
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
    ${tankTable(report)} ${charts(report)}`
}

function body() {
  const { report, state } = balance
  if (state === 'refreshing') return html`<p class="k-state">⏳ Đang tính lại trên máy chủ…</p>`
  if (state === 'failed')
    return failure('Không tính được cân đối.', 'Kiểm tra mạng rồi thử lại.', () => void renderCanDoi(true))
  if (!report || state === 'loading') return skeleton()
  const compartments = report.compartments.length > 0
  if (!report.rows.length && !compartments)
    return empty('Không có hồ hoặc ngăn nào trong kỳ', 'Chọn khoảng ngày khác.', '⚖️')
  return html`${origin(report)} ${compartments ? compartmentTable(report) : tankReport(report)}`
}

export const view = () =>
  html`${bar()}
    <div class="d-grid gap-3" id="canDoiBody">${body()}</div>`

const weekAgo = () => addDays(today(), -6)
const follow = { from: following(weekAgo), to: following(today) }

export function open() {
  balance.from = follow.from(balance.from || weekAgo())
  balance.to = follow.to(balance.to || today())
  return renderCanDoi()
}

const names = { _cdQuick, _renderCanDoiTable: redraw }
publish(names)
type Names = typeof names
declare module '#utils/modules' {
  interface Modules extends Names {}
}
