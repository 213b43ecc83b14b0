// Gives the dry rubber that the factory accepted back to lots and to workers. Nothing is lost on the way: what is
// credited, what is left over (each with its reason) and what waits for a TSC add up to what was accepted.
import type { Handover } from '#records/handovers'
import type { HarvestRecord } from '#records/harvest'
import type { Unit } from '#records/units'
import { LOAI, type Loai, type Weighing } from '#records/weighings'
import { normCode } from '#utils/text'
import { acceptedOf, officialOf, UNEXPLAINED, unexplainedOf } from './accepted'
import { ruleDates } from '#sanluong/core/constants'
import { newestHandovers } from '#sanluong/handovers/core/newest-handovers'
import { lotKeyOf, lotsByKey } from '#sanluong/core/lot-key'
import { pointTeams } from '#sanluong/core/point-team'
import { byNameOn } from '#sanluong/core/unit-team'
import { lotOfWeighing, panelOfWeighing } from '#sanluong/panels/core/panel-lot'
import { laTrangThung } from '#sanluong/workers/core/latex-sources'
import { kgOf, zeroKg, sumKinds, type KgByKind, type FieldRules } from './yield-factors'
import {
  allocateOutside,
  gardenOfTruck,
  gardenOfWeighing,
  splitOutside,
  type GardenLookup,
  type OutsidePart,
} from './yield-outside'
import { addUpField, joinTrucks, pointKey, pointWeights, shareForKind, teamKey, type Truck } from './yield-trucks'

export type TeamNames = Pick<Unit, 'idphongban' | 'ten_doi' | 'tenCu' | 'tenTu'>
export interface LotInfo {
  ten_lo?: string
  /** Hectares. */
  dienTich?: number | null
  idphongban?: string
  idbophan?: string
  /** Codes that it had before. */
  maCu?: string[]
}
/** By lot code. */
export type LotIndex = Record<string, LotInfo | undefined>

/** The records of some days, ready to be allocated any number of times. */
export interface Period {
  /** The company's own; those of outside gardens stand apart. */
  weighings: Weighing[]
  harvest: HarvestRecord[]
  handovers: Handover[]
  trucks: Truck[]
  outside: OutsidePart
  gardens: GardenLookup
}

export function joinPeriod(
  weighings: Weighing[],
  harvest: HarvestRecord[],
  handovers: Handover[],
  gardens: GardenLookup,
): Period {
  const company = splitOutside(
    weighings.filter(({ deleted }) => !deleted),
    harvest.filter(({ source }) => source !== 'WEX_PURCHASE'),
    handovers,
  )
  const withTeam = pointTeams(company.weighings)
  const weighed = company.weighings.map(withTeam)
  const current = newestHandovers(company.handovers, weighings).map(withTeam)
  const trucks = joinTrucks(company.harvest, current, weighed)
  return { ...company, weighings: weighed, handovers: current, trucks, gardens }
}

export interface Unallocated {
  /** Team; reception point, empty when only the team is known. */
  doi: string
  to: string
  ngay: string
  /** Empty: the record's total names more, or less, than its kinds. */
  loai: Loai | ''
  /** Dry kg. */
  kg: number
  reason: string
  /** Vehicle text; empty when the entry sums several trucks. */
  soXe: string
}

/** Where a share was weighed; no point: it was divided within the whole team. */
export interface SharePlace {
  team: string
  point: string
  day: string
}
type Give = (to: string, kind: Loai, kg: number, place: SharePlace) => void

/** Dry kg of all trucks, also of those that wait and of outside gardens. */
export const officialTotal = ({ harvest, outside }: Period) =>
  [...harvest, ...outside.harvest].reduce((total, record) => total + officialOf(record), 0)

/** Dry kg on trucks that wait for the TSC of a point. */
export const waitingTotal = ({ trucks }: Period) =>
  trucks.reduce((total, { waiting, record }) => total + (waiting ? officialOf(record) : 0), 0)

