// The way of the rubber in some lots: tanks and compartments, trucks, reception points, and what the laboratory found.
import { pointNames } from '#backend/sanluong/jobs/former-points'
import { newEntries } from '#backend/rules/added'
import { readerFor } from '#backend/rules/reader'
import { lotsNumbered } from '#backend/chatluong/rules/sampled-lots'
import { kindsFor } from '#eudr/blending/core/fills'
import { compartmentTotals, isCompartment } from '#eudr/blending/core/tanks'
import {
  daysAroundReception,
  receptionDays,
  type TracedPoint,
  type TracedResult,
  type TracedTank,
  type TracedTrip,
  type Trip,
  tripKey,
  tripsOf,
} from '#eudr/trace/core/way-back'
import { teamCatalog } from '#eudr/trucks/core/truck-days'
import type { BlendingTank, Fill, Tank } from '#records/blending'
import type { KeptTruck, WeighedTogether } from '#records/departures'
import { gradeKey, sameFactory } from '#records/factories'
import type { FinishedLot } from '#records/finished-lots'
import { COL } from '#records/garden'
import { type Handover, HANDOVERS } from '#records/handovers'
import { SAMPLES } from '#records/laboratory'
import type { SvrSample } from '#records/laboratory-samples'
import { MATERIAL_SOURCES, type MaterialSource } from '#records/material-sources'
import { LOT_RESULTS, type LotResult } from '#records/quality-reports'
import {
  TOLL_RECEIPTS,
  TOLL_SHIPMENTS,
  TOLL_TRANSSHIPMENTS,
  type TollReceipt,
  type TollShipment,
  type TollTransshipment,
} from '#records/toll'
import type { Unit } from '#records/units'
import { type FreshKg, LOAI, type Loai, type Weighing, WEIGHINGS } from '#records/weighings'
import { newestHandovers, weighingsFor } from '#sanluong/handovers/core/newest-handovers'
import { lotGrade, lotYear, numberedOn } from '#sanxuat/lots/core/finished-lots'
import { isSampleOf, lotOfSample, type SampleName } from '#sanxuat/lots/core/known-by'
import { readNumber } from '#utils/numbers'
import { companyPlots } from './plots'
import { readAll, type Documents, readOne } from './records'
import { companyFirst, type Source, sourcePlots, speaksFor } from './source'
import { trucksOfDay } from './trucks'

const vehicles = (trips: Iterable<Trip>) => [...trips].map(({ ngay, xe }) => ({ ngay, xe }))

/** The tanks of some lots; compartments as they were when the last of these was made: what came later is in none of them. */
function tanksBehind(lots: readonly FinishedLot[], { tankById }: Source) {
  const days = new Map<string, string>()
  for (const { blendingRefs = [], productionDate = '' } of lots)
    for (const id of blendingRefs) if (productionDate >= (days.get(id) ?? '')) days.set(id, productionDate)
  return [...days].flatMap(([id, day]) => {
    const tank = tankById(id)
    if (!tank || !isCompartment(tank) || !day) return tank ?? []
    const fills = (tank.fills ?? []).filter(({ date }) => !(date > day))
    if (!fills.length || fills.length === tank.fills!.length) return tank
    return filledWith(tank, fills)
  })
}
export function filledWith(tank: Tank, fills: Fill[]): Tank {
  const held = compartmentTotals(fills)
  return { ...tank, ...held, fills, date: held.lastInputDate }
}
/** What is in the compartments of these lots by now. */
export const compartmentsOf = (lots: readonly FinishedLot[], source: Source) =>
  tanksBehind(lots, source).flatMap(({ id, fills, plotCodes = [], binCategory = '', materialType }) =>
    isCompartment({ materialType }) && fills ? { id, fills, plotCodes, binCategory } : [],
  )

/** When its latex came; what a compartment took in after the lot was made is not in it. */
export function receptionOf(lot: FinishedLot, source: Source): string {
  const tanks = new Map(tanksBehind([lot], source).map((tank) => [tank.id, tank]))
  return receptionDays(lot, (id) => tanks.get(id))
}

