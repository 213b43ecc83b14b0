/*
 * Runs the file replacement and the confirmation of records against a backend set up by
 * withBackend, signed in as "an". The start helper stores the given documents and hands back two
 * readers, one for a record as it is stored now and one for the audit steps. Both tests call the
 * real functions and then read the stored result, so they cover the access rules of the backend as
 * well as the return values. Within a test the order of calls matters, because later expectations
 * count versions and steps left by earlier calls.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { storeConfirmation } from '#iso/records/confirm/confirm'
import { checkCode } from '#iso/records/core/check-code'
import type { IsoRecord } from '#records/iso-records'
import { publish } from '#utils/modules'
import { earlierFiles, replaceRecordFile } from './replace'

const record = { documentId: 'd', status: 'active', isConfidential: true, createdBy: 'binh', filledBy: 'an' }
/**
 * Here "an" neither created nor filled the record, and it is not confidential: enough to confirm
 * it, not enough to replace its file.
 */
const other = { ...record, isConfidential: false, filledBy: 'binh' }
/**
 * Makes a new File object per call, so a repeated upload has to reuse one object.
 */
const file = (name: string) => new File(['x'], name, { type: 'application/pdf' })

async function start(documents: Record<string, object>) {
  publish({ currentUser: { id: 'an' } })
  const backend = await withBackend(documents, { as: { uid: 'an', role: 'user', email: 'an@test.example' } })
  const stored = (id = 'r') => ({ ...backend.documents.get<IsoRecord>(`isoRecords/${id}`)!, id })
  const steps = () => backend.documents.list('isoRecordAuditSteps').map(({ data }) => data)
  return { ...backend, stored, steps }
}

test('each newer file keeps the one before, also when two people send theirs', async () => {
  const { stored, steps, files, documents } = await start({
    'isoRecords/r': { ...record, fileUrl: '/a', filePath: 'iso/d/records/r/a.pdf', fileName: 'a.pdf' },
    'isoRecords/other': other,
  })
  // Read once and kept on purpose: the calls below go on using this outdated copy, which still
  // counts one file.
  const shown = stored()
  const sent = file('b.PDF')
  expect(await replaceRecordFile(shown, sent, 'Bổ sung')).toBe(2)
  // Same File object and same outdated record. The stored path must match the first try, otherwise
  // this would answer 3.
  expect(await replaceRecordFile(shown, sent, 'Bổ sung')).toBe(2) // the answer was lost
  expect(await replaceRecordFile(shown, file('c.pdf'), 'Trang 3')).toBe(3) // from a page that had not heard of it
  expect(stored()).toMatchObject({ versionCount: 3, fileName: 'c.pdf', fileType: 'pdf', lastUpdatedNote: 'Trang 3' })
  // The number in the path comes from the outdated copy, so the third file may still be named v2;
  // hence any digit is accepted.
  expect(stored().filePath).toMatch(/^iso\/records\/r\/v\d_\d+\.pdf$/)
  const earlier = await earlierFiles('r')
  expect(earlier.map(({ version, fileName }) => `${version} ${fileName}`)).toEqual(['2 b.PDF', '1 a.pdf'])
  expect(files.find(earlier[0]!.pdfPath)).toBeTruthy()
  // Three calls, two steps: the repeated one writes nothing.
  expect(steps()).toHaveLength(2)

  await expect(replaceRecordFile(stored('other'), file('d.pdf'), 'x')).rejects.toMatchObject({
    code: 'permission-denied',
  })
  documents.update('isoRecords/r', { status: 'disposed' })
  // The copy passed in still says active, so the refusal must come from the stored status.
  await expect(replaceRecordFile(shown, file('e.pdf'), 'x')).rejects.toThrow('đã thanh lý')
  expect(await earlierFiles('r')).toHaveLength(2)
})

test('whoever may read a record confirms it, in the own name', async () => {
  const formData = { nhiet_do: 27, rows: [{ kg: 1.5 }] }
  const { stored, steps } = await start({ 'isoRecords/other': { ...other, mode: 'online', formData } })
  expect(await storeConfirmation(stored('other'), 'Người kiểm tra')).toBe(true)
  await storeConfirmation(stored('other'), 'Người kiểm tra')
  const { signatures = [] } = stored('other')
  // A second confirmation by the same person is added beside the first, not merged with it.
  expect(signatures).toHaveLength(2)
  expect(signatures[0]).toMatchObject({ uid: 'an', role: 'Người kiểm tra', dataHash: checkCode(formData) })
  expect(steps()[0]).toMatchObject({ action: 'esign', recordId: 'other', fromUid: 'an' })
})
