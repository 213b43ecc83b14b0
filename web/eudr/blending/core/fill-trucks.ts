// The weigh record of a truck that an intake names. Records get new ids with every import, old intakes stored none, and the
// list of a day's trucks leaves some records out: plate and day tell the truck then, if they tell one.
import { plateOfTruck } from '#eudr/blending/core/tanks'
import type { Fill, VehicleRef } from '#records/blending'
import type { HarvestRecord } from '#records/harvest'
import { normCode } from '#utils/text'
import { readTruck, type Truck } from '#eudr/trucks/core/truck-days'

/** A record with the trip that it names, if it does. */
export interface DayTruck extends Truck {
  trip: string
}
export interface DayRecords {
  byId: Map<string, DayTruck>
  byPlate: Map<string, DayTruck[]>
}

export function dayRecords(records: readonly (Partial<HarvestRecord> & { id: string })[]): DayRecords {
  const all = records.map((one): DayTruck => ({ ...readTruck(one), trip: String(one.tripNo ?? one.chuyen ?? '') }))
  const byPlate = new Map<string, DayTruck[]>()
  for (const truck of all) {
    const plate = normCode(truck.soXe)
    if (plate) byPlate.set(plate, [...(byPlate.get(plate) ?? []), truck])
  }
  return { byId: new Map(all.map((truck) => [truck.id, truck])), byPlate }
}

export const dayOfRef = (ref: VehicleRef, { date }: Pick<Fill, 'date'>) => String(ref.ngay || date || '').slice(0, 10)

/** Several records of one plate are never guessed: the trip tells, or nothing does. */
export function onlyMatch<Record extends { trip: string }>(records: readonly Record[], { tripNo }: VehicleRef) {
  if (records.length < 2) return records[0]
  const same = records.filter(({ trip }) => tripNo && trip === String(tripNo))
  return same.length === 1 ? same[0] : undefined
}

export interface Found {
  d: Truck | null
  /** By its id among the loaded trucks, by its id among the day's records, by plate and day; '' when it is not found. */
  cach: 'id' | 'ngay' | 'bienso' | ''
}

export interface Sources {
  truck: (id: string) => Truck | undefined
  /** Undefined while the day's records have not been read. */
  day: (day: string) => DayRecords | undefined
}

export function findTruck(ref: VehicleRef | undefined, fill: Fill, from: Sources): Found {
  if (!ref || ref.manual) return { d: null, cach: '' }
  const { deliveryId = '' } = ref
  const loaded = deliveryId && from.truck(deliveryId)
  if (loaded) return { d: loaded, cach: 'id' }
  const records = from.day(dayOfRef(ref, fill))
  const stored = records?.byId.get(deliveryId)
  if (stored) return { d: stored, cach: 'ngay' }
  const found = onlyMatch(records?.byPlate.get(normCode(plateOfTruck(ref))) ?? [], ref)
  return found ? { d: found, cach: 'bienso' } : { d: null, cach: '' }
}

/** Matched again; its day is not read yet; stored without an id; truly lost. */
export type RefState = 'khopLai' | 'chuaTai' | 'khongMa' | 'moCoi' | ''

export function stateOfRef(ref: VehicleRef, fill: Fill, from: Sources): RefState {
  const { d, cach } = findTruck(ref, fill, from)
  if (ref.manual || cach === 'id') return ''
  if (d) return 'khopLai'
  if (!from.day(dayOfRef(ref, fill))) return 'chuaTai'
  return ref.deliveryId ? 'moCoi' : 'khongMa'
}
