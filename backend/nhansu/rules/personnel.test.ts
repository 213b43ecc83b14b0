import { sum } from 'firebase/firestore'
import { expect, test, vi } from 'vitest'
import type { Change } from '#backend/documents/contract'
import { toFields } from '#backend/documents/plain'
import type { Data } from '#backend/services'
import { type Person, withBackend } from '#backend/testing'
import { FACTORY_RIGHTS, FACTORY_RIGHTS_ID } from '#records/factory-rights'
import {
  collection,
  db,
  deleteDoc,
  doc,
  getAggregateFromServer,
  getDocFromServer,
  getDocsFromServer,
  onSnapshot,
  orderBy,
  query,
  setDoc,
  updateDoc,
  where,
  writeBatch,
} from '#utils/db'
import { openRules } from '#backend/rules/judge'
import { rightsIn } from '#backend/rules/kept-rights'

test('an administrator of the factories keeps their people, but gives nobody more rights', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const backend = await withBackend({
    'categoryPersonnel/boss': { role: 'user', status: 'active' },
    [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: { superAdmins: ['boss'] },
    'categoryDepartments/shift': { factory: 'A1' },
    'categoryDepartments/office': { name: 'Phòng Kế hoạch' },
    'positionRoles/boss_nhansu': { positionId: 'boss', appId: 'nhansu', roles: ['hr'] },
  })
  const judge = await openRules(backend.store)
  const may = (doc: Data | null, next: Data | null, { id = 'x', uid = 'boss' } = {}) => {
    const path = `categoryPersonnel/${id}`
    const kept = backend.documents.get(path)
    if (doc) backend.documents.set(path, doc)
    else backend.documents.delete(path)
    const before = backend.store.read(path)
    const after = next && { path, fields: toFields(next), created: 0, updated: 0 }
    try {
      judge({ uid, claims: {} }).checkWrites([{ path, before, after } as unknown as Change])
      return true
    } catch {
      return false
    } finally {
      if (kept) backend.documents.set(path, kept)
    }
  }
  const worker = { role: 'user', status: 'active', department: 'shift' }
  const added = { ...worker, username: 'lan', disabled: false }
  expect([
    may(null, added),
    may({ ...worker, position: 'boss' }, { ...worker, position: 'boss', positionId: 'boss', phone: '1' }),
    may(worker, { ...worker, phone: '09', position: 'hand', positionId: 'hand' }),
    may(worker, { ...worker, status: 'inactive', disabled: true }),
  ]).toEqual(Array(4).fill(true))
  expect([
    may(null, { ...added, role: 'admin' }),
    may(null, { ...added, isAdmin: true }),
    may(null, { ...added, department: 'office' }),
    may(worker, { ...worker, position: 'boss', positionId: 'boss' }),
    may(worker, { ...worker, position: 'boss' }),
    may(worker, { ...worker, role: 'admin' }),
    may({ ...worker, role: 'admin' }, { role: 'admin', status: 'inactive' }),
    may({ ...worker, status: 'inactive' }, worker),
    may({ ...worker, department: 'shift' }, { ...worker, department: 'office' }, { id: 'boss' }),
    may(worker, null),
    may(null, added, { uid: 'worker' }),
  ]).toEqual(Array(11).fill(false))
})

