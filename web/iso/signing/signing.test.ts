/*
 * Checks the geometry of signature boxes, the timing report and the rules by which a signature
 * carries a document from step to step. The document tests run against a test backend, which also
 * refuses writes that the rules forbid. Most of them go through `start`, which seeds documents,
 * signs in as `low` and publishes the same person to the page code. Its `signed` helper obtains a
 * signature for one document, step and file; the tests hand that to `takeSignedStep` and then read
 * what was stored. Some write with `updateDoc` directly, so that the backend has to refuse without
 * help from the page code.
 */
import { expect, test, vi } from 'vitest'
import { signFor, withBackend } from '#backend/testing'
import { revokeSignature, type SignedFile, takeSignedStep, takeStep } from '#iso/documents/steps'
import type { IsoDocument } from '#records/iso-documents'
import { db, deleteField, doc, serverTimestamp, setDoc, updateDoc } from '#utils/db'
import { ref, storage, uploadBytes } from '#utils/server/files'
import { publish } from '#utils/modules'
import { moved, placed, resized, type SignBox } from './core/sign-box'
import { duration, SignTimer } from './sign-timer'

test('boxes stay on the page and keep a size that can be read', () => {
  const page = { width: 600, height: 800 }
  // A main box is 150 × 50 and is centred on the point: 300 − 75 = 225 and 400 − 25 = 375.
  expect(placed('main', 300, 400, page)).toEqual({ widthPt: 150, heightPt: 50, x: 225, y: 375 })
  // Near the far corner the box is pushed back inside. An initial is 60 × 20, so it ends at 600 −
  // 60 = 540 and 800 − 20 = 780.
  expect(placed('initial', 599, 799, page)).toMatchObject({ x: 540, y: 780 })
  expect(placed('main', 5, 5, page)).toMatchObject({ x: 0, y: 0 })
  const box = { x: 400, y: 100, widthPt: 150, heightPt: 50 } as SignBox
  expect(moved(box, 900, -5, page)).toEqual({ x: 450, y: 0 })
  // Without a page the limits are those of 595 × 842: 595 − 150 = 445 and 842 − 50 = 792.
  expect(moved(box, 900, 900)).toEqual({ x: 445, y: 792 }) // a page that was never shown
  const start = { width: 150, height: 50 }
  // Starting from 150 × 50: the first case stops at the smallest size, the second at the page
  // edge, as 600 − 400 leaves 200. With the ratio kept, the stronger pull leads: 30 across gives
  // 180 × 60, and 20 upwards gives 90 × 30.
  const cases: [dx: number, dy: number, ratio: boolean, width: number, height: number][] = [
    [-500, -500, false, 30, 12],
    [500, 10, false, 200, 60],
    [30, 5, true, 180, 60],
    [5, -20, true, 90, 30],
  ]
  for (const [dx, dy, ratio, widthPt, heightPt] of cases)
    expect(resized(box, start, dx, dy, ratio, page)).toEqual({ widthPt, heightPt })
  // Only 600 − 580 = 20 remains to the right, so the page edge wins over the smallest width of 30.
  expect(resized({ ...box, x: 580 }, start, 0, 0, false, page).widthPt).toBe(20)
})

