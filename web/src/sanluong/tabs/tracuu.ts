// "Tra cứu & Thống kê": lots by any of their fields.
import { _ensureDossier } from '#sanluong/dossier-opening'
import { switchTab } from '#sanluong/frame'
import { context } from '#sanluong/garden-context'
import { SanluongTraCuu } from '#sanluong/lot-query/lot-query'
import { plotsThen } from '#sanluong/set-ups'

export { view } from '#sanluong/lot-query/query-tab'

export function open() {
  _ensureDossier()
  SanluongTraCuu.init({
    ...context('getLos getPlots loKey doiName toName openLo'),
    goMapTab: () => switchTab('map'),
    backTab: () => switchTab('tracuu'),
  })
  plotsThen(() => {})
  return SanluongTraCuu.open()
}