export function tanksOf(lots: readonly FinishedLot[], source: Source): TracedTank[] {
  const storage = lots.flatMap((lot): TracedTank[] => {
    if (lot.blendingRefs?.length || !lot.vehicleRefs?.length) return []
    return [
      {
        kind: 'latex',
        code: lot.code ?? '',
        date: lot.date ?? '',
        lastDate: lot.lastFillDate ?? '',
        category: '',
        tankNo: String(lot.tankNo ?? ''),
        plots: (lot.declaredSource?.plotCodes ?? lot.plotCodes ?? []).length,
        vehicles: lot.vehicleRefs.map(({ ngay = '', soXe = '' }) => ({ ngay, xe: soXe })),
      },
    ]
  })
  const tanks = tanksBehind(lots, source).map((tank): TracedTank => {
    const bin = isCompartment(tank)
    return {
      kind: bin ? 'bin' : 'tank',
      code: bin ? `${tank.binNumber ?? '?'}/${tank.binCycle ?? 1}` : tank.code || tank.id,
      date: tank.date,
      lastDate: '',
      category: tank.binCategory ?? '',
      tankNo: String(tank.tankNo ?? ''),
      plots: tank.plotCodes?.length ?? 0,
      vehicles: vehicles(tripsOf([tank]).values()),
    }
  })
  return [...storage, ...tanks]
}

const kgOf = (record: FreshKg, kinds: ReadonlySet<Loai>) =>
  [...kinds].reduce((sum, kind) => sum + (readNumber(record[kind]) ?? 0), 0)

/** Weighings with the same kinds of latex as one: whichever kinds are asked for, they count and weigh the same. */
function together(weighings: readonly Weighing[]): WeighedTogether[] {
  const groups = new Map<string, WeighedTogether>()
  for (const one of weighings) {
    const kinds = LOAI.filter((kind) => readNumber(one[kind]))
    const group = groups.get(kinds.join()) ?? { count: 0 }
    group.count++
    for (const kind of kinds) group[kind] = (group[kind] ?? 0) + readNumber(one[kind])!
    if (kinds.length) groups.set(kinds.join(), group)
  }
  return [...groups.values()]
}

/** A partner may name any truck: what the company weighed stands only behind the company's own records. */
function tripsBehind(lots: readonly FinishedLot[], source: Source) {
  const stored = lots.flatMap(({ vehicleRefs = [], tollPartnerId }) =>
    vehicleRefs.map(({ ngay, soXe, deliveryId }) => ({
      date: ngay ?? '',
      vehicleRefs: [{ ngay, vehicleNo: soXe, deliveryId }],
      tollPartnerId,
    })),
  )
  const trips = new Map<string, Trip & { kinds: Set<Loai> }>()
  for (const tank of companyFirst<BlendingTank>([...tanksBehind(lots, source), ...stored]))
    for (const [key, trip] of tripsOf([tank])) {
      const known = trips.get(key) ?? { ...trip, kinds: new Set() }
      const kinds: readonly Loai[] = isCompartment(tank) ? kindsFor(tank.binCategory ?? '') : ['nuoc']
      if (!tank.tollPartnerId) for (const kind of kinds) known.kinds.add(kind)
      trips.set(key, known)
    }
  return trips
}

type Truck = KeptTruck & { kinds: ReadonlySet<Loai> }
const noKinds: ReadonlySet<Loai> = new Set()
const tripText = (truck: KeptTruck) => JSON.stringify(truck)

/**
 * The trucks that went into the lots' tanks, with what the reception points handed to them and how often they weighed: as it
 * was when the lots left, or else as it is now.
 */
