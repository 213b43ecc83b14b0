/*
 * Checks how batches and rolling sheets become trough runs, with made-up night-shift data. Both
 * cases build single days with `troughRuns`; the first passes one to `troughFloor` for ends, order
 * and colours, the second joins two with `mergeRuns`. The second is one chain: `addTyped` changes
 * `runs` in place, and the last check depends on what it left there.
 */
import { expect, test } from 'vitest'
import type { LineRecord } from '#records/line-records'
import type { ProductionBatch } from '#records/production-batches'
import { absoluteMinutes } from '#utils/dates'
import { minuteOnSheet } from './rolling-order'
import { rollingWindows } from './rolling-windows'
import { addTyped, mergeRuns, pendingTroughs, stateAt, troughFloor, type TroughRun, troughRuns } from './trough-runs'

/**
 * `no` is not padded, so only two-digit days give a well-formed date.
 */
const day = (no: number) => `2026-11-${no}`
const at = (no: number, time: string) => absoluteMinutes(day(no), time)!
const batch = (no: number, troughs: number[], status: ProductionBatch['status'] = 'taodong_done') =>
  ({
    id: `b${no}`,
    batchNo: `H01/01_${no}/11/26`,
    date: day(no),
    status,
    product: 'SVR3L',
    stageData: { taodong: { params: { paramTGCanDuKien: '22:00', channels: troughs.map((muong) => ({ muong })) } } },
  }) as ProductionBatch
let ids = 0
const sheet = (no: number, productionLine: string, ...rolled: [muong: number, tgBatDau: string][]) =>
  ({
    id: `r${++ids}`,
    factory: 'A1',
    productionLine,
    shift: 'SX-3',
    taodongDate: day(no),
    // The rolling table writes the day of the sheet, also behind times after midnight.
    stageData: {
      canmu: {
        params: { canmuChannels: rolled.map(([muong, tgBatDau]) => ({ muong, tgBatDau, canDate: day(no + 1) })) },
      },
    },
  }) as LineRecord
const night = { code: 'SX-3', name: 'Ca 3', startTime: '22:00', endTime: '06:00', crew: 'Kíp C' }
/**
 * The one window is the night after coagulation: on a sheet for the 24th, 23:20 falls on the 25th
 * and 01:10 on the 26th.
 */
const minuteOf = (record: LineRecord) => {
  const next = [{ ...night, coagDate: record.taodongDate }]
  return minuteOnSheet(record, rollingWindows(record.taodongDate!, { own: [], next }))
}
const runsOf = (no: number, batches: ProductionBatch[], sheets: LineRecord[]) =>
  troughRuns(day(no), batches, sheets, minuteOf)
const brief = (run: TroughRun | undefined) => run && [run.td, run.startAbs, run.dc, run.order]

test('the earliest start counts, and one after midnight lies on the next day', () => {
  const sheets = [sheet(24, 'MN1', [7, '23:40'], [8, '01:10']), sheet(24, 'MN2', [7, '23:20'], [9, '22:00'])]
  const { byMuong, winStartAbs, winEndAbs, maxMuong } = troughFloor(
    runsOf(24, [batch(24, [7, 8, 10])], sheets),
    day(24),
  )
  // For trough 7 MN2 at 23:20 beats MN1 at 23:40, which leaves 8 first on MN1. Trough 9 is in no
  // batch and comes from its sheet alone.
  expect([7, 8, 9, 10].map((trough) => brief(byMuong.get(trough)))).toEqual([
    [day(24), at(25, '23:20'), 'MN2', 2],
    [day(24), at(26, '01:10'), 'MN1', 1],
    [day(24), at(25, '22:00'), 'MN2', 1],
    [day(24), null, '', null],
  ])
  // Trough 9 ends when 7 starts on the same line; 7 is the last there and gets 40 minutes.
  expect([byMuong.get(9)!.endAbs, byMuong.get(7)!.endAbs]).toEqual([at(25, '23:20'), at(26, '00:00')])
  // 22:00 less the margin of 30 is 21:30; 01:10 plus 40 plus 30 is 02:20.
  expect([winStartAbs, winEndAbs, maxMuong]).toEqual([at(25, '21:30'), at(26, '02:20'), 40])
  expect([byMuong.get(8), byMuong.get(9), byMuong.get(10)].map((run) => run!.seqColor)).toEqual([
    '#1d4ed8',
    '#7c3aed',
    'rgba(15,23,42,0.72)',
  ])
  const states = ['22:59', '23:20', '23:59'].map((time) => stateAt(byMuong.get(7), at(25, time)))
  // The start minute belongs to the rolling, the end minute no longer does.
  expect([...states, stateAt(byMuong.get(7), at(26, '00:00'))]).toEqual(['chua', 'dang', 'dang', 'da'])
})

test('a trough that still waits keeps its old latex; a rolled one was filled again', () => {
  const batches = [batch(25, [5, 6]), batch(24, [5, 6])]
  const sheets = [sheet(24, 'MN1', [6, '22:10']), sheet(25, 'MN1', [5, '22:00'])]
  const runs = mergeRuns([24, 25].map((no) => runsOf(no, batches, sheets)))
  // Trough 5 keeps the 24th although the sheet of the 25th has a time for it.
  expect([brief(runs.get(5)), brief(runs.get(6))]).toEqual([
    [day(24), null, '', null],
    [day(25), null, '', null],
  ])

  const row = { dc: 'MN2', tgBatDau: '22:30', startAbs: at(25, '22:30') }
  addTyped(runs, [
    { ...row, muong: 5, td: day(24) },
    { ...row, muong: 6, td: day(24) }, // the latex of another day
    { ...row, muong: 9, td: day(24), startAbs: null },
  ])
  expect([5, 6, 9].map((trough) => runs.get(trough)!.startAbs)).toEqual([at(25, '22:30'), null, null])

  const open = [batch(26, [9, 11], 'processing'), batch(27, [12], 'processing')]
  // Trough 9 is left out because `addTyped` put it into `runs`, even without a time; 12 lies
  // beyond the 26th, the one day added.
  expect([...pendingTroughs([...open, ...batches], [day(24), day(25)], runs).keys()]).toEqual([11])
})
