/*
 * Stores 900 batches in a test backend, fills the shared batch list for a recent day, then picks
 * two old days and expects the batch of each to turn up. The steps build on each other: the list
 * must already be filled before the old days are read around.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { PRODUCTION_BATCHES } from '#records/production-batches'
import { batches, liveLists, processing } from '#sanxuat/processing/processing-state'
import { addDays } from '#utils/dates'
import { modules, publish } from '#utils/modules'
import { getFilteredBatchesForStep, loadBatches, readAround, wholeList } from './batch-list'

/**
 * Read before beforeAll publishes 'A1', so that afterAll can put the earlier factory back.
 */
const { currentFactory } = modules
beforeAll(() => {
  publish({ currentFactory: 'A1' })
})
afterAll(() => {
  liveLists.batches?.stop()
  batches.length = 0
  processing.date = ''
  publish({ currentFactory })
})

test('the batches of a day of years ago are there when the day is chosen, however many are newer', async () => {
  const first = '2019-05-10'
  const made = Array.from({ length: 900 }, (_, at) => {
    // One batch every second day: the last, H899, falls 1798 days after the first, on 2024-04-11.
    const day = addDays(first, at * 2)
    const [date, createdAt] = [new Date(`${day}T00:00:00Z`), new Date(`${day}T05:00:00Z`)]
    return [`${PRODUCTION_BATCHES}/b${at}`, { factory: 'A1', batchNo: `H${at}`, date, createdAt }]
  })
  await withBackend(Object.fromEntries(made))
  processing.date = '2024-04-01'
  await loadBatches()
  await wholeList()
  // 100 of the 900 stay out of the list.
  expect(batches).toHaveLength(800)
  processing.date = first
  await readAround(first)
  await vi.waitFor(() => expect(getFilteredBatchesForStep()).toMatchObject([{ batchNo: 'H0' }]))
  processing.date = addDays(first, 20) // newer than what the list has by now, older than the newest
  await readAround(processing.date)
  // Twenty days at two days a batch gives index 10.
  expect(getFilteredBatchesForStep()).toMatchObject([{ batchNo: 'H10' }])
})
