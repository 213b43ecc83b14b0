/*
 * Clicks through the import from the register against a seeded backend and checks the order and
 * numbering of the rows that it adds.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { drawNow, show } from '#components/screens'
import { LAB_EQUIPMENT } from '#records/laboratory'
import { setCurrentUser } from '#utils/current-user'
import { view } from './calibration-list'
import { devices } from './equipment'
import { calibList } from './instruments'

test('a new year’s list that is taken from the register numbers devices as the register does', async () => {
  const device = (code: string, day: string, parentId = '') => ({
    code,
    name: code,
    parentId,
    createdAt: new Date(day),
  })
  // The probe is a part of the oven, yet it is older and its code sorts first. By day alone the
  // order would be CB-01, AA-09, TS-01, by code AA-09, CB-01, TS-01; the expected order differs
  // from both.
  await withBackend({
    [`${LAB_EQUIPMENT}/oven`]: device('TS-01', '2026-03-01'),
    [`${LAB_EQUIPMENT}/probe`]: device('AA-09', '2026-02-01', 'oven'),
    [`${LAB_EQUIPMENT}/scale`]: device('CB-01', '2026-01-01'),
  })
  setCurrentUser('tester', { role: 'admin', name: 'tester' })
  await devices.load()
  document.body.innerHTML = '<div id="box"></div>'
  show('box', view)
  drawNow()
  // Until the button is drawn the lookup gives undefined and the click throws, which makes waitFor
  // try again.
  const press = (label: string) =>
    vi.waitFor(() =>
      [...document.querySelectorAll('button')].find(({ textContent }) => textContent?.trim() === label)!.click(),
    )
  await press('📋 Lấy từ sổ thiết bị')
  await press('Nhập')
  await expect
    .poll(() => calibList.map(({ stt, soHieu }) => `${stt} ${soHieu}`))
    .toEqual(['1 CB-01', '2 TS-01', '3 AA-09'])
})
