import { render } from 'lit-html'
import { expect, test } from 'vitest'
import { dateField } from './fields/date-field'
import { dateRange, presets, type DateRange } from './fields/date-range'
import { isAccepted } from './fields/upload-zone'

test('the other end of a range follows a date that passes it', () => {
  const chosen: DateRange[] = []
  const options = { from: '2025-10-10', to: '2025-10-14', change: (range: DateRange) => chosen.push(range) }
  render(dateRange(options), document.body)
  const choose = (id: string, day: string) => {
    const field = document.getElementById(id) as HTMLInputElement
    field.value = day
    field.dispatchEvent(new Event('change'))
  }
  choose('from', '2025-10-20')
  choose('to', '2025-10-01')
  choose('to', '')
  expect(chosen.map(({ from, to }) => `${from}…${to}`)).toEqual([
    '2025-10-20…2025-10-20',
    '2025-10-01…2025-10-01',
    '2025-10-10…',
  ])
  expect(presets.lastMonth[1]('2025-03-31')).toEqual({ from: '2025-02-01', to: '2025-02-28' })
})

test.each([
  ['Anh.JPG', 'image/jpeg', '.pdf, image/*', true],
  ['so.PDF', '', '.pdf', true],
  ['so.pdf.exe', 'application/x-msdownload', '.pdf,image/*', false],
  ['so.xlsx', '', '', true],
])('a dropped file %s (%s) for %s: %s', (name, type, accept, expected) => {
  expect(isAccepted({ name, type }, accept)).toBe(expected)
})

test('a day that an older program wrote otherwise stands in its field: an empty one would be saved', () => {
  render(dateField({ value: '24/12/2023' }), document.body)
  expect(document.querySelector('input')!.value).toBe('2023-12-24')
})
