// "Lịch nông vụ": the farming calendar.
import { redraw } from '#components/screens'
import { prepare as prepareYear, SanluongNongVu } from '#sanluong/farming/calendar'
import { _nvEnsureInit, plotsThen } from '#sanluong/set-ups'

export { view } from '#sanluong/farming/screen'

export function prepare() {
  _nvEnsureInit()
  return prepareYear()
}

export function open() {
  _nvEnsureInit()
  plotsThen(redraw)
  return SanluongNongVu.open()
}
