import { expect, test } from 'vitest'
import { type Person, withBackend } from '#backend/testing'
import { DRIVERS } from '#records/drivers'
import { db, doc, updateDoc } from '#utils/db'
import { callFunction } from '#utils/server/functions'

const person = { role: 'user', status: 'active', department: 'd1' }
const company = {
  'categoryPersonnel/boss': { ...person, role: 'admin' },
  'categoryPersonnel/flagged': { ...person, isAdmin: true },
  'categoryPersonnel/near': { ...person, team: 't1' },
  'categoryPersonnel/other': { ...person, team: 't2' },
  'categoryPersonnel/director': { ...person, team: 't1', position: 'top' },
  'categoryPersonnel/trusted': { ...person, team: 't1', appRolesCache: { itam: { roles: ['admin'] } } },
  'categoryPositions/top': { level: 1 },
  'categoryPersonnel/far': { ...person, department: 'd2' },
  'categoryTeams/t1': { managerId: 'leader' },
  'positionRoles/chief_itam': { positionId: 'chief', appId: 'itam', roles: ['admin'] },
}
const people: string[] = ['boss', 'flagged', 'near', 'other', 'director', 'far']
const head = { uid: 'head', role: 'vpp', department: 'd1' } as const
const leader = { uid: 'leader', role: 'user', department: 'd1' } as const

const worked = async (tries: Record<string, () => Promise<unknown>>) => {
  const done: string[] = []
  for (const [name, attempt] of Object.entries(tries))
    await attempt().then(
      () => done.push(name),
      () => {},
    )
  return done
}

test.each<[string, Person | undefined, string[]]>([
  ['an administrator', undefined, people],
  ['the head of a department', head, ['near', 'other']],
  ['the leader of a team', leader, ['near']],
  ['somebody else', { uid: 'x', role: 'user', department: 'd1' } as const, []],
  ['an auditor', { uid: 'x', role: 'auditor', department: 'd1' } as const, []],
])('%s keeps records and passwords of his own people, and of nobody above him', async (_, as, kept) => {
  const { identity } = await withBackend(company, { as })
  for (const uid of people) await identity.createUser({ uid, email: `${uid}@dorvan.example`, password: 'old password' })
  const reset = (personnelId: string) => () =>
    callFunction('resetPersonnelPassword', { personnelId, newPassword: 'a&b <c> "1"' })
  const rename = (uid: string) => () => updateDoc(doc(db, 'categoryPersonnel', uid), { hoTen: 'New', disabled: true })
  expect(await worked(Object.fromEntries(people.map((uid) => [uid, reset(uid)])))).toEqual(kept)
  expect(await worked(Object.fromEntries(people.map((uid) => [uid, rename(uid)])))).toEqual(kept)
  expect(!!(await identity.checkPassword('near@dorvan.example', 'a&b <c> "1"'))).toBe(kept.includes('near'))
})

test('nobody but an administrator gives more rights than his own', async () => {
  const change = (fields: object) => () => updateDoc(doc(db, 'categoryPersonnel/near'), fields)
  const tries = {
    phone: change({ phone: '1' }),
    manager: change({ role: 'vpp' }),
    admin: change({ role: 'admin' }),
    auditor: change({ role: 'auditor' }),
    flag: change({ isAdmin: true }),
    department: change({ department: 'd2' }),
    position: change({ position: 'chief', positionId: 'chief' }),
    place: change({ assignments: [{ isPrimary: false, departmentId: 'd2', positionId: '' }] }),
    higher: change({ position: 'top' }),
    rights: change({ appRolesCache: { itam: { roles: ['admin'] } } }),
    password: () => callFunction('resetPersonnelPassword', { personnelId: 'trusted', newPassword: 'a new one' }),
  }
  const { identity } = await withBackend(company, { as: head })
  await identity.createUser({ uid: 'trusted', email: 'trusted@dorvan.example', password: 'old password' })
  expect(await worked(tries)).toEqual(['phone', 'manager'])
  await withBackend(company, { as: leader })
  expect(await worked(tries)).toEqual(['phone'])
  const elsewhere = callFunction('resetPersonnelPassword', { personnelId: 'far', newPassword: 'a new one' })
  await expect(elsewhere).rejects.toThrow('nhờ quản trị viên')
})