/** Divides the company's trucks among whom `creditTo` names, and answers what is left. */
function allocateCompany(
  { trucks, weighings }: Period,
  teams: TeamNames[],
  rules: FieldRules,
  creditTo: (weighing: Weighing, kind: Loai) => string,
  give: Give,
): Unallocated[] {
  const field = addUpField(weighings, rules, creditTo)
  const amounts = new Map<string, SharePlace & { kind: Loai; kg: number; ofTeam: boolean }>()
  const left: Unallocated[] = []
  const teamNamed = teamFinder(teams)

  function place(truck: Truck, team: string, point: string | null, kind: Loai, kg: number) {
    const { day } = truck
    const key = `${team}|${point ?? '|'}|${day}|${kind}`
    const known = amounts.get(key)
    if (known) known.kg += kg
    else amounts.set(key, { team, point: point ?? '', day, kind, kg, ofTeam: point === null })
  }

  for (const truck of trucks) {
    if (truck.waiting) continue
    const { record, day, ofPlate } = truck
    const accepted = acceptedOf(record)
    const kinds = LOAI.filter((kind) => accepted[kind])
    const named = teamNamed(record)
    const ofTeams = [...new Set(ofPlate.flatMap(({ idphongban }) => idphongban || []))]
    if (!ofPlate.length && named && day < ruleDates.ownTrip) ofTeams.push(named)
    if (!ofTeams.length) {
      const reason = ofPlate.length ? 'phiếu giao xe không ghi đội' : 'không có phiếu giao xe khớp'
      for (const kind of kinds) left.push(leftOver(record, named, kind, accepted[kind], reason))
    }
    for (const kind of ofTeams.length ? kinds : []) {
      const weights = pointWeights(truck, kind, field).filter(({ weight }) => weight > 0)
      const total = weights.reduce((sum, { weight }) => sum + weight, 0)
      for (const { team, point, weight } of weights) place(truck, team, point, kind, (accepted[kind] * weight) / total)
      if (!total) for (const team of ofTeams) place(truck, team, null, kind, accepted[kind] / ofTeams.length)
    }
    const odd = unexplainedOf(record)
    if (odd) left.push(leftOver(record, named || ofTeams[0] || '', '', odd, UNEXPLAINED))
  }

  for (const { kind, kg, ofTeam, ...at } of amounts.values()) {
    const { team, point, day } = at
    const shares = ofTeam ? field.teams.get(teamKey(team, day)) : field.points.get(pointKey(team, point, day))
    const share = shareForKind(shares, kind, day)
    if (share && share.total > 0) for (const [to, dry] of share.by) give(to, kind, (kg * dry) / share.total, at)
    else left.push({ doi: team, to: point, ngay: day, loai: kind, kg, reason: 'không có phiếu cân khớp', soXe: '' })
  }
  return left
}

const leftOver = (record: HarvestRecord, doi: string, loai: Loai | '', kg: number, reason: string): Unallocated => ({
  doi,
  to: '',
  ngay: record.importDate,
  loai,
  kg,
  reason,
  soXe: record.soXe ?? '',
})

/** The first team whose name, or earlier one, holds the unit's name or stands in it; "Đội 1" is never "Đội 10". */
export function teamFinder(teams: readonly TeamNames[]) {
  const named = (some: readonly TeamNames[], of: (team: TeamNames) => readonly (string | undefined)[]) =>
    some.flatMap((team) => of(team).map((name) => ({ idphongban: team.idphongban, name: normCode(name) })))
  const own = (team: TeamNames) => [team.ten_doi]
  const former = named(teams, ({ tenCu }) => tenCu ?? [])
  const numbers = (name: string) => name.match(/\d+/g)?.join() ?? ''
  const known = new Map<string, string>()
  return ({ donVi, maKH, importDate }: Partial<HarvestRecord>) => {
    const unit = normCode(donVi || maKH)
    if (!unit) return ''
    const [then, later] = byNameOn(teams, importDate)
    const key = `${later.length}|${unit}`
    let team = known.get(key)
    if (team === undefined) {
      team =
        [...named(then, own), ...former, ...named(later, own)].find(
          ({ name }) => name && (name.includes(unit) || unit.includes(name)) && numbers(name) === numbers(unit),
        )?.idphongban ?? ''
      known.set(key, team)
    }
    return team
  }
}

// ---- lots

export interface LotYield {
  code: string
  ten_lo: string
  dienTich: number
  idphongban: string
  idbophan: string
  /** Dry kg. */
  qk: number
  byLoai: KgByKind
  /** Weighings with latex of the lot. */
  n: number
  /** Tapping panels that it came from. */
  soPhanCao: number
  /** Dry kg per hectare; 0 without an area. */
  nangsuat: number
}

export interface LotAllocation {
  lots: LotYield[]
  unalloc: number
  unallocList: Unallocated[]
}

