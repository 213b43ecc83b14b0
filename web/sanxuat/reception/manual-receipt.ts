// A receipt typed in for a truck that the weighbridge system does not know.
import { html } from 'lit-html'
import { askOnce, showConfirm } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { type Form, ModalForm } from '#components/forms/modal-form'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { FACTORY_RECEIPT_FIELDS, FACTORY_RECEIPTS, type FactoryReceipt } from '#records/factory-receipts'
import { SxPerm } from '#sanxuat/perm'
import { updateStamps, storeRecord } from '#sanxuat/own-records'
import { db, deleteDoc, doc } from '#utils/db'
import { modules, publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { type Receipt, typedTwice } from '#sanxuat/reception/core/receipts'
import { netWeight as followsWeighings } from './net-weight'
import { correctReceipt, dryWeightOf } from './receipt-correction'
import { factoryReceipts, followDay, loadFactoryReceipts, reception } from './reception-day'

const subTypes = [
  { value: 'chen', label: 'Mủ chén' },
  { value: 'day', label: 'Mủ dây' },
  { value: 'dong', label: 'Mủ đông' },
  { value: 'dat', label: 'Mủ đất' },
]
/**
 * Spread before the handlers of each weighing field below, so an equally named property from
 * weighings would win.
 */
const kilograms = { type: 'number', amount: true, unit: 'kg' } as const
/**
 * One instance serves the whole form: its gross, tare and net parts are spread into the three
 * fields, begin starts it on each opening, and doubt is asked on saving.
 */
const weighings = followsWeighings()

/**
 * Undefined until the form is first opened, hence the empty object that values falls back to.
 */
let open: Form | undefined

const values = () => open?.data() ?? {}
/**
 * Kept unrounded for the live display: 1000 kg at 35 % gives 350. Empty or unreadable input counts
 * as 0 instead of showing NaN.
 */
const dry = () => (Number(values().netWeight) || 0) * ((Number(values().drcPercent) || 0) / 100)

const form = ModalForm.create<Record<string, unknown>>('manualReceiptModal', {
  reopen: (id) => openManualReceiptModal(id),
  titleConfig: { create: 'Thêm Phiếu Cân Thủ Công', edit: 'Sửa Phiếu Cân' },
  missing: 'Vui lòng nhập đầy đủ thông tin bắt buộc',
  holds: FACTORY_RECEIPT_FIELDS,
  fields: [
    { key: 'receiptNo', id: 'mrReceiptNo', label: 'Số phiếu', required: true, autoGenerate: 'PC' },
    { key: 'date', id: 'mrDate', label: 'Ngày', type: 'date', required: true, defaultValue: () => reception.day },
    { key: 'vehicleNo', id: 'mrVehicle', label: 'Biển số xe', required: true },
    { key: 'plantation', id: 'mrPlantation', label: 'Đơn vị giao', required: true },
    {
      key: 'materialType',
      id: 'mrMaterialType',
      label: 'Loại mủ',
      type: 'select',
      defaultValue: 'latex',
      options: [
        { value: 'latex', label: 'Mủ nước' },
        { value: 'misc', label: 'Mủ tạp' },
      ],
    },
    {
      key: 'miscSubType',
      id: 'mrMiscSubType',
      label: 'Loại mủ tạp',
      type: 'select',
      placeholder: '-- Chọn loại --',
      options: subTypes,
      // Hiding the field need not clear it: a sub-type picked before switching back to latex may
      // remain in the data, so store blanks it for anything but 'misc'.
      hidden: ({ materialType }) => materialType !== 'misc',
    },
    { key: 'grossWeight', id: 'mrGrossWeight', label: 'Cân vào', ...kilograms, ...weighings.gross },
    { key: 'tareWeight', id: 'mrTareWeight', label: 'Cân ra', ...kilograms, ...weighings.tare },
    { key: 'netWeight', id: 'mrNetWeight', label: 'Khối lượng ròng', ...kilograms, ...weighings.net },
    { key: 'drcPercent', id: 'mrDRC', label: 'DRC', type: 'number', unit: '%' },
    {
      key: 'dry',
      type: 'custom',
      // A getter, so that the figure is worked out anew whenever the property is read. A plain
      // value would be fixed when the module loads, before a form is open.
      get html() {
        return html`<div class="alert alert-success m-0" id="mrDrcResult" ?hidden=${!values().drcPercent}>
          Quy khô: <strong id="mrDryDisplay">${showNumber(dry(), 1)} kg</strong>
        </div>`
      },
    },
  ],
  onChange: redraw,
  // The opened form is remembered before the redraw, because the dry weight is read through it;
  // the other way round the redraw would use the form opened before.
  onOpen: (record, _id, opened) => {
    open = opened
    weighings.begin(record)
    redraw()
  },
  onSave: (data, id, shown) => store(data as Partial<FactoryReceipt>, id, shown),
})

/** Without an id for a new receipt. */
export function openManualReceiptModal(id?: string) {
  // Only receipts already loaded can be edited; an unknown id ends without opening anything.
  const receipt = id ? factoryReceipts.find((one) => one.id === id) : undefined
  if (id && !receipt) return
  if (!SxPerm.guard('tiepnhan', id ? 'edit' : 'create')) return
  // A new receipt takes its default date from reception.day, so the day is brought up to date
  // before the form opens. An edited receipt keeps its own date and needs no such step.
  if (!id && followDay(reception)) loadFactoryReceipts()
  // The form gets a shallow copy, so changes to its fields cannot show up in the loaded list
  // before they are saved.
  form.open(receipt && { ...receipt })
}

/**
 * Checks the weights, asks about doubts, then builds a complete record and stores either all of it
 * or just the changes. It returns false whenever nothing was stored.
 */
async function store(data: Partial<FactoryReceipt>, id?: string, shown: Record<string, unknown> = {}) {
  const { receiptNo = '', vehicleNo = '', plantation = '', materialType = 'latex', miscSubType = '' } = data
  const { netWeight, drcPercent } = { netWeight: data.netWeight || 0, drcPercent: data.drcPercent || 0 }
  // Either weight is enough: a truck that has only been weighed in has a gross weight but no net
  // weight yet.
  if (!netWeight && !data.grossWeight) {
    showToast('Nhập khối lượng của xe', 'error')
    return false
  }
  // The id goes along so that a receipt being corrected can be told apart from a second one for
  // the same truck. The comparison covers the loaded receipts only.
  const twice = typedTwice({ id, date: data.date, vehicleNo, netWeight }, factoryReceipts)
  // Both doubts are collected first, so the user answers one question instead of two in a row.
  const doubts = [weighings.doubt(data), twice].filter(Boolean)
  if (!(await askOnce(doubts, open ?? data))) return false
  const record: FactoryReceipt = {
    receiptNo: receiptNo.trim(),
    date: data.date!,
    vehicleNo: vehicleNo.trim(),
    plantation: plantation.trim(),
    factory: modules.currentFactory ?? '',
    materialType,
    miscSubType: materialType === 'misc' ? miscSubType : '',
    grossWeight: data.grossWeight || 0,
    tareWeight: data.tareWeight || 0,
    netWeight,
    drcPercent,
    dryWeight: dryWeightOf({ netWeight, drcPercent }),
    source: 'MANUAL',
    status: 'weighed',
    assignedTo: '',
  }
  // Where the receipt has nothing the form has '' or 0: a colleague may have weighed it since.
  const isTyped = ([name, value]: [string, unknown]) => (value || '') !== (shown[name] || '')
  // Only values that differ from those shown are written. With 120 shown and the field cleared, 0
  // is written; with nothing shown and 0 in the form, the field is left out. A changed net weight
  // or DRC brings a new dryWeight along, as that was worked out in the record above.
  const changes = Object.fromEntries(Object.entries(record).filter(isTyped))
  const { status, assignedTo } = record
  // Status and assignee are passed apart from the changes when correcting, together with fresh
  // update stamps; a new receipt is stored whole.
  const saved = id
    ? await correctReceipt(doc(db, FACTORY_RECEIPTS, id), changes, { status, assignedTo, ...updateStamps() }, { shown })
    : await storeRecord(FACTORY_RECEIPTS, record)
  // A falsy result is reported as kept offline, not as an error, and the list is reloaded in both
  // cases.
  if (saved) showToast(id ? 'Cập nhật thành công!' : 'Tạo phiếu thành công!', 'success')
  else showToast('Đã lưu offline!', 'warning')
  loadFactoryReceipts()
}

/** A truck that was entered twice, or at the wrong factory. */
export async function deleteManualReceipt({ id, receiptNo }: Pick<Receipt, 'id' | 'receiptNo'>) {
  // The permission is checked before the question, so nobody is asked to confirm a deletion they
  // may not carry out.
  if (!SxPerm.guard('tiepnhan', 'delete')) return
  if (!(await showConfirm(`Xóa phiếu ${receiptNo}?`))) return
  try {
    await deleteDoc(doc(db, FACTORY_RECEIPTS, id))
    showToast('Đã xóa!', 'success')
  } catch (error) {
    showToast(`Lỗi xóa dữ liệu: ${reasonOf(error)}`, 'error')
  }
}

// calcManualDry and toggleMiscSubType need no work of their own: the dry weight and the hidden
// state are both worked out while drawing, so a redraw is enough.
publish({
  openManualReceiptModal,
  calcManualDry: redraw,
  toggleMiscSubType: redraw,
  saveManualReceipt: form.save,
  closeManualReceiptModal: form.close,
})
