// How the back end's parts open their SQLite files. What was committed outlives the process and, after `onDisk` of
// `disk`, a power cut.
import { chmodSync, closeSync, openSync } from 'node:fs'
import { DatabaseSync, enhance } from '@photostructure/sqlite'
import { watchLog } from './disk'

/** Identity cards, faces, the key that signs every token: only the server's own user reads the files. */
function closeToOthers(file: string) {
  if (file === ':memory:') return
  closeSync(openSync(file, 'a', 0o600)) // what the database writes beside it gets the same rights
  for (const end of ['', '-wal', '-shm'])
    try {
      chmodSync(file + end, 0o600)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    }
}

export function openDatabase(file: string, schema: string) {
  closeToOthers(file)
  const db = enhance(new DatabaseSync(file))
  db.exec('pragma busy_timeout = 5000; pragma journal_mode = wal; pragma synchronous = normal')
  db.exec(schema)
  const release = watchLog(db, file)
  const close = db.close.bind(db)
  return Object.defineProperty(db, 'close', {
    value() {
      release()
      db.exec('pragma wal_checkpoint(truncate)')
      close()
    },
  })
}

export type Database = ReturnType<typeof openDatabase>
