// A copy of everything, made while people work: the same files as in the data folder, as they stood at one moment.
import { existsSync, readFileSync, statSync } from 'node:fs'
import {
  chmod,
  chown,
  copyFile,
  link,
  mkdir,
  open,
  readdir,
  rename,
  rm,
  stat,
  statfs,
  writeFile,
} from 'node:fs/promises'
import { join } from 'node:path'
import { backup, DatabaseSync } from '@photostructure/sqlite'
import { folderOnDisk, RESERVE } from '#backend/disk'
import { today } from '#utils/dates'

export const databases = ['documents.db', 'identity.db', 'files.db', 'live.db'] as const

/** Says in a copy that it is whole, and what it holds. */
const NOTE = 'copy.json'
export interface CopyNote {
  /** ISO time. */
  at: string
  /** Bytes of the databases, of all stored files, and of those that came within the last 30 days. */
  records: number
  files: number
  newFiles: number
  /** Stored files whose bytes were missing. */
  missing: number
}

/** Here a copy is made ready to be put back; `READY` names where the present data go. */
export const STAGE = 'restoring'
export const READY = 'ready'

const DAY = 86_400_000

/** What people are told, without a trace. */
export class CopyError extends Error {}

/** Future ones are of a clock that was ahead: nobody knows when they were made. */
export const isPast = (at: string) => Date.parse(at) < Date.now() + 5 * 60_000

/** The note of a whole copy, or null. */
export function noteOf(folder: string, name = NOTE): CopyNote | null {
  try {
    return JSON.parse(readFileSync(join(folder, name), 'utf8')) as CopyNote
  } catch {
    return null
  }
}

/** Other things that belong to the data, such as the password of the sample accounts. */
export async function otherFiles(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true })
  const names = entries.flatMap((one) => (one.isFile() ? one.name : []))
  return names.filter((name) => !/\.db(?![a-z])|\.new$/.test(name) && ![NOTE, RESERVE].includes(name))
}

/** Stored files never change under their names: on the same disk a second name is enough, and takes no room. */
export async function linkOrCopy(from: string, to: string): Promise<boolean> {
  try {
    await link(from, to)
    return true
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    if (code === 'EEXIST') return true
    if (code === 'ENOENT') return false
  }
  // Under another name until it is whole.
  try {
    await copyFile(from, `${to}.new`)
  } catch (error) {
    await rm(`${to}.new`, { force: true })
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return false
    throw error
  }
  await rename(`${to}.new`, to)
  return true
}

export async function filesIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  return entries.flatMap((one) => (one.isFile() ? one.name : []))
}

/** Brings the log into the file: it is whole by itself. */
function foldIn(file: string) {
  const db = new DatabaseSync(file)
  db.exec('pragma journal_mode=delete')
  db.close()
}

/** Fails with a sentence when a page of the file is damaged. */
export function checkDatabase(file: string, name: string) {
  const db = new DatabaseSync(file)
  let said: string
  try {
    said = Object.values(db.prepare('pragma quick_check(1)').get() as Record<string, string>)[0]!
  } catch (error) {
    said = (error as Error).message
  } finally {
    db.close()
  }
  if (said !== 'ok') throw new CopyError(`${name} is damaged: ${said.replaceAll('\n', ' ')}`)
}

interface FileEntry {
  id: string
  size: number
  created: number
}

/**
 * A copy changes in one step: until its new note is there the older copy holds, from then on the new one, and what a kill
 * left to do is done here.
 */
export async function finishCopy(folder: string) {
  if (!existsSync(join(folder, `${NOTE}.new`))) return
  for (const name of await readdir(folder)) {
    if (!name.endsWith('.new') || name === `${NOTE}.new`) continue
    const file = join(folder, name.slice(0, -4))
    for (const rest of ['-wal', '-shm']) await rm(`${file}${rest}`, { force: true })
    await rename(`${file}.new`, file)
  }
  await folderOnDisk(folder)
  await rename(join(folder, `${NOTE}.new`), join(folder, NOTE))
  await folderOnDisk(folder)
}

