/*
 * Plays writes by a signed-in user against a seeded backend and compares the answer to each step:
 * 'ok', 'refused', or the Vietnamese message shown to the user. The first test covers quantities,
 * numbers and dates across lots, tanks, trucks and warehouse vouchers. The other two cover what
 * may still change in a lot once its rubber was sampled, tested or published, first for one role
 * and then for another. Within a test the steps share one set of records, so an accepted write
 * changes what later steps meet, and the order of the steps matters.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { outcomes, withBackend } from '#backend/testing'
import { FACTORY_AUDIT, FACTORY_RIGHTS, FACTORY_RIGHTS_ID } from '#records/factory-rights'
import { presetTabs } from '#sanxuat/core/rights'
import { db, deleteDoc, deleteField, doc, setDoc, updateDoc } from '#utils/db'
import { today } from '#utils/dates'

// Whatever the tested code sends to console.info or console.error stays out of the report, while
// console.log and console.warn still show. When a step gives an unexpected answer, take 'error'
// out of this list first, because a logged cause would be swallowed here.
beforeEach(() => {
  // Without `as const` the loop variable would be a plain string, which spyOn does not accept as
  // the name of a console method. The stubs return undefined, as the real methods do.
  for (const way of ['info', 'error'] as const) vi.spyOn(console, way).mockReturnValue()
})
// Puts the real console methods back, so that the next beforeEach wraps them and not a stub left
// over from the test before.
afterEach(() => vi.restoreAllMocks())

/**
 * The day of the seeded tanks and trucks and of lots unless they override it. Steps about order in
 * time use dates around it: a lot of 2026-11-29 is older than its latex and gets refused, while
 * one of 2026-12-02 still lies before the voucher of 2026-12-05 and could take that voucher over.
 */
const day = '2026-12-01'
/**
 * `never` fits every type, so this short object passes for the user that withBackend expects. The
 * role here is a plain 'user'; what the user may do in the factory comes from the rights record,
 * which is keyed by the same uid. Change the uid in both places or the rights no longer apply.
 */
const as = { uid: 'lan', role: 'user' } as never
/**
 * Builds the one rights record, with the tabs that the given role has by default. Factories A1 and
 * A2 are listed and A3 is not, which is why a lot made from tank `far` in A3 is refused.
 */
