import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { settledNow } from '#utils/settled-now'
import { deleteDoc, doc, db, updateDoc } from '#utils/db'
import { sampleSettled } from './settled'

test('a lot that a certificate, an order, a published or a waiting report names keeps its number', async () => {
  const sample = (batchPKN: string) => ({ batchPKN, sampleDate: '2026-03-07', prepDate: '2026-03-07' })
  const numbers = ['1', '2', '3', '4', '5']
  const lotsSnapshot = [{ pkn: '4' }, { pkn: '5', withdrawn: true }]
  await withBackend({
    ...Object.fromEntries(numbers.map((number) => [`qualitySamples/${number}`, sample(number)])),
    'qualityPublishedLots/2026': { lots: { 1: {} } },
    'qualityCertRegisterSVR/c': { soTT: 'CTT-1', selectedLots: ['2026/2'] },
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
  await updateDoc(place('5'), { batchPKN: '9' })
})
