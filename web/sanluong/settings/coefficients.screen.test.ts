/*
 * Draws the real page over a test backend and types into its fields while factors change or are
 * being saved. It pins one rule from several sides: a new reading or a finished save replaces what
 * is stored, but not what somebody has typed since. Each part starts from the state that the one
 * before it left.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { drawNow, show } from '#components/screens'
import { ALLDOIS, DOIS, refill } from '#sanluong/page'
import { publish } from '#utils/modules'
import { loadHeso, saveHsDrc, view } from './coefficients'
import { saveHsTscFactor } from './tsc-factor'

test('a factor switched off leaves the fields, what is being typed beside it stays', async () => {
  document.body.innerHTML = '<div id="page"></div>'
  publish({ CAN_EDIT: true, currentUser: { id: 'tester', role: 'admin' } })
  const team = { id: 'J', idphongban: 'J', ten_doi: 'Jalvo' }
  for (const list of [ALLDOIS, DOIS]) refill(list, [team])
  // The team's own factor is 58; the one with an empty idphongban is common to the teams and shows
  // once the own one is off.
  const factor = { loai_mu: 'chen', heso_drc: 58, idphongban: 'J', ngay_hieuluc: '2026-01-01' }
  const { documents } = await withBackend({
    'cansanluong_heso_drc/all': { ...factor, idphongban: '', heso_drc: 52 },
    'cansanluong_heso_drc/own': factor,
  })
  show('page', view)
  const field = (kind: string) => document.querySelector<HTMLInputElement>(`[aria-label="DRC ${kind} của Jalvo"]`)!
  await loadHeso()
  drawNow()
  expect(field('mủ chén').value).toBe('58')
  const type = (kind: string, text: string) => {
    field(kind).value = text
    field(kind).dispatchEvent(new Event('change', { bubbles: true }))
  }
  // An unsaved 44 in one field, while the factor behind the other is switched off in the backend.
  type('mủ đông', '44')
  documents.update('cansanluong_heso_drc/own', { active: false })
  await loadHeso()
  drawNow()
  expect([field('mủ chén').value, field('mủ đông').value]).toEqual(['52', '44'])

  // Over a slow network the next one is typed before the first is stored.
  const saving = saveHsDrc()
  // The question appears only after the factors were read again, so the button has to be waited
  // for.
  const yes = () => [...document.querySelectorAll('button')].find(({ textContent }) => textContent?.trim() === 'Đồng ý')
  await vi.waitFor(() => expect(yes()).toBeTruthy())
  yes()!.click()
  // Typed after the changes to be saved were settled: this save stores 44, and 61 stays in its
  // field.
  type('mủ chén', '61')
  await saving
  drawNow()
  expect([field('mủ chén').value, field('mủ đông').value]).toEqual(['61', '44'])
  // The factor of 58 is still there, switched off but not deleted.
  expect(documents.list('cansanluong_heso_drc').map(({ data }) => data.heso_drc)).toEqual(
    expect.arrayContaining([52, 58, 44]),
  )

  const water = document.querySelector<HTMLInputElement>('#hsTscFactor')!
  const typeWater = (text: string) => {
    water.value = text
    water.dispatchEvent(new Event('change', { bubbles: true }))
  }
  typeWater('0,9')
  const savingWater = saveHsTscFactor()
  // The same race for the other factor: 0,92 is typed while 0,9 is on its way, and has to outlast
  // the reading after it.
  typeWater('0,92')
  await savingWater
  await loadHeso()
  drawNow()
  expect(water.value).toBe('0,92')
})
