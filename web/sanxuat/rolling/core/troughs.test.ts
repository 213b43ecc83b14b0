/*
 * Checks the helpers that read trough numbers out of batches and line records. The first case
 * covers plain number work, the second which batches offer troughs on a day, and the third what
 * one record says of its rolled troughs. That record is read by three functions, so changing one
 * of its channels can shift several expectations.
 */
import { expect, test } from 'vitest'
import type { LineRecord } from '#records/line-records'
import type { ProductionBatch } from '#records/production-batches'
import {
  availableTroughs,
  blockedClears,
  recordTroughs,
  savedRollings,
  troughChoices,
  troughRanges,
  troughSplit,
} from './troughs'

test('numbers of troughs as ranges, choices and equal parts', () => {
  const ranges = (...numbers: (number | null)[]) => troughRanges(numbers).map(({ from, to }) => `${from}-${to}`)
  // A null is skipped without ending the run, so 5 and 6 still join; falling numbers never join.
  expect([ranges(1, 2, 3, 5, null, 6, 9), ranges(3, 2, 1), ranges()]).toEqual([
    ['1-3', '5-6', '9-9'],
    ['3-3', '2-2', '1-1'],
    [],
  ])
  expect(troughChoices(['5', 3, 0, 5, 'x'])).toEqual([3, 5])
  // Six troughs of 142.9 take 857.4 and leave 142.6, which is 0.3 off and so not equal.
  expect([troughSplit(1000, 250, 4), troughSplit(1000, 142.9, 7)]).toEqual([
    { last: 250, equal: true },
    { last: 142.6, equal: false },
  ])
})

test('troughs of a day: only of batches that have coagulated, and the first one that names it', () => {
  // `fields` is spread last, so it can replace the status and even the whole `stageData`.
  const batch = (id: string, fields: Partial<ProductionBatch>, ...troughs: number[]): ProductionBatch => {
    const params = { channels: troughs.map((muong) => ({ muong })), paramTGCanDuKien: '07:00' }
    const common = { id, batchNo: '', product: 'SVR3L', processStage: 'taodong', status: 'taodong_done' } as const
    return { ...common, stageData: { taodong: { params } }, ...fields }
  }
  const evening = new Date('2026-03-09T17:30:00Z') // 00:30 on the 10th in Vietnam
  const batches = [
    batch('a', { date: evening }, 4, 2),
    batch('b', { date: '2026-03-10' }, 4, 5),
    batch('c', { date: '2026-03-10', status: 'processing' }, 6),
    batch('d', { date: '2026-03-09' }, 7),
    batch('e', { date: '2026-03-10', deletedAt: evening }, 8),
    batch('f', { stageData: {}, techParams: { channels: [{ muong: 9 }] }, status: 'completed' }),
  ]
  const found = availableTroughs(batches, '2026-03-10').map(({ muong, batchNo, seq }) => [muong, batchNo, seq])
  // Batch `a` keeps trough 4, and the repeat in `b` uses up no `seq`. Batch `f` has no date and
  // therefore passes for the day asked. The empty `batchNo` falls back to the id.
  expect(found).toEqual([
    [4, 'a', 0],
    [2, 'a', 1],
    [5, 'b', 2],
    [9, 'f', 3],
  ])
})

test('a trough that a later step uses keeps its rolling', () => {
  const canmuChannels = [
    { idx: 6, tgBatDau: '06:10' }, // as older sheets have it
    { muong: 3, tgBatDau: '06:30', canDate: '2026-03-12' },
    { muong: 5 },
  ]
  const stageData: LineRecord['stageData'] = {
    canmu: { params: { canmuChannels } },
    taohat: {
      params: {
        muongThung: [
          { muong: 3, soThung: 2 },
          { muong: 5, soThung: 0 },
        ],
      },
    },
    say: { params: { trolleyDrying: [{ trolleyNo: 1, muongNos: [7] }] } },
  }
  const record: LineRecord = {
    id: 'r',
    factory: 'A3',
    date: '2026-03-11',
    shiftStartDate: '2026-03-11',
    shift: 'SX-1',
    stageData,
  }
  const where = { recDate: '2026-03-11', shift: 'SX-1' }
  expect(recordTroughs(record)).toEqual([3, 5, 7])
  // Trough 5 has a count of 0 and stays free. The record is passed twice, yet each trough is
  // reported once.
  expect(blockedClears([record, record], [7, 5, 3])).toEqual([
    { muong: 3, step: 'Băm tinh', ...where },
    { muong: 7, step: 'Sấy', ...where },
  ])
  // Entries keep the order of the channels. Trough 7 has no `canDate` and takes `shiftStartDate`;
  // 5 has no time and is missing.
  expect([...savedRollings([record]).entries()]).toEqual([
    [7, { tgBatDau: '06:10', fromRid: 'r', canDate: '2026-03-11' }],
    [3, { tgBatDau: '06:30', fromRid: 'r', canDate: '2026-03-12' }],
  ])
})
