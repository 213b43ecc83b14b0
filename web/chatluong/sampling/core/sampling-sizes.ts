// How many samples the variables-sampling plan asks of a lot. The letter and its sizes are the laboratory head's to confirm.
import type { InspectionMode } from '#records/laboratory-plan'
import type { SvrFlag } from '#records/laboratory-samples'

export interface SampleSize {
  normal: number
  reduced: number
}
/** By code letter; tightened inspection takes the normal sizes. */
const size = (normal: number, reduced: number): SampleSize => ({ normal, reduced })
/** The spread is estimated from the lot itself. */
export const SAMP_SIZES_S: Readonly<Record<string, SampleSize>> = {
  B: size(3, 3),
  C: size(4, 3),
  D: size(6, 3),
  E: size(9, 4),
  F: size(13, 6),
  G: size(18, 9),
  H: size(25, 13),
  J: size(35, 18),
  K: size(50, 25),
  L: size(70, 35),
  M: size(95, 50),
  N: size(125, 70),
  P: size(160, 95),
}
/** The spread is known from the lots before. */
export const SAMP_SIZES_SIG: Readonly<Record<string, SampleSize>> = {
  B: size(3, 2),
  C: size(4, 2),
  D: size(5, 3),
  E: size(6, 3),
  F: size(8, 4),
  G: size(10, 6),
  H: size(12, 8),
  J: size(15, 10),
  K: size(18, 12),
  L: size(21, 15),
  M: size(25, 18),
  N: size(32, 21),
  P: size(40, 25),
}
export const SAMP_CODE_LETTER = 'F'

/** In phase 2 the spread of these is still estimated: it moves from lot to lot. */
const sMethodFlags: readonly SvrFlag[] = ['chkCB']
export const usesSMethod = (flag: SvrFlag) => sMethodFlags.includes(flag)

export function getSampSizeTCVN(flag: SvrFlag, phase: 1 | 2, mode: InspectionMode) {
  const table = phase === 1 || usesSMethod(flag) ? SAMP_SIZES_S : SAMP_SIZES_SIG
  return table[SAMP_CODE_LETTER]![mode === 'reduced' ? 'reduced' : 'normal']
}
