// Stored files: photos, scans, signed documents.
import { randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import type { Files, FilesOptions } from './contract'
import { fileEndpoints } from './endpoints'
import { isSafeName, openFileStore, toStoredFile } from './store'

export type * from './contract'

export function openFiles(options: FilesOptions): Files {
  const store = openFileStore(options.folder, options.file)
  const find = (name: string) => {
    const row = store.find(name)
    return row && toStoredFile(row)
  }
  return {
    handle: fileEndpoints(store, options),
    async put(name, bytes, type, custom) {
      if (!isSafeName(name)) throw new Error(`Not a file name: ${name}`)
      const id = randomUUID()
      const source = typeof bytes === 'string' || bytes instanceof Uint8Array ? [Buffer.from(bytes)] : bytes
      try {
        await store.receive(id, source, 0, Infinity)
        return toStoredFile(await store.keep(id, name, { contentType: type, ...(custom && { metadata: custom }) }))
      } finally {
        await store.discard(id)
      }
    },
    async get(name) {
      const row = store.find(name)
      return row && { bytes: await readFile(store.pathOf(row)), type: toStoredFile(row).type }
    },
    find,
    findByUrl(url) {
      try {
        const { pathname, searchParams } = new URL(url, 'http://files')
        const name = /^\/v0\/b\/[^/]+\/o\/([^/]+)$/.exec(pathname)?.[1]
        const row = name ? store.find(decodeURIComponent(name)) : null
        return row && row.token === searchParams.get('token') ? toStoredFile(row) : null
      } catch {
        return null // no address at all
      }
    },
    list: (folder) => store.below(folder && `${folder}/`).map(toStoredFile),
    olderThan: (folder, created, most) => store.olderThan(`${folder}/`, created, most).map(toStoredFile),
    remove: (name) => store.remove(name),
    url(name) {
      const row = store.find(name)
      return row && `/v0/b/suite/o/${encodeURIComponent(name)}?alt=media&token=${row.token}`
    },
    clear: () => store.clear(),
    close: store.close,
  }
}
