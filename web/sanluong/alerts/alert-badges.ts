// The counts of open alerts on the tabs, from the start of the page on.
import { redraw } from '#components/screens'
import { publish } from '#utils/modules'
import { changed, onChanged } from '#utils/news'
import { SanluongAlerts } from './alerts'

export function updateAlertBadge() {
  const count = SanluongAlerts.getActive().length
  for (const id of ['alertTabBadge', 'alertGroupBadge']) {
    const badge = document.getElementById(id)
    if (!badge) continue
    badge.textContent = count ? String(count) : ''
    badge.hidden = !count
  }
}

/** Told by the alerts after each step. */
export const onAlertChange = () => changed('gardenAlerts')
onChanged('gardenAlerts', () => {
  updateAlertBadge()
  redraw()
})

/** The lists of the alert screens are drawn from the catalogs: a redraw fills them. */
const fillAlertUI = redraw

publish({ fillAlertUI, onAlertChange, updateAlertBadge })
declare module '#utils/news' {
  interface News {
    /** Somebody took a step on an alert of a lot; the open ones have been read again. */
    gardenAlerts: void
  }
}
