// A write is confirmed once it is on the disk, where a power cut leaves it. SQLite hands its log to the system with each
// commit; whoever confirms something to a page waits here until the system has written it. All who wait share one go.
import { chmodSync, closeSync, fdatasync, openSync, rmSync, writeFileSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { DatabaseSync } from '@photostructure/sqlite'

interface Log {
  /** How many rows were changed since the file was opened, and how many of these changes are on the disk. */
  changes: () => number
  written: number
  flush: () => Promise<void>
  stopWriting: () => void
}

const logs = new Set<Log>()
let running: Promise<unknown> | undefined

/** Looks after a SQLite file in WAL mode; call what it returns before the file is closed. */
export function watchLog(db: InstanceType<typeof DatabaseSync>, file: string): () => void {
  if (file === ':memory:') return () => {}
  const count = db.prepare('select total_changes() n')
  let log: number | undefined
  const one: Log = {
    changes: () => Number((count.get() as { n: number }).n),
    written: 0,
    async flush() {
      const changes = one.changes()
      if (changes === one.written) return
      log ??= openSync(`${file}-wal`, 'r+')
      await promisify(fdatasync)(log)
      one.written = changes
      refusedAt = 0
    },
    stopWriting: () => db.exec('pragma query_only=on'),
  }
  logs.add(one)
  return () => {
    logs.delete(one)
    if (log !== undefined) closeSync(log)
    log = undefined
  }
}

/** Identity cards, faces, the key that signs every token: only the server's own user reads the files. */
export function closeToOthers(file: string) {
  if (file === ':memory:') return
  closeSync(openSync(file, 'a', 0o600)) // what the database writes beside it gets the same rights
  for (const end of ['', '-wal', '-shm'])
    try {
      chmodSync(file + end, 0o600)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    }
}

const DAMAGE = /disk image is malformed|not a database/
/** What comes from a thread has lost its number. */
const CLOSED = /readonly database|disk I\/O error|database or disk is full|unable to open database/

export const isDamage = (error: unknown) =>
  [11, 26].includes(((error as { errcode?: number } | null)?.errcode ?? 0) & 0xff) || DAMAGE.test(String(error))

/** No room, read-only, somebody else’s, failing or damaged: what SQLite says of a disk, by its numbers or (in a reading) only in words. */
export function isDiskFault(error: unknown): boolean {
  const {
    errcode = 0,
    code = '',
    message = '',
  } = (error ?? {}) as { errcode?: number; code?: string; message?: string }
  return (
    [8, 10, 11, 13, 14, 26].includes(errcode & 0xff) ||
    /^(ENOSPC|EDQUOT|EROFS|EIO|EACCES)$/.test(code) ||
    DAMAGE.test(message) ||
    CLOSED.test(message)
  )
}

/** Databases open only where they can write some files beside them: on a full disk this one makes way for those. */
export const RESERVE = 'reserve'
const RESERVED_BYTES = 4 << 20

export function takeReserve(folder: string) {
  rmSync(join(folder, RESERVE), { force: true })
}

export function keepReserve(folder: string) {
  try {
    writeFileSync(join(folder, RESERVE), Buffer.alloc(RESERVED_BYTES, 1))
  } catch {
    takeReserve(folder) // the room is needed
  }
}

/** Nothing can be written there. */
export function isClosed(folder: string): boolean {
  const probe = join(folder, 'probe')
  try {
    writeFileSync(probe, Buffer.alloc(1 << 16, 1))
    return false
  } catch (error) {
    return isDiskFault(error)
  } finally {
    rmSync(probe, { force: true })
  }
}

/** Another process holds the file. */
export const isBusy = (error: unknown) => ((error as { errcode?: number } | undefined)?.errcode ?? 0) % 256 === 5

/** A reading met a damaged page since the process began. */
export let metDamage = false

/** When the disk last refused a write; 0 after one that went well. */
let refusedAt = 0
/** Pages try again every minute. */
const RECENT_MS = 150_000
/** People wait for the disk, and not for their network. */
export const storesNothing = () => Date.now() - refusedAt < RECENT_MS

/** Everything that is open can only be read from now on. */
export function stopWriting() {
  for (const log of logs) log.stopWriting()
}

/** All changes of stored data until now: who has brought about none waits for no disk. */
export const changesSoFar = () => [...logs].reduce((sum, log) => sum + log.changes(), 0)

/** For the log: a full disk refuses every write, and a trace of each would fill what is left. */
export function briefly(error: unknown) {
  metDamage ||= DAMAGE.test(String(error))
  if (!isDiskFault(error)) return error
  if (!isDamage(error)) refusedAt = Date.now()
  return String(error)
}

/** Resolves when everything that was committed until now is on the disk. */
export async function onDisk(): Promise<void> {
  await Promise.resolve() // what a write brings about in the same turn belongs to it, as the notes by which devices follow
  const wanted = [...logs].map((log) => [log, log.changes()] as const)
  while (wanted.some(([log, changes]) => logs.has(log) && log.written < changes)) {
    running ??= Promise.all([...logs].map((log) => log.flush())).finally(() => (running = undefined))
    await running
  }
}

/** The same for files that came into a folder, or changed their names there. */
export async function folderOnDisk(path: string) {
  const folder = await open(path).catch(() => null) // some systems don't open folders, and need no such care
  await folder?.sync().catch(() => {})
  await folder?.close()
}
