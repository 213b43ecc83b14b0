import { expect, test, vi } from 'vitest'
import { type Person, withBackend } from '#backend/testing'
import { CHECKINS, NO_FACE_REASON, STRANGER_ALERTS } from '#records/checkins'
import { DEPARTMENTS } from '#records/departments'
import { FACES } from '#records/faces'
import { COL } from '#records/garden'
import { GUARD_POINTS, GUARD_STATUS, LIVE_GUARDS, OWN_POINTS, type ShiftReport } from '#records/guards'
import { PERSONNEL } from '#records/personnel'
import { FORMER_CODES } from '#records/workers'
import {
  arrayUnion,
  collection,
  db,
  doc,
  getDocFromServer,
  getDocsFromServer,
  query,
  serverTimestamp,
  setDoc,
  updateDoc,
  where,
  writeBatch,
} from '#utils/db'
import { addDays, dayOf, today } from '#utils/dates'
import { callFunction } from '#utils/server/functions'
import { get, liveDatabase, ref, set, update } from '#utils/server/live'
import { placesOfRight } from '#utils/account/rights'
import { readerOf, rightsIn } from '#backend/rules/kept-rights'
import { departmentOf } from '#backend/rules/workplace'

const refused = { code: 'permission-denied' }

test('whoever reads an alert adds himself to its readers, and nobody else', async () => {
  const alert = { reportedBy: 'binh', reportedByDepartment: 'kt', readBy: ['binh', 'chi'] }
  const { documents } = await withBackend(
    {
      [`${STRANGER_ALERTS}/ours`]: alert,
      [`${STRANGER_ALERTS}/theirs`]: { ...alert, reportedByDepartment: 'xx' },
      [`${PERSONNEL}/binh`]: { hoTen: 'Lê Bình' },
      [`${DEPARTMENTS}/kt`]: { name: 'Kỹ thuật' },
    },
    { as: { uid: 'an', role: 'user', department: 'kt' } },
  )
  const ours = doc(db, STRANGER_ALERTS, 'ours')
  for (const readBy of [[], ['an'], ['binh', 'chi', 'dung'], ['an', 'binh', 'chi', 'dung'], 'an'])
    await expect(updateDoc(ours, { readBy }), String(readBy)).rejects.toMatchObject(refused)
  await expect(updateDoc(ours, { readBy: arrayUnion('an'), status: 'old' })).rejects.toMatchObject(refused)
  await expect(updateDoc(doc(db, STRANGER_ALERTS, 'theirs'), { readBy: arrayUnion('an') })).rejects.toMatchObject(
    refused,
  )
  await updateDoc(ours, { readBy: arrayUnion('an') })
  expect(documents.get(`${STRANGER_ALERTS}/ours`)?.readBy).toEqual(['binh', 'chi', 'an'])

  const made = { ...alert, reportedBy: 'an' }
  await expect(setDoc(doc(db, STRANGER_ALERTS, 'new'), made)).rejects.toMatchObject(refused)
  const sent = { ...made, readBy: [], createdAt: serverTimestamp() }
  const foreign = { ...sent, evidencePhotoUrl: 'https://x.example/a.jpg' }
  await expect(setDoc(doc(db, STRANGER_ALERTS, 'new'), foreign)).rejects.toMatchObject(refused)
  const borrowed = setDoc(doc(db, STRANGER_ALERTS, 'new'), { ...sent, reportedByName: 'Lê Bình' })
  await expect(borrowed).rejects.toMatchObject(refused)
  // His page is still that of his former department: those who lead him now are told.
  const moved = { reportedByDepartment: 'xx', reportedByDepartmentName: 'Ban Giám đốc' }
  await setDoc(doc(db, STRANGER_ALERTS, 'new'), { ...sent, ...moved })
  expect(documents.get(`${STRANGER_ALERTS}/new`)).toMatchObject({
    reportedByDepartment: 'kt',
    reportedByDepartmentName: 'Kỹ thuật',
  })
})

const vouchFor = (teamLeaderId: string, employeeId: string) =>
  setDoc(doc(db, CHECKINS, employeeId), {
    employeeId,
    checkinDate: today(),
    checkinTime: new Date(),
    createdAt: serverTimestamp(),
    checkinMethod: 'MANUAL_OVERRIDE',
    exceptionReason: NO_FACE_REASON,
    adminVerifiedStatus: 'APPROVED',
    teamLeaderId,
  })

