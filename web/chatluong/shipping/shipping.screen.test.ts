/*
 * Takes delivery orders through certifying, signing, handing over and removal, and checks which
 * steps are refused and why. Each test that needs stored records seeds its own with `withBackend`
 * and loads the lists before it calls the functions of the store. Changes through `documents` go
 * past those functions and stand for a colleague or a later result; `settled` is awaited where the
 * backend has to follow such a change. Refusals are matched by a part of their Vietnamese text, so
 * rewording a message breaks the test that names it.
 */
import { afterAll, expect, test } from 'vitest'
import { laboratoryOf } from '#backend/chatluong/seed/wet-lab'
import { withBackend } from '#backend/testing'
import { CONTAINERS } from '#records/containers'
import { FINISHED_LOTS } from '#records/finished-lots'
import { INSTRUCTIONS } from '#records/orders'
import { LAB_ASSIGNMENTS, LATEX_SAMPLES, SAMPLES, TESTS_LATEX, TESTS_SVR } from '#records/laboratory'
import { EXPORT_SLIPS, STORAGE_LOTS } from '#records/latex-workbook'
import {
  CERTIFICATES_LATEX,
  CERTIFICATES_SVR,
  type LatexCertificate,
  SHIPPING_ORDERS,
  type ShippingOrder,
  type SvrCertificate,
} from '#records/quality-shipping'
import '#chatluong/frame/rights'
import { latexSampleList, loadSamples } from '#chatluong/samples/samples'
import { loadSampleQtyRules } from '#chatluong/sampling/sampling-quantities'
import { restoreFromTrash } from '#chatluong/trash/trash'
import { TRASH_COLLECTION } from '#records/lab-trash'
import { addDays, today } from '#utils/dates'
import { db, doc, setDoc, updateDoc, writeBatch } from '#utils/db'
import { modules } from '#utils/modules'
import { Permissions } from '#utils/account/permissions'
import { ALL } from '#utils/account/rights'
import { sameNumber } from '#chatluong/shipping/core/certificate-book'
import { offCertificate } from '#chatluong/shipping/core/order-status'
import { deliveryOf, packedOtherwise, shippableLots } from './shipping-lots'
import { issueCertificate, moveOrderOn, orders, removeOrder } from './shipping-store'

/**
 * The current user is shared by everything that imports `modules`, so it is put back when the
 * tests are done.
 */
const before = modules.currentUser
afterAll(() => void (modules.currentUser = before))
/**
 * Sets the user and the rights together, as a role without its matching rights would be a mixed
 * state. Every role but 'admin' gets the same two rights.
 */
function actAs(role: string) {
  modules.currentUser = { id: 'tester', role } as typeof modules.currentUser
  Permissions.take(role === 'admin' ? [ALL] : ['staff', 'laboratory.work'])
}

/**
 * A pending order that can be certified once lot 2026/1 is seeded with 4.8 tons and a good result.
 * `more` is spread last, so a test names just what differs.
 */
const order = (orderNo: string, more: Partial<ShippingOrder> = {}) => ({
  orderNo,
  orderDate: '2026-11-02',
  customer: 'Lốp Bình Tân',
  productType: 'SVR',
  grade: 'SVR 3L',
  quantity: 4.8,
  shippingType: 'withCert',
  selectedLots: ['2026/1'],
  status: 'pending',
  ...more,
})
/**
 * What the person who issues types in. The two empty texts are the contract reference and the
 * factory lot.
 */
const typed = { certNo: '7', certDate: '2026-11-05', certRecipient: 'Hòa', contractRef: '', lotNM: '' }

