// What the garden page answers the dossier: its lists, names and rights, and the ways back into the page.
import { showToast } from '#components/toast'
import type { Lot } from '#records/lots'
import { nameOfPerson } from '#records/personnel'
import { doiName, toName, workerName } from '#sanluong/core/names'
import { callTab, switchTab } from '#sanluong/frame'
import { readGoneLot } from '#sanluong/lots/former-places'
import { lotKeyNow } from '#sanluong/lots/lot-codes'
import { plotAlerts } from '#sanluong/map/plot-alerts'
import { getPlots, LOS, PCS } from '#sanluong/page'
import { allPeople, loadPeople } from '#sanluong/people'
import { hasScope, isInCharge, hasAdminRole, myTeams, myPoints, isInScope } from '#sanluong/rights'
import { goLoMap, openAlert, openCatalogLot, openLotPanels, openNewAlert } from '#sanluong/ways'
import { loadLoYield, lotYields } from '#sanluong/yield/lot-yield'
import { me } from '#utils/me'
import type { DossierActions, DossierContext } from './record'
import { reloadTab } from './state'

/** May the person record a lot's condition or an inspection there? */
function canEditLo(lot: { doiId?: string; toId?: string } | null | undefined) {
  if (!me.writes) return false
  if (me.may('garden.edit')) return true
  // A missing team or point is looked up as '\0', so that an empty entry among the person's own
  // does not open lots that name none.
  return isInCharge() && (myTeams().includes(lot?.doiId || '\0') || myPoints().includes(lot?.toId || '\0'))
}

/**
 * One loading shared by all names of a drawing; cleared on failure, so that a later drawing tries
 * again.
 */
let people: Promise<unknown> | undefined
function userName(uid?: string) {
  if (!uid) return ''
  if (uid === me.id) return me.name
  // The answer may lack the name at first; `reloadTab` asks the tab again when the people have
  // come.
  if (!allPeople.length) people ??= loadPeople().then(reloadTab, () => (people = undefined))
  return nameOfPerson(allPeople.find(({ id }) => id === uid))
}

function yieldOf(code: string, key: string) {
  const { table, loaded, asOf } = lotYields
  if (!loaded) {
    // Nobody waits here: the dossier refreshes itself on news of `lotYield`.
    void loadLoYield()
    return { loading: true, asOf }
  }
  // The exact code is the quick way. Otherwise the table's keys are brought to the present form
  // one by one until one equals `key`.
  const found = table[code] ?? Object.entries(table).find(([one]) => lotKeyNow(one) === key)?.[1]
  // A lot missing from the loaded table gets zeros without `loading`, which tells it from one
  // still being fetched.
  return found ? { ...found, ns: found.nangsuat ?? 0, asOf } : { qk: 0, ns: 0, asOf }
}

const actions: DossierActions = {
  goMap: goLoMap,
  openCatalog: openCatalogLot,
  openPc: openLotPanels,
  openYield: () => switchTab('sanluong'),
  openSoDat: () => switchTab('sodat'),
  newAlert: openNewAlert,
  openAlert,
  editLo(id, code) {
    // An empty id means that the lot is only on the map, so there is no record for the form to
    // open.
    if (id) return callTab('lo', 'openLoForm', id)
    showToast(`Lô "${code}" chỉ có trên bản đồ, chưa có trong danh mục — dùng “⬇ Đồng bộ từ bản đồ” để tạo.`, 'info')
  },
}

/**
 * Keyed by the present form of the code, whichever way it was asked for.
 */
const gone = new Map<string, Lot>()
/** Answers whether it has left the catalog. */
export async function takeGoneLot(code: string) {
  const lot = await readGoneLot(code)
  // Stored before the answer is given, because the caller refreshes the dossier right after it.
  if (lot) gone.set(lotKeyNow(code), lot)
  return !!lot
}

export const gardenContext: DossierContext = {
  getPlots,
  // A function, so that each call reads the list as it is then.
  getLos: () => LOS,
  getGone: () => gone,
  getPcs: () => PCS,
  loKey: lotKeyNow,
  doiName,
  toName,
  workerName,
  userName,
  yieldOf,
  yieldAll: () => lotYields.table,
  alertsOf: plotAlerts,
  canViewPc: hasScope,
  pcInScope: isInScope,
  canEditLo,
  isAdmin: hasAdminRole,
  actions,
}
