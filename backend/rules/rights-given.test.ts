// The ways in which small accounts once came to rights that nobody meant to give them, and an honest day of those who keep
// the company's people. Everybody works past the pages, with requests of his own making.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { openDatabase } from '#backend/database'
import { toQuery } from '#backend/documents/admin'
import { setWrite, updateWrite } from '#backend/documents/plain'
import { openIdentity } from '#backend/identity/index'
import { sample as access } from '#backend/nhansu/seed/access'
import { sample as factoryRights } from '#backend/sanxuat/seed/factory-rights'
import { sample as gardenRights } from '#backend/sanluong/seed/garden-rights'
import { followStandings, takeOverLeaders } from '#backend/nhansu/jobs/leaders'
import { sample as hr } from '#backend/nhansu/seed/hr'
import { accounts } from '#backend/seed/index'
import { sample as organisation } from '#backend/seed/organisation'
import { sample as people } from '#backend/seed/people'
import { sample as roles } from '#backend/nhansu/seed/roles'
import type { Backend, Data } from '#backend/services'
import { withBackend } from '#backend/testing'
import { CHECKINS } from '#records/checkins'
import { TEAMS } from '#records/departments'
import { DRIVERS } from '#records/drivers'
import { FACES } from '#records/faces'
import { FACTORY_RIGHTS, FACTORY_RIGHTS_ID } from '#records/factory-rights'
import { FUEL_CATALOGS } from '#records/fuel'
import { COL } from '#records/garden'
import { GUARD_POINTS } from '#records/guards'
import { LAB_ASSIGNMENTS } from '#records/laboratory'
import { USER_NOTIFICATIONS } from '#records/notices'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { COL_HR } from '#records/personnel-files'
import { APPROVAL_SETTINGS, REPORT_NUMBERS } from '#records/quality-reports'
import { FACTORY_SETTINGS } from '#records/shift-schedules'
import type { Unit } from '#records/units'
import { addDays, today } from '#utils/dates'
import { backendApp } from '#utils/server/backend'
import { settings } from '#utils/settings'
import { readerOf } from './kept-rights'
import { rightsOf } from './rights-of'
import { departmentOf } from './workplace'

let backend: Backend
const PASSWORD = 'a known password'
const DIRECTOR = 'nv0011'
const address = (name: string) => `${name}@${settings.mailDomain}`

/** The people of the sample company, and some things that are worth reading. */
function company() {
  const records: Record<string, Data> = {}
  const all = [people(), organisation(), hr(), roles(), access(), gardenRights(), factoryRights()]
  for (const [uid, { claims: _, ...person }] of Object.entries(accounts))
    records[`${PERSONNEL}/${uid}`] = { ...person, username: uid, email: address(uid), status: 'active' }
  for (const part of all)
    for (const [path, data] of Object.entries(part)) records[path] = { ...records[path], ...(data as Data) }
  const face = { status: 'active', faceDescriptor: [1] }
  records[`${COL.doi}/VA`] = { idphongban: 'VA', ten_doi: 'Đội sản xuất Veloa' }
  records[`${COL.doi}/SV`] = { idphongban: 'SV', ten_doi: 'Đội sản xuất Sarvel' }
  records[`${FACES}/nv_1`] = { ...face, doiId: 'VA' }
  records[`${FACES}/nv_2`] = { ...face, doiId: 'SV' }
  records[`${CHECKINS}/1`] = { employeeId: 'nv_1', adminVerifiedStatus: 'PENDING' }
  records[`${DRIVERS}/${address('taixe')}`] = { hoTen: 'Võ Hữu Đường' }
  records[APPROVAL_SETTINGS] = { tpknUids: [], tkklUids: [] }
  return records
}

const post = async (path: string, body: unknown, uid?: string) => {
  const headers: Record<string, string> = { 'content-type': 'application/json' }
  if (uid) headers.authorization = `Bearer ${backend.identity.tokenFor(uid)}`
  const answer = await fetch(`${backend.url}/${path}`, { method: 'POST', headers, body: JSON.stringify(body) })
  return { ok: answer.ok, said: (await answer.json()) as Data }
}
const database = () => `v1/projects/${backendApp.options.projectId}/databases/(default)/documents`
const functions = () => `${backendApp.options.projectId}/${settings.callableRegion}`

/** What somebody does with his own account; each answers whether it went through. */
const as = (uid: string) => ({
  set: async (path: string, data: Data) =>
    (await post(`${database()}:commit`, { writes: [setWrite(path, data)] }, uid)).ok,
  change: (path: string, data: Data) => as(uid).changes({ [path]: data }),
  /** In one commit, by path. */
  changes: async (all: Record<string, Data>) =>
    (
      await post(
        `${database()}:commit`,
        { writes: Object.entries(all).map(([path, data]) => updateWrite(path, data)) },
        uid,
      )
    ).ok,
  reads: async (collectionId: string, department?: string) =>
    (
      await post(
        `${database()}:runQuery`,
        {
          structuredQuery: toQuery(collectionId, { where: department ? [['departmentId', '==', department]] : [] })
            .structuredQuery,
        },
        uid,
      )
    ).ok,
  calls: async (name: string, data: Data) => (await post(`${functions()}/${name}`, { data }, uid)).ok,
  /** A new colleague's account, by the older personnel list. */
  async hires(username: string, more: Data = {}) {
    const data = { username, hoTen: username, password: PASSWORD, department: 'hanh-chinh', ...more }
    const { ok, said } = await post(`${functions()}/createPersonnel`, { data }, uid)
    return ok ? (said.result as { id: string }).id : ''
  },
})

