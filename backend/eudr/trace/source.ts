// What tracing reads: the records behind a code, each once for an answer, and whose they are.
import { BLENDING, type Tank } from '#records/blending'
import { type Container, CONTAINERS } from '#records/containers'
import type { Departure, KeptPoint } from '#records/departures'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { plotFinder } from './plots'
import { readAll, type Documents, readOne } from './records'

export const isLive = ({ deletedAt }: { deletedAt?: unknown }) => !deletedAt
export const sourcePlots = ({ declaredSource }: FinishedLot) => declaredSource?.plotCodes ?? []

export interface Source {
  documents: Documents
  containers: Container[]
  plots: ReturnType<typeof plotFinder>
  /** Of the containers that the answer is about. */
  departures: readonly Departure[]
  /** Where partners took in what has left, as it was then. */
  points?: readonly KeptPoint[]
  /** What partners were called when these were declared or left, by id. */
  partners: ReadonlyMap<string, string>
  lotById: (id: string) => FinishedLot | undefined
  tankById: (id: string) => Tank | undefined
}

export function sourceOf(documents: Documents): Source {
  const lots = new Map<string, FinishedLot | undefined>()
  const tanks = new Map<string, Tank | undefined>()
  const kept = <Value>(held: Map<string, Value>, id: string, read: () => Value) => {
    if (!held.has(id)) held.set(id, read())
    return held.get(id)
  }
  return {
    documents,
    containers: readAll<Container>(documents, CONTAINERS),
    plots: plotFinder(documents),
    departures: [],
    partners: new Map(),
    lotById: (id) =>
      kept(lots, id, () => {
        const lot = readOne<Omit<FinishedLot, 'id'>>(documents, FINISHED_LOTS, id)
        return lot && isLive(lot) ? lot : undefined
      }),
    tankById: (id) => kept(tanks, id, () => readOne<Omit<Tank, 'id'>>(documents, BLENDING, id)),
  }
}

export interface Owned {
  tollPartnerId?: string
}
/** A partner speaks for its own records, the company for all. */
export const speaksFor = ({ tollPartnerId }: Owned, about: Owned) =>
  !tollPartnerId || tollPartnerId === about.tollPartnerId
/** What the company calls by a code goes before what a partner calls so. */
export const companyFirst = <One extends Owned>(list: One[]) =>
  list.sort((one, other) => Number(!!one.tollPartnerId) - Number(!!other.tollPartnerId))
