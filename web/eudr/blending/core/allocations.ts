// How much of each truck a tank takes: what others already hold, trucks that came back under a new id, and the totals.
import type { Allocation, Tank, VehicleRef } from '#records/blending'
import { FAC } from '#records/latex-workbook'
import { addDays } from '#utils/dates'
import { round } from '#utils/numbers'
import { areaConflict, areaOf, drcOf, isCompartment, keyOfAllocation, vehicleKey } from './tanks'
import type { Truck } from '#eudr/trucks/core/truck-days'
import type { Versions } from '#utils/together/merge'

/** Kilograms below this are the difference of two roundings. */
export const TOLERANCE = 0.01

/** What the open tank takes of a truck, with what identifies the truck should its record get another id. */
export interface TankLine {
  kg: number
  soXe: string
  ngay: string
  tripNo: number
  /** In percent, as stored: all that is known when the truck's record is gone. */
  drc?: number
}
export type TankLines = Map<string, TankLine>

export const lineOf = ({ soXe, ngay, _tripNo }: Truck, kg: number): TankLine => ({
  kg: round(kg, 2),
  soXe,
  ngay,
  tripNo: _tripNo ?? 1,
})

/** A tank's trucks as pages know them that name no kilograms. */
export const vehiclesOf = (allocations: readonly Allocation[]): VehicleRef[] =>
  allocations.map(({ deliveryId, soXe, tripNo, doi, ngay }) => ({ deliveryId, vehicleNo: soXe, tripNo, doi, ngay }))

/** A truck that the centrifuge took in. */
export interface CentrifugeFeed {
  deliveryId?: string
  soXe: string
  ngay: string
  tripNo: number
  allocatedKg: number
}

interface CentrifugeDay {
  xe?: Record<string, { nhan?: unknown; wex?: { id?: string; soXe?: string; ngay?: string; trip?: unknown } }>
}
/** It takes trucks over on their own day, which the weighbridge may have corrected since. */
export const centrifugeDays = (days: readonly string[]) => [
  ...new Set(days.flatMap((day) => [addDays(day, -1), day, addDays(day, 1)])),
]
export const feedsOf = (data: object | null | undefined, day: string): CentrifugeFeed[] =>
  Object.values((data as CentrifugeDay | undefined)?.xe ?? {}).flatMap(({ wex, nhan }) =>
    wex && Number(nhan) > 0
      ? [
          {
            deliveryId: wex.id,
            soXe: wex.soXe ?? '',
            ngay: wex.ngay || day,
            tripNo: Number(wex.trip) || 1,
            allocatedKg: Number(nhan),
          },
        ]
      : [],
  )

export interface Holder {
  code: string
  kg: number
  factory: string
}
interface Held extends Holder {
  deliveryId?: string
  strict: string
  area: string
}

export interface Others {
  tanks: readonly Tank[]
  /** The tank that is being filled: it does not stand in its own way. */
  except: string
  /** All trucks that are loaded: only they tell whether a plate came once that day. */
  trucks: readonly Truck[]
  centrifuge?: readonly CentrifugeFeed[]
}

const loose = (vehicle: string, day: string) => vehicleKey(vehicle, day, 1)
export const keyOfTruck = ({ soXe, ngay, _tripNo }: Truck) => vehicleKey(soXe, ngay, _tripNo)

/** Who else holds how much of each truck, by the truck's id. */
export function heldElsewhere(wanted: readonly Truck[], { tanks, except, trucks, centrifuge = [] }: Others) {
  const days = new Set(wanted.map(({ ngay }) => ngay))
  const ids = new Set(wanted.map(({ id }) => id))
  const held = new Map<string, Held[]>()
  const ofTruck = new Map<string, Held[]>()
  const note = (entry: Pick<Allocation, 'soXe' | 'ngay' | 'tripNo'>, one: Held) => {
    const key = loose(entry.soXe, entry.ngay)
    held.set(key, [...(held.get(key) ?? []), one])
    if (one.deliveryId) ofTruck.set(one.deliveryId, [...(ofTruck.get(one.deliveryId) ?? []), one])
  }
  for (const tank of tanks) {
    if (tank.id === except || isCompartment(tank) || tank.deletedAt) continue
    const { code = '?', factory = '' } = tank
    for (const entry of tank.allocations ?? []) {
      // The weighbridge may have put a truck on another day since.
      const isWanted = days.has(String(entry.ngay).slice(0, 10)) || ids.has(entry.deliveryId)
      if (!(entry.allocatedKg > 0) || !isWanted) continue
      const area = areaOf(entry.wexDvcs, factory)
      const kg = Number(entry.allocatedKg)
      note(entry, { code, factory, kg, area, deliveryId: entry.deliveryId, strict: keyOfAllocation(entry) })
    }
  }
  for (const entry of centrifuge)
    note(entry, {
      code: 'Ly Tâm',
      factory: FAC,
      kg: entry.allocatedKg,
      area: areaOf(FAC),
      deliveryId: entry.deliveryId,
      strict: keyOfAllocation(entry),
    })

  const known = new Set(trucks.map(({ id }) => id))
  const sameVehicle = new Map<string, number>()
  for (const { soXe, ngay } of trucks)
    if (days.has(ngay)) sameVehicle.set(loose(soXe, ngay), (sameVehicle.get(loose(soXe, ngay)) ?? 0) + 1)

  return new Map(
    wanted.map((truck): [string, Holder[]] => {
      const key = loose(truck.soXe, truck.ngay)
      const once = sameVehicle.get(key) === 1
      const isSame = ({ deliveryId, area, strict }: Held) =>
        !known.has(deliveryId ?? '') && // else it belongs to a truck that is here itself
        !areaConflict(areaOf(truck.wexDvcs), area) &&
        (once || strict === keyOfTruck(truck))
      const own = ofTruck.get(truck.id) ?? []
      const byKey = (held.get(key) ?? []).filter((one) => !own.includes(one) && isSame(one))
      return [truck.id, [...own, ...byKey].map(({ code, kg, factory }) => ({ code, kg, factory }))]
    }),
  )
}