test('a manager’s word counts at once for those who work here, to the last day', async () => {
  const worker = { idphongban: 'VA' }
  await withBackend(
    {
      [`${COL.workers}/CN1`]: { ...worker, ngay_nghi_viec: today() },
      [`${COL.workers}/CN2`]: { ...worker, ngay_nghi_viec: addDays(today(), -1) },
      [`${COL.workers}/CN3`]: worker,
      [`${PERSONNEL}/gone`]: { status: 'resigned' },
      [`${COL.doi}/VA`]: { idphongban: 'VA', ten_doi: 'Đội Veloa' },
      [`${DEPARTMENTS}/va`]: { name: 'Đội Veloa' },
      [`${PERSONNEL}/open`]: { status: 'active', employeeCode: 'CN2', department: 'va' },
      [`${PERSONNEL}/clerk`]: { status: 'active', employeeCode: 'CN2', department: 'office' },
    },
    { as: { uid: 'tester', role: 'admin', code: 'cn3' } },
  )
  await vouchFor('tester', 'nv_CN1')
  await vouchFor('tester', 'clerk') // taps no more
  // Nobody's for himself, under his number neither; and of who left, whose account is still open.
  for (const id of ['nv_CN2', 'gone', 'open', 'nv_CN3', 'nv_cn3'])
    await expect(vouchFor('tester', id), id).rejects.toMatchObject(refused)
})

test('a telephone brings what it kept of its team for a fortnight; who goes on behind that waits, and loses nothing', async () => {
  const { documents } = await withBackend({}, { as: { uid: 'station', role: 'user' } })
  const checkin = () => ({
    checkinDate: today(),
    checkinTime: new Date(),
    createdAt: serverTimestamp(),
    adminVerifiedStatus: 'PENDING',
    teamLeaderId: 'station',
  })
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() }) // a busy machine takes long for so many
  for (let day = 0; day < 15; day++) {
    const batch = writeBatch(db)
    for (let one = 0; one < 100; one++) batch.set(doc(db, CHECKINS, `${day}-${one}`), checkin())
    await batch.commit()
  }
  const further = setDoc(doc(db, CHECKINS, 'further'), checkin())
  await expect(Promise.race([further, new Promise((done) => setTimeout(done, 300, 'waits'))])).resolves.toBe('waits')
  expect(documents.get(`${CHECKINS}/further`)).toBeNull()
  vi.setSystemTime(Date.now() + 20_000)
  await further.finally(() => vi.useRealTimers())
})

test('a phone that knows a worker by his former code checks him in at once', async () => {
  const position = {
    positionName: 'Đội trưởng',
    positionId: '',
    departmentId: 'va',
    departmentName: '',
    isPrimary: true,
  }
  const face = { status: 'active', doiId: 'VA', faceDescriptor: [1], hasOfflineDescriptor: true }
  const { documents, files, settled } = await withBackend(
    {
      [`${DEPARTMENTS}/va`]: { name: 'Đội Veloa' },
      [`${COL.doi}/VA`]: { idphongban: 'VA', ten_doi: 'Đội Veloa' },
      [`${COL.workers}/CN2`]: { idnhanvien: 'CN2', idphongban: 'VA' },
      [`${COL.workers}/CN4`]: { idnhanvien: 'CN4', idphongban: 'VB' },
      [`${FORMER_CODES}/CN1`]: { idnhanvien: 'CN1', maMoi: 'CN2' },
      [`${FORMER_CODES}/CN3`]: { idnhanvien: 'CN3', maMoi: 'CN4' },
      [`${FORMER_CODES}/CN8`]: { idnhanvien: 'CN8', maMoi: 'CN9' },
      // Enrolled by phones that had no network when the codes changed.
      [`${FACES}/nv_CN1`]: face,
      [`${FACES}/nv_CN3`]: face,
      [`${FACES}/nv_CN8`]: face,
    },
    { as: { uid: 'an', role: 'user', code: 'CN9', department: 'va', assignments: [position] } },
  )
  await vouchFor('an', 'nv_CN1')
  await vi.waitFor(() => expect(documents.get(`${CHECKINS}/nv_CN1`)).toMatchObject({ employeeId: 'nv_CN2' }))
  await expect(vouchFor('an', 'nv_CN8'), 'his own').rejects.toMatchObject(refused)
  const byFace = async (id: string, employeeId: string) => {
    const photo = `checkin_evidence/checkin_1_${id}.jpg`
    await files.put(photo, 'x', 'image/jpeg')
    await setDoc(doc(db, CHECKINS, id), {
      employeeId,
      checkinDate: today(),
      checkinTime: new Date(),
      createdAt: serverTimestamp(),
      checkinMethod: 'FACE_ID',
      evidencePhotoUrl: files.url(photo),
      adminVerifiedStatus: 'APPROVED',
      teamLeaderId: 'an',
    })
  }
  await byFace('a', 'nv_CN1')
  await expect(byFace('b', 'nv_CN3'), 'of another team, whatever the face says').rejects.toMatchObject(refused)
  // His face was taken back, and enrolled once more since.
  documents.set(`${COL.workers}/CN5`, { idnhanvien: 'CN5', idphongban: 'VA', ngay_nghi_viec: addDays(today(), -1) })
  await settled()
  documents.set(`${FACES}/nv_CN5`, face)
  await expect(byFace('c', 'nv_CN5'), 'of who has left').rejects.toMatchObject(refused)
  // Who takes his consent back later has no second face under another code.
  expect(documents.get(`${FACES}/nv_CN1`)).toBeNull()
  expect(documents.get(`${FACES}/nv_CN2`)).toMatchObject(face)
})

