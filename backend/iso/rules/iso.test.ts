/*
 * Runs the rules for records, controlled documents, their trails, files and folders against a test
 * backend, as an ordinary account would meet them. A test hands withBackend the stored documents
 * and the account that asks, then calls the same database and file functions as the pages. What
 * goes through the returned `documents` and `files` handles sets the scene without asking the
 * rules. Mostly the refused attempts come first and leave the data as it was, and the permitted
 * steps follow in an order where later ones build on earlier ones.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { subscribeRecords } from '#iso/mirrors'
import { allRecords } from '#iso/page'
import type { IsoDocument } from '#records/iso-documents'
import {
  collection,
  db,
  deleteDoc,
  deleteField,
  doc,
  getDoc,
  getDocsFromServer,
  query,
  serverTimestamp,
  setDoc,
  updateDoc,
  where,
  writeBatch,
} from '#utils/db'
import { deleteObject, getDownloadURL, listAll, ref, storage, uploadBytes } from '#utils/server/files'
import { publish } from '#utils/modules'

/**
 * Matched by its code alone, so an expectation with it does not tell which rule refused. Where the
 * reason matters, a test looks for a part of the message with toThrow instead.
 */
const refused = { code: 'permission-denied' }
/**
 * The asking account in all tests. In the stored data "an" therefore marks what is one's own and
 * "kt" one's own department, while "binh" and "chi" stand for other people.
 */
const low = { uid: 'an', role: 'user', department: 'kt' } as const

// A record is open if isConfidential is exactly false, or if the asker made or filled it. So
// "old", which lacks the field, counts as closed, "own" opens through filledBy although it is
// confidential, and "made" belongs to its maker whatever the field says.
test('a confidential record reaches only its own people, also in a list of all', async () => {
  const record = { documentId: 'd', status: 'active', createdBy: 'binh', filledBy: 'binh' }
  const { documents } = await withBackend(
    {
      'isoRecords/open': { ...record, isConfidential: false },
      'isoRecords/secret': { ...record, isConfidential: true },
      'isoRecords/old': record, // from before records said whether they are confidential
      'isoRecords/own': { ...record, isConfidential: true, filledBy: 'an' },
      'isoRecords/made': { ...record, isConfidential: false, createdBy: 'an' },
    },
    { as: low },
  )
  // A list is answered whole or refused whole. This one would contain "secret" and "old", so
  // asking without a filter fails rather than giving a shorter list.
  await expect(getDocsFromServer(collection(db, 'isoRecords'))).rejects.toMatchObject(refused)
  await expect(getDoc(doc(db, 'isoRecords/secret'))).rejects.toMatchObject(refused)
  // Nobody may open a record for himself: isConfidential is in none of the sets of fields that may
  // change later.
  await expect(updateDoc(doc(db, 'isoRecords/secret'), { isConfidential: false })).rejects.toMatchObject(refused)

  // The page's own subscription has to ask in such a way that the rules accept it, and still
  // gather the records from all the ways in which they are open. The user is published first,
  // since what is subscribed to depends on who asks.
  publish({ currentUser: { ...low, id: 'an' } })
  subscribeRecords()
  const shown = () => allRecords.map(({ id }) => id).sort()
  await vi.waitFor(() => expect(shown()).toEqual(['made', 'open', 'own']), 5000)
  // Changed past the rules, as if an administrator had done it. A record that turns confidential
  // must also vanish from a list that is already on the screen: "made" and "own" stay, as they are
  // open through their people.
  documents.update('isoRecords/open', { isConfidential: true })
  await vi.waitFor(() => expect(shown()).toEqual(['made', 'own']), 5000)
})

