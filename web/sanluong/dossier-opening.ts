// The lot dossier and its companions: set up once, with the page's state and the ways back into the page.
import { showToast } from '#components/toast'
import { workerName } from '#sanluong/core/names'
import { _loKeyOf } from '#sanluong/core/lot-key'
import { _canViewScope, _coPhanDoi, _isAdminRole, _isSlAdmin, _myDois, _myTos, inScope } from '#sanluong/rights'
import type { Lot } from '#records/lots'
import type { Plot } from '#records/plots'
import { modules, publish } from '#utils/modules'
import { context, getPlots } from './garden-context'
import { callTab, switchTab } from '#sanluong/frame'
import { codeOf, plotAlerts } from './map/map-plots'
import { _bpEnsureInit, _nvEnsureInit } from './set-ups'
import { openAlert, openCatalogLot, openLotPanels, openNewAlert, goLoMap } from './ways'

let ready = false

/** False while the dossier's module has not come: a later call tries again. */
export function _ensureDossier() {
  if (ready) return true
  if (!modules.SanluongDossier) return false
  modules.SanluongDossier.init({
    ...context('getPlots getLos getPcs loKey doiName toName'),
    workerName,
    userName,
    yieldOf,
    yieldAll: () => modules._loYield ?? {},
    alertsOf: plotAlerts,
    canViewPc: _canViewScope,
    pcInScope: inScope,
    canEditLo,
    isAdmin: _isAdminRole,
    actions,
  })
  modules.SanluongCondition?.init(context('db loKey getCurrentUser'))
  const withFiles = context('db storage loKey getCurrentUser')
  modules.SanluongMonitoring?.init(withFiles)
  _bpEnsureInit()
  _nvEnsureInit()
  modules.SanluongLoDocs?.init(withFiles)
  modules.SanluongSoDat?.init(withFiles)
  return (ready = true)
}

/** Opens a lot's dossier; without the module, the lot in the catalog. */
export function openLoDossier(codeOrPlot: string | Plot, tab?: string) {
  if (!_ensureDossier()) return openCatalogLot(typeof codeOrPlot === 'string' ? codeOrPlot : codeOf(codeOrPlot))
  void modules.loadLoYield?.()
  // From a list it may be opened before the map has come.
  if (!getPlots().length)
    modules.EudrPlots?.ensureLoaded().then(
      () => modules.SanluongDossier?.refresh(),
      () => {},
    )
  modules.SanluongDossier!.open(codeOrPlot, tab)
}

/** May the person record a lot's condition or an inspection there? */
function canEditLo(lot: { doiId?: string; toId?: string } | null | undefined) {
  if (modules.__RO_ACTIVE__) return false
  if (modules.CAN_EDIT || _isSlAdmin()) return true
  return _coPhanDoi() && (_myDois().includes(lot?.doiId || '\0') || _myTos().includes(lot?.toId || '\0'))
}

function userName(uid?: string) {
  const user = modules.currentUser
  if (!uid) return ''
  if (uid === user?.id) return user.name || user.hoTen || user.username || ''
  const other = modules._permUsers?.find(({ id }) => id === uid)
  return other?.name || other?.hoTen || other?.username || ''
}

function yieldOf(code: string, key: string) {
  const asOf = modules._loYieldAsOf ?? ''
  if (!modules._loYieldLoaded) {
    void modules.loadLoYield?.()
    return { loading: true, asOf }
  }
  const table = modules._loYield ?? {}
  const found = table[code] ?? Object.entries(table).find(([one]) => _loKeyOf(one) === key)?.[1]
  return found ? { ...found, ns: found.nangsuat ?? 0, asOf } : { qk: 0, ns: 0, asOf }
}

const actions = {
  goMap: goLoMap,
  openCatalog: openCatalogLot,
  openPc: openLotPanels,
  openYield: () => switchTab('sanluong'),
  openSoDat: () => switchTab('sodat'),
  newAlert: openNewAlert,
  openAlert,
  editLo(id: Lot['idvc_danhmuc_lo'] | null, code: string) {
    if (id) return callTab('lo', 'openLoForm', id)
    showToast(`Lô "${code}" chỉ có trên bản đồ, chưa có trong danh mục — dùng “⬇ Đồng bộ từ bản đồ” để tạo.`, 'info')
  },
}

publish({ openLoDossier, _ensureDossier })
declare module '#utils/modules' {
  interface Modules {
    openLoDossier: typeof openLoDossier
  }
}
