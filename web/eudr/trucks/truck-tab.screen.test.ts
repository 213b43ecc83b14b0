/*
 * Draws the truck tab over two stored records that differ just in their vehicle, and reads what
 * each row says.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { drawNow, show } from '#components/screens'
import { HARVEST } from '#records/harvest'
import { turnTo, view } from './truck-tab'

test('what counts for nothing is marked in the list of trucks, and has no lots to look for', async () => {
  const truck = { importDate: '2026-07-19', wexDvcs: 'A01', donVi: 'Veloa', muNuoc: 100 }
  // Without a plate the second counts as a small purchase, which this tab leaves out.
  await withBackend({ [`${HARVEST}/1`]: { ...truck, soXe: '1-25A' }, [`${HARVEST}/2`]: { ...truck, soXe: '' } })
  document.body.innerHTML = '<main id="trucks"></main>'
  show('trucks', view)
  await turnTo('2026-07-19')
  drawNow()
  const rows = [...document.querySelectorAll('#slxeBody tr')].map(({ textContent }) => textContent)
  // Left-out trucks are drawn after the others.
  expect(rows.map((text) => [text.includes('đã loại'), text.includes('🔍 Lô')])).toEqual([
    [false, true],
    [true, false],
  ])
})
