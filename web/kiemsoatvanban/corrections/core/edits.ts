// What goes with the edits that the AI proposes for a document: findings that it leaves alone, choices, verdicts.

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
