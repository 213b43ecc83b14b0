// The receipts of raw latex on the reception tab: the day's figures, the list with search and day, and the form.
import { html, nothing } from 'lit-html'
import { dateField } from '#components/fields/date-field'
import { askOnce } from '#components/dialog'
import { type Form, ModalForm } from '#components/forms/modal-form'
import { keptOverReload } from '#components/page/place'
import { failure, redraw, skeleton, typed } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { tiles } from '#components/tables/tiles'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { unroll } from '#components/tables/unroll'
import { MATERIAL_RECEIPT_FIELDS, type MaterialReceipt } from '#records/material-receipts'
import { mapPlots } from '#sanxuat/gardens/company-plots'
import { gardenChoices } from '#sanxuat/gardens/garden-choices'
import { gardens } from '#sanxuat/gardens/supplier-gardens'
import { SxPerm } from '#sanxuat/perm'
import { dayOf, showDay, today } from '#utils/dates'
import { isUnsentId } from '#utils/lists/device-list'
import { publish } from '#utils/modules'
import { mean, showNumber, sum } from '#utils/numbers'
import { notify } from '#utils/notify'
import { matchesQuery } from '#utils/text'
import {
  deleteReceipt,
  exportReceipts,
  type KeptReceipt,
  loadReceipts,
  originOfReceipt,
  receiptsReading,
  readOlder,
  receipts,
  receiptsOfDay,
  storeReceipt,
} from './material-receipts'
import { typedTwice } from './core/receipts'
import { netWeight as followsWeighings } from './net-weight'
import { dryWeightOf } from './receipt-correction'

// ---- list

/** One or the other: each looks through the whole list. */
const wanted = { text: '', day: '' }
/** What another module had drawn in place of the list. */
let given: readonly KeptReceipt[] | undefined

/**
 * Both filters are emptied before the new one is set, so typing a text clears the chosen day and
 * choosing a day clears the text. A list handed in by another module is dropped as well, because a
 * search is meant to go through the receipts themselves.
 */
function look(next: Partial<typeof wanted>) {
  Object.assign(wanted, { text: '', day: '' }, next)
  given = undefined
  redraw()
  // Older receipts are fetched only once something is looked for, and without waiting: the rows
  // already here are filtered and drawn first.
  if (wanted.text || wanted.day) void readOlder()
}

/**
 * A list handed in through renderReceipts passes through the same filters. An empty day lets every
 * date through.
 */
const shown = () =>
  (given ?? receipts).filter(
    (one) =>
      (!wanted.day || dayOf(one.date) === wanted.day) &&
      matchesQuery(wanted.text, one.receiptNo, one.vehicleNo, originOfReceipt(one)),
  )

/**
 * Tells "there are none" from "not known yet". Receipts at hand count as read even if the last
 * reading failed; an empty list counts only after a reading that finished without failure. The
 * tiles and the text of the empty table depend on it.
 */
const isRead = () => receipts.length > 0 || (receiptsReading.done && !receiptsReading.failed)

function stats() {
  // Taken from all receipts and not from the filtered rows, so a search or another day in the
  // filter leaves today's figures alone.
  const ofToday = receipts.filter(({ date }) => dayOf(date) === today())
  const total = (name: 'netWeight' | 'dryWeight') => sum(ofToday.map((one) => one[name]))
  // Each receipt counts the same whatever its load: 1000 kg at 30 % and 9000 kg at 40 % give 35 %,
  // not the 39 % that dry over net weight would give. Null, the case without a mean, is shown as
  // 0%.
  const drc = mean(ofToday.map(({ drcPercent }) => drcPercent))
  return tiles(
    [
      { label: '🧾 Phiếu hôm nay', value: ofToday.length, id: 'todayReceipts' },
      { label: '⚖️ KL ròng hôm nay', value: total('netWeight'), decimals: 0, unit: 'kg', id: 'todayGrossWeight' },
      { label: '📦 Quy khô hôm nay', value: total('dryWeight'), decimals: 0, unit: 'kg', id: 'todayDryWeight' },
      { label: '🧪 DRC TB hôm nay', value: drc === null ? '0%' : `${showNumber(drc, 1)}%`, id: 'avgDRC' },
    ],
    'Hôm nay',
    { read: isRead() },
  )
}

/**
 * A missing weight is shown as 0.
 */
const kg = (value: number, decimals = 0) => showNumber(value || 0, decimals)

const button = (icon: string, title: string, look: string, run: () => unknown) =>
  html`<button type="button" class="btn btn-link ${look}" title=${title} data-write @click=${run}>${icon}</button>`

