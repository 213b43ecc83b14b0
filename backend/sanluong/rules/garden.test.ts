import { expect, test } from 'vitest'
import { BEGINNING } from '#backend/outside/stand-ins'
import { withBackend } from '#backend/testing'
import { GROUP_KINDS, WORKER_KINDS } from '#sanluong/workforce/core/worker-codes'
import { db, deleteDoc, doc, getDocFromServer, serverTimestamp, setDoc, updateDoc, writeBatch } from '#utils/db'
import { addDays, today } from '#utils/dates'
import { callFunction } from '#utils/server/functions'

const refused = { code: 'permission-denied' }
const at = (path: string) => doc(db, path)
const ours = at('cansanluong_phancao/ours')
const imported = (by: string, action = 'pc_import', more: object = {}) =>
  setDoc(at(`sanluong_audit_log/${by}-${action}`), {
    action,
    by,
    detail: { importId: '1', src: 'manual' },
    at: serverTimestamp(),
    ...more,
  })

test('a team leader keeps the panels of the team: none is given away, deleted, or said to be imported', async () => {
  const { documents, settled } = await withBackend(
    {
      'cansanluong_phancao/ours': {
        idvc_phancao: 'L_A01',
        idphongban: 'J',
        idbophan: 'J.1',
        ngay_hieuluc: '2026-01-01',
      },
      'cansanluong_phancao/theirs': { idvc_phancao: 'M_A01', idphongban: 'K', idbophan: 'K.1' },
      'cansanluong_phancao/trash': { idvc_phancao: 'L_A01', idphongban: 'J', idbophan: 'J.1', la_archived: true },
      'cansanluong_phancao/ended': {
        idvc_phancao: 'L_A01',
        idphongban: 'J',
        ngay_hieuluc: '2025-01-01',
        ngay_hethieuluc: '2025-12-31',
      },
      'cansanluong_to/K.1': { idbophan: 'K.1', idphongban: 'K' },
      'cansanluong_config/doi_managers': { map: { an: ['J'] } },
      'cansanluong_config/to_managers': { map: { an: ['J.1'] } },
      'categoryPersonnel/binh': { hoTen: 'Lê Bình' },
      'cansanluong_workers/CN1': { ten_nhanvien: 'Trần Na' }, // an older one, known by its id
      'cansanluong_workers/CN8': { idnhanvien: 'CN8', ngay_nghi_viec: '2025-06-30' },
      'cansanluong_workers/CN6': { idnhanvien: 'CN6', ngay_nghi_viec: addDays(today(), -3) },
      'cansanluong_workers/CN5': { idnhanvien: 'CN5' },
      'cansanluong_ma_cu/CN4': { idnhanvien: 'CN4', maMoi: 'CN5' },
    },
    { as: { uid: 'an', role: 'user' } },
  )
  const refusals: [string, () => Promise<unknown>][] = [
    ['another team’s panel', () => updateDoc(at('cansanluong_phancao/theirs'), { idnhanvien: 'CN1' })],
    ['a panel given to another team', () => updateDoc(ours, { idphongban: 'K', idbophan: 'K.1' })],
    ['a panel of the own point and no team', () => updateDoc(ours, { idphongban: '' })],
    ['a panel at another team’s point', () => updateDoc(ours, { idbophan: 'K.1' })],
    ['days of its former period', () => updateDoc(ours, { ngay_hieuluc: '2025-12-01' })],
    ['a panel that is tapped ended', () => updateDoc(ours, { ngay_hethieuluc: '2026-01-31' })],
    ['latex in the name of nobody', () => updateDoc(ours, { idnhanvien: 'CN7', ten_congnhan: 'Trần Hai' })],
    ['latex in the name of who has left', () => updateDoc(ours, { idnhanvien: 'CN8' })],
    ['a panel under another code', () => updateDoc(ours, { idvc_phancao: 'M_A01' })],
    ['a change in another’s name', () => updateDoc(ours, { so_cay_cao: 9, updatedBy: 'admin' })],
    ['a deletion', () => deleteDoc(ours)],
    ['a panel in the trash', () => updateDoc(ours, { la_archived: true, archivedBy: 'an' })],
    ['the same panel from the trash', () => updateDoc(at('cansanluong_phancao/trash'), { la_archived: false })],
    ['its former period opened again', () => updateDoc(at('cansanluong_phancao/ended'), { ngay_hethieuluc: null })],
    ['an import that never was', () => imported('an')],
    ['an undo that never was', () => imported('an', 'pc_import_undo')],
    ['what a colleague did', () => imported('an', 'pii_view', { byName: 'Lê Bình' })],
    ['what was done last year', () => imported('an', 'pii_view', { at: new Date('2025-12-24') })],
    ['a team in the own charge', () => updateDoc(at('cansanluong_config/doi_managers'), { 'map.an': ['J', 'K'] })],
    ['a station account', () => setDoc(at('cansanluong_users/an'), { username: 'an', active: 1 })],
  ]
  for (const [what, write] of refusals) await expect(write(), what).rejects.toMatchObject(refused)
  const late = { idnhanvien: 'CN6', assignedAt: addDays(today(), -3) } // told once there was a line again
  await expect(updateDoc(ours, { ...late, assignedAt: today() })).rejects.toMatchObject(refused)
  await updateDoc(ours, late)
  await updateDoc(ours, { idnhanvien: 'CN4' }) // by a telephone that has seen no list since he got another code
  await settled()
  expect(documents.get('cansanluong_phancao/ours')).toMatchObject({ idnhanvien: 'CN5' })
  await updateDoc(ours, { idnhanvien: 'CN1' })
  await imported('an', 'pii_view')
  expect(documents.get('cansanluong_phancao/ours')).toMatchObject({ idnhanvien: 'CN1', idphongban: 'J' })
})

