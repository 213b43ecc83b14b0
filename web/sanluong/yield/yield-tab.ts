// "Năng suất theo lô": the year's yield of every lot, any other days, and what no lot got.
import { html, nothing } from 'lit-html'
import { guard } from 'lit-html/directives/guard.js'
import { drawLater, inParts } from '#components/tables/behind'
import { dataTable } from '#components/tables/data-table'
import { dateRange, notYetRead, presets } from '#components/fields/date-range'
import { busyButton } from '#components/busy-button'
import { narrow } from '#components/page/narrow'
import { unsearched } from '#components/page/drawing'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { tiles, type Tile } from '#components/tables/tiles'
import { unlessTyped } from '#components/fields/unless-typed'
import type { FoundLots, ShownLot } from '#sanluong/yield/core/lot-table'
import { toName, workerName, teamName, pointName } from '#sanluong/core/names'
import { me } from '#utils/me'
import { hiddenDaysNotice } from './cycle-start'
import { RECOMPUTE_LABEL, RECOMPUTING_LABEL, recalcServerYield } from './lot-yield'
import { catalogVersion, isUnread, PCS } from '#sanluong/page'
import { showDay, showShortDay } from '#utils/dates'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { analysis } from './yield-analysis'
import { acceptanceTools } from './yield-acceptance'
import { lotButton } from '#sanluong/lots/lot-button'
import { exportYield } from './yield-files'
import { lotsWithoutArea, lotsWithoutAreaList, showUnallocList, toggleNoArea } from './yield-lists'
import {
  judgedLots,
  loadYield,
  loadYieldFromBase,
  shownLots,
  yieldTab,
  unitFilter,
  waitingKg,
  ylThemNgayLe,
} from './yield-state'

const outline = 'btn btn-outline-secondary btn-sm'

// ---- the table

const kind = (key: keyof ShownLot['byLoai'], header: string) =>
  ({ key: `byLoai.${key}`, header, type: 'number', decimals: 0, sortable: true, phone: 'none' }) as const

const table = dataTable<ShownLot>({
  showSearch: false,
  emptyText: 'Không có lô nào trong phạm vi này',
  emptyIcon: '🌳',
  columns: [
    {
      key: 'ten_lo',
      header: 'Lô',
      sortable: true,
      format: (_, { ten_lo, code, _cn }) =>
        html`${lotButton(code, ten_lo || code)} <small class="text-secondary">${code}</small>${
            _cn ? html`<br /><small>👷 ${_cn}</small>` : nothing
          }`,
    },
    {
      key: 'idbophan',
      header: 'Đội · điểm tiếp nhận',
      sortable: true,
      phone: 'bare',
      format: (_, { idphongban, idbophan }) =>
        [teamName(idphongban).replace(/^Đội sản xuất /, ''), pointName(idbophan)].filter(Boolean).join(' · '),
    },
    {
      key: 'dienTich',
      header: 'Diện tích (ha)',
      type: 'number',
      sortable: true,
      format: (area) => showNumber(area || null, 2),
    },
    kind('nuoc', 'QK nước'),
    kind('chen', 'QK chén'),
    kind('dong', 'QK đông'),
    kind('day', 'QK dây'),
    {
      key: 'qk',
      header: 'Quy khô (kg) · số phiếu',
      type: 'number',
      sortable: true,
      format: (qk, { n }) =>
        html`<strong>${showNumber(qk, 0)}</strong>
          <small class="text-secondary d-inline-block" style="min-width:3.6rem">· ${showNumber(n)}</small>`,
    },
    {
      key: 'nangsuat',
      header: 'Năng suất (kg/ha)',
      phone: 'first',
      type: 'number',
      decimals: 1,
      sortable: true,
      format: (value) => showNumber(value || null, 1),
    },
  ],
})

let found: FoundLots = { lots: [], workers: [], workerLots: 0 }
let shown = ''

/** Lots are looked for again only when something that they depend on has changed. */
function refresh() {
  const { search, days } = yieldTab
  const state = [search, days.from, days.to, unitFilter.team, unitFilter.point, catalogVersion, listNumber()].join('|')
  if (state === shown) return
  shown = state
  found = shownLots()
  table.setData(found.lots)
}
let lastList: unknown
let lists = 0
function listNumber() {
  if (lastList !== yieldTab.lots) {
    lastList = yieldTab.lots
    lists++
  }
  return lists
}

export function renderYield() {
  shown = ''
  redraw()
}

// ---- the bar

function search({ target }: Event) {
  yieldTab.search = (target as HTMLInputElement).value.trim()
  redraw()
}