test('an order gets one certificate, whoever else issues it; both go into the trash together', async () => {
  // The order says 48 tons while its one lot weighs 4.8, ten times less, which the first attempt
  // below must notice as a digit too many.
  const { documents } = await withBackend({
    [`${SHIPPING_ORDERS}/a`]: order('CT-1', { quantity: 48 }),
    [`${SAMPLES}/a`]: {
      batchPKN: '1',
      grade: 'SVR 3L',
      sampleDate: '2026-10-02',
      prepDate: '2026-10-03',
      lotWeightTon: 4.8,
    },
    [`${TESTS_SVR}/s`]: { indicator: 'CB', testDate: '2026-10-03', rows: [{ lot: '1', sampleNo: 1, result: 0.01 }] },
  })
  await orders.load()
  await expect(issueCertificate('a', typed)).rejects.toThrow('thừa một chữ số')
  // Corrects the stored order alone. The list of the page still holds 48, which is why `shown`
  // sets the quantity itself.
  documents.update(`${SHIPPING_ORDERS}/a`, { quantity: 4.8 })
  const shown = { ...orders.byId('a')!, quantity: 4.8 }
  // The page claims to have shown lot 2026/9 while 2026/1 is stored, so the issuing stops before
  // anything is written.
  await expect(issueCertificate('a', typed, { ...shown, selectedLots: ['2026/9'] })).rejects.toThrow('vừa sửa các lô')
  await issueCertificate('a', typed, shown)
  // Without `shown` nothing is compared with the page; the stored status, now certified, is enough
  // to refuse a second certificate.
  await expect(issueCertificate('a', { ...typed, certNo: '8' })).rejects.toThrow('đã đổi trạng thái')
  expect(documents.get(`${SHIPPING_ORDERS}/a`)).toMatchObject({ status: 'certified', certNo: '7' })
  // `soTT` of the book holds the number of the order, CT-1, and not the number 7 of the
  // certificate.
  expect(documents.list(CERTIFICATES_SVR).map(({ data }) => data)).toMatchObject([
    { soTT: 'CT-1', svrType: 'SVR 3L', quantity: 4.8, shippingOrderId: 'a', lotNamePallet: '' },
  ])
  // The certificate came after this page had read the order.
  const asRead = { ...orders.byId('a')!, status: 'pending' as const }
  actAs('user')
  // `removeOrder` takes the id and the order number from `asRead` and reads the status itself, so
  // the outdated 'pending' does not help a user who is no administrator.
  await expect(removeOrder(asRead)).rejects.toThrow('đã đổi trạng thái')
  // The refusal is thrown inside the transaction, so the certificate is still there.
  expect(documents.list(CERTIFICATES_SVR)).toHaveLength(1)
  actAs('admin')
  // The answer counts the certificates that went along, here 1, and not the order.
  expect(await removeOrder(asRead)).toBe(1)
  expect([documents.list(CERTIFICATES_SVR), documents.list(SHIPPING_ORDERS)]).toEqual([[], []])
})

test('a number that the book has already is asked about, with the next free one', () => {
  // The number of the order repeats that of the certificate, so the message shows which order was
  // found.
  const issued = (certNo: string, certDate: string, productType = 'SVR') =>
    ({ ...order(`CT ${certNo}`), certNo, certDate, productType }) as ShippingOrder
  // Two numbers carry their year and one does not; the bare 9 was issued in 2025.
  const all = [issued('007/SVR-2026', '2026-10-30'), issued('8/SVR-2026', '2026-11-02'), issued('9', '2025-11-02')]
  const asked = (certNo: string, type = 'SVR') => sameNumber(all, type, certNo, '2026-11-05')
  // Leading zeros and capitals make no difference, so 7/svr-2026 meets 007/SVR-2026. As 8 is taken
  // too, 9 is offered, written the way the number was typed.
  expect(asked('7/svr-2026')).toBe('Số chứng chỉ 7/svr-2026 đã cấp cho CTGH CT 007/SVR-2026. Số còn trống: 9/svr-2026.')
  // No question for another year in the number, for a bare 9 that was used in another year, for an
  // empty number, or for the other kind of product.
  expect([asked('007/SVR-2025'), asked('9'), asked(''), asked('007/SVR-2026', 'Latex')]).toEqual(['', '', '', ''])
  // The year inside the number decides and not the date of issue. The free number keeps the three
  // digits that were typed: 009.
  expect(sameNumber(all, 'SVR', '007/SVR-2026', '2027-01-02')).toContain('009/SVR-2026') // written in January
})

