/*
 * Checks how rights from grants, records and positions are merged, and how a single permission is
 * then judged. The first test runs the whole path: `positionsOf` finds the positions, and
 * `buildRightsMap` takes them together with grants, users and default roles. The second writes the
 * finished map by hand, so that the precedence in `statusOf` is tested apart from the merging.
 */
import { expect, test } from 'vitest'
import { employeeOf } from '#nhansu/core/people'
import { buildRightsMap, positionsOf, type Status, statusOf } from './rights-map'

const user = (id: string, record = {}) => employeeOf({ id, ...record })

test('the record counts before the grant, and positions add their roles', () => {
  // An holds clerk twice, by position and by assignment, and must get it once. Binh's record names
  // no position; his comes from the separate entry below.
  const users = [
    user('an', {
      position: 'clerk',
      assignments: [{ positionId: 'clerk' }, { positionId: 'chief' }],
      appRolesCache: { vpp: { roles: ['new'], customPermissions: { denied: ['order:delete'] } } },
    }),
    user('binh'),
  ]
  const held = [{ id: '1', personnelId: 'binh', positionId: 'chief' }]
  const positions = new Map(users.map((one) => [one.id, positionsOf(one, held)]))
  expect([...positions.values()]).toEqual([['clerk', 'chief'], ['chief']])
  // An has vpp in both sources and itam in the grant alone. The record replaces the whole vpp
  // entry, so 'old' and 'x:y' must vanish while itam stays. Nobody holds 'driver', and 'gone' is
  // not among the users.
  const map = buildRightsMap(
    [
      {
        id: 'an',
        appRoles: { vpp: { roles: ['old'], customPermissions: { granted: ['x:y'] } }, itam: { roles: ['i'] } },
      },
      { id: 'gone', appRoles: { vpp: { roles: ['old'] } } },
    ],
    users,
    positions,
    [
      { positionId: 'chief', appId: 'vpp', roles: ['approver', 'new'] },
      { positionId: 'driver', appId: 'vpp', roles: ['never'] },
    ],
  )
  // 'new' is An's own role and also comes with chief: once in `roles`, but still listed in
  // `posRoles`.
  expect(map.get('an')).toMatchObject({
    vpp: { roles: ['new', 'approver'], granted: [], denied: ['order:delete'], posRoles: ['approver', 'new'] },
    itam: { roles: ['i'], posRoles: [] },
  })
  expect(map.get('binh')!.vpp!.roles).toEqual(['approver', 'new'])
  expect(map.get('gone')!.vpp!.roles).toEqual(['old'])
})

test('a denial goes before a grant, and that before the roles', () => {
  const definitions = [
    { id: '1', appId: 'vpp', roleId: 'all', permissions: ['vpp:*'] },
    { id: '2', appId: 'vpp', roleId: 'orders', permissions: ['order:*'] },
  ]
  const entry = { granted: [], denied: [], scope: {}, posRoles: [] }
  // 'missing' has no definition and must simply allow nothing. The boss carries a denial to show
  // that an admin is judged before it.
  const map = new Map([
    [
      'a',
      { vpp: { ...entry, roles: ['orders', 'missing'], granted: ['stock:see', 'stock:edit'], denied: ['stock:edit'] } },
    ],
    ['b', { vpp: { ...entry, roles: ['all'] } }],
    ['boss', { vpp: { ...entry, roles: [], denied: ['order:edit'] } }],
  ])
  // 'order:edit' is covered by 'order:*', and b's 'stock:delete' by 'vpp:*', the wildcard of the
  // application.
  const cases: [string, string, Status][] = [
    ['a', 'order:edit', 'role'],
    ['a', 'stock:see', 'granted'],
    ['a', 'stock:edit', 'denied'],
    ['a', 'stock:delete', 'none'],
    ['b', 'stock:delete', 'role'],
    ['boss', 'order:edit', 'admin'],
    ['nobody', 'order:edit', 'none'],
  ]
  for (const [id, permission, status] of cases)
    expect(statusOf({ id, role: id === 'boss' ? 'admin' : 'user' }, 'vpp', permission, map, definitions)).toBe(status)
})
