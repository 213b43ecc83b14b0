// What the fields of work bring to the server. Each has a folder under the name of its page, and in it `rules`, `jobs`,
// `functions` and `seed`; what belongs to no field lies in `backend/rules` and its like.
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'

/**
 * Loads every file of a kind, but no index and no tests. In the order of their names, whatever their field: sample records
 * build on those of the names before theirs.
 */
export async function loadAll(kind: 'rules' | 'jobs' | 'functions' | 'seed'): Promise<Record<string, unknown>[]> {
  const home = import.meta.dirname
  const rooms = ['.', ...readdirSync(home)].map((field) => join(home, field, kind)).filter((room) => existsSync(room))
  const files = rooms.flatMap((room) =>
    readdirSync(room)
      .filter((name) => /^(?!index\.).*(?<!\.test)\.ts$/.test(name))
      .map((name) => ({ name, path: join(room, name) })),
  )
  files.sort((a, b) => (a.name === b.name ? 0 : a.name < b.name ? -1 : 1))
  return Promise.all(files.map(({ path }) => import(pathToFileURL(path).href) as Promise<Record<string, unknown>>))
}
