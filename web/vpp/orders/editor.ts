// The lines of a stored order under edit: by its requester while it waits, by an administrator until it is issued.
import { html } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { openDialog } from '#components/dialog'
import { goToField, refusalOf } from '#components/fields/field-marks'
import { numberField } from '#components/fields/number-field'
import { redraw, typed } from '#components/screens'
import { showToast } from '#components/toast'
import { type OrderLine, SUPPLY_ORDERS, type SupplyOrder } from '#records/supplies'
import { arrayUnion, db, doc, getDocFromServer, runTransaction, serverTimestamp } from '#utils/db'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import { reasonOf } from '#utils/reason'
import { wholeQuantity } from '#vpp/cart/cart'
import { QUANTITY, quantityLine } from '#vpp/cart/quantity'
import { CHANGEABLE, AWAITS_SIGNATURE, AWAITS_ISSUE } from '#vpp/constants'
import { approvesAt } from '#vpp/core/rights'
import { calculateItemChanges, countOf, hasSameUnit, lineKey, mergeLines } from '#vpp/core/lines'
import { allProducts, userPermissions } from '#vpp/page'
import { historyEntry } from './history'
import { codeOf, orderIn } from './steps'

/**
 * The working lines of the open dialog. Drawing, adding and saving share this one array, so one
 * order is edited at a time, and openEditor replaces it for the next.
 */
let editingOrderItems: OrderLine[] = []

const LATE = 'Chỉ có thể sửa đơn đang chờ duyệt'
/**
 * Asked twice, on opening and again inside the saving transaction. A requester may edit in the
 * CHANGEABLE statuses; an approver also at a status they approve; an administrator, when editing
 * as approver, also while the order awaits issue.
 */
const mayEdit = ({ status }: SupplyOrder, asApprover: boolean) =>
  CHANGEABLE.includes(status) ||
  (asApprover && (approvesAt(status, userPermissions) || (userPermissions.isAdmin && status === AWAITS_ISSUE)))

export const editMyOrder = (id: string) => openEditor(id, false)
/** `saved`: for lists that show the order. */
export const editOrderAsApprover = (id: string, saved?: () => unknown) => openEditor(id, true, saved)

/** The lists that show the order: it was changed, here or by a colleague. */
function reloadLists(asApprover: boolean, saved?: () => unknown) {
  // Raised for approvers too, since the order they edit may be their own.
  changed('ownOrders')
  if (asApprover) changed('warehouseOrders')
  saved?.()
}

async function openEditor(id: string, asApprover: boolean, saved?: () => unknown) {
  let order: SupplyOrder
  // The list offered an order that is gone or has moved on, so it is out of date and gets reloaded
  // along with the message.
  const late = (why: string) => {
    showToast(why, 'error')
    reloadLists(asApprover, saved)
  }
  try {
    const stored = orderIn(await getDocFromServer(doc(db, SUPPLY_ORDERS, id)))
    if (!stored) return late('Không tìm thấy đơn hàng')
    order = stored
  } catch (error) {
    console.error('[VPP]', error)
    return showToast(`Lỗi mở sửa đơn: ${reasonOf(error)}`, 'error')
  }
  if (!mayEdit(order, asApprover)) return late(LATE)
  // Copies of the lines, because editing changes quantities in place. order.items must stay as it
  // was opened: saveEdit hands it to mergeLines as the starting point.
  editingOrderItems = (order.items ?? []).map((line) => ({ ...line }))
  const dialog = openDialog({
    id: 'editOrderModal',
    title: '✏️ Sửa đơn hàng',
    size: 'lg',
    // A function, so that a redraw picks up the current working lines. `dialog` is touched just in
    // the press handler, which runs after openDialog has returned it.
    body: () =>
      html`<div class="alert alert-warning p-2">
          <strong>Đang sửa đơn ${codeOf(order)}</strong>
          <div>Đợt: ${order.sessionName || 'Chưa xác định'}</div>
        </div>
        ${renderEditOrderItems(() => (dialog.changed = true))}
        <h3 class="h6 mt-3">➕ Thêm sản phẩm mới</h3>
        <div class="k-bar">
          <select class="form-select" id="editOrderProduct" aria-label="Sản phẩm" style="flex:1 1 14rem">
            ${choices(
              allProducts.map(({ id: value, name, unit }) => ({ value, label: `${name} (${unit || 'Cái'})` })),
              undefined,
              '-- Chọn sản phẩm --',
            )}
          </select>
          <span style="width:5rem"
            >${numberField({ id: 'editOrderQuantity', value: 1, placeholder: 'SL', label: 'Số lượng', ...QUANTITY })}</span
          >
          <button type="button" class="btn btn-outline-secondary" @click=${addProductToEditOrder}>➕ Thêm</button>
        </div>`,
    save: { label: '💾 Lưu đơn', run: () => saveEdit(order, asApprover, saved) },
  })
}

