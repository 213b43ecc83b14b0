import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { type Checkin, CHECKINS, NO_FACE_REASON } from '#records/checkins'
import { FACES } from '#records/faces'
import { COL } from '#records/garden'
import { db, doc, setDoc, updateDoc } from '#utils/db'
import { deleteObject, fileAt, uploadBytes } from '#utils/files'
import { publish } from '#utils/modules'
import { sendCheckin } from './evidence'
import { saveCheckin } from './record'

const refused = { code: expect.stringMatching(/permission-denied|unauthorized/) }
const photo = new Blob(['a picture'], { type: 'image/jpeg' })
const lanh = { id: 'nv_CN1', name: 'Lành', employeeCode: 'CN1' }

test('a check-in is stored once with its photo; nobody decides his own or touches the evidence', async () => {
  const backend = await withBackend({}, { as: { uid: 'to', role: 'user', department: 'doi-veloa' } })
  publish({ currentUser: { uid: 'to', name: 'Tổ trưởng' } })
  const stored = () => backend.documents.list<Checkin>(CHECKINS).map(({ data }) => data)

  await saveCheckin(lanh, 'FACE_ID_OFFLINE', photo, 80)
  const [record] = stored()
  expect(record).toMatchObject({ employeeId: 'nv_CN1', adminVerifiedStatus: 'APPROVED', teamLeaderId: 'to' })
  const evidence = fileAt(record!.evidencePhotoUrl!)
  await expect(uploadBytes(evidence, new Blob(['another']))).rejects.toMatchObject(refused)
  await expect(deleteObject(evidence)).rejects.toMatchObject(refused)

  // The answer to the first try was lost: it is sent again.
  const at = new Date('2026-12-22T23:00:00Z')
  const waiting: Checkin = { ...record, checkinDate: '2026-12-23' }
  await sendCheckin('kept', waiting, photo, at)
  await sendCheckin('kept', waiting, photo, at)
  expect(stored()).toHaveLength(2)
  expect(backend.files.list('checkin_evidence')).toHaveLength(2)
  expect(backend.documents.get<Checkin>(`${CHECKINS}/kept`)?.checkinTime).toEqual(at)

  const write = (id: string, change: Checkin) => setDoc(doc(db, CHECKINS, id), { ...record, ...change })
  const byHand = { checkinMethod: 'MANUAL_OVERRIDE', exceptionReason: NO_FACE_REASON } as const
  await expect(write('mine', byHand)).rejects.toMatchObject(refused)
  await expect(write('his', { teamLeaderId: 'somebody' })).rejects.toMatchObject(refused)
  await expect(write('bare', { evidencePhotoUrl: '' })).rejects.toMatchObject(refused)
  await write('waits', { ...byHand, adminVerifiedStatus: 'PENDING' })
  const decide = { adminVerifiedStatus: 'APPROVED', verifiedBy: 'to' }
  await expect(updateDoc(doc(db, CHECKINS, 'waits'), decide)).rejects.toMatchObject(refused)

  // Faces: one's own and those of the unit, in one's own name; taking one out is for administrators.
  const enrol = (id: string, change = {}) =>
    setDoc(doc(db, FACES, id), { name: 'A', status: 'active', enrolledBy: 'to', ...change }, { merge: true })
  await enrol('to')
  await expect(enrol('to', { status: 'deleted' })).rejects.toMatchObject(refused)
  await expect(enrol('nv_CN1', { enrolledBy: 'admin' })).rejects.toMatchObject(refused)
  publish({ currentUser: undefined })
})

test('whoever enrols a face of another unit is refused, whatever unit he writes into it', async () => {
  const backend = await withBackend({}, { as: { uid: 'low', role: 'user', employeeCode: 'LOW1' } })
  backend.documents.set(`${COL.workers}/LOW1`, { idphongban: 'A' })
  backend.documents.set(`${COL.workers}/CN8`, { idphongban: 'A' })
  backend.documents.set(`${COL.workers}/CN9`, { idphongban: 'B' })
  const enrol = (id: string) => setDoc(doc(db, FACES, id), { status: 'active', enrolledBy: 'low', doiId: 'A' })
  await enrol('nv_CN8')
  await expect(enrol('nv_CN9')).rejects.toMatchObject(refused)
})
