/*
 * Drives the session and the request token through hours of work on a fake clock, then watches
 * forms that are added to the page in real time. Both modules keep their state between tests, so
 * each test begins at the same moment and ends by clearing session and token. The session tests
 * move the clock or send key events and then compare the record, the messages and the storage. The
 * token tests look at hidden fields in forms and at the headers that reach a stubbed `fetch`.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { publish } from '#utils/modules'
import { CSRFProtection } from './request-token'
import { SessionManager } from './session-manager'

const NOW = Date.parse('2026-02-10T08:00:00+07:00')
const [minute, hour] = [60_000, 3_600_000]
beforeEach(() => {
  // Only these are faked; promises still settle by themselves, which is why the tests use the
  // async way of advancing.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval', 'setTimeout', 'clearTimeout'], now: NOW })
  // Vitest runs the returned function after each test. `destroy` comes before the real timers
  // return, so that it clears the interval on the clock that made it.
  return () => {
    SessionManager.destroy()
    CSRFProtection.clearToken()
    vi.useRealTimers()
  }
})
const an = { uid: 'an', email: 'an@mail.test' }

test('a session warns once before its end, goes on when extended, and ends by itself', async () => {
  const [confirm, warning, success] = [vi.fn().mockResolvedValue(true), vi.fn(), vi.fn()]
  publish({ UI: { confirm }, Toast: { warning, success } })
  SessionManager.create(an)
  // At 54 minutes 6 are left, one more than the warning needs.
  await vi.advanceTimersByTimeAsync(54 * minute)
  expect(confirm).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(minute)
  expect(confirm.mock.calls).toEqual([['Phiên làm việc sẽ hết hạn sau 5 phút. Bạn có muốn gia hạn không?']])
  expect(success).toHaveBeenCalledWith('Đã gia hạn phiên làm việc')
  confirm.mockResolvedValue(false)
  // The agreed extension at minute 55 restarted the idle time, so the second question comes at
  // minute 110. It is refused, and at minute 114 the session is 59 minutes idle.
  await vi.advanceTimersByTimeAsync(59 * minute)
  expect(confirm).toHaveBeenCalledTimes(2)
  expect(SessionManager.getSecurityInfo()).toMatchObject({ userId: 'an', inactiveTime: '59m 0s', sessionAge: '1h 54m' })
  await vi.advanceTimersByTimeAsync(minute)
  expect(warning).toHaveBeenCalledWith('Phiên làm việc đã hết hạn. Vui lòng đăng nhập lại.')
  expect([SessionManager.getSecurityInfo(), SessionManager.extend(), sessionStorage.length]).toEqual([null, false, 0])
  publish({ UI: undefined, Toast: undefined })
})

test('work moves the end; an old record is removed everywhere, and one without activity counts from its beginning', async () => {
  const session = SessionManager.create(an, { rememberMe: true })
  // Four steps of 50 minutes make 200 in all, far beyond the idle limit of 60, which no single
  // step reaches.
  for (let i = 0; i < 4; i++) {
    await vi.advanceTimersByTimeAsync(50 * minute)
    window.dispatchEvent(new Event('keydown'))
  }
  expect(SessionManager.restore()).toMatchObject({ id: session.id, savedAt: NOW + 200 * minute })
  // Sets the clock without running any timers, so `restore` itself has to notice that the record
  // is one millisecond too old.
  vi.setSystemTime(NOW + 200 * minute + hour + 1)
  expect(SessionManager.restore()).toBe(null)
  expect(localStorage.getItem('legacyUserSession')).toBe(null)
  // With an endless `expiresAt` only the idle limit can decide, and without `lastActivity` it is
  // measured from `createdAt`.
  const { lastActivity: _, ...quiet } = { ...session, createdAt: Date.now() - hour, expiresAt: Infinity }
  expect(SessionManager.isValid(quiet)).toBe(true)
  vi.setSystemTime(Date.now() + 1)
  expect(SessionManager.isValid(quiet)).toBe(false)
})

test('a session that another tab has ended does not come back with the next touch here', async () => {
  SessionManager.create(an, { rememberMe: true })
  await vi.advanceTimersByTimeAsync(2 * minute)
  // Does to the storage what `destroy` in another tab would do, while this tab still holds the
  // session in memory.
  localStorage.removeItem('legacyUserSession')
  window.dispatchEvent(new Event('keydown'))
  expect(localStorage.getItem('legacyUserSession')).toBe(null)
})

test.each([
  [90_061_000, '25h 1m'],
  [61_000, '1m 1s'],
  [999, '0s'],
  [-1, 'Expired'],
])('%i ms are %s', (ms, text) => expect(SessionManager.formatDuration(ms)).toBe(text))

// Every agent here fits several patterns of at least one list, so these rows fail if the lists are
// put in another order.
test.each([
  ['Mozilla (iPhone; like Mac OS X) Safari', 'Safari', 'iOS'],
  ['Mozilla (Linux; Android 9) Chrome Safari', 'Chrome', 'Android'],
  ['Mozilla (Windows) Chrome Safari Edge', 'Edge', 'Windows'],
])('%s', (agent, browser, os) => expect(SessionManager.getDeviceInfo(agent)).toMatchObject({ browser, os }))

test('a token ends, is renewed in open forms, and goes with changes of this site alone', async () => {
  const fetch = vi.fn()
  vi.stubGlobal('fetch', fetch)
  vi.spyOn(console, 'warn').mockReturnValue()
  document.body.innerHTML = '<div id="no"></div><form id="yes"></form>'
  expect([CSRFProtection.protectForm('#no'), CSRFProtection.protectForm('#yes')]).toEqual([false, true])
  const field = document.querySelector<HTMLInputElement>('#yes [name="_csrf"]')!
  const first = field.value
  expect(first).toMatch(/^[\w-]{43}$/)
  expect(CSRFProtection.validateToken(first)).toEqual({ valid: true })
  expect(CSRFProtection.validateToken('other')).toEqual({ valid: false, error: 'Token mismatch' })
  await vi.advanceTimersByTimeAsync(hour)
  expect(field.value).not.toBe(first)
  expect(CSRFProtection.validateToken(field.value)).toEqual({ valid: true })

  const secure = CSRFProtection.createSecureFetch()
  // Gives the relative addresses below an origin to belong to, which sets `elsewhere.test` apart.
  vi.stubGlobal('location', { href: 'https://suite.test/app', origin: 'https://suite.test' })
  const headers = { 'X-Own': '1' }
  void secure('/save', { method: 'post', headers })
  void secure('https://elsewhere.test/save', { method: 'POST', headers })
  void secure('/read', { headers })
  // Only the first call carries the token: its method changes something, even in lower case, and
  // it stays on this origin. The second leaves the site and the third only reads.
  expect(fetch.mock.calls.map(([, init]) => new Headers((init as RequestInit).headers).get('X-CSRF-Token'))).toEqual([
    field.value,
    null,
    null,
  ])

  CSRFProtection.clearToken()
  expect(CSRFProtection.validateToken(field.value)).toEqual({ valid: false, error: 'No token available' })
})

test('forms that come later are protected, but those that say otherwise', async () => {
  vi.useRealTimers()
  const watcher = CSRFProtection.enableAutoProtect()
  const added = document.createElement('div')
  added.innerHTML = '<p><form id="a"></form></p><form id="b" data-csrf-ignore></form>'
  document.body.append(added)
  await vi.waitFor(() => expect(added.querySelectorAll('#a input')).toHaveLength(1))
  // `#a` came in the same step and already has its field, so an empty `#b` is not merely a matter
  // of being early.
  expect(added.querySelectorAll('#b input')).toHaveLength(0)
  watcher.disconnect()
})
