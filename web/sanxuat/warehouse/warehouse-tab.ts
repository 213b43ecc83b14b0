// The warehouse: what is in stock of each product, and the vouchers of goods that came or went outside the lot book.
import { html, nothing } from 'lit-html'
import { dataTable } from '#components/tables/data-table'
import { busyButton } from '#components/busy-button'
import { failure, skeleton } from '#components/screens'
import { tiles } from '#components/tables/tiles'
import type { ProductStock, Stock } from '#sanxuat/warehouse/core/stock'
import { SanxuatFactories } from '#sanxuat/page'
import { SxPerm } from '#sanxuat/perm'
import { productLabel, sourceName } from '#sanxuat/lots/factory-lots'
import { closeWarehouseModal, openWarehouseModal, saveWarehouse } from './voucher-form'
import { deleteWarehouse, exportInventory, loadWarehouse, type Voucher, warehouse } from './warehouse-stock'
import { showDay } from '#utils/dates'
import { modules, publish } from '#utils/modules'
import { round, showNumber, sum } from '#utils/numbers'
import { onChanged } from '#utils/news'

/**
 * Asks at the moment of the call. The table below is built once, so its getters and visible
 * callbacks go through here to follow the rights of the current user.
 */
const may = (action: string) => SxPerm.can('kho', action)

// ---- vouchers

const ways = { in: { label: 'Nhập', cls: 'ok passed' }, out: { label: 'Xuất', cls: 'warn pending' } }

/**
 * Built once when the module loads, before anything is read. Whatever depends on the factory, the
 * rights or the state of loading is therefore a getter or a callback, and the rows arrive later
 * through setData in vouchers().
 */
const table = dataTable<Voucher>({
  bodyId: 'warehouseTableBody',
  stack: true,
  pageSize: 20,
  emptyIcon: '📦',
  // An empty table means "no vouchers" only after a successful read. After a failed first read the
  // text says that the stored ones could not be read.
  get emptyText() {
    return warehouse.done ? 'Chưa có phiếu xuất/nhập kho' : 'Chưa đọc được phiếu đã lưu. Vẫn tạo được phiếu mới.'
  },
  searchPlaceholder: 'Tìm theo mã phiếu, số lô, sản phẩm...',
  showExport: true,
  // Read at export time, so the file is named after the factory then in view.
  get exportFileName() {
    return `PhieuKho_${SanxuatFactories.getShortName(modules.currentFactory ?? '')}`
  },
  exportSheetName: 'Phiếu Kho',
  toolbar: {
    // Undefined without the right to create. The arrow keeps any argument of the click from
    // reaching openWarehouseModal, which would take it for a voucher id.
    get onCreate() {
      return may('create') ? () => openWarehouseModal() : undefined
    },
    createLabel: '+ Tạo Phiếu',
  },
  filters: [
    {
      key: 'type',
      label: 'Loại',
      options: [
        { value: '', label: 'Tất cả' },
        { value: 'in', label: 'Nhập kho' },
        { value: 'out', label: 'Xuất kho' },
      ],
    },
  ],
  dateFilter: { key: 'date', label: 'Ngày' },
  columns: [
    { key: 'code', header: 'Mã Phiếu', bold: true, sortable: true, searchable: true },
    {
      key: 'type',
      header: 'Loại',
      type: 'badge',
      badgeMap: ways,
      // A type other than in or out is exported as an empty cell instead of failing on the missing
      // label.
      exportFormat: (type: keyof typeof ways) => ways[type]?.label ?? '',
    },
    { key: 'date', header: 'Ngày', type: 'date', sortable: true, exportFormat: (date) => showDay(date) },
    { key: 'product', header: 'Sản Phẩm', sortable: true, searchable: true },
    { key: 'batchNo', header: 'Số Lô', searchable: true },
    { key: 'quantity', header: 'Số Lượng (kg)', type: 'number', sortable: true },
    { key: 'location', header: 'Vị Trí Kho' },
    { key: 'notes', header: 'Ghi Chú', truncate: true },
    {
      key: '_actions',
      header: 'Thao Tác',
      type: 'actions',
      actions: [
        {
          icon: '✏️',
          title: 'Sửa',
          cls: 'edit',
          visible: () => may('edit'),
          onClick: ({ id }) => openWarehouseModal(id),
        },
        {
          icon: '🗑️',
          title: 'Xóa',
          cls: 'delete',
          // Deletion has its own question to the rights, unlike creating and editing, which go
          // through may().
          visible: () => SxPerm.offersDeletion('kho'),
          onClick: ({ id }) => deleteWarehouse(id),
        },
      ],
    },
  ],
})

/**
 * The array that the table was given last. The stock module puts a new array in place at each
 * reckoning, so comparing identity is enough to notice news. Changing the array in place would go
 * unseen here.
 */
let listed: readonly Voucher[] | undefined
function vouchers() {
  // The skeleton stands only until the first read has ended, well or badly. After a failure the
  // table is still shown, because vouchers waiting on this device may be in it.
  if (!warehouse.done && !warehouse.failed) return html`<div class="card">${skeleton()}</div>`
  if (listed !== warehouse.vouchers) table.setData((listed = warehouse.vouchers))
  return table.view()
}

// ---- stock

const kg = (weight: number) => showNumber(weight, 0)
/**
 * A negative stock is possible when more went out than was recorded as received, and it is shown
 * in red rather than cut off at 0.
 */