beforeAll(() => void vi.spyOn(console, 'warn').mockReturnValue())
beforeEach(async () => {
  backend = await withBackend(company())
  for (const uid of [...Object.keys(accounts), DIRECTOR, 'nv0017', 'nv0018'])
    await backend.identity.createUser({ uid, email: address(uid), password: PASSWORD, claims: accounts[uid]?.claims })
})

const admin = as('admin')
const clerk = as('vanphong')
const records = (uid: string) => `${PERSONNEL}/${uid}`
/** What of the company's people somebody reads. */
async function readsOf(uid: string) {
  const asked = await Promise.all(
    [FACES, CHECKINS, GUARD_POINTS].map(async (name) => (await as(uid).reads(name)) && name),
  )
  return asked.filter((name) => name)
}
/** Signed in, somebody takes a password of his own choice. */
const chooses = (uid: string, password = `his own choice ${Math.random()}`) =>
  post('identitytoolkit.googleapis.com/v1/accounts:update', { idToken: backend.identity.tokenFor(uid), password })
/** Which of them went through. */
async function done(tries: Record<string, () => Promise<unknown>>) {
  const found = []
  for (const [name, attempt] of Object.entries(tries)) if (await attempt()) found.push(name)
  return found
}

test('no word, place or name makes an administrator, a director or an approver', async () => {
  await admin.change(`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`, { superAdmins: ['quanly.nhamay'] })
  await admin.change(`${TEAMS}/to-thi-nghiem`, { managerId: 'kiemnghiem' })
  const puppet = await clerk.hires('bu-nhin')
  const own = 'categoryPositions/chuyen-vien'
  const named = await clerk.hires('theo-ten')
  expect(await clerk.change(records(named), { position: 'Trợ tá', assignments: [] })).toBe(true)
  const of = (uid: string, data: Data) => () => clerk.change(records(uid), data)
  const assigned = (positionName: string) => [
    { isPrimary: true, departmentId: 'hanh-chinh', departmentName: '', positionId: 'nhan-vien', positionName },
  ]
  const resets = (personnelId: string) => () =>
    clerk.calls('resetPersonnelPassword', { personnelId, newPassword: PASSWORD })
  const tries: Record<string, () => Promise<unknown>> = {
    ...Object.fromEntries(
      ['admin', 'superadmin', 'Admin', 'auditor', 'manager'].map((role) => [role, of(puppet, { role })]),
    ),
    flag: of(puppet, { isAdmin: true }),
    director: of(puppet, { position: 'tong-giam-doc' }),
    'director by the position’s name': of(puppet, { position: 'TỔNG GIÁM ĐỐC' }),
    'director by name': of(puppet, { assignments: assigned('Giám đốc') }),
    'her own level': () => clerk.change(own, { level: 1 }),
    'her own name': () => clerk.change(own, { name: 'Chuyên viên Giám đốc' }),
    'the director’s position called like that of an older record': () =>
      clerk.change('categoryPositions/tong-giam-doc', { name: 'Trợ tá' }),
    'the director lowered': () => clerk.change('categoryPositions/tong-giam-doc', { level: 9 }),
    'the director moved': of(DIRECTOR, { position: 'nhan-vien', assignments: assigned('Nhân viên') }),
    'the director dismissed': of(DIRECTOR, { status: 'resigned' }),
    'the director’s password': resets(DIRECTOR),
    'an administrator of the factories by his name': () => clerk.hires('quanly.nhamay'),
    'a driver by his address': () => clerk.hires('taixe'),
    'the same by a sign-up': () => clerk.calls('expectAccount', { email: address('Taixe') }),
    'a name whose letters reach her': () => clerk.hires('vanphong+lan'),
    'one by a sign-up': async () => {
      const signUp = { email: address('vanphong+minh'), password: PASSWORD }
      await clerk.calls('expectAccount', signUp)
      return (await post('identitytoolkit.googleapis.com/v1/accounts:signUp', signUp)).ok
    },
    'a unit’s name for her department': () =>
      clerk.change('categoryDepartments/hanh-chinh', { name: 'Đội sản xuất Veloa' }),
  }
  expect(await done(tries)).toEqual([])
  // A head of a small team writes into the records of its people.
  expect(
    await done({
      'a word': () => as('kiemnghiem').change(records('nv0018'), { assignments: assigned('Giám đốc') }),
      'a position': () => as('kiemnghiem').change(records('nv0018'), { position: 'truong-phong' }),
    }),
  ).toEqual([])
  expect([await readsOf(puppet), await readsOf('vanphong'), await readsOf('nv0018')]).toEqual([[], [], []])
})

test('nobody takes a tapper’s number, and with it the faces of his unit, by merging him with himself', async () => {
  const editor = as('sanxuat')
  backend.documents.update(records('sanxuat'), {
    employeeCode: 'NS00009',
    appRolesCache: { sanluong: { roles: ['editor'] } },
  })
  backend.documents.set(`${COL.workers}/CN00001`, { idnhanvien: 'CN00001', ten_nhanvien: 'Lành', idphongban: 'VA' })
  backend.documents.set(`${COL.workers}/NS00009`, { idnhanvien: 'NS00009', ten_nhanvien: 'Ca' })
  const merge = () => editor.calls('mergeWorkers', { keep: 'CN00001', drop: 'NS00009' })
  expect(await merge()).toBe(false)
  backend.documents.update(records('sanxuat'), { employeeCode: 'NV0004' })
  expect(await merge()).toBe(true) // no account goes by this number
  expect(backend.documents.get(records('sanxuat'))!.employeeCode).toBe('NV0004')
})

