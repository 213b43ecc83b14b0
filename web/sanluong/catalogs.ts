// The garden page's catalogs, read whole through the device's copies. A reading that failed leaves the former rows, and
// `unreadCatalogs` names the catalog: nothing may be decided by its absence from a list then.
import { redraw } from '#components/screens'
import { COL, type ManagerMap } from '#records/garden'
import type { CatalogName } from '#records/catalogs'
import type { Lot } from '#records/lots'
import { type Panel, type PanelPlace, PLACE_FIELDS } from '#records/panels'
import type { ReceptionPoint, Unit } from '#records/units'
import type { TappingSession, Worker } from '#records/workers'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { dayOf, today } from '#utils/dates'
import { catalogPlace, copyNames } from '#utils/lists/catalog-store'
import { collection, db, doc } from '#utils/db'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import { readFormerPoints, readFormerUnits } from '#utils/map/former-points'
import { getDataSoon } from '#utils/lists/read-soon'
import { readWhole } from '#utils/lists/whole-collection'
import { isProductionTeam } from '#records/units'
import { formerTeams } from './core/unit-team'
import {
  ALLDOIS,
  DOIS,
  ENDED_TEAMS,
  catalogVersion,
  isUnread,
  LOS,
  PCS,
  TRASHED_PANELS,
  ENDED_PANELS,
  PHIEN_SET,
  PHIENS,
  refill,
  TOS,
  ENDED_POINTS,
  unreadCatalogs,
  WORKERS,
  type Catalog,
  type WithId,
} from './page'
import { periodsOn } from './panels/core/panel-code'
import { teamManagers, pointManagers, unreadManagers } from './rights'

/** After each reading, also a failed one: whatever rests on the lots and panels is drawn anew. */
function show() {
  changed('gardenLots')
  redraw()
}
declare module '#utils/news' {
  interface News {
    /** The lots or the tapping panels of the garden page have been read. */
    gardenLots: void
  }
}

/**
 * Records without the code by which others name them are named by their document. The rows are the page's own: to copy
 * thousands of panels once more would hold a phone up.
 */
function named<Stored>(rows: WithId<Stored>[], code: keyof Stored) {
  for (const row of rows) row[code] ||= row.id as WithId<Stored>[keyof Stored]
  return rows
}

async function read<Stored>(key: Catalog, take: (rows: WithId<Stored>[]) => void) {
  unreadCatalogs.add(key)
  try {
    take(await CatalogCache.list<Stored>(db, COL[key] as CatalogName))
    unreadCatalogs.delete(key)
  } catch (error) {
    console.warn(`[${COL[key]}]`, (error as Error).message)
  }
}

const loads: Record<Catalog, () => Promise<void>> = {
  doi: () => {
    void readFormerUnits().then((stored) => {
      refill(ENDED_TEAMS, formerTeams(stored))
      if (ENDED_TEAMS.length) redraw()
    })
    return read<Unit>('doi', (rows) => {
      refill(ALLDOIS, named(rows, 'idphongban'))
      refillTeams()
    })
  },
  to: () => {
    void readFormerPoints().then((points) => {
      refill(ENDED_POINTS, points)
      if (points.length) redraw()
    })
    return read<ReceptionPoint>('to', (rows) =>
      refill(
        TOS,
        rows.map((row) => ({ ...row, idbophan: row.idbophan || row.id, idphongban: row.idphongban || '' })),
      ),
    )
  },
  workers: () => read<Worker>('workers', (rows) => refill(WORKERS, named(rows, 'idnhanvien'))),
  phiencao: () =>
    read<TappingSession>('phiencao', (rows) => {
      refill(PHIENS, named(rows, 'idphiencao'))
      const codes = PHIENS.map((row) => (row.idphiencao || row.ten_phiencao || '').toUpperCase()).filter(Boolean)
      if (codes.length) refill(PHIEN_SET, codes.sort())
    }),
  lo: () => loadLo(),
  phancao: () => loadPc(),
}
export const loadCatalog = (name: Catalog) => loads[name]()

/** Units, reception points, workers and tapping sessions. */
export async function loadMaster() {
  await Promise.all((['doi', 'to', 'workers', 'phiencao'] as const).map(loadCatalog))
  redraw()
}

