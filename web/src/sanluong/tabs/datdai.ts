// "Tổng hợp đất đai": land and garden of the company.
import { SanluongDashDatDai } from '#sanluong/land-summary/land-summary'
import { whenPlotsRead } from '#sanluong/when-read'

export { view } from '#sanluong/land-summary/summary-tab'

export function open() {
  whenPlotsRead(() => SanluongDashDatDai.render())
  return SanluongDashDatDai.open()
}
