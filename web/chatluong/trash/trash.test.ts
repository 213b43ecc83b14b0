/*
 * Runs the deleting, restoring and marking functions of ./trash, and the migration, against a test
 * backend seeded with documents by path. Each test acts through those functions or writes straight
 * to the database, then reads the stored documents, trash entries and log lines back from the
 * backend. Refusals matter as much as successes: a refused step must leave things so that the next
 * step still works. The signed-in user is shared module state, which most tests set after creating
 * their backend.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { FORM_TEMPLATES } from '#records/form-templates'
import { AUDIT_LOG_COLLECTION, TRASH_COLLECTION } from '#records/lab-trash'
import { LAB_ASSIGNMENTS, LAB_EQUIPMENT, PRODUCTS, RECEIVE_LOG, SAMPLES, SYNC_EPOCH } from '#records/laboratory'
import '#utils/documents/change-stamps'
import { setCurrentUser } from '#utils/current-user'
import { db, deleteDoc, doc, setDoc, Timestamp } from '#utils/db'
import { modules } from '#utils/modules'
import * as trash from './trash'
import { migrateTrashToTier1 } from './trash-migration'

type Backend = Awaited<ReturnType<typeof withBackend>>
/**
 * Shortens each log entry to its action and document id, such as "update a", so a whole log can be
 * compared at once.
 */
const actions = ({ documents }: Backend) =>
  documents
    .list<{ action: string; docId: string }>(AUDIT_LOG_COLLECTION)
    .map(({ data }) => `${data.action} ${data.docId}`)
const entries = ({ documents }: Backend) => documents.list<{ label: string; originalId: string }>(TRASH_COLLECTION)

const worker = { uid: 'lan', role: 'user', department: 'lab' } as const
/**
 * Seeded beside the records whenever the worker signs in. The department and user id repeat those
 * in `worker`, so change them together.
 */
const access = {
  'appPermissions/chatluong_department_access': { allowAll: false, departments: ['lab'] },
  [`${LAB_ASSIGNMENTS}/a`]: { userId: 'lan' },
}

test('a record comes back from the trash as it was, and replaces none for good', async () => {
  // The date and the list of objects are there because a careless copy would alter them; the
  // comparison after restoring shows that both survive.
  const record = { code: 'SVR 10', since: new Date('2026-01-02T03:04:05Z'), tepNghiemThu: [{ ten: 'a.pdf' }] }
  const backend = await withBackend({ ...access, [`${LAB_EQUIPMENT}/a`]: record }, { as: worker })
  setCurrentUser('lan', { hoTen: 'Lan', role: 'user' })
  // The worker may not simply delete. The same removal passes below, where softDelete writes the
  // trash entry in one transaction with it.
  await expect(deleteDoc(doc(db, LAB_EQUIPMENT, 'a'))).rejects.toMatchObject({ code: 'permission-denied' })
  const { trashId, originalData } = await trash.softDelete(LAB_EQUIPMENT, 'a', { label: 'SVR 10' })
  expect(originalData.since).toBeInstanceOf(Timestamp)
  expect(backend.documents.get(`${LAB_EQUIPMENT}/a`)).toBeNull()
  // move passes over a missing record, so moveOne gets nothing back and throws.
  await expect(trash.softDelete(LAB_EQUIPMENT, 'a')).rejects.toThrow('Document không tồn tại')

  // Another record takes the freed id, so restoring has to move it into the trash first.
  await setDoc(doc(db, LAB_EQUIPMENT, 'a'), { code: 'newer' })
  // adminsOnly throws before any transaction starts, so the entry is still there to restore.
  await expect(trash.permanentDeleteFromTrash(trashId)).rejects.toThrow('quản trị viên')
  expect(await trash.restoreFromTrash(trashId)).toMatchObject({ collection: LAB_EQUIPMENT, id: 'a' })
  expect(backend.documents.get(`${LAB_EQUIPMENT}/a`)).toEqual(record)
  // One entry remains: the restored one is used up and the displaced record has come in. Restoring
  // passes no label, so the collection's own name stands in.
  expect(entries(backend).map(({ data }) => data)).toMatchObject([
    { label: 'Thiết bị', originalData: { code: 'newer' }, deletedBy: 'lan', deletedByName: 'Lan' },
  ])
  await expect(trash.restoreFromTrash(trashId)).rejects.toThrow('Bản ghi trong thùng rác không tồn tại')
  expect(actions(backend)).toEqual(['update a']) // what it replaced stays known when the bin is cleared
})

