// The real-time tree as the server's own code sees it.
import type { Ask } from '#backend/rules/index'
import type { Caller, Service } from '#backend/services'

/** JSON without empty objects and null. */
export type Live = string | number | boolean | { [key: string]: Live }

/** What a rule decides on. `rest` are the parts of the path below the rule's branch. */
export interface LiveAsk {
  caller: Caller | null
  rest: string[]
  /** What stands below the branch under `rest[0]`, and what a write makes of it; reads have no `next`. */
  doc: Live | null
  next: Live | null
  /** A document of the store, by its path, and those of a collection that hold this. */
  get: Ask['get']
  find: Ask['find']
}

/** By the first part of the path; a branch without an entry is closed. */
export type LiveRules = Record<string, { read: (ask: LiveAsk) => boolean; write: (ask: LiveAsk) => boolean }>

export interface LiveOptions {
  file: string
  verify: (token: string | null | undefined) => Caller | null
  rules: LiveRules
  /** Documents for the rules. */
  get: Ask['get']
  find: Ask['find']
}

export interface LiveValues extends Service {
  get: (path: string) => Live | null
  /** Null removes. */
  set: (path: string, value: unknown) => void
  clear: () => void
}
