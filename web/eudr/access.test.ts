/*
 * Exercises EudrAccess and EudrChannels against a test backend. The checks answer from state
 * loaded earlier, so a document changed in the backend shows only after `EudrAccess.load()` for
 * the switch or `Permissions.loadRights()` for the user's rights. The first test walks one user
 * through control off, control on, a role by position, partner and administrator, each step
 * building on the documents of the one before. The second lays a stored channel configuration over
 * the built-in one and then saves a changed one.
 */
import { afterEach, expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { ACCESS_SWITCH, CHANNELS } from '#records/channels'
import { PERSONNEL } from '#records/personnel'
import { setCurrentUser } from '#utils/current-user'
import { modules } from '#utils/modules'
import { Permissions } from '#utils/account/permissions'
import { EudrAccess } from './access'
import { EudrChannels } from './channels'

/**
 * Taken while the module loads, before a test calls `setCurrentUser`, so that `afterEach` can put
 * it back.
 */
const before = modules.currentUser
afterEach(() => {
  modules.currentUser = before
  modules.eudrIsPartner = undefined
  Permissions.clearCache()
})

const eudr = { roles: ['exporter'], scopes: { factories: ['A1'] }, customPermissions: { granted: ['lots:delete'] } }

test('rights bind the staff of the company once the control is on', async () => {
  const backend = await withBackend({}, { as: { uid: 'lan', role: 'user' } })
  setCurrentUser('lan', { role: 'user', appRolesCache: { eudr } })
  await EudrAccess.load()
  // No switch is stored, so `load` sets control to off and `free()` lets her act even at A3,
  // though her record names only A1.
  expect(EudrAccess.canAt('containers:delete', 'A3')).toBe(true)
  await Permissions.loadRights(20_000)
  expect(EudrAccess.isEntrusted()).toBe(false) // nobody has given her work here
  // Until now only the client's copy of her record held the roles. `isEntrusted` turns true once
  // the stored record has them and the rights are loaded again.
  backend.documents.update(`${PERSONNEL}/lan`, { appRolesCache: { eudr } })
  await Permissions.loadRights(20_000)
  expect(EudrAccess.isEntrusted()).toBe(true)

  await expect(EudrAccess.setControlled(false)).rejects.toThrow() // not for those whom it binds
  backend.documents.set(ACCESS_SWITCH, { enabled: true })
  await EudrAccess.load()
  // `canAt` asks for the permission first and the factory second: `lots:delete` passes both at A1
  // and fails on the factory at A3, while `containers:delete` fails on the permission although A1
  // is allowed.
  expect(EudrAccess.canAt('lots:delete', 'A1')).toBe(true)
  expect(EudrAccess.canAt('lots:delete', 'A3')).toBe(false)
  expect(EudrAccess.canAt('containers:delete', 'A1')).toBe(false)
  expect(EudrAccess.allowedFactories()).toEqual(['A1'])
  // By whatever way a role came to her: the server's answer counts.
  backend.documents.set('positionRoles/clerk_eudr', { positionId: 'clerk', appId: 'eudr', roles: ['packer'] })
  backend.documents.set('roleDefinitions/eudr_packer', {
    appId: 'eudr',
    roleId: 'packer',
    permissions: ['containers:*'],
  })
  // The position leads to the role: `clerk` is given `packer`, and `packer` holds `containers:*`,
  // which covers `containers:view` but not `dds:view`.
  backend.documents.update(`${PERSONNEL}/lan`, { positionId: 'clerk' })
  await Permissions.loadRights(20_000)
  expect([EudrAccess.can('containers:view'), EudrAccess.can('dds:view')]).toEqual([true, false])

  modules.eudrIsPartner = true
  expect(EudrAccess.canAt('containers:delete', 'A3')).toBe(true)
  // Has to be false again, or the administrator's check below would pass for the partner's reason.
  modules.eudrIsPartner = false
  backend.documents.update(`${PERSONNEL}/lan`, { role: 'Admin' })
  await Permissions.loadRights(20_000)
  expect(EudrAccess.can('dds:approve')).toBe(true)

  // The switch is kept in a variable of the access module that `afterEach` does not touch; loading
  // with the document gone sets it back to off.
  backend.documents.delete(ACCESS_SWITCH)
  await EudrAccess.load()
})

test('a stored channel lies over the built-in one, and nobody can add another', async () => {
  const profiles = { eudr: { requireEori: false }, third: { label: 'X' } }
  await withBackend({ [CHANNELS]: { profiles, globals: { containerShipsWarehouse: false } } })
  await EudrChannels.load()
  expect(EudrChannels.profile('eudr')).toMatchObject({ requireEori: false, requireDDS: true, short: 'EUDR' })
  expect(EudrChannels.keys()).toEqual(['eudr', 'standard'])
  expect(EudrChannels.shipsWarehouse()).toBe(false)

  EudrChannels.set('standard')
  expect([EudrChannels.match({}), EudrChannels.match({ channel: 'standard' })]).toEqual([false, true])
  expect(EudrChannels.showsStatements()).toBe(false)
  EudrChannels.set('all')
  const changed = {
    eudr: EudrChannels.profile('eudr'),
    standard: { ...EudrChannels.profile('standard'), prefix: 'TH-' },
  }
  // What is saved counts at once: the next lines see the new prefix and the changed global without
  // another `load`.
  await EudrChannels.saveConfig(changed, { containerShipsWarehouse: true })
  expect(EudrChannels.genCode('standard')).toMatch(/^TH-\d{6}-\w{6}$/)
  expect(EudrChannels.shipsWarehouse()).toBe(true)
})
