// What a new back end begins with: the sample company, or one that is empty but for its administrator. Files in
// the `seed` of each field of work give their `sample` records; they are stored in the order of the files' names.
import { randomBytes } from 'node:crypto'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { loadAll } from '#backend/fields'
import { BEGINNING, type Beginning, knowCompany } from '#backend/outside/stand-ins'
import { TERMINAL } from '#backend/identity/contract'
import type { Backend } from '#backend/services'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { settings } from '#utils/settings'

interface Sample extends Personnel {
  claims?: Record<string, unknown>
}

/** Documents by path; where two fields of work write one document, their fields come together. */
export type SampleRecords = Record<string, object>

interface SampleFile {
  /** What the pages cannot do without: an empty company has it, too. */
  needed?: () => SampleRecords
  /** Attachments and the like it stores itself. */
  sample?: (backend: Backend, small: boolean) => SampleRecords | Promise<SampleRecords>
}

/** One account for each kind of person. */
export const accounts: Record<string, Sample> = {
  admin: { hoTen: 'Lê Minh Quản', role: 'admin', employeeCode: 'NV0001' },
  giamsat: { hoTen: 'Trần Thị Giám', role: 'auditor', employeeCode: 'NV0002' },
  doitruong: { hoTen: 'Phạm Văn Đội', role: 'user', department: 'doi-veloa', employeeCode: 'NV0003' },
  sanxuat: { hoTen: 'Nguyễn Thị Ca', role: 'user', department: 'nha-may', employeeCode: 'NV0004' },
  kiemnghiem: { hoTen: 'Võ Thị Nghiệm', role: 'user', department: 'chat-luong', employeeCode: 'NV0005' },
  vanphong: { hoTen: 'Đỗ Thị Văn', role: 'vpp', department: 'hanh-chinh', employeeCode: 'NV0006' },
  quandoc: { hoTen: 'Trịnh Văn Quang', role: 'user', department: 'nha-may', employeeCode: 'NV0007' },
  doitac: { hoTen: 'Hoàng Văn Tác', claims: { userType: 'partner', partnerId: 'doitac-1' } },
}

/** Documents of one commit. */
const BATCH_SIZE = 1000
const address = (username: string) => `${username}@${settings.mailDomain}`

const administrator: Sample = { hoTen: 'Quản trị viên', role: 'admin' }

/** The password of the first accounts, kept with the data until nobody has it any more. */
const passwordFile = ({ dataDir }: Pick<Backend, 'dataDir'>) => dataDir && join(dataDir, 'sample-password')

function firstPassword(backend: Backend): string {
  if (process.env.SAMPLE_PASSWORD) return process.env.SAMPLE_PASSWORD
  const password = randomBytes(9).toString('base64url')
  const file = passwordFile(backend)
  if (file) writeFileSync(file, `${password}\n`, { mode: 0o600 })
  return password
}

const say = (backend: Backend, text: string) => backend.dataDir && console.log(`  ${text}`)

async function store({ documents }: Backend, records: SampleRecords, stored?: (count: number) => void) {
  const all = Object.entries(records)
  for (let from = 0; from < all.length; from += BATCH_SIZE) {
    const part = all.slice(from, from + BATCH_SIZE)
    documents.commit(part.map(([path, data]) => ({ set: path, data, merge: true })))
    await new Promise(setImmediate) // lets the triggers of this part run
    stored?.(part.length)
  }
}

async function makeAccounts(backend: Backend, people: Record<string, Sample>, passwordBy?: string) {
  const { documents, identity } = backend
  const password = firstPassword(backend)
  for (const [uid, { claims, ...person }] of Object.entries(people)) {
    const email = address(uid)
    const account = { uid, email, password, passwordBy, claims, displayName: person.hoTen }
    if (!identity.getUser(uid)) await identity.createUser(account)
    if (claims) continue // partners are none of the company's people
    const record = { ...person, username: uid, email, status: 'active', createdAt: new Date(), updatedAt: new Date() }
    documents.set(`${PERSONNEL}/${uid}`, record)
  }
}