const amount = (weight: number) => html`<span class=${weight < 0 ? 'text-danger' : ''}>${kg(weight)}</span>`

/** Vouchers name no source: the split is that of the lots. */
const sourceRow = ({ source, in: into, out, stock }: ProductStock['sources'][number]) =>
  html`<tr>
    <td class="k-wrap" style="min-width:5rem">${source ? sourceName(source) : '(Không rõ nguồn)'}</td>
    <td class="k-num">${kg(into)}</td>
    <td class="k-num">${kg(out)}</td>
    <td class="k-num">${amount(stock)}</td>
  </tr>`

/**
 * The figures of the head come from the product itself, not from adding up the source rows, which
 * cover lots alone. A product without sources gets no table.
 */
const productCard = ({ product, in: into, out, stock, low, sources }: ProductStock) =>
  html`<div class="col">
    <section class="card" data-product=${product}>
      <div class="card-body py-2 flex-grow-0">
        <div class="d-flex gap-2 align-items-center">
          <b>${productLabel(product)}</b>
          ${low ? html`<span class="k-st warn">Sắp hết</span>` : nothing}
          <b class="ms-auto">${amount(stock)} kg</b>
        </div>
        <div class="text-secondary">Nhập ${kg(into)} · Xuất ${kg(out)}</div>
      </div>
      ${
        sources.length
          ? html`<div class="k-scroll">
              <table class="table table-sm k-table m-0">
                <thead>
                  <tr>
                    <th class="k-wrap" style="min-width:5rem">Lô theo nguồn NL</th>
                    <th class="k-num">Nhập</th>
                    <th class="k-num">Xuất</th>
                    <th class="k-num">Tồn</th>
                  </tr>
                </thead>
                <tbody>
                  ${sources.map(sourceRow)}
                </tbody>
              </table>
            </div>`
          : nothing
      }
    </section>
  </div>`

/** The total also has what was bought in and the factory does not make. */
function others({ all, products }: Stock) {
  // Rounding to grams removes the remainders of floating point sums: a difference such as
  // 0.00000001 would otherwise count as true and draw the line. With 14,000 kg in all and 13,500
  // kg in the listed products, 500 kg are named here. A negative rest is shown as well.
  const rest = round(all.stock - sum(products.map(({ stock }) => stock)), 3)
  return rest
    ? html`<p class="m-0 text-secondary" id="otherStock">
        Sản phẩm ngoài danh mục của nhà máy: <b>${amount(rest)} kg</b>, có trong tổng tồn kho.
      </p>`
    : nothing
}

/**
 * Draws from the shared warehouse state and starts no reading itself. The failure notice and the
 * figures can stand together, since a failed reload keeps the stock read before. The retry button
 * loads again, and loadWarehouse asks for the redraw.
 */
export function view() {
  const { stock, failed } = warehouse
  // Undefined is passed on, because dividing it would give NaN in the tiles as long as the stock
  // is not reckoned. 14,000 kg become 14 and appear with one decimal.
  const tonnes = (weight: number | undefined) => (weight === undefined ? undefined : weight / 1000)
  return html`<div id="warehouseStats">
      ${tiles([
        { label: '📊 Tổng Tồn Kho (tấn)', value: tonnes(stock?.all.stock), decimals: 1, id: 'totalInventory' },
        { label: '📦 Đóng Gói Hôm Nay (tấn)', value: tonnes(stock?.today.in), decimals: 1, id: 'todayPackaged' },
        { label: '🚛 Xuất Kho Hôm Nay (tấn)', value: tonnes(stock?.today.out), decimals: 1, id: 'todayExport' },
        { label: '⚠️ Sắp Hết Hàng', value: stock?.products.filter(({ low }) => low).length, id: 'lowStock' },
      ])}
    </div>
    ${
      failed
        ? failure(
            'Không tải được số liệu kho.',
            stock ? 'Đang hiện số đã đọc trước đó.' : 'Kiểm tra mạng rồi thử lại.',
            () => void loadWarehouse(),
          )
        : nothing
    }
    ${
      stock
        ? html`<div class="k-bar align-items-center">
              <h2 class="h6 m-0">Tồn kho theo sản phẩm (kg)</h2>
              <span class="k-push"
                >${busyButton('📥 Xuất tồn kho', exportInventory, { look: 'btn btn-outline-secondary', busy: 'Đang xuất…' })}</span
              >
            </div>
            <div class="row row-cols-1 row-cols-md-2 row-cols-lg-3 g-2">${stock.products.map(productCard)}</div>
            ${others(stock)}`
        : nothing
    }
    <h2 class="h6 m-0">Phiếu kho</h2>
    <div id="warehouseDataTable">${vouchers()}</div>`
}

export const open = loadWarehouse
// Bought lots are part of the stock, so a change to them calls for a new read. Registered once,
// when the module is loaded.
onChanged('boughtLots', loadWarehouse)

export const TabWarehouse = {
  init: loadWarehouse,
  loadWarehouse,
  // A function, because the list is replaced at each reckoning. An array kept from an earlier call
  // does not follow later changes.
  getItems: () => warehouse.vouchers,
  openWarehouseModal,
  editWarehouse: openWarehouseModal,
  closeWarehouseModal,
  saveWarehouse,
  deleteWarehouse,
  exportInventory,
}

// Makes the object reachable through the shared modules, for callers that do not import this one.
publish({ TabWarehouse })
