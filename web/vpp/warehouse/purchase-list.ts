// What the buyer gets for a session: every product of its approved orders, with a mark and a note for each.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { ask } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { empty, redraw } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import { unlessTyped } from '#components/fields/unless-typed'
import { showToast } from '#components/toast'
import { reading } from '#components/tables/reading'
import { type PurchaseMark, SUPPLY_SESSIONS, type SupplySession } from '#records/supplies'
import { db, doc, getDocFromServer, runTransaction, serverTimestamp } from '#utils/db'
import { BaoCaoExcel } from '#utils/papers/excel-report'
import { askBeforeLeaving } from '#utils/page/leaving'
import { publish } from '#utils/modules'
import { APPROVED } from '#vpp/constants'
import { getAggregatedItemsForDept, type ProductSum } from '#vpp/core/lines'
import { readOrders } from '#vpp/orders/steps'
import { allSessions } from '#vpp/page'
import { sessionLabel, reportDay, excelFileName, reportSheet } from '#vpp/reports'
import { loadSessions, sessionChoices, sessionsRead } from '#vpp/sessions/sessions'

/**
 * Adds up the products of a session's approved orders and keeps a purchase mark for each in the
 * session's record. A change goes into the unsaved map first, is shown at once and is then saved
 * in a queue. Rows are worked out from stored marks with the unsaved ones on top, and the table,
 * the counts and the Excel sheet all use these rows. Saving merges the changes into the marks as
 * they are stored at that moment, and what fails stays in the map for the next save.
 */
type Marks = Record<string, PurchaseMark>

/**
 * The session's id travels with its list, so a save reaches the session the list was read for,
 * even if another has been chosen since.
 */
interface PurchaseList {
  sessionId: string
  products: ProductSum[]
  /** As last read or saved. */
  marks: Marks
  /** Stored for products that nobody wants any more. */
  gone: string[]
  /** What was changed here and is not saved yet. */
  unsaved: Map<string, Partial<PurchaseMark>>
}

/**
 * Empty while no session is chosen; nothing is loaded then.
 */
let chosen = ''
const list = reading('Lỗi tải danh sách', async (): Promise<PurchaseList> => {
  // Held before the first await, because the choice may change while the reads are under way.
  const sessionId = chosen
  const [orders, session] = await Promise.all([
    readOrders([
      ['sessionId', '==', sessionId],
      ['status', 'in', APPROVED],
    ]),
    getDocFromServer(doc(db, SUPPLY_SESSIONS, sessionId)),
  ])
  const products = getAggregatedItemsForDept(orders)
  const marks = (session.data() as SupplySession | undefined)?.purchaseStatus ?? {}
  const listed = new Set(products.map(({ key }) => key))
  // With marks for A, B and C but only A and B still ordered, this is C. The next save that has
  // something to write removes it from the session.
  const gone = Object.keys(marks).filter((key) => !listed.has(key))
  // A reload takes over the very same map, not a copy. So changes made during the reload are kept,
  // and a save that started with the earlier list still clears its entries from the map in use.
  return { sessionId, products, marks, gone, unsaved: list.data?.unsaved ?? new Map() }
})
askBeforeLeaving(() => !!list.data?.unsaved.size)

export const open = () => (sessionsRead.done ? undefined : loadSessions())

/** The rows as they are shown. */
export const purchaseListData = () =>
  (list.data?.products ?? []).map(({ key, productName, unit, totalQuantity }) => {
    // Later parts win: the defaults, then what is stored, then what was changed here.
    const mark = { purchased: false, notes: '', ...list.data!.marks[key], ...list.data!.unsaved.get(key) }
    const { purchased, notes, quantity = totalQuantity } = mark
    // A mark remembers how many were needed when it was set. Marked at 6 and now 10 needed: 4 are
    // missing, 6 bought, and the product counts as not purchased again. If the need falls to 5,
    // the difference of -1 becomes 0 and it stays purchased. A mark without a quantity counts as
    // bought in full.
    const missing = purchased ? Math.max(0, totalQuantity - quantity) : totalQuantity
    return {
      productId: key,
      productName,
      unit,
      totalQuantity,
      purchased: !missing,
      bought: totalQuantity - missing,
      notes,
    }
  })

export async function loadPurchaseList(sessionId = chosen) {
  // Another session must not inherit the unsaved changes, which the reading would otherwise take
  // over from the list before it.
  if (chosen !== sessionId) list.data = undefined
  chosen = sessionId
  if (chosen) await list.load()
  else redraw()
}

