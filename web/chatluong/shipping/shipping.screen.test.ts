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
import { restoreFromTrash, softDelete } from '#chatluong/trash/trash'
import { TRASH_COLLECTION } from '#records/lab-trash'
import { APPROVAL_SETTINGS } from '#records/quality-reports'
import { addDays, today } from '#utils/dates'
import { db, deleteField, doc, setDoc, updateDoc, writeBatch } from '#utils/db'
import { modules } from '#utils/modules'
import { Permissions } from '#utils/account/permissions'
import { ALL } from '#utils/account/rights'
import { offCertificate } from '#chatluong/shipping/core/order-status'
import { deliveryOf, packedOtherwise, shippableLots } from './shipping-lots'
import { issue, moveOn, orders, removeOrder } from './shipping-store'

const before = modules.currentUser
afterAll(() => void (modules.currentUser = before))
function actAs(role: string) {
  modules.currentUser = { id: 'tester', role } as typeof modules.currentUser
  Permissions.take(role === 'admin' ? [ALL] : ['staff', 'laboratory.work'])
}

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
const typed = { certNo: '7', certDate: '2026-11-05', certRecipient: 'Hòa', contractRef: '', lotNM: '' }

test('an order gets one certificate, whoever else issues it; both go into the trash together', async () => {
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
  await expect(issue('a', typed)).rejects.toThrow('chỉ thị ghi 48 tấn, các lô nặng 4,8 tấn')
  documents.update(`${SHIPPING_ORDERS}/a`, { quantity: 9.6, selectedLots: ['2026/1', '1'] })
  await expect(issue('a', typed)).rejects.toThrow('lô 1 có hai lần')
  documents.update(`${SHIPPING_ORDERS}/a`, { quantity: 4.8, selectedLots: ['2026/1'] })
  const issued = { status: 'certified', certNo: '007/SVR-2026', certDate: '2026-10-30' } as const
  documents.set(`${SHIPPING_ORDERS}/b`, order('CT-0', issued))
  await expect(issue('a', { ...typed, certNo: '007/svr-2026' })).rejects.toThrow(
    'CTGH CT-0. Số còn trống: 008/svr-2026',
  )
  await expect(issue('a', { ...typed, certNo: '7/SVR-2026' })).rejects.toThrow('Số còn trống: 8/SVR-2026')
  // A number that names last year is still one of last year's.
  documents.update(`${SHIPPING_ORDERS}/b`, { certNo: '007/SVR-2025', certDate: '2025-12-30' })
  await expect(issue('a', { ...typed, certNo: '007/SVR-2025' })).rejects.toThrow('Số còn trống: 008/SVR-2025')
  documents.delete(`${SHIPPING_ORDERS}/b`)
  const shown = { ...orders.byId('a')!, quantity: 4.8 }
  await expect(issue('a', typed, { ...shown, selectedLots: ['2026/9'] })).rejects.toThrow('vừa sửa các lô')
  await issue('a', typed, shown)
  await expect(issue('a', { ...typed, certNo: '8' })).rejects.toThrow('đã đổi trạng thái')
  expect(documents.get(`${SHIPPING_ORDERS}/a`)).toMatchObject({ status: 'certified', certNo: '7' })
  expect(documents.list(CERTIFICATES_SVR).map(({ data }) => data)).toMatchObject([
    { soTT: 'CT-1', svrType: 'SVR 3L', quantity: 4.8, shippingOrderId: 'a', lotNamePallet: '' },
  ])
  // The certificate came after this page had read the order.
  const asRead = { ...orders.byId('a')!, status: 'pending' as const }
  actAs('user')
  await expect(removeOrder(asRead)).rejects.toThrow('đã đổi trạng thái')
  expect(documents.list(CERTIFICATES_SVR)).toHaveLength(1)
  actAs('admin')
  expect(await removeOrder(asRead)).toBe(1)
  expect([documents.list(CERTIFICATES_SVR), documents.list(SHIPPING_ORDERS)]).toEqual([[], []])
})

