/*
 * Runs the repair of moved sheets against a test backend holding two sheets of one coagulation
 * day, and reads their dates afterwards. The question is answered with yes by a spy, since the
 * repair writes nothing without it.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import * as dialog from '#components/dialog'
import { modules, publish } from '#utils/modules'
import { returnMovedSheets } from './console-tools'

const { currentFactory, currentUser, showToast } = modules
// Puts back what was read from `modules` before the test published its own values.
afterAll(() => publish({ currentFactory, currentUser, showToast }))

test('a sheet that was moved goes back to its day; that of the night stays on the day on which the night ended', async () => {
  publish({ currentFactory: 'A1', currentUser: { id: 'tester', role: 'admin' }, showToast: () => {} })
  vi.spyOn(dialog, 'showConfirm').mockResolvedValue(true)
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Both sheets bear the same date, so only their record codes can tell them apart.
  const sheet = { factory: 'A1', productionLine: 'MN1', taodongDate: '2026-12-30', date: '2027-01-01' }
  const { documents } = await withBackend({
    'productionLineRecords/moved': { ...sheet, shift: 'SX-1', recordCode: 'MN1-SX1-20261231' },
    'productionLineRecords/night': { ...sheet, shift: 'SX-3', recordCode: 'MN1-SX3-20270101' },
  })
  await returnMovedSheets('2026-12-30', '2026-12-31')
  expect(documents.get('productionLineRecords/moved')).toMatchObject({ date: '2026-12-31' })
  expect(documents.get('productionLineRecords/night')).toMatchObject({ date: '2027-01-01' })
})
