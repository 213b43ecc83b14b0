/*
 * Stores records and templates against a test backend and reads back what was kept. Most tests go
 * through `start`, which signs one person in and seeds document `d`; the one on proposed codes
 * needs only the page's list of records. That list and the `loaded` marks are shared by the whole
 * module and nothing here empties them, so a test that pushes records needs ids of its own.
 * `storeRecord` merely trims a code, so the renumbering expected here happens after it has handed
 * the write on.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { storeTemplate } from '#iso/records/templates/save-template'
import type { Annex, IsoDocument } from '#records/iso-documents'
import type { IsoRecord, IsoRecordTemplate } from '#records/iso-records'
import { today } from '#utils/dates'
import { db, doc as at, serverTimestamp, writeBatch } from '#utils/db'
import { publish } from '#utils/modules'
import { allRecords, loaded } from '#iso/page'
import { proposeFromRecords, storeRecord } from './store-record'

/**
 * Has no `standard` of its own, so a record under it falls back to the first of `standards`,
 * '9001'.
 */
const doc: IsoDocument = { id: 'd', docCode: 'TT-01', status: 'active', standards: ['9001', '14001'] }
const annex: Annex = { id: 'a', code: 'BM-05', name: 'Sổ nhiệt độ', recordCycle: 'monthly' }
/**
 * The spaces around the code are there to be trimmed, and the monthly annex is what gives these
 * records a period.
 */
const about = { doc, annex, code: ' BM-05_202609_001 ', title: 'Tháng 9', isConfidential: true }

/**
 * The page's person and the backend's are the same, 'an' of 'kt', because `storeRecord` writes the
 * first into the record while the write is made as the second. `documents` is spread last, so a
 * test can add to the seed or replace `d`.
 */
const start = async (role: 'user' | 'admin', documents = {}) => {
  publish({ currentUser: { id: 'an', department: 'kt' } })
  return withBackend({ 'isoDocuments/d': doc, ...documents }, { as: { uid: 'an', role, department: 'kt' } })
}

test('anybody makes a record: a form with its fields as they are now, or a file, never both', async () => {
  const { documents, files } = await start('user')
  const fields = [{ name: 'nhiet_do', label: 'Nhiệt độ' }]
  const form = { id: 'att:a', name: 'BM-05 — Sổ nhiệt độ', fields, data: { nhiet_do: 27 } }
  // A given period wins over the current month, and a retention without an end leaves `expiryDate`
  // null.
  expect(await storeRecord({ ...about, form, period: '2026-08', retention: 'vĩnh viễn' })).toBe(true)
  const file = new File(['%PDF'], 'Phiếu.PDF', { type: 'application/pdf' })
  // Without period and retention the defaults apply: the current month, and `RETENTION`, which is
  // '5 năm'.
  await storeRecord({ ...about, file, isConfidential: false })
  const stored = documents.list<IsoRecord>('isoRecords').map(({ data }) => data)
  expect(stored).toHaveLength(2)
  const online = stored.find(({ mode }) => mode === 'online')!
  expect(online).toMatchObject({
    recordCode: 'BM-05_202609_001',
    standard: '9001',
    period: '2026-08',
    expiryDate: null,
    formData: { nhiet_do: 27 },
    formSchema: fields,
    department: 'kt',
    isConfidential: true,
  })
  expect(online).not.toHaveProperty('fileUrl')
  const upload = stored.find(({ mode }) => mode === 'upload')!
  expect(upload).toMatchObject({ fileType: 'pdf', period: today().slice(0, 7), retentionPeriod: '5 năm' })
  expect(upload).not.toHaveProperty('formData')
  expect(files.url(upload.filePath!)).toBeTruthy()
})

test('a proposed code that a colleague used meanwhile gives way to the next one; a typed one stays', async () => {
  // Without this mark `proposeFromRecords` would first wait for the records to be listed.
  loaded.add('records')
  const draft = { id: 'mine', annex, code: '', period: '' }
  const typed = { id: 'typed', annex, code: 'BM-05/đặc biệt', period: '' }
  await proposeFromRecords(draft)
  const first = draft.code
  // 'theirs' holds the proposed code under another id, so the draft has to move on. The typed code
  // is taken too, but that draft has no `proposed` to equal it, so it is left alone.
  allRecords.push(
    { id: 'theirs', documentId: 'd', recordCode: first },
    { id: 'other', documentId: 'd', recordCode: typed.code },
  )
  await Promise.all([draft, typed].map(proposeFromRecords))
  expect([first, draft.code].map((code) => code.slice(-3))).toEqual(['001', '002'])
  expect(typed.code).toBe('BM-05/đặc biệt')
  // A record with the draft's own id does not count as a colleague's; otherwise a second try would
  // move on to 003.
  allRecords.push({ id: 'mine', documentId: 'd', recordCode: draft.code }) // stored, but its answer was lost
  await proposeFromRecords(draft)
  expect(draft.code.slice(-3)).toBe('002')
})