test('a certificate of which a lot has failed is not signed, and leaves its lots to another', async () => {
  const sampled = { grade: 'SVR 3L', sampleDate: '2026-10-02', prepDate: '2026-10-03', lotWeightTon: 4.8 }
  // Lot 1 stays good at 0.01; the argument is the result of lot 2, so one call can make that lot
  // fail later.
  const sheet = (result: number) => ({
    indicator: 'CB',
    testDate: '2026-10-03',
    rows: [
      { lot: '1', sampleNo: 1, result: 0.01 },
      { lot: '2', sampleNo: 1, result },
    ],
  })
  // The old order covers both lots, 2 × 4.8 = 9.6 tons, and the new one asks for lot 1 again.
  const backend = await withBackend({
    [`${SAMPLES}/a`]: { ...sampled, batchPKN: '1' },
    [`${SAMPLES}/b`]: { ...sampled, batchPKN: '2' },
    [`${TESTS_SVR}/s`]: sheet(0.01),
    [`${SHIPPING_ORDERS}/old`]: order('CT-1', { selectedLots: ['2026/1', '2026/2'], quantity: 9.6 }),
    [`${SHIPPING_ORDERS}/new`]: order('CT-1'),
  })
  await orders.load()
  await issueCertificate('old', typed)
  // All 4.8 tons of lot 1 are on the certificate of CT-1, so nothing is left for a second one.
  await expect(issueCertificate('new', { ...typed, certNo: '8' })).rejects.toThrow('1 đã có chứng chỉ theo CTGH CT-1')
  // Lot 2 goes from 0.01 to 0.5 after the certificate was issued.
  backend.documents.set(`${TESTS_SVR}/s`, sheet(0.5))
  await backend.settled()
  // One failed lot stops the signing of the whole certificate, although lot 1 is still good.
  await expect(moveOrderOn('old', 'signed')).rejects.toThrow('lô 2 không đạt: lập chỉ thị mới')
  // The same call was refused above. It passes now because the certificate that can no longer be
  // signed does not hold on to lot 1.
  await issueCertificate('new', { ...typed, certNo: '8' })
  await moveOrderOn('new', 'signed')
})

test('deliveries that share a lot get their parts of it certified, and no more than there is', async () => {
  const sampled = { grade: 'SVR 3L', sampleDate: '2026-10-02', prepDate: '2026-10-03', lotWeightTon: 4.8 }
  // Both lots weigh 4.8 tons. The first order takes all of lot 1 and 1.3 of lot 2, together 6.1,
  // which leaves 4.8 − 1.3 = 3.5 tons of lot 2 for the others.
  const { documents } = await withBackend({
    [`${SAMPLES}/a`]: { ...sampled, batchPKN: '1' },
    [`${SAMPLES}/b`]: { ...sampled, batchPKN: '2' },
    [`${TESTS_SVR}/s`]: {
      indicator: 'CB',
      testDate: '2026-10-03',
      rows: ['1', '2'].map((lot) => ({ lot, sampleNo: 1, result: 0.01 })),
    },
    [`${SHIPPING_ORDERS}/a`]: order('CT-1', { selectedLots: ['2026/1', '2026/2'], lotTons: [4.8, 1.3], quantity: 6.1 }),
    [`${SHIPPING_ORDERS}/b`]: order('CT-2', { selectedLots: ['2026/2'], lotTons: [4.8] }),
    [`${SHIPPING_ORDERS}/c`]: order('CT-3', { selectedLots: ['2026/2'], lotTons: [0.5], quantity: 0.5 }),
  })
  await orders.load()
  await issueCertificate('a', typed)
  // Asks for 4.8 tons where 3.5 are left. The message writes the number with a comma.
  await expect(issueCertificate('b', { ...typed, certNo: '8' })).rejects.toThrow(
    '2 đã có chứng chỉ theo CTGH CT-1, chỉ còn 3,5 tấn',
  )
  // Exactly the rest is allowed, so the limit itself belongs to the permitted range.
  documents.update(`${SHIPPING_ORDERS}/b`, { lotTons: [3.5], quantity: 3.5 })
  await issueCertificate('b', { ...typed, certNo: '8' })
  // 1.3 and 3.5 tons make up the 4.8 of the lot, so even half a ton is refused.
  await expect(issueCertificate('c', { ...typed, certNo: '9' })).rejects.toThrow('chỉ còn 0 tấn')
})

