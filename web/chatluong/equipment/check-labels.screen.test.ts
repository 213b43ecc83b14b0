/*
 * Draws the label form over two devices, one marked unfit, picks them one after the other in the
 * same form and reads back the proposed result.
 */
import { expect, test } from 'vitest'
import { drawNow, show } from '#components/screens'
import type { LabDevice } from '#records/laboratory-devices'
import { equipment, refill } from '#chatluong/frame/page'
import { view } from './check-labels'

test('the label of an unfit device says so, and that of the next one does not', () => {
  refill(equipment, [
    { id: 'a', code: 'MN-01', khongDat: true },
    { id: 'b', code: 'CB-01' },
  ] as LabDevice[])
  document.body.innerHTML = '<div id="box"></div>'
  show('box', view)
  drawNow()
  const results = ['a', 'b'].map((id) => {
    const device = document.querySelector<HTMLSelectElement>('#nhanKT-id')!
    device.value = id
    for (const name of ['input', 'change']) device.dispatchEvent(new Event(name, { bubbles: true }))
    drawNow()
    return document.querySelector<HTMLSelectElement>('#nhanKT-result')!.value
  })
  // The unfit one goes first because "dat" is also the starting value: only this order shows a
  // verdict that was left over.
  expect(results).toEqual(['khongdat', 'dat'])
})
