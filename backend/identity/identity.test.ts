// The unchanged SDK against the identity service.
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { deleteApp, initializeApp } from 'firebase/app'
import {
  confirmPasswordReset,
  connectAuthEmulator,
  createUserWithEmailAndPassword,
  deleteUser,
  inMemoryPersistence,
  initializeAuth,
  sendPasswordResetEmail,
  signInWithEmailAndPassword,
  updatePassword,
  updateProfile,
} from 'firebase/auth'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { type IdentityMail, openIdentity } from '#backend/identity/index'

/**
 * Drives the Firebase SDK, and raw requests where a test needs its own headers or many calls at
 * once, against one identity service behind a local HTTP server. The service, the server and the
 * letters caught in `mails` are shared by all tests; after each test the clock is set right, the
 * SDK apps are deleted and the service is cleared. `mails` is not emptied there, so the test that
 * expects exactly one letter must come before others that send any.
 */
const mails: IdentityMail[] = []
const identity = openIdentity({ file: ':memory:', cheapHash: true, anybody: true, onMail: (mail) => mails.push(mail) })
/**
 * `request.url` is only a path, so URL needs some base; which one doesn't matter, since
 * answerIdentity looks at the pathname alone.
 */
const server = createServer(
  (request, response) => void identity.handle!(request, response, new URL(request.url!, 'http://x')),
)
/**
 * Known only after `listen`, because port 0 lets the system choose a free one.
 */
let address = ''
const apps: ReturnType<typeof initializeApp>[] = []

