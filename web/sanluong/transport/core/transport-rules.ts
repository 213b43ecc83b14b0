// What each team's vehicles carried in a month, and to which factory. The weighbridge knows the vehicle and the reception
// area; of area A01 only the blending tanks tell whether field latex went to the block-rubber or the centrifuge factory.
import type { BlendingTank } from '#records/blending'
import { factories, type Factory, isFactory } from '#records/factories'
import { type HarvestRecord, weighedPlate } from '#records/harvest'
import { teams as teamNames } from '#records/teams'
import type { Unit } from '#records/units'
import { monthOf } from '#utils/dates'
import { compareText, unaccented } from '#utils/text'
import { LT_DONG } from '#sanluong/core/constants'
import { teamOfUnit, teamsByUnit } from '#sanluong/core/unit-team'
import { readWexVehicle, vehicleKey } from './wex-vehicle'
import { kgOf } from '#sanluong/yield/core/yield-factors'

export interface AcceptanceLine {
  id: string
  ngay: string
  soXe: string
  soCt: string
  donVi: string
  /** Reception area. */
  dvcs: string
  /** Fresh kg: field latex, and everything else. */
  mn: number
  mt: number
}
export interface TankAllocation {
  deliveryId: string
  soXe: string
  ngay: string
  kg: number
}
export interface MonthSource {
  month: string
  lines: AcceptanceLine[]
  /** Into tanks of area A01: for block rubber, as in factory A1, and for the centrifuge A2. */
  a1: TankAllocation[]
  a2: TankAllocation[]
  /** Days on which the former took latex into a tank. */
  intakeDays: Set<string>
}

export const acceptanceLine = (id: string, record: Partial<HarvestRecord>): AcceptanceLine => ({
  id,
  ngay: record.importDate || record.ngay || record.date || '',
  soXe: weighedPlate(record),
  soCt: record.soCt ?? '',
  donVi: record.donVi || record.idphongban || '',
  dvcs: (record.wexDvcs ?? '').toUpperCase(),
  mn: kgOf(record.muNuoc),
  mt: kgOf(record.muChen) + kgOf(record.muDong) + kgOf(record.muDay),
})

/** What tanks took from the month's trucks. A truck counts in its own month, also when it was poured in after it. */
export function tankAllocations(month: string, tanks: Iterable<BlendingTank>): Omit<MonthSource, 'month' | 'lines'> {
  const found = { a1: [] as TankAllocation[], a2: [] as TankAllocation[], intakeDays: new Set<string>() }
  for (const { factory = '', deletedAt, date, allocations = [] } of tanks) {
    const { area, line }: Partial<Factory> = isFactory(factory) ? factories[factory] : {}
    if (deletedAt || area !== 'A01' || line === 'coagulum') continue
    const isBlock = line === 'field-latex'
    if (isBlock && monthOf(date) === month) found.intakeDays.add(date)
    for (const { deliveryId = '', soXe = '', ngay = '', allocatedKg } of allocations) {
      const kg = kgOf(allocatedKg)
      if (kg <= 0 || monthOf(ngay) !== month) continue
      found[isBlock ? 'a1' : 'a2'].push({ deliveryId, soXe, ngay, kg })
      if (isBlock) found.intakeDays.add(ngay)
    }
  }
  return found
}

// ---- vehicles and teams

const plateOf = (plate: string) => vehicleKey(readWexVehicle(plate).plate)
/** The teams' tank trucks, and their trucks for mixed rubber. */
const isTeamVehicle = (plate: string) => /^\d+[AT]$/.test(plate)
const NO_PLATE = '(không số xe)'

/** The teams in the order of the company's reports. */
const ORDER = Object.values(teamNames)
const LAST_PLACE = 99

