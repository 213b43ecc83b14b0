// How rubber is packed: kept by the laboratory, read by everybody who works here.
import { BALE_TYPES, PALLET_TYPES, WRAP_TYPES } from '#records/packaging'
import type { Rule, Rules } from './index'
import { worksInLab } from './laboratory'
import { partnerOf, staff } from './people'

const catalog: Rule = { read: (ask) => !!staff(ask), write: worksInLab }

export const rules: Rules = {
  // Processing partners name them in their contracts.
  [BALE_TYPES]: { ...catalog, read: (ask) => !!staff(ask) || !!partnerOf(ask) },
  [WRAP_TYPES]: catalog,
  [PALLET_TYPES]: catalog,
}
