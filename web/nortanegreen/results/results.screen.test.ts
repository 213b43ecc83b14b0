/*
 * Draws the result's screens into a real document and checks what a reader would see. One result
 * of the engine, made from an almost empty period, serves all tests; where a test needs more, it
 * spreads that result and replaces a part. Screens read their filters from the page, so the order
 * of drawing, choosing and drawing again matters.
 */
import { expect, test, vi } from 'vitest'
import { drawNow, show } from '#components/screens'
import { tuyChonEngine } from '#nortanegreen/engine-input'
import type { Check } from '#nortanegreen/engine/checks'
import type { TrailEntry } from '#nortanegreen/engine/footprint'
import { chayToanBo } from '#nortanegreen/engine/run'
import type { ScreenContext } from '#nortanegreen/ui/screen'
import { tools } from '#nortanegreen/ui/tools'
import { vetKiemToan } from './audit-trail-screen'
import { kiemTraQA, moChanDoanQA } from './checks-screen'
import { chatLuong } from './data-quality-screen'
import { chongTrung } from './double-counting-screen'
import { diemNong } from './hotspots-screen'
import { doNhay, impactTone } from './sensitivity-screen'
import { batDinh } from './uncertainty-screen'

/**
 * A product with no output, no lines and no factors: the case in which divisions by zero would
 * show up as NaN on a screen.
 */
const result = chayToanBo(
  { san_pham: [{ ma: 'A', ten: 'A', san_luong: 0 }], dong_lci: [], he_so: [] } as never,
  tuyChonEngine({} as never),
)
const text = (selector: string) => document.querySelector(selector)?.textContent.replace(/\s+/g, ' ').trim()

test('a long trail is drawn in part and exported whole', () => {
  document.body.innerHTML = '<main id="noi-dung"></main>'
  // Product A owns the entries 0 to 9 only, and the odd ones are not counted. The filters below
  // rely on both.
  const trail = Array.from({ length: 5000 }, (_, at) => {
    const known = { audit_id: `AUD-${at}`, ten_vat_tu: 'Urê', ma_san_pham: at < 10 ? 'A' : null, ly_do_loai: null }
    return { ...known, duoc_tinh: at % 2 === 0, ef: null, phat_thai: 1, so_luong_nguon: 1 } as TrailEntry
  })
  // Keeps the download from happening and records the text that would have been saved.
  const save = vi.spyOn(tools, 'taiXuong').mockReturnValue()
  show('noi-dung', () => vetKiemToan.ve({ ketQua: { ...result, vet_kiem_toan: trail } } as ScreenContext))
  expect(text('#dem-vet')).toBe('5000/5000 dòng (hiển thị 3.000 dòng đầu)')
  // 15 entries and one row that announces the rest: 15 + 2985 are the 3000 that may be drawn, not
  // the 5000 that match.
  expect(document.querySelectorAll('#bang-vet tbody tr')).toHaveLength(16)
  expect(text('#bang-vet tbody tr:last-child')).toBe('… và 2985 dòng nữa') // they follow as somebody scrolls
  // Setting the value from code fires no event, hence the drawing by hand afterwards.
  const choose = (id: string, value: string) => (document.querySelector<HTMLSelectElement>(id)!.value = value)
  choose('#loc-sp', 'A')
  choose('#loc-tinh', '0')
  drawNow()
  // The entries 1, 3, 5, 7 and 9.
  expect(text('#dem-vet')).toBe('5/5000 dòng')
  document.querySelector<HTMLElement>('#xuat-vet')!.click()
  // A heading and all 5000 entries, although the filters above leave only five on the screen.
  expect(save.mock.calls[0]![1].split('\r\n')).toHaveLength(5001)
})

test('every screen of the result bears a period without lines, and none at all', () => {
  for (const screen of [vetKiemToan, chongTrung, kiemTraQA, doNhay, batDinh, chatLuong, diemNong]) {
    show('noi-dung', () => screen.ve({ ketQua: result } as ScreenContext))
    // The last alternative catches a screen that draws nothing at all.
    expect(text('#noi-dung')).not.toMatch(/NaN|undefined|^$/)
    show('noi-dung', () => screen.ve({ ketQua: null } as ScreenContext))
    expect(text('#noi-dung')).toContain('Chưa có kết quả')
  }
  // The range contains the word CAO and still must not get the tone of a high impact.
  expect(['THẤP – CAO', 'CAO', 'TRUNG BÌNH'].map(impactTone)).toEqual(['dat', 'loi', 'canh-bao'])
})

test('a diagnosis leads to the screen of its title, and says when there is none', () => {
  // The first click finds no screen and the second one does, both in the same dialog, which proves
  // that a miss leaves it open and usable.
  const moManHinhTheoTen = vi.fn().mockReturnValueOnce(false).mockReturnValueOnce(true)
  const check = {
    ...result.qa.danh_sach[0]!,
    chan_doan: { nguyen_nhan: '', cach_lam: [], man_hinh: 'Sản phẩm' },
  } as Check
  moChanDoanQA({ moManHinhTheoTen } as unknown as ScreenContext, check)
  const go = document.querySelector<HTMLElement>('#qa-di-toi')!
  go.click()
  expect(text('.k-problem')).toBe('✕ Không tìm thấy màn hình "Sản phẩm".')
  go.click()
  expect(moManHinhTheoTen).toHaveBeenLastCalledWith('Sản phẩm')
  // Only the successful change of screen has taken the dialog away.
  expect(document.querySelector('#lop-phu')).toBeNull()
})
