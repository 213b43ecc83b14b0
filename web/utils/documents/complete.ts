// Older records with what they lack, as the declaration of their collection says (`records/declaration`).
import type { Declaration } from '#records/declaration'

/** A number where text belongs is that text, and a text where a list of texts belongs its only entry. */
function shaped(there: unknown, value: unknown, isTexts: boolean) {
  if (Array.isArray(value)) {
    if (Array.isArray(there)) return there
    return isTexts && typeof there === 'string' && there ? [there] : [...(value as unknown[])]
  }
  if (typeof value === 'string' && typeof there === 'number') return String(there)
  return there !== null && typeof there === typeof value ? there : value
}

/** A stored record as screens may rely on it: what it lacks, or holds in another shape, is there. */
export function completeRecord<Stored extends object>(
  { lacking = {}, lists = [] }: Declaration<Stored>,
  stored: object,
): Stored {
  const record = { ...stored } as Record<string, unknown>
  for (const [field, value] of Object.entries(lacking))
    record[field] = shaped(record[field], value, (lists as readonly string[]).includes(field))
  return record as Stored
}
