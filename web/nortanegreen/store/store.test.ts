/*
 * Runs the store against a test backend filled with the company's sample documents. The first
 * tests go through the store's own methods and then look at both sides: the local snapshot that
 * listeners keep, and the documents and log entries that were stored. The last test leaves the
 * store out and writes directly as a person with given roles, to see which writes the backend
 * accepts.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { Backend } from '#backend/services'
import { withBackend } from '#backend/testing'
import type { CarbonLogEntry, SavedRun } from '#records/carbon'
import { companyDocuments } from '#nortanegreen/company-data'
import { chayToanBo } from '#nortanegreen/engine/run'
import { db, deleteDoc, doc, setDoc, updateDoc, writeBatch } from '#utils/db'
import { taoCauNoiCompat } from './bridge'
import { logEntry } from './entries'
import { taoKhoFirestore } from './store'

const PERIOD = 'cfpDuAn/2025'
/**
 * The least that a stored run needs here: a time to sort by and an empty result.
 */
const run = (period: number, id: number, tinh_luc: string) => ({
  [`cfpDuAn/${period}/lan_tinh/${id}`]: { tinh_luc, ket_qua_json: '{}' },
})

/**
 * A fresh backend for the test that calls it, with period 2025 open and listeners on. `log` reads
 * the stored entries anew at each call.
 */
async function openStore(documents: Record<string, object> = {}) {
  const { documents: stored } = await withBackend({ ...companyDocuments(), ...documents })
  const store = taoKhoFirestore(taoCauNoiCompat(db), { nguoi: () => 'tester' })
  await store.moKy(2025)
  const log = () => stored.list<CarbonLogEntry>(`${PERIOD}/nhat_ky`).map(({ data }) => data)
  return { store, stored, log }
}

beforeEach(() => void vi.restoreAllMocks())

test('a change is in the snapshot when its call ends, and the log holds what really stood there', async () => {
  const { store, stored, log } = await openStore()
  const changes = vi.fn()
  store.khiDoiDuLieu(changes)
  // The given id 7 is dropped and a new one made, which is why the record is looked up by the
  // returned id.
  const id = await store.them('san_pham', { id: 7, ma: 'X', ten: 'Mới', san_luong: null, he_so_quy_doi_kg: 1 })
  expect(store.danhSachSanPham().find((one) => one.id === id)).toMatchObject({ ma: 'X', san_luong_kg: 0 })

  // Changed behind the store's back: the edit that follows must read the stored 5 for its log
  // entry and leave the other person's note alone.
  stored.update(`${PERIOD}/dong_lci/1`, { so_luong: 5, ghi_chu: 'của người khác' })
  expect(await store.sua('dong_lci', 1, { so_luong: 6, nhom: undefined, id: 9 })).toMatchObject({ da_doi: 1 })
  expect(store.lay('dong_lci', 1)).toMatchObject({ so_luong: 6, ghi_chu: 'của người khác' })
  // Nothing is left once undefined and the id are filtered out, so neither a write nor a log entry
  // is made.
  expect(await store.sua('dong_lci', 1, { nhom: undefined, id: 9 })).toMatchObject({ da_doi: 0 })

  // A factor decides the result, too.
  await store.sua('he_so_phat_thai', 1, { gia_tri: 99 })
  expect(store.duLieuChoEngine().he_so?.find(({ ma }) => ma === 'EF-FERT-UREA')).toMatchObject({ gia_tri: 99 })

  await store.xoa('dong_lci', 1)
  expect(store.lay('dong_lci', 1)).toBeUndefined()
  await expect(store.sua('dong_lci', 1, { so_luong: 7 })).rejects.toThrow('Không tìm thấy bản ghi dong_lci id=1')
  const entries = log()
  // The second SUA is the factor's, which is logged in the open period as well. The edit without
  // changes and the one after the deletion left no entry.
  expect(entries.map(({ hanh_dong }) => hanh_dong)).toEqual(['THEM', 'SUA', 'SUA', 'XOA'])
  // An edit logs only the fields it changed; a deletion logs the whole record.
  expect(JSON.parse(entries[1]!.truoc!)).toEqual({ so_luong: 5 })
  expect(JSON.parse(entries[3]!.truoc!)).toMatchObject({ so_luong: 6, ghi_chu: 'của người khác' })
  expect(changes).toHaveBeenCalled()

  // Somebody else locks the period.
  stored.update(PERIOD, { trang_thai: 'KHOA' })
  // The lock is read from the local snapshot, so the test waits until the listener has delivered
  // it.
  await vi.waitFor(() => expect(store.layDuAn().trang_thai).toBe('KHOA'))
  await expect(store.them('dong_lci', {})).rejects.toThrow('Kỳ báo cáo đang khóa số liệu')
  // The period's own record can be edited while locked. The call ends once the snapshot shows the
  // change, so the next addition passes.
  await store.sua('du_an', 2025, { trang_thai: 'DANG_LAM' })
  await store.them('dong_lci', {})
})

