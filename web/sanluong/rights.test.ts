/*
 * Checks which teams, points and records a person reaches through the rights and the two manager
 * maps. These maps, `TOS` and the published flags are shared by the whole program, so each test
 * starts from four known points and the state is emptied again afterwards.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { setCurrentUser } from '#utils/current-user'
import { me } from '#utils/me'
import { modules, publish } from '#utils/modules'
import { Permissions } from '#utils/account/permissions'
import { ALL } from '#utils/account/rights'
import { refill, TOS } from './page'
import {
  mayEditPanel,
  hasScope,
  teamManagers,
  seesOnlyOwnTeams,
  myPoints,
  teamsInScope,
  pointManagers,
  guardEdit,
  isInScope,
} from './rights'

/**
 * Kept from before `be` publishes a silent one, so that `afterEach` can put it back.
 */
const { showToast } = modules
const point = (idbophan: string, idphongban: string) => ({ id: idbophan, idbophan, idphongban })

/**
 * The permissions are taken before `publish`, because `CAN_EDIT` and `CAN_VIEW_ALL` are plain
 * values worked out at that moment.
 */
function be(role: 'user' | 'admin') {
  setCurrentUser('me', { role })
  Permissions.take(role === 'admin' ? [ALL] : [])
  publish({ CAN_EDIT: me.may('garden.edit'), CAN_VIEW_ALL: me.sees('garden.see'), showToast: () => {} })
}
beforeEach(() => {
  publish({ __RO_ACTIVE__: false }) // an earlier file may have left it
  refill(TOS, [point('J1', 'J'), point('J2', 'J'), point('K1', 'K'), point('K2', 'K')])
})
afterEach(() => {
  refill(TOS, [])
  delete teamManagers.me
  delete pointManagers.me
  publish({ currentUser: undefined, CAN_EDIT: undefined, CAN_VIEW_ALL: undefined, __RO_ACTIVE__: false, showToast })
})

test('a team leader sees the team, its points, and single points of other teams', () => {
  be('user')
  expect([seesOnlyOwnTeams(), hasScope()]).toEqual([true, false])
  teamManagers.me = ['J']
  pointManagers.me = ['K2', 'J1']
  expect(hasScope()).toBe(true)
  // J1 comes in twice, through team J and by itself, and is listed once.
  expect(myPoints()).toEqual(['J1', 'J2', 'K2'])
  expect(teamsInScope()).toEqual(['J', 'K'])
  const records = [{ idphongban: 'J' }, { idphongban: 'K', idbophan: 'K1' }, { idphongban: 'K', idbophan: 'K2' }, {}]
  expect(records.map(isInScope)).toEqual([true, false, true, false])
  expect(records.map(mayEditPanel)).toEqual([true, false, true, false])
  expect(guardEdit()).toBe(false)
})

test('an auditor sees what an administrator sees, and gets nothing that writes', () => {
  be('admin')
  expect([teamsInScope(), guardEdit()]).toEqual([null, true])
  publish({ __RO_ACTIVE__: true })
  // Signing in again works out `CAN_EDIT` anew under the read-only flag; the value published
  // earlier would still be true.
  be('admin')
  expect([modules.CAN_EDIT, seesOnlyOwnTeams(), hasScope()]).toEqual([false, false, true])
  expect([guardEdit(), mayEditPanel({ idphongban: 'J' })]).toEqual([false, false])
})
