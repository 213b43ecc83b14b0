// The plot store: the plots of the page's current source, the company's garden or the chosen processing partner.
// Other modules read what it holds and change nothing.
import { redraw } from '#components/screens'
import { APP_SETTINGS, type GardenMap } from '#records/garden-map'
import { FORMER_PLACES, type FormerPlaces } from '#records/lots'
import { FORMER_PLOTS, type FormerPlot, type Plot, PLOT_OVERRIDES, type PlotOverride } from '#records/plots'
import { GARDEN_SCREENING, type ScreeningDocument } from '#records/screening'
import type { ReceptionPoint } from '#records/units'
import { goneLots } from '#sanluong/lots/core/gone-lots'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { db, doc, getDoc, getDocFromCache } from '#utils/db'
import { FirestoreService } from '#utils/documents/firestore-service'
import { readGardenMap, readMapFile, saveGardenMap } from '#utils/map/garden-map'
import { goesFirst } from '#utils/page/idle'
import { modules, publish } from '#utils/modules'
import { changed, onChanged } from '#utils/news'
import { notify } from '#utils/notify'
import { slicePause, mapInSlices } from '#utils/page/slices'
import { isOffline } from '#utils/documents/when-saved'
import { EudrCompliance } from '#eudr/compliance'
import type { CatalogLot, CatalogUnit } from './lot-matching'
import type {} from '#eudr/page'
import { classifyPlot, withVerdicts, partnerPlots, plotMaker } from './plot-records'
import { gardenSearch, piecesFound, plotSearch } from './plot-search'

/** What the store holds now; refilled, never replaced. */
const plots: Plot[] = []
/** Corrections by `overrideKey`, for the screens that change them. */
export const plotOverrides: Record<string, PlotOverride> = {}
/** The source of what is held; empty: nothing is loaded, or it is to be read again. */
let heldFor = ''
/** The source of the plots in the list. */
let listed = ''
let search = plotSearch([])
/** What the search answered, also that there is no such plot: each of thousands of lots asks for its plots. */
const found = new Map<string, Plot | undefined>()
const ofPartners = new Map<string, Promise<Plot[]>>()

interface Load {
  source: string
  work: Promise<void>
}
let running: Load | undefined

const partnerNow = () => (modules.getEudrMode?.() === 'toll' ? (modules.getTollPartner?.() ?? '') : undefined)
const sourceNow = () => {
  const partner = partnerNow()
  return partner === undefined ? 'company' : `toll/${partner}`
}

/** What is held, where it belongs to the source that the page shows now. */
export const plotsNow = (): readonly Plot[] | undefined => (listed === sourceNow() ? plots : undefined)

interface Loaded {
  plots: Plot[]
  search: typeof search
  /** A part could not be read: it is tried again at the next opening. */
  partial?: boolean
}

/** False where nobody answers: the map of the garden must open without them, too. */
async function readOverrides(partner?: string) {
  const where = partner === undefined ? [] : [['tollPartnerId', '==', partner] as const]
  try {
    for (const { id, ...override } of await FirestoreService.getDocs(PLOT_OVERRIDES, { where }))
      plotOverrides[id] = override
    return true
  } catch (error) {
    if (!isOffline(error)) throw error
    console.warn('[EUDR] sửa lô:', (error as Error).message)
    return false
  }
}

/** Undefined where they cannot be read: the map of the garden must open without them, too. */
async function readVerdicts() {
  const ref = doc(db, APP_SETTINGS, GARDEN_SCREENING)
  try {
    // Offline the SDK knows that there is no such document, but only tells when it is asked for its copy.
    const snapshot = await getDoc(ref).catch(() => getDocFromCache(ref))
    return ((snapshot.data() as ScreeningDocument | undefined) ?? {}).results ?? {}
  } catch (error) {
    console.warn('[EUDR] kết quả sàng lọc:', (error as Error).message)
    return undefined
  }
}

/** Undefined where they cannot be read: only goods of lots that were felled or divided ask for them. */
async function readFormer() {
  const where = [['lo.idvc_danhmuc_lo', '>', '']] as const // without the many that only went to another team
  try {
    const [lots, mapped] = await Promise.all([
      FirestoreService.getDocs(FORMER_PLACES, { where }),
      FirestoreService.getDocs(FORMER_PLOTS),
    ])
    return { lots: lots as (FormerPlaces & { id: string })[], plots: mapped as (FormerPlot & { id: string })[] }
  } catch (error) {
    console.warn('[EUDR] lô đã ra khỏi danh mục:', (error as Error).message)
    return undefined
  }
}

