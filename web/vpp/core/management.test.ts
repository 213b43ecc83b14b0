import { expect, test } from 'vitest'
import type { OrderLine, SupplyOrder } from '#records/supplies'
import { importRows } from '#vpp/products/import'
import { suggestedCategory } from '#vpp/products/suggestions'
import { byProduct } from '#vpp/reporting/figures'
import { anomaliesOf, baselinesOf } from './baselines'
import { executiveScope, isInScope } from './department-scope'
import { chartDepartments, deadlines, executiveFigures, withRatios } from './executive-figures'
import { forecastOf, trendsOf } from './forecast'
import { sumProducts } from './lines'

const line = (name: string, quantity?: number, more: Partial<OrderLine> = {}) =>
  ({ productId: name, name, unit: 'Cái', quantity, ...more }) as OrderLine
const order = (quantity?: number, more: Partial<SupplyOrder> = {}) =>
  ({ requesterId: 'an', department: 'Kho', items: [line('Giấy', quantity)], ...more }) as SupplyOrder

test('products of several orders are one row each, also those outside the catalogue', () => {
  const outside = { productId: '' }
  const orders = [
    { items: [line('b', 2, { name: 'Bút', unit: '' }), line('Rổ', 1, outside)] },
    { items: [line('b', undefined, { name: 'Bút bi', unit: 'Cây' }), line('Xô', 4, outside), line('b', 3)] },
  ]
  expect(sumProducts(orders).map((one) => [one.key, one.productName, one.unit, one.totalQuantity])).toEqual([
    ['b', 'Bút', 'Cái', 5],
    ['Rổ', 'Rổ', 'Cái', 1],
    ['Xô', 'Xô', 'Cái', 4],
  ])
  // Nobody buys 26 pieces for 20 pieces and 6 boxes.
  const inUnits = (...units: string[]) => units.map((unit, at) => ({ items: [line('b', [15, 5, 6][at], { unit })] }))
  expect(sumProducts(inUnits('Cây', 'cây', 'Hộp'))).toMatchObject([{ unit: '20 Cây + 6 Hộp', totalQuantity: 26 }])
  // Older lines have no unit, and a pen is also called a piece.
  expect(sumProducts(inUnits('Hộp', '', 'Hộp'))).toMatchObject([{ unit: 'Hộp', totalQuantity: 26 }])
  expect(sumProducts(inUnits('Cây', 'Chiếc', 'Cái'))).toMatchObject([{ unit: 'Cây', totalQuantity: 26 }])
})

test.each<[what: string, orders: SupplyOrder[], found: unknown[]]>([
  ['above twice the own mean', [order(2), order(4), order(13)], [[6, 205, 'cá nhân', 'warning']]],
  ['exactly twice', [order(2), order(4), order(12)], []],
  [
    'one own line: against the department',
    [order(1, { requesterId: 'x' }), order(1, { requesterId: 'y' }), order(9)],
    [[4, 245, 'phòng ban', 'warning']],
  ],
  ['nothing to compare with', [order(50)], []],
  [
    'far above',
    [...Array.from({ length: 7 }, () => order(5)), order(25)].concat(order(5)),
    [[7, 346, 'cá nhân', 'danger']],
  ],
])('a quantity is judged by the usual one: %s', (_, orders, found) => {
  const last = orders.reduce((most, one) => (one.items[0]!.quantity > most.items[0]!.quantity ? one : most))
  const anomalies = anomaliesOf(last, baselinesOf(orders))
  expect(anomalies.map(({ avgQuantity, percent, source, level }) => [avgQuantity, percent, source, level])).toEqual(
    found,
  )
})

test('departments above one and a half times the average stand out, the chart by the eight that it shows', () => {
  const quantities = [150, 100, 100, 100, 100, 100, 100, 100, 0]
  const orders = quantities.map((quantity, at) => order(quantity, { department: `Đội ${at}` }))
  const { departments, quantity } = executiveFigures(orders, 'me')
  expect(quantity).toBe(850)
  expect(withRatios(departments)[0]).toMatchObject({ ratio: 159, isHigh: true })
  expect(chartDepartments(departments).map(({ isHigh }) => isHigh)).toEqual(Array(8).fill(false))
  expect(withRatios(executiveFigures([order(5)], '').departments)).toMatchObject([{ ratio: 100, isHigh: false }])
  const mine = { approvals: { ld: { userId: 'me' } } }
  const decided = [
    order(1, { status: 'Chờ LĐ' }),
    order(1, { status: 'Đã Xuất Kho', ...mine }),
    order(1, { status: 'Chờ Xuất Kho', approvals: { ld: { approvedBy: 'me' } } }),
    order(1, { status: 'Đã Từ Chối', ...mine }),
  ]
  expect(executiveFigures(decided, 'me')).toMatchObject({ pending: 1, approved: 1, rejected: 1 })
})

test('shifts of one name from two factories are compared as two', () => {
  const shifts = ['a1', 'a2', 'a1'].map((departmentId) => order(10, { department: 'Ca 1', departmentId }))
  const { departments } = executiveFigures(shifts, '', (id) => id.toUpperCase())
  expect(departments.map((one) => [one.department, one.quantity])).toEqual([
    ['Ca 1 (A1)', 20],
    ['Ca 1 (A2)', 10],
  ])
})

