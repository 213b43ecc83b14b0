// Settings of the whole suite, and what the stand-ins for outside services keep.
import { SIGNING_SETTINGS } from '#records/signing'
import type { Rules } from './index'
import { isIsoAdmin } from './iso'
import { isAdmin, staff } from './people'

export const rules: Rules = {
  appConfig: {
    read: (ask) => !!staff(ask),
    write: (ask) => isAdmin(ask) || (`appConfig/${ask.id}` === SIGNING_SETTINGS && isIsoAdmin(ask)),
  },
  /** Holds people's codes: not for auditors. */
  outbox: { read: isAdmin, write: () => false },
}
