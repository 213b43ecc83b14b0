/*
 * Checks that saving, deleting and recalculating tanks and compartments keep the stored records
 * right when others change them at the same time. Each test seeds its own backend with records by
 * path, acts through EudrBlending or saveCompartment, and mostly reads the stored record back. No
 * real dialog opens: openDialog is replaced where a form is needed, and the save action is taken
 * from the arguments of its last call and run directly. Modules keep what they loaded from one
 * test to the next, which is why some tests forget or reload lots, trucks and partners first.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import * as dialogs from '#components/dialog'
import type { Fill, Tank } from '#records/blending'
import { FirestoreService } from '#utils/documents/firestore-service'
import { EudrToll } from '#eudr/toll/toll'
import { EudrTollDelivery } from '#eudr/toll/toll-delivery'
import { EudrSanLuongXe, forgetLots } from '#eudr/trucks/trucks'
import { EudrBlending } from './blending'
import { openShipments } from './fill-form'
import { saveCompartment } from './save-compartment'

const day = '2026-07-24' // its trucks are read once a worker: no other test file has it
/**
 * The dry weight is half the fresh one, and the plate makes up the slip id and the lot: fill(100,
 * '25A') has 50 kg dry, slip id-25A and lot LO25A. Two intakes with the same plate thus claim the
 * same truck.
 */
const fill = (freshKg: number, vehicleNo: string, more: Partial<Fill> = {}): Fill => ({
  date: day,
  subtype: 'chen',
  freshKg,
  dryKg: freshKg / 2,
  plotCodes: [`LO${vehicleNo}`],
  vehicleRefs: [{ deliveryId: `id-${vehicleNo}`, vehicleNo, tripNo: 1, doi: 'V', ngay: day }],
  ...more,
})
/**
 * Serves both as the fields of a save and as a stored record. Cycle and year are fixed, so two of
 * these with the same number are the same compartment.
 */
const bin = (binNumber: number, more: Partial<Tank> = {}) => ({
  materialType: 'coagulum' as const,
  code: `${binNumber}/1`,
  factory: 'A4',
  binNumber,
  binCycle: 1,
  binYear: 2026,
  binCategory: 'chen' as const,
  origin: 'company' as const,
  tollPartnerId: '',
  status: 'filling' as const,
  ...more,
})

beforeEach(() => void vi.stubGlobal('SxPerm', undefined)) // the factory page brings its rights, and is not open here