test('the report of a run, line by line', () => {
  // The unit is chosen before rounding: 999.6 is still below 1000 and therefore reads 1000ms, not
  // 1.00s.
  expect([999.6, 1000, 850.4].map(duration)).toEqual(['1000ms', '1.00s', '850ms'])
  let now = 100
  // The clock moves only when the test adds to `now`, which makes the durations exact: 50 + 3270 =
  // 3320, shown as 3.32s.
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  // Marks set before `begin` or after `end` must leave no trace in the report.
  SignTimer.mark('before any run')
  SignTimer.begin({ docCode: 'TT-01', flowType: 'drafter', pdfKB: 12, guiBang: 'tải trước' })
  now += 50
  SignTimer.mark('Gửi', 'j1')
  now += 3270
  SignTimer.mark('Chờ')
  SignTimer.info('soLanHoi', 2)
  SignTimer.end(false)
  SignTimer.mark('after it')
  const lines = SignTimer.text().split('\n')
  // The line at index 2 is left out of the comparison. The ranking at the end goes by duration, so
  // the later stage comes first.
  expect(lines.filter((_, at) => at !== 2)).toEqual([
    '=== ĐO THỜI GIAN KÝ SỐ ===',
    'TT-01 · vai: drafter',
    'Gửi file bằng: tải trước  ·  PDF 12 KB',
    'Số lần hỏi trạng thái: 2',
    '',
    '   mất       cộng dồn   chặng',
    '  50ms      50ms       Gửi  [j1]',
    '  3.27s     3.32s      Chờ',
    '',
    'TỔNG: 3.32s  (THẤT BẠI)',
    'CHẶNG LÂU NHẤT:',
    '  1. 3.27s  Chờ',
    '  2. 50ms  Gửi',
  ])
  // Gives the tests that follow the real clock back.
  vi.restoreAllMocks()
})

const low = { uid: 'an', role: 'user', department: 'kt', hoTen: 'Nguyễn Văn An' } as const
/**
 * Written by binh and waiting for an, who is the person signed in. So an may review it without
 * being its author.
 */
const waiting: Omit<IsoDocument, 'id'> = {
  docCode: 'TT-KT-01',
  createdBy: 'binh',
  pdfUrl: '/a.pdf',
  pdfPath: 'iso/a/a.pdf',
  currentVersion: '00',
  requireSign: true,
  status: 'review',
  reviewerUid: 'an',
  pendingFor: 'an',
}
/**
 * Seeds chi as well, to whom several tests hand a document on.
 */
async function start(documents: Record<string, object>) {
  const backend = await withBackend({ 'categoryPersonnel/chi': { username: 'chi' }, ...documents }, { as: low })
  publish({ currentUser: { ...low, id: 'an' } })
  // Spreads into a new object, so a result kept in a variable still shows the top-level fields as
  // they were when it was read.
  const stored = (id: string) => ({ ...backend.documents.get<IsoDocument>(`isoDocuments/${id}`)!, id })
  const all = (name: string) => backend.documents.list(name).map(({ data }) => data)
  /** "a reviewer" */
  const signed = async (what: string, file = 'iso/a/a.pdf'): Promise<SignedFile> => {
    // 'a reviewer' names document and step in one string. The job's id is taken out of the result
    // and put into `sigMeta` and `data`; what remains describes the signed PDF.
    const { jobId, ...pdf } = await signFor(backend, 'an', `isoDocuments/${what}`, file)
    return { ...pdf, pdfSize: 9, sigMeta: { signedBy: 'an', jobId }, data: { jobId } }
  }
  return { ...backend, stored, all, signed }
}

