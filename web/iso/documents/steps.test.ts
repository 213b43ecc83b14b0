/*
 * Takes documents through their whole course against a test backend: review, approval, hand-over,
 * taking back, revision, revoked signatures and the count of readers. Most tests put records in
 * with `start`, call the same functions as the page, and then compare what is stored. The
 * signed-in person is the plain user `an` throughout, so who drafted, reviews or is waited for in
 * each record decides what is allowed. The page's shared lists are filled by hand where the code
 * under test needs them, and must be set before the call.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { unitsOf } from '#iso/names'
import { allDepartments, allDocs, allPersonnel, allReadAcks } from '#iso/page'
import { approverItemsOf, personItemsOf } from '#iso/pickers/people'
import type { IsoDocument } from '#records/iso-documents'
import { db, doc as place, serverTimestamp, updateDoc } from '#utils/db'
import { publish } from '#utils/modules'
import { readShare } from './core/reading'
import { revocableRoles, signedAfter } from './core/signatures'
import { ackReadDocument } from './reading'
import { startRevision } from './revisions'
import { finalizeRevisionApproval, revokeSignature, takeStep } from './steps'

/**
 * Both the backend and the page are told that this person is signed in. He has no administrator's
 * right, so a step that succeeds does so through his part in the document.
 */
const low = { uid: 'an', role: 'user', department: 'kt', hoTen: 'Nguyễn Văn An' } as const
/**
 * The usual starting point: drafted by `binh`, in review, and waiting for `an`. Tests spread it
 * and change what matters to them.
 */
const sent: Omit<IsoDocument, 'id'> = {
  docCode: 'TT-KT-01',
  title: 'Bón phân',
  createdBy: 'binh',
  pdfUrl: '/a.pdf',
  currentVersion: '00',
  status: 'review',
  reviewerUid: 'an',
  pendingFor: 'an',
}

/**
 * Adds `chi` as a person besides the given records. `doc` and `all` read the backend anew at each
 * call, so they must be called after the step whose result is wanted; a copy taken earlier does
 * not follow.
 */
async function start(documents: Record<string, object>) {
  const backend = await withBackend({ 'categoryPersonnel/chi': { username: 'chi' }, ...documents }, { as: low })
  publish({ currentUser: { ...low, id: 'an' } })
  const doc = (id: string) => ({ ...backend.documents.get<IsoDocument>(`isoDocuments/${id}`)!, id })
  const all = (name: string) => backend.documents.list(name).map(({ data }) => data)
  return { ...backend, doc, all }
}

test('from review to approval, by the people whose turn it is', async () => {
  // Four records that differ in one point each: a version number with a slash, a compulsory
  // signature, another person's turn, and one to be sent back.
  const { doc, all } = await start({
    'isoDocuments/a': { ...sent, currentVersion: '01/2026' },
    'isoDocuments/signed': { ...sent, requireSign: true },
    'isoDocuments/theirs': { ...sent, pendingFor: 'chi' },
    'isoDocuments/returned': sent,
  })
  await takeStep('returned', 'review_reject', { comment: 'Thiếu phụ lục' })
  expect(doc('returned')).toMatchObject({ status: 'rejected', returnedFor: 'Thiếu phụ lục' })
  // `binh` drafted the document and so cannot be its approver.
  await expect(takeStep('a', 'review_pass', { to: 'binh' })).rejects.toThrow('khác người soạn')
  await expect(takeStep('signed', 'review_pass', { to: 'chi' })).rejects.toThrow('ký số')
  await expect(takeStep('theirs', 'review_reject')).rejects.toThrow('không chờ bạn')
  // Plays a page that still shows another file than the stored one; the step is refused although
  // it is this person's turn.
  const shown = { ...doc('a'), pdfUrl: '/before.pdf' }
  await expect(takeStep('a', 'review_pass', { to: 'an', shown })).rejects.toThrow('vừa thay đổi')
  // The reviewer may name himself as approver, since the drafter alone is barred, so `an` can take
  // the next step too.
  await takeStep('a', 'review_pass', { to: 'an' })
  await takeStep('a', 'approve', { comment: 'Được' })
  expect(doc('a')).toMatchObject({ status: 'active', pendingFor: null, approvedBy: 'an' })
  // Sets, because neither the order of the entries nor repeats matter here.
  expect(new Set(all('isoApprovalSteps').map(({ step }) => step))).toEqual(
    new Set(['approve', 'review_pass', 'review_reject']),
  )
  // The notice to the drafter may arrive after `takeStep` has ended, hence the waiting.
  await vi.waitFor(() => expect(all('notifications').map(({ targetIds }) => targetIds)).toContainEqual(['binh']))

  // Replaces the content of the shared array without making a new one, as other modules hold the
  // same array. The acknowledgement must keep the number "01/2026" with its slash.
  allDocs.splice(0, Infinity, doc('a'))
  await ackReadDocument('a')
  expect(all('isoDocReadAcks')).toMatchObject([{ documentId: 'a', userId: 'an', version: '01/2026' }])
})