test('people who fill compartments at the same moment lose nothing, and no truck lies in two of them', async () => {
  // The id has the same form as the deliveryId that fill() gives its truck, so the references of
  // the intakes lead to these slips.
  const weighed = (soXe: string) => [`harvestData/id-${soXe}`, { importDate: day, soXe, muChen: 100 }]
  const backend = await withBackend(Object.fromEntries(['25A', 'X', 'Y', 'Z'].map(weighed)))
  const log = vi.fn(async () => {})
  vi.stubGlobal('EudrAudit', { log })
  // Without a loaded record and without `was`, the compartment and its intakes all count as new.
  const save = (id: string, number: number, ...fills: Fill[]) =>
    saveCompartment({ id, fields: bin(number), entries: fills.map((one) => ({ fill: one })) })
  // The numbers differ, so only the shared truck 25A can stand between the two. One save has to
  // fail, hence allSettled.
  const results = await Promise.allSettled([save('a', 1, fill(100, '25A')), save('b', 2, fill(100, '25A'))])
  // Either may win, so the outcomes are sorted here and the compartment in the message below may
  // be 1/1 or 2/1.
  expect(results.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected'])
  expect(String(results.find((one) => one.status === 'rejected')!.reason)).toMatch(/Xe 25A .*Ngăn [12]\/1/)
  expect(log.mock.calls.length).toBe(1)
  // Takes the number of whichever save won and brings no trucks, so that only the number can be
  // refused.
  await expect(save('c', results[0]!.status === 'fulfilled' ? 1 : 2)).rejects.toThrow('đã có rồi')

  const { stored } = await save('d', 4, fill(10, 'X'))
  // Both calls start from the same stored record, which holds only X, as two pages would that were
  // opened before either saved. An entry with `was` is one the page had loaded; the one without is
  // added.
  const add = (one: Fill) =>
    saveCompartment({
      id: 'd',
      loaded: stored,
      fields: bin(4),
      entries: [...stored.fills!.map((was) => ({ fill: was, was })), { fill: one }],
    })
  backend.documents.commit([{ set: 'eudrBlending/d', data: { status: 'processing' }, merge: true }]) // while both are open
  // 10 + 20 + 40 = 70 kg fresh, and half of that dry. If the later save simply replaced the
  // earlier, 30 or 50 would remain. Both also send the status 'filling', which must not undo
  // 'processing'.
  await Promise.all([add(fill(20, 'Y')), add(fill(40, 'Z'))])
  expect(backend.documents.get('eudrBlending/d')).toMatchObject({
    totalWeight: 70,
    inputDryKg: 35,
    status: 'processing',
  })
})

test('a tank that the factory works on is not deleted; one that the page could not check is, if nothing rests on it', async () => {
  // Four batches rest on the tank, one more than the message names, so the dots after B3 are
  // checked too. The compartment is held by a line record instead.
  const backend = await withBackend({
    'eudrBlending/t': { date: day, code: 'H1' },
    'eudrBlending/n': { date: day, ...bin(3) },
    ...Object.fromEntries(
      [1, 2, 3, 4].map((at) => [`productionBatches/${at}`, { sourceTankId: 't', batchNo: `B${at}` }]),
    ),
    'productionLineRecords/r': { storageCompartment: 'n', date: day, productionLine: 'MT1' },
  })
  const said: string[] = []
  vi.stubGlobal('showToast', (text: string) => said.push(text))
  await EudrBlending.taiMayChu()
  await EudrBlending.remove('t')
  expect(said.pop()).toContain('còn 4 lô chế biến gắn với hồ này (B1, B2, B3…)')
  await EudrBlending.remove('n')
  expect(said.pop()).toContain('còn 1 phiếu dây chuyền gắn với ngăn này (24/07/2026 · MT1)')
  expect(backend.documents.get('eudrBlending/n')).toBeTruthy()

  const getDocs = FirestoreService.getDocs.bind(FirestoreService)
  vi.spyOn(FirestoreService, 'getDocs').mockImplementation((name, options) =>
    name === 'productionBatches' ? Promise.reject(new Error('không có quyền')) : getDocs(name, options),
  )
  // The first question is answered with no, all later ones with yes.
  const ask = vi.spyOn(dialogs, 'ask').mockResolvedValueOnce(false).mockResolvedValue(true)
  await EudrBlending.remove('t')
  expect([said.pop(), ask.mock.calls.length]).toEqual([expect.stringContaining('cân nhắc kỹ trước khi xóa'), 1])
  // The user agrees this time, yet the deletion is refused with the batches named, although the
  // page's own query for them still fails.
  await EudrBlending.remove('t')
  expect(said.pop()).toContain('Không xóa được: đã dùng cho B1, B2, B3')
  expect(backend.documents.get('eudrBlending/t')).toBeTruthy()
  // With the batches gone the same request succeeds, while the query of the page goes on failing.
  backend.documents.commit([1, 2, 3, 4].map((at) => ({ delete: `productionBatches/${at}` })))
  await EudrBlending.remove('t')
  expect(backend.documents.get('eudrBlending/t')).toBeFalsy()
})

test('a recalculation that would drop a truck added meanwhile is not written', async () => {
  // The truck refers to slip id-25A, but the only slip is called 'new'. It can be matched by plate
  // and day alone, and brings 120 kg fresh and 66 dry against the stored 100 and 50.
  const backend = await withBackend({
    'eudrBlending/n': { date: day, ...bin(3, { totalWeight: 100, inputDryKg: 50, fills: [fill(100, '25A')] }) },
    'harvestData/new': { importDate: day, soXe: '25A', muChen: 120, qkMuChen: 66 },
  })
  vi.stubGlobal('currentUser', { id: 'u', hoTen: 'Nguyễn Thị Ca' })
  await EudrBlending.taiMayChu()
  vi.spyOn(dialogs, 'openDialog').mockReturnValue({ close() {} } as never)
  await EudrBlending.doiChieuNgan('n')
  const stored = () => backend.documents.get('eudrBlending/n') as unknown as Tank
  const { fills } = stored()
  // Another machine adds a truck between the comparison and the writing. The intakes from before
  // are kept above, to be put back later.
  backend.documents.commit([{ set: 'eudrBlending/n', data: { fills: [...fills!, fill(7, 'Y')] }, merge: true }])
  await expect(EudrBlending.ghiTinhLai()).rejects.toThrow('vừa được sửa ở máy khác')
  expect(stored().fills).toHaveLength(2)
  // With the intakes as they were at the comparison, the prepared result may be written without
  // comparing again. The content becomes 66 / 120 = 55 %.
  backend.documents.commit([{ set: 'eudrBlending/n', data: { fills }, merge: true }])
  expect(await EudrBlending.ghiTinhLai()).toBe(true)
  expect(stored()).toMatchObject({
    totalWeight: 120,
    inputDryKg: 66,
    drc: 55,
    _tinhLai: { by: 'Nguyễn Thị Ca', freshTruoc: 100, freshSau: 120, khoTruoc: 50, khoSau: 66 },
  })
})

test('a truck that is taken out is gone, also when the compartment is saved while the lots of the others are looked up', async () => {
  // One intake with two trucks. Their slips below give 100 + 50 = 150 kg fresh and 50 + 25 = 75
  // dry, the same as the stored totals.
  const both = fill(150, '25A')
  both.vehicleRefs!.push({ deliveryId: 'id-X', vehicleNo: 'X', tripNo: 1, ngay: day })
  const backend = await withBackend({
    'cansanluong_doi/v': { idphongban: 'v', ten_doi: 'V' },
    'eudrBlending/n': { date: day, ...bin(3, { totalWeight: 150, inputDryKg: 75, fills: [both] }) },
    'harvestData/id-25A': { importDate: day, soXe: '25A', donVi: 'V', muChen: 100, qkMuChen: 50 },
    'harvestData/id-X': { importDate: day, soXe: 'X', donVi: 'V', muChen: 50, qkMuChen: 25 },
  })
  forgetLots() // an earlier test file had other teams
  vi.spyOn(dialogs, 'ask').mockResolvedValue(true)
  const open = vi.spyOn(dialogs, 'openDialog').mockReturnValue({ close() {} } as never)
  await EudrBlending.taiMayChu()
  await EudrBlending.openModal('n')
  await EudrBlending.viewFill(0)
  const getDocs = FirestoreService.getDocs.bind(FirestoreService)
  let asked = () => {}
  // The function given to a Promise runs at once, so `asked` already resolves this promise when
  // the spy below calls it.
  const looking = new Promise<void>((resolve) => (asked = resolve))
  // The lookup of the lots reports that it has begun and then never ends, which holds the removal
  // at that point for the rest of the test.
  vi.spyOn(FirestoreService, 'getDocs').mockImplementation((name, options) => {
    if (name !== 'cansanluong_weighings') return getDocs(name, options)
    asked()
    return new Promise(() => {})
  })
  // Not awaited, as it would never finish. The arguments are places: the first intake and its
  // second truck, X.
  void EudrBlending.removeFillVehicle(0, 1)
  await looking
  // Saves in the middle of the lookup. X must already be out of the working copy by then: 150 - 50
  // leaves 100 kg and only 25A.
  await open.mock.lastCall![0].save!.run({} as never)
  expect(backend.documents.get('eudrBlending/n')).toMatchObject({
    totalWeight: 100,
    fills: [{ freshKg: 100, vehicleRefs: [{ vehicleNo: '25A' }] }],
  })
})

test('what the factory weighed of a partner can be put into its compartment, on the factory’s page too', async () => {
  // The second vehicle has neither weight nor content, and the list expected below leaves it out.
  // The id t#0 joins the trip and the place of the output in it.
  const outputs = [{ vehicleNo: '93H-1', weighedKg: 900, drc: 50 }, { vehicleNo: '93H-2' }]
  const trip = { tollPartnerId: 'p1', ngay: day, category: 'chen', inputShipmentIds: [], outputs, plotCodes: ['GC-1'] }
  await withBackend({
    'eudrBlending/n': { date: day, ...bin(3, { origin: 'toll', sourceType: 'toll', tollPartnerId: 'p1', fills: [] }) },
    'eudrTollTransship/t': trip,
  })
  vi.spyOn(dialogs, 'openDialog').mockReturnValue({ close() {} } as never)
  await EudrBlending.taiMayChu()
  await EudrBlending.openModal('n')
  EudrBlending.openFillModal()
  await EudrTollDelivery.load() // tests before this one had none
  await vi.waitFor(() => expect(openShipments().map(({ vehicle }) => vehicle.id)).toEqual(['t#0']), 20_000)
})

test('latex of a partner is weighed in as purchases are, and stays the partner’s when its tank is corrected', async () => {
  const sources = [
    { id: 'cty', name: 'Công ty', suffix: '' },
    { id: 'tm', name: 'Thu mua', suffix: 'TM' },
    { id: 'ht', name: 'Hưng Thịnh', suffix: 'HT' }, // only the partner's record names it
  ]
  const truck = { deliveryId: 'l', soXe: '93H-1', doi: 'HT', ngay: day, tripNo: 1, allocatedKg: 900 }
  const tank = { date: day, factory: 'A1', tankNo: 3, code: 'H3/1', sourceType: 'ht', status: 'full' }
  // The tank is stored as the company's own although its source is the partner's. The suffix HT,
  // which the source and the partner record share, is the link between the two.
  const { documents } = await withBackend({
    'eudrTollPartners/p1': { name: 'Hưng Thịnh', materialSuffix: 'HT' },
    'harvestData/l': { importDate: day, source: 'WEX_PURCHASE', manual: true, soXe: '93H-1', donVi: 'HT', muNuoc: 900 },
    'eudrBlending/l': { ...tank, origin: 'company', totalWeight: 900, allocations: [truck] },
  })
  vi.stubGlobal('localStorage', { getItem: () => JSON.stringify(sources) })
  await EudrToll.load()
  await EudrSanLuongXe.loadForDate(day)
  await EudrSanLuongXe.load() // tests before this one had other trucks
  const open = vi.spyOn(dialogs, 'openDialog').mockReturnValue({ close() {} } as never)
  await EudrBlending.taiMayChu()
  await EudrBlending.openModal('l')
  await EudrBlending.reloadXe()
  await open.mock.lastCall![0].save!.run({} as never)
  // Reloading the trucks and saving keeps the source, and turns the stored origin 'company' into
  // 'toll' with partner p1.
  expect(documents.get('eudrBlending/l')).toMatchObject({ sourceType: 'ht', origin: 'toll', tollPartnerId: 'p1' })
})
