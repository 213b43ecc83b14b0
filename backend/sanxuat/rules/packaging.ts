// How rubber is packed, which decides the weight of every lot: read by everybody who works here.
import { BALE_TYPE_FIELDS, BALE_TYPES, PALLET_TYPES, WRAP_TYPES } from '#records/packaging'
import type { Rules } from '#backend/rules/index'
import { labCatalog } from '#backend/chatluong/rules/lab-settings'
import { isPartner } from '#backend/rules/people'

export const rules: Rules = {
  // Processing partners name them in their contracts.
  [BALE_TYPES]: { ...labCatalog, holds: BALE_TYPE_FIELDS, outsiders: isPartner },
  [WRAP_TYPES]: labCatalog,
  [PALLET_TYPES]: labCatalog,
}
