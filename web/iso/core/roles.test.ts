/*
 * Pins which source of rights decides: an entry under the application's name shuts out the older
 * lists even when its own list is empty, and an admin holds whatever role is asked.
 */
import { expect, test } from 'vitest'
import { holdsIsoRole } from './roles'

test('the older lists count only without an entry of the rights administration', () => {
  const owner = (person: object) => holdsIsoRole(person, 'iso_owner')
  expect(owner({ appRolesCache: { 'iso-hoso': { roles: [] } }, roles: ['iso_owner'] })).toBe(false)
  expect(owner({ appRolesCache: { 'iso-hoso': { roles: ['iso_owner'] } } })).toBe(true)
  expect(owner({ roles: [], isoRoles: ['iso_owner'] })).toBe(false)
  expect(owner({ isoRoles: ['iso_owner'] })).toBe(true)
  expect(holdsIsoRole({ role: 'admin' }, 'whatever')).toBe(true)
})
