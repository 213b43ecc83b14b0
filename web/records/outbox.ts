// Letters and push messages that the embedded back end did not really send.
import type { StoredDate } from './values'

export const OUTBOX = 'outbox'

export interface OutboxMessage {
  kind: 'mail' | 'push'
  /** E-mail addresses, or account ids for push messages. */
  to: string[]
  title: string
  text: string
  /** What a push message tells the page that gets it, with its `type`. */
  data?: Record<string, string>
  at: StoredDate
}
