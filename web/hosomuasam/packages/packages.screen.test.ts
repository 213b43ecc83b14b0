/*
 * Plays the package screens through against a test backend, from opening and saving to conflicts,
 * copies, payment and access rights. `begin` seeds the documents and signs the user in; after that
 * a test works the page through its own functions and buttons, and plays the colleague by writing
 * into `documents` directly. The open draft and `page` are module state shared by the tests, so
 * each start closes the draft. Within a test the steps build on each other: a stored version or
 * field is the ground for the next expectation.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { goiMoi } from '#hosomuasam/core/package'
import { checkInvoices } from '#hosomuasam/core/independence'
import { readAssistantDraft } from '#hosomuasam/core/assistant-draft'
import { henLuu, luuGoi, packageDraft, page } from '#hosomuasam/page'
import type { ProcurementPackage } from '#records/procurement'
import { today } from '#utils/dates'
import { collection, db, doc, getDoc, getDocs, setDoc, updateDoc } from '#utils/db'
import { ref, storage, uploadBytes } from '#utils/server/files'
import { fromLinkText, toLinkText } from '#utils/page/link-data'
import { publish } from '#utils/modules'
import { moGoi, xoaGoi } from './open-package'
import { taoGoi } from './new-package'
import { taiDsGoi, followPackages } from './lists'

/**
 * A package of `an` at version 1. `more` is spread last, so a test can replace any field, such as
 * `tao_boi` to make it somebody else's.
 */
const stored = (more: Partial<ProcurementPackage> = {}): ProcurementPackage => ({
  ...goiMoi(undefined, 'an', '2026-10-01'),
  _ver: 1,
  sua_boi: 'an',
  ...more,
})
/**
 * The uid is the one `stored` passes to `goiMoi`, so packages from it are this user's own by
 * default.
 */
const low = { uid: 'an', role: 'user', department: 'kh' } as const
/**
 * Opens the app to department `kh`, the department of `low`; the two have to agree.
 */
const access = { 'appPermissions/hosomuasam_department_access': { departments: ['kh'] } }

/**
 * Keys of `packages` become document ids: `{ a: … }` is stored as `hsms_goi/a`.
 */
async function begin(packages: Record<string, ProcurementPackage>) {
  const rows = Object.entries(packages).map(([id, pack]) => [`hsms_goi/${id}`, pack])
  const backend = await withBackend({ ...access, ...Object.fromEntries(rows) }, { as: low })
  publish({ currentUser: { ...low, id: 'an', hoTen: 'An' } })
  // A draft left unsaved by an earlier test would make the first `moGoi` try to store it, and
  // perhaps ask about it.
  packageDraft.close()
  return backend
}
/**
 * Dialogs come only after a save or read has answered, so the button is waited for. While it is
 * missing, `expect` throws before the click, so there is one click only.
 */
const press = (label: string) =>
  vi.waitFor(() => {
    // Searched from the end of the document: of two buttons with the same label the later one is
    // pressed.
    const button = [...document.querySelectorAll('button')].reverse().find((one) => one.textContent?.trim() === label)
    expect(button, label).toBeTruthy()
    button!.click()
  })
const text = () => document.body.textContent

