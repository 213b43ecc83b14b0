// Beside what it was made of, does something weigh more than it can? A digit too many is refused; what is beyond the company's norm
// the forms ask about: DRC is an estimate, scales differ, and trucks are typed in late or into the wrong tank.
import { sum } from '#utils/numbers'

const SLIP_FACTOR = 5 // times

/** Has it a digit too many beside all that it came from? Where one of these tells nothing yet, nobody knows. */
export const isSlip = (kg: number, sources: readonly (number | null | undefined)[]) =>
  sources.length > 0 && sources.every(Boolean) && kg > sum(sources) * SLIP_FACTOR

/** `norm`: percent. Of what is refused nobody is asked whether it is right. */
export const isBeyond = (made: number, dry: number, norm: number) =>
  dry > 0 && made > dry * (1 + norm / 100) && !isSlip(made, [dry])
