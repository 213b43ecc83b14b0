// "Sổ đất (pháp lý)": land titles with their lots, scans and legal boundaries.
import { SanluongSoDatTab } from '#sanluong/land-titles/title-tab'
import { plotsThen } from '#sanluong/when-read'

export { view } from '#sanluong/land-titles/title-tab'

export function open() {
  plotsThen(() => SanluongSoDatTab.render())
  return SanluongSoDatTab.open()
}
