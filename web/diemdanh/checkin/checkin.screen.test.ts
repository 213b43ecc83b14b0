/*
 * Runs check-ins, enrolments and reviews against a test backend and looks at what it stores and
 * what it refuses. Each test fills a backend with documents and signs in one user, then writes
 * both through the program's own functions and directly to the database. The direct writes show
 * that the rules hold on the server and not just in the page. `publish` sets the current user for
 * the whole page, so the tests that set it clear it again at their end.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { type Checkin, CHECKINS, type Lookalike, NO_FACE_REASON } from '#records/checkins'
import { type FaceEnrolment, FACES } from '#records/faces'
import { COL } from '#records/garden'
import { PERSONNEL } from '#records/personnel'
import { dayOf, timeOf } from '#utils/dates'
import { db, doc, serverTimestamp, setDoc, updateDoc } from '#utils/db'
import { deleteObject, fileAt, uploadBytes } from '#utils/server/files'
import { publish } from '#utils/modules'
import { compareClocks } from '#utils/server/server-clock'
import { sendCheckin, storePhoto, uploadEvidence } from './evidence'
import { saveCheckin } from './record'

const HOUR = 3_600_000
const DAY = 24 * HOUR
/**
 * The database and the file store name a refusal differently; the pattern accepts either, but no
 * other error, so a broken call does not pass for a refusal.
 */
const refused = { code: expect.stringMatching(/permission-denied|unauthorized/) }
const photo = new Blob([Uint8Array.of(0xff, 0xd8, 0xff), 'a picture'], { type: 'image/jpeg' })
const lanh = { id: 'nv_CN1', name: 'Lành', employeeCode: 'CN1' }

