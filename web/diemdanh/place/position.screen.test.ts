/*
 * Drives the position watch by hand: a stubbed geolocation collects the callbacks, and the test
 * calls them as a browser would. A timeout keeps a fresh fix but drops an old one, while a refusal
 * drops even a fresh one.
 */
import { expect, test, vi } from 'vitest'
import { here } from '#diemdanh/page'
import { initGPS } from './position'

test('a position that nothing has confirmed for minutes is no place of a check-in any more', () => {
  // Must come before the first fix, whose age is measured with Date.now.
  vi.useFakeTimers()
  const asked: [take: PositionCallback, fail: PositionErrorCallback][] = []
  const watchPosition = (...[take, fail]: [PositionCallback, PositionErrorCallback]) => asked.push([take, fail])
  vi.stubGlobal('navigator', { onLine: true, geolocation: { watchPosition, clearWatch: vi.fn() } })
  initGPS()
  const [take, fail] = asked[0]!
  const place = { latitude: 11.2, longitude: 106.7, accuracy: 8 }
  const say = (code: number) => fail({ code, message: '' } as GeolocationPositionError)
  take({ coords: place } as GeolocationPosition)
  say(3)
  expect(here.position).toEqual(place)
  vi.advanceTimersByTime(6 * 60_000)
  say(3)
  expect(here.position).toBeNull()
  take({ coords: place } as GeolocationPosition)
  say(1)
  expect(here.position).toBeNull()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})
