/*
 * Reads one stored and one missing plan, cuts the network and reads again, so that the answers
 * have to come from the device.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { db, disableNetwork, enableNetwork } from '#utils/db'
import { forgetPlans, shiftPlan } from './shift-plans'

test('a tablet that is started while the network is away knows the shifts that it has read', async () => {
  const plan = { factory: 'A4', date: '2026-12-31', lineSchedules: { muTap: [{ code: 'SX-3', startTime: '22:00' }] } }
  await withBackend({ 'shiftSchedules/A4_2026-12-31': plan })
  const read = (day: string) => shiftPlan(`A4_${day}`)
  await Promise.all([read('2026-12-31'), read('2027-01-01')])
  // Otherwise the promises in memory would answer, and the copy on the device would not be tried.
  forgetPlans()
  await disableNetwork(db)
  try {
    expect(await read('2026-12-31')).toMatchObject(plan)
    // Known to have no plan, which differs from a day that was never read.
    expect(await read('2027-01-01')).toBeNull()
    await expect(read('2027-01-02')).rejects.toThrow()
  } finally {
    await enableNetwork(db)
    await vi.waitFor(() => read('2027-01-02'), 15_000) // the next file's readings would wait for the client
  }
})
