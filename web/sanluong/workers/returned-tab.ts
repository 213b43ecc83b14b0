// "QK qui trả CN": the accepted dry rubber of a period as it was given back to workers, by tapping panel or in one.
import { html, nothing } from 'lit-html'
import { dataTable, type Column } from '#components/tables/data-table'
import { dateRange, notYetRead, presets } from '#components/fields/date-range'
import { busyButton } from '#components/busy-button'
import { narrow } from '#components/page/narrow'
import { empty, failure, redraw, skeleton, typed } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { tiles } from '#components/tables/tiles'
import { type ReturnedLine, totalsByWorker, type WorkerTotal } from '#sanluong/workers/core/worker-lines'
import { RECOMPUTE_LABEL, RECOMPUTING_LABEL, recalcServerYield } from '#sanluong/yield/lot-yield'
import { hasScope } from '#sanluong/rights'
import { me } from '#utils/me'
import { tableRefresher, kiloColumn, NO_SCOPE_TEXT, nameAndCode, sessionSelect, unitLine } from './worker-parts'
import {
  returnedLines,
  initQttra,
  loadQttra,
  loadQttraFromBase,
  qttraExport,
  returnedTab,
  returnedUnits,
} from './returned-latex'
import { showDay } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { pointName, teamName } from '#sanluong/core/names'

const outline = 'btn btn-outline-secondary'
const weighingsColumn = { key: 'n', header: 'Số lần cân', type: 'number', sortable: true } as const
const shortWeighingsColumn = { ...weighingsColumn, header: 'Lần cân' } as const // three columns have to fit a phone
const kilogramColumns = <Row>(): Column<Row>[] => [
  kiloColumn('qkN', 'QK nước'),
  kiloColumn('qkC', 'QK chén'),
  kiloColumn('qkD', 'QK đông'),
  kiloColumn('qkY', 'QK dây'),
  kiloColumn('qk', 'QK tổng (kg)', true),
]
const workerColumn = <Row extends ReturnedLine | WorkerTotal>(below?: (row: Row) => unknown): Column<Row> => ({
  key: 'ten',
  header: 'Công nhân',
  sortable: true,
  ...(below && { style: 'white-space:normal' }),
  format: (_, row) =>
    html`${nameAndCode(row.idnhanvien, row.ten)}${below ? html`<br /><small>${below(row)}</small>` : nothing}`,
})

// ---- by panel

const panels = dataTable<ReturnedLine>({
  showSearch: false,
  pageSize: 50,
  emptyText: 'Không có dữ liệu qui trả khớp lọc',
  emptyIcon: '📥',
  columns: [],
})
const followPanels = tableRefresher(panels, {
  wide: [
    workerColumn(),
    { key: 'toId', header: 'Đội · điểm tiếp nhận', sortable: true, format: (_, row) => unitLine(row.doiId, row.toId) },
    { key: 'lo', header: 'Lô', sortable: true },
    { key: 'pc', header: 'Phần cạo', sortable: true },
    { key: 'phien', header: 'Phiên' },
    weighingsColumn,
    ...kilogramColumns<ReturnedLine>(),
  ],
  phone: [workerColumn(({ pc }) => pc), shortWeighingsColumn, kiloColumn('qk', 'QK (kg)', true)],
})

// ---- by worker

const workers = dataTable<WorkerTotal>({
  showSearch: false,
  pageSize: 50,
  emptyText: 'Không có dữ liệu qui trả khớp lọc',
  emptyIcon: '📥',
  columns: [],
})
const names = (ids: Set<string>, name: (id: string) => string) => [...ids].map(name).join(', ')
const followWorkers = tableRefresher(workers, {
  wide: [
    workerColumn(),
    { key: 'dois', header: 'Đội', format: (ids: Set<string>) => names(ids, teamName).replaceAll('Đội sản xuất ', '') },
    { key: 'tos', header: 'Điểm tiếp nhận', format: (ids: Set<string>) => names(ids, pointName) },
    { key: 'pcs', header: 'Phần cạo', format: (ids: Set<string>) => names(ids, (id) => id) },
    weighingsColumn,
    ...kilogramColumns<WorkerTotal>(),
  ],
  phone: [workerColumn(({ pcs }) => `${pcs.size} phần cạo`), shortWeighingsColumn, kiloColumn('qk', 'QK (kg)', true)],
})

// ---- the tab

