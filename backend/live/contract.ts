// The real-time tree as the server's own code sees it.
import type { Caller, Data, Service } from '#backend/services'

/** JSON without empty objects and null. */
export type Live = string | number | boolean | { [key: string]: Live }

/** What a rule decides on. `rest` are the parts of the path below the rule's branch. */
export interface LiveAsk {
  caller: Caller | null
  rest: string[]
  /** A document of the store, by its path. */
  get: (path: string) => Data | null
}

/** By the first part of the path; a branch without an entry is closed. */
export type LiveRules = Record<string, { read: (ask: LiveAsk) => boolean; write: (ask: LiveAsk) => boolean }>

export interface LiveOptions {
  file: string
  verify: (token: string | null | undefined) => Caller | null
  rules: LiveRules
  /** Reads a document for the rules. */
  get: (path: string) => Data | null
}

export interface LiveValues extends Service {
  get: (path: string) => Live | null
  /** Null removes. */
  set: (path: string, value: unknown) => void
  clear: () => void
}
