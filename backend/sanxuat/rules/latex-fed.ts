// Latex of the centrifuge: what is in a storage lot came on trucks, which are free for no other tank.
import { vehicleKey } from '#eudr/blending/core/tanks'
import { FAC, type TruckRow, WORKBOOK_DAYS, type WorkbookDay } from '#records/latex-workbook'
import { truckTotals } from '#sanxuat/lytam/core/masses'
import { tonLo } from '#sanxuat/lytam/core/stock'
import { showDay } from '#utils/dates'
import { round, showNumber, sum } from '#utils/numbers'
import { isSlip } from './balance'
import type { Ask } from '#backend/rules/index'
import type { originIn } from './latex-lots'
import { changed } from '#backend/rules/people'
import { insist } from '#backend/rules/refusal'

/** The day on which the latex of a truck went through the centrifuges into a lot; '' while it waits. `read`: the books. */
function centrifugedOn({ ho }: WorkbookDay, truck: TruckRow | undefined, read: Ask['get']): string {
  const batches = Object.values(ho ?? {}).filter(({ hoSo }) => !!truck?.ho && String(hoSo) === String(truck.ho))
  const made = batches.find(({ ngayLT, loai }) => {
    const day = ngayLT ? (read(`${WORKBOOK_DAYS}/${FAC}_${ngayLT}`) as WorkbookDay | null) : null
    return Object.values(day?.tc ?? {}).some((row) => row.loId && (!loai || row.loai === loai))
  })
  return made?.ngayLT ?? ''
}

/** A new import gives the record of a truck another id. */
const keyOf = ({ soXe, ngay, trip }: NonNullable<TruckRow['wex']>) => vehicleKey(soXe, ngay, trip)
/** Latex that is in a lot is not free for a blending tank: its truck stays in the books, and in a feed tank. */
export function keepsFedTrucks({ doc, next, get }: Ask): boolean {
  const [was, is] = [doc, next] as (WorkbookDay | null)[]
  if (!was || !changed({ doc, next }).includes('xe')) return true
  const now = Object.values(is?.xe ?? {})
  return Object.values(was.xe ?? {}).every((truck) => {
    if (!truck.wex) return true
    const same = now.filter(({ wex, ho }) => !!ho && !!wex && keyOf(wex) === keyOf(truck.wex!))
    if (same.length && !isSlip(truck.nhan ?? 0, [sum(same.map(({ nhan }) => nhan)) || 1])) return true
    const day = centrifugedOn(was, truck, get)
    const words = `Mủ của xe ${truck.xe} đã ly tâm ngày ${showDay(day)}: giữ dòng xe và hồ của nó. Nhập nhầm thì nhờ quản trị nhà máy.`
    return insist(!day, words)
  })
}

/** Has the workbook's lot a digit too many, beside what was pumped into it and what came on trucks on its days? In words. */
export function unexplained({ lot, days }: NonNullable<ReturnType<typeof originIn>>, known = 0): string {
  const { nhap, dieuChinh } = tonLo(lot)
  const kg = round(nhap + dieuChinh)
  const came = truckTotals(Object.values(days).flatMap((day) => Object.values(day?.xe ?? {}))).kg
  const isTooMuch = kg > known && (isSlip(kg, [nhap]) || isSlip(kg, [came]))
  if (!isTooMuch) return ''
  return `Lô ${lot.code}: ${showNumber(kg)} kg latex, mà xe chở đến ${showNumber(came, 0)} kg, nạp ${showNumber(nhap, 0)} kg: thừa một chữ số? Nếu đúng thì nhờ quản trị nhà máy.`
}