const rightsOf = (role: string) => ({
  [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: {
    users: { lan: { tabs: presetTabs(role), factories: ['A1', 'A2'] } },
  },
})
/**
 * Shared by the first and the last test. The middle test builds its own rights with 'truongca',
 * because there the same kinds of correction must be turned down with the advice to ask a quản
 * đốc.
 */
const rights = rightsOf('quandoc')
const at = (path: string) => doc(db, path)

// The steps tell one running story and cannot be reordered freely. For example, lot `own` is
// renumbered from 8 to 80, and the later message about number 99999999 names 80 as the last number
// in use. Likewise `x`, `y`, `z` and `early` are written by some steps and counted against their
// tanks, or overwritten, by later ones.
test('no lot holds more than there is, by whatever name, kind or detour', async () => {
  // A consistent lot by default: 100 bales of 35 kg make 3,500 kg. `more` is spread last and
  // nothing is recalculated, so a step that changes the bales must also give the weight, as in 28
  // bales and 980 kg, unless the mismatch is its point, as in 0 bales and 400,000 kg.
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
  // Sends out 3,500 kg of lot 7, which is the whole of the seeded lot `given`, so that lot can
  // lose neither a bale nor its number or grade. Later steps spread this object and override
  // single fields, so a change here shifts all the warehouse steps.
  const voucher = {
    type: 'out',
    date: new Date('2026-12-05'),
    product: 'SVR3L',
    batchNo: '7',
    quantity: 3500,
    factory: 'A1',
  }
  // The seeds hold sizes that the messages quote. Truck `w` brought 9,000 kg at 30 percent, so
  // 2,700 kg dry, while tank `rich` claims 7,200 kg by counting the same truck at 80 percent.
  // Batch `closed` gave 60 bales; the lot `binned` also names those 60 but lies in the bin, and
  // the steps expect all 60 to be free. Lots `own` and `other` share number 8 because their grades
  // differ, which is why moving `own` to SVR5 collides.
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
  // Returns a function instead of starting the write, so that outcomes can begin each step when
  // its turn comes. updateDoc touches only the named fields, and the rest of the lot stays as
  // earlier steps left it.
  const change = (id: string, fields: object) => () => updateDoc(at(`eudrFinishedLots/${id}`), fields)
  // setDoc replaces the whole document, so writing to the same id again exchanges the lot and does
  // not add a second one. Document `z` is lot 12 in many steps: when it is written with 14 bales
  // of tank `drop`, the message counts 490 kg once, although an earlier version of `z` also named
  // `drop`.
  const make = (id: string, fields: object) => () => setDoc(at(`eudrFinishedLots/${id}`), fields)
  // Lots of this tank add up. Document `x` ends with 200 bales and no weight of its own, which
  // counts as 200 × 35 = 7,000 kg. A new lot of 35,000 kg brings the sum to 42,000 kg against
  // 4,100 kg dry and is stopped as a digit too many. With 3,500 kg instead the sum is 10,500 kg,
  // still more than the tank held, yet it passes, as trucks may be typed in later.
  const packed = { blendingRefs: ['tank'], batchNM: '9', code: '9' }
  // The lot `opening` held 100 bales before it named any tank. Filled to 110 bales and 3,850 kg,
  // it takes only 10 × 35 = 350 kg from tank `small`, which had 700 kg, so the step passes. The
  // next step claims that 139 bales had been there already, where the lot was seeded with 100, and
  // is refused.
  const filled = { blendingRefs: ['small'], totalBales: 110, totalWeight: 3850 }
  // Latex in storage is counted with one bale per kilogram, hence the same figure twice. The
  // feeder holds 900 kg: drawing 1,000 is refused, 800 is accepted, and a second storage tank that
  // wants 800 is told that 100 are left. Feeder `empty` has no weight on record and counts as 0
  // kg.
  const drawn = (kg: number, feedingId = 'feeder') => ({
    totalKg: kg,
    totalBales: kg,
    dailyFills: [{ date: day, feedingId, kg }],
  })
  // The size fields of a storage tank without saying where the latex came from. For the second
  // tank, `drawn` is spread over it and adds the fills, which are what gets charged to a feeder.
  const sizes = (kg: number) => ({ latexStorage: true, factory: 'A2', totalKg: kg, totalBales: kg, totalWeight: kg })
  // Says that 490 kg of product come from a tank with only 20 kg dry and asks whether there is a
  // digit too many. It needs a tank whose content is known: the same 490 kg pass when a tank
  // without any recorded weight stands beside `drop`.
  const drop = '490 kg thành phẩm từ hồ / ngăn chỉ có 20 kg khô: thừa một chữ số?'
  // Says that the lot holds bales of tank H1 without naming that tank. It comes up when `hoBanh`
  // points to batch `closed`, whose source is `tank`, while `blendingRefs` lacks `tank`: on
  // creation, when the tank is exchanged for `rich`, and when `binned` is restored.
  const unnamed = 'Lô có bành của hồ H1 chưa chọn: chọn thêm hồ đó, hoặc sửa số bành.'
  // Says that the store has already sent out 3,500 kg of lot 7 and that the voucher has to be
  // corrected first. A change of storage place passes, since it alters neither the quantity nor
  // anything by which the voucher finds its lot.
  const out = 'Kho đã xuất 3.500 kg của lô 7 theo phiếu: sửa phiếu kho trước.'
  // Each key names a step here and its answer in the expected object. Steps marked 'ok' prepare
  // later ones: a voucher brings in 3,500 kg for number 15 as goods of no lot, then lot 15 is made
  // with 3,500 kg, and an outgoing voucher of 7,000 kg is told that only 3,500 are left. The goods
  // brought in before the lot existed therefore do not count on top of it.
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

// Results reach a lot in two hops: the lot's `batchNM` matches that of a sample, and the sample's
// `batchPKN` matches `lot` in a row of the test sheet. Lot 7 thus leads to sample 90 and its
// result 0.02. Renumbering or regrading a lot would cut this chain or tie the results to other
// rubber, which is what the steps try.
test('a lot that was tested keeps the number by which its results are found', async () => {
  // Has no `materialSource`, while lots built by `make` below say 'own'. The two are treated as
  // the same source in places: `plain`, which is 'own', cannot take number 4 from the lot
  // `sampled`, which names none.
  const lot = { factory: 'A1', product: 'SVR3L', productionDate: day, batchNM: '7', code: '7' }
  // 36 bales in each of 4 packages make a full lot of 144. Only `evening` carries these fields; it
  // grows from 100 to 144 bales the next morning and is accepted.
  const packing = { balesPerPackage: 36, packagesPerLot: 4 }
  // A bought run keeps its bales as one total: 400 for the lots 20 to 23 are 100 for each. Raising
  // that to 576, or 144 for each, is refused, because a sample of lot 22 has results that would
  // then cover the added bales.
  const bought = { origin: 'external', totalBales: 400 }
  // The laboratory writes the grade with a space, 'SVR 3L', and the lot without one. Both must
  // count as the same grade, or the sample would not protect its lot; one step writes the
  // laboratory's spelling into a lot and expects 'ok'.
  const sample = { factory: 'A1', grade: 'SVR 3L', batchNM: '7', batchPKN: '90', sampleDate: day, prepDate: day }
  // What decides a case is whether a sample's `batchPKN` has a row in the sheet. Samples 87 and 85
  // have none, so lots 4 and 1 are sampled but without results. Sample 84 does have one and is in
  // the bin, yet lot 10 stays as closed to changes as if it were not. `regraded` and `former` have
  // another grade than the one they were sampled as, and for `former` only `sampledAs` still
  // tells.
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
  // Some of the fields written here are refused whatever their value, such as an emptied
  // `sampledAs` or a `sampled` set to null: they remember what the laboratory saw, and a user who
  // could clear them could then change the lot freely.
  const change = (id: string, data: object) => () => updateDoc(at(`eudrFinishedLots/${id}`), data)
  // The document id is built from the number, so later steps reach these lots as 'new31' and
  // 'new12'. Both depend on the step that makes them: lot 31 may be made as SVR5 beside the bought
  // run 30–33, but turning it into SVR3L afterwards is refused as a repeat of that run.
  const make = (number: string, data: object) => () =>
    setDoc(at(`eudrFinishedLots/new${number}`), {
      ...lot,
      materialSource: 'own',
      batchNM: number,
      code: number,
      ...data,
    })
  // Says that the results of lot 7 are published and that only the factory's administrator can
  // correct a slip. It goes before the milder message below: lot 7 has test results too, but
  // `qualityLotResults/r` also names it.
  const told = 'Lô 7 đã công bố kết quả: ghi nhầm thì nhờ quản trị nhà máy sửa.'
  // Says that the lot has test results and sends the user to a quản đốc. The code may be a number
  // or the name of a run such as '20–23', hence the conversion to text.
  const tested = (code: unknown) => `Lô ${String(code)} đã có kết quả kiểm nghiệm: ghi nhầm thì nhờ quản đốc sửa.`
  // Small corrections are not measured from the last saved value alone. The lot `good` goes from
  // 100 to 96 bales and passes, but the equally small step from 96 to 92 is refused, since slips
  // would otherwise add up until the results covered a different lot. The expected object below
  // lists its answers in another order than the steps run; toEqual compares by key, so only the
  // order here counts.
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
  // `sampledAs` is not part of the update above but follows from it as a later reaction to the
  // write. Reading the lot without waiting could find it still missing.
  await settled()
  // The lot was SVR3L when its sample was tested and is SVRL now. The old grade has to be kept,
  // because otherwise nothing on the lot would lead to results that were filed under SVR3L.
  expect(documents.get('eudrFinishedLots/hidden')).toMatchObject({ sampledAs: ['SVR3L'] })
})

// The counterpart of the test before: the same kinds of change that were refused to 'truongca'
// pass for 'quandoc'. Permission to change a tested lot goes together with a trace of the former
// values, so both are checked here.
test('who leads the packing corrects slips in a tested lot, and the log keeps what stood there', async () => {
  // Starts at a full 144 bales, so the step to 134 takes away ten. That is more than the drop from
  // 100 to 92 that the other role was refused.
  const lot = { factory: 'A1', product: 'SVR3L', productionDate: day, totalBales: 144, baleWeight: 35 }
  // Sets the sampled state directly on the lots, with the same bales and weight as the lots
  // themselves. No samples or test sheets are seeded here, so this field alone marks them as
  // sampled.
  const sampled = { bales: 144, baleWeight: 35, until: '' }
  // The three lots differ only in number and in `published`, which `told` alone carries. Its
  // refusal can therefore be put down to publication and not to the count of bales.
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
  // The lot `tested` is changed twice in a row, first its grade and then its bales, so that the
  // log must hold two separate entries. `twice` goes to the bin, which was refused to the other
  // role. `told` gets the same 134 bales as `tested` and is still refused: once buyers can read
  // the results, leading the packing is not enough.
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
  // The log is read only after the work that follows the writes has finished; an entry still on
  // its way would make the check below fail at random.
  await settled()
  // Takes the whole log and not just the entries of one lot, so other changes made in this test
  // can appear in it as well.
  const logged = documents.list<{ userId: string; before: object }>(FACTORY_AUDIT).map(({ data }) => data)
  // Each entry is cut down to who made the change and what stood there before. `before` holds only
  // the replaced field, with the grade in one entry and the 144 bales in the other.
  // arrayContaining leaves the order open and allows further entries, such as one for the lot that
  // went to the bin.
  expect(logged.map(({ userId, before }) => ({ userId, before }))).toEqual(
    expect.arrayContaining([
      { userId: 'lan', before: { product: 'SVR3L' } },
      { userId: 'lan', before: { totalBales: 144 } },
    ]),
  )
})