// The four records differ in what stands in the way. "own" carries a confirmation but no file,
// "quiet" has neither, "other" belongs to somebody else, and "filed" has both a file and a
// confirmation, so its file may not go without being kept as a version.
test('what a record says stays: its people give it another file, confirm it, or propose its disposal', async () => {
  const record = { documentId: 'd', status: 'active', createdBy: 'an', filledBy: 'an', isConfidential: false }
  const { files } = await withBackend(
    {
      'isoDocuments/d': { docCode: 'TT-01', status: 'active' },
      'isoRecords/own': { ...record, formData: { x: 1 }, signatures: [{ uid: 'binh' }] },
      'isoRecords/quiet': record,
      'isoRecords/other': { ...record, createdBy: 'binh', filledBy: 'binh' },
      'isoRecords/filed': {
        fileSize: '9',
        ...record,
        fileUrl: 'a',
        filePath: 'iso/records/filed/a',
        signatures: [{ uid: 'binh' }],
      },
      'isoRecordTemplates/t': { name: 'Mẫu' },
    },
    { as: low },
  )
  const change = (id: string, data: object) => updateDoc(doc(db, `isoRecords/${id}`), data)
  const times = { createdAt: serverTimestamp(), filledAt: serverTimestamp() }
  // A new record must carry the server's time in createdAt and filledAt and be complete otherwise.
  // The defaults satisfy that, so that a case fails for the one field that it overrides.
  const add = (id: string, data: object) => setDoc(doc(db, `isoRecords/${id}`), { ...record, ...times, ...data })
  // The uid serves as the name here, which isOwnName accepts for the caller. A confirmation
  // without a name would be refused, and so would one whose time lies more than 31 days back.
  const mine = { uid: 'an', name: 'an', role: 'Người lập', at: new Date().toISOString() }
  // Gives address and path as a pair, because the rules compare both. Cases that mix the address
  // of one file with the path of another are refused.
  const store = async (filePath: string) => {
    await files.put(filePath, 'x', 'application/pdf')
    return { fileUrl: files.url(filePath)!, filePath }
  }
  // Lies in the record's own folder, so its place is no reason to refuse it. What decides is
  // whether the file before it, "a", is kept among the versions.
  const b = await store('iso/records/filed/b')
  // Functions, not promises: an attempt starts when its turn comes, and no rejection occurs before
  // somebody awaits it. Two of them traced: signatures [mine] over [binh] fails since the first
  // entry no longer equals the old one, and "iso/d/TT-01.pdf" fails for "own" since it lies
  // neither under "iso/d/records/own/" nor under "iso/records/own/".
  const refusals: [string, () => Promise<unknown>][] = [
    ['other values', () => change('own', { formData: { x: 2 } })],
    [
      'a confirmation in the name of somebody else',
      () => change('own', { signatures: [{ uid: 'binh' }, { uid: 'chi' }] }),
    ],
    [
      'a confirmation that names somebody else',
      () => change('own', { signatures: [{ uid: 'binh' }, { ...mine, name: 'Giám đốc' }] }),
    ],
    ['a record of former days', () => add('a', { createdAt: new Date('2026-01-05') })],
    ['a record that comes confirmed', () => add('a', { signatures: [{ uid: 'binh' }] })],
    ['a confirmation that drops another', () => change('own', { signatures: [mine] })],
    ['a disposal that nobody approved', () => change('own', { status: 'disposed' })],
    ['a deletion without a trace', () => deleteDoc(doc(db, 'isoRecords/quiet'))],
    ['a deletion of what others have confirmed', () => deleteDoc(doc(db, 'isoRecords/own'))],
    ['another address for its file', () => change('filed', { fileUrl: 'b' })],
    ['a file without the one before', () => change('filed', b)],
    ['a file that is not its own', async () => change('own', await store('iso/d/TT-01.pdf'))],
    ['an address that shows another file', () => change('own', { ...b, filePath: 'iso/records/own/b' })],
    [
      'a confirmation dated back',
      () => change('own', { signatures: [{ uid: 'binh' }, { ...mine, at: '2020-01-05' }] }),
    ],
    ['a file for the record of somebody else', () => change('other', { fileName: 'a.pdf' })],
    ['a record made in the name of somebody else', () => add('a', { filledBy: 'binh' })],
    ['a record that does not say whether it is confidential', () => add('b', { isConfidential: null })],
    ['a record of no document', () => add('c', { documentId: 'gone' })],
    ['a template', () => updateDoc(doc(db, 'isoRecordTemplates/t'), { name: 'Khác' })],
  ]
  for (const [what, write] of refusals) await expect(write(), what).rejects.toMatchObject(refused)
  // Must match the file that the record has before the commit, address and path alike, and name
  // the caller as archivedBy.
  const older = {
    parentRecordId: 'filed',
    archivedBy: 'an',
    pdfUrl: 'a',
    pdfPath: 'iso/records/filed/a',
    fileSize: '9',
  }
  // Record and versions go in one batch because their rules look at each other: the record may
  // change its file if the old one is stored as a version, and a version may be stored if the
  // record's filePath changes with it. The proper version becomes v0, a further one v1.
  const replace = (...more: object[]) => {
    const newer = writeBatch(db)
    newer.update(doc(db, 'isoRecords/filed'), b)
    for (const [at, version] of [older, ...more].entries()) newer.set(doc(db, `isoRecordVersions/v${at}`), version)
    return newer.commit()
  }
  // v0 is right and v1 names the address "b", which the record did not have. One refused entry
  // undoes the whole batch, so the next call still finds the record with file "a".
  await expect(replace({ ...older, pdfUrl: 'b' }), 'an earlier file that was none').rejects.toMatchObject(refused)
  await replace()
  await add('new', await store('iso/d/records/new/a.pdf'))
  // The earlier confirmation stays in its place and exactly one is added after it. Leaving out
  // binh's or adding two at once would be refused.
  await change('own', { signatures: [{ uid: 'binh' }, mine] })
  // Confirming takes no more than being allowed to read, and this record is not confidential.
  // updatedBy may change along with it, as traces are left out when the changed fields are
  // compared with those that a step may set.
  await change('other', { signatures: [mine], updatedBy: 'an' })
  // "own" has had no file so far, so there is nothing to keep and no version is needed. Compare
  // "filed" above.
  await change('own', { ...(await store('iso/records/own/v2.pdf')), versionCount: 2 })
  await change('own', { status: 'pending_disposal', dispositionRequestedBy: 'an', dispositionReason: 'Hết hạn' })
  // A proposal cannot be taken back by its people: the disposal step leads to "pending_disposal"
  // and to no other status, and the record must not be there already.
  await expect(change('own', { status: 'active' })).rejects.toMatchObject(refused)
})

