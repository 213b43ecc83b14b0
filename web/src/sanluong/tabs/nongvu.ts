// "Lịch nông vụ": the farming calendar.
import { redraw } from '#components/screens'
import { SanluongNongVu } from '#sanluong/farming/calendar'
import { plotsThen } from '#sanluong/when-read'

export { view } from '#sanluong/farming/screen'
export { prepare } from '#sanluong/farming/calendar'

export function open() {
  plotsThen(redraw)
  return SanluongNongVu.open()
}
