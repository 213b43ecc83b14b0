import { expect, test, vi } from 'vitest'
import { emptyDevice, withBackend } from '#backend/testing'
import { db, doc, disableNetwork, enableNetwork, updateDoc } from '#utils/db'
import { list } from './list'

const name = 'eudrOrders'
interface Order {
  id: string
  code: string
  gone?: boolean
}

test('a followed list shows what others write, keeps it on the device, and has what was written without a network', async () => {
  const device = emptyDevice()
  const { documents } = await withBackend({
    [`${name}/a`]: { code: '1' },
    [`${name}/b`]: { code: '2' },
    [`${name}/c`]: { code: '3', gone: true },
  })
  const options = { where: ({ gone }: Order) => !gone, follow: true }
  const orders = list<Order>(name, options)
  const codes = () => orders.rows.map(({ code }) => code).join()
  await orders.first()
  expect([codes(), orders.fresh, orders.problem]).toEqual(['1,2', true, ''])

  documents.commit([
    { update: `${name}/a`, data: { code: '1a' } },
    { set: `${name}/d`, data: { code: '4' } },
  ])
  await vi.waitFor(() => expect(codes()).toBe('1a,2,4'))
  await vi.waitFor(() => expect(device[`catalog:${name}`]).toContain('1a'), 3000)
  orders.stop()

  await disableNetwork(db)
  const sent = updateDoc(doc(db, name, 'b'), { code: '2a' })
  const next = list<Order>(name, options) // the tab is opened again
  await next.first()
  expect(next.rows.map(({ code }) => code)).toEqual(['1a', '2a', '4'])
  await enableNetwork(db)
  await sent
  expect(await next.load()).toBe(true)
  expect([next.byId('b')?.code, next.fresh]).toEqual(['2a', true])
  next.stop()
})
