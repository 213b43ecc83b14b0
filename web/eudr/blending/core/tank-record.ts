// What a latex tank stores of its form and its trucks, and what speaks against it.
import type { Allocation, BlendingTank, Tank } from '#records/blending'
import type { Truck } from '#eudr/trucks/core/truck-days'
import type { Settled } from '#utils/documents/settled'
import { showNumber } from '#utils/numbers'
import { freeKg, type Holder, type TankLines, TOLERANCE } from './allocations'

type TruckOf = (id: string) => Truck | undefined
/** All fields but those that follow from the trucks. */
export type TankFields = Omit<BlendingTank, 'code'>

/** `gardens`: the lots of each truck whose record is there; of another one `before` tells what is known. */
export function allocationsOf(
  lines: TankLines,
  truckOf: TruckOf,
  gardens: ReadonlyMap<string, string[]>,
  before: readonly Allocation[],
): Allocation[] {
  const known = new Map(before.map((one) => [one.deliveryId, one]))
  return [...lines].map(([id, line]) => {
    const [truck, old] = [truckOf(id), known.get(id)]
    return {
      deliveryId: truck?.id ?? id,
      soXe: line.soXe || old?.soXe || '',
      tripNo: line.tripNo || old?.tripNo || 1,
      doi: truck?.donVi || old?.doi || '',
      ngay: line.ngay || old?.ngay || '',
      allocatedKg: line.kg,
      wexDvcs: truck?.wexDvcs || old?.wexDvcs || '',
      drc: truck?.drc || Number(old?.drc) || 0,
      plotCodes: gardens.get(id) ?? old?.plotCodes ?? [],
    }
  })
}

const differs = (one: object, other: object, names: readonly string[]) =>
  names.some(
    (name) => String((one as Record<string, unknown>)[name]) !== String((other as Record<string, unknown>)[name]),
  )

/** Of a tank whose rubber has left; '' when nothing of that changes. `trucks`: as they are stored, and as they would be. */
export function problemOf(
  fields: TankFields,
  loaded: Tank | undefined,
  trucks: { stored: TankLines; next: TankLines },
  settled: Settled | undefined,
) {
  const amounts = (lines: TankLines) =>
    [...lines]
      .map(([truck, { kg }]) => `${truck} ${kg}`)
      .sort()
      .join()
  if (settled && amounts(trucks.next) !== amounts(trucks.stored)) return `Xe của hồ này giữ nguyên: ${settled.by}.`
  const isMoved = !!loaded && differs(loaded, fields, ['date', 'tankNo'])
  return settled && isMoved ? `Ngày và số hồ giữ nguyên: ${settled.by}.` : ''
}

/** Of the first truck that has not so much left; '' when all have. */
export function overdrawn(lines: TankLines, truckOf: TruckOf, held: ReadonlyMap<string, readonly Holder[]>) {
  for (const [id, { kg, soXe }] of lines) {
    const truck = truckOf(id)
    const holders = truck && held.get(truck.id)
    const free = truck ? freeKg(truck, holders) : kg
    if (kg <= free + TOLERANCE) continue
    const codes = [...new Set(holders?.map(({ code }) => code))].join(', ')
    const where = codes && ` (phần kia đã vào ${codes})`
    return `Xe ${soXe}: lấy ${showNumber(kg)} kg, chỉ còn ${showNumber(free)} kg${where}. Sửa lại số kg rồi lưu.`
  }
  return ''
}

/** What the form left as it was may have been changed elsewhere: the status above all. */
export function changesOf(record: BlendingTank, fields: TankFields, loaded: Tank | undefined): Partial<BlendingTank> {
  if (!loaded) return record
  const isSame = (...names: string[]) => !differs(loaded, record, names)
  const kept = Object.keys(fields).filter((name) => isSame(name))
  if (isSame('date', 'tankNo', 'factory')) kept.push('code', 'dailySeq')
  return Object.fromEntries(Object.entries(record).filter(([name]) => !kept.includes(name)))
}
