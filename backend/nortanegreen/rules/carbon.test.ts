/*
 * Writes as a chosen person through `#utils/db` and checks what the rules refuse and what the jobs
 * then leave in the store. Each async test calls `withBackend` first, which sets the documents and
 * the person for the writes after it. `stored` puts records in place and reads results directly.
 * Expectations right after a write count on the jobs having finished by then.
 */
import { expect, test } from 'vitest'
import { type Person, withBackend } from '#backend/testing'
import { logEntry } from '#nortanegreen/store/entries'
import type { CarbonLogEntry } from '#records/carbon'
import { thisYear } from '#utils/dates'
import { db, deleteDoc, doc, setDoc, updateDoc, writeBatch } from '#utils/db'
import { faultOfPeriod } from './carbon'

/**
 * Both factors share one code, but period 7 belongs to enterprise 1, so closing it must keep
 * factor 3 and leave out factor 4.
 */
const documents = {
  'cfpDoanhNghiep/1': { id: 1, ma: 'DN', ten: 'Công ty' },
  'cfpDuAn/7': { id: 7, ma: 'CFP-2025', ten: 'Năm 2025', doanh_nghiep_id: 1, trang_thai: 'DANG_LAM' },
  'cfpHeSo/3': { id: 3, ma: 'EF-FUEL-01', don_vi: 'lít', gia_tri: 2.68, doanh_nghiep_id: 1 },
  'cfpHeSo/4': { id: 4, ma: 'EF-FUEL-01', don_vi: 'lít', gia_tri: 9, doanh_nghiep_id: 2 },
}
/**
 * The general role stays `user`, so every right tested comes from the role in the application;
 * `denied` with `*` closes the account there.
 */
const person = (role: string, denied: string[] = []): Person => ({
  role: 'user',
  name: 'Người nhập',
  appRolesCache: { nortanegreen: { roles: [role], customPermissions: { denied } } },
})
const period = doc(db, 'cfpDuAn/7')
/** With the entry by which the log tells it. */
function change(path: string, bang: string, truoc: object, sau: object) {
  // The signer must equal the name in `person`, or the rules refuse the entry and the whole batch
  // with it.
  const [id, entry] = logEntry({ bang, id: path.split('/').at(-1)!, hanh_dong: 'SUA', truoc, sau, nguoi: 'Người nhập' })
  // One commit gives the change and its entry the same time, by which `keepLog` pairs them.
  return writeBatch(db)
    .update(doc(db, path), sau)
    .set(doc(db, `cfpDuAn/7/nhat_ky/${id}`), entry)
    .commit()
}
const setPeriod = (truoc: object, sau: object) => change('cfpDuAn/7', 'du_an', truoc, sau)
const refused = (work: Promise<unknown>, what: string) =>
  expect(work, what).rejects.toMatchObject({ code: 'permission-denied' })

test('a closed year keeps its factors, lines and settings; only an administrator opens it again', async () => {
  const { documents: stored } = await withBackend(documents, { as: person('NHAP_LIEU') })
  const line = doc(db, 'cfpDuAn/7/dong_lci/1')
  stored.set('cfpDuAn/7/dong_lci/1', { ten_vat_tu: 'Dầu DO', so_luong: 5, ef_code: 'EF-FUEL-01' })
  await refused(updateDoc(period, { trang_thai: 'DA_THAM_TRA' }), 'verified by who typed it')
  await setPeriod({ trang_thai: 'DANG_LAM' }, { trang_thai: 'KHOA' })
  // Factors can still be edited while a period is locked, and so can its log be written; the copy
  // made at closing must stay at 2.68.
  await change('cfpHeSo/3', 'he_so_phat_thai', { gia_tri: 2.68 }, { gia_tri: 2.1 })
  const kept = () => stored.list('cfpDuAn/7/he_so_khoa').map(({ id, data }) => [id, data.gia_tri])
  expect(kept()).toEqual([['3', 2.68]])
  await expect(updateDoc(line, { so_luong: 1 })).rejects.toThrow('đang khóa số liệu')
  await refused(updateDoc(period, { trang_thai: 'DANG_LAM' }), 'opened by who typed it')
  await refused(updateDoc(doc(db, 'cfpDuAn/7/he_so_khoa/3'), { gia_tri: 1 }), 'a kept factor')

  // Here the period is locked from the start, and the person is an administrator.
  await withBackend(
    { ...documents, 'cfpDuAn/7': { ...documents['cfpDuAn/7'], trang_thai: 'KHOA' } },
    { as: person('QUAN_TRI') },
  )
  await refused(updateDoc(period, { dluc_kgco2e: 0 }), 'a figure of a closed year')
  await setPeriod({ trang_thai: 'KHOA' }, { trang_thai: 'DA_THAM_TRA' })
  // A figure may change in the very write that opens the period: the rule refuses only when the
  // period is locked both before and after.
  await setPeriod({ trang_thai: 'DA_THAM_TRA' }, { trang_thai: 'DANG_LAM', dluc_kgco2e: 0 })
  await refused(deleteDoc(period), 'a period past its function')

  await withBackend(documents, { as: person('QUAN_TRI', ['*']) })
  await refused(updateDoc(period, { ten: 'x' }), 'by a closed account')
})

