/*
 * Plays two long stories through the page itself: entering quantities into a template, and
 * importing a workbook. Server calls are replaced by putting stubs into the shared carbonApi
 * object, and the screens are driven by clicks and events on their elements. Within a story each
 * step builds on the state left by the one before, so the order of the lines matters. Drawing is
 * forced with drawNow where the next step needs the result at once.
 */
import { expect, test, vi } from 'vitest'
import { drawNow, show } from '#components/screens'
import { carbonApi } from '#nortanegreen/api/api'
import type { ListedLine } from '#nortanegreen/api/contract'
import type { ScreenContext } from '#nortanegreen/ui/screen'
import { moNhapSoLieu } from './entry-grid'
import { nhapExcel } from './import-screen'

/**
 * White space is folded, so line breaks inside the templates do not matter to the comparisons.
 */
const text = (selector: string) => document.querySelector(selector)?.textContent.replace(/\s+/g, ' ').trim()
const element = <Kind extends HTMLElement = HTMLElement>(selector: string) => document.querySelector<Kind>(selector)!
/**
 * Holds just the members these screens use, hence the cast; whileBusy runs the work directly.
 */
const ctx = (more: object) =>
  ({
    duAnId: 2025,
    whileBusy: (work: () => unknown) => work(),
    veLai: vi.fn(),
    tinhLai: vi.fn(async () => {}),
    ...more,
  }) as unknown as ScreenContext

test('a template is written from its preview; what somebody else changed meanwhile waits in the grid', async () => {
  // Each load returns these same objects, so changing them further down plays the part of the
  // server.
  const lines = [1, 2].map((id) => ({ id, ten_vat_tu: `V${id}`, so_luong: id }) as ListedLine)
  const ghi = vi.fn(async () => ({ da_ghi: 1, bo_qua: 0, chi_tiet: [], xung_dot: [2] }))
  const left = vi.fn()
  Object.assign(carbonApi, { bieuMau: { dong: async () => lines, ghi, coMat: () => left } })
  const page = ctx({ templates: [{ id: 5, ma: 'BM-5', ten: 'Phân bón' }] })
  // Setting the value alone tells the screen nothing; the input event does, and drawNow draws the
  // outcome at once.
  const type = (id: number, value: string) => {
    const cell = element<HTMLInputElement>(`[data-dong="${id}"]`)
    cell.value = value
    cell.dispatchEvent(new Event('input'))
    drawNow()
  }
  await moNhapSoLieu(page, 5)
  type(1, 'ba')
  type(2, '1.500')
  element('#bm-ghi').click()
  // The wrong entry keeps the form open, so it still listens for changes of others.
  expect(text('.k-problem')).toBe('✕ 1 ô không phải số: V1')
  expect(page.dangSua).toBeTypeOf('function')
  // An empty cell is a valid entry, which is sent as null below.
  type(1, '')
  element('#bm-ghi').click()
  // Opening the preview has closed the form: listening has ended and the presence was given up
  // once.
  expect([page.dangSua, left.mock.calls.length]).toEqual([null, 1])
  expect(text('#lop-phu')).toContain('Xem lại 1 dòng lệch khoảng mười lần trở lên: V2 (2 → 1.500)')
  element('#bm-xac-nhan').click()
  await vi.waitFor(() => expect(text('#lop-phu')).toContain('Đã ghi 1 dòng'))
  expect(text('#lop-phu')).toContain('1 dòng vừa bị người khác đổi nên chưa ghi: V2')
  // The lines have no unit here; toHaveBeenCalledWith ignores properties that are undefined.
  expect(ghi).toHaveBeenCalledWith(
    5,
    [
      { id: 1, so_luong: null, cu: 1 },
      { id: 2, so_luong: 1500, cu: 2 },
    ],
    null,
  )
  Object.assign(lines[0]!, { so_luong: null })
  Object.assign(lines[1]!, { so_luong: 7 })
  element('#ht-dong').click()
  await moNhapSoLieu(page, 5)
  // The refused entry is still there and is marked against the 7.
  expect(element<HTMLInputElement>('[data-dong="2"]').value).toBe('1.500')
  expect(document.querySelectorAll('.dong-xung-dot')).toHaveLength(1)
  element('#bm-lay-tat-ca').click()
  drawNow()
  expect(text('#bm-tom-tat')).toBe('Chưa có thay đổi')

  // Over a slow network the form is open again before the answer comes.
  let answer = (_report: object) => {}
  // The answer is held back until the test gives it, which allows a new form to be opened first.
  ghi.mockImplementationOnce(() => new Promise<any>((done) => (answer = done)))
  type(1, '8')
  element('#bm-ghi').click()
  element('#bm-xac-nhan').click()
  // Leaves the preview while the writing is still under way.
  element('#ht-dong').click()
  await moNhapSoLieu(page, 5)
  type(2, '9')
  answer({ da_ghi: 1, bo_qua: 0, chi_tiet: [], xung_dot: [] })
  // Gives the awaits after the answer time to run; the new form and its 9 must survive them.
  await new Promise((done) => setTimeout(done, 50))
  drawNow()
  expect(element<HTMLInputElement>('[data-dong="2"]')?.value).toBe('9')
  element('#ht-dong').click()
})

