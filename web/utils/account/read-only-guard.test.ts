import { afterEach, beforeEach, expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import {
  addDoc,
  collection,
  db,
  deleteDoc,
  doc,
  getDoc,
  getDocs,
  onSnapshot,
  runTransaction,
  serverTimestamp,
  setDoc,
  updateDoc,
  writeBatch,
} from '#utils/db'
import { installGuard } from './read-only-guard'

const page = globalThis as { __RO_ACTIVE__?: boolean; currentUser?: { role?: string; _realRole?: string } }
beforeEach(installGuard) // not earlier: what a former file stubbed is taken back only now
afterEach(() => {
  page.__RO_ACTIVE__ = false
  page.currentUser = undefined
})

const team = () => doc(db, 'categoryDepartments/d1')
const ways: Record<string, () => Promise<unknown>> = {
  setDoc: () => setDoc(team(), { n: 1 }, { merge: true }),
  updateDoc: () => updateDoc(team(), { n: 2 }),
  addDoc: () => addDoc(collection(db, 'categoryDepartments'), { n: 3 }),
  writeBatch: () => writeBatch(db).set(team(), { n: 4 }).update(team(), 'n', 5).commit(),
  runTransaction: () => runTransaction(db, async (change) => void change.set(team(), { n: 6 })),
  deleteDoc: () => deleteDoc(team()),
}

test('every way of writing is refused in read-only mode and works without it', async () => {
  const { store } = await withBackend({ 'categoryDepartments/d1': { n: 0 } })
  let commits = 0
  const stop = store.onCommit(({ changes }) => {
    if (changes.some(({ path }) => path.startsWith('categoryDepartments/'))) commits++
  })
  for (const [name, write] of Object.entries(ways)) {
    page.__RO_ACTIVE__ = true
    const before = commits
    await expect(write(), name).rejects.toMatchObject({
      code: 'permission-denied',
      message: '🔒 Chế độ Giám sát: bạn chỉ được XEM, không được chỉnh sửa.',
    })
    expect(commits, name).toBe(before)
    page.__RO_ACTIVE__ = false
    await write()
    expect(commits, name).toBe(before + 1)
  }
  stop()
})

test('an auditor sees what an administrator sees, also live, and stores nothing but the own consent', async () => {
  const { documents } = await withBackend({}, { as: { uid: 'giam', role: 'auditor', name: 'Giám' } })
  const own = doc(db, 'categoryPersonnel/giam')
  const record = await getDoc(own)
  expect(record.data()).toMatchObject({ name: 'Giám', role: 'admin', _realRole: 'auditor' })
  expect([record.exists(), record.id, record.get('role'), record.get('name')]).toEqual([true, 'giam', 'admin', 'Giám'])
  expect(page.__RO_ACTIVE__).toBe(true)
  const live = await new Promise((resolve) => {
    const stop = onSnapshot(own, (snapshot) => {
      resolve(snapshot.data()?.role)
      queueMicrotask(() => stop())
    })
  })
  expect(live).toBe('admin')
  expect((await getDocs(collection(db, 'categoryPersonnel'))).docs[0]!.get('role')).toBe('auditor')

  const consent = (uid: string) =>
    writeBatch(db)
      .set(doc(db, 'pdpConsents', uid), { action: 'agree' }, { merge: true })
      .set(doc(collection(db, 'pdpConsents', uid, 'history')), { muc: 'chung' })
  await consent('giam')
    .set(doc(collection(db, 'pdpYeuCau')), { uid: 'giam', at: serverTimestamp() })
    .commit()
  expect(documents.get('pdpConsents/giam')).toEqual({ action: 'agree' })
  await expect(consent('khac').commit()).rejects.toThrow('Chế độ Giám sát')
  await expect(consent('giam').set(team(), { n: 1 }).commit()).rejects.toThrow('Chế độ Giám sát')
})

test('the page-wide user stays an administrator, whatever assigns the role again', () => {
  page.currentUser = { role: 'Auditor' }
  page.currentUser.role = 'auditor'
  Object.assign(page.currentUser, { ...page.currentUser }) // a page that adds to the record it was started with
  expect(page.currentUser).toMatchObject({ role: 'admin', _realRole: 'auditor' })
  expect(page.__RO_ACTIVE__).toBe(true)
})

test('nobody else is touched', async () => {
  await withBackend({}, { as: { uid: 'binh', role: 'user' } })
  page.currentUser = { role: 'user' }
  expect((await getDoc(doc(db, 'categoryPersonnel/binh'))).data()).toMatchObject({ role: 'user' })
  expect(page.__RO_ACTIVE__).toBe(false)
})
