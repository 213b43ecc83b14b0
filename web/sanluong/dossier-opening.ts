// The lot dossier and its companions: set up once, with the page's state and the ways back into the page.
import { showToast } from '#components/toast'
import { workerName } from '#sanluong/core/names'
import { _loKeyOf } from '#sanluong/core/lot-key'
import { SanluongDossier } from '#sanluong/dossier'
import { _permUsers } from '#sanluong/people'
import { _canViewScope, _coPhanDoi, _isAdminRole, _isSlAdmin, _myDois, _myTos, inScope } from '#sanluong/rights'
import type { Lot } from '#records/lots'
import type { Plot } from '#records/plots'
import { loadLoYield, lotYield } from '#sanluong/yield/lot-yield'
import { modules, publish } from '#utils/modules'
import { context, getPlots } from './garden-context'
import { callTab, switchTab } from '#sanluong/frame'
import { plotAlerts } from './map/map-plots'
import { openAlert, openCatalogLot, openLotPanels, openNewAlert, goLoMap } from './ways'

let ready = false

export function _ensureDossier() {
  if (ready) return true
  SanluongDossier.init({
    ...context('getPlots getLos getPcs loKey doiName toName'),
    workerName,
    userName,
    yieldOf,
    yieldAll: () => lotYield.table,
    alertsOf: plotAlerts,
    canViewPc: _canViewScope,
    pcInScope: inScope,
    canEditLo,
    isAdmin: _isAdminRole,
    actions,
  })
  return (ready = true)
}

export function openLoDossier(codeOrPlot: string | Plot, tab?: string) {
  _ensureDossier()
  void loadLoYield()
  // From a list it may be opened before the map has come.
  if (!getPlots().length)
    modules.EudrPlots?.ensureLoaded().then(
      () => SanluongDossier.refresh(),
      () => {},
    )
  SanluongDossier.open(codeOrPlot, tab)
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
  const other = _permUsers.find(({ id }) => id === uid)
  return other?.name || other?.hoTen || other?.username || ''
}

function yieldOf(code: string, key: string) {
  const { table, loaded, asOf } = lotYield
  if (!loaded) {
    void loadLoYield()
    return { loading: true, asOf }
  }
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
