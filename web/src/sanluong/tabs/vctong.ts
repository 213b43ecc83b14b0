// "Giám sát & Hiện trạng": visits and inventories of all lots.
import { _ensureDossier } from '#sanluong/dossier-opening'
import { SanluongVcTong } from '#sanluong/overview/overview'
import { plotsThen } from '#sanluong/when-read'

export { view } from '#sanluong/overview/overview-tab'

export function open() {
  _ensureDossier()
  plotsThen(() => SanluongVcTong.render())
  return SanluongVcTong.open()
}
