/*
 * Draws the machine sheet with a single lot, types into its fields by input events alone, and
 * reads the expected work back after each redraw; nothing is saved.
 */
import { expect, test } from 'vitest'
import { drawNow, show } from '#components/screens'
import type { LotPlan } from '#records/fertiliser'
import { programme } from '#sanluong/fertiliser/programme'
import { view } from './mt'

test('the machine’s work follows the rows and passes while they are typed', () => {
  const lot = { doi: 'VA', vc: 'KD', cocau: 'VC', pp: 'Cơ giới', tkHang: 'Hàng đơn', dt: 12.5, loKey: 'VA1' }
  Object.assign(programme, { plans: [lot as unknown as LotPlan], diary: [], loaded: programme.nam })
  document.body.innerHTML = '<div id="sheet"></div>'
  show('sheet', view)
  drawNow()
  const type = (label: string, text: string) => {
    // Matched by the start of the label, because the sheet adds the row's own names after it.
    const field = document.querySelector<HTMLInputElement>(`[aria-label^="${label}"]`)!
    field.focus()
    field.value = text
    field.dispatchEvent(new Event('input', { bubbles: true }))
    drawNow()
    return document.querySelector('[data-label="Dự kiến công"]')!.textContent
  }
  type('Số hàng', '3')
  // 12.5 ha × 3 rows × 2 passes = 75, shown with three decimals after a comma.
  expect(type('Số đường', '2')).toBe('75,000')
  // An emptied field counts as 0 at once.
  expect(type('Số hàng', '')).toBe('0,000')
})
