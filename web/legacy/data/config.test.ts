/*
 * Checks how `Config` tells the environment from a host name, and that its dates do not depend on
 * the machine's time zone.
 */
import { expect, test } from 'vitest'
import { Config } from './config'
import { settings } from '#utils/settings'

test.each([
  ['localhost', 'development'],
  ['', 'development'],
  [`vuon.${settings.domain}`, 'production'],
  [`test-vuon.${settings.domain}`, 'staging'],
  [settings.domain, 'development'],
  [`not${settings.domain}`, 'development'],
  [`suite.${settings.hostingDomains[0]}`, 'production'],
])('the host "%s" is %s', (host, environment) => expect(Config.detectEnvironment(host)).toBe(environment))

test('dates follow Vietnam’s clock', () => {
  // Vietnam is seven hours ahead of UTC, so 23:05 is 06:05 on the next day.
  expect(Config.formatDate('2026-02-13T23:05:00Z')).toBe('14/02/2026')
  expect(Config.formatDate('2026-02-13T23:05:00Z', true)).toContain('06:05')
  expect(Config.formatDate('?')).toBe('')
})