/** `onShare` sees every single share, for tables by day and team. */
export function allocateToLots(
  period: Period,
  lotIndex: LotIndex,
  teams: TeamNames[],
  rules: FieldRules,
  onShare?: Give,
): LotAllocation {
  // Weighings write a code in several ways, and go on under the one that the lot had when its panels were made.
  const listed = Object.entries(lotIndex).map(([code, lot]) => ({ idvc_danhmuc_lo: code, maCu: lot?.maCu }))
  const written = new Map([...lotsByKey(listed)].map(([key, lot]) => [key, lot.idvc_danhmuc_lo]))
  const asListed = (code: string) => (Object.hasOwn(lotIndex, code) ? code : (written.get(lotKeyOf(code)) ?? code))
  const isLot = (code: string) => Object.hasOwn(lotIndex, asListed(code))
  const areaOf = (code: string) => (isLot(code) && kgOf(lotIndex[asListed(code)]?.dienTich)) || 0
  const lots = new Map<string, LotYield>()
  function lotYield(given: string) {
    const code = asListed(given)
    let lot = lots.get(code)
    if (!lot) {
      if (!isLot(code)) written.set(lotKeyOf(code), code) // its first way of writing serves for all
      const { ten_lo = code, idphongban = '', idbophan = '' } = (isLot(code) && lotIndex[code]) || {}
      const empty = { qk: 0, byLoai: zeroKg(), n: 0, soPhanCao: 0, nangsuat: 0 }
      lots.set(code, (lot = { code, ten_lo, dienTich: areaOf(code), idphongban, idbophan, ...empty }))
    }
    return lot
  }
  const give: Give = (code, kind, kg, place) => {
    const lot = lotYield(code)
    lot.qk += kg
    lot.byLoai[kind] += kg
    onShare?.(lot.code, kind, kg, place)
  }

  const unallocList = allocateCompany(period, teams, rules, (one, kind) => lotOfWeighing(one, kind, isLot), give)
  allocateOutside(period.outside, period.gardens, areaOf, rules, {
    give: (lot, kind, kg, { importDate: day }, team) => give(lot, kind, kg, { team, point: '', day }),
    leave: (record, kind, kg, reason, team) => unallocList.push(leftOver(record, team, kind, kg, reason)),
  })

  const count = (codes: Iterable<string>) => {
    for (const code of codes) if (code) lotYield(code).n++
  }
  const weighed = (one: Weighing) => LOAI.filter((kind) => kgOf(one[kind]) > 0)
  const panels = new Set<string>()
  for (const one of period.weighings) {
    const from = new Map(weighed(one).map((kind) => [panelOfWeighing(one, kind), lotOfWeighing(one, kind, isLot)]))
    count(new Set(from.values()))
    for (const [panel, code] of from) {
      if (!panel || !code || panels.has(panel)) continue
      panels.add(panel)
      lotYield(code).soPhanCao++
    }
  }
  for (const one of period.outside.weighings)
    if (weighed(one).length && gardenOfWeighing(one, period.gardens)) count([one.idvc_danhmuc_lo?.trim() ?? ''])

  for (const lot of lots.values()) lot.nangsuat = lot.dienTich ? lot.qk / lot.dienTich : 0
  return { lots: [...lots.values()], unalloc: unallocList.reduce((sum, { kg }) => sum + kg, 0), unallocList }
}

// ---- workers

/** The key of a worker on a tapping panel. */
export const workerPanelKey = (worker: string, panel: string) => `${worker}~~${panel}`

/** Calls `give` with each share of a worker on a panel; what nobody weighed is dropped. */
export function allocateToWorkers(period: Period, teams: TeamNames[], rules: FieldRules, give: Give) {
  const creditTo = (one: Weighing, kind: Loai) => {
    const panel = panelOfWeighing(one, kind)
    return one.idnhanvien && panel ? workerPanelKey(one.idnhanvien, panel) : ''
  }
  allocateCompany(period, teams, rules, creditTo, give)
}

/** To whom rubber rinsed from the buckets is credited: the tappers of its point share it apart from their own. */
const SHARED = '~~'

/** Calls `give` with each share that somebody is paid for: also where the station named no panel. */
export function allocateToPaid(period: Period, teams: TeamNames[], rules: FieldRules, give: Give) {
  const creditTo = (one: Weighing) => (laTrangThung(one) ? SHARED : (one.idnhanvien ?? ''))
  return allocateCompany(
    period,
    teams,
    rules,
    creditTo,
    (worker, ...share) => worker !== SHARED && give(worker, ...share),
  )
}

const byDay = (a: { ngay: string }, b: { ngay: string }) => (a.ngay < b.ngay ? -1 : Number(a.ngay > b.ngay))