test('who sent a document on takes it back, or gives it to somebody else, with a reason', async () => {
  // Now `an` is the drafter, and the document waits for `ill`, who turns out to have left.
  const own = { ...sent, createdBy: 'an', reviewerUid: 'ill', pendingFor: 'ill' }
  const { doc, all, documents } = await start({
    'isoDocuments/a': own,
    'isoDocuments/theirs': { ...own, createdBy: 'binh' },
    'isoDocuments/signed': { ...own, digitalSignatureDrafter: { signedBy: 'an' } },
    'isoApprovalSteps/sent': { documentId: 'a', step: 'submit_review', toUid: 'ill' },
  })
  // Four people, of whom `chi` alone can be offered; each of the others differs from her in one
  // field.
  const staff = { chi: {}, ill: { status: 'resigned' }, looks: { role: 'auditor' }, noAccount: { username: '' } }
  const people = Object.entries(staff).map(([id, change]) => ({ id, username: id, hoTen: id, ...change }))
  allPersonnel.splice(0, Infinity, ...(people as typeof allPersonnel))
  expect(personItemsOf().map(({ value }) => value)).toEqual(['chi'])
  // A person who is already chosen stays in the list even after leaving, at the top and marked as
  // needing a replacement.
  expect(personItemsOf('', 'ill')[0]!.text).toContain('cần giao người khác')
  expect(approverItemsOf(doc('a'))).toHaveLength(1)
  // With `chi` as drafter the same list becomes empty, as she was the one candidate.
  expect(approverItemsOf({ ...doc('a'), createdBy: 'chi' }), 'nobody approves his own').toEqual([])
  // The first was drafted by somebody else, the second already carries the drafter's signature;
  // neither can be taken back.
  for (const id of ['theirs', 'signed']) await expect(takeStep(id, 'take_back')).rejects.toThrow('không chờ bạn')
  // The sender passes it on while it waits for another: the reviewer changes and the status stays.
  await takeStep('a', 'hand_over', { to: 'chi', comment: 'Nghỉ phép' })
  expect(doc('a')).toMatchObject({ status: 'review', reviewerUid: 'chi', pendingFor: 'chi' })
  const told = { targetIds: ['ill'], title: '↩️ ISO: Tài liệu không còn chờ bạn' }
  await vi.waitFor(() => expect(all('notifications')).toContainEqual(expect.objectContaining(told)))
  // Taken back from review, the document is a draft again and waits for nobody.
  await takeStep('a', 'take_back', { comment: 'Còn sai' })
  expect(doc('a')).toMatchObject({ status: 'draft', pendingFor: null })
  // Moves the other document on by hand: `an` is now its reviewer and has sent it to `ill` for
  // approval.
  documents.update('isoDocuments/theirs', {
    status: 'approved',
    reviewerUid: 'an',
    approverUid: 'ill',
    pendingFor: 'ill',
  })
  await expect(takeStep('theirs', 'hand_over', { to: 'binh' })).rejects.toThrow('khác người soạn')
  // No comment is given and the step still passes: the compulsory reason is a rule of the dialog,
  // not of `takeStep`.
  await takeStep('theirs', 'hand_over', { to: 'chi' })
  // From approval it goes back one step, to the reviewer who sent it on, and the approver is
  // cleared.
  await takeStep('theirs', 'take_back')
  expect(doc('theirs')).toMatchObject({ status: 'review', pendingFor: 'an', approverUid: null })
  expect(all('isoApprovalSteps').map(({ step, comment }) => [step, comment])).toContainEqual(['hand_over', 'Nghỉ phép'])
})

