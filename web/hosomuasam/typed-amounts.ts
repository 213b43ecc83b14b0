// Amounts in fields that save by themselves: what cannot be read stays typed and marked, and the stored one stays, too.
import { markField } from '#components/field-marks'
import '#components/retype'
import { readAmount, readShown } from '#utils/numbers'
import { dinhDangSo } from './core/numbers'

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement

/** Prices and rates in dong have no three decimals: "450,000", as on foreign quotations, is 450.000. */
const IN_DONG = /(^|\.)(g\.\d|dg|ty_gia|vnd_sao_ke|han_muc_nho_le)$/
const read = ({ value, dataset: { k, bk } }: Field) => (IN_DONG.test(k ?? bk ?? '') ? readAmount : readShown)(value)

/** '' for an emptied field; undefined for what is no amount: the stored one stays. */
export function typedAmount(field: Field) {
  if (!field.value.trim()) return ''
  const number = read(field)
  return number === null || number < 0 ? undefined : number
}

const before = new WeakMap<Field, unknown>()
/** While somebody types: the amount; what was stored before, while the text is none ("1.85O" began as 1,85). */
export function amountSoFar(field: Field, stored: unknown) {
  if (!before.has(field)) before.set(field, stored)
  return typedAmount(field) ?? before.get(field) ?? ''
}

/** When the field is left: as it was understood, or as it was typed, marked. */
export function settleAmount(field: Field) {
  before.delete(field)
  const amount = typedAmount(field)
  if (amount) field.value = dinhDangSo(amount)
  const negative = amount === undefined && read(field) !== null
  markField(field, amount === undefined ? { text: negative ? 'Không được âm' : 'Không đọc được số này' } : undefined)
}