test('the file of a confidential record is as closed as the record, and no stored file is written over', async () => {
  const record = { documentId: 'd', createdBy: 'binh', filledBy: 'binh' }
  const { files } = await withBackend(
    {
      'isoRecords/open': { ...record, isConfidential: false },
      'isoRecords/secret': { ...record, isConfidential: true },
    },
    { as: low },
  )
  // Stored as binh's upload, so that nothing here is open to the asker because he put it there
  // himself.
  const store = (path: string) => files.put(path, 'x', 'text/plain', { by: 'binh' })
  await Promise.all(
    ['iso/d/records/open/a', 'iso/d/records/secret/a', 'iso/records/secret/v2', 'iso/d/a.pdf'].map(store),
  )
  // The file service reports its refusals under a code of its own, not under the one of the
  // database.
  const unauthorized = { code: 'storage/unauthorized' }
  const read = (path: string) => getDownloadURL(ref(storage, path))
  await expect(read('iso/d/records/open/a')).resolves.toContain('token')
  await expect(read('iso/d/records/secret/a')).rejects.toMatchObject(unauthorized)
  await expect(read('iso/records/secret/v2')).rejects.toMatchObject(unauthorized)
  const write = (path: string) => uploadBytes(ref(storage, path), new Uint8Array(3), { customMetadata: { by: 'an' } })
  // The name is taken, so an upload would replace what is there. Both this and the deletion below
  // concern the document's own file, outside the folders of its records.
  await expect(write('iso/d/a.pdf')).rejects.toMatchObject(unauthorized)
  await expect(deleteObject(ref(storage, 'iso/d/a.pdf'))).rejects.toMatchObject(unauthorized)
  await write('iso/d/records/new/a') // the record is written after its file
  await expect(read('iso/d/records/new/a')).resolves.toContain('token')
})

// An entry of the trail is as open as the record that it names. "gone" names a record that does
// not exist, which leaves nothing to prove that it is open, so an ordinary account may not read
// it.
test('the trail and the earlier files of a record are as closed as the record, and only added to', async () => {
  const record = { documentId: 'd', status: 'active', createdBy: 'binh', filledBy: 'binh', filePath: 'iso/records/x/a' }
  const step = { action: 'download', fromUid: 'binh', comment: 'Bí mật' }
  const { files } = await withBackend(
    {
      'isoRecords/open': { ...record, isConfidential: false },
      'isoRecords/own': { ...record, isConfidential: true, filledBy: 'an', filePath: 'iso/records/own/a' },
      'isoRecords/secret': { ...record, isConfidential: true },
      'isoRecordAuditSteps/open': { ...step, recordId: 'open' },
      'isoRecordAuditSteps/secret': { ...step, recordId: 'secret' },
      'isoRecordAuditSteps/gone': { ...step, recordId: 'gone' },
      'isoRecordVersions/open': { parentRecordId: 'open', version: 1 },
      'isoRecordVersions/secret': { parentRecordId: 'secret', version: 1 },
    },
    { as: low },
  )
  for (const [name, field] of [
    ['isoRecordAuditSteps', 'recordId'],
    ['isoRecordVersions', 'parentRecordId'],
  ] as const) {
    // The query has to name one record that is open. Mixing "open" with "secret" fails as a whole,
    // and so does a filter on another field, even where nothing would match: the versions here
    // have no fromUid, and that query is still refused.
    const list = collection(db, name)
    expect((await getDocsFromServer(query(list, where(field, '==', 'open')))).size, name).toBe(1)
    const closed = [
      list,
      query(list, where(field, '==', 'secret')),
      query(list, where(field, '==', 'gone')),
      query(list, where(field, 'in', ['open', 'secret'])),
      query(list, where('fromUid', '==', 'binh')),
      query(list, where('version', '==', 1)),
    ]
    for (const one of closed) await expect(getDocsFromServer(one), name).rejects.toMatchObject(refused)
    await expect(getDoc(doc(db, `${name}/secret`))).rejects.toMatchObject(refused)
  }
  // The name of a file may already tell what a record is about. Refusing downloads is therefore
  // not enough, and listing is refused for the folders above it too, as well as for a part of a
  // folder's name such as "iso/d/rec".
  await files.put('iso/d/records/secret/Khiếu nại.pdf', 'x', 'text/plain', { by: 'binh' })
  for (const folder of ['iso', 'iso/d', 'iso/d/rec', 'iso/d/records', 'iso/d/records/secret', 'iso/records'])
    await expect(listAll(ref(storage, folder)), folder).rejects.toMatchObject({ code: 'storage/unauthorized' })

  // By default a "download" entry in one's own name, which the rules accept as long as the record
  // is open and still there. What a case passes in `data`, or the record that it picks, is what
  // makes it fail.
  const note = (recordId: string, data: object) =>
    setDoc(doc(collection(db, 'isoRecordAuditSteps')), { ...step, fromUid: 'an', recordId, ...data })
  // "own" is open to the asker, so these entries fail for what they claim: "delete" needs the
  // record to be gone after the commit, "file_update" needs another filePath, and an approval is
  // no action that an ordinary account may enter.
  const refusals: [string, () => Promise<unknown>][] = [
    ['in the name of somebody else', () => note('open', { fromUid: 'binh' })],
    ['about a record that one may not read', () => note('secret', {})],
    ['an approval', () => note('own', { action: 'disposition_approved' })],
    ['a deletion that did not happen', () => note('own', { action: 'delete' })],
    ['a new file that there is not', () => note('own', { action: 'file_update' })],
    ['an entry that was there', () => updateDoc(doc(db, 'isoRecordAuditSteps/open'), { comment: '' })],
    ['an entry taken out', () => deleteDoc(doc(db, 'isoRecordAuditSteps/open'))],
    [
      'an earlier file that the record did not have',
      () => setDoc(doc(db, 'isoRecordVersions/x'), { parentRecordId: 'own', archivedBy: 'an', pdfPath: 'iso/d/a.pdf' }),
    ],
  ]
  for (const [what, write] of refusals) await expect(write(), what).rejects.toMatchObject(refused)
  await note('open', {})
})

