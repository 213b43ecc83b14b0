import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { accountEmail, deviceName, watchOtherDevices } from './identity'
import { settings } from './settings'

test('a user name becomes an account', () =>
  expect(accountEmail(' Doi.Truong ')).toBe(`doi.truong@${settings.mailDomain}`))

test.each([
  ['Mozilla/5.0 (Linux; Android 13) AppleWebKit/537.36 Chrome/120.0 Mobile Safari/537.36', 'Chrome on Android'],
  ['Mozilla/5.0 (Windows NT 10.0) AppleWebKit/537.36 Chrome/120.0 Safari/537.36 Edg/120.0', 'Edge on Windows'],
  ['Mozilla/5.0 (iPhone; CPU iPhone OS 17_0 like Mac OS X) Version/17.0 Safari/604.1', 'Safari on iOS'],
  ['Mozilla/5.0 (X11; Linux x86_64; rv:120.0) Gecko/20100101 Firefox/120.0', 'Firefox on Linux'],
  ['curl', 'Unknown on Unknown'],
])('%s is %s', (agent, name) => expect(deviceName(agent)).toBe(name))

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
  await watchOtherDevices('an', { enabled: true, leave })
  kept.set('sessionToken', 'two') // another tab
  documents.commit([{ set: 'user_sessions/an', data: { sessionToken: 'two' } }])
  await new Promise((done) => setTimeout(done, 100))
  expect(leave).not.toHaveBeenCalled()
  documents.commit([{ set: 'user_sessions/an', data: { sessionToken: 'three' } }])
  await vi.waitFor(() => expect(leave).toHaveBeenCalledOnce())
  expect([...kept.keys()]).toEqual(['debug'])
})
