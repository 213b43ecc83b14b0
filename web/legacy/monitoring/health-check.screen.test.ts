/*
 * Registers endpoints of each kind but WebSocket, runs real checks on them and compares outcomes,
 * alerts and uptime. Time, network and storage figures are replaced where a test needs exact
 * values. Endpoints are removed after each test, but statuses and history stay in the module.
 * Names therefore differ from test to test, and the first test has to run first.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { HealthCheck } from './health-check'

const { CONFIG, CHECK_TYPES, STATUS } = HealthCheck
beforeEach(() => void vi.spyOn(console, 'log').mockImplementation(() => {}))
afterEach(() => {
  // Emptied in place, because the module and the tests hold the same array.
  CONFIG.endpoints.length = 0
  vi.useRealTimers()
})

const register = (endpoint: Parameters<typeof HealthCheck.registerEndpoint>[0]) => {
  HealthCheck.registerEndpoint(endpoint)
  return CONFIG.endpoints.at(-1)!
}

test('without endpoints nothing is known; slow is degraded, and an unknown one does not hide it', async () => {
  // True only while no name has a status, so before the first registration.
  expect(HealthCheck.getOverallStatus()).toBe(STATUS.UNKNOWN)
  const slow = register({ name: 'slow', type: CHECK_TYPES.CUSTOM })
  register({ name: 'never asked' })
  const clock = vi.spyOn(performance, 'now')
  const after = async (ms: number) => {
    // `checkEndpoint` reads the clock twice, at start and end, so these two values make the
    // latency. 3000 ms is still healthy, 3001 is degraded.
    clock.mockReturnValueOnce(0).mockReturnValueOnce(ms)
    return (await HealthCheck.checkEndpoint(slow)).status
  }
  expect([await after(3000), await after(3000), await after(2), await after(3001)]).toEqual([
    ...Array<string>(3).fill(STATUS.HEALTHY),
    STATUS.DEGRADED,
  ])
  expect(HealthCheck.getOverallStatus()).toBe(STATUS.DEGRADED)
  // Three healthy records of four make 75; a name without records gives null, not 0.
  expect([HealthCheck.getUptime('slow'), HealthCheck.getUptime('never asked')]).toEqual([75, null])
  expect(HealthCheck.getAlerts()).toMatchObject([
    { level: 'warning', message: 'slow is degraded: High latency (3001ms)' },
  ])
})

test('a web address: its answer, and none in time', async () => {
  const answer = vi.fn<typeof fetch>().mockResolvedValueOnce(new Response(null, { status: 204 }))
  // After the one reply with 204, requests settle only when their signal is aborted, here after
  // the 10 ms of the endpoint.
  answer.mockImplementation(
    (_, options) =>
      new Promise((_resolve, reject) =>
        options!.signal!.addEventListener('abort', () => reject(new DOMException('x', 'AbortError'))),
      ),
  )
  vi.stubGlobal('fetch', answer)
  const web = register({ name: 'web', url: 'https://a.test/', timeout: 10 })
  expect(await HealthCheck.checkEndpoint(web)).toMatchObject({ error: 'Expected status 200, got 204' })
  expect(await HealthCheck.checkEndpoint(web)).toMatchObject({ error: 'Request timeout', consecutiveFailures: 2 })
})

test('three tries of a service that is down wait twice', async () => {
  const changes: string[][] = []
  CONFIG.onStatusChange = (...change) => void changes.push(change)
  CONFIG.retryDelay = 1
  // The empty message matters: it must still count as a failure, and the alert must find other
  // words for it.
  const down = register({ name: 'down', type: CHECK_TYPES.CUSTOM, checkFn: () => Promise.reject(new Error('')) })
  const wait = vi.spyOn(globalThis, 'setTimeout')
  expect(await HealthCheck.checkWithRetry(down, 3)).toMatchObject({ consecutiveFailures: 3 })
  // Only the waits between tries last 1 ms; none follows the last try.
  expect(wait.mock.calls.filter(([, ms]) => ms === 1)).toHaveLength(2)
  // Three failures are one change of status, so one call.
  expect(changes).toEqual([['down', STATUS.UNHEALTHY, STATUS.UNKNOWN]])
  CONFIG.onStatusChange = null
  expect(HealthCheck.getAlerts().find(({ endpoint }) => endpoint === 'down')).toMatchObject({
    level: 'critical',
    message: 'down is unhealthy: Unknown error',
  })
})

test('the company’s own services, asked by somebody without rights; a full device', async () => {
  await withBackend({}, { as: { uid: 'lan', role: 'user' } })
  HealthCheck.registerFirebaseEndpoints()
  for (const url of ['storage', 'functions', 'nothing'])
    register({ name: url, type: CHECK_TYPES.FIREBASE, url, checkFn: null })
  const errors = async () => {
    const found = []
    // One after another, so the errors stand in the order of registration: the three ready-made
    // endpoints, then the three added here.
    for (const endpoint of CONFIG.endpoints) found.push((await HealthCheck.checkEndpoint(endpoint)).error)
    return found
  }
  expect(await errors()).toEqual([null, null, null, null, null, 'Unknown Firebase service: nothing'])
  // 95.04 of 100 is above the limit of 90 and is written with one decimal. Index 2 is the
  // ready-made storage endpoint.
  vi.stubGlobal('navigator', { storage: { estimate: async () => ({ usage: 95.04, quota: 100 }) } })
  expect(await HealthCheck.checkEndpoint(CONFIG.endpoints[2]!)).toMatchObject({
    error: 'Storage nearly full: 95.0% used',
  })
})