test('each step with a document is taken by whose turn it is', async () => {
  const sent: Omit<IsoDocument, 'id'> = {
    docCode: 'TT-KT-01',
    createdBy: 'binh',
    pdfUrl: '/a.pdf',
    department: 'kt',
    currentVersion: '00',
    status: 'review',
    reviewerUid: 'an',
    pendingFor: 'an',
  }
  // "draft" and "withdrawn" look alike except for their history: the second has an entry in the
  // trail and an earlier version. That is why it may not be deleted below, although it is a draft
  // of the asker's own.
  const { documents } = await withBackend(
    {
      'isoDocuments/active': { ...sent, status: 'active', pendingFor: null },
      'isoDocuments/mine': sent,
      'isoDocuments/theirs': { ...sent, pendingFor: 'chi', reviewerUid: 'chi' },
      'isoDocuments/draft': { ...sent, status: 'draft', createdBy: 'an' },
      'isoDocuments/withdrawn': { ...sent, status: 'draft', createdBy: 'an' },
      'isoApprovalSteps/before': { documentId: 'withdrawn', step: 'approve' },
      'isoApprovalSteps/gone': { documentId: 'gone', step: 'approve' },
      'isoDocumentVersions/before': { parentDocId: 'withdrawn', version: '00' },
      'isoDocuments/other': { ...sent, status: 'active', docCode: 'HD-KT-01' },
      'categoryPositions/head': { level: 3 },
      'categoryPersonnel/chi': { username: 'chi', createdBy: 'an', position: 'head' }, // whom others have appointed
      'categoryPersonnel/auditor': { username: 'auditor', role: 'auditor' },
      'categoryPersonnel/driver': { hoTen: 'Không có tài khoản' },
    },
    { as: low },
  )
  const change = (id: string, data: object) => updateDoc(doc(db, `isoDocuments/${id}`), data)
  // Hands the document on to chi for approval. It is refused for "theirs", which waits for chi and
  // not for the asker, and it passes for "mine" once nothing else is changed along with it.
  const pass = { status: 'approved', approverUid: 'chi', pendingFor: 'chi' }
  await expect(change('theirs', pass)).rejects.toMatchObject(refused)
  await expect(change('active', { title: 'Khác' })).rejects.toMatchObject(refused)
  await expect(change('mine', { ...pass, approverUid: 'binh', pendingFor: 'binh' })).rejects.toMatchObject(refused)
  await expect(change('mine', { ...pass, title: 'Khác' })).rejects.toMatchObject(refused)
  for (const data of [{ status: 'active' }, { docCode: 'HD-KT-01' }, { department: 'hc' }])
    await expect(change('draft', data), Object.keys(data)[0]).rejects.toMatchObject(refused)
  for (const kept of ['isoDocuments/active', 'isoDocuments/withdrawn', 'isoDocumentVersions/before'])
    await expect(deleteDoc(doc(db, kept)), kept).rejects.toMatchObject(refused)
  // Three who cannot take a turn: one with the role of an auditor, one without an account, and one
  // who is not among the personnel. The message is checked, so that the refusal is known to be
  // about the receiver. This comes before the document is really sent on, as "mine" waits for the
  // asker just until then.
  for (const uid of ['auditor', 'driver', 'nobody']) {
    const to = { reviewerUid: uid, pendingFor: uid }
    await expect(change('mine', { ...pass, approverUid: uid, pendingFor: uid }), uid).rejects.toThrow('Người nhận')
    await expect(change('draft', { status: 'review', ...to }), uid).rejects.toThrow('Người nhận')
  }
  await change('mine', pass)
  await change('draft', { title: 'Sửa', status: 'review', reviewerUid: 'chi', pendingFor: 'chi' })
  expect(documents.get('isoDocuments/mine')).toMatchObject(pass)

  const fresh = { docCode: 'TT-KT-02', createdBy: 'an', department: 'kt', status: 'draft' }
  const add = (id: string, data: object) => setDoc(doc(db, `isoDocuments/${id}`), { ...fresh, ...data })
  await expect(add('a', { status: 'active' })).rejects.toMatchObject(refused)
  await expect(add('b', { docCode: 'TT-KT-01' })).rejects.toMatchObject(refused) // two at the same time
  await expect(add('c', { department: 'hc' })).rejects.toMatchObject(refused)
  await add('d', {})
  // The document stays as it is in these writes, so entries that tell of an approval, a merge or
  // an expiry have nothing behind them.
  for (const step of [
    { step: 'historical_import', fromUid: 'binh' },
    { step: 'approve', fromUid: 'an' }, // which he did not do
    { step: 'revision_merged', fromUid: 'an' },
    { step: 'mark_expired', fromUid: 'an' },
  ])
    await expect(
      setDoc(doc(db, 'isoApprovalSteps/x'), { documentId: 'active', ...step }),
      step.step,
    ).rejects.toMatchObject(refused)
  // Number and address are those that the active document has now, which is what makes it
  // acceptable as a version. The refused ones below each change one thing: the address, the mark
  // of a signature backup, or the time.
  const version = { parentDocId: 'active', version: '00', status: 'expired', createdBy: 'an', pdfUrl: '/a.pdf' }
  await setDoc(doc(db, 'isoDocumentVersions/past'), version)
  const smuggled = { ...version, isSignatureBackup: true, signRole: 'approver' }
  await expect(setDoc(doc(db, 'isoDocumentVersions/x'), { ...version, pdfUrl: '/other.pdf' })).rejects.toThrow()
  await expect(setDoc(doc(db, 'isoDocumentVersions/x'), smuggled)).rejects.toMatchObject(refused)
  const older = { ...version, createdAt: new Date('2020-01-05') }
  await expect(setDoc(doc(db, 'isoDocumentVersions/x'), older), 'filed years ago').rejects.toMatchObject(refused)
  // Confirmed for oneself and for the number in force. The same entry for chi is refused, though
  // its id fits its content.
  const ack = { documentId: 'active', userId: 'an', version: '00' }
  await setDoc(doc(db, 'isoDocReadAcks/active_an_v00'), ack)
  await expect(setDoc(doc(db, 'isoDocReadAcks/active_chi_v00'), { ...ack, userId: 'chi' })).rejects.toMatchObject(
    refused,
  )
})

