/*
 * Runs the personnel files, the imports and the exports against a test backend, and checks the
 * documents that are left as well as what the dialogs say. Each test starts from the same small
 * company and opens the page anew through start; what it sets in the backend afterwards plays the
 * part of a colleague, unknown to the lists already loaded. Questions are answered by pressing
 * buttons by their label, so work that asks something is started without await, answered, and only
 * then awaited. Where a test needs the loaded lists to know a late change, it forgets the cached
 * catalogue or loads it again.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { loadMaster } from '#sanluong/catalogs'
import type { Worker } from '#records/workers'
import { doiName } from '#sanluong/core/names'
import { uploadFile } from '#utils/offline/attachments'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { setCurrentUser } from '#utils/current-user'
import { today } from '#utils/dates'
import * as excel from '#utils/papers/excel'
import { publish } from '#utils/modules'
import { readFileRecords, readUnits } from './core/file-sheet'
import { rereadHrAccess } from './hr-access'
import { importHoso, storePersonnelFiles } from './hr-import'
import { openImportWorkers, undoLastImport } from './import-workers'
import { workerById } from './move-worker'
import {
  photoKind,
  settleLeaving,
  mergedHistory,
  readPersonnelFile,
  savePersonnelFile,
  uploadHosoPhoto,
} from './personnel-file'
import { exportWorkersHR, exportWorkersPII } from './worker-exports'
import { mergeWorkerStart } from './worker-history'

/**
 * CN1 stands in the register with a leaving day but has no file, so his form is filled from the
 * register. CN2 has a file and a private part but belongs to S, a team that is not in the list of
 * teams. Several tests rest on these gaps.
 */
const company = {
  'cansanluong_doi/V': { idphongban: 'V', ten_doi: 'Đội Veloa' },
  'cansanluong_to/V1': { idbophan: 'V1', idphongban: 'V', ten_to: 'Tổ SX 1_Veloa' },
  'cansanluong_workers/CN1': {
    idnhanvien: 'CN1',
    ten_nhanvien: 'An',
    idphongban: 'V',
    idbophan: 'V1',
    ngay_nghi_viec: '2026-03-01',
    chuc_vu: 'Tổ trưởng',
  },
  'cansanluong_workers/CN2': { idnhanvien: 'CN2', ten_nhanvien: 'Bình', idphongban: 'S' },
  'sanluong_nhansu/CN2': { maNV: 'CN2', idphongban: 'S' },
  'sanluong_nhansu/CN2/private/info': { cccd: '002' },
}
/**
 * Without "as" the user is an admin; with it, the given role and grants decide. The register and
 * the grants are loaded before the test goes on, because workerById and the access checks read
 * what is loaded. Get looks at the stored document, not at the page.
 */
async function start(as?: object, grants = {}) {
  document.body.innerHTML = '<div id="page"></div><div id="dialogs"></div>'
  const backend = await withBackend({ ...company, 'sanluong_config/hr_access': { grants } }, as && { as })
  setCurrentUser((as as { uid?: string })?.uid ?? 'tester', { role: 'admin', ...as })
  await Promise.all([loadMaster(), rereadHrAccess()])
  return { backend, get: (path: string) => backend.documents.get(path) }
}
/**
 * The label must match in full, icon included. If no such button is there, nothing happens and no
 * error is thrown, so tests first wait for the text of the dialog.
 */
const press = (label: string) =>
  [...document.querySelectorAll<HTMLElement>('#dialogs button')]
    .find((one) => one.textContent?.trim() === label)
    ?.click()
// Leftover dialogs would otherwise be found by the text searches of the next test.
afterEach(() => void (document.body.innerHTML = ''))