export const doiKeyOf = (unit: string, teams: readonly Pick<Unit, 'ten_doi'>[]) => keyOf(unit, teamOfUnit(unit, teams))
function keyOf(unit: string, team?: Pick<Unit, 'ten_doi'>) {
  const name = (team?.ten_doi || unit)
    .trim()
    .replace(/\s+/g, ' ')
    .replace(/(^|\s)(\S)/g, (_, before: string, letter: string) => before + letter.toUpperCase())
  const at = ORDER.findIndex((key) => unaccented(name).includes(unaccented(key)))
  return at < 0
    ? { key: name || 'KHAC', name: name || '(không rõ đội)', idx: LAST_PLACE }
    : { key: ORDER[at]!, name, idx: at }
}

// ---- the summary

/** Fresh kg. */
export interface CarriedKg {
  /** Field latex: to A1, to A2, of area A01 in no tank, and received in area A02. */
  bMn: number
  lMn: number
  uMn: number
  pMn: number
  /** Mixed rubber received outside area A02, and in it. */
  bMt: number
  pMt: number
}
const nothing = (): CarriedKg => ({ bMn: 0, lMn: 0, uMn: 0, pMn: 0, bMt: 0, pMt: 0 })
export function addUpKg(all: Iterable<CarriedKg>) {
  const sum = nothing()
  for (const one of all) add(sum, one)
  return sum
}
function add(sum: CarriedKg, { bMn, lMn, uMn, pMn, bMt, pMt }: CarriedKg) {
  sum.bMn += bMn
  sum.lMn += lMn
  sum.uMn += uMn
  sum.pMn += pMn
  sum.bMt += bMt
  sum.pMt += pMt
}

export interface VehicleDay extends CarriedKg {
  ngay: string
  tickets: string[]
}
export interface Vehicle extends CarriedKg {
  plate: string
  days: VehicleDay[]
}
export interface TeamVehicles {
  key: string
  name: string
  idx: number
  vehicles: Vehicle[]
}
export interface TransportSummary {
  groups: TeamVehicles[]
  others: (Vehicle & { team: string; idx: number })[]
  /** Poured into tanks from team vehicles that the weighbridge does not know. */
  lostKg: number
  lostCount: number
  noPlate: number
  noArea: number
  /** By day: latex of team vehicles that is in no tank. */
  unallocated: Record<string, number>
  hasUnallocated: boolean
  counts: { lines: number; a1: number; a2: number; intakeDays: number }
}

type Attached = AcceptanceLine & { plate: string; bl: number; l2: number }
/** Smaller differences come from rounding. */
const ROUNDING_KG = 0.5

