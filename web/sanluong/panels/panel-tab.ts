// Tapping panels: the list with its filters, and the ways into form, checks and workbooks.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { drawLater } from '#components/tables/behind'
import { choices } from '#components/choices'
import { dataTable, type Action, type Column } from '#components/tables/data-table'
import { busyButton } from '#components/busy-button'
import { empty, redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { doiName, toName, workerName } from '#sanluong/core/names'
import { panelKindOf, isVacant, panelKindNames, sessionOf, type PanelKind } from '#sanluong/panels/core/panel-code'
import { catalogVersion, PCS, TRASHED_PANELS, ENDED_PANELS, PHIEN_SET, type WithId } from '#sanluong/page'
import { mayEditPanel, hasScope, noScopeNotice, scopeTest } from '#sanluong/rights'
import type { Panel } from '#records/panels'
import { showDay } from '#utils/dates'
import { me } from '#utils/me'
import { showNumber } from '#utils/numbers'
import { openPcCheck, openPcTrung } from './panel-checks'
import { openPanelForm } from './panel-form'
import { delPc, purgePc, reopenPc, restorePc } from './panel-life-cycle'
import { onPcImportFile } from './panel-import-dialog'
import { openPcImpUndo } from './panel-import-undo'
import { openPanelHistory } from './panel-history'
import { ledgerNote, refreshAssignNote } from './panel-ledger'
import { openDoiSoat } from './panel-reconcile'
import { openTrongList } from './vacant-panels'
import './worker-transfer' // offered by name
import { chosenPanels, panelFilter, panelUnits, type PanelList } from './panel-list'
import { exportPcTemplate } from './panel-template'

const nameOf = (panel: Panel) => panel.ten_congnhan || workerName(panel.idnhanvien)

/** What the table shows of a panel. */
const rowOf = (panel: WithId<Panel>) => ({
  ...panel,
  doi: doiName(panel.idphongban),
  to: toName(panel.idbophan),
  phien: sessionOf(panel),
  loai: panelKindNames[panelKindOf(panel)],
  /** Searched and sorted by. */
  cn: isVacant(panel) ? '' : `${nameOf(panel)} ${panel.idnhanvien}`,
  panel,
})
type Shown = ReturnType<typeof rowOf>

const tapper = (_: string, { panel }: Shown) =>
  isVacant(panel)
    ? html`<span class="k-st warn">Phần cạo trống</span>`
    : html`${nameOf(panel)} <span class="text-secondary">${panel.idnhanvien}</span>`

const days = (_: unknown, { panel }: Shown) =>
  panelFilter.shown === 'live' && panel.ngay_hethieuluc
    ? `${showDay(panel.ngay_hieuluc)} – ${showDay(panel.ngay_hethieuluc)}`
    : showDay(panel.ngay_hieuluc)

const history: Action<Shown> = {
  icon: '📜',
  title: 'Sản lượng & lịch sử phần cạo',
  onClick: ({ idvc_phancao }) => openPanelHistory(idvc_phancao),
}

const actions: Record<PanelList, Action<Shown>[]> = {
  live: [
    {
      icon: '✎',
      cls: 'edit',
      title: 'Sửa, đổi công nhân',
      onClick: ({ id }) => openPanelForm(id),
      visible: mayEditPanel,
    },
    history,
    { icon: '🗑', cls: 'delete', title: 'Lưu trữ', onClick: ({ id }) => delPc(id), visible: () => me.may('garden') },
  ],
  ended: [{ icon: '↩ Mở lại', cls: 'edit', onClick: ({ id }) => reopenPc(id), visible: mayEditPanel }, history],
  trash: [
    { icon: '♻ Khôi phục', cls: 'edit', onClick: ({ id }) => restorePc(id), visible: mayEditPanel },
    {
      icon: '🗑',
      cls: 'delete',
      title: 'Xóa vĩnh viễn',
      onClick: ({ id }) => purgePc(id),
      visible: () => me.may('garden'),
    },
  ],
}

const columns = (shown: PanelList): Column<Shown>[] => [
  { key: 'idvc_phancao', header: 'Mã phần cạo', bold: true, sortable: true, searchable: true },
  { key: 'idvc_danhmuc_lo', header: 'Lô', sortable: true, phone: 'none' },
  { key: 'doi', header: 'Đội', sortable: true, phone: 'none' },
  { key: 'to', header: 'Điểm tiếp nhận', sortable: true, phone: 'bare' },
  { key: 'phien', header: 'Phiên', sortable: true },
  { key: 'loai', header: 'Loại', sortable: true },
  { key: 'cn', header: 'Công nhân', sortable: true, searchable: true, format: tapper, phone: 'first' },
  ...(shown === 'live'
    ? ([
        { key: 'dien_tich', header: 'Diện tích (ha)', type: 'number', decimals: 2 },
        { key: 'so_cay_cao', header: 'Số cây', type: 'number', decimals: 0 },
      ] as const)
    : []),
  // Beside a panel that changes soon stands its next period.
  {
    key: 'ngay_hieuluc',
    header: shown === 'live' ? 'Hiệu lực' : 'Từ ngày',
    type: 'date',
    sortable: true,
    format: days,
  },
  ...(shown === 'live' ? [] : [{ key: 'ngay_hethieuluc', header: 'Đến ngày', type: 'date', sortable: true } as const]),
  ...(shown === 'trash' ? [{ key: 'archiveReason', header: 'Lý do lưu trữ' }] : []),
  { key: 'id', header: '', type: 'actions', actions: actions[shown] },
]

const table = dataTable<Shown>({
  columns: columns('live'),
  pageSize: 50,
  searchPlaceholder: 'Mã hoặc công nhân…',
  emptyIcon: '✂️',
  emptyText: 'Không có phần cạo nào khớp lọc.',
})

/** What the tab last showed. */
let drawn = ''
let isOld = false
let columnsOf: PanelList = 'live'
/** Within the person's scope, whatever the filters say. */
const counts: Record<PanelList, number> = { live: 0, ended: 0, trash: 0 }

function refresh() {
  const now = [catalogVersion, panelUnits.team, panelUnits.point, panelUnits.lot, ...Object.values(panelFilter)].join(
    '|',
  )
  if (now === drawn) return
  drawn = now
  isOld = true
  const mine = scopeTest()
  Object.assign(counts, {
    live: PCS.filter(mine).length,
    ended: ENDED_PANELS.filter(mine).length,
    trash: TRASHED_PANELS.filter(mine).length,
  })
}

function panels() {
  if (isOld) {
    isOld = false
    if (columnsOf !== panelFilter.shown) table.updateColumns(columns((columnsOf = panelFilter.shown)))
    table.setData(chosenPanels().map(rowOf))
  }
  return table.view()
}

const box = (id: string, shown: PanelList, label: string) =>
  html`<label class="form-check m-0">
    <input
      class="form-check-input"
      type="checkbox"
      id=${id}
      .checked=${panelFilter.shown === shown}
      @change=${({ target }: Event) => {
        panelFilter.shown = (target as HTMLInputElement).checked ? shown : 'live'
        redraw()
      }}
    />
    <span class="form-check-label">${label} (${showNumber(counts[shown])})</span>
  </label>`

const importButtons = html`${button(
    '📥 Nhập Excel',
    ({ target }: Event) => ((target as HTMLElement).nextElementSibling as HTMLInputElement).click(),
    { id: 'pcImpBtn' },
  )}<input
    type="file"
    accept=".xlsx,.xls,.csv"
    aria-label="File phần cạo"
    hidden
    @change=${({ target }: Event) => onPcImportFile(target as HTMLInputElement)}
  />
  ${busyButton('↩ Hoàn tác nhập', openPcImpUndo, {
    id: 'pcUndoBtn',
    look: 'btn btn-outline-secondary',
    busy: 'Đang hoàn tác…',
  })}`

export function view() {
  if (!hasScope()) return empty(noScopeNotice(), nothing, '🔒')
  refresh()
  const kinds = (['chinh', 'phu'] as const).map((value) => ({ value, label: panelKindNames[value] }))
  return html`<div class="k-bar align-items-end mb-2">
      ${panelUnits.select('team', { id: 'pcFilterDoi' })} ${panelUnits.select('point', { id: 'pcFilterTo' })}
      ${panelUnits.select('lot', { id: 'pcFilterLo' })}
      ${selectField(
        'pcFilterPhien',
        'Phiên',
        choices(PHIEN_SET, panelFilter.session, 'Mọi phiên'),
        (session) => (panelFilter.session = session),
      )}
      ${selectField(
        'pcFilterLoai',
        'Loại',
        choices(kinds, panelFilter.kind, 'Chính và phụ'),
        (kind) => (panelFilter.kind = kind as PanelKind),
      )}
      ${
        me.may('garden.edit')
          ? button('+ Thêm phần cạo', () => openPanelForm(), { look: 'btn btn-primary k-push', id: 'pcAddBtn' })
          : nothing
      }
    </div>
    <div class="k-bar align-items-center mb-2">
      <span><b>${showNumber(counts.live)}</b> phần cạo đang hiệu lực</span>
      ${box('pcShowEnded', 'ended', 'Đã hết hiệu lực')} ${box('pcShowTrash', 'trash', '🗄 Thùng rác')}
      <span class="k-push k-strip">
        ${button('🪹 Phần cạo trống', openTrongList)} ${button('🔁 Phiên cạo trùng', openPcTrung)}
        ${button('🔎 Kiểm tra mã', openPcCheck)}
        ${busyButton('🧮 Đối soát', openDoiSoat, { look: 'btn btn-outline-secondary', busy: 'Đang so…' })}
        ${busyButton('📄 Tải mẫu Excel', exportPcTemplate, { look: 'btn btn-outline-secondary', busy: 'Đang tạo…' })}
        ${me.may('garden.edit') ? importButtons : nothing}
      </span>
    </div>
    ${drawLater(panels)} ${ledgerNote()}`
}

export const open = () => void refreshAssignNote()
