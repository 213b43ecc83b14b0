// The factory's standards. Everybody who works here reads them.
import { TCCS_OVERRIDES } from '#records/standard-overrides'
import type { Rules } from './index'
import { isAdmin, staff } from './people'

export const rules: Rules = {
  [TCCS_OVERRIDES]: { read: (ask) => !!staff(ask), write: isAdmin },
}
