// Paths of documents and collections, relative to the database.
import { invalid, wellFormed } from './values'

const prefix = /^projects\/[^/]+\/databases\/[^/]+\/documents(?:\/|$)/

/** The path without the name of the database in front. */
export const relativePath = (name: string) => (name.startsWith('projects/') ? name.replace(prefix, '') : name)

function check(path: string) {
  if (Buffer.byteLength(path) > 6144) throw invalid('The path is too long')
  if (wellFormed(path) !== path || path.includes('\0')) throw invalid('The path holds signs that cannot be stored')
  const segments = path.split('/')
  for (const segment of segments)
    if (!segment || segment === '.' || segment === '..' || /^__.*__$/s.test(segment) || segment.length > 1500)
      throw invalid(`Not a path of a document: "${path}"`)
  return segments.length
}

/** The safe relative path of a document, or an error. */
export function documentPath(name: unknown): string {
  if (typeof name !== 'string') throw invalid('A document has no name')
  const path = relativePath(name)
  if (check(path) % 2) throw invalid(`Not a path of a document: "${path}"`)
  return path
}

export function collectionPath(path: string): string {
  if (check(path) % 2 === 0) throw invalid(`Not a path of a collection: "${path}"`)
  return path
}

/** `weighings/a` → `weighings` and `a`. */
export function splitPath(path: string): [collection: string, id: string] {
  const at = path.lastIndexOf('/')
  return [path.slice(0, at), path.slice(at + 1)]
}
