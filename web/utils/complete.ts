// Older records with what they lack, as the declaration of their collection says (`records/declaration`).
import type { Declaration } from '#records/declaration'

/** A stored record as screens may rely on it: what it lacks, or holds in another shape, is there. */
export function complete<Stored extends object>({ lacking = {} }: Declaration<Stored>, stored: object): Stored {
  const record = { ...stored } as Record<string, unknown>
  for (const [field, value] of Object.entries(lacking)) {
    const there = record[field]
    const fits = Array.isArray(value) ? Array.isArray(there) : there !== null && typeof there === typeof value
    if (!fits) record[field] = Array.isArray(value) ? [...(value as unknown[])] : value
  }
  return record as Stored
}
