import type { LotCondition } from '#records/lot-conditions'
import { SchemaRender, SL_SCHEMA } from '#sanluong/lots/lot-schema'
import { showNumber } from '#utils/numbers'

/** A figure of an inventory as the lot's own record shows it; numbers with their decimals. */
export function conditionValue(key: keyof LotCondition, value: unknown, decimals = 0) {
  if (value === null || value === undefined || value === '') return '(trống)'
  if (typeof value === 'number' && key !== 'namCao') return showNumber(value, decimals)
  const field = SL_SCHEMA.field('lo', key)
  return (field && SchemaRender.fmt(field, value)) || String(value)
}
