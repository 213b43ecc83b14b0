// What speaks against a truck of the centrifuge's book before it is written: what is refused, and what is asked.
import type { Question } from '#components/dialog'
import { vehicleKey as keyOfTrip } from '#eudr/blending/core/tanks'
import type { TruckRow } from '#records/latex-workbook'
import { readWexVehicle, vehicleKey } from '#sanluong/transport/core/wex-vehicle'
import { truckMass } from './core/masses'
import { showRounded } from './core/numbers'

type Shown = TruckRow | undefined

/** Only a truck of the weighbridge may be without both weighings. */
export function weighingFault({ can1, can2 }: TruckRow, shown: Shown) {
  if (shown?.wex && can1 == null && can2 == null) return ''
  if (can1 == null || can2 == null) return 'Nhập đủ Cân lần 1 và Cân lần 2'
  return can1 > can2 ? '' : 'Cân lần 1 phải lớn hơn Cân lần 2 (KL mủ nhà máy nhận > 0)'
}

/** Why it cannot be stored; '' when it can. */
export function problemOf(row: TruckRow, shown: Shown) {
  if (!row.xe) return 'Nhập số xe'
  const fault = weighingFault(row, shown)
  if (fault) return fault
  if (!((row.nhan ?? 0) > 0)) return 'Nhập KL nhà máy nhận (kg)'
  return row.drc == null || (row.drc > 0 && row.drc < 100) ? '' : 'DRC phải trong khoảng 0–100%'
}

/** Trucks of which somebody has typed a row before their tickets came: taken over as well, their latex would count twice. */
export function typedBefore<One extends { soXe: string }>(trucks: readonly One[], rows: readonly Partial<TruckRow>[]) {
  const keyOf = (text: unknown) => {
    const { plate, trip } = readWexVehicle(text)
    return plate && `${vehicleKey(plate)}|${trip}`
  }
  const typed = new Set(rows.flatMap(({ wex, xe }) => (wex ? [] : keyOf(xe) || [])))
  return trucks.filter(({ soXe }) => typed.has(keyOf(soXe)))
}

/** What is asked before it is stored, one after the other. `others`: of its day; `more`: than its truck has left. */
export function questionsOf(row: TruckRow, shown: Shown, others: readonly TruckRow[], more = ''): Question[] {
  const { xe, can1, can2 } = row
  const isSame = (one: TruckRow) => one.xe === xe && one.can1 === can1 && one.can2 === can2
  const isTwin = can1 != null && !(shown && isSame(shown)) && others.some(isSame)
  const imported = shown ? [] : others.flatMap(({ wex }) => wex ?? [])
  const questions = [
    isTwin && {
      title: `Sổ ngày này đã có xe ${xe}, cân ${showRounded(can1)} – ${showRounded(can2)} kg. Vẫn ghi thêm?`,
      yes: 'Vẫn ghi',
      no: 'Xem lại',
    },
    // Its ticket has been taken over from the weighbridge.
    typedBefore(imported, [row]).length > 0 && {
      title: `Xe ${xe} đã nạp từ WEX trong ngày`,
      text: 'Cùng một chuyến thì mủ bị tính hai lần: sửa số cân ở dòng đã nạp.',
      yes: 'Chuyến khác, ghi',
      no: 'Xem lại',
      danger: true,
    },
    more && { title: `${more}. Vẫn lưu?`, yes: 'Vẫn lưu', no: 'Xem lại' },
  ]
  return questions.filter((one) => !!one)
}

const READINGS = ['tsc', 'drc', 'nh3', 'vfa', 'ph', 'koh', 'mg'] as const

/** A truck that was emptied into several tanks has one sample: its other parts, with the readings that were theirs, too. */
export function otherPartsOf<Row extends TruckRow>(others: readonly Row[], shown: Shown, row: TruckRow) {
  const keyOf = ({ wex }: TruckRow) => wex && keyOfTrip(wex.soXe, wex.ngay, wex.trip)
  const isSame = (a: TruckRow, b: TruckRow, name: keyof TruckRow) => (a[name] ?? null) === (b[name] ?? null)
  if (!shown?.wex) return []
  const changed = READINGS.filter((name) => !isSame(row, shown, name))
  return others.flatMap((one) => {
    const shared = keyOf(one) === keyOf(shown) ? changed.filter((name) => isSame(one, shown, name)) : []
    return shared.length ? { one, readings: Object.fromEntries(shared.map((name) => [name, row[name]])) } : []
  })
}

/** Whether they are corrected, too. */
export function wholeTruck({ xe }: TruckRow, parts: ReturnType<typeof otherPartsOf>): Question {
  const places = parts.map(({ one }) => `${showRounded(truckMass(one).nhan)} kg${one.ho ? ` ở hồ ${one.ho}` : ''}`)
  const title = `Xe ${xe} còn ${places.join(', ')}, cùng một mẫu. Sửa kết quả mẫu cho cả phần đó?`
  return { title, yes: 'Sửa cả xe', no: 'Chỉ phần này' }
}
