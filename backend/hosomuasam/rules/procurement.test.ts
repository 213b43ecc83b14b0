/*
 * Tries out who may write procurement packages, their papers and the book of contractors. A test
 * calls withBackend with the records already stored and the person signed in, then writes through
 * the client functions and awaits either a refusal or success. An accepted write changes the store
 * for the steps after it, so the order within a test counts: a package must carry a _ver exactly
 * one above the stored one, while a refused write leaves that number as it was.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { withAllFields, goiMoi } from '#hosomuasam/core/package'
import type { ProcurementPackage } from '#records/procurement'
import { db, doc, setDoc, updateDoc } from '#utils/db'
import { ref, storage, uploadBytes } from '#utils/server/files'

test('a package that would stop the lists of others is refused', async () => {
  await withBackend({}, { as: { uid: 'an' } })
  // Nothing is stored yet, which counts as version 0, so the first save must say 1. With the
  // caller's own uid in sua_boi this package is acceptable, and a refusal below comes from the odd
  // field alone.
  const pack = { ...goiMoi(undefined, 'an', '2026-12-01'), ten_goi: 'mua máy in', sua_boi: 'an', _ver: 1 }
  const write = (more: object) => setDoc(doc(db, 'hsms_goi/a'), { ...pack, ...more })
  for (const odd of [
    { ten_goi: 5 },
    { ngay: null },
    { ngay: { dn: 5 } },
    { items: {} },
    { items: [null] },
    { items: [{ ten: 'Máy in', g: 7 }] },
    { pb: { ma: 5 } },
    { hd: 'x' },
  ])
    await expect(write(odd), JSON.stringify(odd)).rejects.toThrow()
  // The same package without an odd field goes through, and still as version 1, because the
  // refused ones stored nothing.
  await write({})
  // Only the ending of the id differs from the write just accepted. The rule looks at it when a
  // package is new, not when one is already stored.
  const asStatement = setDoc(doc(db, 'hsms_goi/binh_bk'), pack)
  await expect(asStatement, 'which is how the index names a colleague’s payment statement').rejects.toThrow()
})

test('a paid package keeps what it says, its maker and its place among the real ones', async () => {
  // Only the day hd is set. A day that is still missing may be added after payment, while one that
  // is set may not change, as both kinds of write below show.
  const ngay = { hd: '2026-12-10' }
  const paid = {
    ...goiMoi(undefined, 'an', '2026-12-01'),
    ten_goi: 'mua máy in',
    ngay,
    thanh_toan: { xong: true },
    _ver: 1,
  }
  const { documents } = await withBackend(
    { 'hsms_goi/a': { ...paid, tao_boi_ten: 'An' }, 'categoryPersonnel/binh': { name: 'Bình', status: 'active' } },
    { as: { uid: 'an', name: 'An' } },
  )
  // The fields given are laid over the stored package. Every refused change leaves version 1 in
  // place, so each attempt may say 2 again.
  const write = (more: object) => updateDoc(doc(db, 'hsms_goi/a'), { sua_boi: 'an', _ver: 2, ...more })
  // The code is checked as well, so an error of another kind would not pass for a refusal by the
  // rules. Hiding the package as practice fails because the practice mark cannot change once the
  // package is stored.
  for (const change of [
    { ten_goi: 'mua xe' },
    { nt: { ...paid.nt, ketluan: 'Không đạt' } },
    { bbtt: { gio: '8 giờ 00', gio_kt: '' } },
    { tu: { dot: 2 } },
    { pl: { co: true, tg: 30, lydo: 'chậm' } }, // none, until it was paid
    { bao_gia: [{ ten: 'B' }, { ten: 'C' }, { ten: 'D' }] },
    { tap: true, da_xoa: true },
    { tao_boi_ten: 'Bình' },
    { sua_boi_ten: 'Bình' },
    { da_ky: { dn: { tep: [], duyet_eoffice: { boi_ten: 'Bình' } } } },
    { tep_bg: [{ path: 'hsms/b/hoa-don.pdf' }] },
    { ngay: { ...ngay, dn: '2062-12-01' } },
    { ngay: { hd: '2026-12-20' } },
  ])
    await expect(write(change), JSON.stringify(change)).rejects.toMatchObject({ code: 'permission-denied' })
  // A paper that is newly named needs both of these: a path in the package's own folder, hsms/a/,
  // and a storer whose name is the caller's.
  const invoice = { ten: 'Hoá đơn', path: 'hsms/a/hoa-don.pdf', co: 1, kieu: '', cot: ['hd'], luc: '', boi: 'An' }
  const hoa_don = { so: '217', kyhieu: '1C26TSD', ngay: '2026-12-15' }
  // Payment does not close what was still empty: the signed mark, the missing day dn, the invoice
  // and its paper all come later. The stored version is 2 from here on.
  await write({
    da_ky: { dn: true },
    ngay: { ...ngay, dn: '2025-12-01' },
    sua_boi_ten: 'An',
    tep_bg: [invoice],
    hoa_don,
  })
  // Nothing was ever uploaded at this path. It is enough that the paid package now names it.
  const later = uploadBytes(ref(storage, invoice.path), new Uint8Array(3))
  await expect(later, 'another paper in its place').rejects.toMatchObject({ code: 'storage/unauthorized' })
  // The year stays 2026 although the day dn that was just added lies in 2025.
  const index = 'hsms_chi_muc/a'
  expect(documents.get(index), 'among the purchases of its year').toMatchObject({ nam: '2026' })
  // Off and on again is the same payment: after some days only administrators take the mark back.
  const tra_luc = new Date(Date.now() - 70 * 3_600_000)
  // 70 hours are 2 days and 22 hours, which must lie within TAKEN_BACK_WITHIN for the maker to
  // take the mark back himself.
  documents.update(index, { tra_luc })
  // A write that removes the paid mark is judged only by when the payment was made, not by what
  // else it changes, so the new name may come along in the same save.
  await write({ thanh_toan: { xong: false }, ten_goi: 'mua máy in và mực', _ver: 3 })
  await write({ thanh_toan: { xong: true }, _ver: 4 })
  // If the second marking set a new time, switching off and on would start the days afresh.
  expect(documents.get(index)).toMatchObject({ tra_luc })
  // The page stores an older package with the parts that it lacks.
  const older = { ...paid, items: [{ ten: 'Bàn' }], hd: { tg: 5 } } as unknown as ProcurementPackage
  // Set directly in the store, since a package with goods this incomplete stands for what was
  // saved earlier, not for what anyone saves now.
  documents.set('hsms_goi/old', older)
  // The rule fills up the stored package in the same way before it compares, so the added parts do
  // not count as changes to a paid package.
  await setDoc(doc(db, 'hsms_goi/old'), {
    ...withAllFields(older, paid),
    thoi_gian_th: 'Tháng 12',
    sua_boi: 'an',
    _ver: 2,
  })
})

test('an entry of the book of contractors stands at its own tax code and names who wrote it', async () => {
  const entry = { ten: 'AN PHÁT', mst: '3900000100', tk: '1', nh: 'ACB', tao_boi: 'an', sua_boi: 'an' }
  await withBackend(
    { 'hsms_nha_thau/3900000101': { ...entry, tao_boi: 'binh', sua_boi: 'binh' } },
    { as: { uid: 'an' } },
  )
  const write = (id: string, more: object = {}) => setDoc(doc(db, `hsms_nha_thau/${id}`), { ...entry, ...more })
  // Functions rather than promises, so that each write starts only when its turn comes and its
  // refusal is awaited at once.
  const refusals: [string, () => Promise<unknown>][] = [
    ['of somebody else', () => updateDoc(doc(db, 'hsms_nha_thau/3900000101'), { tk: '2', sua_boi: 'an' })],
    ['in the name of somebody else', () => write('3900000100', { sua_boi: 'binh' })],
    ['at the tax code of another firm', () => write('3900000102')],
    ['beside its tax code', () => write('x7')],
    ['an account that is no text', () => write('3900000100', { tk: { a: 1 } })],
  ]
  for (const [what, one] of refusals) await expect(one(), what).rejects.toMatchObject({ code: 'permission-denied' })
  await write('3900000100')
  // Without a tax code an entry may stand at an id of its own, provided that the id does not
  // itself look like a number.
  await write('x7', { mst: '' })
  // With these a department's next packages begin.
  await expect(setDoc(doc(db, 'hsms_cau_hinh/tp_KT'), { pb: 5, nguoi_ky: 'An' })).rejects.toThrow('pb')
})

test('its maker or an administrator gives a package to a colleague, who goes on with it; nobody takes one', async () => {
  const open = { 'appPermissions/hosomuasam_department_access': { allowAll: true } }
  const people = { ...open, 'categoryPersonnel/binh': { name: 'Bình', status: 'active' } }
  const stored = { ...goiMoi(undefined, 'an', '2026-12-01'), ten_goi: 'mua máy in', tao_boi_ten: 'An', _ver: 1 }
  // The name must belong to the uid that receives the package, which is why it can be varied here.
  const give = (by: string, name = 'Bình') =>
    updateDoc(doc(db, 'hsms_goi/a'), { tao_boi: 'binh', tao_boi_ten: name, sua_boi: by, sua_boi_ten: by, _ver: 2 })
  // Each giver gets a fresh backend, because after one successful gift the package would already
  // be Bình's and at version 2.
  for (const [uid, role] of [
    ['an', 'user'],
    ['boss', 'admin'],
  ] as const) {
    const { documents } = await withBackend({ ...people, 'hsms_goi/a': stored }, { as: { uid, name: uid, role } })
    await expect(give(uid, 'An')).rejects.toMatchObject({ code: 'permission-denied' })
    await give(uid)
    expect(documents.get('hsms_goi/a')).toMatchObject({ tao_boi: 'binh' })
  }
  // Bình is refused although the new record names him correctly: what counts is the maker in the
  // stored package, who is still An.
  await withBackend({ ...people, 'hsms_goi/a': stored }, { as: { uid: 'binh', name: 'Bình', role: 'user' } })
  await expect(give('binh')).rejects.toMatchObject({ code: 'permission-denied' })
})
