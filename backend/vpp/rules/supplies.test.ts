/*
 * Plays the office-supplies pages against a backend filled with a few sessions, orders and people,
 * and checks which writes, reads and uploads get through for an employee, the clerk, the warehouse
 * and a partner. The caller is always `an`; his roles or claims change from one start of the
 * backend to the next. The builders at the top give orders, letters and acts, which the refused
 * cases alter or send in the wrong role. Steps within a test build on each other, so their order
 * matters.
 */
import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import type { SupplyOrder } from '#records/supplies'
import {
  collection,
  db,
  deleteDoc,
  deleteField,
  doc,
  getDocsFromServer,
  query,
  setDoc,
  updateDoc,
  where,
} from '#utils/db'
import { addDays, today } from '#utils/dates'
import { ref, storage, uploadBytes } from '#utils/server/files'
import { chuanHoaKetQuaAI, keptOf } from '#vpp/letters/core/reading'

const refused = { code: 'permission-denied' }
const items = [{ productId: 'a', name: 'Giấy', unit: 'Ram', quantity: 2 }]
let codes = 0
/**
 * The digits 0 and 1 are written as A and B, and the rest is filled with Z: the first order gets
 * ZZZB, the tenth ZZBA. AAAA cannot come out of the counter, so an order has it only where a case
 * sets it. `more` goes last and can replace anything.
 */
const order = (more: Partial<SupplyOrder>): Partial<SupplyOrder> => ({
  requesterId: 'an',
  sessionId: 's',
  department: 'Phòng Kỹ thuật',
  status: 'Chờ ký eOffice',
  items,
  itemCount: 2,
  maDK: `VPP-2612-${String(++codes).replaceAll('0', 'A').replaceAll('1', 'B').padStart(4, 'Z')}`,
  ...more,
})
const read = { co_duyet_lanh_dao: true, so_van_ban: '1' }
const waiting = {
  status: 'Chờ Xuất Kho',
  vanBanKy: { ...keptOf(chuanHoaKetQuaAI(read)), nhanBoi: 'an' },
} as const
const issued = { status: 'Đã Xuất Kho', deliveryStatus: 'Chờ xác nhận', deliveryType: 'individual' } as const
/**
 * Five orders lie in session `s`: mine, theirs, ready, issued and forTeam; the first test counts
 * on that. `yesterday` and `closed again` look shut but still take orders, the one having ended
 * only a day ago, the other with a fresh `updatedAt`; `ended` and `closed` take none.
 */
const documents = {
  'categoryDepartments/kt': { name: 'Phòng Kỹ thuật' },
  'vpp_sessions/s': { name: 'Quý 1', status: 'open' },
  'vpp_products/a': { name: 'Giấy', unit: 'Ram', status: 'active' },
  'vpp_orders/mine': order({}),
  'vpp_orders/theirs': order({ requesterId: 'binh', maDK: 'VPP-2612-AAAA' }),
  'vpp_sessions/ended': { name: 'Quý trước', endDate: new Date('2026-01-31') },
  'vpp_sessions/yesterday': { name: 'Hôm qua', endDate: new Date(addDays(today(), -1)) },
  'vpp_sessions/closed': { name: 'Đã đóng', status: 'closed', closedAt: new Date('2026-01-31') },
  'vpp_sessions/closed again': { status: 'closed', closedAt: new Date('2026-01-31'), updatedAt: new Date() },
  'vpp_orders/ready': order(waiting),
  'vpp_orders/taken': order({ ...waiting, requesterId: 'binh', sessionId: 'before' }),
  'vpp_orders/issued': order(issued),
  'vpp_orders/earlier': order({ ...issued, sessionId: 'before' }),
  'vpp_orders/forTeam': order({ ...issued, deliveryType: 'department', delegateReceiverId: 'binh' }),
  'vpp_orders/forNobody': order({
    ...issued,
    deliveryType: 'department',
    delegateReceiverId: 'bay',
    sessionId: 'before',
  }),
  'vpp_templates/theirs': { userId: 'binh', name: 'Tháng' },
  'roleDefinitions/vpp_vanthu': { appId: 'vpp', roleId: 'vanthu', permissions: ['session:manage'] },
  'roleDefinitions/vpp_kho': { appId: 'vpp', roleId: 'kho', permissions: ['warehouse:issue'] },
}
/**
 * Whether the delegate has an account decides who confirms a department's goods: `forTeam` waits
 * for binh, while `forNobody` names bay, who has none, so the requester may do it himself.
 */
const people = {
  'categoryPersonnel/binh': { name: 'Bình', username: 'binh', status: 'active' },
  'categoryPersonnel/bay': { name: 'Bảy', status: 'active' }, // without an account
}
const person = (...roles: string[]) =>
  ({ uid: 'an', role: 'user', department: 'kt', appRolesCache: { vpp: { roles } } }) as const
