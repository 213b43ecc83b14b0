// What the server notes about changes of the catalogs that devices keep.
import type { Rules } from './index'
import { staff } from './people'

const written = { read: (ask: Parameters<typeof staff>[0]) => !!staff(ask), write: () => false }

export const rules: Rules = {
  catalogs: written,
  'catalogChangeLog/{name}/catalogEntries': written,
}
