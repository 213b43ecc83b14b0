/*
 * Walks one set of chained selects through changes of choice and scope, reading each level through
 * its getter, then draws a long option list and opens it. The scope is read anew through a
 * callback, so changing the variable needs no new selects.
 */
import { html, render } from 'lit-html'
import { expect, test } from 'vitest'
import { longChoices } from '#components/choices'
import { unitSelects, type UnitScope } from './unit-selects'

const catalogs = {
  // Only D1 has `idphongban`; D2 falls back on its `id`.
  teams: () => [
    { idphongban: 'D1', ten_doi: 'Đội 1' },
    { id: 'D2', ten_doi: 'Đội 2' },
  ],
  points: () => [
    { idbophan: 'T1', idphongban: 'D1', ten_to: 'Tổ 1' },
    { idbophan: 'T2', idphongban: 'D2', ten_to: 'Tổ 2' },
    { idbophan: 'T3', idphongban: 'D2', ten_to: 'Tổ 3' },
  ],
  workers: () => [{ idnhanvien: 'C1', ten_nhanvien: 'An', idphongban: 'D2', idbophan: 'T3' }],
}

test('a choice holds only while it fits the ones above it and what the person may see', () => {
  let scope: UnitScope = {}
  const units = unitSelects({ catalogs, scope: () => scope })
  const now = () => [units.team, units.point, units.worker]
  units.set({ team: 'D2', point: 'T3', worker: 'C1' })
  expect(now()).toEqual(['D2', 'T3', 'C1'])
  units.set({ point: 'T2' })
  expect(now()).toEqual(['D2', 'T2', ''])
  scope = { teams: ['D1'] }
  expect(now()).toEqual(['D1', '', '']) // the only team is the chosen one
  scope = { points: ['T3'] }
  // `C1` was never erased, only not offered: with no team and no point it fits again, as its T3 is
  // in scope. T1 is not, so the point reads as ''.
  units.set({ team: '', point: 'T1' })
  expect(now()).toEqual(['', '', 'C1'])
})

test('a long select names its choice from the start, and offers everything to whoever opens it at once', () => {
  const all = Array.from({ length: 300 }, (_, at) => ({ value: `CN${at}`, label: `Người ${at}` }))
  const box = document.createElement('div')
  document.body.append(box)
  render(
    html`<select>
      ${longChoices(all, 'CN280')}
    </select>`,
    box,
  )
  const select = box.querySelector('select')!
  expect(select.options.length).toBeLessThan(150)
  expect([...select.options].at(-1)!.textContent!.trim()).toBe('Người 280')
  select.dispatchEvent(new Event('pointerdown'))
  expect(select.options.length).toBe(300)
  box.remove()
})