test('past the page an order goes its way step by step, and gets no certificate whose lots were not judged', async () => {
  // The fields that issuing writes into an order, used below to try the same without the store.
  const issued = { status: 'certified', certNo: '7', certDate: '2026-11-05', certRecipient: 'Hòa' } as const
  const line = { certDate: issued.certDate, svrType: 'SVR 3L', quantity: 4.8, selectedLots: ['2026/1'] }
  const binned = { ...line, shippingOrderId: 'done' }
  // The user is an ordinary one of the laboratory's department with an assignment there, so the
  // refusals concern the step and not a missing access. No test sheets are seeded: lot 1 has a
  // sample but no results.
  await withBackend(
    {
      'appPermissions/chatluong_department_access': { allowAll: false, departments: ['lab'] },
      [`${LAB_ASSIGNMENTS}/a`]: { userId: 'lan' },
      [`${SAMPLES}/a`]: { batchPKN: '1', grade: 'SVR 3L', sampleDate: '2026-10-02', lotWeightTon: 4.8 },
      [`${SHIPPING_ORDERS}/new`]: order('CT-1'),
      [`${SHIPPING_ORDERS}/done`]: order('CT-2', issued),
      [`${TRASH_COLLECTION}/t`]: { originalCollection: CERTIFICATES_SVR, originalId: 'line', originalData: binned },
    },
    { as: { uid: 'lan', role: 'user', department: 'lab' } },
  )
  const refused = expect.objectContaining({ code: 'permission-denied' })
  // The writes below go straight to the database, so the checks in `moveOrderOn` and
  // `issueCertificate` play no part in them.
  const at = (id: string) => doc(db, SHIPPING_ORDERS, id)
  // From pending straight to delivered leaves out the certificate and the signature.
  await expect(updateDoc(at('new'), { status: 'delivered' })).rejects.toEqual(refused)
  // An order cannot call itself certified while the book has no line for it. The second argument
  // of `expect` is the text shown if the check fails.
  await expect(updateDoc(at('new'), issued), 'without a line').rejects.toEqual(refused)
  // Once issued, the number is fixed, and the next write shows that the order cannot go back to
  // pending either.
  await expect(updateDoc(at('done'), { certNo: '8' })).rejects.toEqual(refused)
  await expect(updateDoc(at('done'), { status: 'pending' })).rejects.toEqual(refused)
  // A new order cannot start out as certified.
  await expect(setDoc(at('made-up'), order('CT-3', issued))).rejects.toEqual(refused)
  // Order and line come in one batch, which meets the demand that stopped the lone update above.
  // What is left to refuse is the lot without results.
  const batch = writeBatch(db)
  batch.update(at('new'), issued)
  batch.set(doc(db, CERTIFICATES_SVR, 'new'), { ...line, shippingOrderId: 'new' })
  await expect(batch.commit()).rejects.toThrow('lô 1 còn thiếu')
  // One step forward is accepted, together with a change of another field.
  await updateDoc(at('done'), { note: 'giao sớm', status: 'signed' })
  // The trash is no way around the rules: a certificate comes back through an administrator.
  await expect(restoreFromTrash('t')).rejects.toThrow('nhờ quản trị viên')
})

