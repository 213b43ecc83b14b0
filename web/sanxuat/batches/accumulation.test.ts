/*
 * Takes one stored froth total through gathering, batch making, a conflict and a change of
 * factory. The steps share the test backend's documents and the replaced toast, so their order
 * matters: each starts from the total the last one left.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import type { ProductionBatch } from '#records/production-batches'
import { processing } from '#sanxuat/processing/processing-state'
import { modules, publish } from '#utils/modules'
import * as batchList from './batch-list'
import { accumulateNow, createSVR5FromAccum } from './accumulation'
import * as dialog from '#components/dialog'

/**
 * Read before the test publishes its own values, so that afterAll can put these back.
 */
const { currentFactory, currentUser, showToast } = modules
afterAll(() => {
  processing.workspace = ''
  publish({ currentFactory, currentUser, showToast })
})

test('froth gathers from several machines, and makes one batch of all that is there by then', async () => {
  vi.spyOn(batchList, 'loadBatches').mockResolvedValue() // other files would find its rows
  const { documents } = await withBackend()
  const told: string[] = []
  publish({
    currentFactory: 'A1',
    currentUser: { id: 'tester', role: 'admin' },
    showToast: (text: string) => told.push(text),
  })
  processing.workspace = 'muNuoc'
  const add = (kg: number) => accumulateNow('A1', 'muNuoc', kg, { id: 'tester' })
  const total = () => documents.get('coagulumStorage/A1_muNuoc')?.totalKl

  // Taking away from an empty store must not leave a negative total.
  await add(-120)
  expect(total()).toBeUndefined()
  // Both start before either is awaited; 3000 + 100 = 3100 shows that neither overwrites the
  // other.
  await Promise.all([add(3000), add(100)])
  expect(total()).toBe(3100)

  await modules.loadCoagAccumulation!()
  const asked = vi.spyOn(dialog, 'showConfirm')
  // Adds 50 before answering yes, so the batch must take 3100 + 50 = 3150, not the 3100 loaded
  // earlier.
  asked.mockImplementation(() => add(50).then(() => true)) // while the question stands open
  await createSVR5FromAccum()
  const batches = () => documents.list<ProductionBatch>('productionBatches').map(({ data }) => data)
  expect(batches()).toMatchObject([{ product: 'SVR5', status: 'active', inputWeight: 3150, lineGroup: 'muNuoc' }])
  expect(total()).toBe(0)

  await add(90)
  await modules.loadCoagAccumulation!()
  // The store falls from the loaded 90 to 0, so even a confirmed creation must fail and leave one
  // batch.
  await add(-90) // used on another machine
  asked.mockResolvedValue(true)
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await createSVR5FromAccum()
  expect(batches()).toHaveLength(1)
  expect(told).toEqual(['Tạo hồ SVR 5 thành công!', 'Lỗi tạo hồ: Mương tích lũy đã được dùng trên máy khác.'])

  // Another factory is chosen, and its own channel is still being read.
  await add(60)
  await modules.loadCoagAccumulation!()
  publish({ currentFactory: 'A3' })
  // Forgets the earlier questions, which would otherwise fail the last expectation.
  asked.mockClear()
  await createSVR5FromAccum()
  expect(asked).not.toHaveBeenCalled()
})
