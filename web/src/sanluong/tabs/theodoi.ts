// "Theo dõi tiến độ": the year's yield against the curve that it should follow.
import { whenPanelsRead } from '#sanluong/when-read'
import { SanluongTheoDoi } from '#sanluong/tracking/tracking'

export { view } from '#sanluong/tracking/tracking-tab'

export function open() {
  whenPanelsRead(() => SanluongTheoDoi.render())
  return SanluongTheoDoi.open()
}