test('a certificate of which a lot has failed is replaced by the next one of its delivery', async () => {
  const sampled = { grade: 'SVR 3L', sampleDate: '2026-10-02', prepDate: '2026-10-03', lotWeightTon: 4.8 }
  const sheet = (ofSecond: number) => ({
    indicator: 'CB',
    testDate: '2026-10-03',
    rows: [0.01, ofSecond].map((result, at) => ({ lot: String(at + 1), sampleNo: 1, result })),
  })
  const backend = await withBackend({
    [`${SAMPLES}/a`]: { ...sampled, batchPKN: '1' },
    [`${SAMPLES}/b`]: { ...sampled, batchPKN: '2' },
    [`${TESTS_SVR}/s`]: sheet(0.01),
    [`${SHIPPING_ORDERS}/old`]: order('CT-1', {
      selectedLots: ['2026/1', '2026/2'],
      lotTons: [4.8, 4.8],
      quantity: 9.6,
    }),
    [`${SHIPPING_ORDERS}/new`]: order('ct-1', { lotTons: [4.8] }),
    [`${SHIPPING_ORDERS}/other`]: order('CT-2', { lotTons: [4.8] }),
  })
  const measured = async (result: number) => {
    backend.documents.set(`${TESTS_SVR}/s`, sheet(result))
    await backend.settled()
  }
  await orders.load()
  await issue('old', typed)
  await expect(issue('new', { ...typed, certNo: '8' })).rejects.toThrow('lô 1 đã có chứng chỉ theo CTGH CT-1')
  await measured(0.5)
  await expect(issue('other', { ...typed, certNo: '8' })).rejects.toThrow('lô 1 đã có chứng chỉ theo CTGH CT-1')
  await issue('new', { ...typed, certNo: '8' })
  await measured(0.01) // it passes after all
  await expect(moveOn('old', 'signed')).rejects.toThrow('chứng chỉ khác thay thế: 8')
  await moveOn('new', 'signed')
})

test('a certificate for part of a lot does not come back beside the one that took its place', async () => {
  const sampled = { grade: 'SVR 3L', sampleDate: '2026-10-02', prepDate: '2026-10-03', lotWeightTon: 4.8 }
  const half = { lotTons: [2.4], quantity: 2.4 }
  const { documents } = await withBackend({
    [`${SAMPLES}/a`]: { ...sampled, batchPKN: '1' },
    [`${TESTS_SVR}/s`]: { indicator: 'CB', testDate: '2026-10-03', rows: [{ lot: '1', sampleNo: 1, result: 0.01 }] },
    [`${SHIPPING_ORDERS}/old`]: order('CT-1', half),
    [`${SHIPPING_ORDERS}/new`]: order('ct-1', half),
    [`${SHIPPING_ORDERS}/other`]: order('CT-2', half),
  })
  await orders.load()
  await issue('old', typed)
  const [line] = documents.list(CERTIFICATES_SVR)
  await softDelete(CERTIFICATES_SVR, line!.id)
  await issue('new', { ...typed, certNo: '8' })
  const [entry] = documents.list(TRASH_COLLECTION)
  await expect(restoreFromTrash(entry!.id)).rejects.toThrow('chứng chỉ khác thay thế: 8')
  await expect(moveOn('old', 'signed')).rejects.toThrow('chứng chỉ khác thay thế: 8')
  await issue('other', { ...typed, certNo: '9' })
})

