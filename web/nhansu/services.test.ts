/*
 * Runs the personnel services, the access rules and the checks on somebody leaving against a test
 * backend that every test sets up anew through withBackend. A test seeds documents by path, acts
 * through the services or the database client, then reads the stored documents back or expects a
 * refusal. NhansuState is one object shared by the tests, so three of its fields are set again
 * before each. Changes made directly through `documents` stand for what another person did
 * meanwhile, as they do not pass through the services under test.
 */
import { signInWithEmailAndPassword } from 'firebase/auth'
import { beforeEach, expect, test, vi } from 'vitest'
import { rightsIn } from '#backend/rules/kept-rights'
import { withBackend } from '#backend/testing'
import type { Personnel } from '#records/personnel'
import { auth } from '#utils/server/backend'
import { db, deleteDoc, disableNetwork, doc, enableNetwork, setDoc, updateDoc } from '#utils/db'
import { NhansuMain } from './page'
import { NhansuServices } from './services'
import { NhansuState } from './state'
import { formerNumber, othersNumber, whatStays } from './what-stays'

const admin = { id: 'tester', uid: 'tester', role: 'admin' as const }
// The services read the signed-in user and the names of departments and positions from the shared
// state. Just these three fields are reset; whatever else a test loads into the state stays.
beforeEach(() => {
  Object.assign(NhansuState, {
    currentUser: admin,
    departments: [{ id: 'lab', name: 'Phòng thí nghiệm' }],
    positions: [{ id: 'chief', name: 'Trưởng phòng' }],
  })
})

// Besides the stored fields, this covers the refusals: a username that is taken, and a password
// below eight characters.
test('a new person gets an account, the rights of the position, and private data that only some may read', async () => {
  const { documents, identity } = await withBackend()
  const fields: Personnel = { hoTen: 'Lan', department: 'lab', position: 'chief', role: 'user', status: 'active' }
  // The person is given by ids, "lab" and "chief"; the assignment expected below also carries
  // their names, which come from the state set in beforeEach.
  const uid = await NhansuServices.createPersonnelWithAuth('Lan.Nguyen', 'eight letters', { ...fields, cccd: '012' })
  // Creating an account with the Firebase client normally signs that account in. The administrator
  // must still be the current user afterwards.
  expect(auth.currentUser?.uid).toBe('tester')
  const record = documents.get<Personnel>(`categoryPersonnel/${uid}`)!
  expect(record).toMatchObject({ username: 'Lan.Nguyen', positionId: 'chief' })
  expect(record.assignments).toEqual([
    {
      isPrimary: true,
      departmentId: 'lab',
      departmentName: 'Phòng thí nghiệm',
      positionId: 'chief',
      positionName: 'Trưởng phòng',
    },
  ])
  // The identity number was passed in with the other fields, but must end up in the private
  // document beside the record and not in the record itself.
  expect(record).not.toHaveProperty('cccd')
  expect(documents.get(`categoryPersonnel/${uid}/private/info`)).toMatchObject({ cccd: '012' })

  await expect(NhansuServices.createPersonnelWithAuth('Lan.Nguyen', 'eight letters', {})).rejects.toThrow('đã tồn tại')
  // "seven.." has seven characters, one too few.
  await expect(NhansuServices.createPersonnelWithAuth('moi', 'seven..', {})).rejects.toThrow('≥ 8')
  await NhansuServices.setUserPassword(uid, 'another one')
  // Checked against the identity store itself, which shows that the new password really took
  // effect for the account's address.
  expect(await identity.checkPassword(record.email!, 'another one')).toBeTruthy()
})

// Person a has private fields on the main record and no private document; person b has the number
// in both places, with different values. Saving repairs the first, the migration the second.
test('a save moves what stood at the wrong place, and keeps what it does not carry', async () => {
  const bankAccount = { accountNo: '99' }
  const { documents } = await withBackend({
    'categoryPersonnel/a': { hoTen: 'A', cccd: 'old', bankAccount, orderByDept: { lab: 3 } },
    'categoryPersonnel/b': { hoTen: 'B', cccd: 'old' },
    'categoryPersonnel/b/private/info': { cccd: 'newer' },
  })
  // The save does not mention the number, yet must move it to the private document. The bank
  // account is sent as null, and that null has to win over the old value still standing on the
  // record.
  await NhansuServices.savePersonnel('a', { phone: '09', bankAccount: null })
  // The dot belongs to the key: split as a field path it would store "shift" with a "1" inside.
  // The order 0 is a real value and must not be taken for empty.
  await NhansuServices.setEmployeeOrder('a', 'shift.1', 0)
  await NhansuServices.setEmployeeOrder('a', 'lab', '')
  const record = documents.get('categoryPersonnel/a')!
  expect(record).toMatchObject({ hoTen: 'A', phone: '09', orderByDept: { 'shift.1': 0 } })
  expect(Object.keys(record)).not.toContain('cccd')
  expect(documents.get('categoryPersonnel/a/private/info')).toMatchObject({ cccd: 'old', bankAccount: null })
  // Saving somebody who does not exist must fail instead of creating a record with nothing but a
  // phone number.
  await expect(NhansuServices.savePersonnel('nobody', { phone: '1' })).rejects.toThrow()

  const people = () => NhansuServices.loadPersonnel()
  // One record is left to migrate: a was already put right by the save above.
  expect(await NhansuServices.migratePersonnelPrivate(await people())).toMatchObject({ migrated: 1 })
  // Where both places have a value, the private one stays and the copy on the main record is
  // thrown away.
  expect(documents.get('categoryPersonnel/b/private/info')).toMatchObject({ cccd: 'newer' })
  expect(documents.get('categoryPersonnel/b')).toEqual({ hoTen: 'B' })
})

