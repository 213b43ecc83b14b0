// Delivery instructions and the books of quality certificates.
import type { Declaration } from '#records/declaration'
import {
  CERTIFICATES_LATEX,
  CERTIFICATES_SVR,
  LATEX_CERTIFICATE_HELD,
  SHIPPING_ORDER_HELD,
  SHIPPING_ORDERS,
  type ShippingOrder,
  type ShippingStatus,
  SVR_CERTIFICATE_HELD,
} from '#records/quality-shipping'
import { nextStatus, statusOf } from '#chatluong/shipping/core/order-status'
import { namesOf } from '#chatluong/terms/core/lot-identity'
import { type Condition, meets } from '#backend/rules/conditions'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { changed, isAdmin } from '#backend/rules/people'
import { insist } from '#backend/rules/refusal'
import { type Certificate, issueFault } from './issued-certificates'
import { comesBack, intoTrash, record, worksInLab } from './laboratory'

/** An order gets one line, when its certificate is issued. It is never changed; administrators take it out, and bring it back. */
const book = (name: string, holds: Declaration): Rule => ({
  holds,
  read: record.read,
  write(ask) {
    const { doc, next, find } = ask
    if (!worksInLab(ask)) return false
    if (doc || !next || comesBack(name, ask))
      return insist(isAdmin(ask), 'Chứng chỉ đã cấp: nhờ quản trị viên xóa hoặc khôi phục.')
    const isFirst = !find(name, 'shippingOrderId', '==', next.shippingOrderId).length
    const fault = isFirst ? issueFault(ask, next as unknown as Certificate) : 'chỉ thị này đã có chứng chỉ.'
    return insist(!fault, fault)
  },
})

/** What the certificate says of itself. */
const ISSUED = ['certNo', 'certDate', 'certRecipient']
/** Its lots are judged with the line that it gets in the book. */
const hasLine = ({ id, stored }: Ask) =>
  [CERTIFICATES_SVR, CERTIFICATES_LATEX].some((name) => stored(name).some((line) => line.shippingOrderId === id))

interface Step {
  was: ShippingOrder | null
  is: ShippingOrder | null
  /** "pending" before there was any. */
  from: ShippingStatus
  to: ShippingStatus
}
const stepOf = ({ doc, next }: Ask): Step => {
  const [was, is] = [doc, next] as unknown as (ShippingOrder | null)[]
  return { was: was!, is: is!, from: statusOf(was ?? {}), to: statusOf(is ?? {}) }
}

/** The way of an order. */
const ORDER: readonly Condition<Step>[] = [
  ({ was, from, to }) =>
    !!was?.failedLots?.length &&
    from === 'certified' &&
    to === 'signed' &&
    `Sau khi cấp chứng chỉ, lô ${namesOf(was.failedLots).join(', ')} không đạt: lập chỉ thị mới với các lô đạt rồi cấp lại.`,
]
/** The same for all but administrators, who correct what was issued. */
const STEPS: readonly Condition<Step>[] = [
  ({ is, from }) => !is && from !== 'pending' && 'Chỉ thị đã cấp chứng chỉ hoặc đã giao: nhờ quản trị viên xóa.',
  ({ is, from, to }, ask) =>
    !!is && from === 'pending' && to === 'certified' && !hasLine(ask) && 'Chứng chỉ cấp bằng nút "Cấp CC" của chỉ thị.',
  ({ was, is, from, to }) =>
    !!is &&
    ![from, was && nextStatus(was), from === 'pending' && 'certified'].includes(to) &&
    'Chỉ thị này đã đổi trạng thái trên máy khác: tải lại rồi xem.',
  ({ is, from }, ask) =>
    !!is &&
    from !== 'pending' &&
    changed(ask).some((name) => ISSUED.includes(name)) &&
    'Chứng chỉ đã cấp giữ số, ngày và người nhận: nhờ quản trị viên sửa.',
]

export const rules: Rules = {
  [SHIPPING_ORDERS]: intoTrash(SHIPPING_ORDERS, {
    holds: SHIPPING_ORDER_HELD,
    read: record.read,
    write: (ask) =>
      worksInLab(ask) &&
      meets(stepOf(ask), ask, ORDER) &&
      (isAdmin(ask) || comesBack(SHIPPING_ORDERS, ask) || meets(stepOf(ask), ask, STEPS)),
  }),
  [CERTIFICATES_SVR]: book(CERTIFICATES_SVR, SVR_CERTIFICATE_HELD),
  [CERTIFICATES_LATEX]: book(CERTIFICATES_LATEX, LATEX_CERTIFICATE_HELD),
}
