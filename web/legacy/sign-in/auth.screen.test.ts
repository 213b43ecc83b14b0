/*
 * Tests signing in and out with one `Auth` that listens during the whole run and reports into
 * `seen`. `company` renews the backend and its accounts and empties `seen`, so it comes first in a
 * test that signs in. As the state of `Auth` outlives a test, each one ends with nobody signed in.
 * Some sign in through `Auth.login`, others through the client directly, as another page would,
 * which leaves the work to the listener alone.
 */
import { beforeAll, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { loadBackEnd } from '#legacy/data/back-end'
import { auth } from '#utils/server/backend'
import { publish } from '#utils/modules'
import { Auth } from './auth'

const seen: string[] = []
beforeAll(async () => {
  await loadBackEnd()
  await withBackend({}, { as: null })
  await Auth.init()
  // Gives 'login lan' or, as a sign-out brings no data, just 'logout'.
  Auth.onAuthStateChange((event, data) => void seen.push(`${event} ${data?.profile?.username ?? ''}`.trim()))
  return () => Auth.stop()
})

const person = { role: 'user', status: 'active', hoTen: 'Lan' }
/**
 * Three accounts with the same password: 'lan' may work, 'gone' is disabled, and 'stranger' has no
 * personnel record. The session token is there beforehand to show that signing in and out leaves
 * it alone.
 */
async function company() {
  const backend = await withBackend(
    {
      'categoryPersonnel/lan': { ...person, username: 'lan' },
      'categoryPersonnel/gone': { ...person, username: 'gone', disabled: true },
      'user_sessions/lan': { sessionToken: 'kept' },
    },
    { as: null },
  )
  for (const uid of ['lan', 'gone', 'stranger'])
    await backend.identity.createUser({ uid, email: `${uid}@dorvan.example`, password: 'latex <1>' })
  // Emptied last, to drop what the setup itself set off; the array stays the one the listener
  // writes to.
  seen.length = 0
  return backend
}

test('a name in capitals signs in; the session is noted beside its token, and ends with the sign-out', async () => {
  const { documents } = await company()
  // The name is trimmed and put in lower case, while the password must arrive as typed, with its
  // angle brackets.
  expect(await Auth.login(' LAN ', 'latex <1>')).toMatchObject({ success: true, profile: { uid: 'lan', hoTen: 'Lan' } })
  expect(documents.get('user_sessions/lan')).toMatchObject({ sessionToken: 'kept', username: 'lan', status: 'online' })
  expect(documents.get('categoryPersonnel/lan')).toMatchObject({ lastLogin: expect.any(Date) })
  // One event only, though both `login` and the listener handle this sign-in: the listener alone
  // reports it.
  await vi.waitFor(() => expect(seen).toEqual(['login lan']))

  expect([Auth.isSessionValid(), localStorage.getItem('legacySession')]).toEqual([true, null])
  // Twice 11 hours make 22, beyond the limit of 12, but the extension between them starts the
  // count again.
  vi.setSystemTime(Date.now() + 11 * 3_600_000)
  Auth.extendSession()
  vi.setSystemTime(Date.now() + 11 * 3_600_000)
  expect(Auth.isSessionValid()).toBe(true)
  vi.useRealTimers()

  expect(await Auth.logout()).toBe(true)
  expect(documents.get('user_sessions/lan')).toMatchObject({ sessionToken: 'kept', status: 'offline' })
  expect([Auth.isAuthenticated(), Auth.userProfile, Auth.isSessionValid(), auth.currentUser]).toEqual([
    false,
    null,
    false,
    null,
  ])
  // Without a record there is nothing to extend, and none may arise after the sign-out.
  Auth.extendSession()
  expect(sessionStorage.getItem('legacySession')).toBe(null)
})

test('work in another tab is not ended by this one, nor without a network; a page left open in front is', async () => {
  await company()
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] })
  await Auth.login('lan', 'latex <1>')
  const behind = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  // Passes the limit of 12 hours, then lets the check, due every minute, run once.
  const afterHours = () => {
    vi.setSystemTime(Date.now() + 13 * 3_600_000)
    vi.advanceTimersByTime(60_000)
  }
  afterHours()
  expect(Auth.isSessionValid()).toBe(true)
  // Setting the clock runs no timer, so the record is out of date until the return to the tab
  // extends it.
  vi.setSystemTime(Date.now() + 13 * 3_600_000) // halted by the phone
  behind.mockReturnValue(false)
  document.dispatchEvent(new Event('visibilitychange'))
  expect(Auth.isSessionValid()).toBe(true)

  const warning = vi.fn()
  publish({ Toast: { warning } })
  const line = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  afterHours()
  // The record has ended, but without a network nobody is warned or signed out; the next check
  // with a network does both.
  expect([Auth.isSessionValid(), warning.mock.calls]).toEqual([false, []])
  line.mockRestore()
  vi.advanceTimersByTime(60_000)
  expect(warning).toHaveBeenCalledOnce()
  publish({ Toast: undefined })
  vi.useRealTimers()
  await vi.waitFor(() => expect(Auth.isAuthenticated()).toBe(false))
})

