// Two people in one list of rows that have no id: each row is known by how it stood when the form showed it.
import { merge } from '#utils/together/merge'

/** What stands there now, with the rows taken out and brought in that this person removed, added or changed. */
export const mergeRows = <Row>(shown: readonly Row[], mine: readonly Row[], stored: readonly Row[]): Row[] =>
  merge({ shown, mine, stored }) as Row[]