test('records that two people made under one code without a network get two, and the trail says so', async () => {
  const { documents } = await start('user')
  const file = () => new File(['%PDF'], 'a.pdf', { type: 'application/pdf' })
  const make = (code: string) => storeRecord({ ...about, code, file: file(), isConfidential: false })
  // Saved one after the other, so the second 002 finds the first and becomes 003. 'Sổ tay' has no
  // number to count on from: both records keep it, which makes four records with three codes and
  // one step in the trail.
  for (const code of ['BM-05_202612_002', 'BM-05_202612_002', 'Sổ tay', 'Sổ tay']) await make(code)
  const codes = documents.list<IsoRecord>('isoRecords').map(({ data }) => data.recordCode)
  expect(codes).toHaveLength(4)
  expect(new Set(codes)).toEqual(new Set(['BM-05_202612_002', 'BM-05_202612_003', 'Sổ tay']))
  expect(documents.list('isoRecordAuditSteps').map(({ data }) => data.comment)).toEqual([
    'Mã BM-05_202612_002 đã có hồ sơ khác dùng: hồ sơ này mang mã BM-05_202612_003',
  ])
  await expect(make('BM-05_202612_99999'), 'after which there is no next code').rejects.toThrow('cách xa')
})

test('hundreds of records under one code in one commit keep nobody waiting', async () => {
  const { documents, settled } = await start('user')
  const made = { documentId: 'd', status: 'active', isConfidential: false, createdBy: 'an', filledBy: 'an' }
  // Goes round `storeRecord` to put all 300 equal codes into a single commit.
  const batch = writeBatch(db)
  for (let n = 0; n < 300; n++) {
    const code = { recordCode: 'BM-05_202612_001', attachmentCode: 'BM-05' }
    const times = { createdAt: serverTimestamp(), filledAt: serverTimestamp() }
    batch.set(at(db, `isoRecords/r${n}`), { ...made, ...code, ...times })
  }
  // Watches from just before the commit, and the calls are counted before the test lists the
  // records itself. Fewer than ten listings for 300 records means that they are not listed again
  // for each one.
  const list = vi.spyOn(documents, 'list')
  await batch.commit()
  await settled()
  expect(list.mock.calls.filter(([name]) => name === 'isoRecords').length).toBeLessThan(10)
  expect(new Set(documents.list<IsoRecord>('isoRecords').map(({ data }) => data.recordCode)).size).toBe(300)
})

test('two people work on a template, and nothing of either is lost', async () => {
  const field = (name: string, label = name) => ({ name, label, type: 'text' as const })
  const shown: IsoRecordTemplate = { id: 't', name: 'Mẫu', documentId: 'd', fields: [field('a'), field('b')] }
  // Since `shown` was read, a colleague has renamed the template, relabelled b and added c.
  const { documents } = await start('admin', {
    'isoRecordTemplates/t': { ...shown, name: 'Tên mới', fields: [field('a'), field('b', 'B'), field('c')] },
  })
  // `shown` goes along as the common starting point: a value that still equals it was not changed
  // by this person, so the colleague's stands.
  const form = { ...shown, description: '', shown }
  await storeTemplate({ ...form, fields: [field('d'), field('a', 'A'), field('b')] })
  const stored = documents.get<IsoRecordTemplate>('isoRecordTemplates/t')!
  expect(stored.name).toBe('Tên mới')
  // d and 'A' come from this person, 'B' and c from the colleague.
  expect(stored.fields.map(({ label }) => label)).toEqual(['d', 'A', 'B', 'c'])
  // Both sides have now added a field with the key c but different labels, which cannot be merged,
  // so the save is refused.
  await expect(storeTemplate({ ...form, fields: [...shown.fields, field('c', 'Khác')] })).rejects.toThrow(
    'cùng khóa "c"',
  )
})

test('an old record that is read by its template keeps the form that it was filled in with', async () => {
  const shown = { id: 't', name: 'Biên bản', documentId: 'd', fields: [{ name: 'ket_luan', label: 'Kết luận' }] }
  const record = { documentId: 'd', mode: 'online', formTemplateId: 't', formData: { ket_luan: 'Đạt' } }
  const own = { ...record, formSchema: [{ name: 'ket_luan', label: 'Ý kiến' }] }
  // 'old' relies on the template for its fields, while 'own' carries its own. Only the first needs
  // the former fields written into it when the template changes.
  const { documents } = await start('admin', {
    'isoRecordTemplates/t': shown,
    'isoRecords/old': record,
    'isoRecords/own': own,
  })
  loaded.add('records')
  allRecords.push({ id: 'old', ...record } as IsoRecord, { id: 'own', ...own } as IsoRecord)
  await storeTemplate({ ...shown, description: '', fields: [{ name: 'y_kien', label: 'Ý kiến' }], shown })
  expect(documents.get('isoRecords/old')).toMatchObject({ formSchema: shown.fields })
  expect(documents.get('isoRecords/own')).toEqual(own)
})
