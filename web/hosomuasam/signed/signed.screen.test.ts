/*
 * Drives signed copies of a package from upload to removal against a test backend, and checks the
 * package open on the page as well as what was stored. `begin` stores packages a and b, installs
 * the scripted reply and opens a. A test sets `answer` before its upload, because the reading that
 * follows takes the reply from there. Uploading resolves before that reading is done, so states
 * are waited for. The tests share `page.package`, `answer` and the document body, and the draft is
 * closed after each one.
 */
import { afterAll, afterEach, expect, test, vi } from 'vitest'
import { scriptAnswers } from '#backend/outside/ai'
import { withBackend } from '#backend/testing'
import { drawNow } from '#components/screens'
import { goiMoi } from '#hosomuasam/core/package'
import { trangThaiBanKy } from '#hosomuasam/core/signed-status'
import { vanBanCuaGoi } from '#hosomuasam/core/document-sets'
import { moGoi } from '#hosomuasam/packages/open-package'
import { luuGoi, packageDraft, page } from '#hosomuasam/page'
import { templateFile } from '#hosomuasam/templates/index'
import type { ProcurementPackage, SignedCopy } from '#records/procurement'
import { publish } from '#utils/modules'
import { apDungDaKy, openCollation } from './collation-dialog'
import { htmlGoiYEo, openEoffice, napGoiYEo } from './eoffice'
import { moBanKy, taiBanKy, taiTepDaKy, xoaBanKy } from './files'
import { phanTichDaKy } from './read'

const low = { uid: 'an', role: 'user', department: 'kh' } as const
const tm = '02-thu-moi-bao-gia'

// Pages get the templates from the server's folder.
vi.mock(import('#hosomuasam/documents/templates'), async (original) => ({
  ...(await original()),
  layKhuon: async (key) => templateFile(key).buffer,
}))

let scripted: (() => void) | undefined
afterAll(() => scripted?.())

async function begin(more: Record<string, object> = {}) {
  const pack: ProcurementPackage = {
    ...goiMoi(undefined, 'an', '2026-10-01'),
    _ver: 1,
    sua_boi: 'an',
    ten_goi: 'mua máy in',
  }
  const backend = await withBackend(
    {
      'appPermissions/hosomuasam_department_access': { departments: ['kh'] },
      'hsms_goi/a': pack,
      'hsms_goi/b': pack,
      ...more,
    },
    { as: low },
  )
  // Installed by the first test alone. The callback reads `answer` when it is called, so assigning
  // a new object is enough to change the reply.
  scripted ??= scriptAnswers('hosomuasam', () => JSON.stringify(answer))
  publish({ currentUser: { ...low, id: 'an', hoTen: 'An' } })
  document.body.innerHTML = '<div id="dialogs"></div><div id="toasts"></div>'
  await moGoi('a')
  return backend
}
afterEach(() => {
  packageDraft.close() // else the next test would be asked what to do with it
})

const text = () => document.body.textContent!
const press = (label: string) =>
  vi.waitFor(() => {
    drawNow()
    const button = [...document.querySelectorAll('button')].reverse().find((one) => one.textContent?.trim() === label)
    expect(button, label).toBeTruthy()
    button!.click()
  })
const file = (name: string, type = 'application/pdf', size = 1) => new File([new Uint8Array(size)], name, { type })
const copyOf = (template = tm) => page.package!.da_ky[template] as SignedCopy
/**
 * Worked out afresh at each call, not taken from the states remembered for drawing.
 */
const status = () =>
  trangThaiBanKy(
    page.package!,
    vanBanCuaGoi(page.package!).find(({ template }) => template === tm)!,
  ).ma

let answer: object = {}
const signed = { nguoi_ky: [{ chuc_danh: 'Tổng Giám đốc', ten: 'Phan Quốc Trị' }] }

