// The value of a factor that was derived from others: the mean of its components.
import type { FactorComponent } from '#records/carbon'

/** A row of a form: numbers may be the text that was typed. */
export type Typed<Row> = { [Field in keyof Row]?: Row[Field] | string }
export type Component = Typed<FactorComponent>

export const trimmedText = (value: unknown) => String(value ?? '').trim()
/** A share or multiplier: nothing, 0 and what is no number are 1. */
export const weightOf = (value: unknown) => Number(trimmedText(value).replace(',', '.')) || 1

/** What has neither name nor code is an empty row. */
export const hasNameOrCode = (one: Component) => !!(trimmedText(one.ten) || trimmedText(one.ef_code))
export const MEAN_METHODS = { TRONG_SO: 'Trung bình trọng số', TRUNG_BINH: 'Trung bình cộng' }
export const meanMethodName = (method: unknown) =>
  method === 'TRONG_SO' ? MEAN_METHODS.TRONG_SO : MEAN_METHODS.TRUNG_BINH

/** The mean of the components; unless it is the weighted one, each counts alike. Null without components. */
export function tinhEFDanXuat(components: readonly Component[], method: unknown = 'TRONG_SO'): number | null {
  let [sum, weights] = [0, 0]
  for (const one of components.filter(hasNameOrCode)) {
    const weight = method === 'TRONG_SO' ? weightOf(one.trong_so) : 1
    sum += weight * Number(trimmedText(one.gia_tri))
    weights += weight
  }
  return weights ? sum / weights : null
}
