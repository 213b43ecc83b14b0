/*
 * Runs the save functions of the processing partners' rubber against a test backend and checks
 * what ends up stored or in the shared lists. Most tests seed records, save receipts, trucks,
 * transshipments or factory weights, then expect either corrected records further along or a
 * refusal with a given message. The lists of toll-delivery are shared by the whole module and
 * refilled by reads, so rows taken earlier go stale. The last test goes past the save functions
 * and writes to the database directly as a partner's account.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import type { TollShipment, TollTransshipment } from '#records/toll'
import { updateDoc, db, doc, deleteDoc } from '#utils/db'
import { EudrTollDelivery, shipments } from './toll-delivery'
import {
  acceptVehicle,
  removeReceipt,
  removeShipment,
  removeTransshipment,
  saveReceipt,
  saveShipment,
  saveTransshipment,
} from './toll-saves'

/**
 * The plot doubles as receipt number, and every receipt lies at point d1 unless a test overrides
 * it.
 */
const receipt = (ngay: string, freshKg: number, plot: string) => ({
  tollPartnerId: 'p1',
  ngay,
  freshKg,
  subtype: 'dong' as const,
  receptionPointId: 'd1',
  receptionPointName: '',
  plotCodes: [plot],
  receiptNo: plot,
  phase: '' as const,
  drc: 0 as const,
  dryKg: 0 as const,
})
/**
 * Dated after all receipts used here, so each of them can be loaded. `kg` is the weight asked for;
 * the stored shipment has `freshKg`.
 */
const truck = (vehicleNo: string, kg: number) =>
  ({ ngay: '2026-05-04', vehicleNo, category: 'dong', exportType: 'congty', receptionPointId: 'd1', kg }) as const

/**
 * 160 kg at one point, with a the older: a truck empties a before it touches b.
 */
const records = {
  'eudrTollPoints/d1': { tollPartnerId: 'p1', name: 'Điểm 1' },
  'eudrTollDeliveries/a': receipt('2026-05-01', 100, 'GC-001'),
  'eudrTollDeliveries/b': receipt('2026-05-02', 60, 'GC-002'),
}

test('two trucks that are loaded at once share the stock', async () => {
  const backend = await withBackend(records)
  // Any question put to the user gets a yes, so the save goes on.
  vi.stubGlobal('showConfirm', async () => true)
  await Promise.all([saveShipment('p1', truck('61C-1', 90)), saveShipment('p1', truck('61C-2', 90))])
  const stored = backend.documents.list('eudrTollShipments').map(({ data }) => data as unknown as TollShipment)
  const taken = stored.flatMap(({ allocations }) => allocations!)
  const of = (id: string) => taken.filter(({ receiptId }) => receiptId === id).reduce((sum, { kg }) => sum + kg, 0)
  // 180 kg are asked of 160. One truck takes 90 from a, the other the last 10 of a and 60 of b,
  // hence 70. Which comes first is not fixed, so the weights are sorted.
  expect([of('a'), of('b'), stored.map(({ freshKg }) => freshKg).sort((a, b) => a - b)]).toEqual([100, 60, [70, 90]])
})

test('what was weighed in at a point that was deleted, or before there were any, is corrected and leaves', async () => {
  const { documents } = await withBackend({
    ...records,
    'eudrTollDeliveries/a': {
      ...receipt('2026-05-01', 100, 'GC-001'),
      receptionPointId: 'gone',
      receptionPointName: 'Cũ',
    },
    'eudrTollDeliveries/b': { ...receipt('2026-05-02', 60, 'GC-002'), receptionPointId: '' },
    'eudrTollShipments/old': {
      tollPartnerId: 'p1',
      vehicleNo: '61C-0',
      receiptRefs: ['b'],
      freshKg: 60,
      plotCodes: ['GC-002'],
    },
  })
  await EudrTollDelivery.load()
  // The deleted point is rebuilt from the name kept on receipt a. The empty point of b adds no
  // entry.
  expect(EudrTollDelivery.pointsInUse('p1').map(({ name }) => name)).toEqual(['Điểm 1', 'Cũ'])
  await saveShipment('p1', { ...truck('61C-1', 90), receptionPointId: 'gone' })
  // The old truck has no allocations, only a reference to b, and its 60 kg still fit into the
  // corrected 65.
  await saveReceipt('p1', receipt('2026-05-02', 65, 'GC-002'), 'b')
  expect(documents.get('eudrTollDeliveries/b')).toMatchObject({ freshKg: 65, receptionPointId: 'd1' })
  expect(shipments.find(({ vehicleNo }) => vehicleNo === '61C-1')).toMatchObject({
    freshKg: 90,
    receptionPointName: 'Cũ',
  })
  // Receipt and truck were written down at the wrong point.
  await saveReceipt('p1', receipt('2026-05-01', 100, 'GC-001'), 'a')
  // The truck's 90 kg came from a alone, so it follows a to d1.
  expect(shipments.find(({ vehicleNo }) => vehicleNo === '61C-1')).toMatchObject({ receptionPointId: 'd1' })
})