test('who may reset a password does not come to rights by it, wherever they stand', async () => {
  const approver = await clerk.hires('phe-duyet')
  const reset = () => clerk.calls('resetPersonnelPassword', { personnelId: approver, newPassword: PASSWORD })
  expect(await reset()).toBe(true)
  const places: [path: string, held: Data, free: Data][] = [
    [APPROVAL_SETTINGS, { tpknUids: [approver] }, { tpknUids: [] }],
    [`${FUEL_CATALOGS}/vi`, { quanLy: [approver] }, { quanLy: [] }],
    [`${COL.rights}/hr_access`, { grants: { [approver]: { scope: '*', pii: true } } }, { grants: {} }],
    [`${LAB_ASSIGNMENTS}/1`, { userId: address('phe-duyet'), permissions: { canApprove: true } }, { deleted: true }],
    [
      `${LAB_ASSIGNMENTS}/1`,
      { userId: approver, permissions: { canApprove: true }, validTo: addDays(today(), -1) },
      { userId: approver, permissions: { canApprove: true }, validTo: addDays(today(), -8) },
    ],
  ]
  for (const [path, held, free] of places) {
    backend.documents.set(path, held)
    expect(await reset(), path).toBe(false)
    backend.documents.set(path, free)
  }
  expect(await reset()).toBe(true)
  await chooses(approver)
  for (const id of [approver, 'vanphong'])
    expect(await admin.calls('cfpDatVaiTro', { id, vai_tro: 'QUAN_TRI' })).toBe(true)
  expect(await reset()).toBe(false)
  expect(await clerk.calls('cfpBoVaiTro', { id: approver })).toBe(true)
  expect(await reset()).toBe(false)
})

test('an account whose password somebody else knows has no more rights over others than he', async () => {
  // By the server's function, and by a sign-up of one's own with a record behind it.
  const made = await clerk.hires('truong-moi')
  const signUp = { email: address('truong-hai'), password: PASSWORD }
  expect((await post('identitytoolkit.googleapis.com/v1/accounts:signUp', signUp)).ok).toBe(false)
  expect(await clerk.calls('expectAccount', signUp)).toBe(true)
  // After a refusal nobody else is quicker: the page announces the next go, too.
  for (const password of ['matkhau1', PASSWORD])
    expect((await post('identitytoolkit.googleapis.com/v1/accounts:signUp', { ...signUp, password })).ok).toBe(false)
  expect(await clerk.calls('expectAccount', signUp)).toBe(true)
  const second = (await post('identitytoolkit.googleapis.com/v1/accounts:signUp', signUp)).said.localId as string
  const record = { hoTen: 'Hai', username: 'truong-hai', email: signUp.email, role: 'user', status: 'active' }
  expect(await clerk.set(records(second), { ...record, department: 'hanh-chinh' })).toBe(true)
  // What lists of names give counts as little, whoever reads them.
  const grants = Object.fromEntries([made, second].map((uid) => [uid, { scope: '*', pii: true }]))
  await admin.set(`${COL.rights}/hr_access`, { grants })
  await admin.set(APPROVAL_SETTINGS, { tpknUids: [made, second] })
  await admin.change(`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`, { superAdmins: [made, second] })
  const byLists = (uid: string) =>
    done({
      files: () => as(uid).reads(COL_HR.nhansu),
      approves: () => as(uid).set(`${REPORT_NUMBERS}/${uid}`, { last: 1 }),
      factory: () => as(uid).set(`${FACTORY_SETTINGS}/${uid}`, {}),
    })
  for (const uid of [made, second]) {
    expect(await admin.change(records(uid), { position: 'truong-phong', positionId: 'truong-phong' })).toBe(true)
    expect(await as(uid).reads(CHECKINS, 'hanh-chinh')).toBe(false)
    expect(await byLists(uid)).toEqual([])
    expect(await admin.change(records(uid), { role: 'admin' })).toBe(true)
    expect(await as(uid).change('categoryPositions/nhan-vien', { level: 1 })).toBe(false)
    expect(await admin.change(records(uid), { role: 'user' })).toBe(true)
    await chooses(uid)
    expect(await readsOf(uid)).toEqual([])
    expect(await as(uid).reads(CHECKINS, 'hanh-chinh')).toBe(true) // of his own people
    expect(await byLists(uid)).toEqual(['files', 'approves', 'factory'])
  }
})

const head = { position: 'truong-phong', positionId: 'truong-phong' }
const place = { position: 'nhan-vien', positionId: 'nhan-vien' }

test('the only personnel officer appoints the leaders whose accounts she made; their passwords are no longer hers to set', async () => {
  const lead = async (uid: string) => {
    expect(await as(uid).reads(CHECKINS, 'hanh-chinh')).toBe(false)
    await chooses(uid)
    expect(await as(uid).reads(CHECKINS, 'hanh-chinh')).toBe(true)
  }
  const [lan, old] = [await clerk.hires('lan'), await clerk.hires('minh')]
  expect(await clerk.change(records(lan), head)).toBe(true)
  await lead(lan)
  await chooses(old)
  const team = { name: 'Tổ mới', department: 'hanh-chinh' }
  const tries = {
    'head of a department': () => clerk.change(records(old), head),
    'head of a team': () => clerk.set(`${TEAMS}/moi`, { ...team, managerId: lan }),
  }
  expect(await done(tries)).toEqual(Object.keys(tries))
  await lead(old)
  const resets = (personnelId: string) => () =>
    clerk.calls('resetPersonnelPassword', { personnelId, newPassword: PASSWORD })
  const puppet = as(await clerk.hires('bu-nhin'))
  const refused = {
    'a head’s password': resets('nv0017'),
    'of her own making': resets(lan),
    'an administrator': () => clerk.change(records(old), { role: 'admin' }),
    'by another account': () => puppet.change(records(old), { department: 'ke-hoach' }),
    'an account by another one': () => puppet.calls('expectAccount', { email: address('ba') }),
  }
  expect(await done(refused)).toEqual([])
  // Nor while he is dismissed, or an ordinary colleague for a minute.
  expect(await clerk.change(records(lan), { status: 'resigned', disabled: true })).toBe(true)
  expect(await resets(lan)()).toBe(false)
  expect(await clerk.change(records('nv0017'), { ...place, department: 'hanh-chinh' })).toBe(true)
  expect(await resets('nv0017')()).toBe(false)
  expect(await admin.calls('resetPersonnelPassword', { personnelId: 'nv0017', newPassword: PASSWORD })).toBe(true)
  // A new colleague got a wrong position by mistake, and an administrator changed something else meanwhile.
  const mai = await clerk.hires('mai')
  expect(await clerk.change(records(mai), head)).toBe(true)
  expect(await admin.change(`${TEAMS}/moi`, { name: 'Tổ mới 2' })).toBe(true)
  expect(await clerk.change(records(mai), place)).toBe(true)
  expect(await resets(mai)()).toBe(true)
})