// Three imports in a row, each building on what the one before left behind.
test('a workbook changes only what it has a column for, and keeps personal data apart', async () => {
  // No workbook is really saved; the rows handed over are read back further down, as if the
  // exported list had been edited and returned.
  const saved = vi.spyOn(excel, 'saveSheet').mockResolvedValue()
  const { get, backend } = await start()
  // The code is written in small letters in one row and holds a slash in another, which a document
  // path cannot take: NS/9 is stored under NS_9 and keeps its real code inside.
  const read = readFileRecords([
    ['STT', 'Mã NV', 'Họ và tên nhân viên', 'Số CCCD'],
    [1, 'cn1', 'Trần An', '001'],
    [2, 'NS/9', 'Võ Chi', ''],
    [3, ' ', 'Không mã', '003'],
  ])!
  await storePersonnelFiles(read)
  // The workbook has no column for team or leaving day, so both stay; only the name changes.
  expect(get('cansanluong_workers/CN1')).toMatchObject({
    ten_nhanvien: 'Trần An',
    idphongban: 'V',
    idbophan: 'V1',
    ngay_nghi_viec: '2026-03-01',
    chuc_vu: 'Tổ trưởng',
    source: 'import-nhansu',
  })
  expect(get('cansanluong_workers/NS_9')).toMatchObject({ idnhanvien: 'NS/9', ten_nhanvien: 'Võ Chi', idphongban: '' })
  // The identity number lands in the private part alone. The file that more people may read does
  // not get it.
  expect([get('sanluong_nhansu/CN1')?.cccd, get('sanluong_nhansu/CN1/private/info')]).toEqual([
    undefined,
    { maNV: 'CN1', cccd: '001' },
  ])
  // An empty cell for the identity number does not create a private part.
  expect(get('sanluong_nhansu/NS_9/private/info')).toBeNull()
  await storePersonnelFiles(
    readFileRecords([
      ['Mã NV', 'Phòng ban', 'Bộ phận'],
      ['CN2', 'Đội Veloa', 'Điểm tiếp nhận 1_Veloa'],
      ['CN1', 'Phòng ma', ''],
    ])!,
  )
  // CN2 has no name in this workbook and keeps his. The unit "Điểm tiếp nhận 1_Veloa" is
  // recognised as V1, although the register calls it "Tổ SX 1_Veloa".
  expect(get('cansanluong_workers/CN2')).toMatchObject({ ten_nhanvien: 'Bình', idphongban: 'V', idbophan: 'V1' })
  // A department that nobody knows empties the team instead of keeping the old one. Compare the
  // deleted team further down, which leaves it alone.
  expect(get('cansanluong_workers/CN1')).toMatchObject({ ten_nhanvien: 'Trần An', idphongban: '', idbophan: '' })
  // Findings of earlier days still look for them where they were.
  const moves = backend.documents.list('cansanluong_luanchuyen').map(({ data }) => data)
  // Both changes of team leave a record of where the person was before: CN1 from V and V1 to none,
  // CN2 from S to V and V1.
  expect(moves).toMatchObject([
    { idnhanvien: 'CN1', loai: 'doi', tuDoi: 'V', tuTo: 'V1', denDoi: '', ngayHieuLuc: today() },
    { idnhanvien: 'CN2', loai: 'doi', tuDoi: 'S', denDoi: 'V', denTo: 'V1' },
  ])
  // The exported list goes back with one telephone number changed: most people have no file that knows their team.
  backend.documents.update('cansanluong_workers/CN2', { idphongban: 'S', idbophan: '', ngay_vao_lam: '2020-01-05' })
  await loadMaster()
  await exportWorkersHR()
  const [heads, ...rows] = saved.mock.calls[0]![0] as string[][]
  const before = backend.documents.list('cansanluong_workers')
  // The telephone number is the only cell changed, so whatever else differs afterwards was caused
  // by the round trip itself.
  for (const row of rows) row[heads!.indexOf('Điện thoại')] = '0900'
  await storePersonnelFiles(readFileRecords([heads!, ...rows])!)
  // The file still says "Đội Veloa" while the register has been set back to S. The import must
  // take the telephone number without moving CN2 to V again.
  expect(get('sanluong_nhansu/CN2')).toMatchObject({ dienThoai: '0900', phongBan: 'Đội Veloa', idphongban: 'S' })
  const stamps = { updatedAt: expect.anything() }
  // Apart from the time stamp, the register has to be the same as before the import.
  expect(backend.documents.list('cansanluong_workers')).toMatchObject(
    before.map(({ id, data }) => ({ id, data: { ...data, ...stamps } })),
  )
  // Without a column for the code the sheet cannot be read as personnel files, and the answer is
  // undefined, not an empty list.
  expect(readFileRecords([['Tên']])).toBeUndefined()
  // The row without a code is dropped; the missing column for the order gives an empty text.
  expect(
    readUnits(
      [
        ['Mã', 'Tên', 'Đơn vị trực thuộc'],
        ['A', 'B', 'C'],
        ['', 'x', ''],
      ],
      'phongban',
      'now',
    ),
  ).toEqual([{ ma: 'A', ten: 'B', stt: '', updatedAt: 'now', donViTrucThuoc: 'C' }])
  await vi.waitFor(() => expect(backend.documents.list('sanluong_audit_log')).toHaveLength(3))
})

