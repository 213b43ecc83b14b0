// The real-time tree as the server's own code sees it.
import type { Caller, Service } from '#backend/contract'
import type { Find, Get } from '#backend/documents/typed'
import type { May, MayOf } from '#utils/account/rights'

/** JSON without empty objects and null. */
export type Live = string | number | boolean | { [key: string]: Live }

/** What rules see of the documents. */
interface Documents {
  /** A document of the store, by its path. */
  get: Get
  /** The documents of a collection that hold this. */
  find: Find
}

/** What a rule decides on. `rest` are the parts of the path below the rule's branch. */
export interface LiveAsk extends Documents {
  caller: Caller | null
  may: May
  rest: string[]
  /** What stands below the branch under `rest[0]`. */
  doc: Live | null
}

/** By the first part of the path; a branch without an entry is closed. */
export type LiveRules = Record<string, LiveRule>
export interface LiveRule {
  read: (ask: LiveAsk) => boolean
  /** Who may write there at all. Asked before anything is made of what a page sent; nobody unknown gets so far. */
  write: (ask: LiveAsk) => boolean
  /** As in the rules of documents. */
  auditorsToo?: boolean
  /** Whether what the write leaves below `rest[0]` may stand there. */
  takes?: (ask: LiveAsk, next: Live | null) => boolean
}

export interface LiveOptions extends Documents {
  file: string
  verify: (token: string | null | undefined) => Caller | null
  rules: LiveRules
  mayOf: MayOf
}

export interface LiveValues extends Service {
  get: (path: string) => Live | null
  /** Null removes. */
  set: (path: string, value: unknown) => void
  clear: () => void
}
