// What the technical department's tracking workbook says of a year's yield.
import { TRACKING } from '#records/yield-tracking'
import { isGardenAdmin } from '#sanluong/core/rights'
import type { Rules } from './index'
import { staff } from './people'

export const rules: Rules = {
  [TRACKING]: { read: (ask) => !!staff(ask), write: (ask) => isGardenAdmin(staff(ask)) },
}
