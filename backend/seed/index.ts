// The sample company that a new user finds. Each field of work has a file in this folder with its `sample` records; they
// are stored in the order of the files' names.
import { randomBytes } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { loadFolder } from '#backend/rules/index'
import type { Backend } from '#backend/services'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { settings } from '#utils/settings'

interface Sample extends Personnel {
  claims?: Record<string, unknown>
}

/** Documents by path; where two fields of work write one document, their fields come together. */
export type SampleRecords = Record<string, object>

interface SampleFile {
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
  doitac: { hoTen: 'Hoàng Văn Tác', role: 'user', claims: { userType: 'partner', partnerId: 'doitac-1' } },
}

/** Documents of one commit. */
const TOGETHER = 1000
const SEEDED = 'backendJobs/sample accounts'
const address = (username: string) => `${username}@${settings.mailDomain}`

/** The password of the sample accounts: made at the first start and kept with the data. */
function samplePassword({ dataDir }: Backend): string {
  if (process.env.SAMPLE_PASSWORD) return process.env.SAMPLE_PASSWORD
  const file = dataDir && join(dataDir, 'sample-password')
  if (file && existsSync(file)) return readFileSync(file, 'utf8').trim()
  const password = randomBytes(9).toString('base64url')
  if (file) writeFileSync(file, `${password}\n`, { mode: 0o600 })
  return password
}

/**
 * Fills what is empty; does nothing to data that people work with. Gives the password of the sample accounts, or null
 * when somebody has changed it. Tests take the small company: all kinds of records, but a handful of weighings.
 */
export async function seed(backend: Backend, { small = false } = {}): Promise<string | null> {
  const { documents, identity } = backend
  const password = samplePassword(backend)
  if (documents.get(SEEDED)) {
    if (await identity.checkPassword(address('admin'), password)) return password
    if (!process.env.SAMPLE_PASSWORD) return null
    for (const uid of Object.keys(accounts)) if (identity.getUser(uid)) await identity.updateUser(uid, { password })
    return password
  }
  const say = (text: string) => backend.dataDir && console.log(`  ${text}`)
  say('Filling the sample company…')
  for (const [uid, { claims, ...person }] of Object.entries(accounts)) {
    const email = address(uid)
    if (!identity.getUser(uid)) await identity.createUser({ uid, email, password, claims, displayName: person.hoTen })
    const record = { ...person, username: uid, email, status: 'active', createdAt: new Date(), updatedAt: new Date() }
    documents.set(`${PERSONNEL}/${uid}`, record)
  }
  let stored = 0
  for (const file of (await loadFolder(import.meta.dirname)) as SampleFile[]) {
    const records = Object.entries((await file.sample?.(backend, small)) ?? {})
    for (let from = 0; from < records.length; from += TOGETHER) {
      const part = records.slice(from, from + TOGETHER)
      documents.commit(part.map(([path, data]) => ({ set: path, data, merge: true })))
      await new Promise(setImmediate) // lets the triggers of this part run
      stored += part.length
      if (stored % 25_000 < part.length) say(`${stored} records…`)
    }
  }
  say('Adding up the yield of the season…')
  await backend.runJob('yield') // the tables that pages show
  documents.set(SEEDED, { endedAt: new Date() })
  return password
}