test('a controlled form does not come back in force beside the one that has replaced it', async () => {
  const form = { code: 'PL1', name: 'Sổ nhận mẫu', status: 'active' }
  const backend = await withBackend({ [`${FORM_TEMPLATES}/a`]: form })
  setCurrentUser('tester', { role: 'admin' })
  const { trashId } = await trash.softDelete(FORM_TEMPLATES, 'a')
  // The rival has the same code under another id. Nothing stands at `a`, so the replacing branch
  // of restoreFromTrash does not come into play.
  await setDoc(doc(db, FORM_TEMPLATES, 'b'), { ...form, revision: 2 })
  await expect(trash.restoreFromTrash(trashId)).rejects.toThrow('đang có bản khác còn hiệu lực')
  await setDoc(doc(db, FORM_TEMPLATES, 'b'), { ...form, revision: 2, status: 'inactive' })
  // The refused attempt changed nothing, so the same trash id works once `b` is inactive.
  await trash.restoreFromTrash(trashId)
  expect(backend.documents.get(`${FORM_TEMPLATES}/a`)).toEqual(form)
})

test('many go 25 at a time; those that are gone already do not count', async () => {
  const ids = Array.from({ length: 60 }, (_, at) => `s${at}`)
  const backend = await withBackend(Object.fromEntries(ids.map((id) => [`${SAMPLES}/${id}`, { batchPKN: id }])))
  setCurrentUser('tester', { role: 'admin' })
  const sizes: number[] = []
  // Each moved sample makes two changes in a commit, the new entry and the deletion, hence the
  // halving; 50 or 51 changes both give 25. Commits that touch no trash entry are ignored.
  const stop = backend.store.onCommit(({ changes }) => {
    if (changes.some(({ path }) => path.startsWith(TRASH_COLLECTION))) sizes.push(Math.floor(changes.length / 2))
  })
  // Of 62 ids the repeated 's0' is dropped first, leaving 61 in slices of 25, 25 and 11. 'gone'
  // does not exist, so the last slice moves 10 and the count is 60.
  expect(await trash.softDeleteBatch(SAMPLES, [...ids, 'gone', 's0'], { label: 'Mẫu soạn (1/2)' })).toEqual({
    success: true,
    count: 60,
  })
  stop()
  expect(sizes).toEqual([25, 25, 10])
  expect(new Set(entries(backend).map(({ data }) => data.label))).toEqual(new Set(['Mẫu soạn (1/2)']))
  // This count may rise only after softDeleteBatch has answered, so the test waits for it.
  await vi.waitFor(() => expect(backend.documents.get(SYNC_EPOCH)?.n).toBeGreaterThan(0))
  // Without ids the set is empty and the loop never runs a transaction.
  expect(await trash.softDeleteBatch(SAMPLES, undefined)).toEqual({ success: true, count: 0 })
})

