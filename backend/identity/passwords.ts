// Passwords are kept as scrypt hashes: `scrypt$N$salt$hash`. They are slow on purpose, so they wait in line: files, pages
// and compression use the same few threads, and whoever sends a thousand guesses must not stand before everybody else.
import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto'
import { IdentityError } from './contract'

/** Of the four threads that the process has. */
const PARALLEL = 2
/** How many may wait for one account, and for all names without one; more are refused at once, which costs nothing. */
const LONGEST_LINE = 50

/** For whom a hash is made: each gets a turn after the other. Names without an account come after all others. */
export interface Turn {
  key: string
  stranger?: boolean
}

/** By key, in the order of their turns. */
type Line = Map<string, (() => void)[]>
const known: Line = new Map()
const strangers: Line = new Map()
let running = 0
let waitingStrangers = 0

function next() {
  const line = known.size ? known : strangers
  const [key, jobs] = line.entries().next().value ?? []
  if (key === undefined || !jobs || running >= PARALLEL) return
  const job = jobs.shift()!
  line.delete(key)
  if (jobs.length) line.set(key, jobs) // to the end
  running++
  if (line === strangers) waitingStrangers--
  job()
}

/** Does slow work in its turn. */
export async function inTurn<Result>({ key, stranger }: Turn, work: () => Promise<Result>): Promise<Result> {
  const line = stranger ? strangers : known
  const jobs = line.get(key) ?? []
  if ((stranger ? waitingStrangers : jobs.length) >= LONGEST_LINE)
    throw new IdentityError('TOO_MANY_ATTEMPTS_TRY_LATER')
  await new Promise<void>((start) => {
    jobs.push(start)
    line.set(key, jobs)
    if (stranger) waitingStrangers++
    next()
  })
  try {
    return await work()
  } finally {
    running--
    next()
  }
}

const derive = (password: string, salt: Buffer, N: number) =>
  new Promise<Buffer>((resolve, reject) =>
    scrypt(password.normalize('NFC'), salt, 32, { N, r: 8, p: 1, maxmem: 256 * N * 8 }, (error, key) =>
      error ? reject(error) : resolve(key),
    ),
  )

export async function hashPassword(password: string, turn: Turn, cheap = false) {
  const N = cheap ? 1024 : 32768
  const salt = randomBytes(16)
  const hash = await inTurn(turn, () => derive(password, salt, N))
  return `scrypt$${N}$${salt.toString('base64')}$${hash.toString('base64')}`
}

export async function matchesHash(password: string, stored: string, turn: Turn) {
  const [, N, salt, hash] = stored.split('$')
  const expected = Buffer.from(hash!, 'base64')
  return timingSafeEqual(await inTurn(turn, () => derive(password, Buffer.from(salt!, 'base64'), Number(N))), expected)
}

/** What everybody tries first, here and elsewhere; figures and signs around them help little. */
const first = new Set(
  `password passwd pass admin administrator root user test guest welcome hello login master secret letmein changeme
  qwerty qwertyui qwertyuiop asdfgh asdfghjkl zxcvbnm qazwsx qwer asdf abc abcd abcdef abcdefgh aa aaa
  iloveyou sunshine princess football dragon monkey superman batman google facebook
  matkhau mk anhyeuem emyeuanh yeuem yeuanh vietnam saigon hanoi caosu mucaosu congty nhanvien xinchao khongbiet`.split(
    /\s+/,
  ),
)

/** The same few signs over and over, or one after the other: 11111111, 12121212, 12345678, 87654321. */
function isRow(text: string) {
  if (/^(.{1,4}?)\1+.?$/.test(text)) return true
  const steps = new Set(Array.from(text.slice(1), (sign, at) => sign.charCodeAt(0) - text.charCodeAt(at)))
  steps.delete(-9) // 0 follows 9
  return steps.size === 1 && (steps.has(1) || steps.has(-1))
}

/** Whether others would guess it within the tries that they get. */
export function isWeak(password: string, email: string) {
  const text = password.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase()
  const words = text.match(/[a-z]+/g) ?? []
  const figures = text.replace(/\D/g, '')
  const [name = ''] = email.toLowerCase().split('@')
  if (!words.length) return isRow(figures) || figures.length < 6
  if (text === name || isRow(text)) return true
  const [word = '', ...more] = words
  const known = first.has(word) || word === name.replace(/[^a-z]/g, '') || isRow(word)
  return !more.length && known && (figures.length <= 4 || isRow(figures))
}
