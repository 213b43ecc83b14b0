import { render } from 'lit-html'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type Person, withBackend } from '#backend/testing'
import { show } from '#components/screens'
import type { SupplyNotice, SupplyOrder } from '#records/supplies'
import { setCurrentUser } from '#utils/current-user'
import { db, doc, updateDoc } from '#utils/db'
import { userPermissions } from '#vpp/page'
import { forgetPersonnelData } from '#vpp/people'
import { showRejectDeptModal } from './departments'
import { approveExecDept, execRejectSelected, executiveDesk, loadExecOrders } from './executive'
import { chiefDesk, loadCvpOrders, returnSelectedToLddv, routeToExecutive } from './office-chief'
import { handleSwipeEnd, swipeApproveOrder, swipeCards, swipeState } from './swipe'
import { approveSelected, loadPendingOrders, unitDesk } from './unit-head'

const press = (text: string) =>
  vi.waitFor(() => {
    const button = [...document.querySelectorAll('button')].reverse().find((one) => one.textContent!.trim() === text)
    if (!button) throw new Error(`no button ${text}`)
    button.click()
  })
const said = () => [...document.querySelectorAll('.k-problem, .toast')].map((one) => one.textContent).join()
const answer = (text: string) =>
  vi.waitFor(() => {
    document.querySelector<HTMLTextAreaElement>('#dialogs textarea')!.value = text
  })

const order = (status: string, department = 'Kho') => ({
  requesterId: 'binh',
  requesterName: 'Bình',
  department,
  sessionId: 's',
  status,
  items: [{ productId: 'a', name: 'Giấy', unit: 'Ram', quantity: 2 }],
  itemCount: 2,
  createdAt: new Date(),
})
const role = (id: string, ...permissions: string[]) => ({
  [`roleDefinitions/vpp_${id}`]: { appId: 'vpp', roleId: id, permissions },
})
const roles = { ...role('dv', 'approve:lddv'), ...role('cvp', 'approve:cvp'), ...role('ld', 'approve:ld') }
const places = { 'categoryDepartments/kho': { name: 'Kho' }, 'categoryDepartments/bep': { name: 'Bếp' } }

async function as(held: string, orders: Record<string, object>, departments?: string[]) {
  document.body.innerHTML = '<div id="page"></div><div id="dialogs"></div><div id="toasts"></div>'
  show('page', () => '')
  const person: Person = {
    uid: 'an',
    role: 'user',
    department: 'kho',
    appRolesCache: { vpp: { roles: [held], departments } },
  }
  const { documents } = await withBackend({ ...roles, ...places, ...orders }, { as: person })
  setCurrentUser('an', person)
  const flags = { isApprover: held !== 'ld', isCVP: held === 'cvp', isLD: held === 'ld' }
  Object.assign(userPermissions, flags)
  onTestFinished(() => void Object.assign(userPermissions, { isApprover: false, isCVP: false, isLD: false }))
  return Object.assign((id: string) => documents.get<SupplyOrder>(`vpp_orders/${id}`)!, { documents })
}

