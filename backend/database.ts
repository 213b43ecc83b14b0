// How the back end's parts open their SQLite files. What was committed outlives the process.
import { DatabaseSync, enhance } from '@photostructure/sqlite'

export function openDatabase(file: string, schema: string) {
  const db = enhance(new DatabaseSync(file))
  db.exec('pragma busy_timeout = 5000; pragma journal_mode = wal; pragma synchronous = normal')
  db.exec(schema)
  return db
}

export type Database = ReturnType<typeof openDatabase>