test('lots are offered with the weight of their own factory, and say which order has them', async () => {
  // Nine days ago may fall in last year, so `key` takes its year from this day and not from today.
  const day = addDays(today(), -9)
  const lot = (factory: string, totalWeight: number) => ({
    factory,
    product: 'SVR3L',
    batchNM: '12',
    productionDate: day,
    totalWeight,
  })
  // Two factories made a lot 12 on the same day with different weights, so the number alone cannot
  // tell whose weight it is.
  const made = [lot('A3', 3333), { ...lot('A1', 4799.52), materialSource: 'congty' }]
  /** Bought in as one record, sampled lot by lot. */
  const run = { ...lot('A1', 20_160), batchNM: '20', toBatchNM: '23', isRange: true, materialSuffix: 'TM' }
  // The keys carry the laboratory's own numbers: 1 is the lot of A3, 2 that of A1, and 3 the one
  // sampled out of the run.
  const key = (number: number) => `${day.slice(0, 4)}/${number}`
  const laboratory = laboratoryOf([...made, { ...run, batchNM: '22' }], today())
  // The sample of the run was also tested as SVR L, the grade under which its record of finished
  // lots is stored below.
  Object.assign(laboratory[`${SAMPLES}/mau-${day.slice(0, 4)}-3`]!, { testedAs: ['SVR L'] })
  // The record '0' has the same number, day and factory as the lot of A1 but another source and 9
  // kg. If it were taken by mistake, lot 2 would not weigh 4.8 tons.
  const { documents } = await withBackend({
    ...laboratory,
    ...Object.fromEntries(made.map((one) => [`${FINISHED_LOTS}/${one.factory}`, one])),
    [`${FINISHED_LOTS}/0`]: { ...made[1], materialSource: 'khac', totalWeight: 9 },
    [`${FINISHED_LOTS}/run`]: { ...run, product: 'SVRL' }, // the laboratory found it to be another grade
    [`${SHIPPING_ORDERS}/a`]: order('CT-1', { selectedLots: [key(1)] }),
    [`${SHIPPING_ORDERS}/b`]: order('CT-2', { selectedLots: [key(2)] }),
  })
  await Promise.all([orders.load(), loadSamples(), loadSampleQtyRules()])
  const goods = { productType: 'SVR', grade: 'SVR 3L', factory: '' } as const
  // The second argument is the order being edited: its own lot must be marked as its own and not
  // as taken.
  const found = await shippableLots(goods, orders.byId('b'))
  // The stored kilograms come out as tons: 4799.52 gives 4.8 and 3333 gives 3.333. The run holds
  // lots 20 to 23, four of them, so one weighs 20160 / 4 = 5040 kg or 5.04 tons. The order's own
  // lot comes first.
  expect(found.map(({ id, weight, own, taken }) => [id, weight, own, taken])).toEqual([
    [key(2), 4.8, true, undefined],
    [key(1), 3.333, false, 'CT-1'],
    [key(3), 5.04, false, undefined],
  ])
  // The map goes from the id of a finished lot to the kilograms in containers, so 1333 of A3 shows
  // as 1.333 tons at laboratory lot 1.
  const inContainers = await shippableLots(goods, undefined, new Map([['A3', 1333]]))
  expect(inContainers.map(({ id, loaded }) => [id, loaded])[0]).toEqual([key(1), 1.333])
  // The filter by factory keeps the lots stored under A1 and leaves out that of A3.
  expect((await shippableLots({ ...goods, factory: 'NMVALT' })).map(({ id }) => id)).toEqual([key(2), key(3)])

  // Writes the same container document on each call, so a second call replaces the load and does
  // not add to it.
  const pack = (lotId: string, weight: number) =>
    documents.set(`${CONTAINERS}/c`, { containerCode: 'C', diId: 'd', lotEntries: [{ lotId, weight }] })
  // The code is in small letters here and in capitals in the order; the two must still be matched.
  documents.set(`${INSTRUCTIONS}/d`, { diCode: 'ct-2', buyerName: 'Lốp Bình Tân' })
  pack('A1', 4799.52)
  const ofContainer = await deliveryOf('CT-2', '')
  // What is loaded comes as pairs of the finished lot's id and its weight, still in kilograms.
  expect([ofContainer.buyerName, ...ofContainer.loaded]).toEqual(['Lốp Bình Tân', ['A1', 4799.52]])
  // A1 is laboratory lot 2, which order CT-2 has chosen, at the same weight, so there is nothing
  // to ask.
  expect(await packedOtherwise(orders.byId('b')!)).toEqual([])
  // Now the container holds the lot of A3 instead. Both lots have the factory number 12, so the
  // message needs the laboratory number to tell them apart.
  pack('A3', 3333)
  expect(await packedOtherwise(orders.byId('b')!)).toEqual([
    'Container của chỉ thị này nay có 3,333 tấn lô 1 (lô NM 12), không có lô 2 (lô NM 12).',
  ])
})

