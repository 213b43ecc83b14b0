/*
 * Plays a second tab and then a second device against `watchOtherDevices`, by changing the token
 * kept here and the one in the session document.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { watchOtherDevices } from './one-device'

afterEach(() => vi.unstubAllGlobals())

test('another device takes the account over; a new sign-in on this one does not', async () => {
  const { documents } = await withBackend({ 'user_sessions/an': { sessionToken: 'one' } }, { as: { uid: 'an' } })
  const kept = new Map([['sessionToken', 'one'], ['currentUser', '{}'], ['authUid', 'an'], ['debug', '1']]) // prettier-ignore
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => kept.set(key, value),
    removeItem: (key: string) => kept.delete(key),
  })
  const leave = vi.fn()
  watchOtherDevices('an', { enabled: true, leave })
  // The device gets its token before the document does; in the other order the watcher would see a
  // foreign token and leave.
  kept.set('sessionToken', 'two') // another tab
  documents.commit([{ set: 'user_sessions/an', data: { sessionToken: 'two' } }])
  // That nothing happens cannot be waited for, so the snapshot gets 100 ms to arrive.
  await new Promise((done) => setTimeout(done, 100))
  expect(leave).not.toHaveBeenCalled()
  documents.commit([{ set: 'user_sessions/an', data: { sessionToken: 'three' } }])
  await vi.waitFor(() => expect(leave).toHaveBeenCalledOnce())
  expect([...kept.keys()]).toEqual(['debug'])
})