/** Field latex of a vehicle, fresh kg: what its points handed to it, and what the factory weighed. */
export interface UnlikeLoad {
  ngay: string
  vehicleNo: string
  handed: number
  weighed: number
}
/** What is spilt, rinsed and weighed on other scales stays below it. */
const UNLIKE = { part: 0.1, kg: 100 }

/**
 * Latex that changed the vehicle on its way, or was written down for another one: the points of the vehicle that brought it
 * are paid for it.
 */
function unlikeLoads(trucks: readonly Truck[]): UnlikeLoad[] {
  // Trucks that carry the same hand-overs are looked at together.
  const loads = new Map<Handover, UnlikeLoad>()
  for (const { own, day: ngay, record } of trucks) {
    const [first] = own
    if (!first) continue
    const handed = own.reduce((sum, one) => sum + kgOf(one.nuoc), 0)
    const load = loads.get(first) ?? { ngay, vehicleNo: first.vehicleNo ?? '', handed, weighed: 0 }
    load.weighed += kgOf(record.muNuoc)
    loads.set(first, load)
  }
  return [...loads.values()]
    .filter(({ handed, weighed }) => {
      const off = Math.abs(weighed - handed)
      return weighed > 0 && off > UNLIKE.kg && off > UNLIKE.part * Math.max(weighed, handed)
    })
    .sort(byDay)
}

/** Latex of a point and day; without a vehicle the point has handed over nothing. */
export type MissedPoint = Pick<Handover, 'ngay' | 'idbophan' | 'vehicleNo'>

/**
 * What no tapper is paid for: dry kg of trucks that nobody's hand-overs or weighings fit, and points whose latex went to a
 * vehicle that the factory has not accepted on that day, or to none: the truck's other points get it. So they do with the
 * latex of a point that has weighed none, `unweighed`: its slips may have come under another point's code.
 */
export function missedPay(period: Period, teams: TeamNames[], rules: FieldRules) {
  const left = allocateToPaid(period, teams, rules, () => {})
  // "1-10A-10OP" names no garden that anybody knows: it is the company's own truck, misspelt.
  const { gardens, outside, handovers, trucks } = period
  const weighed = new Set(outside.weighings.map((one) => gardenOfWeighing(one, gardens)))
  const isUnknown = (garden: string) => !gardens.has(garden) && !weighed.has(garden)
  const misspelt = outside.harvest.filter((record) => isUnknown(gardenOfTruck(record, gardens)))

  const accepted = new Set(trucks.flatMap(({ ofPlate }) => ofPlate))
  const lost: MissedPoint[] = handovers.filter((one) => !accepted.has(one) && LOAI.some((kind) => kgOf(one[kind]) > 0))
  const hasLatex = (one: Weighing | Handover) => kgOf(one.nuoc) > 0
  const placeOf = ({ ngay, idbophan }: Weighing | Handover) => `${ngay}|${idbophan}`
  const weighedAt = new Set(period.weighings.filter(hasLatex).map(placeOf))
  const handed = new Set(handovers.map(placeOf))
  for (const one of period.weighings) {
    const { ngay, idbophan } = one
    const key = placeOf(one)
    // Cup lump may wait for the next truck.
    if (!idbophan || handed.has(key) || laTrangThung(one) || !hasLatex(one)) continue
    handed.add(key)
    lost.push({ ngay, idbophan })
  }
  return {
    kg:
      left.reduce((sum, { kg, loai }) => sum + (loai ? kg : 0), 0) +
      misspelt.reduce((sum, record) => sum + officialOf(record), 0),
    points: lost.sort(byDay),
    unweighed: handovers
      .filter((one) => accepted.has(one) && hasLatex(one) && !weighedAt.has(placeOf(one)))
      .sort(byDay),
    unlike: unlikeLoads(trucks),
  }
}

// ---- what the points weighed

export interface PointField extends KgByKind {
  qk: number
  /** Weighings. */
  n: number
}

/** Field dry kg by team and reception point, joined by a bar. */
export function fieldByPoint(weighings: Weighing[], { fieldQkByLoai }: FieldRules) {
  const points: Record<string, PointField> = {}
  for (const weighing of weighings) {
    const point = (points[`${weighing.idphongban ?? ''}|${weighing.idbophan ?? ''}`] ??= { ...zeroKg(), qk: 0, n: 0 })
    const dry = fieldQkByLoai(weighing)
    for (const kind of LOAI) point[kind] += dry[kind]
    point.qk += sumKinds(dry)
    point.n++
  }
  return points
}