test('a check-in is stored once with its photo; nobody decides his own or touches the evidence', async () => {
  // The position names no department of its own; the unit comes from the person's `department`.
  const head = [{ isPrimary: true, departmentId: '', departmentName: '', positionId: '', positionName: 'Đội trưởng' }]
  const face = { name: 'Lành', status: 'active', faceDescriptor: [1], doiId: 'A' }
  const backend = await withBackend(
    {
      [`${FACES}/nv_CN1`]: face,
      [`${FACES}/nv_CN9`]: { ...face, doiId: 'B' },
      [`${FACES}/left`]: { ...face, doiId: 'A' },
      [`${PERSONNEL}/left`]: { department: 'doi-veloa', status: 'inactive' },
      [`${COL.workers}/TO1`]: { idphongban: 'A' },
      [`${PERSONNEL}/colleague`]: { name: 'Tâm', department: 'doi-veloa', status: 'active', employeeCode: 'TO1' },
      [`${PERSONNEL}/head`]: { department: 'doi-veloa', status: 'active', assignments: head },
      [`${PERSONNEL}/otherHead`]: { department: 'doi-sivoa', status: 'active', assignments: head },
    },
    { as: { uid: 'to', role: 'user', department: 'doi-veloa', employeeCode: 'TO1' } },
  )
  // saveCheckin takes the maker from here: the record below carries 'to' as teamLeaderId.
  publish({ currentUser: { id: 'to', uid: 'to', name: 'Tổ trưởng' } })
  const stored = () => backend.documents.list<Checkin>(CHECKINS).map(({ data }) => data)

  await saveCheckin(lanh, 'FACE_ID_OFFLINE', photo, 80)
  // departmentId is split off because `record` is the base of the later direct writes, and one
  // that names a department itself is refused, as `elsewhere` shows.
  const { departmentId, ...record } = stored()[0]!
  expect(departmentId).toBe('doi-veloa') // CN1 belongs to no unit here: to that of who made it
  expect(record).toMatchObject({ employeeId: 'nv_CN1', adminVerifiedStatus: 'APPROVED', teamLeaderId: 'to' })
  const evidence = fileAt(record!.evidencePhotoUrl!)
  // Asks for the photo with the token of the given user, so the answer depends on who asks and not
  // on who is signed in.
  const opens = async (uid: string) => {
    const headers = { authorization: `Bearer ${backend.identity.tokenFor(uid)}` }
    return (
      await fetch(`${backend.url}${new URL(record.evidencePhotoUrl!, backend.url).pathname}?alt=media`, { headers })
    ).ok
  }
  for (const uid of ['colleague', 'head', 'otherHead'])
    await backend.identity.createUser({ uid, email: `${uid}@x.example`, password: 'long enough' })
  // The maker and the head of the same unit may open the photo; a colleague of that unit and the
  // head of another may not.
  expect(await Promise.all(['to', 'colleague', 'head', 'otherHead'].map(opens))).toEqual([true, false, true, false])
  // Even the maker, who may read the photo, can neither overwrite nor delete it.
  await expect(uploadBytes(evidence, new Blob(['another']))).rejects.toMatchObject(refused)
  await expect(deleteObject(evidence)).rejects.toMatchObject(refused)

  // The answer to the first try was lost: it is sent again, days later.
  const at = new Date(Date.now() - 3 * DAY)
  const waiting: Checkin = { ...record, checkinDate: dayOf(at) }
  // Both tries use the same id, so the second must end without an error and without a second
  // record. With the check-in from above that makes two records and two photos, not three.
  await sendCheckin('kept', waiting, photo, at)
  await sendCheckin('kept', waiting, photo, at)
  expect(stored()).toHaveLength(2)
  expect(backend.files.list('checkin_evidence')).toHaveLength(2)
  expect(backend.documents.get<Checkin>(`${CHECKINS}/kept`)).toMatchObject({
    checkinTime: at,
    adminVerifiedStatus: 'APPROVED',
  })
  // A photo of yesterday is no proof of today, however late somebody is recognised in it.
  const before = new Date(Date.now() - DAY)
  await saveCheckin(lanh, 'PHOTO_RECOGNITION', photo, 55, { at: before, place: null })
  const late = stored().find(({ checkinMethod }) => checkinMethod === 'PHOTO_RECOGNITION')
  expect(late).toMatchObject({ checkinDate: dayOf(before), checkinTime: before, adminVerifiedStatus: 'APPROVED' })
  // A telephone that believes in another year: nothing is lost, a reviewer decides.
  const old = new Date('2020-01-01T00:00:00Z')
  // A date this far off is not refused, since that would lose the check-in; it is stored as
  // PENDING although the record says APPROVED.
  await sendCheckin('odd', { ...record, checkinDate: '2020-01-01' }, photo, old)
  expect(backend.documents.get<Checkin>(`${CHECKINS}/odd`)?.adminVerifiedStatus).toBe('PENDING')

  const photoOf = (id: string) => uploadEvidence(photo, id, new Date())
  // Starts from the record that was accepted above and uploads a photo under the new id. `change`
  // comes last, so a case can also replace the photo's address.
  const write = async (id: string, change: Checkin) =>
    setDoc(doc(db, CHECKINS, id), { ...record, evidencePhotoUrl: await photoOf(id), ...change })
  const byHand = { checkinMethod: 'MANUAL_OVERRIDE', exceptionReason: NO_FACE_REASON, evidencePhotoUrl: '' } as const
  // Each entry alters one point, or a few that belong together, and keeps the rest of the accepted
  // record, APPROVED included. `byHand` fails for that approval: the same change passes as PENDING
  // further down.
  const forged: Record<string, Checkin> = {
    byHand,
    his: { teamLeaderId: 'somebody' },
    bare: { evidencePhotoUrl: '' },
    invented: { evidencePhotoUrl: 'https://x.example/v0/b/suite/o/checkin_evidence%2Fevidence_1_invented.jpg' },
    borrowed: { evidencePhotoUrl: record!.evidencePhotoUrl },
    early: { checkinDate: dayOf(new Date(Date.now() + DAY)), checkinTime: new Date(Date.now() + DAY) },
    anotherDay: { checkinDate: dayOf(new Date(Date.now() - 2 * DAY)) },
    late: { checkinDate: dayOf(new Date(Date.now() - 40 * DAY)) },
    unknownFace: { employeeId: 'nobody' },
    otherUnit: { employeeId: 'nv_CN9' },
    away: { employeeId: 'left' },
    elsewhere: { departmentId: 'doi-veloa' },
    unknownWay: { checkinMethod: 'MANUAL' },
    hardlyAlike: { checkinMethod: 'FACE_ID_LIVE', confidence: 54 },
    onTop: { createdAt: new Date('2099-01-01') },
    unreadable: { confidence: 'high' as never },
  }
  // The id goes along as the message, so a case that slips through is named when the test fails.
  for (const [id, change] of Object.entries(forged)) await expect(write(id, change), id).rejects.toMatchObject(refused)
  // Waiting for a reviewer does not excuse a photo that belongs to another check-in.
  await expect(write('waiting', { ...forged.borrowed, adminVerifiedStatus: 'PENDING' })).rejects.toMatchObject(refused)
  const onRoll = { ...byHand, adminVerifiedStatus: 'PENDING', date: new Date(), status: 'present' } as const
  await expect(write('onRoll', onRoll)).rejects.toMatchObject(refused) // the older page would count it
  // By hand and without a photo a check-in is accepted, as long as it asks for a decision.
  await write('waits', { ...byHand, adminVerifiedStatus: 'PENDING' })
  // The photo shows whoever stood there, and the reviewer whose day it is.
  await write('waitsForAnother', { ...byHand, employeeId: 'colleague', adminVerifiedStatus: 'PENDING' })
  // The write carried the name and code of CN1 from `record`. What is stored comes from the
  // personnel entry of `employeeId`, so a false name beside a true id does not last.
  expect(backend.documents.get(`${CHECKINS}/waitsForAnother`)).toMatchObject({
    employeeName: 'Tâm',
    employeeCode: 'TO1',
  })
  // 'to' made this check-in and may therefore not approve it.
  const decide = { adminVerifiedStatus: 'APPROVED', verifiedBy: 'to' }
  await expect(updateDoc(doc(db, CHECKINS, 'waits'), decide)).rejects.toMatchObject(refused)

  // The telephone's clock is five hours behind the server's.
  compareClocks(5 * HOUR)
  await saveCheckin(lanh, 'FACE_ID_OFFLINE', photo, 77)
  compareClocks(0)
  // The expected hour is that of the server: with 20:10 on the telephone, five hours more give
  // 01:10 and the hour 1. The confidence of 77 is there to find this record among the others.
  const hour = Number(timeOf(new Date(Date.now() + 5 * HOUR)).slice(0, 2))
  expect(stored().find(({ confidence }) => confidence === 77)?.checkinHour).toBe(hour)
  // The user is page-wide and would otherwise still be signed in for the next test.
  publish({ currentUser: undefined })
})