test('colleagues read a record without the person’s private life, however they ask', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const lan = {
    hoTen: 'Lan',
    department: 'kt',
    status: 'active' as const,
    religion: 'Phật giáo',
    emergencyContact: { name: 'An' },
  }
  const place = doc(db, 'categoryPersonnel/lan')
  const all = collection(db, 'categoryPersonnel')
  const seen = async (as?: Person) => {
    await withBackend({ 'categoryPersonnel/lan': lan }, { as })
    const followed = await new Promise<Data | undefined>((heard) => {
      const stop = onSnapshot(
        query(all, where('department', '==', 'kt'), orderBy('hoTen')),
        { includeMetadataChanges: true },
        (found) => {
          if (found.metadata.fromCache) return
          stop()
          heard(found.docs.find(({ id }) => id === 'lan')?.data())
        },
      )
    })
    const found = await getDocsFromServer(query(all, where('hoTen', '==', 'Lan')))
    const records = [(await getDocFromServer(place)).data(), found.docs[0]?.data(), followed]
    const asked = await Promise.allSettled([
      getDocsFromServer(query(all, where('religion', '==', 'Phật giáo'))),
      getDocsFromServer(query(all, where('emergencyContact.name', '!=', ''))),
      getDocsFromServer(query(all, orderBy('religion'))),
    ])
    expect(records.map((one) => one?.hoTen)).toEqual(['Lan', 'Lan', 'Lan'])
    return [
      ...records.map((one) => 'religion' in one! || 'emergencyContact' in one!),
      ...asked.map(({ status }) => status === 'fulfilled'),
    ]
  }
  const [none, own, every] = [
    [false, false, false],
    [true, true, true],
    [true, true, true],
  ]
  expect(await seen({ uid: 'binh', role: 'user', department: 'kt' })).toEqual([...none, ...none])
  expect(await seen({ uid: 'binh', role: 'auditor' })).toEqual([...none, ...none])
  expect(await seen({ uid: 'binh', role: 'vpp', department: 'kt' })).toEqual([...own, ...none])
  expect(await seen({ uid: 'binh', role: 'vpp', department: 'hc' })).toEqual([...none, ...none])
  expect(await seen({ ...lan, uid: 'lan', role: 'user' })).toEqual([...own, ...none])
  expect(await seen()).toEqual([...own, ...every])
})

test('what colleagues may not read of a person they do not add up either', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const lan = { hoTen: 'Lan', status: 'active', emergencyContact: { phone: 912345678 } }
  const phone = async (as?: Person) => {
    await withBackend(
      { 'categoryPersonnel/lan': lan, 'roleDefinitions/nhansu_hr': { permissions: ['employee:edit'] } },
      { as },
    )
    const hers = query(collection(db, 'categoryPersonnel'), where('hoTen', '==', 'Lan'))
    return (await getAggregateFromServer(hers, { sum: sum('emergencyContact.phone') })).data().sum
  }
  await expect(phone({ uid: 'binh', role: 'user' })).rejects.toThrow('permissions')
  expect(await phone()).toBe(912345678)
  const office = (...departments: string[]): Person => ({
    uid: 'binh',
    role: 'user',
    appRolesCache: { nhansu: { roles: ['hr'], scopes: { departments } } },
  })
  expect(await phone(office('*'))).toBe(912345678)
  await expect(phone(office()), 'for no department').rejects.toThrow('permissions')
})

test('nobody enters a colleague’s identity card as his own; a couple may share a telephone', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const people = { lan: { hoTen: 'Lan', username: 'lan' }, gone: { hoTen: 'Mai', username: 'mai', status: 'resigned' } }
  const documents = Object.entries(people).flatMap(([uid, person], at) => [
    [`categoryPersonnel/${uid}`, { status: 'active', ...person }],
    [`categoryPersonnel/${uid}/private/info`, { cccd: `07908500000${at}` }],
  ])
  const { documents: stored } = await withBackend(Object.fromEntries(documents) as Record<string, object>, {
    as: { uid: 'binh', role: 'user' },
  })
  const enter = (cccd: string, id = 'info') => setDoc(doc(db, 'categoryPersonnel/binh/private', id), { cccd })
  for (const id of ['info', 'other']) await expect(enter('079085000000', id)).rejects.toThrow('của người khác')
  await enter('079085000001') // he is back under another account

  stored.update('categoryPersonnel/lan', { phone: '0912 000 111' })
  await updateDoc(doc(db, 'categoryPersonnel/binh'), { phone: '0912000111' })
})

test('the last administrator stays one', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const place = (id: string) => doc(db, 'categoryPersonnel', id)
  const admin = { role: 'admin', status: 'active', username: 'b' }
  await withBackend({ 'categoryPersonnel/b': admin, 'categoryPersonnel/gone': { ...admin, status: 'resigned' } })
  const both = writeBatch(db).update(place('tester'), { role: 'user' }).update(place('b'), { status: 'inactive' })
  await expect(both.commit()).rejects.toThrow('Phải còn')
  await updateDoc(place('b'), { role: 'user' })
  for (const change of [{ role: 'user' }, { status: 'resigned' }, { disabled: true }])
    await expect(updateDoc(place('tester'), change), JSON.stringify(change)).rejects.toThrow('Phải còn')
  await updateDoc(place('b'), { role: 'admin' })
  await updateDoc(place('tester'), { role: 'user' })
})

