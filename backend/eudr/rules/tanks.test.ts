import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { outcomes, withBackend } from '#backend/testing'
import type { BlendingTank } from '#records/blending'
import { FACTORY_RIGHTS, FACTORY_RIGHTS_ID } from '#records/factory-rights'
import { presetTabs } from '#sanxuat/core/rights'
import { db, deleteDoc, doc, setDoc, updateDoc } from '#utils/db'

beforeEach(() => {
  for (const way of ['info', 'error'] as const) vi.spyOn(console, way).mockReturnValue()
})
afterEach(() => vi.restoreAllMocks())

const day = '2026-12-01'
const as = { uid: 'lan', role: 'user' } as never
const rights = {
  [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: { users: { lan: { tabs: presetTabs('quandoc'), factories: ['A1'] } } },
}
const at = (path: string) => doc(db, path)
const change = (path: string, fields: object) => () => updateDoc(at(path), fields)

const ticket = (soXe: string, kg: object) => ({ importDate: day, soXe, donVi: 'Veloa', source: 'WEX', ...kg })
const part = (deliveryId: string, soXe: string, allocatedKg: number) => ({ deliveryId, soXe, ngay: day, allocatedKg })
const tank = (code: string, ...allocations: ReturnType<typeof part>[]) => ({
  factory: 'A1',
  date: day,
  code,
  allocations,
  totalWeight: allocations.reduce((kg, one) => kg + one.allocatedKg, 0),
})
const lumps = (...trucks: [deliveryId: string, vehicleNo: string][]) => ({
  factory: 'A1',
  materialType: 'coagulum',
  date: day,
  lastInputDate: day,
  totalWeight: 1000,
  fills: [
    {
      date: day,
      subtype: 'chen',
      freshKg: 1000,
      vehicleRefs: trucks.map(([deliveryId, vehicleNo]) => ({ deliveryId, vehicleNo, ngay: day })),
    },
  ],
})

test('trucks are corrected whatever was made of their tank, and poured once', async () => {
  const made = (id: string) => ({
    code: id,
    blendingRefs: [id],
    productionDate: day,
    totalBales: 60,
    totalWeight: 2000,
  })
  await withBackend(
    {
      ...rights,
      'cansanluong_doi/VA': { ten_doi: 'Veloa', idphongban: 'VA' },
      'harvestData/a': ticket('1-10A', { muNuoc: 900 }),
      'harvestData/b': ticket('1-14A', { muNuoc: 700 }),
      'harvestData/far': ticket('1-12A', { muNuoc: 900, wexDvcs: 'A02' }),
      'harvestData/typed': ticket('K1', { manual: true, source: 'WEX_PURCHASE', createdBy: 'lan' }),
      'eudrBlending/one': tank('H1/1', part('b', '1-14A', 700)),
      'eudrBlending/two': tank('H2/1', part('a', '1-10A', 900)),
      'eudrFinishedLots/one': made('one'),
      'eudrFinishedLots/two': made('two'),
      'productionBatches/two': { factory: 'A1', batchNo: 'H02', sourceTankId: 'two' },
      'eudrBlending/bin': lumps(['typed', 'K1'], ['a', '1-10A']),
      'eudrTollTransship/v': {
        tollPartnerId: 'p1',
        outputs: [{ vehicleNo: 'V1', weighedKg: 900, drc: 50, dryKg: 450 }],
      },
      'eudrBlending/toll': {
        ...lumps(),
        tollPartnerId: 'p1',
        fills: [{ date: day, subtype: 'dong', shipmentRefs: ['v#0'] }],
      },
    },
    { as },
  )
  const pour = (id: string, ...parts: ReturnType<typeof part>[]) => change(`eudrBlending/${id}`, tank(id, ...parts))
  const make = (record: object) => () => setDoc(at('eudrBlending/new'), { ...record, createdBy: 'lan' })
  expect(
    await outcomes({
      'the right truck, while it lies in the other tank': pour('one', part('a', '1-10A', 900)),
      'the wrong one taken out of that': pour('two', part('a', '1-10A', 1)),
      'now the right one': pour('one', part('a', '1-10A', 899)),
      'and the other': pour('two', part('b', '1-14A', 700)),
      'latex that was preserved for weeks': make({ ...tank('H3/1', part('a', '1-10A', 1)), date: '2026-12-20' }),
      'a kilogram more, wherever the rest lies': make(tank('H3/1', part('a', '1-10A', 2))),
      'a truck of another area': make(tank('H3/1', part('far', '1-12A', 5))),
      'lumps of a truck into a second compartment': make(lumps(['a', '1-10A'])),
      'the same twice into its own': change('eudrBlending/bin', lumps(['typed', 'K1'], ['a', '1-10A'], ['a', '1-11B'])),
      'a partner’s vehicle into a second one': make({
        ...lumps(),
        tollPartnerId: 'p1',
        fills: [{ date: day, subtype: 'dong', shipmentRefs: ['v#0'] }],
      }),
      'the company’s latex as a partner’s': change('eudrBlending/one', { tollPartnerId: 'p1' }),
      'into a bin, from where it would have its trucks once more': change('eudrBlending/toll', {
        deletedAt: new Date(),
      }),
      'a typed truck that lies in a compartment': () => deleteDoc(at('harvestData/typed')),
      'a tank that is being worked': () => deleteDoc(at('eudrBlending/two')),
      'the same given to another factory': change('eudrBlending/two', { factory: 'A2' }),
      'or emptied': change('eudrBlending/two', { allocations: [], totalWeight: 0 }),
    }),
  ).toEqual({
    'the right truck, while it lies in the other tank':
      'Xe 1-10A chỉ còn 0 kg. Phần kia ở H2/1: ghi nhầm thì gỡ ở đó trước.',
    'the wrong one taken out of that': 'ok',
    'now the right one': 'ok',
    'and the other': 'ok',
    'latex that was preserved for weeks': 'ok',
    'a kilogram more, wherever the rest lies': 'Xe 1-10A chỉ còn 1 kg. Phần kia ở one: ghi nhầm thì gỡ ở đó trước.',
    'a truck of another area': 'Xe 1-12A: không có trong số cân của ngày, tải lại danh sách xe.',
    'lumps of a truck into a second compartment': expect.stringContaining('Xe 1-10A (Mủ chén) đã vào Ngăn'),
    'the same twice into its own': 'Xe 1-11B (Mủ chén) đã vào ngăn này.',
    'a partner’s vehicle into a second one': 'Xe này của đối tác đã vào ngăn khác.',
    'the company’s latex as a partner’s': 'Xe 1-10A chở mủ của công ty: hồ / ngăn này không phải của đối tác.',
    'into a bin, from where it would have its trucks once more': 'refused',
    'a typed truck that lies in a compartment': 'Xe này đã phân bổ vào hồ: gỡ khỏi hồ trước khi xóa.',
    'a tank that is being worked': 'Không xóa được: đã dùng cho H02, two, gỡ ở đó trước.',
    'the same given to another factory': 'Không đổi được nhà máy: đã dùng cho H02, two, gỡ ở đó trước.',
    'or emptied': 'ok',
  })
})

test('after a lot has left, its compartment follows tickets that were issued anew, and keeps its trucks', async () => {
  await withBackend(
    {
      ...rights,
      'harvestData/a': ticket('1-10A', { muChen: 500 }),
      'harvestData/new': ticket('1-11A', { muChen: 500 }),
      'harvestData/other': ticket('1-12A', { muChen: 500 }),
      'eudrBlending/n': lumps(['a', '1-10A'], ['gone', '1-11A']),
      'eudrFinishedLots/l': { code: '7', blendingRefs: ['n'], productionDate: day, totalBales: 5, totalWeight: 175 },
      'eudrContainers/c': { containerCode: 'C', status: 'shipped', lotIds: ['l'] },
    },
    { as },
  )
  const stays = 'Mủ đã vào lô 7 đã xuất: đợt nhập này phải giữ lại.'
  expect(
    await outcomes({
      'another truck in its place': change('eudrBlending/n', lumps(['a', '1-10A'], ['other', '1-12A'])),
      'the same truck by its new ticket': change('eudrBlending/n', lumps(['a', '1-10A'], ['new', '1-11A'])),
      'that one taken out': change('eudrBlending/n', lumps(['a', '1-10A'])),
    }),
  ).toEqual({
    'another truck in its place': stays,
    'the same truck by its new ticket': 'ok',
    'that one taken out': stays,
  })
})

test('what is typed at one factory changes no truck that another one has poured', async () => {
  const slip = { date: day, vehicleNo: '70C-123.45', plantation: 'Đội Veloa', materialType: 'latex', netWeight: 7000 }
  const of = (...trucks: string[]) => ({ ...tank('H1/1', ...trucks.map((id) => part(id, id, 7000))), factory: 'A3' })
  const { documents, settled } = await withBackend(
    {
      [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: {
        users: { lan: { tabs: presetTabs('quandoc'), factories: ['A4'] } },
      },
      'factoryReceipts/slip': { ...slip, factory: 'A3' },
      'factoryReceipts/deleted': { ...slip, vehicleNo: '70C-2', factory: 'A3' },
      'harvestData/ticket': { ...ticket('1-10A', { muNuoc: 6000 }), wexDvcs: 'A02' },
      'harvestData/cancelled': { ...ticket('1-11A', { muNuoc: 5000 }), wexDvcs: 'A02' },
      'eudrBlending/t': of('slip', 'deleted', 'ticket', 'cancelled'),
      'eudrBlending/bin': { ...of('late'), deletedAt: new Date() },
    },
    { as },
  )
  for (const gone of ['factoryReceipts/deleted', 'harvestData/cancelled']) documents.delete(gone)
  await settled()
  const before = documents.get('eudrBlending/t')
  const own = { ...slip, createdAt: new Date(), factory: 'A4', source: 'MANUAL', createdBy: 'lan', updatedBy: 'lan' }
  const bought = {
    ...ticket('70C-123.45', { muNuoc: 7000.4 }),
    source: 'WEX_PURCHASE',
    manual: true,
    createdBy: 'lan',
    createdAt: new Date(Date.now() + 1000),
  }
  const typed = (path: string, record: object) => () => setDoc(at(path), record)
  const again = 'Mục này đã lên máy chủ từ lần gửi trước, rồi có người xóa.'
  expect(
    await outcomes({
      'a slip under the id of a deleted one': typed('factoryReceipts/deleted', own),
      'or of a ticket': typed('factoryReceipts/ticket', own),
      'or of a cancelled one': typed('factoryReceipts/cancelled', own),
      'a purchase under the id of a slip': typed('harvestData/slip', bought),
      'or of all small ones': typed('harvestData/TDIEN|2026-12-01|A02', bought),
      'a slip of the same load': typed('factoryReceipts/own', { ...own, netWeight: 7000.2 }),
      'a purchase that weighs the same': typed('harvestData/bought', bought),
    }),
  ).toEqual({
    'a slip under the id of a deleted one': again,
    'or of a ticket': again,
    'or of a cancelled one': again,
    'a purchase under the id of a slip': again,
    'or of all small ones': 'refused',
    'a purchase that weighs the same': 'ok',
    'a slip of the same load': 'ok',
  })
  await settled()
  expect(documents.get('eudrBlending/t')).toEqual(before)
  documents.set('harvestData/new', { ...ticket('1-12A', { muNuoc: 7000 }), wexDvcs: 'A02' })
  await settled()
  expect(documents.get('factoryReceipts/slip')!.ticket).toBe('new')
  expect(documents.get('factoryReceipts/own')!.ticket).toBeUndefined()
  // Typed like a truck that stands there already: its ticket stays where it is, also when it is cancelled.
  await updateDoc(at('factoryReceipts/own'), { netWeight: 6000, updatedBy: 'lan' })
  documents.delete('harvestData/ticket')
  await settled()
  const holds = documents.get<BlendingTank>('eudrBlending/t')!.allocations!.map(({ deliveryId }) => deliveryId)
  expect(holds).toEqual(['new', 'deleted', 'ticket', 'cancelled'])
  // Nor does its latex turn to the slip that had its ticket while nobody had poured it.
  await updateDoc(at('factoryReceipts/own'), { netWeight: 8000, updatedBy: 'lan' })
  documents.set('harvestData/late', { ...ticket('1-13A', { muNuoc: 8000 }), wexDvcs: 'A02' })
  await settled()
  expect(documents.get('factoryReceipts/own')!.ticket).toBe('late')
  documents.update('eudrBlending/t', of('late'))
  documents.delete('harvestData/late')
  await settled()
  expect(documents.get<BlendingTank>('eudrBlending/t')!.allocations![0]!.deliveryId).toBe('late')
})
