// Amounts in fields that save by themselves: what cannot be read stays typed and marked, and the stored one stays, too.
import { askOnce } from '#components/dialog'
import { markField, nameOf } from '#components/fields/field-marks'
import { objectionTo, slipFrom } from '#components/fields/number-field'
import '#components/fields/retype'
import { readAmount, readShown } from '#utils/numbers'
import { dinhDangSo } from './core/numbers'

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement

/** Money has no three decimals: "450,000", as on foreign quotations and invoices, is 450.000. */
const MONEY = /(^|\.)(g\.\d|dg|ty_gia|vnd_sao_ke|so_tien|han_muc_nho_le)$/
const IN_PERCENT = /(^|\.)vat(_pct)?$/
/** No rate of VAT is higher. */
const MOST_VAT = 10
/** A credit note takes something off a payment statement. */
const ALSO_BELOW_ZERO = /\.so_tien$/
const pathOf = ({ dataset: { k, bk } }: Field) => k ?? bk ?? ''
const read = (field: Field) => (MONEY.test(pathOf(field)) ? readAmount : readShown)(field.value)
const least = (field: Field) => (ALSO_BELOW_ZERO.test(pathOf(field)) ? -Infinity : 0)
const most = (field: Field) => (IN_PERCENT.test(pathOf(field)) ? 100 : Infinity)

/** '' for an emptied field; undefined for what is no amount: the stored one stays. */
export function typedAmount(field: Field) {
  if (!field.value.trim()) return ''
  const number = read(field)
  return number === null || number < least(field) || number > most(field) ? undefined : number
}

const before = new WeakMap<Field, unknown>()
/** While somebody types: the amount; what was stored before, while the text is none ("1.85O" began as 1,85). */
export function amountSoFar(field: Field, stored: unknown) {
  if (!before.has(field)) before.set(field, stored)
  return typedAmount(field) ?? before.get(field) ?? ''
}

/**
 * When the field is left: as it was understood, or as it was typed, marked. What looks like a slip of the amount before is
 * asked about, and `putBack` stores that one again. Who comes nearer to all of the `alike` (prices of the same goods) has
 * corrected the slip, and is not asked.
 */
export function settleAmount(
  field: HTMLInputElement,
  putBack: (stored: unknown) => void,
  alike: readonly number[] = [],
) {
  const stored = before.get(field)
  before.delete(field)
  const amount = typedAmount(field)
  if (amount === undefined) {
    const number = read(field)
    const why =
      number === null ? 'Không đọc được số này' : number < least(field) ? 'Không được âm' : `Không quá ${most(field)}%`
    return markField(field, { text: why })
  }
  if (amount) field.value = dinhDangSo(amount)
  markField(field)
  const name = nameOf(field)
  const slip =
    IN_PERCENT.test(pathOf(field)) && Number(amount) > MOST_VAT
      ? objectionTo(Number(amount), { unit: '%', usual: [0, MOST_VAT] }, name)
      : amount && stored && !comesNearer(Number(stored), Number(amount), alike)
        ? slipFrom(dinhDangSo(stored), field.value, { amount: true }, name)
        : undefined
  if (slip) void askOnce([slip.text], field).then((sure) => sure || putBack(stored ?? ''))
}

const comesNearer = (before: number, now: number, alike: readonly number[]) =>
  alike.length > 0 && alike.every((one) => Math.abs(Math.log(now / one)) < Math.abs(Math.log(before / one)))
