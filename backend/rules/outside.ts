// Settings of the whole suite, and what the stand-ins for outside services keep.
import type { Rules } from './index'
import { isAdmin, staff } from './people'

export const rules: Rules = {
  appConfig: { read: (ask) => !!staff(ask), write: isAdmin },
  /** Holds people's codes: not for auditors. */
  outbox: { read: isAdmin, write: () => false },
}