beforeAll(async () => {
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
// The clock goes back first, so that a test that moved it can't disturb the next. `splice(0)`
// empties the list while handing it over, so no app is deleted twice. Clearing the service frees
// the uid and address that nearly every test creates again.
afterEach(async () => {
  vi.useRealTimers()
  await Promise.all(apps.splice(0).map(deleteApp))
  identity.clear()
})
afterAll(async () => {
  // `server.close` calls back only when the connections have ended, and fetch keeps its own open
  // for reuse; without this line the wait could drag on.
  server.closeAllConnections()
  await new Promise((done) => server.close(done))
  await identity.close!()
})

/** Another browser. */
function device() {
  // The SDK tells apps apart by name, so each device needs a name of its own; with the same one,
  // two devices would share a signed-in user.
  const app = initializeApp({ apiKey: 'x', projectId: 'identity' }, `identity${Math.random()}`)
  apps.push(app)
  const auth = initializeAuth(app, { persistence: inMemoryPersistence })
  // Must come before the first request of this `auth`. From then on the SDK puts Google's host
  // name into the path, as in `/identitytoolkit.googleapis.com/v1/accounts:signUp`, which is where
  // answerIdentity looks for it.
  connectAuthEmulator(auth, address, { disableWarnings: true })
  return auth
}
/**
 * The capital letter is there on purpose: tests sign in with, and expect back, the address in
 * small letters.
 */
const lan = { uid: 'lan', email: 'Lan@mail.test', password: 'rubber-1', displayName: 'Lan' }

test('an administrator makes an account and stays signed in; the new person signs in, changes name and password', async () => {
  await identity.createUser({ ...lan, claims: { role: 'admin' } })
  const [office, second, phone, tablet] = [device(), device(), device(), device()]
  await signInWithEmailAndPassword(office, 'lan@mail.test', lan.password)
  // This call signs the new person in on the `auth` that it gets. A second app takes that session,
  // so the office keeps its own.
  const { user } = await createUserWithEmailAndPassword(second, 'minh@mail.test', 'first-pass')
  expect(office.currentUser?.uid).toBe('lan')
  expect(identity.verify(await office.currentUser!.getIdToken())).toEqual({
    uid: 'lan',
    email: 'lan@mail.test',
    claims: { role: 'admin' },
  })

  const other = (await signInWithEmailAndPassword(tablet, 'minh@mail.test', 'first-pass')).user
  // Taken before the password changes, to show below that tokens already handed out lose their
  // force.
  const old = await other.getIdToken()
  const minh = (await signInWithEmailAndPassword(phone, 'minh@mail.test', 'first-pass')).user
  expect(minh.uid).toBe(user.uid)
  await updateProfile(minh, { displayName: 'Minh Đỗ' })
  await updatePassword(minh, 'second-pass')
  expect(minh.displayName).toBe('Minh Đỗ')
  // The phone made the change and got fresh tokens in the answer, so it can renew. The prefix
  // checks that `verify` strips `Bearer `.
  expect(identity.verify(`Bearer ${await minh.getIdToken(true)}`)?.uid).toBe(minh.uid)
  // every other device is out
  expect(identity.verify(old)).toBeNull()
  // On this refusal the SDK signs the user out by itself, which the next line checks.
  await expect(other.getIdToken(true)).rejects.toThrow('auth/user-token-expired')
  expect(tablet.currentUser).toBeNull()
})

test('refuses with the codes that the screens read', async () => {
  await identity.createUser(lan)
  const auth = device()
  const signIn = (password = lan.password, email = lan.email) => signInWithEmailAndPassword(auth, email, password)
  await expect(signIn('wrong')).rejects.toThrow('auth/invalid-credential')
  // The same code as for a wrong password: strangers must not learn which accounts exist.
  await expect(signIn('wrong', 'nobody@mail.test')).rejects.toThrow('auth/invalid-credential')
  const create = (email: string, password = 'long enough') => createUserWithEmailAndPassword(auth, email, password)
  await expect(create('lan@MAIL.test')).rejects.toThrow('auth/email-already-in-use')
  await expect(create('minh@mail.test', '12345')).rejects.toThrow('auth/weak-password')
  await expect(create('đỗ minh@mail.test')).rejects.toThrow('auth/invalid-email')
  expect(identity.listUsers()).toHaveLength(1)

  const { user } = await signIn()
  // A lock stops new sign-ins only, while `disabled` below also makes tokens already given out
  // worthless.
  await identity.updateUser('lan', { lockedUntil: Date.now() + 60_000 })
  await expect(signIn()).rejects.toThrow('auth/user-disabled')
  expect(identity.verify(await user.getIdToken(true))?.uid).toBe('lan') // work in the field goes on
  await identity.updateUser('lan', { lockedUntil: 0, disabled: true })
  await expect(signIn()).rejects.toThrow('auth/user-disabled')
  expect(identity.verify(await user.getIdToken())).toBeNull()
  await identity.updateUser('lan', { disabled: false })
  // Just `auth/`, because the code changes on the way: the first guesses are wrong passwords, and
  // after MAX_TRIES (5) the address is closed. Then even the right password is refused.
  for (let n = 0; n < 20; n++) await expect(signIn('guess')).rejects.toThrow('auth/')
  await expect(signIn()).rejects.toThrow('auth/too-many-requests')
})

test.each([
  ['password', 'Password1', 'matkhau@2026', 'minhdo', 'minhdo1990', '12345678', '87654321', '11111111', 'abcabcabc'],
  ['pass & word', 'minhdo ve nha', '12071988', 'Mủ cao su 7', 'caosu84736251', 'first-pass'],
])('passwords that everybody tries first are refused, others not', async (...passwords) => {
  // The first password of a row says what the whole row expects. `Password1` is weak as a known
  // word with at most four figures; `caosu84736251` passes, since its eight figures are no row.
  const weak = passwords[0] === 'password'
  const made = passwords.map((password) => identity.createUser({ email: 'minhdo@mail.test', password }))
  const answers = await Promise.allSettled(made)
  // Only a refusal for weakness counts. All passwords of a row use one address, so in the good row
  // a refusal because the address is taken must not count as weak.
  expect(answers.map((one) => one.status === 'rejected' && /WEAK/.test(String(one.reason)))).toEqual(
    passwords.map(() => weak),
  )
})

test('nobody closes an account to others with wrong passwords, or all accounts to a shift that signs in', async () => {
  const shift = Array.from({ length: 60 }, (_, n) => ({ ...lan, uid: `w${n}`, email: `w${n}@mail.test` }))
  for (const one of shift) await identity.createUser(one)
  // Raw requests, so that each can name its sender in `x-forwarded-for`; from the SDK all would
  // come from one address.
  const signIn = (sender: string, email: string, password = lan.password) =>
    fetch(`${address}/identitytoolkit.googleapis.com/v1/accounts:signInWithPassword`, {
      method: 'POST',
      headers: { 'x-forwarded-for': sender },
      body: JSON.stringify({ email, password }),
    }).then(({ status }) => status)
  const stranger = '203.0.113.7'
  // Five guesses close a name to this sender, but are only 5 of the 25 that close it to all
  // unknown places.
  for (const { email } of shift)
    for (let n = 0; n < 5; n++) await identity.tryPassword(email, 'guess', stranger).catch(() => null)
  expect(await signIn(stranger, 'w0@mail.test')).toBe(400)

  const owner = '192.0.2.9'
  expect(await signIn(owner, 'w1@mail.test')).toBe(200)
  // Two guesses from each address stay below the 5 for one sender, but together they pass 25 after
  // 13 addresses. So an address that never guessed is refused below, while the owner gets in from
  // where he signed in before.
  for (let n = 0; n < 150; n++) {
    await identity.tryPassword('w1@mail.test', 'guess', `203.0.113.${n}`).catch(() => null)
    await signIn(`203.0.113.${n}`, 'w1@mail.test', 'guess')
  }
  expect(await signIn('203.0.113.200', 'w1@mail.test')).toBe(400)
  expect(await signIn(owner, 'w1@mail.test')).toBe(200)

  const office = '198.51.100.1'
  const mistyped = shift.slice(0, 20).map(({ email }) => signIn(office, email, 'mistyped'))
  expect(await Promise.all(mistyped)).toEqual(mistyped.map(() => 400))
  // `w1` is left out, as it is still closed to places where its owner hasn't been. The other 59
  // sign in at once: the waiting line is limited for each account, not for all together.
  const all = await Promise.all(shift.filter(({ uid }) => uid !== 'w1').map(({ email }) => signIn(office, email)))
  expect(all).toEqual(all.map(() => 200))
})

test('takes no token that is forged, foreign, of the wrong kind or too old', async () => {
  await identity.createUser(lan)
  const token = identity.tokenFor('lan')
  const [head, , signature] = token.split('.')
  // `exp` lies far ahead, so only the signature can be the reason for refusing it.
  const forged = Buffer.from(JSON.stringify({ sub: 'admin', exp: 4e9 })).toString('base64url')
  const none = Buffer.from(JSON.stringify({ alg: 'none', typ: 'JWT' })).toString('base64url')
  const elsewhere = openIdentity({ file: ':memory:', cheapHash: true })
  await elsewhere.createUser(lan)
  const { refreshToken } = (await signInWithEmailAndPassword(device(), lan.email, lan.password)).user
  const bad = [
    `${head}.${forged}.${signature}`,
    `${none}.${forged}.`,
    elsewhere.tokenFor('lan'),
    refreshToken,
    'owner',
    '',
  ]
  for (const each of bad) expect(identity.verify(each)).toBeNull()
  await elsewhere.close!()
  // Shows that the refusals above are not just `verify` refusing everything.
  expect(identity.verify(token)?.uid).toBe('lan')
  // One hour and one second. Without fake timers this moves only Date, so the network goes on as
  // usual.
  vi.setSystemTime(Date.now() + 3_601_000)
  expect(identity.verify(token)).toBeNull()
})

test('a code from the letter sets a new password once', async () => {
  await identity.createUser(lan)
  const auth = device()
  await sendPasswordResetEmail(auth, 'nobody@mail.test')
  await sendPasswordResetEmail(auth, lan.email)
  // The unknown address got no error either, and no letter: the caller can't tell the two apart.
  expect(mails).toEqual([{ to: 'lan@mail.test', kind: 'PASSWORD_RESET', code: expect.any(String) }])
  const { code } = mails[0]!
  await confirmPasswordReset(auth, code, 'new-password')
  await expect(confirmPasswordReset(auth, code, 'another')).rejects.toThrow('auth/invalid-action-code')
  expect((await signInWithEmailAndPassword(auth, lan.email, 'new-password')).user.uid).toBe('lan')
})

test('under attack: guesses side by side are counted, letters have a pace, an old device signs in again', async () => {
  await identity.createUser(lan)
  const ask = (method: string, body: object) =>
    fetch(`${address}/identitytoolkit.googleapis.com/v1/accounts:${method}`, {
      method: 'POST',
      body: JSON.stringify(body),
    }).then(async (answer) => [answer.status, await answer.json()] as [number, { refreshToken: string }])
  const signIn = (password: string) => ask('signInWithPassword', { email: lan.email, password })
  const [, { refreshToken }] = await signIn(lan.password)
  // The right password is number 41. A try is counted before its hash is made, so by then the name
  // is closed, although none of the answers may be back.
  const guesses = await Promise.all(
    Array.from({ length: 60 }, (_, n) => signIn(n === 40 ? lan.password : `guess ${n}`)),
  )
  expect(guesses.every(([status]) => status === 400)).toBe(true)

  // Emptied in place, since `onMail` holds on to this very array.
  mails.length = 0
  await Promise.all(
    Array.from({ length: 20 }, () => ask('sendOobCode', { requestType: 'PASSWORD_RESET', email: lan.email })),
  )
  // `letters` would let 20 requests of one sender pass, so it is `sendCode` that holds back the
  // other 19.
  expect(mails).toHaveLength(1)

  const renew = async () => {
    const body = new URLSearchParams({ grant_type: 'refresh_token', refresh_token: refreshToken })
    return (await fetch(`${address}/securetoken.googleapis.com/v1/token`, { method: 'POST', body })).status
  }
  // A name closed by guesses doesn't stop a device that is already signed in.
  expect(await renew()).toBe(200)
  vi.setSystemTime(Date.now() + 100 * 86_400_000)
  expect(await renew()).toBe(400)
})

test('whoever makes an account takes it back at once; later nobody deletes it, also not from its own sign-in', async () => {
  const { user } = await createUserWithEmailAndPassword(device(), 'minh@mail.test', 'first-pass')
  await deleteUser(user)
  await identity.createUser(lan)
  // Only Date is faked; with faked timeouts the requests could hang.
  vi.useFakeTimers({ toFake: ['Date'] })
  vi.setSystemTime(Date.now() + 3_600_000)
  // Signed in after the jump, so the sign-in is recent and the refusal comes from the account's
  // age: 60 minutes against the 10 of TAKEN_BACK.
  const own = await signInWithEmailAndPassword(device(), 'lan@mail.test', lan.password)
  await expect(deleteUser(own.user)).rejects.toMatchObject({ code: 'auth/operation-not-allowed' })
  expect([identity.getUserByEmail('minh@mail.test'), identity.getUser('lan')?.uid]).toEqual([null, 'lan'])
})
