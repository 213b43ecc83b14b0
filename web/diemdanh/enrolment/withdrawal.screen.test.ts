/*
 * Runs the life of face data against a test backend: withdrawal of consent, change of unit,
 * leaving, and the ageing of photos. Each test seeds documents, acts as a signed-in user or
 * changes records directly, and then reads back documents and files. Much of the effect comes from
 * work that the backend does after a write, so the tests wait with `settled` or `waitFor` before
 * they look. The jobs that depend on the date are started by name, the second time with the clock
 * moved forward.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { storePhoto } from '#diemdanh/checkin/evidence'
import { PdpConsent } from '#profile/pdp-consent'
import { CHECKINS } from '#records/checkins'
import { DELETION_REQUESTS } from '#records/consents'
import { type FaceEnrolment, FACES } from '#records/faces'
import { COL } from '#records/garden'
import { USER_NOTIFICATIONS } from '#records/notices'
import { PERSONNEL } from '#records/personnel'
import { addDays, today } from '#utils/dates'
import { db, doc, serverTimestamp, setDoc } from '#utils/db'
import { fileAt, getBytes } from '#utils/server/files'

/**
 * 3 bytes and 9 letters make 12 bytes, the size that the download is compared with below.
 */
const photo = new Blob([Uint8Array.of(0xff, 0xd8, 0xff), 'a picture'], { type: 'image/jpeg' })
const face: FaceEnrolment = { name: 'A', status: 'active', faceDescriptor: [1], hasOfflineDescriptor: true }
/**
 * Covers two kinds of refusal, because `enrol` below can fail at storing the photo or at writing
 * the record.
 */
const refused = { code: expect.stringMatching(/permission-denied|unauthorized/) }

test('who withdraws the consent is recognised nowhere any more; her photos go, and only she herself comes back', async () => {
  // She has two enrolments, one under her account `u` and one under her worker's code VA1. Both
  // have to go; `other` shows that nobody else is touched.
  const enrolled = { [`${FACES}/u`]: face, [`${FACES}/nv_VA1`]: face, [`${FACES}/other`]: face }
  const boss = { [`${PERSONNEL}/boss`]: { role: 'admin', status: 'active' } }
  const backend = await withBackend({ ...enrolled, ...boss }, { as: { uid: 'u', role: 'user', employeeCode: 'VA1' } })
  const { documents, files } = backend
  // Reduces each record to id, status and whether a descriptor is left, so one comparison covers
  // both the mark and the removal of the data.
  const states = () =>
    documents.list<FaceEnrolment>(FACES).map(({ id, data }) => [id, data.status, !!data.faceDescriptor])
  const url = await storePhoto(`face_enrollments/enroll_u_front_${Date.now()}.jpg`, photo)
  documents.update(`${FACES}/u`, { faceImages: [{ angle: 'front', url, uploadedAt: '' }] })
  expect((await getBytes(fileAt(url))).byteLength).toBe(photo.size)
  expect((await fetch(new URL(url, backend.url))).status).toBe(403) // whoever has only the address

  // Agreeing first proves that the face is still active under a consent, so the deletion below
  // comes from the withdrawal.
  await PdpConsent.ghiMuc('khuonMat', 'agree')
  expect(states()).toContainEqual(['u', 'active', true])
  await PdpConsent.ghiMuc('khuonMat', 'withdraw')
  await vi.waitFor(() =>
    expect(states()).toEqual([
      ['nv_VA1', 'deleted', false],
      ['other', 'active', true],
      ['u', 'deleted', false],
    ]),
  )
  // The files may go later than the records, so all remaining work has to end before they are
  // counted.
  await backend.settled()
  expect(files.list('face_enrollments')).toEqual([])
  expect(documents.list(DELETION_REQUESTS)).toHaveLength(1)
  // The list must match in length too: one unread notice, for the administrator and not for her.
  expect(documents.list(USER_NOTIFICATIONS)).toMatchObject([{ data: { userId: 'boss', read: false } }])

  // Neither a colleague nor an administrator of attendance answers for her.
  const left = Object.fromEntries(
    [FACES, 'pdpConsents'].flatMap((name) => documents.list(name).map(({ path, data }) => [path, data])),
  )
  const her = { [`${PERSONNEL}/u`]: { ...documents.get(`${PERSONNEL}/u`) } }
  const workers = { [`${COL.workers}/VA1`]: { idphongban: 'A' }, [`${COL.workers}/VA2`]: { idphongban: 'A' } }
  async function enrol(id: string) {
    const image = await storePhoto(`face_enrollments/enroll_${id}_front_${Date.now()}.jpg`, photo)
    const khuonMatDongY = { hinhThuc: 'truc_tiep', version: '2', ghiNhanBoi: 'he', at: serverTimestamp() }
    const record = { status: 'active', enrolledBy: 'he', khuonMatDongY, faceImages: [{ angle: 'front', url: image }] }
    await setDoc(doc(db, FACES, id), record)
  }
  // Each role starts on a new backend with the records as the withdrawal left them, so what the
  // first round changes does not help the second. The one who acts, VA2, is a colleague in the
  // same unit.
  for (const role of ['user', 'admin'] as const) {
    const { documents: now } = await withBackend(
      { ...left, ...her, ...workers },
      { as: { uid: 'he', role, employeeCode: 'VA2' } },
    )
    for (const id of ['u', 'nv_VA1']) await expect(enrol(id), `${role} ${id}`).rejects.toMatchObject(refused)
    // She leaves, also for good; a newcomer gets her number.
    now.update(`${PERSONNEL}/u`, { status: 'resigned', hoTen: 'Lê An' })
    // The same name in capitals is still her, so the number stays closed. With 'Võ Bình' it
    // belongs to somebody else, and the administrator can enrol him.
    now.update(`${COL.workers}/VA1`, { ten_nhanvien: 'LÊ AN' })
    await expect(enrol('nv_VA1')).rejects.toMatchObject(refused)
    now.update(`${COL.workers}/VA1`, { ten_nhanvien: 'Võ Bình' })
    if (role === 'admin') await enrol('nv_VA1')
  }
})

