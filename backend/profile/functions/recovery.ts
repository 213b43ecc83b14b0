// People who forgot their password set a new one with a code that goes to their own e-mail address.
import { randomBytes, randomInt, scrypt, timingSafeEqual } from 'node:crypto'
import { promisify } from 'node:util'
import { deleteField } from '#backend/documents/plain'
import { senderOf } from '#backend/http'
import { inTurn, isWeak } from '#backend/identity/passwords'
import { type Mail, sendMail } from '#backend/outside/mail'
import { isSample } from '#backend/outside/stand-ins'
import { sendPush } from '#backend/outside/push'
import { Pace } from '#backend/pace'
import type { Backend } from '#backend/services'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { accountEmail } from '#utils/account/identity'
import { settings } from '#utils/settings'
import { everybody, FunctionError, type OpenCall, plainRequest, sentText } from '#backend/functions/registry'

const VALID_MS = 10 * 60_000
const MAX_TRIES = 5
const GAP_MS = 60_000
/** In place of an account that is not there. */
const NOBODY = '-'
const HOUR = 3_600_000
const LETTERS_AN_HOUR = 5

interface Code {
  hash: string
  until: number
  tries: number
}
/** `accountRecovery/{uid}`: only the server reads it. */
interface Recovery {
  email?: string
  phone?: string
  verifiedAt?: Date
  /** An address that its owner has not confirmed yet. */
  claimed?: { email: string; phone: string } & Code
  reset?: Code
  /** When letters to such addresses left, within the last hour. */
  sent?: number[]
}

const pathOf = (uid: string) => `accountRecovery/${uid}`
/** As long as somebody else may know the password, the address may be his, too: it goes when the owner chooses another one. */
const recoveryOf = ({ documents, identity }: Backend, uid: string) =>
  identity.getUser(uid)?.passwordBy === undefined ? documents.get<Recovery>(pathOf(uid)) : null
const derive = promisify(scrypt) as (code: string, salt: Buffer, length: number) => Promise<Buffer>

/** Slow on purpose: six digits are soon tried through by somebody who got hold of the hash. */
async function hashCode(uid: string, code: string, salt = randomBytes(16)) {
  const hash = await inTurn({ key: uid, stranger: uid === NOBODY }, () => derive(code, salt, 32))
  return `${salt.toString('base64')}.${hash.toString('base64')}`
}
async function matches(uid: string, code: string, hash: string) {
  const salt = Buffer.from(hash.split('.')[0]!, 'base64')
  return timingSafeEqual(Buffer.from(await hashCode(uid, code, salt)), Buffer.from(hash))
}

const mask = (email: string) => email.replace(/^(.{1,2}).*(?=@)/, '$1***')

const letter = (to: string, subject: string, code: string, purpose: string): Mail => ({
  to,
  subject,
  text: `Mã ${purpose} của bạn là ${code}, có hiệu lực 10 phút.

Không đưa mã này cho bất kỳ ai, kể cả người xưng là nhân viên Công ty. Nếu bạn không yêu cầu mã, hãy bỏ qua thư này.

${settings.companyName}`,
})

/**
 * An open session is enough to name another address, and a code to set a password: the owner hears of it on all devices,
 * and where a stranger cannot take the letter away.
 */
async function tellOwner(backend: Backend, uid: string, title: string, what: string, before?: string, now?: string) {
  const { personalEmail } = backend.documents.get<Personnel>(`${PERSONNEL}/${uid}`) ?? {}
  const body = `${what} Nếu không phải bạn làm, hãy báo ngay cho Bộ phận CNTT: ${settings.supportPhone}.`
  const text = `${body}\n\n${settings.companyName}`
  const mailbox = before || backend.identity.getUser(uid)?.email
  const letters = [...new Set([mailbox, personalEmail])].flatMap((to) =>
    to && to !== now ? sendMail(backend, { to, subject: title, text }) : [],
  )
  const ended = await Promise.allSettled([sendPush(backend, { to: [uid], title, body }), ...letters])
  for (const one of ended) if (one.status === 'rejected') console.error('[recovery]', one.reason)
}

/** By the name that was asked for, whether it has an account or not: the answer must not tell. */
const asked = [new Pace(1, GAP_MS), new Pace(LETTERS_AN_HOUR, HOUR / LETTERS_AN_HOUR)]
const bySender = new Pace(30, GAP_MS)
/** Letters to addresses that nobody has confirmed: of a whole office in one morning, and to one person. */
const letters = { bySender: new Pace(60, GAP_MS / 4), byAddress: new Pace(3, HOUR / 3) }

const tooSoon = () => new FunctionError('RESOURCE_EXHAUSTED', 'Vừa gửi mã rồi. Chờ ít phút rồi gửi lại.')

