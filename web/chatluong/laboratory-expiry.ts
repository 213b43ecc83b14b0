// Until when the laboratory may use a bottle, and when a provider has to be evaluated again.
import type { Chemical, Supplier } from '#records/laboratory-registers'
import { addMonths } from '#utils/dates'

export interface Expiry {
  day: string
  reason: string
  /** The day of the next check of a thing that does not expire. */
  check?: boolean
}

/** The day that ends the use of a bottle, and what it rests on: the earliest of what is known. */
export function expiryOf(row: Partial<Chemical>): Expiry | undefined {
  if (row.khongHan) {
    const from = row.ngayKiemGanNhat || row.ngayNhan
    const months = row.chuKyKiemThang
    return months && from ? { day: addMonths(from, months), reason: 'hạn kiểm tra lại', check: true } : undefined
  }
  const ends: Expiry[] = []
  if (row.hanNSX) ends.push({ day: row.hanNSX, reason: 'hạn nhà sản xuất' })
  if (row.ngayMo && row.thangSauMo)
    ends.push({ day: addMonths(row.ngayMo, row.thangSauMo), reason: 'hạn sau khi mở nắp' })
  if (row.hanTuPha) ends.push({ day: row.hanTuPha, reason: 'hạn dung dịch tự pha' })
  return ends.reduce<Expiry | undefined>((first, one) => (first && first.day <= one.day ? first : one), undefined)
}

/** When the provider has to be evaluated again; '' without a cycle or a day to count from. */
export function reviewDue({ chuKyThang, ngayDanhGiaLai, ngayPheDuyet }: Partial<Supplier>) {
  const from = ngayDanhGiaLai || ngayPheDuyet
  return chuKyThang && from ? addMonths(from, chuKyThang) : ''
}
