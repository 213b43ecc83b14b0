// Names and metadata stand in SQLite, the bytes in files with random names; they are never whole in memory.
import { createHash, randomUUID } from 'node:crypto'
import { chmodSync, createReadStream, existsSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs'
import { open, rename, rm, statfs } from 'node:fs/promises'
import { join } from 'node:path'
import { openDatabase } from '#backend/database'
import { folderOnDisk, isDiskFault, onDisk } from '#backend/disk'
import type { StoredFile } from './contract'
import { typeOf } from './types'

/** What a page may say about a file besides its name; `metadata` holds its own values. */
export interface Details {
  contentType?: string
  contentDisposition?: string
  contentEncoding?: string
  contentLanguage?: string
  cacheControl?: string
  metadata?: Record<string, string>
  /** Said by the server, never by a page. */
  sender?: string
  sha256?: string
}

export interface FileRow {
  name: string
  /** Names the file with the bytes. */
  id: string
  size: number
  md5: string
  created: number
  updated: number
  generation: number
  revision: number
  token: string
  details: Details
}

export interface Upload {
  id: string
  name: string
  details: Details
}

const schema = `
  create table if not exists files(
    name text primary key, id text not null, size integer not null, md5 text not null, created integer not null,
    updated integer not null, generation integer not null, revision integer not null, token text not null,
    details text not null) without rowid;
  create index if not exists files_created on files(created);
  create table if not exists uploads(id text primary key, name text not null, details text not null);`

const DAY = 86_400_000
/** An upload that stopped can be taken up again for so long. */
const UPLOAD_MS = 2 * DAY

/** What people write needs little room: files leave it so many bytes, looked for after every so many. */
const FREE_BYTES = 500 << 20
const CHECK_BYTES = 16 << 20

type Bytes = AsyncIterable<Uint8Array> | Iterable<Uint8Array>

export class TooBig extends Error {}
/** What people write still has room, files have none. */
const noRoom = () => Object.assign(new Error('The disk is nearly full'), { code: 'ENOSPC' })

type Stored<T> = Omit<T, 'details'> & { details: string }
const parse = <T extends { details: Details }>(row: unknown) =>
  row ? ({ ...(row as object), details: JSON.parse((row as Stored<T>).details) as Details } as T) : null

export const toStoredFile = (row: FileRow): StoredFile => ({
  name: row.name,
  type: typeOf(row.details.contentType),
  size: row.size,
  created: row.created,
  updated: row.updated,
  custom: row.details.metadata ?? {},
  ...(row.details.sender && { sender: row.details.sender }),
  ...(row.details.sha256 && { sha256: row.details.sha256 }),
})

/** No empty parts, no way up, nothing that cannot be seen. */
export const isSafeName = (name: string) =>
  name.length <= 1000 && !/\p{Cc}|\\/u.test(name) && name.split('/').every((part) => part && !/^\.+$/.test(part))

export function openFileStore(folder: string, file: string) {
  const parts = join(folder, 'parts')
  const lasting = file !== ':memory:'
  mkdirSync(parts, { recursive: true })
  const db = openDatabase(file, schema)
  try {
    chmodSync(folder, 0o700) // faces are among them
    for (const name of readdirSync(parts)) {
      if (statSync(join(parts, name)).mtimeMs > Date.now() - UPLOAD_MS) continue
      rmSync(join(parts, name))
      db.prepare('delete from uploads where id = ?').run(name)
    }
  } catch (error) {
    if (!isDiskFault(error)) throw error // what cannot be written can be read
  }

  const byName = db.prepare('select * from files where name = ?')
  const find = (name: string) => parse<FileRow>(byName.get(name))
  const store = db.prepare(`insert or replace into files
    values(:name, :id, :size, :md5, :created, :updated, :generation, :revision, :token, :details)`)
  const save = (row: FileRow) => {
    store.run({ ...row, details: JSON.stringify(row.details) })
    return row
  }
  const pathOf = (row: FileRow) => join(folder, row.id)

  /** Writes into an unfinished file from `offset` on and cuts it there; answers its size. */
  async function receive(id: string, source: Bytes, offset: number, limit: number) {
    const part = await open(join(parts, id), offset ? 'r+' : 'w')
    let at = offset
    let seen = -Infinity
    try {
      for await (const chunk of source) {
        if (at + chunk.length > limit) throw new TooBig(`More than ${limit} bytes`)
        if (lasting && at - seen > CHECK_BYTES) {
          const { bavail, bsize } = await statfs(folder)
          if (bavail * bsize < FREE_BYTES) throw noRoom()
          seen = at
        }
        for (let done = 0; done < chunk.length;)
          done += (await part.write(chunk, done, chunk.length - done, at + done)).bytesWritten
        at += chunk.length
      }
      await part.truncate(at)
      if (lasting) await part.datasync()
    } finally {
      await part.close()
    }
    return at
  }

  /** Is what has arrived a JPEG picture? */
  async function isJpeg(id: string) {
    const part = await open(join(parts, id))
    try {
      const { buffer } = await part.read(Buffer.alloc(3), 0, 3, 0)
      return buffer.equals(Buffer.from([0xff, 0xd8, 0xff]))
    } finally {
      await part.close()
    }
  }

  /** Of what has arrived. */
  async function digestOf(id: string) {
    const sha256 = createHash('sha256')
    for await (const chunk of createReadStream(join(parts, id)) as AsyncIterable<Buffer>) sha256.update(chunk)
    return sha256.digest('hex')
  }

  const discard = (id: string) => rm(join(parts, id), { force: true })

  /** Makes a received file the one with this name. `check` is asked in that very moment, and fails if it may not be. */
  async function keep(id: string, name: string, details: Details, check = () => {}) {
    const hash = createHash('md5')
    const sha256 = createHash('sha256')
    let size = 0
    for await (const chunk of createReadStream(join(parts, id)) as AsyncIterable<Buffer>) {
      hash.update(chunk)
      sha256.update(chunk)
      size += chunk.length
    }
    await rename(join(parts, id), join(folder, id))
    if (lasting) await folderOnDisk(folder)
    const before = find(name)
    let row: FileRow
    try {
      check()
      const now = Date.now()
      row = save({
        name,
        id,
        size,
        md5: hash.digest('base64'),
        created: now,
        updated: now,
        generation: Math.max(now * 1000, (before?.generation ?? 0) + 1),
        revision: 1,
        token: randomUUID(),
        details: { ...details, sha256: sha256.digest('hex') },
      })
    } catch (error) {
      await rm(join(folder, id), { force: true }) // bytes without a name would lie there for ever
      throw error
    }
    await onDisk() // before that the old bytes are still the stored ones
    if (before) await rm(pathOf(before), { force: true })
    return row
  }

  function below(prefix: string) {
    const rows = db.prepare('select * from files where name >= ? and name < ? order by name')
    return rows.all(prefix, `${prefix}\u{10ffff}`).map((row) => parse<FileRow>(row)!)
  }

  return {
    /** Who cleaned the disk, or put back a copy without its files, left names without bytes: such a file is gone. */
    find(name: string) {
      const row = find(name)
      return row && existsSync(pathOf(row)) ? row : null
    },
    pathOf,
    receive,
    isJpeg,
    digestOf,
    keep,
    discard,

    change(row: FileRow, details: Details) {
      return save({ ...row, details, updated: Date.now(), revision: row.revision + 1 })
    },

    async remove(name: string) {
      const row = find(name)
      if (!row) return false
      db.prepare('delete from files where name = ?').run(name)
      await onDisk()
      await rm(pathOf(row), { force: true })
      return true
    },

    below: (prefix: string) => below(prefix),
    /** The oldest first, at most so many. */
    olderThan(prefix: string, created: number, most: number) {
      const rows = db.prepare(
        `select * from files where created < ? and name >= ? and name < ? order by created limit ?`,
      )
      return rows.all(created, prefix, `${prefix}\u{10ffff}`, most).map((row) => parse<FileRow>(row)!)
    },

    begin(name: string, details: Details) {
      const id = randomUUID()
      db.prepare('insert into uploads values(?, ?, ?)').run(id, name, JSON.stringify(details))
      return id
    },
    upload: (id: string) => parse<Upload>(db.prepare('select * from uploads where id = ?').get(id)),
    /** Bytes that have arrived. */
    async received(id: string) {
      const part = await open(join(parts, id), 'r').catch(() => null)
      if (!part) return 0
      const { size } = await part.stat()
      await part.close()
      return size
    },
    forget: (id: string) => void db.prepare('delete from uploads where id = ?').run(id),

    async clear() {
      const rows = below('')
      db.exec('delete from files; delete from uploads')
      await Promise.all(rows.map((row) => rm(pathOf(row), { force: true })))
    },
    close: () => db.close(),
  }
}

export type FileStore = ReturnType<typeof openFileStore>