// CN8 shares name and birthday with CN2 and is named in the warning. CN9 is born one day later and
// is not, so the count is 1.
test('a workbook that brings somebody under a second code says so before it is stored', async () => {
  const { backend, get } = await start()
  backend.documents.update('cansanluong_workers/CN2', { ngay_sinh: '1990-05-01' })
  // The birthday was added behind the page's back; without this, loadMaster might answer from the
  // cached list.
  await CatalogCache.forget('cansanluong_workers')
  await loadMaster()
  const rows = ['Mã NV,Họ và tên,Ngày sinh', 'CN8,Bình,01/05/1990', 'CN9,Bình,02/05/1990']
  const work = importHoso(new File([rows.join('\n')], 'a.csv', { type: 'text/csv' }))
  await vi.waitFor(() => expect(document.body.textContent).toMatch(/1 mã mới trùng họ tên.*\s+CN8: Bình/))
  press('Hủy')
  await work
  // The question comes before anything is written, so cancelling leaves no trace of the new code.
  expect(get('cansanluong_workers/CN8')).toBeNull()
})

// Chi is set after start has loaded the register, so the preview still counts her as new. Only the
// import itself finds her, by what is stored at that moment.
test('new workers whom a colleague has imported since the page was opened do not come a second time', async () => {
  const { backend } = await start()
  const chi = { ten_nhanvien: 'Chi', ngay_sinh: '1990-05-01', idphongban: 'V' }
  backend.documents.set('cansanluong_workers/DB00001', { idnhanvien: 'DB00001', ...chi })
  publish({ CAN_EDIT: true })
  openImportWorkers()
  const rows = ['Họ và tên,Ngày sinh,Phòng ban,Bộ phận', 'Chi,01/05/1990,Đội Veloa,Tổ SX 1_Veloa']
  const files = [new File([rows.join('\n')], 'a.csv', { type: 'text/csv' })]
  // A plain event with the files attached is enough for the drop zone, which reads no more than
  // that from it.
  const drop = Object.assign(new Event('drop'), { dataTransfer: { files } })
  document.querySelector('.k-drop')!.dispatchEvent(drop)
  await vi.waitFor(() => expect(document.body.textContent).toContain('1 công nhân · mã'))
  press('💾 Nhập công nhân')
  await vi.waitFor(() => expect(document.body.textContent).toContain('đã có trong danh sách công nhân'))
  press('Hủy')
  publish({ CAN_EDIT: false })
})

// Two people are imported, and then something is recorded about one of them before the import is
// taken back.
test('an import that is taken back leaves those of whom something was written down meanwhile', async () => {
  const { backend } = await start()
  publish({ CAN_EDIT: true })
  openImportWorkers()
  const rows = ['Họ và tên,Phòng ban,Bộ phận', ...['Dũng', 'Em'].map((name) => `${name},Đội Veloa,Tổ SX 1_Veloa`)]
  const files = [new File([rows.join('\n')], 'a.csv', { type: 'text/csv' })]
  document.querySelector('.k-drop')!.dispatchEvent(Object.assign(new Event('drop'), { dataTransfer: { files } }))
  await vi.waitFor(() => expect(document.body.textContent).toContain('2 công nhân · mã'))
  press('💾 Nhập công nhân')
  await vi.waitFor(() => expect(document.body.textContent).toContain('Đã nhập 2 công nhân'))
  press('Đóng')
  const named = (name: string) =>
    backend.documents.list<Worker>('cansanluong_workers').find(({ data }) => data.ten_nhanvien === name)?.data
  // One finding that names Dũng by his code is enough to protect him.
  backend.documents.set('giamsatMuEntries/e', { congNhanId: named('Dũng')!.idnhanvien, viPham: ['Cạo sát'] })
  const work = undoLastImport()
  await vi.waitFor(() => expect(document.body.textContent).toContain('Hoàn tác đợt nhập vừa rồi'))
  press('Xóa đợt nhập')
  await vi.waitFor(() => expect(document.body.textContent).toContain('Đã xóa 1 CN'))
  press('Đóng')
  await work
  // Em is gone, Dũng stays, and the dialog speaks of one deleted worker instead of two.
  expect([named('Dũng'), named('Em')]).toEqual([expect.anything(), undefined])
  publish({ CAN_EDIT: false })
})

