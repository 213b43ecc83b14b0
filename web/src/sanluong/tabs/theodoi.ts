// "Theo dõi tiến độ": the year's yield against the curve that it should follow.
import { _ensureDossier } from '#sanluong/dossier-opening'
import { panelsThen } from '#sanluong/when-read'
import { SanluongTheoDoi } from '#sanluong/tracking/tracking'

export { view } from '#sanluong/tracking/tracking-tab'

export function open() {
  _ensureDossier()
  panelsThen(() => SanluongTheoDoi.render())
  return SanluongTheoDoi.open()
}
