// What is odd in the field diary: tapping too early, stimulants that went missing.
import type { StimulantApplication } from '#records/field-diary'
import { minutesOf } from '#utils/dates'

/** Minutes after midnight; earlier the latex of the tree is not ready. */
const EARLIEST_TAPPING = 90
/** A time that cannot be read is never too early. */
export const isTooEarly = (time: string | undefined) => (minutesOf(time) ?? EARLIEST_TAPPING) < EARLIEST_TAPPING

type Amounts = Pick<StimulantApplication, 'kl_cap_phat' | 'kl_su_dung' | 'kl_tra_lai'>
/** Issued, but neither used nor returned: more than 5, or than 5 % of what was issued. */
export function isMissing({ kl_cap_phat: issued = 0, kl_su_dung: used = 0, kl_tra_lai: returned = 0 }: Amounts) {
  if (!(issued > 0) || !(used || returned)) return false
  return Math.abs(issued - used - returned) > Math.max(5, issued * 0.05)
}

export const isYes = (value: unknown) => Number(value) === 1
