// What is drawn or done once lists have come that the tab in front does not wait for.
import { loadPc } from '#sanluong/catalogs'
import { frame } from '#sanluong/frame'
import { PCS } from '#sanluong/page'
import { modules } from '#utils/modules'
import { notify } from '#utils/notify'

const soon = (work: Promise<unknown> | undefined, then: () => unknown) => void work?.then(then).catch(() => {})
/** Once the map's lots are there, also where no tab with a map has been opened yet. */
export const whenPlotsRead = (then: () => unknown) => soon(modules.EudrPlots?.ensureLoaded(), then)
/** Once the tapping panels are there, for tabs that draw without them meanwhile. */
export const whenPanelsRead = (then: () => unknown) => PCS.length || soon(loadPc(), then)

/**
 * Before something that rests on more than the tab where it is pressed: the person is told, and gets it as soon as that
 * has come. Undefined when nothing is missing.
 */
export function tellStillComing(tab?: string) {
  const coming = frame.readyFor(tab)
  if (coming) notify('Đang nạp dữ liệu vườn cây, chờ chút…', 'info')
  return coming
}
