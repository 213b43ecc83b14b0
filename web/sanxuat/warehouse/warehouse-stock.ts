// The factory's stock and its vouchers: read, saved, deleted, written to Excel.
import { showConfirm } from '#components/dialog'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import type { FinishedLot } from '#records/finished-lots'
import { WAREHOUSE_VOUCHERS, type WarehouseVoucher } from '#records/warehouse-vouchers'
import { type Stock, stockOf } from '#sanxuat/warehouse/core/stock'
import { loadSources } from '#sanxuat/batches/material-sources'
import { loadLots, lots } from '#sanxuat/lots/lot-book'
import { SanxuatFactories } from '#sanxuat/page'
import { SxPerm } from '#sanxuat/perm'
import { addDoc, collection, db, deleteDoc, doc, serverTimestamp, updateDoc } from '#utils/db'
import { instantOf, today } from '#utils/dates'
import { ExportService } from '#utils/export-service'
import { modules } from '#utils/modules'
import { readMany } from '#utils/whole-collection'
import { whenSaved } from '#utils/when-saved'

export type Voucher = WarehouseVoucher & { id: string }

/** Where the administration has given the factory none. */
const PRODUCTS = ['SVR3L', 'SVR5', 'SVR10', 'SVR20', 'RSS', 'LatexHA', 'LatexLA']

export const warehouse = {
  /** All of the factory, the newest first: the stock is their sum. */
  vouchers: [] as Voucher[],
  /** Missing until lots and vouchers were read. */
  stock: undefined as Stock | undefined,
  done: false,
  failed: false,
}

const factory = () => modules.currentFactory ?? ''
export const productsHere = (): readonly string[] => {
  const made = SanxuatFactories.getProducts(factory())
  return made.length ? made : PRODUCTS
}

const written = ({ createdAt }: Voucher) => instantOf(createdAt)?.getTime() ?? 0

async function vouchersOf(code: string): Promise<Voucher[]> {
  const found = await readMany<WarehouseVoucher>(collection(db, WAREHOUSE_VOUCHERS))
  return found
    .map(({ id, data }) => ({ ...data, id }))
    .filter((voucher) => !voucher.factory || voucher.factory === code)
    .sort((one, other) => written(other) - written(one))
}

const ofFactory = (code: string) => (lot: FinishedLot) => lot.factory === code && !lot.deletedAt

let shown = ''
let turn = 0

/** A failure leaves what was there: with half of it the stock would be wrong. */
export async function loadWarehouse(): Promise<void> {
  const code = factory()
  const mine = ++turn
  if (code !== shown) Object.assign(warehouse, { vouchers: [], stock: undefined, done: false, failed: false })
  shown = code
  const [vouchers, book] = await Promise.allSettled([
    vouchersOf(code),
    loadLots(),
    loadSources().catch((error: Error) => console.warn('[material sources]', error.message)),
  ])
  if (mine !== turn) return
  if (vouchers.status === 'fulfilled') Object.assign(warehouse, { vouchers: vouchers.value, done: true })
  const problem = [vouchers, book].find((one) => one.status === 'rejected')
  warehouse.failed = !!problem
  if (problem) {
    console.error('Error loading warehouse:', problem.reason)
    showToast('Lỗi tải dữ liệu kho', 'error')
  } else warehouse.stock = stockOf(lots.filter(ofFactory(code)), warehouse.vouchers, productsHere(), today())
  redraw()
}

export type VoucherValues = Omit<WarehouseVoucher, 'date' | 'factory'> & { date: string }

/** Rejects when the back end refuses. */
export async function saveVoucher({ date, ...values }: Partial<VoucherValues>, id?: string) {
  const by = modules.currentUser?.id ?? null
  const stamps = { factory: factory(), updatedAt: serverTimestamp(), updatedBy: by }
  const record = { ...values, ...(date && { date: new Date(date) }), ...stamps }
  const saved = await whenSaved(
    id
      ? updateDoc(doc(db, WAREHOUSE_VOUCHERS, id), record)
      : addDoc(collection(db, WAREHOUSE_VOUCHERS), { ...record, createdAt: serverTimestamp(), createdBy: by }),
  )
  if (!saved) return showToast('Mất mạng: đã lưu tạm trên máy, sẽ gửi khi có mạng.', 'warning')
  showToast(id ? 'Cập nhật thành công!' : 'Tạo phiếu thành công!')
  void loadWarehouse()
}

export async function deleteWarehouse(id: string) {
  if (!SxPerm.guard('kho', 'delete')) return
  if (!(await showConfirm('Bạn có chắc muốn xóa phiếu này?'))) return
  try {
    if (!(await whenSaved(deleteDoc(doc(db, WAREHOUSE_VOUCHERS, id)))))
      return showToast('Mất mạng: phiếu sẽ được xóa khi có mạng.', 'warning')
    showToast('Đã xóa!')
  } catch (error) {
    console.error('[warehouse]', error)
    return showToast('Lỗi xóa dữ liệu', 'error')
  }
  await loadWarehouse()
}

export async function exportInventory() {
  if (!warehouse.stock) return showToast('Chưa đọc được tồn kho. Kiểm tra mạng rồi thử lại.', 'error')
  await ExportService.toExcel({
    data: warehouse.stock.products,
    columns: [
      { key: 'product', header: 'Sản Phẩm', width: 15 },
      { key: 'in', header: 'Tổng Nhập (kg)', width: 16 },
      { key: 'out', header: 'Tổng Xuất (kg)', width: 16 },
      { key: 'stock', header: 'Tồn Kho (kg)', width: 16 },
      { key: 'stock', header: 'Tồn Kho (tấn)', width: 16, format: (kg: number) => (kg / 1000).toFixed(2) },
    ],
    fileName: `TonKho_${SanxuatFactories.getShortName(factory())}`,
    sheetName: 'Tồn Kho',
  })
}