test('a signed document goes on once, and only while it is what was signed', async () => {
  const { stored, all, documents, signed } = await start({
    'isoDocuments/a': waiting,
    'isoDocuments/draft': {
      ...waiting,
      status: 'rejected',
      createdBy: 'an',
      digitalSignatureReviewer: { signedBy: 'x' },
    },
  })
  const shown = stored('a')
  // Without a signature nothing goes on, whoever asks the server.
  const pass = { status: 'approved', approverUid: 'chi', pendingFor: 'chi' }
  await expect(updateDoc(doc(db, 'isoDocuments/a'), pass)).rejects.toMatchObject({ code: 'permission-denied' })
  const file = await signed('a reviewer')
  await expect(takeSignedStep(shown, 'reviewer', file, { to: 'binh' })).rejects.toThrow('khác người soạn')
  // Changes the file behind the back of `shown`, which still has the old address and is therefore
  // refused below.
  documents.update('isoDocuments/a', { pdfUrl: '/b.pdf' })
  await expect(takeSignedStep(shown, 'reviewer', file, { to: 'chi' })).rejects.toThrow('đã thay đổi')
  expect(all('isoApprovalSteps')).toEqual([])
  // Nor with a signature for another document, another step or another file, or with another copy of it.
  const others = [
    await signed('draft reviewer'),
    await signed('a approver'),
    await signed('a reviewer', 'iso/a/b.pdf'),
    { ...file, pdfUrl: (await signed('draft reviewer')).pdfUrl },
  ]
  // Each try reads the document afresh, so it is the signature that gets refused and not an
  // outdated copy.
  for (const other of others)
    await expect(takeSignedStep(stored('a'), 'reviewer', other, { to: 'chi' })).rejects.toThrow('permission')

  const again = stored('a')
  // The second try repeats the first with the same arguments. The list of steps below must still
  // hold exactly one entry.
  for (let tries = 0; tries < 2; tries++) await takeSignedStep(again, 'reviewer', file, { to: 'chi' })
  expect(stored('a')).toMatchObject({ ...pass, pdfUrl: file.pdfUrl, pdfFileName: 'TT-KT-01_signed.pdf' })
  const comment = `Đã ký xác nhận xem xét [Ký số PKCS#7 — jobId: ${file.data.jobId}]`
  expect(all('isoApprovalSteps')).toMatchObject([{ step: 'review_pass', toUid: 'chi', comment }])
  await revokeSignature('a', 'reviewer')
  // The file that comes back is the one that was there just before signing, /b.pdf, not the first
  // one.
  expect(stored('a')).toMatchObject({ status: 'review', pendingFor: 'an', pdfUrl: '/b.pdf' })

  const own = await signed('draft drafter')
  await takeSignedStep(stored('draft'), 'drafter', own, { to: 'chi' })
  expect(stored('draft')).toMatchObject({
    status: 'review',
    reviewerUid: 'chi',
    digitalSignatureDrafter: own.data,
  })
  // The reviewer's signature from the earlier round must not survive when the drafter signs again.
  expect(stored('draft').digitalSignatureReviewer).toBeUndefined()
})

test('what was signed and comes back is signed anew on a file without the signatures of before', async () => {
  const { stored, documents, signed } = await start({
    'isoDocuments/a': { ...waiting, status: 'draft', createdBy: 'an', pendingFor: null },
  })
  // Here an is author and reviewer at once, so one signed-in person can both sign and send back.
  await takeSignedStep(stored('a'), 'drafter', await signed('a drafter'), { to: 'an' })
  await takeStep('a', 'review_reject', { comment: 'Thiếu phụ lục' })
  // The signature is picked out too: if one were left over, `toEqual` would fail on it, while
  // undefined counts as absent.
  const { pdfUrl, status, digitalSignatureDrafter } = stored('a')
  expect({ pdfUrl, status, digitalSignatureDrafter }).toEqual({ pdfUrl: '/a.pdf', status: 'rejected' })
  // Nor does who sends it back put another file there.
  documents.update('isoDocuments/a', { status: 'review', pendingFor: 'an' })
  const other = updateDoc(doc(db, 'isoDocuments/a'), { status: 'rejected', pendingFor: null, pdfUrl: '/b.pdf' })
  await expect(other).rejects.toMatchObject({ code: 'permission-denied' })
})