test('the log of a verified period says who opened it again, also from another period', async () => {
  const { store, stored, log } = await openStore({
    'cfpDuAn/2024': { id: 2024, ma: 'K24', doanh_nghiep_id: 1, trang_thai: 'DA_THAM_TRA' },
  })
  // Period 2025 is open, yet the entry belongs in the log of 2024, the period that was changed.
  await store.sua('du_an', 2024, { trang_thai: 'DANG_LAM' })
  expect(stored.list<CarbonLogEntry>('cfpDuAn/2024/nhat_ky')).toMatchObject([{ data: { ban_ghi_id: '2024' } }])
  expect(log()).toEqual([])
})

test('runs are saved without their trail, found in any period of the enterprise and compared', async () => {
  // The 150 runs of 2024 have times ending in 100 to 249, always three digits, so they sort
  // correctly as text and run 150 is the newest. Period 9 belongs to another enterprise.
  const { store, stored, log } = await openStore({
    'cfpDuAn/2024': { ma: 'K24', ten: '', ky_du_lieu: '2024', doanh_nghiep_id: 1 },
    'cfpDuAn/9': { ma: 'other', ten: '', doanh_nghiep_id: 2 },
    ...run(9, 991, '2026-01-01 00:00:00'),
    ...Object.assign({}, ...Array.from({ length: 150 }, (_, at) => run(2024, at + 1, `2024-01-01 00:${100 + at}`))),
  })
  const result = chayToanBo(store.duLieuChoEngine())
  const id = await store.luuLanTinh(2025, result)
  const saved = stored.get<SavedRun>(`${PERIOD}/lan_tinh/${id}`)!
  expect(saved).toMatchObject({ so_dong_vet_kiem_toan: 1292, vet_kiem_toan_luu: 0, nguoi_tinh: 'tester' })
  expect(await store.layLanTinhBatKy(id)).toMatchObject({ ban_ghi: { co_vet_kiem_toan: false, du_an_id: 2025 } })
  expect(await store.layLanTinhBatKy(150)).toMatchObject({ ban_ghi: { id: 150 }, du_an: { ma: 'K24' } })
  expect(await store.layLanTinhBatKy(991)).toBeNull()
  const all = await store.danhSachLanTinhToanDoanhNghiep()
  // There are 150 runs in 2024 and the one just saved; the default limit cuts them to 100.
  expect(all).toHaveLength(100)
  expect(all.slice(0, 2).map((one) => one.id)).toEqual([id, 150])
  expect(all[1]).not.toHaveProperty('ket_qua_json')
  expect((await store.soSanhLanTinh(id, id)).tong_hop.lech).toBe(0)
  // A result that is already an object is taken as it is, without parsing.
  expect(store.bungLanTinh({ vet_kiem_toan_luu: 1, ket_qua_json: { vet_kiem_toan: [{}] } })).toMatchObject({
    co_vet_kiem_toan: true,
  })

  const before = log().length
  // The added text alone exceeds the 1,032,192 bytes allowed, and the rest of the result lifts the
  // total above 1 MB, as the expected message shows.
  const large = { ...result, meta: { ...result.meta, text: 'x'.repeat(1_040_000) } }
  await expect(store.luuLanTinh(2025, large)).rejects.toThrow(/lên NortaneGreen: 1,\d\d MB sau khi/)
  await expect(store.luuLanTinh(2024, result)).rejects.toThrow('kỳ báo cáo khác')
  // Neither refused save left a run or a log entry behind.
  expect([log().length, stored.count(`${PERIOD}/lan_tinh`)]).toEqual([before, 1])
})

