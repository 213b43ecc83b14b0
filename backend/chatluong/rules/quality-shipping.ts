// Delivery instructions and the books of quality certificates.
import type { Declaration } from '#records/declaration'
import {
  CERTIFICATES_LATEX,
  CERTIFICATES_SVR,
  LATEX_CERTIFICATE_FIELDS,
  SHIPPING_ORDER_FIELDS,
  SHIPPING_ORDERS,
  type ShippingOrder,
  SVR_CERTIFICATE_FIELDS,
} from '#records/quality-shipping'
import { nextStatus, statusOf } from '#chatluong/shipping/core/order-status'
import { lotNames } from '#chatluong/terms/core/lot-identity'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { changed, isAdmin } from '#backend/rules/people'
import { holdsAll, insist, noFault } from '#backend/rules/refusal'
import { type Certificate, issueFault } from './issued-certificates'
import { comesBack, intoTrash, labRecord, worksInLab } from './laboratory'

/** An order gets one line, when its certificate is issued. It is never changed; administrators take it out, and bring it back. */
const book = (name: string, holds: Declaration): Rule => ({
  holds,
  read: labRecord.read,
  write(ask) {
    const { doc, next, find } = ask
    // Whoever is outside the laboratory is refused here without a sentence; the explanations below
    // are for those who work in it.
    if (!worksInLab(ask)) return false
    if (doc || !next || comesBack(name, ask))
      return insist(isAdmin(ask), 'Chứng chỉ đã cấp: nhờ quản trị viên xóa hoặc khôi phục.')
    // Only a new line gets this far: a change, a deletion and a return from the trash have left
    // above. The search covers the book `name` alone, by the id of the order.
    const isFirst = !find(name, 'shippingOrderId', '==', next.shippingOrderId).length
    // A second line for the same order is refused before `issueFault` looks at the certificate, so
    // the user reads about the duplicate first.
    return noFault(isFirst ? issueFault(ask, next as unknown as Certificate) : 'chỉ thị này đã có chứng chỉ.')
  },
})

/** What the certificate says of itself. */
const ISSUED = ['certNo', 'certDate', 'certRecipient']
/** Its lots are judged with the line that it gets in the book. */
const hasLine = ({ id, stored }: Ask) =>
  [CERTIFICATES_SVR, CERTIFICATES_LATEX].some((name) => stored(name).some((line) => line.shippingOrderId === id))

/**
 * A new order has no `doc` and a deleted one no `next`; the empty object stands in, so that both
 * sides yield a status.
 */
const statusesOf = ({ doc, next }: Ask<ShippingOrder>) => [statusOf(doc ?? {}), statusOf(next ?? {})] as const

/**
 * In `rules` this stands beside the exception for administrators, not inside it, so it binds them
 * too.
 */
function hasPassed(ask: Ask<ShippingOrder>) {
  const [from, to] = statusesOf(ask)
  // The failed lots are read from the stored order, not from the one being written. With none of
  // them the text is empty and `insist` lets the step pass.
  const failed = from === 'certified' && to === 'signed' ? lotNames(ask.doc?.failedLots ?? []).join(', ') : ''
  const words = `Sau khi cấp chứng chỉ, lô ${failed} không đạt: lập chỉ thị mới với các lô đạt rồi cấp lại.`
  return insist(!failed, words)
}

/** Administrators correct what was issued. */
const keepsIssued = holdsAll<Ask<ShippingOrder>>({
  'once it is certified it is not deleted': (ask) =>
    insist(
      ask.next || statusesOf(ask)[0] === 'pending',
      'Chỉ thị đã cấp chứng chỉ hoặc đã giao: nhờ quản trị viên xóa.',
    ),
  'with its certificate it gets a line in the book': (ask) =>
    insist(
      statusesOf(ask).join() !== 'pending,certified' || hasLine(ask),
      'Chứng chỉ cấp bằng nút "Cấp CC" của chỉ thị.',
    ),
  'it goes on step by step': (ask) => {
    const { doc: was, next: is } = ask
    const [from, to] = statusesOf(ask)
    // An order may keep its status, take the one that `nextStatus` gives, or go straight from
    // pending to certified. For a new order the second entry is null, and unless it starts as
    // pending the third is false; neither matches a status.
    const ways = [from, was && nextStatus(was), from === 'pending' && 'certified']
    // Deletions pass here, because the first condition of `keepsIssued` judges them.
    return insist(!is || ways.includes(to), 'Chỉ thị này đã đổi trạng thái trên máy khác: tải lại rồi xem.')
  },
  'its certificate keeps number, day and recipient': (ask) =>
    insist(
      !ask.next || statusesOf(ask)[0] === 'pending' || !changed(ask).some((name) => ISSUED.includes(name)),
      'Chứng chỉ đã cấp giữ số, ngày và người nhận: nhờ quản trị viên sửa.',
    ),
})

export const rules: Rules = {
  [SHIPPING_ORDERS]: intoTrash(SHIPPING_ORDERS, {
    holds: SHIPPING_ORDER_FIELDS,
    read: labRecord.read,
    write: holdsAll<Ask<ShippingOrder>>({
      'whoever works in the laboratory writes it': worksInLab,
      'lots that have failed since are not signed for': hasPassed,
      'what was issued stays': (ask) => isAdmin(ask) || comesBack(SHIPPING_ORDERS, ask) || keepsIssued(ask),
    }),
  }),
  [CERTIFICATES_SVR]: book(CERTIFICATES_SVR, SVR_CERTIFICATE_FIELDS),
  [CERTIFICATES_LATEX]: book(CERTIFICATES_LATEX, LATEX_CERTIFICATE_FIELDS),
}