test('a period has a code of its own, and data of a year that begins soon at the latest', () => {
  const stored = [{ ma: 'CFP-2025', ten: 'Năm 2025', doanh_nghiep_id: 1 }]
  const next = thisYear() + 1
  // In turn: the same code despite case and a trailing space, the same code in another enterprise,
  // a period reaching into next year, which is still allowed, and a year too far off. An empty
  // `says` expects no fault.
  for (const [ma, ky_du_lieu, doanh_nghiep_id, says] of [
    ['cfp-2025 ', '2025', 1, 'Năm 2025'],
    ['CFP-2025', '2025', 2, ''],
    ['CFP-N', `07/${next - 1} – 06/${next}`, 1, ''],
    ['CFP-N', '2062', 1, '2062'],
  ] as const) {
    const fault = faultOfPeriod({ ma, ky_du_lieu, doanh_nghiep_id }, stored)
    expect(says ? fault.includes(says) : !fault, `${ma} ${ky_du_lieu}: ${fault}`).toBe(true)
  }
})

test('of two people who add the same product, the later one is told', async () => {
  const { documents: stored } = await withBackend(documents, { as: person('NHAP_LIEU') })
  const add = (id: number, ma: string) => {
    const sau = { ma, ten: ma, san_luong: 1 }
    const [entry, told] = logEntry({ bang: 'san_pham', id, hanh_dong: 'THEM', sau, nguoi: 'Người nhập' })
    return writeBatch(db)
      .set(doc(db, `cfpDuAn/7/san_pham/${id}`), sau)
      .set(doc(db, `cfpDuAn/7/nhat_ky/${entry}`), told)
      .commit()
  }
  // Either one may win, so the outcome is not checked here; the count of 2 below is the winner
  // plus SVR20.
  await Promise.allSettled([add(1, 'SVR10'), add(2, 'svr10')])
  await add(3, 'SVR20')
  expect(stored.count('cfpDuAn/7/san_pham')).toBe(2)
  await expect(add(4, 'SVR10')).rejects.toThrow('Mã này đã có sản phẩm khác')
})

test('the log says what stood there before a change and afterwards, whatever its writer tells', async () => {
  const { documents: stored } = await withBackend(documents, { as: person('NHAP_LIEU') })
  const line = 'cfpDuAn/7/dong_lci/1'
  stored.set(line, { ten_vat_tu: 'Phân urê', so_luong: 192_400, ghi_chu: '' })
  const told = (last = 1) =>
    stored
      .list<CarbonLogEntry>('cfpDuAn/7/nhat_ky', { orderBy: '__name__' })
      .slice(-last)
      .map(({ data: { nguoi, truoc, sau } }) => [nguoi, JSON.parse(truoc!), JSON.parse(sau!)])
  await change(line, 'dong_lci', { ghi_chu: '' }, { ghi_chu: 'sửa chính tả' })
  expect(told()).toEqual([['Người nhập', { ghi_chu: '' }, { ghi_chu: 'sửa chính tả' }]])
  // Two lines about one change, the second with a field that stayed as it was; then one about no change at all.
  const lie = (hanh_dong: 'SUA' | 'XOA', sau: object) => {
    const [id, entry] = logEntry({ bang: 'dong_lci', id: 1, hanh_dong, sau, nguoi: 'Người nhập' })
    return [doc(db, `cfpDuAn/7/nhat_ky/${id}`), entry] as const
  }
  // The first entry leaves out `so_luong` and names an unchanged field, the second adds one; the
  // server rewrites both to 192400 and 1000.
  await writeBatch(db)
    .update(doc(db, line), { so_luong: 1000 })
    .set(...lie('SUA', { ghi_chu: 'x' }))
    .set(...lie('SUA', { so_luong: 1000, ten_vat_tu: 'Dầu DO' }))
    .commit()
  const truth = ['Người nhập', { so_luong: 192_400 }, { so_luong: 1000 }]
  expect(told(2)).toEqual([truth, truth])
  // No change accompanies this entry, so the job deletes it and the last two stay as they were.
  await setDoc(...lie('XOA', { so_luong: 7 }))
  expect(told(2)).toEqual([truth, truth])
  // Changed without an entry, so the server writes one itself, into each period because a factor
  // lies under none.
  await updateDoc(doc(db, 'cfpHeSo/3'), { gia_tri: 1 })
  expect(told()).toEqual([['Người nhập', { gia_tri: 2.68 }, { gia_tri: 1 }]])
  // One from the first change, two from the batch, one by the server.
  expect(stored.count('cfpDuAn/7/nhat_ky')).toBe(4)
})
