/*
 * Runs the purchase list, the issue to a department and the bulk deletion of orders on a test
 * backend, and compares what is stored and shown. The first two tests start from the same
 * documents, page containers and warehouse user; the third brings its own orders. Steps within a
 * test build on each other: a colleague's change goes straight to the store between two actions,
 * so the screen works on old data.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { type Person, withBackend } from '#backend/testing'
import '#components/screens'
import type { SupplyOrder, SupplySession } from '#records/supplies'
import { setCurrentUser } from '#utils/current-user'
import { updateDoc, db, doc } from '#utils/db'
import { userPermissions } from '#vpp/page'
import { forgetPersonnelData } from '#vpp/people'
import { deleteOrders } from '#vpp/reporting/admin-orders'
import { issueToDept, loadIssueByDept } from './by-department'
import {
  loadPurchaseList,
  markAllPurchased,
  purchaseListData,
  togglePurchased,
  updatePurchaseNote,
} from './purchase-list'

/**
 * A dialog may appear late: a missing button throws, and `waitFor` tries again. The search runs
 * from the end, so of two buttons with the same text the last is pressed.
 */
const press = (text: string) =>
  vi.waitFor(() => {
    const button = [...document.querySelectorAll('button')].reverse().find((one) => one.textContent!.trim() === text)
    if (!button) throw new Error(`no button ${text}`)
    button.click()
  })
const said = () => [...document.querySelectorAll('.k-problem, .toast')].map((one) => one.textContent).join()
/**
 * `more` is spread last and wins. `itemCount` is not derived: whoever passes other `items` passes
 * it too, as order 2 does.
 */
const order = (requesterName: string, more: Partial<SupplyOrder> = {}) => ({
  requesterId: requesterName,
  requesterName,
  department: 'Kho',
  sessionId: 's',
  status: 'Chờ Xuất Kho',
  vanBanKy: {},
  items: [{ productId: 'a', name: 'Giấy', unit: 'Ram', quantity: 2 }],
  itemCount: 2,
  createdAt: new Date(),
  ...more,
})
/**
 * Without a product id the name is the key of the mark, and its dot must stay part of that one
 * key.
 */
const pens = [{ productId: '', name: 'Bút máy 0.5', unit: 'Cây', quantity: 1 }]
const person: Person = { uid: 'an', role: 'user', hoTen: 'An', appRolesCache: { vpp: { roles: ['kho'] } } }
/**
 * Paper comes to 6: orders 1, 3 and 4 count with 2 each, order 5 still waits for a signature.
 * `gone` is a mark that no order backs.
 */
const documents = {
  'roleDefinitions/vpp_kho': { appId: 'vpp', roleId: 'kho', permissions: ['warehouse:issue'] },
  'categoryDepartments/kho': { name: 'Kho' },
  'categoryPersonnel/bay': { hoTen: 'Bảy', department: 'kho', status: 'active' },
  'categoryPersonnel/binh': { hoTen: 'Bình', department: 'kho', status: 'active', username: 'binh' },
  'vpp_sessions/s': { name: 'Quý 1', purchaseStatus: { gone: { purchased: true, notes: '' } } },
  'vpp_orders/1': order('An', { receiverId: 'chi', receiverName: 'Chi' }),
  'vpp_orders/2': order('Bình', { items: pens, itemCount: 1 }),
  'vpp_orders/3': order('Chi'),
  'vpp_orders/4': order('Dung', { status: 'Đã Xuất Kho' }),
  'vpp_orders/5': order('Em', { status: 'Chờ ký eOffice' }),
}

async function warehouse() {
  document.body.innerHTML = '<div id="page"></div><div id="dialogs"></div><div id="toasts"></div>'
  const back = await withBackend(documents, { as: person })
  setCurrentUser('an', person)
  forgetPersonnelData()
  userPermissions.isWarehouse = true
  // The permissions object outlives the test, so it is reset even when the test fails.
  onTestFinished(() => {
    userPermissions.isWarehouse = false
  })
  return back.documents
}

