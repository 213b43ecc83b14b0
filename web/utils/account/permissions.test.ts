/*
 * Fills a test back end with role definitions, position roles and personnel, then asks
 * `Permissions` what follows from them. The cases go from answers out of memory, through joined
 * position roles and live changes, to a start with only part of a list in the cache. `Permissions`
 * keeps its state in the module, so each test sets its own person and the cache is cleared
 * afterwards.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import type { AppRights } from '#records/personnel'
import { setCurrentUser } from '#utils/current-user'
import { collection, db, disableNetwork, enableNetwork, onSnapshot, query, where } from '#utils/db'
import { Permissions, readAwaited } from './permissions'

// This also ends the live listeners, which could otherwise put the former person back during the
// next test.
afterEach(() => Permissions.clearCache())

/**
 * Two roles for `vpp` and one for `itam`: enough to see that a role counts in its own application
 * only, and that a partial read is not the whole list.
 */
const roles = {
  'roleDefinitions/vpp_duyet': { appId: 'vpp', roleId: 'duyet', permissions: ['approve:*', 'report:view'] },
  'roleDefinitions/vpp_all': { appId: 'vpp', roleId: 'all', permissions: ['*'] },
  'roleDefinitions/itam_duyet': { appId: 'itam', roleId: 'duyet', permissions: ['device:lock'] },
}

test('what is denied to a person goes before what is granted, and that before the roles', async () => {
  await withBackend(roles)
  await Permissions.loadRoleDefinitionsFromFirestore(db)
  const person = (vpp: AppRights, role = 'user') =>
    Permissions.initFromUserData({ uid: 'u', role, appRolesCache: { vpp } })
  // In the third row the role's `approve:*` covers `approve:lddv`, but the denial wins: true by
  // role, false with overrides. In the fifth the grant `approve:*` is compared as plain text, so
  // it does not cover `approve:lddv`.
  const cases: [AppRights, permission: string, byRole: boolean, withOverrides: boolean][] = [
    [{ roles: ['duyet'] }, 'approve:lddv', true, true],
    [{ roles: ['duyet'] }, 'report:export', false, false],
    [{ roles: ['duyet'], customPermissions: { denied: ['approve:lddv'] } }, 'approve:lddv', true, false],
    [{ customPermissions: { granted: ['report:export'] } }, 'report:export', false, true],
    [{ customPermissions: { granted: ['approve:*'] } }, 'approve:lddv', false, false],
    [{ customPermissions: { granted: ['a:b'], denied: ['a:b'] } }, 'a:b', false, false],
    [{ roles: ['unknown', 'all'] }, 'anything', true, true],
  ]
  for (const [rights, permission, byRole, withOverrides] of cases) {
    person(rights)
    const answers = [
      Permissions.hasPermission('vpp', permission),
      Permissions.hasPermissionWithOverrides('vpp', permission),
    ]
    expect(answers, `${JSON.stringify(rights)} ${permission}`).toEqual([byRole, withOverrides])
    // The person has no entry for `itam`, so nothing held in `vpp` may count there.
    expect(Permissions.hasPermissionWithOverrides('itam', permission)).toBe(false)
  }
  // The role gives `approve:*` and `report:view`; the grant adds `x:y` at the end and the denial
  // takes `report:view` out.
  person({ roles: ['duyet'], customPermissions: { granted: ['x:y'], denied: ['report:view'] } })
  expect(Permissions.getEffectivePermissions('vpp')).toEqual(['approve:*', 'x:y'])
  // An administrator is answered before the denials are read.
  person({ customPermissions: { denied: ['a:b'] } }, 'admin')
  expect(Permissions.hasPermissionWithOverrides('vpp', 'a:b')).toBe(true)
  expect(Permissions.getEffectivePermissions('vpp')).toEqual(['*'])
  Permissions.clearCache()
  expect([Permissions.isGlobalAdmin(), Permissions.hasAppRole('vpp', 'duyet')]).toEqual([false, false])
  expect(setCurrentUser('u', { role: ' Admin' as 'admin' }).role, 'pages ask for the role by its name').toBe('admin')
})

