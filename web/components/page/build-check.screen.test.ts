import { expect, onTestFinished, test, vi } from 'vitest'
import { newerBuild } from './build-check'

const bar = () => document.getElementById('app-update-bar')
const press = (label: string) =>
  [...document.querySelectorAll('button')].find((one) => one.textContent!.trim() === label)!.click()

test('an open page moves to a new build, once, and never under somebody’s hands', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'], now: new Date('2026-05-04T01:00:00Z') })
  onTestFinished(() => void vi.useRealTimers())
  const reload = vi.spyOn(location, 'reload').mockImplementation(() => {})
  let answer: object = { build: '1', version: 'x' }
  vi.stubGlobal('fetch', async () => Response.json(answer))

  expect(await newerBuild()).toBe('') // a page without a stamp takes the first one for its own
  answer = { version: '2' }
  expect(await newerBuild()).toBe('') // too soon

  // The tab was reloaded for this build and got the old one again: now only the person decides.
  sessionStorage.setItem('buildReloaded', '2')
  expect(await newerBuild(true)).toBe('2')
  expect(bar()!.textContent).toContain('Nạp lại khi bạn xong việc đang làm.')
  press('Để sau')
  sessionStorage.clear()
  vi.advanceTimersByTime(61 * 60_000)

  await newerBuild(true)
  expect(bar()!.textContent).toContain('Tự nạp lại sau 20 giây.')

  const field = document.body.appendChild(document.createElement('input'))
  field.focus()
  vi.advanceTimersByTime(1000)
  expect(bar()!.textContent).toContain('Nạp lại khi bạn xong việc đang làm.')
  field.blur()
  vi.advanceTimersByTime(60_000)
  expect(reload).not.toHaveBeenCalled()

  press('Để sau')
  await newerBuild(true)
  expect(bar()).toBeNull()
  vi.advanceTimersByTime(61 * 60_000)
  await newerBuild(true)
  vi.advanceTimersByTime(19_000)
  expect(reload).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1000)
  expect(reload).toHaveBeenCalledOnce()
})
