/*
 * Runs the error handler and `API` against a test back end and checks what callers get to see:
 * parsed errors, stored documents, narrowed lists and repeated calls. Globals such as the toast
 * and the partner's flags are published before each test and withdrawn after it, since the code
 * under test reads them when it runs. Tests that wait replace `setTimeout` alone, and have to
 * bring the real one back at their end.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { publish } from '#utils/modules'
import { API } from './api'
import { backEnd, loadBackEnd } from './back-end'
import { ErrorHandler } from './error-handler'

// Until this has run, backEnd() gives nothing, and the calls below would end as failed results.
beforeAll(loadBackEnd)
const toast = vi.fn()
beforeEach(() => {
  toast.mockClear()
  vi.spyOn(console, 'error').mockReturnValue()
  publish({ Toast: { error: toast }, eudrIsPartner: false, eudrPartnerId: '' })
  // Vitest runs a function returned from beforeEach as the clean-up after each test.
  return () => publish({ Toast: undefined, eudrIsPartner: undefined, eudrPartnerId: undefined })
})

const { parseError, ErrorMessages } = ErrorHandler
test.each([
  ['nothing', undefined, 'UNKNOWN', '', ErrorMessages.UNKNOWN],
  ['a text', 'Hỏng', 'UNKNOWN', 'STRING_ERROR', 'Hỏng'],
  ['an unknown sign-in code', { code: 'auth/odd' }, 'AUTH', 'auth/odd', ErrorMessages.AUTH],
  [
    'a refusal with details',
    { code: 'permission-denied', details: 'x' },
    'PERMISSION',
    'permission-denied',
    ErrorMessages['permission-denied'],
  ],
  ['what is missing', { code: 'not-found', message: 'No document' }, 'FIREBASE', 'not-found', 'No document'],
  [
    'no network and a status',
    { message: 'Failed to fetch', status: 500 },
    'NETWORK',
    'NETWORK_ERROR',
    ErrorMessages.NETWORK,
  ],
  ['a numeric code', { code: 5, message: 'Timeout' }, 'TIMEOUT', 'TIMEOUT_ERROR', ErrorMessages.TIMEOUT],
  ['too many requests', { status: 429, message: 'slow' }, 'UNKNOWN', '', ErrorMessages.UNKNOWN],
  ['a server in trouble', { statusCode: 503 }, 'SERVER', 'HTTP_503', ErrorMessages.SERVER],
  ['a function that knows nobody', { code: 'unauthenticated', details: 'Ai?' }, 'AUTH', 'unauthenticated', 'Ai?'],
  ['a function without a code', { details: 'Hỏng' }, 'SERVER', 'FUNCTION_ERROR', 'Hỏng'],
])('%s', (_, error, type, code, message) => {
  // A missing error is kept as `null`, not `undefined`; toEqual would not tell an undefined
  // property from an absent one.
  expect(parseError(error)).toEqual({ type, code, message, originalError: error ?? null })
})

test('the log keeps the newest failures, and a failure is shown, thrown again and signs out as asked', async () => {
  // This makes 101 entries, numbered 0 to 100. The log holds 100, so the oldest falls out and
  // "failure 1" stands first.
  for (let i = 0; i <= 100; i++) ErrorHandler.logError(`failure ${i}`, 'test')
  expect(ErrorHandler.getLog()).toHaveLength(100)
  expect(ErrorHandler.getLog()[0]).toMatchObject({ message: 'failure 1', context: 'test', code: 'STRING_ERROR' })

  const [showNotification, logout] = [vi.fn(), vi.fn()]
  publish({ showNotification, logout })
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const error = { code: 'auth/requires-recent-login' }
  // Rethrowing does not replace the notice: the custom message below comes from this call, while
  // the next one is silent because of `showToast: false`.
  expect(() => ErrorHandler.handle(error, '', { rethrow: true, customMessage: 'Lưu hỏng' })).toThrow()
  ErrorHandler.handle({ code: 'auth/wrong-password' }, '', { showToast: false })
  expect(showNotification.mock.calls).toEqual([['Lưu hỏng', 'error']])
  // Stops one millisecond short of two seconds to show that signing out waits, so the notice can
  // be read first. Two sign-in failures were handled, yet logout runs once.
  vi.advanceTimersByTime(1999)
  expect(logout).not.toHaveBeenCalled()
  vi.advanceTimersByTime(5000)
  expect(logout).toHaveBeenCalledOnce()
  vi.useRealTimers()
  publish({ showNotification: undefined, logout: undefined })
})

test('documents are written clean with the server’s times, replaced, changed in batches and removed', async () => {
  const { documents } = await withBackend()
  const at = new Date('2026-02-10T08:00:00Z')
  // The name has stray spaces to be trimmed and joined but keeps its angle brackets; the false
  // `createdAt` must give way to the server's time, while `at` has to remain a date.
  const made = await API.createDoc('categoryTeams', { name: ' Tổ  <1> ', at, createdAt: 'never' })
  expect(made).toEqual({ success: true, id: expect.any(String) })
  const path = `categoryTeams/${made.id}`
  expect(documents.get(path)).toMatchObject({ name: 'Tổ <1>', at, createdAt: expect.any(Date) })

  await API.createDoc('categoryTeams', { name: 'other' }, made.id)
  // The second write used the same id without `at`. Had it been merged, the old field would still
  // be there.
  expect(documents.get(path)).not.toHaveProperty('at')
  expect(await API.updateDoc('categoryTeams', 'none', { name: 'x' })).toMatchObject({
    success: false,
    error: expect.stringContaining('categoryTeams/none'),
  })
  const of = { collection: 'categoryTeams' }
  // The unknown type is passed over without failing the batch. Since the first document is
  // deleted, only `b` and `c` are left for the queries below.
  await API.batchWrite([
    { ...of, type: 'odd', docId: 'a' },
    { ...of, type: 'set', docId: 'b', data: { name: 'b', order: 2 } },
    { ...of, type: 'set', docId: 'c', data: { name: 'c', order: 1 } },
    { ...of, type: 'delete', docId: made.id! },
  ])
  const names = async (options: Parameters<typeof API.getDocs>[1]) =>
    (await API.getDocs('categoryTeams', { source: 'server', ...options })).map(({ name }) => name as string)
  expect(await names({ orderBy: 'order' })).toEqual(['c', 'b'])
  expect(await names({ orderBy: ['order', 'desc'], limit: 1 })).toEqual(['b'])
  // The start value is compared with the ordering field: after order 1 comes only `b`, which has
  // 2.
  expect(await names({ orderBy: 'order', startAfter: 1 })).toEqual(['b'])
  expect(await names({ where: [['name', 'in', 'no list']] })).toEqual([]) // refused, logged
  expect(toast).not.toHaveBeenCalled()
})

test('a partner’s lists are asked for by the partner alone and narrowed here', async () => {
  const { documents } = await withBackend({
    'eudrOrders/1': { tollPartnerId: 'p', n: 1, tags: ['x'] },
    'eudrOrders/2': { tollPartnerId: 'p', n: 3 },
    'eudrOrders/3': { tollPartnerId: 'p', n: 2 },
    'eudrOrders/4': { tollPartnerId: 'q', n: 4 },
  })
  expect(documents.count('eudrOrders')).toBe(4)
  const ids = async (options: Parameters<typeof API.getDocs>[1] = {}) =>
    (await API.getDocs('eudrOrders', { source: 'server', ...options })).map(({ id }) => id)
  publish({ eudrIsPartner: true })
  // A partner whose id is not known yet gets nothing, rather than everybody's orders.
  expect(await ids()).toEqual([])
  publish({ eudrPartnerId: 'p' })
  // Descending by `n`, this partner's orders are 2, 3 and 1, with the values 3, 2 and 1. The limit
  // keeps the first two; the start value leaves this narrowed list as it is.
  expect(await ids({ orderBy: ['n', 'desc'], limit: 2, startAfter: 3 })).toEqual(['2', '3'])
  // An operator that is not known filters nothing out, so all three of the partner's orders come
  // back.
  expect(await ids({ where: [['n', 'odd', 1]] })).toHaveLength(3)
  expect(await ids({ where: [['tags', 'array-contains', 'x']] })).toEqual(['1'])
  expect(await ids({ where: [['tags', 'array-contains-any', ['x', 'y']]] })).toEqual(['1'])
  // Order 4 is asked for by its id but belongs to another partner, so it stays out.
  expect(await ids({ where: [['__name__', 'in', ['1', '4']]] })).toEqual(['1'])
  expect(await ids({ where: [['n', 'in', 1]] })).toEqual([])
  publish({ eudrIsPartner: false })
  expect(await ids()).toHaveLength(4)
})

test('a call is tried again while the server is busy, and passwords go out as they were typed', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const busy = Object.assign(new Error('busy'), { code: 'unavailable' })
  const refused = Object.assign(new Error('no'), { code: 'permission-denied' })
  const call = vi.spyOn(backEnd()!.serverFunctions, 'call')
  // Three refusals use up every retry, and the fourth call succeeds; one more would end in a
  // failure.
  for (let i = 0; i < 3; i++) call.mockRejectedValueOnce(busy)
  call.mockResolvedValueOnce({ id: 'lan' })
  // Not awaited yet: the call sleeps on the replaced timer, and awaiting it here would never end.
  const answer = API.createPersonnel({ hoTen: 'Lan <b>', password: ' a&"<b>  c' })
  // Each wait is checked from both sides: one millisecond early there is no new call, and on time
  // there is exactly one.
  for (const wait of [1000, 2000, 3000]) {
    const before = call.mock.calls.length
    await vi.advanceTimersByTimeAsync(wait - 1)
    expect(call).toHaveBeenCalledTimes(before)
    await vi.advanceTimersByTimeAsync(1)
    expect(call).toHaveBeenCalledTimes(before + 1)
  }
  expect(await answer).toEqual({ success: true, data: { id: 'lan' } })
  expect(call).toHaveBeenLastCalledWith('createPersonnel', { hoTen: 'Lan <b>', password: ' a&"<b>  c' }, 30_000)

  call.mockRejectedValue(refused)
  expect(await API.callFunction('getAuditLogs')).toMatchObject({ success: false, code: 'permission-denied' })
  // Four calls came from the first part and one from this refusal, which is not repeated.
  expect(call).toHaveBeenCalledTimes(5)
  // Only callFunction() shows its failure; createPersonnel() turns toasts off.
  expect(toast).toHaveBeenCalledOnce()
  vi.useRealTimers()
})
