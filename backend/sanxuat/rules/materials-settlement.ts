// The monthly settlement of materials. Taking over a workbook replaces whole months: that needs the right to create.
import type { Data } from '#backend/services'
import {
  MATERIALS_SETTLEMENT,
  type MaterialNorms,
  monthId,
  NORMS_ID,
  SETTLED_CELLS_FIELDS,
  SETTLED_SITE,
  SETTLEMENT_FIELDS,
} from '#records/materials-settlement'
import { faultOf } from '#utils/documents/declared'
import { signs } from '#backend/rules/authors'
import { mayInFactory } from './factory-rights'
import type { Ask, Rules } from '#backend/rules/index'
import { changed, colleagues } from '#backend/rules/people'
import { noFault } from '#backend/rules/refusal'

/** The signers come with the first workbook. */
const ofSigners = new Set(['ky', 'factory', 'suaLuc', 'suaBoi'])
/**
 * A change to one of these fields raises the right that a month needs from edit to create.
 */
const taken = new Set(['them', 'nguon', 'tepNguon', 'napLuc', 'napBoi'])

/**
 * Deleting is refused, since there is no next. A month passes by its rights first, then by its
 * cells in sl, tt and dmTay.
 */
function mayWrite(ask: Ask) {
  const { next } = ask
  if (!next || next.factory !== SETTLED_SITE || !signs(ask, ask.caller?.uid, next.suaBoi)) return false
  const fields = changed(ask)
  // Either way is enough: edit with norms that hold, or create where nothing but fields of the
  // signers changed.
  if (ask.id === NORMS_ID)
    return (
      (mayInFactory(ask, 'vattu', 'edit') && hasRealNorms(ask)) ||
      (fields.every((field) => ofSigners.has(field)) && mayInFactory(ask, 'vattu', 'create'))
    )
  // The id must agree with nam and thang inside, so no month lies under the id of another.
  if (ask.id !== monthId(Number(next.nam), Number(next.thang))) return false
  return (
    mayInFactory(ask, 'vattu', fields.some((field) => taken.has(field)) ? 'create' : 'edit') &&
    (['sl', 'tt', 'dmTay'] as const).every((field) => holdsNumbers(ask, field))
  )
}

/**
 * Checks the whole table, not just what changed; without norm there is nothing to fault.
 */
function hasRealNorms({ next }: Ask) {
  const norms = Object.values((next?.norm ?? {}) as NonNullable<MaterialNorms['norm']>).flatMap(Object.values)
  return norms.every((norm) => noFault(faultOf(SETTLED_CELLS_FIELDS, 'norm', norm)))
}

/**
 * Here changed compares cell ids instead of field names. Untouched cells are not checked, so an
 * old fault in one does not block the others.
 */
function holdsNumbers({ doc, next }: Ask, field: keyof typeof SETTLED_CELLS_FIELDS.holds) {
  const [before, after] = [doc?.[field], next?.[field]] as (Data | undefined)[]
  const cells = changed({ doc: before ?? {}, next: after ?? {} })
  return cells.every((id) => noFault(faultOf(SETTLED_CELLS_FIELDS, field, after?.[id])))
}

export const rules: Rules = {
  [MATERIALS_SETTLEMENT]: { holds: SETTLEMENT_FIELDS, read: colleagues, write: mayWrite },
}