const columns: PlainColumn<KeptReceipt>[] = [
  {
    label: 'Số phiếu',
    // A receipt that has not reached the server is recognised by its id alone and gets a mark
    // beside its number.
    show: ({ id, receiptNo }) =>
      html`<strong>${receiptNo}</strong> ${isUnsentId(id) ? html`<span class="k-st warn">Chưa gửi</span>` : nothing}`,
  },
  { label: 'Ngày', phone: 'bare', show: ({ date }) => showDay(date) },
  { label: 'Vườn / đội', phone: 'bare', show: originOfReceipt },
  { label: 'Biển số xe', phone: 'bare', show: ({ vehicleNo }) => vehicleNo },
  { label: 'Cân vào (kg)', number: true, phone: 'none', show: ({ grossWeight }) => kg(grossWeight) },
  { label: 'Cân ra (kg)', number: true, phone: 'none', show: ({ tareWeight }) => kg(tareWeight) },
  { label: 'Ròng (kg)', number: true, show: ({ netWeight }) => kg(netWeight) },
  { label: 'DRC', number: true, show: ({ drcPercent }) => html`<strong>${showNumber(drcPercent || 0)}%</strong>` },
  {
    label: 'Khô',
    number: true,
    phone: 'first',
    show: ({ dryWeight }) => html`<strong>${kg(dryWeight, 1)} kg</strong>`,
  },
  {
    label: '',
    end: true,
    // Permissions are asked at each drawing, so the buttons follow a change of rights on the next
    // redraw. Hiding a button is not the only check: openReceiptModal is published too and asks
    // the guard itself.
    show: ({ id }) => [
      SxPerm.can('tiepnhan', 'edit') ? button('✏️', 'Sửa', '', () => openReceiptModal(id)) : nothing,
      SxPerm.offersDeletion('tiepnhan') ? button('🗑️', 'Xóa', 'text-danger', () => deleteReceipt(id)) : nothing,
    ],
  },
]
const more = unroll()

/**
 * A failed reading does not replace the list: the message stands above it and, if receipts are at
 * hand, says that the copy on this device is being shown. The skeleton appears only while there
 * are no receipts and the first reading has not finished.
 */
export const materialReceiptsPanel = () =>
  html`<div class="k-bar">
      ${filterSearch('receiptSearch', 'Tìm phiếu nhập', 'Tìm phiếu, xe, vườn…', wanted.text, (value) =>
        look({ text: value }),
      )}
      ${dateField(keptOverReload({ id: 'receiptDateFilter', label: 'Ngày', value: wanted.day, change: (day) => look({ day }) }))}
      <span class="k-push d-flex flex-wrap gap-2">
        <button type="button" class="btn btn-outline-secondary" @click=${exportReceipts}>📥 Xuất Excel</button>
        ${
          SxPerm.can('tiepnhan', 'create')
            ? html`<button type="button" class="btn btn-primary" data-write @click=${() => openReceiptModal()}>
                + Tạo phiếu nhập
              </button>`
            : nothing
        }
      </span>
    </div>
    ${
      receiptsReading.failed
        ? failure(
            'Không tải được phiếu nhập.',
            receipts.length ? 'Đang xem bản lưu trên máy này.' : 'Kiểm tra mạng rồi thử lại.',
            () => void loadReceipts(),
          )
        : nothing
    }
    ${stats()}
    <div class="card">
      ${
        !receipts.length && !receiptsReading.done
          ? skeleton()
          : table({
              columns,
              rows: shown(),
              more,
              rest: 'phiếu',
              none: isRead() ? 'Chưa có phiếu nhập nào' : 'Chưa đọc được phiếu nhập.',
              bodyId: 'receiptsTableBody',
            })
      }
    </div>`

// ---- form

const MISSING = 'Vui lòng nhập đầy đủ thông tin bắt buộc'
const kilograms = { type: 'number', amount: true, unit: 'kg' } as const
/**
 * This form has its own instance, separate from the one for manual receipts, so weights followed
 * in one form do not mix with the other's.
 */
const weighings = followsWeighings()
let open: Form | undefined
/**
 * Before the first opening there is no form to ask, and the empty object lets the dry weight field
 * be drawn all the same.
 */
const values = () => open?.data() ?? {}

