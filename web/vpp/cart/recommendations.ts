// What the person orders most often, above the products: one press puts the usual quantity into the cart.
import { html, nothing } from 'lit-html'
import { goToField, refusalOf } from '#components/fields/field-marks'
import { numberField } from '#components/fields/number-field'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import type { OrderLine, SupplyOrder, SupplyProduct } from '#records/supplies'
import { publish } from '#utils/modules'
import { countOf, hasSameUnit } from '#vpp/core/lines'
import { readOrders } from '#vpp/orders/steps'
import { allProducts, myRecord } from '#vpp/page'
import { putInCart } from './cart'
import { QUANTITY } from './quantity'

/**
 * Holds the lines themselves and not just their number, because `usual` needs their units and
 * quantities later, when the catalogue is known.
 */
export interface Recommendation {
  productId: string
  /** Its order lines. */
  lines: Partial<OrderLine>[]
}

/** The ten products that stand on most lines. */
function frequentProducts(orders: readonly Pick<SupplyOrder, 'items'>[]) {
  // Gathers lines by product over all orders. Lines without a product id cannot be matched to the
  // catalogue and are skipped.
  const found = new Map<string, Recommendation>()
  for (const line of orders.flatMap(({ items }) => items ?? [])) {
    const { productId } = line
    if (!productId) continue
    const one = found.get(productId)
    if (one) one.lines.push(line)
    else found.set(productId, { productId, lines: [line] })
  }
  // Ranks by number of lines, not pieces: five lines of one piece come before one line of a
  // hundred. Equal counts keep the order in which the products were first met.
  return [...found.values()].sort((a, b) => b.lines.length - a.lines.length).slice(0, 10)
}

/** By the unit of today: of a product that came in pieces nobody knows yet how many boxes are usual. */
function usual(lines: Recommendation['lines'], product: SupplyProduct) {
  // A line without a unit is taken as today's unit. With lines of 2 and 3 in the right unit the
  // result is 5 / 2, rounded to 3. No fitting line gives undefined rather than a division by zero.
  const counted = lines.filter(({ unit }) => !unit || hasSameUnit({ unit }, product))
  return counted.length ? Math.round(countOf(counted) / counted.length) : undefined
}

/**
 * State of the module, not of the template: whoever changes it must call `redraw`, or the page
 * keeps the old picture.
 */
let recommended: Recommendation[] = []
let isOpen = true

/**
 * Without a person's id nothing is read and the earlier list stays.
 */
export async function loadAIRecommendations() {
  const { id } = myRecord()
  if (!id) return
  try {
    recommended = frequentProducts(await readOrders([['requesterId', '==', id]]))
  } catch (error) {
    // A failure is only logged, since the order can be made without suggestions; the emptied list
    // makes the whole section disappear at the redraw.
    console.error('[VPP]', error)
    recommended = []
  }
  redraw()
}

/**
 * Ties the field drawn by `card` to the lookup in `addAIProductToCart`; both must use this id.
 */
const fieldOf = (productId: string) => `aiQty-${productId}`

/**
 * What stands in the field wins; `fallback` counts only when the field is not on the page. A
 * refused value puts nothing into the cart and leads the person to the field.
 */
function addAIProductToCart(productId: string, fallback = 1) {
  const field = document.getElementById(fieldOf(productId)) as HTMLInputElement | null
  if (field && refusalOf(field)) return goToField(field)
  const quantity = field ? Number.parseInt(field.value, 10) : fallback
  // NaN fails the comparison too, so an unreadable number adds nothing. `putInCart` returns false
  // for a product that has left the catalogue, and then no success is claimed.
  if (quantity > 0 && putInCart(productId, quantity)) showToast(`Đã thêm ${quantity} sản phẩm vào giỏ`, 'success')
}

function toggleAIRecommendations() {
  isOpen = !isOpen
  redraw()
}

/**
 * The product is looked up at each draw, so one that is no longer offered leaves no card and fewer
 * than ten may show.
 */
function card({ productId, lines }: Recommendation) {
  const product = allProducts.find(({ id }) => id === productId)
  if (!product) return nothing
  const average = usual(lines, product)
  const { name, unit } = product
  // Both buttons of the card share this, so a press on the name also takes the quantity in the
  // field. An undefined average turns into the default of 1.
  const add = () => addAIProductToCart(productId, average)
  return html`<div class="card flex-shrink-0" style="width:11.5rem">
    <button type="button" class="btn text-start p-2 flex-fill" title=${name} @click=${add}>
      <span class="k-st info">${lines.length}x</span>
      <strong class="d-block text-truncate">${name}</strong>
      <span class="text-secondary">${average === undefined ? '' : `TB: ${average} `}${unit || 'cái'}</span>
    </button>
    <div class="input-group px-2 pb-2">
      ${numberField({ id: fieldOf(productId), label: `Số lượng ${name}`, value: Math.max(1, average ?? 1), ...QUANTITY })}
      <button type="button" class="btn btn-outline-primary" aria-label="Thêm ${name} vào giỏ" @click=${add}>+</button>
    </div>
  </div>`
}

/**
 * The default is evaluated at each call and so picks up the list that loading has put in place; a
 * caller may pass its own list instead.
 */
export const renderAIRecommendations = (list = recommended) =>
  list.length
    ? html`<section class="mb-3" aria-label="Gợi ý cho bạn">
        <div class="d-flex align-items-center mb-1">
          <h2 class="h6 m-0">✨ Bạn hay đặt</h2>
          <button
            type="button"
            class="btn btn-sm btn-link ms-auto"
            aria-expanded=${isOpen}
            @click=${toggleAIRecommendations}
          >
            ${isOpen ? 'Ẩn' : 'Hiện'}
          </button>
        </div>
        ${isOpen ? html`<div class="d-flex gap-2 pb-2" style="overflow-x:auto">${list.map(card)}</div>` : nothing}
      </section>`
    : nothing

publish({ loadAIRecommendations, addAIProductToCart, toggleAIRecommendations })