test('a team leader approves no check-in for himself by another spelling or his former code, nor his own word, nor what somebody else has refused', async () => {
  const checkin = { employeeId: 'nv_CN1', employeeCode: 'CN1', teamLeaderId: 'an', adminVerifiedStatus: 'PENDING' }
  const no = { adminVerifiedStatus: 'REJECTED', verifiedBy: 'head', verifiedAt: new Date(), verifyNote: 'Vắng' }
  const position = { positionName: 'Đội trưởng', positionId: '', departmentId: '', departmentName: '', isPrimary: true }
  await withBackend(
    {
      [`${COL.workers}/CN1`]: { idnhanvien: 'CN1' },
      [`${COL.workers}/CN9`]: { idnhanvien: 'CN9' },
      [`${FORMER_CODES}/CN7`]: { idnhanvien: 'CN7', maMoi: 'CN9' },
      [`${CHECKINS}/open`]: checkin,
      [`${CHECKINS}/unnamed`]: { ...checkin, employeeId: '', employeeCode: 'CN9' },
      [`${CHECKINS}/byHand`]: { ...checkin, checkinMethod: 'MANUAL_OVERRIDE', exceptionReason: 'ai_fail' },
      [`${CHECKINS}/refused`]: { ...checkin, ...no },
      [`${CHECKINS}/colleagues`]: { ...checkin, ...no, teamLeaderId: 'binh' },
      [`${PERSONNEL}/binh`]: { hoTen: 'Lê Bình' },
    },
    { as: { uid: 'an', role: 'user', code: 'CN9', assignments: [position] } },
  )
  const approve = (id: string, more: object = {}) =>
    updateDoc(doc(db, CHECKINS, id), {
      adminVerifiedStatus: 'APPROVED',
      verifiedBy: 'an',
      verifiedAt: serverTimestamp(),
      ...more,
    })
  const make = (teamLeaderName: string) =>
    setDoc(doc(db, CHECKINS, 'new'), { ...checkin, teamLeaderName, createdAt: serverTimestamp() })
  await expect(make('Lê Bình'), 'reviewers read who made it').rejects.toMatchObject(refused)
  await make('Lê An')
  const lookalike = { id: 'nv_CN1', name: '', employeeCode: 'CN1' }
  for (const employeeId of ['nv_CN9', 'CN9', 'nv_CN777', 'nv_CN7'])
    await expect(approve('open', { employeeId, employeeCode: 'CN9', lookalike }), employeeId).rejects.toMatchObject(
      refused,
    )
  await expect(approve('unnamed')).rejects.toThrow('Chưa rõ người')
  await approve('open')
  await expect(approve('byHand')).rejects.toThrow('quản lý khác')
  await approve('byHand', { adminVerifiedStatus: 'REJECTED' }) // what he wrote down by mistake
  const again = (id: string) =>
    approve(id, { verifyNote: 'Có mặt', formerDecisions: [{ ...no, employeeId: 'nv_CN1' }] })
  await expect(again('refused')).rejects.toThrow('người khác đã từ chối')
  await again('colleagues')
})

