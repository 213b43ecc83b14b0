// Puts a copy back. Devices have seen a later state: they must notice that the older one is what holds now.
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync } from 'node:fs'
import { copyFile, mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { DatabaseSync } from '@photostructure/sqlite'
import { Admin, newId, type Operation } from '#backend/documents/admin'
import { isBusy } from '#backend/disk'
import { lockFile } from '#backend/documents/database'
import { openReader, openStore } from '#backend/documents/store'
import { type CatalogChange, catalogNames, changeLogPath, EVERYTHING, versionsPath } from '#records/catalogs'
import { followedNames } from '#records/followed-names'
import { today } from '#utils/dates'
import {
  otherFiles,
  linkOrCopy,
  checkDatabase,
  CopyError,
  databases,
  filesIn,
  finishCopy,
  NIGHTLY,
  noteOf,
} from './copy'
import { READY, STAGE } from './copy'
import { keepLost, lostRows, numbersGiven } from './numbers'

export interface Restored {
  /** When the copy was made; unknown for a folder that was copied by hand. */
  at?: string
  /** Where the data lie that were replaced; none in an empty folder. */
  replaced?: string
}

const documentsOf = (folder: string) => join(folder, databases[0])

/** The server must not run. */
export async function restoreData(folder: string, data: string): Promise<Restored> {
  if (resolve(folder) === resolve(data)) throw new CopyError('These are the data themselves')
  await finishCopy(folder)
  const lacking = databases.find((name) => !existsSync(join(folder, name)))
  if (lacking) throw new CopyError(`There is no whole copy in ${folder}: ${lacking} is missing`)
  mkdirSync(data, { recursive: true })
  let leave: () => void
  try {
    leave = lockFile(documentsOf(data), 1000)
  } catch (error) {
    if (!isBusy((error as Error).cause)) throw error
    throw new CopyError(`The server is running with the data in ${data}. Stop it first`)
  }
  try {
    swap(data) // an earlier one that was interrupted
    const stage = join(data, STAGE)
    await rm(stage, { recursive: true, force: true })
    await mkdir(join(stage, 'files'), { recursive: true })
    for (const name of databases) {
      for (const part of [name, `${name}-wal`])
        if (existsSync(join(folder, part))) await copyFile(join(folder, part), join(stage, part))
      checkDatabase(join(stage, name), name)
    }
    for (const name of await otherFiles(folder)) await copyFile(join(folder, name), join(stage, name))
    const present = new Set(await filesIn(join(data, 'files')))
    for (const id of await filesIn(join(folder, 'files')))
      await linkOrCopy(join(present.has(id) ? data : folder, 'files', id), join(stage, 'files', id))
    await makeNewest(stage, data, noteOf(folder)?.at)

    const replaced = join(NIGHTLY, `replaced-${today()}-${Date.now()}`)
    await writeFile(join(stage, 'readying'), replaced)
    await rename(join(stage, 'readying'), join(stage, READY))
    swap(data)
    return { at: noteOf(folder)?.at, ...(existsSync(join(data, replaced)) && { replaced: join(data, replaced) }) }
  } finally {
    leave()
  }
}

/**
 * Devices drop what belongs to data of another id, and take documents only in a version that is newer than theirs. Lists
 * that they keep as a whole are read again. `at`: when the copy was made, where it says so.
 */
async function makeNewest(stage: string, data: string, at?: string) {
  const present = existsSync(documentsOf(data)) ? readable(documentsOf(data)) : undefined
  const time = Math.max(Date.now() * 1000, present ? toldBy(documentsOf(data)) : 0) + 1
  const between = [at ? Date.parse(at) : toldBy(documentsOf(stage)) / 1000, Date.now()]
  const isoTimes = between.map((one) => new Date(one).toISOString()).join(' ')
  const lost = present ? lostRows(documentsOf(stage), documentsOf(data)) : new Map<string, never>()
  const db = new DatabaseSync(documentsOf(stage))
  db.exec(`begin;
    update docs set ut=${time};
    delete from tomb;
    delete from meta where key='id';
    insert or replace into meta values('time', ${time}), ('deletionsFrom', ${time}), ('lost', '${isoTimes}');
    commit`)
  db.close()

  const store = openStore(documentsOf(stage))
  try {
    const documents = new Admin(store)
    const at = new Date()
    const names = [...catalogNames, ...followedNames]
    const changes = names.map((name): Operation => ({
      set: `${changeLogPath(name)}/${newId()}`,
      data: { id: EVERYTHING, at } satisfies CatalogChange<Date>,
    }))
    const stamps = Object.fromEntries(names.map((name) => [name, at.toISOString()]))
    documents.commit([...changes, { set: versionsPath, data: stamps, merge: true }])
    await present?.see((now) => {
      const newer = new Admin(now)
      documents.commit([...numbersGiven(documents, newer), ...keepLost(newer, lost)])
    })
  } finally {
    present?.close()
    store.close()
  }
  for (const name of readdirSync(stage)) {
    if (!/\.db-/.test(name)) continue
    if (name.endsWith('-wal') && statSync(join(stage, name)).size) throw new Error(`The log ${name} was not folded in`)
    rmSync(join(stage, name))
  }
}

/** Damaged data are often the reason for all this. */
function readable(file: string) {
  try {
    checkDatabase(file, file)
    return openReader(file)
  } catch (error) {
    console.warn(
      `  The present data cannot be read: numbers that were given since the copy may be given again. (${(error as Error).message})`,
    )
    return undefined
  }
}

function toldBy(file: string): number {
  const db = new DatabaseSync(file)
  const { value = 0 } = (db.prepare(`select value from meta where key='time'`).get() ?? {}) as { value?: number }
  db.close()
  return Number(value)
}

/** Each step can be done again: what was interrupted here goes on at the next start. */
function swap(data: string) {
  const stage = join(data, STAGE)
  if (!existsSync(join(stage, READY))) return
  const replaced = join(data, readFileSync(join(stage, READY), 'utf8'))
  for (const name of readdirSync(stage)) {
    if (name === READY) continue
    for (const old of [name, `${name}-wal`, `${name}-shm`]) {
      if (!existsSync(join(data, old))) continue
      mkdirSync(replaced, { recursive: true, mode: 0o700 })
      renameSync(join(data, old), join(replaced, old))
    }
    renameSync(join(stage, name), join(data, name))
  }
  rmSync(stage, { recursive: true })
}

/** Before the data are opened. */
export function finishRestore(data: string) {
  if (!existsSync(join(data, STAGE))) return
  const leave = lockFile(documentsOf(data))
  try {
    swap(data)
    rmSync(join(data, STAGE), { recursive: true, force: true }) // broken off before it was ready
  } finally {
    leave()
  }
}
