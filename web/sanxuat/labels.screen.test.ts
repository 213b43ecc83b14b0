/*
 * Checks the texts, classes and colours that the factory's small screen pieces produce, from
 * delivery badges to lot plans and troughs. Templates are rendered into elements that are never
 * attached to the page, then read back as plain text or through their input. Moments and dates are
 * written out in the tests, so the results do not depend on the day they run.
 */
import { render } from 'lit-html'
import { expect, test } from 'vitest'
import { actionBadge, deliveryAge, limitsPanel, teamColour } from './labels'
import { addedPackages, firstLotField, lotPlanTable } from './lots/lot-plan'
import { TCCSSpecs } from './standards'
import { markOtherDay, splitText } from './rolling/trough-choices'

/**
 * Runs of white space become one space, so the line breaks inside a template do not matter to the
 * expected texts.
 */
function textOf(template: unknown) {
  const box = document.createElement('div')
  render(template, box)
  return box.textContent!.replace(/\s+/g, ' ').trim()
}

test('badges: age of a delivery, history, colour of a team', () => {
  const now = new Date('2026-03-10T08:12:00Z')
  const age = (productType: string) =>
    textOf(deliveryAge({ productType, tappingTime: new Date('2026-03-10T00:00:00Z') }, now))
  // From 00:00 to 08:12 is 8.2 hours. For svr the limit is 10, and 8.2 is past three quarters of
  // it (7.5), hence the warning; for latex the limit is 8, so it is over.
  expect([age('svr'), age('latex')]).toEqual(['⏰ 8,2h', '⚠️ 8,2h (Quá 8h)'])
  // Tapped 12 minutes after `now`: the age of -0.2 hours is raised to 0.
  expect(textOf(deliveryAge({ tappingTime: new Date('2026-03-10T08:24:00Z') }, now))).toBe('✓ 0,0h')
  // The second action contains two badge names, and the one listed first wins; 'x' contains none
  // and falls back to 'saved'.
  expect([actionBadge('record_deleted'), actionBadge('saved_advanced'), actionBadge('x')]).toEqual([
    'deleted',
    'saved',
    'saved',
  ])
  expect([teamColour(' đội 9 '), teamColour('-')]).toEqual([teamColour('ĐỘI 9'), '#64748b'])
})

test('the limits of a stage, for coagulation with acid and pH', () => {
  const limits = TCCSSpecs.getForProduct('SVRL').taodong!
  // Only the pH limits are passed, so this row comes from _phSpec and not from the field paramPH.
  expect(textOf(limitsPanel('taodong', { _phSpec: limits._phSpec }, ['paramPH']))).toContain('cuối) 5.5 - 5.8')
  expect(textOf(limitsPanel('taodong', limits, []))).toContain('Formic (HCOOH): ≤ 2%')
  // At another stage the acid and pH limits are left out, and without a row there is no panel.
  expect(limitsPanel('canmu', limits, ['paramPH'])).toBe('')
})

test('a plan shows what fills up lots and what begins new ones', () => {
  const plan = { cap: 80, perPkg: 20, pkgPerLot: 4, bw: 35, suffix: 'T' }
  const topUps = [{ lot: { batchNM: '120' }, cur: 30, add: 10, newBales: 40 }]
  // The old lot goes from 30 to 40 bales: two packages of 20, two still empty, 40 × 35 = 1,400 kg.
  // The new one has 25: packages of 20 and 5, 875 kg.
  expect(textOf(lotPlanTable({ ...plan, topUps, newLots: [{ nm: 121, bales: 25 }] }))).toContain(
    '120T 40 (+10) 2020·· 1.400 lấp đầy 121T 25 205·· 875 mới',
  )
  // With 30 bales, package B is half full: 10 of the 25 complete it and 15 begin C.
  expect([addedPackages(30, 25, 20, 4), textOf(addedPackages(30, 25, 20, 4, true))]).toEqual(['B10 C15', 'B10 C15'])

  const box = document.createElement('div')
  const newLots = [{ nm: 121, bales: 5 }]
  const field = (typed: string, taken: number[] = []) => {
    render(
      firstLotField('n', typed, { newLots, suffix: 'T' }, taken, () => {}),
      box,
    )
    const input = box.querySelector('input')!
    return [input.value, input.classList.contains('is-invalid')]
  }
  expect([field(''), field('12a'), field('120', [120])]).toEqual([
    ['121', false],
    ['12a', true],
    ['120', true],
  ])
  // The box still holds the last rendering, the one with 120 taken.
  expect(box.textContent).toContain('⚠ lô 120T đã có trong sổ')
})

test('how a tank is poured, and a trough that is rolled on another day', () => {
  expect(splitText(1000, 250, 4)).toBe('4 mương × 250 kg')
  // Six troughs take 6 × 142.9 = 857.4 kg, which leaves 142.6 of the 1,000 for the last; the 30 kg
  // are not taken off again.
  expect(splitText(1000, 142.9, 7, 30)).toBe('Trừ bọt/đáy 30 kg → 6 mương × 142,9 kg + mương cuối 142,6 kg')
  const input = document.createElement('input')
  input.value = '2026-03-11'
  const other = (auto: string) => {
    input.dataset.auto = auto
    markOtherDay(input)
    return !!input.style.background
  }
  // One input serves all three calls, so the second also proves that an earlier mark is removed.
  // An empty automatic date marks nothing.
  expect([other('2026-03-10'), other('2026-03-11'), other('')]).toEqual([true, false, false])
})