test('deliveries that share a lot get their parts of it certified, and no more than there is', async () => {
  const sampled = { grade: 'SVR 3L', sampleDate: '2026-10-02', prepDate: '2026-10-03', lotWeightTon: 4.8 }
  const { documents } = await withBackend({
    [`${SAMPLES}/a`]: { ...sampled, batchPKN: '1' },
    [`${SAMPLES}/b`]: { ...sampled, batchPKN: '2' },
    [`${SAMPLES}/c`]: { ...sampled, batchPKN: '3' },
    [`${SAMPLES}/d`]: { ...sampled, batchPKN: '4', lotWeightTon: 0 },
    [`${TESTS_SVR}/s`]: {
      indicator: 'CB',
      testDate: '2026-10-03',
      rows: ['1', '2', '3', '4'].map((lot) => ({ lot, sampleNo: 1, result: 0.01 })),
    },
    [`${SHIPPING_ORDERS}/a`]: order('CT-1', { selectedLots: ['2026/1', '2026/2'], lotTons: [4.8, 1.3], quantity: 6.1 }),
    [`${SHIPPING_ORDERS}/b`]: order('CT-2', { selectedLots: ['2026/2'], lotTons: [4.8] }),
    [`${SHIPPING_ORDERS}/c`]: order('CT-3', { selectedLots: ['2026/2'], lotTons: [0.5], quantity: 0.5 }),
    [`${SHIPPING_ORDERS}/d`]: order('CT-4', { lotTons: [9.6], quantity: 9.6 }),
    // From before orders said so, with a lot that nobody has weighed.
    [`${SHIPPING_ORDERS}/e`]: order('CT-5', { selectedLots: ['2026/3', '2026/4'], quantity: 8 }),
  })
  await orders.load()
  await expect(issue('d', typed)).rejects.toThrow('lô 1 không có 9,6 tấn')
  await issue('a', typed)
  await expect(issue('b', { ...typed, certNo: '8' })).rejects.toThrow(
    'lô 2 đã có chứng chỉ theo CTGH CT-1, chỉ còn 3,5 tấn',
  )
  documents.update(`${SHIPPING_ORDERS}/b`, { lotTons: [3.5], quantity: 3.5 })
  await issue('b', { ...typed, certNo: '8' })
  await expect(issue('c', { ...typed, certNo: '9' })).rejects.toThrow('chỉ còn 0 tấn')
  await issue('e', { ...typed, certNo: '10' })
  documents.update(`${SHIPPING_ORDERS}/c`, { selectedLots: ['2026/3'] })
  await expect(issue('c', { ...typed, certNo: '11' })).rejects.toThrow('theo CTGH CT-5, chỉ còn 0 tấn')
})

test('past the page an order goes its way step by step, and a line of the book comes back from the trash alone', async () => {
  const lab = {
    'appPermissions/chatluong_department_access': { allowAll: false, departments: ['lab'] },
    [APPROVAL_SETTINGS]: { tkklUids: ['lan'] },
  }
  const issued = { status: 'certified', certNo: '7', certDate: '2026-11-05', certRecipient: 'Hòa' }
  const line = {
    shippingOrderId: 'done',
    certDate: issued.certDate,
    customer: 'Lốp Bình Tân',
    quantity: 4.8,
    selectedLots: ['2026/1'],
  }
  const older = { ...line, shippingOrderId: 'new', certDate: '2026-11-04' }
  const { documents } = await withBackend(
    {
      ...lab,
      [`${LAB_ASSIGNMENTS}/a`]: { userId: 'lan' },
      [`${SAMPLES}/a`]: { batchPKN: '1', sampleDate: '2026-10-02', lotWeightTon: 4.8 },
      [`${SHIPPING_ORDERS}/new`]: order('CT-1'),
      [`${SHIPPING_ORDERS}/done`]: order('CT-2', issued as Partial<ShippingOrder>),
      [`${TRASH_COLLECTION}/t`]: { originalCollection: CERTIFICATES_SVR, originalId: 'line', originalData: line },
      [`${TRASH_COLLECTION}/u`]: { originalCollection: CERTIFICATES_SVR, originalId: 'older', originalData: older },
    },
    { as: { uid: 'lan', role: 'user', department: 'lab' } },
  )
  const refused = expect.objectContaining({ code: 'permission-denied' })
  const at = (id: string) => doc(db, SHIPPING_ORDERS, id)
  await expect(updateDoc(at('new'), { status: 'delivered' })).rejects.toEqual(refused)
  await expect(updateDoc(at('done'), { certNo: '8' })).rejects.toEqual(refused)
  await expect(updateDoc(at('new'), { selectedLots: deleteField() })).rejects.toEqual(refused)
  await expect(updateDoc(at('done'), { status: 'pending' })).rejects.toEqual(refused)
  await expect(setDoc(at('made-up'), order('CT-3', issued as Partial<ShippingOrder>))).rejects.toEqual(refused)
  await expect(setDoc(doc(db, CERTIFICATES_SVR, 'line'), { ...line, quantity: 48 })).rejects.toEqual(refused)
  const batch = writeBatch(db) // its lots would not be judged
  batch.update(at('new'), issued)
  batch.set(doc(db, CERTIFICATES_SVR, 'older'), older)
  await expect(batch.commit()).rejects.toEqual(refused)
  await updateDoc(at('done'), { note: 'giao sớm', status: 'signed' })
  const other = { selectedLots: ['2026/1'], quantity: 4.8, shippingOrderId: 'new' }
  documents.set(`${CERTIFICATES_SVR}/other`, other) // its lot was certified once more meanwhile
  await expect(restoreFromTrash('t')).rejects.toThrow('lô 1 đã có chứng chỉ theo CTGH CT-1')
  documents.delete(`${CERTIFICATES_SVR}/other`)
  await restoreFromTrash('t')
  expect(documents.get(`${CERTIFICATES_SVR}/line`)).toMatchObject(line)
})

