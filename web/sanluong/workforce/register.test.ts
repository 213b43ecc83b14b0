/*
 * Checks the register of workers and the grants for personnel files against a test backend. The
 * first test loads catalogs and files, then clicks through the tree and compares the number on
 * each node with the length of the list. The second changes grants as an administrator, then signs
 * in as the person granted and tries reads and writes under three different grants. The register,
 * the personnel files read and the current user are state of their modules, so they outlive a
 * change of backend and must be set or read anew.
 */
import { beforeEach, expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { loadMaster } from '#sanluong/catalogs'
import { setCurrentUser } from '#utils/current-user'
import { Permissions } from '#utils/account/permissions'
import { collection, db, doc, getDoc, getDocs, query, setDoc, where } from '#utils/db'
import { mayEditWorkersOf, maySeePersonalData, hasHrGrant, rereadHrAccess } from './hr-access'
import { setHrScope, toggleHrDoi, toggleHrGrant } from './hr-permissions'
import {
  ensureRoster,
  filteredWorkers,
  fileDepartments,
  forgetRoster,
  register,
  registerNodes,
  wkTreeClick,
} from './register'

/**
 * Builds the three documents of a worker under one code. `more` goes into both the worker and the
 * file, and comes last, so a team given there replaces the empty one.
 */
const worker = (code: string, ten_nhanvien: string, more: object = {}) => ({
  [`cansanluong_workers/${code}`]: { idnhanvien: code, ten_nhanvien, ...more },
  [`sanluong_nhansu/${code}`]: { maNV: code, idphongban: '', ...more },
  [`sanluong_nhansu/${code}/private/info`]: { cccd: '001' },
})
/**
 * CN1, CN2 and CN3 bear the same name once accents, case and double spaces are ignored. CN3 has a
 * section in its file but no point, NS1 and NS2 have only a department, NS3 has no place at all,
 * and NS4 is archived.
 */
const company = {
  'cansanluong_doi/V': { ten_doi: 'Đội Veloa' },
  'cansanluong_doi/S': { ten_doi: 'Đội Sarvel' },
  'cansanluong_to/V1': { idphongban: 'V', ten_to: 'Tổ SX 1_Veloa' },
  ...worker('CN1', 'Trần An', { idphongban: 'V', idbophan: 'V1' }),
  ...worker('CN2', 'TRAN AN', { idphongban: 'V' }),
  ...worker('CN3', 'Trần  Ân', { idphongban: 'S', boPhan: 'Tổ 9' }),
  ...worker('CN4', 'Lê Bình', { idphongban: 'V', ngay_nghi_viec: '2026-01-05' }),
  ...worker('NS1', 'Võ Chi', { phongBan: 'Phòng Kỹ thuật', boPhan: 'Nông nghiệp' }),
  ...worker('NS2', 'Võ Dung', { phongBan: 'Phòng Kỹ thuật' }),
  ...worker('NS3', ''),
  ...worker('NS4', '', { la_archived: true }),
}

beforeEach(() => {
  register.filter.trash = register.filter.hideNghi = false
  forgetRoster()
})

test('each node of the tree counts the workers that it lists', async () => {
  await withBackend(company)
  setCurrentUser('tester', { role: 'admin' })
  // The files are needed before counting: the departments of NS1 and NS2 are known from them
  // alone. The user is set first, because `ensureRoster` reads nothing for a person without a
  // grant.
  await Promise.all([loadMaster(), ensureRoster()])
  // Of eight workers NS4 is archived, which leaves 7; hiding those who left takes away CN4 and
  // leaves 6. Team V has CN1, CN2 and CN4, of whom the last two have no point. The trash holds
  // only NS4, who has no unit.
  for (const [trash, hideNghi, expected] of [
    [false, false, { __all: 7, __dup: 3, doi_V: 3, to_V1: 1, noto_V: 2, 'vto_S||Tổ 9': 1, __nodoi: 1 }],
    [false, true, { __all: 6, doi_V: 2, noto_V: 1 }],
    [true, true, { __all: 1, doi_V: 0, __nodoi: 1 }],
  ] as const) {
    Object.assign(register.filter, { trash, hideNghi })
    const nodes = registerNodes().flatMap((node) => [node, ...(node.children ?? [])])
    // Compares only the nodes named in the expectation; the tree may have others.
    expect(Object.fromEntries(nodes.map(({ id, count }) => [id, count]))).toMatchObject(expected)
    for (const node of nodes) {
      wkTreeClick(node)
      // The counts were taken before the clicks, so a click may change the place but not `trash`
      // or `hideNghi`. The id stands on both sides to name the node in a failure.
      expect([node.id, filteredWorkers().length]).toEqual([node.id, node.count])
    }
  }
  expect(fileDepartments()).toEqual(['Phòng Kỹ thuật'])
})

/**
 * Turns success and refusal into plain strings, so that many attempts can be compared as one
 * object.
 */
const outcome = (work: Promise<unknown>) =>
  work.then(
    () => 'ok',
    ({ code }: { code: string }) => code,
  )

test('a grant opens the files of its teams and, apart from that, personal data; a revoke closes them', async () => {
  const access = doc(db, 'sanluong_config/hr_access')
  const backend = await withBackend({ ...company, 'sanluong_config/hr_access': { uids: ['hr'] } })
  setCurrentUser('tester', { role: 'admin' })
  await rereadHrAccess()
  const grants = async () => ((await getDoc(access)).data()?.grants ?? {}) as Record<string, object>
  await toggleHrGrant('hr', false) // also out of the older list
  expect([(await getDoc(access)).data()?.uids, await grants()]).toEqual([[], {}])
  await toggleHrGrant('hr', true)
  // A new grant covers all files but leaves personal data closed.
  expect(await grants()).toMatchObject({ hr: { scope: '*', pii: false, by: 'tester' } })
  await setHrScope('hr', 'list')
  // Meanwhile another administrator gives personal data.
  backend.documents.update('sanluong_config/hr_access', { 'grants.hr.pii': true })
  // The change of `pii` just made went straight into the backend. Setting a team must leave it
  // alone, hence `pii: true` below beside the new scope.
  await toggleHrDoi('hr', 'V', true)
  expect(await grants()).toMatchObject({ hr: { scope: ['V'], pii: true } })
  const stored = backend.documents.get('sanluong_config/hr_access')!
  const log = backend.documents.list<{ action: string }>('sanluong_audit_log', { orderBy: 'at' })
  // The direct change of `pii` has left no entry; the two entries for scope are the switch to a
  // list and the team V.
  expect(log.map(({ data }) => data.action)).toEqual(['hr_revoke', 'hr_grant', 'hr_scope', 'hr_scope'])

  // Sets up a fresh backend with this one grant. The role of administrator in the garden
  // application stays the same throughout, so differences between the results come from the grant.
  const asHr = (grant: object) =>
    withBackend(
      { ...company, 'sanluong_config/hr_access': { grants: { hr: grant } } },
      { as: { uid: 'hr', role: 'user', appRolesCache: { sanluong: { roles: ['admin'] } } } },
    )
  const files = collection(db, 'sanluong_nhansu')
  const part = (code: string) => doc(db, `sanluong_nhansu/${code}/private/info`)
  // CN1 belongs to V and CN3 to S. `hidden` tries to put a personal field into the file itself,
  // and `more` tries to widen one's own grant.
  const tries = async () => ({
    all: await outcome(getDocs(files)),
    own: await outcome(getDocs(query(files, where('idphongban', '==', 'V')))),
    other: await outcome(getDoc(doc(db, 'sanluong_nhansu/CN3'))),
    personal: await outcome(getDoc(part('CN1'))),
    otherPersonal: await outcome(getDoc(part('CN3'))),
    list: await outcome(getDocs(collection(db, 'sanluong_nhansu/CN1/private'))),
    hidden: await outcome(setDoc(doc(db, 'sanluong_nhansu/CN1'), { cccd: '1' }, { merge: true })),
    more: await outcome(setDoc(access, { grants: { hr: { scope: '*' } } }, { merge: true })),
  })
  const no = 'permission-denied'
  const closed = { all: no, own: no, other: no, personal: no, otherPersonal: no, list: no, hidden: no, more: no }
  // Signs in with the very grant that the administrator's functions stored, so what they write and
  // what the backend accepts are tested together.
  await asHr((stored.grants as Record<string, object>).hr!)
  setCurrentUser('hr', { role: 'user' })
  Permissions.take([])
  await rereadHrAccess()
  expect([hasHrGrant(), maySeePersonalData(), mayEditWorkersOf('V'), mayEditWorkersOf('S')]).toEqual([
    true,
    true,
    true,
    false,
  ])
  // With scope V the unfiltered list is refused, while the query limited to V passes.
  expect(await tries()).toEqual({ ...closed, own: 'ok', personal: 'ok', list: 'ok' })
  await asHr({ scope: '*', pii: false })
  // Scope '*' opens the files of both teams, yet without `pii` the private parts stay closed.
  expect(await tries()).toEqual({ ...closed, all: 'ok', own: 'ok', other: 'ok' })
  await asHr(null as never) // an administrator of the garden application has no grant by that
  expect(await tries()).toEqual(closed)
})