const viewButton = (view: typeof returnedTab.view, label: string) =>
  html`<button
    type="button"
    class=${returnedTab.view === view ? `${outline} active` : outline}
    aria-pressed=${returnedTab.view === view}
    @click=${() => {
      returnedTab.view = view
      redraw()
    }}
  >
    ${label}
  </button>`

const bar = () =>
  html`<div class="k-bar" role="search">
    ${returnedUnits.select('team', { id: 'qttraDoi' })} ${returnedUnits.select('point', { id: 'qttraTo' })}
    ${dateRange({
      from: returnedTab.from,
      to: returnedTab.to,
      fromId: 'qttraTu',
      toId: 'qttraDen',
      presets: [presets.yesterday, presets.month, presets.lastMonth],
      change: (range) => {
        Object.assign(returnedTab, range)
        redraw()
      },
    })}
    ${busyButton('🔎 Xem', loadQttra, { busy: 'Đang tải…', id: 'qttraXem' })}
    ${sessionSelect('qttraPhien', returnedTab)}
    ${returnedTab.lines && !returnedTab.working ? notYetRead(returnedTab, returnedTab.days) : nothing}
  </div>`

function days() {
  const { days, settled, chayLuc, lines } = returnedTab
  if (!lines) return nothing
  const late = settled && days.to > settled
  return html`<span>
    Từ <strong>${showDay(days.from)}</strong> đến
    <strong>${showDay(late && settled >= days.from ? settled : days.to)}</strong>
    ${chayLuc ? ` · tính lúc ${chayLuc}` : ''}
    ${late ? html` <span class="k-st warn">Sau ${showDay(settled)} chưa qui trả</span>` : nothing}
  </span>`
}

const tools = () =>
  html`<div class="k-bar align-items-center">
    <div class="btn-group" role="group" aria-label="Cách xem">
      ${viewButton('pc', 'Theo phần cạo')} ${viewButton('cn', 'Theo công nhân')}
    </div>
    ${filterSearch('qttraSearch', 'Tìm công nhân, phần cạo', '🔍 Tên, mã CN, phần cạo')} ${days()}
    <span class="k-push d-flex flex-wrap gap-2">
      ${busyButton('📒 Cả năm đã chốt', loadQttraFromBase, { look: outline, busy: 'Đang đọc…' })}
      ${busyButton('📥 Xuất Excel', qttraExport, { look: outline, busy: 'Đang xuất…' })}
      ${
        me.isAdmin
          ? busyButton(RECOMPUTE_LABEL, recalcServerYield, {
              look: outline,
              busy: RECOMPUTING_LABEL,
              id: 'qttraTinhLai',
            })
          : nothing
      }
    </span>
  </div>`

function figures() {
  const lines = panels.filtered
  const sum = (name: 'qk' | 'qkN' | 'n') => lines.reduce((total, line) => total + line[name], 0)
  const [all, latex] = [sum('qk'), sum('qkN')]
  return tiles([
    { label: '📥 QK qui trả', value: all, decimals: 0, unit: 'kg' },
    { label: '💧 QK mủ nước', value: latex, decimals: 0, unit: 'kg' },
    { label: '🥣 QK mủ tạp', value: all - latex, decimals: 0, unit: 'kg' },
    {
      label: '👷 Công nhân',
      value: new Set(lines.map(({ idnhanvien }) => idnhanvien)).size,
      note: `${showNumber(lines.length)} phần cạo · ${showNumber(sum('n'))} lần cân`,
    },
  ])
}

/** On a phone the sums come before the tools, else nothing of them is in sight. */
const sums = () => (returnedTab.lines && !returnedTab.problem ? figures() : nothing)

function rows() {
  const { lines, working, problem, session } = returnedTab
  if (problem) return failure(problem, '', returnedTab.retry)
  if (!lines) return html`<div class="card">${skeleton(working || undefined)}</div>`
  const state = [lines, returnedUnits.team, returnedUnits.point, session, typed('qttraSearch')]
  followPanels(returnedLines, ...state)
  if (returnedTab.view === 'cn') followWorkers(() => totalsByWorker(returnedLines()), ...state)
  return html`${working ? html`<p class="m-0 text-secondary" role="status">${working}</p>` : nothing}
  ${returnedTab.view === 'cn' ? workers.view() : panels.view()}`
}

export const view = () => {
  if (!hasScope()) return empty(NO_SCOPE_TEXT, nothing, '')
  const found = rows() // the sums are those of the rows that it finds
  return html`${bar()} ${narrow.matches ? [sums(), tools()] : [tools(), sums()]} ${found}`
}

export const open = initQttra