export function transportSummary(
  { lines: records, a1, a2, intakeDays }: MonthSource,
  teams: readonly Pick<Unit, 'ten_doi'>[],
  closed = LT_DONG,
): TransportSummary {
  const lines: Attached[] = records.map((line) => ({ ...line, plate: plateOf(line.soXe), bl: 0, l2: 0 }))
  const { lostKg, lostCount } = attach(lines, a1, a2)
  const unallocated: Record<string, number> = {}
  const teamOf = teamsByUnit(teams)
  const groups = new Map<
    string,
    TeamVehicles & { byPlate: Map<string, Vehicle & { byDay: Map<string, VehicleDay> }> }
  >()

  for (const line of lines) {
    const { ngay, plate, donVi, soCt, soXe } = line
    const carried = split(line, intakeDays, closed)
    if (carried.uMn > ROUNDING_KG && isTeamVehicle(plate)) unallocated[ngay] = (unallocated[ngay] ?? 0) + carried.uMn
    const team = keyOf(donVi, teamOf(donVi, ngay))
    const group = groups.get(team.key) ?? { ...team, vehicles: [], byPlate: new Map() }
    groups.set(team.key, group)
    const name = plate || NO_PLATE
    const vehicle = group.byPlate.get(name) ?? { plate: name, days: [], byDay: new Map(), ...nothing() }
    group.byPlate.set(name, vehicle)
    const day = vehicle.byDay.get(ngay) ?? { ngay, tickets: [], ...nothing() }
    vehicle.byDay.set(ngay, day)
    add(vehicle, carried)
    add(day, carried)
    day.tickets.push(soCt || soXe)
  }

  const all = [...groups.values()].sort((a, b) => a.idx - b.idx || compareText(a.name, b.name))
  const vehiclesOf = (group: (typeof all)[number], ofTeam: boolean) =>
    [...group.byPlate.values()]
      .filter(({ plate }) => isTeamVehicle(plate) === ofTeam)
      .map(({ byDay, ...vehicle }) => ({
        ...vehicle,
        days: [...byDay.values()].sort((a, b) => (a.ngay < b.ngay ? -1 : 1)),
      }))
      .sort(byPlate)
  return {
    groups: all
      .map((group) => ({ key: group.key, name: group.name, idx: group.idx, vehicles: vehiclesOf(group, true) }))
      .filter(({ vehicles }) => vehicles.length),
    others: all.flatMap((group) =>
      vehiclesOf(group, false).map((vehicle) => ({ ...vehicle, team: group.name, idx: group.idx })),
    ),
    lostKg,
    lostCount,
    noPlate: lines.filter(({ plate }) => !plate).length,
    noArea: lines.filter(({ dvcs }) => !dvcs).length,
    unallocated,
    hasUnallocated: addUpKg(all.flatMap(({ byPlate }) => [...byPlate.values()])).uMn > ROUNDING_KG,
    counts: { lines: lines.length, a1: a1.length, a2: a2.length, intakeDays: intakeDays.size },
  }
}

const byPlate = (a: Vehicle, b: Vehicle) =>
  (parseInt(a.plate) || 0) - (parseInt(b.plate) || 0) || compareText(a.plate, b.plate)

/** Finds the truck of each allocation. Ids may be gone after a new import: then the first ticket of the day with room. */
function attach(lines: Attached[], a1: TankAllocation[], a2: TankAllocation[]) {
  const byId = new Map(lines.map((line) => [line.id, line]))
  const byPlace = new Map<string, Attached[]>()
  for (const line of lines) {
    const key = `${line.ngay}|${line.plate}`
    byPlace.set(key, [...(byPlace.get(key) ?? []), line])
  }
  // What was received for the other factories cannot be in these tanks.
  const mayBe = (line: Attached | undefined) => !!line && line.dvcs !== 'A02'
  const lost = { lostKg: 0, lostCount: 0 }
  for (const [field, allocations] of [
    ['bl', a1],
    ['l2', a2],
  ] as const)
    for (const { deliveryId, soXe, ngay, kg } of allocations) {
      const plate = plateOf(soXe)
      const named = byId.get(deliveryId)
      const line = mayBe(named)
        ? named
        : plate && byPlace.get(`${ngay}|${plate}`)?.find((one) => mayBe(one) && one.mn - one.bl - one.l2 > ROUNDING_KG)
      if (line) line[field] += kg
      else if (isTeamVehicle(plate)) {
        lost.lostKg += kg
        lost.lostCount++
      }
    }
  return lost
}

function split({ ngay, dvcs, mn, mt, bl, l2 }: Attached, intakeDays: Set<string>, closed: string): CarriedKg {
  if (dvcs === 'A02') return { ...nothing(), pMn: mn, pMt: mt }
  if (closed && ngay >= closed) return { ...nothing(), bMn: mn, bMt: mt }
  const bMn = Math.min(bl, mn)
  const centrifuged = Math.min(l2, mn - bMn)
  const rest = mn - bMn - centrifuged
  // A1 filled tanks that day, and none with this truck: it went to the other factory.
  return intakeDays.has(ngay)
    ? { ...nothing(), bMn, lMn: centrifuged + rest, bMt: mt }
    : { ...nothing(), bMn, lMn: centrifuged, uMn: rest, bMt: mt }
}
