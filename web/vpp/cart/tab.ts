// The order tab: products, the cart beside them, and the person's own orders below.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { type DialogOptions, openDialog } from '#components/dialog'
import { formsOpenBy, openFieldForm } from '#components/forms/field-form'
import { lbOpen } from '#components/pictures/lightbox'
import { empty, failure, redraw, skeleton, typed } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { unroll } from '#components/tables/unroll'
import type { SupplyProduct } from '#records/supplies'
import { safeUrl } from '#utils/html'
import { me } from '#utils/me'
import { unaccented } from '#utils/text'
import { PRODUCT_GROUPS } from '#vpp/constants'
import { loadMyOrders, myOrdersView } from '#vpp/orders/my-orders'
import { allProducts, cart } from '#vpp/page'
import { loadProducts, productsRead } from '#vpp/products/products'
import { loadSessions, openSessions, sessionsRead } from '#vpp/sessions/sessions'
import { addToCart, cartCount, removeFromCart, setCartQty } from './cart'
import { quantityLine } from './quantity'
import { loadAIRecommendations, renderAIRecommendations } from './recommendations'
import { CART_FORM, type CartState, ordering, submitOrder } from './submit'
import { loadUserTemplates, renderTemplates, saveCurrentAsTemplate } from './templates'

/**
 * Draws the order tab from state that it shares with other modules: the catalogue, the cart, the
 * chosen session and the person's templates. Opening the tab starts the reading, and the view
 * shows a skeleton until the products are no longer loading and help with the order has come or
 * its time is up. The cart is drawn from the same lines beside the products and in the dialog.
 * Sending goes through submitOrder, and the form registered under CART_FORM merges a refused order
 * into that same cart.
 */
const more = unroll()
let started = false
/** What stands above the products is still being read: coming later, it would push them away from under the finger. */
let waits = false
/** No longer than this, ms. */
const TIMEOUT_MS = 1500
/**
 * Never set back to false: once help has come, later openings may show it above the products
 * straight away.
 */
let hasHelp = false
/** The products stood there first: until the tab opens again, help with the order comes below them. */
let isLate = false
/**
 * Once sessionsRead.done is set, opening again reads nothing; until then each opening starts all
 * the loads anew and shows the skeleton again. isLate is cleared before that early return, so help
 * that came late moves above the products at the next opening.
 */
export function open() {
  isLate = false
  if (started && sessionsRead.done) return
  started = waits = true
  const help = initializeAIFeatures()
  void Promise.all([loadSessions(), loadProducts(), loadMyOrders()])
  // Registered before the race below, so hasHelp is already true when help wins the race and the
  // tab is redrawn. The other way round, the first grid could take help for late.
  void help.then(() => (hasHelp = true))
  // The race ends the wait, not the loading. If help takes 2000 ms, waits is cleared at 1500,
  // products that are ready get drawn, and help then appears below them.
  void Promise.race([help, new Promise((done) => setTimeout(done, TIMEOUT_MS))]).finally(() => {
    waits = false
    redraw()
  })
}

/** Help with the order: what the person often takes, and the carts that he keeps. */
const initializeAIFeatures = () => Promise.all([loadAIRecommendations(), loadUserTemplates()])

/**
 * Nearly the whole card is one button that adds the product. The picture's button is its sibling,
 * since HTML allows no button inside another. Where me.writes is false the card is disabled, and
 * the opacity of 1 keeps it from looking faded. A group that PRODUCT_GROUPS does not list gets the
 * 📦 sign.
 */
const card = ({ id, name, unit, category = '', imageUrl }: SupplyProduct) =>
  html`<div class="card h-100 position-relative">
    <button
      type="button"
      class="btn border-0 text-start p-2 h-100 d-flex flex-column gap-1"
      style="--bs-btn-disabled-opacity:1"
      aria-label="Thêm ${name} ${unit || 'Cái'}"
      ?disabled=${!me.writes}
      @click=${() => addToCart(id)}
    >
      ${
        imageUrl
          ? html`<img
              src=${safeUrl(imageUrl)}
              alt=${name}
              loading="lazy"
              class="w-100"
              style="height:5rem;object-fit:contain"
            />`
          : html`<span class="fs-3 text-center w-100" aria-hidden="true">📦</span>`
      }
      <strong class="flex-fill text-wrap">${name}</strong>
      <span class="d-flex w-100 align-items-center text-secondary"
        ><span aria-hidden="true" class="me-1">${PRODUCT_GROUPS[category] ?? '📦'}</span>${unit || 'Cái'}${
          me.writes ? html`<span class="ms-auto text-primary fs-5 lh-1" aria-hidden="true">+</span>` : nothing
        }</span
      >
    </button>
    ${
      imageUrl
        ? html`<button
            type="button"
            class="btn btn-sm btn-light position-absolute top-0 end-0 m-1"
            aria-label="Xem ảnh ${name}"
            @click=${() => lbOpen(safeUrl(imageUrl), name)}
          >
            🔍
          </button>`
        : nothing
    }
  </div>`

