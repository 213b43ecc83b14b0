// The counts of open alerts on the tabs, from the start of the page on.
import { redraw } from '#components/screens'
import { modules, publish } from '#utils/modules'

export function updateAlertBadge() {
  const count = modules.SanluongAlerts?.getActive().length ?? 0
  for (const id of ['alertTabBadge', 'alertGroupBadge']) {
    const badge = document.getElementById(id)
    if (!badge) continue
    badge.textContent = count ? String(count) : ''
    badge.hidden = !count
  }
}

/** After each step: the badges, the list when it is in sight, the colours of the map, an open dossier. */
export function onAlertChange() {
  updateAlertBadge()
  redraw()
  modules.SanluongMap?.refresh()
  modules.SanluongDossier?.refresh()
}

/** The lists of the alert screens are drawn from the catalogs: a redraw fills them. */
export const fillAlertUI = redraw

publish({ fillAlertUI, onAlertChange, updateAlertBadge })
declare module '#utils/modules' {
  interface Modules {
    fillAlertUI: typeof fillAlertUI
    onAlertChange: typeof onAlertChange
    updateAlertBadge: typeof updateAlertBadge
  }
}