test('who may only watch the guards, or read reports, decides on no check-in', async () => {
  const decides = async (...granted: string[]) => {
    const diemdanh = { roles: [], scopes: { departments: ['kt'] }, customPermissions: { granted } }
    await withBackend(
      {
        [`${COL.workers}/CN1`]: { idnhanvien: 'CN1' },
        [`${CHECKINS}/a`]: { employeeId: 'nv_CN1', departmentId: 'kt', adminVerifiedStatus: 'PENDING' },
      },
      { as: { uid: 'an', role: 'user', department: 'kt', appRolesCache: { diemdanh } } },
    )
    return updateDoc(doc(db, CHECKINS, 'a'), { adminVerifiedStatus: 'APPROVED', verifiedBy: 'an' })
  }
  await expect(decides('gps:view', 'report:view')).rejects.toMatchObject(refused)
  await decides('checkin:approve')
})

test('positions of guards: his own, with an agreement, and while he is on duty', async () => {
  const guard = { positionName: 'Bảo vệ', positionId: 'bv', departmentId: '', departmentName: '', isPrimary: true }
  const records = 'positionCommitments/an/records'
  const choice = (luaChon: string, time: Date) => ({ luaChon, phienBan: '2026-10-28', luc: time.toISOString() })
  const ago = (minutes: number) => new Date(Date.now() - minutes * 60_000)
  const place = { latitude: 11, longitude: 106, lastGpsUpdateAt: 1 }
  const node = ref(liveDatabase, `${LIVE_GUARDS}/an`)
  let made = 0
  const ways = {
    live: () => set(node, { ...place, lastGpsUpdateAt: ++made }),
    status: () => setDoc(doc(db, GUARD_STATUS, 'an'), { ...place, lastGpsUpdateAt: ++made }),
    point: (at: unknown = serverTimestamp()) =>
      setDoc(doc(db, GUARD_POINTS, `p${++made}`), { ...place, employeeId: 'an', isSecurity: true, timestamp: at }),
    own: () => setDoc(doc(db, OWN_POINTS, `p${++made}`), { ...place, employeeId: 'an', timestamp: serverTimestamp() }),
  }
  const outcomes = async () => {
    const ended = await Promise.all(
      Object.values(ways).map((way) =>
        way().then(
          () => true,
          () => false,
        ),
      ),
    )
    return Object.keys(ways)
      .filter((_, at) => ended[at])
      .join(' ')
  }
  vi.spyOn(console, 'warn').mockReturnValue() // the SDK tells of each refusal

  await withBackend({ [`${records}/a`]: choice('agree', ago(60)) }, { as: { uid: 'an', role: 'user' } })
  expect(await outcomes()).toBe('own') // no guard

  const backend = await withBackend({}, { as: { uid: 'an', role: 'user', assignments: [guard] } })
  expect(await outcomes()).toBe('')
  backend.documents.set(`${records}/a`, choice('agree', ago(60)))
  expect(await outcomes()).toBe('live status point own')
  // The shift ends with its last place; then there is none until the next one.
  const ended = { trackingState: 'offduty', offDutyAt: +ago(20) }
  await set(node, { ...place, ...ended })
  await expect(update(node, { latitude: 12 })).rejects.toThrow('PERMISSION_DENIED')
  await expect(ways.point()).rejects.toMatchObject(refused)
  await ways.point(ago(30)) // was on the way
  await expect(ways.point(ago(-3 * 1440))).rejects.toMatchObject(refused) // boards ask for what is newer
  await ways.live()
  // He takes it back: what he walked before still arrives.
  backend.documents.set(`${records}/b`, choice('withdraw', ago(10)))
  expect(await outcomes()).toBe('')
  await ways.point(ago(15))
  await expect(ways.point(ago(5))).rejects.toMatchObject(refused)
  await update(node, { gpsStatus: 'denied' })
  // When he agrees again, what was recorded against his will stays out; a new notice asks anew.
  backend.documents.set(`${records}/c`, choice('agree', ago(1)))
  await ways.live()
  await ways.point()
  await expect(ways.point(ago(8))).rejects.toMatchObject(refused)
  backend.documents.set('appConfig/thongBaoDinhVi', { phienBan: dayOf(new Date()), tieuDe: '', vanBan: '' })
  await expect(ways.point()).rejects.toMatchObject(refused)
  backend.documents.set(`${records}/d`, choice('agree', ago(3 * 1440)))
  await ways.point(ago(2 * 1440))
  // He is a driver since yesterday: what his telephone kept of the way before still arrives.
  backend.live.set(`${LIVE_GUARDS}/an`, { ...place, isSecurity: true })
  backend.documents.update(`${PERSONNEL}/an`, { assignments: [], updatedAt: ago(1440) })
  await ways.point(ago(1.5 * 1440))
  await expect(ways.point(ago(60))).rejects.toMatchObject(refused)
})

