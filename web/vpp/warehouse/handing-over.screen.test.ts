/*
 * Plays the way of the goods against a test backend: issue, recall, issue together, receipt, and
 * the notice that goods have arrived. The steps build on one another, as each starts from the
 * orders the one before has left, so their order matters. Changes by colleagues are made directly
 * in `documents`, behind the lists the page has already loaded. Questions are answered by pressing
 * real buttons, and the results are checked in the stored documents and in the toasts.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { type Person, withBackend } from '#backend/testing'
import '#components/screens'
import type { SupplyOrder } from '#records/supplies'
import { setCurrentUser } from '#utils/current-user'
import { deleteDoc, doc, db, setDoc, updateDoc } from '#utils/db'
import { loadNotifications, markAllNotificationsRead, notices } from '#vpp/notices/bell'
import { notifyGoodsArrived } from '#vpp/notices/queue'
import { userPermissions } from '#vpp/page'
import { forgetPersonnelData } from '#vpp/people'
import { confirmReceive, loadReceiveOrders } from '#vpp/receipt/tab'
import { issueOrder, issueSelected, recallIssuedOrder } from './issue'
import { chosen, issued, reloadWarehouse, waiting } from './lists'

/**
 * The throw makes waitFor try again until the button has been drawn. The search runs from the end
 * of the document, so a button of a dialog is found before one of the page with the same text;
 * this relies on #dialogs standing after #page.
 */
const press = (text: string) =>
  vi.waitFor(() => {
    const button = [...document.querySelectorAll('button')].reverse().find((one) => one.textContent!.trim() === text)
    if (!button) throw new Error(`no button ${text}`)
    button.click()
  })
const said = () => document.getElementById('toasts')?.textContent ?? ''

const items = [{ productId: 'a', name: 'Giấy', unit: 'Ram', quantity: 2 }]
/**
 * A waiting order of `an`; `more` is spread last and so overrides any of it.
 */
const order = (more: Partial<SupplyOrder>) => ({
  requesterId: 'an',
  requesterName: 'An',
  department: 'Kho',
  sessionId: 's',
  status: 'Chờ Xuất Kho',
  vanBanKy: {},
  items,
  itemCount: 2,
  createdAt: new Date(),
  updatedAt: new Date(),
  ...more,
})