/** The suggestions are thousands: they come for whoever goes to the search field. */
let areWanted = false
function suggest() {
  if (areWanted) return
  areWanted = true
  redraw()
}

const MAX_SHOWN = 3000
/** Lots and workers of the chosen team and point. */
const suggestions = () =>
  guard([unitFilter.team, unitFilter.point, yieldTab.lots, catalogVersion], () => {
    const { team, point } = unitFilter
    const inPlace = (one: { idphongban?: string; idbophan?: string }) =>
      (!team || one.idphongban === team) && (!point || one.idbophan === point)
    const workers = new Map(
      PCS.filter((panel) => panel.idnhanvien && inPlace(panel)).map((panel) => [panel.idnhanvien!, panel]),
    )
    const all = [
      ...yieldTab.lots.filter(inPlace).map(({ code, ten_lo }) => [code, `Lô ${ten_lo}`] as const),
      ...[...workers].map(
        ([id, { ten_congnhan, idbophan }]) =>
          [ten_congnhan || workerName(id) || id, `CN ${id} · ${toName(idbophan)}`] as const,
      ),
    ]
    return inParts(all.slice(0, MAX_SHOWN), (some) =>
      some.map(([value, label]) => html`<option value=${value}>${label}</option>`),
    )
  })

const bar = () =>
  html`<div class="k-bar" role="search">
    ${unitFilter.select('team', { id: 'ylDoi' })} ${unitFilter.select('point', { id: 'ylDiem' })}
    ${dateRange({
      from: yieldTab.from,
      to: yieldTab.to,
      fromId: 'ylTu',
      toId: 'ylDen',
      presets: [presets.yesterday, presets.month],
      change: (range) => {
        Object.assign(yieldTab, range)
        redraw()
      },
    })}
    ${busyButton('🔎 Xem', loadYield, { busy: 'Đang tính…', id: 'ylXem' })}
    ${yieldTab.totals && !yieldTab.working ? notYetRead(yieldTab, yieldTab.days) : nothing}
    <div class="flex-fill">
      <label class="form-label" for="ylTim">Tìm lô hoặc công nhân</label>
      <input
        class="form-control"
        type="search"
        id="ylTim"
        list="ylGoiY"
        placeholder="Mã, tên lô; tên, mã công nhân"
        .value=${unlessTyped(yieldTab.search)}
        @focus=${suggest}
        @input=${search}
      />
      <datalist id="ylGoiY">${areWanted ? suggestions() : nothing}</datalist>
    </div>
  </div>`

function info() {
  const { base, later, hesoTsc, onDevice, days, totals } = yieldTab
  if (!totals) return nothing
  const factor = hesoTsc ? html` · TSC → DRC ${showNumber(hesoTsc)}` : nothing
  const button = (label: string, run: () => unknown) => busyButton(label, run, { look: outline, busy: 'Đang tính…' })
  if (!base) {
    const slow = html` · <span class="k-st warn">Tính trên máy này, máy chủ không trả lời</span>`
    return html`<span>Từ ${showDay(days.from)} đến ${showDay(days.to)}${factor}${onDevice ? slow : nothing}</span>
      ${button('↩ Bảng lũy kế năm', loadYieldFromBase)}`
  }
  const { ngayChot, chayLuc, themTu, themDen, chuaQuiTra } = base
  const laterDays = [...new Set([showShortDay(themTu), showShortDay(themDen)])].join(' → ')
  const added = html` · <span class="k-st info">Đã cộng ${laterDays}, số tạm</span>`
  return html`<span>
      ${ngayChot ? html`Chốt đến hết <strong>${showDay(ngayChot)}</strong>` : 'Chưa rõ ngày chốt'}
      ${chayLuc ? ` · tính lúc ${chayLuc}` : ''}${factor}${themTu ? added : nothing}
      ${chuaQuiTra >= 1 ? `· chưa gồm ${showNumber(chuaQuiTra, 0)} kg nghiệm thu chưa qui trả` : ''}
    </span>
    ${ngayChot ? button(themTu ? '↻ Cập nhật ngày lẻ' : '➕ Cộng ngày lẻ', ylThemNgayLe) : nothing}
    ${later ? html`<span id="ylThem" role="status">${later}</span>` : nothing}`
}

// ---- figures

