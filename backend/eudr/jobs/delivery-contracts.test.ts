/*
 * Runs the jobs that keep a container's contract, sales channel and garden visibility in step with
 * its delivery, against a backend seeded with a few records. The first test sends changes in as a
 * page would and reads the outcome from the backend's own documents, each step building on the
 * state the one before it left. The second signs in as a partner and checks which of the same
 * changes are refused when the company packed the container.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import type { Order } from '#records/orders'
import { db, deleteDoc, doc, setDoc, updateDoc } from '#utils/db'

test('containers are of the contract of their delivery, whoever says otherwise, until they have left', async () => {
  vi.spyOn(console, 'info').mockReturnValue()
  const container = { diId: 'd', orderId: 'eu', orderCode: 'HD-EU', channel: 'eudr', publicTraceGeo: true }
  const { documents } = await withBackend({
    'eudrOrders/eu': { orderCode: 'HD-EU', channel: 'eudr', containerIds: ['c'] },
    'eudrOrders/th': { orderCode: 'HD-TH', channel: 'standard' },
    'eudrDeliveryInstructions/d': { diCode: 'CT-1', orderId: 'eu' },
    'eudrContainers/c': { containerCode: 'C', ...container },
  })
  const change = (path: string, data: object) => updateDoc(doc(db, path), data)
  // The container still names delivery d, whose contract is eu, so the job writes eu's code,
  // channel and visibility back over what the page sent.
  await change('eudrContainers/c', { orderId: 'th', publicTraceGeo: false }) // on a page that has not heard of it
  expect(documents.get('eudrContainers/c')).toMatchObject(container)
  const delivery = doc(db, 'eudrDeliveryInstructions/d')
  // Deleting the delivery leaves the container's diId and contract alone. The new delivery under
  // the same id has no earlier version to compare with, so the job takes the container along to
  // th.
  await deleteDoc(delivery)
  await setDoc(delivery, { diCode: 'CT-1', orderId: 'th' }) // written anew, for another buyer
  const moved = { orderId: 'th', orderCode: 'HD-TH', channel: 'standard', publicTraceGeo: false }
  expect(documents.get('eudrContainers/c')).toMatchObject(moved)
  const named = () => ['eu', 'th'].map((id) => documents.get<Order>(`eudrOrders/${id}`)!.containerIds)
  // The lists are told by a gathered job, which may finish after the write, hence the polling.
  await expect.poll(named).toEqual([[], ['c']]) // the lists count them, and nobody packs them anew
  await change('eudrOrders/th', { orderCode: 'HD-TH-2', buyerName: 'Bình Tân' })
  expect(documents.get('eudrDeliveryInstructions/d')).toMatchObject({ orderCode: 'HD-TH-2', buyerName: 'Bình Tân' })
  // Later expectations share this object, so it has to carry the new code from here on.
  Object.assign(moved, { orderCode: 'HD-TH-2' })
  expect(documents.get('eudrContainers/c')).toMatchObject(moved)
  // Strangers who scan its label see its gardens, or do not, as the contract is sold now.
  await change('eudrOrders/th', { channel: 'eudr' })
  expect(documents.get('eudrContainers/c')).toMatchObject({ channel: 'eudr', publicTraceGeo: true })
  await change('eudrOrders/th', { channel: 'standard' })
  expect(documents.get('eudrContainers/c')).toMatchObject(moved)
  await change('eudrContainers/c', { status: 'shipped' })
  // Written straight to the documents rather than as a page. The container has shipped, so it
  // stays with th although its delivery now names eu.
  documents.update('eudrDeliveryInstructions/d', { orderId: 'eu' }) // people may not
  expect(documents.get('eudrContainers/c')).toMatchObject(moved)
})

test('no partner opens the gardens of what the company packed by way of its own contract or delivery', async () => {
  vi.spyOn(console, 'info').mockReturnValue()
  const own = { tollPartnerId: 'p1', origin: 'toll' }
  // Both containers spread this, but the second then moves to contract c without a delivery, so
  // nothing done to a or d touches it.
  const packed = { orderId: 'a', diId: 'd', channel: 'standard', publicTraceGeo: false, ...own }
  const { documents } = await withBackend(
    {
      'categoryPersonnel/clerk': { email: 'clerk@x', department: 'VP' },
      'eudrOrders/a': { orderCode: 'A', channel: 'standard', ...own },
      'eudrOrders/b': { orderCode: 'B', channel: 'eudr', ...own },
      'eudrOrders/c': { orderCode: 'C', channel: 'standard', ...own },
      'eudrDeliveryInstructions/d': { diCode: 'CT-1', orderId: 'a', ...own },
      'eudrContainers/company': { containerCode: 'C-1', createdBy: 'clerk@x', ...packed },
      'eudrContainers/own': { containerCode: 'C-2', ...packed, orderId: 'c', diId: '' },
    },
    { as: { uid: 'an', claims: { userType: 'partner', partnerId: 'p1' } } },
  )
  const change = (path: string, data: object) => updateDoc(doc(db, path), data)
  const shown = (id: string) => documents.get<{ publicTraceGeo: boolean }>(`eudrContainers/${id}`)!.publicTraceGeo
  const refused = 'Công ty đã đóng container'
  await expect(change('eudrContainers/company', { publicTraceGeo: true })).rejects.toThrow('nhờ công ty sửa')
  await expect(change('eudrOrders/a', { channel: 'eudr' })).rejects.toThrow(refused)
  // Contract b is sold as eudr, so moving the delivery there would open the gardens just as
  // changing the channel of a would.
  await expect(change('eudrDeliveryInstructions/d', { orderId: 'b' })).rejects.toThrow(refused)
  expect(shown('company')).toBe(false)
  // The company's container does not freeze its contract: a new buyer name leaves the gardens
  // closed and goes through.
  await change('eudrOrders/a', { buyerName: 'Bình Tân' })
  await change('eudrOrders/c', { channel: 'eudr' })
  expect(shown('own')).toBe(true)
})
