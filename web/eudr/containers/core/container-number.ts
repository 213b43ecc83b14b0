// The number on the doors of a container: four letters of its owner, six digits, and one by which the others are proved.

/** A sign counts as its place here. */
const SIGNS = '0123456789A-BCDEFGHIJK-LMNOPQRSTU-VWXYZ'

/** Also the plate of a truck may stand in the field: what does not begin like a container's number is not judged. */
export function isMistyped(number: string): boolean {
  const signs = number.toUpperCase().replace(/[^A-Z\d]/g, '')
  if (!/^[A-Z]{4}/.test(signs)) return false
  const proved = signs.slice(0, 10).split('')
  const sum = proved.reduce((total, sign, at) => total + SIGNS.indexOf(sign) * 2 ** at, 0)
  return !/^[A-Z]{4}\d{7}$/.test(signs) || (sum % 11) % 10 !== Number(signs[10])
}