test('what is marked in place says whether it happened, and the log holds nothing else', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const backend = await withBackend({ [`${SAMPLES}/a`]: { batchPKN: '7' } })
  setCurrentUser('tester', { name: 'Tester', role: 'admin' })
  await expect(trash.moveToTrash(SAMPLES, 'a')).rejects.toThrow('Tier 1 collection qualitySamples')
  // The time differs on each run, so it is taken out here and compared with the stored one below.
  const { deletedAt, ...done } = await trash.softDeleteOperational(SAMPLES, 'a', { reason: 'trùng' })
  expect(done).toEqual({ success: true, error: null })
  expect(backend.documents.get(`${SAMPLES}/a`)).toMatchObject({ deletedAt, deletedBy: 'tester', deleteReason: 'trùng' })
  // softDeleteOperational does not write this field itself; it is added on the way to the store.
  expect(backend.documents.get(`${SAMPLES}/a`)).toHaveProperty('_syncAt')
  await trash.restoreOperational(SAMPLES, 'a')
  // With the two changing times removed, the exact comparison proves that all four deletion marks
  // are gone.
  const { _syncAt, restoredAt: _, ...restored } = backend.documents.get(`${SAMPLES}/a`)!
  expect(restored).toEqual({ batchPKN: '7', restoredBy: 'tester' })

  // Updating a missing document fails the whole batch. mark catches that and answers with the
  // error, and the log line falls with the batch.
  for (const change of [
    trash.softDeleteOperational,
    trash.restoreOperational,
    trash.archiveConfig,
    trash.unarchiveConfig,
  ])
    expect(await change(SAMPLES, 'gone')).toMatchObject({ success: false, error: { code: 'not-found' } })
  expect(actions(backend).sort()).toEqual(['restore a', 'soft_delete a'])

  // Approval is checked first, so even an administrator is refused without it and the record stays
  // for the next call.
  await expect(trash.permanentDelete(SAMPLES, 'a')).rejects.toThrow('adminApproval')
  expect((await trash.permanentDelete(SAMPLES, 'a', { adminApproval: true })).snapshot).toMatchObject({ batchPKN: '7' })
  expect(actions(backend)).toContain('permanent_delete a')
})

test('samples in the trash go back as deleted ones', async () => {
  for (const say of ['info', 'table'] as const) vi.spyOn(console, say).mockReturnValue()
  const backend = await withBackend({ [`${SAMPLES}/a`]: { batchPKN: '7' }, [`${PRODUCTS}/b`]: { code: 'x' } })
  // softDelete does not check isTier1, which lets the test put a sample into the trash that
  // moveToTrash would refuse.
  await trash.softDelete(SAMPLES, 'a', { label: 'Mẫu 7' })
  await trash.softDelete(PRODUCTS, 'b')
  // Without options the migration only reports: it names the one sample, and the record is not yet
  // back.
  expect(await migrateTrashToTier1()).toHaveLength(1)
  expect(backend.documents.get(`${SAMPLES}/a`)).toBeNull()
  vi.stubGlobal('showConfirm', async () => true)
  await migrateTrashToTier1({ dryRun: false })
  expect(backend.documents.get(`${SAMPLES}/a`)).toMatchObject({
    batchPKN: '7',
    deletedAt: expect.stringMatching(/^\d{4}-.*Z$/),
    deleteReason: '[migrated from _trash] Mẫu 7',
  })
  // The product stays in the trash, since its collection is not among those marked in place.
  expect(entries(backend).map(({ data }) => data.originalId)).toEqual(['b'])
})

test('nobody lays a made-up record into the trash, or writes the log in another name', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const received = { receiveDate: '2026-05-12', factory: 'A1' }
  await withBackend({ ...access, [`${PRODUCTS}/a`]: { code: 'a' }, [`${RECEIVE_LOG}/a`]: received }, { as: worker })
  // The product still exists and its code is 'a', so this entry claims both a deletion and a
  // content that never were.
  const forged = { originalCollection: PRODUCTS, originalId: 'a', originalData: { code: 'b' } }
  const refused = expect.objectContaining({ code: 'permission-denied' })
  await expect(setDoc(doc(db, TRASH_COLLECTION, 'x'), forged)).rejects.toEqual(refused)
  // The signed-in user is 'lan', so a line under 'boss' is refused.
  await expect(setDoc(doc(db, AUDIT_LOG_COLLECTION, 'x'), { action: 'x', userId: 'boss' })).rejects.toEqual(refused)
  modules.currentUser = null
})
