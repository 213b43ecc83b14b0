// Tokens and messages of push: everybody's own.
import type { Ask, Rules } from './index'
import { isAdmin, isOwn, isPartner } from './people'

const tokens = {
  read: (ask: Ask) => isAdmin(ask) || isOwn(ask),
  write: isOwn,
}

export const rules: Rules = {
  user_fcm_tokens: tokens,
  fcm_tokens: tokens,
  pushInbox: { read: isOwn, write: () => false, outsiders: isPartner },
}
