// Garden mode: what the page does when one of its tabs is opened, and what the map asks of the page.
import { redraw } from '#components/screens'
import type { SiteLayer } from '#components/sites'
import { showToast } from '#components/toast'
import type { Alert } from '#sanluong/alerts/alerts'
import { doiName } from '#sanluong/core/names'
import { TOS } from '#sanluong/page'
import { _isAdminRole, mayWrite } from '#sanluong/rights'
import type {} from '#sanluong/map/map-layers'
import type { Plot } from '#records/plots'
import { db } from '#utils/db'
import { modules, publish } from '#utils/modules'
import { context } from '#sanluong/garden-context'
import { _ensureDossier, openLoDossier } from '#sanluong/dossier-opening'
import { onOpening } from './frame'
import { renderMapKpis } from '#sanluong/map/map-kpis'
import { codeOf, plotAlerts, slHasAlert, slStatusKey } from '#sanluong/map/map-plots'
import * as setUps from '#sanluong/set-ups'
import { openAlert, openCatalogLot, openLotPanels, openNewAlert } from '#sanluong/ways'
import '#sanluong/tracking-workbooks'

/** Carries out an action that somebody chose on a lot of the map. */
export function slOpenFromMap(plot: Plot, action: string) {
  const code = codeOf(plot)
  if (action === 'detail') return openLoDossier(plot)
  if (action === 'cn') return openLoDossier(plot, 'phancao')
  if (action === 'pc') return openLotPanels(code)
  if (action === 'alert') return openNewAlert(code, plot.name)
  if (action === 'handle') return handleAlert(plot)
  return openCatalogLot(code || plot.name)
}

/** The most urgent one: overdue, then those that somebody works on. */
function handleAlert(plot: Plot) {
  const late = (alert: Alert) => !!modules.SanluongAlerts?.isOverdue(alert)
  const rank = (alert: Alert) => (late(alert) ? 0 : /^(inprogress|pending)$/.test(alert.status) ? 1 : 2)
  const [first] = plotAlerts(plot).sort((a, b) => rank(a) - rank(b))
  if (first) return openAlert(first.id)
  showToast('Lô này chưa có cảnh báo để xử lý — dùng "Báo cảnh báo" để tạo.', 'info')
}

/** Keeps the places of cameras and sites; an auditor only sees them. */
const keepsPlaces = () => _isAdminRole() && mayWrite()

function openMap() {
  const user = () => modules.currentUser
  const canEdit = () => !!modules.CAN_EDIT
  const tos = () => TOS
  renderMapKpis()
  modules.fillThemeSelect?.()
  modules.SanluongMap?.init({
    statusKey: slStatusKey,
    onOpen: slOpenFromMap,
    hasAlert: slHasAlert,
    yieldOf: (plot) => modules.slYieldOf?.(plot),
    onClick: () => void modules.loadLoYield?.(),
  })
  setTimeout(() => modules.SanluongMap?.invalidate(), 120) // its box has just become visible
  void modules.SanluongCameras?.init({ canEdit: keepsPlaces, user })
  void modules.SanluongDiemTN?.init({ canEdit, user, tos, doiName })
  modules.SanluongLoTrinhXe?.init({ canView: () => !!modules._coQuyenLoTrinhXe?.() })
  if (modules.TruSo && !modules.__slTruSo)
    publish({
      __slTruSo: modules.TruSo.ganLeaflet({
        db: () => db,
        getMap: () => modules.SanluongMap?.getMap(),
        btnId: 'mlTruSo',
        canEdit: keepsPlaces,
        me: user,
        key: 'sl',
      }),
    })
  document.getElementById('mlTruSoSua')?.toggleAttribute('hidden', !keepsPlaces())
  modules.EudrPlots?.ensureLoaded().then(redraw, () => {})
  void modules.loadLoYield?.()
}

const afterDossier = (open: () => unknown) => () => {
  _ensureDossier()
  return open()
}

onOpening({
  map: openMap,
  vcxe: () => modules.SanluongVanChuyen?.init(context('db getDois')),
  vctong: afterDossier(setUps.initVcTong),
  sodat: afterDossier(setUps.initSoDat),
  tracuu: afterDossier(setUps.initTraCuu),
  datdai: afterDossier(setUps.initDatDai),
  quyhoach: afterDossier(setUps.initQuyHoach),
  dubao: afterDossier(setUps.initDuBao),
  theodoi: afterDossier(setUps.initTheoDoi),
  bonphan: setUps.initBonPhan,
  nongvu: setUps.initNongVu,
})

declare module '#utils/modules' {
  interface Modules {
    /** The layer of the company's sites on the garden map. */
    __slTruSo: SiteLayer
  }
}