function figures() {
  const { totals } = yieldTab
  const { lots } = found
  const sum = (of: (lot: ShownLot) => number) => lots.reduce((total, lot) => total + of(lot), 0)
  const qk = sum((lot) => lot.qk)
  const withArea = lots.filter(({ dienTich }) => dienTich > 0)
  const area = withArea.reduce((total, { dienTich }) => total + dienTich, 0)
  const yields = withArea.reduce((total, lot) => total + lot.qk, 0)
  const all: Tile[] = [
    { label: '🌳 Lô có sản lượng', value: lots.filter((lot) => lot.qk > 0).length, note: `${showNumber(area, 1)} ha` },
    { label: '⚖️ Quy khô', value: qk, decimals: 0, unit: 'kg' },
    { label: '📈 Năng suất', value: area ? yields / area : null, decimals: 1, unit: 'kg/ha' },
  ]
  if (totals) {
    const { weighings, harvest, official, unalloc = 0 } = totals
    const note = `${showNumber(harvest)} phiếu nghiệm thu`
    all.push({ label: '🧾 Phiếu cân toàn công ty', value: weighings, note })
    if (official !== undefined) {
      const waiting = waitingKg()
      const parts = [`chưa qui trả ${showNumber(unalloc, 0)}`]
      if (waiting) parts.push(`chờ TSC ${showNumber(waiting, 0)}`)
      all.push({
        label: '🏭 Nghiệm thu toàn công ty',
        value: official,
        decimals: 0,
        unit: 'kg',
        note: parts.join(' · '),
      })
    }
  }
  return tiles(all, 'Sản lượng của các lô đang xem')
}

/** Whom the search found, beside lots by their name. */
function searchNote() {
  const { workers, workerLots, lots } = found
  if (yieldTab.search && isUnread('phancao', PCS))
    return html`<p class="m-0" role="status">Danh mục phần cạo chưa có: mới tìm được theo lô, chưa theo công nhân.</p>`
  if (!workers.length) return nothing
  const names =
    workers.length > 3
      ? `${workers.length} công nhân`
      : workers.map(({ id, name }) => (id === name ? name : `${name} (${id})`)).join(', ')
  if (workerLots)
    return html`<p class="m-0" role="status">
      👷 ${names} có phần cạo ở <strong>${workerLots} lô</strong> trong khoảng ngày này. Số trên bảng là sản lượng
      <strong>CẢ LÔ</strong>; phần qui trả riêng của công nhân xem ở tab <strong>QK qui trả CN</strong>.
    </p>`
  if (lots.length) return nothing
  return html`<p class="m-0" role="status">
    👷 Công nhân này có phần cạo nhưng các lô đó <strong>chưa có sản lượng qui trả</strong> trong khoảng ngày đang xem.
  </p>`
}

const tools = () => {
  const missing = lotsWithoutArea(found.lots).length
  return html`<div class="k-bar align-items-center">
    ${info()}
    <span class="k-push k-strip">
      <span id="ylTools" style="display:contents">${acceptanceTools()}</span>
      <button type="button" class=${outline} @click=${showUnallocList}>📋 Chưa qui trả</button>
      <button type="button" class=${outline} @click=${toggleNoArea}>
        📐 Thiếu diện tích${missing ? ` (${missing})` : ''}
      </button>
      ${busyButton('📥 Xuất Excel', exportYield, { look: outline, busy: 'Đang xuất…' })}
      ${
        me.isAdmin
          ? busyButton(RECOMPUTE_LABEL, recalcServerYield, { look: outline, busy: RECOMPUTING_LABEL, id: 'ylTinhLai' })
          : nothing
      }
    </span>
  </div>`
}

/** What stands in the place of the rows, or above the old ones. */
function state() {
  const { working, problem, noTable, lots } = yieldTab
  if (problem) return failure(problem, '', yieldTab.retry)
  if (noTable)
    return empty(`Chưa có bảng qui trả dựng sẵn trên máy chủ. Bấm "${RECOMPUTE_LABEL}" một lần để tạo.`, nothing, '🧮')
  if (working && !lots.length) return html`<div class="card">${skeleton(working)}</div>`
  return html`${working ? html`<p class="m-0 text-secondary" role="status">${working}</p>` : nothing} ${table.view()}`
}

/** The lots are judged in one frame and drawn in the next: together a phone halts for both. */
function judgedThenShown() {
  judgedLots()
  return drawLater(analysis)
}

export const view = () => {
  refresh()
  const sums = drawLater(() => (yieldTab.lots.length ? figures() : nothing))
  return html`${bar()} ${narrow.matches ? [sums, drawLater(tools)] : [drawLater(tools), sums]} ${searchNote()}
  ${yieldTab.totals && !yieldTab.base ? hiddenDaysNotice(yieldTab.days.from) : nothing} ${state()}
  ${lotsWithoutAreaList()} ${isUnread('phancao', PCS) ? nothing : unsearched(() => drawLater(judgedThenShown))}`
}

let read = false
export async function open() {
  if (read) return
  read = true
  await loadYieldFromBase()
}

publish({ renderYield, onYlDeptChange: renderYield })
