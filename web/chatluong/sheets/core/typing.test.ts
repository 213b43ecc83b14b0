/*
 * Checks the rules behind test sheets: filling cells and numbering samples, judging values against
 * limits, choosing and checking instruments, and gathering stored sheets into a day. The tests use
 * plain objects and call the rules directly, without a page or database. Since fillCell changes
 * the rows it is given, assertions look at both its answer and the rows themselves. Expected
 * messages are compared word for word, so rewording a warning breaks a test.
 */
import { expect, test } from 'vitest'
import type { EquipmentRun, TestRow } from '#records/laboratory-sheets'
import type { LabDevice } from '#records/laboratory-devices'
import {
  instrumentsOf,
  INDICATOR_TIME_EQUIP_CONFIG,
  instrumentsUsed,
  overlappingRuns,
  resolutionOf,
  whyUnfit,
} from './equipment-rules'
import { gatherSheets } from './gathering'
import { SVR_INDICATORS } from '#chatluong/terms/core/indicators'
import { fillCell, nextSampleNo, isWithinLimits } from './typing'

/**
 * `more` is spread last, so a test can add readings to the row or override its defaults.
 */
const row = (lot: string, sampleNo: number, more = {}): TestRow => ({ lot, sampleNo, grade: 'SVR 3L', ...more })

test('a reading belongs to its cell, its lot or its instrument', () => {
  const blank = { N: 0.01, m: 0.1, Vmt: 2.6 }
  const rows = [row('1', 1, blank), row('1', 2, blank), row('2', 1, blank)]
  // Vmtr is shared within a lot: both rows of lot 1 are answered as changed and recomputed, while
  // lot 2 keeps its missing Vmtr and so has no result.
  expect(fillCell('SVR', 'NITO', rows, rows[0]!, 'Vmtr', 0.1).changed).toEqual(rows.slice(0, 2))
  expect(rows.map(({ result }) => result)).toEqual([0.35, 0.35, undefined])

  // A fresh row for each call, so that one rounding cannot influence the next.
  const mooney = (value: number, step?: number) => {
    const one = row('1', 1)
    fillCell('SVR', 'ML', [one], one, 'result', value, step)
    return one.result
  }
  // Step 0.5 doubles, rounds and halves: 62.3 gives 124.6, 125, 62.5; 62.2 gives 124.4, 124, 62.
  // The half at 62.25 (124.5) goes up. Without a step of 0.5 the value stays as typed.
  expect([62.3, 62.2, 62.25].map((value) => mooney(value, 0.5))).toEqual([62.5, 62, 62.5])
  expect(mooney(62.3)).toBe(62.3)

  const wet = row('1', 1, { m7: 250 })
  // Equal weights already draw the warning, since the comparison is >=. It does not hold the value
  // back: m8 is stored all the same.
  expect(fillCell('SVR', 'BH', [wet], wet, 'm8', 250).warning).toBe('m₈ phải nhỏ hơn m₇ (m₇ = 250, m₈ = 250)')
  expect(wet.m8).toBe(250)
})

test('a row filled in for practice counts again once all its readings are measured', () => {
  const one = row('1', 1, { generated: true, m0: 1, m1: 1, m2: 1 })
  // After these two, `measured` holds m0 and m1, but m2 is still the made-up value, so the row
  // stays practice.
  for (const field of ['m0', 'm1']) fillCell('SVR', 'CB', [one], one, field, 10)
  expect(one.generated).toBe(true)
  fillCell('SVR', 'CB', [one], one, 'm2', 10.002)
  // With the last reading both `generated` and `measured` are deleted, which leaves the row
  // looking like one that was never practice.
  expect(one).toEqual(row('1', 1, { m0: 10, m1: 10, m2: 10.002, result: 0.02 }))
})

test('numbers of further samples; limits with both ends', () => {
  const rows = (...numbers: number[]) => numbers.map((number) => row('1', number))
  // In order: the gap at 3 is filled; a full lot of 4 goes on with 5; without a limit the search
  // runs to highest + 1; an empty sheet starts at 1.
  expect([
    nextSampleNo(rows(1, 2, 4), 4),
    nextSampleNo(rows(1, 2, 3, 4), 4),
    nextSampleNo(rows(1, 2, 3)),
    nextSampleNo([]),
  ]).toEqual([3, 5, 4, 1])
  const { ML, PRI, CB } = SVR_INDICATORS
  const mooney = (value: number) => isWithinLimits(ML, { mooneyTarget: 60, mooneyTolerance: 0 }, value, 'result')
  // Even with tolerance 0 the target 60 accepts 55 and 65, and both ends count as within.
  expect([54.9, 55, 65, 65.1].map(mooney)).toEqual([false, true, true, false])
  // Po is not the result, so it is judged by its own entry in extraSpec; a field without one would
  // give undefined.
  expect(isWithinLimits(PRI, { poMin: 30, priMin: 60 }, 29.9, 'Po')).toBe(false)
  expect(isWithinLimits(CB, { dirtMax: 0.03 }, 0, 'result')).toBe(true)
  // Without a limit the answer is undefined, not false: nothing was judged, so nothing failed.
  expect(isWithinLimits(CB, {}, 1, 'result')).toBeUndefined()
})

