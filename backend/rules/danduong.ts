// What drivers share: tracks are added by whoever drove them, and stay as they are.
import { SHARED_ROUTES } from '#records/shared-routes'
import type { Rules } from './index'
import { isAdmin, mayWrite, staff } from './people'

export const rules: Rules = {
  [SHARED_ROUTES]: {
    read: (ask) => !!staff(ask),
    write: (ask) => mayWrite(ask) && (ask.doc ? isAdmin(ask) && !ask.next : ask.next?.savedBy === ask.caller?.uid),
  },
}