const resetBy = (by: typeof clerk, personnelId: string) => () =>
  by.calls('resetPersonnelPassword', { personnelId, newPassword: PASSWORD })

test('a leader’s password is the administrators’ to set, also after a colleague has made him an ordinary one', async () => {
  const newcomer = async (user: string) => {
    const uid = await clerk.hires(user, place)
    await chooses(uid)
    return uid
  }
  const [named, levelled, favoured] = [await newcomer('lan'), await newcomer('minh'), await newcomer('hoa')]
  const level = (one: number) => () => admin.change('categoryPositions/nhan-vien', { level: one })
  const other = { position: 'chuyen-vien', positionId: 'chuyen-vien', assignments: [] }
  const leaders: Record<string, [promote: () => Promise<boolean>, lower: Record<string, Data>]> = {
    quandoc: [
      () => Promise.resolve(true),
      {
        'categoryPositions/quan-doc': { name: 'Nhân viên xưởng', level: 9 },
        [records('quandoc')]: { ...place, department: 'hanh-chinh', assignments: [] },
      },
    ],
    [named]: [() => admin.change(records(named), head), { [records(named)]: place }],
    [levelled]: [level(3), { 'categoryPositions/nhan-vien': { level: 8 }, [records(levelled)]: other }],
    [favoured]: [
      () => admin.set('positionRoles/1', { positionId: 'nhan-vien', appId: 'diemdanh', roles: ['admin'] }),
      { [records(favoured)]: other },
    ],
  }
  for (const [uid, [promote, lower]] of Object.entries(leaders)) {
    expect(await promote(), uid).toBe(true)
    await chooses(uid)
    // At once: no job has to come between.
    const tries = { before: resetBy(clerk, uid), lower: () => clerk.changes(lower), after: resetBy(clerk, uid) }
    expect(await done(tries), uid).toEqual(['lower'])
  }
  const later = Date.now() + 8 * 86_400_000
  vi.spyOn(Date, 'now').mockReturnValue(later)
  expect(await done({ 'a week later': resetBy(clerk, favoured) })).toEqual(['a week later'])
  vi.mocked(Date.now).mockRestore()
})

test('a colleague of her own making takes no head’s account, nor does one without a name become a director', async () => {
  const puppet = await clerk.hires('bu-nhin', { position: 'nhan-vien' })
  for (const step of [{ role: 'vpp' }, { department: 'chat-luong' }, head])
    expect(await clerk.change(records(puppet), step)).toBe(true)
  await chooses(puppet)
  expect(await done({ equal: resetBy(as(puppet), 'nv0017') })).toEqual([])
  const nameless = {
    ...place,
    role: 'user',
    status: 'active',
    department: 'hanh-chinh',
    positionId: 'moi',
    position: 'moi',
  }
  backend.documents.set(records('khong-ten'), nameless)
  backend.documents.set('categoryPositions/moi', { name: 'Nhân viên mới', level: 7 })
  const rises = () => clerk.change('categoryPositions/moi', { level: 1 })
  expect(await rises()).toBe(false)
  // Nor does a new one whose position rises while his account is being made: his user name stays free.
  backend.documents.delete(records('khong-ten'))
  const { createUser } = backend.identity
  vi.spyOn(backend.identity, 'createUser').mockImplementationOnce(async (user) => {
    const made = await createUser(user)
    expect(await rises()).toBe(true)
    return made
  })
  expect(await clerk.hires('tro-ta', { position: 'moi' })).toBe('')
  expect(backend.identity.getUserByEmail(address('tro-ta'))).toBeNull()
})

test('an update asks nobody for another password, and whoever rises after it for one', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'identity-'))
  const file = join(folder, 'identity.db')
  // What they are, by what the build before noted of their passwords.
  const people: [noted: number, person: Data, awaits: boolean][] = [
    [0, head, true], // as the clerk gave it
    [1, place, false],
    [1, head, false], // of a build still older
    [2, { role: 'admin' }, true], // was asked for another one
    [3, head, false],
    [4, place, false], // a deputy for a minute
    [4, { role: 'admin' }, false],
  ]
  const uids = people.map((_, at) => `u${at}`)
  const before = openIdentity({ file, cheapHash: true })
  for (const uid of uids) await before.createUser({ uid, email: address(uid), password: PASSWORD })
  await before.close!()
  const rows = people.map(([noted], at) => `('u${at}', 'vanphong', ${noted})`)
  openDatabase(file, `insert or replace into makers values ${rows.join()}`).close()
  for (const [at, [, person]] of people.entries())
    backend.documents.set(records(`u${at}`), { role: 'user', status: 'active', department: 'hanh-chinh', ...person })
  backend.documents.set('everLed/u1', { rights: ['rank.3'] })

  const identity = openIdentity({ file, cheapHash: true })
  const now = { ...backend, identity }
  const awaiting = () => uids.map((uid) => identity.getUser(uid)!.passwordBy !== undefined)
  takeOverLeaders(now)
  expect(followStandings(now, uids, true)).toEqual([])
  expect(awaiting()).toEqual(people.map(([, , awaits]) => awaits))
  expect(uids.filter(identity.isGuarded)).toEqual(['u1'])
  for (const uid of uids) backend.documents.update(records(uid), { role: 'admin' })
  expect(followStandings(now, uids, true)).toEqual(['u1', 'u2', 'u4', 'u5'])
  await identity.close!()
  rmSync(folder, { recursive: true })
})