async function loadGarden(): Promise<Loaded> {
  const gone = readFormer()
  goesFirst(gone) // the plots wait for it: a newer map comes behind them
  const [map, lots, units, points, verdicts, corrected, former] = await Promise.all([
    readGardenMap(),
    CatalogCache.list<CatalogLot>(db, 'cansanluong_lo'),
    CatalogCache.list<CatalogUnit>(db, 'cansanluong_doi'),
    CatalogCache.list<ReceptionPoint>(db, 'cansanluong_to'),
    readVerdicts(),
    readOverrides(),
    gone,
  ])
  const pause = slicePause()
  const plotOf = plotMaker({ lots, units, points, overrides: plotOverrides })
  await pause()
  const made = await mapInSlices([...map.features.entries()], ([at, feature]) => plotOf(feature, at))
  const built = made.filter((plot) => plot !== undefined)
  /** A verdict is about all pieces of a lot. */
  const lotPieces = new Map<string, Plot[]>()
  for (const plot of built) {
    const own = lotPieces.get(plot.id)
    if (own) own.push(plot)
    else lotPieces.set(plot.id, [plot])
  }
  await mapInSlices([...lotPieces.values()], (own) => withVerdicts(own, verdicts))
  await pause()
  const matched = built.filter(({ loCode }) => loCode)
  const certified = matched.filter(({ certificate }) => certificate).length
  console.debug(`[EUDR] plots: ${built.length}, khớp danh mục ${matched.length}, có chứng chỉ ${certified}`)
  const search = gardenSearch(built, [...lots, ...goneLots(lots, former?.lots ?? [])], units, former?.plots)
  return { plots: built, search, partial: !verdicts || !corrected || !former }
}

async function loadPartner(partner: string): Promise<Plot[]> {
  if (!partner) return []
  const { EudrToll } = await import('#eudr/toll/toll') // pages of the company's own gardens have no use for it
  await EudrToll.ensureLoaded() // codes and years of the plots rest on the partner's record
  const [given] = await Promise.all([EudrToll.getPlots(partner), readOverrides(partner)])
  return partnerPlots(given, partner, plotOverrides)
}

/** The company's garden beside a partner's plots, which the page shows now. */
let garden: Promise<Loaded> | undefined

async function load(partner: string | undefined): Promise<Loaded> {
  if (partner === undefined) return loadGarden()
  const built = await loadPartner(partner)
  if (partner) console.debug(`[EUDR] plots GIA CÔNG (${partner}): ${built.length}`)
  return { plots: built, search: plotSearch(built) }
}

function start(source: string): Load {
  const work = load(partnerNow()).then((loaded) => {
    if (running !== mine) return // the page wants others by now
    plots.length = 0
    for (const plot of loaded.plots) plots.push(plot)
    search = loaded.search
    listed = source
    heldFor = loaded.partial ? '' : source
    changed('plots')
  })
  const mine: Load = { source, work }
  return mine
}

async function ensureLoaded(force = false): Promise<Plot[]> {
  const source = sourceNow()
  if (heldFor === source && !force) return plots
  if (force || running?.source !== source) {
    heldFor = ''
    running = start(source)
  }
  const mine = running!
  try {
    await mine.work
  } finally {
    if (running === mine) running = undefined
  }
  return running ? ensureLoaded() : plots // another load has taken this one's place
}

export interface PlotStats {
  total: number
  compliant: number
  non_compliant: number
  pending: number
  /** Hectares. */
  area: number
  areaCompliant: number
  withGeo: number
  certPEFC: number
  teams: Record<string, number>
}

