// "Giám sát & Hiện trạng": visits and inventories of all lots.
import { SanluongVcTong } from '#sanluong/overview/overview'
import { whenPlotsRead } from '#sanluong/when-read'

export { view } from '#sanluong/overview/overview-tab'

export function open() {
  whenPlotsRead(() => SanluongVcTong.render())
  return SanluongVcTong.open()
}
