import { expect, test, vi } from 'vitest'
import { thisMonth, today } from './dates'

test('over New Year what nobody chose goes on, and a dialog keeps the day that it was opened on', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setInterval'], now: new Date('2026-12-31T23:50+07:00') })
  // A copy of its own: pages of earlier tests watch the day by the real clock.
  const { keepPresent } = await vi.importActual<typeof import('./present')>('./present?alone')
  const untouched = { day: today(), month: thisMonth() }
  const chosen = { day: '2026-12-30' }
  const typed = { day: today() }
  const read = vi.fn()
  keepPresent(untouched, 'day', today, { read })
  keepPresent(untouched, 'month', thisMonth)
  keepPresent(chosen, 'day', today, { read })
  keepPresent(typed, 'day', today, { unless: () => true, read })

  document.body.innerHTML = '<div id="dialogs"><div class="modal"></div></div>'
  vi.advanceTimersByTime(20 * 60_000)
  expect(untouched.day).toBe('2026-12-31')

  document.body.innerHTML = ''
  vi.advanceTimersByTime(60_000)
  expect([untouched, chosen, typed]).toEqual([
    { day: '2027-01-01', month: '2027-01' },
    { day: '2026-12-30' },
    { day: '2026-12-31' },
  ])
  expect(read).toHaveBeenCalledOnce()
  vi.useRealTimers()
})
