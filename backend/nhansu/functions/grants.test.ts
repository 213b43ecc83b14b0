/*
 * Runs role grants through the server functions and the `grants` job, then compares what is left
 * in the person's record, the granted roles and the log. Two of the tests move a faked clock past
 * a grant's last day to see what ends and what remains. The others cover requests made from an
 * outdated view and people who try to raise their own rights. Each test builds its own backend,
 * and the steps inside a test build on each other, so their order matters.
 */
import { expect, test, vi } from 'vitest'
import { rightsIn } from '#backend/rules/kept-rights'
import { withBackend } from '#backend/testing'
import type { Personnel } from '#records/personnel'
import { db, doc, setDoc, updateDoc } from '#utils/db'
import { fetchFunction, postFunction } from '#utils/server/functions'

/**
 * 05:00 at +07:00 is still 22:00 of the day before in UTC, so days counted in UTC would end a
 * grant one day late and fail the tests.
 */
const until = (day: string) => vi.setSystemTime(`${day}T05:00:00+07:00`)

test('a grant replaces the roles of its application, keeps the rest, and ends after its last day', async () => {
  const other = { sanluong: { roles: ['user'], scopes: { teams: ['t1'] }, customPermissions: { denied: ['a:b'] } } }
  const backend = await withBackend({ 'categoryPersonnel/lan': { hoTen: 'Lan', appRolesCache: other } })
  const rights = () => backend.documents.get<Personnel>('categoryPersonnel/lan')!.appRolesCache
  const grant = (appId: string, roles: string[], more = {}) =>
    postFunction('assignUserRoleHttp', { userId: 'lan', appId, roles, scopes: { departments: [] }, ...more })
  try {
    // Only Date is faked; real timers keep running, so code that awaits one still finishes.
    vi.useFakeTimers({ toFake: ['Date'] })
    until('2026-03-01')
    expect(await grant('sanluong', ['viewer'], { expiryDate: '2026-03-05' })).toEqual({
      success: true,
      oldRoles: ['user'],
    })
    expect(await grant('iso-hoso', ['iso_owner'])).toEqual({ success: true, oldRoles: [] })
    // No departments were sent: that is stored as `*` for `sanluong` but stays empty for
    // `iso-hoso`. The teams were not sent either, so `t1` stays, as does the denied permission.
    expect(rights()).toEqual({
      sanluong: { ...other.sanluong, roles: ['viewer'], scopes: { teams: ['t1'], departments: ['*'] } },
      'iso-hoso': { roles: ['iso_owner'], scopes: { departments: [] } },
    })
    // An empty list of teams is a value and clears them, unlike leaving them out.
    const moved = { departments: [], teams: [] }
    // Sent without an expiry date, so the earlier 2026-03-05 still holds and ends the role below.
    await grant('sanluong', ['viewer'], { scopes: moved }) // he went to another team
    expect(rights()!.sanluong!.scopes).toEqual({ departments: ['*'], teams: [] })
    await expect(grant('sanluong', ['viewer'], { expiryDate: 'mai' })).rejects.toThrow('Hạn dùng')
    await expect(postFunction('assignUserRoleHttp', { userId: 'nobody', appId: 'vpp', roles: ['x'] })).rejects.toThrow()

    // The last day itself still counts: only a date before today is over.
    until('2026-03-05')
    await backend.runJob('grants')
    expect(rights()!.sanluong!.roles).toEqual(['viewer'])
    until('2026-03-06')
    await backend.runJob('grants')
    // `user` does not return, because the grant of `viewer` had replaced it. What was denied to
    // the person himself outlives the role, and `iso-hoso` has no last day.
    expect(rights()).toEqual({
      sanluong: { customPermissions: { granted: [], denied: ['a:b'] } },
      'iso-hoso': { roles: ['iso_owner'], scopes: { departments: [] } },
    })
    // Matching an array also fixes its length: one entry, so the run on the last day itself logged
    // nothing.
    expect(backend.documents.list('permissionAuditLogs')).toMatchObject([{ data: { action: 'REVOKE_ROLE' } }])
    await postFunction('removeUserRoleHttp', { userId: 'lan', appId: 'iso-hoso' })
    // With no permissions of his own there, the whole entry goes.
    expect(rights()).not.toHaveProperty('iso-hoso')
  } finally {
    vi.useRealTimers()
  }
})