test('goods are handed out once: after a recall, beside a colleague, and after the receipt', async () => {
  document.body.innerHTML = '<div id="page"></div><div id="dialogs"></div><div id="toasts"></div>'
  const person: Person = { uid: 'an', role: 'user', hoTen: 'An', appRolesCache: { vpp: { roles: ['kho'] } } }
  // The orders cover the cases of issuing together: `letter` has no requester id, `left` belongs
  // to someone inactive and to another session, and `two` and `changed` are altered later as if by
  // a colleague.
  const { documents, settled } = await withBackend(
    {
      'roleDefinitions/vpp_kho': { appId: 'vpp', roleId: 'kho', permissions: ['warehouse:issue'] },
      'categoryDepartments/kho': { name: 'Kho' },
      'categoryPersonnel/binh': { hoTen: 'Bình', department: 'Kho', status: 'active' }, // older: by its name
      'vpp_sessions/s': { name: 'Quý 1', status: 'open' },
      'vpp_orders/one': order({ departmentId: 'kho' }),
      'vpp_orders/two': order({ requesterId: 'binh', requesterName: 'Bình' }),
      'vpp_orders/changed': order({ requesterId: 'binh', requesterName: 'Bình' }),
      'vpp_orders/letter': order({ requesterId: '', requesterName: 'Chi' }),
      'categoryPersonnel/dung': { hoTen: 'Dung', department: 'kho', status: 'inactive' },
      'vpp_orders/left': order({ requesterId: 'dung', requesterName: 'Dung', sessionId: 'before' }),
    },
    { as: person },
  )
  setCurrentUser('an', person)
  forgetPersonnelData()
  userPermissions.isWarehouse = true
  // These are module state, so they are put back even when an expectation fails.
  onTestFinished(() => {
    userPermissions.isWarehouse = false
    chosen.session = ''
  })
  const stored = (id: string) => documents.get<SupplyOrder>(`vpp_orders/${id}`)!

  // To a colleague by mistake, and back.
  await issueOrder('one')
  const receiver = document.getElementById('issueReceiver') as HTMLSelectElement
  // The requester comes first, then the active colleague of the department; the inactive `dung`
  // must not be offered.
  expect([...receiver.options].map(({ text }) => text.trim())).toEqual([
    '-- Chọn người nhận --',
    '👤 An (Người đăng ký)',
    'Bình - Nhân viên',
  ])
  receiver.value = 'binh'
  await press('📤 Xuất kho')
  await vi.waitFor(() => expect(stored('one')).toMatchObject({ status: 'Đã Xuất Kho', receiverId: 'binh' }))
  // The write alone is not enough: the list of issued orders must have caught up before the
  // recall.
  await vi.waitFor(() => expect(issued.data).toHaveLength(1))
  // Not awaited yet, because the call is waiting for the answer to its question; awaiting it
  // before the press would hang. The same pattern returns below.
  let work: Promise<unknown> = recallIssuedOrder('one')
  await press('Thu hồi')
  await work
  expect(stored('one')).toMatchObject({
    status: 'Chờ Xuất Kho',
    recallHistory: [{ previousReceiverName: 'Bình', previousIssuedByName: 'An' }],
  })
  // The entry of the first issue is gone from the approvals; who had the goods is kept in
  // `recallHistory`.
  expect(stored('one').approvals!.warehouse).toBeUndefined()

  // Together: nothing stays of the earlier receiver; what a colleague has issued or changed, and what has no receiver or one
  // who works here no more, is left out.
  await reloadWarehouse()
  // Written after reloadWarehouse, so `waiting.data` still shows this order as waiting and the
  // next one with 2 pieces instead of 50.
  const issuedThere = { status: 'Đã Xuất Kho', deliveryStatus: 'Chờ xác nhận', receiverName: 'Dung' } as const
  documents.update('vpp_orders/two', issuedThere)
  const more = { items: items.map((line) => ({ ...line, quantity: 50 })) }
  documents.update('vpp_orders/changed', more)
  work = issueSelected(waiting.data!)
  await press('Xuất kho')
  await work
  expect(stored('one')).toMatchObject({ status: 'Đã Xuất Kho', deliveryType: 'individual' })
  // `binh` received it before the recall; no trace of him may remain after the second issue.
  expect(stored('one').receiverId).toBeUndefined()
  expect(stored('two').receiverName).toBe('Dung')
  // The id as second argument names the failing order in the message.
  for (const id of ['letter', 'changed', 'left']) expect(stored(id).status, id).toBe('Chờ Xuất Kho')

  // The list here does not know yet that it was received.
  await loadReceiveOrders()
  documents.update('vpp_orders/one', more)
  work = confirmReceive('one')
  // Replaces the list while the question about 2 pieces is open. The answer must still be held
  // against what was asked, so it is refused now that the order says 50; asked anew, it goes
  // through.
  await loadReceiveOrders() // behind the question, when he comes back to the page
  await press('Đã nhận đủ')
  await work
  expect(stored('one').deliveryStatus, 'other goods than he was shown').toBe('Chờ xác nhận')
  work = confirmReceive('one')
  await press('Đã nhận đủ')
  await work
  expect(stored('one')).toMatchObject({ deliveryStatus: 'Đã nhận', approvals: { received: { receivedBy: 'an' } } })
  work = recallIssuedOrder('one')
  await press('Thu hồi')
  await work
  expect(said()).toContain('không thể thu hồi tự động')
  // After the receipt a recall changes nothing, even when confirmed.
  expect(stored('one').status).toBe('Đã Xuất Kho')

  // Who has an order of the session hears of its goods; he reads and marks his own notices only.
  chosen.session = 's'
  work = notifyGoodsArrived()
  await press('Gửi thông báo')
  await work
  await settled()
  // Session `s` has one order of `an` and two of `binh`, who counts once; `letter` has no one to
  // tell and `left` is in another session. That makes 2.
  expect(said()).toContain('Đã gửi thông báo đến 2 người dùng')
  expect(documents.list('vpp_notification_queue').map(({ data }) => data.status)).toEqual(['sent'])
  // A notice to all, already read by someone else: it is unread for `an`, and marking it must add
  // him to `readBy` without dropping `x`.
  documents.set('thongbao/all', {
    status: 'active',
    title: 'Nghỉ Tết',
    content: '',
    createdAt: new Date(),
    readBy: ['x'],
  })
  await loadNotifications()
  expect(notices.map(({ title, isRead }) => [title, isRead])).toEqual([
    ['Nghỉ Tết', false],
    ['📦 VPP đã về - Hãy đến nhận hàng', false],
  ])
  await markAllNotificationsRead()
  expect(notices.every(({ isRead }) => isRead)).toBe(true)
  expect(documents.get('thongbao/all')!.readBy).toEqual(['x', 'an'])
  const theirs = documents.list('user_notifications', { where: [['userId', '==', 'binh']] })[0]!
  // Functions and not promises, so that each write starts inside its own expectation and no
  // rejection goes unhandled.
  const attempts = [
    () => updateDoc(doc(db, theirs.path), { read: true }),
    () => updateDoc(doc(db, 'thongbao/all'), { readBy: [] }),
    () => deleteDoc(doc(db, 'thongbao/all')),
    () => setDoc(doc(db, 'user_notifications/new'), { userId: 'an', title: '' }),
  ]
  // Refused by the backend itself: marking another's notice, emptying `readBy`, deleting a notice
  // to all, and creating one's own.
  for (const attempt of attempts) await expect(attempt()).rejects.toMatchObject({ code: 'permission-denied' })
})
