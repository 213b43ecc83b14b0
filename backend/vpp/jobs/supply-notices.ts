// Sends what the office-supplies page has queued: into the bells of those whom it concerns, and to their phones.
import { sendPush } from '#backend/outside/push'
import type { Backend } from '#backend/services'
import { USER_NOTIFICATIONS, type UserNotification } from '#records/notices'
import { SUPPLY_NOTICES, SUPPLY_SUBSCRIPTIONS, type SupplyNotice } from '#records/supplies'
import { every, onWrite } from '#backend/jobs/index'

const decisions: Record<string, string> = {
  rejected: 'VPP_ORDER_REJECTED',
  returned: 'VPP_ORDER_REJECTED',
  ready: 'VPP_GOODS_READY',
}
const kinds: Record<SupplyNotice['type'], (notice: SupplyNotice) => string> = {
  NEW_SESSION: () => 'VPP_NEW_SESSION',
  GOODS_ARRIVED: () => 'VPP_GOODS_READY',
  ORDER_STATUS_CHANGE: ({ action = '' }) => decisions[action] ?? 'VPP_ORDER_APPROVED',
}

async function send(backend: Backend, id: string, notice: SupplyNotice) {
  const { documents } = backend
  const { type, message, sendToAll, userIds = [], sessionId = '', orderId = '', orderCode = '' } = notice
  const to = sendToAll
    ? documents.list(SUPPLY_SUBSCRIPTIONS, { where: [['active', '==', true]] }).map((one) => one.id)
    : [...new Set(userIds)].filter((uid) => /^[^/]+$/.test(uid))
  const { title, body } = message
  const entry = { title, body, type: kinds[type](notice), createdAt: new Date(), read: false }
  const place = `${SUPPLY_NOTICES}/${id}`
  // The mark and the entries are one commit: nobody finds the same notice twice in his bell.
  documents.commit([
    ...to.map((userId) => ({
      set: `${USER_NOTIFICATIONS}/${id}-${userId}`,
      data: { ...entry, userId, orderId, orderCode, sessionId } satisfies UserNotification,
    })),
    { update: place, data: { status: 'sent', sentAt: new Date(), sentTo: to.length } },
  ])
  try {
    await sendPush(backend, { to, title, body, data: { type, sessionId, orderId } })
  } catch (error) {
    // It stands in the bells; sent again, it would come twice to the phones that got it.
    documents.update(place, { pushError: String(error) })
    throw error
  }
}

const isWaiting = (notice: SupplyNotice | null): notice is SupplyNotice => notice?.status === 'pending'

onWrite(SUPPLY_NOTICES, ({ backend, id, after }) => (isWaiting(after) ? send(backend, id, after) : undefined))

/** What was queued just before the machine went off. */
every('supply-notices', 10, async (backend) => {
  const waiting = backend.documents.list(SUPPLY_NOTICES, { where: [['status', '==', 'pending']] })
  // One that cannot be sent keeps none of the others back.
  const ends = await Promise.allSettled(waiting.map(({ id, data }) => send(backend, id, data)))
  const failed = ends.find((one) => one.status === 'rejected')
  if (failed) throw failed.reason
})
