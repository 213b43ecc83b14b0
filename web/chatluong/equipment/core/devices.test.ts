/*
 * Checks the planning functions and the device rules against small hand-made records, mostly as
 * tables of inputs and expected text. Planning cases run from raw due days, through their wording
 * and a five-year plan, to the plan that certificates leave behind. The remaining cases cover
 * fitness, due dates, listing order and lookup by number. Years and days are handed in as fixed
 * values, and each case builds its own records through `device`.
 */
import { describe, expect, test } from 'vitest'
import type { DeviceRecord, DeviceWork, LabDevice, PlanEntry } from '#records/laboratory-devices'
import { controlPlanOf, workInYear, dueDaysInYear, dueText, followingPlan, planFromRecords } from './control-plan'
import { deviceConformity, sortWithParts, hangsBelow, isDue, listedAmong } from './devices'

const device = (more: Partial<LabDevice> = {}): LabDevice => ({ id: 'd', code: 'CB-03', ...more })
/**
 * Integer-like keys of an object are enumerated in ascending order, so the expected strings run
 * from January to December.
 */
const months = (start: string, interval: number, year: number) =>
  Object.entries(dueDaysInYear(start, interval, year))
    .map(([month, day]) => `${month}/${day}`)
    .join(' ')

describe('the control plan', () => {
  // Days are clamped to the month but counted from the start: 31 August every 6 months falls on 28
  // February and is back on the 31st in August. Starts after the year count backwards, so
  // 2028-05-10 every 24 months hits 2026. A start without a day means the first; month 13, half a
  // month and the year 1026 give nothing.
  test.each([
    ['2026-01-31', 1, 2026, '1/31 2/28 3/31 4/30 5/31 6/30 7/31 8/31 9/30 10/31 11/30 12/31'],
    ['2026-08-31', 6, 2027, '2/28 8/31'],
    ['2028-02-29', 12, 2027, '2/28'],
    ['2028-05-10', 24, 2026, '5/10'],
    ['2025-05-10', 24, 2026, ''],
    ['2026-04', 6, 2026, '4/1 10/1'],
    ['2026-13-01', 6, 2026, ''],
    ['2026-04-01', 0.5, 2026, ''],
    ['1026-04-01', 12, 2026, ''],
  ])('%s, every %s months: in %s due on %s', (start, interval, year, due) =>
    expect(months(start, interval, year)).toBe(due),
  )

  // Without a due day in 2026 the next one is named: from 2019-05-10, steps of 24 months reach
  // 2025, which has passed, then 2027.
  test.each([
    ['2026-03-10', 6, false, '10/03 · 10/09 · 2026 (2 đợt)'],
    ['2026-04', 6, true, 'Tháng 4, 10 · 2026 (2 đợt)'],
    ['2025-05-10', 24, false, 'kế tiếp 10/05/2027'],
    ['2019-05-10', 24, false, 'kế tiếp 10/05/2027'], // never one that has passed
    ['', 6, false, '—'],
  ])('says of %s, every %s months', (start, months, byMonth, text) =>
    expect(dueText(start, months, byMonth, 2026).join('')).toBe(text),
  )

  // Only the calibration is planned here; the `gkhc` days derive from it. Half of 12 months after
  // 2025-08-31 is 2026-02-28, and the check then stays on the 28th, even in leap year 2028.
  test.each<[DeviceWork, PlanEntry, string]>([
    ['hieuchuan', { chuKy: 12, moc: '2024-02-29' }, '2026-02-28 2027-02-28 2028-02-29 2029-02-28 2030-02-28'],
    ['gkhc', { chuKy: 12, moc: '2025-08-31' }, '2026-02-28 2027-02-28 2028-02-28 2029-02-28 2030-02-28'],
    ['hieuchuan', { chuKy: 18, moc: '2025-08-31' }, '2027-02-28 2028-08-31 2030-02-28'],
    ['hieuchuan', { chuKy: 36, moc: '2030-12-31' }, '2027-12-31 2030-12-31'],
  ])('plans five years of %s from %o', (work, hieuchuan, due) => {
    // A year without this work adds nothing, as 2026 does for the 18-month cycle.
    const days = [2026, 2027, 2028, 2029, 2030].flatMap((year) =>
      Object.entries(workInYear(device({ plan: { hieuchuan } }), year)[work]?.ngay ?? {}).map(
        ([month, day]) => `${year}-${month.padStart(2, '0')}-${day}`,
      ),
    )
    expect(days.join(' ')).toBe(due)
  })

  test('counts the check between two calibrations from the main work', () => {
    const year = (chuKy: number) =>
      workInYear(device({ plan: { hieuchuan: { chuKy, moc: '2026-03-10' }, baotri: { chuKy: 6, moc: '' } } }), 2026)
    // Maintenance without a start date keeps its entry, but with no months.
    expect(year(12)).toMatchObject({ hieuchuan: { thang: [3] }, gkhc: { thang: [9], chuKy: 6 }, baotri: { thang: [] } })
    // Half of 3 months is rounded up to 2: calibrations in March, June, September and December put
    // checks in May, August, November and February. A monthly calibration leaves no room for one.
    expect(year(3)).toMatchObject({ gkhc: { thang: [2, 5, 8, 11], chuKy: 2 } })
    expect(year(1).gkhc).toBeUndefined()
  })

  test('is read from the older fields where there is none, and gives them', () => {
    const old = device({ calibDate: '2026-08-31', cycleMonths: 6, controlType: 'kiemdinh', plan: {} })
    expect(controlPlanOf(old)).toEqual({ kiemdinh: { chuKy: 6, moc: '2026-08-31' } })
    expect(followingPlan(controlPlanOf(old))).toEqual({
      cycleMonths: 6,
      calibDate: '2026-08-31',
      nextCalibDate: '2027-02-28',
      controlType: 'kiemdinh',
    })
    // Maintenance alone yields empty values, not absent fields.
    expect(followingPlan({ baotri: { chuKy: 3, moc: '2026-01' } })).toEqual({
      cycleMonths: null,
      calibDate: '',
      nextCalibDate: '',
      controlType: '',
    })
  })

  test('follows the certificates of the latest occasion', () => {
    const certificate = (ngay: string, hanKeTiep: string, more: Partial<DeviceRecord> = {}): DeviceRecord => ({
      id: ngay,
      equipId: 'd',
      loai: 'hieuchuan',
      ngay,
      hanKeTiep,
      ...more,
    })
    const baotri = { chuKy: 3, moc: '2026-02' }
    const stored = device({ plan: { kiemdinh: { chuKy: 24, moc: '2024-01-01' }, baotri } })
    // Eighteen days apart, these count as one occasion: the later one sets the start, the earlier
    // expiry sets the next date. From 2026-03-20 to 2027-03-01 makes 11 whole months.
    const two = [certificate('2026-03-20', '2027-03-19'), certificate('2026-03-02', '2027-03-01')]
    const earlier = certificate('2026-01-18', '2026-06-01') // 61 days before
    // The calibration replaces the stored `kiemdinh` entry while maintenance stays. The later
    // `kiemtra` record must not move the plan.
    expect(planFromRecords(stored, [...two, earlier, certificate('2026-05-01', '', { loai: 'kiemtra' })])).toEqual({
      plan: { hieuchuan: { chuKy: 11, moc: '2026-03-20' }, baotri },
      cycleMonths: 11,
      calibDate: '2026-03-20',
      nextCalibDate: '2027-03-01',
      controlType: 'hieuchuan',
    })
    // Repaired and calibrated again: the certificate that it failed sets no day.
    const failed = certificate('2026-11-01', '2027-11-01', { ketQua: 'Không đạt' })
    expect(planFromRecords(stored, [failed, certificate('2026-12-20', '2027-12-20')])).toMatchObject({
      cycleMonths: 12,
      nextCalibDate: '2027-12-20',
    })
    // With no certificates the main work leaves the plan, but maintenance remains.
    expect(planFromRecords(stored, [])).toMatchObject({ plan: { baotri }, calibDate: '', nextCalibDate: '' })
    // A certificate without an expiry falls back on the stored 24 months.
    expect(planFromRecords(stored, [certificate('2026-08-31', '', { loai: 'kiemdinh' })])).toMatchObject({
      cycleMonths: 24,
      nextCalibDate: '2028-08-31',
    })
  })
})