// X is no team any more, but its name is still known from the list of deleted ones. That sets it
// apart from a name nobody knows.
test('a workbook that still names a deleted team takes nobody out of the present one', async () => {
  const { backend, get } = await start()
  const map = { X: { ten_doi: 'Đội Xưa', deletedAt: '2027-01-01' } }
  backend.documents.set('cansanluong_config/doi_da_xoa', { map })
  await loadMaster()
  // The names of deleted teams can arrive after loadMaster is done, so the test waits until one is
  // known.
  await vi.waitFor(() => expect(doiName('X')).toBe('Đội Xưa'))
  const rows = ['Mã NV,Phòng ban,Bộ phận,Điện thoại', 'CN1,Đội Xưa,Tổ 1,0900']
  const work = importHoso(new File([rows.join('\n')], 'a.csv', { type: 'text/csv' }))
  await vi.waitFor(() => expect(document.body.textContent).toContain('1 người còn ghi ở đội đã xóa (Đội Xưa)'))
  press('📥 Import hồ sơ')
  await work
  expect(get('sanluong_nhansu/CN1')).toMatchObject({ dienThoai: '0900' })
  // The telephone number is taken over, but the old team name does not move CN1 out of V and V1.
  expect(get('cansanluong_workers/CN1')).toMatchObject({ idphongban: 'V', idbophan: 'V1' })
  press('Đóng')
})

test('people move in the register before their files say so: a broken import is made again', async () => {
  await start()
  // The spy only listens: the requests still go through to the test backend.
  const fetched = vi.spyOn(globalThis, 'fetch')
  await storePersonnelFiles(
    readFileRecords([
      ['Mã NV', 'Phòng ban'],
      ['CN2', 'Đội Veloa'],
    ])!,
  )
  // Keeps the commits alone and notes which of the two collections each names first; other
  // requests give an empty list, which flatMap drops.
  const written = fetched.mock.calls.flatMap(([url, init]) => {
    const body = typeof init?.body === 'string' && String(url).includes(':commit') ? init.body : ''
    return /cansanluong_workers|sanluong_nhansu/.exec(body)?.[0] ?? []
  })
  // If the import broke off between the two, the files would not yet claim the new team, and a
  // second import would still see the move as something to do.
  expect(written).toEqual(['cansanluong_workers', 'sanluong_nhansu'])
  press('Đóng')
})

// CN7 still stands archived in the register, while CN6 is known only from the list of old codes.
// Both lead to CN2.
test('a workbook with a code that was joined with another one is about the person under the present code', async () => {
  const { backend, get } = await start()
  backend.documents.set('cansanluong_workers/CN7', { idnhanvien: 'CN7', ten_nhanvien: 'Bình', la_archived: true })
  for (const idnhanvien of ['CN6', 'CN7'])
    backend.documents.set(`cansanluong_ma_cu/${idnhanvien}`, { idnhanvien, maMoi: 'CN2', at: '' })
  await CatalogCache.forget('cansanluong_workers')
  await loadMaster()
  const rows = ['Mã NV,Họ và tên,Điện thoại', 'CN7,Bình,0900', 'CN6,Bình,0911']
  const work = importHoso(new File([rows.join('\n')], 'a.csv', { type: 'text/csv' }))
  await vi.waitFor(() => expect(document.body.textContent).toContain('Mã CN7 nay là CN2'))
  press('📥 Import hồ sơ')
  await work
  // Both rows speak of the same person now, and the telephone number of the first one, 0900, is
  // what is stored.
  expect(get('sanluong_nhansu/CN2')).toMatchObject({ maNV: 'CN2', dienThoai: '0900' })
  // Neither a file nor a worker may come into being under an old code.
  expect([get('sanluong_nhansu/CN7'), get('cansanluong_workers/CN6')]).toEqual([null, null])
  press('Đóng')
})