test('faces are read by whose device keeps them: their unit, the person, and who keeps the attendance', async () => {
  const face = { status: 'active', faceDescriptor: [1] }
  const company = {
    [`${COL.doi}/A`]: { idphongban: 'A', ten_doi: 'Đội sản xuất Veloa' },
    [`${COL.doi}/B`]: { idphongban: 'B', ten_doi: 'Đội sản xuất Sivoa' },
    [`${COL.workers}/LOW1`]: { idphongban: 'A' },
    [`${FACES}/nv_A`]: { ...face, doiId: 'A' },
    [`${FACES}/nv_B`]: { ...face, doiId: 'B' },
    [`${FACES}/an`]: face,
    [`${FACES}/gone`]: { status: 'deleted', name: 'Lành' },
    [`${FACES}/nv_CN8`]: { status: 'deleted' },
    'cansanluong_ma_cu/CN7': { idnhanvien: 'CN7', maMoi: 'CN8' },
    'categoryDepartments/veloa': { name: 'Đội sản xuất Veloa' },
    'positionRoles/keeper_diemdanh': { positionId: 'keeper', appId: 'diemdanh', roles: ['diemdanh_admin'] },
  }
  /** A colleague's device gets the numbers of its unit, nothing else of the people there. */
  const known = async (unit: string) => {
    const rows = await callFunction<{ id: string; faceDescriptor?: number[] }[]>('unitFaces', { unit, numbers: true })
    return rows.map(({ id, faceDescriptor }) => id + String(faceDescriptor))
  }
  const seen = async (person: Partial<Person>) => {
    await withBackend(company, { as: { uid: 'an', role: 'user', ...person } })
    const all = collection(db, FACES)
    const asked = {
      A: getDocsFromServer(query(all, where('doiId', '==', 'A'))),
      B: getDocsFromServer(query(all, where('doiId', '==', 'B'))),
      all: getDocsFromServer(query(all, where('status', '==', 'active'))),
      own: getDocFromServer(doc(db, FACES, 'an')),
      other: getDocFromServer(doc(db, FACES, 'nv_B')),
      gone: getDocFromServer(doc(db, FACES, 'gone')),
    }
    const ended = await Promise.allSettled(Object.values(asked))
    return Object.keys(asked)
      .filter((_, at) => ended[at]!.status === 'fulfilled')
      .join(' ')
  }
  const position = (positionName: string, departmentName: string) => ({
    assignments: [{ isPrimary: true, departmentId: '', positionId: '', positionName, departmentName }],
  })
  expect(await seen({})).toBe('own')
  const kept = ['gone', 'nv_B', 'nobody', 'a/b', 7, 'nv_CN7']
  expect(await callFunction('facesTakenBack', { ids: kept })).toEqual(['gone', 'nv_CN7'])
  // Whoever asks for thousands keeps nobody else waiting.
  const ended: string[] = []
  const ask = async (name: string, ids: unknown[]) => {
    await callFunction('facesTakenBack', { ids })
    ended.push(name)
  }
  await Promise.all([
    ask(
      'many',
      Array.from({ length: 20_000 }, (_, at) => `nv_${at}`),
    ),
    ask('few', kept),
  ])
  expect(ended).toEqual(['few', 'many'])
  // Somebody else had stood before the camera: the face has been enrolled anew since.
  expect(await callFunction('facesTakenBack', { ids: ['nv_A', 'nv_B'], marks: [0.5, 1] })).toEqual(['nv_A'])
  expect(await seen({ employeeCode: 'low1' })).toBe('own')
  expect(await known('A')).toEqual(['nv_A1'])
  await expect(known('B')).rejects.toThrow('không được xem')
  await expect(known('')).rejects.toThrow('không được xem')
  expect(await seen(position('Đội trưởng', 'Đội sản xuất Sivoa'))).toBe('B own other')
  expect(await seen(position('Nhân viên', 'Phòng Kế hoạch'))).toBe('own')
  // The head of an office finds his people among all, but gets nobody else's numbers.
  expect(await seen({ department: 'kt', ...position('Trưởng phòng', 'Phòng Kỹ thuật') })).toBe('own')
  expect(await known('')).toEqual(['an1', 'nv_Aundefined', 'nv_Bundefined'])
  const keeper = { appRolesCache: { diemdanh: { roles: ['diemdanh_admin'] } } }
  expect(await seen(keeper)).toBe('A B all own other gone')
  // A role for some departments reaches no others; one that comes with a position counts like any other.
  const scopes = { departments: ['veloa'] }
  expect(await seen({ appRolesCache: { diemdanh: { roles: ['manager'], scopes } } })).toBe('A own')
  expect(await seen({ positionId: 'keeper' })).toBe('A B all own other gone')
})

