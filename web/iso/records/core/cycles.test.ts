import { expect, test } from 'vitest'
import type { IsoDocument } from '#records/iso-documents'
import type { IsoRecord } from '#records/iso-records'
import {
  cycleRows,
  isOutside,
  periodChoice,
  rcDueDate,
  rcPeriodEnd,
  rcPeriodKey,
  rcPeriodLabel,
  rcRecentPeriods,
} from './cycles'

test('periods, their ends, due days and names', () => {
  const cases: [cycle: string, day: string, key: string, end: string, due: string, label: string][] = [
    ['weekly', '2026-09-20', '2026-W38', '2026-09-20', '2026-09-23', 'Tuần 38/2026'],
    ['weekly', '2024-12-30', '2025-W01', '2025-01-05', '2025-01-08', 'Tuần 1/2025'],
    ['weekly', '2027-01-01', '2026-W53', '2027-01-03', '2027-01-06', 'Tuần 53/2026'],
    ['weekly', '2021-01-03', '2020-W53', '2021-01-03', '2021-01-06', 'Tuần 53/2020'],
    ['daily', '2026-09-20', '2026-09-20', '2026-09-20', '2026-09-21', '20/09/2026'],
    ['monthly', '2024-02-10', '2024-02', '2024-02-29', '2024-03-05', 'Tháng 2/2024'],
    ['quarterly', '2026-06-30', '2026-Q2', '2026-06-30', '2026-07-10', 'Quý 2/2026'],
    ['biannual', '2026-07-01', '2026-H2', '2026-12-31', '2027-01-15', '6 tháng cuối 2026'],
    ['yearly', '2026-01-01', '2026', '2026-12-31', '2027-01-30', 'Năm 2026'],
  ]
  const found = cases.map(([cycle, day]) => {
    const key = rcPeriodKey(cycle, day)
    return [cycle, day, key, rcPeriodEnd(cycle, key), rcDueDate(cycle, key), rcPeriodLabel(cycle, key)]
  })
  expect(found).toEqual(cases)
  // Ten minutes to six in the morning of 1 October is still September in Greenwich.
  expect(rcPeriodKey('monthly', new Date('2026-09-30T22:50:00Z'))).toBe('2026-10')
  expect([rcPeriodEnd('monthly', '2026-9'), rcPeriodEnd('hourly', '2026'), rcDueDate('monthly', '2026-09', 0)]).toEqual(
    ['', '', '2026-09-30'],
  )
  expect(rcRecentPeriods('monthly', 6, '2026-03-31')).toEqual(
    ['2025-10', '2025-11', '2025-12', '2026-01', '2026-02', '2026-03'], // prettier-ignore
  )
  expect(rcRecentPeriods('quarterly', 2, '2026-12-31')).toEqual(['2026-Q3', '2026-Q4'])
  expect(rcRecentPeriods('weekly', 2, '2027-01-05')).toEqual(['2026-W53', '2027-W01'])
})

test('which periods miss their record', () => {
  const att = { id: 'a', code: 'BM-05', name: 'Sổ theo dõi', recordCycle: 'monthly' as const }
  const docs: IsoDocument[] = [
    { id: 'd', status: 'active', attachments: [att, { id: 'b', code: 'BM-06', name: 'Không kỳ' }] },
    { id: 'e', status: 'draft', attachments: [att] },
  ]
  const record = (fields: Partial<IsoRecord>): IsoRecord => ({ id: 'r', documentId: 'd', attachmentId: 'a', ...fields })
  const states = (day: string, ...records: IsoRecord[]) =>
    cycleRows(docs, records, 2, day).map(({ key, tre, chuaToiHan, records: { length } }) =>
      [key, tre ? 'late' : chuaToiHan ? 'open' : length].join(' '),
    )
  expect(states('2026-10-05')).toEqual(['2026-09 open', '2026-10 open'])
  expect(states('2026-10-06')).toEqual(['2026-09 late', '2026-10 open'])
  expect(states('2026-10-06', record({ period: '2026-09', filledAt: new Date('2026-10-06') }))[0]).toBe('2026-09 1')
  expect(states('2026-10-06', record({ filledAt: '2026-10-02' }))).toEqual(['2026-09 late', '2026-10 1'])
  expect(states('2026-10-06', record({ period: '2026-09', status: 'disposed' }))[0]).toBe('2026-09 late')
  expect(states('2026-10-06', record({ period: '2026-Q3' }))[0]).toBe('2026-09 late') // from before the cycle changed
  // Nothing was prescribed before the document came into force.
  docs[0]!.effectiveDate = '2026-10-01'
  expect(states('2026-10-06')).toEqual(['2026-10 open'])
  Object.assign(docs[0]!, { mergedFromRevision: 'd_01', createdAt: new Date('2026-01-05') })
  expect(states('2026-10-06')).toEqual(['2026-09 late', '2026-10 open'])
})

test('a new record is proposed for the oldest period that has none', () => {
  const annex = { id: 'a', code: 'BM-05', name: 'Sổ', recordCycle: 'monthly' as const }
  const months = ['2026-04', '2026-05', '2026-06', '2026-07', '2026-08', '2026-09']
  const proposed = (...missing: string[]) => {
    const made = months.filter((month) => !missing.includes(month))
    const records = made.map((period) => ({ id: period, documentId: 'd', attachmentId: 'a', period }))
    const disposed = { id: 'x', documentId: 'd', attachmentId: 'a', period: '2026-07', status: 'disposed' }
    return periodChoice(annex, [...records, disposed], '2026-09-21')
  }
  expect(proposed('2026-07', '2026-09').proposed).toBe('2026-07')
  expect(proposed().proposed).toBe('2026-09')
  expect(proposed('2026-09').choices.slice(0, 2)).toEqual([
    { value: '2026-09', label: 'Tháng 9/2026' },
    { value: '2026-08', label: 'Tháng 8/2026 — đã có hồ sơ' },
  ])
})

test('a period is neither proposed from before its document, nor taken for days that are not its own', () => {
  const yearly = { id: 'a', code: 'BM-07', name: 'Kế hoạch', recordCycle: 'yearly' as const }
  expect(periodChoice(yearly, [], '2027-01-01', '2026-11-21').proposed).toBe('2026')
  expect(['2026-12-31', '2027-01-30', '2027-01-31', '2025-12-31'].map((day) => isOutside(yearly, '2026', day))).toEqual(
    [false, false, true, true],
  )
  const daily = { ...yearly, recordCycle: 'daily' as const }
  expect(isOutside(daily, '2026-12-31', '2027-01-01')).toBe(true)
})
