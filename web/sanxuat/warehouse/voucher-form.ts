// The form of a warehouse voucher.
import { askOnce } from '#components/dialog'
import { type Form, ModalForm } from '#components/forms/modal-form'
import { VOUCHER_FIELDS, voucherTypes } from '#records/warehouse-vouchers'
import { SxPerm } from '#sanxuat/perm'
import { productLabel } from '#sanxuat/lots/factory-lots'
import { lotCode, lotDay, lotYear } from '#sanxuat/lots/core/finished-lots'
import { dayOf, showDay, today } from '#utils/dates'
import { codeIn } from '#utils/documents/declared'
import { showNumber } from '#utils/numbers'
import { lotsHere, productsHere, saveVoucher, type VoucherValues, warehouse } from './warehouse-stock'

/**
 * Set in onOpen and cleared in onClose, so saveWarehouse and closeWarehouseModal do nothing while
 * no form is open.
 */
let form: Form | undefined
/** Of the open form: what was asked already. */
let asked = {}

const modal = ModalForm.create<Record<string, unknown>>('warehouseModal', {
  reopen: (id) => openWarehouseModal(id),
  titleConfig: { create: 'Tạo Phiếu Xuất/Nhập Kho', edit: 'Chỉnh Sửa Phiếu Kho' },
  missing: 'Vui lòng nhập đầy đủ thông tin bắt buộc',
  holds: VOUCHER_FIELDS,
  fields: [
    { key: 'id', id: 'warehouseId', type: 'hidden' },
    { key: 'code', id: 'warehouseCode', label: 'Mã phiếu', required: true, autoGenerate: 'PK' },
    {
      key: 'type',
      id: 'warehouseType',
      label: 'Loại phiếu',
      type: 'select',
      defaultValue: 'in',
      options: Object.entries(voucherTypes).map(([value, label]) => ({ value, label })),
    },
    { key: 'date', id: 'warehouseDate', label: 'Ngày', type: 'date', required: true, defaultValue: () => today() },
    { key: 'product', id: 'warehouseProduct', label: 'Sản phẩm', type: 'select', required: true, defaultValue: '' },
    { key: 'batchNo', id: 'warehouseBatchNo', label: 'Số lô' },
    {
      key: 'quantity',
      id: 'warehouseQuantity',
      label: 'Số lượng',
      type: 'number',
      required: true,
      unit: 'kg',
      amount: true,
    },
    { key: 'location', id: 'warehouseLocation', label: 'Vị trí kho' },
    { key: 'notes', id: 'warehouseNotes', label: 'Ghi chú', type: 'textarea', rows: 2, full: true },
  ],
  // A fresh object for each opening: an answer given for one voucher must not settle the same
  // doubt for the next.
  onOpen(_record, _id, opened) {
    form = opened
    asked = {}
  },
  onClose: () => (form = undefined),
  onSave: async (data, id, shown = {}) => {
    if (!SxPerm.guard('kho', id ? 'edit' : 'create')) return false
    const text = (key: string) => String(data[key] ?? '').trim()
    const { type, date, product, quantity } = data
    const { code } = data
    const names = ['batchNo', 'product', 'date', 'type'] as const
    // A new voucher has its lot looked up on every save, a stored one only when one of these four
    // fields differs from what the form showed. Correcting just the notes therefore leaves the
    // link to the lot as it was.
    const isNamed = !id || names.some((key) => data[key] !== (shown[key] ?? ''))
    // An empty batch number gives an empty list, so lot and other are both undefined. A second
    // match makes the number ambiguous, and the save stops with both years named on the field.
    const [lot, other] = isNamed ? lotsHere({ type, date, product, batchNo: data.batchNo }) : []
    if (other) {
      const years = [lot!, other].map((one) => `${lotCode(one)}/${lotYear(one)} (đóng ${showDay(lotDay(one))})`)
      form?.setFieldError('batchNo', `Hai năm có lô này. Ghi ${years.join(' hoặc ')}.`)
      return false
    }
    // Runs of bought lots have a dash in their code that nobody types.
    const batchNo = lot ? codeIn(VOUCHER_FIELDS, 'batchNo', lotCode(lot), String(shown.batchNo ?? '')) : data.batchNo
    // A changed name that matches no lot stores an empty id, which cuts the old link instead of
    // leaving the voucher on the wrong lot.
    const lotId = isNamed ? (lot?.id ?? '') : (shown.lotId ?? '')
    const goods = { batchNo, lotId, type, date, product, quantity }
    const values = { code, ...goods, location: text('location'), notes: text('notes') }
    // Of a stored voucher only what was changed: somebody else may have corrected the rest.
    const changes = Object.entries(values).filter(([key, value]) => !id || value !== (shown[key] ?? ''))
    // Undefined until the stock is reckoned, and for a product that is not in its list. Both
    // doubts below are skipped then, as there is nothing to compare with.
    const left = warehouse.stock?.products.find((one) => one.product === product)?.stock
    // The stock counts the voucher as it was stored: goods that were typed as received by mistake are not there to go out.
    const counted = { out: 1, in: -1 }[String(shown.type)] ?? 0
    // What the stored voucher already took from the stock. A stored receipt of 1000 kg gives
    // -1000: turned into an issue with 1000 kg left, it needs 2000 and the message says 0 kg
    // remain. With another product chosen it is 0, because the old voucher never touched that
    // stock.
    const before = shown.product === product ? counted * (Number(shown.quantity) || 0) : 0
    const doubts = []
    // Without a network nobody knows the lots.
    if (isNamed && batchNo && !lot && left !== undefined)
      doubts.push(`Sổ lô không có lô ${batchNo} ${productLabel(product)} của ngày này: phiếu sẽ không tính cho lô nào`)
    // The floor of 0 keeps a reduced issue from being questioned when the stock is negative. With
    // -50 left and an issue cut from 300 to 280, the need is -20, which is not above 0.
    if (type === 'out' && left !== undefined && quantity - before > Math.max(0, left))
      doubts.push(
        `Xuất ${showNumber(quantity)} kg, mà kho chỉ còn ${showNumber(left + before)} kg ${productLabel(product)}`,
      )
    // Comes before anything is sent, so declining leaves the stored voucher untouched.
    if (!(await askOnce(doubts, asked))) return false
    await saveVoucher(Object.fromEntries(changes) as Partial<VoucherValues>, id)
  },
})

/** Without an id for a new voucher. */
export function openWarehouseModal(id?: string): void {
  const voucher = id ? warehouse.vouchers.find((one) => one.id === id) : undefined
  // An id that is not in the loaded list opens nothing, rather than an empty form that would look
  // like a new voucher.
  if (id && !voucher) return
  if (!SxPerm.guard('kho', id ? 'edit' : 'create')) return
  const products = productsHere().map((code) => ({ value: code, label: productLabel(code) }))
  // Goods that the factory does not make any more, or has bought in.
  if (voucher?.product && !products.some(({ value }) => value === voucher.product))
    products.push({ value: voucher.product, label: productLabel(voucher.product) })
  // Set at each opening, since the products depend on the factory in view and on the voucher being
  // edited. The empty first choice matches the field's default value.
  modal.setFieldOptions('product', [{ value: '', label: '-- Chọn sản phẩm --' }, ...products])
  if (!voucher) return modal.open()
  // The form needs a day for its date field, not the stored date value, and a voucher without a
  // type is shown as a receipt.
  modal.open({ ...voucher, type: voucher.type || 'in', date: dayOf(voucher.date) })
}
export const saveWarehouse = () => form?.save()
export const closeWarehouseModal = () => form?.close()