function trucksOfLots(lots: readonly FinishedLot[], source: Source): Truck[] {
  const { documents, departures } = source
  const trips = tripsBehind(lots, source)
  const units = readAll<Unit>(documents, COL.doi)
  const catalog = teamCatalog(units as never)
  const points = pointNames(documents)
  const nameOf = (team = '') => catalog.nameOf(team) ?? team
  const ofDay = <Data extends object>(name: string, field: string, day: string) =>
    readAll<Data>(documents, name, { where: [[field, '==', day]] })

  const answer = (
    ngay: string,
    xe: string,
    team: string,
    at: Iterable<string> = [],
    weighed: WeighedTogether[] = [],
  ) => ({
    ngay,
    xe,
    team: nameOf(team),
    points: [...at].flatMap((point) => points.get(point) || []),
    weighed,
    kinds: noKinds,
  })

  if (!trips.size) {
    if (departures.length) {
      // Lots in several containers have the same trips; two trips of one truck on a day read alike and are two.
      const around = departures.reduce<KeptTruck[]>(
        (all, one) => [...all, ...newEntries(all, one.around, tripText)],
        [],
      )
      return around.map((truck) => ({ ...truck, kinds: noKinds }))
    }
    const range = daysAroundReception(lots.map((lot) => receptionOf(lot, source)))
    const { find } = companyPlots(documents)
    const declared = new Set(lots.flatMap((lot) => (lot.tollPartnerId ? [] : sourcePlots(lot))))
    const teams = new Set([...declared].flatMap((one) => find(one)?.[0]?.idphongban || []))
    if (!range || !teams.size) return []
    const handovers = readAll<Handover>(documents, HANDOVERS, {
      where: [
        ['ngay', '>=', range.from],
        ['ngay', '<=', range.to],
      ],
    })
    return newestHandovers(
      handovers,
      weighingsFor(handovers, (day) => ofDay<Weighing>(WEIGHINGS, 'ngay', day)),
    )
      .filter(({ idphongban = '' }) => teams.has(idphongban))
      .map((one) => answer(one.ngay, one.vehicleNo ?? '', one.idphongban ?? '', [one.idbophan ?? '']))
  }
  const kept = new Map(departures.flatMap((one) => one.trucks.map((truck) => [tripKey(truck.ngay, truck.xe), truck])))
  const days = new Map<string, (Trip & { kinds: Set<Loai> })[]>()
  for (const trip of trips.values()) days.set(trip.ngay, [...(days.get(trip.ngay) ?? []), trip])
  return [...days]
    .sort(([one], [other]) => (one < other ? -1 : 1))
    .flatMap(([day, ofThisDay]) => {
      const left = ofThisDay.map(({ xe, kinds }) => {
        const truck = kept.get(tripKey(day, xe))
        return truck && { ...truck, ...(!kinds.size && { points: [], weighed: [] }), kinds }
      })
      if (left.every((truck) => !!truck)) return left
      const { rows, weighedFor } = trucksOfDay(documents, day, catalog)
      return ofThisDay.map(({ id, xe, doi, kinds }, place) => {
        if (left[place]) return left[place]
        if (!kinds.size) return answer(day, xe, doi)
        const truck = rows.find((row) => row.id === id)
        const code = truck?._doiCode ?? ''
        const at = new Set(truck?._points ?? [])
        const weighings = truck ? weighedFor(truck) : []
        const weighed = together(weighings.filter(({ deleted, idbophan = '' }) => !deleted && at.has(idbophan)))
        return { ...answer(day, xe, code || doi, at, weighed), kinds }
      })
    })
}

export const tripsOfLots = (lots: readonly FinishedLot[], source: Source): TracedTrip[] =>
  trucksOfLots(lots, source).map(({ weighed, kinds, ...truck }) => {
    const brought = weighed.filter((one) => kgOf(one, kinds) > 0)
    return {
      ...truck,
      weighings: brought.reduce((sum, { count }) => sum + count, 0),
      kg: brought.reduce((sum, one) => sum + kgOf(one, kinds), 0),
    }
  })

/** What buyers will read of them once they have left. */
export function trucksKept(lots: readonly FinishedLot[], source: Source) {
  const of = (some: readonly FinishedLot[]): KeptTruck[] =>
    trucksOfLots(some, source).map(({ ngay, xe, team, points, weighed }) => ({ ngay, xe, team, points, weighed }))
  const named = new Set(lots.filter((lot) => tripsBehind([lot], source).size))
  return { trucks: of([...named]), around: of(lots.filter((lot) => !named.has(lot))) }
}

/** Where partners took in what went into the lots' compartments. A partner's compartment tells of that partner alone. */
export function pointsOf(lots: readonly FinishedLot[], source: Source): TracedPoint[] {
  if (source.points) return [...source.points]
  const { documents } = source
  // Compartments name company vehicles: the transshipment and the place there. Older ones name shipments.
  const reloaded = (id: string) =>
    readOne<Omit<TollTransshipment, 'id'>>(documents, TOLL_TRANSSHIPMENTS, id.split('#')[0])?.inputShipmentIds ?? []
  const receipts = new Map<string, TollReceipt>()
  for (const tank of tanksBehind(lots, source)) {
    const vehicles = (tank.fills ?? []).flatMap(({ shipmentRefs = [] }) => shipmentRefs)
    const shipments = new Set(vehicles.flatMap((id) => (id.includes('#') ? reloaded(id) : [id])))
    for (const shipment of shipments)
      for (const id of readOne<Omit<TollShipment, 'id'>>(documents, TOLL_SHIPMENTS, shipment)?.receiptRefs ?? []) {
        const receipt = receipts.has(id) ? undefined : readOne<Omit<TollReceipt, 'id'>>(documents, TOLL_RECEIPTS, id)
        if (receipt && speaksFor(tank, receipt)) receipts.set(id, receipt)
      }
  }
  const groups = new Map<string, TracedPoint>()
  for (const { receptionPointName: name = '', ngay, vehicleNo = '', subtype, freshKg } of receipts.values()) {
    const group = groups.get(name) ?? { name, receipts: [] }
    group.receipts.push({ ngay, vehicleNo, subtype, freshKg })
    groups.set(name, group)
  }
  return [...groups.values()]
}

