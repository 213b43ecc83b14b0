// "Tra cứu & Thống kê": lots by any of their fields.
import { SanluongTraCuu } from '#sanluong/lot-query/lot-query'
import { whenPlotsRead } from '#sanluong/when-read'

export { view } from '#sanluong/lot-query/query-tab'

export function open() {
  whenPlotsRead(() => {})
  return SanluongTraCuu.open()
}