async function putAside(folder: string) {
  for (const name of await readdir(folder)) if (name.endsWith('.new')) await rm(join(folder, name), { force: true })
}

/** Copies what lies in `data` to `folder`. A copy that lies there already is brought up to date. */
export async function copyData(data: string, folder: string): Promise<CopyNote> {
  if (!existsSync(join(data, 'documents.db'))) throw new CopyError(`There are no data in ${data}`)
  if (existsSync(join(data, STAGE, READY)))
    throw new CopyError('A copy is being put back, or was when the machine stopped: start the server first')
  await finishCopy(folder)
  if (existsSync(folder) && !noteOf(folder) && (await readdir(folder)).some((name) => !/\.new$|^files$/.test(name)))
    throw new CopyError(`${folder} holds something else; name an empty or a new folder`)
  await mkdir(join(folder, 'files'), { recursive: true })
  await chmod(folder, 0o700) // passwords are in it, if only as hashes
  await putAside(folder)
  try {
    return await bringTogether(data, folder)
  } catch (error) {
    // What is whole by now stays: the next copy, or the one who puts this one back, takes it.
    if (!existsSync(join(folder, `${NOTE}.new`))) await putAside(folder).catch(() => {})
    throw error
  }
}

async function bringTogether(data: string, folder: string): Promise<CopyNote> {
  const [own, copied] = [join(data, 'files'), join(folder, 'files')]
  // Most of the files come before the moment of the copy: what is deleted while they are copied is still in it.
  const held = new Set(await filesIn(copied))
  for (const id of await filesIn(own))
    if (!held.has(id) && (await linkOrCopy(join(own, id), join(copied, id)))) held.add(id)

  const at = new Date()
  const open = databases.map((name) => [name, new DatabaseSync(join(data, name), { readOnly: true })] as const)
  try {
    // One moment for all: a document and the file that it names are both there, or neither.
    for (const [, db] of open) {
      db.exec('pragma busy_timeout=5000; begin')
      db.prepare('select count(*) from sqlite_master').get()
    }
    for (const [name, db] of open) await backup(db, join(folder, `${name}.new`), { rate: 1000 })
  } finally {
    for (const [, db] of open) {
      if (db.isTransaction) db.exec('commit') // a closed connection goes on reading, and the log could not be emptied
      db.close()
    }
  }
  for (const name of databases) {
    foldIn(join(folder, `${name}.new`))
    checkDatabase(join(folder, `${name}.new`), name)
  }

  const rows = entriesOf(folder, 'files.db.new')
  let missing = 0
  for (const { id } of rows) if (!held.has(id) && !(await linkOrCopy(join(own, id), join(copied, id)))) missing++

  for (const name of await otherFiles(data)) await copyFile(join(data, name), join(folder, `${name}.new`))
  for (const name of await readdir(folder)) if (name.endsWith('.new')) await fileOnDisk(join(folder, name))
  const sizes = await Promise.all(databases.map(async (name) => (await stat(join(folder, `${name}.new`))).size))
  const sum = (all: number[]) => all.reduce((total, one) => total + one, 0)
  const note: CopyNote = {
    at: at.toISOString(),
    records: sum(sizes),
    files: sum(rows.map(({ size }) => size)),
    newFiles: sum(rows.map(({ size, created }) => (created > at.getTime() - 30 * DAY ? size : 0))),
    missing,
  }
  await folderOnDisk(copied)
  const ready = join(folder, `${NOTE}.new`)
  await writeFile(`${ready}.new`, `${JSON.stringify(note)}\n`)
  await fileOnDisk(`${ready}.new`)
  await rename(`${ready}.new`, ready)
  await finishCopy(folder)
  const named = new Set(rows.map(({ id }) => id))
  for (const id of held) if (!named.has(id)) await rm(join(copied, id), { force: true })
  return note
}

function entriesOf(folder: string, name = 'files.db'): FileEntry[] {
  const db = new DatabaseSync(join(folder, name))
  try {
    return db.prepare('select id, size, created from files').all() as unknown as FileEntry[]
  } finally {
    db.close()
  }
}