test('who withdraws a signature or brings in a revision changes nothing else on the way', async () => {
  const base = {
    docCode: 'TT-KT-01',
    title: 'Bón phân',
    createdBy: 'binh',
    pdfUrl: '/signed.pdf',
    currentVersion: '01',
  }
  const revision = { ...base, revisionOfDocId: 'p', status: 'approved', pendingFor: 'an' }
  const backup = { parentDocId: 'a', isSignatureBackup: true, signRole: 'reviewer', pdfUrl: '/before.pdf' }
  const { documents } = await withBackend(
    {
      'isoDocuments/a': { ...base, status: 'approved', reviewerUid: 'an', reviewerSignedBy: 'an', pendingFor: 'chi' },
      'isoDocuments/p': { ...base, pdfUrl: '/old.pdf', currentVersion: '00', status: 'active', pendingFor: null },
      'isoDocuments/r': revision,
      'isoDocumentVersions/v': backup,
    },
    { as: low },
  )
  const place = (id: string) => doc(db, `isoDocuments/${id}`)
  // A withdrawal as it should be: the document returns to the reviewer and his signature goes. The
  // loop adds one more field at a time, and "/other.pdf" fails because the stored backup names
  // "/before.pdf".
  const back = { status: 'review', pendingFor: 'an', reviewerSignedBy: deleteField() }
  for (const more of [{ approvedBy: 'chi' }, { digitalSignature: { signedBy: 'chi' } }, { pdfUrl: '/other.pdf' }])
    await expect(updateDoc(place('a'), { ...back, ...more }), Object.keys(more)[0]).rejects.toMatchObject(refused)
  await updateDoc(place('a'), { ...back, pdfUrl: '/before.pdf' })

  // Keeps what was in force: number "00" and "/old.pdf", as "p" has them before the merge. The
  // rule looks for the old address among the versions stored with the commit.
  const filed = { parentDocId: 'p', version: '00', status: 'expired', createdBy: 'an', pdfUrl: '/old.pdf' }
  // One batch for all parts of a merge: the old version, the document with the revision's content,
  // the revision marked as merged, and the entry in the trail. A null for `done` or `earlier`
  // leaves out that part, to show that the others do not pass without it.
  const merge = (more: object, done: object | null, earlier: object | null = filed) => {
    const batch = writeBatch(db)
    if (earlier) batch.set(doc(db, 'isoDocumentVersions/p'), earlier)
    const { title, pdfUrl, currentVersion } = revision
    const approval = { approvedBy: 'an', pendingFor: null }
    batch.update(place('p'), { title, pdfUrl, currentVersion, ...approval, mergedFromRevision: 'r', ...more })
    if (done) batch.update(place('r'), { ...approval, status: 'merged', mergedInto: 'p', ...done })
    if (done) batch.set(doc(db, 'isoApprovalSteps/r'), { documentId: 'r', step: 'approve', fromUid: 'an' })
    return batch.commit()
  }
  await expect(merge({ pdfUrl: '/other.pdf' }, {}), 'a file that nobody reviewed').rejects.toMatchObject(refused)
  await expect(merge({}, null), 'a revision that he has not approved').rejects.toMatchObject(refused)
  await expect(merge({}, {}, null), 'without the version of before').rejects.toMatchObject(refused)
  await merge({}, {})
  expect(documents.get('isoDocuments/p')).toMatchObject({ pdfUrl: '/signed.pdf', currentVersion: '01' })
})

