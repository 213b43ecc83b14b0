/*
 * Draws the wallet settings and the nozzle table on one page over a test backend, and checks that
 * saving either one merges with what was stored after it was read. Both forms are opened first,
 * then the documents are changed behind their backs, and only then is something edited and saved.
 * That order is what makes the forms hold outdated values.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { drawNow, show } from '#components/screens'
import { publish } from '#utils/modules'
import { addDays, today } from '#utils/dates'
import { page } from '#nhienlieu/page'
import * as source from '#nhienlieu/catalogue/source'
import * as settings from './settings'

test('what a colleague saved meanwhile stays, and a nozzle that is taken out is gone', async () => {
  const start = addDays(today(), -10)
  const type = { loaiId: 1, ten: 'DO' }
  // Nozzle 3 is reported by the station but has no fuel type yet.
  const { documents } = await withBackend({
    'nhienLieuDanhMuc/vi': { quanLy: ['a', 'b'], ngayBatDau: start, hanMucUngMacDinh: 50 },
    'nhienLieuDanhMuc/ips': { nguon: 'ips', voi: { 1: type, 2: type } },
    'nhienLieuMeta/ipsTrangThai': { voi: { 1: {}, 2: {}, 3: {} } },
  })
  publish({ currentUser: { id: 'tester', uid: 'tester', role: 'admin', name: 'Tester' } })
  page.tomTat = { dsLoai: [{ id: 1, ten: 'DO' }] }
  document.body.innerHTML =
    '<div id="page"><div id="wallets"></div><div id="nozzles"></div></div><div id="dialogs"></div>'
  show('wallets', settings.view)
  show('nozzles', source.view)
  await Promise.all([settings.open(), source.open()])
  drawNow()

  // The form still holds a, b and 50 at this point.
  documents.update('nhienLieuDanhMuc/vi', { quanLy: ['a', 'b', 'c'], hanMucUngMacDinh: 80 })
  document.querySelector<HTMLElement>('[aria-label="Bỏ a"]')!.click()
  const day = document.querySelector<HTMLInputElement>('#tlNgayBatDau')!
  // One day before the stored start, eleven days back, must be refused.
  day.value = addDays(start, -1)
  await settings.luuThietLap()
  expect(document.body.textContent).toContain('Chỉ chọn được từ hôm kia trở đi')
  // Back at the stored day, so no question is asked. Shown a, b, edited to b, stored a, b, c gives
  // b, c; the untouched 50 gives way to 80.
  day.value = start
  await settings.luuThietLap()
  expect(documents.get('nhienLieuDanhMuc/vi')).toMatchObject({
    quanLy: ['b', 'c'],
    ngayBatDau: start,
    hanMucUngMacDinh: 80,
    nguoiSua: 'Tester',
  })

  documents.update('nhienLieuDanhMuc/ips', { 'voi.3': type })
  const choice = document.querySelector<HTMLSelectElement>('[data-voi="2"] select')!
  // The empty choice takes nozzle 2 out of the table.
  choice.value = ''
  choice.dispatchEvent(new Event('change'))
  drawNow()
  document.querySelector<HTMLElement>('#btLuuVoi')!.click()
  // The click returns no promise, so the toast is the sign that saving is done.
  await vi.waitFor(() => expect(document.body.textContent).toContain('Đã lưu bảng vòi'))
  expect(documents.get('nhienLieuDanhMuc/ips')).toMatchObject({ nguon: 'ips' })
  // `toEqual` is needed here, as `toMatchObject` would let a left-over nozzle 2 pass.
  expect(documents.get<{ voi: object }>('nhienLieuDanhMuc/ips')!.voi).toEqual({ 1: type, 3: type })
})