/** Notes that a letter leaves now to an address that is not confirmed; false when too many did lately. */
function maySend({ documents }: Backend, uid: string) {
  const now = Date.now()
  const sent = (documents.get<Recovery>(pathOf(uid))?.sent ?? []).filter((at) => at > now - HOUR)
  if (sent.length >= LETTERS_AN_HOUR || sent.some((at) => at > now - GAP_MS)) return false
  documents.set(pathOf(uid), { sent: [...sent, now] }, { merge: true })
  return true
}

async function newCode(uid: string) {
  const code = String(randomInt(1_000_000)).padStart(6, '0')
  return { code, stored: { hash: await hashCode(uid, code), until: Date.now() + VALID_MS, tries: 0 } }
}

/** Uses the code up if it is right, and counts the try if not. */
async function redeem<Kind extends 'claimed' | 'reset'>(backend: Backend, uid: string, kind: Kind, code: string) {
  const { documents } = backend
  const stored = recoveryOf(backend, uid)?.[kind]
  if (!stored || stored.until < Date.now() || stored.tries >= MAX_TRIES) {
    await hashCode(uid, code) // takes as long as a wrong code
    return null
  }
  documents.update(pathOf(uid), { [`${kind}.tries`]: stored.tries + 1 })
  if (!(await matches(uid, code, stored.hash))) return null
  if (recoveryOf(backend, uid)?.[kind]?.hash !== stored.hash) return null // used meanwhile
  documents.update(pathOf(uid), { [kind]: deleteField() })
  return stored as NonNullable<Recovery[Kind]>
}

const wrongCode = () => new FunctionError('INVALID_ARGUMENT', 'Mã không đúng hoặc đã hết hạn.')

function sixDigits(value: unknown) {
  const code = sentText(value, 20)
  if (!/^\d{6}$/.test(code)) throw new FunctionError('INVALID_ARGUMENT', 'Mã gồm 6 chữ số.')
  return code
}

async function sendReset(backend: Backend, username: string) {
  const account = backend.identity.getUserByEmail(accountEmail(username))
  if (!account || account.disabled) return
  const addressNow = () => recoveryOf(backend, account.uid)?.email
  const email = addressNow()
  if (!email) return // nothing else may hold the letter back: the page says that it left
  const { code, stored } = await newCode(account.uid)
  if (addressNow() !== email) return // he is asked for a new password meanwhile
  backend.documents.set(pathOf(account.uid), { reset: stored }, { merge: true })
  await sendMail(backend, letter(email, 'Mã đặt lại mật khẩu', code, 'đặt lại mật khẩu'))
}

/** The sample company's letters are read in its outbox. */
function needsMail() {
  if (process.env.MAIL_SERVER || isSample()) return
  const way = `Hãy gọi Bộ phận CNTT: ${settings.supportPhone}.`
  throw new FunctionError('UNAVAILABLE', `Hệ thống chưa được nối với máy chủ thư nên không gửi được mã. ${way}`)
}

