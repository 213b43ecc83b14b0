import { expect, test, vi } from 'vitest'
import { emptyDevice, withBackend } from '#backend/testing'
import { db, deleteDoc, doc, disableNetwork, enableNetwork, setDoc, updateDoc } from '#utils/db'
import { list } from './list'

const name = 'eudrOrders'
interface Order {
  id: string
  code: string
  gone?: boolean
}
interface Record {
  id: string
  title: string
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

test('what is written here stands in a followed list at once, also without a network, and goes when it is refused', async () => {
  emptyDevice()
  const as = { uid: 'an', role: 'user' } as const
  const record = (title: string) => ({ title, isConfidential: false, createdAt: new Date() })
  const { documents } = await withBackend({ 'isoRecords/a': record('A'), 'isoRecords/b': record('B') }, { as })
  documents.set('isoDocuments/tt', { status: 'active' })
  const any = [
    ['isConfidential', '==', false],
    ['createdBy', '==', 'an'],
  ] as const
  const shown: string[] = []
  const renewed = () => shown.push(titles())
  const records = list<Record>('isoRecords', { follow: true, newest: 'createdAt', part: { any }, renewed })
  const titles = () => records.rows.map(({ title }) => title).join()
  expect(await records.load()).toBe(true)
  expect(titles()).toBe('A,B')

  const own = { documentId: 'tt', status: 'active', createdBy: 'an', filledBy: 'an', filledAt: new Date() }
  await disableNetwork(db)
  const sent = setDoc(doc(db, 'isoRecords/c'), { ...record('C'), ...own })
  await vi.waitFor(() => expect(titles()).toBe('A,B,C'))
  const refused = deleteDoc(doc(db, 'isoRecords/b')).catch(() => 'refused')
  await vi.waitFor(() => expect(shown).toContain('A,C')) // for a moment
  await enableNetwork(db)
  await sent
  expect(await refused).toBe('refused')
  await vi.waitFor(() => expect(titles()).toBe('A,B,C'), 5000)
  records.stop()
})

test('who may read a part of the records has that part, and nothing of it that is closed later', async () => {
  emptyDevice()
  const secret = (title: string, createdBy: string) => ({
    title,
    createdBy,
    isConfidential: true,
    createdAt: new Date(),
  })
  const open = (title: string) => ({ ...secret(title, 'khac'), isConfidential: false })
  const many = Object.fromEntries(Array.from({ length: 250 }, (_, at) => [`isoRecords/r${at}`, open(`Hồ sơ ${at}`)]))
  const { documents } = await withBackend(
    { ...many, 'isoRecords/mat': secret('mật', 'khac'), 'isoRecords/cua-toi': secret('của tôi', 'binh') },
    { as: { uid: 'binh', role: 'user' } },
  )
  await expect(list('isoRecords').first()).rejects.toThrow()
  const seen: number[] = []
  const any = [
    ['isConfidential', '==', false],
    ['createdBy', '==', 'binh'],
  ] as const
  const renewed = () => seen.push(records.rows.length)
  const records = list<Record>('isoRecords', { follow: true, newest: 'createdAt', part: { any }, renewed })
  const has = (id: string) => !!records.byId(id)
  await records.load()
  await vi.waitFor(() => expect(seen.at(-1)).toBe(251))
  expect([has('cua-toi'), has('mat')]).toEqual([true, false])
  documents.commit([
    { update: 'isoRecords/r1', data: { isConfidential: true } },
    { update: 'isoRecords/r2', data: { title: 'sửa' } },
    { set: 'isoRecords/mat-2', data: secret('mật khác', 'khac') },
    { set: 'isoRecords/them', data: open('thêm') },
  ])
  await vi.waitFor(() => expect([has('them'), has('r1'), has('mat-2')]).toEqual([true, false, false]), 5000)
  expect(records.byId('r2')!.title).toBe('sửa')
  records.stop()
})
