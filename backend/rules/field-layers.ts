// Places on the garden map: reception points, cameras; and what satellites see of the lots.
import { CAMERAS } from '#records/cameras'
import { RECEPTION_PLACES } from '#records/reception-places'
import { CANOPY_STATE, LOT_CANOPY } from '#records/satellite'
import { mayEditCatalogs } from '#sanluong/core/rights'
import type { Ask, Rules } from './index'
import { isAdmin, staff } from './people'

const read = (ask: Ask) => !!staff(ask)
/** The server's daily job writes them, past these rules. */
const byServer = { read, write: () => false }

export const rules: Rules = {
  [RECEPTION_PLACES]: { read, write: (ask) => mayEditCatalogs(staff(ask)) },
  [CAMERAS]: { read, write: isAdmin },
  [LOT_CANOPY]: byServer,
  [CANOPY_STATE.split('/')[0]!]: byServer,
}