test('a signed copy is stored, read, compared, applied, replaced and removed', async () => {
  const { documents, files } = await begin()
  answer = { ...signed, ngay: '2026-10-07', han_nhan: '2026-10-12' }
  // The first is refused for its kind, the second for being one byte above 20 MB. The PDF accepted
  // with them has an empty type too, so the ending of its name decides, even in capitals.
  const refused = [file('a.docx', 'application/msword'), file('to.pdf', '', 20 * 1024 * 1024 + 1)]
  expect(await taiBanKy(tm, [...refused, file('Thư mời #1.PDF', '')])).toBe(true)
  expect(text()).toContain('2 file bị bỏ: chỉ nhận PDF / ảnh, tối đa 20 MB mỗi file')
  expect(copyOf().tep).toMatchObject([{ ten: 'Thư mời #1.PDF', kieu: 'application/pdf' }])
  // The path loses the blanks and the # of the chosen name, which `ten` keeps unchanged.
  expect(copyOf().tep[0]!.path).toMatch(/^hsms\/a\/ky-02-thu-moi-bao-gia-\d+-Thư_mời_1.PDF$/)
  await vi.waitFor(() => expect(status()).toBe('lech'))
  // The lesson is written once, and known to all.
  await vi.waitFor(() =>
    expect(documents.get(`hsms_kinh_nghiem/a_${tm}`)).toMatchObject({ ngay_ky: '2026-10-07', boi: 'an' }),
  )

  openCollation(tm)
  await press('Áp dụng mục đã tích')
  expect([page.package!.ngay.tm, page.package!.tm.han, status()]).toEqual(['2026-10-07', '2026-10-12', 'hop_le'])
  expect(text()).toContain('Đã sửa 2 mục theo bản ký. Văn bản tiếp theo tải ra sẽ theo bản ký.')
  await press('↩ Hoàn tác')
  // Undoing restores the missing date as undefined, and the copy differs from the package again.
  expect([page.package!.ngay.tm, status()]).toEqual([undefined, 'lech'])
  apDungDaKy(tm, [])
  expect(text()).toContain('Chưa tích mục nào')
  // With `true` the corrections are applied straight away, without the dialog.
  expect(await phanTichDaKy(tm, [], true)).toBe(true)
  expect([page.package!.ngay.tm, status()]).toEqual(['2026-10-07', 'hop_le'])

  // What a later signed copy has corrected since stays.
  const hd = '12-hop-dong'
  // Stands for a later paper that has set the deadline to 20 October. Reading the earlier letter
  // again still finds 12 October, which must not win.
  const change = { path: 'tm.han', nhan: '', app: '', ky: '', gt: '2026-10-20', cu: null }
  page.package!.da_ky[hd] = { ...copyOf(), ap_dung: { ds: [change] } }
  page.package!.tm.han = '2026-10-20'
  page.package!.nguoi_ky.tgd.ten = 'Lý Thị Thanh Tâm' // signs what follows
  expect(await phanTichDaKy(tm, [], true)).toBe(true)
  expect([page.package!.tm.han, status()]).toEqual(['2026-10-20', 'hop_le'])
  // This entry was spread from the letter's copy and names the same files; left in place, it would
  // also keep `da_ky` from being empty at the end.
  delete page.package!.da_ky[hd]

  // The old file stays as long as the stored package names it.
  const { path } = copyOf().tep[0]!
  // Not awaited yet: the upload waits for the button pressed on the next line, so awaiting it here
  // would hang.
  const replacing = taiBanKy(tm, [file('mới.pdf'), file('trang 2.jpg', 'image/jpeg')])
  await press('Thay bản ký')
  expect(await replacing).toBe(true)
  await vi.waitFor(() => expect(files.find(path)).toBeNull())
  expect(documents.get<ProcurementPackage>('hsms_goi/a')!.da_ky[tm]).toMatchObject({
    tep: [{ ten: 'mới.pdf' }, { ten: 'trang 2.jpg' }],
  })
  // Also once its procedure asks for no such paper any more.
  expect((await taiTepDaKy({ ...page.package!, hinh_thuc: 'duoi_50' })).map(({ ten }) => ten)).toEqual([
    'Da ky/02 - Thư mời báo giá (1).pdf',
    'Da ky/02 - Thư mời báo giá (2).jpg',
  ])
  void moBanKy(tm)
  await press('Đóng')

  const [gone, last] = copyOf().tep
  // One file is already gone from storage; removing the copy must still delete the other and clear
  // the entry.
  await files.remove(gone!.path)
  xoaBanKy(tm)
  await press('Gỡ bản ký')
  await vi.waitFor(() => expect(files.find(last!.path)).toBeNull())
  expect(documents.get<ProcurementPackage>('hsms_goi/a')!.da_ky).toEqual({})
})

