// Who may read and write which documents. Files in the `rules` of each field of work export theirs, and are gathered at the
// start (`./judge`). What no rule names is closed.
import type { Caller, Data } from '#backend/contract'
import type { Find, Get } from '#backend/documents/typed'
import type { Files } from '#backend/files/contract'
import type { LiveValues } from '#backend/live/contract'
import type { Pace } from '#backend/pace'
import type { Declaration } from '#records/declaration'
import type { Right } from '#utils/account/rights'
import type { Asker } from './people'

/** What a rule decides on: of a container, an `Ask<Container>`. Predicates that several rules need stand in `./people`. */
export interface Ask<Row = unknown> {
  caller: Caller | null
  /** May the caller do this? "fuel.manage" */
  may: (right: Right) => boolean
  id: string
  /** Ids of the documents above, by the names in the rule's key: `categoryPersonnel/{uid}/private` gives `uid`. */
  above: Record<string, string>
  /** The document as it is; null when there is none. */
  doc: (Row & Data) | null
  /** What a write makes of it; null for a deletion. Reads have none. */
  next: (Row & Data) | null
  /** A document of the store, by its path. */
  get: Get
  /** The same as it will be after the whole commit. */
  after: Get
  /** What the same commit stores in a collection. */
  stored: (collection: string) => Data[]
  /**
   * The other documents of a collection that hold this, as the whole commit leaves them: what refers to a record, or has
   * its number already. What rights follow from (people, positions, teams …) is found as it was before.
   */
  find: Find
  /** All documents that held this before the commit. */
  earlier: Find
  /** May the caller read whatever a collection holds? */
  readsAll: (collection: string) => boolean
  /** The stored file behind a download address that a page wrote into the record; null for any other address. */
  file: Files['findByUrl']
  /** A stored file by its name. */
  fileAt: Files['find']
  /** A value of the real-time tree, by its path. */
  live: LiveValues['get']
}

/** What rules see of the other stores. */
export type Others = Pick<Ask, 'file' | 'fileAt' | 'live'>

/** Takes conditions on a record of any type: the rule stands under its collection's name. */
export type Judges = { on(ask: Ask): boolean }['on']

export interface Rule {
  /**
   * Who reads it, of those who work here: `colleagues` of `./people` are all of them.
   *
   * Also asked of queries, before anything is looked up: an empty answer would tell, too. A query knows of its results
   * only what it demands of them (`==`, `array-contains`), so say first who reads everything:
   * `isAdmin(ask) || ask.doc?.userId === ask.caller?.uid`.
   */
  read: Judges
  write: Judges
  /**
   * Partners, drivers, stations, leavers and mere accounts do not work here, and reach nothing without this: it says whom of
   * them the rule is for as well, as `isDriver`, or what they reach instead.
   */
  outsiders?: Judges | { read?: Judges; write?: Judges }
  /** Auditors write nowhere, whatever `write` says, except where this is set. */
  auditorsToo?: boolean
  /**
   * A device that has not heard that its record arrived sends it again, perhaps the next day: what has been deleted meanwhile
   * does not come back by that. With other collections: whatever refers to a record of theirs or of this one names its id
   * alone, so each is given once among all of them.
   */
  once?: true | readonly string[]
  /** How many new records one person gets stored. Nobody loses what is more: it waits on his device, and is sent again. */
  pace?: Pace
  /** Fields that only some of those who read the records see; a query that asks by them is theirs alone, too. */
  closed?: { fields: readonly string[]; to: (ask: Asker) => Opening }
  /** What the records may hold, for everybody: asked of the fields that a write changes. */
  holds?: Declaration
}

/** Of all records, or of those that pass: asked once, then of each record of a long list. */
export type Opening = true | ((id: string, field: (name: string) => unknown) => boolean)

/** By collection: `notes`, `categoryPersonnel/{uid}/private`. */
export type Rules = Record<string, Rule>
