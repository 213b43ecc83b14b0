// Stored files as the server's own code sees them.
import type { Caller, Service } from '#backend/contract'
import type { Find, Get } from '#backend/documents/typed'
import type { May, MayOf } from '#utils/account/rights'

export interface StoredFile {
  name: string
  type: string
  size: number
  /** Milliseconds since 1970. */
  created: number
  updated: number
  custom: Record<string, string>
  /** Account of who sent it; unknown of the server's own files and of older ones. */
  sender?: string
  /** Of its bytes; older files have none. */
  sha256?: string
}

/** What a rule decides on. `rest` are the parts of the name below the rule's folder. */
export interface FileAsk {
  caller: Caller | null
  may: May
  rest: string[]
  /** The file that is there, if any. */
  file: StoredFile | null
  /** What a write makes of it: null for a deletion. */
  next: { type: string } | null
  /** A document of the store, by its path. */
  get: Get
  /** The documents of a collection that hold this. */
  find: Find
}

/** By folder: `iso` or `eudr_docs/dds`; the longest that fits decides, and what fits none is closed. */
export type FileRules = Record<string, FileRule>
export interface FileRule {
  read: (ask: FileAsk) => boolean
  write: (ask: FileAsk) => boolean
  /** As in the rules of documents. */
  outsiders?: FileRule['read'] | Partial<Pick<FileRule, 'read' | 'write'>>
  /** Largest file in bytes, where it is less than for all. */
  limit?: number
  /** Its address opens nothing: whoever asks for the file signs in and needs `read`. Pages show it with `pictureOf`. */
  personal?: boolean
  /** Nothing but a JPEG picture is taken, whatever the page calls it. */
  jpeg?: boolean
}

export interface FilesOptions {
  /** Where the bytes lie. */
  folder: string
  /** SQLite file with names and metadata. */
  file: string
  verify: (token: string | null | undefined) => Caller | null
  rules: FileRules
  /** Reads documents for the rules. */
  get: FileAsk['get']
  find: FileAsk['find']
  mayOf: MayOf
}

export interface Files extends Service {
  put: (
    name: string,
    bytes: Uint8Array | string | AsyncIterable<Uint8Array>,
    type: string,
    custom?: Record<string, string>,
  ) => Promise<StoredFile>
  get: (name: string) => Promise<{ bytes: Buffer; type: string } | null>
  /** Without its bytes. */
  find: (name: string) => StoredFile | null
  /** The file behind a download address that a page sent, or null when its token is wrong. */
  findByUrl: (url: string) => StoredFile | null
  /** All files below a folder; '' for all. */
  list: (folder: string) => StoredFile[]
  /** The oldest of a folder that were stored before this moment (ms), at most so many. */
  olderThan: (folder: string, created: number, most: number) => StoredFile[]
  /** False when there was none. */
  remove: (name: string) => Promise<boolean>
  /** Download address, on the server that serves the pages: `/v0/b/…`. Null when there is no such file. */
  url: (name: string) => string | null
  clear: () => Promise<void>
}
