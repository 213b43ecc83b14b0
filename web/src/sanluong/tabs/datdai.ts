// "Tổng hợp đất đai": land and garden of the company.
import { _ensureDossier } from '#sanluong/dossier-opening'
import { SanluongDashDatDai } from '#sanluong/land-summary/land-summary'
import { plotsThen } from '#sanluong/when-read'

export { view } from '#sanluong/land-summary/summary-tab'

export function open() {
  _ensureDossier()
  plotsThen(() => SanluongDashDatDai.render())
  return SanluongDashDatDai.open()
}
