// Why a contract or a delivery is refused: what was declared of it, or has left by it, stays.
import { hasLeft, instructionSettled, orderSettled } from '#eudr/settled'
import { CONTAINERS } from '#records/containers'
import { INSTRUCTION_FIELDS, INSTRUCTIONS, ORDER_FIELDS, ORDERS } from '#records/orders'
import { twins } from '#backend/rules/codes'
import type { Ask, Rules } from '#backend/rules/index'
import { changed } from '#backend/rules/people'
import { holdsAll, insist } from '#backend/rules/refusal'
import { keepsSettled } from '#backend/rules/settled'
import { isByPartner, keepsCompanys, ofBoth } from './partner-records'
import { mayTrace } from './traceability-rights'

/** By its sales channel the job `delivery-contracts` shows or hides the gardens. `by`: how containers name the record. */
const leavesGardens = (by: 'orderId' | 'diId') => (ask: Ask) => {
  const { id, earlier, find } = ask
  const isOther = changed(ask).some((name) => name === 'channel' || name === 'orderId')
  const packed = isOther ? find(CONTAINERS, by, '==', id).find((doc) => !isByPartner({ doc, earlier })) : undefined
  return insist(!packed, `Công ty đã đóng container ${String(packed?.containerCode)}: nhờ công ty đổi kênh bán.`)
}

/** A partner may number its contracts as the company does. */
function hasOwnNumber(ask: Ask) {
  const ownerOf = (one: Ask['next']) => one?.tollPartnerId || ''
  const twin = twins(ask, ORDERS, 'orderCode', true).find((one) => ownerOf(one) === ownerOf(ask.next))
  return insist(!twin, `Đã có hợp đồng ${String(twin?.orderCode)}.`)
}

const contract = {
  'what a statement declares of it stays': (ask: Ask) => keepsSettled(ask, orderSettled),
  'it is there as long as goods have left by it': ({ id, next, find }: Ask) =>
    !!next ||
    insist(!find(CONTAINERS, 'orderId', '==', id).some(hasLeft), 'Hợp đồng đã có container xuất: phải giữ lại.'),
  'its number is given once': hasOwnNumber,
}
const delivery = {
  'what was declared of it, or has left by it, stays': (ask: Ask) => keepsSettled(ask, instructionSettled),
}
const ofPartner = (by: 'orderId' | 'diId') => ({
  'what the company wrote stays': keepsCompanys,
  'it opens no gardens of what the company packed': leavesGardens(by),
})

export const rules: Rules = {
  [ORDERS]: {
    holds: ORDER_FIELDS,
    ...ofBoth(
      holdsAll({ 'he works on contracts': (ask) => mayTrace(ask, 'orders'), ...contract }),
      holdsAll({ ...ofPartner('orderId'), ...contract }),
    ),
  },
  [INSTRUCTIONS]: {
    holds: INSTRUCTION_FIELDS,
    ...ofBoth(
      holdsAll({ 'he works on deliveries': (ask) => mayTrace(ask, 'delivery'), ...delivery }),
      holdsAll({ ...ofPartner('diId'), ...delivery }),
    ),
  },
}
