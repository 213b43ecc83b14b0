/*
 * Takes one order through its whole course against a test backend: filling the cart, refused and
 * accepted sending, the letter, viewing, editing, copying back and the suggestions. It is a single
 * test whose steps build on each other through `cart`, `ordering.sessionId`, the stored documents
 * and the dialogs on the page, so they cannot be reordered freely. Changes made elsewhere are
 * played by writing straight to `documents` between two steps. Results are read from the stored
 * documents, the cart and the messages on the page.
 */
import { render } from 'lit-html'
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import '#components/screens'
import type { SupplyOrder } from '#records/supplies'
import { setCurrentUser } from '#utils/current-user'
import { db, disableNetwork, enableNetwork } from '#utils/db'
import { addToCart } from '#vpp/cart/cart'
import { addProductToEditOrder, editMyOrder } from '#vpp/orders/editor'
import { copyOrderToCart, loadMyOrders } from '#vpp/orders/my-orders'
import { viewOrder } from '#vpp/orders/order-view'
import { cart } from '#vpp/page'
import { loadProducts } from '#vpp/products/products'
import { loadSessions } from '#vpp/sessions/sessions'
import { renderAIRecommendations } from './recommendations'
import { letterMarkup } from './request-letter'
import { ordering, submitOrder } from './submit'

const day = 86_400_000
const person = { uid: 'an', role: 'user', hoTen: 'An' } as const
/**
 * Tries again until a button with exactly this text is on the page, as dialogs may appear late.
 * `then` runs in the same turn as the click, before any awaited work can go on; it must not throw,
 * or the button would be pressed a second time.
 */
const press = (text: string, then = () => {}) =>
  vi.waitFor(() => {
    const button = [...document.querySelectorAll('button')].find((one) => one.textContent!.trim() === text)
    if (!button) throw new Error(`no button ${text}`)
    button.click()
    then()
  })
/**
 * Joins all messages now on the page, older ones included, which is why the checks use
 * `toContain`.
 */
const said = () => [...document.querySelectorAll('.k-problem, .toast')].map((one) => one.textContent).join()

