// "Dự báo & Tác động": the yield of the coming years while planning takes lot after lot.
import { readYears, SanluongDuBao } from '#sanluong/forecast/forecast'
import { SanluongQuyHoach } from '#sanluong/planning/planning'
import { whenPanelsRead } from '#sanluong/when-read'

export { view } from '#sanluong/forecast/forecast-tab'

export async function open() {
  await SanluongQuyHoach.open()
  whenPanelsRead(() => SanluongDuBao.render())
  readYears().then(
    () => SanluongDuBao.render(),
    () => {},
  )
  return SanluongDuBao.open()
}
