// Handwritten signatures and how the signing service knows people.
import { SIGNER_IDENTITY, USER_SIGNATURES } from '#records/signing'
import type { Rules } from './index'
import { isAdmin, isOwn, mayWrite, staff } from './people'

export const rules: Rules = {
  // Reports carry the signatures of others, but only their owner puts one there.
  [USER_SIGNATURES]: { read: (ask) => !!staff(ask), write: (ask) => mayWrite(ask) && (isOwn(ask) || isAdmin(ask)) },
  [SIGNER_IDENTITY]: { read: (ask) => isAdmin(ask) || isOwn(ask), write: (ask) => mayWrite(ask) && isOwn(ask) },
}
