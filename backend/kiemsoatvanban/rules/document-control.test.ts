import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { buildRound } from '#kiemsoatvanban/cases/core/round'
import { db, deleteDoc, deleteField, doc, getDoc, serverTimestamp, setDoc, updateDoc, writeBatch } from '#utils/db'
import { ref, storage, uploadBytes } from '#utils/server/files'

const refused = { code: 'permission-denied' }
const at = (path: string) => doc(db, path)
const low = { uid: 'an', role: 'user' } as const

test('the register is everybody’s to keep, and an administrator’s to delete from', async () => {
  const law = { number: '22/2023/QH15', title: 'Luật Đấu thầu', createdBy: 'binh' }
  const stored = {
    'legal_documents/a': law,
    'internal_documents/a': law,
    'internal_documents/own': { createdBy: 'an' },
  }
  const { documents, settled } = await withBackend(stored, { as: low })
  await updateDoc(at('legal_documents/a'), { status: 'replaced', issuedDate: 'không rõ', effectiveDate: '2024-07-01' })
  for (const effectiveDate of ['2026-02-31', '0026-01-01', '2926-01-01'])
    await expect(updateDoc(at('legal_documents/a'), { effectiveDate })).rejects.toThrow('Ngày hiệu lực')
  const mine = { ...law, createdBy: 'an' }
  const createdAt = serverTimestamp()
  await setDoc(at('legal_documents/b'), { ...mine, fullText: 'Điều 1. '.repeat(30_000), createdAt })
  for (const write of [
    () => deleteDoc(at('legal_documents/a')),
    () => deleteDoc(at('legal_documents/b')),
    () => setDoc(at('legal_documents/a'), {}),
    () => setDoc(at('legal_documents/c'), { ...law, createdAt }),
    () => setDoc(at('legal_documents/c'), mine), // no list would show it
    () => setDoc(at('legal_documents/c'), { ...mine, createdAt: new Date('2099-01-01') }),
    () => updateDoc(at('legal_documents/a'), { status: 'expired', updatedBy: 'binh' }),
    () => setDoc(at('legal_documents/a/earlier/x'), { by: 'binh' }),
    () => deleteDoc(at('internal_documents/a')),
    () => setDoc(at('appConfig/docTypeSettings'), { externalTypes: {} }),
  ])
    await expect(write()).rejects.toMatchObject(refused)
  await deleteDoc(at('internal_documents/own'))
  await updateDoc(at('legal_documents/b'), { fullText: 'Điều 1.', status: 'expired' })
  await settled()
  const kept = documents.list('legal_documents/b/earlier').map(({ data }) => data)
  expect(kept).toMatchObject([{ by: 'an', was: { status: null }, letters: 240_000 }])

  await withBackend(stored)
  await deleteDoc(at('legal_documents/a'))

  await withBackend(
    { ...stored, 'appPermissions/kiemsoatvanban_department_access': { departments: ['office'] } },
    { as: low },
  )
  await expect(getDoc(at('legal_documents/a'))).rejects.toMatchObject(refused)
})

const file = (score: number, totalRounds: number, fields: object, number = totalRounds, analyzedBy = 'an') => {
  const batch = writeBatch(db)
  batch.set(at('assessment_cases/a'), { latestScore: score, totalRounds, ...fields }, { merge: true })
  const analysis = { overallScore: score, externalScore: null, internalScore: null, summary: '' }
  const round = buildRound(
    { ...analysis, items: [], inconsistencies: [] },
    { fileName: 'a.docx', text: 'Điều 1.' },
    number,
  )
  batch.set(at(`assessment_cases/a/rounds/${number}`), { ...round, analyzedBy })
  return batch.commit()
}

