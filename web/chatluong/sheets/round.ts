// Results as the laboratory rounds them everywhere: halves go up, on the figures that people see.
import { publish } from '#utils/modules'
import { readNumber, round } from '#utils/numbers'

/** Null for what is no number. */
function roundHalfUp(value: unknown, decimals = 0): number | null {
  const number = readNumber(value)
  return number === null ? null : round(number, decimals)
}

/** With exactly so many decimals, as a field takes it: "12.50"; '' for no number. For people: `showNumber`. */
export const fmtHalfUp = (value: unknown, decimals = 0) => roundHalfUp(value, decimals)?.toFixed(decimals) ?? ''

publish({ roundHalfUp, fmtHalfUp })
