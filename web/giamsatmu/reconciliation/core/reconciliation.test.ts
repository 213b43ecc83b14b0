/*
 * Follows the reconciliation from rows of points to days, their statistics and limits, and then
 * compares vehicles between hand-overs and harvest. The vehicle cases differ in how the sides fail
 * to match at first: other teams on the same truck, a later acceptance day, a corrected plate or a
 * doubled record.
 */
import { expect, test } from 'vitest'
import type { HarvestRecord } from '#records/harvest'
import { dayEntries, isOutOfControl, statistics, toleranceOf } from './days'
import { isOdd, vehicleDays } from './vehicles'

const row = (day: string, dk_qk: number, qt_qk: number) => ({ ngay: `2026-11-${day}`, dk_qk, qt_qk })

test('a day’s points are added up; a day without an expectation has no deviation and no control', () => {
  // The rows come unsorted on purpose, since dayEntries also has to put the days in order.
  const days = dayEntries([row('02', 60, 66), row('01', 0, 50), row('02', 40, 44)])
  expect(days.map(({ expected, returned, difference }) => [expected, returned, difference])).toEqual([
    [0, 50, undefined],
    [100, 110, 10],
  ])
  // The mean takes only the day that has a difference, 10. The total takes both days: 160 returned
  // against 100 expected is 60 %.
  expect(statistics(days, 10)).toMatchObject({ mean: 10, sd: 0, out: [], difference: 60 })
  expect(statistics(dayEntries([row('01', 0, 50)]), 10)).toMatchObject({ mean: 0, difference: 0, out: [] })
})

// The rows come in pairs, on a limit and just beyond it: first the tolerance of 10, then 2σ = 4
// around a mean of 0.
test.each([
  [10, 10, 10, false],
  [10.1, 10, 10, true],
  [4, 0, 2, false],
  [4.1, 0, 2, true],
])('deviation %s, mean %s, σ %s', (lech, mean, sd, out) => {
  expect(isOutOfControl(lech, { mean, sd, tolerance: 10 })).toBe(out)
})

test('tolerance', () => expect([toleranceOf(null), toleranceOf(0), toleranceOf(5)]).toEqual([10, 10, 5]))

test('vehicles are compared as a whole; those that only one side knows are found', () => {
  const handover = { ngay: '2026-11-02', idphongban: 'A', idbophan: 'A1', vehicleNo: '25A' }
  const accepted = { importDate: '2026-11-02', donVi: 'NT Veloa' }
  // Both spellings of 25A come to 2000 kg accepted. Team B's 1000 kg count as handed over too,
  // because team A has latex on the same truck; the purchase stays out.
  const all = vehicleDays(
    [
      { ...accepted, soXe: '1-25A-2', muNuoc: 1500 },
      { ...accepted, soXe: '1-25A', muNuoc: 500 },
      { ...accepted, soXe: '1-26A', muNuoc: 700 },
      { ...accepted, soXe: 'N0012', muNuoc: 700, source: 'WEX_PURCHASE' },
    ],
    [
      { ...handover, nuoc: 900, chen: 100 },
      { ...handover, idphongban: 'B', idbophan: 'B1', nuoc: 1000 },
      { ...handover, vehicleNo: '25B', nuoc: 10 },
    ],
    { team: 'A', point: '', teams: [{ idphongban: 'A', ten_doi: 'Đội sản xuất Veloa' }] },
  )
  expect(all).toEqual([
    { ngay: '2026-11-02', plate: '25A', handed: 2000, accepted: 2000, difference: 0 },
    { ngay: '2026-11-02', plate: '25B', handed: 10 },
    { ngay: '2026-11-02', plate: '26A', accepted: 700 },
  ])
  // A vehicle known to one side only has no difference and is odd for that reason.
  expect(all.map(isOdd)).toEqual([false, true, true])
})

test('a truck that the factory accepted after midnight stands beside the hand-overs of its own day', () => {
  const handover = { idphongban: 'A', idbophan: 'A1', vehicleNo: '25A', nuoc: 900 }
  const accepted = { importDate: '2026-12-11', donVi: 'NT Veloa', soXe: '1-25A', source: 'WEX', muNuoc: 900 }
  // Both tickets carry the date of the 11th. Left there, they would set 1800 kg against 900 on
  // that day and nothing against the 10th.
  const found = vehicleDays(
    ['261211001', '261211002'].map((soCt) => ({ ...accepted, soCt }) as Partial<HarvestRecord>),
    ['2026-12-10', '2026-12-11'].map((ngay) => ({ ...handover, ngay })),
    { team: 'A', point: '', teams: [] },
  )
  expect(found.map(({ ngay, difference }) => [ngay, difference])).toEqual([
    ['2026-12-10', 0],
    ['2026-12-11', 0],
  ])
})

test('what a point corrected in truck and kilograms together is on one vehicle', () => {
  const handover = { ngay: '2026-11-02', idphongban: 'A', idbophan: 'A1', updatedAt: '1' }
  // The weighing of 900 kg agrees with version 2, so 25A with its 500 kg must vanish altogether.
  const scope = { team: 'A', point: '', teams: [], weighings: [{ ngay: '2026-11-02', idbophan: 'A1', nuoc: 900 }] }
  const wrong = { ...handover, vehicleNo: '25A', nuoc: 500, version: 1 }
  expect(vehicleDays([], [wrong, { ...handover, vehicleNo: '26A', nuoc: 900, version: 2 }], scope)).toEqual([
    { ngay: '2026-11-02', plate: '26A', handed: 900 },
  ])
})

test('a truck that the factory accepts after midnight, and once more by its spreadsheet, is the one that was handed over', () => {
  const handover = { ngay: '2026-12-02', idphongban: 'A', idbophan: 'A1', vehicleNo: '25A', nuoc: 900 }
  const ticket = { importDate: '2026-12-03', soXe: '1-25A', muNuoc: 900, source: 'WEX' as const, soCt: '7' }
  // Repeats the ticket's 900 kg; replaced takes it out before the ticket is moved to the day of
  // its hand-over.
  const sheet = { ...ticket, source: 'EXCEL' as const, soCt: '', replaced: true }
  expect(vehicleDays([ticket, sheet], [handover], { team: 'A', point: '', teams: [] })).toEqual([
    { ngay: '2026-12-02', plate: '25A', handed: 900, accepted: 900, difference: 0 },
  ])
})
