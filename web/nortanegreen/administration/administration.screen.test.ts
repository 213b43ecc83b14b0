/*
 * Checks what is proposed for a following period, then drives the comparison screen and the sync
 * screen through a real DOM. Each screen test puts its stubs into carbonApi with Object.assign,
 * builds a page with pageWith, and loads and draws through veLai before it clicks. The stubs stay
 * in the shared carbonApi after a test, so a test has to set the calls it depends on. Answers that
 * arrive later are awaited with vi.waitFor.
 */
import { expect, test, vi } from 'vitest'
import { drawNow, show } from '#components/screens'
import { carbonApi } from '#nortanegreen/api/api'
import { changeText, soSanh } from '#nortanegreen/results/comparison-screen'
import type { Screen, ScreenContext } from '#nortanegreen/ui/screen'
import { doanKyMoi, doanMaKyMoi, nextPeriodName } from './period-forms'
import { dongBo } from './sync-screen'

/**
 * Line breaks and indents of the templates are folded into single blanks, so that the expected
 * texts can be written on one line.
 */
const text = (selector: string) => document.querySelector(selector)?.textContent.replace(/\s+/g, ' ').trim()
const click = (selector: string) => document.querySelector<HTMLElement>(selector)!.click()

/** A page with only this screen. */
function pageWith(screen: Screen) {
  // Loads before it draws, as ve reads what nap put into ctx. It may name ctx before its
  // declaration because it runs only after pageWith has returned.
  const veLai = async () => {
    await screen.nap?.(ctx)
    drawNow()
  }
  const ctx = {
    duAnId: 2025,
    veLai,
    tinhLai: vi.fn(veLai),
    // Runs the work at once and hands back its result, with no busy display in between.
    whileBusy: (work: () => unknown) => work(),
  } as unknown as ScreenContext
  document.body.innerHTML = '<main id="noi-dung"></main>'
  show('noi-dung', () => screen.ve(ctx))
  return ctx
}

// In '12025' the four digits 2025 follow another digit, so it is no year and stays as it is. No
// period at all gives an empty text.
test('a new period is proposed from the old one', () => {
  for (const [old, next] of [
    ['2025', '2026'],
    ['07/2024 – 06/2025', '07/2025 – 06/2026'],
    ['12025', '12025'],
    [null, ''],
  ] as const)
    expect(doanKyMoi(old)).toBe(next)
  expect([doanMaKyMoi('CFP-2025'), doanMaKyMoi('K1')]).toEqual(['CFP-2026', 'K1-2'])
  // 2024 and 2025 belong to the data and move on; 2018 follows a colon and 2020 isn't in
  // ky_du_lieu, so both stay.
  const named = { ten: 'Cao su 2024–2025 theo ISO 14067:2018, so với 2020', ky_du_lieu: '07/2024 – 06/2025' }
  expect(nextPeriodName(named)).toBe('Cao su 2025–2026 theo ISO 14067:2018, so với 2020')
})

test('the newest run is compared with the one before; a run with itself is refused', async () => {
  const run = (id: number) => ({ id, du_an_ma: `K${id}`, tinh_luc: '', cfp_binh_quan: 1 })
  const compare = vi.fn()
  Object.assign(carbonApi, { tinh: { danhSach: async () => [run(3), run(2), run(1)], soSanh: compare } })
  await pageWith(soSanh).veLai()
  const select = (id: string) => document.querySelector<HTMLSelectElement>(id)!
  expect([select('#ky-a').value, select('#ky-b').value]).toEqual(['2', '3'])
  select('#ky-a').value = '3'
  // Setting value from a script fires no event, so the screen would not learn of the choice
  // without this.
  select('#ky-a').dispatchEvent(new Event('change'))
  drawNow()
  click('#nut-so-sanh')
  drawNow()
  expect(text('#kq-so-sanh')).toBe('Hãy chọn hai mốc khác nhau.')
  expect(compare).not.toHaveBeenCalled()
  expect([changeText(null), changeText(5e-13), changeText(-5e-13)]).toEqual(['—', 'không đổi', 'không đổi'])
})

test('a changed shared copy is overwritten only when somebody says so', async () => {
  const state = { da_dang_nhap: true }
  const soLech = vi.fn(async () => ({ co_lech: false, them: 0, sua: 0, xoa: 0 }))
  const conflict = { da_day: false, so_ban_ghi: 0, xung_dot: { ly_do: 'Bình vừa sửa.', huong_dan: 'Kéo về trước.' } }
  // Answers by ep alone: a plain push is refused with the conflict, a forced one goes through.
  const dayLen = vi.fn(async (_: number, { ep }: { ep: boolean }) =>
    ep ? { da_day: true, so_ban_ghi: 1234 } : conflict,
  )
  Object.assign(carbonApi, {
    dongBo: { trangThai: async () => state, soLech, dayLen, keoVe: async () => ({ so_ban_ghi: 7 }) },
  })
  const ctx = pageWith(dongBo)
  await ctx.veLai()

  // Nothing differed when the screen was opened: no question; the other side refuses.
  click('#db-day')
  await vi.waitFor(() => expect(text('#db-ket-qua')).toContain('Chưa đẩy lên. Bình vừa sửa.'))
  click('#db-ket-qua button')
  await vi.waitFor(() =>
    expect(text('#db-ket-qua')).toBe('Đã đẩy lên NortaneGreen 1.234 bản ghi. Cả đội mở NortaneGreen là thấy ngay.'),
  )

  // Holds for the next load only. This time the difference is known beforehand, so the question
  // comes before any push.
  soLech.mockResolvedValueOnce({ co_lech: true, them: 1, sua: 2, xoa: 0 })
  await ctx.veLai()
  dayLen.mockClear()
  click('#db-day')
  expect(text('#lop-phu')).toContain('1 thêm, 2 sửa, 0 xóa')
  click('#xn-huy')
  // Lets the code waiting for the cancelled question run on, otherwise the next line would prove
  // nothing.
  await Promise.resolve()
  expect(dayLen).not.toHaveBeenCalled()

  soLech.mockRejectedValueOnce(new Error('mất mạng'))
  await ctx.veLai()
  expect(text('#noi-dung')).toContain('mất mạng')
  click('#db-keo')
  click('#xn-ok')
  await vi.waitFor(() => expect(text('#db-ket-qua')).toContain('Đã kéo về 7 bản ghi'))
  expect(ctx.tinhLai).toHaveBeenCalledWith(false)

  // The stub of trangThai returns this same object, so the change is seen at the next load.
  state.da_dang_nhap = false
  await ctx.veLai()
  click('#db-vao')
  drawNow()
  expect(text('#db-loi')).toBe('Nhập đủ email và mật khẩu')
})
