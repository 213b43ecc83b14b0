// "Giám sát & Hiện trạng": visits and inventories of all lots.
import { _ensureDossier } from '#sanluong/dossier-opening'
import { context } from '#sanluong/garden-context'
import { SanluongVcTong } from '#sanluong/overview/overview'
import { plotsThen } from '#sanluong/set-ups'

export { view } from '#sanluong/overview/overview-tab'

export function open() {
  _ensureDossier()
  SanluongVcTong.init(context('db getLos getTos getPlots doiName toName loKey openLo'))
  plotsThen(() => SanluongVcTong.render())
  return SanluongVcTong.open()
}
