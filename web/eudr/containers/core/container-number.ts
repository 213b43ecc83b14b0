// The number on the doors of a container: four letters of its owner, six digits, and one by which the others are proved.

/** A sign counts as its place here. */
const SIGNS = '0123456789A-BCDEFGHIJK-LMNOPQRSTU-VWXYZ'

const signsOf = (number: string) => number.toUpperCase().replace(/[^A-Z\d]/g, '')
/** Also the plate of a truck may stand in the field, which comes several times for one delivery. */
export const isOfContainer = (number: string) => /^[A-Z]{4}/.test(signsOf(number))

export function isMistyped(number: string): boolean {
  if (!isOfContainer(number)) return false
  const signs = signsOf(number)
  const proved = signs.slice(0, 10).split('')
  const sum = proved.reduce((total, sign, at) => total + SIGNS.indexOf(sign) * 2 ** at, 0)
  return !/^[A-Z]{4}\d{7}$/.test(signs) || (sum % 11) % 10 !== Number(signs[10])
}