test('a leader neither takes nor deletes the lines of other teams, but ends those of whom he hands over', async () => {
  const line = { phanCaoId: 'M_A01', idnhanvien: 'CN9', doiId: 'K', toId: 'K.1', trangThai: 'active' }
  await withBackend(
    {
      'cansanluong_phancong/theirs': line,
      'cansanluong_phancong/lent': { ...line, idnhanvien: 'CN1' },
      'cansanluong_luanchuyen/theirs': { tuDoi: 'K', denDoi: 'L' },
      'cansanluong_phancao/theirs': { idvc_phancao: 'M_A01', idphongban: 'K' },
      'cansanluong_workers/CN1': { idnhanvien: 'CN1', idphongban: 'J', idbophan: 'J.1' },
      'cansanluong_workers/CN9': { idnhanvien: 'CN9', idphongban: 'K' },
      'cansanluong_workers/CN2': { idnhanvien: 'CN2', idphongban: 'J' },
      'cansanluong_to/J.2': { idphongban: 'J' }, // an older one, known by its id
      'cansanluong_to/K.1': { idbophan: 'K.1', idphongban: 'K' },
      'cansanluong_to/L.1': { idbophan: 'L.1', idphongban: 'L' },
      'cansanluong_config/doi_managers': { map: { an: ['J'] } },
      'cansanluong_config/to_managers': { map: { an: ['L.1'] } },
    },
    { as: { uid: 'an', role: 'user' } },
  )
  const ended = { trangThai: 'closed', denNgay: '2026-12-01' }
  for (const write of [
    () => updateDoc(at('cansanluong_phancong/theirs'), { doiId: 'J' }),
    () => updateDoc(at('cansanluong_phancong/theirs'), ended),
    () => updateDoc(at('cansanluong_phancong/lent'), { ...ended, idnhanvien: 'CN2' }),
    () => setDoc(at('cansanluong_phancong/new'), { ...line, doiId: 'J', toId: 'J.1' }), // attendance goes by the line
    () => setDoc(at('cansanluong_phancong/new'), { ...line, toId: 'L.1' }), // his point, beside the name of another team
    () => updateDoc(at('cansanluong_luanchuyen/theirs'), { denDoi: 'J' }),
    () => updateDoc(at('cansanluong_workers/CN1'), { idbophan: 'K.1' }),
  ])
    await expect(write()).rejects.toMatchObject(refused)
  await updateDoc(at('cansanluong_workers/CN1'), { idbophan: 'J.2' })
  await updateDoc(at('cansanluong_phancong/lent'), ended)
  await setDoc(at('cansanluong_luanchuyen/new'), { tuDoi: 'J', denDoi: 'K' })
  const own = at('cansanluong_phancong/own')
  const given = { ...line, phanCaoId: 'L_A01', doiId: 'J', toId: 'J.1' }
  await setDoc(own, given)
  const second = setDoc(at('cansanluong_phancong/second'), { ...given, idnhanvien: 'CN2' })
  await expect(second, 'on another device, at the same moment').rejects.toThrow('L_A01 đang đứng tên CN9')
  await expect(deleteDoc(own)).rejects.toMatchObject(refused)
  await expect(updateDoc(own, { idnhanvien: 'CN1' })).rejects.toMatchObject(refused)
})

