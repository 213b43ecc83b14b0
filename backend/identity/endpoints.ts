// What the pages' SDK asks of the identity service.
import type { IncomingMessage, ServerResponse } from 'node:http'
import { onDisk } from '#backend/disk'
import { readBody, sendJson, senderOf, TooLarge } from '#backend/http'
import { Pace } from '#backend/pace'
import type { Accounts } from './accounts'
import { type Account, IdentityError } from './contract'

type Body = Record<string, unknown>

/** Seconds after which a new password or a deletion wants the password again. */
const RECENT_SECONDS = 300

/** Milliseconds in which whoever makes an account takes it back, when the person's record could not be stored. */
const TAKEN_BACK = 10 * 60_000

/** Bytes of a request, and signs of one text in it. */
const MAX_BYTES = 32_768
const MAX_LENGTH = 4096

/** For each sender; an administrator's page may make the accounts of a whole team. */
const signUps = new Pace(30, 3000)
const letters = new Pace(30, 60_000)

function text(value: unknown) {
  if (typeof value !== 'string') return ''
  if (value.length > MAX_LENGTH) throw new IdentityError('INVALID_REQUEST')
  return value
}

const session = (accounts: Accounts, account: Account, signedIn?: number) => ({
  localId: account.uid,
  email: account.email,
  displayName: account.displayName,
  ...accounts.tokens(account.uid, signedIn),
})

function recent({ signedIn }: { signedIn: number }) {
  if (Date.now() / 1000 - signedIn > RECENT_SECONDS) throw new IdentityError('CREDENTIAL_TOO_OLD_LOGIN_AGAIN')
}

function keepPace(pace: Pace, sender: string) {
  if (!pace.take(sender)) throw new IdentityError('TOO_MANY_ATTEMPTS_TRY_LATER')
}

const methods: Record<string, (accounts: Accounts, body: Body, sender: string) => unknown> = {
  async signUp(accounts, body, sender) {
    if (!body.email) throw new IdentityError('ADMIN_ONLY_OPERATION') // nobody is here without a name
    const { email, password, displayName } = body
    keepPace(signUps, sender)
    // What is sent to "lan+minh" reaches Lan, also a code for Minh's password.
    if (!/^[\w.-]+@/.test(text(email).trim())) throw new IdentityError('INVALID_EMAIL')
    // Nobody takes a name that a colleague will have, or learns which ones there are.
    const passwordBy = accounts.takeExpected(text(email))
    if (passwordBy === undefined) throw new IdentityError('ADMIN_ONLY_OPERATION')
    const account = await accounts.create(
      { email: text(email), password: text(password), displayName: text(displayName), passwordBy },
      { key: sender },
    )
    return session(accounts, account)
  },

  async signInWithPassword(accounts, { email, password }, sender) {
    return { ...session(accounts, await accounts.signIn(text(email), text(password), sender)), registered: true }
  },

  lookup(accounts, { idToken }) {
    const { account, since } = accounts.open(idToken)
    const provider = { providerId: 'password', federatedId: account.email, rawId: account.email }
    const person = {
      email: account.email,
      ...(account.displayName && { displayName: account.displayName }),
      ...(account.photoUrl && { photoUrl: account.photoUrl }),
    }
    const user = {
      localId: account.uid,
      ...person,
      emailVerified: false,
      validSince: String(Math.floor(since / 1000)),
      createdAt: String(account.createdAt),
      lastLoginAt: String(account.lastLoginAt || account.createdAt),
      providerUserInfo: [{ ...provider, ...person }],
    }
    return { users: [user] }
  },

  async update(accounts, { idToken, email, password, displayName, photoUrl, deleteAttribute }) {
    const opened = accounts.open(idToken)
    // People are known by their address; nobody gives himself another one.
    if (email !== undefined && text(email) !== opened.account.email) throw new IdentityError('OPERATION_NOT_ALLOWED')
    if (password !== undefined) recent(opened)
    const gone = Array.isArray(deleteAttribute) ? deleteAttribute : []
    const account = await accounts.update(opened.account.uid, {
      ...(password !== undefined && { password: text(password) }),
      ...(displayName !== undefined && { displayName: text(displayName) }),
      ...(photoUrl !== undefined && { photoUrl: text(photoUrl) }),
      ...(gone.includes('DISPLAY_NAME') && { displayName: '' }),
      ...(gone.includes('PHOTO_URL') && { photoUrl: '' }),
    })
    return { ...session(accounts, account, opened.signedIn), photoUrl: account.photoUrl }
  },

  delete(accounts, { idToken }) {
    const opened = accounts.open(idToken)
    recent(opened)
    // Later the person stands in records everywhere, and the user name would be taken for ever.
    if (Date.now() - opened.account.createdAt > TAKEN_BACK) throw new IdentityError('OPERATION_NOT_ALLOWED')
    accounts.remove(opened.account.uid)
    return {}
  },

  sendOobCode(accounts, { requestType, email }, sender) {
    if (requestType !== 'PASSWORD_RESET') throw new IdentityError('OPERATION_NOT_ALLOWED')
    keepPace(letters, sender)
    accounts.sendCode(text(email))
    return { email }
  },

  async resetPassword(accounts, { oobCode, newPassword }) {
    const account = await accounts.redeemCode(text(oobCode), newPassword === undefined ? undefined : text(newPassword))
    return { email: account.email, requestType: 'PASSWORD_RESET' }
  },
}

/** Also without it a sign-in is good: a full or broken disk keeps nobody out. */
const changing = new Set(['signUp', 'update', 'delete', 'resetPassword'])

/** The SDK renews its token here, with a form in place of JSON. */
function renew(accounts: Accounts, form: URLSearchParams, sender: string) {
  const { account, signedIn } = accounts.open(form.get('refresh_token'), 'refresh')
  accounts.welcome(account, sender)
  const { idToken, refreshToken, expiresIn } = accounts.tokens(account.uid, signedIn)
  return {
    access_token: idToken,
    id_token: idToken,
    refresh_token: refreshToken,
    expires_in: expiresIn,
    token_type: 'Bearer',
    user_id: account.uid,
  }
}

export async function answerIdentity(
  accounts: Accounts,
  request: IncomingMessage,
  response: ServerResponse,
  url: URL,
): Promise<boolean> {
  const [, host, , call = ''] = url.pathname.split('/')
  if (host !== 'identitytoolkit.googleapis.com' && host !== 'securetoken.googleapis.com') return false
  try {
    const body = (await readBody(request, MAX_BYTES)).toString()
    if (host.startsWith('securetoken')) {
      sendJson(response, 200, renew(accounts, new URLSearchParams(body), senderOf(request)))
      return true
    }
    const method = /^accounts:(\w+)$/.exec(decodeURIComponent(call))?.[1] ?? ''
    if (request.method !== 'POST' || !Object.hasOwn(methods, method)) throw new IdentityError('OPERATION_NOT_ALLOWED')
    const sent: unknown = JSON.parse(body)
    if (!sent || typeof sent !== 'object') throw new SyntaxError('Not an object')
    const answer = await methods[method]!(accounts, sent as Body, senderOf(request))
    if (changing.has(method)) await onDisk()
    sendJson(response, 200, answer)
  } catch (error) {
    const known = error instanceof IdentityError || error instanceof SyntaxError || error instanceof TooLarge
    if (!known) console.error('identity', error)
    const code = known ? 400 : 500
    const message = error instanceof IdentityError ? error.message : known ? 'INVALID_REQUEST' : 'INTERNAL_ERROR'
    sendJson(response, code, { error: { code, message, errors: [{ message, domain: 'global', reason: 'invalid' }] } })
  }
  return true
}
