/*
 * Checks the rate limiter, the validation rules and the helpers through their public functions.
 * The clock stands at a moment whose day differs between UTC and UTC+7, so a day worked out in the
 * wrong zone shows up as a wrong date. Tests move that clock themselves to reach the end of a
 * block, a window or a delay. The limiters are registered by name, and the later calls for logs
 * and statistics find them by it.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { Helpers } from './helpers'
import { RateLimiter } from './rate-limiter'
import { Validation } from './validation'

const NOW = Date.parse('2026-02-10T05:50:00+07:00') // a Tuesday, still Monday in UTC
beforeEach(() => {
  // Only the date and the timeouts are faked; everything else keeps running by itself. Time
  // therefore stands still until a test sets it or advances the timers.
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'], now: NOW })
  return () => void vi.useRealTimers()
})

describe('rate limiter', () => {
  test('blocks a key at its limit, longer than the window, and again at once while the window is full', () => {
    const seen = vi.fn()
    const limiter = RateLimiter.create('sending', {
      windowMs: 10_000,
      maxRequests: 2,
      blockDuration: 4500,
      whitelist: ['boss'],
      onLimitReached: seen,
    })
    expect(limiter.check('a:b')).toEqual({ allowed: true, remaining: 1, resetTime: NOW + 10_000 })
    expect(limiter.check('a:b').remaining).toBe(0)
    // The third request exceeds the limit of 2 and starts a block of 4500 ms. The wait is told in
    // whole seconds, so 4.5 becomes 5.
    expect(limiter.check('a:b')).toEqual({
      allowed: false,
      remaining: 0,
      resetTime: NOW + 4500,
      retryAfter: 5,
      blocked: true,
    })
    expect(seen).toHaveBeenCalledExactlyOnceWith('a:b', { limiter: 'sending', requests: 2, limit: 2 })
    expect(RateLimiter.getBlockedKeys()).toMatchObject([{ limiter: 'sending', key: 'a:b', remainingSeconds: 5 }])
    expect(limiter.check('other').allowed).toBe(true)
    // Keys on the whitelist are not counted: these five checks leave the total below at 3, two for
    // 'a:b' and one for 'other'.
    for (let i = 0; i < 5; i++) expect(limiter.check('boss')).toMatchObject({ allowed: true, remaining: Infinity })
    expect(RateLimiter.getStats().sending).toMatchObject({ totalRequests: 3, activeKeys: 2, blockedKeys: 1 })

    vi.setSystemTime(NOW + 4500)
    expect(limiter.getStatus('a:b').blocked).toBe(true) // until the next check
    // The block has run out, but both requests made at NOW still lie within the 10 seconds. The
    // check therefore blocks again at once, until 4500 + 4500 = 9000.
    expect(limiter.check('a:b')).toMatchObject({ allowed: false, resetTime: NOW + 9000 })
    vi.setSystemTime(NOW + 10_000)
    // Now the second block is over and the first two requests have left the window, so one of two
    // places remains after this check.
    expect(limiter.check('a:b')).toMatchObject({ allowed: true, remaining: 1 })
    // The log lists the newest entry first, one for each time a block began.
    expect(RateLimiter.getLogs('sending').map(({ timestamp }) => timestamp - NOW)).toEqual([4500, 0])
    limiter.clear()
  })

  test('a wrapped function fails beyond the limit and tells how long to wait; the log keeps the last thousand', async () => {
    const limiter = RateLimiter.create('wrapped', { maxRequests: 1, blockDuration: 1000 })
    const twice = RateLimiter.withRateLimit(
      (n: number) => n * 2,
      'wrapped',
      (n) => `n${n}`,
    )
    // The key is built from the argument, so both calls count for 'n4' and the second one exceeds
    // the limit of 1.
    await expect(twice(4)).resolves.toBe(8)
    await expect(twice(4)).rejects.toMatchObject({ code: 'RATE_LIMIT_EXCEEDED', retryAfter: 1 })
    // Each round comes a second after the last, when the block of 1000 ms has run out, and makes
    // two checks where one is allowed. That brings more than a thousand refusals, of which the log
    // may keep 1000.
    for (let i = 0; i < 1001; i++) {
      vi.setSystemTime(NOW + i * 1000 + 1000)
      limiter.check('x')
      limiter.check('x')
    }
    expect(RateLimiter.getLogs('wrapped', { limit: Infinity })).toHaveLength(1000)
    const plain = () => 1
    vi.spyOn(console, 'warn').mockReturnValue()
    // For a name without a limiter the very same function comes back, not a wrapper.
    expect(RateLimiter.withRateLimit(plain, 'nobody')).toBe(plain)
  })
})

describe('validation', () => {
  const { email, phone, username, password, length, range, date, noXSS, MESSAGES } = Validation
  // The verdicts are worked out while the table is built, before any test runs. An empty message
  // in the last column stands for a valid value.
  test.each([
    ['an e-mail of blanks', email('   '), ''],
    ['an e-mail elsewhere', email('an@mail.test'), ''],
    ['an e-mail outside the company', email('an@mail.test', true), MESSAGES.emailDorvan],
    ['an e-mail of the company', email('an@dorvan.example', true), ''],
    ['a number with blanks and dashes', phone('090 123-45 67'), ''],
    ['an international number', phone('+84 901 234 567'), ''],
    ['a short number', phone('0901'), MESSAGES.phone],
    ['no password', password(''), MESSAGES.required],
    ['a simple password', password('simple'), ''],
    ['a simple password where it must be strong', password('simple', true), MESSAGES.passwordStrong],
    ['a user name', username('lan.nguyen-2'), ''],
    ['a whole address as user name', username('lan@dorvan.example'), ''],
    ['a user name with markup', username('lan&lt;b'), MESSAGES.username],
    ['the length of 0', length(0, 1), 'Phải có ít nhất 1 ký tự'],
    ['two letters of three', length('an', 3), 'Phải có ít nhất 3 ký tự'],
    ['an empty number', range('', 18), 'Giá trị phải từ 18 trở lên'],
    ['letters as number', range('abc'), MESSAGES.numbersOnly],
    ['an absent number', range(undefined), MESSAGES.numbersOnly],
    ['a day that is none', date('2026-02-30'), MESSAGES.date],
    ['a day as people write it', date('28/02/2026'), ''],
    ['a handler in markup', noXSS('<b OnClick ="x">'), MESSAGES.xss],
    ['a script address', noXSS('JAVASCRIPT:alert(1)'), MESSAGES.xss],
    ['harmless text', noXSS('Điện thoại onsite'), ''],
  ])('%s', (_, verdict, message) => expect(verdict).toEqual({ valid: !message, message }))

  test('a form fails by the first failing rule of each field', () => {
    const rules = {
      mail: ['required', 'email'],
      both: [{ email: true, password: true }],
      again: [{ match: 'mail' }],
      fine: ['unknown'],
    }
    expect(Validation.validateForm({ mail: '', both: 'x@y.z', again: 'other' }, rules)).toEqual({
      valid: false,
      errors: { mail: MESSAGES.required, again: MESSAGES.passwordMatch },
    })
  })

  test('cleans texts at any depth, once and for all, and nothing else', () => {
    const at = new Date()
    const typed = { name: '  Tổ   A & B <b>"1"</b> ', at, list: ['<i>', 5], none: null }
    const clean = Validation.sanitizeObject(typed)
    expect(clean).toEqual({ name: 'Tổ A & B <b>"1"</b>', at, list: ['<i>', 5], none: null })
    // The date must be the same object, not a copy.
    expect(clean.at).toBe(at)
    // A second cleaning must change nothing, since records are read, edited and saved again.
    expect(Validation.sanitizeObject(clean)).toEqual(clean)
    expect(Validation.sanitizeObject({ name: 'Lê &quot;Út&quot;' })).toEqual({ name: 'Lê "Út"' })
  })
})

describe('helpers', () => {
  const { formatDate, formatRelativeTime, getStartOf, getEndOf, formatNumber, slugify, sortBy, unique } = Helpers
  const [minute, hour] = [60_000, 3_600_000]

  test.each([
    [0, ''],
    ['no date', ''],
    [NOW, '10/02/2026'],
    [new Date(NOW), '10/02/2026'],
  ])('the date of %s', (date, text) => expect(formatDate(date, { format: 'odd' })).toBe(text))

  // The cases lie at the edges: a time to come counts as just now, units are rounded down (one
  // minute short of 24 hours is 23 hours), and from seven full days on the date itself is shown.
  test.each([
    [-hour, 'Vừa xong'],
    [59_999, 'Vừa xong'],
    [minute, '1 phút trước'],
    [24 * hour - minute, '23 giờ trước'],
    [7 * 24 * hour - hour, '6 ngày trước'],
    [7 * 24 * hour, '03/02/2026'],
  ])('%i ms ago', (ago, text) => expect(formatRelativeTime(NOW - ago)).toBe(text))

  // Weeks run from Monday to Sunday. Half past midnight on Monday the 16th is still Sunday in UTC,
  // yet must open the new week; 2028 is a leap year, so its February ends on the 29th.
  test.each([
    ['2026-02-15T22:00:00+07:00', 'week', '2026-02-09', '2026-02-15'], // a Sunday
    ['2026-02-16T00:30:00+07:00', 'week', '2026-02-16', '2026-02-22'],
    ['2028-02-05T12:00:00+07:00', 'month', '2028-02-01', '2028-02-29'],
    ['2026-12-31T23:59:00+07:00', 'year', '2026-01-01', '2026-12-31'],
    ['2026-02-10T05:50:00+07:00', 'day', '2026-02-10', '2026-02-10'],
  ])('%s lies in the %s from %s to %s', (date, period, first, last) => {
    expect(+getStartOf(new Date(date), period)).toBe(Date.parse(`${first}T00:00:00+07:00`))
    expect(+getEndOf(new Date(date), period)).toBe(Date.parse(`${last}T23:59:59.999+07:00`))
  })

  test('numbers, addresses, lists', () => {
    expect([null, 'x', 1_234_567.005].map((one) => formatNumber(one, { decimals: 2 }))).toEqual([
      '0',
      '0',
      '1.234.567,01',
    ])
    // Between 'ĐƯỜNG' and 'mới' the underscore, the 'ß' and the blank shrink to a single dash, and
    // the sign at the end leaves none behind.
    expect(slugify('  Đội 3:  Nhựa ĐƯỜNG_ß mới! ')).toBe('doi-3-nhua-duong-moi')
    const rows = [{ n: 'b' }, {}, { n: 'A' }, { n: 10 }] as { n?: unknown }[]
    // Letters are compared without regard to case, and a missing value comes last. Sorting down
    // turns the whole order round, missing values included.
    expect(sortBy(rows, 'n').map(({ n }) => n)).toEqual([10, 'A', 'b', undefined])
    expect(sortBy(rows, 'n', 'down').map(({ n }) => n)).toEqual([undefined, 'b', 'A', 10])
    expect(unique([{ id: 1, n: 'first' }, { id: 1 }, { id: 2 }], 'id')).toEqual([{ id: 1, n: 'first' }, { id: 2 }])
    // An object that contains itself has to end in an error, not in endless copying.
    const ring: Record<string, unknown> = {}
    ring.self = ring
    expect(() => Helpers.deepClone(ring)).toThrow(TypeError)
  })

  test('calls are put off until nobody calls, or run once per interval and at its end', () => {
    const [typed, moved] = [vi.fn(), vi.fn()]
    const [search, scroll] = [Helpers.debounce(typed, 300), Helpers.throttle(moved, 100)]
    // The calls fall at 0, 40 and 80 ms. The throttled function runs at once with 'a' and at 100
    // ms with the latest text, 'abc'; the debounced one waits until 80 + 300 = 380 ms and runs
    // once.
    for (const text of ['a', 'ab', 'abc']) {
      search(text)
      scroll(text)
      vi.advanceTimersByTime(40)
    }
    expect(moved.mock.calls).toEqual([['a'], ['abc']])
    vi.advanceTimersByTime(300)
    expect(typed.mock.calls).toEqual([['abc']])
    expect(moved).toHaveBeenCalledTimes(2)
  })
})