const at = (id: string) => doc(db, 'vpp_orders', id)
/** By the content of its file. */
const letter = (content: string, so_van_ban = content) => ({
  ...waiting,
  vanBanKy: { ...keptOf(chuanHoaKetQuaAI({ ...read, so_van_ban })), nhanBoi: 'an' },
  vbSo: so_van_ban,
  vbHash: createHash('sha256').update(content).digest('hex'),
})
const accepted = letter('x')
/**
 * The dotted key sets one stage and leaves the other approvals as they are. The entry bears the
 * caller's own id, as nobody may act in another's name.
 */
const issue = { ...issued, receiverId: 'an', 'approvals.warehouse': { issuedBy: 'an' } }
const receipt = { deliveryStatus: 'Đã nhận', 'approvals.received': { receivedBy: 'an' } }

test('an employee changes his own waiting order and confirms what he got, nothing else', async () => {
  const { documents: stored, settled } = await withBackend({ ...documents, ...people }, { as: person() })
  const more = [{ ...items[0]!, quantity: 5 }]
  await updateDoc(at('mine'), { items: more, itemCount: 5 })
  await setDoc(at('new'), order({}))
  await setDoc(at('waited for a line'), order({ sessionId: 'yesterday' }))
  await setDoc(at('sent before it was closed'), order({ sessionId: 'closed again' }))
  await updateDoc(at('issued'), receipt)
  await updateDoc(at('forNobody'), receipt)
  // The count is kept by a job that follows the writes, so the test waits for it before it looks.
  await settled()
  // The five seeded orders and `new`. The other two went into other sessions, and updates that
  // leave the session alone start no recount.
  expect(stored.get('vpp_sessions/s')!.orderCount).toBe(6)
  // Functions, not promises: each write starts only when the loop reaches it. Many share the id
  // `other`, which stays free as long as each of them is refused.
  const attempts: [string, () => Promise<unknown>][] = [
    ['a count that is not the sum', () => updateDoc(at('mine'), { items: more, itemCount: 1 })],
    ['half a box', () => updateDoc(at('mine'), { items: [{ ...items[0]!, quantity: 0.5 }], itemCount: 0.5 })],
    ['past the letter', () => updateDoc(at('mine'), accepted)],
    ['a colleague’s', () => updateDoc(at('theirs'), { items: more, itemCount: 5 })],
    ['in another’s name', () => setDoc(at('other'), order({ requesterId: 'binh' }))],
    ['under a colleague’s code', () => setDoc(at('other'), order({ maDK: 'VPP-2612-AAAA' }))],
    ['in a colleague’s name', () => setDoc(at('other'), order({ requesterName: 'Bình' }))],
    ['with the number of a letter to come', () => setDoc(at('other'), order({ vbSo: '12/ĐN' }))],
    [
      'with a history',
      () => setDoc(at('other'), order({ history: [{ action: 'approved', userId: 'binh' }] as never })),
    ],
    ['into a session closed long ago', () => setDoc(at('other'), order({ sessionId: 'closed' }))],
    ['for another department', () => setDoc(at('other'), order({ department: 'Phòng khác' }))],
    ['for a department of the same name', () => setDoc(at('other'), order({ departmentId: 'kt2' }))],
    ['into a session that has ended', () => setDoc(at('other'), order({ sessionId: 'ended' }))],
    ['born accepted', () => setDoc(at('other'), order(accepted))],
    ['after the acceptance', () => updateDoc(at('ready'), { items: more, itemCount: 5 })],
    ['deleted after it', () => deleteDoc(at('ready'))],
    ['issued to himself', () => updateDoc(at('ready'), issue)],
    ['received for the department', () => updateDoc(at('forTeam'), receipt)],
    [
      'received in another’s name',
      () => updateDoc(at('earlier'), { ...receipt, 'approvals.received': { receivedBy: 'binh' } }),
    ],
    ['a session', () => updateDoc(doc(db, 'vpp_sessions/s'), { status: 'closed' })],
    ['a product', () => setDoc(doc(db, 'vpp_products/b'), { name: 'Vàng' })],
    ['a notice to all', () => setDoc(doc(db, 'vpp_notification_queue/n'), notice('NEW_SESSION'))],
    ['a colleague’s template', () => deleteDoc(doc(db, 'vpp_templates/theirs'))],
    ['all templates', () => getDocsFromServer(collection(db, 'vpp_templates'))],
  ]
  for (const [what, attempt] of attempts) await expect(attempt(), what).rejects.toMatchObject(refused)
  await expect(uploadBytes(ref(storage, 'vpp_products/a'), new Uint8Array(3))).rejects.toMatchObject({
    code: 'storage/unauthorized',
  })
  // The collection that was refused as a whole is open to a query that asks for his own records
  // only.
  await getDocsFromServer(query(collection(db, 'vpp_templates'), where('userId', '==', 'an')))
  // Comes last, as the attempts above need this order. It still waits for its letter, so he may
  // delete it, unlike `ready`.
  await deleteDoc(at('mine'))
})