test('from the receipt to the factory nothing that later steps rest on is lost', async () => {
  const backend = await withBackend(records)
  await saveShipment('p1', truck('61C-1', 120))
  // No load comes before this: the save itself has to have refilled the list.
  const [shipment] = shipments
  await saveTransshipment('p1', {
    ngay: '2026-05-05',
    category: 'dong',
    inputShipmentIds: [shipment!.id],
    vehicles: ['93H-1', '93H-2'],
  })
  await expect(removeReceipt('p1', 'a')).rejects.toThrow('Xe 61C-1 ngày 04/05/2026 chở 120 kg')
  await expect(removeShipment('p1', shipment!.id)).rejects.toThrow('sang xe')
  // With a at 50 and b at 60 there are 110 kg for a truck that took 120.
  await expect(saveReceipt('p1', receipt('2026-05-01', 50, 'GC-001'), 'a')).rejects.toThrow('thiếu 10 kg')

  // A corrected garden reaches everything that was made of its rubber.
  await saveReceipt('p1', receipt('2026-05-01', 100, 'GC-007'), 'a')
  const { id } = backend.documents.list('eudrTollTransship')[0]!
  // A function, because every read puts new rows into the lists.
  const vehicles = () => EudrTollDelivery.getCompanyVehicles('p1', 'dong')
  // Both weights go into the outputs of one record, so saving them at once must not lose either.
  // 52.5 % of 70 kg gives the 36.75 dry kg below.
  await Promise.all([acceptVehicle(`${id}#0`, 70, 52.5), acceptVehicle(`${id}#1`, 48, null)])
  await expect(acceptVehicle(`${id}#1`, 4800, null)).rejects.toThrow('chỉ bốc 120 kg: thừa một chữ số?')
  await EudrTollDelivery.load()
  expect(vehicles()).toMatchObject([
    { id: `${id}#0`, freshKg: 70, dryKg: 36.75, plotCodes: ['GC-007', 'GC-002'], receiptRefs: ['a', 'b'] },
    { id: `${id}#1`, freshKg: 48, dryKg: null, accepted: true },
  ])
  // The part after # is the position among the vehicles of the transshipment.
  expect(EudrTollDelivery.getShipmentById(`${id}#1`)).toEqual(vehicles()[1])

  backend.documents.set('eudrBlending/x', { tollPartnerId: 'p1', code: '28/3', fills: [{ shipmentRefs: [`${id}#0`] }] })
  await expect(removeTransshipment('p1', id)).rejects.toThrow('28/3')
})

test('a receipt that was written down at the wrong point is moved, and its trucks carry what lay at theirs', async () => {
  const { documents } = await withBackend({
    ...records,
    'eudrTollPoints/d2': { tollPartnerId: 'p1', name: 'Điểm 2' },
    'eudrTollDeliveries/c': receipt('2026-05-03', 50, 'GC-003'),
  })
  // Takes 100 kg from a and 10 from b.
  await saveShipment('p1', truck('61C-1', 110))
  const [{ id }] = shipments as [TollShipment]
  await saveTransshipment('p1', { ngay: '2026-05-05', category: 'dong', inputShipmentIds: [id], vehicles: ['93H-1'] })
  const moved = { ...receipt('2026-05-02', 60, 'GC-009'), receptionPointId: 'd2' }
  // With b gone from d1, the missing 10 kg come from c, and the new plot of b must not reach the
  // truck.
  await saveReceipt('p1', moved, 'b')
  const now = { receptionPointId: 'd1', receiptRefs: ['a', 'c'], freshKg: 110, plotCodes: ['GC-001', 'GC-003'] }
  expect(documents.get(`eudrTollShipments/${id}`)).toMatchObject(now)
  expect(documents.list('eudrTollTransship')[0]!.data.plotCodes).toEqual(now.plotCodes)
  // Of another one it keeps what nothing else there accounts for.
  await saveReceipt('p1', { ...moved, ngay: '2026-05-01', freshKg: 100 }, 'a')
  // Once a has left too, d1 holds only the 50 kg of c. The other 60 of the 110 stay with a, under
  // its new plot.
  const kept = [
    { receiptId: 'c', ngay: '2026-05-03', kg: 50 },
    { receiptId: 'a', ngay: '2026-05-01', kg: 60 },
  ]
  expect(documents.get(`eudrTollShipments/${id}`)).toMatchObject({ allocations: kept, plotCodes: ['GC-003', 'GC-009'] })

  // One that was typed twice, or a digit too high: the truck carried what else lay there.
  documents.set('eudrTollDeliveries/twice', { ...receipt('2026-05-01', 110, 'GC-004') })
  await saveReceipt('p1', receipt('2026-05-01', 100, 'GC-001'), 'a')
  await saveShipment('p1', truck('61C-1', 110), id)
  const refs = () => documents.get<TollShipment>(`eudrTollShipments/${id}`)!.receiptRefs
  const before = refs()
  await removeReceipt('p1', 'twice')
  // First 100 kg of a and 10 of the duplicate; after its removal c supplies the 10.
  expect([before, refs()]).toEqual([
    ['a', 'twice'],
    ['a', 'c'],
  ])

  // Of coagulum and cup lump together a truck takes either.
  const kind = { ...receipt('2026-05-01', 100, 'GC-001'), subtype: 'chen' as const }
  // The truck is recorded as carrying dong only, so its receipt cannot become chen.
  await expect(saveReceipt('p1', kind, 'a')).rejects.toThrow('loại mủ')
  documents.update(`eudrTollShipments/${id}`, { category: 'dongchen' })
  await saveReceipt('p1', kind, 'a')
  expect(documents.get('eudrTollDeliveries/a')).toMatchObject({ subtype: 'chen' })
})

