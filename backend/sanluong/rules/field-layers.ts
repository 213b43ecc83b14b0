// What lies on the garden map: reception points, cameras; what satellites see of the lots; the weather that points declare.
import { CAMERAS } from '#records/cameras'
import { RECEPTION_PLACES } from '#records/reception-places'
import { CANOPY_STATE, LOT_CANOPY } from '#records/satellite'
import { WEATHER } from '#records/weather'
import { isDriver } from '#backend/danduong/rules/drivers'
import type { Ask, Rules } from '#backend/rules/index'
import { isAdmin, staff } from '#backend/rules/people'

const read = (ask: Ask) => !!staff(ask)
/** Written by the server's daily job, or by the weighing application: past these rules. */
const outside = { read, write: () => false }

export const rules: Rules = {
  [RECEPTION_PLACES]: { read: (ask) => read(ask) || isDriver(ask), write: (ask) => ask.may('garden.edit') },
  [CAMERAS]: { read, write: isAdmin },
  [LOT_CANOPY]: outside,
  [CANOPY_STATE.split('/')[0]!]: outside,
  [WEATHER]: outside,
}
