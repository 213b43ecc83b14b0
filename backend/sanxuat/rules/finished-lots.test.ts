/*
 * Exercises the write rules for finished lots end to end: each test seeds documents with
 * `withBackend`, signs in one user, and hands `outcomes` a table of named writes. The result maps
 * each name to 'ok', to a bare 'refused', or to the Vietnamese sentence a user would read. Writes
 * in a table share one database and take effect in turn, so an accepted one changes what later
 * ones meet; reordering entries can change their results. The first test covers quantities and
 * numbers, the other two what sampling and published results lock, under a lower and a higher
 * role.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { outcomes, withBackend } from '#backend/testing'
import { FACTORY_AUDIT, FACTORY_RIGHTS, FACTORY_RIGHTS_ID } from '#records/factory-rights'
import { presetTabs } from '#sanxuat/core/rights'
import { db, deleteDoc, deleteField, doc, setDoc, updateDoc } from '#utils/db'
import { today } from '#utils/dates'

// Refused writes are the normal case here, so console output at these two levels is muted to keep
// real failures readable.
beforeEach(() => {
  // `as const` keeps the two names as literal types, which `spyOn` needs to accept them as methods
  // of `console`.
  for (const way of ['info', 'error'] as const) vi.spyOn(console, way).mockReturnValue()
})
// Undoes the spies after each test, so that `beforeEach` wraps the real console methods again
// instead of earlier spies.
afterEach(() => vi.restoreAllMocks())

/**
 * Production day of the fixtures. Its year is the one in the expected texts 'năm 2026', so moving
 * it to another year means changing those too.
 */
const day = '2026-12-01'
/**
 * The uid has to equal the key under `users` in `rightsOf`, since the rights are found through it;
 * with another uid the writes expected to pass would have no rights behind them.
 */
const as = { uid: 'lan', role: 'user' } as never
/**
 * Builds the rights document keyed by its path, ready to be spread into a seed. The user gets the
 * preset tabs of a role, but only factories A1 and A2, which is why latex of the tank `far` in A3
 * is refused.
 */
