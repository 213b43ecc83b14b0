// Which stored files a record may name. Pages open a file by its path: one in a folder that is not the record's own could be
// taken away by whoever put it there, and another one stored in its place, long after people have approved or signed it.
import type { Ask } from './index'

export interface FilePlace {
  url?: unknown
  path?: unknown
}

export const isSameFile = (one: FilePlace, other: FilePlace) =>
  (one.url || '') === (other.url || '') && (one.path || '') === (other.path || '')

/** Do address and path name one stored file, in one of these folders ("iso/d1/")? None at all is right, too. */
export const isOwnFile = ({ file }: Pick<Ask, 'file'>, folders: readonly string[], { url, path }: FilePlace): boolean =>
  url
    ? typeof url === 'string' &&
      typeof path === 'string' &&
      file(url)?.name === path &&
      folders.some((folder) => path.startsWith(folder))
    : !path
