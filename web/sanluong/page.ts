// What the garden-and-yield page knows, for all its modules. The lists are refilled, never replaced: hold them freely.
import type { Lot } from '#records/lots'
import type { Panel } from '#records/panels'
import type { ReceptionPoint, Unit } from '#records/units'
import type { TappingSession, Worker } from '#records/workers'
import type { Plot } from '#records/plots'
import { modules, publish } from '#utils/modules'

/** A stored record with the id of its document. */
export type WithId<Stored> = Stored & { id: string }

/** All units: production teams and departments. */
export const ALLDOIS: WithId<Unit>[] = []
/** The production teams among them. */
export const DOIS: WithId<Unit>[] = []
/** Deleted production teams: latex, pay and attendance of their days name them. */
export const ENDED_TEAMS: Unit[] = []
/** Reception points. */
export const TOS: WithId<ReceptionPoint>[] = []
/** Deleted ones: what was weighed there names them. */
export const ENDED_POINTS: WithId<ReceptionPoint>[] = []
/** Workers, also archived ones and those who left. */
export const WORKERS: WithId<Worker>[] = []
/** Tapping sessions as stored, and the codes that selects offer. */
export const PHIENS: WithId<TappingSession>[] = []
export const PHIEN_SET: string[] = ['A', 'B', 'C', 'D']
export const LOS: WithId<Lot>[] = []
/** Tapping panels: live, ended, and in the trash. */
export const PCS: WithId<Panel>[] = []
export const ENDED_PANELS: WithId<Panel>[] = []
export const TRASHED_PANELS: WithId<Panel>[] = []

/** Pieces of the garden map; none until they are loaded. */
export const getPlots = (): Plot[] => modules.EudrPlots?.getPlots() ?? []

export type Catalog = 'doi' | 'to' | 'workers' | 'phiencao' | 'lo' | 'phancao'

/**
 * Catalogs, and the rights in workforce mode, whose last reading failed or has not ended: an empty list says nothing then, and
 * nothing may rest on it.
 */
export const unreadCatalogs = new Set<Catalog | 'access'>([
  'doi',
  'to',
  'workers',
  'phiencao',
  'lo',
  'phancao',
  'access',
])

/** The catalog is not known at all: nothing can be counted in it. */
export const isUnread = (catalog: Catalog, rows: readonly unknown[]) => unreadCatalogs.has(catalog) && !rows.length

/** Rises with every refill, for whoever keeps something made from a list. */
export let catalogVersion = 0

export function refill<Item>(list: Item[], items: Iterable<Item>) {
  const next = [...items] // it may come from the list itself
  list.length = 0
  for (const item of next) list.push(item)
  catalogVersion++
}

publish({ ALLDOIS, DOIS, TOS, WORKERS, PHIENS, PHIEN_SET, LOS, PCS })
