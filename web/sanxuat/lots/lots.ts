// Which lots the pressed bales make: what is asked for, and the plan that comes of it. `lot-making` stores it.
import type { LineRecord } from '#records/line-records'
import type { Transaction } from '#utils/db'
import { today } from '#utils/dates'
import { modules } from '#utils/modules'
import { wholeNumber } from '#sanxuat/bales/core/bales'
import { capacityOf, lotBales, lotCode, mayGrow } from './core/finished-lots'
import {
  dryWeights,
  packInOrder,
  planLots,
  type PlannedLots,
  slotDay,
  slotOfNew,
  type TrolleyBales,
} from './core/lot-planner'
import { nextLotNumber, baleTypeOf, farNumber, lots, suffixOf } from './lot-book'
import type { TankBales } from './bales-of-tanks'
import { sheetOfWeek } from '#sanxuat/bales/week-sheets'
import { batches, lineRecords } from '#sanxuat/processing/processing-state'

export interface PlanOptions {
  baleTypeId: string
  soBanh: number | string
  product?: string
  materialSource?: string
  productionLine?: string
  untraced?: boolean
  topUpMode?: string
  startNum?: number | string | null
  trolleys?: readonly TrolleyBales[]
  /** Production day of its bales. */
  dayOfTrolley?: Record<string, string | undefined>
  /** Production day of bales whose trolley does not tell; today without one. */
  day?: string
}

/** New lots are numbered one after the other, as if they were of one year. A partner's rubber fills up no lot of others. */
export const planInOrder = (options: PlanOptions, owner?: string): PlannedLots =>
  planLots(owner === undefined ? lots : lots.filter(({ tollPartnerId }) => (tollPartnerId ?? '') === owner), {
    ...options,
    baleType: baleTypeOf(options.baleTypeId),
    factory: modules.currentFactory ?? '',
    firstNumber: wholeNumber(options.startNum) || 1,
    suffix: suffixOf(options.materialSource),
  })

export const yearOf = (day: string) => Number(day.slice(0, 4))

/** The year in which each new lot is numbered. Numbers begin again each year: bales of New Year's Eve belong to the old one. */
function yearsOfNew(plan: PlannedLots, { trolleys = [], dayOfTrolley = {}, day = today() }: PlanOptions) {
  const packed = packInOrder(plan, trolleys)
  return plan.newLots.map(({ nm }) => yearOf(slotDay(packed.get(slotOfNew(nm)) ?? [], dayOfTrolley, day)))
}

/** The lots that would be made. */
export function planAutoLots(options: PlanOptions): PlannedLots {
  const { product, materialSource } = options
  const plan = planInOrder(options)
  const years = yearsOfNew(plan, options)
  const next = new Map<number, number>()
  const newLots = plan.newLots.map(({ bales }, at) => {
    const year = years[at]!
    const typed = next.size ? 0 : wholeNumber(options.startNum)
    const number = next.get(year) ?? (typed || Number(nextLotNumber(product, materialSource, year)))
    next.set(year, number + 1)
    return { nm: String(number), bales, year }
  })
  return { ...plan, newLots }
}

/** What is odd about the first number that is far from the others of its year; '' for none. */
export function oddNumber(options: CreateOptions): string {
  const { rows, product, materialSource, startNum } = options
  const plan = rows ? planOfRows(options, rows) : planInOrder(options)
  const years = yearsOfNew(plan, options)
  const typed = rows ? plan.newLots.map(({ nm }) => Number(nm)) : [wholeNumber(startNum)]
  const found = years.flatMap((year, at) => farNumber(typed[at] ?? 0, product, materialSource, year) || [])
  return found[0] ?? ''
}

/** The last production day of some line records. */
export const lastDayOf = (records: readonly LineRecord[]) =>
  records.map(({ date = '', prodDay }) => prodDay || date).reduce((a, b) => (b > a ? b : a), '') || today()

export const trolleyDryWeights = (record: LineRecord) =>
  dryWeights(record, batches, (id) => sheetOfWeek(id) ?? lineRecords.find((one) => one.id === id))

// ---- making the lots

export interface CreateOptions extends PlanOptions {
  trolleys: TrolleyBales[]
  /** Line records whose trolleys gave the bales. */
  sourceLineRecordIds: string[]
  /** The record of a trolley, where several records gave some. */
  recordOfTrolley?: Record<string, string>
  /** Bales of the whole run by tank, when the caller names the tanks: in the order of the trolleys. */
  hoBanh?: Record<string, number> | readonly TankBales[]
  /** The day on which its number began, where a record has several of them. */
  numberedOn?: Record<string, string>
  /** All bales are of this storage compartment. */
  compartment?: string
  /** Where one press makes lots of several runs. */
  packedAt?: string
  /** Hears what is being done, for whoever waits on a slow network. */
  tell?: (step: string) => void
  /** Asked within the transaction that writes the lots, before its writes; what it throws stops the run. */
  check?: (transaction: Transaction) => Promise<void>
  /** What the person chose, as `runTransaction` takes it. */
  entered?: object
  wrapTypeId?: string
  palletTypeId?: string
  warehouseId?: string
  /** Into which lots the bales go, one after the other, in place of a plan: unfinished lots first. */
  rows?: readonly LotRow[]
}
export interface LotRow {
  /** An unfinished lot; else `nm` is the number of a new one. */
  lot?: string
  nm?: string
  bales: number
  wrapTypeId?: string
  palletTypeId?: string
}

/** The plan that the rows stand for. A lot that cannot take its bales any more stops the run. */
export function planOfRows(options: CreateOptions, rows: readonly LotRow[]): PlannedLots {
  const {
    lot: cap,
    perPackage: perPkg,
    packages: pkgPerLot,
    baleWeight: bw,
  } = capacityOf(baleTypeOf(options.baleTypeId))
  const topUps = rows.flatMap(({ lot: id, bales }) => {
    if (!id) return []
    const lot = lots.find((one) => one.id === id)
    const cur = (lot && lotBales(lot)) ?? 0
    if (!lot || !mayGrow(lot, cap) || cur + bales > cap)
      throw new Error(`Lô ${lot ? lotCode(lot) : id} không còn nhận được ${bales} bành. Xem lại rồi chốt lại.`)
    return [{ lot, cur, add: bales, newBales: cur + bales }]
  })
  const newLots = rows.flatMap(({ lot, nm = '', bales }) => {
    if (!lot && cap && bales > cap) throw new Error(`Lô ${nm} chỉ chứa ${cap} bành.`)
    return lot ? [] : [{ nm, bales }]
  })
  const total = rows.reduce((sum, { bales }) => sum + bales, 0)
  return { topUps, newLots, cap, perPkg, pkgPerLot, bw, total, suffix: suffixOf(options.materialSource) }
}
