/*
 * Covers the three plain helpers of `identity`: the e-mail made from a typed name, the device name
 * read from a user agent, and the emptying of the device at sign-out.
 */
import { expect, test } from 'vitest'
import { emptyDevice } from '#backend/testing'
import { DELIVERY_NOTES } from '#records/delivery-notes'
import { BELL_KEY } from '#records/push'
import { SUPPLIER_GARDENS } from '#records/supplier-gardens'
import { accountEmail, deviceName, forgetIdentity } from './identity'
import { settings } from '#utils/settings'

test.each([' Doi.Truong ', `doi.truong@${settings.mailDomain.toUpperCase()}`])('%s becomes an account', (typed) =>
  expect(accountEmail(typed)).toBe(`doi.truong@${settings.mailDomain}`),
)

// Agents name several browsers and systems at once. The first row also says Safari and Linux, the
// Edge row Chrome, the iPhone row Mac, so the exclusions and the order of the lists decide.
test.each([
  ['Mozilla/5.0 (Linux; Android 13) AppleWebKit/537.36 Chrome/120.0 Mobile Safari/537.36', 'Chrome on Android'],
  ['Mozilla/5.0 (Windows NT 10.0) AppleWebKit/537.36 Chrome/120.0 Safari/537.36 Edg/120.0', 'Edge on Windows'],
  ['Mozilla/5.0 (iPhone; CPU iPhone OS 17_0 like Mac OS X) Version/17.0 Safari/604.1', 'Safari on iOS'],
  ['Mozilla/5.0 (X11; Linux x86_64; rv:120.0) Gecko/20100101 Firefox/120.0', 'Firefox on Linux'],
  ['curl', 'Unknown on Unknown'],
])('%s is %s', (agent, name) => expect(deviceName(agent)).toBe(name))

test('who leaves the device leaves no names and telephones on it, also where no further file can be loaded', () => {
  const device = emptyDevice()
  // Written out instead of read from `PERSONAL`: a key dropped from that list would stay here and
  // fail the test.
  for (const key of [DELIVERY_NOTES, SUPPLIER_GARDENS, BELL_KEY]) device[key] = '[]'
  forgetIdentity()
  expect(Object.keys(device)).toEqual([])
})
