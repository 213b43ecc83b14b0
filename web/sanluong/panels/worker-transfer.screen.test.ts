/*
 * Plays a mistaken transfer and its undoing through the real dialog, against a backend filled with
 * one team, two points, one worker and his panel. The first round moves him from J.1 to J.2 and
 * leaves the panel without a holder; the second moves him back and expects the panel to be his
 * again without any pick in the form.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { drawNow } from '#components/screens'
import { teamManagers } from '#sanluong/rights'
import { publish } from '#utils/modules'
import { openXfer } from './worker-transfer'

test('who was moved to another point by mistake gets his panels back with the way back', async () => {
  document.body.innerHTML = '<div id="page"></div>'
  publish({ CAN_EDIT: true, currentUser: { id: 'tester', role: 'admin' } })
  teamManagers['tester'] = ['J']
  const panel = { idvc_phancao: 'VA1_A01', idphiencao: 'A', nhom: 'Phần chính', idphongban: 'J', idbophan: 'J.1' }
  const { documents } = await withBackend({
    'cansanluong_doi/J': { ten_doi: 'Jalvo' },
    'cansanluong_to/J.1': { idphongban: 'J', ten_to: 'Tổ SX 1_Jalvo' },
    'cansanluong_to/J.2': { idphongban: 'J', ten_to: 'Tổ SX 2_Jalvo' },
    'cansanluong_workers/CN1': { idnhanvien: 'CN1', ten_nhanvien: 'Lê Thị Mủ', idphongban: 'J', idbophan: 'J.1' },
    'cansanluong_phancao/a': { ...panel, idnhanvien: 'CN1', ten_congnhan: 'Lê Thị Mủ', ngay_hieuluc: '2026-01-05' },
  })
  // Tries again until a button with exactly this label exists: the question opens only after the
  // save button was clicked.
  const press = (label: string) =>
    expect
      .poll(() => {
        const button = [...document.querySelectorAll('button')].find((one) => one.textContent!.trim() === label)
        button?.click()
        return !!button
      })
      .toBe(true)
  // The order matters: the second round takes back what the first one left.
  for (const [point, holder] of [
    ['J.2', undefined],
    ['J.1', 'CN1'],
  ] as const) {
    await openXfer('CN1')
    const field = document.getElementById('xferDenTo') as HTMLSelectElement
    field.value = point
    // The dialog learns of the point only by this event; until then, and until it is drawn again,
    // the save button stays disabled.
    field.dispatchEvent(new Event('change', { bubbles: true }))
    drawNow()
    await press('💾 Lưu chuyển')
    await press('Chuyển công nhân')
    await expect.poll(() => documents.get('cansanluong_workers/CN1')?.idbophan).toBe(point)
    expect(documents.get('cansanluong_phancao/a')?.idnhanvien).toBe(holder)
    // The next round opens a dialog with the same ids, so this one must be gone first.
    await expect.poll(() => document.getElementById('xferOv')).toBeNull()
  }
})
