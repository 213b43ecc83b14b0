// What the AI proposes for a document: edits, and findings that it leaves alone.

export interface Edit {
  /** Numbers of the findings that it mends. */
  items: number[]
  /** "replace", "insert_after" or "delete" */
  kind: string
  /** A passage of the document, word by word. */
  find: string
  /** What takes its place or follows it; empty for a deletion. */
  replace: string
  reason: string
}

export interface NotDone {
  /** The finding's number; 0 when the AI gave none. */
  item: number
  why: string
}

/** Why an edit is refused, or what to look at again. */
export interface Verdict {
  sua: number
  lyDo: string
}

/** Whether each edit is wanted: only an exact `false` leaves one out. */
export type Choices = readonly (boolean | undefined)[] | undefined