test('two people change one unit: both changes stay, the same field is told, and a deleted one does not come back', async () => {
  // Both editors opened the unit in this state. It is passed as the last argument of each save, so
  // the service can tell what the user changed from what was merely shown.
  const shown = { name: 'Nhà máy A', icon: '🏭' }
  const { documents } = await withBackend({ 'categoryFactories/A9': shown, 'categoryFactories/A8': shown })
  const said = vi.fn()
  // The service reports a conflict through the global showToast, so a spy in its place records the
  // message.
  vi.stubGlobal('showToast', said)
  await NhansuServices.saveFactory('A9', { ...shown, order: 3 }, shown)
  await NhansuServices.saveFactory('A9', { ...shown, name: 'Nhà máy B' }, shown)
  // This editor still starts from "Nhà máy A" while "Nhà máy B" is stored. The later name wins and
  // the message tells the one it replaced; the order 3 stays, because this save did not change it.
  await NhansuServices.saveFactory('A9', { ...shown, name: 'Nhà máy C' }, shown)
  expect(documents.get('categoryFactories/A9')).toMatchObject({ name: 'Nhà máy C', order: 3 })
  expect(said.mock.lastCall![0]).toContain('“Nhà máy B”')
  documents.delete('categoryFactories/A8')
  // The shown state proves that the unit existed, so a missing document means it was deleted, and
  // the save must not bring it back.
  await expect(NhansuServices.saveFactory('A8', { ...shown, name: 'B' }, shown)).rejects.toThrow('vừa bị xóa')
  // Without a shown state the call means a new unit, and the id A9 is taken.
  await expect(NhansuServices.saveFactory('A9', shown)).rejects.toThrow('người khác dùng')
  // A built-in unit comes from a list in the state, so its first save has to create the document
  // and not be refused as deleted.
  const [builtIn] = NhansuState.DEFAULT_FACTORIES
  await NhansuServices.saveFactory(builtIn!.id, { name: 'Veloa 1' }, builtIn)
  expect(documents.get(`categoryFactories/${builtIn!.id}`)).toMatchObject({ name: 'Veloa 1' })
})

test('of several positions one is the primary one', async () => {
  // Person a starts with two primary positions, one entry naming the person in userId and the
  // other in personnelId. Both spellings have to be found; the entry of person b must stay
  // untouched throughout.
  const { documents } = await withBackend({
    'employeePositions/old': { userId: 'a', isPrimary: true },
    'employeePositions/older': { personnelId: 'a', isPrimary: true },
    'employeePositions/other': { userId: 'b', isPrimary: true },
  })
  const primary = () => documents.list('employeePositions', { where: [['isPrimary', '==', true]] }).map(({ id }) => id)
  const added = await NhansuServices.addEmployeePosition({ userId: 'a', isPrimary: true })
  // Both earlier entries lost the mark to the new one. The new id is generated, so the two lists
  // are sorted before they are compared.
  expect(primary().sort()).toEqual([added, 'other'].sort())
  await NhansuServices.setPrimaryEmployeePosition('a', 'old')
  expect(primary()).toEqual(['old', 'other'])
  // Losing the mark deletes nothing: the three entries of the person are still there.
  expect((await NhansuServices.loadEmployeePositions('a')).map(({ id }) => id).sort()).toEqual(
    [added, 'old', 'older'].sort(),
  )
})