const notice = (type: string) => ({
  type,
  createdBy: 'an',
  status: 'pending',
  sendToAll: true,
  message: { title: 'VPP', body: 'Đợt mới' },
})

test('the clerk takes letters in and keeps the catalogue; the warehouse issues and recalls', async () => {
  await withBackend({ ...documents, ...people }, { as: person('vanthu') })
  // Must stand before the uploads: the hash in the order has no file yet.
  await expect(updateDoc(at('theirs'), accepted), 'of a letter that nobody can read').rejects.toThrow('Chưa có tệp')
  // One file for each letter used below, under the hash of its content. Without it, the later
  // refusals could come from the absent file and would prove nothing about codes, copies or names.
  // A place once filled keeps its file, since the hash would not fit another.
  for (const content of ['x', 'y', 'scanned anew', 'z', 'w']) {
    const place = ref(storage, `vpp_letters/${letter(content).vbHash}`)
    await uploadBytes(place, new Blob([content], { type: 'application/pdf' }))
    await expect(uploadBytes(place, new Blob(['other'])), 'in its place').rejects.toThrow('unauthorized')
  }
  await updateDoc(at('theirs'), accepted)
  await setDoc(at('letter'), order({ ...letter('y'), requesterId: '' }))
  await expect(setDoc(at('again'), order(accepted)), 'the same letter').rejects.toMatchObject(refused)
  // Another file, so another hash, but the number `y` is that of the order `letter`.
  const copy = setDoc(at('again'), order(letter('scanned anew', 'y')))
  await expect(copy, 'a second copy of a letter').rejects.toThrow('"y" đã nhận ở đơn')
  const taken = order({ ...letter('z'), maDK: 'VPP-2612-AAAA' })
  await expect(setDoc(at('again'), taken), 'a code that is taken').rejects.toThrow('Mã đăng ký')
  const anothers = order({ ...letter('w'), requesterName: 'Bình' })
  await expect(setDoc(at('own'), anothers), 'a colleague’s goods to himself').rejects.toMatchObject(refused)
  // The same order passes once the id belongs to the name.
  await setDoc(at('own'), { ...anothers, requesterId: 'binh' })
  await updateDoc(doc(db, 'vpp_products/a'), { name: 'Giấy A4' })
  await uploadBytes(ref(storage, 'vpp_products/a'), new Uint8Array(3))
  await setDoc(doc(db, 'vpp_notification_queue/n'), notice('NEW_SESSION'))
  await expect(updateDoc(at('ready'), issue)).rejects.toMatchObject(refused)

  // A new start as the warehouse. `kt` and `kt2` bear the same name, and `ready` now carries a
  // `departmentId`, so only the id can tell its department from the namesake.
  await withBackend(
    {
      ...documents,
      'categoryPersonnel/chi': { name: 'Chi', status: 'active', department: 'kt' },
      'categoryPersonnel/dung': { name: 'Dũng', status: 'active', department: 'kho' },
      'categoryPersonnel/em': { name: 'Em', status: 'active', department: 'kt2' },
      'categoryDepartments/kt2': { name: 'Phòng Kỹ thuật' },
      'vpp_orders/ready': order({ ...waiting, departmentId: 'kt' }),
    },
    { as: person('kho') },
  )
  await expect(updateDoc(at('ready'), { ...issue, receiverId: 'dung' }), 'a stranger').rejects.toMatchObject(refused)
  await updateDoc(at('taken'), issue) // he takes it along to their department
  await expect(updateDoc(at('ready'), { ...issue, receiverId: 'em' }), 'a namesake').rejects.toMatchObject(refused)
  // chi is of `kt`, the department of the order, and may take the goods for `an`.
  await updateDoc(at('ready'), { ...issue, receiverId: 'chi' })
  // Undoes `issue`: the delivery status and the warehouse's entry are removed, since setting the
  // status alone would leave them standing.
  const recall = { status: 'Chờ Xuất Kho', deliveryStatus: deleteField(), 'approvals.warehouse': deleteField() }
  await updateDoc(at('ready'), { ...recall, recallHistory: [{ recalledBy: 'an' }] })
  // The warehouse marks in the session what was bought, but may not close it, as the refusal below
  // shows.
  await updateDoc(doc(db, 'vpp_sessions/s'), { purchaseStatus: { a: { purchased: true, notes: '' } } })
  await expect(updateDoc(at('theirs'), accepted)).rejects.toMatchObject(refused)
  await expect(updateDoc(doc(db, 'vpp_sessions/s'), { status: 'closed' })).rejects.toMatchObject(refused)
  await updateDoc(at('issued'), receipt)
  await expect(updateDoc(at('issued'), recall)).rejects.toMatchObject(refused)
})

// The same person as the employee of the first test; the claims alone make him a partner.
test('a partner stands among the people and reads no orders', async () => {
  const claims = { userType: 'partner', partnerId: 'p1' }
  await withBackend(documents, { as: { ...person(), claims } })
  await expect(getDocsFromServer(collection(db, 'vpp_orders'))).rejects.toMatchObject(refused)
})
