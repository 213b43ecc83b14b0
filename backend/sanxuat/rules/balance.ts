// What is made of tanks and trucks, beside what went in. DRC is an estimate, scales differ, and trucks are typed in late or into
// the wrong tank: what is unusual the pages ask about, by the company's own norm. Refused is a slip of the keys alone.
import type { BlendingTank } from '#records/blending'
import { COMPARTMENT_LOSS, FACTORY_SETTINGS, HIGHEST_LOSS } from '#records/shift-schedules'
import { readNumber, sum } from '#utils/numbers'
import type { Ask } from '#backend/rules/index'

const SLIP = 5 // times

/** Has it a digit too many beside all that it came from? Where one of these tells nothing yet, nobody knows. */
export const isSlip = (kg: number, sources: readonly (number | null | undefined)[]) =>
  sources.length > 0 && sources.every(Boolean) && kg > sum(sources) * SLIP

/** Dry kg; latex without a DRC yet counts whole. */
export const dryIn = (tank: Partial<BlendingTank> | null) => tank?.inputDryKg || tank?.totalWeight

/** By how much scales and counts may differ, as a part of the whole. */
export const normOf = ({ get }: Pick<Ask, 'get'>) =>
  (readNumber(get(`${FACTORY_SETTINGS}/${COMPARTMENT_LOSS}`)?.haoHutMax) ?? HIGHEST_LOSS) / 100