test('a clerk’s slip is put right by any clerk, and hides no leader whom an administrator makes after it', async () => {
  const lan = await clerk.hires('lan', place)
  await chooses(lan)
  const { role, department, appRolesCache = {} } = backend.documents.get<Personnel>(records('vanphong'))!
  backend.documents.update(records('nv0018'), { role, department, appRolesCache })
  const level = (by: typeof clerk, one: number) => () => by.change('categoryPositions/nhan-vien', { level: one })
  const slip = {
    mistyped: level(clerk, 3),
    meanwhile: resetBy(clerk, lan),
    'other work goes on': () => clerk.hires('minh'),
    right: level(as('nv0018'), 8),
    reset: resetBy(clerk, lan),
  }
  expect(await done(slip)).toEqual(['mistyped', 'other work goes on', 'right', 'reset'])
  await chooses(lan)
  const further = { userId: lan, departmentId: 'hanh-chinh', positionId: 'truong-phong' }
  const tries = {
    'the same before': () => clerk.set('employeePositions/1', further),
    'made a leader': () => admin.change(records(lan), head),
    'taken back': () => clerk.change('employeePositions/1', { positionId: 'nhan-vien' }),
    lowered: () => clerk.change(records(lan), place),
    reset: resetBy(clerk, lan),
  }
  expect(await done(tries)).toEqual(['the same before', 'made a leader', 'taken back', 'lowered'])
})

test('whoever was in a wrong position before he had a password of his own gets a new one from her', async () => {
  const mai = await clerk.hires('mai')
  const tries = {
    mistaken: () => clerk.change(records(mai), head),
    right: () => clerk.change(records(mai), place),
    reset: resetBy(clerk, mai),
  }
  expect(await done(tries)).toEqual(Object.keys(tries))
})

test('who begins to lead chooses a password and a recovery address that nobody else knows', async () => {
  const lan = await clerk.hires('lan')
  await chooses(lan)
  const recovery = `accountRecovery/${lan}`
  backend.documents.set(recovery, { email: 'somebody@mail.test', verifiedAt: new Date() })
  const helps = async () => (await post(`${functions()}/khoiPhucTaiKhoan`, { buoc: 'trang-thai' }, lan)).said.coEmail
  expect(await admin.change(records(lan), { phone: '0901' })).toBe(true)
  expect(await helps()).toBe(true)
  expect(await admin.change(records(lan), head)).toBe(true)
  expect(await helps()).toBe(false)
  expect(backend.identity.getUser(lan)!.passwordBy).toBe('vanphong')
  // His work goes on meanwhile.
  expect(await as(lan).reads(CHECKINS, 'hanh-chinh')).toBe(false)
  expect(await as(lan).reads(PERSONNEL)).toBe(true)
  // Was it a mistake, he keeps the one that he has.
  expect(await admin.change(records(lan), place)).toBe(true)
  expect(backend.identity.getUser(lan)!.passwordBy).toBeUndefined()
  expect(await helps()).toBe(true)
  expect(await admin.change(records(lan), head)).toBe(true)
  await chooses(lan)
  expect(backend.documents.get(recovery)).toBeNull()
  expect(await as(lan).reads(CHECKINS, 'hanh-chinh')).toBe(true)
  expect(backend.identity.getUser(lan)!.passwordBy).toBeUndefined()
  expect(backend.identity.makerOf(lan)).toBe('vanphong') // approvals of a drafter's own papers name him
  // Once: another department, a leave, or a wrong level of his position asks for nothing.
  for (const [path, data] of [
    [records(lan), { department: 'ke-toan' }],
    [records(lan), { status: 'inactive', disabled: true }],
    [records(lan), { status: 'active', disabled: false, department: 'hanh-chinh' }],
    ['categoryPositions/truong-phong', { level: 8 }],
    ['categoryPositions/truong-phong', { level: 3 }],
  ] as const)
    expect(await admin.change(path, data)).toBe(true)
  expect(await as(lan).reads(CHECKINS, 'hanh-chinh')).toBe(true)
  // At once, also for what comes with a position: nobody is shut out later, when a department is renamed.
  const tam = await clerk.hires('tam', place)
  await chooses(tam)
  await admin.set('positionRoles/1', { positionId: 'nhan-vien', appId: 'diemdanh', roles: ['admin'] })
  expect(await as(tam).reads(CHECKINS)).toBe(false)
  await chooses(tam)
  expect(await clerk.change('categoryDepartments/hanh-chinh', { name: 'Khối văn phòng' })).toBe(true)
  expect(await as(tam).reads(CHECKINS)).toBe(true)
  // The same where a list names several, also while no telephone can be reached.
  const named = [await clerk.hires('minh'), await clerk.hires('hoa')]
  for (const uid of named) await chooses(uid)
  vi.stubEnv('PUSH_ACCOUNT', '/nowhere')
  await admin.set(APPROVAL_SETTINGS, { tpknUids: named })
  await backend.settled()
  vi.unstubAllEnvs()
  expect(named.map((uid) => backend.identity.getUser(uid)!.passwordBy)).toEqual(['vanphong', 'vanphong'])
})