test('a unit head approves what still waits in his department, and nothing elsewhere', async () => {
  const stored = await as('dv', {
    'vpp_orders/0': { ...order('Chờ LĐĐV'), requesterId: 'an' },
    'vpp_orders/1': order('Chờ LĐĐV'),
    'vpp_orders/2': order('Chờ LĐĐV'),
    'vpp_orders/3': order('Chờ LĐĐV', 'Bếp'),
    'vpp_orders/4': order('Chờ LĐĐV'),
  })
  const at = (id: string) => doc(db, 'vpp_orders', id)
  await loadPendingOrders()
  expect(unitDesk.list.data!.map(({ id }) => id).sort()).toEqual(['0', '1', '2', '4'])
  for (const id of ['0', '1', '2', '4']) unitDesk.ticked.add(id)
  const refused = { code: 'permission-denied' }
  const correct = (history: object[]) =>
    updateDoc(at('4'), { items: [{ ...order('').items[0], quantity: 20 }], itemCount: 20, history })
  await expect(correct([]), 'without a word').rejects.toMatchObject(refused)
  await correct([{ action: 'edited', userId: 'an' }])
  const work = approveSelected()
  document.dispatchEvent(new Event('visibilitychange')) // he comes back to the question, not to a list that he has read
  await loadCvpOrders()
  await press('Duyệt')
  await work
  expect([stored('0').status, stored('4').status], 'his own, and one that was changed').toEqual([
    'Chờ LĐĐV',
    'Chờ LĐĐV',
  ])
  expect(said()).toContain('Đã duyệt 2 đơn - Chuyển CVP rà soát')
  expect(stored('1')).toMatchObject({
    status: 'Chờ CVP',
    approvals: { unitLeader: { approvedBy: 'an' } },
    history: [{ action: 'approved', level: 'LĐĐV', newStatus: 'Chờ CVP' }],
  })
  const queue = 'vpp_notification_queue'
  const told = await vi.waitFor(() => {
    const [one, two] = stored.documents.list<SupplyNotice>(queue)
    return two ? one!.data : expect.fail('not told')
  })
  expect(told.message.body).toContain('Đang chờ cấp trên rà soát')
  const passed = { status: 'Chờ CVP', 'approvals.unitLeader': { approvedBy: 'an' } }
  await expect(updateDoc(at('3'), passed), 'another department').rejects.toMatchObject(refused)
  await expect(updateDoc(at('1'), { status: 'Chờ LĐ' }), 'the next level').rejects.toMatchObject(refused)
  // Late, by a swipe on another device.
  const reload = vi.fn()
  await swipeApproveOrder('1', 'unitLeader', reload)
  expect([said(), reload.mock.calls.length]).toEqual([expect.stringContaining('Lỗi duyệt đơn'), 1])
})

test('the chief of the office hands all orders up as one batch, or sends them back', async () => {
  const many = Array.from({ length: 31 }, (_, at) => [`vpp_orders/more${at}`, order('Chờ CVP', 'Bếp')])
  const stored = await as('cvp', {
    ...Object.fromEntries(many),
    'vpp_orders/1': { ...order('Chờ CVP'), approvals: { unitLeader: { approvedBy: 'x' } } },
    'vpp_orders/2': order('Chờ CVP', 'Bếp'),
  })
  await loadCvpOrders()
  chiefDesk.ticked.add('1')
  let work: Promise<unknown> = returnSelectedToLddv()
  await answer('thiếu số lượng')
  await press('Trả lại')
  await work
  expect(stored('1')).toMatchObject({ status: 'Chờ LĐĐV', approvals: { cvp: null, unitLeader: null } })
  expect(stored('1').returnedByCvp).toMatchObject({ by: 'an', reason: 'thiếu số lượng' })
  work = routeToExecutive()
  await press('Trình')
  await work
  expect(stored('2')).toMatchObject({ status: 'Chờ LĐ', approvals: { cvp: { routedBy: 'an' } } })
  expect(stored('2').approvals!.cvp!.batchId).toMatch(/^BATCH_\d+$/)
  // Each requester hears of it.
  const told = () =>
    new Set(stored.documents.list<SupplyNotice>('vpp_notification_queue').map(({ data }) => data.orderId))
  await vi.waitFor(() => expect(told().size).toBe(33))
})

