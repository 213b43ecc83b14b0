// Amounts in fields that save by themselves: what cannot be read stays typed and marked, and the stored one stays, too.
import { markField } from '#components/field-marks'
import { readShown } from '#utils/numbers'
import { dinhDangSo } from './core/numbers'

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement

/** '' for an emptied field; undefined for what is no amount: the stored one stays. */
export function typedAmount({ value }: Field) {
  if (!value.trim()) return ''
  const number = readShown(value)
  return number === null || number < 0 ? undefined : number
}

/** When the field is left: as it was understood, or as it was typed, marked. */
export function settleAmount(field: Field) {
  const amount = typedAmount(field)
  if (amount) field.value = dinhDangSo(amount)
  const negative = amount === undefined && readShown(field.value) !== null
  markField(field, amount === undefined ? { text: negative ? 'Không được âm' : 'Không đọc được số này' } : undefined)
}