test('who led for a minute, in which somebody else may have chosen his password, is asked when he leads again', async () => {
  for (const [name, lowers] of Object.entries({ lan: clerk, minh: admin })) {
    const uid = await clerk.hires(name)
    expect(await clerk.change(records(uid), head)).toBe(true)
    await chooses(uid)
    backend.documents.set(`accountRecovery/${uid}`, { email: 'somebody@mail.test', verifiedAt: new Date() })
    expect(await lowers.change(records(uid), place)).toBe(true)
    await chooses(uid)
    expect(await admin.change(records(uid), { ...head, department: 'ke-toan' })).toBe(true)
    expect(await as(uid).reads(CHECKINS, 'ke-toan'), name).toBe(false)
    await chooses(uid)
    expect(backend.documents.get(`accountRecovery/${uid}`)).toBeNull()
    expect(await as(uid).reads(CHECKINS, 'ke-toan')).toBe(true)
    // Nor is a director's password the one that he had as a head.
    expect(await admin.change(records(uid), { position: 'tong-giam-doc', positionId: 'tong-giam-doc' })).toBe(true)
    expect(await as(uid).reads(CHECKINS)).toBe(false)
  }
})

test('whoever may have chosen a colleague’s password does not rise with him', async () => {
  const deputy = { position: 'pho-phong', positionId: 'pho-phong' }
  const factory = `${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`
  const puppet = await clerk.hires('bu-nhin')
  expect(await clerk.set(`${TEAMS}/moi`, { name: 'Tổ', department: 'hanh-chinh', managerId: puppet })).toBe(true)
  backend.documents.update(records('kiemnghiem'), { ...head, role: 'vpp', department: 'hanh-chinh' })
  await admin.change(factory, { superAdmins: ['sanxuat'] })
  const everybodys = { roles: ['nhan_su'], scopes: { departments: ['*'] } }
  /** By whoever makes his account: what she has made of him while she chooses his password, and what he becomes later. */
  const ways: Record<string, [made: (uid: string) => Promise<boolean>, later: Data]> = {
    [puppet]: [(uid) => clerk.change(records(uid), deputy), { role: 'admin' }],
    vanphong: [(uid) => clerk.change(records(uid), { role: 'vpp' }), { role: 'admin' }],
    kiemnghiem: [(uid) => as('kiemnghiem').change(records(uid), deputy), { appRolesCache: { nhansu: everybodys } }],
    sanxuat: [(uid) => as('sanxuat').change(factory, { superAdmins: ['sanxuat', uid] }), { role: 'admin' }],
  }
  for (const [maker, [made, later]] of Object.entries(ways)) {
    const signUp = { email: address(`cua-${maker}`), password: PASSWORD }
    expect(await as(maker).calls('expectAccount', signUp), maker).toBe(true)
    const uid = (await post('identitytoolkit.googleapis.com/v1/accounts:signUp', signUp)).said.localId as string
    const record = { hoTen: 'Bình', email: signUp.email, role: 'user', status: 'active', department: 'hanh-chinh' }
    expect(await clerk.set(records(uid), { ...record, ...place }), maker).toBe(true)
    expect(await made(uid), maker).toBe(true)
    await chooses(uid)
    // The puppet's colleague was a deputy for a minute.
    if (maker === puppet) expect(await clerk.change(records(uid), place)).toBe(true)
    expect(backend.identity.getUser(uid)!.passwordBy, maker).toBeUndefined()
    backend.documents.update(records(uid), later)
    expect(backend.identity.getUser(uid)!.passwordBy).toBe(maker)
  }
})

test('who rises is asked once each time, and for nothing when she who made his account keeps people no longer', async () => {
  const lan = await clerk.hires('lan')
  await chooses(lan)
  const of = (data: Data) => admin.change(records(lan), data)
  const hers = { userId: 'vanphong', appId: 'nhansu' }
  const plans = `${COL.rights}/quyen_quyhoach`
  const days: [day: string, work: () => Promise<boolean>, asks: boolean][] = [
    ['his department reads the plans', () => admin.set(plans, { phongban: ['hanh-chinh'] }), false],
    ['promoted', () => clerk.change(records(lan), head), true],
    [
      'the clerk loses her role',
      async () => (await post(`${functions()}/removeUserRoleHttp`, hers, 'admin')).ok,
      false,
    ],
    ['a department renamed', () => admin.change('categoryDepartments/hanh-chinh', { name: 'Khối 1' }), false],
    ['head of another one', () => of({ department: 'ke-toan' }), false],
    ['an administrator', () => of({ role: 'admin' }), true],
    ['lowered by mistake', () => of({ role: 'user' }), false],
    ['raised again', () => of({ role: 'admin' }), true],
  ]
  for (const [day, work, asks] of days) {
    expect(await work(), day).toBe(true)
    expect(backend.identity.getUser(lan)!.passwordBy, day).toBe(asks ? 'vanphong' : undefined)
    if (asks) await chooses(lan)
  }
  expect(backend.documents.list(USER_NOTIFICATIONS, { where: [['userId', '==', lan]] })).toHaveLength(3)
})