test('a face is enrolled in one’s own name, with a consent and photos of this moment, also after it was taken out', async () => {
  // A face that was taken out, with a consent that is a day old. It stays in the document, so a
  // merge that brings no new consent leaves the old one standing.
  const gone: FaceEnrolment = {
    name: 'Lành',
    status: 'deleted',
    maNV: 'CN1',
    khuonMatDongY: { hinhThuc: 'truc_tiep', version: '1', ghiNhanBoi: 'low', at: new Date(Date.now() - DAY) },
  }
  const people = { [`${COL.workers}/LOW1`]: { idphongban: 'A' }, [`${COL.workers}/CN1`]: { idphongban: 'A' } }
  const others = { [`${COL.workers}/CN9`]: { idphongban: 'B' }, [`${FACES}/nv_CN1`]: gone }
  const low = { uid: 'low', role: 'user', employeeCode: 'LOW1' } as const
  const backend = await withBackend({ ...people, ...others }, { as: low })
  // The file's name holds the id of the person, which is what the case with the photos of nv_CN8
  // relies on. The time in it gives each upload a name of its own.
  const photos = async (id: string) => [
    { angle: 'front', url: await storePhoto(`face_enrollments/enroll_${id}_front_${Date.now()}.jpg`, photo) },
  ]
  // The server fills in the time when it writes, so the consent is as fresh as the enrolment
  // itself.
  const asked = { hinhThuc: 'truc_tiep', version: '2', ghiNhanBoi: 'low', at: serverTimestamp() }
  // A complete enrolment by 'low'. `change` is spread last and replaces single fields, so each
  // refusal below can be put down to what it changes.
  const enrol = async (id: string, change: object = {}) =>
    setDoc(
      doc(db, FACES, id),
      {
        status: 'active',
        enrolledBy: 'low',
        doiId: 'A',
        khuonMatDongY: asked,
        faceImages: await photos(id),
        ...change,
      },
      { merge: true },
    )
  const only = { status: 'active', enrolledBy: 'low' }
  // The merge would make the face active again on the strength of the old consent.
  await expect(setDoc(doc(db, FACES, 'nv_CN1'), only, { merge: true })).rejects.toMatchObject(refused)
  await expect(enrol('nv_CN1', { khuonMatDongY: gone.khuonMatDongY })).rejects.toMatchObject(refused)
  await expect(enrol('nv_CN1', { faceImages: await photos('nv_CN8') })).rejects.toMatchObject(refused)
  await expect(enrol('nv_CN1', { enrolledBy: 'admin' })).rejects.toMatchObject(refused)
  // The unchanged write passes, which shows that the refusals before it came from their changes
  // and not from the base.
  await enrol('nv_CN1')
  expect(backend.documents.get<FaceEnrolment>(`${FACES}/nv_CN1`)?.status).toBe('active')
  // Whoever may enrol a face may not take it out again by the same way.
  await expect(enrol('nv_CN1', { status: 'deleted' })).rejects.toMatchObject(refused)
  await expect(enrol('nv_CN9')).rejects.toMatchObject(refused) // of another unit, whatever the write says
  await expect(enrol('low')).rejects.toMatchObject(refused) // for oneself one answers oneself
  // One's own face needs the other kind of consent, without a witness in ghiNhanBoi.
  await enrol('low', { khuonMatDongY: { hinhThuc: 'tu_ghi', version: '2', at: serverTimestamp() } })
})

