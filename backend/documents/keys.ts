// The tables by which documents are found and sorted: some fields of one collection's documents, with an index. An index of
// SQLite on the documents themselves is made in one go, reads all collections for that, and everybody waits.
import type { Cell, Database } from './database'
import { parsePath } from './values'

export interface Column {
  field: string
  descending: boolean
}

/** What one step reads: some 10 ms, whatever the documents hold. */
const STEP = { documents: 1000, bytes: 3e6 }

/** The SQL for a field's value; undefined for names that a JSON path cannot hold. */
export function fieldSql(field: string): string | undefined {
  if (field === '__name__') return 'name'
  const path = parsePath(field)
  // eslint-disable-next-line no-control-regex
  if (path.some((part) => /["\\\0-\x1f\ud800-\udfff]/.test(part))) return undefined
  return `data->>'$.${path.map((part) => `"${part.replaceAll("'", "''")}"`).join('.')}'`
}

export const keysOf = (id: number) => `k_${id}`

/** Goes through the names of a collection; others may write between two steps. */
export function* stepThrough(database: Database, collection: number, work: (from: Cell, to: Cell) => void) {
  const next = `select name, octet_length(data) from docs indexed by docs_name
    where coll=? and name>? order by name limit ${STEP.documents}`
  let from: Cell = ''
  for (;;) {
    let to: Cell = from
    let size = 0
    for (const [name, length] of database.each(next, collection, from)) {
      to = name!
      if ((size += Number(length)) > STEP.bytes) break
    }
    if (to === from) return
    work(from, to)
    from = to
    yield
  }
}

/** Changes which tables a collection has. One trigger fills them all: each reads the whole document anew. */
function change(database: Database, collection: number, work: () => void) {
  const tables = () =>
    database
      .all('select id, columns from keys where coll=? order by id', collection)
      .map(([id, columns]) => ({ table: keysOf(Number(id)), columns: JSON.parse(String(columns)) as Column[] }))
  database.transaction(() => {
    for (const { table } of tables())
      for (const end of ['new', 'set', 'gone']) database.run(`drop trigger if exists ${table}_${end}`)
    work()
    const all = tables()
    if (!all.length) return
    const follow = (end: string, event: string, row: string, then: (table: string, columns: Column[]) => string) =>
      database.run(`create trigger ${all[0]!.table}_${end} after ${event} on docs when ${row}.coll=${collection}
        begin ${all.map(({ table, columns }) => `${then(table, columns)};`).join('\n')} end`)
    follow(
      'new',
      'insert',
      'new',
      (table, columns) => `insert into ${table} values(new.id, ${values(columns, 'new.')})`,
    )
    follow('set', 'update of data', 'new', (table, columns) => {
      const now = values(columns, 'new.')
      return `update ${table} set (${cells(columns)})=(${now}) where doc=new.id and (${cells(columns)}) is not (${now})`
    })
    follow('gone', 'delete', 'old', (table) => `delete from ${table} where doc=old.id`)
  })
}
const cells = (columns: readonly Column[]) => columns.map((_, i) => `c${i}`).join()
const values = (columns: readonly Column[], row = '') => columns.map(({ field }) => row + fieldSql(field)).join()

/** Answers the table's number once it is whole. From the beginning on it follows what is written. */
export function* makeKeys(database: Database, collection: number, columns: readonly Column[]) {
  const order = columns.map(({ descending }, i) => `c${i}${descending ? ' desc' : ''}`).join()
  let id = 0
  change(database, collection, () => {
    const text = JSON.stringify(columns)
    id = Number(
      database.get('insert into keys(coll, columns, used) values(?, ?, 0) returning id', collection, text)![0],
    )
    database.run(`create table ${keysOf(id)}(doc integer primary key, ${cells(columns)})`)
    database.run(`create index ${keysOf(id)}_order on ${keysOf(id)}(${order})`)
  })
  const fill = `insert or ignore into ${keysOf(id)} select id, ${values(columns)} from docs indexed by docs_name
    where coll=? and name>? and name<=?`
  try {
    yield* stepThrough(database, collection, (from, to) => database.run(fill, collection, from, to))
  } catch (error) {
    dropKeys(database, collection, id) // the disk is full
    throw error
  }
  return id
}

export function dropKeys(database: Database, collection: number, id: number) {
  change(database, collection, () => {
    database.run(`drop table ${keysOf(id)}`)
    database.run('delete from keys where id=?', id)
  })
}