test('who is asked for another password has what he had until then, and the old one is no answer', async () => {
  const lan = await clerk.hires('lan')
  expect(await clerk.change(records(lan), head)).toBe(true)
  const old = 'known to the clerk'
  await chooses(lan, old)
  expect(await admin.change(records(lan), { role: 'admin' })).toBe(true)
  expect([await as(lan).reads(CHECKINS, 'hanh-chinh'), await as(lan).reads('outbox')]).toEqual([true, false])
  const isRefused = async (uid: string, password: string) =>
    expect((await chooses(uid, password)).said).toMatchObject({
      error: { message: 'PASSWORD_DOES_NOT_MEET_REQUIREMENTS' }, // the page has words for this one
    })
  await isRefused(lan, old)
  await chooses(lan)
  await isRefused(lan, old)
  expect(await as(lan).reads('outbox')).toBe(true)
  // Nor later, or the one that he once got from the clerk.
  for (const role of ['user', 'admin']) expect(await admin.change(records(lan), { role })).toBe(true)
  await chooses(lan)
  for (const known of [old, PASSWORD]) await isRefused(lan, known)
  // An administrator may hand it out; it is still no choice of his own.
  expect(await resetBy(admin, lan)()).toBe(true)
  await isRefused(lan, PASSWORD)
  // So the clerk does not stay in an account that became an administrator's before its owner has seen it.
  const minh = await clerk.hires('minh')
  expect(await admin.change(records(minh), { role: 'admin' })).toBe(true)
  await isRefused(minh, PASSWORD)
  await chooses(minh)
  await isRefused(minh, PASSWORD)
})

test('who keeps the people of one department does not take another’s', async () => {
  const nhansu = { roles: ['nhan_su'], scopes: { departments: ['chat-luong'] } }
  backend.documents.update(records('kiemnghiem'), { appRolesCache: { nhansu } })
  const one = as('kiemnghiem')
  expect(await one.change(records('nv0016'), { phone: '1' })).toBe(false)
  expect(await one.change(`${TEAMS}/to-ban-do`, { managerId: 'kiemnghiem' })).toBe(false)
  expect(await one.change(records('nv0018'), { phone: '1' })).toBe(true)
  // Nor makes one of his own people a tapper of a team elsewhere, whose faces would be on his telephone.
  const worker = (code: string, idphongban: string) =>
    backend.documents.set(`${COL.workers}/${code}`, { idnhanvien: code, idphongban })
  worker('CN77', 'VA')
  worker('CN78', '')
  expect(await one.change(records('nv0018'), { employeeCode: 'cn77' })).toBe(false)
  expect(await one.change(records('nv0018'), { employeeCode: 'CN78' })).toBe(true)
  // Nor its organisation, or what all departments share.
  const organised = {
    'another department': () => one.change('categoryDepartments/ke-hoach', { name: 'Kế hoạch' }),
    'a new department': () => one.set('categoryDepartments/moi', { name: 'Mới' }),
    'a position': () => one.change('categoryPositions/nhan-vien', { name: 'Nhân viên mới' }),
    'a team elsewhere': () => one.change(`${TEAMS}/to-ban-do`, { name: 'Tổ' }),
    'a team taken away': () => one.change(`${TEAMS}/to-ho-so`, { department: 'ke-hoach' }),
    'the own department': () => one.change('categoryDepartments/chat-luong', { name: 'Phòng Chất lượng' }),
    'a team of it': () => one.change(`${TEAMS}/to-ho-so`, { name: 'Tổ hồ sơ' }),
  }
  expect(await done(organised)).toEqual(['the own department', 'a team of it'])
})

test('an honest day: hired, moved, promoted, dismissed, back again; a forgotten password; a new administrator', async () => {
  const lan = await clerk.hires('lan')
  const of =
    (data: Data, uid = lan) =>
    () =>
      clerk.change(records(uid), data)
  const assignments = [
    {
      isPrimary: true,
      departmentId: 'ke-hoach',
      departmentName: 'Phòng Kế hoạch',
      positionId: 'truong-phong',
      positionName: 'Trưởng phòng',
    },
  ]
  backend.documents.set(`${LAB_ASSIGNMENTS}/1`, { userId: 'nv0018', permissions: { canApprove: true } })
  const tries = {
    'a new password': () => clerk.calls('resetPersonnelPassword', { personnelId: lan, newPassword: PASSWORD }),
    'another place': of({ department: 'ke-toan', position: 'nhan-vien', positionId: 'nhan-vien' }),
    'promoted by an administrator': () => admin.change(records(lan), { department: 'ke-hoach', ...head, assignments }),
    'a colleague promoted': of(head, 'nv0022'),
    'the old head steps back': of({ position: 'chuyen-vien', positionId: 'chuyen-vien' }, 'nv0021'),
    dismissed: of({ status: 'resigned', disabled: true }, 'nv0023'),
    'back again': of({ status: 'active', disabled: false }, 'nv0023'),
    'the wrong one dismissed, who approves in the laboratory': of({ status: 'resigned', disabled: true }, 'nv0018'),
    'and back': of({ status: 'active', disabled: false }, 'nv0018'),
    'the director’s telephone': of({ phone: '0901' }, DIRECTOR),
    'one’s own, in a record with rights of an older form': () => {
      backend.documents.update(records('sanxuat'), { appRolesCache: { vpp: null, iso: 'x' } })
      return as('sanxuat').change(records('sanxuat'), { phone: '0902' })
    },
    'another position': () =>
      clerk.set('employeePositions/1', { userId: 'nv0022', departmentId: 'ke-toan', positionId: 'pho-phong' }),
    'a new position': () => clerk.set('categoryPositions/to-pho', { name: 'Tổ phó', level: 5 }),
    'a position’s name': () => clerk.change('categoryPositions/truong-phong', { name: 'Trưởng phòng, ban' }),
    'a new team with its head': () =>
      clerk.set(`${TEAMS}/moi`, { name: 'Tổ mới', department: 'ke-hoach', managerId: 'nv0022' }),
    'a department’s name': () => clerk.change('categoryDepartments/ke-hoach', { name: 'Phòng Kế hoạch Vật tư' }),
    'a new administrator': () => admin.change(records(lan), { role: 'admin' }),
  }
  expect(await done(tries)).toEqual(Object.keys(tries))
  // The head of a department makes one of his people the leader of a group.
  backend.documents.update(records('nv0017'), { role: 'vpp' })
  backend.documents.set('categoryPositions/to-truong', { name: 'Tổ trưởng', level: 5 })
  expect(await as('nv0017').change(records('nv0018'), { position: 'to-truong', positionId: 'to-truong' })).toBe(true)
})