test('whoever notes that somebody leaves the gardens hears that his account is still open', async () => {
  const { backend } = await start()
  // The account spells the code in small letters and the register in capitals; they are compared
  // through codeKey, while the message shows the spelling of the account.
  backend.documents.set('categoryPersonnel/binh', { hoTen: 'Bình', username: 'binh', employeeCode: 'cn2' })
  await CatalogCache.forget('categoryPersonnel')
  await storePersonnelFiles([{ maNV: 'CN2', ngayNghi: today() }])
  await vi.waitFor(() => expect(document.body.textContent).toContain('Tài khoản của Bình (cn2) vẫn đăng nhập được'))
  press('Đóng')
})

test('before two of one name become one, the office reads what speaks for two people', async () => {
  const { backend, get } = await start()
  // The same name in capitals, and the same day and month of birth eleven years apart: easily
  // taken for one person.
  const twin = { ten_nhanvien: 'AN', idphongban: 'V', idbophan: 'V1', ngay_sinh: '1996-05-15' }
  backend.documents.set('cansanluong_workers/CN3', { ...twin, idnhanvien: 'CN3' })
  backend.documents.update('cansanluong_workers/CN1', { ngay_sinh: '1985-05-15' })
  // Both were weighed on the same day, which one person under two codes would hardly be. This is
  // the second sign that the dialog has to give.
  for (const idnhanvien of ['CN1', 'CN3'])
    backend.documents.set(`cansanluong_weighings/${idnhanvien}`, { idnhanvien, ngay: today(), idphongban: 'V' })
  await CatalogCache.forget('cansanluong_workers')
  await loadMaster()
  publish({ CAN_EDIT: true })
  const merging = mergeWorkerStart('CN3')
  await vi.waitFor(() => expect(document.body.textContent).toContain('HAI NGƯỜI KHÁC NHAU'))
  // The s flag lets the dot run across line breaks, as the two signs may stand in different lines.
  expect(document.body.textContent).toMatch(/15\/05\/1985 và 15\/05\/1996.*cùng có phiếu cân ở 1 ngày/s)
  press('Hủy')
  await merging
  // Cancelled, so CN3 has not been put away as a double.
  expect(get('cansanluong_workers/CN3')).not.toHaveProperty('la_archived')
})

// One worker is followed through four saves: a first file, a correction made in an outdated form,
// a return, and a refused leaving day.
test('a file keeps what others changed meanwhile, and the register follows name and leaving day', async () => {
  const { backend, get } = await start()
  const file = await readPersonnelFile(workerById('CN1')!)
  expect(file.values).toMatchObject({ hoTen: 'An', ngayNghi: '2026-03-01', phongBan: 'Đội Veloa' })
  // A colleague creates the file while the form is open; the save must add to it and not replace
  // it.
  backend.documents.set('sanluong_nhansu/CN1', { maNV: 'CN1', idphongban: 'V', dienThoai: '0900' })
  Object.assign(file.values, { hoTen: 'Lê An', diaChi: 'Thôn 1 ', cccd: '009' })
  // The second row holds nothing but a space and is not stored.
  file.history.push({ tu: '01/2020', den: 'nay', nd: 'Cạo mủ' }, { tu: ' ', den: '', nd: '' })
  await savePersonnelFile(file)
  await settleLeaving(file)
  expect(get('sanluong_nhansu/CN1')).toMatchObject({
    dienThoai: '0900',
    hoTen: 'Lê An',
    diaChi: 'Thôn 1',
    ngayNghi: '2026-03-01',
    workHistory: [{ tu: '01/2020', den: 'nay', nd: 'Cạo mủ' }],
  })
  expect(get('sanluong_nhansu/CN1')).not.toHaveProperty('cccd')
  expect(get('sanluong_nhansu/CN1/private/info')).toMatchObject({ cccd: '009' })
  expect(get('cansanluong_workers/CN1')).toMatchObject({ ten_nhanvien: 'Lê An', ngay_nghi_viec: '2026-03-01' })
  // Whoever only corrects a telephone number does not take back what a colleague recorded meanwhile.
  const older = await readPersonnelFile(workerById('CN1')!)
  // The form in "older" still shows 2026-03-01. The day changes in the file and in the loaded
  // register, as if a colleague had recorded it and the list had caught up.
  backend.documents.update('sanluong_nhansu/CN1', { ngayNghi: '2026-04-30' })
  Object.assign(workerById('CN1')!, { ngay_nghi_viec: '2026-04-30' })
  older.values.dienThoai = '0911'
  await savePersonnelFile(older)
  await settleLeaving(older)
  // The later day stands: the untouched field of the form was not taken for a decision to go back
  // to 2026-03-01.
  expect(workerById('CN1')).toMatchObject({ ngay_nghi_viec: '2026-04-30' })

  // She comes back, and the office enters her new first day alone.
  const back = await readPersonnelFile(workerById('CN1')!)
  back.values.ngayChinhThuc = '2026-05-04'
  // Not awaited yet: the save stops at the question until the button is pressed.
  const saving = savePersonnelFile(back)
  await vi.waitFor(() => expect(document.body.textContent).toContain('Quay lại làm việc từ 04/05/2026?'))
  press('Đúng, làm lại')
  await saving
  // Her new first day lies after the old leaving day, so she had really left, and no old panels
  // are offered.
  await settleLeaving(back)
  expect(get('sanluong_nhansu/CN1')).toMatchObject({ ngayChinhThuc: '2026-05-04', ngayNghi: '' })
  expect(get('cansanluong_workers/CN1')).not.toHaveProperty('ngay_nghi_viec')
  // A leaving day typed in now that lies before the first day is refused at once, not taken for
  // another return.
  back.values.ngayNghi = '2026-05-03'
  await expect(savePersonnelFile(back)).rejects.toThrow('trước ngày làm việc chính thức')

  const row = (nd: string) => ({ tu: '', den: '', nd })
  // The row a was taken out here and "theirs" was added by somebody else; both changes hold, and
  // the own new row comes last.
  expect(mergedHistory([row('a'), row('b')], [row('b'), row('mine')], [row('a'), row('b'), row('theirs')])).toEqual(
    ['b', 'theirs', 'mine'].map(row),
  )
  // No ending, or an empty one, counts as jpg. Characters other than small letters and digits are
  // dropped, so "pn g" becomes png.
  expect(['Ảnh thẻ.JPG', 'photo', 'a.', 'x.pn g'].map(photoKind)).toEqual(['jpg', 'jpg', 'jpg', 'png'])
})

