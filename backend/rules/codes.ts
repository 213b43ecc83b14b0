// Codes by which people find a record: of a second contract "HD 7" nobody would know which one is meant.
import { codeKey, spellings } from '#utils/text'
import type { Ask } from './index'

/**
 * The other records with this code, however it is spelt there. `few`: the collection is small, and all of it is compared; else
 * those are found that are written as codes usually are.
 */
export function withCode<Name extends string>(
  { find }: Pick<Ask, 'find'>,
  collection: Name,
  field: string,
  code: unknown,
  few = false,
) {
  const key = codeKey(code)
  if (!key) return []
  const found = few
    ? find(collection, field, '>', '')
    : spellings(String(code)).flatMap((one) => find(collection, field, '==', one))
  return found.filter((one) => codeKey(one[field]) === key)
}

/** Does this write give the record another code than it had? */
export const isRenamed = ({ doc, next }: Ask, field: string) =>
  !!codeKey(next?.[field]) && codeKey(next![field]) !== codeKey(doc?.[field])

/** The other records that have the code which this write gives anew. */
export const twins = <Name extends string>(ask: Ask, collection: Name, field: string, few = false) =>
  isRenamed(ask, field) ? withCode(ask, collection, field, ask.next![field], few) : []