test('a worker’s code belongs to one, in whatever letters', async () => {
  const worker = { idphongban: 'J', idbophan: 'J.1' }
  await withBackend(
    {
      'cansanluong_workers/CN3': { ...worker, idnhanvien: 'CN3', idphongban: 'K' },
      'cansanluong_weighings/w': { idnhanvien: 'VN_TLL', idphongban: 'J', ngay: '2026-11-03', nuoc: 40 }, // an outside garden
      'cansanluong_kehoach/p': { idnhanvien: 'CN6', ngay: '2026-11-03' }, // who is gone, and was weighed by his group
      'sanluong_chamcong_thang/2026-10_CN7': {
        idnhanvien: 'CN7',
        thang: '2026-10',
        cells: { 3: 'X' },
        cong: 1,
        nghi: 0,
      },
      'sanluong_config/hr_access': { grants: { an: { scope: ['J'], pii: false } } },
    },
    { as: { uid: 'an', role: 'user' } },
  )
  const add = (idnhanvien: string) => setDoc(at(`cansanluong_workers/${idnhanvien}`), { ...worker, idnhanvien })
  await add('CN4')
  await expect(add('VN_TLL')).rejects.toMatchObject(refused)
  await expect(add('CN6'), 'days of somebody else').rejects.toMatchObject(refused)
  for (const code of ['CN6', 'CN7'])
    await expect(callFunction('recodeWorker', { id: 'CN4', kind: 'cn', code }), code).rejects.toThrow('người khác')
  await expect(setDoc(at('cansanluong_workers/VN_TLL'), worker)).rejects.toMatchObject(refused) // the id is the code
  // The next code is the highest and one more.
  await expect(add('CN9007199254740992')).rejects.toThrow('cách xa số cuối')
  await expect(callFunction('recodeWorker', { id: 'CN4', kind: 'cn', code: 'CN9007199254740992' })).rejects.toThrow(
    'quá xa',
  )
  await expect(setDoc(at('cansanluong_workers/cn3'), { ...worker, idnhanvien: 'cn3' })).rejects.toMatchObject(refused)
  await expect(setDoc(at('cansanluong_workers/x'), { ...worker, idnhanvien: 'Cn3 ' })).rejects.toMatchObject(refused)
})

