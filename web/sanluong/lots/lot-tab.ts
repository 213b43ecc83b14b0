// The lot catalog together with the lots of the garden map.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { busyButton } from '#components/dialog'
import { redraw, typed } from '#components/screens'
import { selectField } from '#components/select-field'
import { EudrPlots } from '#eudr/plots/plots'
import { onChanged } from '#utils/news'
import { _buildLoEntries, type LotEntry } from '#sanluong/lots/core/lot-entries'
import { _loKeyOf } from '#sanluong/core/lot-key'
import { doiName, toName } from '#sanluong/core/names'
import { generation, LOS, unread } from '#sanluong/page'
import { _canViewScope, _isMasterAdmin, NO_SCOPE, scopeTest } from '#sanluong/rights'
import { unitFilters } from '#sanluong/unit-filters'
import { frame } from '#sanluong/frame'
import { assignToFromMap, auditLoTo, auditLoYear } from './lot-audits'
import { lotButton } from './lot-button'
import { openLoForm } from './lot-form'
import { openLoImport } from './lot-inventory-form'
import { delLo } from './lot-store'
import { openSyncLo } from './lot-sync-dialog'
import { modules, publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { matches } from '#utils/text'

/** Rows that are drawn at first, and with each press on the last one. */
const PART = 60
const COLUMNS = 10

const list = { year: '', most: PART, plots: 0, mapFailed: false }
const again = () => {
  list.most = PART
  redraw()
}
const filters = unitFilters(again)
onChanged('plots', () => list.plots++)

let state = ''
let entries: LotEntry[] = []
/** Catalog and map, merged anew when one of them has changed. */
export function lotEntries() {
  const now = `${generation}/${list.plots}`
  if (now !== state) {
    state = now
    entries = _buildLoEntries(LOS, EudrPlots.getPlots())
  }
  return entries
}

const isYear = (text: string) => /^\d{4}$/.test(text)

function chosen(years: readonly string[]) {
  const { team, point } = filters
  const search = typed('loSearch')
  const key = _loKeyOf(search)
  const year = years.includes(list.year) ? list.year : ''
  const mine = scopeTest()
  return lotEntries().filter(
    (lot) =>
      mine({ idphongban: lot.doiId, idbophan: lot.toId }) &&
      (!team || lot.doiId === team) &&
      (!point || lot.toId === point) &&
      (!year || lot.namTrong === year) &&
      (!search || matches(search, lot.code, lot.ten_lo) || (!!key && _loKeyOf(lot.code).includes(key))),
  )
}

export const view = () => {
  const years = [...new Set(lotEntries().map((lot) => lot.namTrong))].filter(isYear).sort().reverse()
  const lots = chosen(years)
  const hectares = lots.reduce((sum, lot) => sum + (lot.dienTich ?? 0), 0)
  return html`<div class="k-bar" role="search">
      ${filters.select('team', { id: 'loFilterDoi' })} ${filters.select('point', { id: 'loFilterTo' })}
      ${selectField('loFilterNam', 'Năm trồng', choices(years, list.year, 'Mọi năm'), (value) => {
        list.year = value
        again()
      })}
      <div>
        <label class="form-label" for="loSearch">Tìm kiếm</label>
        <input class="form-control" id="loSearch" type="search" placeholder="🔍 Mã lô, tên lô…" @input=${again} />
      </div>
      ${
        modules.CAN_EDIT
          ? html`<div class="k-push">
              <button type="button" class="btn btn-primary" id="loAddBtn" @click=${() => openLoForm()}>
                + Thêm lô
              </button>
            </div>`
          : nothing
      }
    </div>
    <div class="k-strip">
      ${tool('📅 Kiểm tra năm trồng', auditLoYear)} ${tool('📍 Kiểm tra điểm tiếp nhận', auditLoTo)}
      ${
        modules.CAN_EDIT
          ? [
              tool('🧩 Gán điểm tiếp nhận từ bản đồ', assignToFromMap),
              tool('⬇ Đồng bộ từ bản đồ', openSyncLo),
              importer(),
            ]
          : nothing
      }
    </div>
    <section class="card">
      <div class="card-header k-bar align-items-center">
        <h2 class="h5 m-0">Danh mục lô</h2>
        <span class="text-secondary" role="status"
          >${showNumber(lots.length, 0)} lô · ${showNumber(hectares, 1)}
          ha${list.mapFailed ? ' · chưa nạp được bản đồ vườn cây' : ''}</span
        >
      </div>
      <div class="k-scroll">
        <table class="table table-hover k-table">
          <thead>
            <tr>
              <th>Mã lô</th>
              <th>Tên lô</th>
              <th>Đội</th>
              <th>Điểm tiếp nhận</th>
              <th>Năm trồng</th>
              <th class="k-num">Diện tích (ha)</th>
              <th>Giống</th>
              <th>Chứng chỉ</th>
              <th>Quy hoạch</th>
              <th class="text-end">Thao tác</th>
            </tr>
          </thead>
          <tbody id="loRows">
            ${rows(lots)}
          </tbody>
        </table>
      </div>
    </section>`
}

const tool = (label: string, run: () => unknown) =>
  busyButton(label, run, { look: 'btn btn-outline-secondary', busy: 'Đang xử lý…' })

const importer = () =>
  html`<button
      type="button"
      class="btn btn-outline-secondary"
      @click=${() => document.getElementById('loImpFile')?.click()}
    >
      📥 Cập nhật từ Excel</button
    ><input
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

const line = (text: unknown) =>
  html`<tr>
    <td colspan=${COLUMNS} class="text-secondary">${text}</td>
  </tr>`

function rows(lots: readonly LotEntry[]) {
  if (unread.has('lo') && !LOS.length && !frame.dataReady) return line('Đang tải…')
  if (!_canViewScope()) return line(NO_SCOPE)
  if (!lots.length) return line('Không có lô nào khớp bộ lọc.')
  const rest = lots.length - list.most
  const showMore = () => {
    list.most += 2 * PART
    redraw()
  }
  return html`${repeat(lots.slice(0, list.most), (lot) => lot.editId ?? `map ${lot.code}`, row)}
  ${
    rest > 0
      ? line(html`<button type="button" class="btn btn-link" @click=${showMore}>… và ${rest} lô nữa</button>`)
      : nothing
  }`
}

function row(lot: LotEntry) {
  const { editId, code } = lot
  return html`<tr>
    <td>
      ${lotButton(code)}
      ${
        (editId && lot.onMap) || !EudrPlots.getPlots().length
          ? nothing
          : html`<span class="k-st ${editId ? '' : 'warn'}">${editId ? 'chưa có ranh' : 'chỉ trên bản đồ'}</span>`
      }
    </td>
    <td>${lot.ten_lo}</td>
    <td>${doiName(lot.doiId) || lot.doiId}</td>
    <td>${toName(lot.toId) || lot.toId}</td>
    <td>${lot.namTrong}</td>
    <td class="k-num">${showNumber(lot.dienTich, 2)}</td>
    <td>${lot.giong}</td>
    <td>${lot.chung_chi}</td>
    <td title=${lot.qhbcChiTiet || nothing}>${lot.qhbc}</td>
    <td class="text-end">
      ${
        editId && modules.CAN_EDIT
          ? html`<button
              type="button"
              class="btn btn-link"
              aria-label="Sửa lô ${code}"
              @click=${() => openLoForm(editId)}
            >
              Sửa
            </button>`
          : nothing
      }
      ${
        editId && modules.CAN_EDIT && _isMasterAdmin()
          ? html`<button type="button" class="btn btn-link" aria-label="Xóa lô ${code}" @click=${() => delLo(editId)}>
              Xóa
            </button>`
          : nothing
      }
    </td>
  </tr>`
}

/** The map comes behind the catalog: the list does not wait for it. */
export function open() {
  const ended = (failed: boolean) => () => {
    list.mapFailed = failed
    redraw()
  }
  EudrPlots.ensureLoaded().then(ended(false), ended(true))
}

publish({ openLoForm })
