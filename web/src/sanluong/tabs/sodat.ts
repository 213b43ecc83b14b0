// "Sổ đất (pháp lý)": land titles with their lots, scans and legal boundaries.
import { SanluongSoDatTab } from '#sanluong/land-titles/title-tab'
import { whenPlotsRead } from '#sanluong/when-read'

export { view } from '#sanluong/land-titles/title-tab'

export function open() {
  whenPlotsRead(() => SanluongSoDatTab.render())
  return SanluongSoDatTab.open()
}
