// Times in the factory's forms, shaped while they are typed: `HH:MM`, and `HH:MM:SS` for trolleys of the coagulum line.
import { publish } from '#utils/modules'
import { SanxuatCalculations } from './calculations'

/** Only at the end of the text: a correction in the middle keeps its place. */
function shape(input: HTMLInputElement, mask: (typed: string) => string) {
  if (input.selectionStart !== null && input.selectionStart !== input.value.length) return
  const shaped = mask(input.value)
  if (shaped !== input.value) input.value = shaped
}

export const maskMinutes = (typed: string) => SanxuatCalculations.maskTime24(typed).formatted

export function maskSeconds(typed: string) {
  const digits = typed.replace(/\D/g, '')
  const padded = digits[0]! > '2' ? `0${digits}` : digits
  const minutes = maskMinutes(padded.slice(0, 4))
  const seconds = padded.slice(4, 6)
  return seconds ? `${minutes}:${+seconds > 59 ? '59' : seconds}` : minutes
}

const names = {
  formatTimeInput: (input: HTMLInputElement) => shape(input, maskMinutes),
  maskTime24: (input: HTMLInputElement) => shape(input, maskMinutes),
  _maskHMS: (input: HTMLInputElement) => shape(input, maskSeconds),
}
publish(names)
type Names = typeof names
declare module '#utils/modules' {
  interface Modules extends Names {}
}
