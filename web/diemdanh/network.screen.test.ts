/*
 * Checks that the page's network and wake handlers act once per real change, even when events
 * repeat or come unpaired. The tests share one deviceState and one sharing object, so each
 * switches nativeGuardMode on to hold back live writes and off again at its end.
 */
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { publish } from '#utils/modules'
import * as network from './network'

const { deviceState: state, sharing } = network
const text = () => document.getElementById('toasts')?.textContent ?? ''

beforeEach(() => publish({ currentUser: { uid: 'g', id: 'g', positionName: 'Bảo vệ' } }))
afterAll(() => {
  network.stopPace()
  sharing.share = undefined
  publish({ currentUser: undefined })
})

test('a lost network is told once, and the points kept meanwhile when it is back', () => {
  sharing.nativeGuardMode = true // nothing is written from here
  const before = text() // of other tests
  network.handleOnlineEvent()
  expect(text()).toBe(before)
  network.handleOfflineEvent()
  state.offlineGpsPointCount = 7
  // A repeated offline event must return early; otherwise it would reset the 7 points to 0.
  network.handleOfflineEvent()
  expect(text()).toContain('📴 Mất kết nối lúc')
  network.handleOnlineEvent()
  expect(text()).toContain('Ghi nhận 7 điểm GPS offline. Đang đồng bộ...')
  sharing.nativeGuardMode = false
})

test('a guard who shares nothing starts no sharing by coming back to the page', () => {
  sharing.nativeGuardMode = true
  const share = (sharing.share = vi.fn())
  network.handleAppGoingToBackground()
  network.handleAppComingToForeground()
  expect([share.mock.calls.length, sharing.timer]).toEqual([0, undefined])
  // A running timer is what counts as sharing. The second return to the foreground is ignored,
  // hence one call.
  network.setPace(60)
  network.handleAppGoingToBackground()
  network.handleAppComingToForeground()
  network.handleAppComingToForeground()
  expect(share).toHaveBeenCalledTimes(1)
  sharing.nativeGuardMode = false
})
