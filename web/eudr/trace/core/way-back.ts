// The way back from a product to the garden, as the server answers it and the trace pages show it.
import { plateOfTruck } from '#eudr/blending/core/tanks'
import type { FinishedLot } from '#records/finished-lots'
import type { Plot } from '#records/plots'
import type { TrolleyShare } from '#records/packages'
import type { BlendingTank, Tank } from '#records/blending'
import type { LotResult } from '#records/quality-reports'
import { addDays } from '#utils/dates'
import type { LotPackage } from '#eudr/lots/core/packages'

export interface TracedLot {
  id: string
  code: string
  factory: string
  product: string
  productionDate: string
  /** One day, or the first and the last: "2026-08-01 → 2026-08-10". */
  receptionDate: string
  totalBales: number
  totalWeight: number
  /** A storage tank of centrifuged latex: counted in kilograms. */
  latex: boolean
}
export interface TracedContainer {
  /** Where those of one contract were not declared together: code of its own, '' for none. */
  statement?: string
  containerCode: string
  company: string
  /** The partner that it was processed for. */
  partner: string
  billNo: string
  containerNo: string
  sealCode: string
  destination: string
  totalBales: number
  totalWeight: number
  latex: boolean
  count: number
  lots: (TracedLot & { bales: number; weight: number; partial: boolean })[]
}
export interface TracedOrder {
  orderCode: string
  buyerName: string
  buyerCountry: string
}
export interface TracedStatement {
  code: string
  status: string
  euReferenceNumber: string
  euVerificationNumber: string
  riskLevel: string
  operatorName: string
  eori: string
  country: string
  commodity: string
  hsCode: string
  netMassKg: number
}
/** Blending tank, storage compartment, or storage tank of latex. */
export interface TracedTank {
  kind: 'tank' | 'bin' | 'latex'
  code: string
  date: string
  lastDate: string
  category: string
  tankNo: string
  plots: number
  vehicles: { ngay: string; xe: string }[]
}
export type TracedPlot = Pick<Plot, 'code' | 'team' | 'area' | 'year' | 'certificate' | 'geometry'> & {
  status: string
  /** Neither the company's map nor a partner's has it. */
  unknown?: boolean
}
export interface TracedTrip {
  ngay: string
  xe: string
  team: string
  /** Reception points that handed latex to the vehicle. */
  points: string[]
  /** Weighings at those points on that day. */
  weighings: number
  kg: number
}
export interface TracedPoint {
  name: string
  receipts: { ngay: string; vehicleNo: string; subtype: string; freshKg: number }[]
}

/** The published result of a lot, without what concerns others. */
export type TracedResult = Pick<
  LotResult,
  | 'lotCode'
  | 'grade'
  | 'productionDate'
  | 'testDate'
  | 'standard'
  | 'status'
  | 'statusText'
  | 'certNumber'
  | 'publishedAt'
  | 'indicators'
> & {
  /** The grade on the label, where the laboratory held the lot against another one. */
  labelled?: string
}

export interface TraceAnswer {
  kind: 'none' | 'choose' | 'found'
  /** As it was found. */
  code: string
  choices?: TracedLot[]
  order?: TracedOrder
  statement?: TracedStatement
  /** Of a contract's other deliveries: each has its own reference number. */
  further?: TracedStatement[]
  containers: TracedContainer[]
  /** The one lot that was asked for, with its packages. */
  lot?: TracedLot & { packages: LotPackage[]; package?: string; trolleys?: TrolleyShare[] }
  tanks: TracedTank[]
  trips: TracedTrip[]
  points: TracedPoint[]
  /** What the laboratory published of the lots. */
  results: TracedResult[]
  /** Missing where the company does not publish them. */
  plots?: TracedPlot[]
  documents: { name: string; url: string }[]
}

type TankById = (id: string) => Tank | undefined
type Dated = Pick<BlendingTank, 'date' | 'lastInputDate' | 'startDate'>
const dayOfTank = ({ date, lastInputDate, startDate }: Dated) => date || lastInputDate || startDate || ''
const inOrder = (days: Iterable<string>) =>
  [...new Set(days)].filter(Boolean).sort((one, other) => (one < other ? -1 : 1))

export function receptionDays(lot: FinishedLot, tankById: TankById): string {
  const tanks = (lot.blendingRefs ?? []).flatMap((id) => tankById(id) ?? [])
  if (tanks.length < 2 && lot.receptionDate) return lot.receptionDate
  const days = inOrder(tanks.map(dayOfTank))
  if (lot.receptionDate && !days.includes(lot.receptionDate)) return lot.receptionDate
  return days.length > 1 ? `${days[0]} → ${days.at(-1)}` : (days[0] ?? lot.receptionDate ?? '')
}

export interface Trip {
  ngay: string
  xe: string
  doi: string
  /** Record of the weighbridge; older tanks name the hand-over. */
  id: string
}

export const tripKey = (day: string, vehicle: string) => `${day}|${vehicle.toUpperCase()}`

/** The truck trips that filled the tanks, each once: a tank may hold them in two lists. */
export function tripsOf(tanks: readonly BlendingTank[]): Map<string, Trip> {
  const trips = new Map<string, Trip>()
  const add = (day = '', vehicle = '', doi = '', id = '') => {
    const [date, truck] = [day.trim(), vehicle.trim()]
    const key = tripKey(date, truck)
    if ((date || truck) && !trips.has(key)) trips.set(key, { ngay: date, xe: vehicle, doi, id })
  }
  for (const tank of tanks) {
    for (const { ngay, soXe, doi, deliveryId } of tank.allocations ?? []) add(ngay, soXe, doi, deliveryId)
    for (const one of tank.vehicleRefs ?? []) add(one.ngay, plateOfTruck(one), one.doi || one.donVi, one.deliveryId)
  }
  return trips
}

/** The days around the reception of lots whose tanks name no trips. */
export function daysAroundReception(receptionDates: readonly string[], margin = 7) {
  const days = inOrder(
    receptionDates.flatMap((text) => text.split('→').map((part) => /^\d{4}-\d\d-\d\d/.exec(part.trim())?.[0] ?? '')),
  )
  return days.length ? { from: addDays(days[0]!, -margin), to: addDays(days.at(-1)!, margin) } : undefined
}