test('who has just signed in on another page is not signed out for what the tab kept of yesterday', async () => {
  const { signInWithEmailAndPassword } = await loadBackEnd()
  await company()
  // A record of 'gone' is another person's and is removed; an ended one of 'lan' is extended.
  // Hence no record counts as Infinity below.
  for (const uid of ['gone', 'lan']) {
    sessionStorage.setItem('legacySession', JSON.stringify({ uid, expiresAt: Date.now() - 1 }))
    await signInWithEmailAndPassword(auth, 'lan@dorvan.example', 'latex <1>')
    await vi.waitFor(() => expect(seen).toEqual(['login lan']))
    const kept = JSON.parse(sessionStorage.getItem('legacySession') ?? 'null') as { expiresAt: number } | null
    expect(kept?.expiresAt ?? Infinity).toBeGreaterThan(Date.now())
    await Auth.logout()
    // Waits for the login and the logout, so that a late event does not fall into the next round.
    await vi.waitFor(() => expect(seen).toHaveLength(2))
    seen.length = 0
  }
})

test('who is remembered is known in a new tab, too', async () => {
  await company()
  await Auth.login('lan@dorvan.example', 'latex <1>', true)
  // Stands for a new tab, which shares `localStorage` but not `sessionStorage`.
  sessionStorage.clear()
  expect(Auth.isSessionValid()).toBe(true)
  await Auth.logout()
})

test.each([
  ['', 'x', 'Vui lòng nhập đầy đủ thông tin'],
  ['lan', 'wrong one', 'Sai tên đăng nhập hoặc mật khẩu'],
  ['stranger', 'latex <1>', 'Tài khoản không có quyền truy cập hệ thống'],
  ['gone', 'latex <1>', 'Tài khoản đã bị vô hiệu hóa'],
])('%s does not get in', async (username, password, error) => {
  vi.spyOn(console, 'error').mockReturnValue()
  await company()
  expect(await Auth.login(username, password)).toEqual({ success: false, error })
  // 'stranger' and 'gone' have the right password, so their sign-in succeeds at first and has to
  // be undone.
  expect([Auth.isAuthenticated(), auth.currentUser]).toEqual([false, null])
})

test('a sign-in that the browser kept ends when the person was shut out meanwhile', async () => {
  const { signInWithEmailAndPassword } = await loadBackEnd()
  await company()
  await signInWithEmailAndPassword(auth, 'gone@dorvan.example', 'latex <1>')
  // No 'login' may come before it: the listener looks at the record before it reports.
  await vi.waitFor(() => expect(seen).toEqual(['logout']))
  expect(Auth.isAuthenticated()).toBe(false)
})
