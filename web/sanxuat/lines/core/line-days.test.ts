/*
 * Checks the day rules for drying trolleys and line records by passing small hand-made records
 * straight to the functions. Clock times decide whether an exit falls on the next day, and stored
 * dates step in where a time is missing. The later tests carry this on to whole records:
 * production day, latest exit, and the span and name of a campaign.
 */
import { expect, test, vi } from 'vitest'
import type { DryingTrolley, LineRecord } from '#records/line-records'
import { today } from '#utils/dates'
import {
  campaignLabel,
  campaignSpan,
  countingExitDay,
  fixExitDays,
  latestExit,
  packingExitDay,
  productionDay,
} from './line-days'

/**
 * Trolleys are numbered from 1 by position unless they bring a number. `fields` comes last, so a
 * `stageData` in it would replace the trolleys.
 */
const record = (fields: Partial<LineRecord>, ...trolleys: Partial<DryingTrolley>[]): LineRecord => ({
  id: 'r',
  factory: 'A3',
  lineGroup: 'muNuoc',
  stageData: { say: { trolleyDrying: trolleys.map((trolley, at) => ({ trolleyNo: at + 1, ...trolley })) } },
  ...fields,
})

test('a trolley leaves the oven on the day of its entry or, over midnight, on the next', () => {
  const overnight = { trolleyNo: 1, dateIn: '2026-02-28', timeIn: '22:00', timeOut: '02:00' }
  // Equal times do not count as crossing midnight, so the exit stays on the day of entry.
  const sameMinute = { ...overnight, timeOut: '22:00' }
  expect([countingExitDay(overnight), countingExitDay(sameMinute)]).toEqual(['2026-03-01', '2026-02-28'])
  expect(packingExitDay({ ...overnight, dateIn: undefined }, { date: '2026-02-27' })).toBe('2026-02-28')
  expect(packingExitDay({ ...overnight, timeOut: '' }, {})).toBeNull()
  // Without a time of entry: one rule takes the stored day, the other the day of entry.
  const noEntry = { ...overnight, timeIn: '', ngaySanXuat: '2026-03-01' }
  expect([packingExitDay(noEntry, {}), countingExitDay(noEntry)]).toEqual(['2026-03-01', '2026-02-28'])

  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Builds a new object per call, because `fixExitDays` writes the corrected day into the trolley
  // itself.
  const stored = (dateOut?: string): DryingTrolley => ({ ...overnight, dateOut })
  // A missing exit day, or one equal to the entry day, is moved on; 2 March differs from the entry
  // day and is kept.
  const days = fixExitDays([stored(), stored('2026-02-28'), stored('2026-03-02')]).map(({ dateOut }) => dateOut)
  expect(days).toEqual(['2026-03-01', '2026-03-01', '2026-03-02'])
})

test.each<[Partial<LineRecord>, string | undefined, string]>([
  [{ taodongDate: '2026-03-10' }, '2026-03-12', '2026-03-12'],
  [{ taodongDate: '2026-03-10' }, '2026-03-10', '2026-03-11'],
  [{ taodongDate: '2026-03-10', shiftStartDate: '2026-03-13' }, undefined, '2026-03-13'],
  [{ taodongDate: '2026-03-10', prodDay: '2026-03-09' }, '2026-03-12', '2026-03-09'],
  [{ canDate: '2026-03-08', date: '2026-03-07' }, undefined, '2026-03-08'],
])('the production day of %o, rolled %s', (fields, canDate, day) => {
  // The first trough has no day, so the search must go on to the second.
  const canmu = { params: { canmuChannels: [{ muong: 1 }, { muong: 2, canDate }] } }
  expect(productionDay({ ...fields, stageData: { canmu } })).toBe(day)
})

test('the latest exit of a line group and the days of a campaign', () => {
  const exits = [
    record({}, { timeOut: '23:40' }, { timeOut: '01:10' }),
    record({ lineGroup: 'muTap' }, { timeOut: '05:00' }),
  ]
  // With 360, 01:10 is minute 70 and counts as 1510, past 23:40 at 1420; without it 23:40 wins.
  expect([latestExit(exits, 'muNuoc', 360), latestExit(exits, 'muNuoc'), latestExit(exits, 'x')]).toEqual([
    '01:10',
    '23:40',
    '',
  ])
  // The repeated day adds nothing to the span, but its trolley still counts, hence three.
  const days = ['2026-03-10', '2026-03-12', '2026-03-10'].map((date) => ({ date }))
  expect(campaignSpan(record({}, ...days))).toBe('10/03 → 12/03 · 3 thùng')
  expect(campaignSpan(record({ shiftStartDate: '2026-03-09' }, {}))).toBe('09/03 · 1 thùng')
  expect(campaignSpan(record({ shiftStartDate: '2026-03-09' }))).toBe('mở 09/03')
})

test('in January a campaign of the old year is not called like the first one of the new year', () => {
  // The first case takes the current day, so it holds in whatever year the test runs.
  const named = (date: string, storageBinLabel = 'Ngăn 1 · Lần 1') => campaignLabel(record({ date, storageBinLabel }))
  expect(named(today())).toBe('Ngăn 1 · Lần 1')
  expect(named('2019-12-28')).toBe('Ngăn 1 · Lần 1/2019')
  expect(named('2020-01-02', 'Ngăn 1 · Lần 1/2019'), 'named after New Year').toBe('Ngăn 1 · Lần 1/2019')
})
