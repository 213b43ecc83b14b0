// Records repeat what another one says; when that is corrected, so are they: `onChange(…, () => correct(…))`.
import { isDeepStrictEqual } from 'node:util'
import type { Admin, Condition } from '#backend/documents/admin'
import { readerFor } from '#backend/rules/reader'
import { readAll } from '#backend/eudr/trace/records'
import type { Collections } from '#records/collections'
import type { FindRecords } from '#utils/documents/settled'

type Copy<Name extends keyof Collections> = Collections[Name] & { id: string }
type Fields<Name extends keyof Collections> = Partial<Collections[Name]>

/**
 * Corrects the records that say this: `{ batchId: id, batchNo: was.batchNo }`. They are looked up by the first field, which
 * needs its index (`questions`); named beside it, what somebody has written otherwise stays. `unless` finds what holds a record:
 * it has left, or was signed.
 */
export function correct<Name extends keyof Collections>(
  documents: Admin,
  name: Name,
  where: Fields<Name> | Condition,
  change: Fields<Name> | ((copy: Copy<Name>) => Fields<Name> | undefined),
  unless?: (copy: Copy<Name>, find: FindRecords) => unknown,
) {
  const conditions = Array.isArray(where)
    ? [where as Condition]
    : Object.entries(where).map(([field, value]): Condition => [field, '==', value])
  const [first, ...others] = conditions
  const operations = readAll(documents, name, first && { where: [first] }).flatMap((copy) => {
    if (others.some(([field, , value]) => copy[field as keyof typeof copy] !== value)) return []
    const data = typeof change === 'function' ? change(copy) : change
    const stays = !data || isDeepStrictEqual({ ...copy, ...data }, copy) || unless?.(copy, readerFor(documents).earlier)
    return stays ? [] : { update: `${name}/${copy.id}`, data }
  })
  if (operations.length) documents.commit(operations)
}
