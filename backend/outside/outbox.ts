// Where letters and push messages go while no real service is set: administrators read them in `outbox`.
import type { Backend } from '#backend/services'
import { OUTBOX, type OutboxMessage } from '#records/outbox'

const MAX_KEPT = 500

export function putInOutbox({ documents }: Backend, message: Omit<OutboxMessage, 'at'>) {
  documents.add(OUTBOX, { ...message, at: new Date() })
  const count = documents.count(OUTBOX)
  if (count <= MAX_KEPT) return
  const oldest = documents.list(OUTBOX, { orderBy: 'at', limit: count - MAX_KEPT })
  documents.commit(oldest.map(({ path }) => ({ delete: path })))
}
