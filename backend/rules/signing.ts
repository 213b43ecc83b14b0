// Handwritten signatures and how the signing service knows people.
import { SIGNER_IDENTITY, USER_SIGNATURES } from '#records/signing'
import type { Rules } from './index'
import { isAdmin, isOwn } from './people'

export const rules: Rules = {
  // Whoever has the picture could put the hand of another under anything: pages sign with their own person's.
  [USER_SIGNATURES]: {
    read: (ask) => isAdmin(ask) || isOwn(ask),
    write: (ask) => isAdmin(ask) || isOwn(ask),
  },
  [SIGNER_IDENTITY]: { read: (ask) => isAdmin(ask) || isOwn(ask), write: isOwn },
}