test('lots are offered with the weight of their own factory, and say which order has them', async () => {
  const day = addDays(today(), -9)
  const lot = (factory: string, totalWeight: number) => ({
    factory,
    product: 'SVR3L',
    batchNM: '12',
    productionDate: day,
    totalWeight,
  })
  const made = [lot('A3', 3333), { ...lot('A1', 4799.52), materialSource: 'congty' }]
  /** Bought in as one record, sampled lot by lot. */
  const run = { ...lot('A1', 20_160), batchNM: '20', toBatchNM: '23', isRange: true, materialSuffix: 'TM' }
  const key = (number: number) => `${day.slice(0, 4)}/${number}`
  const laboratory = laboratoryOf([...made, { ...run, batchNM: '22' }], today())
  Object.assign(laboratory[`${SAMPLES}/mau-${day.slice(0, 4)}-3`]!, { testedAs: ['SVR L'] })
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
  const found = await shippableLots(goods, orders.byId('b'))
  expect(found.map(({ id, weight, own, taken }) => [id, weight, own, taken])).toEqual([
    [key(2), 4.8, true, undefined],
    [key(1), 3.333, false, 'CT-1'],
    [key(3), 5.04, false, undefined],
  ])
  const inContainers = await shippableLots(goods, undefined, new Map([['A3', 1333]]))
  expect(inContainers.map(({ id, loaded }) => [id, loaded])[0]).toEqual([key(1), 1.333])
  expect((await shippableLots({ ...goods, factory: 'NMVALT' })).map(({ id }) => id)).toEqual([key(2), key(3)])

  const pack = (lotId: string, weight: number) =>
    documents.set(`${CONTAINERS}/c`, { containerCode: 'C', diId: 'd', lotEntries: [{ lotId, weight }] })
  documents.set(`${INSTRUCTIONS}/d`, { diCode: 'ct-2', buyerName: 'Lốp Bình Tân' })
  pack('A1', 4799.52)
  const ofContainer = await deliveryOf('CT-2', '')
  expect([ofContainer.buyerName, ...ofContainer.loaded]).toEqual(['Lốp Bình Tân', ['A1', 4799.52]])
  expect(await packedOtherwise(orders.byId('b')!)).toEqual([])
  pack('A3', 3333)
  expect(await packedOtherwise(orders.byId('b')!)).toEqual([
    'Container của chỉ thị này nay có 3,333 tấn lô 1 (lô NM 12), không có lô 2 (lô NM 12).',
  ])
})

test('a certificate of latex is asked about where the slips of its delivery took other tanks, or more', async () => {
  const sample = { batchPKN: 'LTX1', batchNM: '9.1', lyTamLoId: 'B09', sampleDate: '2026-11-01', createdAt: new Date() }
  const slip = (chiThi: string, ngay: string) => ({
    chiThi,
    ngay,
    rows: [
      { id: 'a', loId: 'B09', code: '9.1', kg: 5000 },
      { id: 'b', loId: 'B05', code: '5.1', kg: 2000 },
    ],
  })
  await withBackend({
    [`${LATEX_SAMPLES}/LTX1`]: sample,
    [`${EXPORT_SLIPS}/s`]: slip('ctl-1', '2026-11-03'),
    [`${EXPORT_SLIPS}/former`]: slip('CTL-1', '2025-11-03'),
    [`${SHIPPING_ORDERS}/l`]: order('CTL-1', { productType: 'Latex', selectedLots: ['LTX1'], quantity: 0.5 }),
  })
  await Promise.all([orders.load(), latexSampleList.load()])
  expect(await packedOtherwise(orders.byId('l')!)).toEqual([
    'Phiếu xuất của chỉ thị này lấy 2 tấn ở lô 5.1, không có trong các lô đã chọn ở đây.',
    'Phiếu xuất của chỉ thị này đã lấy 5 tấn, ở đây ghi 0,5 tấn.',
  ])
})