test('two people in one package: the later one is told, keeps what was typed, and may take the newer one', async () => {
  const { documents } = await begin({ a: stored({ ten_goi: 'mua bàn' }), b: stored() })
  await moGoi('a')
  page.package!.ten_goi = 'mua ghế'
  henLuu()
  // Not awaited, so that the next change falls into the running save. The promise must then stand
  // for both: `true` comes with `mua ghế` and `kho` stored.
  const saving = luuGoi()
  page.package!.dia_diem = 'kho' // typed while the first save is on its way
  henLuu()
  expect(await saving).toBe(true)
  expect(documents.get('hsms_goi/a')).toMatchObject({ ten_goi: 'mua ghế', dia_diem: 'kho' })
  expect(documents.get('hsms_chi_muc/a')).toMatchObject({ ten_goi: 'mua ghế', nam: '2026' })

  // Saves past the client: one version higher than what is stored, under the name that the
  // conflict dialog shows.
  const colleague = (more: Partial<ProcurementPackage>) => {
    const now = documents.get<ProcurementPackage>('hsms_goi/a')!
    documents.set('hsms_goi/a', { ...now, _ver: now._ver! + 1, sua_boi_ten: 'Bình', ...more })
  }
  const type = (place: string) => {
    page.package!.dia_diem = place
    henLuu()
    return luuGoi()
  }
  colleague({ du_an: 'mới' })
  expect(await type('xưởng')).toBe(true) // another field: both stay
  expect(documents.get('hsms_goi/a')).toMatchObject({ dia_diem: 'xưởng', du_an: 'mới' })
  expect(page.package!.du_an).toBe('mới')

  // Now both change the same field, from `xưởng` to `kho` there and to `sân` here. That cannot be
  // merged, so the save gives `false`.
  colleague({ dia_diem: 'kho' })
  expect(await type('sân')).toBe(false)
  expect(text()).toContain('Bình đã lưu bản mới hơn')
  await press('Để sau')
  // Not awaited here: `moGoi` waits in `leavePackage` for an answer that the next line gives.
  const leaving = moGoi('b')
  await press('Ở lại gói này')
  await leaving
  expect([page.packageId, page.package!.dia_diem, packageDraft.unsaved]).toEqual(['a', 'sân', true])
  // Runs `moGoi` with `anew`, which skips the question about leaving; `sân` gives way to the
  // stored `kho`.
  await press('Tải lại bản mới')
  await vi.waitFor(() => expect(page.package).toMatchObject({ dia_diem: 'kho', du_an: 'mới' }))

  // Who was away for a while goes on in what a colleague has saved since.
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  document.dispatchEvent(new Event('visibilitychange'))
  const latest = documents.get<ProcurementPackage>('hsms_goi/a')!
  // The version has to rise: `latestPackage` takes the stored package only when it is newer than
  // the draft and nothing here is unsaved.
  documents.set('hsms_goi/a', { ...latest, _ver: latest._ver! + 1, du_an: 'mới hơn' })
  hidden.mockReturnValue(false)
  // Moves the clock on by two minutes, so that the return counts as one after a longer absence.
  // Real time comes back right after the event.
  const later = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 120_000)
  document.dispatchEvent(new Event('visibilitychange'))
  later.mockRestore()
  hidden.mockRestore()
  await vi.waitFor(() => expect(page.package).toMatchObject({ du_an: 'mới hơn' }))

  xoaGoi()
  await press('Xoá')
  await vi.waitFor(() => expect(page.package).toBeNull())
  // Deleting only marks: both the package and its index entry are still there, with `da_xoa` set.
  expect([documents.get('hsms_goi/a')?.da_xoa, documents.get('hsms_chi_muc/a')?.da_xoa]).toEqual([true, true])

  await moGoi('b')
  // Deleted at version 2 while version 1 is open here, so the next save meets a newer version and
  // the dialog offers to close instead of to reload.
  documents.set('hsms_goi/b', { ...documents.get<ProcurementPackage>('hsms_goi/b')!, _ver: 2, da_xoa: true })
  page.package!.dia_diem = 'kho'
  henLuu()
  expect(await luuGoi()).toBe(false)
  await press('Đóng gói này') // nobody goes on in a package that is in no list
  await vi.waitFor(() => expect(page.package).toBeNull())
})

test('two people enter one invoice at the same time: the later one sees the package of the other', async () => {
  const seller = { ...stored().ncc, ten: 'Công ty Máy in', mst: '0312345678' }
  const { documents } = await begin({ a: stored({ ncc: seller }) })
  await moGoi('a')
  const hoa_don = { so: '0000777', kyhieu: '1C27TAA', ngay: '' }
  // Stored after `moGoi` has read the index, so the open page does not know of it yet. Only the
  // reload that follows a save with an invoice number can bring it.
  documents.set('hsms_goi/theirs', stored({ ten_goi: 'mua mực', tao_boi: 'binh', ncc: seller, hoa_don }))
  // Typed without the leading zeros: `777` must still be matched with `0000777`.
  page.package!.hoa_don = { ...hoa_don, so: '777' }
  henLuu()
  await luuGoi()
  // `luuGoi` does not wait for that reload of the index, hence the waiting here.
  await vi.waitFor(() => expect(checkInvoices(page.package!, 'a', page.packageIndex)[0]?.noi).toContain('mua mực'))
})