test('a certificate of latex is asked about where the slips of its delivery took other tanks, or more', async () => {
  const sample = { batchPKN: 'LTX1', batchNM: '9.1', lyTamLoId: 'B09', sampleDate: '2026-11-01', createdAt: new Date() }
  // The slip takes 5000 kg from the tank of the sample and 2000 kg from a tank that the order does
  // not name.
  const slip = (chiThi: string, ngay: string) => ({
    chiThi,
    ngay,
    rows: [
      { id: 'a', loId: 'B09', code: '9.1', kg: 5000 },
      { id: 'b', loId: 'B05', code: '5.1', kg: 2000 },
    ],
  })
  // The slip of 2025 carries the same instruction number but belongs to an earlier delivery;
  // counted in, it would make 10 tons of the 5 expected below. The order says 0.5 tons.
  await withBackend({
    [`${LATEX_SAMPLES}/LTX1`]: sample,
    [`${EXPORT_SLIPS}/s`]: slip('ctl-1', '2026-11-03'),
    [`${EXPORT_SLIPS}/former`]: slip('CTL-1', '2025-11-03'),
    [`${SHIPPING_ORDERS}/l`]: order('CTL-1', { productType: 'Latex', selectedLots: ['LTX1'], quantity: 0.5 }),
  })
  await Promise.all([orders.load(), latexSampleList.load()])
  // Two separate questions: the foreign tank with its 2 tons, and the 5 tons from the chosen tank
  // against the 0.5 that was written.
  expect(await packedOtherwise(orders.byId('l')!)).toEqual([
    'Phiếu xuất của chỉ thị này lấy 2 tấn ở lô 5.1, không có trong các lô đã chọn ở đây.',
    'Phiếu xuất của chỉ thị này đã lấy 5 tấn, ở đây ghi 0,5 tấn.',
  ])
})

