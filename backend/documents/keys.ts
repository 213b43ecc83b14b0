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
export function expression(field: string): string | undefined {
  if (field === '__name__') return 'name'
  const path = parsePath(field)
  // eslint-disable-next-line no-control-regex
  if (path.some((part) => /["\\\0-\x1f\ud800-\udfff]/.test(part))) return undefined
  return `data->>'$.${path.map((part) => `"${part.replaceAll("'", "''")}"`).join('.')}'`
}

export const keysOf = (id: number) => `k_${id}`

/** Goes through the names of a collection; others may write between two steps. */
export function* through(database: Database, collection: number, work: (from: Cell, to: Cell) => void) {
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

/** Answers the table's number once it is whole. From the beginning on it follows what is written. */
export function* makeKeys(database: Database, collection: number, columns: readonly Column[]) {
  const cells = columns.map((_, i) => `c${i}`).join()
  const values = (row: string) => columns.map(({ field }) => row + expression(field)).join()
  const order = columns.map(({ descending }, i) => `c${i}${descending ? ' desc' : ''}`).join()
  let id = 0
  database.transaction(() => {
    const text = JSON.stringify(columns)
    id = Number(
      database.get('insert into keys(coll, columns, used) values(?, ?, 0) returning id', collection, text)![0],
    )
    const [table, of] = [keysOf(id), (row: string) => `on docs when ${row}.coll=${collection} begin`]
    const [now, same] = [`(${values('new.')})`, `doc=new.id and (${cells}) is not (${values('new.')})`]
    database.run(`create table ${table}(doc integer primary key, ${cells})`)
    database.run(`create index ${table}_order on ${table}(${order})`)
    database.run(
      `create trigger ${table}_new after insert ${of('new')} insert into ${table} values(new.id, ${values('new.')}); end`,
    )
    database.run(
      `create trigger ${table}_set after update of data ${of('new')} update ${table} set (${cells})=${now} where ${same}; end`,
    )
    database.run(`create trigger ${table}_gone after delete ${of('old')} delete from ${table} where doc=old.id; end`)
  })
  const fill = `insert or ignore into ${keysOf(id)} select id, ${values('')} from docs indexed by docs_name
    where coll=? and name>? and name<=?`
  try {
    yield* through(database, collection, (from, to) => database.run(fill, collection, from, to))
  } catch (error) {
    dropKeys(database, id) // the disk is full
    throw error
  }
  return id
}

export function dropKeys(database: Database, id: number) {
  database.transaction(() => {
    for (const end of ['new', 'set', 'gone']) database.run(`drop trigger ${keysOf(id)}_${end}`)
    database.run(`drop table ${keysOf(id)}`)
    database.run('delete from keys where id=?', id)
  })
}