test('roles of a position join those of the person and survive a change of the record', async () => {
  const { documents } = await withBackend(
    {
      'positionRoles/1': { positionId: 'p1', appId: 'vpp', roles: ['supervisor'] },
      'positionRoles/2': { positionId: 'p1', appId: 'itam', roles: ['admin', 'supervisor'] },
    },
    { as: { uid: 'u', role: 'user' } },
  )
  // `admin` comes from the person and from the position, and must appear once after the merge.
  const itam = { roles: ['admin'], scopes: { teams: ['t1'], factories: ['*'] } }
  const user = { uid: 'u', positionId: 'p1', role: 'user', appRolesCache: { itam } }
  Permissions.initFromUserData(user)
  await Permissions.loadPositionBasedRoles(db)
  Permissions.mergePositionRolesIntoCache()
  expect(Permissions.getAppRoles('itam')).toEqual(['admin', 'supervisor'])
  expect(Permissions.getAppRoles('vpp')).toEqual(['supervisor'])
  expect(Permissions.canManageDepartment('vpp', 'd1', ['supervisor'])).toBe(false) // a position gives no scopes
  expect(['t1', 't2'].map((team) => Permissions.hasTeamScope('itam', team))).toEqual([true, false])
  expect(Permissions.hasFactoryScope('itam', 'A4')).toBe(true)

  const changed = vi.fn()
  Permissions.subscribeToUserPermissions(db, 'u', changed)
  // The first snapshot has to be in before the update, so that the update arrives as a change to a
  // known person.
  await vi.waitFor(() => expect(changed).toHaveBeenCalled())
  documents.update('categoryPersonnel/u', { appRolesCache: { itam: { roles: ['viewer'] } } })
  // The person's own roles come first: `viewer` replaces his former `admin`, and the position then
  // adds `admin` and `supervisor` again.
  await vi.waitFor(() => expect(Permissions.getAppRoles('itam')).toEqual(['viewer', 'admin', 'supervisor']))
  expect(Permissions.getAppRoles('vpp')).toEqual(['supervisor'])
})

test('an auditor is shown what an administrator is shown, also from the server function and live', async () => {
  await withBackend({}, { as: { uid: 'giam', role: 'auditor' } })
  // The role is read on two paths, from the server function here and from the personnel record
  // below; both must show the auditor as an administrator.
  await Permissions.loadCurrentUserPermissions()
  expect(Permissions.isGlobalAdmin()).toBe(true)
  const changed = vi.fn()
  Permissions.subscribeToUserPermissions(db, 'giam', changed)
  await vi.waitFor(() => expect(changed).toHaveBeenCalled())
  expect(Permissions.isGlobalAdmin()).toBe(true)
})

test('without a network a part of the rights does not pass for all of them, and the network brings them', async () => {
  // Without an `appId` the second document matches the query by position but not the one by
  // application, so the cache will hold one of the two.
  const position = { positionId: 'p9', roles: ['duyet'] }
  await withBackend({ ...roles, 'positionRoles/1': { ...position, appId: 'vpp' }, 'positionRoles/2': position })
  const known = () => [Permissions.getAppRoles('vpp'), Permissions.getRoleDefinitions('vpp').length]
  const seen = ['positionRoles', 'roleDefinitions'].map((name) => {
    const some = query(collection(db, name), where('appId', '==', 'vpp'))
    return new Promise<() => void>((done) => {
      // Waits for an answer from the server. The listener then stays open, which keeps its
      // documents in the cache while the network is off.
      const end = onSnapshot(some, ({ metadata }) => metadata.fromCache || done(() => end()))
    })
  })
  const stops = await Promise.all(seen)
  Permissions.initFromUserData({ uid: 'u', positionId: 'p9', role: 'user' })
  await disableNetwork(db)
  try {
    await Permissions.loadPositionBasedRoles(db)
    // Nothing was loaded, yet merging marks the roles as merged, and so `readAwaited` joins them
    // once they arrive.
    Permissions.mergePositionRolesIntoCache()
    await Permissions.loadRoleDefinitionsFromFirestore(db)
    // Role definitions may have been read whole by the tests before.
    expect(Permissions.getAppRoles('vpp')).toEqual([])
  } finally {
    // In `finally`, so that a failed expectation does not leave the tests after it without a
    // network.
    await enableNetwork(db)
    for (const stop of stops) stop()
  }
  // Repeated until it holds: a read that still comes from the cache stays noted, and the next
  // round tries it again.
  const whole = async () => {
    await readAwaited()
    expect(known()).toEqual([['duyet'], 2])
  }
  await vi.waitFor(whole, 15_000)
})