function renderProductGrid() {
  if (productsRead.state === 'failed')
    return failure('Lỗi tải sản phẩm', 'Kiểm tra mạng rồi thử lại.', () => void loadProducts())
  const term = unaccented(typed('productSearch'))
  // Name and term pass through the same function, so both are compared in one form. An empty term
  // is contained in every name and leaves the whole catalogue.
  const found = allProducts.filter(({ name }) => unaccented(name).includes(term))
  if (!found.length) return empty('Không tìm thấy sản phẩm', nothing, '🔍')
  // Latches at the first grid with products that is drawn before help has come, and stays set when
  // hasHelp turns true later. The failed and empty returns above do not touch it, as no products
  // stand there that could be pushed away.
  isLate ||= !hasHelp
  return html`<div class="d-grid gap-2" style="grid-template-columns:repeat(auto-fill,minmax(9rem,1fr))">
    ${more(found, 0, card, 'sản phẩm')}
  </div>`
}

/** Drawn beside the products, and on small screens in a dialog. */
const cartLines = () =>
  cart.length
    ? repeat(
        cart,
        ({ productId }) => productId,
        ({ name, unit, quantity }, at) =>
          quantityLine({
            name,
            unit,
            quantity,
            // The handlers know a line by its place in the cart, which holds only until the cart
            // changes; a new drawing hands out new places. The rows are keyed by productId, so a
            // product must not stand in the cart twice.
            set: (typedQuantity) => setCartQty(at, typedQuantity),
            remove: () => removeFromCart(at),
          }),
      )
    : html`<p class="text-secondary text-center py-3 m-0">Chưa có sản phẩm nào trong giỏ</p>`

/**
 * The column and the dialog pass different ids because both can be in the page at once, yet both
 * write the one ordering.sessionId.
 */
const sessionSelect = (id: string) =>
  selectField(
    id,
    'Đợt đăng ký',
    choices(openSessions(), ordering.sessionId, '-- Chọn đợt đăng ký --'),
    (value) => (ordering.sessionId = value),
    { look: 'mb-2', required: true },
  )

/**
 * submitOrder gives true when the order was sent and also when the device keeps it for later, so
 * after runs in both cases. A declined question gives undefined, and the cart dialog stays open.
 */
const sendButton = (after = () => {}) =>
  html`${busyButton('📤 Gửi đơn đăng ký', async () => (await submitOrder()) && after(), { look: 'btn btn-primary w-100 mt-2', busy: 'Đang gửi…' })}
  ${cart.length ? button('💾 Lưu giỏ thành template', saveCurrentAsTemplate, { look: 'btn btn-link w-100' }) : nothing}`

const cartDialog = (): DialogOptions => ({
  id: 'cartModal',
  title: '🛒 Giỏ hàng',
  guard: false,
  body: (dialog) => html`${sessionSelect('cartSession')} ${cartLines()} ${sendButton(() => dialog.close())}`,
})
const openCart = () => openDialog(cartDialog())

/** A refused order comes back into the cart, to be corrected there. */
formsOpenBy(CART_FORM, () =>
  openFieldForm<CartState>(
    {
      name: CART_FORM,
      // Hands over the live cart array, not a copy of it.
      read: () => ({ sessionId: ordering.sessionId, items: cart }),
      restore({ sessionId, items }) {
        // The getter is read first, so a session already chosen wins, and so does the only one
        // taking orders. If the refused order was for A and only B is open now, the cart goes to
        // B.
        ordering.sessionId ||= sessionId
        for (const line of items) {
          const there = cart.find(({ productId }) => productId === line.productId)
          // Adds to what the person has put in since: 2 in the cart and 3 in the refused order
          // make 5. Other lines are copied, so later changes of quantity leave the restored state
          // alone.
          if (there) there.quantity += line.quantity
          else cart.push({ ...line })
        }
      },
    },
    cartDialog(),
  ),
)

export function view() {
  // Whatever came before the others would be pushed away by them.
  if (productsRead.state === 'loading' || waits) return skeleton()
  // Must run before isLate is read below, because drawing the grid may set it; otherwise help
  // would stand above the products in this drawing and jump below them in the next.
  const products = renderProductGrid()
  const help = html`${me.writes ? renderAIRecommendations() : nothing} ${renderTemplates()}`
  return html`${isLate ? nothing : help}
    <div class="row g-3">
      <section class=${me.writes ? 'col-lg-8' : 'col-12'} aria-label="Sản phẩm">
        <div class="k-bar mb-2">
          <input
            type="search"
            class="form-control"
            style="max-width:22rem"
            id="productSearch"
            placeholder="🔍 Tìm sản phẩm…"
            aria-label="Tìm sản phẩm"
            @input=${redraw}
          />
        </div>
        ${products}
      </section>
      ${
        me.writes
          ? html`<aside class="col-lg-4 d-none d-lg-block" aria-label="Giỏ hàng">
              <div class="card p-3 sticky-top" style="top:.75rem;z-index:3">
                <h2 class="h6 d-flex">🛒 Giỏ hàng <span class="ms-auto">${cartCount()} SP</span></h2>
                ${sessionSelect('orderSession')}
                <div style="max-height:50vh;overflow:auto">${cartLines()}</div>
                ${sendButton()}
              </div>
            </aside>`
          : nothing
      }
    </div>
    ${isLate ? html`<div class="mt-3">${help}</div>` : nothing} ${myOrdersView()}
    ${
      me.writes
        ? html`<button
            type="button"
            class="btn btn-primary btn-lg rounded-pill shadow position-fixed d-lg-none"
            style="right:1rem;bottom:1rem;z-index:5"
            aria-label="Mở giỏ hàng, ${cartCount()} sản phẩm"
            @click=${openCart}
          >
            🛒 <span class="badge text-bg-light">${cartCount()}</span>
          </button>`
        : nothing
    }`
}