test('a certificate keeps what it was issued with; a lot that has failed since the order gets none', async () => {
  const sample = { batchNM: '12', factory: 'A1', grade: 'SVR 3L', sampleDate: '2026-10-02', prepDate: '2026-10-03' }
  const latex = { productType: 'Latex', grade: 'Zudor AD' } as const
  const sheet = (...results: number[]) => ({
    indicator: 'CB',
    testDate: '2026-10-03',
    rows: results.map((result, at) => ({ lot: String(at + 1), sampleNo: 1, grade: 'SVR 3L', result })),
  })
  const backend = await withBackend({
    [`${SAMPLES}/a`]: { ...sample, batchPKN: '1', chkCB: true, qtyCB: 1 },
    [`${SAMPLES}/b`]: { ...sample, batchPKN: '2', chkCB: true, qtyCB: 1 },
    [`${TESTS_SVR}/s`]: sheet(0.01, 0.5, 0.01),
    [`${TESTS_SVR}/practice`]: {
      indicator: 'CB',
      testDate: '2026-10-02',
      rows: [{ lot: '2', sampleNo: 1, result: 0.01, generated: true }],
    },
    [`${SAMPLES}/c`]: { ...sample, batchPKN: '3', chkCB: true, qtyCB: 1, chkTRO: true, qtyTRO: 1 },
    [`${SHIPPING_ORDERS}/good`]: order('CT-1', { lotNamePallet: 'Lô 683' }),
    [`${SHIPPING_ORDERS}/waits`]: order('CT-8', { selectedLots: ['2026/3'] }),
    [`${SHIPPING_ORDERS}/bad`]: order('CT-2', { selectedLots: ['2026/1', '2026/2'] }),
    [`${SHIPPING_ORDERS}/other`]: order('CT-3', { grade: 'SVR 10' }),
    [`${SHIPPING_ORDERS}/respelt`]: order('CT-4', { grade: 'svr3L', selectedLots: ['2026/2'] }),
    [`${SHIPPING_ORDERS}/unknown`]: order('CT-5', { selectedLots: ['2026/2 '] }),
    [`${SHIPPING_ORDERS}/latex`]: order('CT-6', { productType: 'Latex', selectedLots: ['2026/2'] }),
    [`${SHIPPING_ORDERS}/empty`]: order('CT-7', { selectedLots: [], lotNamePallet: '2' }),
    [`${SHIPPING_ORDERS}/ungraded`]: order('CT-11', { productType: 'Latex', grade: '', selectedLots: ['LTX1'] }),
    [`${SHIPPING_ORDERS}/tank`]: order('CT-10', { ...latex, selectedLots: ['LTX1'], quantity: 30 }),
    [`${LATEX_SAMPLES}/LTX1`]: {
      batchPKN: 'LTX1',
      grade: latex.grade,
      prepDate: '2026-10-03',
      lyTamLoId: 'B06',
      chkViscosity: true,
    },
    [`${STORAGE_LOTS}/B06`]: { code: '6.1', nam: 2026, nhap: { '2026-10-01': { kg: 25_930 } }, xuLy: {}, xuat: {} },
    ...Object.fromEntries(
      Object.entries({ TSC: 62, DRC: 60.4, KOH: 0.5, MST: 900, NH3_PH: 0.7, VFA: 0.02 }).map(([indicator, result]) => [
        `${TESTS_LATEX}/${indicator}`,
        { indicator, testDate: '2026-10-03', rows: ['LTX1', 'LTX2'].map((lot) => ({ lot, sampleNo: 1, result })) },
      ]),
    ),
  })
  const { documents, runJob } = backend
  await orders.load()
  await expect(issue('bad', typed)).rejects.toThrow('lô 2 rớt hạng SVR 3L')
  const surplus = { indicator: 'CB', testDate: '2026-10-04', rows: [{ lot: '1', sampleNo: 2, result: 0.5 }] }
  documents.set(`${TESTS_SVR}/surplus`, surplus)
  await expect(issue('good', typed)).rejects.toThrow('lô 1 có kết quả không đạt ngoài số mẫu')
  documents.delete(`${TESTS_SVR}/surplus`)
  await expect(issue('waits', typed)).rejects.toThrow('lô 3 còn thiếu TRO 0/1')
  await expect(issue('other', typed)).rejects.toThrow('1 nay là SVR 3L')
  await expect(issue('respelt', typed)).rejects.toThrow('lô 2 rớt hạng')
  await expect(issue('unknown', typed)).rejects.toThrow('không có trong sổ mẫu')
  await expect(issue('latex', typed)).rejects.toThrow('không có trong sổ mẫu')
  await expect(issue('empty', typed)).rejects.toThrow('chưa chọn lô nào')
  await expect(issue('ungraded', typed)).rejects.toThrow('chưa chọn hạng')
  const regrade = (grade: string) => {
    for (const path of [`${SHIPPING_ORDERS}/tank`, `${LATEX_SAMPLES}/LTX1`]) documents.update(path, { grade })
  }
  regrade('Latex HA') // which no standard knows
  await expect(issue('tank', typed)).rejects.toThrow('LTX1 có hạng chưa có giới hạn')
  regrade(latex.grade)
  await expect(issue('tank', typed)).rejects.toThrow('LTX1 còn chờ kết quả')
  documents.update(`${LATEX_SAMPLES}/LTX1`, { chkViscosity: false })
  await expect(issue('tank', typed)).rejects.toThrow('chỉ thị ghi 30 tấn, các lô không quá 25,93 tấn')
  for (const batchNM of ['6.9', 'Bồn 6.1', '6.1, 7.1']) {
    documents.update(`${LATEX_SAMPLES}/LTX1`, { lyTamLoId: '', batchNM })
    await expect(issue('tank', typed), batchNM).rejects.toThrow(`ghi bồn ${batchNM} không có trong sổ`)
  }
  documents.update(`${LATEX_SAMPLES}/LTX1`, { batchNM: '' })
  await expect(issue('tank', typed)).rejects.toThrow('LTX1 chưa ghi số lô NM')
  documents.update(`${LATEX_SAMPLES}/LTX1`, { lyTamLoId: 'B06', batchNM: '6.1' })
  const fill = (kg: number, day = '2026-10-01') => documents.update(`${STORAGE_LOTS}/B06`, { nhap: { [day]: { kg } } })
  fill(0)
  await expect(issue('tank', typed)).rejects.toThrow('các lô không quá 0 tấn')
  fill(25_930)
  documents.update(`${SHIPPING_ORDERS}/tank`, { quantity: 0 })
  await expect(issue('tank', typed)).rejects.toThrow('chưa ghi số lượng')
  documents.update(`${SHIPPING_ORDERS}/tank`, { quantity: 30 })
  const second = { batchPKN: 'LTX2', grade: latex.grade, prepDate: '2026-10-03', lyTamLoId: 'B06' }
  documents.set(`${LATEX_SAMPLES}/LTX2`, second)
  documents.update(`${SHIPPING_ORDERS}/tank`, { selectedLots: ['LTX1', 'LTX2'] })
  await expect(issue('tank', typed)).rejects.toThrow('các lô không quá 25,93 tấn')
  documents.update(`${SHIPPING_ORDERS}/tank`, { selectedLots: ['LTX1'] })
  await expect(issue('good', { ...typed, certDate: '2016-11-05' })).rejects.toThrow('trước ngày sản xuất')
  // The tank was sampled twice, and its latex is sold only once.
  documents.update(`${SHIPPING_ORDERS}/tank`, { quantity: 20 })
  documents.update(`${TESTS_LATEX}/MST`, { rows: [] })
  await expect(issue('tank', typed)).rejects.toThrow('LTX1 còn thiếu MST')
  documents.update(`${TESTS_LATEX}/MST`, { rows: [{ lot: 'LTX1', sampleNo: 1, result: 900 }] })
  // The laboratory wrote the second sample itself.
  documents.set(`${LATEX_SAMPLES}/LTX2`, { batchPKN: 'LTX2', batchNM: '6.1', sampleDate: '2026-10-03' })
  // An older line of the book does not say its lots.
  documents.update(`${SHIPPING_ORDERS}/respelt`, { ...latex, selectedLots: ['LTX2'] })
  documents.set(`${CERTIFICATES_LATEX}/sold`, { quantity: 10, shippingOrderId: 'respelt', productType: latex.grade })
  await runJob('printedCertificates')
  expect(documents.get(`${CERTIFICATES_LATEX}/sold`)).toMatchObject({ printed: { factoryLots: '6.1' } }) // nobody typed it
  await expect(issue('tank', typed)).rejects.toThrow('theo CTGH CT-4, chỉ còn 15,93 tấn')
  documents.update(`${CERTIFICATES_LATEX}/sold`, { quantity: 5 })
  documents.update(`${LATEX_SAMPLES}/LTX1`, { batchNM: 'AD158' })
  fill(25_930, '2026-10-04')
  await expect(issue('tank', typed)).rejects.toThrow('LTX1: bồn 6.1 nhận thêm mủ sau khi lấy mẫu này')
  fill(25_930)
  documents.update(`${STORAGE_LOTS}/B06`, { loai: 'LA' })
  await expect(issue('tank', typed)).rejects.toThrow('LTX1: bồn 6.1 chứa Latex LA')
  documents.update(`${STORAGE_LOTS}/B06`, { loai: 'HA' })
  const later = { batchPKN: 'LTX3', grade: latex.grade, prepDate: '2026-10-05', lyTamLoId: 'B06' }
  documents.set(`${LATEX_SAMPLES}/LTX3`, later)
  const low = { indicator: 'MST', testDate: '2026-10-05', rows: [{ lot: 'LTX3', sampleNo: 1, result: 300 }] }
  documents.set(`${TESTS_LATEX}/low`, low)
  await expect(issue('tank', typed)).rejects.toThrow('mẫu sau LTX3 của bồn 6.1 không đạt')
  documents.delete(`${TESTS_LATEX}/low`)
  // Known by the factory's number alone, both samples are still of the same latex.
  const untanked = { lyTamLoId: '', batchNM: 'AD158', sampleDate: '2026-10-03' }
  for (const id of ['LTX1', 'LTX2']) documents.update(`${LATEX_SAMPLES}/${id}`, untanked)
  documents.update(`${SHIPPING_ORDERS}/tank`, { quantity: 96 })
  await expect(issue('tank', typed)).rejects.toThrow('theo CTGH CT-4, chỉ còn 95 tấn')
  documents.update(`${STORAGE_LOTS}/B06`, { code: 'AD157' }) // the factory's book calls its tanks so
  await expect(issue('tank', typed)).rejects.toThrow('ghi bồn AD158 không có trong sổ')
  documents.update(`${STORAGE_LOTS}/B06`, { code: '6.1' })
  documents.update(`${LATEX_SAMPLES}/LTX1`, { lyTamLoId: 'B06' })
  documents.update(`${LATEX_SAMPLES}/LTX2`, { batchNM: '6.1' })
  documents.update(`${SHIPPING_ORDERS}/tank`, { quantity: 20 })
  await issue('tank', { ...typed, lotNM: 'AD160' }) // another lot, which may have failed
  const ofTank = documents.list<LatexCertificate>(CERTIFICATES_LATEX, { where: [['shippingOrderId', '==', 'tank']] })
  expect(ofTank[0]!.data.printed!.factoryLots).toBe('AD158')
  // No lot book has it: it was to be four packages of 36 bales.
  documents.update(`${SAMPLES}/a`, { baleWeight: 33.33, balesPerPackage: 36, packagesPerLot: 4 })
  documents.update(`${SHIPPING_ORDERS}/good`, { quantity: 90 })
  await expect(issue('good', typed)).rejects.toThrow('chỉ thị ghi 90 tấn, các lô không quá 9,6 tấn')
  // The factory has corrected its day since.
  const made = { factory: 'A1', product: 'SVR3L', batchNM: '12', productionDate: '2026-10-01', totalWeight: 4800 }
  documents.set(`${FINISHED_LOTS}/made`, made)
  await expect(issue('good', typed)).rejects.toThrow('chỉ thị ghi 90 tấn, các lô nặng 4,8 tấn')
  documents.delete(`${FINISHED_LOTS}/made`)
  // Its last bales came later, over New Year: the factory's book has it under January.
  const packed = { factory: 'A1', product: 'SVR3L', batchNM: '12', year: 2026, totalWeight: 4800 }
  documents.set(`${FINISHED_LOTS}/l`, { ...packed, productionDate: '2027-01-01' })
  await expect(issue('good', typed)).rejects.toThrow('lô NM 12 đóng gói ngày 01/01/2027, sau ngày soạn mẫu này')
  const topUps = [{ prev: { productionDate: '2026-10-02' } }]
  documents.update(`${FINISHED_LOTS}/l`, { topUps })
  documents.update(`${SAMPLES}/a`, { sampleDate: '2026-12-31' })
  await expect(issue('good', typed)).rejects.toThrow('chỉ thị ghi 90 tấn, các lô nặng 4,8 tấn')
  documents.update(`${SAMPLES}/a`, { sampleDate: '2026-10-02' })
  documents.update(`${FINISHED_LOTS}/l`, { productionDate: '2026-10-05' })
  await expect(issue('good', typed)).rejects.toThrow('chỉ thị ghi 90 tấn, các lô nặng 4,8 tấn')
  documents.delete(`${FINISHED_LOTS}/l`)
  documents.update(`${SHIPPING_ORDERS}/good`, { quantity: 4.8 })
  await issue('good', typed)
  documents.set(`${SHIPPING_ORDERS}/again`, order('CT-12'))
  documents.update(`${SAMPLES}/a`, { lotWeightTon: 4.8 })
  await expect(issue('again', { ...typed, certNo: '8' })).rejects.toThrow('lô 1 đã có chứng chỉ theo CTGH CT-1')
  documents.update(`${SHIPPING_ORDERS}/good`, { quantity: 9.6 })
  expect(offCertificate(documents.get<ShippingOrder>(`${SHIPPING_ORDERS}/good`)!)).toEqual(['Chứng chỉ ghi 4,8 tấn'])
  documents.update(`${SHIPPING_ORDERS}/good`, { quantity: 4.8, selectedLots: ['2026/2'] })
  expect(offCertificate(documents.get<ShippingOrder>(`${SHIPPING_ORDERS}/good`)!)).toEqual([
    'Chứng chỉ không có lô 2',
    'Chứng chỉ còn ghi lô 1',
  ])
  documents.delete(ofTank[0]!.path)
  expect(offCertificate(documents.get<ShippingOrder>(`${SHIPPING_ORDERS}/tank`)!)).toEqual([
    'Chứng chỉ không còn trong sổ',
  ])
  const printed = () => documents.list<SvrCertificate>(CERTIFICATES_SVR)[0]!.data.printed!
  expect(printed()).toMatchObject({ orderNo: 'CT-1', certNo: '7', names: '1', columns: ['1\n12'] })
  expect(printed().rows[0]!.values).toEqual(['0.010'])
  const measured = async (result: number) => {
    documents.set(`${TESTS_SVR}/s`, sheet(result))
    await backend.settled()
    return offCertificate(documents.get<ShippingOrder>(`${SHIPPING_ORDERS}/good`)!).slice(2)
  }
  expect(await measured(0.5)).toEqual(['Sau khi cấp chứng chỉ, lô 1 không đạt'])
  documents.set(`${SHIPPING_ORDERS}/bare`, order('CT-13', { shippingType: 'noCert', status: 'delivered' }))
  await backend.settled()
  expect(offCertificate(documents.get<ShippingOrder>(`${SHIPPING_ORDERS}/bare`)!)).toEqual(['Lô 1 không đạt'])
  await expect(moveOn('good', 'signed')).rejects.toThrow('lô 1 không đạt: lập chỉ thị mới')
  expect(await measured(0.02)).toEqual(['Sau khi cấp chứng chỉ, kết quả lô 1 đã đổi'])
  const [binned] = documents.list(CERTIFICATES_SVR)
  documents.delete(binned!.path)
  await measured(0.5)
  documents.set(binned!.path, binned!.data)
  await backend.settled()
  await expect(moveOn('good', 'signed'), 'back from the bin').rejects.toThrow('lô 1 không đạt')
  expect(await measured(0.02)).toEqual(['Sau khi cấp chứng chỉ, kết quả lô 1 đã đổi'])
  await moveOn('good', 'signed')
  documents.update(`${SHIPPING_ORDERS}/good`, { orderNo: 'CT-9' })
  expect([printed().orderNo, printed().rows[0]!.values]).toEqual(['CT-1', ['0.010']])
  const [line] = documents.list(CERTIFICATES_SVR)
  const refused = expect.objectContaining({ code: 'permission-denied' })
  await expect(updateDoc(doc(db, line!.path), { 'printed.certNo': '8' })).rejects.toEqual(refused)
})
