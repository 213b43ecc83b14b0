/*
 * Tries seven ways of writing against a test back end while the page is read-only, then lifts the
 * refusal and repeats one of them. The hook stays installed once it is added, so the published
 * flags alone decide whether a write passes.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { addDoc, collection, db, deleteDoc, doc, runTransaction, setDoc, updateDoc, writeBatch } from '#utils/db'
import { FirestoreService } from '#utils/documents/firestore-service'
import { publish } from '#utils/modules'
import { refuseWrites } from './monitor'

afterAll(() => publish({ __SX_RO__: false, __RO_ACTIVE__: false }))

test('a page for watching refuses every way of writing; only what people say of their own data is stored', async () => {
  const backend = await withBackend({ 'appConfig/a': { n: 1 } })
  const showToast = vi.fn()
  vi.stubGlobal('showToast', showToast)
  const ref = doc(db, 'appConfig/a')
  const ways = {
    set: () => setDoc(ref, { n: 2 }),
    update: () => updateDoc(ref, { n: 2 }),
    delete: () => deleteDoc(ref),
    add: () => addDoc(collection(db, 'appConfig'), { n: 2 }),
    batch: () => writeBatch(db).update(ref, { n: 2 }).commit(),
    transaction: () => runTransaction(db, async (transaction) => transaction.update(ref, { n: 2 })),
    service: () => FirestoreService.updateDoc('appConfig', 'a', { n: 2 }),
  }
  refuseWrites()
  // The second call finds `installed` set and only publishes the flags again.
  refuseWrites()
  for (const [name, write] of Object.entries(ways)) await expect(write(), name).rejects.toThrow('sanxuat-readonly')
  expect(backend.documents.get('appConfig/a')).toEqual({ n: 1 })
  // One message for each of the seven ways: a batch or a transaction is refused once, as a whole.
  expect(showToast.mock.calls).toHaveLength(7)
  expect(showToast).toHaveBeenCalledWith(expect.stringContaining('KHÔNG được sửa dữ liệu Sản Xuất'), 'error')
  // `isOwnWord` lets this write through while the flags still stand.
  await setDoc(doc(db, 'pdpConsents/tester'), { version: 'v1' })

  // The hook reads `__SX_RO__` at each call, so clearing it is enough.
  publish({ __SX_RO__: false, __RO_ACTIVE__: false })
  await ways.update()
  expect(backend.documents.get('appConfig/a')).toEqual({ n: 2 })
})
