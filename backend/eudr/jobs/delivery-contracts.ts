// A delivery that gets another contract takes its containers along, as long as they have not left: buyers read the
// containers of their contract, and strangers see the gardens as its sales channel has it. Both name a contract as it is called now.
import type { Backend } from '#backend/services'
import { readOne } from '#backend/eudr/trace/records'
import { profileOf } from '#eudr/channel-profiles'
import { containerSettled, instructionSettled } from '#eudr/settled'
import { type ChannelConfig, CHANNELS } from '#records/channels'
import { CONTAINERS } from '#records/containers'
import { type Instruction, INSTRUCTIONS, ORDERS } from '#records/orders'
import { correct } from '#backend/jobs/correct'
import { onChange, onWrite } from '#backend/jobs/index'

/** What a container says of the sales channel of its contract. */
function shownIn({ documents }: Pick<Backend, 'documents'>, key: unknown) {
  const channel = profileOf(documents.get<ChannelConfig>(CHANNELS), key)
  return { channel: channel.key, publicTraceGeo: channel.publicTraceGeo !== false }
}

function takeAlong(backend: Backend, id: string, delivery: Partial<Instruction>) {
  const order = readOne(backend.documents, ORDERS, delivery.orderId)
  const fields = {
    orderId: delivery.orderId ?? '',
    orderCode: order?.orderCode ?? delivery.orderCode ?? '',
    ...shownIn(backend, order?.channel ?? delivery.channel),
  }
  correct(backend.documents, CONTAINERS, { diId: id }, fields, containerSettled)
}

onWrite(INSTRUCTIONS, ({ backend, id, before, after }) => {
  // One that was deleted and written anew has its containers still.
  if (after && !(before && (before.orderId || '') === (after.orderId || ''))) takeAlong(backend, id, after)
})

/** It was packed on a page that had not heard of the delivery's new contract. */
onWrite(CONTAINERS, ({ backend, after, judged }) => {
  const delivery = judged && after?.diId ? readOne(backend.documents, INSTRUCTIONS, after.diId) : undefined
  if (delivery && (delivery.orderId || '') !== (after!.orderId || '')) takeAlong(backend, after!.diId!, delivery)
})

/** The laboratory's papers and the lists name buyer and contract as the delivery does. */
onChange(ORDERS, ['orderCode', 'buyerName', 'channel'], ({ backend, id, before, after }) => {
  const { documents } = backend
  const { orderCode = '', buyerName, channel } = after
  const named = { orderCode, ...(buyerName && { buyerName }), ...(channel && { channel }) }
  correct(documents, INSTRUCTIONS, { orderId: id }, named, instructionSettled)
  // A partner may have decided otherwise about the gardens of its goods.
  const shown = before.channel === channel ? {} : shownIn(backend, channel)
  correct(documents, CONTAINERS, { orderId: id }, { orderCode, ...shown }, containerSettled)
})