/** `pressed` is told of every press. */
function renderEditOrderItems(pressed = () => {}) {
  if (!editingOrderItems.length) return html`<p class="text-secondary">Đơn hàng trống</p>`
  // The change comes first, then the dialog is marked as changed, and the redraw shows the result.
  const then = (change: () => void) => {
    change()
    pressed()
    redraw()
  }
  // Keyed by line, not by position, so that removing one line does not leave its input field to
  // the next.
  return repeat(editingOrderItems, lineKey, (line, at) =>
    quantityLine({
      ...line,
      sign: '🗑',
      set: (quantity) => then(() => (line.quantity = wholeQuantity(quantity))),
      // `at` holds for this drawing. The redraw that follows makes new handlers with the shifted
      // positions.
      remove: () => then(() => editingOrderItems.splice(at, 1)),
    }),
  )
}

export function addProductToEditOrder() {
  // The select doubles as the sign of success: it is cleared after an addition, and the early
  // exits leave it as it is. saveEdit relies on that.
  const productId = typed('editOrderProduct')
  if (!productId) return showToast('Vui lòng chọn sản phẩm', 'error')
  const product = allProducts.find(({ id }) => id === productId)
  if (!product) return
  const field = document.getElementById('editOrderQuantity') as HTMLInputElement
  // A refused quantity leads the person back to the field, and no line is touched.
  if (refusalOf(field)) return goToField(field)
  const quantity = wholeQuantity(field.value)
  const line = editingOrderItems.find((one) => one.productId === productId)
  // Quantities in different units cannot be summed: 2 boxes and 3 pieces are 5 of neither. The
  // person has to remove the old line first.
  if (line && !hasSameUnit(line, product))
    return showToast(
      `${product.name} nay tính theo ${product.unit || 'Cái'}, dòng trong đơn còn theo ${line.unit || 'Cái'}: xóa dòng đó rồi thêm lại đủ số lượng.`,
      'error',
    )
  // A product keeps a single line here: 2 in the order and 3 added give 5.
  if (line) line.quantity += quantity
  else editingOrderItems.push({ productId, name: product.name, unit: product.unit, quantity })
  ;(document.getElementById('editOrderProduct') as HTMLSelectElement).value = ''
  field.value = '1'
  redraw()
  showToast(`Đã thêm ${product.name}`, 'success')
}

/** The order may have been accepted, or changed on another device, since it was opened. */
async function saveEdit(opened: SupplyOrder, asApprover: boolean, then?: () => unknown) {
  // What was chosen below belongs to the order, also where nobody pressed "Thêm".
  if (typed('editOrderProduct')) addProductToEditOrder()
  // Still chosen means that the addition above was refused and has shown its reason. The save
  // stops before anything is written.
  if (typed('editOrderProduct')) return false
  if (!editingOrderItems.length) {
    showToast('Đơn hàng trống', 'error')
    return false
  }
  const place = doc(db, SUPPLY_ORDERS, opened.id)
  // Set inside the transaction and read after it. The transaction's function may run again on a
  // conflict, so both are assigned afresh on a run that gets that far, never added to.
  let [changed, hasLetter] = [false, false]
  const saved = await runTransaction(db, async (transaction) => {
    const stored = (await transaction.get(place)).data() as SupplyOrder | undefined
    // The status is checked on the order as it is stored now; the check on opening may be long out
    // of date.
    if (!stored || !mayEdit(stored, asApprover)) return false
    // Three states go in: as opened, as edited here, and as stored now. Without the first, a
    // colleague's change could not be told from this person's.
    const items = mergeLines(opened.items ?? [], editingOrderItems, stored.items ?? [])
    // Compared with the stored lines, not the opened ones, so the history tells what this save
    // does to the order.
    const changes = calculateItemChanges(stored.items ?? [], items)
    hasLetter = stored.status === AWAITS_SIGNATURE && !stored.vanBanKy
    changed = Object.values(changes).some(({ length }) => length)
    // Nothing differs: no write and no history entry, yet the save counts as done.
    if (!changed) return true
    // Lines, count and history entry go in one update, so an edit cannot be stored without its
    // trace. arrayUnion adds to the stored history without sending the whole list.
    transaction.update(place, {
      items,
      itemCount: countOf(items),
      updatedAt: serverTimestamp(),
      history: arrayUnion(historyEntry('edited', { changes })),
    })
    return true
  })
  // Also after a refusal, because then the lists show a status that no longer holds.
  reloadLists(asApprover, then)
  const again = changed && hasLetter ? ' Giấy đề nghị đã in cần in lại.' : ''
  if (saved) showToast(changed ? `Đã lưu đơn hàng.${again}` : 'Đơn hàng không có gì thay đổi.', 'success')
  else showToast(LATE, 'error')
  return saved
}

publish({ editMyOrder, editOrderAsApprover, addProductToEditOrder })
