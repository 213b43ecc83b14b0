/*
 * Runs small made-up persons through the garden's permission functions, one named table row for
 * each case. The helpers fill the person's sanluong entry, where those functions look for roles,
 * team scopes and granted or denied permissions, while the suite's administrator has only a role.
 * Expected answers stand last in a row, so a changed precedence shows up under the name of its
 * case.
 */
import { expect, test } from 'vitest'
import type { AppRights } from '#records/personnel'
import { hasRight } from '#utils/account/rights'
import { mayEditCatalogs, maySeeAllTeams, maySeeRoutes, maySupervise, ownTeams, seesPay } from './rights'

const with_ = (sanluong: AppRights, more = {}) => ({ role: 'user' as const, appRolesCache: { sanluong }, ...more })
const granted = (...names: string[]) => with_({ customPermissions: { granted: names } })
/**
 * Grants giamsat:view beside each denial, so that a denial has to win against a permission that
 * would otherwise open the way.
 */
const denied = (...names: string[]) => with_({ customPermissions: { denied: names, granted: ['giamsat:view'] } })
const admin = { role: 'admin' as const }

test.each([
  ['nobody', undefined, false, false],
  ['an administrator', admin, true, true],
  ['a manager of the garden page', with_({ roles: ['manager'] }), true, true],
  ['a viewer', with_({ roles: ['viewer'] }), false, true],
  ['somebody with all teams', with_({ scopes: { teams: ['*'] } }), false, true],
  ['a team leader', with_({ scopes: { teams: ['J'] } }), false, false],
])('catalogs: %s', (_, person, edits, sees) => {
  expect([mayEditCatalogs(person), maySeeAllTeams(person)]).toEqual([edits, sees])
})

test('a team is in charge only by its name, not by "all"', () => {
  expect(ownTeams(with_({ scopes: { teams: ['*', 'J'] } }))).toEqual(['J'])
})

test.each([
  ['a viewer of the garden', ['garden.see'], [true, true, true]],
  ['who keeps the files of a unit', ['files.keep:J'], [true, true, false]],
  ['a team leader', ['garden.doi:J'], [true, true, false]],
  ['who has a reception point', ['garden.to:K1'], [true, false, true]],
  ['a laboratory technician', ['staff', 'laboratory.work', 'open.sanluong'], [false, false, false]],
])('pay of anybody, of team J, of point K1: %s', (_, rights, sees) => {
  // Without a tapper the question is about "*", and one team or point held is enough for it:
  // garden.doi:J gives true for anybody and for J, but false for K1.
  const may = (right: string) => hasRight(new Set(rights), right, true)
  const [ofJ, ofK1] = ['J', 'K'].map((team) => ({ idphongban: team, idbophan: `${team}1` }))
  expect([seesPay(may), seesPay(may, ofJ), seesPay(may, ofK1)]).toEqual(sees)
})

test.each([
  ['denied goes before the list of accounts', denied('giamsat:view'), { users: ['u1'] }, false],
  ['granted needs no list', granted('giamsat:view'), undefined, true],
  ['a further position counts', { concurrentPositions: [{ departmentId: 'kt' }] }, { phongban: ['kt'] }, true],
  ['an administrator needs it too', admin, { phongban: ['kt'] }, false],
])('supervision: %s', (_, person, grant, may) => {
  expect(maySupervise(person, 'u1', grant)).toBe(may)
})

// A denied route is a definite false, and ?? goes on to giamsat:view only after undefined. The
// third person is therefore refused although supervision is granted.
test.each([
  ['denied, but an administrator', { ...denied('lotrinhxe:view'), ...admin }, false, true],
  ['denied, but sees all teams', denied('lotrinhxe:view'), true, true],
  ['denied goes before supervision', denied('lotrinhxe:view'), false, false],
  ['supervision alone', granted('giamsat:view'), false, true],
  ['nothing', {}, false, false],
])('vehicle routes: %s', (_, person, all, may) => {
  expect(maySeeRoutes(person, all)).toBe(may)
})