test('a copy keeps goods and terms, whatever older ones hold, but neither days nor signatures', async () => {
  const items = [{ ten: 'Máy in', dvt: null, sl: 2, g: [1, 2, 3], dg: '' }] as unknown as ProcurementPackage['items']
  // The year inside `du_an` is to become the current one in the copy, while `nguon_von` is taken
  // over as it stands.
  const lastYears = { ngay_tao: '2025-10-01', du_an: 'Kế hoạch vốn giá thành năm 2025', nguon_von: 'Quỹ phúc lợi' }
  const { documents } = await begin({
    a: stored({
      ...lastYears,
      ten_goi: 'máy in',
      items,
      ngay: { dn: '2025-10-01' },
      tm: { han: '2025-10-09', hieuluc: 30 },
      so: { hd: '7' },
      hinh_thuc: 'chi_dinh',
    }),
  })
  await taoGoi({ source: { ...documents.get<ProcurementPackage>('hsms_goi/a')!, id: 'a' } })
  const goods = [{ ten: 'Máy in', sl: 2, g: [1, 2, 3], dg: '' }]
  expect(page.package).toMatchObject({
    ten_goi: 'máy in (bản sao)',
    du_an: `Kế hoạch vốn giá thành năm ${today().slice(0, 4)}`,
    nguon_von: 'Quỹ phúc lợi',
    items: goods,
    ngay: {},
    tm: { hieuluc: 30 },
    so: {},
    hinh_thuc: 'nho_le',
    _ver: 1,
  })
  // `toMatchObject` passes over keys that it is not given, so the dropped deadline needs a check
  // of its own.
  expect(page.package?.tm.han).toBeUndefined()
  expect(page.package?.tao_boi_ten).toBe('An')
})

test('a package that a colleague hands over is in the open list at once', async () => {
  const { documents } = await begin({ own: stored(), theirs: stored({ tao_boi: 'binh' }) })
  await taiDsGoi()
  // `followPackages` hands back the function that ends the following; without the call it would
  // run on into later tests.
  onTestFinished(followPackages())
  documents.update('hsms_goi/theirs', { tao_boi: 'an', _ver: 2, sua_luc: new Date() })
  await vi.waitFor(() => expect(page.packages.map(({ id }) => id)).toEqual(['theirs', 'own']))
})

test('nobody writes in the packages of others, nor past the version', async () => {
  const { documents } = await begin({ own: stored(), other: stored({ tao_boi: 'binh' }) })
  // A lesson of package `own_2`. Its id also begins with `own_`, so a check of the prefix alone
  // would let the owner of `own` overwrite it.
  documents.set('hsms_kinh_nghiem/own_2_x', { goi_id: 'own_2' })
  await taiDsGoi()
  expect(page.packages.map(({ id }) => id)).toEqual(['own'])
  const refused = { code: 'permission-denied' }
  const at = (path: string) => doc(db, path)
  const file = (path: string) => uploadBytes(ref(storage, path), new Uint8Array([1]))
  // Functions, not promises: each attempt starts when the loop calls it, and its refusal is caught
  // there.
  const attempts: [string, () => Promise<unknown>][] = [
    ['all packages', () => getDocs(collection(db, 'hsms_goi'))],
    ['another’s', () => getDoc(at('hsms_goi/other'))],
    ['a change there', () => updateDoc(at('hsms_goi/other'), { _ver: 2, sua_boi: 'an' })],
    ['taking it over', () => setDoc(at('hsms_goi/other'), stored({ _ver: 2 }))],
    ['without a new version', () => updateDoc(at('hsms_goi/own'), { ten_goi: 'x' })],
    ['in another’s name', () => setDoc(at('hsms_goi/new'), stored({ tao_boi: 'binh' }))],
    ['the index', () => setDoc(at('hsms_chi_muc/own'), { gia: 0 })],
    ['the settings', () => setDoc(at('hsms_cau_hinh/chung'), { cty_dc: 'x' })],
    ['lessons that no signed copy taught', () => setDoc(at('hsms_kinh_nghiem/own_x'), { goi_id: 'own' })],
    ['lessons of another package', () => setDoc(at('hsms_kinh_nghiem/other_x'), { goi_id: 'own' })],
    ['of one whose id begins alike', () => setDoc(at('hsms_kinh_nghiem/own_2_x'), { goi_id: 'own' })],
  ]
  for (const [what, attempt] of attempts) await expect(attempt(), what).rejects.toMatchObject(refused)
  await expect(file('hsms/other/1-a.pdf')).rejects.toMatchObject({ code: 'storage/unauthorized' })
  await file('hsms/own/1-a.pdf')
  // The change of name refused above goes through once it carries the next version and the writer.
  await updateDoc(at('hsms_goi/own'), { _ver: 2, sua_boi: 'an', ten_goi: 'x' })

  const signers = () => setDoc(at('hsms_cau_hinh/tp_TC-KT'), { pb: { ma: 'TC/KT' }, nguoi_ky: {} })
  documents.set('categoryDepartments/tc', { name: 'Phòng Kế toán', code: 'TC/KT' })
  // The department alone is not enough; the same call succeeds once `employeePositions` puts `an`
  // into it.
  await expect(signers()).rejects.toMatchObject(refused)
  documents.set('employeePositions/p', { userId: 'an', departmentId: 'tc' })
  await signers()
})