export const EudrPlots = {
  /** The plots of the current source, loaded once for all who ask; `force` reads them again. A failure rejects. */
  ensureLoaded,
  /** What is held now: the store's own list. */
  getPlots: () => plots,

  /** By a lot's or plot's code, also with the suffix of a tapping panel. */
  findPlot(code: unknown): Plot | undefined {
    const key = String(code ?? '')
    if (!found.has(key)) found.set(key, search(key))
    return found.get(key)
  },

  /**
   * The company's own plots, whatever the page shows: finds all pieces of the lot behind a code. Fails where the map or the
   * verdicts of its screening cannot be read.
   */
  async gardenFinder(): Promise<(code: unknown) => Plot[]> {
    let from: Loaded
    if (sourceNow() === 'company') {
      await ensureLoaded()
      from = { plots, search, partial: !heldFor }
    } else {
      garden ??= loadGarden()
      garden.catch(() => (garden = undefined))
      from = await garden
      if (from.partial) garden = undefined
    }
    if (from.partial) throw new Error('Chưa đọc được kết quả sàng lọc mất rừng. Kiểm tra mạng rồi thử lại.')
    const lots = new Map<string, Plot[]>()
    for (const plot of from.plots) lots.set(plot.id, [...(lots.get(plot.id) ?? []), plot])
    return (code) => piecesFound(lots, from.search(code))
  },

  getStats(): PlotStats {
    const stats: PlotStats = {
      total: plots.length,
      compliant: 0,
      non_compliant: 0,
      pending: 0,
      area: 0,
      areaCompliant: 0,
      withGeo: 0,
      certPEFC: 0,
      teams: {},
    }
    for (const { status = 'pending', area, hasGeometry, certificate, team } of plots) {
      stats[status]++
      stats.area += area || 0
      if (status === 'compliant') stats.areaCompliant += area || 0
      if (hasGeometry) stats.withGeo++
      if (EudrCompliance.hasValidCert(certificate)) stats.certPEFC++
      if (team) stats.teams[team] = (stats.teams[team] ?? 0) + 1
    }
    return stats
  },

  /** A partner's plots, whatever the page shows; built once. */
  tollPlotsFor(partnerId: string): Promise<Plot[]> {
    if (!partnerId) return Promise.resolve([])
    const known = ofPartners.get(partnerId)
    if (known) return known
    const built = loadPartner(partnerId)
    ofPartners.set(partnerId, built)
    built.catch(() => ofPartners.get(partnerId) === built && ofPartners.delete(partnerId))
    return built
  },
  clearTollCache: (partnerId: string) => void ofPartners.delete(partnerId),

  /** After a change of the cut-off year, which the reasons name. */
  refreshCompliance: () => plots.forEach(classifyPlot),

  /** Replaces the garden map for everybody. */
  async uploadGardenGeoJson(file: Blob | GardenMap) {
    try {
      const map = file instanceof Blob ? readMapFile(await file.text()) : file
      notify(`Đang tải lên ${map.features.length} lô…`, 'info')
      await saveGardenMap(map)
      await ensureLoaded(true)
      redraw()
      notify(`✅ Đã tải lên bản đồ vườn: ${map.features.length} lô`, 'success')
    } catch (error) {
      notify(`Lỗi tải bản đồ: ${(error as Error).message}`, 'error')
    }
  },

  /** For a device that still shows an older map; without network it keeps that one. */
  async taiLaiBanDo() {
    notify('Đang tải lại bản đồ vườn từ máy chủ…', 'info')
    try {
      await readGardenMap({ fresh: true })
      await ensureLoaded(true)
      redraw()
      notify(`✅ Đã tải lại: ${plots.filter(({ hasGeometry }) => hasGeometry).length} lô có tọa độ`, 'success')
    } catch (error) {
      notify(`Lỗi tải bản đồ: ${(error as Error).message}`, 'error')
    }
  },
}

onChanged('cutOffYear', EudrPlots.refreshCompliance)
onChanged('gardenMap', () => {
  garden = undefined
  if ([listed, running?.source].includes('company')) return ensureLoaded(true)
})
onChanged('partnerPlots', (partner) => {
  EudrPlots.clearTollCache(partner)
  if ([listed, running?.source].includes(`toll/${partner}`)) return ensureLoaded(true)
})
onChanged('plots', () => {
  found.clear()
  if (listed === 'company') garden = undefined // read before this, beside a partner's plots
})

publish({ EudrPlots })
declare module '#utils/modules' {
  interface Modules {
    EudrPlots: typeof EudrPlots
  }
}
declare module '#utils/news' {
  interface News {
    /** Other plots are held, or one was corrected. */
    plots: void
  }
}
