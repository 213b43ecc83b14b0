/*
 * Fails the first load of the factories, then lets the network return, checking the list's state
 * and the choices offered.
 */
import { expect, test, vi } from 'vitest'
import { networkReturns, withBackend } from '#backend/testing'
import { db, disableNetwork } from '#utils/db'
import { factoryChoices, loadFactories, stateOf } from './organisation'
import { factories } from './page'

test('factories that a slow network did not bring can be chosen once it answers', async () => {
  await withBackend({ 'categoryDepartments/a': { code: 'NM1', name: 'Nhà máy Veloa' } })
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')))
  await disableNetwork(db)
  await loadFactories()
  expect([stateOf(factories), factoryChoices()]).toEqual(['failed', []])
  await networkReturns()
  // `readLater` starts the second load, so the test has no promise to await and polls instead.
  await expect.poll(factoryChoices, { timeout: 5000 }).toEqual([{ value: 'NM1', label: 'Nhà máy Veloa' }])
})
