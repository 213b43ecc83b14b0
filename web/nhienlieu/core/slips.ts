// A slip that gives litres to a wallet or adjusts it: why it cannot be sent, and which one has done the same already.
import type { AllocationCall, LedgerEntry } from '#records/fuel'
import { addDays, showDay } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { codeKey } from '#utils/text'
import { coDau } from './format'

export type Slip = Omit<Extract<AllocationCall, { uid: string }>, 'id'>

/** '' when it can be sent. `litres`: as typed, also where they are taken away. */
export function problemOf({ kieu, uid, loaiId, ghiChu }: Slip, litres: number) {
  if (!uid) return 'Chưa chọn người nhận.'
  if (!loaiId) return 'Chưa chọn loại nhiên liệu.'
  if (!(litres > 0)) return 'Nhập số lít lớn hơn 0.'
  return kieu === 'dieuChinh' && !ghiChu ? 'Điều chỉnh cần ghi lý do.' : ''
}

/** Days within which "Định mức tháng" is one allowance: such words come back with each, only numbered papers are unique. */
const ONE_ALLOWANCE = 7

/** One paper is often handed to two managers, and of two who hear of one mistake each corrects it. */
export function twinOf({ kieu, uid, loaiId, lit, canCu }: Slip, entries: readonly LedgerEntry[], today: string) {
  const paper = codeKey(canCu)
  const isRecent = ({ ngay }: LedgerEntry) => ngay > addDays(today, -ONE_ALLOWANCE)
  const isSame = (one: LedgerEntry) =>
    kieu === 'dieuChinh'
      ? one.lit === lit && isRecent(one)
      : !one.daHoan && !!paper && codeKey(one.canCu) === paper && (/\d/.test(canCu) || isRecent(one))
  return entries.find((one) => one.kieu === kieu && one.uid === uid && one.loaiId === loaiId && isSame(one))
}

/** Asked before the litres of `twin` are given once more. */
export function questionOf({ kieu, canCu }: Slip, twin: LedgerEntry, hoTen: string) {
  const [act, done] =
    kieu === 'cap'
      ? ['Cấp', `đã cấp ${showNumber(twin.lit, 1)} lít theo căn cứ “${canCu}”`]
      : ['Điều chỉnh', `${twin.nguoiLap ?? ''} đã điều chỉnh ${coDau(twin.lit)} lít: “${twin.ghiChu ?? ''}”`]
  const text = `Ngày ${showDay(twin.ngay)} ${done}.`
  return { title: `${act} thêm cho ${hoTen}?`, text, yes: `${act} thêm`, no: `Không ${act.toLowerCase()}` }
}
