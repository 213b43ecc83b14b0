import { expect, test, vi } from 'vitest'
import { thisMonth, today } from '#utils/dates'

test('over New Year what nobody chose goes on, and a dialog keeps the day that it was opened on', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-12-31T23:50+07:00') })
  // A copy of its own: pages of earlier tests watch the day by the real clock.
  const { keepPresent } = await vi.importActual<typeof import('./present')>('./present?alone')
  const untouched = { day: today(), month: thisMonth() }
  const chosen = { day: '2026-12-30' }
  const typed = { day: today() }
  const read = vi.fn()
  // Only its own clock goes on by minutes: those of other pages may tick a thousand times a second.
  const looks: (() => void)[] = []
  const clock = vi.spyOn(globalThis, 'setInterval').mockImplementation((look) => looks.push(look) as never)
  keepPresent(untouched, 'day', today, { read })
  clock.mockRestore()
  const pass = (minutes: number) => {
    vi.setSystemTime(Date.now() + minutes * 60_000)
    for (const look of looks) look()
  }
  keepPresent(untouched, 'month', thisMonth)
  keepPresent(chosen, 'day', today, { read })
  keepPresent(typed, 'day', today, { unless: () => true, read })

  document.body.innerHTML = '<div id="dialogs"><div class="modal"></div></div>'
  pass(20)
  expect(untouched.day).toBe('2026-12-31')

  document.body.innerHTML = ''
  pass(1)
  expect([untouched, chosen, typed]).toEqual([
    { day: '2027-01-01', month: '2027-01' },
    { day: '2026-12-30' },
    { day: '2026-12-31' },
  ])
  expect(read).toHaveBeenCalledOnce()
  vi.useRealTimers()
})