test('a cart becomes one order with its letter; edits stop at the acceptance and lose nobody’s lines', async () => {
  document.body.innerHTML = '<div id="page"></div><div id="dialogs"></div><div id="toasts"></div>'
  // Plays a browser that refuses the window, so `moGiayDeNghi` would take the way through the
  // print frame.
  vi.spyOn(window, 'open').mockReturnValue(null)
  // Times count from 1970, so 'now' is over as well at first, until its end is moved further down.
  const { documents } = await withBackend(
    {
      'vpp_sessions/now': { name: 'Quý 1', status: 'open', startDate: new Date(day), endDate: new Date(2 * day) },
      'vpp_sessions/over': { name: 'Cũ', status: 'open', startDate: new Date(0), endDate: new Date(day) },
      'vpp_products/giay': { name: 'Giấy <A4>', unit: 'Ram', status: 'active' },
      'vpp_products/but': { name: 'Bút', unit: 'Cây', status: 'active' },
      'vpp_products/old': { name: 'Mực', unit: 'Lọ', status: 'inactive' },
    },
    { as: person },
  )
  setCurrentUser('an', person)
  await Promise.all([loadSessions(), loadProducts()])
  // Inactive, so it must not become a line; the two presses for 'giay' below must make one line of
  // 2.
  addToCart('old')
  for (const id of ['giay', 'giay', 'but']) addToCart(id)
  expect(cart.map(({ name, quantity }) => [name, quantity])).toEqual([
    ['Giấy <A4>', 2],
    ['Bút', 1],
  ])
  const orders = () => documents.list<SupplyOrder>('vpp_orders').map(({ id, data }) => ({ ...data, id }))

  ordering.sessionId = 'over'
  // Not awaited yet: the promise waits for the button in the dialog, and awaiting it before the
  // press would hang.
  let sent = submitOrder()
  await press('Gửi đơn')
  await sent
  expect(said()).toContain('Đợt đăng ký đã đóng. Thời gian: 01/01/1970 - 02/01/1970')
  // A refused sending stores nothing and leaves both cart lines in place.
  expect([orders().length, cart.length]).toEqual([0, 2])

  // Since the page was opened he has moved and the session was prolonged: the second press knows it.
  documents.update('vpp_sessions/now', { endDate: new Date() })
  // The page's data is not loaded again here, so `submitOrder` itself has to notice the new end
  // and the new department. The first press only tells of the move, the second one sends.
  ordering.sessionId = 'now'
  documents.set('categoryDepartments/kho', { name: 'Kho' })
  documents.update('categoryPersonnel/an', { department: 'kho' })
  sent = submitOrder()
  await press('Gửi đơn')
  await sent
  expect(said()).toContain('Đơn vị của bạn vừa đổi')
  sent = submitOrder()
  await press('Gửi đơn', () => addToCart('but')) // for the next order, while this one is sent
  await sent
  const [order] = orders()
  // Three pieces are 2 + 1 from the cart as it was at the press; the 'but' added during the
  // sending is not among them and must survive in the cart.
  expect(order).toMatchObject({ status: 'Chờ ký eOffice', requesterId: 'an', itemCount: 3, sessionName: 'Quý 1' })
  expect(order).toMatchObject({ department: 'Kho', departmentId: 'kho' })
  expect(cart).toMatchObject([{ productId: 'but', quantity: 1 }])
  cart.length = 0
  expect(letterMarkup(order!)).toContain('Giấy &lt;A4&gt;')
  expect(letterMarkup(order!)).toContain(order!.maDK)

  await loadMyOrders()
  await disableNetwork(db)
  // Without a network the view has to manage with what was loaded before. `finally` brings the
  // network back even if it fails, as the later steps need it.
  await viewOrder(order!.id).finally(() => enableNetwork(db))
  expect(document.getElementById('orderModal')!.textContent).toContain(order!.maDK)
  await press('Đóng')

  // The order changes on another device while it is being edited here.
  const path = `vpp_orders/${order!.id}`
  await editMyOrder(order!.id)
  // The editor still holds 2 of 'giay' while the store now says 9, so the total becomes 9 + 1 =
  // 10.
  documents.update(path, { items: [{ ...order!.items[0]!, quantity: 9 }, order!.items[1]], itemCount: 10 })
  const product = document.getElementById('editOrderProduct') as HTMLSelectElement
  product.value = 'but' // chosen, and never added by its own button
  await press('💾 Lưu đơn')
  // Saving adds the chosen 'but' to its line, 1 + 1 = 2, and keeps the other device's 9: 9 + 2 =
  // 11. Writing back the editor's own lines would have given 4.
  await vi.waitFor(() => expect(documents.get<SupplyOrder>(path)!.itemCount).toBe(11))
  const edited = documents.get<SupplyOrder>(path)!
  expect(edited.items.map(({ quantity }) => quantity)).toEqual([9, 2])
  expect(edited.history![0]).toMatchObject({
    action: 'edited',
    changes: { modified: [{ name: 'Bút', newQuantity: 2 }] },
  })

  // The old editor must be gone first, or the next lookups could find its fields.
  await vi.waitFor(() => expect(document.getElementById('editOrderModal')).toBeNull())
  documents.update('vpp_products/giay', { unit: 'Thùng' })
  await loadProducts()
  await editMyOrder(order!.id)
  const [choice] = document.querySelectorAll<HTMLSelectElement>('#editOrderProduct')
  choice!.value = 'giay'
  addProductToEditOrder() // nine reams and a box are no ten reams
  expect(said()).toContain('nay tính theo Thùng')
  // Cleared because a product left chosen is added on saving, as seen above; here the refusal has
  // to come from the status alone.
  choice!.value = ''
  documents.update(path, { status: 'Chờ Xuất Kho', vanBanKy: {} })
  await press('💾 Lưu đơn')
  await vi.waitFor(() => expect(said()).toContain('Chỉ có thể sửa đơn đang chờ duyệt'))
  // Still the one entry of the first edit, so the refused saving has written nothing.
  expect(documents.get<SupplyOrder>(path)!.history).toHaveLength(1)

  documents.delete('vpp_products/but')
  await loadProducts()
  await copyOrderToCart(order!.id)
  expect(said()).toContain('Đã sao chép 1 SP. 1 SP không còn tồn tại.')
  expect(said()).toContain('xem lại số lượng: Giấy <A4> (Ram → Thùng)')
  // The number 9 is copied unchanged but now stands beside the new unit, hence the message asking
  // to check it.
  expect(cart).toMatchObject([{ unit: 'Thùng', quantity: 9 }])
  // Only the line in today's unit counts, so the average is 1 / 1 = 1; taking both would give (9 +
  // 1) / 2 = 5.
  const lines = [
    { unit: 'Ram', quantity: 9 },
    { unit: 'Thùng', quantity: 1 },
  ]
  const offered = document.createElement('div')
  render(renderAIRecommendations([{ productId: 'giay', lines }]), offered)
  expect(offered.textContent).toContain('TB: 1 Thùng')
})
