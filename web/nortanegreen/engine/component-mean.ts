// The value of a factor that was derived from others: the mean of its components.
import type { FactorComponent } from '#records/carbon'

/** A row of a form: numbers may be the text that was typed. */
export type Typed<Row> = { [Field in keyof Row]?: Row[Field] | string }
export type Component = Typed<FactorComponent>

export const text = (value: unknown) => String(value ?? '').trim()
/** A share or multiplier: nothing, 0 and what is no number are 1. */
export const factor = (value: unknown) => Number(text(value).replace(',', '.')) || 1

/** What has neither name nor code is an empty row. */
export const named = (one: Component) => !!(text(one.ten) || text(one.ef_code))
export const PHUONG_PHAP = { TRONG_SO: 'Trung bình trọng số', TRUNG_BINH: 'Trung bình cộng' }
export const tenPhuongPhap = (method: unknown) =>
  method === 'TRONG_SO' ? PHUONG_PHAP.TRONG_SO : PHUONG_PHAP.TRUNG_BINH

/** The mean of the components; unless it is the weighted one, each counts alike. Null without components. */
export function tinhEFDanXuat(components: readonly Component[], method: unknown = 'TRONG_SO'): number | null {
  let [sum, weights] = [0, 0]
  for (const one of components.filter(named)) {
    const weight = method === 'TRONG_SO' ? factor(one.trong_so) : 1
    sum += weight * Number(text(one.gia_tri))
    weights += weight
  }
  return weights ? sum / weights : null
}