/** Older stock lists have ranges of lots; none is longer. */
const MAX_LOTS = 100

const yearOf = (lot: Partial<FinishedLot>) => String(lotYear(lot) ?? '')

/** What it says of its sample. */
const sampleOf = ({ productionDate, testDate, ...result }: LotResult) => ({
  ...result,
  sampleDate: productionDate,
  prepDate: testDate,
})

const numbered = (documents: Documents, batchNM: unknown) =>
  lotsNumbered(readerFor(documents).earlier, batchNM as string).filter(
    (lot) => !lot.deletedAt && !lot.latexStorage && !!yearOf(lot),
  )

/** The lot that a sample was taken from; '' if nobody could tell. */
export const lotIdOf = (documents: Documents, sample: SampleName): string =>
  lotOfSample(
    sample,
    numbered(documents, sample.batchNM),
    readAll<SvrSample>(documents, SAMPLES, { where: [['batchNM', '==', sample.batchNM]] }),
  )?.id ?? ''

/**
 * What the laboratory has published of a lot. A result stays with the lot that it was published of, whatever number or grade
 * that gets later, and whoever gets its number; of older ones only number, product, source and year are known.
 */
export function publishedOf(documents: Documents, lot: FinishedLot): (LotResult & { id: string })[] {
  const { materialSource = '', latexStorage, isRange, batchNM, tollPartnerId } = lot
  const { sources = [] } = documents.get<{ sources?: MaterialSource[] }>(`${MATERIAL_SOURCES}/default`) ?? {}
  // A partner writes its lots itself: of the laboratory's results only those of its own material are about them.
  if (tollPartnerId && !sources.some((one) => one.id === materialSource && one.partnerId === tollPartnerId)) return []
  if (latexStorage || !yearOf(lot)) return []
  const first = Number(lot.fromBatchNM ?? batchNM)
  const count = Math.min(Number(lot.toBatchNM) - first + 1 || 0, MAX_LOTS)
  /** By a change of grade two lots may have one name: then their days tell them apart. */
  const isDouble = numbered(documents, batchNM ?? '').some(
    (one) =>
      one.id !== lot.id &&
      sameFactory(one.factory, lot.factory) &&
      gradeKey(one.product ?? '') === gradeKey(lot.product ?? '') &&
      one.materialSource === lot.materialSource &&
      yearOf(one) === yearOf(lot),
  )
  /** Of two bought lots with one number, which days do not tell apart, either may be the one that failed. */
  const isDoubtful = ({ status }: LotResult) => lot.origin === 'external' && status === 'RH'
  const numbers: unknown[] = isRange
    ? Array.from({ length: Math.max(0, count) }, (_, at) => String(first + at))
    : [batchNM]
  const found = [['lotId', lot.id], ...numbers.map((number) => ['batchNM', number])].flatMap(([field, value]) =>
    value ? readAll<LotResult & { id: string }>(documents, LOT_RESULTS, { where: [[String(field), '==', value]] }) : [],
  )
  return [...new Map(found.map((one) => [one.id, one])).values()].filter((one) =>
    one.lotId
      ? one.lotId === lot.id
      : isSampleOf(lot)(sampleOf(one)) &&
        (isDoubtful(one) || one.productionDate.startsWith(isDouble ? numberedOn(lot) : yearOf(lot))),
  )
}

export const resultsOfLot = (documents: Documents, lot: FinishedLot): TracedResult[] =>
  publishedOf(documents, lot).map((one) => ({
    ...(gradeKey(one.grade) !== gradeKey(lotGrade(lot)) && { labelled: lotGrade(lot) }),
    lotCode: one.lotCode,
    grade: one.grade,
    productionDate: one.productionDate,
    testDate: one.testDate,
    standard: one.standard,
    status: one.status,
    statusText: one.statusText,
    certNumber: one.certNumber,
    publishedAt: one.publishedAt,
    indicators: one.indicators,
  }))