test('a position that an older record names beside the main one can be ended, and its rights with it', async () => {
  const held = (positionId: string, isPrimary = false) => ({ isPrimary, departmentId: 'kt', positionId })
  // The main position comes first, then two more. Just "tp" has a document with a level, so the
  // right rank.3 can come from nowhere else.
  const assignments = [held('nv', true), held('tp'), held('cv')]
  const backend = await withBackend({
    'categoryPositions/tp': { name: 'Trưởng phòng', level: 3 },
    'categoryPersonnel/a': { status: 'active', department: 'kt', position: 'nv', assignments },
  })
  expect(rightsIn(backend.store, 'a').has('rank.3')).toBe(true)
  // The main position is not part of this list, so its first entry is "tp".
  const [head] = await NhansuServices.loadOlderPositions('a')
  await NhansuServices.deleteOlderPosition('a', head!)
  // Exactly the chosen entry is gone; the main one and "cv" keep their order.
  expect(backend.documents.get('categoryPersonnel/a')!.assignments).toEqual([held('nv', true), held('cv')])
  expect(rightsIn(backend.store, 'a').has('rank.3')).toBe(false)
})

// The account holds a role that may edit employees, limited to the department "lab". First come
// changes it may make, then a list that must be refused, and finally the same account without the
// role.
test('who has the role keeps people within reach, and gives nobody more rights', async () => {
  const appRolesCache = { nhansu: { roles: ['hr'], scopes: { departments: ['lab'] } } }
  const backend = await withBackend(
    {
      'roleDefinitions/nhansu_hr': { appId: 'nhansu', roleId: 'hr', permissions: ['employee:edit'] },
      'categoryPersonnel/mine': { department: 'lab', role: 'user', status: 'active' },
      'categoryPersonnel/other': { department: 'office', role: 'user', status: 'active' },
      'categoryPersonnel/boss': { department: 'lab', role: 'admin', status: 'active' },
      'categoryPersonnel/director': { department: 'lab', role: 'user', status: 'active', position: 'top' },
      'categoryPositions/top': { level: 1 },
      'categoryTeams/t': { department: 'lab' },
      'employeePositions/older': { personnelId: 'mine', departmentId: 'lab' },
    },
    { as: { uid: 'hr', role: 'user', department: 'lab', appRolesCache } },
  )
  const person = (id: string) => doc(db, 'categoryPersonnel', id)
  // Allowed, as the person is in "lab" and the position "x" has no document that would give it a
  // level.
  await updateDoc(person('mine'), { phone: '09', position: 'x', positionId: 'x' })
  // The director holds a position of level 1. The phone number may be changed, while disabling the
  // account or changing the position is refused below.
  await NhansuServices.savePersonnel('director', { phone: '09' })
  await setDoc(doc(db, 'employeePositions/1'), { userId: 'mine', departmentId: 'lab' })
  // This older entry names its person in personnelId, and must be within reach all the same.
  await NhansuServices.deleteEmployeePosition('older')
  // The calls start as the array is built, and none is awaited alone. They try to raise a role, to
  // move people or positions out of "lab", to touch an administrator or somebody outside it, to
  // read rights into the own account, and to write private data.
  const refused = [
    updateDoc(person('mine'), { role: 'admin' }),
    updateDoc(person('mine'), { department: 'office' }),
    updateDoc(person('mine'), { assignments: [{ departmentId: 'office', positionId: 'x' }] }),
    updateDoc(person('mine'), { _realRole: 'admin' }),
    updateDoc(person('other'), { phone: '1' }),
    updateDoc(person('boss'), { phone: '1' }),
    updateDoc(person('director'), { disabled: true }),
    updateDoc(person('director'), { position: 'x', positionId: 'x' }),
    updateDoc(person('hr'), { position: 'chief' }),
    setDoc(person('new'), { department: 'lab', role: 'admin', status: 'active' }),
    setDoc(doc(db, 'categoryPersonnel/mine/private/info'), { cccd: '1' }),
    setDoc(doc(db, 'employeePositions/2'), { userId: 'hr', departmentId: 'lab' }),
    setDoc(doc(db, 'employeePositions/3'), { userId: 'mine', personnelId: 'hr', departmentId: 'lab' }),
    setDoc(doc(db, 'employeePositions/4'), { userId: 'mine', departmentId: 'office' }),
    deleteDoc(person('mine')),
    updateDoc(doc(db, 'categoryTeams/t'), { managerId: 'hr' }),
    NhansuServices.setUserPassword('boss', 'a new password'),
  ]
  // Waits for all of them, so one refusal does not hide the rest. If a call went through, its
  // place in the compared lists shows which.
  expect((await Promise.allSettled(refused)).map(({ status }) => status)).toEqual(refused.map(() => 'rejected'))

  // Without the role the same account changes nothing.
  backend.documents.update('categoryPersonnel/hr', { appRolesCache: {} })
  // Signs in again after the role was taken from the record, so that the last attempt runs in a
  // new session.
  await signInWithEmailAndPassword(auth, 'hr@test.example', 'a test password')
  await expect(updateDoc(person('mine'), { phone: '10' })).rejects.toThrow()
})

