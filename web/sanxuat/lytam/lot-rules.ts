// What may become of a storage lot: its number, its status, what is pumped into it, and which of its test results stay. Asked
// by the forms, in their transactions, and by the server.
import { FAC, type LotResult, type LotStatus, type StorageLot, type TransferRow } from '#records/latex-workbook'
import { showDay } from '#utils/dates'
import type { exportCheck } from './core/lot-tests'
import { fmtKg } from './core/numbers'
import { firstDayOf, openLot, tonLo } from './core/stock'
import { tenLoai, TOLERANCE, TT_LO } from './specification'

/** The next lot of a tank: `A2_2026_B07_1`, its year and its run in it. */
export function lotIdOf(tank: number, day: string, known: readonly StorageLot[]) {
  const year = Number(day.slice(0, 4))
  const lan = 1 + Math.max(0, ...known.filter((lot) => lot.bon === tank && lot.nam === year).map((lot) => lot.lan))
  return { id: `${FAC}_${year}_B${String(tank).padStart(2, '0')}_${lan}`, nam: year, lan }
}

const mustBeEmpty = ({ code }: StorageLot, ton: number) =>
  `Lô ${code} còn tồn ${fmtKg(ton)} kg. Ghi "Xử lý / điều chỉnh" (vd thanh lý đáy bồn chuyển skim: ${ton > 0 ? '−' : '+'}${fmtKg(Math.abs(ton))} kg) cho tồn về 0 rồi mới kết thúc lô.`

/** Why the lot cannot get this status; '' when it can. `tank`: the lots of its tank. */
export function statusFault(lot: StorageLot, target: LotStatus, tank: readonly StorageLot[]): string {
  const { ton, xuat } = tonLo(lot)
  // Its results and certificates are those of the latex that has left.
  if (target === 'nap' && xuat > 0) return `Lô ${lot.code} đã xuất mủ — không nạp thêm. Mủ mới vào lô mới.`
  if (target === 'het') return Math.abs(ton) > TOLERANCE ? mustBeEmpty(lot, ton) : ''
  const isOver = lot.status === 'het' && Math.abs(ton) <= TOLERANCE
  const other = isOver && openLot(tank, lot.bon)
  return other && other.id !== lot.id ? `Bồn ${other.bon} đang có lô ${other.code} — không mở lại lô cũ được.` : ''
}

/** The status by what slips have taken of the lot. Latex that comes back opens it again, whichever lot its tank has by now. */
export function statusAfter(lot: StorageLot): LotStatus {
  const { ton, xuat } = tonLo(lot)
  const isMoved = lot.status === 'het' ? Math.abs(ton) > TOLERANCE : lot.status === 'day' && xuat > 0
  return isMoved ? 'xuat' : lot.status
}

/**
 * The lot may get the kind of a filling: it holds nothing, because its only latex went to another tank, or nothing else, where
 * the kind was mistyped (`own`); and nothing is said of it yet.
 */
export function takesKind({ status, nhap, xuat, kn, xuLy, mauQLCL }: StorageLot, own: boolean) {
  const fills = Object.values(nhap ?? {})
  const isOpen = !fills.length || (own && fills.length === 1 && fills[0]!.n === 1)
  return status === 'nap' && isOpen && [xuat, kn, xuLy, mauQLCL].every((entries) => !Object.keys(entries ?? {}).length)
}

/** Opened by mistake or emptied again, in an earlier year: latex of this day comes into a lot with the number of its own year. */
export const isPassed = (lot: StorageLot, day: string) => lot.nam < Number(day.slice(0, 4)) && takesKind(lot, false)

/** The lot that latex of this day joins, when it is pumped into the tank. */
export const lotToFill = (lots: readonly StorageLot[], tank: number | string | null | undefined, day: string) =>
  openLot(
    lots.filter((lot) => !isPassed(lot, day)),
    tank,
  )

