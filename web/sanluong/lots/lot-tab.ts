// The lot catalog together with the lots of the garden map.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { drawLater } from '#components/tables/behind'
import { busyButton } from '#components/busy-button'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { redraw, skeleton, typed } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { unroll } from '#components/tables/unroll'
import { EudrPlots } from '#eudr/plots/plots'
import { me } from '#utils/me'
import { onChanged } from '#utils/news'
import { mergeLotEntries, type LotEntry } from '#sanluong/lots/core/lot-entries'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { teamName, pointName } from '#sanluong/core/names'
import { catalogVersion, isUnread, LOS } from '#sanluong/page'
import { hasScope, noScopeNotice, scopeTest } from '#sanluong/rights'
import { unitFilters } from '#sanluong/unit-filters'
import { frame } from '#sanluong/frame'
import { lotButton } from './lot-button'
import { lotKeyNow } from './lot-codes'
import { whileIdle } from '#utils/page/idle'
import { fieldFile, later, publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { matchesQuery } from '#utils/text'

// On a slow network the list does not wait for what its buttons open.
const form = fieldFile(() => import('./lot-form'))
const { openLoForm } = later(form, 'openLoForm')
const { assignToFromMap, auditLoTo, auditLoYear } = later(
  () => import('./lot-audits'),
  'assignToFromMap',
  'auditLoTo',
  'auditLoYear',
)
const { openPeriods } = later(() => import('./inventory-periods'), 'openPeriods')
const { openLoImport } = later(() => import('./lot-inventory-form'), 'openLoImport')
const { delLo } = later(() => import('./lot-store'), 'delLo')
const { openSyncLo } = later(() => import('./lot-sync-dialog'), 'openSyncLo')

const more = unroll()
const list = { year: '', plots: 0, mapFailed: false }
const filters = unitFilters()
onChanged('plots', () => list.plots++)

let state = ''
let entries: LotEntry[] = []
/** Catalog and map, merged anew when one of them has changed. */
export function lotEntries() {
  const now = `${catalogVersion}/${list.plots}`
  if (now !== state) {
    state = now
    entries = mergeLotEntries(LOS, EudrPlots.getPlots())
  }
  return entries
}

const isYear = (text: string) => /^\d{4}$/.test(text)

function chosen(years: readonly string[]) {
  const { team, point } = filters
  const search = typed('loSearch')
  const key = lotKeyOf(search)
  const bearer = lotKeyNow(search) // of a code from before a correction
  const year = years.includes(list.year) ? list.year : ''
  const mine = scopeTest()
  return lotEntries().filter(
    (lot) =>
      mine({ idphongban: lot.doiId, idbophan: lot.toId }) &&
      (!team || lot.doiId === team) &&
      (!point || lot.toId === point) &&
      (!year || lot.namTrong === year) &&
      (!search ||
        matchesQuery(search, lot.code, lot.ten_lo) ||
        (!!key && (lotKeyOf(lot.code).includes(key) || lotKeyOf(lot.code) === bearer))),
  )
}

export const view = () => {
  const years = [...new Set(lotEntries().map((lot) => lot.namTrong))].filter(isYear).sort().reverse()
  return html`<div class="k-bar" role="search">
      ${filters.select('team', { id: 'loFilterDoi' })} ${filters.select('point', { id: 'loFilterTo' })}
      ${selectField('loFilterNam', 'Năm trồng', choices(years, list.year, 'Mọi năm'), (value) => {
        list.year = value
        redraw()
      })}
      <div>
        <label class="form-label" for="loSearch">Tìm kiếm</label>
        <input class="form-control" id="loSearch" type="search" placeholder="🔍 Mã lô, tên lô…" @input=${redraw} />
      </div>
      ${
        me.may('garden.edit')
          ? html`<div class="k-push">
              ${button('+ Thêm lô', () => openLoForm(), { look: 'btn btn-primary', id: 'loAddBtn' })}
            </div>`
          : nothing
      }
    </div>
    <div class="k-strip">
      ${tool('📅 Kiểm tra năm trồng', auditLoYear)} ${tool('📍 Kiểm tra điểm tiếp nhận', auditLoTo)}
      ${
        me.may('garden.edit')
          ? [
              tool('🧩 Gán điểm tiếp nhận từ bản đồ', assignToFromMap),
              tool('⬇ Đồng bộ từ bản đồ', openSyncLo),
              importer(),
              tool('🗓 Kỳ kiểm kê', openPeriods),
            ]
          : nothing
      }
    </div>
    ${drawLater(() => register(chosen(years)))}`
}

function register(lots: readonly LotEntry[]) {
  const hectares = lots.reduce((sum, lot) => sum + (lot.dienTich ?? 0), 0)
  return html`<section class="card">
    <div class="card-header k-bar align-items-center">
      <h2 class="h5 m-0">Danh mục lô</h2>
      <span class="text-secondary" role="status"
        >${isUnread('lo', LOS) && !lots.length ? nothing : `${showNumber(lots.length, 0)} lô · ${showNumber(hectares, 1)} ha`}${list.mapFailed ? ' · chưa nạp được bản đồ vườn cây' : ''}</span
      >
    </div>
    ${table({
      columns,
      rows: hasScope() ? lots : [],
      more,
      rest: 'lô',
      key: (lot) => lot.editId ?? `map ${lot.code}`,
      bodyId: 'loRows',
      none: isUnread('lo', LOS)
        ? frame.dataReady
          ? 'Chưa tải được danh mục lô.'
          : skeleton()
        : hasScope()
          ? 'Không có lô nào khớp bộ lọc.'
          : noScopeNotice(),
    })}
  </section>`
}

const tool = (label: string, run: () => unknown) =>
  busyButton(label, run, { look: 'btn btn-outline-secondary', busy: 'Đang xử lý…' })

const importer = () =>
  html`${button('📥 Cập nhật từ Excel', () => document.getElementById('loImpFile')?.click())}<input
      type="file"
      id="loImpFile"
      accept=".xlsx,.xls"
      aria-label="File kiểm kê vườn cây"
      hidden
      @change=${({ target }: Event) => {
        const field = target as HTMLInputElement
        const file = field.files?.[0]
        field.value = '' // the same file can be chosen again
        if (file) void openLoImport(file)
      }}
    />`

const change = (title: string, { code }: LotEntry, run: () => unknown) =>
  html`<button type="button" class="btn btn-link" aria-label="${title} lô ${code}" @click=${run}>${title}</button>`

const columns: PlainColumn<LotEntry>[] = [
  {
    label: 'Mã lô',
    show: ({ code, editId, onMap }) =>
      html`${lotButton(code)}
      ${
        (editId && onMap) || !EudrPlots.getPlots().length
          ? nothing
          : html`<span class="k-st ${editId ? '' : 'warn'}">${editId ? 'chưa có ranh' : 'chỉ trên bản đồ'}</span>`
      }`,
  },
  { label: 'Tên lô', phone: 'none', show: ({ ten_lo }) => ten_lo },
  { label: 'Đội', phone: 'bare', show: ({ doiId }) => teamName(doiId) },
  { label: 'Điểm tiếp nhận', phone: 'bare', show: ({ toId }) => pointName(toId) },
  { label: 'Năm trồng', show: ({ namTrong }) => namTrong },
  { label: 'Diện tích (ha)', number: true, phone: 'first', show: ({ dienTich }) => showNumber(dienTich, 2) },
  { label: 'Giống', phone: 'bare', show: ({ giong }) => giong },
  { label: 'Chứng chỉ', phone: 'bare', show: ({ chung_chi }) => chung_chi },
  {
    label: 'Quy hoạch',
    show: ({ qhbc, qhbcChiTiet }) => (qhbc ? html`<span title=${qhbcChiTiet || nothing}>${qhbc}</span>` : ''),
  },
  {
    label: 'Thao tác',
    end: true,
    show(lot) {
      const id = lot.editId
      if (!id || !me.may('garden.edit')) return nothing
      return [
        change('Sửa', lot, () => openLoForm(id)),
        me.may('garden') ? change('Xóa', lot, () => delLo(id)) : nothing,
      ]
    },
  },
]

/** The map comes behind the catalog: the list does not wait for it. */
export function open() {
  const ended = (failed: boolean) => () => {
    list.mapFailed = failed
    redraw()
  }
  whileIdle(2000, () => EudrPlots.ensureLoaded()).then(ended(false), ended(true))
}

publish({ openLoForm })