test('a photo and an export stay within the grant; no export without its entry in the log', async () => {
  const saved = vi.spyOn(excel, 'saveSheet').mockResolvedValue()
  const hr = { uid: 'hr', role: 'user' }
  // This user is no admin: the grant covers team V alone, with personal data.
  const { backend } = await start(hr, { hr: { scope: ['V'], pii: true } })
  const photo = new File(['x'], 'a.png', { type: 'image/png' })
  const file = await readPersonnelFile(workerById('CN1')!)
  await uploadHosoPhoto(file, photo)
  // CN1 had no file. The photo creates one that carries his team.
  expect(backend.documents.get('sanluong_nhansu/CN1')).toMatchObject({ photoUrl: file.photoUrl, idphongban: 'V' })
  // CN2 belongs to another team and CN9 does not exist; the storage refuses both by the path
  // alone, without the check in uploadHosoPhoto.
  for (const path of ['nhansu_photos/CN2/photo.png', 'nhansu_photos/CN9/photo.png'])
    await expect(uploadFile(path, photo)).rejects.toThrow('storage/unauthorized')
  await expect(uploadFile('nhansu_photos/CN1/x.html', new Blob(['x'], { type: 'text/html' }))).rejects.toThrow()
  // Older workers do not lie under their codes.
  const old = { id: 'w5', idnhanvien: 'CN5', ten_nhanvien: 'Cũ', idphongban: 'V' }
  backend.documents.set('cansanluong_workers/w5', old)
  // Saved without a change: the values filled in from the register still go into the new file,
  // which lies under the code CN5 and not under w5.
  await savePersonnelFile(await readPersonnelFile(old))
  expect(backend.documents.get('sanluong_nhansu/CN5')).toMatchObject({ hoTen: 'Cũ', idphongban: 'V' })

  const work = exportWorkersPII()
  press('🔒 Xuất PII')
  await work
  expect(saved.mock.calls[0]![0]).toHaveLength(2) // the heading, and the worker of the own team
  const entries = () => backend.documents.list<{ detail: object }>('sanluong_audit_log').map(({ data }) => data.detail)
  // Exactly one entry: neither worker opened above has a private part, so opening and saving their
  // files added nothing to the log.
  expect(entries()).toEqual([{ export: true, count: 1, withPii: 1 }])
})