test('what people have approved stays the file that they saw, in their own names and with its own number', async () => {
  const names = { binh: 'Trần Văn Bình', chi: 'Phan Quốc Trị' }
  const people = Object.entries(names).map(([uid, hoTen]) => [`categoryPersonnel/${uid}`, { hoTen, username: uid }])
  const sent = { docCode: 'TT-KT-01', title: 'Bón phân', createdBy: 'binh', currentVersion: '01', pdfUrl: '/a.pdf' }
  // As older programs wrote them.
  const older = { reviewCycleMonths: '12', attachments: [{ id: 'a', externalApp: { id: 'x', url: '/app-x?tab=5' } }] }
  const { files, documents } = await withBackend(
    {
      ...Object.fromEntries(people),
      'isoDocuments/p': { ...sent, ...older, owner: 'an', status: 'active' },
      'isoDocuments/mine': { ...sent, docCode: 'TT-KT-02', status: 'approved', pendingFor: 'an' },
      'isoDocuments/own': { ...sent, docCode: 'TT-KT-04', createdBy: 'an', status: 'draft' },
      'isoDocuments/first': { ...sent, docCode: 'TT-KT-05', owner: 'an', status: 'active', currentVersion: '' },
      'isoDocumentVersions/v': { parentDocId: 'p', version: '00' },
      'isoApprovalSteps/gone': { documentId: 'gone', step: 'approve' },
    },
    { as: { ...low, hoTen: 'Nguyễn Văn An' } },
  )
  const store = async (pdfPath: string) => {
    await files.put(pdfPath, '%PDF', 'application/pdf')
    return { pdfUrl: files.url(pdfPath)!, pdfPath }
  }
  // The first lies in the folder of document "d", the second in that of a document that does not
  // exist. A draft "d" may name files under "iso/d/" but not the other, be it as its main file, by
  // its address alone, or as an annex.
  const [own, elsewhere] = [await store('iso/d/a.pdf'), await store('iso/nowhere/a.pdf')]
  const draft = { docCode: 'TT-KT-03', createdBy: 'an', status: 'draft', ...own }
  const write = (path: string, data: object) => setDoc(doc(db, path), data)
  const fileless = { ...draft, pdfUrl: null, pdfPath: null }
  // "p" is in force as "01" and has "00" among its versions, so both numbers are used up and "02"
  // is the first free one. Otherwise whoever confirmed reading the earlier text would count as
  // having read the new one.
  const numbered = { ...fileless, docCode: 'TT-KT-01', revisionOfDocId: 'p' }
  const step = { documentId: 'mine', step: 'update', fromUid: 'an' }
  // The approval and its entry belong in one commit. Passing another word in `told` gives an
  // approval whose entry tells of something else.
  const approve = (data: object, told = 'approve') => {
    const batch = writeBatch(db)
    batch.update(doc(db, 'isoDocuments/mine'), { status: 'active', pendingFor: null, approvedBy: 'an', ...data })
    batch.set(doc(db, 'isoApprovalSteps/told'), { ...step, step: told })
    return batch.commit()
  }
  const notice = {
    targetIds: ['binh'],
    title: '🎉 ISO: Tài liệu đã được ban hành',
    content: 'TT-KT-02 — Bón phân (ban hành bởi Nguyễn Văn An)',
    relatedAppId: 'iso-hoso',
    relatedDocId: 'mine',
    createdBy: 'an',
    type: 'iso_workflow',
  }
  // The refused codes show that codes are compared by how they look: one begins with a letter that
  // resembles a Latin T, the other has a blank in it. As everywhere here, a refused write leaves
  // no trace, so the ids "d", "r" and "x" can be used again.
  const refusals: [string, () => Promise<unknown>][] = [
    ['a file that its sender may take away', () => write('isoDocuments/d', { ...draft, ...elsewhere })],
    ['an address that shows another file', () => write('isoDocuments/d', { ...draft, pdfUrl: elsewhere.pdfUrl })],
    [
      'the address of its file on another server',
      () => write('isoDocuments/d', { ...draft, pdfUrl: `https://x.example${own.pdfUrl}` }),
    ],
    ['an annex elsewhere', () => write('isoDocuments/d', { ...draft, attachments: [{ filePath: elsewhere.pdfPath }] })],
    ['a code that looks like another', () => write('isoDocuments/d', { ...draft, docCode: 'ТT-KT-01' })],
    ['the code of another with a blank', () => write('isoDocuments/d', { ...draft, docCode: 'TT -KT-01' })],
    [
      'a draft that comes signed',
      () => write('isoDocuments/d', { ...draft, digitalSignatureDrafter: { signedBy: 'chi' } }),
    ],
    ['a revision with the number in force', () => write('isoDocuments/r', { ...numbered, currentVersion: '01' })],
    ['a revision with an earlier number', () => write('isoDocuments/r', { ...numbered, currentVersion: '00' })],
    [
      'a revision 0 of a document without a number, whose readers would have read it',
      () =>
        write('isoDocuments/r', { ...numbered, docCode: 'TT-KT-05', revisionOfDocId: 'first', currentVersion: '0' }),
    ],
    ['an approval without its entry', () => approve({}, 'update')],
    ['an approval dated back', () => approve({ approvedAt: new Date('2020-01-05') })],
    ['an entry in another name', () => write('isoApprovalSteps/x', { ...step, fromName: 'Phan Quốc Trị' })],
    ['an entry of last year', () => write('isoApprovalSteps/x', { ...step, timestamp: new Date('2020-01-05') })],
    [
      'an approval told of where it is sent for review',
      () => {
        // The sending alone is in order, and the entry beside it is not: it says "approve" while
        // the document merely goes to review. An entry has to fit the change that it comes with,
        // not just accompany some change.
        const batch = writeBatch(db)
        const sent = { status: 'review', reviewerUid: 'binh', pendingFor: 'binh' }
        batch.update(doc(db, 'isoDocuments/own'), sent)
        batch.set(doc(db, 'isoApprovalSteps/x'), { ...step, documentId: 'own', step: 'approve' })
        return batch.commit()
      },
    ],
    [
      'a file to come back with a signature that nobody has given',
      async () => {
        // Such a backup is what a withdrawal may later bring back, so it must come from a real
        // signature. Here the document merely gets another file and nobody signs.
        const batch = writeBatch(db)
        batch.update(doc(db, 'isoDocuments/own'), await store('iso/own/b.pdf'))
        const backup = { isSignatureBackup: true, signRole: 'approver', status: 'expired', createdBy: 'an' }
        batch.set(doc(db, 'isoDocumentVersions/x'), { ...backup, parentDocId: 'own', version: '01', pdfUrl: '/a.pdf' })
        return batch.commit()
      },
    ],
    ['a notice to anybody', () => write('notifications/x', { ...notice, targetIds: ['chi'] })],
  ]
  for (const [what, attempt] of refusals) await expect(attempt(), what).rejects.toMatchObject(refused)
  // A day beyond all calendars would stop everybody's list of records.
  const annex = { id: 'a', code: 'BM-01', recordCycle: 'monthly', recordGraceDays: 99_999_999 }
  await expect(write('isoDocuments/d', { ...draft, attachments: [annex] })).rejects.toThrow('Hạn nộp')
  await write('isoDocuments/d', { ...draft, createdAt: serverTimestamp() })
  await write('isoDocuments/r', { ...numbered, ...older, currentVersion: '02' })
  // The number is free, but "r" is still a draft for the same document, and two revisions at a
  // time are not allowed.
  const second = write('isoDocuments/r2', { ...numbered, currentVersion: '03' })
  await expect(second).rejects.toThrow('một bản soát xét khác')
  // Of an earlier round, with another file than was reviewed.
  documents.update('isoDocuments/d', { status: 'rejected', reviewerSignedBy: 'chi' })
  const again = { status: 'review', reviewerUid: 'binh', pendingFor: 'binh' }
  // The new round would start with chi's signature from the old one. It passes once that is
  // deleted in the same write.
  await expect(updateDoc(doc(db, 'isoDocuments/d'), again)).rejects.toMatchObject(refused)
  await updateDoc(doc(db, 'isoDocuments/d'), { ...again, reviewerSignedBy: deleteField() })
  await files.remove(own.pdfPath) // which the drafter could do before
  // Nothing is stored under this path any more, and still it stays closed: "d" is in review and
  // names it, so another file there would pass for the one that was sent.
  const other = uploadBytes(ref(storage, own.pdfPath), new Uint8Array(3), { customMetadata: { by: 'an' } })
  await expect(other).rejects.toMatchObject({ code: 'storage/unauthorized' })
  // The revision was deleted after it had been issued: its document goes on showing its file.
  await files.put('iso/gone/a.pdf', '%PDF', 'application/pdf', { by: 'an' })
  await expect(deleteObject(ref(storage, 'iso/gone/a.pdf'))).rejects.toMatchObject({ code: 'storage/unauthorized' })
  await expect(uploadBytes(ref(storage, 'iso/gone/b.pdf'), new Uint8Array(3))).rejects.toThrow('unauthorized')
  documents.update('isoDocuments/mine', { approverUid: 'an' })
  // A function, so that the entry is read anew after each approval.
  const comment = () => documents.get('isoApprovalSteps/told')!.comment
  await approve({ approvedAt: serverTimestamp() })
  expect(comment()).toBeUndefined()
  // By an account that the drafter has made: the history says so.
  documents.update('categoryPersonnel/an', { createdBy: 'binh' })
  // Back to the state before the approval, so that the same approval can be made once more. The
  // entry has to go as well, since the batch writes it under the same id.
  documents.update('isoDocuments/mine', { status: 'approved', pendingFor: 'an' })
  documents.delete('isoApprovalSteps/told')
  await approve({ approvedAt: serverTimestamp() })
  expect(comment()).toContain('do người soạn lập')
  await write('isoApprovalSteps/x', { ...step, fromName: 'Nguyễn Văn An', timestamp: serverTimestamp() })
  await write('notifications/x', { ...notice, createdAt: serverTimestamp() })
})