test('heads of units decide and enrol, also those of the guards; the head of a gang sees no queue and decides nothing', async () => {
  // The check-in was made by 'somebody', so a refusal to 'low' comes from his position and not
  // from deciding his own.
  const stored = {
    [`${CHECKINS}/waits`]: { adminVerifiedStatus: 'PENDING', teamLeaderId: 'somebody' },
    [`${COL.workers}/CN1`]: { idphongban: 'A' },
    [`${COL.workers}/LOW1`]: { idphongban: 'A' },
  }
  // Each position gets a fresh backend, because an approval would leave nothing pending for the
  // next. The answer is a pair: may he decide a check-in, may he enrol a face.
  const may = async (positionName: string) => {
    const assignments = [{ isPrimary: true, departmentId: '', departmentName: '', positionId: '', positionName }]
    await withBackend(stored, { as: { uid: 'low', role: 'user', employeeCode: 'LOW1', assignments } })
    const url = await storePhoto(`face_enrollments/enroll_nv_CN1_front_${Date.now()}.jpg`, photo)
    const khuonMatDongY = { hinhThuc: 'truc_tiep', version: '2', ghiNhanBoi: 'low', at: serverTimestamp() }
    const face = { status: 'active', enrolledBy: 'low', khuonMatDongY, faceImages: [{ angle: 'front', url }] }
    // A refusal rejects, and Promise.all would throw at the first one; allSettled gives both
    // outcomes.
    const ended = await Promise.allSettled([
      updateDoc(doc(db, CHECKINS, 'waits'), { adminVerifiedStatus: 'APPROVED', verifiedBy: 'low' }),
      setDoc(doc(db, FACES, 'nv_CN1'), face),
    ])
    return ended.map(({ status }) => status === 'fulfilled')
  }
  expect(await may('Đội trưởng')).toEqual([true, true])
  expect(await may('Đội trưởng bảo vệ')).toEqual([true, true])
  // The two rights are separate: this position enrols faces but does not decide.
  expect(await may('Tổ trưởng')).toEqual([false, true])
  expect(await may('Bảo vệ')).toEqual([false, false])
})

