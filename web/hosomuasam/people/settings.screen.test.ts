import { afterAll, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { page } from '#hosomuasam/page'
import { ref, storage, uploadBytes } from '#utils/server/files'
import { publish } from '#utils/modules'
import { taiNhanSu } from './personnel'
import { moCauHinh } from './settings'

// The page reads them once; other tests may have done so.
const before = { departments: page.departments, people: page.people, settings: page.settings }
afterAll(() => Object.assign(page, before))

const records = {
  'appPermissions/hosomuasam_department_access': { departments: ['kh'] },
  'categoryDepartments/kh': { name: 'Phòng Kế hoạch', code: 'KHVT' },
}
const people = {
  departments: ['Kế hoạch', 'Hành chính'].map((ten, at) => ({
    id: ['kh', 'hc'][at]!,
    ma: ['KHVT', 'HC'][at]!,
    ten,
    ten_day: `Phòng ${ten}`,
    thu_tu: at,
  })),
  people: [
    { id: 'an', ten: 'Lê An', xh: 'Bà', positions: [{ cv: 'Trưởng phòng', phong: 'Phòng Hành chính', dept: 'hc' }] },
  ],
}
const field = (selector: string) => document.querySelector<HTMLInputElement>(`.modal ${selector}`)!
const type = async (selector: string, value: string) => {
  await vi.waitFor(() => expect(field(selector)).toBeTruthy())
  field(selector).dispatchEvent(new Event('pointerdown', { bubbles: true })) // a select's options are all there then
  field(selector).value = value
  field(selector).dispatchEvent(new Event(selector.startsWith('select') ? 'change' : 'input', { bubbles: true }))
}
const press = (label: string) =>
  [...document.querySelectorAll('button')].find((one) => one.textContent?.trim().startsWith(label))!.click()

test('settings: an administrator writes what he changed; a department keeps only its own signers', async () => {
  const { documents } = await withBackend({
    ...records,
    'hsms_cau_hinh/chung': {
      dieule_ngay: '2025-06-20',
      tm_dt: '1',
      kh_ms: { so: '7', ngay: '2026-01-05', nam: '2026' },
    },
  })
  publish({ currentUser: { id: 'admin', uid: 'admin', role: 'admin' } })
  await taiNhanSu()
  Object.assign(page, people)
  page.settings = { ...page.settings, ...documents.get<object>('hsms_cau_hinh/chung') }
  await moCauHinh()
  documents.set('hsms_cau_hinh/chung', { ...documents.get<object>('hsms_cau_hinh/chung'), tm_dt: '2' }) // a colleague
  await type('[data-ch=dieule_ngay]', '')
  await type('[data-ch="kh_ms.ngay"]', '5/10')
  await type('[data-ch=cty_dc]', ' Số 1 ')
  press('Lưu cấu hình')
  await vi.waitFor(() => expect(document.querySelector('.modal')).toBeNull())
  expect(documents.get('hsms_cau_hinh/chung')).toMatchObject({
    dieule_ngay: '2025-06-20',
    tm_dt: '2',
    cty_dc: 'Số 1',
    kh_ms: { so: '7', ngay: '', nam: '2026' },
  })
  expect(document.body.textContent, 'a day without a year is not lost in silence').toContain('Chưa lưu ngày “5/10”')

  await withBackend(records, { as: { uid: 'u', role: 'user', department: 'kh' } })
  publish({ currentUser: { id: 'u', uid: 'u', role: 'user', department: 'kh' } })
  await moCauHinh()
  expect(document.querySelector('.modal-footer')!.textContent!.trim()).toBe('Đóng')
  expect(document.querySelector('.modal')!.textContent, 'two departments are too few').toContain('phòng đã có Mã')
  await type('select[data-tp=pb][data-tp-f=phong]', 'hc')
  await vi.waitFor(() => expect(field('[data-tp=pb][data-tp-f=ten]').value).toBe('Lê An'))
  expect(document.querySelector('[data-tp-luu]')).toBeNull()
  press('Đóng')
  await expect(uploadBytes(ref(storage, 'hsmskhuon/12-hop-dong/a.docx'), new Uint8Array(2))).rejects.toThrow()
})
