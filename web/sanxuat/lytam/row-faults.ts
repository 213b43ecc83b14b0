// What cannot be in a row of the centrifuge's books: asked before a page writes it, and by the server.
import type { Declaration } from '#records/declaration'
import { PARTS_FIELDS } from '#records/latex-workbook-fields'
import { changedFields } from '#utils/together/merged-members'
import { faultsOf } from '#utils/documents/declared'

type Fields = Record<string, unknown>

/** Of what differs from `before`, also in the samples inside the row; '' when it can be. */
export function rowFault(declaration: Declaration, before: Fields = {}, after: Fields, now?: string): string {
  const changed = changedFields(after, before)
  const fault = faultsOf(declaration, changed, now, after).find(({ unlikely }) => !unlikely)
  if (fault) return fault.text
  for (const [field, value] of Object.entries(changed)) {
    const part = PARTS_FIELDS[field]
    const words = part && value ? rowFault(part, (before[field] ?? {}) as Fields, value as Fields, now) : ''
    if (words) return words
  }
  return ''
}
