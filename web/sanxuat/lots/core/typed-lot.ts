// What speaks against a finished lot that somebody has typed in.
import type { FinishedLot } from '#records/finished-lots'
import type { BaleType } from '#records/packaging'
import { showNumber } from '#utils/numbers'
import { capacityOf, lotBales, lotWeight } from './finished-lots'

export interface TypedLot {
  day: string
  product: string
  materialSource: string
  batchNM: string
  grade: string
  bales: number | null
  weight: number | null
  baleTypeId: string
  wrapTypeId: string
  palletTypeId: string
  viTriKho: string
  notes: string
}
type Size = Pick<TypedLot, 'bales' | 'weight'>

/** Why it cannot be stored; '' when it can. */
export const problemOf = ({ bales, weight }: Size, stored?: FinishedLot) =>
  !stored && bales && !weight ? 'Chọn loại bành, hoặc nhập khối lượng: lô chưa có khối lượng' : ''

/** A count or a weight that does not go with the bale type: 1.440 bales for 144. */
export function doubtsOf({ bales, weight }: Size, type: BaleType | undefined, stored?: FinishedLot): string[] {
  if (stored?.isRange || (stored && bales === lotBales(stored) && weight === lotWeight(stored))) return []
  if (!bales) return weight ? [`${showNumber(weight)} kg mà chưa có số bành`] : []
  const { lot: capacity, baleWeight } = capacityOf(type)
  const off = weight && baleWeight ? Math.abs(weight / (bales * baleWeight) - 1) : 0
  const more = stored?.sampled ? bales - (lotBales(stored) ?? bales) : 0
  return [
    more > 0 ? `Lô đã lấy mẫu: ${showNumber(more)} bành thêm vào chưa được kiểm nghiệm` : '',
    capacity && bales > capacity ? `${showNumber(bales)} bành, mà một lô đủ là ${showNumber(capacity)}` : '',
    off > 0.1 ? `${showNumber(weight)} kg cho ${showNumber(bales)} bành ${showNumber(baleWeight)} kg` : '',
  ].filter(Boolean)
}