// Equality passes and a U of zero counts as a figure, whereas null or a blank unit leaves no
// answer. In the last case 0.1 would pass, but the stated conclusion wins.
test.each([
  [{ uValue: 0.2, reqValue: 0.2, unit: 'mg' }, 'PH'],
  [{ uValue: 0.3, reqValue: 0.2, unit: 'mg' }, 'KPH'],
  [{ uValue: 0, reqValue: 0.2, unit: 'mg' }, 'PH'],
  [{ uValue: null, reqValue: 0.2, unit: 'mg' }, ''],
  [{ uValue: 0.1, reqValue: 0.2, unit: ' ' }, ''],
  [{ uValue: 0.1, reqValue: 0.2, unit: 'mg', conclusion: 'KPH' as const }, 'KPH'],
])('%o is %s', (fields, conformity) => expect(deviceConformity(fields)).toBe(conformity))

test('a device is due from its day on, unless it is out of service', () => {
  const due = (more: Partial<LabDevice>) => isDue(device({ nextCalibDate: '2026-05-01', ...more }), '2026-05-01')
  expect([
    due({}),
    due({ status: 'broken' }),
    due({ nextCalibDate: '2026-05-02' }),
    due({ nextCalibDate: '' }),
  ]).toEqual([true, false, false, false])
})

test('parts follow their instrument, and stand for themselves without it', () => {
  // Deliberately out of order. `deep` is a part of a part, yet is listed flat under `a`, and
  // `lost` names a parent that is not in the list.
  const list = [
    device({ id: 'b', code: 'TB-10' }),
    device({ id: 'p2', code: 'TB-2.2', parentId: 'a' }),
    device({ id: 'a', code: 'TB-2' }),
    device({ id: 'p1', code: 'TB-2.1', parentId: 'a' }),
    device({ id: 'deep', code: 'TB-2.9', parentId: 'p1' }),
    device({ id: 'lost', code: 'TB-3', parentId: 'gone' }),
  ]
  const shown = sortWithParts(list).map(({ e: { id }, con }) => (con ? `-${id}` : id))
  expect(shown).toEqual(['a', '-p1', '-p2', '-deep', 'lost', 'b'])
  // A device counts as hanging below itself.
  expect([hangsBelow(list, 'deep', 'a'), hangsBelow(list, 'a', 'a'), hangsBelow(list, 'b', 'a')]).toEqual([
    true,
    true,
    false,
  ])
})

test.each([
  ['cb 01', 'CB-01'],
  ['CB01', 'CB-01'],
  ['T-1-12', 'T-1-12'],
])('"%s" in a yearly list is the device %s', (soHieu, code) => {
  // T-11-2 stands before T-1-12 on purpose: if hyphens between digits were dropped, both would
  // read alike and the wrong one would be found too.
  const found = listedAmong(['CB-01', 'T-11-2', 'T-1-12'].map((one) => device({ code: one })))({ soHieu })
  expect(found.map((one) => one.code)).toEqual([code])
})