test('a number and a user name belong to one person, however they are written', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const one = { status: 'active', employeeCode: 'NV1' }
  await withBackend({
    'categoryPersonnel/a': { ...one, username: 'an', email: 'an@dorvan.example' },
    'categoryPersonnel/b': { status: 'active' },
    'categoryPersonnel/gone': { ...one, status: 'resigned' },
  })
  const of = (id: string, data: Data) => updateDoc(doc(db, 'categoryPersonnel', id), data)
  for (const employeeCode of ['NV1', 'nv1', 'NV1 ', 'nv2'])
    await expect(of('b', { employeeCode }), employeeCode).rejects.toThrow(/đã là của|viết là/)
  await expect(of('b', { code: 'nv1' }), 'where older records have it').rejects.toThrow('đã là của')
  for (const name of [{ username: 'an' }, { username: 'An' }, { email: 'an@dorvan.example' }])
    await expect(of('b', name)).rejects.toThrow('của người khác')
  await expect(of('gone', { status: 'active' })).rejects.toThrow('đã là của')
  await of('gone', { status: 'active', employeeCode: 'NV3' })
  for (const [his, hers] of [
    [{ employeeCode: 'NV7' }, { code: 'NV7' }],
    [{ username: 'binh' }, { username: 'Binh' }],
  ]) {
    const both = writeBatch(db).update(doc(db, 'categoryPersonnel', 'b'), his!)
    await expect(both.set(doc(db, 'categoryPersonnel', 'new'), { status: 'active', ...hers }).commit()).rejects.toThrow(
      'đã là',
    )
  }
  await of('b', { employeeCode: 'NV2' })
})

test('a department has a code of its own; shifts of two factories share theirs', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  await withBackend({
    'categoryDepartments/ke-toan': { name: 'Phòng Kế toán', code: 'TCKT', factory: '' },
    'categoryDepartments/moi': { name: 'Phòng mới' },
    'categoryDepartments/a1-ca-1': { name: 'Ca 1', code: 'SX-1', factory: 'A1' },
    'categoryDepartments/a2-ca-1': { name: 'Ca 1', factory: 'A2' },
  })
  const codes = (id: string, code: string) => updateDoc(doc(db, 'categoryDepartments', id), { code })
  await expect(codes('moi', 'tckt')).rejects.toThrow('đã là của Phòng Kế toán')
  await codes('moi', 'KT2')
  await codes('a2-ca-1', 'SX-1')
})

test('a team with people stays', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  await withBackend({
    'categoryPersonnel/binh': { status: 'active', team: 't' },
    'categoryTeams/t': { name: 'Tổ 1' },
    'categoryTeams/u': { name: 'Tổ 2' },
  })
  await expect(deleteDoc(doc(db, 'categoryTeams/t'))).rejects.toThrow('Còn người')
  await deleteDoc(doc(db, 'categoryTeams/u'))
})

