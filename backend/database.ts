// How the back end's parts open their SQLite files. What was committed outlives the process and, after `onDisk` of
// `disk`, a power cut.
import { DatabaseSync, enhance } from '@photostructure/sqlite'
import { closeToOthers, watchLog } from './disk'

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