test('one instrument cannot do a step of two runs at the same time', () => {
  const run = (start: string, end: string, more: object = {}): EquipmentRun => ({
    equipFixed: { canPhanTich: 'Cân 01', loNung: '' },
    times: { canMau: { start, end, date: '2026-05-12', ...more } },
  })
  const among = (...runs: EquipmentRun[]) => overlappingRuns('TRO', runs)
  // Five shared minutes, 09:00 to 09:05, are enough. Runs are numbered from 1 in the message.
  expect(among(run('08:00', '09:05'), run('09:00', '10:00'))).toEqual([
    'Cân phân tích "Cân 01": lần 1 và lần 2 trùng thời gian (canMau)!',
  ])
  expect(among(run('08:00', '09:00'), run('09:00', '10:00'))).toEqual([])
  expect(among(run('08:00', '09:05'), run('09:00', '10:00', { date: '2026-05-13' }))).toEqual([])
  // An empty date does not rule out the same day, so the overlap is still reported; a run without
  // an end, as below, is not compared.
  expect(among(run('08:00', '09:05'), run('09:00', '10:00', { date: '' }))).toHaveLength(1)
  expect(among(run('08:00', ''), run('08:00', '10:00'))).toEqual([])

  expect(instrumentsUsed([{ equipFixed: { a: 'A', b: 'B' } }, { equipNames: ['A', ''] }])).toEqual(['A', 'B'])
  // The second run also has lot 1 but names no resolution, so the 0.5 of the first stands. With no
  // run at all it is 0.1, the same as the default step of fillCell.
  expect(resolutionOf([{ lots: ['1'], resolution: 0.5 }, { lots: ['1', '2'] }], '1')).toBe(0.5)
  expect(resolutionOf([], '2')).toBe(0.1)
  const item = (tenThietBi: string, ketLuan: 'PH' | 'KPH' | '') =>
    ({ id: tenThietBi, year: 2026, tenThietBi, ketLuan, chiTieuSD: ['TRO', 'ML'] }) as const
  // `as const` makes chiTieuSD a readonly tuple; the copy turns it into an ordinary array.
  const list = [item('CÂN 1', ''), item('Cân 2', 'KPH'), item('Lò 1', 'PH')].map((one) => ({
    ...one,
    chiTieuSD: [...one.chiTieuSD],
  }))
  const offered = (key: string) => instrumentsOf(list, key, INDICATOR_TIME_EQUIP_CONFIG[key]!.equip[0]!)
  expect([offered('TRO'), offered('ML')]).toEqual([
    ['CÂN 1', 'Cân 2'],
    ['CÂN 1', 'Cân 2', 'Lò 1'],
  ])
  // What the device's own record says is newer than the list of the year.
  const device = (code: string, more: object) =>
    ({ id: code, code, name: code, status: 'active', ...more }) as LabDevice
  const known = list.map((one, at) => ({ ...one, soHieu: `M${at}` }))
  const devices = [
    device('M0', { nextCalibDate: '2026-11-24' }),
    device('M1', { conclusion: 'PH', nextCalibDate: '2027-11-24' }),
    device('M2', { status: 'broken' }),
  ]
  const why = (from: LabDevice[]) => known.map((one) => whyUnfit(one.tenThietBi, '2026-12-24', known, from))
  // Checked for 24/12/2026: the first is a month overdue, the second fits because its device says
  // PH against the KPH of the list, and the third is broken despite its PH.
  expect(why(devices)).toEqual(['quá hạn hiệu chuẩn từ 24/11/2026', '', 'hỏng'])
  expect(why([])).toEqual(['', 'không phù hợp', ''])
  // A second line with its name makes no instrument fit.
  const broken = device('M2', { name: 'Lò 1', status: 'broken' })
  const other = [...known, { ...known[2]!, soHieu: 'M1' }, { ...known[2]!, soHieu: '' }]
  expect(whyUnfit('Lò 1', '2026-12-24', other, [...devices.slice(0, 2), broken])).toBe('hỏng')
  // Nor does another number, which a new instrument may have by now.
  const renumbered = device('M9', { name: 'Lò 1', nextCalibDate: '2026-12-31' })
  for (const more of [[], [device('M2', { name: 'Lò 2' })]])
    expect(whyUnfit('Lò 1', '2027-01-01', known, [renumbered, ...more])).toBe('quá hạn hiệu chuẩn từ 31/12/2026')
  // The new one has the name of the old one, and a number of its own.
  const scrapped = device('M2 cũ', { name: 'Lò 1', status: 'broken' })
  // Neither device has the number M2 from the list, so both are found by name, and the working one
  // decides.
  expect(whyUnfit('Lò 1', '2027-01-01', known, [scrapped, device('M7', { name: 'Lò 1' })])).toBe('')
})

test('old ash sheets: the times of the furnace become runs, those of other lots are not of this day', () => {
  // Lot 3 has no sample among those below, so its session must not come back as a run; lot 2 has
  // one but no times, which become empty strings.
  const nungSessions = [{ lots: ['1'], startTime: '08:00', endTime: '10:00' }, { lots: ['2'] }, { lots: ['3'] }]
  const sheet = { id: 'a', indicator: 'TRO', testDate: '2026-05-12', nungSessions, rows: [] }
  const samples = ['1', '2'].map((batchPKN) => ({
    id: batchPKN,
    batchPKN,
    prepDate: '2026-05-12',
    sampleDate: '2026-05-10',
  }))
  const state = gatherSheets('SVR', [sheet], samples, 'prepDate', '2026-05-12').TRO!
  expect(state.equipAssignments).toEqual([
    { equipNames: [''], lots: ['1'], times: { nung: { start: '08:00', end: '10:00' } } },
    { equipNames: [''], lots: ['2'], times: { nung: { start: '', end: '' } } },
  ])
  expect(state.storedRuns).toEqual([]) // they are stored as runs with the next save
})