export const sumKg = (holders: readonly Holder[] = []) => holders.reduce((sum, { kg }) => sum + kg, 0)
export const freeKg = (truck: Truck, holders: readonly Holder[] | undefined) =>
  Math.max(0, round(truck.muNuoc - sumKg(holders), 2))

/** Moves lines to the present ids of their trucks. A truck that is not found keeps its line under the old id. */
export function relink(lines: TankLines, trucks: readonly Truck[], factory: string): TankLines {
  const here = trucks.filter(({ wexDvcs }) => !areaConflict(areaOf(wexDvcs), areaOf('', factory)))
  const byId = new Map(trucks.map((truck) => [truck.id, truck]))
  const result: TankLines = new Map()
  const find = (line: TankLine) => {
    const key = vehicleKey(line.soXe, line.ngay, line.tripNo)
    const same = here.filter((truck) => keyOfTruck(truck) === key)
    // A seller may come twice a day: each line takes a record that no other has.
    const open = same.filter(({ id }) => !lines.has(id) && !result.has(id))
    if (same.length) return open.find(({ muNuoc }) => muNuoc >= line.kg - TOLERANCE) ?? open[0] ?? same.at(-1)
    const alike = here.filter(({ soXe, ngay }) => line.soXe && loose(soXe, ngay) === loose(line.soXe, line.ngay))
    return alike.length === 1 ? alike[0] : undefined
  }
  for (const [id, line] of lines) {
    if (line.kg <= 0) continue
    const truck = byId.get(id) ?? find(line)
    if (!truck) result.set(id, line)
    else {
      const before = result.get(truck.id)?.kg ?? 0
      result.set(truck.id, lineOf(truck, before ? Math.min(before + line.kg, truck.muNuoc) : line.kg))
    }
  }
  return result
}

export const linesOf = (allocations: readonly Allocation[] = []): TankLines =>
  new Map(
    allocations.map(({ deliveryId, allocatedKg, soXe, ngay, tripNo, drc }) => [
      deliveryId,
      { kg: Number(allocatedKg) || 0, soXe, ngay, tripNo: Number(tripNo) || 1, drc: Number(drc) || 0 },
    ]),
  )

type Accepted = Pick<Truck, 'muNuoc' | 'qkMuNuoc' | 'drc'>

/** Dry kg of a part of a truck: what the factory accepted is the anchor; until it is tested, what was known before. */
export function dryOf({ kg, drc: stored = 0 }: Pick<TankLine, 'kg' | 'drc'>, truck: Accepted | undefined): number {
  if (!truck) return (kg * stored) / 100
  const { muNuoc, qkMuNuoc, drc } = truck
  if (qkMuNuoc && muNuoc) return kg >= muNuoc - TOLERANCE ? qkMuNuoc : (qkMuNuoc * kg) / muNuoc
  return (kg * (drc || stored)) / 100
}

export function totalsOf(lines: TankLines, truckOf: (id: string) => Accepted | undefined) {
  const taken = [...lines].filter(([, { kg }]) => kg > 0)
  const fresh = round(
    taken.reduce((sum, [, { kg }]) => sum + kg, 0),
    2,
  )
  const dry = round(
    taken.reduce((sum, [id, line]) => sum + dryOf(line, truckOf(id)), 0),
    2,
  )
  return { fresh, dry, drc: drcOf(fresh, dry), nVeh: taken.length }
}

/** Latex is tested hours after it was poured. Until then the tank's DRC lacks the dry rubber of these trucks. */
export const isTested = ({ allocations = [] }: { allocations?: readonly Allocation[] }) =>
  !allocations.some(({ drc, allocatedKg }) => drc === 0 && Number(allocatedKg) > 0)

/** "H3/2-19/07/26": tank, its run of the day, the day. */
export const tankCode = (prefix: 'H' | 'BN', tankNo: string | number, run: number, day: string) =>
  `${prefix}${tankNo}/${run}-${day.slice(8, 10)}/${day.slice(5, 7)}/${day.slice(2, 4)}`

/** The how-manieth run of its tank on its day a new record is. */
export const nextRun = (tanks: readonly Tank[], { id, tankNo, date, factory }: Tank) =>
  1 +
  tanks.filter(
    (tank) =>
      !isCompartment(tank) &&
      tank.id !== id &&
      String(tank.tankNo) === String(tankNo) &&
      tank.date === date &&
      (tank.factory || factory) === factory,
  ).length

/**
 * The lines to store when somebody else saved the tank meanwhile: their changes stay where this form changed nothing.
 */
export function mergeLines({ shown, mine, stored }: Versions<TankLines>) {
  const kg = (lines: TankLines, id: string) => lines.get(id)?.kg ?? 0
  const merged: TankLines = new Map()
  /** Trucks whose line is the other person's. */
  const theirs: string[] = []
  /** Trucks of which the other person had entered something else, which this form takes the place of. */
  const replaced: string[] = []
  for (const id of new Set([...mine.keys(), ...stored.keys()])) {
    const untouched = kg(mine, id) === kg(shown, id)
    const line = untouched ? stored.get(id) : mine.get(id)
    if (kg(stored, id) !== kg(shown, id) && kg(stored, id) !== kg(mine, id)) (untouched ? theirs : replaced).push(id)
    if (line && line.kg > 0) merged.set(id, line)
  }
  return { merged, theirs, replaced }
}
