// "Quy hoạch SDĐ": which parts of which lots go to other uses, and when.
import { SanluongQuyHoach } from '#sanluong/planning/planning'

export { view } from '#sanluong/planning/planning-tab'

export function open() {
  return SanluongQuyHoach.open()
}
