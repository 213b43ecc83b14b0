import { expect, test } from 'vitest'
import type { OrderLine, OrderStatus, SupplyOrder } from '#records/supplies'
import { periodLabel, reportSheet } from '#vpp/reports'
import { groupByDepartment } from './by-department'
import { calculateItemChanges, getAggregatedItemsForDept, mergeLines, outsideId } from './lines'
import { taoMaDK } from './order-code'
import { closedNow } from './ordering-window'
import { supplyRights } from './rights'
import { getStatusClass } from './status'

const line = (productId: string, quantity: number, name = productId): OrderLine => ({
  productId,
  name,
  unit: 'Hộp',
  quantity,
})

test('the code of an order has the month of Vietnam and only signs of the alphabet', () => {
  expect(taoMaDK(new Date('2027-01-31T17:30:00Z'), () => 0)).toBe('VPP-2702-AAAA')
  expect(taoMaDK(new Date('2027-01-31T16:59:00Z'), () => 1 - 2 ** -53)).toBe('VPP-2701-9999')
})

test('what an edit changed, and sums per product: lines outside the catalogue go by their names', () => {
  const old = [line('a', 2), line('', 1, 'Thước'), line('b', 1)]
  const changes = calculateItemChanges(old, [line('a', 5), line('', 1, 'Thước'), line('', 2, 'Kéo')])
  expect(changes).toEqual({
    added: [{ name: 'Kéo', quantity: 2, unit: 'Hộp' }],
    removed: [{ name: 'b', quantity: 1, unit: 'Hộp' }],
    modified: [{ name: 'a', oldQuantity: 2, newQuantity: 5, unit: 'Hộp' }],
  })
  expect(outsideId('Thước  KẺ')).toBe(outsideId('thước kẻ'))
  const sums = getAggregatedItemsForDept([{ items: old }, {}, { items: [line('a', 3), line('', 4, 'Kéo')] }])
  expect(sums.map(({ productName, totalQuantity }) => [productName, totalQuantity])).toEqual([
    ['a', 5],
    ['b', 1],
    ['Kéo', 4],
    ['Thước', 1],
  ])
})

test('goods for two departments of one name are two heaps: nobody belongs to both', () => {
  const order = (departmentId?: string, department = 'Kỹ thuật') => ({ department, departmentId }) as SupplyOrder
  const orders = [order('a'), order('b'), order(), order('a'), order('c', 'Kho'), order(undefined, 'Kho')]
  const heaps = groupByDepartment(orders, (id) => id.toUpperCase())
  expect(heaps.map((one) => [one.department, one.orders.length])).toEqual([
    ['Kho', 2],
    ['Kỹ thuật', 1],
    ['Kỹ thuật (A)', 2],
    ['Kỹ thuật (B)', 1],
  ])
  // A department that is renamed while people order is one heap.
  const renamed = [
    { ...order('d', 'Kế toán mới'), createdAt: '2026-12-02' },
    { ...order('d', 'Kế toán'), createdAt: '2026-12-01' },
  ]
  expect(groupByDepartment(renamed)).toMatchObject([{ department: 'Kế toán mới', orders: renamed }])
})

test.each<[OrderStatus, string]>([
  ['Chờ Xuất Kho', 'pending'],
  ['Cần Chỉnh Sửa', 'pending'],
  ['Đã Xuất Kho', 'issued'],
  ['LĐ Đã Duyệt', 'approved'],
  ['Từ Chối', 'rejected'],
])('%s counts as %s', (status, kind) => {
  expect(getStatusClass(status)).toBe(`order-card-status order-status-${kind}`)
})

test('rights follow the permissions; a senior position alone heads a unit and nothing else', () => {
  const allow = (held: string) => (asked: string) => asked === held
  expect(Object.values(supplyRights(false, allow('vpp:*'))).every(Boolean)).toBe(true)
  const head = supplyRights(false, () => false, 4)
  expect(Object.entries(head).filter(([, held]) => held)).toEqual([['isApprover', true]])
  expect(supplyRights(false, () => false, 5).isApprover).toBe(false)
  expect(supplyRights(false, allow('product:manage'))).toMatchObject({ isVanthu: true, isWarehouse: false })
})

test('a sheet numbers its rows and sums what is a number', () => {
  const rows = [
    { 'Đơn vị': 'Kho', 'Tổng SL': 3 },
    { 'Đơn vị': 'Xưởng', 'Tổng SL': 'không rõ' },
  ]
  const sheet = reportSheet('S', 'T', 'P', rows)
  expect(sheet.cot.map(({ ten, kieu }) => [ten, kieu])).toEqual([
    ['STT', 'stt'],
    ['Đơn vị', 'chu'],
    ['Tổng SL', 'so'],
  ])
  expect(sheet).toMatchObject({
    dong: [
      [1, 'Kho', 3],
      [2, 'Xưởng', 'không rõ'],
    ],
    tong: { gia: [null, null, 3] },
  })
  expect(reportSheet('S', 'T', 'P', [])).toMatchObject({ cot: [{ ten: 'STT' }], dong: [], tong: undefined })
  expect(['Đợt Quý 1/2026', 'tháng 3 năm 2026', 'Bổ sung'].map(periodLabel)).toEqual([
    'Quý 1 NĂM 2026',
    'Tháng 3 NĂM 2026',
    'Bổ sung',
  ])
})

test('an edit changes only its own lines of an order that others have changed meanwhile', () => {
  const opened = [line('a', 1), line('b', 1), line('c', 1)]
  const edited = [line('a', 4), line('c', 1), line('d', 2)]
  const stored = [line('a', 1), line('b', 7), line('c', 9), line('e', 5)]
  const merged = mergeLines(opened, edited, stored)
  expect(merged.map(({ productId, quantity }) => productId + quantity)).toEqual(['a4', 'c9', 'e5', 'd2'])
  expect(mergeLines(opened, opened, [line('a', 1)])).toEqual([line('a', 1)]) // taken out elsewhere
})

test('a session takes orders to the last second of its last day in Vietnam', () => {
  const session = { startDate: new Date('2026-12-01'), endDate: new Date('2026-12-15') }
  const at = (time: string) => closedNow(session, new Date(time))
  expect(at('2026-11-30T16:59:59Z')).toBe('Đợt đăng ký chưa mở. Thời gian: 01/12/2026 - 15/12/2026')
  expect(at('2026-11-30T17:00:00Z')).toBe('')
  expect(at('2026-12-15T16:59:59.999Z')).toBe('')
  expect(at('2026-12-15T17:00:00Z')).toBe('Đợt đăng ký đã đóng. Thời gian: 01/12/2026 - 15/12/2026')
})