test('executives decide on a department as a whole or not at all, each form of decision with its own entry', async () => {
  const stored = await as(
    'ld',
    Object.fromEntries(
      ['1', '2', '3', '4', '5'].map((id) => [`vpp_orders/${id}`, order('Chờ LĐ', id < '4' ? 'Kho' : 'Bếp')]),
    ),
    ['kho', 'bep'],
  )
  await loadExecOrders()
  let work: Promise<unknown> = approveExecDept(['1', '2', 'gone'])
  await press('Phê duyệt')
  await work
  expect([stored('1').status, said()]).toEqual(['Chờ LĐ', expect.stringContaining('Lỗi phê duyệt đơn')])
  work = approveExecDept(['1', '2'])
  await press('Phê duyệt')
  await work
  expect(stored('2')).toMatchObject({ status: 'Chờ Xuất Kho', approvals: { ld: { approvedBy: 'an' } } })
  executiveDesk.ticked.add('3')
  work = execRejectSelected()
  await answer('vượt định mức')
  await press('Từ chối')
  await work
  expect(stored('3')).toMatchObject({ status: 'Từ chối LĐ', approvals: { executive: { reason: 'vượt định mức' } } })

  showRejectDeptModal(executiveDesk, 'Bếp')
  await press('Xác Nhận Từ Chối')
  await vi.waitFor(() => expect(said()).toContain('Vui lòng chọn lý do từ chối'))
  const other = [...document.querySelectorAll<HTMLInputElement>('[name=rejectReason]')].at(-1)!
  other.click()
  await answer('  hết kinh phí ')
  document.querySelector<HTMLInputElement>('#rejectDeptModal [type=checkbox]')!.click()
  const items = [{ ...order('').items[0], quantity: 3 }]
  await updateDoc(doc(db, 'vpp_orders', '5'), { items, itemCount: 3, history: [{ action: 'edited', userId: 'an' }] })
  await press('Xác Nhận Từ Chối')
  await vi.waitFor(() => expect(said()).toContain('vừa được sửa. Xem lại'))
  await press('Xác Nhận Từ Chối')
  await vi.waitFor(() => expect(said()).toContain('Đã yêu cầu chỉnh sửa 2 đơn của đơn vị "Bếp"'))
  expect(stored('5')).toMatchObject({
    status: 'Cần Chỉnh Sửa',
    rejectionReason: 'hết kinh phí',
    approvals: { ld: { role: 'LĐ', userId: 'an', action: 'requestEdit', reason: 'hết kinh phí' } },
  })
})

test('of two departments of one name only that is refused whose orders were meant', async () => {
  forgetPersonnelData()
  const stored = await as('ld', {
    'categoryDepartments/ca1': { name: 'Ca 1', code: 'SX-1', parentId: 'bep' },
    'categoryDepartments/ca2': { name: 'Ca 1', code: 'SX-1', parentId: 'kho' },
    'vpp_orders/1': { ...order('Chờ LĐ', 'Ca 1'), departmentId: 'ca1' },
    'vpp_orders/2': { ...order('Chờ LĐ', 'Ca 1'), departmentId: 'ca2' },
  })
  await loadExecOrders()
  showRejectDeptModal(executiveDesk, 'Ca 1 (Kho)')
  await vi.waitFor(() => document.querySelector<HTMLInputElement>('[name=rejectReason]')!.click())
  await press('Xác Nhận Từ Chối')
  await vi.waitFor(() => expect(stored('2').status).toBe('Đã Từ Chối'))
  expect(stored('1').status).toBe('Chờ LĐ')
})

test.each([
  [60, ''],
  [101, 'approved'],
  [-100, ''],
  [-120, 'refused'],
])('a card dragged by %i px: %s', async (offset, result) => {
  let decided = ''
  Object.assign(swipeState, { isDragging: true, startX: 200, currentX: 200 + offset })
  handleSwipeEnd(
    document.createElement('div'),
    '1',
    () => (decided = 'approved'),
    () => (decided = 'refused'),
  )
  await new Promise((done) => setTimeout(done, 320))
  expect(decided).toBe(result)
})

test('a finger that scrolls the list on a slant decides nothing', () => {
  const box = document.createElement('div')
  render(
    swipeCards('unitLeader', [{ ...order('Chờ LĐĐV'), id: '1' } as SupplyOrder], () => {}),
    box,
  )
  const card = box.querySelector<HTMLElement>('.swipe-card')!
  const move = (type: string, clientX: number, clientY: number) =>
    card.dispatchEvent(new MouseEvent(type, { clientX, clientY, bubbles: true }))
  const drag = (down: number) => {
    move('mousedown', 0, 0)
    for (const part of [0.1, 1]) move('mousemove', 120 * part, down * part)
    return swipeState.isDragging
  }
  expect([drag(300), drag(40)]).toEqual([false, true])
})
