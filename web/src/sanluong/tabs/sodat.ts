// "Sổ đất (pháp lý)": land titles with their lots, scans and legal boundaries.
import { _ensureDossier } from '#sanluong/dossier-opening'
import { SanluongSoDatTab } from '#sanluong/land-titles/title-tab'
import { plotsThen } from '#sanluong/when-read'

export { view } from '#sanluong/land-titles/title-tab'

export function open() {
  _ensureDossier()
  plotsThen(() => SanluongSoDatTab.render())
  return SanluongSoDatTab.open()
}