test('who keeps a team’s people takes nobody off the pay list by calling him a group, and puts no group on it', async () => {
  const worker = { idphongban: 'J', idbophan: 'J.1' }
  await withBackend(
    {
      'cansanluong_workers/CN3': { ...worker, idnhanvien: 'CN3' },
      'cansanluong_workers/CN4': { ...worker, idnhanvien: 'CN4' },
      'cansanluong_workers/CN5': worker,
      'cansanluong_workers/DD7': { ...worker, idnhanvien: 'DD7', la_daidien: true },
      'cansanluong_workers/DD8': { ...worker, idnhanvien: 'DD8', la_daidien: true },
      'cansanluong_weighings/g': { idnhanvien: 'DD7', ngay: '2026-11-03', nuoc: 400 },
      'cansanluong_weighings/w': { idnhanvien: 'CN3', ngay: '2026-11-03', nuoc: 40 },
      'cansanluong_weighings/x': { idnhanvien: 'CN5', ngay: '2026-11-03', nuoc: 40 },
      'sanluong_config/hr_access': { grants: { an: { scope: ['J'], pii: false } } },
    },
    { as: { uid: 'an', role: 'user' } },
  )
  const group = { la_daidien: true }
  for (const id of ['CN3', 'CN5'])
    await expect(updateDoc(at(`cansanluong_workers/${id}`), group), id).rejects.toThrow('mất lương')
  const [kind] = [...GROUP_KINDS] as [string]
  await expect(callFunction('recodeWorker', { id: 'CN3', kind, code: 'DD1' })).rejects.toThrow('mất lương')
  await updateDoc(at('cansanluong_workers/CN4'), group)

  const person = { la_daidien: false }
  await expect(updateDoc(at('cansanluong_workers/DD7'), person)).rejects.toThrow('lĩnh lương của tổ')
  const [single] = Object.keys(WORKER_KINDS).filter((one) => !GROUP_KINDS.has(one))
  const alone = callFunction('recodeWorker', { id: 'DD7', kind: single, code: 'CN6' })
  await expect(alone, 'all kilograms of a group to one person').rejects.toThrow('lĩnh lương của tổ')
  await updateDoc(at('cansanluong_workers/DD8'), person)
})

test('who keeps the files of one team opens none of another by moving its worker', async () => {
  const part = 'sanluong_nhansu/CN3/private/info'
  const { documents, settled } = await withBackend(
    {
      'cansanluong_workers/CN3': { idnhanvien: 'CN3', idphongban: 'K' },
      'sanluong_nhansu/CN3': { maNV: 'CN3', idphongban: 'K' },
      [part]: { maNV: 'CN3' },
      'sanluong_config/hr_access': { grants: { an: { scope: ['J'], pii: true } } },
    },
    { as: { uid: 'an', role: 'user', appRolesCache: { sanluong: { roles: ['editor'] } } } },
  )
  const move = (idphongban: string) => updateDoc(at('cansanluong_workers/CN3'), { idphongban })
  await expect(move('J')).rejects.toThrow('nhờ người giữ hồ sơ của đơn vị đó chuyển')
  await move('L') // it is nobody's that he keeps
  await expect(move('J')).rejects.toThrow('nhờ người giữ hồ sơ')
  await settled()
  expect(documents.get('sanluong_nhansu/CN3')).toMatchObject({ idphongban: 'L' })
  await expect(getDocFromServer(at(part))).rejects.toMatchObject(refused)
})

test('a team under the id of an office takes nothing of it', async () => {
  const office = { name: 'Phòng Hành chính', code: 'HCNS' }
  const { documents } = await withBackend(
    { 'categoryDepartments/hc': office, [BEGINNING]: {} },
    { as: { uid: 'an', role: 'user', appRolesCache: { sanluong: { roles: ['editor'] } } } },
  )
  const team = at('cansanluong_doi/hc')
  await setDoc(team, { idphongban: 'hc', ten_doi: 'Đội Xa', prefix: 'XA' })
  expect(documents.get('categoryDepartments/hc')).toEqual(office)
  await deleteDoc(team)
  expect(documents.get('categoryDepartments/hc')).toEqual(office)
})

