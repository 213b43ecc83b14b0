// Documents of the management system: everybody who works here reads those in force.
import type { Rules } from './index'
import { isAdmin, staff } from './people'

export const rules: Rules = {
  isoDocuments: { read: (ask) => !!staff(ask), write: isAdmin },
}
