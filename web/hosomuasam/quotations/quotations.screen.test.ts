/*
 * Runs the quotation dialog, the file handling and the AI wording of a procurement package against
 * a test backend, with the AI's answers scripted. Each test calls begin, which seeds two equal
 * packages, sets the user and opens package a. The tests then call the feature functions directly
 * and look at page.package, at the stored records and at the text on the page. The open package is
 * shared state, which is why two tests open package b halfway: a result meant for a must not land
 * in b.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { scriptAnswers } from '#backend/outside/ai'
import { withBackend } from '#backend/testing'
import { drawNow } from '#components/screens'
import { goiMoi } from '#hosomuasam/core/package'
import { luuGoi, packageDraft, page } from '#hosomuasam/page'
import { moGoi } from '#hosomuasam/packages/open-package'
import type { ProcurementPackage } from '#records/procurement'
import { publish } from '#utils/modules'
import { aiSoanLyDo, undoReason } from '#hosomuasam/wording/ai-wording'
import { dinhKemTep, taiTepBaoGia, xoaTep } from './files'
import { moDocBaoGia } from './read-dialog'

// What is still to be saved must not meet the records of other tests.
afterAll(() => packageDraft.close())

const low = { uid: 'an', role: 'user', department: 'kh' } as const

/**
 * Both packages get the same content, so a test that moves from a to b can tell by a changed field
 * that something was written to the wrong one. Fields in more override the defaults.
 */
async function begin(more: Partial<ProcurementPackage> = {}) {
  const pack = { ...goiMoi(undefined, 'an', '2026-10-01'), _ver: 1, sua_boi: 'an', ten_goi: 'mua máy in', ...more }
  const backend = await withBackend(
    {
      'appPermissions/hosomuasam_department_access': { departments: ['kh'] },
      'hsms_goi/a': pack,
      'hsms_goi/b': pack,
    },
    { as: low },
  )
  publish({ currentUser: { ...low, id: 'an', hoTen: 'An' } })
  document.body.innerHTML = '<div id="dialogs"></div><div id="toasts"></div>'
  await moGoi('a')
  return backend
}
const text = () => document.body.textContent!
const press = (label: string) =>
  vi.waitFor(() => {
    // Screens are drawn on each try, since a dialog's button may appear after some awaited work.
    // The expect below throws until it does, which makes waitFor try again.
    drawNow()
    // Searching from the end takes the last button with this label in the document, when several
    // have it.
    const button = [...document.querySelectorAll('button')].reverse().find((one) => one.textContent?.trim() === label)
    expect(button, label).toBeTruthy()
    button!.click()
  })

const file = (name: string, type = 'application/pdf') => new File(['x'], name, { type })
/**
 * The numbers in tep count the files from 1, as the prompt lists them: [2] is the second file
 * given.
 */
const quoted = (tep: number[], don_vi: string, don_gia: number) => ({
  tep,
  don_vi,
  items: [{ ten: 'Máy in', dvt: 'cái', sl: 4, don_gia, vat_pct: 8 }],
})