test('an import maps each sheet for itself, draws 500 rows and writes all of them, once', async () => {
  document.body.innerHTML = '<main id="noi-dung"></main>'
  HTMLElement.prototype.scrollIntoView = () => {}
  // The second argument is the column suggested for the field ten: 0 on the first sheet, 1 on the
  // second.
  const sheet = (ten: string, at: number) => ({
    ten,
    so_dong: 9,
    dong_tieu_de: null,
    cot: [0, 1].map((chi_so) => ({ chi_so, chu_cai: 'AB'[chi_so]!, tieu_de: 'Cột' })),
    goi_y: { ten: at },
    xem_truoc: [],
  })
  // More rows than are drawn, to show that the limit of 500 concerns the display and not the
  // writing.
  const dong = Array.from({ length: 1200 }, (_, at) => ({
    dong_nguon: at,
    ten_vat_tu: 'V',
    so_luong: at,
    canh_bao: [],
  }))
  const tom_tat = { so_dong_hop_le: 1200, so_dong_loi: 0, so_canh_bao: 0, thieu_ef: 0 }
  const write = vi.fn(async () => ({ da_them: 1200, dia_diem_moi: [], san_pham_thieu: ['X9'] }))
  const analyse = vi.fn(async () => ({ tom_tat, loi: [], dong }))
  Object.assign(carbonApi, {
    danhMuc: {
      sanPham: async () => [{ ma: 'SVR3L' }],
      // One line from the same source, and one from a copy of the file that equals row 7 of the
      // import in name and quantity.
      lci: async () => [{ nguon_import: 'a.xlsx' }, { nguon_import: 'a (1).xlsx', ten_vat_tu: 'V', so_luong: 7 }],
    },
    tep: { chonTepNhap: async () => ({ toString: (): string => 'C:\\so\\a.xlsx' }) },
    nhap: {
      truongDich: async () => [{ ma: 'ten', nhan: 'Tên', bat_buoc: true }],
      docCauTruc: async () => ({ sheet: [sheet('Một', 0), sheet('Hai', 1)] }),
      phanTich: analyse,
      ghi: write,
    },
  })
  const page = ctx({})
  // Called again later, this also plays a reload after changes by others.
  const open = async () => {
    await nhapExcel.nap!(page)
    show('noi-dung', () => nhapExcel.ve(page))
    drawNow()
  }
  const choose = (selector: string, value: string) => {
    const field = element<HTMLSelectElement>(selector)
    field.value = value
    field.dispatchEvent(new Event('change'))
    drawNow()
  }
  await open()
  element('#nut-chon-tep').click()
  await vi.waitFor(() => expect(element<HTMLInputElement>('#nguon-import').value).toBe('a.xlsx'))
  choose('.chon-cot', '1')
  choose('#chon-sheet', 'Hai')
  choose('#chon-sheet', 'Một')
  // Going to the other sheet and back restores the suggested column 0 in place of the chosen 1.
  expect(element<HTMLSelectElement>('.chon-cot').value).toBe('0')
  // A blank source falls back to the file name, as the written options show.
  element<HTMLInputElement>('#nguon-import').value = ' '
  element('#nut-phan-tich').click()
  await vi.waitFor(() => expect(text('#nut-ghi')).toBe('Ghi 1200 dòng vào kỳ báo cáo'))
  expect(analyse.mock.calls).toMatchObject([
    [{}, { sheet: 'Một', anh_xa: { ten: 0 }, lop: 'NM_NGUON', quy_tac_phan_bo: 'TRUC_TIEP', ma_san_pham: ['SVR3L'] }],
  ])
  expect(document.querySelectorAll('#khu-buoc3 tbody tr')).toHaveLength(500)
  expect(text('#khu-buoc3 .form-check')).toContain('đang có 1 dòng từ nguồn “a.xlsx”')
  expect(text('#khu-buoc3')).toContain('1 dòng giống hệt dòng đã có trong kỳ (nguồn “a (1).xlsx”)')
  element('#nut-ghi').click()
  await vi.waitFor(() => expect(text('#ket-qua-ghi')).toContain('1 mã sản phẩm không khớp danh mục (X9)'))
  expect(write).toHaveBeenCalledWith(2025, dong, { nguon_import: 'a.xlsx', thay_the: true, nguoi: 'app' })
  const closed = () => element<HTMLButtonElement>('#nut-ghi').disabled
  await open() // others have changed something: the screen stays
  // The rows are written, so a reload must not offer them a second time. A fresh page, just below,
  // opens the button again.
  expect(closed()).toBe(true)
  document.body.innerHTML = '<main id="noi-dung"></main>'
  await open()
  expect(closed()).toBe(false)

  // Each sheet is a source of its own: the next one does not replace it.
  Object.assign(carbonApi.danhMuc, { lci: async () => [] })
  document.body.innerHTML = '<main id="noi-dung"></main>'
  await open()
  expect(element<HTMLInputElement>('#nguon-import').value).toBe('a.xlsx · Một')

  // The corrected workbook, downloaded again, takes the place of the first one.
  Object.assign(carbonApi.danhMuc, { lci: async () => [{ nguon_import: 'a.xlsx' }] })
  Object.assign(carbonApi.tep, { chonTepNhap: async () => ({ toString: (): string => 'a (2).xlsx' }) })
  await open()
  element('#nut-chon-tep').click()
  await vi.waitFor(() => expect(text('#noi-dung')).toContain('a (2).xlsx'))
  // The number of the copy is dropped, so the source is the one already present.
  expect(element<HTMLInputElement>('#nguon-import').value).toBe('a.xlsx')
})