test('nobody puts his face in the place of somebody at the office, nor under the number of a colleague', async () => {
  const face = { status: 'active', faceDescriptor: [1] }
  const { documents, files, settled } = await withBackend(
    {
      [`${DEPARTMENTS}/va`]: { name: 'Đội Veloa' },
      [`${COL.doi}/VA`]: { idphongban: 'VA', ten_doi: 'Đội Veloa' },
      [`${COL.workers}/CN2`]: { idnhanvien: 'CN2', ten_nhanvien: 'Phạm Bình', idphongban: 'VA' },
      [`${PERSONNEL}/chief`]: { hoTen: 'Lê Chí', department: 'office' },
      [`${FACES}/chief`]: face,
    },
    { as: { uid: 'an', role: 'user', hoTen: 'Lê An', code: 'CN9', department: 'va' } },
  )
  const enrol = async (id: string, khuonMatDongY: object) => {
    const photo = `face_enrollments/enroll_${id}_front_1.jpg`
    await files.put(photo, 'x', 'image/jpeg')
    await setDoc(doc(db, FACES, id), {
      ...face,
      name: 'Phạm Bình',
      employeeCode: 'CN2',
      maNV: 'CN2',
      doiId: 'VA',
      enrolledBy: 'an',
      faceImages: [{ angle: 'front', url: files.url(photo) }],
      khuonMatDongY: { ...khuonMatDongY, at: serverTimestamp() },
    })
  }
  const byMe = { hinhThuc: 'truc_tiep', ghiNhanBoi: 'an' }
  await expect(enrol('chief', byMe)).rejects.toMatchObject(refused)
  await enrol('nv_CN2', byMe)
  await enrol('an', { hinhThuc: 'tu_ghi' })
  await settled()
  expect(documents.get(`${FACES}/an`)).toMatchObject({ name: 'Lê An', employeeCode: 'CN9', maNV: 'CN9' })
})

test('where a team’s name stands twice among the departments, its workers belong to the one that has people', async () => {
  const name = 'Đội sản xuất Veloa'
  const { store } = await withBackend({
    [`${COL.doi}/A`]: { idphongban: 'A', ten_doi: name },
    [`${COL.workers}/CN1`]: { idphongban: 'A' },
    'categoryDepartments/former': { name },
    'categoryDepartments/veloa': { tenDonVi: name },
    'categoryPersonnel/doi': { department: 'veloa', status: 'active' },
  })
  expect(departmentOf(readerOf(store), 'nv_CN1')).toBe('veloa')
})

test('who stands in for the head of another team leads its people, and not his own colleagues', async () => {
  const { store } = await withBackend(
    {
      'categoryPositions/doi-truong': { name: 'Đội trưởng' },
      'categoryPositions/thu-kho': { name: 'Thủ kho' },
      'employeePositions/a': { userId: 'an', departmentId: 'ubrel', positionId: 'doi-truong' },
      'categoryPersonnel/gac': { department: 'ubrel', status: 'active' },
      [`${GUARD_STATUS}/gac`]: { isSecurity: true },
    },
    { as: { uid: 'an', role: 'user', department: 'kho', position: 'thu-kho' } },
  )
  expect(placesOfRight(rightsIn(store, 'an'), 'attendance.decide')).toEqual(['ubrel'])
  expect((await getDocFromServer(doc(db, GUARD_STATUS, 'gac'))).exists()).toBe(true)
})

