/*
 * Tries reads and writes of the document `private/info` under a personnel file as different
 * signed-in persons, and checks which ones the backend refuses. Each test first calls
 * `withBackend` with the data, the grants in `sanluong_config/hr_access` and the person; only then
 * do the queries run. A grant is found by the person's uid, and its `scope` is compared with the
 * team of the worker. The first two tests cover reading, without and with a sufficient grant. The
 * last one covers writing the bank account and carrying it over to a new code.
 */
import { expect, test } from 'vitest'
import { type Person, withBackend } from '#backend/testing'
import {
  collection,
  collectionGroup,
  db,
  doc,
  getCountFromServer,
  getDocFromServer,
  getDocsFromServer,
  orderBy,
  query,
  runTransaction,
  setDoc,
  where,
} from '#utils/db'
import { callFunction } from '#utils/server/functions'
import { readDocuments, readWhole } from '#utils/lists/whole-collection'

/**
 * The workers stand in different teams, so a grant for V must not open CN2 of S. The text "id of"
 * occurs in the private documents alone, which lets the first test search other answers for it.
 */
const company = {
  'cansanluong_workers/CN1': { idnhanvien: 'CN1', idphongban: 'V' },
  'cansanluong_workers/CN2': { idnhanvien: 'CN2', idphongban: 'S' },
  ...Object.fromEntries(
    [
      ['CN1', 'V'],
      ['CN2', 'S'],
    ].flatMap(([code, idphongban]) => [
      [`sanluong_nhansu/${code}`, { maNV: code, idphongban }],
      [`sanluong_nhansu/${code}/private/info`, { maNV: code, cccd: `id of ${code}` }],
    ]),
  ),
}
const part = doc(db, 'sanluong_nhansu/CN2/private/info')
const parts = collection(db, 'sanluong_nhansu/CN2/private')
/**
 * Matches collections named `private` under any parent, so this query reaches the same documents
 * without naming a worker's path.
 */
const everywhere = collectionGroup(db, 'private')

/** Every way to ask for the private part of CN2. */
const ways: Record<string, () => Promise<unknown>> = {
  // The entries are functions because a query must not start before the backend of the case at
  // hand is set up.
  document: () => getDocFromServer(part),
  list: () => getDocsFromServer(parts),
  search: () => getDocsFromServer(query(parts, where('cccd', '==', 'id of CN2'))),
  order: () => getDocsFromServer(query(parts, orderBy('cccd'))),
  // A count returns no field, but combined with a filter its number would still betray a value, so
  // it has to be refused as well.
  count: () => getCountFromServer(parts),
  group: () => getDocsFromServer(everywhere),
  'group search': () => getDocsFromServer(query(everywhere, where('maNV', '==', 'CN2'))),
  'group count': () => getCountFromServer(query(everywhere, where('cccd', '>=', 'id'))),
  transaction: () => runTransaction(db, (transaction) => transaction.get(part)),
  'several at once': () => readDocuments([part, doc(db, 'sanluong_nhansu/CN1/private/info')]),
}

const garden = (role: string): Person => ({
  role: 'user',
  appRolesCache: { sanluong: { roles: [role], scopes: { teams: ['*'] } } },
})

// Each row lacks something: a grant at all, `pii`, the right team, or, in the last row, active
// status in spite of a full grant and the role of administrator.
test.each<[string, Person, object | undefined]>([
  ['a tapper’s colleague', { role: 'user' }, undefined],
  ['an administrator of the garden application', garden('admin'), undefined],
  ['an editor', garden('editor'), undefined],
  ['an auditor', { role: 'auditor', isAdmin: true }, undefined],
  ['the office', { role: 'vpp' }, undefined],
  ['who keeps all files', { role: 'user' }, { scope: '*', pii: false }],
  ['who sees the personal data of another team', { role: 'user' }, { scope: ['V'], pii: true }],
  ['who left', { role: 'admin', status: 'resigned' }, { scope: '*', pii: true }],
])('%s sees no private field, by no query', async (_, person, grant) => {
  const access = { 'sanluong_config/hr_access': { grants: grant ? { somebody: grant } : {} } }
  await withBackend({ ...company, ...access }, { as: { uid: 'somebody', ...person } })
  // Gathers the ways that succeeded, so a failure lists them together. A rejection counts as a
  // refusal only if its code or message says so; another error fails the test.
  const open: string[] = []
  for (const [way, ask] of Object.entries(ways))
    await ask().then(
      () => open.push(way),
      (error: Error) =>
        expect(`${(error as { code?: string }).code} ${error.message}`).toMatch(/permission-denied|403/),
    )
  expect(open).toEqual([])
  // The files themselves never hold them.
  const files = await readWhole(collection(db, 'sanluong_nhansu')).catch(() => [])
  // Where the list itself is refused, the catch leaves an empty array. The check matters for scope
  // '*' without `pii`, where the files do arrive.
  expect(JSON.stringify(files)).not.toContain('id of')
})

test('who was granted them sees them', async () => {
  // S is the team of CN2; scope and `pii` must both fit.
  const access = { 'sanluong_config/hr_access': { grants: { somebody: { scope: ['S'], pii: true } } } }
  await withBackend({ ...company, ...access }, { as: { uid: 'somebody', role: 'user' } })
  expect((await getDocFromServer(part)).data()).toEqual({ maNV: 'CN2', cccd: 'id of CN2' })
  expect(await readDocuments([part])).toEqual([{ maNV: 'CN2', cccd: 'id of CN2' }])
})

test('a bank account is changed by nobody who was not given personal data; an import still brings new ones', async () => {
  const grants = { somebody: { scope: '*', pii: false } }
  const { documents } = await withBackend(
    { ...company, 'sanluong_config/hr_access': { grants }, 'sanluong_nhansu/CN2/private/info': { soTaiKhoan: '1' } },
    { as: { uid: 'somebody', role: 'user' } },
  )
  const write = (data: object) => setDoc(part, data, { merge: true })
  // The stored account is '1', so '999' is a change and needs `pii`, although scope '*' covers the
  // file.
  await expect(write({ maNV: 'CN2', soTaiKhoan: '999' })).rejects.toThrow('quyền PII')
  const prepared = setDoc(doc(db, 'sanluong_nhansu/CN9/private/info'), { maNV: 'CN9', soTaiKhoan: '999' })
  await expect(prepared).rejects.toThrow(/permission/)
  // Sending the same account '1' again is no change, so the new `cccd` beside it is accepted.
  await write({ maNV: 'CN2', soTaiKhoan: '1', cccd: 'new' })
  // Replaces the grant while the same person stays signed in; the next write of the account then
  // succeeds.
  documents.set('sanluong_config/hr_access', { grants: { somebody: { scope: ['S'], pii: true } } })
  await write({ soTaiKhoan: '2' })

  // Nor does a tapper get a code under which somebody has prepared another account.
  documents.set('sanluong_nhansu/CN9/private/info', { soTaiKhoan: '999' })
  const recode = (code: string) => callFunction('recodeWorker', { id: 'CN2', kind: 'cn', code })
  await expect(recode('CN9')).rejects.toThrow('hồ sơ nhân sự của người khác')
  // CN10 is free, so the private part moves along with the account '2' written above.
  await recode('CN10')
  expect(documents.get('sanluong_nhansu/CN10/private/info')).toMatchObject({ soTaiKhoan: '2' })
})
