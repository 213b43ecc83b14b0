// "Lịch nông vụ": the farming calendar.
import { redraw } from '#components/screens'
import { SanluongNongVu } from '#sanluong/farming/calendar'
import { whenPlotsRead } from '#sanluong/when-read'

export { view } from '#sanluong/farming/screen'
export { prepare } from '#sanluong/farming/calendar'

export function open() {
  whenPlotsRead(redraw)
  return SanluongNongVu.open()
}