test('a paper of another kind corrects nothing; what comes for another package is dropped', async () => {
  await begin()
  // `khop_loai: false` outweighs the date in the same reply: even applying straight away leaves
  // `ngay.tm` unset.
  answer = { ...signed, khop_loai: false, ngay: '2026-10-07' }
  await taiBanKy(tm, [file('a.pdf')])
  await vi.waitFor(() => expect(status()).toBe('sai_loai'))
  await phanTichDaKy(tm, [], true)
  expect(page.package!.ngay.tm).toBeUndefined()
  await luuGoi()
  // Left running while b is opened. The upload then answers false, and b must not receive the copy
  // meant for a.
  const storing = taiBanKy('01-giay-de-nghi', [file('a.pdf')])
  await moGoi('b')
  expect(await storing).toBe(false)
  expect([page.packageId, page.package!.da_ky]).toEqual(['b', {}])
})

test('a signed copy that comes after the payment changes what is still open, and no more', async () => {
  const { documents } = await begin()
  answer = { ...signed, ngay: '2026-10-07', han_nhan: '2026-10-12' }
  await taiBanKy(tm, [file('a.pdf')])
  await vi.waitFor(() => expect(status()).toBe('lech'))
  // Recorded as a correction from 20 to 15. Undoing it would put 20 back, so the 15 stored at the
  // end shows that the undo changed nothing.
  const change = { path: 'hd.tg', nhan: '', app: '', ky: '', gt: 15, cu: 20 }
  copyOf().ap_dung = { ds: [change] }
  copyOf().ai!.sua_doi_xem = [{ cu: 'mua máy in', moi: 'mua máy in màu' }]
  page.package!.thanh_toan = { xong: true }
  openCollation(tm)
  await press('↩ Hoàn tác')
  await press('Sửa câu chữ đã tích')
  await vi.waitFor(() => expect(text()).toContain('Giữ nguyên: gói đã thanh toán xong'))
  // The date of the letter was still empty, so it is filled in even after the payment, while the
  // name of the package stays.
  await press('Áp dụng mục đã tích')
  expect(await luuGoi()).toBe(true)
  const replacing = taiBanKy(tm, [file('mới.pdf')])
  await press('Thay bản ký')
  // Confirming in the dialog is not enough once the payment is done: the upload answers false and
  // a.pdf remains.
  expect(await replacing).toBe(false)
  expect(await luuGoi()).toBe(true)
  expect(copyOf().tep).toMatchObject([{ ten: 'a.pdf' }])
  expect(documents.get('hsms_goi/a')).toMatchObject({
    ten_goi: 'mua máy in',
    hd: { tg: 15 },
    ngay: { tm: '2026-10-07' },
  })
})

test('letters of the e-office: searched once, taken as signed copies, or away', async () => {
  const letter = {
    trich_yeu: 'Thư mời báo giá mua máy in',
    trang_thai: 'Đã phát hành',
    ngay: '07/10/2026',
    file: 'eoffice/1.pdf',
  }
  const backend = await begin({
    'eofficeLetters/1': letter,
    'eofficeLetters/2': { ...letter, trich_yeu: 'Báo cáo tháng' },
  })
  await backend.files.put('eoffice/1.pdf', 'x', 'application/pdf')
  // No dates in this reply, so nothing differs from the package and the state becomes hop_le
  // without any correction.
  answer = signed
  await napGoiYEo()
  expect(JSON.stringify(htmlGoiYEo(tm))).toContain('Đã phát hành')
  openEoffice(tm)
  await press('Lấy bản ký')
  await vi.waitFor(() =>
    expect(copyOf()).toMatchObject({ eoffice: { id: '1' }, tep: [{ ten: 'Thư mời báo giá mua máy in.pdf' }] }),
  )
  await vi.waitFor(() => expect(status()).toBe('hop_le'))
  await luuGoi()
  backend.documents.set('appConfig/eofficeThu', { fail: 'eOffice đang bảo trì' })
  await moGoi('b')
  await napGoiYEo()
  expect(text()).toContain('eOffice đang bảo trì')
})