// Covers the ways a face ends: a last day that has passed, a resignation, and a last day that
// passes without any write to the worker, which the job has to find.
test('faces move and go with their people, photos of check-ins after a year', async () => {
  const workers = {
    [`${COL.workers}/A1`]: { idnhanvien: 'A1' },
    [`${COL.workers}/A2`]: { idnhanvien: 'A2', ngay_nghi_viec: addDays(today(), 3) },
  }
  const people = { [`${PERSONNEL}/b`]: { status: 'active' }, [`${PERSONNEL}/c`]: { status: 'active' } }
  const faces = Object.fromEntries(['nv_A1', 'nv_A2', 'b', 'c'].map((id) => [`${FACES}/${id}`, face]))
  const backend = await withBackend({ ...workers, ...people, ...faces })
  const { documents, files } = backend
  const here = () => documents.list<FaceEnrolment>(FACES, { where: [['status', '==', 'active']] }).map(({ id }) => id)
  documents.update(`${COL.workers}/A1`, { idphongban: 'S', idbophan: 'S2' }) // the new leader's device knows him
  await backend.settled()
  expect(documents.get(`${FACES}/nv_A1`)).toMatchObject({ doiId: 'S', toId: 'S2', maNV: 'A1' })
  documents.update(`${PERSONNEL}/b`, { status: 'resigned' })
  documents.update(`${PERSONNEL}/c`, { status: 'inactive' }) // comes back
  // Somebody whose last day is today still checks in today, so the face stays; with yesterday's
  // date it goes.
  documents.update(`${COL.workers}/A1`, { ngay_nghi_viec: today() }) // the last day at work
  await backend.settled()
  expect(here()).toContain('nv_A1')
  documents.update(`${COL.workers}/A1`, { ngay_nghi_viec: addDays(today(), -1) })
  await backend.settled()
  // b resigned and is gone, c is merely inactive and stays, and A2 has three days left.
  expect(here()).toEqual(['c', 'nv_A2'])

  const url = await storePhoto('checkin_evidence/evidence_1_x.jpg', photo)
  documents.set(`${CHECKINS}/x`, { evidencePhotoUrl: url })
  await backend.runJob('photos of check-ins')
  expect(files.list('checkin_evidence')).toHaveLength(1)
  // Just Date is replaced, so real timers go on and the awaited work can finish. 367 days are more
  // than a year for the photo and also pass the last day of A2, three days ahead.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 367 * 86_400_000 })
  try {
    await backend.runJob('photos of check-ins')
    await backend.runJob('face data')
  } finally {
    vi.useRealTimers()
  }
  expect(files.list('checkin_evidence')).toEqual([])
  expect(documents.get(`${CHECKINS}/x`)?.evidencePhotoUrl).toBe('')
  expect(here()).toEqual(['c'])
})
