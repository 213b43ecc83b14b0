// What the technical department's tracking workbook says of a year's yield.
import { TRACKING } from '#records/yield-tracking'
import type { Rules } from '#backend/rules/index'
import { staff } from '#backend/rules/people'

export const rules: Rules = {
  [TRACKING]: { read: (ask) => !!staff(ask), write: (ask) => ask.may('garden.manage') },
}