test('a certificate keeps what it was issued with; a lot that has failed since the order gets none', async () => {
  const sample = { batchNM: '12', factory: 'A1', grade: 'SVR 3L', sampleDate: '2026-10-02', prepDate: '2026-10-03' }
  // The place of a result gives its lot: `sheet(0.01, 0.5, 0.01)` makes lot 2 fail, and
  // `sheet(0.02)` leaves just lot 1 on the sheet.
  const sheet = (...results: number[]) => ({
    indicator: 'CB',
    testDate: '2026-10-03',
    rows: results.map((result, at) => ({ lot: String(at + 1), sampleNo: 1, grade: 'SVR 3L', result })),
  })
  // Lot 1 is good, lot 2 fails with 0.5, and lot 3 is good so far but lacks its TRO test. The
  // practice sheet gives lot 2 a fine 0.01 marked `generated`, which must not rescue it.
  const backend = await withBackend({
    [`${SAMPLES}/a`]: { ...sample, batchPKN: '1', chkCB: true, qtyCB: 1, lotWeightTon: 4.8 },
    [`${SAMPLES}/b`]: { ...sample, batchPKN: '2', chkCB: true, qtyCB: 1 },
    [`${SAMPLES}/c`]: { ...sample, batchPKN: '3', chkCB: true, qtyCB: 1, chkTRO: true, qtyTRO: 1 },
    [`${TESTS_SVR}/s`]: sheet(0.01, 0.5, 0.01),
    [`${TESTS_SVR}/practice`]: {
      indicator: 'CB',
      testDate: '2026-10-02',
      rows: [{ lot: '2', sampleNo: 1, result: 0.01, generated: true }],
    },
    [`${SHIPPING_ORDERS}/good`]: order('CT-1', { lotNamePallet: 'Lô 683' }),
    [`${SHIPPING_ORDERS}/other`]: order('CT-3', { selectedLots: ['2026/2'] }),
  })
  const { documents } = backend
  await orders.load()
  // One order with one thing changed at a time, beside the part of the refusal it must bring.
  // 'svr3L' is read as the same grade and so gets as far as the failed result, while a space after
  // the number of the lot makes it an unknown one.
  for (const [change, why] of [
    [{ selectedLots: ['2026/1', '2026/2'] }, 'lô 2 không đạt SVR 3L'],
    [{ grade: 'svr3L' }, 'lô 2 không đạt'],
    [{ selectedLots: ['2026/3'] }, 'lô 3 còn thiếu TRO 0/1'],
    [{ grade: 'SVR 10' }, '2 nay là SVR 3L'],
    [{ selectedLots: ['2026/2 '] }, 'không có trong sổ mẫu'],
    [{ quantity: 0 }, 'chưa ghi số lượng'],
  ] as const) {
    // Replaces the whole order, so nothing of the case before is carried along.
    documents.set(`${SHIPPING_ORDERS}/other`, order('CT-3', { selectedLots: ['2026/2'], ...change } as object))
    await expect(issueCertificate('other', typed), why).rejects.toThrow(why)
  }
  // A second sample of lot 1, though its plan asks for one. Its 0.5 counts all the same and stops
  // the certificate until the sheet is deleted.
  const surplus = { indicator: 'CB', testDate: '2026-10-04', rows: [{ lot: '1', sampleNo: 2, result: 0.5 }] }
  documents.set(`${TESTS_SVR}/surplus`, surplus) // the paper would name it
  await expect(issueCertificate('good', typed)).rejects.toThrow('lô 1 không đạt')
  documents.delete(`${TESTS_SVR}/surplus`)
  await issueCertificate('good', typed)

  // Reads the stored order afresh on each call and lists where it and its certificate no longer
  // agree.
  const good = () => offCertificate(documents.get<ShippingOrder>(`${SHIPPING_ORDERS}/good`)!)
  documents.update(`${SHIPPING_ORDERS}/good`, { quantity: 9.6 })
  expect(good()).toEqual(['Chứng chỉ ghi 4,8 tấn'])
  // With the weight back at 4.8 that remark is gone. Swapping the lot gives two remarks, one for
  // the lot missing on the paper and one for the lot still on it.
  documents.update(`${SHIPPING_ORDERS}/good`, { quantity: 4.8, selectedLots: ['2026/2'] })
  expect(good()).toEqual(['Chứng chỉ không có lô 2', 'Chứng chỉ còn ghi lô 1'])
  const printed = () => documents.list<SvrCertificate>(CERTIFICATES_SVR)[0]!.data.printed!
  // The paper was issued for lot 1 and keeps it, although the order now names lot 2. The column
  // head holds the laboratory number above the factory number.
  expect(printed()).toMatchObject({ orderNo: 'CT-1', certNo: '7', names: '1', columns: ['1\n12'] })
  // Stores a new result for lot 1, waits for the backend and answers the remarks after the first
  // two, which are those about the swapped lots.
  const measured = async (result: number) => {
    documents.set(`${TESTS_SVR}/s`, sheet(result))
    await backend.settled()
    return good().slice(2)
  }
  expect(await measured(0.5)).toEqual(['Sau khi cấp chứng chỉ, lô 1 không đạt'])
  // Goods delivered without a certificate have no paper to compare with, so the remark speaks of
  // the lot alone.
  documents.set(`${SHIPPING_ORDERS}/bare`, order('CT-13', { shippingType: 'noCert', status: 'delivered' }))
  await backend.settled()
  expect(offCertificate(documents.get<ShippingOrder>(`${SHIPPING_ORDERS}/bare`)!)).toEqual(['Lô 1 không đạt'])
  await expect(moveOrderOn('good', 'signed')).rejects.toThrow('lô 1 không đạt: lập chỉ thị mới')
  // 0.02 is still good but differs from the 0.01 on the paper, so the remark changes from failed
  // to changed.
  expect(await measured(0.02)).toEqual(['Sau khi cấp chứng chỉ, kết quả lô 1 đã đổi'])
  // Path and data are kept, so that the same certificate can be put back further down.
  const [binned] = documents.list(CERTIFICATES_SVR)
  documents.delete(binned!.path)
  // With the line gone from the book this remark replaces all others, as there is nothing left to
  // compare.
  expect(good()).toEqual(['Chứng chỉ không còn trong sổ'])
  // Lot 1 fails while its certificate is away. The signing after its return must still be refused
  // for that.
  await measured(0.5)
  documents.set(binned!.path, binned!.data)
  await backend.settled()
  await expect(moveOrderOn('good', 'signed'), 'back from the bin').rejects.toThrow('lô 1 không đạt')
  expect(await measured(0.02)).toEqual(['Sau khi cấp chứng chỉ, kết quả lô 1 đã đổi'])
  // A result that changed but is still good does not stop the signature.
  await moveOrderOn('good', 'signed')
  // A new order number reaches the order alone. The paper keeps CT-1 and the value 0.010 it was
  // issued with, although 0.02 is stored by now.
  documents.update(`${SHIPPING_ORDERS}/good`, { orderNo: 'CT-9' })
  expect([printed().orderNo, printed().rows[0]!.values]).toEqual(['CT-1', ['0.010']])
  const refused = expect.objectContaining({ code: 'permission-denied' })
  // Even a direct write cannot alter what was printed.
  await expect(updateDoc(doc(db, binned!.path), { 'printed.certNo': '8' })).rejects.toEqual(refused)
})