test('who signs for the latex as a driver gets a new password from administrators alone', async () => {
  const driver = { [`${DRIVERS}/near@dorvan.example`]: { authCreated: true, uid: 'near' } }
  const reset = () => callFunction('resetPersonnelPassword', { personnelId: 'near', newPassword: 'a new one' })
  const start = async (as?: Person) => {
    const { identity } = await withBackend({ ...company, ...driver }, { as })
    await identity.createUser({ uid: 'near', email: 'near@dorvan.example', password: 'old password' })
  }
  await start(leader)
  await expect(reset()).rejects.toThrow('tài xế')
  await start()
  await reset()
})

test('nobody who keeps people takes the account of a partner or a station by entering a person under its id', async () => {
  const { identity } = await withBackend(company, { as: head })
  const claims = { userType: 'partner', partnerId: 'p1' }
  await identity.createUser({ uid: 'near', email: 'firm@partner.example', password: 'old password', claims })
  const reset = callFunction('resetPersonnelPassword', { personnelId: 'near', newPassword: 'a new one' })
  await expect(reset).rejects.toThrow('của đối tác hoặc trạm cân')
})

const lan = { username: 'Lan', hoTen: 'Lan', password: 'pass & word', role: 'user', department: 'd1', team: 't1' }

test('an identity card is found by administrators alone, and only with people who have accounts', async () => {
  const card = { cccd: '000088000103' }
  const cards = { 'categoryPersonnel/near/private/info': card, 'sanluong_nhansu/CN1/private/info': card }
  await withBackend({ ...company, ...cards })
  expect(await callFunction('holdersOfCard', card)).toEqual(['near'])
  await withBackend({ ...company, ...cards }, { as: head })
  await expect(callFunction('holdersOfCard', card)).rejects.toThrow('quản trị viên')
})

test('an account is made once, however often the same request comes', async () => {
  const { documents, identity } = await withBackend(company, { as: head })
  const create = (fields: object = {}) => callFunction<{ id: string }>('createPersonnel', { ...lan, ...fields })
  const answers = await Promise.all([create(), create()])
  const { id } = await create()
  expect(answers).toEqual([{ id }, { id }])
  expect(documents.get(`categoryPersonnel/${id}`)).toMatchObject({ username: 'lan', hoTen: 'Lan', createdBy: 'head' })
  expect(await identity.checkPassword('lan@dorvan.example', lan.password)).toMatchObject({ uid: id })
  await expect(create({ hoTen: 'Another' })).rejects.toThrow('đã tồn tại')
  await expect(create({ password: 'another password' })).rejects.toThrow('đã tồn tại')
})

test.each([
  ['an administrator', undefined, ['user', 'manager', 'admin', 'elsewhere', 'team']],
  ['the head of a department', head, ['user', 'manager', 'team']],
  ['the leader of a team', leader, ['user']],
  ['somebody else', { uid: 'x', role: 'user', department: 'd1' } as const, []],
])('%s makes accounts for his own people', async (_, as, made) => {
  await withBackend(company, { as })
  const create =
    (username: string, fields: object = {}) =>
    () =>
      callFunction('createPersonnel', { ...lan, username, ...fields })
  const tries = {
    user: create('a1'),
    manager: create('a2', { role: 'vpp' }),
    admin: create('a3', { role: 'admin' }),
    elsewhere: create('a4', { department: 'd2' }),
    team: create('a5', { team: 't2' }),
    short: create('a6', { password: 'short' }),
  }
  expect(await worked(tries)).toEqual(made)
})

test('the log is for administrators, newest first', async () => {
  const entry = (timestamp: number, type: string) => ({ timestamp, type, userId: 'lan', severity: 'INFO' })
  const log = {
    'auditLogs/1': entry(1, 'security.login'),
    'auditLogs/2': entry(2, 'data.export'),
    'auditLogs/3': entry(3, 'security'),
    'auditLogs/4': entry(9e14, 'security'), // it would hide the others for ever
  }
  await withBackend(log)
  expect(await callFunction('getAuditLogs', { type: 'security', startTime: 1, userId: 'lan' })).toMatchObject({
    total: 2,
    logs: [{ id: '3' }, { id: '1' }],
  })
  await withBackend(log, { as: head })
  await expect(callFunction('getAuditLogs')).rejects.toThrow()
})