/**
 * Fills what is empty; does nothing to data that people work with. Tests take the small company: all kinds of records, but
 * a handful of weighings. `empty`: no sample records, and one administrator.
 */
export async function seed(backend: Backend, { small = false, empty = false } = {}) {
  const { documents, identity } = backend
  const begun = documents.get<Beginning>(BEGINNING)
  if (begun) {
    const password = process.env.SAMPLE_PASSWORD
    if (password && !begun.own && !(await identity.checkPassword(address('admin'), password)))
      for (const uid of Object.keys(accounts))
        if (identity.getUser(uid))
          await identity
            .updateUser(uid, { password })
            .catch((error: Error) => say(backend, `${uid} keeps his password: ${error.message}`))
    return
  }
  const files = (await loadAll('seed')) as SampleFile[]
  if (empty) await makeAccounts(backend, { admin: administrator }, TERMINAL)
  else await makeAccounts(backend, accounts)
  for (const { needed } of files) await store(backend, needed?.() ?? {})
  if (!empty) {
    say(backend, 'Filling the sample company…')
    let count = 0
    for (const { sample } of files)
      await store(backend, (await sample?.(backend, small)) ?? {}, (stored) => {
        count += stored
        if (count % 25_000 < stored) say(backend, `${count} records…`)
      })
    say(backend, 'Adding up the yield of the season…')
    await backend.runJob('yield') // the tables that pages show
  }
  documents.set(BEGINNING, { endedAt: new Date(), ...(empty && { own: true }) } satisfies Beginning)
  knowCompany(backend)
}

/** Why the server must not go on with these data, in a sentence; '' if it may. */
export function misfit({ documents, identity, dataDir }: Backend, empty: boolean): string {
  const begun = documents.get<Beginning>(BEGINNING)
  if (empty && begun && !begun.own)
    return `"${dataDir}" holds the sample company. Name another folder for your own one: SAMPLE=no DATA_DIR=company npm start`
  const domain = identity.getUser('admin')?.email.split('@')[1]
  return domain && domain !== settings.mailDomain.toLowerCase()
    ? `The accounts in "${dataDir}" end in @${domain}, and nobody could sign in: set MAIL_DOMAIN=${domain}`
    : ''
}

/** The accounts that still have the password of the first start; its file goes with the last of them. */
async function withFirstPassword({ identity, dataDir, reading }: Backend, password: string, own: boolean) {
  const left: string[] = []
  for (const uid of own ? ['admin'] : Object.keys(accounts))
    if (await identity.checkPassword(address(uid), password)) left.push(uid)
  const file = passwordFile({ dataDir })
  if (file && !left.length && !reading) rmSync(file, { force: true })
  return left
}

const storedPassword = (file: string | null) => (file && existsSync(file) ? readFileSync(file, 'utf8').trim() : '')
const isOwn = ({ documents }: Backend) => !!documents.get<Beginning>(BEGINNING)?.own

/** Somebody has chosen a password. */
export async function passwordChosen(backend: Backend, uid: string) {
  const isFirst = Object.hasOwn(accounts, uid) && backend.documents.get(BEGINNING)
  const password = isFirst && storedPassword(passwordFile(backend))
  if (password) await withFirstPassword(backend, password, isOwn(backend))
}

/**
 * For the terminal: who can still sign in with the password of the first start. It is said to a person only: a log file is
 * read by others, and kept.
 */
export async function firstAccounts(backend: Backend, toPerson: boolean): Promise<string[]> {
  const own = isOwn(backend)
  const file = passwordFile(backend)
  const set = process.env.SAMPLE_PASSWORD
  const password = set || storedPassword(file)
  const left = password ? await withFirstPassword(backend, password, own) : []
  const known = !left.length
    ? 'changed since the first start'
    : toPerson
      ? password
      : set
        ? 'the one in SAMPLE_PASSWORD'
        : `in the file ${file}`
  if (own) return left.length ? ['Administrator: admin', `Password for the first sign-in: ${known}`] : []
  return [
    left.length ? `Sample accounts with their first password: ${left.join(', ')}` : 'Sample company',
    `Password: ${known}`,
    'To begin with your own company: RUNNING.md',
  ]
}
