// Tokens and messages of push: everybody's own.
import type { Ask, Rules } from './index'
import { isAdmin, isOwn, mayWrite, partnerOf, staff } from './people'

const tokens = {
  read: (ask: Ask) => isAdmin(ask) || isOwn(ask),
  write: (ask: Ask) => isOwn(ask) && mayWrite(ask),
}

export const rules: Rules = {
  user_fcm_tokens: tokens,
  fcm_tokens: tokens,
  pushInbox: { read: (ask) => isOwn(ask) && (!!staff(ask) || !!partnerOf(ask)), write: () => false },
}