test('a department arranges its own documents in folders, and nothing else of them', async () => {
  const folder = { name: 'Kế hoạch', level: 2, deptKey: 'kt', parentId: '', createdBy: 'binh' }
  const document = {
    docCode: 'KH-KT-01',
    type: 'dept_procedure',
    department: 'kt',
    status: 'active',
    createdBy: 'binh',
  }
  // "full" holds nothing but a draft, "theirs" belongs to another department, and "whole" is a
  // folder of the first level under the key "__all__". The asker may arrange folders and documents
  // of "kt", also those that binh has made.
  await withBackend(
    {
      'isoFolders/own': folder,
      'isoFolders/full': folder,
      'isoFolders/theirs': { ...folder, deptKey: 'hc' },
      'isoFolders/whole': { ...folder, level: 1, deptKey: '__all__' },
      'isoDocuments/own': document,
      'isoDocuments/draft': { ...document, status: 'draft', folderId: 'full' },
      'isoDocuments/theirs': { ...document, department: 'hc' },
    },
    { as: low },
  )
  const at = (path: string) => doc(db, path)
  await expect(updateDoc(at('isoFolders/theirs'), { name: 'Khác' })).rejects.toMatchObject(refused)
  await expect(updateDoc(at('isoFolders/whole'), { name: 'Khác' })).rejects.toMatchObject(refused)
  await expect(updateDoc(at('isoFolders/own'), { deptKey: 'hc' })).rejects.toMatchObject(refused)
  await expect(updateDoc(at('isoFolders/own'), { parentId: 'own' })).rejects.toThrow('nằm trong chính nó')
  await expect(deleteDoc(at('isoFolders/full'))).rejects.toMatchObject(refused) // a draft that no tree shows
  await expect(setDoc(at('isoFolders/new'), { ...folder, createdBy: 'an', deptKey: 'hc' })).rejects.toMatchObject(
    refused,
  )
  await expect(updateDoc(at('isoDocuments/theirs'), { folderId: 'own' })).rejects.toMatchObject(refused)
  // Filing touches folderId alone: on an active document that others made, a new title on the way
  // spoils the whole write.
  await expect(updateDoc(at('isoDocuments/own'), { folderId: 'own', title: 'Khác' })).rejects.toMatchObject(refused)
  await setDoc(at('isoFolders/new'), { ...folder, createdBy: 'an' })
  await updateDoc(at('isoFolders/own'), { name: 'Kế hoạch 2026' })
  // Needs the folder made just before. The document goes into "new", so "own" stays empty and can
  // be deleted afterwards, unlike "full".
  await updateDoc(at('isoDocuments/own'), { folderId: 'new' })
  await deleteDoc(at('isoFolders/own'))
})