test('an approved revision takes the place of its document, once', async () => {
  // As an older program wrote it.
  const attachments = [{ id: 'a', code: 'BM-01', name: null, recordGraceDays: '15' }]
  const signed = { owner: 'an', softUrl: '/old.docx', reviewerUid: 'chi' }
  const parent = {
    ...sent,
    ...signed,
    status: 'active',
    pendingFor: null,
    attachments,
    effectiveDate: new Date('2024-01-05'),
  }
  const { doc, documents, all } = await start({ 'isoDocuments/p': parent })
  const form = { version: '01', note: 'Thêm phụ lục', from: '2026-11-02', to: '' }
  await startRevision(doc('p'), form)
  // Another number does not help while draft 01 is open: the check goes by the document revised,
  // not by the version.
  await expect(startRevision(doc('p'), { ...form, version: '02' })).rejects.toThrow('bản soát xét khác')
  // The id is built from the document's id and the version, `p` and `01`.
  expect(doc('p_01')).toMatchObject({ docCode: 'TT-KT-01', status: 'draft', revisionOfDocId: 'p' })
  // The parent's Word file is not carried over, because none was uploaded for the revision.
  expect(doc('p_01').softUrl).toBeUndefined()

  // Skips review by writing the state before approval directly.
  documents.update('isoDocuments/p_01', { status: 'approved', pendingFor: 'an', approverUid: 'an', pdfUrl: '/new.pdf' })
  await takeStep('p_01', 'approve')
  // Content and number come from the revision, while `createdBy` stays with the document's first
  // drafter although `an` began the revision.
  expect(doc('p')).toMatchObject({ status: 'active', currentVersion: '01', pdfUrl: '/new.pdf', createdBy: 'binh' })
  // The old Word file must go as well, or it would stand beside a PDF of another version.
  expect(doc('p').softUrl).toBeUndefined()
  expect(doc('p_01')).toMatchObject({ status: 'merged', mergedInto: 'p' })
  // The version that was replaced keeps its own files, and its `Date` has become a plain day.
  const archived = {
    parentDocId: 'p',
    version: '00',
    effectiveFrom: '2024-01-05',
    pdfUrl: '/a.pdf',
    softUrl: '/old.docx',
  }
  expect(all('isoDocumentVersions')).toMatchObject([
    { ...archived, changeNote: 'Thay bằng lần soát xét 01: Thêm phụ lục' },
  ])

  documents.update('isoDocuments/p_01', { status: 'approved', pendingFor: 'an' }) // the answer was lost on its way
  // Repeats the merge on a parent that already has version 01. One archived version must remain,
  // and the revision ends as merged again.
  await finalizeRevisionApproval(doc('p_01'), { approvedBy: 'an' })
  expect(all('isoDocumentVersions')).toHaveLength(1)
  expect(doc('p_01').status).toBe('merged')
})