test('older lists of ISO roles count only without an entry of the rights administration', () => {
  const reader = { get: () => null, find: () => [] }
  const owner = (person: object) => rightsOf(reader, 'u', person as Personnel).has('role.iso-hoso.iso_owner')
  expect(owner({ appRolesCache: { 'iso-hoso': { roles: [] } }, roles: ['iso_owner'] })).toBe(false)
  expect(owner({ appRolesCache: { 'iso-hoso': { roles: ['iso_owner'] } } })).toBe(true)
  expect(owner({ roles: [], isoRoles: ['iso_owner'] })).toBe(false)
  expect(owner({ isoRoles: ['iso_owner'] })).toBe(true)
})

test('what is assigned to a user name in the laboratory is nobody’s where two people have that name', () => {
  const assignment = (userId: string) => {
    backend.documents.set(`${LAB_ASSIGNMENTS}/1`, { userId, svrIndicators: { CB: 'chinh' }, permissions: {} })
    return ['moi', 'cu'].filter((uid) => rightsOf(readerOf(backend.store), uid).has('laboratory.tests:CB'))
  }
  backend.documents.set(records('moi'), { email: address('lan'), status: 'active' })
  expect([assignment('lan'), assignment(address('lan')), assignment('moi')]).toEqual([['moi'], ['moi'], ['moi']])
  backend.documents.set(records('cu'), { email: 'lan@before.test', status: 'active' })
  expect([assignment('lan'), assignment(address('lan')), assignment('cu')]).toEqual([[], ['moi'], ['cu']])
})

test('a team that is renamed in the gardens keeps its department, its faces and its check-ins', async () => {
  backend.documents.set(`${COL.workers}/NV1`, { idphongban: 'VA' })
  const reader = () => readerOf(backend.store)
  const [before, place] = [[...rightsOf(reader(), 'doitruong')], departmentOf(reader(), 'nv_NV1')]
  expect([before.includes('faces:VA'), place]).toEqual([true, 'doi-veloa'])
  backend.documents.update(`${COL.doi}/VA`, { ten_doi: 'Đội Hòa Bình', tenCu: ['Đội sản xuất Veloa'] })
  expect([...rightsOf(reader(), 'doitruong')]).toEqual(before)
  expect(departmentOf(reader(), 'nv_NV1')).toBe(place)
  // The personnel office has its own name for it.
  backend.documents.update('categoryDepartments/doi-veloa', { name: 'Nông trường 1' })
  await backend.settled()
  expect([[...rightsOf(reader(), 'doitruong')], departmentOf(reader(), 'nv_NV1')]).toEqual([before, place])
  backend.documents.update('categoryDepartments/doi-veloa', { name: 'Đội sản xuất Veloa' })
  await backend.settled()
  expect(backend.documents.get<Unit>(`${COL.doi}/VA`)?.tenPhong).toEqual([])
  // An office that was called so before comes by no faces.
  const office = backend.documents.get<Data>('categoryDepartments/hanh-chinh')!.name
  for (const [id, name] of [
    ['hanh-chinh', 'Khối 1'],
    ['doi-veloa', 'Khối 1'],
    ['doi-veloa', 'Đội sản xuất Veloa'],
  ]) {
    backend.documents.update(`categoryDepartments/${id}`, { name })
    await backend.settled()
    expect(backend.documents.get<Unit>(`${COL.doi}/VA`)?.tenPhong).toEqual([])
  }
  backend.documents.update('categoryDepartments/hanh-chinh', { name: office })
  // Another one takes the name of old: the department goes on with its own team, and its people know it by that name.
  backend.documents.update(`${COL.doi}/SV`, { ten_doi: 'Đội sản xuất Veloa', tenCu: ['Đội sản xuất Sarvel'] })
  backend.documents.set(`${COL.workers}/NV2`, { idphongban: 'SV' })
  await backend.settled()
  expect([...rightsOf(reader(), 'doitruong')]).toEqual(before)
  expect(['nv_NV1', 'nv_NV2'].map((one) => departmentOf(reader(), one))).toEqual([place, 'doi-sarvel'])
  // Tappers with an account go where the register of workers sends them, office people where their account says.
  backend.documents.update(records('doitruong'), { employeeCode: 'NV2' })
  expect(departmentOf(reader(), 'doitruong')).toBe('doi-sarvel')
  backend.documents.update(`${COL.workers}/NV2`, { la_archived: true }) // and leads a team now
  expect(departmentOf(reader(), 'doitruong')).toBe(place)
  backend.documents.update(records('doitruong'), { department: 'hanh-chinh' })
  expect(departmentOf(reader(), 'doitruong')).toBe('hanh-chinh')
  backend.documents.update(records('doitruong'), { department: 'doi-veloa', employeeCode: 'NV0003' })
  const { assignments } = backend.documents.get(records('doitruong')) as Personnel
  expect(assignments?.map(({ departmentName }) => departmentName)).toEqual(['Đội Hòa Bình'])
  // One that takes the place of a team that is gone gets its department.
  backend.documents.delete(`${COL.doi}/VA`)
  backend.documents.set(`${COL.doi}/VB`, { idphongban: 'VB', ten_doi: 'Đội Hòa Bình' })
  await backend.settled()
  expect([...rightsOf(reader(), 'doitruong')].filter((right) => right.startsWith('faces:'))).toEqual(['faces:VB'])
})
