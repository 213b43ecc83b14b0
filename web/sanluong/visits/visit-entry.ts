// How a new visit to a lot, or minutes of one, is stored: from its form, or later, also from the portal.
import type { FertiliserMinutes, WorkMinutes } from '#records/field-minutes'
import { type LotVisit, VISITS } from '#records/lot-visits'
import { create, entryOf } from '#utils/outbox'

type Stored = (LotVisit & { id: string }) | FertiliserMinutes | WorkMinutes

export const visitEntry = entryOf<Stored>('giamsatlo', ({ id, ...visit }) => create(VISITS, id, visit))

/** What the server has, and what of the same still waits here. */
export function joined<Row extends { id: string }>(rows: readonly Row[], waiting: readonly Row[]) {
  const known = new Set(rows.map(({ id }) => id))
  return [...rows, ...waiting.filter(({ id }) => !known.has(id))]
}
