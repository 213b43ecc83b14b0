// What lies on the garden map: reception points, cameras; what satellites see of the lots; the weather that points declare.
import { CAMERAS } from '#records/cameras'
import { RECEPTION_PLACES } from '#records/reception-places'
import { CANOPY_STATE, LOT_CANOPY } from '#records/satellite'
import { WEATHER } from '#records/weather'
import { isDriver } from '#backend/danduong/rules/drivers'
import { weighingRule } from '#backend/thumua/rules/stations'
import type { Rules } from '#backend/rules/index'
import { colleagues, isAdmin } from '#backend/rules/people'

/** Written by the server's daily job: past these rules. */
const outside = { read: colleagues, write: () => false }

export const rules: Rules = {
  [RECEPTION_PLACES]: { read: colleagues, write: (ask) => ask.may('garden.edit'), outsiders: isDriver },
  [CAMERAS]: { read: colleagues, write: isAdmin },
  [LOT_CANOPY]: outside,
  [CANOPY_STATE.split('/')[0]!]: outside,
  [WEATHER]: weighingRule,
}