test('of two who look alike a person says who it is; what was approved can be taken back, and says so', async () => {
  const position = { isPrimary: true, departmentId: '', departmentName: '', positionId: '', positionName: 'Đội trưởng' }
  const backend = await withBackend(
    {
      [`${FACES}/nv_CN1`]: { name: 'Lành', status: 'active', faceDescriptor: [1] },
      [`${PERSONNEL}/sau`]: { hoTen: 'Sáu', employeeCode: 'CN2', department: 'doi-veloa', status: 'active' },
      [`${PERSONNEL}/bay`]: { hoTen: 'Bảy', department: 'doi-veloa', status: 'active' },
      [`${PERSONNEL}/xa`]: { hoTen: 'Xa', employeeCode: 'CN3', department: 'doi-sivoa', status: 'active' },
    },
    { as: { uid: 'head', role: 'user', department: 'doi-veloa', assignments: [position] } },
  )
  publish({ currentUser: { id: 'head', uid: 'head', name: 'Đội trưởng', positionName: 'Đội trưởng' } })
  // Takes the first record, which is enough while there is just one; the second is added only near
  // the end and read by its path.
  const only = () => backend.documents.list<Checkin>(CHECKINS)[0]!
  // The name given for the lookalike is not the one on the roll, so the test can tell which of the
  // two is stored.
  const twin = (id: string) => ({ ...lanh, isUnsure: true, lookalike: { id, name: 'Ai đó', employeeCode: '' } })

  // 70 is not what holds it back: `isUnsure` makes it wait for a person's decision.
  expect(await saveCheckin(twin('sau'), 'FACE_ID_LIVE', photo, 70)).toBe('waits')
  const { id, data } = only()
  expect(data).toMatchObject({ adminVerifiedStatus: 'PENDING', employeeId: 'nv_CN1', lookalike: { name: 'Sáu' } })
  const { decideCheckin: decide } = await import('#diemdanh/review/review')
  // The reviewer picks the lookalike. Name and code are again taken from the roll, not from the
  // 'S' sent here, and the two people change places: nv_CN1 becomes the lookalike.
  expect(
    await decide(id, { adminVerifiedStatus: 'APPROVED', person: { id: 'sau', name: 'S', employeeCode: '' } }),
  ).toBe(true)
  expect(only().data).toMatchObject({ employeeName: 'Sáu', employeeCode: 'CN2', lookalike: { id: 'nv_CN1' } })

  const place = doc(db, CHECKINS, id)
  const back = { adminVerifiedStatus: 'REJECTED', verifyNote: 'Nhầm người', verifiedBy: 'head' }
  await expect(updateDoc(place, { ...back, verifiedAt: serverTimestamp() })).rejects.toMatchObject(refused) // no trace
  // The last argument is the state that the reviewer takes back. This way the former decision goes
  // into formerDecisions, which the direct write above lacked.
  expect(await decide(id, { adminVerifiedStatus: 'REJECTED', verifyNote: 'Nhầm người' }, 'APPROVED')).toBe(true)
  expect(only().data).toMatchObject({
    adminVerifiedStatus: 'REJECTED',
    formerDecisions: [{ adminVerifiedStatus: 'APPROVED', employeeId: 'sau', verifiedBy: 'head' }],
  })
  // The trace cannot be wiped afterwards, not even by the head who made the decisions.
  await expect(updateDoc(place, { formerDecisions: [] })).rejects.toMatchObject(refused)
  // The photo shows a third one: of his own people he may name anybody, also where nobody was recognised.
  const named = async (person: Lookalike, verifyNote = 'Xem ảnh') =>
    decide(id, { adminVerifiedStatus: 'APPROVED', verifyNote, person }, 'REJECTED')
  // 'xa' belongs to another unit. The refusal comes back as false here, not as an error as with
  // the direct writes.
  expect(await named({ id: 'xa', name: 'Xa', employeeCode: 'CN3' })).toBe(false)
  expect(await named({ id: 'bay', name: 'Ai đó', employeeCode: '' })).toBe(true)
  // The person named before, 'sau', moves to `lookalike`, so the record still shows who was
  // replaced.
  expect(only().data).toMatchObject({ employeeId: 'bay', employeeName: 'Bảy', lookalike: { id: 'sau' } })
  // Put straight into the backend, past the rules, with no employee at all; the approval then has
  // to fill in the person and his unit.
  backend.documents.set(`${CHECKINS}/unknown`, { adminVerifiedStatus: 'PENDING', teamLeaderId: 'head' })
  const bay = { id: 'bay', name: 'Bảy', employeeCode: '' }
  expect(await decide('unknown', { adminVerifiedStatus: 'APPROVED', person: bay })).toBe(true)
  expect(backend.documents.get(`${CHECKINS}/unknown`)).toMatchObject({ employeeId: 'bay', departmentId: 'doi-veloa' })
  publish({ currentUser: undefined })
})
