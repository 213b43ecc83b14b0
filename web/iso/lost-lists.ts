// For screens that gather from several of the page's lists: which of them could not be read, and another try.
import { nothing } from 'lit-html'
import { failure } from '#components/screens'
import { subscribeAuditPlans, subscribeDocs, subscribeNCRs, subscribeReadAcks, subscribeRecords } from './mirrors'
import { failed } from './page'

const lists = {
  docs: { name: 'tài liệu', again: subscribeDocs },
  acks: { name: 'xác nhận đã đọc', again: subscribeReadAcks },
  records: { name: 'hồ sơ', again: subscribeRecords },
  ncrs: { name: 'sự không phù hợp', again: subscribeNCRs },
  plans: { name: 'kế hoạch đánh giá', again: subscribeAuditPlans },
}
export const GATHERED = Object.keys(lists) as (keyof typeof lists)[]

export function lostLists() {
  const lost = GATHERED.filter((name) => failed.has(name)).map((name) => lists[name])
  if (!lost.length) return nothing
  return failure(
    `Không tải được: ${lost.map(({ name }) => name).join(', ')}.`,
    'Số liệu và việc bên dưới có thể thiếu.',
    () => lost.forEach(({ again }) => again()),
  )
}
