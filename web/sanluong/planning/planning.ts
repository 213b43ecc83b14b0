// `SanluongQuyHoach`: the roadmap of land-use planning, as the map, the forecast and the dossier ask for it. Its screen is
// `planning-tab`.
import { PLANNING_LINKS, type PlanningLink, PLANNING_PROJECTS, type PlanningProject } from '#records/planning'
import { redraw } from '#components/screens'
import { doiTenTat } from '#sanluong/core/names'
import { openLoDossier } from '#sanluong/dossier-opening'
import { lotKeyNow } from '#sanluong/lots/lot-codes'
import { catalogVersion, type WithId } from '#sanluong/page'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { collection, db } from '#utils/db'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { readMany } from '#utils/lists/whole-collection'
import type { PlanningFilter } from './core/planning-groups'

export type PlanningView = 'duan' | 'nam' | 'doi' | 'lo' | 'rasoat'
export const planningChoice = {
  view: 'duan' as PlanningView,
  filter: { nam: '', nhom: '', doi: '', tim: '' } as PlanningFilter,
}

export const roadmap = {
  projects: [] as WithId<PlanningProject>[],
  links: [] as WithId<PlanningLink>[],
  loaded: false,
  /** Why the last reading failed. */
  problem: '',
}
let coming: Promise<void> | undefined

/** Each part with the key that its lot has today: the workbook keeps the code from before a correction. */
let current: { of: unknown; generation: number; links: WithId<PlanningLink>[] } | undefined
function linksNow() {
  if (current?.of !== roadmap.links || current.generation !== catalogVersion) {
    const links = roadmap.links.map((link) => ({ ...link, loKey: lotKeyNow(link.loKey || link.maLo) }))
    current = { of: roadmap.links, generation: catalogVersion, links }
  }
  return current.links
}
let reading = 0

/** What an import has just written may not have reached the device's copy yet. */
async function rowsOf<Stored>(name: typeof PLANNING_LINKS | typeof PLANNING_PROJECTS, force: boolean) {
  if (!force) return CatalogCache.list<Stored>(db, name)
  await CatalogCache.forget(name)
  return (await readMany<Stored>(collection(db, name))).map(({ id, data }) => ({ ...data, id }))
}

async function read(force: boolean) {
  const mine = ++reading
  try {
    const [projects, links] = await Promise.all([
      rowsOf<PlanningProject>(PLANNING_PROJECTS, force),
      rowsOf<PlanningLink>(PLANNING_LINKS, force),
    ])
    if (mine === reading) Object.assign(roadmap, { projects, links, loaded: true, problem: '' })
  } catch (error) {
    console.warn('[QuyHoach] load:', error)
    if (mine === reading) roadmap.problem = (error as Error).message || 'lỗi mạng'
    throw error
  } finally {
    if (mine === reading) coming = undefined
    redraw()
  }
}

export const SanluongQuyHoach = {
  /** A name that others call; nothing is left to set up. */
  init: () => SanluongQuyHoach,
  async open() {
    redraw()
    if (!roadmap.loaded) await SanluongQuyHoach.load()
  },
  /** Fails where it cannot be read; what was there stays. */
  async load(force = false) {
    if (roadmap.loaded && !force) return
    if (!coming || force) coming = read(force)
    await coming
  },
  render: redraw,
  isLoaded: () => roadmap.loaded,
  getLinks: linksNow,
  goLo: (code: string) => openLoDossier(code),
  setView(view: PlanningView) {
    planningChoice.view = view
    redraw()
  },
  exportXlsx: async () => (await import('./planning-export')).exportPlanning(),
}

onChanged('roadmap', () => SanluongQuyHoach.load(true))

publish({ SanluongQuyHoach, doiTenTat })
