import { html } from 'lit-html'
import { expect, test, vi } from 'vitest'
import { redraw, show } from '#components/screens'
import { carbonApi } from '#nortanegreen/api/api'
import type { SignInState } from '#nortanegreen/api/contract'
import { frame } from './frame'
import { manHinh } from './screens'
import { pageContext, khiDoiDuLieu, khoiDong } from './shell'

const periods = [2024, 2025].map((id) => ({ id, ma: `K${id}`, ten: `Kỳ ${id}`, doanh_nghiep_id: 1, ky_du_lieu: '' }))
const phien: SignInState = {
  co_tai_khoan: true,
  nguoi_dung: { vai_tro: 'QUAN_TRI' } as never,
  quyen: [],
  duoc_tao_quan_tri: false,
}
const state = { phien, locked: false }
Object.assign(carbonApi, {
  phien: { trangThai: async () => state.phien },
  heThong: { thongTin: async () => ({}) },
  duAn: {
    danhSach: async () => periods,
    lay: async (id: number) => periods.find((one) => one.id === id),
    dangKhoa: async () => state.locked,
  },
  doanhNghiep: { danhSach: async () => [{ id: 1, ma: 'DN' }] },
  danhMuc: { lci: async () => [] },
  tinh: { chay: vi.fn(async () => ({})), dauVao: () => '' },
})
const ve = vi.fn(
  () =>
    html`<input id="tim" /><button id="sua-du-an">Sửa kỳ</button><button id="xoa">Xóa</button
      ><button id="csv">Xuất CSV</button>`,
)
manHinh.splice(0, Infinity, { khoa: 'thu', ten: 'Thử', ky: '', nhom: 'N', tai: async () => ({ thu: { ve } }) })

const closed = () => [...document.querySelectorAll<HTMLButtonElement>('#noi-dung button:disabled')].map(({ id }) => id)
const title = () => document.querySelector<HTMLElement>('#xoa')?.title
async function start(quyen: SignInState['quyen'], locked = false) {
  Object.assign(state, { phien: { ...phien, quyen }, locked })
  await khoiDong()
}

test('writing buttons follow the rights and the lock; a restart keeps the period, a change elsewhere what is typed', async () => {
  document.body.innerHTML = '<div id="page"></div>'
  show('page', frame)
  await start(['xuat'])
  expect([closed(), title()]).toEqual([['sua-du-an', 'xoa'], 'Tài khoản chỉ có quyền xem'])
  await pageContext.chonDuAn('2025')
  await start(['sua_du_lieu'], true)
  expect(pageContext.duAnId).toBe(2025)
  expect([closed(), title()]).toEqual([['sua-du-an', 'xoa'], 'Kỳ báo cáo đang khóa số liệu'])
  await start(['quan_tri', 'sua_du_lieu'], true)
  expect(closed()).toEqual(['xoa'])
  await start(['quan_tri', 'sua_du_lieu'])
  expect(closed()).toEqual([])
  manHinh[0]!.ten = 'Doanh nghiệp & kỳ' // a closed year is copied for the next one
  await start(['quan_tri', 'sua_du_lieu'], true)
  expect(closed()).toEqual([])
  manHinh[0]!.ten = 'Thử'
  await start(['quan_tri', 'sua_du_lieu'])

  document.querySelector<HTMLInputElement>('#tim')!.value = 'phân'
  await pageContext.veLai()
  expect(document.querySelector<HTMLInputElement>('#tim')!.value).toBe('phân')
  const dangSua = (pageContext.dangSua = vi.fn())
  ve.mockClear()
  khiDoiDuLieu()
  expect(dangSua).toHaveBeenCalledOnce()
  expect(ve).not.toHaveBeenCalled()
  state.locked = true // by a colleague, meanwhile
  pageContext.dangSua = null
  await pageContext.veLai()
  expect(closed()).toEqual(['xoa'])

  vi.mocked(carbonApi.tinh.chay).mockRejectedValueOnce(new Error('hỏng'))
  const before = pageContext.ketQua
  await pageContext.tinhLai()
  expect(pageContext.ketQua).toBe(before)
})

test('the result in front is called out of date when a colleague corrects a factor', async () => {
  await start(['xuat'])
  pageContext.dangSua = null
  await pageContext.tinhLai()
  const told = () => document.querySelector('#page')!.textContent.includes('Số liệu đã đổi từ lần tính này')
  expect(told()).toBe(false)
  const stood = vi.spyOn(carbonApi.tinh, 'dauVao').mockReturnValue('0,66 → 0,58')
  khiDoiDuLieu()
  await vi.waitFor(() => expect(told()).toBe(true))
  stood.mockRestore()
})

test('a screen that is pressed while the period is still being read waits for it', async () => {
  await start(['xuat'])
  const [screen, { lay }] = [manHinh[0]!, carbonApi.duAn]
  let answer = () => {}
  const line = new Promise<void>((done) => (answer = done))
  const nap = vi.fn(async () => {})
  screen.nap = nap
  carbonApi.duAn.lay = (id) => line.then(() => lay(id))
  const chosen = pageContext.chonDuAn('2024')
  pageContext.moManHinhTheoTen('Thử')
  await new Promise((done) => setTimeout(done, 20))
  expect(nap).not.toHaveBeenCalled()
  answer()
  await chosen
  expect(nap).toHaveBeenCalled()
  carbonApi.duAn.lay = lay
  delete screen.nap
})

test('without a period a screen says so; a database without an administrator opens for nobody', async () => {
  await pageContext.chonDuAn('')
  expect(document.querySelector('#noi-dung')!.textContent).toContain('Chưa chọn kỳ báo cáo')
  state.phien = { ...phien, co_tai_khoan: false }
  void khoiDong()
  const text = () => document.querySelector('#noi-dung')!.textContent
  await vi.waitFor(() => expect(text()).toContain('Chỉ quản trị viên của bộ ứng dụng'))
  expect(text()).not.toContain('Tạo tài khoản')
  redraw()
  expect(document.querySelector<HTMLElement>('#menu')!.inert).toBe(true)
})
