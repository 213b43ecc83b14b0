// What the technical department's tracking workbook says of a year's yield.
import { YIELD_TRACKING } from '#records/yield-tracking'
import type { Rules } from '#backend/rules/index'
import { colleagues } from '#backend/rules/people'

export const rules: Rules = {
  [YIELD_TRACKING]: { read: colleagues, write: (ask) => ask.may('garden.manage') },
}