const steps: Record<string, (call: OpenCall) => unknown> = {
  /** Says the same for every name, at once: nobody learns here which accounts exist and where their letters go. */
  'quen-mk-gui': ({ data, backend, request }) => {
    needsMail()
    const username = sentText(data.tenDangNhap, 200)
    if (!username) throw new FunctionError('INVALID_ARGUMENT', 'Nhập tên đăng nhập.')
    if (!bySender.take(senderOf(request)) || !asked.every((pace) => pace.take(accountEmail(username)))) throw tooSoon()
    sendReset(backend, username).catch((error: unknown) => console.error('[recovery]', error))
    return {
      thongBao:
        'Nếu tài khoản đã có email khôi phục, mã 6 số vừa được gửi tới email đó (hiệu lực 10 phút). Kiểm tra cả thư rác.',
    }
  },

  'quen-mk-dat': async ({ data, backend }) => {
    const code = sixDigits(data.ma)
    const password = typeof data.matKhauMoi === 'string' ? data.matKhauMoi : ''
    if (password.length < 8) throw new FunctionError('INVALID_ARGUMENT', 'Mật khẩu mới phải từ 8 ký tự.')
    const name = accountEmail(sentText(data.tenDangNhap, 200))
    // Before the code is used up.
    if (isWeak(password, name))
      throw new FunctionError('INVALID_ARGUMENT', 'Mật khẩu này quá dễ đoán. Hãy chọn mật khẩu khác.')
    const account = backend.identity.getUserByEmail(name)
    const right = await redeem(backend, account?.uid ?? NOBODY, 'reset', code)
    if (!account || account.disabled || !right) throw wrongCode()
    await backend.identity.updateUser(account.uid, { password, lockedUntil: 0 }).catch((error: unknown) => {
      backend.documents.update(pathOf(account.uid), { reset: right }) // good for another password
      throw error
    })
    const email = backend.documents.get<Recovery>(pathOf(account.uid))?.email
    const what = 'Mật khẩu của bạn vừa được đặt lại bằng mã gửi tới email khôi phục.'
    await tellOwner(backend, account.uid, 'Mật khẩu đã được đặt lại', what, email)
    return {}
  },

  'gui-ma-xac-minh': async (call) => {
    needsMail()
    const { data, backend } = call
    const uid = withOwnPassword(call)
    const email = sentText(data.email, 200)
    if (!/^[^@\s]+@[^@\s]+\.[^@\s]{2,}$/.test(email)) throw new FunctionError('INVALID_ARGUMENT', 'Nhập email hợp lệ.')
    await checkPassword(call, data.matKhau)
    const { bySender: office, byAddress: person } = letters
    const sender = senderOf(call.request)
    const phone = sentText(data.sdt, 40)
    if (!office.has(sender) || !person.has(email.toLowerCase()) || !maySend(backend, uid)) {
      // A weak phone begins the page anew after a look into the letters: the code in them is still good.
      const { claimed } = backend.documents.get<Recovery>(pathOf(uid)) ?? {}
      if (claimed?.email !== email || claimed.until < Date.now() || claimed.tries >= MAX_TRIES) throw tooSoon()
      backend.documents.update(pathOf(uid), { 'claimed.phone': phone })
      return { emailChe: mask(email) }
    }
    office.take(sender)
    person.take(email.toLowerCase())
    const { code, stored } = await newCode(uid)
    backend.documents.update(pathOf(uid), { claimed: { email, phone, ...stored } })
    try {
      await sendMail(backend, letter(email, 'Mã xác minh email khôi phục', code, 'xác minh email khôi phục'))
    } catch (error) {
      backend.documents.update(pathOf(uid), { claimed: deleteField() }) // nobody has this code
      throw error
    }
    return { emailChe: mask(email) }
  },

  'xac-minh': async (call) => {
    const uid = withOwnPassword(call)
    const right = await redeem(call.backend, uid, 'claimed', sixDigits(call.data.ma))
    if (!right) throw wrongCode()
    const { email, phone } = right
    const before = call.backend.documents.get<Recovery>(pathOf(uid))?.email
    call.backend.documents.set(pathOf(uid), { email, phone, verifiedAt: new Date() }, { merge: true })
    if (before !== email) {
      const what = `Email khôi phục tài khoản của bạn vừa được ${before ? 'đổi sang' : 'đặt là'} ${mask(email)}.`
      await tellOwner(call.backend, uid, 'Email khôi phục đã thay đổi', what, before, email)
    }
    return { emailChe: mask(email) }
  },

  'trang-thai': (call) => {
    needsMail() // else people would be asked for an address that no letter reaches
    return { coEmail: !!recoveryOf(call.backend, signedIn(call))?.email }
  },
}

/** A telephone that somebody borrowed is signed in: only the owner knows the password. */
async function checkPassword({ caller, backend, request }: OpenCall, password: unknown) {
  if (typeof password !== 'string' || !password)
    throw new FunctionError('INVALID_ARGUMENT', 'Nhập mật khẩu hiện tại để xác nhận.')
  const attempt = await backend.identity.tryPassword(caller?.email ?? '', password, senderOf(request))
  if (attempt.locked)
    throw new FunctionError('RESOURCE_EXHAUSTED', 'Nhập sai mật khẩu quá nhiều lần. Chờ 15 phút rồi thử lại.')
  if (!attempt.right) throw new FunctionError('PERMISSION_DENIED', 'Mật khẩu không đúng.')
}

function signedIn({ caller }: OpenCall) {
  if (!caller) throw new FunctionError('UNAUTHENTICATED', 'Phiên đăng nhập hết hạn — đăng nhập lại.')
  return caller.uid
}

/** Else whoever made the account could keep a way back into it. */
function withOwnPassword(call: OpenCall) {
  const uid = signedIn(call)
  if (call.backend.identity.getUser(uid)?.passwordBy !== undefined)
    throw new FunctionError(
      'FAILED_PRECONDITION',
      'Hãy đổi sang mật khẩu của riêng bạn trước, rồi khai email khôi phục.',
    )
  return uid
}

plainRequest('khoiPhucTaiKhoan', everybody, async (call) => {
  const name = sentText(call.data.buoc)
  const step = Object.hasOwn(steps, name) ? steps[name] : undefined
  if (!step) throw new FunctionError('INVALID_ARGUMENT', 'Yêu cầu không hợp lệ.')
  return { ok: true, ...((await step(call)) as object) }
})
