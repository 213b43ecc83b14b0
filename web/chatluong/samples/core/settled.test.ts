import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { settledNow } from '#utils/documents/settled-now'
import { APPROVAL_SETTINGS } from '#records/quality-reports'
import { deleteDoc, doc, db, setDoc, updateDoc } from '#utils/db'
import type { ShippingOrder } from '#records/quality-shipping'
import { isCertifiedIn, sampleSettled } from './settled'

test('a lot that a certificate, an order, a published or a waiting report names keeps its number', async () => {
  const sample = (batchPKN: string) => ({ batchPKN, sampleDate: '2026-03-07', prepDate: '2026-03-07' })
  const numbers = ['1', '2', '3', '4', '5']
  const lotsSnapshot = [{ pkn: '4' }, { pkn: '5', withdrawn: true }]
  await withBackend({
    ...Object.fromEntries(numbers.map((number) => [`qualitySamples/${number}`, sample(number)])),
    'qualityPublishedLots/2026': { lots: { 1: {} } },
    'qualityCertRegisterSVR/c': { soTT: 'CTT-1', selectedLots: ['2'], certDate: '2026-04-01' }, // as older ones do
    'qualityCertRegisterSVR/older': { soTT: 'CTT-0', selectedLots: ['5'], certDate: '2025-04-01' },
    'qualityLatexSamples/a': { batchPKN: 'LTX260307-001', batchNM: '6.1', sampleDate: '2026-03-07' },
    'qualityCertRegisterLatex/c': { certNo: '8', selectedLots: ['LTX260307-001'] },
    'qualityShippingOrders/o': { orderNo: 'CTT-2', selectedLots: ['2026/3', '2025/5'] },
    'qualityReports/r': { status: 'PENDING_APPROVAL', sampleDate: '2026-03-07', lotsSnapshot },
  })
  const by = await Promise.all(numbers.map(async (number) => (await settledNow(sampleSettled, sample(number)))?.by))
  expect(by).toEqual([
    'kết quả đã công bố',
    'giấy chứng nhận của lệnh CTT-1',
    'lệnh giao hàng CTT-2',
    'báo cáo đang chờ duyệt',
    undefined,
  ])
  const place = (number: string) => doc(db, `qualitySamples/${number}`)
  for (const number of numbers.slice(0, 4)) {
    await expect(updateDoc(place(number), { batchPKN: '9' })).rejects.toThrow('Phải giữ nguyên')
    await expect(deleteDoc(place(number))).rejects.toThrow('Phải giữ nguyên')
  }
  await expect(updateDoc(place('4'), { sampleDate: '2026-03-08' })).rejects.toThrow('trả lại báo cáo, sửa rồi')
  await updateDoc(place('5'), { batchPKN: '9' })
  await expect(updateDoc(place('1'), { materialSuffix: 'HT' }), 'a partner’s now').rejects.toThrow('đã công bố')
  // As another tank's, the latex of this one could be certified again.
  const latex = doc(db, 'qualityLatexSamples/a')
  await expect(updateDoc(latex, { batchNM: '7.1' })).rejects.toThrow('giấy chứng nhận 8')
  await updateDoc(latex, { grade: 'Zudor AD', storage: 'Kệ 1' })
})

test('past the page nobody asks less of a lot than its grade does', async () => {
  const refused = expect.objectContaining({ code: 'permission-denied' })
  const all = { chkCB: true, chkTRO: true, chkBH: true, chkNITO: true, chkPRI: true, chkMAU: true, chkML: false }
  const sample = { batchPKN: '7', grade: 'SVR 3L', sampleDate: '2026-03-06', prepDate: '2026-03-07', ...all, qtyTRO: 6 }
  const lab = { 'appPermissions/chatluong_department_access': { allowAll: false, departments: ['lab'] } }
  const documents = {
    ...lab,
    'qualitySamples/a': sample,
    'qualityLatexSamples/a': { batchPKN: 'LTX260307-001' },
    'qualityShippingOrders/o': { orderNo: 'CTL-1', selectedLots: ['LTX260307-001'] },
    [APPROVAL_SETTINGS]: { knvByIndicator: { CB: ['lan'] } },
  }
  const place = doc(db, 'qualitySamples/a')
  await withBackend(documents, { as: { uid: 'ca', role: 'user', department: 'lab' } })
  await expect(updateDoc(place, { preparer: 'Ca' })).rejects.toEqual(refused) // the factory sees the page, too
  await withBackend(documents, { as: { uid: 'lan', role: 'user', department: 'lab' } })
  await updateDoc(place, { preparer: 'Lan', qtyTRO: 13 })
  await expect(updateDoc(place, { chkTRO: false })).rejects.toEqual(refused)
  await expect(updateDoc(place, { qtyTRO: 0 })).rejects.toEqual(refused)
  await expect(setDoc(doc(db, 'qualitySamples/0'), { ...sample, batchNM: '9' })).rejects.toThrow('đã có trong năm 2026')
  const ofLot = { batchNM: '9', factory: 'A1', sampleDate: '2025-03-06', prepDate: '2025-03-07' }
  await setDoc(doc(db, 'qualitySamples/0'), { ...sample, ...ofLot })
  await expect(updateDoc(place, { sampleDate: '2027-03-06' })).rejects.toThrow('Ngày')
  await expect(updateDoc(doc(db, 'qualityLatexSamples/a'), { batchPKN: '2' })).rejects.toThrow('lệnh giao hàng CTL-1')
  await expect(setDoc(doc(db, 'qualityLatexSamples/b'), { batchPKN: 'ltx260307-001' })).rejects.toThrow('đã có mẫu')
})

test('certificates name lots with their year; in older ones the number is that of the last twelve months', () => {
  const isNamed = (certifiedLots: string[] | undefined, certDate: string) =>
    isCertifiedIn({ certifiedLots, certDate } as ShippingOrder, { batchPKN: '7', sampleDate: '2026-03-07' })
  expect([isNamed(['2026/7'], '2026-04-01'), isNamed(['6', '7'], '2026-04-01')]).toEqual([true, true])
  expect([isNamed(['2025/7'], '2026-04-01'), isNamed(['7'], '2025-04-01'), isNamed(undefined, '')]).not.toContain(true)
})