test('two buyers mark products of one session, and a mark that could not be saved goes with the next', async () => {
  const stored = await warehouse()
  const session = () => stored.get<SupplySession>('vpp_sessions/s')!
  await loadPurchaseList('s')
  const rows = () => purchaseListData().map((one) => [one.productName, one.totalQuantity, one.purchased, one.notes])
  expect(rows()).toEqual([
    ['Bút máy 0.5', 1, false, ''],
    ['Giấy', 6, false, ''],
  ])
  // A colleague's, for a product that was asked for since: both stay.
  const theirs = { a: { purchased: false, notes: 'loại dày' }, late: { purchased: true, notes: '' } }
  // The list is not loaded again after this, so the next two saves start from old marks.
  await updateDoc(doc(db, 'vpp_sessions/s'), { purchaseStatus: { ...session().purchaseStatus, ...theirs } })
  await togglePurchased('a', true)
  await updatePurchaseNote('Bút máy 0.5', 'mực xanh')
  // Equality is exact: `gone` has to vanish, while `late`, written after the list was loaded, has
  // to stay. Buying records the quantity of that moment, 6; a note alone records none.
  expect(session().purchaseStatus).toEqual({
    a: { purchased: true, notes: 'loại dày', quantity: 6 },
    'Bút máy 0.5': { purchased: false, notes: 'mực xanh' },
    late: { purchased: true, notes: '' },
  })
  expect(rows()[1]).toEqual(['Giấy', 6, true, 'loại dày'])
  // Who orders later wants more than was bought.
  stored.update('vpp_orders/5', { status: 'Chờ Xuất Kho' })
  await loadPurchaseList('s')
  // Order 5 adds 2, which makes 8 against 6 bought, so the product no longer counts as purchased.
  expect(purchaseListData()[1]).toMatchObject({ totalQuantity: 8, purchased: false, bought: 6 })

  stored.delete('vpp_sessions/s')
  // Not awaited yet: it settles only after the dialog is answered, and waiting here would keep the
  // press from ever coming.
  const work = markAllPurchased()
  await press('Đánh dấu')
  await work
  expect(said()).toContain('Chưa lưu được danh sách mua')
  expect(said()).not.toContain('là đã mua')
  stored.set('vpp_sessions/s', { name: 'Quý 1' })
  await togglePurchased('a', false)
  // The pens' mark that failed before comes along with this save. Their note does not: it had been
  // saved already, and went with the deleted session.
  expect(session().purchaseStatus).toMatchObject({
    a: { purchased: false },
    'Bút máy 0.5': { purchased: true, notes: '' },
  })
})

test('a representative gets what still waits, and nothing that a colleague has handed out meanwhile', async () => {
  const stored = await warehouse()
  await loadIssueByDept('s')
  await issueToDept('Kho')
  const select = document.getElementById('issueDeptDelegate') as HTMLSelectElement
  expect([...select.options].map(({ text }) => text.trim())).toEqual([
    '-- Chọn người đại diện --',
    'Bình',
    'Bảy - không có tài khoản, người đăng ký xác nhận',
  ])
  await press('📤 Xác nhận phát')
  await vi.waitFor(() => expect(said()).toContain('Vui lòng chọn người đại diện nhận hàng'))
  select.value = 'binh'
  stored.update('vpp_orders/2', { status: 'Đã Xuất Kho', receiverName: 'Bình' })
  await press('📤 Xác nhận phát')
  // Three orders waited at loading; order 2 drops out, which leaves 1 and 3.
  await vi.waitFor(() => expect(said()).toContain('Đã phát VPP cho Kho (2 đơn)'))
  expect(said()).toContain('Không phát: 2: không còn chờ xuất kho')
  const first = stored.get<SupplyOrder>('vpp_orders/1')!
  expect(first).toMatchObject({
    status: 'Đã Xuất Kho',
    deliveryStatus: 'Chờ xác nhận',
    deliveryType: 'department',
    delegateReceiverId: 'binh',
    approvals: { warehouse: { issuedBy: 'an' } },
  })
  // Order 1 named Chi as its receiver; once a delegate receives, neither field may remain.
  expect(first.receiverId ?? first.receiverName).toBeUndefined()
  expect(stored.get('vpp_orders/2')).not.toHaveProperty('deliveryType')
})

test('1,200 orders are deleted in parts that the store takes', async () => {
  const many = Object.fromEntries(Array.from({ length: 1200 }, (_, at) => [`vpp_orders/o${at}`, order('An')]))
  const { documents: stored } = await withBackend(many, { as: { uid: 'an', role: 'admin' } })
  const counts: number[] = []
  await deleteOrders(
    Object.keys(many).map((path) => path.split('/')[1]!),
    (count) => counts.push(count),
  )
  // The count is a running total: parts of 500, 500 and 200.
  expect(counts).toEqual([500, 1000, 1200])
  expect(stored.list('vpp_orders')).toHaveLength(0)
})