test('a merged department leaves no position, team, computer or open check-in behind', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const checkin = { employeeId: 'an', departmentId: 'old' }
  const backend = await withBackend({
    'categoryDepartments/old': { name: 'Phòng Kế hoạch' },
    'categoryDepartments/new': { name: 'Phòng Kỹ thuật' },
    'categoryPersonnel/an': { hoTen: 'Bùi Thị An', status: 'active', department: 'new' },
    'categoryPositions/p': { name: 'Phó phòng' },
    'employeePositions/an': { userId: 'an', departmentId: 'old', positionId: 'p' },
    'categoryTeams/t': { name: 'Tổ vật tư', department: 'old' },
    'itamDevices/a': { departmentId: 'old' },
    'itamDevices/b': { departmentId: 'new' },
    'diemdanh_checkins/open': { ...checkin, adminVerifiedStatus: 'PENDING' },
    'diemdanh_checkins/decided': { ...checkin, adminVerifiedStatus: 'APPROVED' },
  })
  const close = () => deleteDoc(doc(db, 'categoryDepartments/old'))
  await expect(close()).rejects.toThrow('Bùi Thị An còn kiêm nhiệm')
  await expect(deleteDoc(doc(db, 'categoryPositions/p'))).rejects.toThrow('Bùi Thị An còn kiêm nhiệm')
  await deleteDoc(doc(db, 'employeePositions/an'))
  await expect(close()).rejects.toThrow('Tổ vật tư')
  await updateDoc(doc(db, 'categoryTeams/t'), { department: 'new' })
  await close()
  await backend.settled()
  const placeOf = (path: string) => backend.documents.get(path)!.departmentId
  expect(backend.documents.get('itamDevices/a')).toEqual({ departmentId: '', department: 'Phòng Kế hoạch' })
  expect(['itamDevices/b', 'diemdanh_checkins/open', 'diemdanh_checkins/decided'].map(placeOf)).toEqual([
    'new',
    'new',
    'old',
  ])
  // One that went before the server looked after it.
  backend.documents.set('itamDevices/c', { departmentId: 'gone', department: 'Phòng Vật tư' })
  await backend.runJob('closed departments')
  expect(backend.documents.get('itamDevices/c')).toEqual({ departmentId: '', department: 'Phòng Vật tư' })
  expect(placeOf('itamDevices/b')).toBe('new')
})

test('who comes back after his department was merged gets one of today with his first day', async () => {
  const { documents } = await withBackend({
    'categoryDepartments/now': { name: 'Phòng Kế toán' },
    'categoryPersonnel/x': { hoTen: 'Hùng', department: 'merged', status: 'resigned', disabled: true },
  })
  const back = (more: Data) => updateDoc(doc(db, 'categoryPersonnel/x'), { status: 'active', disabled: false, ...more })
  await expect(back({})).rejects.toThrow('Phòng ban cũ')
  await back({ department: 'now' })
  expect(documents.get('categoryPersonnel/x')).toMatchObject({ department: 'now', status: 'active' })
})

test('older records that name their department or position belong there like all others', async () => {
  const old = (place: Data) => ({ hoTen: 'Điểu Krứt', ...place })
  const backend = await withBackend({
    'categoryDepartments/kt': { tenPhongBan: 'Phòng Kỹ thuật' },
    'categoryDepartments/a1-ca-1': { name: 'Ca 1', factory: 'A1' },
    'categoryDepartments/a2-ca-1': { name: 'Ca 1', factory: 'A2' },
    'categoryPositions/dt': { name: 'Đội trưởng', level: 3 },
    'appPermissions/hosomuasam_department_access': { appId: 'hosomuasam', departments: ['kt'] },
    'categoryPersonnel/named': old({ department: 'PHÒNG KỸ THUẬT ', position: 'Đội trưởng', role: 'Manager' }),
    'categoryPersonnel/factory': old({ department: 'Ca 1', factory: 'A2' }),
    'categoryPersonnel/nobody’s': old({ department: 'Ca 1' }),
    'categoryPersonnel/assigned': old({ assignments: [{ isPrimary: true, departmentId: 'kt' }] }),
    'categoryPersonnel/said': old({ assignments: [{ departmentName: 'Phòng Kỹ thuật', positionName: 'Đội trưởng' }] }),
    'categoryPersonnel/none': old({ department: '', assignments: [{ isPrimary: true, departmentId: 'kt' }] }),
  })
  await backend.runJob('places of people')
  const people = backend.documents.list('categoryPersonnel').filter(({ data }) => data.hoTen)
  expect(Object.fromEntries(people.map(({ id, data }) => [id, [data.department, data.position]]))).toEqual({
    named: ['kt', 'dt'],
    factory: ['a2-ca-1', undefined],
    'nobody’s': ['Ca 1', undefined],
    assigned: ['kt', undefined],
    said: ['kt', 'dt'],
    none: ['', undefined],
  })
  const opening = people.filter(({ id }) => rightsIn(backend.store, id).has('open.hosomuasam'))
  expect(opening.map(({ id }) => id).sort()).toEqual(['assigned', 'named', 'said'])
  expect(backend.documents.get('categoryPersonnel/named')).toMatchObject({ role: 'vpp' })
})
