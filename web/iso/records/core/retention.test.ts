/*
 * Checks how a typed period becomes a last day and how that day becomes a status. Both start from
 * fixed days, so the results do not depend on the clock.
 */
import { expect, test } from 'vitest'
import { recordStatus, expiryOf } from './retention'

// An amount is rounded to whole units: 1,5 years count as 2. A point before three digits groups
// thousands.
test.each([
  ['5 năm', '2031-09-21'],
  ['5 năm'.normalize('NFD'), '2031-09-21'],
  ['6 Tháng', '2027-03-21'],
  ['12m', '2027-09-21'],
  ['90 ngày', '2026-12-20'],
  ['1,5 năm', '2028-09-21'],
  ['ít nhất 2 years', '2028-09-21'],
  ['3 tuần', undefined],
  ['1.000 ngày', '2029-06-17'],
  ['10', undefined],
  ['1O năm', undefined],
  ['1O5 năm', undefined],
  ['lưu vĩnh viễn', ''],
  ['99999999999 năm', undefined],
  [' ', ''],
])('%s from 21 September 2026 on: %s', (text, day) => {
  expect(expiryOf(text, '2026-09-21')).toBe(day)
})

test('a day that its month does not have rolls over', () => {
  expect(expiryOf('1 tháng', '2026-01-31')).toBe('2026-03-03')
})

test('the status follows the last day, but not over a disposal', () => {
  const at = (day: string, status = 'active') =>
    recordStatus({ status, expiryDate: day }, Date.parse('2026-09-01T00:00:00Z'))
  // From 1 September, 1 October is exactly 30 days off and still warns; the last day itself does
  // too.
  expect(['2026-10-02', '2026-10-01', '2026-09-01', '2026-08-31', ''].map((day) => at(day))).toEqual([
    'active',
    'warn',
    'warn',
    'expired',
    'active',
  ])
  expect(at('2026-08-31', 'pending_disposal')).toBe('pending_disposal')
  expect(recordStatus({ expiryDate: '2026-08-31', retentionPeriod: 'Vĩnh viễn' })).toBe('active')
})
