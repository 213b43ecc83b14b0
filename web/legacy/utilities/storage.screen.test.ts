import { beforeEach, expect, test, vi } from 'vitest'
import { Storage } from './storage'

const NOW = Date.parse('2026-02-10T05:50:00+07:00')
beforeEach(() => {
  vi.setSystemTime(NOW)
  return () => void vi.useRealTimers()
})

const refuse = () => {
  // The length of 0 matters as much as the throw: a store that reports entries is accepted without
  // a trial write.
  const nothing = () => {
    throw new DOMException('denied', 'SecurityError')
  }
  vi.stubGlobal('localStorage', { length: 0, setItem: nothing })
  vi.stubGlobal('sessionStorage', { length: 0, setItem: nothing })
}

test.each([
  ['the browser keeps values', () => {}],
  ['the browser refuses', refuse],
])('%s: values go stale, null is a value, clearing leaves the session and other applications alone', (_, begin) => {
  begin()
  Storage.setLocal('soon', { a: 1 }, 1000)
  Storage.setLocal('always', null)
  Storage.setCache('list', [1], 5000)
  Storage.setSession('tab', 'mine')
  // At exactly NOW + 1000 the value is still good, since only a later time counts as stale; one
  // millisecond more and the fallback is returned.
  vi.setSystemTime(NOW + 1000)
  expect(Storage.getLocal('soon')).toEqual({ a: 1 })
  vi.setSystemTime(NOW + 1001)
  expect(Storage.getLocal('soon', 'none')).toBe('none')
  expect(Storage.getLocal('always', 'none')).toBe(null)
  expect(Storage.clearCache()).toBe(true)
  expect(Storage.getCache('list')).toBe(null)
  expect(Storage.clearLocal()).toBe(true)
  expect(Storage.getLocal('always', 'none')).toBe('none')
  expect(Storage.getSession('tab')).toBe('mine')
  Storage.clearSession()
  expect(Storage.getSession('tab')).toBe(null)
})

test('what is broken or has no JSON form fails aloud, and recent items come first once', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  expect(Storage.setLocal('f', () => {})).toBe(false)
  localStorage.setItem('legacy_broken', '{')
  localStorage.setItem('elsewhere', 'x')
  expect(Storage.getLocal('broken', 5)).toBe(5)
  expect(warn.mock.calls.map(([text]) => text)).toEqual(['Storage.setLocal error:', 'Storage.getLocal error:'])

  // With room for 3, the fourth item moves the first one to the front, and 'y' then pushes out
  // 'x'. The two objects stay apart because their keys stand in a different order.
  for (const item of [{ a: 1, b: 2 }, 'x', { b: 2, a: 1 }, { a: 1, b: 2 }, 'y']) Storage.addToRecent('seen', item, 3)
  expect(Storage.getRecent('seen')).toEqual(['y', { a: 1, b: 2 }, { b: 2, a: 1 }])
  Storage.clearLocal()
  expect(localStorage.getItem('elsewhere')).toBe('x')
})
