// What is drawn again once lists have come that a tab does not wait for.
import { loadPc } from '#sanluong/catalogs'
import { PCS } from '#sanluong/page'
import { modules } from '#utils/modules'

const soon = (work: Promise<unknown> | undefined, then: () => unknown) => void work?.then(then).catch(() => {})
/** Once the map's lots are there, also where no tab with a map has been opened yet. */
export const plotsThen = (then: () => unknown) => soon(modules.EudrPlots?.ensureLoaded(), then)
/** Once the tapping panels are there, for tabs that draw without them meanwhile. */
export const panelsThen = (then: () => unknown) => PCS.length || soon(loadPc(), then)
