// Numbers of the workbook: as they are typed and stored, and as they are written.
import type { EnteredAmount } from '#records/latex-workbook'
import { readAmount, readNumber, showNumber } from '#utils/numbers'

/**
 * A stored or typed number. In cells of mass or volume a point parts thousands ("12.500" is 12500), in those of indicators
 * it is the decimal sign.
 */
export const toNumber = (value: unknown, mass = false): EnteredAmount => (mass ? readAmount : readNumber)(value)

/** "12.500,50" with fixed decimals; '' for no value. */
export const showRounded = (value: EnteredAmount | undefined, decimals = 0) => showNumber(value ?? null, decimals)
/** Whole kilograms. */
export const fmtKg = (value: EnteredAmount | undefined) => showRounded(value, 0)
/** A number as it stands in a text: as many decimals as it has. */
export const showExact = (value: EnteredAmount | undefined) => showNumber(value ?? null)