test('a role that is lent until a day leaves what its holder had before', async () => {
  const own = { roles: ['viewer'], scopes: { teams: ['t1'] } }
  const backend = await withBackend({ 'categoryPersonnel/lan': { hoTen: 'Lan', appRolesCache: { sanluong: own } } })
  const rights = () => backend.documents.get<Personnel>('categoryPersonnel/lan')!.appRolesCache!.sanluong
  const grant = (roles: string[], expiryDate?: string, departments: string[] = []) =>
    postFunction('assignUserRoleHttp', { userId: 'lan', appId: 'sanluong', roles, expiryDate, scopes: { departments } })
  try {
    vi.useFakeTimers({ toFake: ['Date'] })
    until('2026-12-20')
    // Only `manager` is new and therefore lent; `viewer` was held before and is kept as lasting.
    await grant(['viewer', 'manager'], '2026-12-31')
    // No date is sent: the last day stays 2026-12-31 for `manager`, while `editor` joins the
    // lasting roles.
    await grant(['viewer', 'manager', 'editor']) // a request that was approved
    until('2027-01-01')
    const left = ['viewer', 'editor']
    // Read before the job runs: the lent role stops counting as soon as the day is over, even
    // while the record still lists it.
    const roles = [...rightsIn(backend.store, 'lan')].filter((one) => one.startsWith('role.'))
    expect(roles).toEqual(left.map((role) => `role.sanluong.${role}`))
    await backend.runJob('grants')
    expect(rights()).toEqual({ ...own, roles: left })
    expect(backend.documents.get('userRoles/lan')).toMatchObject({ appRoles: { sanluong: { roles: left } } })

    // `editor` is missing from this grant, so it is dropped from the lasting roles too.
    await grant(['viewer', 'manager'], '2027-01-31')
    // Going from `*` to `kt` takes `*` away. Nothing of the lasting departments would be left, so
    // `kt` takes their place and full access does not return in February.
    await grant(['viewer', 'manager'], '2027-01-31', ['kt']) // all other departments are taken from him
    until('2027-02-01')
    await backend.runJob('grants')
    expect(rights()).toMatchObject({ roles: ['viewer'], scopes: { departments: ['kt'] } })

    await grant(['viewer', 'manager'], '2027-02-28')
    // A last day already past keeps no lasting roles, so `viewer` goes as well, and without a run
    // of the job.
    await grant(['viewer', 'manager'], '2027-01-31') // withdrawn at once, all of it
    expect(rights()).toBeUndefined()
  } finally {
    vi.useRealTimers()
  }
})

test('a page that still shows a withdrawn role does not bring it back', async () => {
  const held = { sanluong: { roles: ['viewer', 'manager'], scopes: { departments: ['*'] } } }
  const backend = await withBackend({ 'categoryPersonnel/lan': { hoTen: 'Lan', appRolesCache: held } })
  // The roles stand in another order than in the record, and no departments stand for `*`; the
  // first grant below still accepts this as the current state.
  const seen = { roles: ['manager', 'viewer'], departments: [], teams: [], expiryDate: '' }
  const grant = (roles: string[], more = {}) =>
    postFunction('assignUserRoleHttp', { userId: 'lan', appId: 'sanluong', roles, seen, ...more })
  await grant(['viewer'])
  // `manager` is gone by now, so the same `seen` is outdated and the request is refused whole.
  await expect(grant(['viewer', 'manager'], { expiryDate: '2099-06-30' })).rejects.toThrow('Người khác vừa đổi')
  const roles = () => backend.documents.get<Personnel>('categoryPersonnel/lan')!.appRolesCache!.sanluong!.roles
  expect(roles()).toEqual(['viewer'])
  await grant(['viewer'], { seen: { ...seen, roles: ['viewer'] }, expiryDate: '2099-06-30' })
  // The roles still match, but `seen` has no expiry date while the grant before set one; that
  // alone is enough to refuse.
  await expect(grant(['viewer'], { seen: { ...seen, roles: ['viewer'] } })).rejects.toThrow('Người khác vừa đổi')
})

test('nobody gives himself rights', async () => {
  await withBackend({}, { as: { uid: 'lan', role: 'user' } })
  const body = JSON.stringify({ userId: 'lan', appId: 'nhansu', roles: ['nhan_su'] })
  expect((await fetchFunction('assignUserRoleHttp', { method: 'POST', body })).status).toBe(403)
  // The same attempt past the function, by writing documents directly: his roles, the copy in his
  // record, the definitions that roles and positions draw on, and the log.
  const refused = [
    setDoc(doc(db, 'userRoles/lan'), { appRoles: { nhansu: { roles: ['nhan_su'] } } }),
    updateDoc(doc(db, 'categoryPersonnel/lan'), { appRolesCache: { nhansu: { roles: ['nhan_su'] } } }),
    setDoc(doc(db, 'roleDefinitions/nhansu_x'), { appId: 'nhansu', permissions: ['*'] }),
    setDoc(doc(db, 'positionRoles/x_nhansu'), { positionId: 'x', roles: ['nhan_su'] }),
    setDoc(doc(db, 'permissionAuditLogs/1'), { actor: { userId: 'lan' } }),
  ]
  // allSettled waits for all of them, so a write that gets through shows up at its own place in
  // the list.
  expect((await Promise.allSettled(refused)).map(({ status }) => status)).toEqual(refused.map(() => 'rejected'))
})
