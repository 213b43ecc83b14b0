/*
 * Checks who may read or change the laboratory's assignments, rights, salaries and proofs of
 * competence. Most writes go straight to the database functions under a chosen account, so that
 * the backend itself has to refuse them, and not only the screen. The backend also derives data
 * from what is written, such as rights from assignments or corrected names, and settled() has to
 * be awaited before that is read. The test of indicators does without a backend and works on the
 * page's shared list and current user, which are reset after each test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { LAB_ASSIGNMENTS, LAB_RIGHTS } from '#records/laboratory'
import { LAB_PROFILES, salaryPath } from '#records/laboratory-people'
import { LAB_SETTINGS } from '#records/laboratory-plan'
import { PERSONNEL } from '#records/personnel'
import { setCurrentUser } from '#utils/current-user'
import { today } from '#utils/dates'
import { db, deleteDoc, doc, getDoc, setDoc, updateDoc } from '#utils/db'
import { modules } from '#utils/modules'
import { Permissions } from '#utils/account/permissions'
import { ALL } from '#utils/account/rights'
import { refill, staffAssignments } from '#chatluong/frame/page'
import { seesIndicator } from '#chatluong/frame/rights'
import { mayAssign } from './staff'

afterEach(() => {
  refill(staffAssignments, [])
  modules.currentUser = null
})

test('who manages the laboratory’s people gives rights to others, never to himself, and only while he does', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const manages = { userId: 'lan', permissions: { canManageHR: true }, validFrom: '2026-01-01' }
  const backend = await withBackend(
    { [`${LAB_ASSIGNMENTS}/a`]: manages, 'categoryPersonnel/minh': { email: 'minh@x.vn', status: 'active' } },
    { as: { uid: 'lan', role: 'user' } },
  )
  // The rights record of lan is not among the given documents; the backend makes it from
  // assignment a.
  await backend.settled()
  expect(backend.documents.get(`${LAB_RIGHTS}/lan`)).toMatchObject({ canManageHR: true, assigned: true })
  const refused = expect.objectContaining({ code: 'permission-denied' })
  const approves = { permissions: { canApprove: true } }
  const at = (id: string, name = LAB_ASSIGNMENTS) => doc(db, name, id)

  await setDoc(at('b'), { userId: 'minh', ...approves })
  await backend.settled()
  expect(backend.documents.get(`${LAB_RIGHTS}/minh`)).toMatchObject({ canApprove: true })
  // An assignment may name its person by mail address as well, so her own is refused in that
  // spelling too. The next three writes try other ways to the same end: changing her own
  // assignment, turning minh's into hers, and writing the rights record directly.
  await expect(setDoc(at('c'), { userId: 'lan@test.example', ...approves })).rejects.toEqual(refused)
  await expect(updateDoc(at('a'), approves)).rejects.toEqual(refused)
  await expect(updateDoc(at('b'), { userId: 'lan' })).rejects.toEqual(refused)
  await expect(setDoc(at('lan', LAB_RIGHTS), { canApprove: true })).rejects.toEqual(refused)

  const byMinh = { so: '01/26', createdBy: 'minh', createdByName: 'Minh', ngayLap: today() }
  // Refused because it names minh as its maker; the same number without a false maker is accepted
  // next. Once issued it cannot be changed, and a second document with the number 01/26 is turned
  // away.
  await expect(setDoc(at('pccv_20260101_1', LAB_SETTINGS), byMinh)).rejects.toEqual(refused)
  await setDoc(at('pccv_20260101_1', LAB_SETTINGS), { so: '01/26' })
  await expect(updateDoc(at('pccv_20260101_1', LAB_SETTINGS), { so: '02/26' })).rejects.toEqual(refused)
  await expect(setDoc(at('pccv_20260101_2', LAB_SETTINGS), { so: '01/26' })).rejects.toThrow('vừa có người ban hành')
  // Managing people opens the issued tables of jobs in this collection, not its other settings.
  await expect(setDoc(at('activeStandard', LAB_SETTINGS), { value: 'x' })).rejects.toEqual(refused)

  // Her assignment now ends in the past, and the right to manage others ends with it.
  backend.documents.update(`${LAB_ASSIGNMENTS}/a`, { validTo: '2026-01-02' })
  await expect(deleteDoc(at('b'))).rejects.toEqual(refused)
})

test('an assignment shows its own indicators; without one all are seen', () => {
  // The isAdmin flag in the record gives nothing while the role is user: ML stays hidden below,
  // and is seen once the role is admin.
  setCurrentUser('u1', { email: 'an@x.vn', role: 'user', isAdmin: true })
  expect(seesIndicator('svr', 'CB')).toBe(true)
  refill(staffAssignments, [
    { id: 'a', userId: 'an', svrIndicators: { CB: 'G', ML: false }, latexIndicators: { pH: true } },
  ])
  // CB has a level, ML is false and PRI is not named, so only CB is left, with TONGHOP, which is
  // shown without being named. For latex, the key pH opens the tab NH3_PH.
  expect(['CB', 'ML', 'PRI', 'TONGHOP'].filter((tab) => seesIndicator('svr', tab))).toEqual(['CB', 'TONGHOP'])
  expect(['TSC', 'NH3_PH', 'VISCOSITY'].filter((tab) => seesIndicator('latex', tab))).toEqual(['NH3_PH'])
  // The assignment is his own, because "an" is the part of his mail address before the @.
  expect(mayAssign({ userId: 'an' })).toBe(false)
  Permissions.take([ALL])
  expect(mayAssign({ userId: 'an' })).toBe(true)
  setCurrentUser('u1', { email: 'an@x.vn', role: 'admin' })
  expect(seesIndicator('svr', 'ML')).toBe(true)
})

test('a name that is corrected in the personnel register is corrected in the personal file and the table of jobs', async () => {
  const backend = await withBackend({
    [`${PERSONNEL}/hien`]: { hoTen: 'Cao Thị Hiên', employeeCode: 'NV0017' },
    [`${LAB_PROFILES}/hien`]: { userId: 'hien', hoTen: 'Cao Thị Hiên', employeeCode: 'NV0017', namSinh: '1980' },
    [`${LAB_ASSIGNMENTS}/a`]: { userId: 'hien', name: 'Cao Thị Hiên' },
    [`${LAB_ASSIGNMENTS}/b`]: { userId: 'hien', name: 'C. T. Hiền' },
  })
  backend.documents.update(`${PERSONNEL}/hien`, { hoTen: 'Cao Thị Hiền' })
  await backend.settled()
  expect(backend.documents.get(`${LAB_PROFILES}/hien`)).toMatchObject({ hoTen: 'Cao Thị Hiền', namSinh: '1980' })
  const names = backend.documents.list(LAB_ASSIGNMENTS).map(({ data }) => data.name)
  // Only a copy that equalled the old name is replaced; "C. T. Hiền" was written differently on
  // purpose or by hand and stays.
  expect(names).toEqual(['Cao Thị Hiền', 'C. T. Hiền'])
})

test('salaries are for the person and for who manages people; nobody proves his own competence', async () => {
  const rows = { heSoLuong: [{ tuNgay: '2026-01-01', heSo: 3, bacLuong: '1/8', quyetDinh: '' }] }
  const backend = await withBackend(
    {
      [`${LAB_ASSIGNMENTS}/a`]: { userId: 'lan', permissions: { canInput: true }, validFrom: '2026-01-01' },
      [`${LAB_PROFILES}/hoa`]: { hoTen: 'Hoa', ...rows },
      [`${LAB_PROFILES}/lan`]: { hoTen: 'Lan', ...rows },
    },
    { as: { uid: 'lan', role: 'user', appRolesCache: { chatluong: { roles: ['x'] } } } },
  )
  await backend.settled()
  // The salary rows were given inside the profiles; the backend has moved them to a place of their
  // own, so that whoever reads a profile does not get them along.
  expect(backend.documents.get(`${LAB_PROFILES}/hoa`)).toEqual({ hoTen: 'Hoa' })
  // A refusal becomes a plain value, so that allowed and refused cases fit into one comparison.
  const read = (uid: string) =>
    getDoc(doc(db, salaryPath(uid))).then(
      (one) => one.data(),
      () => 'refused',
    )
  expect([await read('lan'), await read('hoa')]).toEqual([rows, 'refused'])
  const prove = (uid: string) =>
    updateDoc(doc(db, LAB_PROFILES, uid), { accuracyTestRecords: [{ dat: true }] }).then(
      () => 'written',
      () => 'refused',
    )
  expect([await prove('lan'), await prove('hoa')]).toEqual(['refused', 'written'])
  // Nor by another way: through a profile that only names her, or that the server takes salaries from.
  const refused = { code: 'permission-denied' }
  const proof = { userId: 'lan', accuracyTestRecords: [{ dat: true }] }
  await expect(setDoc(doc(db, LAB_PROFILES, 'x'), proof)).rejects.toMatchObject(refused)
  // The proof for hoa was written above; putting lan's id on that profile would make it hers.
  await expect(updateDoc(doc(db, LAB_PROFILES, 'hoa'), { userId: 'lan' })).rejects.toMatchObject(refused)
  await expect(setDoc(doc(db, LAB_PROFILES, 'minh'), { hoTen: 'Minh', ...rows })).rejects.toMatchObject(refused)
  await expect(deleteDoc(doc(db, LAB_PROFILES, 'hoa'))).rejects.toMatchObject(refused)

  // A new backend with another account: an auditor may not read salaries either.
  await withBackend({ [salaryPath('hoa')]: rows }, { as: { uid: 'giam', role: 'auditor' } })
  expect(await read('hoa')).toBe('refused')
})