test('heads follow the guards of their own unit, whoever sees all units everybody', async () => {
  const at = (departmentId: string, positionName: string) => ({
    department: departmentId,
    assignments: [
      { isPrimary: true, departmentId, departmentName: `Đội ${departmentId}`, positionId: '', positionName },
    ],
  })
  const guard = { role: 'user', status: 'active' }
  const company = {
    'categoryPersonnel/near': { ...guard, ...at('Veloa', 'Bảo vệ') },
    'categoryPersonnel/far': { ...guard, ...at('Sivoa', 'Bảo vệ') },
    'categoryDepartments/Veloa': { name: 'Đội Veloa' },
    [`${GUARD_STATUS}/near`]: { isSecurity: true },
    [`${GUARD_STATUS}/far`]: { isSecurity: true },
  }
  const seen = async (person: Partial<Person>) => {
    const backend = await withBackend(company, { as: { uid: 'an', role: 'user', ...person } })
    backend.live.set(`${LIVE_GUARDS}/near`, { isSecurity: true })
    const way = (id: string) => getDocsFromServer(query(collection(db, GUARD_POINTS), where('employeeId', '==', id)))
    const asked = {
      near: way('near'),
      far: way('far'),
      all: getDocsFromServer(collection(db, GUARD_STATUS)),
      'near now': getDocFromServer(doc(db, GUARD_STATUS, 'near')),
      'far now': getDocFromServer(doc(db, GUARD_STATUS, 'far')),
      'near live': get(ref(liveDatabase, `${LIVE_GUARDS}/near`)),
      'all live': get(ref(liveDatabase, LIVE_GUARDS)),
    }
    const ended = await Promise.allSettled(Object.values(asked))
    return Object.keys(asked)
      .filter((_, at) => ended[at]!.status === 'fulfilled')
      .join(', ')
  }
  expect(await seen(at('Veloa', 'Đội trưởng'))).toBe('near, near now, near live')
  const { assignments } = at('Veloa', 'Đội trưởng')
  const renamed = assignments.map((one) => ({ ...one, departmentName: 'Phòng Bảo vệ' })) // by who keeps the team's people
  expect(await seen({ department: 'Veloa', assignments: renamed })).toBe('near, near now, near live')
  expect(await seen(at('Veloa', 'Công nhân'))).toBe('')
  const manager = { diemdanh: { roles: ['manager'], scopes: { departments: ['Veloa'] } } }
  expect(await seen({ ...at('Kho', 'Nhân viên'), appRolesCache: manager })).toBe('near, near now, near live')
  expect(await seen(at('Kho', 'Giám đốc'))).toBe('near, far, all, near now, far now, near live, all live')
})

test('shifts are told to whoever watches over the guard, also at the security office; a lost fix adds no way', async () => {
  const at = (departmentName: string, positionName: string) => ({
    assignments: [{ isPrimary: true, departmentId: '', departmentName, positionId: '', positionName }],
  })
  const point = (employeeId: string, minute: number, latitude: number) => ({
    employeeId,
    latitude,
    longitude: latitude && 106,
    timestamp: new Date(`2026-12-22T22:0${minute}:00+07:00`),
  })
  const company = {
    'categoryPersonnel/near': { status: 'active', ...at('Đội sản xuất Veloa', 'Bảo vệ') },
    'categoryPersonnel/far': { status: 'resigned', ...at('Đội sản xuất Sarvel', 'Bảo vệ') },
    [`${GUARD_POINTS}/a`]: point('near', 0, 11),
    [`${GUARD_POINTS}/b`]: point('near', 1, 0),
    [`${GUARD_POINTS}/c`]: point('near', 2, 11.001),
    [`${GUARD_POINTS}/d`]: point('far', 0, 11),
  }
  const told = async (departmentName: string, positionName: string) => {
    await withBackend(company, { as: { uid: 'an', role: 'user', ...at(departmentName, positionName) } })
    const { rows, chuaApp } = await callFunction<ShiftReport>('guardShifts', { date: '2026-12-22' })
    return [chuaApp, ...rows.map(({ id, m }) => `${id} ${m}`)]
  }
  expect(await told('Đội sản xuất Veloa', 'Đội trưởng')).toEqual([1, 'near 111'])
  expect(await told('Đội sản xuất Sarvel', 'Đội trưởng')).toEqual([0, 'far 0'])
  expect(await told('Phòng Bảo vệ', 'Trưởng phòng')).toEqual([1, 'far 0', 'near 111'])
})