/** Why latex may not be pumped into the lot; `own`: the row counts into it already. */
export function pumpingFault(lot: StorageLot, { bonTT, loai: kind }: TransferRow, own: boolean) {
  const { code, loai, status } = lot
  if (loai !== kind)
    return `Bồn ${bonTT} đang chứa lô ${code} (${tenLoai(loai)}) — KHÔNG được bơm ${tenLoai(kind)} vào. Chọn bồn khác.`
  if (status === 'nap' || own) return ''
  const wayOut = tonLo(lot).xuat
    ? 'Mủ mới bơm vào bồn khác; lượt cũ quên ghi thì cộng vào lô bằng "Xử lý / điều chỉnh" ở bước 8 · Bồn tồn trữ.'
    : 'Mở lại nạp ở bước 8 · Bồn tồn trữ nếu thật sự cần.'
  return `Lô ${code} ở bồn ${bonTT} đã ${TT_LO[status].toLowerCase()} — không nạp thêm. ${wayOut}`
}

/** The last day on which latex came or left: some finish a lot days later, others write tomorrow's date on its last slip. */
function lastDayOf({ nhap, xuat, ngayKetThuc }: StorageLot) {
  const last = [...Object.keys(nhap ?? {}), ...Object.values(xuat ?? {}).map(({ ngay }) => ngay)].sort().at(-1) ?? ''
  return ngayKetThuc && ngayKetThuc < last ? ngayKetThuc : last
}

/** Why latex of an earlier day is not in the lot: its tank held another one then. '' when it may be. `tank`: the tank's lots. */
export function otherLotFault(lot: StorageLot, tank: readonly StorageLot[], day: string): string {
  const other = tank.find(
    (one) => one.id !== lot.id && one.bon === lot.bon && firstDayOf(one) <= lot.ngayBatDau && lastDayOf(one) > day,
  )
  return other
    ? `Ngày ${showDay(day)} bồn ${lot.bon} còn chứa lô trước (${other.code}, ${showDay(firstDayOf(other))} – ${showDay(lastDayOf(other))}): xem lại bồn. Lượt quên ghi thì cộng vào lô đó bằng "Xử lý / điều chỉnh" ở bước 8 · Bồn tồn trữ.`
    : ''
}

/** What has left by a slip, whatever the tests say by now: who lowered it by mistake puts it back. */
export const takenBy = (lot: Partial<StorageLot> | undefined, slip: string) =>
  Math.max(lot?.xuat?.[slip]?.kg ?? 0, lot?.lowered?.[slip] ?? 0)

/** Why no latex may leave the lot, by what its tests say; '' when it may. */
export function exportFault({ code, status }: StorageLot, check: ReturnType<typeof exportCheck>): string {
  if (status === 'nap') return `Lô ${code} đang nạp — chốt đầy bồn trước khi xuất.`
  if (!check) return `Lô ${code} chưa có kết quả kiểm nghiệm — chưa được xuất (QTCN 5.3.6.2).`
  const { test, verdict, isOld } = check
  if (verdict.dat === false)
    return `Lô ${code} — KQ kiểm nghiệm ${showDay(test.ngay)} chưa đạt TCVN 6314:2013 (${verdict.loi.join('; ')}). Xử lý tại bồn và kiểm lại.`
  return isOld ? `Lô ${code} nhận thêm mủ sau lần kiểm ${showDay(test.ngay)} — kiểm lại trước khi xuất.` : ''
}

/**
 * Latex left by what its tests said: from the next day on they stay, and what is measured anew is a result of its own. ''
 * for a result that may still be changed.
 */
export function resultHeld(
  { xuat }: Pick<StorageLot, 'xuat'>,
  { ngay }: Pick<LotResult, 'ngay'>,
  today: string,
): string {
  const left = Object.values(xuat ?? {}).find((slip) => slip.ngay >= ngay && slip.ngay < today)
  return left ? `Mủ đã xuất ngày ${showDay(left.ngay)} theo kết quả này: ghi kết quả mới, không sửa kết quả cũ.` : ''
}