test('what has been paid stays until the mark is taken back, and no price is below zero', async () => {
  const line = { ten: 'Bàn', dvt: 'cái', sl: 2, g: [900, '', ''], dg: 800 }
  const tep_bg = [{ ten: 'a.pdf', path: 'hsms/a/1-a.pdf', co: 1, kieu: '', cot: ['hd'], luc: '', boi: '' }]
  const paid = stored({ items: [line], tep_bg, thanh_toan: { xong: true, ngay: '2026-10-05' } })
  const { documents } = await begin({ a: paid })
  // Writes the whole paid package with the given version. A refused attempt uses up no version, so
  // 2 can be tried again until it is accepted, and then 3 is next.
  const change = (_ver: number, more: Partial<ProcurementPackage>) =>
    setDoc(doc(db, 'hsms_goi/a'), { ...paid, _ver, ...more })
  const dearer = [{ ...line, dg: 8000 }]
  for (const more of [{ items: dearer }, { thanh_toan: { xong: true, ngay: '2026-10-06' } }])
    await expect(change(2, more)).rejects.toThrow('đã thanh toán xong')
  for (const more of [{ da_xoa: true }, { tep_bg: [] }]) await expect(change(2, more)).rejects.toThrow('phải giữ lại')
  await change(2, { dia_diem: 'kho' })
  await expect(change(3, { thanh_toan: {}, items: [{ ...line, dg: -8 }] })).rejects.toThrow('Đơn giá nhà thầu')
  // Sets the time in `tra_luc` back by whole days; 864e5 is the milliseconds of one day. With the
  // limit of 3 days, 4 is refused and 2 lets the same change pass.
  const since = (days: number) => documents.update('hsms_chi_muc/a', { tra_luc: new Date(Date.now() - days * 864e5) })
  since(4)
  await expect(change(3, { thanh_toan: {}, items: dearer })).rejects.toThrow('quá 3 ngày')
  since(2)
  await change(3, { thanh_toan: {}, items: dearer })
})

test('what the assistant wrote down arrives whole, and only as much as a package takes', () => {
  // Of 150 lines the first has a blank name, which leaves 149; 99 of them are kept.
  const draft = {
    ten_goi: ' mua ghế xoay ',
    items: Array.from({ length: 150 }, (_, n) => ({ ten: n ? `Ghế ${n}` : ' ' })),
  }
  // Accents and the `~~~???` at the end try the encoding: plain Base64 could bring `+` and `/`,
  // which the pattern below does not allow.
  const link = toLinkText({ ...draft, mo_ta: 'thay ghế gãy ở đội Ưu Việt ~~~???' })
  expect(link).toMatch(/^[\w-]+$/)
  const taken = readAssistantDraft(fromLinkText(link))
  expect(taken).toMatchObject({ ten_goi: 'mua ghế xoay', mo_ta: 'thay ghế gãy ở đội Ưu Việt ~~~???' })
  expect([taken.items?.length, 'du_an' in taken]).toEqual([99, false])
  // A link cut short must fail as a whole instead of yielding half a draft.
  expect(() => fromLinkText(link.slice(0, -9))).toThrow()
  // No number, zero and a missing count all become empty; `'2.5'` becomes the number 2.5.
  const counts = ['abc', '0', undefined, '2.5'].map((sl) => ({ ten: 'a', sl }))
  expect(readAssistantDraft({ items: counts }).items?.map(({ sl }) => sl)).toEqual(['', '', '', 2.5])
  expect(readAssistantDraft('x')).toEqual({ ten_goi: '' })
})