const form = ModalForm.create<KeptReceipt>('receiptModal', {
  titleConfig: { create: 'Tạo Phiếu Nhập Nguyên Liệu', edit: 'Chỉnh Sửa Phiếu Nhập' },
  missing: MISSING,
  holds: MATERIAL_RECEIPT_FIELDS,
  fields: [
    { key: 'receiptNo', id: 'receiptNo', label: 'Số phiếu', required: true, autoGenerate: 'PN' },
    { key: 'date', id: 'receiptDate', label: 'Ngày', type: 'date', required: true, defaultValue: () => today() },
    { key: 'gardenId', id: 'receiptGardenId', label: 'Vườn / đội', type: 'select', required: true },
    { key: 'vehicleNo', id: 'receiptVehicle', label: 'Biển số xe' },
    {
      key: 'grossWeight',
      id: 'receiptGrossWeight',
      label: 'Cân vào',
      required: true,
      ...kilograms,
      ...weighings.gross,
    },
    { key: 'tareWeight', id: 'receiptTareWeight', label: 'Cân ra', required: true, ...kilograms, ...weighings.tare },
    {
      key: 'netWeight',
      id: 'receiptNetWeight',
      label: 'Khối lượng ròng',
      required: true,
      ...kilograms,
      ...weighings.net,
    },
    { key: 'drcPercent', id: 'receiptDRC', label: 'DRC', type: 'number', unit: '%', required: true },
    {
      key: 'dry',
      type: 'custom',
      // Evaluated on each read, so every redraw after a change shows the current figure: 2000 kg
      // at 32.5 % gives 650.0 kg. Without a DRC the box is hidden, since the result would be a
      // meaningless 0.
      get html() {
        const { netWeight, drcPercent } = values()
        return html`<div class="alert alert-success m-0" id="drcResult" ?hidden=${!drcPercent}>
          Quy khô:
          <strong id="dryWeightDisplay">${showNumber(((netWeight || 0) * (drcPercent || 0)) / 100, 1)} kg</strong>
        </div>`
      },
    },
  ],
  onChange: redraw,
  // The form is stored before weighings begins and the screen is redrawn, so that the dry weight
  // is read from the form just opened.
  onOpen(record, _id, opened) {
    open = opened
    weighings.begin(record)
    redraw()
  },
  async onSave(data, id, record) {
    const { receiptNo, date, gardenId, vehicleNo, grossWeight, tareWeight, drcPercent } = data
    // A zero counts as missing here, so both weighings and the DRC must be filled in with real
    // figures. The net weight is not part of this check and falls back to 0 below.
    if (!grossWeight || !tareWeight || !drcPercent) {
      notify(MISSING, 'error')
      return false
    }
    const netWeight = data.netWeight || 0
    // The receipts of the typed date are asked for and awaited instead of using the loaded list,
    // because a receipt may be entered for a day that the list does not reach back to.
    const twice = typedTwice({ id, date, vehicleNo, netWeight }, await receiptsOfDay(date))
    // Empty results are filtered out, so without a doubt askOnce gets an empty list.
    const doubts = [weighings.doubt(data), twice].filter(Boolean)
    if (!(await askOnce(doubts, open ?? data))) return false
    // The garden's code is looked up by id. If the garden is not in the list, the former code is
    // kept, but only while the garden is unchanged: a receipt of garden 'g1' with code 'A' keeps
    // 'A', whereas one moved to 'g2' gets an empty code instead of a wrong one.
    const next: MaterialReceipt = {
      receiptNo: receiptNo.trim(),
      date: new Date(date),
      gardenId,
      // The gardens may not have been read.
      gardenCode:
        gardens.find(({ id }) => id === gardenId)?.code ??
        (record?.gardenId === gardenId ? record?.gardenCode : undefined) ??
        '',
      vehicleNo: vehicleNo.trim(),
      grossWeight,
      tareWeight,
      netWeight,
      drcPercent,
      dryWeight: dryWeightOf({ netWeight, drcPercent }),
    }
    // The complete receipt is handed over together with the one the form was opened with, which is
    // absent for a new receipt.
    await storeReceipt(next, record)
  },
})

/** Without an id for a new receipt. */
function openReceiptModal(id?: string) {
  // The id is looked up in all receipts, not in the filtered rows, so other modules can open one
  // that the current search hides.
  const receipt = id ? receipts.find((one) => one.id === id) : undefined
  if (id && !receipt) return
  if (!SxPerm.guard('tiepnhan', id ? 'edit' : 'create')) return
  // Set anew before each opening, since gardens and plots may have been read in the meantime. The
  // receipt's own garden is passed along so that the choices can take it into account. The wording
  // of the empty choice depends on whether there are map plots.
  form.setFieldOptions('gardenId', () => [
    { value: '', label: mapPlots.length ? '-- Chọn Đội SX --' : '-- Chọn vườn cây --' },
    ...gardenChoices(receipt?.gardenId),
  ])
  // A shallow copy keeps unsaved typing out of the list; for a new receipt undefined is passed and
  // the defaults apply.
  form.open(receipt && { ...receipt })
}

// Entry points for other modules. Those that once-drawn parts would need, such as the statistics
// and the dry weight, are plain redraws, because both are worked out while drawing.
publish({
  // Called without a list, it returns the panel to its own receipts.
  renderReceipts(list?: readonly KeptReceipt[]) {
    given = list
    redraw()
  },
  updateReceiptStats: redraw,
  // Reads the text from the field on the page, and through look it also clears a chosen day.
  searchReceipts: () => look({ text: typed('receiptSearch') }),
  filterReceipts: () => look({ day: typed('receiptDateFilter') }),
  openReceiptModal,
  editReceipt: openReceiptModal,
  calculateDryWeight: redraw,
  saveReceipt: form.save,
  closeReceiptModal: form.close,
})