test('who changes what: the role here decides, locks hold, and the log is only added to', async () => {
  const person = { uid: 'an', role: 'user' } as const
  const entry = logEntry({ bang: 'lan_tinh', id: 1, hanh_dong: 'TINH', nguoi: 'an' })[1]
  const line = `${PERIOD}/dong_lci/1`
  let backend: Backend
  // Writes a change and its log entry in one batch, as the store does, with the old values read
  // from the backend. `more` overrides fields of the entry to make it differ from an honest one.
  const told = (path: string, bang: string, sau: object, more: object = {}) => {
    const before = backend.documents.get(path)
    const truoc = Object.fromEntries(Object.keys(sau).map((name) => [name, before![name]]))
    const [id, fields] = logEntry({ bang, id: path.split('/').at(-1)!, hanh_dong: 'SUA', truoc, sau, nguoi: 'an' })
    return writeBatch(db)
      .update(doc(db, path), sau)
      .set(doc(db, `${PERIOD}/nhat_ky/${id}`), { ...fields, ...more })
      .commit()
  }
  // The names of the accepted writes are joined in this order, so the expected texts below depend
  // on it.
  const writes: Record<string, () => Promise<unknown>> = {
    'told for another year': () => told(line, 'dong_lci', { so_luong: 1 }, { luc: '2020-01-01 00:00:00' }),
    line: () => told(line, 'dong_lci', { so_luong: 1 }),
    factor: () => told('cfpHeSo/1', 'he_so_phat_thai', { gia_tri: 1 }),
    log: () => setDoc(doc(db, `${PERIOD}/nhat_ky/${Math.random()}`), entry),
    forged: () => setDoc(doc(db, `${PERIOD}/nhat_ky/${Math.random()}`), { ...entry, nguoi: 'binh' }),
    rewritten: () => updateDoc(doc(db, `${PERIOD}/nhat_ky/a`), { sau: null }),
    run: () => updateDoc(doc(db, `${PERIOD}/lan_tinh/1`), { cfp_binh_quan: 0 }),
    period: () => told(PERIOD, 'du_an', { trang_thai: 'KHOA' }),
    unlock: () => told(PERIOD, 'du_an', { trang_thai: 'DANG_LAM' }),
    away: () => deleteDoc(doc(db, PERIOD)),
    enterprise: () => updateDoc(doc(db, 'cfpDoanhNghiep/1'), { ten: 'X' }),
  }
  const allowed = async (roles: string[], trang_thai: string, more: object = {}) => {
    backend = await withBackend(
      { ...companyDocuments(), [`${PERIOD}/nhat_ky/a`]: entry, ...run(2025, 1, '') },
      { as: { ...person, appRolesCache: { nortanegreen: { roles, ...more } } } },
    )
    const done: string[] = []
    for (const [name, write] of Object.entries(writes)) {
      // The state is set again before each write, because `period` and `unlock` change it and
      // would otherwise influence the writes after them.
      backend.documents.update(PERIOD, { trang_thai })
      // A refusal must be `permission-denied`; a write that fails for another reason fails the
      // test.
      await write().then(
        () => done.push(name),
        (error: { code: string }) => expect(error.code).toBe('permission-denied'),
      )
    }
    return done.join(' ')
  }
  expect(await allowed([], 'DANG_LAM')).toBe('')
  expect(await allowed(['NHAP_LIEU'], 'DANG_LAM')).toBe('line factor log period unlock')
  // The lock stops the line and both changes to the period, while factors and new log entries
  // still pass.
  expect(await allowed(['NHAP_LIEU'], 'KHOA')).toBe('factor log')
  // This role may reopen a verified period and edit the enterprise, but the line stays locked
  // until then.
  expect(await allowed(['QUAN_TRI'], 'DA_THAM_TRA')).toBe('factor log period unlock enterprise')
  // A denial of everything outweighs the role.
  expect(await allowed(['QUAN_TRI'], 'DANG_LAM', { customPermissions: { denied: ['*'] } })).toBe('')
})