async function fileOnDisk(file: string) {
  const handle = await open(file, 'r+')
  await handle.sync()
  await handle.close()
}

// ---- every night, beside the data

export const NIGHTLY = 'copies'
const KEPT_COPIES = 7

/** Tells of the last copy that was made by hand: it lies elsewhere. */
const ELSEWHERE = 'elsewhere.json'

/** The nightly copies, the newest first. */
export async function copiesOf(data: string): Promise<{ folder: string; note: CopyNote }[]> {
  const names = await readdir(join(data, NIGHTLY)).catch(() => [])
  const age = ({ note: { at } }: { note: CopyNote }) => (isPast(at) ? Date.parse(at) : 0)
  return names
    .flatMap((name) => {
      const folder = join(data, NIGHTLY, name)
      const note = noteOf(folder)
      return note ? [{ folder, note }] : []
    })
    .sort((a, b) => age(b) - age(a))
}

/** `npm run backup`: the server knows of it, too. */
export async function copyElsewhere(data: string, folder: string): Promise<CopyNote> {
  const note = await copyData(data, folder)
  await mkdir(join(data, NIGHTLY), { recursive: true, mode: 0o700 })
  await writeFile(join(data, NIGHTLY, ELSEWHERE), JSON.stringify(note))
  // By the machine's administrator: the server makes its own copies there, too.
  const { uid, gid } = await stat(data)
  if (process.getuid?.() === 0) for (const name of ['', ELSEWHERE]) await chown(join(data, NIGHTLY, name), uid, gid)
  return note
}

export async function lastCopy(data: string): Promise<CopyNote | undefined> {
  const notes = [...(await copiesOf(data)).map(({ note }) => note), noteOf(join(data, NIGHTLY), ELSEWHERE)]
  return notes
    .filter((note) => note !== null)
    .filter(({ at }) => isPast(at))
    .sort((a, b) => (a.at < b.at ? 1 : -1))[0]
}

/** Free bytes of the disk on which the folder lies. */
export async function roomOf(folder: string): Promise<number> {
  const { bavail, bsize } = await statfs(folder)
  return bavail * bsize
}

/** Of older copies some days stay; a damaged company replaces none of them. */
export async function copyNightly(data: string): Promise<CopyNote> {
  const before = await copiesOf(data)
  const size = databases.reduce((sum, name) => sum + statSync(join(data, name)).size, 0)
  while (before.length > 1 && (await roomOf(data)) < 2 * size) await rm(before.pop()!.folder, { recursive: true })
  if ((await roomOf(data)) < 1.2 * size) throw new CopyError('There is no room on the disk for a copy')
  const folder = join(data, NIGHTLY, today())
  if (!noteOf(folder)) await rm(folder, { recursive: true, force: true }) // broken off
  let note: CopyNote
  try {
    note = await copyData(data, folder)
  } catch (error) {
    if (!noteOf(folder)) await rm(folder, { recursive: true, force: true })
    throw error
  }
  for (const { folder: old } of (await copiesOf(data)).slice(KEPT_COPIES)) await rm(old, { recursive: true })
  for (const name of await readdir(join(data, NIGHTLY))) {
    const replaced = Number(/^replaced-.*-(\d+)$/.exec(name)?.[1])
    if (replaced < Date.now() - KEPT_COPIES * DAY) await rm(join(data, NIGHTLY, name), { recursive: true })
  }
  await sweep(data, folder)
  return note
}

/** Removes what a killed process left: bytes that no stored file has. Uploads that go on are younger. */
async function sweep(data: string, copy: string) {
  const named = new Set(entriesOf(copy).map(({ id }) => id))
  for (const id of await filesIn(join(data, 'files'))) {
    if (named.has(id)) continue
    const path = join(data, 'files', id)
    const found = await stat(path).catch(() => null)
    if (found && found.mtimeMs < Date.now() - 2 * DAY) await rm(path, { force: true })
  }
}
