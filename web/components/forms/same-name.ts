// Catalogues in which people choose by the name: a second entry of the same name is seldom meant.
import { plainCode } from '#utils/text'
import { askOnce } from '#components/dialog'

export const nameKey = (name: unknown) => plainCode(name).toLowerCase()

/** Asks before another one gets a name that is taken. `shown`: the entry's own name so far; `owner`: see `askOnce`. */
export function mayBeNamed(name: string, others: readonly unknown[], owner: object, shown: unknown = '') {
  const isTaken = nameKey(name) !== nameKey(shown) && others.some((one) => nameKey(one) === nameKey(name))
  return askOnce(isTaken ? [`“${name}” đã có trong danh mục.`] : [], owner)
}
