/*
 * Checks which day and which year the supervision form works in when the clock passes midnight or
 * New Year. The first test calls the day helpers directly with a clock that is set by hand. The
 * second opens the whole screen on a test backend, moves the form's date into the old year and
 * back, and waits for the list to follow.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { drawNow } from '#components/screens'
import { FERTILISER_PLANS } from '#records/fertiliser'
import { GARDEN_VISITS } from '#records/lot-visits'
import { SanluongBpGS } from './fertiliser-minutes'
import { dayOfWork, type DayOfWork, keepDay } from './form-parts'

const field = (id: string) => document.getElementById(id) as HTMLInputElement
/**
 * Setting a value by script fires no event, so the change event is sent by hand; it bubbles to
 * reach listeners further up.
 */
function choose(id: string, value: string) {
  field(id).value = value
  field(id).dispatchEvent(new Event('change', { bubbles: true }))
  drawNow()
}

test('minutes that were begun in the evening are of that day on the next morning, the next ones of the new day', () => {
  vi.setSystemTime('2026-12-26T11:00:00Z')
  const form: DayOfWork = {}
  keepDay(form, ['', '12'])
  vi.setSystemTime('2026-12-27T01:00:00Z')
  // One filled entry is enough to count as begun, so the form holds on to the 26th although the
  // clock is past it.
  keepDay(form, ['5', '12'])
  expect(dayOfWork(form)).toBe('2026-12-26')
  // Blanks alone do not count as an entry, so the day moves on to the 27th.
  keepDay(form, [' '])
  expect(dayOfWork(form)).toBe('2026-12-27')
})

test('in January minutes of December are written and corrected beside the plan of their year', async () => {
  vi.setSystemTime('2027-01-01T23:00:00Z')
  const minutes = { loai: 'bonphan', nam: 2026, loCode: 'VA1.12010', idphongban: 'DV.VA', ngay: '2026-12-29', lan: 1 }
  await withBackend({
    [`${GARDEN_VISITS}/a`]: { ...minutes, bao: [5, 0, 0, 0], createdBy: 'tester', createdByName: 'An' },
    [`${FERTILISER_PLANS}/p`]: { nam: 2026, loCode: 'VA1.12010', idphongban: 'DV.VA', cocau: 'VC', dt: 4 },
  })
  document.body.innerHTML = '<div id="bpgsBody"></div>'
  // No `nam` is given, so the year comes from the form's day, here in 2027.
  await SanluongBpGS.open({
    el: 'bpgsBody',
    getDois: () => [{ idphongban: 'DV.VA', ten_doi: 'Veloa' }],
    getTos: () => [],
    isAdmin: () => true,
  })
  drawNow()
  expect(document.body.textContent).toContain('Chưa có kế hoạch bón phân năm 2027')
  choose('bpgsNgay', '2026-12-31')
  await vi.waitFor(() => expect(field('bpgsDoi').textContent).toContain('Veloa'))
  expect(field('bpgsDs').textContent).toContain('29/12/2026')
  // Emptying the form drops the chosen day; the list returns to 2027, where the minutes of 2026
  // are filtered out.
  SanluongBpGS.xoaForm()
  await vi.waitFor(() => expect(document.body.textContent).toContain('Chưa có biên bản giám sát bón phân nào năm'))
})
