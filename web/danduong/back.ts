// The phone's Back closes the sheet with the destination or its ways, and asks before it ends guidance: it left the page.
import { onBack } from '#components/page/back-button'
import { ask } from '#components/dialog'
import { onDrawn } from '#components/page/drawing'
import { modules } from '#utils/modules'
import { page } from './page'

let release: (() => void) | undefined

async function goBack() {
  if (page.isNavigating) {
    if (!(await ask({ title: 'Dừng dẫn đường?', yes: 'Dừng', no: 'Đi tiếp' })) || !page.isNavigating) return
  } else if (page.optionsOpen) return modules.closeRouteOptions?.()
  modules.cancelNavigation?.()
}

/** As long as something lies above the map. */
export const watchBack = () =>
  onDrawn(() => {
    const isOpen = page.isNavigating || page.optionsOpen || page.navPanelOpen
    if (isOpen) release ??= onBack(goBack)
    else {
      release?.()
      release = undefined
    }
  })
