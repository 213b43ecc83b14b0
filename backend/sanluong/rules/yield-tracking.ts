// What the technical department's tracking workbook says of a year's yield.
import { TRACKING } from '#records/yield-tracking'
import type { Rules } from '#backend/rules/index'
import { colleagues } from '#backend/rules/people'

export const rules: Rules = {
  [TRACKING]: { read: colleagues, write: (ask) => ask.may('garden.manage') },
}