test('latex gets its certificate by the limits of its grade; the paper names its tank', async () => {
  const latex: Partial<ShippingOrder> = {
    productType: 'Latex',
    grade: 'Zudor AD',
    selectedLots: ['LTX1'],
    quantity: 20,
  }
  // One result for each indicator, stored as a sheet of its own, so that a single one can be
  // spoiled or removed below.
  const results = { TSC: 62, DRC: 60.4, KOH: 0.5, MST: 900, NH3_PH: 0.7 }
  const sheet = (indicator: string, result: number) => ({
    indicator,
    testDate: '2026-10-03',
    rows: [{ lot: 'LTX1', sampleNo: 1, result }],
  })
  // The sample points to tank B06, which took in 25,930 kg. That gives the 25.93 tons against
  // which the quantity is checked.
  const { documents } = await withBackend({
    [`${SHIPPING_ORDERS}/tank`]: order('CT-10', latex),
    [`${LATEX_SAMPLES}/LTX1`]: { batchPKN: 'LTX1', grade: latex.grade, prepDate: '2026-10-03', lyTamLoId: 'B06' },
    [`${STORAGE_LOTS}/B06`]: { code: '6.1', nam: 2026, nhap: { '2026-10-01': { kg: 25_930 } }, xuLy: {}, xuat: {} },
    ...Object.fromEntries(Object.entries(results).map(([key, one]) => [`${TESTS_LATEX}/${key}`, sheet(key, one)])),
  })
  await orders.load()
  // 200 tons stand against 25.93 in the tank, so the refusal suspects a digit too many; 20 tons
  // fit.
  documents.update(`${SHIPPING_ORDERS}/tank`, { quantity: 200 })
  await expect(issueCertificate('tank', typed)).rejects.toThrow('các lô chỉ có 25,93 tấn: thừa một chữ số?')
  documents.update(`${SHIPPING_ORDERS}/tank`, { quantity: 20 })
  // An MST of 300 fails the grade and a missing one is named as missing: two different refusals.
  // At 900 the certificate is issued.
  documents.set(`${TESTS_LATEX}/MST`, sheet('MST', 300))
  await expect(issueCertificate('tank', typed)).rejects.toThrow('LTX1 không đạt Zudor AD')
  documents.delete(`${TESTS_LATEX}/MST`)
  await expect(issueCertificate('tank', typed)).rejects.toThrow('LTX1 còn thiếu MST')
  documents.set(`${TESTS_LATEX}/MST`, sheet('MST', 900))
  await issueCertificate('tank', { ...typed, lotNM: 'AD160' }) // another lot, which may have failed
  // The paper names the code of the sample's tank, 6.1, and not the typed AD160; the latex
  // register shows this printed value first.
  expect(documents.list<LatexCertificate>(CERTIFICATES_LATEX)[0]!.data.printed!.factoryLots).toBe('6.1')
})
