/*
 * Plays through the register's form in a page: the hotspot is drawn as unjudged, its button opens
 * the form, and saving must be refused because the server's list already holds a judgement.
 */
import { expect, test, vi } from 'vitest'
import { drawNow, show } from '#components/screens'
import { carbonApi } from '#nortanegreen/api/api'
import type { ScreenContext } from '#nortanegreen/ui/screen'
import { soRaSoat } from './register-screen'

test('a hotspot that a colleague has judged meanwhile gets no second entry', async () => {
  document.body.innerHTML = '<main id="noi-dung"></main><div id="dialogs"></div>'
  const hotspot = { ma_san_pham: 'A', ten_san_pham: 'A', tieu_de: 'Urê', muc: 'DO', ly_do_muc: '' }
  const ketQua = { san_pham: [{ ma: 'A', nhan: 'A' }], phan_tich_ra_soat: { hotspot: [hotspot] } }
  // reviewRecords is empty while raSoat answers with a record, so the page cannot know of the
  // colleague's entry until it saves. The differing capitals check the key as well.
  const ctx = { duAnId: 2025, ketQua, reviewRecords: [], veLai: vi.fn() } as unknown as ScreenContext
  const add = vi.fn()
  Object.assign(carbonApi, {
    danhMuc: { raSoat: async () => [{ id: 1, ma_san_pham: 'A', tieu_de: 'urê' }] },
    ghi: { them: add },
  })
  show('noi-dung', () => soRaSoat.ve(ctx))
  const judge = [...document.querySelectorAll('button')].find((one) => one.textContent.trim() === 'Ghi nhận')!
  judge.click()
  drawNow()
  document.querySelector<HTMLElement>('#bm-luu')!.click()
  await vi.waitFor(() => expect(document.body.textContent).toContain('Người khác vừa ghi nhận'))
  expect(add).not.toHaveBeenCalled()
})