test('administrators sign like everybody else, and never for others', async () => {
  const admin = { ...low, appRolesCache: { 'iso-hoso': { roles: ['iso_admin'], scopes: { departments: [] } } } }
  const backend = await withBackend({ 'isoDocuments/a': { ...waiting, status: 'approved' } }, { as: admin })
  // Writes directly rather than through `takeSignedStep`, so only the backend's own checks are at
  // work.
  const approve = (digitalSignature: object, pdf: object = {}) =>
    updateDoc(doc(db, 'isoDocuments/a'), { status: 'active', pendingFor: null, digitalSignature, ...pdf })
  const { jobId, ...pdf } = await signFor(backend, 'an', 'isoDocuments/a approver', 'iso/a/a.pdf')
  const refused = { code: 'permission-denied' }
  // The first names another signer. The second has the right signer and job but leaves out the
  // signed copy's address and path; with them the same signature passes further down.
  for (const signature of [
    { signedBy: 'giamdoc', jobId: 'x' },
    { signedBy: 'an', jobId },
  ])
    await expect(approve(signature)).rejects.toMatchObject(refused)
  for (const approvedAt of [serverTimestamp(), new Date('2026-01-05')])
    await expect(updateDoc(doc(db, 'isoDocuments/a'), { approvedBy: 'giamdoc', approvedAt })).rejects.toThrow('thay')
  // Pages open a file by its path: it must be the signed copy's.
  await expect(approve({ signedBy: 'an', jobId }, { ...pdf, pdfPath: 'iso/a/a.pdf' })).rejects.toMatchObject(refused)
  await approve({ signedBy: 'an', jobId }, pdf)
  // The signed copy itself cannot be replaced in the store either.
  const instead = uploadBytes(ref(storage, pdf.pdfPath), new Uint8Array(3))
  await expect(instead, 'in the store').rejects.toThrow('unauthorized')
  // Nor does a signature stand for another file, also where it was taken off and comes back.
  await backend.files.put('iso/a/other.pdf', '%PDF', 'application/pdf')
  const other = { pdfPath: 'iso/a/other.pdf', pdfUrl: backend.files.url('iso/a/other.pdf')! }
  const change = (data: object) => updateDoc(doc(db, 'isoDocuments/a'), { ...data, updatedAt: serverTimestamp() })
  await expect(change(other)).rejects.toThrow('đã ký số')
  // Another file may be set once the signature is taken off in the same write. Putting the old
  // signature back beside that file is then refused.
  await change({ ...other, digitalSignature: deleteField() })
  await expect(change({ digitalSignature: { signedBy: 'an', jobId } })).rejects.toThrow('đã ký số')
  const same = { ...waiting, createdAt: serverTimestamp() }
  await expect(setDoc(doc(db, 'isoDocuments/b'), same)).rejects.toThrow('đã có trong hệ thống')
})

test('the signed approval of a revision issues it into its document', async () => {
  const revision = { ...waiting, status: 'approved', currentVersion: '01', revisionOfDocId: 'p' }
  const { stored, all, signed } = await start({
    'isoDocuments/p': { ...waiting, status: 'active', pendingFor: null },
    'isoDocuments/r': revision,
  })
  const file = await signed('r approver')
  // No `to` here: approval is the last step and there is nobody to hand on to.
  await takeSignedStep(stored('r'), 'approver', file, {})
  expect(stored('p')).toMatchObject({
    status: 'active',
    currentVersion: '01',
    pdfUrl: file.pdfUrl,
    digitalSignature: { signedBy: 'an' },
  })
  expect(stored('r')).toMatchObject({ status: 'merged', mergedInto: 'p' })
  // The step is logged under the revision's id, not under that of the document it was merged into.
  expect(all('isoApprovalSteps').find(({ step }) => step === 'approve')).toMatchObject({ documentId: 'r' })
})

test('credentials in the settings go where no page reads them', async () => {
  const { documents, settled } = await withBackend()
  documents.set('appConfig/openApiSign', { clientUsername: 'dorvan', apiKey: 'k', clientPassword: 'p' })
  // The credentials are moved after the write, so the test waits for the backend to finish before
  // it looks.
  await settled()
  expect(documents.get('appConfig/openApiSign')).toEqual({ clientUsername: 'dorvan', apiKey: '', clientPassword: '' })
  expect(documents.get('signingCredentials/service')).toEqual({ apiKey: 'k', clientPassword: 'p' })
  // Saving the blanked settings once more must not wipe the credentials that were moved earlier.
  documents.set('appConfig/openApiSign', { clientUsername: 'dorvan', apiKey: '', clientPassword: '' })
  await settled()
  expect(documents.get('signingCredentials/service')).toEqual({ apiKey: 'k', clientPassword: 'p' })
})