test('a case moves by the rounds that are filed in it, and is approved by the head of a department who did not file it', async () => {
  const backend = await withBackend({ 'categoryPositions/head': { name: 'Trưởng phòng', level: 3 } }, { as: low })
  await expect(file(90, 1, { createdBy: 'an', status: 'approved' })).rejects.toMatchObject(refused)
  await file(90, 1, { createdBy: 'an', status: 'in_progress', updatedAt: serverTimestamp() })
  await file(80, 2, { status: 'pending_approval' })
  for (const write of [
    () => updateDoc(at('assessment_cases/a'), { status: 'approved', approvedBy: 'an' }),
    () => updateDoc(at('assessment_cases/a'), { latestScore: 100 }),
    () => updateDoc(at('assessment_cases/a'), { latestScore: deleteField(), totalRounds: 3, status: 'in_progress' }),
    () => updateDoc(at('assessment_cases/a/rounds/1'), { score: 100 }),
    () => deleteDoc(at('assessment_cases/a/rounds/1')),
    () => file(79, 3, { status: 'pending_approval' }),
    () => file(79, 2, { status: 'in_progress' }), // somebody else has filed the second one
    () => file(79, 3, { status: 'in_progress' }, 3, 'binh'),
  ])
    await expect(write()).rejects.toMatchObject(refused)

  const hidden = file(79, 3, { status: 'in_progress', updatedAt: deleteField() }) // no list would show the case any more
  await expect(hidden).rejects.toThrow('updatedAt')

  backend.documents.update('categoryPersonnel/an', { positionId: 'head' })
  const approve = () => updateDoc(at('assessment_cases/a'), { status: 'approved', approvedBy: 'an' })
  await expect(approve(), 'his own').rejects.toMatchObject(refused)
  backend.documents.update('assessment_cases/a', { createdBy: 'binh' })
  await approve()
  await file(79, 3, { status: 'in_progress' })

  backend.documents.update('assessment_cases/a', { createdBy: 'binh', approvedBy: '' })
  const remove = () => {
    const batch = writeBatch(db)
    for (const path of ['', '/rounds/1', '/rounds/2', '/rounds/3']) batch.delete(at(`assessment_cases/a${path}`))
    return batch.commit()
  }
  await expect(remove()).rejects.toMatchObject(refused)
  backend.documents.update('assessment_cases/a', { createdBy: 'an', approvedBy: 'chi' })
  await expect(remove(), 'what was approved').rejects.toMatchObject(refused)
  backend.documents.update('assessment_cases/a', { approvedBy: '' })
  await remove()
})

test('a corrected version is its maker’s until it is complete, and then nobody’s to change', async () => {
  const binh = { hoTen: 'Trần Thị Bình' }
  await withBackend(
    { 'document_revisions/other': { createdBy: 'binh', luuXong: false }, 'categoryPersonnel/binh': binh },
    { as: low },
  )
  const store = (id: string, bytes = 3) =>
    uploadBytes(ref(storage, `kiemsoatvanban/ban-sua/${id}/goc.docx`), new Uint8Array(bytes))
  await writeBatch(db)
    .set(at('document_revisions/a'), { createdBy: 'an', luuXong: false, edits: [] })
    .set(at('document_revisions/a/noi_dung/toan_van'), { originalText: 'a', revisedText: 'b' })
    .commit()
  await store('a')
  await updateDoc(at('document_revisions/a'), { originalPath: 'x', luuXong: true })
  const unauthorized = { code: 'storage/unauthorized' }
  await expect(store('a', 4)).rejects.toMatchObject(unauthorized)
  await expect(store('other')).rejects.toMatchObject(unauthorized)
  for (const write of [
    () => updateDoc(at('document_revisions/a'), { originalPath: '' }),
    () => updateDoc(at('document_revisions/a/noi_dung/toan_van'), { revisedText: '' }),
    () => deleteDoc(at('document_revisions/a')),
    () => updateDoc(at('document_revisions/other'), { luuXong: true }),
    () => setDoc(at('document_revisions/b'), { createdBy: 'an', createdByName: binh.hoTen }),
  ])
    await expect(write()).rejects.toMatchObject(refused)
})
