import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { FACTORY_AUDIT, FACTORY_RIGHTS, FACTORY_RIGHTS_ID } from '#records/factory-rights'
import { presetTabs } from '#sanxuat/core/rights'
import { db, deleteDoc, deleteField, doc, setDoc, updateDoc, writeBatch } from '#utils/db'
import { today } from '#utils/dates'

beforeEach(() => {
  for (const way of ['info', 'error'] as const) vi.spyOn(console, way).mockReturnValue()
})
afterEach(() => vi.restoreAllMocks())

const day = '2026-12-01'
const as = { uid: 'lan', role: 'user' } as never
const rightsOf = (role: string) => ({
  [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: {
    users: { lan: { tabs: presetTabs(role), factories: ['A1', 'A2'] } },
  },
})
const rights = rightsOf('quandoc')
const at = (path: string) => doc(db, path)
/** What came of each write: "ok", the words of the refusal, or "refused". */
async function outcomes(writes: Record<string, () => Promise<unknown>>) {
  const found: Record<string, string> = {}
  for (const [name, write] of Object.entries(writes))
    found[name] = await write().then(
      () => 'ok',
      ({ message }: Error) => (message.startsWith('Missing') ? 'refused' : message),
    )
  return found
}

test('no lot holds more than there is, by whatever name, kind or detour', async () => {
  const lot = (more: object) => ({
    factory: 'A1',
    product: 'SVR3L',
    year: 2026,
    productionDate: day,
    totalBales: 100,
    totalWeight: 3500,
    baleWeight: 35,
    ...more,
  })
  const voucher = {
    type: 'out',
    date: new Date('2026-12-05'),
    product: 'SVR3L',
    batchNo: '7',
    quantity: 3500,
    factory: 'A1',
  }
  await withBackend(
    {
      ...rights,
      'materialSourceSettings/default': {
        sources: ['congty', 'thumua'].map((id) => ({ id, suffix: '' })),
      },
      'eudrBlending/tank': { factory: 'A1', date: day, totalWeight: 15_000, inputDryKg: 4100 },
      'harvestData/w': { importDate: day, muNuoc: 9000, qkMuNuoc: 2700, drc: 30 },
      'eudrBlending/rich': {
        factory: 'A1',
        date: day,
        totalWeight: 9000,
        inputDryKg: 7200,
        allocations: [{ deliveryId: 'w', allocatedKg: 9000, drc: 80 }],
      },
      'eudrBlending/feeder': { factory: 'A2', date: day, totalWeight: 900 },
      'eudrBlending/divided': { factory: 'A2', date: day, totalWeight: 10_000, inputDryKg: 3000 },
      'productionBatches/closed': {
        batchNo: 'H1',
        processStage: 'taodong',
        product: 'SVR3L',
        sourceTankId: 'tank',
        hoChot: true,
        soBanhThucTe: 60,
      },
      'eudrBlending/far': { factory: 'A3', date: day, totalWeight: 20_000 },
      'eudrBlending/empty': { factory: 'A1', date: day },
      'eudrBlending/untold': { factory: 'A1', date: day },
      'eudrBlending/trace': {
        factory: 'A1',
        date: day,
        totalWeight: 0,
        allocations: [{ deliveryId: 'w', allocatedKg: 0.9 }],
      },
      'harvestData/late': { importDate: day, muNuoc: 900, drc: 30, soXe: '60C-1' },
      'harvestData/hand': { importDate: day, muNuoc: 900, drc: 30, soXe: '60C-2' },
      'harvestData/water': { importDate: day, muNuoc: 900, drc: 1, soXe: '60C-3' },
      'eudrBlending/hand': {
        factory: 'A1',
        date: day,
        totalWeight: 900,
        allocations: [{ deliveryId: 'a hand-over', soXe: '60C-2', ngay: day, allocatedKg: 900 }],
      },
      'eudrFinishedLots/hand': lot({
        blendingRefs: ['hand'],
        batchNM: '31',
        code: '31',
        totalBales: 28,
        totalWeight: 980,
      }),
      'eudrFinishedLots/run': lot({
        origin: 'external',
        isRange: true,
        batchNM: '60',
        toBatchNM: '63',
        code: '60–63',
        totalBales: 400,
        totalWeight: 14_000,
      }),
      'eudrBlending/drop': { factory: 'A1', date: day, totalWeight: 20 },
      'eudrBlending/small': { factory: 'A1', date: day, totalWeight: 700 },
      'eudrFinishedLots/opening': lot({ batchNM: '13', code: '13' }),
      'eudrFinishedLots/given': lot({ batchNM: '7', code: '7', materialSource: 'congty' }),
      'eudrFinishedLots/own': lot({ batchNM: '8', code: '8' }),
      'eudrFinishedLots/binned': lot({ batchNM: '11', code: '11', hoBanh: { closed: 60 }, deletedAt: new Date(day) }),
      'eudrFinishedLots/other': lot({ batchNM: '8', code: '8', product: 'SVR5' }),
      'eudrFinishedLots/latex': { latexStorage: true, factory: 'A2', totalBales: 0 },
      'warehouseItems/v': voucher,
    },
    { as },
  )
  const change = (id: string, fields: object) => () => updateDoc(at(`eudrFinishedLots/${id}`), fields)
  const make = (id: string, fields: object) => () => setDoc(at(`eudrFinishedLots/${id}`), fields)
  const packed = { blendingRefs: ['tank'], batchNM: '9', code: '9' }
  const filled = { blendingRefs: ['small'], totalBales: 110, totalWeight: 3850 }
  const drawn = (kg: number, feedingId = 'feeder') => ({
    totalKg: kg,
    totalBales: kg,
    dailyFills: [{ date: day, feedingId, kg }],
  })
  const sizes = (kg: number) => ({ latexStorage: true, factory: 'A2', totalKg: kg, totalBales: kg, totalWeight: kg })
  const drop = '490 kg thành phẩm từ hồ / ngăn chỉ có 20 kg khô: thừa một chữ số?'
  const unnamed = 'Lô có bành của hồ H1 chưa chọn: chọn thêm hồ đó, hoặc sửa số bành.'
  const out = 'Kho đã xuất 3.500 kg của lô 7 theo phiếu: sửa phiếu kho trước.'
  expect(
    await outcomes({
      'what went out by voucher gets another number': change('given', { code: '70' }),
      'or another grade': change('given', { product: 'SVR5' }),
      'or fewer bales': change('given', { totalBales: 50, totalWeight: 1750 }),
      'or another spelling, which no voucher names': change('given', { code: '7 ' }),
      'or a small lot of this number takes over its voucher': make(
        'x',
        lot({
          batchNM: '7',
          code: '7',
          materialSource: 'thumua',
          productionDate: '2026-12-02',
          totalBales: 1,
          totalWeight: 35,
        }),
      ),
      'goods of a store that nobody names': () =>
        setDoc(at('warehouseItems/x'), { ...voucher, batchNo: '8', factory: '', createdBy: 'lan' }),
      'the same before it was made': () =>
        setDoc(at('warehouseItems/x'), { ...voucher, date: new Date('2026-11-30'), createdBy: 'lan' }),
      'a lot that has left, without its grade': () =>
        setDoc(at('warehouseItems/x'), { ...voucher, product: '', createdBy: 'lan' }),
      'or without a day': () => setDoc(at('warehouseItems/x'), { ...voucher, date: '', createdBy: 'lan' }),
      'its number is taken once more, spelt anew': make('x', lot({ batchNM: '08', code: '08' })),
      'or by a lot of no year': make('x', lot({ batchNM: '7', code: '7', year: 0, productionDate: '' })),
      'or from a source that there is not': make('x', lot({ batchNM: '8', code: '8', materialSource: 'x' })),
      'its place is corrected': change('given', { viTriKho: 'Kho 2' }),
      'a top-up of nothing, as if it had been made after its voucher': change('given', {
        topUps: [{ addBales: 0, prev: { totalBales: 100, totalWeight: 3500, productionDate: '2026-12-09' } }],
      }),
      'no bales that weigh as much as a ship': change('own', { totalBales: 0, totalWeight: 400_000 }),
      'bales of no weight that weigh more than bales can': change('own', { baleWeight: 0, totalWeight: 9000 }),
      'the same in an older member': change('own', { totalWeight: deleteField(), weightKg: 9000 }),
      'a label beside another number': change('own', { batchNM: '7' }),
      'a grade that has this number': change('own', { product: 'SVR5' }),
      'a day of another year': change('own', { productionDate: '2025-12-01' }),
      'a lot that is all there gets another number': change('own', { code: '80', batchNM: '80' }),
      'a lot becomes a run of 900,000 bales': change('own', { isRange: true, totalBales: 900_000, totalWeight: 3e7 }),
      'a purchase of a million lots': make(
        'x',
        lot({
          origin: 'external',
          isRange: true,
          batchNM: '1',
          fromBatchNM: '1',
          toBatchNM: '999999',
          code: '1–999999',
        }),
      ),
      'a lot becomes a bought one': change('own', { origin: 'external' }),
      'or is made as one, under a number that another lot has': make(
        'x',
        lot({ ...packed, origin: 'external', batchNM: '8', code: '8', totalBales: 1, totalWeight: 35 }),
      ),
      'a lot is made with less than nothing shipped': make(
        'x',
        lot({ shippedWeight: -9000, shipments: [{ bales: -9 }] }),
      ),
      'more bales than its tank gave': make('x', lot({ ...packed, hoBanh: { closed: 120 } })),
      'bales of a tank that it does not name': make('x', lot({ hoBanh: { closed: 60 }, batchNM: '9' })),
      'all bales of its tank': make('x', lot({ ...packed, hoBanh: { closed: 60 }, totalBales: 60, totalWeight: 2100 })),
      'more bales of no weight, which a container would sell': change('x', {
        totalBales: 200,
        totalWeight: deleteField(),
      }),
      'its tank exchanged for a better one': change('x', { blendingRefs: ['rich'] }),
      'the batch of its bales in the bin': () =>
        updateDoc(at('productionBatches/closed'), { deletedAt: new Date(), deletedBy: 'lan' }),
      'its bales given back to the tank, and kept': change('x', { hoBanh: {} }),
      'an older lot of these bales out of the bin': change('binned', { deletedAt: deleteField() }),
      'a number that ends its series': make('z', lot({ batchNM: '99999999', code: '99999999' })),
      'in the name of somebody else': make('z', lot({ batchNM: '12', code: '12', createdBy: 'an' })),
      'a digit too many': make(
        'y',
        lot({ ...packed, batchNM: '10', code: '10', totalBales: 1000, totalWeight: 35_000 }),
      ),
      'more rubber than latex, whose trucks are typed in later': make(
        'early',
        lot({ ...packed, batchNM: '14', code: '14', totalBales: 100, totalWeight: 3500 }),
      ),
      'as much as its truck brought': make(
        'y',
        lot({ blendingRefs: ['rich'], batchNM: '10', code: '10', totalBales: 90, totalWeight: 3150 }),
      ),
      'last month’s output of this month’s latex': make(
        'z',
        lot({
          blendingRefs: ['small'],
          batchNM: '12',
          code: '12',
          totalBales: 1,
          totalWeight: 35,
          productionDate: '2026-11-29',
        }),
      ),
      'the same with an empty tank beside it': make(
        'z',
        lot({ blendingRefs: ['drop', 'empty'], batchNM: '12', code: '12', totalBales: 14, totalWeight: 490 }),
      ),
      'or with one that there is not': make('z', lot({ blendingRefs: ['drop', 'none'], batchNM: '12', code: '12' })),
      'bales of no weight, which a container may call heavy': make(
        'z',
        lot({ blendingRefs: ['drop'], batchNM: '12', code: '12', totalWeight: 0, baleWeight: 0 }),
      ),
      'filled up, as if its bales had come from no tank': change('x', {
        topUps: [{ addBales: 1, prev: { totalBales: 60, totalWeight: 2100 } }],
      }),
      'latex of a factory where one does not work': make(
        'z',
        lot({ blendingRefs: ['far'], batchNM: '12', code: '12' }),
      ),
      'half a tonne of a tank of 20 kg': make(
        'z',
        lot({ blendingRefs: ['drop'], batchNM: '12', code: '12', totalBales: 14, totalWeight: 490 }),
      ),
      'that truck is taken out for another tank': () =>
        updateDoc(at('eudrBlending/rich'), {
          allocations: [{ deliveryId: 'w', allocatedKg: 90, drc: 30 }],
          totalWeight: 90,
          inputDryKg: 27,
        }),
      'a lot from before this system takes bales of a small tank': change('opening', {
        ...filled,
        topUps: [{ addBales: 10, prev: { totalBales: 100, totalWeight: 3500 } }],
      }),
      'more than that tank had, as if it had been there before': change('opening', {
        ...filled,
        totalBales: 140,
        totalWeight: 4900,
        topUps: [{ addBales: 10, prev: { totalBales: 139, totalWeight: 4865 } }],
      }),
      'the latex of that tank, which came two days later': () =>
        updateDoc(at('eudrBlending/small'), { date: '2026-12-03' }),
      'latex of the workbook, which the server copies': make('LT_lot', sizes(500)),
      'more than the feeder had': change('latex', drawn(1000)),
      'latex of a feeder that never held any': change('latex', drawn(800, 'empty')),
      'a part of it': change('latex', drawn(800)),
      'rubber of latex that was drawn': make(
        'z',
        lot({ factory: 'A2', blendingRefs: ['feeder'], batchNM: '12', code: '12', totalBales: 28, totalWeight: 980 }),
      ),
      'latex of a tank that was pressed': change('latex', {
        totalKg: 15_800,
        totalBales: 15_800,
        totalWeight: 15_800,
        dailyFills: [...drawn(800).dailyFills, ...drawn(15_000, 'tank').dailyFills],
      }),
      'most of a tank for storage': change('latex', {
        totalKg: 6800,
        totalBales: 6800,
        totalWeight: 6800,
        dailyFills: [...drawn(800).dailyFills, ...drawn(6000, 'divided').dailyFills],
      }),
      'and the rest of it pressed': make(
        'rest',
        lot({ factory: 'A2', blendingRefs: ['divided'], batchNM: '32', code: '32', totalBales: 34, totalWeight: 1190 }),
      ),
      'the same latex in a second storage tank': make('second', { ...sizes(800), ...drawn(800) }),
      'the feeder thrown away, whose trucks another one would take': () => deleteDoc(at('eudrBlending/feeder')),
      'a lot of a tank of which nothing tells what it held': make(
        'early',
        lot({ blendingRefs: ['untold'], batchNM: '14', code: '14' }),
      ),
      'then a little latex, whose gardens all of it would have': () =>
        updateDoc(at('eudrBlending/untold'), {
          allocations: [{ deliveryId: 'late', soXe: '60C-1', ngay: day, allocatedKg: 900 }],
          totalWeight: 900,
          inputDryKg: 270,
        }),
      'an older tank whose trucks get their weigh records': () =>
        updateDoc(at('eudrBlending/hand'), {
          allocations: [{ deliveryId: 'hand', soXe: '60C-2', ngay: day, allocatedKg: 900 }],
          inputDryKg: 270,
        }),
      'its latex exchanged for water under the same plate': () =>
        updateDoc(at('eudrBlending/hand'), {
          allocations: [{ deliveryId: 'water', soXe: '60C-2', ngay: day, allocatedKg: 900 }],
        }),
      'a lot of a tank whose truck brought next to nothing': make(
        'z',
        lot({ blendingRefs: ['trace'], batchNM: '12', code: '12' }),
      ),
      'the store takes in a lot to come, which could leave twice': () =>
        setDoc(at('warehouseItems/x'), { ...voucher, type: 'in', batchNo: '15', createdBy: 'lan' }),
      'the same as goods of no lot': () =>
        setDoc(at('warehouseItems/x'), { ...voucher, type: 'in', batchNo: '15', lotId: '', createdBy: 'lan' }),
      'then it is made': make('late', lot({ batchNM: '15', code: '15' })),
      'and leaves twice': () =>
        setDoc(at('warehouseItems/y'), { ...voucher, batchNo: '15', quantity: 7000, createdBy: 'lan' }),
      'one of the bought lots that leave as one run': () =>
        setDoc(at('warehouseItems/z'), { ...voucher, batchNo: '61', createdBy: 'lan' }),
      'the same in January': () =>
        setDoc(at('warehouseItems/z'), { ...voucher, batchNo: '61', date: '2027-01-02', createdBy: 'lan' }),
      'named as the book has them': () =>
        setDoc(at('warehouseItems/z'), { ...voucher, batchNo: '60-63', createdBy: 'lan' }),
    }),
  ).toEqual({
    'what went out by voucher gets another number': out,
    'or another grade': out,
    'or fewer bales': out,
    'or another spelling, which no voucher names': 'Lô 7 : mã lô không khớp số lô và nguồn (7).',
    'or a small lot of this number takes over its voucher':
      'Phiếu kho của lô 7 ngày 01/12/2026 sẽ tính vào lô này: chọn số lô khác.',
    'goods of a store that nobody names': 'refused',
    'the same before it was made': 'Lô 7 được đóng ngày 01/12/2026: sau ngày của phiếu.',
    'a lot that has left, without its grade': 'refused',
    'or without a day': 'refused',
    'its number is taken once more, spelt anew': 'Số lô: viết là "8"',
    'or by a lot of no year': 'Đã có lô 7 năm 2026.',
    'or from a source that there is not': 'Đã có lô 8 năm 2026.',
    'its place is corrected': 'ok',
    'a top-up of nothing, as if it had been made after its voucher': out,
    'no bales that weigh as much as a ship': '400.000 kg không khớp 0 bành.',
    'bales of no weight that weigh more than bales can': '9.000 kg không khớp 100 bành.',
    'the same in an older member': '9.000 kg không khớp 100 bành.',
    'a label beside another number': 'Lô 8: mã lô không khớp số lô và nguồn (7).',
    'a grade that has this number': 'Đã có lô 8 năm 2026.',
    'a day of another year': 'Lô của năm 2026: ngày 01/12/2025',
    'a lot that is all there gets another number': 'ok',
    'a lot becomes a run of 900,000 bales': 'refused',
    'a purchase of a million lots': 'Một lần nhập nhiều nhất 10.000 lô.',
    'a lot becomes a bought one': 'refused',
    'or is made as one, under a number that another lot has': expect.stringContaining(
      'Lô 8 mua ngoài, không làm từ mủ',
    ),
    'a lot is made with less than nothing shipped': 'refused',
    'more bales than its tank gave': 'Hồ H1 chỉ còn 60 bành chưa xếp lô.',
    'bales of a tank that it does not name': unnamed,
    'all bales of its tank': 'ok',
    'more bales of no weight, which a container would sell': 'ok',
    'its tank exchanged for a better one': unnamed,
    'the batch of its bales in the bin': 'Không xóa được: bành đã vào lô 9.',
    'its bales given back to the tank, and kept': 'ok',
    'an older lot of these bales out of the bin': unnamed,
    'a number that ends its series': 'Số 99999999 cách xa số cuối đang có (80).',
    'in the name of somebody else': 'refused',
    'a digit too many': '42.000 kg thành phẩm từ hồ / ngăn chỉ có 4.100 kg khô: thừa một chữ số?',
    'more rubber than latex, whose trucks are typed in later': 'ok',
    'as much as its truck brought': 'ok',
    'last month’s output of this month’s latex':
      'Lô 12 ngày 29/11/2026 không thể làm từ mủ nhận ngày 01/12/2026: xem lại ngày hoặc hồ / ngăn.',
    'the same with an empty tank beside it': 'ok',
    'or with one that there is not': 'ok',
    'bales of no weight, which a container may call heavy': 'ok',
    'filled up, as if its bales had come from no tank': 'ok',
    'latex of a factory where one does not work': 'refused',
    'half a tonne of a tank of 20 kg': drop,
    'that truck is taken out for another tank': 'ok',
    'a lot from before this system takes bales of a small tank': 'ok',
    'more than that tank had, as if it had been there before': 'refused',
    'the latex of that tank, which came two days later':
      'Lô 13 ngày 01/12/2026 không thể làm từ mủ nhận ngày 03/12/2026: xem lại ngày hoặc hồ / ngăn.',
    'latex of the workbook, which the server copies': 'refused',
    'more than the feeder had': 'Bồn nạp feeder chỉ còn 900 kg.',
    'latex of a feeder that never held any': 'Bồn nạp empty chỉ còn 0 kg.',
    'a part of it': 'ok',
    'rubber of latex that was drawn': 'ok',
    'latex of a tank that was pressed': 'ok',
    'most of a tank for storage': 'ok',
    'and the rest of it pressed': 'ok',
    'the same latex in a second storage tank': 'Bồn nạp feeder chỉ còn 100 kg.',
    'the feeder thrown away, whose trucks another one would take': 'Không xóa được: đã dùng cho 12.',
    'a lot of a tank of which nothing tells what it held': 'ok',
    'then a little latex, whose gardens all of it would have': 'ok',
    'an older tank whose trucks get their weigh records': 'ok',
    'its latex exchanged for water under the same plate': 'ok',
    'a lot of a tank whose truck brought next to nothing': 'ok',
    'the store takes in a lot to come, which could leave twice': 'refused',
    'the same as goods of no lot': 'ok',
    'then it is made': 'ok',
    'and leaves twice': 'Lô 15 chỉ còn 3.500 kg trong kho.',
    'one of the bought lots that leave as one run': 'Lô 61 nằm trong lô 60–63: ghi số lô là 60–63.',
    'the same in January': 'Lô 61 nằm trong lô 60–63: ghi số lô là 60–63.',
    'named as the book has them': 'ok',
  })
})

test('a truck is poured once, and what is in work keeps its tank, batch and sheet', async () => {
  const sheet = { factory: 'A1', taodongDate: day, date: day, recordCode: 'MN1', currentStage: 'say' }
  const batch = { factory: 'A1', batchNo: 'H1', processStage: 'taodong', date: new Date(day), sourceTankId: 't' }
  const truck = { deliveryId: 'w', soXe: '1-10A', ngay: day, allocatedKg: 600 }
  const tank = { factory: 'A1', date: day, totalWeight: 600, allocations: [truck] }
  const latex = (allocatedKg: number) => ({
    ...tank,
    totalWeight: allocatedKg,
    allocations: [{ ...truck, deliveryId: 'late', soXe: '1-13A', allocatedKg }],
  })
  const chen = {
    date: day,
    subtype: 'chen',
    freshKg: 5,
    vehicleRefs: [{ deliveryId: 'w', vehicleNo: '1-10A', ngay: day }],
  }
  const compartment = { factory: 'A1', materialType: 'coagulum', date: day, lastInputDate: day, code: '1/1' }
  const lumps = (deliveryId: string, kg: number) => ({
    totalWeight: kg,
    inputDryKg: kg / 2,
    fills: [{ ...chen, freshKg: kg, dryKg: kg / 2, vehicleRefs: [{ deliveryId, vehicleNo: deliveryId, ngay: day }] }],
  })
  const brought = (vehicle: string, date: string) => ({
    ...compartment,
    tollPartnerId: 'p1',
    totalWeight: 900,
    inputDryKg: 450,
    lastInputDate: date,
    fills: [{ date, subtype: 'dong', freshKg: 900, dryKg: 450, shipmentRefs: [vehicle] }],
  })
  const bin = { deletedAt: new Date(), deletedBy: 'lan' }
  const rolling = { ...sheet, muongNumbers: [1], linkedBatches: [{ batchId: 'b', muongs: [1] }] }
  const handedOver = {
    taohat: { params: { trolleys: [{ trolleyNo: 1, muongNo: 1 }] } },
    say: { shiftHandovers: [{ action: 'end_shift', shiftCode: 'SX-1', userId: 'an' }] },
  }
  const campaign = { ...sheet, storageCompartment: 'lumps' }
  /** 70 of its 180 kg came on a truck whose record is gone. */
  const mixed = (...trucks: string[]) => ({
    totalWeight: 180,
    inputDryKg: 90,
    fills: [
      {
        ...chen,
        freshKg: 180,
        dryKg: 90,
        vehicleRefs: trucks.map((name) => ({ deliveryId: name, vehicleNo: name, ngay: day })),
      },
    ],
  })
  await withBackend(
    {
      ...rights,
      'harvestData/w': { importDate: day, soXe: '1-10A', donVi: 'Veloa', muNuoc: 900, muChen: 5, source: 'WEX' },
      'harvestData/there': { importDate: day, soXe: '1-12A', muNuoc: 900, source: 'WEX', wexDvcs: 'A02' },
      'eudrBlending/listed': {
        factory: 'A1',
        date: day,
        totalWeight: 900,
        vehicleRefs: [{ vehicleNo: '1-11A', ngay: day }],
        deletedAt: new Date(day),
      },
      'eudrBlending/binned': { ...tank, totalWeight: 900, allocations: [{ ...truck, allocatedKg: 900 }], ...bin },
      'harvestData/next': { importDate: '2026-12-02', soXe: '1-10A', donVi: 'Veloa', muNuoc: 900, source: 'WEX' },
      'harvestData/sum': { importDate: day, soXe: 'Tổng cộng', muChen: 30_000 },
      'harvestData/typed': { importDate: day, soXe: 'K1', manual: true, source: 'WEX_PURCHASE', createdBy: 'lan' },
      'harvestData/heavy': { importDate: day, soXe: 'heavy', donVi: 'Veloa', muChen: 20_000, source: 'WEX' },
      'harvestData/light': { importDate: day, soXe: 'light', donVi: 'Veloa', muChen: 10, source: 'WEX' },
      'eudrBlending/lumps': { ...compartment, ...lumps('heavy', 20_000) },
      'harvestData/few': { importDate: day, soXe: 'few', donVi: 'Veloa', muChen: 10, source: 'WEX' },
      'harvestData/found': { importDate: day, soXe: 'found', donVi: 'Veloa', muChen: 100, source: 'WEX' },
      'eudrBlending/mixed': { ...compartment, ...mixed('found', 'few', 'lost') },
      'eudrFinishedLots/m': { code: '8', blendingRefs: ['lumps'], totalBales: 280, totalWeight: 9800 },
      'productionLineRecords/c': { ...campaign, soBanhByCa: { [`${day}|SX-1`]: 400 } },
      'eudrBlending/p': { ...compartment, fills: [{ date: day, vehicleRefs: [{ deliveryId: 'typed' }] }] },
      'eudrBlending/t': { ...tank, code: 'H1/1' },
      'harvestData/late': { importDate: day, soXe: '1-13A', donVi: 'Veloa', muNuoc: 4000, source: 'WEX' },
      'eudrBlending/pressed': latex(4000),
      'productionBatches/pressed': { ...batch, sourceTankId: 'pressed', soBanhByCa: { x: 60 } },
      'eudrBlending/n': { ...compartment, totalWeight: 5, fills: [chen] },
      'eudrTollTransship/v': {
        tollPartnerId: 'p1',
        outputs: [{ vehicleNo: 'V1', weighedKg: 900, drc: 50, dryKg: 450 }],
      },
      'eudrBlending/toll': brought('v#0', day),
      'eudrBlending/older': brought('lost', day),
      'productionBatches/b': {
        ...batch,
        techParams: { channels: [{ muong: 1 }] },
        timeline: [{ action: 'batch_created', userId: 'an' }],
      },
      'productionBatches/poured': { factory: 'A1', techParams: { channels: [{ muong: 1 }] } },
      'productionBatches/far': { factory: 'A3' },
      'productionBatches/counted': {
        ...batch,
        sourceTankId: '',
        soBanhByCa: { x: 5 },
        soBanhByCaGhi: { x: { boi: 'An', boiId: 'an' } },
      },
      'productionBatches/closed': { ...batch, sourceTankId: '', hoChot: true, soBanhByCa: { x: 5 } },
      'productionLineRecords/r': { ...rolling, stageData: handedOver },
      'productionLineRecords/lent': sheet,
      'productionLineRecords/oven': {
        ...sheet,
        recordCode: 'MN2',
        stageData: { say: { trolleyDrying: [{ trolleyNo: 3, transferred: true, fromRecordId: 'lent' }] } },
      },
      'productionLineRecords/packed': {
        ...sheet,
        stageData: { say: { trolleyDrying: [{ trolleyNo: 1 }, { trolleyNo: 2 }, { trolleyNo: 3 }] } },
      },
      'eudrFinishedLots/l': {
        code: '7',
        sourceLineRecordIds: ['packed'],
        packedTrolleys: [{ recId: 'packed', trolleyNo: '1' }],
      },
    },
    { as },
  )
  const pour =
    (id: string, kg: number, more: object = {}) =>
    () =>
      setDoc(at(`eudrBlending/${id}`), {
        ...tank,
        totalWeight: kg,
        allocations: [{ ...truck, allocatedKg: kg, ...more }],
      })
  const takesIn = (date?: string) => () => {
    const { fills, ...lumpsOf } = lumps('light', 10)
    const [{ date: _day, ...fill }] = fills as [(typeof fills)[number]]
    const dated = date ? { ...fill, date } : fill
    return setDoc(at('eudrBlending/m'), { ...compartment, ...lumpsOf, lastInputDate: date ?? '', fills: [dated] })
  }
  const change = (path: string, fields: object) => () => updateDoc(at(path), fields)
  const load = { factory: 'A1', netWeight: 3000, drcPercent: 30, createdBy: 'lan' }
  const receive =
    (dryWeight: number, more: object = {}) =>
    () =>
      setDoc(at('factoryReceipts/x'), { ...load, dryWeight, ...more })
  const entry = (userId: string) => ({ action: 'stage_saved', userId })
  const [begun] = [{ action: 'batch_created', userId: 'an' }]
  const run = { factoryId: 'A1', date: day }
  expect(
    await outcomes({
      'a compartment that is filled for the thousandth time': () =>
        setDoc(at('eudrBlending/c'), { ...compartment, fills: [], binNumber: 3, binYear: 2026, binCycle: 1000 }),
      'a digit too many in its bales': change('productionBatches/b', { soBanhByCa: { x: 1000 } }),
      'a tank of so high a number that its day shows no cards': change('eudrBlending/t', { tankNo: 1e9 }),
      'a copy of a tank': pour('copy', 600),
      'a truck of packed lumps exchanged for one of ten kilograms': change('eudrBlending/lumps', lumps('light', 10)),
      'a truck that was weighed in at other factories': pour('copy', 5, { deliveryId: 'there', soXe: '1-12A' }),
      'a tank out of an older bin, whose truck another one has': change('eudrBlending/binned', {
        deletedAt: deleteField(),
      }),
      'a tank of which older books only list the trucks': change('eudrBlending/listed', { deletedAt: deleteField() }),
      'a typed truck in the place of all small purchases of the day': () =>
        setDoc(at(`harvestData/TDIEN|${day}|A01`), { importDate: day, manual: true, source: 'WEX_PURCHASE' }),
      'a truck that nobody weighed': pour('copy', 5, { deliveryId: 'x' }),
      'a truck of another week': pour('copy', 5, { ngay: '2026-11-01' }),
      'a truck under the day of another one, where nobody looks for it': pour('copy', 5, { deliveryId: 'next' }),
      'and with that one beside it': () =>
        setDoc(at('eudrBlending/copy'), {
          ...tank,
          totalWeight: 900,
          allocations: [
            { ...truck, deliveryId: 'next', allocatedKg: 899 },
            { ...truck, ngay: '2026-12-02', allocatedKg: 1 },
          ],
        }),
      'its truck once more, as an intake of a tank of latex': () =>
        setDoc(at('eudrBlending/copy'), { ...tank, ...lumps('w', 600), allocations: [] }),
      'or as latex in a compartment': () =>
        setDoc(at('eudrBlending/copy'), { ...compartment, totalWeight: 600, allocations: [truck] }),
      'a truck for buyers to read, which brought it nothing': change('eudrBlending/t', {
        vehicleRefs: [{ deliveryId: 'late', vehicleNo: '1-13A', ngay: day }],
      }),
      'its own one': change('eudrBlending/t', {
        vehicleRefs: [{ deliveryId: 'w', vehicleNo: '1-10a', ngay: day, tripNo: 1 }],
      }),
      'a total of its own': change('eudrBlending/t', { totalWeight: 900 }),
      'its trucks taken out, not their weight': change('eudrBlending/t', { allocations: [] }),
      'latex of pure rubber': change('eudrBlending/t', { inputDryKg: 600 }),
      'another tank for its batch': change('productionBatches/b', { sourceTankId: 'n' }),
      'the rest of the truck': pour('copy', 300),
      'a tank without a day, which nobody finds': change('eudrBlending/t', { date: deleteField() }),
      'its truck becomes one of another day': change('eudrBlending/t', {
        allocations: [{ ...truck, ngay: '2026-11-01' }],
      }),
      'a compartment hides what it took in': change('eudrBlending/n', { lastInputDate: '2016-01-01' }),
      'or takes in a truck without a day': takesIn(),
      'or before it came': takesIn('2026-11-30'),
      'an intake moved behind the lots that would have its gardens': change('eudrBlending/n', {
        lastInputDate: '2026-12-09',
        fills: [{ ...chen, date: '2026-12-09' }],
      }),
      'cup lump into a second compartment': () =>
        setDoc(at('eudrBlending/m'), { ...compartment, totalWeight: 5, fills: [chen] }),
      'the same once more into its own': change('eudrBlending/n', { totalWeight: 10, fills: [chen, chen] }),
      'and under another plate': change('eudrBlending/n', {
        totalWeight: 10,
        fills: [chen, { ...chen, vehicleRefs: [{ ...chen.vehicleRefs[0], vehicleNo: '1-11B', tripNo: 2 }] }],
      }),
      'a partner’s vehicle into a second one, days later': () =>
        setDoc(at('eudrBlending/m'), brought('v#0', '2026-12-09')),
      'the same by another spelling': () => setDoc(at('eudrBlending/m'), brought('v#00', day)),
      'more rubber of a vehicle whose record is gone': change('eudrBlending/older', {
        totalWeight: 9000,
        inputDryKg: 450,
        fills: [{ ...brought('lost', day).fills[0], freshKg: 9000 }],
      }),
      'nothing but rubber in a partner’s vehicle': change('eudrBlending/toll', {
        inputDryKg: 900,
        fills: [{ ...brought('v#0', day).fills[0], dryKg: 900 }],
      }),
      'that vehicle taken out of the first one, not its weight': change('eudrBlending/toll', {
        fills: [{ date: day, subtype: 'dong', freshKg: 900, dryKg: 450 }],
      }),
      'the row that adds up the day’s trucks': () =>
        setDoc(at('eudrBlending/m'), { ...compartment, ...lumps('sum', 9) }),
      'more than its trucks brought': () =>
        setDoc(at('eudrBlending/m'), {
          ...compartment,
          totalWeight: 9,
          fills: [{ ...chen, vehicleRefs: [], freshKg: 9 }],
        }),
      'more lumps of trucks of which one has no record any more': change('eudrBlending/mixed', {
        ...mixed(),
        totalWeight: 30_000,
        fills: [{ ...mixed('found', 'few', 'lost').fills[0], freshKg: 30_000 }],
      }),
      'a weighed truck taken out as well, not its weight': change('eudrBlending/mixed', mixed('found')),
      'one whose record is gone, of which nobody knows the weight': change('eudrBlending/mixed', mixed('found', 'few')),
      'a typed truck that lies in a compartment': () => deleteDoc(at('harvestData/typed')),
      'a tank that is being worked': () => deleteDoc(at('eudrBlending/t')),
      'a tank smaller than the bales that were pressed out of it': change('eudrBlending/pressed', latex(1000)),
      'a little smaller': change('eudrBlending/pressed', latex(3900)),
      'a compartment emptied whose bales are counted': change('eudrBlending/lumps', {
        fills: [],
        totalWeight: 0,
        inputDryKg: 0,
      }),
      'the same given to another factory': change('eudrBlending/t', { factory: 'A2' }),
      'its latex three days after it coagulated': change('eudrBlending/t', { date: '2026-12-04' }),
      'a second batch of it': () => setDoc(at('productionBatches/c'), { ...batch, createdBy: 'lan' }),
      'a batch that is being rolled': change('productionBatches/b', bin),
      'another day for it': change('productionBatches/b', { date: new Date('2026-11-30') }),
      'another day for its sheet': change('productionLineRecords/r', { taodongDate: '2026-11-30' }),
      'the trucks of a tank that is being worked taken out': change('eudrBlending/t', {
        totalWeight: 0,
        allocations: [],
      }),
      'a sheet whose lots are packed': change('productionLineRecords/packed', bin),
      'a sheet with a trolley in the oven of another line': change('productionLineRecords/lent', bin),
      'another day for a sheet whose lots are packed': change('productionLineRecords/packed', {
        taodongDate: '2026-11-30',
      }),
      'a trolley taken off that its lots do not name': change('productionLineRecords/packed', {
        'stageData.say.trolleyDrying': [{ trolleyNo: 1 }, { trolleyNo: 2 }],
      }),
      'a packed trolley taken off': change('productionLineRecords/packed', {
        'stageData.say.trolleyDrying': [{ trolleyNo: 2 }],
      }),
      'troughs that its batch never had': change('productionLineRecords/r', {
        linkedBatches: [{ batchId: 'poured', muongs: [1, 9] }],
      }),
      'a trough that is rolled, taken out of its batch': change('productionBatches/b', {
        'techParams.channels': [{ muong: 2 }],
      }),
      'a trough that trolleys were filled from, taken off its sheet': change('productionLineRecords/r', {
        muongNumbers: [],
      }),
      'trolleys filled from a trough of another sheet': change('productionLineRecords/r', {
        'stageData.taohat.params.trolleys': [{ trolleyNo: 1, muongNo: 9 }],
      }),
      'a compartment for a sheet of troughs': change('productionLineRecords/r', { storageCompartment: 'lumps' }),
      'a trolley that is dried twice': change('productionLineRecords/r', {
        'stageData.say.trolleyDrying': [{ trolleyNo: 1 }, { trolleyNo: 1 }],
      }),
      'the end of a colleague’s shift taken back': change('productionLineRecords/r', {
        'stageData.say.shiftHandovers': [],
      }),
      'a trough that another sheet rolls': () =>
        setDoc(at('productionLineRecords/x'), {
          ...rolling,
          createdBy: 'lan',
        }),
      'the same on a sheet that names no day of its latex': () => {
        const { taodongDate: _day, ...undated } = rolling
        return setDoc(at('productionLineRecords/x'), { ...undated, createdBy: 'lan' })
      },
      'a digit too many beside what a compartment holds now': () =>
        setDoc(at('productionLineRecords/x'), {
          ...campaign,
          soBanhByCa: { [`${day}|SX-2`]: 400 },
          createdBy: 'lan',
        }),
      'troughs of another factory': change('productionLineRecords/r', {
        linkedBatches: [{ batchId: 'far', muongs: [1] }],
      }),
      'the oven’s day in a colleague’s name': () =>
        setDoc(at(`ovenDailyOps/LO1_${day}`), { ...run, ovenId: 'LO1', updatedBy: 'an' }),
      'the day of another factory’s oven': () =>
        setDoc(at(`ovenDailyOps/LO3_${day}`), { ...run, ovenId: 'LO3', updatedBy: 'lan' }),
      'a history without its beginning': change('productionBatches/b', { timeline: [entry('lan')] }),
      'an entry in a colleague’s name': change('productionBatches/b', { timeline: [begun, entry('an')] }),
      'an entry of one’s own': change('productionBatches/b', { timeline: [begun, entry('lan')] }),
      'another number beside the name of who counted': change('productionBatches/counted', { soBanhByCa: { x: 4 } }),
      'bales pressed before the latex came': change('productionBatches/b', { soBanhByCa: { '2025-12-01|SX-1': 5 } }),
      'bales of a day to come': change('productionBatches/b', { soBanhByCa: { '2062-01-01|SX-1': 5 } }),
      'a receipt of more dry rubber than its DRC says': receive(1900),
      'a load heavier than its truck, which nobody weighed empty': receive(900, { grossWeight: 2000, tareWeight: 0 }),
      'as it says': receive(900),
      'a count after the closing': change('productionBatches/closed', { 'soBanhByCa.x': 9 }),
      'reopened, and counted': async () => {
        await updateDoc(at('productionBatches/closed'), { hoChot: deleteField() })
        await updateDoc(at('productionBatches/closed'), { 'soBanhByCa.x': 9 })
      },
      'both at once, sheet first': async () => {
        const both = writeBatch(db)
        both.update(at('productionLineRecords/r'), bin)
        both.update(at('productionBatches/b'), bin)
        await both.commit()
      },
    }),
  ).toEqual({
    'a compartment that is filled for the thousandth time': 'Số 1000 cách xa số cuối đang có (0).',
    'a digit too many in its bales': '1.000 bành, mà hồ / ngăn chỉ có 600 kg khô: thừa một chữ số?',
    'a tank of so high a number that its day shows no cards': 'Số hồ: từ 0 đến 200',
    'a copy of a tank': 'Xe 1-10A chỉ còn 300 kg. Phần kia ở H1/1: ghi nhầm thì gỡ ở đó trước.',
    'a truck of packed lumps exchanged for one of ten kilograms': 'ok',
    'a truck that was weighed in at other factories': 'Xe 1-12A được cân ở khu vực khác: không phải mủ của nhà máy A1.',
    'a tank out of an older bin, whose truck another one has': expect.stringContaining(
      'chỉ còn 300 kg. Phần kia ở H1/1',
    ),
    'a tank of which older books only list the trucks': 'ok',
    'a typed truck in the place of all small purchases of the day': 'refused',
    'a truck that nobody weighed': 'Xe 1-10A: không có trong số cân của ngày, tải lại danh sách xe.',
    'a truck of another week': 'Xe 1-10A: không phải xe của ngày này.',
    'a truck under the day of another one, where nobody looks for it':
      'Xe 1-10A: không có trong số cân của ngày, tải lại danh sách xe.',
    'and with that one beside it': 'Xe 1-10A: không có trong số cân của ngày, tải lại danh sách xe.',
    'its truck once more, as an intake of a tank of latex': 'refused',
    'or as latex in a compartment': 'refused',
    'a truck for buyers to read, which brought it nothing': 'refused',
    'its own one': 'ok',
    'a total of its own': 'refused',
    'its trucks taken out, not their weight': 'refused',
    'latex of pure rubber': 'ok',
    'another tank for its batch': 'Lô đã lập từ một hồ: không đổi được hồ.',
    'the rest of the truck': 'ok',
    'a tank without a day, which nobody finds': 'refused',
    'its truck becomes one of another day': 'Xe 1-10A: không phải xe của ngày này.',
    'a compartment hides what it took in': 'refused',
    'or takes in a truck without a day': 'refused',
    'or before it came': 'refused',
    'an intake moved behind the lots that would have its gardens':
      'Xe 1-10A vào ngăn ngày 01/12/2026: đợt nhập ghi đúng ngày đó.',
    'cup lump into a second compartment': 'Xe 1-10A (Mủ chén) đã vào Ngăn 1/1.',
    'the same once more into its own': 'Xe 1-10A (Mủ chén) đã vào ngăn này.',
    'and under another plate': 'Xe 1-11B (Mủ chén) đã vào ngăn này.',
    'a partner’s vehicle into a second one, days later': 'Xe này của đối tác đã vào ngăn khác.',
    'the same by another spelling': expect.stringContaining('chọn đúng nguồn nguyên liệu của ngăn'),
    'more rubber of a vehicle whose record is gone': 'ok',
    'nothing but rubber in a partner’s vehicle': 'ok',
    'that vehicle taken out of the first one, not its weight': 'refused',
    'the row that adds up the day’s trucks': 'Xe sum (Mủ chén): không có trong số cân của ngày, tải lại danh sách xe.',
    'more than its trucks brought': 'ok',
    'more lumps of trucks of which one has no record any more': 'ok',
    'a weighed truck taken out as well, not its weight': 'ok',
    'one whose record is gone, of which nobody knows the weight': 'ok',
    'a typed truck that lies in a compartment': 'Xe này đã phân bổ vào hồ: gỡ khỏi hồ trước khi xóa.',
    'a tank that is being worked': 'Không xóa được: đã dùng cho H1.',
    'the same given to another factory': 'Không đổi được nhà máy: đã dùng cho H1.',
    'a second batch of it': 'Hồ này đã có lô H1.',
    'a batch that is being rolled': 'Không xóa được: phiếu MN1 còn liên kết.',
    'a tank smaller than the bales that were pressed out of it': 'ok',
    'a little smaller': 'ok',
    'a compartment emptied whose bales are counted': expect.stringContaining('Không xóa được: đã dùng cho '),
    'another day for it': 'Không đổi được ngày, nhà máy: phiếu MN1 còn liên kết.',
    'its latex three days after it coagulated': expect.stringContaining('không thể làm từ mủ nhận ngày 04/12/2026'),
    'another day for its sheet': expect.stringContaining('chọn lại mương'),
    'the trucks of a tank that is being worked taken out': 'Không xóa được: đã dùng cho H1.',
    'a sheet whose lots are packed': 'Không xóa được: lô thành phẩm 7 còn liên kết.',
    'a sheet with a trolley in the oven of another line':
      'Không xóa được: lò của phiếu MN2 đang giữ thùng ⇄ của phiếu này, gỡ ở đó trước.',
    'another day for a sheet whose lots are packed':
      'Không đổi được ngày tạo đông, ngăn: lô thành phẩm 7 còn liên kết.',
    'a trolley taken off that its lots do not name': 'ok',
    'a packed trolley taken off': 'Thùng 1 đã vào lô 7: gỡ / xóa lô đó trước.',
    'troughs that its batch never had': 'refused',
    'a trough that is rolled, taken out of its batch': 'Mương 1 đã cán ở phiếu MN1: gỡ ở phiếu đó trước.',
    'a trough that trolleys were filled from, taken off its sheet':
      'Mương 1 đã có ở khâu Băm tinh của phiếu: gỡ ở khâu đó trước.',
    'trolleys filled from a trough of another sheet': 'Mương 9 không có trên phiếu MN1: chọn lại mương.',
    'a compartment for a sheet of troughs': 'refused',
    'a trolley that is dried twice': 'Không thể có: Thùng 1 hai lần',
    'the end of a colleague’s shift taken back': 'refused',
    'a trough that another sheet rolls': 'Mương 1 đã nằm ở phiếu MN1.',
    'the same on a sheet that names no day of its latex': 'Mương 1 đã nằm ở phiếu MN1.',
    'a digit too many beside what a compartment holds now': '400 bành, mà hồ / ngăn chỉ có 5 kg khô: thừa một chữ số?',
    'troughs of another factory': 'refused',
    'the oven’s day in a colleague’s name': 'refused',
    'the day of another factory’s oven': 'refused',
    'a history without its beginning': 'refused',
    'an entry in a colleague’s name': 'refused',
    'an entry of one’s own': 'ok',
    'another number beside the name of who counted':
      'Người ghi số bành không phải là bạn. Tải lại trang rồi ghi lần nữa.',
    'bales pressed before the latex came': 'Ca 2025-12-01|SX-1: hồ tạo đông sau ngày này',
    'bales of a day to come': 'Chưa tới ca 2062-01-01|SX-1',
    'a receipt of more dry rubber than its DRC says': 'Quy khô theo DRC là 900 kg.',
    'a load heavier than its truck, which nobody weighed empty': 'Khối lượng ròng: nặng hơn cân vào trừ cân ra',
    'as it says': 'ok',
    'a count after the closing': 'Hồ đã chốt: mở khóa hồ rồi mới sửa số bành.',
    'reopened, and counted': 'ok',
    'both at once, sheet first': 'ok',
  })
})

test('a lot that was tested keeps the number by which its results are found', async () => {
  const lot = { factory: 'A1', product: 'SVR3L', productionDate: day, batchNM: '7', code: '7' }
  const packing = { balesPerPackage: 36, packagesPerLot: 4 }
  const bought = { origin: 'external', totalBales: 400 }
  const sample = { factory: 'A1', grade: 'SVR 3L', batchNM: '7', batchPKN: '90', sampleDate: day, prepDate: day }
  const { documents, settled } = await withBackend(
    {
      ...rightsOf('truongca'),
      'eudrFinishedLots/tested': lot,
      'eudrFinishedLots/other': { ...lot, batchNM: '8', code: '8' },
      'eudrFinishedLots/failed': { ...lot, batchNM: '6', code: '6', totalBales: 144 },
      'qualitySamples/s': sample,
      'qualitySamples/f': { ...sample, batchNM: '6', batchPKN: '89' },
      'eudrFinishedLots/regraded': { ...lot, product: 'SVRL', batchNM: '5', code: '5', totalBales: 144 },
      'qualitySamples/g': { ...sample, batchNM: '5', batchPKN: '88' },
      'eudrFinishedLots/plain': { ...lot, batchNM: '3', code: '3', materialSource: 'own' },
      'eudrFinishedLots/lower': { ...lot, batchNM: '14', code: '14' },
      'qualitySamples/l': { ...sample, grade: 'SVR 10', testedAs: ['SVR 3L'], batchNM: '14', batchPKN: '81' },
      // Waits for its results.
      'eudrFinishedLots/sampled': { ...lot, batchNM: '4', code: '4' },
      'qualitySamples/w': { ...sample, batchNM: '4', batchPKN: '87' },
      // Passes so far.
      'eudrFinishedLots/good': { ...lot, batchNM: '2', code: '2', totalBales: 100, baleWeight: 35, hoBanh: { t: 100 } },
      'productionBatches/u': { factory: 'A1', batchNo: 'U' },
      'qualitySamples/p': { ...sample, batchNM: '2', batchPKN: '86' },
      'eudrFinishedLots/evening': { ...lot, batchNM: '1', code: '1', totalBales: 100, ...packing },
      'eudrFinishedLots/hidden': { ...lot, batchNM: '10', code: '10', totalBales: 100 },
      'qualitySamples/h': { ...sample, batchNM: '10', batchPKN: '84', deletedAt: 'now' },
      'qualitySamples/e': { ...sample, batchNM: '1', batchPKN: '85', prepDate: today() },
      'eudrFinishedLots/binned': {
        ...lot,
        batchNM: '13',
        code: '13',
        deletedAt: new Date(),
        sampled: { bales: 100, baleWeight: 35, until: '' },
      },
      'qualityTestsSVR/t': {
        indicator: 'CB',
        testDate: day,
        rows: [
          { lot: '90', result: 0.02 },
          { lot: '89', result: 0.9 },
          { lot: '88', result: 0.9 },
          { lot: '86', result: 0.02 },
          { lot: '84', result: 0.02 },
          { lot: '83', result: 0.02 },
          { lot: '82', result: 0.02 },
          { lot: '81', result: 0.9 },
        ],
      },
      'qualityLotResults/r': { lotId: 'tested' },
      'eudrFinishedLots/run': { ...lot, ...bought, batchNM: '20', toBatchNM: '23', isRange: true, code: '20–23' },
      'qualitySamples/r': { ...sample, batchNM: '22', batchPKN: '83' },
      'eudrFinishedLots/former': {
        ...lot,
        batchNM: '35',
        code: '35',
        materialSource: 'own',
        product: 'SVR5',
        sampledAs: ['SVR3L'],
      },
      'qualitySamples/slip': { ...sample, batchNM: '12', batchPKN: '82', materialSource: 'own' },
    },
    { as },
  )
  const change = (id: string, data: object) => () => updateDoc(at(`eudrFinishedLots/${id}`), data)
  const make = (number: string, data: object) => () =>
    setDoc(at(`eudrFinishedLots/new${number}`), {
      ...lot,
      materialSource: 'own',
      batchNM: number,
      code: number,
      ...data,
    })
  const told = 'Lô 7 đã công bố kết quả: ghi nhầm thì nhờ quản trị nhà máy sửa.'
  const tested = (code: unknown) => `Lô ${String(code)} đã có kết quả kiểm nghiệm: ghi nhầm thì nhờ quản đốc sửa.`
  expect(
    await outcomes({
      tested: change('tested', { batchNM: '9', code: '9' }),
      'another grade, of which it has no results': change('tested', { product: 'SVR10' }),
      'the same grade, as the laboratory writes it': change('tested', { product: 'SVR 3L' }),
      'into the bin, to be entered anew': change('tested', { deletedAt: new Date(), deletedBy: 'lan' }),
      'a third grade, once the laboratory has given it a second': change('lower', { product: 'SVR5' }),
      'its results for untested bales of that grade': make('14', { product: 'SVR10', materialSource: '' }),
      'the second one': change('lower', { product: 'SVR10' }),
      other: change('other', { batchNM: '9', code: '9', product: 'SVR10' }),
      'bales that failed, for another lot': change('failed', { totalBales: 1 }),
      'of another grade by now': change('regraded', { totalBales: 1 }),
      'more of them': change('failed', { totalBales: 145 }),
      'sampled, into the bin': change('sampled', { deletedAt: new Date(), deletedBy: 'lan' }),
      'sampled, another grade': change('sampled', { product: 'SVRL' }),
      'packed after its sampling': change('sampled', { productionDate: '2026-12-20' }),
      'sampled, another number after that': change('sampled', { batchNM: '9', code: '9' }),
      'the number and grade of its sample for another lot': change('plain', { batchNM: '4', code: '4' }),
      'its former grades forgotten': change('sampled', { sampledAs: [] }),
      'untested bales under a good result': change('good', { totalBales: 144 }),
      'the same while its sample is hidden': change('hidden', { totalBales: 144 }),
      'another number meanwhile': change('hidden', { batchNM: '11', code: '11' }),
      'into the bin meanwhile': change('hidden', { deletedAt: new Date(), deletedBy: 'lan' }),
      'bales of another tank in their place': change('good', { hoBanh: { t: 50, u: 50 } }),
      'a slip of the count': change('good', { totalBales: 96 }),
      'slip after slip': change('good', { totalBales: 92 }),
      'more kilograms in its bales': change('good', { baleWeight: 70, totalWeight: 6720 }),
      'its sampling forgotten': change('good', { sampled: null }),
      'the last lot of an evening, the next morning': change('evening', { totalBales: 144 }),
      'more than a lot holds': change('evening', { totalBales: 200 }),
      'that taken back': change('evening', { totalBales: 100 }),
      'its sampled bales for another lot': change('evening', { totalBales: 1 }),
      'bought lots under the numbers of others': change('run', { fromBatchNM: '24', toBatchNM: '27' }),
      'untested bales beside bought ones': change('run', { totalBales: 576 }),
      'bought under the name of a lot of the factory': make('2', {
        ...bought,
        isRange: true,
        toBatchNM: '3',
        code: '2–3',
      }),
      'the gardens of a tank for bought rubber': change('run', { blendingRefs: ['t'] }),
      'bought in a run': make('30', { ...bought, isRange: true, toBatchNM: '33', code: '30–33' }),
      'one of them once more on that day': make('33', bought),
      'under the name by which a lot was sampled': make('35', bought),
      'one of another grade, made here': make('31', { product: 'SVR5' }),
      'which gets theirs': change('new31', { product: 'SVR3L' }),
      'made after what its number was tested with': make('12', { productionDate: '2026-12-20', totalBales: 100 }),
      'which says nothing of its bales': change('new12', { totalBales: 144 }),
      'the number of a sampled lot that is in the bin': make('13', {}),
      'untested bales for it': change('binned', { totalBales: 144 }),
    }),
  ).toEqual({
    'untested bales under a good result': tested(2),
    'the same while its sample is hidden': tested(10),
    'another number meanwhile': tested(10),
    'into the bin meanwhile': 'refused',
    'bales of another tank in their place': 'ok',
    'a slip of the count': 'ok',
    'slip after slip': tested(2),
    'more kilograms in its bales': tested(2),
    'its sampling forgotten': 'refused',
    'the last lot of an evening, the next morning': 'ok',
    'more than a lot holds': 'ok',
    'that taken back': 'ok',
    'its sampled bales for another lot': 'ok',
    'bought lots under the numbers of others': 'refused',
    'the gardens of a tank for bought rubber': expect.stringContaining('Lô 20–23 mua ngoài, không làm từ mủ'),
    'bought in a run': 'ok',
    'one of them once more on that day': expect.stringContaining('Đã nhập lô mua ngoài 30–33'),
    'under the name by which a lot was sampled': expect.stringContaining('Nhà máy đã có lô 35'),
    'one of another grade, made here': 'ok',
    'which gets theirs': expect.stringContaining('Đã nhập lô mua ngoài 30–33'),
    'made after what its number was tested with': 'ok',
    'which says nothing of its bales': 'ok',
    'bought under the name of a lot of the factory': expect.stringContaining('Nhà máy đã có lô 3 '),
    'untested bales for it': 'Mục này đang ở Thùng rác: khôi phục trước khi sửa.',
    'the number of a sampled lot that is in the bin': expect.stringContaining('Lô 13 đã lấy mẫu đang ở Thùng rác'),
    'untested bales beside bought ones': tested('20–23'),
    'the number and grade of its sample for another lot': 'Đã có lô 4 năm 2026.',
    'its former grades forgotten': 'refused',
    'sampled, into the bin': 'refused',
    'sampled, another grade': 'ok',
    'packed after its sampling': expect.stringContaining('ngày đóng gói không thể sau ngày đó'),
    'sampled, another number after that': 'Lô 4 đã lấy mẫu: ghi nhầm thì nhờ quản đốc sửa.',
    'bales that failed, for another lot': tested(6),
    'of another grade by now': tested(5),
    'more of them': 'ok',
    tested: told,
    'a third grade, once the laboratory has given it a second': tested(14),
    'its results for untested bales of that grade': expect.stringContaining('Lô 14 hạng SVR3L đã có kết quả'),
    'the second one': 'ok',
    'another grade, of which it has no results': told,
    'the same grade, as the laboratory writes it': 'ok',
    'into the bin, to be entered anew': 'refused',
    other: 'ok',
  })
  // By its tank's grade: a sample with results counts, hidden or not.
  documents.update('eudrFinishedLots/hidden', { product: 'SVRL' })
  await settled()
  expect(documents.get('eudrFinishedLots/hidden')).toMatchObject({ sampledAs: ['SVR3L'] })
})

test('who leads the packing corrects slips in a tested lot, and the log keeps what stood there', async () => {
  const lot = { factory: 'A1', product: 'SVR3L', productionDate: day, totalBales: 144, baleWeight: 35 }
  const sampled = { bales: 144, baleWeight: 35, until: '' }
  const { documents, settled } = await withBackend(
    {
      ...rights,
      'eudrFinishedLots/tested': { ...lot, batchNM: '7', code: '7', sampled },
      'eudrFinishedLots/twice': { ...lot, batchNM: '8', code: '8', sampled },
      'eudrFinishedLots/told': { ...lot, batchNM: '9', code: '9', sampled, published: true },
    },
    { as },
  )
  const change = (id: string, data: object) => () => updateDoc(at(`eudrFinishedLots/${id}`), data)
  expect(
    await outcomes({
      'the grade of its label': change('tested', { product: 'SVR5' }),
      'ten bales that lie in another lot': change('tested', { totalBales: 134 }),
      'a lot that two shifts have entered': change('twice', { deletedAt: new Date(), deletedBy: 'lan' }),
      'what buyers read': change('told', { totalBales: 134 }),
    }),
  ).toEqual({
    'the grade of its label': 'ok',
    'ten bales that lie in another lot': 'ok',
    'a lot that two shifts have entered': 'ok',
    'what buyers read': 'Lô 9 đã công bố kết quả: ghi nhầm thì nhờ quản trị nhà máy sửa.',
  })
  await settled()
  const logged = documents.list<{ userId: string; before: object }>(FACTORY_AUDIT).map(({ data }) => data)
  expect(logged.map(({ userId, before }) => ({ userId, before }))).toEqual(
    expect.arrayContaining([
      { userId: 'lan', before: { product: 'SVR3L' } },
      { userId: 'lan', before: { totalBales: 144 } },
    ]),
  )
})

test('after a lot has left, its compartment follows tickets that were issued anew, and keeps its trucks', async () => {
  const ticket = (soXe: string) => ({ importDate: day, soXe, donVi: 'Veloa', muChen: 500, source: 'WEX' })
  const by = (...trucks: [id: string, vehicleNo: string][]) => ({
    fills: [
      {
        date: day,
        subtype: 'chen',
        freshKg: 1000,
        dryKg: 500,
        vehicleRefs: trucks.map(([deliveryId, vehicleNo]) => ({ deliveryId, vehicleNo, ngay: day })),
      },
    ],
  })
  const bin = { factory: 'A1', materialType: 'coagulum', date: day, lastInputDate: day, totalWeight: 1000 }
  await withBackend(
    {
      ...rights,
      'harvestData/a': ticket('1-10A'),
      'harvestData/new': ticket('1-11A'),
      'harvestData/other': ticket('1-12A'),
      'eudrBlending/n': { ...bin, inputDryKg: 500, ...by(['a', '1-10A'], ['gone', '1-11A']) },
      'eudrFinishedLots/l': { code: '7', blendingRefs: ['n'], productionDate: day, totalBales: 5, totalWeight: 175 },
      'eudrContainers/c': { containerCode: 'C', status: 'shipped', lotIds: ['l'] },
    },
    { as },
  )
  const save =
    (...trucks: [string, string][]) =>
    () =>
      updateDoc(at('eudrBlending/n'), by(...trucks))
  const stays = 'Mủ đã vào lô 7 đã xuất: đợt nhập này phải giữ lại.'
  const found = await outcomes({
    'another truck in its place': save(['a', '1-10A'], ['other', '1-11A']),
    'the same truck by its new ticket': save(['a', '1-10A'], ['new', '1-11A']),
    'that one taken out': save(['a', '1-10A']),
  })
  expect(found).toEqual({
    'another truck in its place': stays,
    'the same truck by its new ticket': 'ok',
    'that one taken out': stays,
  })
})
