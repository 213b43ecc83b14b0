// The cart: at most one line for each product, kept until it is sent or the page is left.
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { publish } from '#utils/modules'
import { countOf, hasSameUnit } from '#vpp/core/lines'
import { allProducts, cart } from '#vpp/page'

export const cartCount = () => countOf(cart)
/** After every change of `cart`. */
const updateCartUI = redraw

/** A typed quantity: a whole number, at least 1. */
export const wholeQuantity = (typed: unknown) => Math.max(1, Number.parseInt(String(typed), 10) || 1)

/** Adds to the product's line; false when the catalogue does not offer it any more. */
export function putInCart(productId: string, quantity: number) {
  const product = allProducts.find(({ id }) => id === productId)
  if (!product) return false
  const line = cart.find((one) => one.productId === productId)
  if (line) line.quantity += quantity
  else cart.push({ productId, name: product.name, unit: product.unit || 'Cái', quantity })
  updateCartUI()
  return true
}

/** Lines of an earlier cart or order count by the units of then: four pieces are not four packs. */
export function tellOfUnits(lines: readonly { productId: string; unit?: string }[]) {
  const recounted = lines.flatMap(({ productId, unit }) => {
    const product = allProducts.find(({ id }) => id === productId)
    return product && unit && !hasSameUnit({ unit }, product)
      ? `${product.name} (${unit} → ${product.unit || 'Cái'})`
      : []
  })
  if (recounted.length) showToast(`Đơn vị tính đã đổi, xem lại số lượng: ${recounted.join(', ')}`, 'warning')
}

export function addToCart(productId: string) {
  if (putInCart(productId, 1)) showToast(`Đã thêm ${allProducts.find(({ id }) => id === productId)!.name}`, 'success')
}

export function setCartQty(at: number, typed: unknown) {
  if (cart[at]) cart[at].quantity = wholeQuantity(typed)
  updateCartUI()
}
const updateQty = (at: number, by: number) => setCartQty(at, (cart[at]?.quantity ?? 1) + by)

export function removeFromCart(at: number) {
  cart.splice(at, 1)
  updateCartUI()
}

publish({ addToCart, updateCartUI, setCartQty, updateQty, removeFromCart })
