// Garden mode behind its frame: what many tabs rest on, and what the map asks of the page.
import { loadMaps } from '#components/pictures/map'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { EudrPlots } from '#eudr/plots/plots'
import { onAlertChange } from '#sanluong/alerts/alert-badges'
import { type Alert, SanluongAlerts } from '#sanluong/alerts/alerts'
import { SanluongCameras } from '#sanluong/cameras/cameras'
import { SanluongMap } from '#sanluong/map/lot-map'
import { openSites } from '#sanluong/map/map-sites'
import { SanluongDiemTN } from '#sanluong/reception-places/reception-places'
import type { Plot } from '#records/plots'
import { SanluongLoTrinhXe } from '#sanluong/transport/vehicle-routes'
import { loadLoYield, readYieldTable } from '#sanluong/yield/lot-yield'
import { me } from '#utils/me'
import { openLoDossier } from '#sanluong/dossier-opening'
import { renderMapKpis } from '#sanluong/map/map-kpis'
import { plotCode } from '#sanluong/map/map-plots'
import { plotAlerts } from '#sanluong/map/plot-alerts'
import { openAlert, openCatalogLot, openLotPanels, openNewAlert } from '#sanluong/ways'
import '#sanluong/tracking-workbooks'

/** Carries out an action that somebody chose on a lot of the map. */
export function slOpenFromMap(plot: Plot, action: string) {
  const code = plotCode(plot)
  if (action === 'detail') return openLoDossier(plot)
  if (action === 'cn') return openLoDossier(plot, 'phancao')
  if (action === 'pc') return openLotPanels(code)
  if (action === 'alert') return openNewAlert(code, plot.name)
  if (action === 'handle') return handleAlert(plot)
  return openCatalogLot(code || plot.name)
}

/** The most urgent one: overdue, then those that somebody works on. */
function handleAlert(plot: Plot) {
  const late = (alert: Alert) => SanluongAlerts.isOverdue(alert)
  const rank = (alert: Alert) => (late(alert) ? 0 : /^(inprogress|pending)$/.test(alert.status) ? 1 : 2)
  const [first] = plotAlerts(plot).sort((a, b) => rank(a) - rank(b))
  if (first) return openAlert(first.id)
  showToast('Lô này chưa có cảnh báo để xử lý — dùng "Báo cảnh báo" để tạo.', 'info')
}

export function openMap() {
  renderMapKpis()
  SanluongMap.init({ onOpen: slOpenFromMap })
  setTimeout(SanluongMap.invalidate, 120) // its box has just become visible
  void SanluongCameras.init()
  void SanluongDiemTN.init()
  SanluongLoTrinhXe.init()
  openSites()
  EudrPlots.ensureLoaded().then(redraw, () => {})
  void loadLoYield()
}

/** What many tabs rest on, read before the first one opens. */
export async function readFirst() {
  readYieldTable().catch(() => {}) // map and yield tab begin with it, and tell of a failure
  SanluongAlerts.init({ getCurrentUser: () => me.record, onChange: onAlertChange })
  await SanluongAlerts.load()
  onAlertChange()
}

/** What the map needs comes while the person still chooses the mode. A failure is the map's own to tell. */
export function prepareMap() {
  for (const part of [loadMaps(), EudrPlots.ensureLoaded(), import('#sanluong/map/map-tab')]) part.catch(() => {})
}
