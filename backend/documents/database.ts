// The SQLite file: tables, prepared statements, rows.
import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { DatabaseSync } from '@photostructure/sqlite'
import { closeToOthers, isBusy, isDiskFault, watchLog } from '#backend/disk'
import type { Fields, StoredDocument } from './contract'
import { decodeFields } from './values'

export type Cell = string | number | null
export type Row = Cell[]
type Statement = ReturnType<InstanceType<typeof DatabaseSync>['prepare']>

/** Of a long list most is only passed on: what a document holds is read when somebody asks. */
export class Kept implements StoredDocument {
  private known?: Fields

  constructor(
    readonly path: string,
    readonly text: string,
    readonly created: number,
    readonly updated: number,
  ) {}

  get fields(): Fields {
    return (this.known ??= decodeFields(JSON.parse(this.text) as Record<string, unknown>))
  }

  toJSON() {
    const { path, fields, created, updated } = this
    return { path, fields, created, updated }
  }
}

/**
 * One process owns the documents, as long as it holds the lock of the file beside them. It waits a moment for the one
 * before it.
 */
export function lockFile(file: string, patience = 5000): () => void {
  if (file === ':memory:') return () => {}
  const lock = new DatabaseSync(`${file}-owner`)
  try {
    lock.exec(`pragma busy_timeout=${patience}; pragma journal_mode=memory; begin exclusive`) // takes no room
  } catch (cause) {
    lock.close()
    if (!isBusy(cause)) throw cause
    throw new Error(`The data in ${file} cannot be opened; does another process use them?`, { cause })
  }
  return () => lock.close()
}

export class Database {
  private readonly sqlite: InstanceType<typeof DatabaseSync>
  private readonly statements = new Map<string, Statement>()
  private readonly unwatch: () => void = () => {}
  private readonly leave: () => void = () => {}

  /** `reading`: beside the connection that writes, in another thread of its process. */
  constructor(
    file: string,
    readonly reading = false,
  ) {
    if (reading) {
      this.sqlite = new DatabaseSync(file)
      this.sqlite.exec('pragma busy_timeout=5000; pragma query_only=on; pragma temp_store=memory')
      return
    }
    if (file !== ':memory:') mkdirSync(dirname(file), { recursive: true })
    this.leave = lockFile(file)
    closeToOthers(file)
    this.sqlite = new DatabaseSync(file)
    this.sqlite.exec(`
      pragma busy_timeout=5000; pragma journal_mode=wal;
      pragma synchronous=normal; pragma cache_size=-65536; pragma temp_store=memory;
      create table if not exists meta(key text primary key, value) without rowid;
      create table if not exists colls(id integer primary key, path text unique, cid text);
      create table if not exists docs(id integer primary key, coll integer, name text, data text, ct integer, ut integer);
      create unique index if not exists docs_name on docs(coll, name);
      create index if not exists docs_ut on docs(coll, ut);
      create table if not exists tomb(coll integer, name text, at integer, primary key(coll, name)) without rowid;
      create table if not exists unfollowed(path text primary key, before text) without rowid;
    `)
    this.unwatch = watchLog(this.sqlite, file)
  }

  private prepare(sql: string): Statement {
    let statement = this.statements.get(sql)
    if (statement) return statement
    if (this.statements.size >= 500) this.statements.delete(this.statements.keys().next().value!)
    statement = this.sqlite.prepare(sql)
    statement.setReturnArrays(true)
    this.statements.set(sql, statement)
    return statement
  }

  run(sql: string, ...values: Cell[]) {
    this.prepare(sql).run(...values)
  }

  all(sql: string, ...values: Cell[]): Row[] {
    return this.prepare(sql).all(...values) as unknown as Row[]
  }

  get(sql: string, ...values: Cell[]): Row | undefined {
    return this.prepare(sql).get(...values) as Row | undefined
  }

  each(sql: string, ...values: Cell[]): Iterable<Row> {
    return this.prepare(sql).iterate(...values) as Iterable<Row>
  }

  /** All or nothing. */
  transaction(work: () => void) {
    this.run('begin immediate')
    try {
      work()
      this.run('commit')
    } catch (error) {
      if (this.sqlite.isTransaction) this.run('rollback')
      throw error
    }
  }

  /** What `work` reads is of one moment. */
  async snapshot<Result>(work: () => Result | Promise<Result>): Promise<Result> {
    this.run('begin')
    try {
      return await work()
    } finally {
      this.run('commit')
      this.foldIn()
    }
  }

  /** The log has grown: to bring it into the file here spares the connection that writes, which others wait for. */
  private foldIn() {
    try {
      this.all('pragma wal_checkpoint(passive)')
    } catch (error) {
      if (!isDiskFault(error)) throw error // it stays as it is
    }
  }

  document(collection: number, id: string): Row | undefined {
    return this.get('select name, data, ct, ut from docs where coll=? and name=?', collection, id)
  }

  /** From the columns name, data, ct and ut. */
  decode(collection: string, [name, text, created, updated]: Row): Kept {
    return new Kept(`${collection}/${name}`, text as string, created as number, updated as number)
  }

  close() {
    this.unwatch()
    this.statements.clear()
    // Statements live on until they are collected, and the log would not be emptied before.
    if (!this.reading) this.sqlite.exec('pragma wal_checkpoint(truncate)')
    this.sqlite.close()
    this.leave()
  }
}