test('read quotations go into the package with their files, and files leave it again', async () => {
  const { documents, files } = await begin()
  // Two files hold three quotations: the second file carries both Bình Minh and Cường, so its
  // proof must belong to columns 1 and 2.
  const answer = [quoted([1], 'An Phát', 500), quoted([2], 'Bình Minh', 520), quoted([2], 'Cường', 510)]
  const stop = scriptAnswers('hosomuasam', () => `\`\`\`json\n${JSON.stringify({ bao_gia: answer })}\n\`\`\``)
  moDocBaoGia('gop', [file('bao gia #1 [final].pdf'), file('hai báo giá.pdf')])
  await press('Áp dụng')
  stop()
  await vi.waitFor(() => expect(page.package!.tep_bg).toHaveLength(2))
  expect(text()).toContain('Đã điền 3 ô giá, thêm 1 dòng hàng.')
  expect(page.package!.items).toMatchObject([{ ten: 'Máy in', sl: 4, vat: 8, g: [500, 520, 510] }])
  expect(page.package!.tep_bg!.map(({ cot }) => cot)).toEqual([['0'], ['1', '2']])
  expect(page.package!.tep_bg![0]!.path).toMatch(/^hsms\/a\/\d+-bao_gia_1_final_\.pdf$/)
  // The saved record is read next, so the package has to be stored first.
  expect(await luuGoi()).toBe(true)

  const zipped = await taiTepBaoGia(documents.get<ProcurementPackage>('hsms_goi/a')!)
  expect(zipped.map(({ ten }) => ten)).toEqual([
    'Bao gia/BG1 - bao gia #1 [final].pdf',
    'Bao gia/BG2+BG3 - hai báo giá.pdf',
  ])
  const { path } = page.package!.tep_bg![1]!
  // A file shared by two columns loses just the one named. Taking away its last column would
  // remove the file itself, so that step waits for the person's answer, and the file is still
  // stored until then.
  xoaTep(1, '1')
  expect(page.package!.tep_bg![1]!.cot).toEqual(['2'])
  xoaTep(1, '2')
  expect(files.find(path)).toBeTruthy()
  await press('Gỡ file')
  await vi.waitFor(() => expect(files.find(path)).toBeNull())
  expect(documents.get<ProcurementPackage>('hsms_goi/a')!.tep_bg).toHaveLength(1)
})

test('a quotation without one thing of the package is told: its prices would go to other goods', async () => {
  await begin({ items: [{ ten: 'Tôn lạnh mạ màu', dvt: 'm²', sl: 320, g: [], dg: '' }] })
  const stop = scriptAnswers('hosomuasam', () => JSON.stringify({ bao_gia: [quoted([1], 'An Phát', 500)] }))
  moDocBaoGia('0', [file('a.pdf')])
  await vi.waitFor(() => {
    drawNow()
    expect(text()).toContain('có thể là báo giá của gói khác')
  })
  stop()
  await press('Đóng')
})

test('the AI words the reason; the earlier wording comes back, and another package gets nothing', async () => {
  await begin({ dn_lydo: 'Cũ', muc_dich: '' })
  let asked = ''
  const stop = scriptAnswers('hosomuasam', ({ text = '' }) => {
    asked = text
    return JSON.stringify({ ly_do: 'Mới', muc_dich: 'Phục vụ' })
  })
  const button = document.createElement('button')
  button.id = 'btnAiLyDo'
  await aiSoanLyDo(button)
  expect(asked).toContain('Tên gói thầu: mua máy in')
  expect(page.package).toMatchObject({ dn_lydo: 'Mới với các nội dung cụ thể như sau:', muc_dich: 'Phục vụ' })
  // The person edits one of the two fields after the AI. Undoing brings back the reason, but
  // leaves this newer text alone.
  page.package!.muc_dich = 'Khác'
  undoReason()
  expect([page.package!.dn_lydo, page.package!.muc_dich, page.formerReasons]).toEqual(['Cũ', 'Khác', []])
  // The package is switched while the answer is under way. Package b still reads “Cũ”, as seeded.
  const run = aiSoanLyDo(button)
  await moGoi('b')
  await run
  expect(page.package!.dn_lydo).toBe('Cũ')
  stop()
})

test('what does not belong into a package is refused', async () => {
  await begin()
  // 21 << 20 bytes is 21 MiB, which is over the limit for one file.
  const large = new File([new Uint8Array(21 << 20)], 'to.pdf', { type: 'application/pdf' })
  const photo = file('ảnh.jpg', 'image/jpeg')
  // The photo is third in the list and gets column “2”: the callback is given the place in the
  // original list, not among the files that were accepted.
  await dinhKemTep([large, file('a.txt', 'text/plain'), photo], (_, at) => [String(at)])
  expect(text()).toContain('2 file bị bỏ')
  expect(page.package!.tep_bg).toMatchObject([{ ten: 'ảnh.jpg', cot: ['2'] }])
  const storing = dinhKemTep([photo], ['0'])
  await moGoi('b')
  await storing
  expect([page.packageId, page.package!.tep_bg]).toEqual(['b', undefined])
  expect(text()).toContain('Bạn đã chuyển sang gói khác')
})
