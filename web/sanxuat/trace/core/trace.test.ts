/*
 * Follows small made-up line records through the tracing functions: the state of each stage, the
 * troughs behind chosen trolleys, and the order of a history. None of it needs a database or a
 * page.
 */
import { expect, test } from 'vitest'
import type { DryingTrolley, LineRecord } from '#records/line-records'
import { trolleysByNumber, timelineInOrder, tracedStages, troughsByRecord } from './trace'

const record = (id: string, more: Partial<LineRecord>): LineRecord => ({
  id,
  factory: 'A1',
  productionLine: 'MN1',
  ...more,
})

test('a stage is done when its trolleys went to another line, and rolling begins with the earliest trough', () => {
  // The empty start must be passed over, though as text it would sort first.
  const canmuChannels = [{ tgBatDau: '07:40' }, { tgBatDau: '' }, { tgBatDau: '07:05' }]
  const one = record('one', { currentStage: 'taohat', stageData: { canmu: { params: { canmuChannels } } } })
  const trolleyDrying = [{ trolleyNo: 4, transferred: true, fromRecordId: 'one' }]
  const other = record('two', { productionLine: 'MN2', stageData: { say: { trolleyDrying } } })
  // The record stands at taohat, so say would be pending; the trolley taken over by MN2 makes it
  // completed.
  expect(tracedStages(one, [one, other])).toMatchObject([
    { stage: 'canmu', state: 'completed', time: '07:05' },
    { stage: 'taohat', state: 'active', time: '' },
    { stage: 'say', state: 'completed', elsewhere: 'MN2' },
    { stage: 'epbanh', state: 'pending' },
    { stage: 'baogoi', state: 'pending' },
  ])
})

test('the rolling of a night began in its evening', () => {
  // Sorted as plain text, 00:30 would come first, but it belongs to the following day.
  const canmuChannels = [{ tgBatDau: '00:30' }, { tgBatDau: '22:10' }]
  const [rolling] = tracedStages(record('night', { stageData: { canmu: { params: { canmuChannels } } } }), [])
  expect(rolling!.time).toBe('22:10')
})

test('a trolley leads to its troughs, also those that another record rolled', () => {
  const trolleyDrying: DryingTrolley[] = [
    { trolleyNo: 1, muongNos: [5] },
    { trolleyNo: 2, muongNos: [8, 9], transferred: true, fromRecordId: 'far' },
    { trolleyNo: 3, muongNos: [6] },
  ]
  const one = record('one', { stageData: { say: { trolleyDrying } } })
  // "2~0213" names trolley 2 with a day. Trolley 3 is not asked for, so its trough 6 must be
  // missing below.
  const chosen = trolleysByNumber(one, ['1', '2~0213'])
  expect(troughsByRecord(one, chosen)).toEqual(
    new Map([
      ['one', new Set([5])],
      ['far', new Set([8, 9])],
    ]),
  )
})

test('a history begins with what has no time', () => {
  const entries = [
    { action: 'b', timestamp: '2026-03-05T08:00' },
    { action: 'a', timestamp: '2026-03-05T07:00' },
    { action: '?' },
  ]
  // A missing time counts as empty text, which sorts before any date.
  expect(timelineInOrder(entries).map(({ action }) => action)).toEqual(['?', 'a', 'b'])
})
