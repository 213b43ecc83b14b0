// "Dự báo & Tác động": the yield of the coming years while planning takes lot after lot.
import { SanluongDuBao } from '#sanluong/forecast/forecast'
import { SanluongQuyHoach } from '#sanluong/planning/planning'
import { panelsThen } from '#sanluong/when-read'
import { SanluongTheoDoi, thisYear } from '#sanluong/tracking/tracking'

export { view } from '#sanluong/forecast/forecast-tab'

export async function open() {
  await SanluongQuyHoach.open()
  panelsThen(() => SanluongDuBao.render())
  const year = thisYear()
  const known = [SanluongTheoDoi.taiThuc(year), SanluongTheoDoi.taiKH(year), SanluongTheoDoi.load(year)]
  Promise.all(known).then(
    () => SanluongDuBao.render(),
    () => {},
  )
  return SanluongDuBao.open()
}