test('who saves a form that somebody else has overtaken is told, and weights never reach another vehicle', async () => {
  const trip = (outputs: object[]) => ({
    tollPartnerId: 'p1',
    ngay: '2026-05-05',
    category: 'dong',
    inputShipmentIds: ['s'],
    outputs,
    plotCodes: [],
  })
  const { documents } = await withBackend({
    ...records,
    'eudrTollShipments/s': { tollPartnerId: 'p1', ...truck('61C-1', 0), freshKg: 0, receiptRefs: [], plotCodes: [] },
    'eudrTollTransship/t': trip([{ vehicleNo: '93H-1' }, { vehicleNo: '93H-2' }]),
  })
  await EudrTollDelivery.load()
  // What two open forms started from. Later reads put new rows into the lists and leave these as
  // they were.
  const [shown, trips] = [EudrTollDelivery.getById('a')!, EudrTollDelivery.getTransshipById('t')!]
  // Stands for another user's save.
  await updateDoc(doc(db, 'eudrTollDeliveries/a'), { freshKg: 110 })
  await expect(saveReceipt('p1', receipt('2026-05-03', 100, 'GC-001'), 'a', shown)).rejects.toThrow('Người khác')

  await acceptVehicle('t#0', 70, null, { vehicleNo: '93H-1' })
  // Another page, which had a weight from before, sends it with the DRC.
  const late = { vehicleNo: '93H-1', weighedKg: 77, drc: null }
  // The page still believes in 77 while 70 is stored, so the message names the stored weight.
  await expect(acceptVehicle('t#0', 77, 50, late)).rejects.toThrow('sản lượng (70)')
  // Passes although `late` is outdated, since the weight sent equals the stored one.
  await acceptVehicle('t#0', 70, 50, late)
  const form = { ngay: '2026-05-06', category: 'dong', inputShipmentIds: ['s'] } as const
  const save = (vehicles: string[]) =>
    saveTransshipment('p1', { ...form, inputShipmentIds: ['s'], vehicles }, 't', trips)
  await save(['93H-1', '93H-3']) // what the factory has weighed meanwhile is no other form
  // Now the vehicles differ from those in `trips`: 93H-3 has replaced 93H-2.
  await expect(save(['93H-1'])).rejects.toThrow('Người khác')
  // Position 1 belongs to another vehicle by now; the number sent along keeps the 48 kg off it.
  await expect(acceptVehicle('t#1', 48, null, { vehicleNo: '93H-2' })).rejects.toThrow('93H-3')
  expect(documents.get('eudrTollTransship/t')!.outputs).toMatchObject([{ weighedKg: 70 }, { vehicleNo: '93H-3' }])
})

test('only the factory accepts: a partner changes the rest of its transshipment', async () => {
  const outputs = [{ vehicleNo: '93H-1', weighedKg: 70, drc: 50, dryKg: 35 }, { vehicleNo: '93H-2' }]
  await withBackend(
    { 'eudrTollTransship/t': { tollPartnerId: 'p1', outputs } },
    { as: { uid: 'partner', claims: { userType: 'partner', partnerId: 'p1' } } },
  )
  const ref = doc(db, 'eudrTollTransship/t')
  // An update replaces the whole array, so the accepted vehicle has to be sent along unchanged.
  const change = (...next: Partial<TollTransshipment['outputs'][0]>[]) => updateDoc(ref, { outputs: next })
  await change(outputs[0]!, { vehicleNo: '93H-3' })
  await expect(change({ ...outputs[0], weighedKg: 90 })).rejects.toThrow()
  // A weight on a vehicle not yet accepted is refused as well.
  await expect(change(outputs[0]!, { vehicleNo: '93H-3', weighedKg: 5 })).rejects.toThrow()
  await expect(deleteDoc(ref)).rejects.toThrow()
})