test('who lets somebody leave reads what that person has in hand elsewhere', async () => {
  // The person has something in several collections: two documents, a report, a fuel card, a grant
  // and a worker's number. One of the documents has expired and must not be counted.
  await withBackend({
    'isoDocuments/a': { owner: 'an', status: 'active' },
    'isoDocuments/b': { owner: 'an', status: 'expired' },
    'giamsatBienBan/m': { toTruongUid: 'an', trangThai: 'nhap' },
    'nhienLieuVi/an': { the: ['A02168'] },
    'sanluong_config/hr_access': { grants: { an: { scope: '*', pii: true } } },
    'cansanluong_workers/CN00002': { idnhanvien: 'CN00002', ten_nhanvien: 'An' },
  })
  // The code is given in small letters while the number is stored in capitals; they have to match.
  const told = await whatStays({ id: 'an', hoTen: 'An', employeeCode: 'cn00002' }, [])
  const all = ['A02168', 'CN00002', '1 tài liệu', '1 biên bản']
  // The pattern picks the findings out of the text in the order they appear, so their order is
  // checked as well as their number.
  expect(told.match(/\d+ (tài liệu|biên bản)|A02168|CN00002/g)).toEqual(all)
  expect(await formerNumber({ hoTen: 'Bình', employeeCode: 'CN00002' })).toBe('') // it was another one's by mistake
  // Who moves keeps the others, and what he did for another department.
  const entry = {
    userId: 'an',
    departmentId: 'kho',
    departmentName: 'Kho',
    positionId: 'chief',
    positionName: 'Thủ kho',
  }
  const place = doc(db, 'employeePositions/a')
  await setDoc(place, entry)
  // With a department as third argument, the question is about somebody who moves. The position in
  // "kho" belongs to another department than "lab" and is therefore told.
  expect(await whatStays({ id: 'an', hoTen: 'An' }, [], 'lab')).toContain('chức vụ Thủ kho ở Kho')
  await deleteDoc(place)
  // Without the m flag, $ marks the end of the whole text and the dot does not cross a line break.
  // So exactly one point may be left, the grant; documents, report and card are not told for a
  // move.
  expect(await whatStays({ id: 'an', hoTen: 'An' }, [], 'lab')).toMatch(/^An vẫn còn\n• quyền .+ Sản lượng vườn: .+$/)
})

test('an account that gets a tapper’s number by a slip is asked about', async () => {
  await withBackend({ 'cansanluong_workers/CN00012': { idnhanvien: 'CN00012', ten_nhanvien: 'Lâm Thị Thu' } })
  // The number belongs to a worker with another name, so the answer names that worker.
  expect(await othersNumber('CN00012', 'Trần Văn Lạ')).toContain('công nhân Lâm Thị Thu')
  // The same name with a second space in it counts as the same person, so there is nothing to ask.
  expect(await othersNumber('CN00012', 'Lâm Thị  Thu')).toBe('')
  // A number that no worker has gives the empty answer too.
  expect(await othersNumber('CN00013', 'Trần Văn Lạ')).toBe('')
})

test('without a network the device still knows which teams somebody leads: none is an answer, too', async () => {
  await withBackend({ 'categoryTeams/t': { name: 'Tổ 1', managerId: 'lan' } })
  // The teams must be loaded while the network is up, since this is what the device can answer
  // from later.
  await NhansuServices.loadTeams()
  await disableNetwork(db)
  // The network is switched on again even if a call fails; otherwise the tests after this one
  // would run offline.
  const led = await Promise.all(['lan', 'tester'].map((uid) => NhansuServices.loadManagedTeams(uid))).finally(() =>
    enableNetwork(db),
  )
  // Who leads no team gets an empty list, not an error for want of a network.
  expect(led.map((teams) => teams.map(({ id }) => id))).toEqual([['t'], []])
})

test('who presses "Làm mới" sees what a colleague has changed within the last minute', async () => {
  const { documents } = await withBackend({ 'categoryPersonnel/a': { hoTen: 'Lan' } })
  const names = () => NhansuState.allPersonnel.map(({ hoTen }) => hoTen)
  // The first load matters: refresh() must not answer again from what was fetched a moment ago.
  await NhansuMain.loadAll()
  expect(names()).toContain('Lan')
  // Changed in the backend itself, so nothing on this device has heard of the new name.
  documents.update('categoryPersonnel/a', { hoTen: 'Lan Anh' })
  await NhansuMain.refresh()
  expect(names()).toContain('Lan Anh')
})
