// What the page knows of one garden lot, put together from its lists, and which of it a person may see.
import type { Lot } from '#records/lots'
import type { Panel } from '#records/panels'
import type { Plot } from '#records/plots'
import type { LotYieldRecord } from '#records/yield-tables'
import type { Alert } from '#sanluong/alerts/alerts'
import { centroidOf, SLArea } from '#sanluong/lots/core/lot-area'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { periodsOn } from '#sanluong/panels/core/panel-code'
import { catalogVersion, type WithId } from '#sanluong/page'
import { today } from '#utils/dates'
import { byText } from '#utils/text'

export interface LotYieldSummary extends Partial<LotYieldRecord> {
  /** Dry kg so far, and per hectare. */
  qk?: number
  ns?: number
  /** "09/10/2026" */
  asOf?: string
  /** The yields are still being read. */
  loading?: boolean
}

/** What the page hands to `init`. Any member may be missing: names then show as codes, and nothing is hidden. */
export interface DossierContext {
  getPlots: () => readonly Plot[]
  getLos: () => readonly WithId<Lot>[]
  /** By lot key: felled lots that have left the catalog, as they were. */
  getGone: () => ReadonlyMap<string, Lot>
  getPcs: () => readonly WithId<Panel>[]
  loKey: (code: unknown) => string
  doiName: (id?: string | null) => string
  toName: (id?: string | null) => string
  workerName: (id?: string | null) => string
  userName: (uid?: string) => string
  yieldOf: (code: string, key: string) => LotYieldSummary
  yieldAll: () => Record<string, Partial<LotYieldRecord>>
  alertsOf: (lot: { loCode: string; code: string; id: string }) => Alert[]
  /** False: the person may see no panel at all. */
  canViewPc: () => boolean
  pcInScope: (panel: WithId<Panel>) => boolean
  /** May the person enter conditions and inspections of the lot? */
  canEditLo: (lot: Pick<DossierRecord, 'doiId' | 'toId'>) => boolean
  isAdmin: () => boolean
  actions: Partial<DossierActions>
}
/** Ways back into the page. */
export interface DossierActions {
  goMap: (code: string) => unknown
  /** The id of the catalog's document; '' for a lot that only the map has. */
  editLo: (id: string, code: string) => unknown
  openCatalog: (code: string) => unknown
  openPc: (code: string) => unknown
  openYield: (code: string) => unknown
  openSoDat: (code: string) => unknown
  newAlert: (code: string, name: string) => unknown
  openAlert: (id: string) => unknown
}

export interface DossierRecord {
  key: string
  code: string
  name: string
  /** Empty for a lot that only the map has. */
  lo: Partial<WithId<Lot>>
  /** Empty for what the catalog does not have, or no longer. */
  loDocId: string
  /** Its pieces on the map. */
  plots: Plot[]
  /** Hectares by the map; 0 when unknown. */
  mapArea: number
  center: { lat: number; lng: number } | null
  /** All periods of all its panels: what a person may see of them tells `visiblePanels`. */
  pcs: WithId<Panel>[]
  alerts: Alert[]
  yield: LotYieldSummary
  doiId: string
  toId: string
}

/** Finds the rows of a list by lot key, quickly also for whoever asks for every lot. */
function byLot<Item>(codeOf: (item: Item) => unknown) {
  let [from, state] = [undefined as readonly Item[] | undefined, '']
  const found = new Map<string, Item[]>()
  return (list: readonly Item[], keyOf: (code: unknown) => string, key: string) => {
    const now = `${catalogVersion}/${list.length}`
    if (from !== list || state !== now) {
      ;[from, state] = [list, now]
      found.clear()
      for (const item of list) {
        const own = keyOf(codeOf(item))
        const rows = found.get(own)
        if (rows) rows.push(item)
        else found.set(own, [item])
      }
    }
    return (key && found.get(key)) || []
  }
}
const plotsOf = byLot<Plot>(({ loCode, code }) => loCode || code)
const losOf = byLot<WithId<Lot>>(({ idvc_danhmuc_lo, id }) => idvc_danhmuc_lo || id)
const panelsOf = byLot<WithId<Panel>>(({ idvc_danhmuc_lo }) => idvc_danhmuc_lo)

/** The dossier of a lot, by its code or a piece of the map. `code` is empty when there is nothing to go by. */
export function resolveLot(lot: string | Plot, context: Partial<DossierContext>): DossierRecord {
  const { loKey = lotKeyOf, getPlots, getLos, getPcs, yieldOf, alertsOf } = context
  const asked = typeof lot === 'string' ? lot : lot.loCode || lot.code || lot.id
  const key = loKey(asked)
  const plots = plotsOf(getPlots?.() ?? [], loKey, key).filter(({ geometry }) => geometry)
  const [piece] = plots
  const [listed] = losOf(getLos?.() ?? [], loKey, key)
  const garden: Partial<WithId<Lot>> | undefined = listed ?? context.getGone?.().get(key)
  const code = garden ? garden.idvc_danhmuc_lo || garden.id || '' : piece?.loCode || piece?.code || asked || ''
  return {
    key,
    code,
    name: garden?.ten_lo || piece?.name || code,
    lo: garden ?? {},
    loDocId: listed?.id ?? '',
    plots,
    mapArea: SLArea.ofPieces(plots.map(({ area }) => area)),
    center: centroidOf(plots),
    pcs: panelsOf(getPcs?.() ?? [], loKey, key),
    alerts: (code && alertsOf?.({ loCode: code, code, id: code })) || [],
    yield: (code && yieldOf?.(code, key)) || {},
    doiId: garden?.idphongban || piece?.idphongban || '',
    toId: garden?.idbophan || piece?.idbophan || '',
  }
}

export const panelCode = ({ idvc_phancao, id }: WithId<Panel>) => idvc_phancao || id

/** Each panel as it is tapped today, in the order of their codes: 1, 2, 10. */
export const uniqPc = (panels: readonly WithId<Panel>[]): WithId<Panel>[] =>
  periodsOn(panels, today()).sort(byText(panelCode))

export interface VisiblePanels {
  list: WithId<Panel>[]
  /** How many the person may not see. */
  hidden: number
  /** The person may see none of any lot. */
  blocked: boolean
}

/** The panels of a lot that the person may see: heads of other teams learn nothing of its workers. */
export function visiblePanels(lot: DossierRecord | undefined, context: Partial<DossierContext>): VisiblePanels {
  const all = uniqPc(lot?.pcs ?? [])
  if (context.canViewPc?.() === false) return { list: [], hidden: all.length, blocked: true }
  const list = context.pcInScope ? all.filter(context.pcInScope) : all
  return { list, hidden: all.length - list.length, blocked: false }
}
