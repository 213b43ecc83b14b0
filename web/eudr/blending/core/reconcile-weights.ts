// A compartment's weights once more from the weigh records of the days on which its trucks came.
import type { Fill, VehicleRef } from '#records/blending'
import { normCode } from '#utils/text'
import { dayOfRef, type DayRecords, type DayTruck, onlyMatch } from './fill-trucks'
import { kgOfKind, sumsOf } from './fills'
import { plateOfTruck, drcOf, vehicleKey } from './tanks'

/** How a trip was found. */
export interface Counters {
  /** As it is stored. */
  ok: number
  /** Again, by day and plate. */
  khopLai: number
  /** No record. */
  mat: number
  /** Several records of the plate on that day. */
  trung: number
  /** Its record has another kind of coagulum. */
  khacLoai: number
  /** Its record has no coagulum. */
  khongTap: number
}

export interface Problem {
  /** Names the trip in the choices. */
  key: string
  ngay: string
  xe: string
  ly: string
  cands: DayTruck[]
}

interface Weight {
  fresh: number
  dry: number
}
export interface Reconciled {
  fills: Fill[]
  counters: Counters
  problems: Problem[]
  before: Weight
  after: Weight
}

/** Both trips of a vehicle may be in doubt on one day: each has its own choice. */
export const keyOfTrip = (ref: VehicleRef, fill: Fill) => vehicleKey(plateOfTruck(ref), dayOfRef(ref, fill), ref.tripNo)

const coagulum = (truck: DayTruck) => truck.muChen + truck.muDong + truck.muDay
const number = (value: unknown) => Number(value) || 0
const weightOf = ({ freshKg, dryKg }: Fill) => ({ fresh: number(freshKg), dry: number(dryKg) })

const reasons = {
  mat: 'không tìm thấy phiếu cân',
  trung: 'nhiều phiếu cùng biển số trong ngày',
  khacLoai: 'phiếu cân ghi loại mủ khác',
  khongTap: 'phiếu cân không có mủ tạp',
}

/** `chosen`: the record that somebody took for a trip. */
export function reconcile(
  fills: readonly Fill[],
  days: ReadonlyMap<string, DayRecords>,
  chosen: ReadonlyMap<string, string>,
): Reconciled {
  const counters: Counters = { ok: 0, khopLai: 0, mat: 0, trung: 0, khacLoai: 0, khongTap: 0 }
  const problems = new Map<string, Problem>()
  /** A record's kg of one kind belong to one trip. */
  const used = new Set<string>()
  const found = new Map<VehicleRef, DayTruck>()
  const recordsOf = (ref: VehicleRef, fill: Fill) => days.get(dayOfRef(ref, fill))
  const trips = fills.flatMap((fill) =>
    isWeighed(fill) ? fill.vehicleRefs!.filter(({ manual }) => !manual).map((ref) => ({ ref, fill })) : [],
  )
  const take = (ref: VehicleRef, { subtype }: Fill, record: DayTruck) => {
    found.set(ref, record)
    used.add(`${record.id}|${subtype}`)
  }

  // What is certain goes first, so that the rest is looked for among what is left.
  for (const { ref, fill } of trips) {
    const id = chosen.get(keyOfTrip(ref, fill)) ?? ref.deliveryId ?? ''
    const record = recordsOf(ref, fill)?.byId.get(id)
    if (record && !used.has(`${id}|${fill.subtype}`)) take(ref, fill, record)
  }
  for (const { ref, fill } of trips) {
    const records = recordsOf(ref, fill)
    const open = (list: Iterable<DayTruck>) => [...list].filter(({ id }) => !used.has(`${id}|${fill.subtype}`))
    const alike = open(records?.byPlate.get(normCode(plateOfTruck(ref))) ?? [])
    const report = (why: keyof typeof reasons, cands: DayTruck[]) => {
      counters[why]++
      const key = keyOfTrip(ref, fill)
      const current = found.get(ref)
      const all = current && !cands.includes(current) ? [current, ...cands] : cands
      problems.set(key, { key, ngay: dayOfRef(ref, fill), xe: plateOfTruck(ref) || '?', ly: reasons[why], cands: all })
    }
    /** Perhaps the plate was written differently: the day's other coagulum of the same team. */
    const others = () =>
      open(records?.byId.values() ?? []).filter(
        (one) => coagulum(one) > 0 && (!ref.doi || normCode(one.donVi) === normCode(ref.doi)),
      )

    let record = found.get(ref)
    if (!record) {
      record = onlyMatch(alike, ref)
      if (!record) {
        if (alike.length) report('trung', alike)
        else report('mat', others())
        continue
      }
      take(ref, fill, record)
    }
    if (kgOfKind(record, fill.subtype).fresh > 0) {
      if (record.id === ref.deliveryId) counters.ok++
      else counters.khopLai++
      const key = keyOfTrip(ref, fill)
      // A choice stays in sight, so that it can be changed.
      if (chosen.get(key) === record.id)
        problems.set(key, {
          key,
          ngay: dayOfRef(ref, fill),
          xe: plateOfTruck(ref) || '?',
          ly: 'đã chọn phiếu',
          cands: [record, ...(alike.length ? alike : others())],
        })
    } else report(coagulum(record) > 0 ? 'khacLoai' : 'khongTap', alike)
  }

  const results = fills.map((fill): Fill => {
    if (!isWeighed(fill)) return fill
    const refs = fill.vehicleRefs!
    const { fresh, dry } = sumsOf(
      refs.map((ref) => {
        const record = found.get(ref)
        if (record) return kgOfKind(record, fill.subtype)
        return ref.manual ? { fresh: number(ref.freshKg), dry: number(ref.dryKg) } : { fresh: 0, dry: 0 }
      }),
    )
    const vehicleRefs = refs.map((ref) => {
      const id = found.get(ref)?.id
      return id && id !== ref.deliveryId ? { ...ref, deliveryId: id } : ref
    })
    return { ...fill, vehicleRefs, freshKg: fresh, dryKg: dry, drc: drcOf(fresh, dry, 2) }
  })
  return {
    fills: results,
    counters,
    problems: [...problems.values()],
    before: sumsOf(fills.map(weightOf)),
    after: sumsOf(results.map(weightOf)),
  }
}

/** Typed intakes and those of partners have no weigh records. */
export const isWeighed = ({ entryMode, origin, shipmentRefs, vehicleRefs }: Fill) =>
  entryMode !== 'manual' && origin !== 'toll' && !shipmentRefs?.length && !!vehicleRefs?.length
