/*
 * Renders the review cards into a real page from a one-lot catalogue and two parts, then reads the
 * table and presses a row.
 */
import { render } from 'lit-html'
import { expect, test, vi } from 'vitest'
import type { PlanningLink } from '#records/planning'
import { LOS, refill } from '#sanluong/page'
import { gardenRegister } from '#sanluong/outside/outside-state'
import { roadmap, SanluongQuyHoach } from './planning'
import { reviewCards } from './planning-review'

test('a lot whose parts add up to another area stands with the difference, and its row opens the dossier', () => {
  refill(LOS, [{ id: 'VA12007', idvc_danhmuc_lo: 'VA12007', dienTich: 10, namTrong: 2007 }])
  // An empty array counts as loaded, so the review does not try to fetch the register.
  gardenRegister.gardens = []
  const part = (id: string, dienTich: number): PlanningLink & { id: string } => ({ id, maLo: 'VA12007', dienTich })
  // 4 + 7.5 = 11.5 against 10 in the catalogue, hence +1,50.
  roadmap.links = [part('a', 4), part('b', 7.5)]
  const opened = vi.spyOn(SanluongQuyHoach, 'goLo').mockResolvedValue(undefined)
  render(reviewCards(SanluongQuyHoach.getLinks()), document.body)
  const cells = [...document.querySelectorAll('tbody td')].map((cell) => cell.textContent!.trim())
  expect(cells.slice(0, 4)).toEqual(['VA12007', '11,50', '10,00', '+1,50'])
  // The last cell holds no button, so the press has to be handled by the row.
  document.querySelector<HTMLElement>('tbody td:last-child')!.click()
  expect(opened).toHaveBeenCalledExactlyOnceWith('VA12007')
})