test('an approval has its own deadline from the one before', () => {
  const now = new Date('2026-03-10T08:00:00Z')
  const ago = (hours: number) => new Date(now.getTime() - hours * 3_600_000)
  const orders = [
    order(1, { status: 'Chờ LĐĐV', createdAt: ago(24) }),
    order(1, { status: 'Chờ CVP', createdAt: ago(300), approvals: { unitLeader: { approvedAt: ago(30) } } }),
    order(1, { status: 'Chờ CVP', createdAt: ago(300) }),
    order(1, { status: 'Chờ LĐ', createdAt: ago(300), approvals: { cvp: { routedAt: ago(1) } } }),
  ]
  expect(deadlines(orders, now, { lddv: 48, cvp: 48, ld: 72 })).toEqual({
    onTime: { total: 2, detail: 'LĐĐV: 1, LĐ: 1' },
    near: { total: 1, detail: 'CVP: 1' },
    overdue: { total: 1, detail: 'CVP: 1' },
  })
})

test('the forecast follows the average of the lines and their trend, the trends first and last', () => {
  const [newest, oldest] = [[order(4), order(4)], [order(10)]]
  expect(forecastOf([newest, [], oldest])).toMatchObject([{ avg: 6, trend: -2, forecast: 4 }])
  expect(forecastOf([[order(10)]])).toMatchObject([{ avg: 10, trend: 0, forecast: 10 }])
  const sessions = [
    { name: 'Quý 1', orders: oldest },
    { name: 'Quý 2', orders: [...newest, { items: [line('Bút', 3)] }] },
  ]
  expect(trendsOf(sessions)).toEqual({
    totals: [
      { name: 'Quý 1', quantity: 10 },
      { name: 'Quý 2', quantity: 11 },
    ],
    rising: [],
    falling: [{ name: 'Giấy', change: -6 }],
  })
  // Counted by boxes since: ten pieces were neither more nor less than four of them.
  const boxes = [{ items: [line('Giấy', 4, { unit: 'Hộp' })] }]
  expect(forecastOf([boxes, oldest])).toMatchObject([{ unit: 'Hộp', avg: 4, trend: 0, forecast: 4 }])
  expect(trendsOf([sessions[0]!, { name: 'Quý 2', orders: boxes }]).falling).toEqual([])
})

test('an executive sees the departments of his scope, by id or by name', () => {
  const departments = [{ id: 'kho', name: 'Kho' }]
  for (const all of [undefined, {}, { roles: ['admin'], departments: ['kho'] }, { departments: ['*'] }])
    expect(executiveScope(all, departments)).toBeUndefined()
  const scope = executiveScope({ scopes: { departments: ['kho', 'Đội xe'] } }, departments)
  const seen = [{ department: ' KHO ' }, { departmentId: 'kho' }, { department: 'đội xe' }, { department: 'Bếp' }, {}]
  expect(seen.map((one) => isInScope(one, scope))).toEqual([true, true, true, false, false])
  expect(isInScope({ departmentId: 'bep', department: 'Kho' }, scope), 'another one, renamed').toBe(false)
})

test('products from a sheet are new, known or without a name', () => {
  const sheet = [
    ['STT', 'Tên', 'ĐVT', 'Nhóm'],
    [1, ' Bút bi ', '', 'văn phòng'],
    [2, 'PIN aa', 'Vỉ', 'Điện tử'],
    [3, '  ', 'Vỉ', 'toString'],
    [4, '', 'Vỉ', ''],
    [],
  ]
  expect(importRows(sheet, ['Pin AA '])).toMatchObject([
    { name: 'Bút bi', unit: 'Cái', category: 'Văn phòng', isValid: true, isDuplicate: false },
    { name: 'PIN aa', category: 'Điện tử', isDuplicate: true },
    { name: '', category: 'Văn phòng', isValid: false },
  ])
  const list = [
    ['DANH MỤC VĂN PHÒNG PHẨM'],
    ['TT', 'Mã hàng', 'Tên hàng hóa', 'ĐVT'],
    ['I', '', 'Giấy các loại', ''],
    [1, 'G1', 'Giấy A4', 'Ram'],
    [2, 'G2', 'GIẤY  A4', 'Ram'],
    ['', '', 'Tổng cộng', 2],
    ['', '', 'Người lập', ''],
  ]
  expect(importRows(list, []).map((one) => [one.name, one.isValid && !one.isDuplicate])).toEqual([
    ['Giấy các loại', false],
    ['Giấy A4', true],
    ['GIẤY A4', false],
    ['Người lập', false],
  ])
  expect(suggestedCategory('Mực in HP')).toEqual({ category: 'In ấn', word: 'mực in' })
  expect(suggestedCategory('M')).toBeUndefined()
})

test('a session’s products by how far their orders are; refused and cancelled orders want nothing', () => {
  const states: SupplyOrder['status'][] = [
    'Chờ ký eOffice',
    'Chờ Xuất Kho',
    'Đã Xuất Kho',
    'Từ Chối',
    'Đã hủy',
    'Cần Chỉnh Sửa', // its requester sends a copy
  ]
  const orders = states.map((status, at) => order(10 ** at, { status }))
  expect(byProduct(orders)).toMatchObject([{ totalQuantity: 111, waiting: 1, ready: 10, issued: 100 }])
})
