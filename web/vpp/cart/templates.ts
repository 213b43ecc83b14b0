// Carts that the person keeps under a name, and merges into a later cart.
import { html, nothing } from 'lit-html'
import { ask, askReason } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { type OrderLine, SUPPLY_TEMPLATES } from '#records/supplies'
import { addDoc, answered, collection, db, deleteDoc, doc, getDocs, query, serverTimestamp, where } from '#utils/db'
import { publish } from '#utils/modules'
import { cart, myRecord, refill } from '#vpp/page'
import { reportDay } from '#vpp/reports'
import { putInCart, tellOfUnits } from './cart'

/**
 * Keeps named copies of the cart in the database and offers them as buttons above or below the
 * products. The list in memory is only a mirror: saving and deleting write to the database first
 * and then read the whole list again, which also redraws the page. Applying a template looks it up
 * in that list by its id and adds its items to the cart, leaving the lines there in place.
 */
export interface OrderTemplate {
  id: string
  userId: string
  userName: string
  name: string
  items?: Required<Pick<OrderLine, 'productId' | 'productName' | 'quantity' | 'unit'>>[]
}

const templates: OrderTemplate[] = []

/**
 * Without a user id nothing is read and the list stays as it is.
 */
export async function loadUserTemplates() {
  const { id } = myRecord()
  if (!id) return
  try {
    const found = answered(await getDocs(query(collection(db, SUPPLY_TEMPLATES), where('userId', '==', id))))
    // Reached only after a successful read, so a failed one keeps the former list. The document's
    // id comes after the spread and wins over an id field stored in the data.
    refill(
      templates,
      found.docs.map((one) => ({ ...(one.data() as OrderTemplate), id: one.id })),
    )
  } catch (error) {
    // The error is only logged, not thrown on, so the tab's wait for help ends normally and the
    // page is still redrawn.
    console.error('[VPP]', error)
  }
  redraw()
}

export async function saveCurrentAsTemplate() {
  if (!cart.length) return showToast('Giỏ hàng trống, không thể lưu template', 'warning')
  // Taken before the name is asked for, so what changes in the cart meanwhile is not saved. The
  // cart's name becomes productName here, as the stored items call it.
  const items = cart.map(({ productId, name, quantity, unit }) => ({ productId, productName: name, quantity, unit }))
  const value = `Template ${reportDay()}`
  const name = await askReason('Nhập tên cho template:', { label: 'Tên', yes: 'Lưu template', value, optional: true })
  // An empty answer saves nothing, although the field is optional and the dialog accepts it.
  if (!name) return
  const { id: userId, name: userName } = myRecord()
  try {
    await addDoc(collection(db, SUPPLY_TEMPLATES), { userId, userName, name, items, createdAt: serverTimestamp() })
  } catch (error) {
    console.error('[VPP]', error)
    return showToast(`Lỗi lưu template: ${reasonOf(error)}`, 'error')
  }
  showToast(`Đã lưu template "${name}"`, 'success')
  await loadUserTemplates()
}

async function applyTemplate(id: string) {
  // A template that is no longer in the list and one without items end the same way: items is
  // empty and nothing is asked.
  const { name, items = [] } = templates.find((one) => one.id === id) ?? {}
  if (!items.length) return
  const title = `Áp dụng template "${name}" (${items.length} sản phẩm)?`
  if (!(await ask({ title, text: 'Giỏ hàng hiện tại sẽ được giữ nguyên.', yes: 'Áp dụng' }))) return
  // The filter does the adding: putInCart runs for each item, and only those it answers with a
  // truthy value stay in merged. If it takes 3 of 5 items, the message says 3, though the question
  // named 5.
  const merged = items.filter(({ productId, quantity }) => putInCart(productId, quantity))
  tellOfUnits(merged)
  showToast(`Đã thêm ${merged.length} sản phẩm từ template`, 'success')
}

export async function deleteTemplate(id: string) {
  const name = templates.find((one) => one.id === id)?.name
  if (!(await ask({ title: `Xóa template "${name}"?`, yes: 'Xóa template', no: 'Giữ lại', danger: true }))) return
  try {
    await deleteDoc(doc(db, SUPPLY_TEMPLATES, id))
  } catch (error) {
    console.error('[VPP]', error)
    // Returns before the list is read again, so the template keeps its buttons after a failed
    // deletion.
    return showToast(`Lỗi xóa template: ${reasonOf(error)}`, 'error')
  }
  showToast('Đã xóa template', 'success')
  await loadUserTemplates()
}

export const renderTemplates = () =>
  templates.length && me.writes
    ? html`<section class="d-flex flex-wrap gap-2 mb-3" aria-label="Template của bạn">
        ${templates.map(
          ({ id, name, items = [] }) =>
            html`<div class="btn-group">
              <button type="button" class="btn btn-sm btn-outline-secondary" @click=${() => applyTemplate(id)}>
                📋 ${name} (${items.length} SP)
              </button>
              <button
                type="button"
                class="btn btn-sm btn-outline-secondary"
                aria-label="Xóa template ${name}"
                @click=${() => deleteTemplate(id)}
              >
                ×
              </button>
            </div>`,
        )}
      </section>`
    : nothing

publish({ loadUserTemplates, saveCurrentAsTemplate, applyTemplate, deleteTemplate })
