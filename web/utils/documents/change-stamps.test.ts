import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { SAMPLES, SYNC_EPOCH } from '#records/laboratory'
import './change-stamps'
import { addDoc, collection, db, deleteDoc, doc, runTransaction, setDoc, updateDoc, writeBatch } from '#utils/db'

test('every way of writing stamps the large lists, and every way of deleting tells the other devices', async () => {
  const ids = ['set', 'merged', 'pairs', 'batch', 'chained', 'transaction']
  const backend = await withBackend(Object.fromEntries(ids.map((id) => [`${SAMPLES}/${id}`, { note: 'a' }])))
  const at = (id: string) => doc(db, SAMPLES, id)
  const record = { note: 'b' }
  await setDoc(at('set'), record)
  await setDoc(at('merged'), record, { mergeFields: ['note'] })
  await updateDoc(at('pairs'), 'note', 'b')
  await writeBatch(db).update(at('batch'), record).set(at('chained'), record).commit()
  await runTransaction(db, async (transaction) => transaction.update(at('transaction'), record))
  await addDoc(collection(db, SAMPLES), record)
  await addDoc(collection(db, 'qualityReceiveLog'), record)
  expect(record).toEqual({ note: 'b' })
  const samples = backend.documents.list(SAMPLES).map(({ data }) => data)
  expect(samples).toHaveLength(7)
  for (const sample of samples) expect(sample).toEqual({ note: 'b', _syncAt: expect.any(Date) })
  expect(backend.documents.list('qualityReceiveLog')[0]!.data).toEqual({ note: 'b' })

  const epoch = () => backend.documents.get(SYNC_EPOCH) as { n: number; why: string } | null
  expect(epoch()).toBeNull()
  await Promise.all(['set', 'merged', 'pairs'].map((id) => deleteDoc(at(id))))
  const told = (word: object) => vi.waitFor(() => expect(epoch()).toMatchObject(word))
  await told({ n: 2 }) // one word on its way, one for all that came meanwhile
  await writeBatch(db).delete(at('batch')).commit()
  await told({ n: 3 })
  await runTransaction(db, async (transaction) => transaction.delete(at('transaction')))
  await told({ n: 4, why: `xoá trong giao dịch ${SAMPLES}/transaction` })
})