const rightsOf = (role: string) => ({
  [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: {
    users: { lan: { tabs: presetTabs(role), factories: ['A1', 'A2'] } },
  },
})
/**
 * The role that the first and third tests run under. The second asks for 'truongca' instead,
 * because what may be corrected in a sampled lot depends on the role.
 */
const rights = rightsOf('quandoc')
const at = (path: string) => doc(db, path)
/**
 * The answer of `staysItsKind`, shared by two tests. That check comes before the ones on digits
 * and numbers, so a lot turned into a run of 900,000 bales gets this sentence and not one about
 * its weight.
 */
const anew = 'Lô nhập ngoài hay tự làm, và số Từ/Đến lô, không đổi được: xóa lô này rồi nhập lại.'

// Follows quantities across collections: a lot against its tank, bales against a closed batch,
// latex against its feeder, and vouchers against lots. Several entries come in chains, where a
// refusal is followed by a smaller amount that fits.
test('no lot holds more than there is, by whatever name, kind or detour', async () => {
  // Defaults agree with each other, 100 bales of 35 kg making 3,500 kg, so `hasNoSlip` finds
  // nothing to object to. A case that changes `totalBales` should change `totalWeight` as well, or
  // it may be refused for the mismatch and not for what it means to show. `more` is spread last
  // and wins.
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
  // Takes out the whole 3,500 kg of lot 7, matching the seeded lot `given` by number, grade and
  // factory. Later entries spread it and spoil one field at a time, so that the field named is
  // what the refusal turns on.
  const voucher = {
    type: 'out',
    date: new Date('2026-12-05'),
    product: 'SVR3L',
    batchNo: '7',
    quantity: 3500,
    factory: 'A1',
  }
  // The amounts are chosen for the limits below. `tank` has 4,100 kg of dry rubber and its batch
  // `closed` 60 counted bales; `rich` took 9,000 kg at 80%, hence 7,200 kg dry; `feeder` holds 900
  // kg. The lot `binned` claims the same 60 bales but is deleted, so `packsOnce` counts it as 0
  // until it is restored.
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
  // Returns a function instead of starting the write, so `outcomes` can run it when its turn
  // comes. Called directly, the writes would start while the table is still being built, before
  // the earlier ones had taken effect.
  const change = (id: string, fields: object) => () => updateDoc(at(`eudrFinishedLots/${id}`), fields)
  // Writes the whole document, so the same id can serve again: a refused `x` leaves nothing
  // behind, and the next `x` is judged as a new lot. An id that was accepted, such as `early`, is
  // replaced by its second use and judged as a change.
  const make = (id: string, fields: object) => () => setDoc(at(`eudrFinishedLots/${id}`), fields)
  // `blendingRefs` names tanks, whereas the keys of `hoBanh` in the cases below name production
  // batches. The batch `closed` belongs to `tank`, so a lot that uses both is measured by dry
  // weight and by counted bales.
  const packed = { blendingRefs: ['tank'], batchNM: '9', code: '9' }
  // Adds 10 bales to the 100 of lot `opening`: 3,850 kg in all, of which 350 kg are new.
  // `hasNoSlip` takes off what the lot held before the top-up; otherwise the full weight would be
  // set against a tank of 700 kg.
  const filled = { blendingRefs: ['small'], totalBales: 110, totalWeight: 3850 }
  // `drawsOnce` adds up the `dailyFills` of one feeder, not the totals. With 900 kg in `feeder`,
  // 1,000 is refused and 800 accepted; a second storage tank asking for 800 is then told that 100
  // kg are left.
  const drawn = (kg: number, feedingId = 'feeder') => ({
    totalKg: kg,
    totalBales: kg,
    dailyFills: [{ date: day, feedingId, kg }],
  })
  // What a storage lot needs besides its fills. `latexStorage` makes the checks on digits and
  // numbers return early, so no `batchNM` is given, and bales simply repeat the kilograms.
  const sizes = (kg: number) => ({ latexStorage: true, factory: 'A2', totalKg: kg, totalBales: kg, totalWeight: kg })
  // 14 bales of 35 kg do make 490 kg, so the check of weight against bales passes and the refusal
  // comes from the tank. That tank gives no `inputDryKg`, and its total of 20 kg is what the
  // sentence reports as dry.
  const drop = '490 kg thành phẩm từ hồ / ngăn chỉ có 20 kg khô: thừa một chữ số?'
  // Expected for a new number, a new grade and a halved weight alike. `keepsGivenOut` compares
  // what the vouchers take from the lot before and after: a renamed lot would lose its 3,500 kg,
  // and one of 1,750 kg could not have given them. A new storage place is outside that comparison
  // and passes.
  const out = 'Kho đã xuất 3.500 kg của lô 7 theo phiếu: sửa phiếu kho trước.'
  // The order carries meaning. 120 bales of `closed` are refused and 60 accepted as lot 9; that
  // blocks binning the batch; giving the bales back frees them; only then can `binned` return with
  // its own 60. Likewise lot 12 has to use `feeder` before deleting the feeder is refused in its
  // name, and lot 15 has to exist before 7,000 kg of it are found to exceed its 3,500.
  expect(
    await outcomes({
      'what went out by voucher gets another number': change('given', { code: '70' }),
      'or another grade': change('given', { product: 'SVR5' }),
      'or fewer bales': change('given', { totalBales: 50, totalWeight: 1750 }),
      'goods of a store that nobody names': () =>
        setDoc(at('warehouseItems/x'), { ...voucher, batchNo: '8', factory: '', createdBy: 'lan' }),
      'a lot that has left, without its grade': () =>
        setDoc(at('warehouseItems/x'), { ...voucher, product: '', createdBy: 'lan' }),
      'or without a day': () => setDoc(at('warehouseItems/x'), { ...voucher, date: '', createdBy: 'lan' }),
      'its number is taken once more, spelt anew': make('x', lot({ batchNM: '08', code: '08' })),
      'or by a lot of no year': make('x', lot({ batchNM: '7', code: '7', year: 0, productionDate: '' })),
      'or from a source that there is not': make('x', lot({ batchNM: '8', code: '8', materialSource: 'x' })),
      'its place is corrected': change('given', { viTriKho: 'Kho 2' }),
      'a label beside another number': change('own', { batchNM: '7' }),
      'a grade that has this number': change('own', { product: 'SVR5' }),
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
      'a lot is made with less than nothing shipped': make(
        'x',
        lot({ shippedWeight: -9000, shipments: [{ bales: -9 }] }),
      ),
      'more bales than its tank gave': make('x', lot({ ...packed, hoBanh: { closed: 120 } })),
      'all bales of its tank': make('x', lot({ ...packed, hoBanh: { closed: 60 }, totalBales: 60, totalWeight: 2100 })),
      'the batch of its bales in the bin': () =>
        updateDoc(at('productionBatches/closed'), { deletedAt: new Date(), deletedBy: 'lan' }),
      'its bales given back to the tank, and kept': change('x', { hoBanh: {} }),
      'an older lot of these bales out of the bin': change('binned', { deletedAt: deleteField() }),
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
      'latex of the workbook, which the server copies': make('LT_lot', sizes(500)),
      'more than the feeder had': change('latex', drawn(1000)),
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
      'the same as goods of no lot': () =>
        setDoc(at('warehouseItems/x'), { ...voucher, type: 'in', batchNo: '15', lotId: '', createdBy: 'lan' }),
      'then it is made': make('late', lot({ batchNM: '15', code: '15' })),
      'and leaves twice': () =>
        setDoc(at('warehouseItems/y'), { ...voucher, batchNo: '15', quantity: 7000, createdBy: 'lan' }),
      'named as the book has them': () =>
        setDoc(at('warehouseItems/z'), { ...voucher, batchNo: '60-63', createdBy: 'lan' }),
    }),
  ).toEqual({
    'what went out by voucher gets another number': out,
    'or another grade': out,
    'or fewer bales': out,
    'goods of a store that nobody names': 'refused',
    'a lot that has left, without its grade': 'refused',
    'or without a day': 'refused',
    'its number is taken once more, spelt anew': 'Số lô: viết là "8"',
    'or by a lot of no year': 'Đã có lô 7 năm 2026: dùng số khác.',
    'or from a source that there is not': 'Đã có lô 8 năm 2026: dùng số khác.',
    'its place is corrected': 'ok',
    'a label beside another number': 'refused',
    'a grade that has this number': 'Đã có lô 8 năm 2026: dùng số khác.',
    'a lot that is all there gets another number': 'ok',
    'a lot becomes a run of 900,000 bales': anew,
    'a purchase of a million lots': 'Một lần nhập nhiều nhất 10.000 lô.',
    'a lot becomes a bought one': anew,
    'a lot is made with less than nothing shipped': 'refused',
    'more bales than its tank gave':
      'Hồ H1 chỉ còn 60 bành chưa xếp lô: hoàn tác lấp hoặc xóa lô khác trước, hoặc sửa số bành đã đếm của hồ.',
    'all bales of its tank': 'ok',
    'the batch of its bales in the bin': 'Không xóa được: bành đã vào lô 9.',
    'its bales given back to the tank, and kept': 'ok',
    'an older lot of these bales out of the bin': 'ok',
    'in the name of somebody else': 'refused',
    'a digit too many': '35.000 kg thành phẩm từ hồ / ngăn chỉ có 4.100 kg khô: thừa một chữ số?',
    'more rubber than latex, whose trucks are typed in later': 'ok',
    'as much as its truck brought': 'ok',
    'latex of a factory where one does not work': 'refused',
    'half a tonne of a tank of 20 kg': drop,
    'that truck is taken out for another tank': 'ok',
    'a lot from before this system takes bales of a small tank': 'ok',
    'latex of the workbook, which the server copies': 'refused',
    'more than the feeder had': 'Bồn nạp feeder chỉ còn 900 kg.',
    'a part of it': 'ok',
    'rubber of latex that was drawn': 'ok',
    'latex of a tank that was pressed': 'ok',
    'most of a tank for storage': 'ok',
    'and the rest of it pressed': 'ok',
    'the same latex in a second storage tank': 'Bồn nạp feeder chỉ còn 100 kg.',
    'the feeder thrown away, whose trucks another one would take': 'Không xóa được: đã dùng cho 12, gỡ ở đó trước.',
    'a lot of a tank of which nothing tells what it held': 'ok',
    'the same as goods of no lot': 'ok',
    'then it is made': 'ok',
    'and leaves twice': 'Lô 15 chỉ còn 3.500 kg trong kho: xem lại số lô và số kg.',
    'named as the book has them': 'ok',
  })
})

// Runs under the role 'truongca'. Samples refer to a lot by number and grade rather than by id, so
// changing either on a lot, or giving them to another lot, could attach results to the wrong
// rubber.
test('a lot that was tested keeps the number by which its results are found', async () => {
  // Has no `materialSource` and no `totalBales`; seeds add them where a case depends on them.
  const lot = { factory: 'A1', product: 'SVR3L', productionDate: day, batchNM: '7', code: '7' }
  // 36 bales times 4 packages gives 144, the full size that the lot `evening` grows to from 100.
  // The next entry goes past it to 200 and is accepted too.
  const packing = { balesPerPackage: 36, packagesPerLot: 4 }
  // `origin` marks purchased lots. `isTwin` has to find them beside lots of the factory, and
  // `staysItsKind` forbids switching between the two.
  const bought = { origin: 'external', totalBales: 400 }
  // The grade is spelt 'SVR 3L' here and 'SVR3L' in the lots, so these cases also show that
  // spelling does not separate a sample from its lot. `batchNM` ties the sample to a lot, and
  // `batchPKN` to the `lot` of a row of results.
  const sample = { factory: 'A1', grade: 'SVR 3L', batchNM: '7', batchPKN: '90', sampleDate: day, prepDate: day }
  // Results are reached in two steps: lot 6 has the sample with `batchPKN` 89, and row 89 reads
  // 0.9. Sample 87 of lot 4 has no row, so that lot is sampled without results. Changing a
  // `batchPKN` here without its row silently turns a tested lot into a waiting one.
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
      'eudrFinishedLots/lower': { ...lot, batchNM: '14', code: '14', sampledAs: ['SVR10'] },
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
  // The id is built from the number, which lets later entries change what was made here, as with
  // `new31` and `new12`. The source is 'own' unless `data` says otherwise; the case for number 14
  // empties it to match the seeded lot.
  const make = (number: string, data: object) => () =>
    setDoc(at(`eudrFinishedLots/new${number}`), {
      ...lot,
      materialSource: 'own',
      batchNM: number,
      code: number,
      ...data,
    })
  // Lot 7 has a document in `qualityLotResults`, so its refusal points to an administrator, while
  // lot 4, which is only sampled, points to 'quản đốc'.
  const told = 'Lô 7 đã công bố kết quả: ghi nhầm thì nhờ quản trị viên sửa.'
  // Lot 4 first becomes SVRL, and only afterwards does another lot ask for number 4 as SVR3L: it
  // is refused although no current grade matches, because the sample was taken under the old one.
  // In the same way the run 30–33 is entered before 33 and 31 collide with it; 31 is accepted as
  // SVR5 and refused once it turns into SVR3L.
  expect(
    await outcomes({
      tested: change('tested', { batchNM: '9', code: '9' }),
      'the same grade, as the laboratory writes it': change('tested', { product: 'SVR 3L' }),
      'into the bin, to be entered anew': change('tested', { deletedAt: new Date(), deletedBy: 'lan' }),
      'its results for untested bales of that grade': make('14', { product: 'SVR10', materialSource: '' }),
      'the second one': change('lower', { product: 'SVR10' }),
      other: change('other', { batchNM: '9', code: '9', product: 'SVR10' }),
      'sampled, into the bin': change('sampled', { deletedAt: new Date(), deletedBy: 'lan' }),
      'sampled, another grade': change('sampled', { product: 'SVRL' }),
      'sampled, another number after that': change('sampled', { batchNM: '9', code: '9' }),
      'the number and grade of its sample for another lot': change('plain', { batchNM: '4', code: '4' }),
      'its former grades forgotten': change('sampled', { sampledAs: [] }),
      'its sampling forgotten': change('good', { sampled: null }),
      'the last lot of an evening, the next morning': change('evening', { totalBales: 144 }),
      'more than a lot holds': change('evening', { totalBales: 200 }),
      'that taken back': change('evening', { totalBales: 100 }),
      'its sampled bales for another lot': change('evening', { totalBales: 1 }),
      'bought lots under the numbers of others': change('run', { fromBatchNM: '24', toBatchNM: '27' }),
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
    'its sampling forgotten': 'refused',
    'the last lot of an evening, the next morning': 'ok',
    'more than a lot holds': 'ok',
    'that taken back': 'ok',
    'its sampled bales for another lot': 'ok',
    'bought lots under the numbers of others': anew,
    'the gardens of a tank for bought rubber': 'ok',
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
    'the number and grade of its sample for another lot': 'Đã có lô 4 năm 2026: dùng số khác.',
    'its former grades forgotten': 'refused',
    'sampled, into the bin': 'refused',
    'sampled, another grade': 'ok',
    'sampled, another number after that': 'Lô 4 đã lấy mẫu: ghi nhầm thì nhờ quản đốc sửa.',
    tested: told,
    'its results for untested bales of that grade': 'Đã có lô 14 năm 2026: dùng số khác.',
    'the second one': 'ok',
    'the same grade, as the laboratory writes it': 'ok',
    'into the bin, to be entered anew': 'refused',
    other: 'ok',
  })
  // By its tank's grade: a sample with results counts, hidden or not.
  documents.update('eudrFinishedLots/hidden', { product: 'SVRL' })
  // `sampledAs` is filled in by work that follows the update, not by the update itself. Reading
  // before that work has finished could still show the lot without it.
  await settled()
  // The lot is SVRL now, yet its former grade is kept, so the sample of SVR3L can still be traced
  // to it. Users cannot empty this list themselves: the table above expects 'refused' for that.
  expect(documents.get('eudrFinishedLots/hidden')).toMatchObject({ sampledAs: ['SVR3L'] })
})

// The counterpart of the test before it: with the rights of 'quandoc', a sampled lot may change
// grade, lose bales or go into the bin. Publication is the limit that remains.
test('who leads the packing corrects slips in a tested lot, and the log keeps what stood there', async () => {
  const lot = { factory: 'A1', product: 'SVR3L', productionDate: day, totalBales: 144, baleWeight: 35 }
  // Agrees with the 144 bales of 35 kg in `lot`, so each seeded lot starts out exactly as it was
  // sampled and the changes below are the first departures from it.
  const sampled = { bales: 144, baleWeight: 35, until: '' }
  // The three lots differ in number, and only `told` is `published`. The refusal it gets can
  // therefore be put down to that flag.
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
  // Both corrections of `tested` are separate writes, so each leaves its own entry in the log. The
  // bales go from 144 to 134, which is the same change that `told` is refused.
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
    'what buyers read': 'Lô 9 đã công bố kết quả: ghi nhầm thì nhờ quản trị viên sửa.',
  })
  // Log entries are written after the change has been accepted, so the list is read only once that
  // work is done.
  await settled()
  const logged = documents.list<{ userId: string; before: object }>(FACTORY_AUDIT).map(({ data }) => data)
  // `before` holds just the fields that a write changed, with their old values: the second entry
  // has 144 bales and no grade. `arrayContaining` ignores order and allows further entries, such
  // as one for the lot put into the bin.
  expect(logged.map(({ userId, before }) => ({ userId, before }))).toEqual(
    expect.arrayContaining([
      { userId: 'lan', before: { product: 'SVR3L' } },
      { userId: 'lan', before: { totalBales: 144 } },
    ]),
  )
})
