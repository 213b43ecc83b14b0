// Delivery notes of the field: what is on its way to the factory, and the day's figures.
import { html, nothing } from 'lit-html'
import { dataTable, type Table } from '#components/tables/data-table'
import { formsOpenBy } from '#components/forms/field-form'
import { failure, redraw, skeleton } from '#components/screens'
import { hasBeenRead } from '#components/tables/server-list'
import { tiles } from '#components/tables/tiles'
import { deliveryStatuses } from '#records/delivery-notes'
import { dayFigures } from '#sanxuat/deliveries/core/delivery-notes'
import { deliveryAge } from '#sanxuat/labels'
import { SxPerm } from '#sanxuat/perm'
import { DELIVERY_FORM, loadPlotsForSession, onPlotCheckboxChange, openDelivery } from './delivery-form'
import {
  allNotes,
  deleteDelivery,
  deliveries,
  exportDeliveries,
  loadDeliveries,
  materialNames,
  type StoredNote,
  noteList,
  plotText,
  readOlder,
} from './deliveries'
import { instantOf, showDay, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { onChanged } from '#utils/news'

const statusLooks: Record<string, string> = { pending: 'warn', in_transit: 'info', received: 'ok' }

function plotsCell(names: unknown) {
  const list = Array.isArray(names) ? (names as string[]) : []
  // Up to two names are written out. Of four, the first two are shown with (+2) behind them, and
  // the full list is in the title.
  if (list.length < 3) return plotText(list)
  return html`<span title=${plotText(list)}>${plotText(list.slice(0, 2))}... (+${list.length - 2})</span>`
}

/**
 * Gives a function, so the right is asked for when the table needs it and not once while the
 * module loads.
 */
const may = (action: string) => () => SxPerm.can('giaonhan', action)

/** The older notes could not be read. */
let isCut = false
/** The list begins with the newest notes; who looks for one finds the others, too. */
async function lookUp() {
  // Compared after the reading, so that the table gets new data only if older notes have really
  // been added.
  const before = allNotes().length
  const isRead = await readOlder()
  // Set anew with each search, so the warning in the view goes away once a later reading succeeds.
  isCut = !isRead
  redraw()
  if (allNotes().length !== before) renderDeliveries()
}

/**
 * The table keeps its own copy of the rows. New notes appear only through renderDeliveries; a
 * redraw alone does not hand them over.
 */
const table: Table<StoredNote> = dataTable<StoredNote>({
  onLookUp: lookUp,
  pageSize: 25,
  emptyIcon: '📋',
  emptyText: 'Chưa có phiếu giao nhận nào',
  searchPlaceholder: 'Tìm theo số phiếu, đội, biển số xe...',
  toolbar: {
    // A getter, so the right to create is asked for each time the toolbar is read. Without it
    // there is no handler.
    get onCreate() {
      // Wrapped so that openDelivery gets no argument: whatever a click passes on would be taken
      // for the id of a note.
      return SxPerm.can('giaonhan', 'create') ? () => openDelivery() : undefined
    },
    createLabel: '+ Tạo Phiếu Giao Nhận',
    buttons: [{ label: '📥 Xuất Excel', onClick: () => void exportDeliveries(table.chosenOf) }],
  },
  filters: [
    {
      key: 'materialType',
      label: 'Loại mủ',
      options: [
        { value: '', label: 'Tất cả loại mủ' },
        { value: 'latex', label: 'Mủ nước' },
        { value: 'coagulum', label: 'Mủ đông' },
      ],
    },
    {
      key: 'status',
      label: 'Trạng thái',
      options: [
        { value: '', label: 'Tất cả trạng thái' },
        ...Object.entries(deliveryStatuses).map(([value, label]) => ({ value, label })),
      ],
    },
  ],
  columns: [
    { key: 'deliveryNo', header: 'Số Phiếu', bold: true, sortable: true, searchable: true },
    {
      key: 'tappingTime',
      header: 'Ngày',
      type: 'date',
      sortable: true,
      exportFormat: (time) => showDay(time),
      phone: 'bare',
    },
    { key: 'gardenCode', header: 'Đội SX', sortable: true, searchable: true, phone: 'bare' },
    {
      key: 'tappingSession',
      header: 'Phiên',
      format: (session) =>
        session ? html`<span class="badge fs-6 fw-normal text-bg-light border">${session}</span>` : '',
      // The cell is a template with a badge, so the export takes the plain session instead.
      exportFormat: (session) => session,
    },
    {
      key: 'plotNames',
      header: 'Lô Thu Hoạch',
      type: 'html',
      format: plotsCell,
      exportFormat: plotText,
      phone: 'bare',
    },
    {
      key: 'materialType',
      header: 'Loại Mủ',
      type: 'badge',
      badgeMap: { latex: { label: materialNames.latex, cls: 'info' }, coagulum: { label: materialNames.coagulum } },
      phone: 'bare',
    },
    { key: 'grossWeight', header: 'TL Thô', type: 'number', sortable: true },
    {
      key: 'drcPercent',
      header: 'DRC',
      type: 'number',
      sortable: true,
      // A DRC of 0 or none leaves the cell empty, unlike the dry weight, where a missing figure is
      // shown as 0 kg.
      format: (drc) => (drc ? `${showNumber(drc, 1)}%` : ''),
    },
    {
      key: 'dryWeight',
      header: 'TL Khô',
      type: 'number',
      sortable: true,
      format: (dry) => `${showNumber(dry || 0, 1)} kg`,
      phone: 'first',
    },
    {
      key: 'status',
      header: 'Trạng Thái',
      type: 'badge',
      badgeMap: Object.fromEntries(
        Object.entries(deliveryStatuses).map(([value, label]) => [value, { label, cls: statusLooks[value] }]),
      ),
      phone: 'bare',
    },
    { key: 'vehicleNo', header: 'Biển Số Xe', searchable: true, phone: 'bare' },
    {
      key: 'actions',
      header: 'Thao Tác',
      type: 'actions',
      actions: [
        { icon: '✏️', title: 'Sửa', cls: 'edit', visible: may('edit'), onClick: ({ id }) => openDelivery(id) },
        {
          icon: '🗑️',
          title: 'Xóa',
          cls: 'delete',
          // Deletion has a question of its own in SxPerm, so it does not go through may as editing
          // does.
          visible: () => SxPerm.offersDeletion('giaonhan'),
          onClick: ({ id }) => deleteDelivery(id),
        },
      ],
    },
  ],
})

/**
 * Tells a list that is empty from one that has not been read yet. Until it is true, the figures
 * are hidden and the table waits.
 */
const known = () => hasBeenRead(noteList)
/**
 * The rows are copied, so the table doesn't work on the shared list itself. The default is
 * evaluated at each call and so takes the notes as they are then.
 */
const renderDeliveries = (list: readonly StoredNote[] = allNotes()) => table.setData([...list])

function stats() {
  // The day is taken anew with each draw, so a page left open past midnight changes over at its
  // next redraw. Only deliveries counts here, not the older notes that a search has added.
  const day = dayFigures(deliveries, today())
  const kg = (value: number) => showNumber(value, 0)
  const part = (label: string, id: string, value: string) => html`${label} <strong id=${id}>${value}</strong>`
  // An average is null when the day has nothing to make it from: DRC is then shown as 0, pH and
  // NH₃ as a dash.
  return html`${tiles(
      [
        { label: '📋 Phiếu hôm nay', value: day.count, id: 'todayDeliveries' },
        { label: '💧 Mủ nước', value: kg(day.latex), unit: 'kg', id: 'totalLatexDelivered' },
        { label: '🧱 Mủ đông', value: kg(day.coagulum), unit: 'kg', id: 'totalCoagDelivered' },
        { label: '⚖️ Quy khô', value: kg(day.dry), unit: 'kg', id: 'totalDryDelivered' },
      ],
      'Hôm nay',
      { line: true, read: known() },
    )}
    <div ?hidden=${!known()} class="d-flex flex-wrap column-gap-5 row-gap-1">
      <span>
        💧 ${part('DRC TB', 'avgLatexDRC', `${day.latexDrc === null ? 0 : showNumber(day.latexDrc, 1)}%`)} ·
        ${part('Loại 1', 'latexGrade1', kg(day.grade1))} kg · ${part('Loại 2', 'latexGrade2', kg(day.grade2))} kg ·
        ${part('pH', 'latexAvgPH', day.ph === null ? '-' : showNumber(day.ph, 1))} ·
        ${part('NH₃', 'latexAvgNH3', day.nh3 === null ? '-' : showNumber(day.nh3, 3))}
      </span>
      <span>
        🧱 ${part('DRC TB', 'avgCoagDRC', `${day.coagulumDrc === null ? 0 : showNumber(day.coagulumDrc, 1)}%`)} ·
        ${part('Khối', 'coagBlock', kg(day.block))} kg · ${part('Chén', 'coagCup', kg(day.cup))} kg ·
        ${part('Dây', 'coagScrap', kg(day.scrap))} kg · ${part('Tạp', 'coagMisc', kg(day.misc))} kg
      </span>
    </div>`
}

/** Loads that have not arrived: latex keeps for hours only. */
const MAX_SHOWN = 8
/**
 * Latex that has not been received, the longest waiting first. Coagulum is left out.
 */
function timeline() {
  // A note without a usable time counts as 0 and so comes before all the dated ones.
  const tapped = ({ tappingTime }: StoredNote) => instantOf(tappingTime)?.getTime() ?? 0
  // The filter makes a new array, so the sorting does not disturb the order of deliveries.
  const waiting = deliveries
    .filter(({ status, materialType }) => status !== 'received' && materialType === 'latex')
    .sort((one, other) => tapped(one) - tapped(other))
  if (!waiting.length) return nothing
  // With ten waiting, eight are listed and the last entry says that there are 2 more.
  return html`<div
    class="k-bar align-items-center"
    id="deliveryTimeline"
    role="list"
    aria-label="Mủ nước chưa tiếp nhận"
  >
    <strong>Chưa tiếp nhận:</strong>
    ${waiting
      .slice(0, MAX_SHOWN)
      .map((note) => html`<span role="listitem">${note.vehicleNo || note.deliveryNo} ${deliveryAge(note)}</span>`)}
    ${waiting.length > MAX_SHOWN ? html`<span>… và ${waiting.length - MAX_SHOWN} phiếu nữa</span>` : nothing}
  </div>`
}

/**
 * After a failed load the table is still shown: with the copy from this device if there is one,
 * otherwise empty below the message, which offers load again. The skeleton is only for a list that
 * is neither read nor failed.
 */
export const view = () =>
  html`${stats()} ${timeline()}
  ${noteList.problem ? failure('Không tải được phiếu giao nhận.', known() ? 'Đang hiện bản lưu trên máy.' : 'Kiểm tra mạng rồi thử lại.', load) : nothing}
  ${isCut ? html`<p class="alert alert-warning py-2">Chưa tải được các phiếu cũ: chỉ tìm trong ${deliveries.length} phiếu mới nhất.</p>` : nothing}
  ${known() || noteList.problem ? table.view() : html`<div class="card">${skeleton()}</div>`}`

/**
 * Shows the notes at hand first, so that opening the tab again doesn't wait for the network, and
 * hands the table the fresh ones afterwards. Opening, news of changed notes and the retry all come
 * through here.
 */
async function load() {
  if (deliveries.length) renderDeliveries()
  await loadDeliveries()
  // If nothing could be read, the table is left as it was; the view reports the problem from
  // noteList.
  if (known()) renderDeliveries()
}
export const open = load
onChanged('deliveryNotes', load)
// openDelivery names its kept input with this same prefix and the id of the note, so both must use
// the one constant. It treats an empty id as none, which suits the name of a new note, where
// nothing follows the prefix.
formsOpenBy(DELIVERY_FORM, openDelivery)

/**
 * The functions of this tab for callers that reach them by name through modules. A renamed key
 * would break such a caller without an error at the import.
 */
export const TabDelivery = {
  loadDeliveries: load,
  renderDeliveries,
  updateDeliveryStats: redraw,
  // Drops its arguments, so that it always means a new note; editDelivery takes the id.
  openDeliveryModal: () => openDelivery(),
  editDelivery: openDelivery,
  deleteDelivery,
  exportDeliveries,
  /** The open form follows what is typed; these draw it at once. */
  toggleMaterialFields: redraw,
  calculateDeliveryDry: redraw,
  updateNH3Hints: redraw,
  validateConcentrateGrade: redraw,
  updateCoagQualityHint: redraw,
  onDeliveryGardenChange: redraw,
  onPlotCheckboxChange,
  loadPlotsForSession,
}

publish({ TabDelivery })
