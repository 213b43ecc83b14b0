// Joins the factory's trucks to the hand-overs of the reception points, and divides a truck among its points.
import type { Handover } from '#records/handovers'
import type { HarvestRecord } from '#records/harvest'
import { LOAI, type Loai, type Weighing } from '#records/weighings'
import { ruleDates } from '#sanluong/core/constants'
import { tripNumber } from '#sanluong/handovers/core/newest-handovers'
import { kgOf, measuredTsc, type FieldRules } from './yield-factors'
import { vehicleKey, vehicleOfHarvest } from '#sanluong/transport/core/wex-vehicle'

export interface Truck {
  record: HarvestRecord
  day: string
  /** Hand-overs of its plate on that day, and those among them that it carries. */
  ofPlate: Handover[]
  own: Handover[]
  /** Takes no part in any allocation until the TSC is entered. */
  waiting: boolean
}

export const pointKey = (team: string | undefined, point: string | undefined, day: string) =>
  `${team ?? ''}|${point ?? ''}|${day}`
const keyOf = ({ idphongban, idbophan, ngay }: Weighing | Handover) => pointKey(idphongban, idbophan, ngay)

export function joinTrucks(harvest: HarvestRecord[], handovers: Handover[], weighings: Weighing[]): Truck[] {
  const byPlate = group(
    handovers.filter(({ ngay, vehicleNo }) => ngay && vehicleNo),
    ({ ngay, vehicleNo }) => `${ngay}|${vehicleKey(vehicleNo)}`,
  )
  const vehicles = harvest.map((record) => {
    const { plate, trip } = vehicleOfHarvest(record)
    return { record, trip, key: plate && `${record.importDate}|${vehicleKey(plate)}` }
  })
  const sameVehicle = group(vehicles, ({ key }) => key)
  const unmeasured = new Set(
    weighings.filter((one) => one.idvc_phancao && kgOf(one.nuoc) > 0 && !measuredTsc(one)).map((one) => keyOf(one)),
  )
  return vehicles.map(({ record, trip, key }) => {
    const day = record.importDate
    const ofPlate = byPlate.get(key) ?? []
    const trips = new Set(sameVehicle.get(key)!.map((other) => other.trip))
    const own = day < ruleDates.ownTrip ? ofPlate : handoversOfTrip(ofPlate, trip, trips)
    const waiting = day >= ruleDates.waitForTsc && own.some((one) => kgOf(one.nuoc) > 0 && unmeasured.has(keyOf(one)))
    return { record, day, ofPlate, own, waiting }
  })
}

/** Only when both sides show the same trips is the number worth anything; else the plate's trucks share all. */
function handoversOfTrip(ofPlate: Handover[], trip: number, wexTrips: Set<number>) {
  const trips = new Set(ofPlate.map(tripNumber))
  if (trips.size < 2 || trips.size !== wexTrips.size || ![...wexTrips].every((one) => trips.has(one))) return ofPlate
  return ofPlate.filter((handover) => tripNumber(handover) === trip)
}

function group<Item>(items: Item[], keyOf: (item: Item) => string) {
  const groups = new Map<string, Item[]>()
  for (const item of items) {
    const key = keyOf(item)
    const known = groups.get(key)
    if (known) known.push(item)
    else groups.set(key, [item])
  }
  return groups
}

// ---- what was weighed at the points

/** Field dry rubber of one kind: in all, and by who or what it is credited to. */
export interface Share {
  total: number
  by: Map<string, number>
}
type Shares = Record<Loai, Share>

export interface FieldSums {
  /** By `pointKey`; by `teamKey`. */
  points: Map<string, Shares>
  teams: Map<string, Shares>
  /** Of the points: kg and dry kg of the weighings that have both, which gives their DRC. */
  drc: Map<string, Record<Loai, { kg: number; dry: number }>>
}
export const teamKey = (team: string | undefined, day: string) => `${team ?? ''}|${day}`