test('an impossible price or DRC factor is stored by nobody; an old one stays when its month ends', async () => {
  await withBackend({ 'cansanluong_config/luong_dongia': { nuoc: -12_000, chen: 9_000 } })
  const prices = (change: object) => setDoc(at('cansanluong_config/luong_dongia'), change)
  await expect(prices({ nuoc: 1_150_000 })).rejects.toThrow('Đơn giá mủ nước: từ 0 đến')
  await expect(prices({ nuoc: 9_000, truoc: { '2026-11': { nuoc: -9 } } })).rejects.toThrow('Đơn giá mủ nước')
  await prices({ nuoc: 12_000, tuThang: '2026-12', truoc: { '2000-01': { nuoc: -12_000 } } })
  const truck = {
    source: 'WEX_PURCHASE',
    manual: true,
    importDate: '2026-11-03',
    muNuoc: 5,
    drc: 30,
    createdAt: new Date(),
  }
  const bought = (kg: number, id = 't') => setDoc(at(`harvestData/${id}`), { ...truck, qkMuNuoc: kg, tongQKho: kg })
  await expect(bought(50_000)).rejects.toThrow('KL tươi: nhỏ hơn Quy khô')
  await bought(1.5)
  await expect(bought(1.5, 'typed by a colleague, too')).rejects.toThrow('Đã có xe')
  const factor = { loai_mu: 'chen', heso_drc: 55, ngay_hieuluc: '2062-12-24' }
  await expect(setDoc(at('cansanluong_heso_drc/a'), factor)).rejects.toThrow('Ngày hiệu lực')
})

test('no team takes the letters by which another one’s lots are found', async () => {
  await withBackend({
    'cansanluong_doi/sv': { idphongban: 'DV.PB.S', ten_doi: 'Đội Sarvel', prefix: 'SV' },
    'cansanluong_doi/jv': { idphongban: 'DV.PB.J', prefix: 'JV' },
  })
  const letters = (prefix: string) => setDoc(at('cansanluong_doi/jv'), { prefix }, { merge: true })
  await expect(letters('SV')).rejects.toThrow('Tiền tố SV là của Đội Sarvel.')
  const twins = writeBatch(db).set(at('cansanluong_doi/t1'), { idphongban: 'DV.PB.T', prefix: 'TX' })
  twins.set(at('cansanluong_doi/t2'), { idphongban: 'DV.PB.U', prefix: 'TX' })
  await expect(twins.commit()).rejects.toThrow('Tiền tố TX là của DV.PB')
  await letters('JW')
  const gone = { map: { 'DV.PB.X': { ten_doi: 'Đội Xa', tenCu: ['Đội Xưa'] } } }
  await setDoc(at('cansanluong_config/doi_da_xoa'), gone)
  const team = { idphongban: 'DV.PB.X', ten_doi: 'Đội mới' }
  await expect(setDoc(at('cansanluong_doi/DV.PB.X'), team), 'its harvest').rejects.toThrow('đội đã xóa Đội Xa')
  await setDoc(at('cansanluong_doi/DV.PB.X'), { ...team, ten_doi: 'Đội Xưa' })
  const teams = { idphongban: 'DV.PB.S' }
  await expect(updateDoc(at('cansanluong_doi/jv'), teams), 'its people and harvest').rejects.toThrow('không đổi được')
  await setDoc(at('cansanluong_to/J.1'), { ...teams, ten_to: 'as older ones are' })
  await updateDoc(at('cansanluong_to/J.1'), { idbophan: 'J.1' })
  await expect(updateDoc(at('cansanluong_to/J.1'), { idbophan: 'S.1' })).rejects.toThrow('không đổi được')
  await setDoc(at('cansanluong_lo/JV1'), { idvc_danhmuc_lo: 'JV1', dienTich: 5 })
  await setDoc(at('cansanluong_lo/JV2'), { dienTich: 5 }) // as older ones are
  for (const code of ['jv1', 'JV2']) {
    const again = setDoc(at('cansanluong_lo/by a colleague'), { idvc_danhmuc_lo: code, dienTich: 5 })
    await expect(again, 'its hectares twice').rejects.toThrow('đã có trong danh mục')
  }
  await expect(setDoc(at('cansanluong_lo/jv1'), { dienTich: 5 }), 'by its id').rejects.toThrow('đã có trong danh mục')
})
