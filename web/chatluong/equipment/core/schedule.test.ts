/*
 * Runs the 2026 schedule over six sample devices and checks which rows come out, in what order,
 * and what they print. The rows of scheduleOf go into monthsText and cycleText, while the set from
 * filedIn decides which month gets its tick.
 */
import { expect, test } from 'vitest'
import type { LabDevice } from '#records/laboratory-devices'
import { cycleText, filedIn, monthsText, scheduleOf } from './schedule'

const device = (id: string, more: Partial<LabDevice>) =>
  ({ id, code: id, name: id, status: 'active', ...more }) as LabDevice

test('devices in use with a plan, parts below their instrument, and what is filed', () => {
  // C has no plan and is listed because C1 names it as its instrument; E has neither a plan nor a
  // part.
  const devices = [
    device('A', { plan: { hieuchuan: { chuKy: 12, moc: '2025-03-15' } } }),
    device('B', { plan: { hieuchuan: { chuKy: 24, moc: '2025-05-01' }, kiemtra: { chuKy: 6, moc: '2026-02-28' } } }),
    device('C', {}),
    device('C1', { parentId: 'C', plan: { baotri: { chuKy: 3, moc: '2026-01' } } }),
    device('D', { status: 'broken', plan: { hieuchuan: { chuKy: 12, moc: '2025-03-15' } } }),
    device('E', {}),
  ]
  const rows = scheduleOf(devices, 2026)
  expect(rows.map(({ device: { id }, part }) => [id, part])).toEqual([
    ['A', false],
    ['B', false],
    ['C', false],
    ['C1', true],
  ])
  const filed = filedIn(
    [
      { equipId: 'A', loai: 'hieuchuan', ngay: '2026-03-09' },
      { equipId: 'B', loai: 'kiemtra', ngay: '2025-08-01' },
    ],
    2026,
  )
  expect([monthsText(rows[0]!, 'hieuchuan', filed), cycleText(rows[0]!, 'hieuchuan')]).toEqual(['3✓', '12'])
  // 24 months from May 2025 skip 2026, hence '-'; the check filed in August 2025 ticks nothing in
  // 2026.
  expect([monthsText(rows[1]!, 'hieuchuan', filed), monthsText(rows[1]!, 'kiemtra', filed)]).toEqual(['-', '2,8'])
  expect(monthsText(rows[2]!, 'baotri')).toBe('-')
})
