// The factory's stock and its vouchers: read, saved, deleted, written to Excel.
import { redraw } from '#components/screens'
import { showToast, takeBackMessages } from '#components/toast'
import type { FinishedLot } from '#records/finished-lots'
import { voucherTypes, WAREHOUSE_VOUCHERS, type WarehouseVoucher } from '#records/warehouse-vouchers'
import { lotsMeant, type Stock, stockOf } from '#sanxuat/warehouse/core/stock'
import { loadSources } from '#sanxuat/batches/material-sources'
import { loadLots, lots } from '#sanxuat/lots/lot-book'
import { SanxuatFactories } from '#sanxuat/page'
import { SxPerm } from '#sanxuat/perm'
import { deleteOwn, storeRecord } from '#sanxuat/own-records'
import { collection, db } from '#utils/db'
import { instantOf, today } from '#utils/dates'
import { ExportService } from '#utils/papers/export-service'
import { whenSent } from '#utils/network'
import { withWaiting } from '#utils/lists/live-list'
import { modules } from '#utils/modules'
import { onChanged } from '#utils/news'
import { round } from '#utils/numbers'
import { isWaiting } from '#utils/offline/outbox'
import { rightNow } from '#utils/server/server-clock'
import { slicePause } from '#utils/page/slices'
import { readMany } from '#utils/lists/whole-collection'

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

let shown = ''
let turn = 0
/** The lots of the factory in view were read. */
let booked = false

const written = ({ id, createdAt }: Voucher) => instantOf(createdAt)?.getTime() ?? (isWaiting(id) ? rightNow() : 0)

/** As the server has them, of all factories. */
let read: Voucher[] = []
async function readVouchers() {
  const found = await readMany<WarehouseVoucher>(collection(db, WAREHOUSE_VOUCHERS))
  return found.map(({ id, data }) => ({ ...data, id }))
}

/** With those that wait on this device: their goods have moved, too. */
function reckon() {
  const isHere = ({ factory: code }: Voucher) => !code || code === shown
  warehouse.vouchers = withWaiting(
    read.map((voucher) => [`${WAREHOUSE_VOUCHERS}/${voucher.id}`, voucher]),
    (_, path) => path.startsWith(`${WAREHOUSE_VOUCHERS}/`),
  )
    .filter(isHere)
    .sort((one, other) => written(other) - written(one))
  if (booked) warehouse.stock = stockOf(lots.filter(ofFactory(shown)), warehouse.vouchers, productsHere(), today())
}
onChanged('outbox', ({ arrived, refused }) => {
  if (!warehouse.done && !warehouse.failed) return
  if (arrived && !refused) {
    // What has arrived stands there as it was typed until the list is read anew: the network may be gone again by then.
    const here = warehouse.vouchers.filter(({ id }) => !isWaiting(id))
    read = [...new Map([...read, ...here].map((one) => [one.id, one])).values()]
  }
  reckon()
  if (arrived) void loadWarehouse()
})

const ofFactory = (code: string) => (lot: FinishedLot) => lot.factory === code && !lot.deletedAt

const UNREAD = 'Lỗi tải dữ liệu kho'
/** A failure leaves what was there: with half of it the stock would be wrong. */
export async function loadWarehouse(): Promise<void> {
  const code = factory()
  const mine = ++turn
  if (code !== shown) {
    Object.assign(warehouse, { vouchers: [], stock: undefined, done: false, failed: false })
    booked = false
  }
  shown = code
  const pause = slicePause()
  const [vouchers, book] = await Promise.allSettled([
    readVouchers(),
    loadLots(),
    loadSources().catch((error: Error) => console.warn('[material sources]', error.message)),
  ])
  await pause() // ten years of lots have just been put in order
  if (mine !== turn) return
  if (vouchers.status === 'fulfilled') {
    read = vouchers.value
    warehouse.done = true
  }
  const problem = [vouchers, book].find((one) => one.status === 'rejected')
  warehouse.failed = !!problem
  if (problem) {
    console.error('Error loading warehouse:', problem.reason)
    showToast(UNREAD, 'error')
  } else {
    booked = true
    takeBackMessages(UNREAD)
  }
  reckon() // without a network at least what waits on this device
  redraw()
}

/** The lots of this factory that a typed number may mean. */
export const lotsHere = (typed: Pick<VoucherValues, 'type' | 'date' | 'product' | 'batchNo'>) =>
  typed.batchNo ? lotsMeant({ ...typed, factory: factory() }, lots, read) : []

export type VoucherValues = Omit<WarehouseVoucher, 'date' | 'factory'> & { date: string }

/** Rejects when the back end refuses. */
export async function saveVoucher({ date, ...values }: Partial<VoucherValues>, id?: string) {
  const record = { ...values, ...(date && { date: new Date(date) }), factory: factory() }
  const seen = warehouse.vouchers.find((one) => one.id === id)
  const saved = await storeRecord(WAREHOUSE_VOUCHERS, record, id, { seen, words: voucherTypes })
  if (!saved) return showToast(`Chưa gửi được: đã lưu tạm trên máy, sẽ gửi ${whenSent()}.`, 'warning')
  showToast(id ? 'Cập nhật thành công!' : 'Tạo phiếu thành công!', 'success')
  void loadWarehouse()
}

export async function deleteWarehouse(id: string) {
  if (!SxPerm.guard('kho', 'delete')) return
  if (await deleteOwn(WAREHOUSE_VOUCHERS, id, 'Bạn có chắc muốn xóa phiếu này?')) await loadWarehouse()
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
      { key: 'stock', header: 'Tồn Kho (tấn)', width: 16, format: (kg: number) => round(kg / 1000, 2) },
    ],
    fileName: `TonKho_${SanxuatFactories.getShortName(factory())}`,
    sheetName: 'Tồn Kho',
  })
}