/**
 * The end of the queue. A failed write resolves to false instead of rejecting, so it does not
 * block the saves behind it.
 */
let saving: Promise<unknown> = Promise.resolve()

/** One save after the other; each takes along what could not be saved before. False: not saved, and said so. */
function savePurchaseStatus(): Promise<boolean> {
  // Taken when the save is asked for, not when its turn comes, as the list may be a different one
  // by then.
  const of = list.data
  if (!of) return Promise.resolve(false)
  const done = saving.then(() => save(of))
  saving = done
  return done
}

/** Colleagues mark other products at the same time: of theirs nothing is written over. */
async function save(of: PurchaseList) {
  // A copy, so that changes made while the transaction runs are not taken for saved. If two
  // changes queue up behind a running save, the first save after it takes both and the second
  // finds nothing to send.
  const sent = new Map(of.unsaved)
  if (!sent.size) return true
  const place = doc(db, SUPPLY_SESSIONS, of.sessionId)
  try {
    // The store may run this function again when somebody else writes in between, so it starts
    // from the marks just read each time and alters neither the list nor the map.
    of.marks = await runTransaction(db, async (transaction) => {
      const session = (await transaction.get(place)).data() as SupplySession | undefined
      if (!session) throw new Error('Đợt đăng ký không còn nữa.')
      const marks: Marks = { ...session.purchaseStatus }
      for (const key of of.gone) delete marks[key]
      // Only changed fields lie on top of the stored mark: if a colleague has just ticked a
      // product and a note was written here, both survive. Products without a mark get the
      // defaults.
      for (const { key } of of.products) marks[key] = { purchased: false, notes: '', ...marks[key], ...sent.get(key) }
      transaction.update(place, { purchaseStatus: marks, purchaseUpdatedAt: serverTimestamp() })
      return marks
    })
    // Compared by identity. Whoever edits a product during the save puts a new object in the map,
    // and that one stays for the next save.
    for (const [key, change] of sent) if (of.unsaved.get(key) === change) of.unsaved.delete(key)
    return true
  } catch (error) {
    console.error('[VPP]', error)
    showToast(`Chưa lưu được danh sách mua: ${reasonOf(error)}`, 'error')
    return false
  } finally {
    redraw()
  }
}

function change(key: string, mark: Partial<PurchaseMark>) {
  // Always a new object, which save relies on to notice later edits. Earlier unsaved fields are
  // carried along, so a note does not push out a tick.
  list.data?.unsaved.set(key, { ...list.data.unsaved.get(key), ...mark })
  redraw()
}

/**
 * Records the quantity needed now, so that a later rise shows up as a shortage. When unticking it
 * is written too, but purchaseListData does not look at it then.
 */
const markOf = (key: string, purchased: boolean) => ({
  purchased,
  quantity: list.data?.products.find((one) => one.key === key)?.totalQuantity ?? 0,
})

export function togglePurchased(productId: string, purchased: boolean) {
  change(productId, markOf(productId, purchased))
  return savePurchaseStatus()
}

export function updatePurchaseNote(productId: string, notes: string) {
  change(productId, { notes })
  return savePurchaseStatus()
}

export async function markAllPurchased() {
  const rows = purchaseListData()
  if (!rows.length || !(await ask({ title: 'Đánh dấu tất cả sản phẩm là đã mua?', yes: 'Đánh dấu' }))) return
  // Products already marked are marked again, which lifts their quantity to the present need. All
  // changes go out in a single save.
  for (const { productId } of rows) change(productId, markOf(productId, true))
  if (await savePurchaseStatus()) showToast('Đã đánh dấu tất cả sản phẩm là đã mua', 'success')
}

async function exportPurchaseListExcel() {
  const rows = purchaseListData()
  if (!rows.length) return showToast('Không có dữ liệu để xuất', 'warning')
  // There are rows, so the list is loaded and its session can be read without a check.
  const name = allSessions.find(({ id }) => id === list.data!.sessionId)?.name || 'Unknown'
  // The sheet shows what the table shows, unsaved changes included. With 6 of 10 bought the column
  // says "Mới 6", with none "Chưa".
  const records = rows.map(({ productName, unit, totalQuantity, purchased, bought, notes }, at) => ({
    STT: at + 1,
    'Tên Sản Phẩm': productName,
    ĐVT: unit,
    'Số Lượng Cần Mua': totalQuantity,
    'Đã Mua': purchased ? 'Có' : bought ? `Mới ${bought}` : 'Chưa',
    'Ghi Chú': notes,
  }))
  const about = `${sessionLabel(name)} · ngày lập ${reportDay()}`
  const done = await BaoCaoExcel.xuatNhieu({
    tenTep: excelFileName(`DanhSachMuaHang_${name.replace(/\s+/g, '_')}.xlsx`),
    trang: [reportSheet('Danh sach mua hang', 'DANH SÁCH VĂN PHÒNG PHẨM CẦN MUA', about, records)],
  })
  if (done) showToast('Đã xuất file Excel', 'success')
}

