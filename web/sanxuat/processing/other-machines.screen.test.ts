/*
 * Checks that changes committed straight to the backend, as another machine would make them, reach
 * the open tab without a new load. Each test loads once, looks at the state before, commits, and
 * then waits up to five seconds for the change to show. The day, stage and line group set in
 * `beforeAll` hold for both tests.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import type { LineRecord } from '#records/line-records'
import { modules, publish } from '#utils/modules'
import { TabMES } from './processing'
import { lineRecords, liveLists, processing } from './processing-state'
import { loadPlans, rollingWindowsOf } from './shift-windows'

const before = { currentFactory: modules.currentFactory, currentUser: modules.currentUser }
beforeAll(() => {
  publish({ currentFactory: 'A1', currentUser: { id: 'tester', role: 'admin' } as never })
  Object.assign(processing, { date: '2026-03-10', stage: 'canmu', workspace: 'muNuoc' })
})
afterAll(() => {
  // The lists keep listening after a test, so they are stopped before their rows are emptied.
  for (const list of Object.values(liveLists)) list?.stop()
  lineRecords.length = 0
  Object.assign(processing, { date: '', stage: 'xulymu', workspace: '' })
  publish({ ...before, __RO_ACTIVE__: false })
})

test('a shift that is planned on another machine is known to the tables that are open', async () => {
  const { documents } = await withBackend({})
  modules._invalidateSchedDoc!()
  await loadPlans()
  // Empty before the commit, so the shift found later can only have come with it.
  expect(rollingWindowsOf('MN1', '2026-03-09')).toEqual([])
  // The plan is stored under 2026-03-10, the day in view, but is looked up by its coagulation day,
  // 2026-03-09.
  const shift = { code: 'SX-1', name: 'Ca 1', startTime: '06:00', endTime: '14:00', coagDate: '2026-03-09' }
  documents.commit([{ set: 'shiftSchedules/A1_2026-03-10', data: { lineSchedules: { muNuoc: [shift] } } }])
  await vi.waitFor(() => expect(rollingWindowsOf('MN1', '2026-03-09')).toMatchObject([{ code: 'SX-1' }]), 5000)
})

test('who only watches sees the sheets of other machines as they come, also where others type', async () => {
  const sheet = { factory: 'A1', date: '2026-03-10', productionLine: 'MN1', recordCode: 'one' }
  const { documents } = await withBackend({ 'productionLineRecords/r': sheet })
  publish({ __RO_ACTIVE__: true })
  await TabMES.loadLineRecords()
  const codes = () => lineRecords.map(({ recordCode }: LineRecord) => recordCode)
  expect(codes()).toEqual(['one'])
  documents.update('productionLineRecords/r', { recordCode: 'two' })
  await vi.waitFor(() => expect(codes()).toEqual(['two']), 5000)
})