test('a signature is withdrawn until the next step, and the file from before it comes back', async () => {
  const signature = (signedBy: string) => ({ signedBy })
  // Drafter and reviewer have signed, and the approver `chi` has not yet acted.
  const signed = {
    ...sent,
    status: 'approved',
    pendingFor: 'chi',
    pdfUrl: '/signed.pdf',
    drafterSignedBy: 'binh',
    digitalSignatureDrafter: signature('binh'),
    reviewerSignedBy: 'an',
    digitalSignatureReviewer: signature('an'),
  } as const
  // The PDF as it was before the reviewer signed; `signRole` tells which signature it belongs to.
  const backup = {
    parentDocId: 'a',
    version: '00',
    isSignatureBackup: true,
    signRole: 'reviewer',
    pdfUrl: '/before.pdf',
  }
  const { doc } = await start({
    'isoDocuments/a': signed,
    'isoDocumentVersions/v': { ...backup, pdfPath: null, pdfFileName: null },
  })
  // The drafter's signature is covered by the reviewer's, so `binh` can no longer revoke it
  // himself. An administrator may revoke either, and the drafter's takes the reviewer's with it.
  expect(revocableRoles(signed, { uid: 'binh' })).toEqual([])
  expect(revocableRoles(signed, { uid: 'x', isAdmin: true })).toEqual(['drafter', 'reviewer'])
  expect(signedAfter(signed, 'drafter')).toEqual(['reviewer'])
  await revokeSignature('a', 'reviewer')
  // The turn returns to the reviewer and the file from the backup is back, while the drafter's
  // signature stays.
  expect(doc('a')).toMatchObject({ status: 'review', pendingFor: 'an', pdfUrl: '/before.pdf', drafterSignedBy: 'binh' })
  expect(doc('a').digitalSignatureReviewer).toBeUndefined()
})

test('what is drawn back after people have read it stays in the history, and gets another number with another file', async () => {
  const issued = { ...sent, status: 'active', pendingFor: null, approvedBy: 'an', digitalSignature: { signedBy: 'an' } }
  const { doc, all, documents } = await start({
    'isoDocuments/a': issued,
    'isoDocuments/b': { ...sent, createdBy: 'an', status: 'draft' },
    'isoDocReadAcks/b_chi_v00': { documentId: 'b', userId: 'chi', version: '00' },
  })
  // The document was in force, so its version is archived before it goes back to waiting for
  // approval.
  await revokeSignature('a', 'approver')
  expect(doc('a')).toMatchObject({ status: 'approved', pendingFor: 'an' })
  expect(all('isoDocumentVersions')).toMatchObject([{ parentDocId: 'a', version: '00', pdfUrl: '/a.pdf' }])

  // Writes past the step functions, so the refusal below comes from the backend's own check.
  const write = (data: object) => updateDoc(place(db, 'isoDocuments/b'), { ...data, updatedAt: serverTimestamp() })
  // `chi` has confirmed reading version 00. A title may still change under that number, another
  // file may not; with number 01 in the same write the file change passes.
  await write({ title: 'Bón phân cho cây tơ' })
  await expect(write({ pdfUrl: null })).rejects.toThrow('1 người đã xác nhận đọc lần soát xét "00"')
  await write({ pdfUrl: null, currentVersion: '01' })
  expect(documents.get('isoDocuments/b')).toMatchObject({ currentVersion: '01' })
})

test('the share of readers counts those who must read this revision', () => {
  const doc: IsoDocument = {
    id: 'a',
    status: 'active',
    distributionMode: 'departments',
    distributionDepts: ['nm'],
    currentVersion: '01',
  }
  // A factory's documents reach its shifts, also those that only name the factory.
  const departments = [
    { id: 'nm', code: 'A1', factory: 'A1' },
    { id: 'ca', parentId: 'nm' },
    { id: 'to', factory: 'A1' },
  ]
  // Set before the people are built, since their units depend on the departments. `ca` belongs to
  // the factory through its parent, `to` through the factory's code, and `kt` not at all.
  allDepartments.splice(0, Infinity, ...departments, { id: 'kt' })
  const people = Object.entries({ an: 'ca', binh: 'to', chi: 'nm', dung: 'kt' }).map(([id, unit]) => ({
    id,
    units: unitsOf(unit),
  }))
  const ack = (userId: string, version: string) => ({ documentId: 'a', userId, version })
  // Three must read: `an`, `binh` and `chi`. The entry of `binh` is for 00 and `x` is not among
  // the readers, so 1 of 3 counts, which gives 33.
  expect(readShare(doc, people, [ack('an', '01'), ack('binh', '00'), ack('x', '01')])?.percent).toBe(33)
  // No share at all, rather than 0, when the document is no longer in force or names no department
  // to read it.
  expect(readShare({ ...doc, status: 'expired' }, people, allReadAcks)).toBeUndefined()
  expect(readShare({ ...doc, distributionDepts: [] }, people, [])).toBeUndefined()
})
