// A delivery that gets another contract takes its containers along, as long as they have not left: buyers read the
// containers of their contract, and strangers see the gardens as its sales channel has it. Both name a contract as it is called now.
import { isDeepStrictEqual } from 'node:util'
import { reader } from '#backend/rules/reader'
import { one } from '#backend/trace/records'
import { profileOf } from '#eudr/channel-profiles'
import { containerSettled, instructionSettled } from '#eudr/settled'
import { type ChannelConfig, CHANNELS } from '#records/channels'
import { type Container, CONTAINERS } from '#records/containers'
import { type Instruction, INSTRUCTIONS, type Order, ORDERS } from '#records/orders'
import { onWrite } from './index'

onWrite(INSTRUCTIONS, ({ backend: { documents }, id, before, after }) => {
  const [was, is] = [before, after] as (Instruction | null)[]
  // One that was deleted and written anew has its containers still.
  if (!is || (was && (was.orderId || '') === (is.orderId || ''))) return
  const { earlier: find } = reader(documents)
  const order = one<Omit<Order, 'id'>>(documents, ORDERS, is.orderId)
  const channel = profileOf(documents.get<ChannelConfig>(CHANNELS), order?.channel ?? is.channel)
  const fields = {
    orderId: is.orderId ?? '',
    orderCode: order?.orderCode ?? is.orderCode ?? '',
    channel: channel.key,
    publicTraceGeo: channel.publicTraceGeo !== false,
  }
  for (const container of find(CONTAINERS, 'diId', '==', id) as unknown as Container[])
    if (!containerSettled(container, find) && !isDeepStrictEqual({ ...container, ...fields }, container))
      documents.update(`${CONTAINERS}/${container.id}`, fields)
})

/** The laboratory's papers and the lists name buyer and contract as the delivery does. */
onWrite(ORDERS, ({ backend: { documents }, id, before, after }) => {
  const [was, is] = [before, after] as (Order | null)[]
  if (!was || !is || (was.orderCode === is.orderCode && was.buyerName === is.buyerName)) return
  const { orderCode = '', buyerName = '' } = is
  const { earlier: find } = reader(documents)
  for (const delivery of find(INSTRUCTIONS, 'orderId', '==', id) as unknown as Instruction[])
    if (!instructionSettled(delivery, find))
      documents.update(`${INSTRUCTIONS}/${delivery.id}`, { orderCode, buyerName })
  for (const container of find(CONTAINERS, 'orderId', '==', id) as unknown as Container[])
    if (!containerSettled(container, find)) documents.update(`${CONTAINERS}/${container.id}`, { orderCode })
})