/**
 * A partly bought product is unticked and shows the rest beneath; ticking it marks the full
 * quantity. The note is saved on change, thus after the field is left and not at each keystroke.
 */
const row = ({ productId, productName, unit, totalQuantity, purchased, bought, notes }: Row, at: number) =>
  html`<tr class=${purchased ? 'table-success' : ''}>
    <td class="k-num k-off">${at + 1}</td>
    <td class="text-wrap" style="flex:0 0 100%"><strong>${productName}</strong></td>
    <td data-label="ĐVT">${unit}</td>
    <td class="k-num" data-label="Số lượng">${totalQuantity}</td>
    <td class="text-center" data-label="Đã mua">
      <input
        type="checkbox"
        class="form-check-input"
        aria-label="Đã mua ${productName}"
        .checked=${purchased}
        ?disabled=${!me.writes}
        @change=${({ target }: Event) => togglePurchased(productId, (target as HTMLInputElement).checked)}
      />
      ${bought && !purchased ? html`<div class="text-danger">mới ${bought}, mua thêm ${totalQuantity - bought}</div>` : nothing}
    </td>
    <td class="flex-fill">
      <input
        class="form-control form-control-sm"
        style="min-width:9rem"
        placeholder="Ghi chú..."
        aria-label="Ghi chú ${productName}"
        maxlength="500"
        .value=${unlessTyped(notes)}
        ?disabled=${!me.writes}
        @change=${({ target }: Event) => updatePurchaseNote(productId, (target as HTMLInputElement).value)}
      />
    </td>
  </tr>`
type Row = ReturnType<typeof purchaseListData>[number]

/**
 * Rows are keyed by product, so each keeps its own inputs when a reload adds, removes or reorders
 * products.
 */
function body(rows: Row[]) {
  if (!chosen) return empty('Chọn đợt đăng ký để xem danh sách')
  return list.view(() =>
    rows.length
      ? html`<div class="k-scroll">
          <table class="table table-hover k-table k-stack">
            <thead>
              <tr>
                <th class="k-num k-off">STT</th>
                <th>Sản phẩm</th>
                <th>ĐVT</th>
                <th class="k-num">Số lượng</th>
                <th class="text-center">Đã mua</th>
                <th>Ghi chú</th>
              </tr>
            </thead>
            <tbody>
              ${repeat(rows, ({ productId }) => productId, row)}
            </tbody>
          </table>
        </div>`
      : empty('Không có sản phẩm nào'),
  )
}

/**
 * The select hands its value to loadPurchaseList as the session. The reload button calls it
 * without an argument instead, so that the chosen session is read again.
 */
export function view() {
  const rows = purchaseListData()
  return html`<div class="k-bar align-items-center mb-2">
      ${filterSelect('', 'Đợt đăng ký', choices(sessionChoices(), chosen, '-- Chọn đợt đăng ký --'), loadPurchaseList)}
      <span>${rows.length} sản phẩm · ${rows.filter(({ purchased }) => purchased).length} đã mua</span>
      ${
        chosen
          ? html`${busyButton('↻ Tải lại', () => loadPurchaseList(), { look: 'btn btn-outline-secondary k-push', busy: 'Đang tải…' })}
            ${me.writes ? button('✓ Đánh dấu tất cả đã mua', markAllPurchased) : nothing}
            ${busyButton('⬇️ Xuất Excel', exportPurchaseListExcel, { look: 'btn btn-outline-secondary', busy: 'Đang xuất…' })}`
          : nothing
      }
    </div>
    <div class="card">${body(rows)}</div>`
}

publish({
  loadPurchaseList,
  togglePurchased,
  updatePurchaseNote,
  savePurchaseStatus,
  markAllPurchased,
  exportPurchaseListExcel,
})
