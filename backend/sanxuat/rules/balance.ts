// What tanks hold beside what is made of them, and by how much the two may differ.
import type { BlendingTank } from '#records/blending'
import { COMPARTMENT_LOSS, FACTORY_SETTINGS, HIGHEST_LOSS } from '#records/shift-schedules'
import { readNumber } from '#utils/numbers'
import type { Ask } from '#backend/rules/index'

/** Dry kg; latex without a DRC yet counts whole. */
export const dryIn = (tank: Partial<BlendingTank> | null) => tank?.inputDryKg || tank?.totalWeight

/** By how much scales and counts may differ, as a part of the whole. */
export const normOf = ({ get }: Pick<Ask, 'get'>) =>
  (readNumber(get(`${FACTORY_SETTINGS}/${COMPARTMENT_LOSS}`)?.haoHutMax) ?? HIGHEST_LOSS) / 100