/** Adds up the weighings; `creditTo` names who gets a kind of a weighing, '' leaves it out. */
export function addUpField(
  weighings: Weighing[],
  { fieldQkByLoai }: FieldRules,
  creditTo: (weighing: Weighing, kind: Loai) => string,
): FieldSums {
  const field: FieldSums = { points: new Map(), teams: new Map(), drc: new Map() }
  for (const weighing of weighings) {
    const dry = fieldQkByLoai(weighing)
    const key = keyOf(weighing)
    const drc = entry(field.drc, key, () => ({ kg: 0, dry: 0 }))
    const levels = [
      entry(field.points, key, emptyShare),
      entry(field.teams, teamKey(weighing.idphongban, weighing.ngay), emptyShare),
    ]
    for (const kind of LOAI) {
      if (!dry[kind]) continue
      const kg = kgOf(weighing[kind])
      if (kg > 0 && dry[kind] > 0) {
        drc[kind].kg += kg
        drc[kind].dry += dry[kind]
      }
      const credited = creditTo(weighing, kind)
      if (credited) for (const shares of levels) credit(shares[kind], credited, dry[kind])
    }
  }
  return field
}

const emptyShare = (): Share => ({ total: 0, by: new Map() })
function credit(share: Share, to: string, dry: number) {
  share.total += dry
  share.by.set(to, (share.by.get(to) ?? 0) + dry)
}
function entry<Value>(map: Map<string, Record<Loai, Value>>, key: string, make: () => Value) {
  let found = map.get(key)
  if (!found) map.set(key, (found = { nuoc: make(), chen: make(), dong: make(), day: make() }))
  return found
}

/**
 * What an amount of this kind is divided by. Nobody weighed the kind there, as with rubber rinsed from the buckets:
 * then it goes to whoever weighed anything.
 */
export function shareForKind(shares: Shares | undefined, kind: Loai, day: string): Share | undefined {
  const own = shares?.[kind]
  if (!shares || own!.total > 0 || day < ruleDates.ownTrip) return own
  const pool = emptyShare()
  for (const one of LOAI) for (const [to, dry] of shares[one].by) credit(pool, to, dry)
  return pool.total > 0 ? pool : own
}

// ---- points of a truck

export interface PointWeight {
  team: string
  point: string
  weight: number
}

/** How a truck's rubber of one kind is divided among its points. */
export function pointWeights({ own, day }: Truck, kind: Loai, field: FieldSums): PointWeight[] {
  const points = new Map<string, PointWeight & { kg: number }>()
  for (const handover of own) {
    const { idphongban: team, idbophan: point = '' } = handover
    if (!team) continue
    const key = pointKey(team, point, day)
    const known = points.get(key)
    const kg = kgOf(handover[kind])
    if (known) known.kg += kg
    else points.set(key, { team, point, kg, weight: field.points.get(key)?.[kind].total ?? 0 })
  }
  const byField = [...points.values()]
  if (day < ruleDates.weightByKg) return byField

  const taking = [...points].filter(([key, { kg, weight }]) => {
    const shares = field.points.get(key)
    const any = day >= ruleDates.ownTrip && shares && LOAI.some((one) => shares[one].total > 0)
    return kg > 0 && (weight > 0 || any)
  })
  if (!taking.length) return byField
  const drcs = taking.map(([key]) => {
    const { kg = 0, dry = 0 } = field.drc.get(key)?.[kind] ?? {}
    return kg && dry / kg
  })
  let kgWithDrc = 0
  let dryWithDrc = 0
  taking.forEach(([, { kg }], at) => {
    if (drcs[at]) kgWithDrc += kg
    dryWithDrc += kg * drcs[at]!
  })
  const mean = kgWithDrc ? dryWithDrc / kgWithDrc : 1
  return taking.map(([, { team, point, kg }], at) => ({ team, point, weight: kg * (drcs[at] || mean) }))
}