/** After a change of `ALLDOIS`: the production teams among them. */
export const refillTeams = () => refill(DOIS, ALLDOIS.filter(isProductionTeam))

export async function loadLo() {
  await read<Lot>('lo', (rows) => refill(LOS, named(rows, 'idvc_danhmuc_lo')))
  shareNamesWithTracing()
  show()
}

/** Tapping panels: live, ended before today, and in the trash. */
export async function loadPc() {
  await read<Panel>('phancao', (rows) => {
    const now = today()
    const panels = named(rows, 'idvc_phancao')
    const kept = panels.filter((panel) => !panel.la_archived)
    const ended = new Set(kept.filter(({ ngay_hethieuluc }) => (dayOf(ngay_hethieuluc) || now) < now))
    refill(
      TRASHED_PANELS,
      panels.filter((panel) => panel.la_archived),
    )
    refill(ENDED_PANELS, ended)
    refill(
      PCS,
      kept.filter((panel) => !ended.has(panel)),
    )
  })
  show()
}

let tapped = { of: -1, on: new Map<string, WithId<Panel>[]>() }
/** Each panel once, as it is tapped on this day: for whatever counts panels, or adds up their trees and hectares. */
export function panelsOn(day = today()) {
  if (tapped.of !== catalogVersion) tapped = { of: catalogVersion, on: new Map() }
  const known = tapped.on.get(day) ?? periodsOn(day < today() ? allPanelPeriods() : PCS, day)
  tapped.on.set(day, known)
  return known
}

let places: Promise<PanelPlace[]> | undefined
async function readPlaces() {
  const fields = PLACE_FIELDS.map((fieldPath) => ({ fieldPath }))
  const found = await readWhole(collection(db, COL.phancao), [], { select: { fields } })
  return found.map(({ id, data }): PanelPlace => ({
    ...data,
    idvc_phancao: (data as Partial<Panel>).idvc_phancao || id,
  }))
}

/**
 * For who only places people by their panels, at a first visit on a slow network: of every panel, also of other teams, a
 * third of what `loadPc` brings. A device that has the panels reads them instead: undefined.
 */
export async function panelPlaces(): Promise<readonly PanelPlace[] | undefined> {
  if (!isUnread('phancao', PCS) || (await copyNames()).includes(catalogPlace(COL.phancao))) return undefined
  places ??= readPlaces()
  places.catch(() => (places = undefined))
  return places
}

/** Every period that is not in the trash. */
export const allPanelPeriods = () => [...PCS, ...ENDED_PANELS]

/**
 * Reads catalogs as the server has them now: `await readNow(loadMaster, loadPc)`. For whatever is decided by them; an
 * ordinary reading may be a minute old.
 */
export function readNow(...loads: (() => Promise<void>)[]) {
  CatalogCache.recheck()
  return Promise.all(loads.map((load) => load()))
}

/** Names for the search of the traceability chain, which asks them here before it reads the database. */
export function shareNamesWithTracing() {
  if (!ALLDOIS.length && !TOS.length && !LOS.length) return
  publish({
    __eudrTraceAux: {
      doi: Object.fromEntries(ALLDOIS.map((unit) => [unit.idphongban, unit.ten_doi ?? ''])),
      to: Object.fromEntries(TOS.map((point) => [point.idbophan, point.ten_to ?? ''])),
      lo: LOS.map((lot) => ({ ...lot, _id: lot.id })),
    },
  })
}

async function loadManagers(name: string, into: typeof teamManagers) {
  const { map = {} } = (await getDataSoon<ManagerMap>(doc(db, COL.config, name))) ?? {}
  for (const key of Object.keys(into)) delete into[key]
  Object.assign(into, map)
  unreadManagers.delete(name)
}
/** Who is in charge of which teams and reception points; a failure rejects and leaves what was known. */
export const loadDoiManagers = () => loadManagers('doi_managers', teamManagers)
export const loadToManagers = () => loadManagers('to_managers', pointManagers)

publish({ loadMaster, loadLo, loadPc, loadDoiManagers, loadToManagers, _pcAllPeriods: allPanelPeriods })
