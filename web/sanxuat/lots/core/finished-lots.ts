// Reading a finished lot, whose fields have two names, and the series in which lots are numbered.
import { gradeKey } from '#records/factories'
import type { FinishedLot } from '#records/finished-lots'
import type { BaleType } from '#records/packaging'
import { today } from '#utils/dates'
import { compareText } from '#utils/text'
import { wholeNumber } from '#sanxuat/bales/core/bales'

type Read<Field extends keyof FinishedLot> = Partial<Pick<FinishedLot, Field>>

export const lotDay = ({ productionDate, packDate }: Read<'productionDate' | 'packDate'>) =>
  productionDate || packDate || ''
/** Filled up since, a lot has the day of its last bales. */
export const firstDay = (lot: Read<'topUps' | 'productionDate' | 'packDate'>) =>
  lotDay(lot.topUps?.[0]?.prev ?? {}) || lotDay(lot)
export const lotYear = (lot: Read<'year' | 'productionDate' | 'packDate'>) =>
  Number(lot.year) || Number(lotDay(lot).slice(0, 4)) || undefined
/** The year of a lot that is made or corrected: filled up over New Year, it keeps that in which it is numbered. */
export const yearAfter = (lot: Read<'year' | 'productionDate' | 'packDate' | 'topUps'> | undefined, day: string) =>
  (lot && (lotDay(lot) === day || !!lot.topUps?.length) && lotYear(lot)) || Number(day.slice(0, 4))
/** What becomes of the number of a lot whose corrected day lies in another year; '' when it stays there. */
export function renumberedBy(day: string, lot?: FinishedLot): string {
  const [was, is] = [lot && lotYear(lot), yearAfter(lot, day)]
  if (!lot || !was || !is || was === is || lot.isRange) return ''
  return `Lô ${lotCode(lot)} của năm ${was} thành lô ${lotCode(lot)} của năm ${is}, và các lô sau của năm ${is} đi tiếp từ số này`
}
/**
 * The day by which the laboratory knows a lot: its samples have the year of their number from it. A lot that was filled up over
 * New Year has that of the old year, whose last day stands for it.
 */
export function numberedOn(lot: Read<'year' | 'productionDate' | 'packDate'>): string {
  const [day, last] = [lotDay(lot), `${lotYear(lot)}-12-31`]
  return day > last ? last : day
}
/** Undefined when the lot does not say, which is not zero. */
export const lotBales = ({ totalBales, soBanh }: Read<'totalBales' | 'soBanh'>): number | undefined =>
  totalBales ?? soBanh
export const lotWeight = ({ totalWeight, weightKg }: Read<'totalWeight' | 'weightKg'>) => totalWeight ?? weightKg ?? 0
/** Kilograms of one of its bales; 0 when the lot does not tell. */
export const baleWeightOfLot = (lot: FinishedLot) => {
  const bales = lotBales(lot) ?? 0
  return Number(lot.baleWeight) || (bales > 0 ? lotWeight(lot) / bales : 0)
}
/** Does a lot hold bales of this trolley? `date`: its day, where a sheet has a number once a day. */
export const isPackedIn = (
  { deletedAt, packedTrolleys }: Read<'deletedAt' | 'packedTrolleys'>,
  { record, date, trolleyNo }: { record: string; date?: string; trolleyNo: number },
) =>
  !deletedAt &&
  !!packedTrolleys?.some(
    (one) =>
      one.recId === record && String(one.trolleyNo) === String(trolleyNo) && (!one.date || !date || one.date === date),
  )
export const lotGrade = ({ product, grade }: Read<'product' | 'grade'>) => product || grade || ''
/** Sorting ten years of lots asks for each one's a dozen times. */
const numbers = new Map<unknown, number>()
export function lotNumber({ batchNM }: Read<'batchNM'>) {
  let number = numbers.get(batchNM)
  if (number === undefined) numbers.set(batchNM, (number = Number(String(batchNM ?? '').replace(/\D/g, '')) || 0))
  return number
}
export const lotCode = (lot: Read<'code' | 'lotCode' | 'batchNM' | 'materialSuffix'>) =>
  lot.code || lot.lotCode || `${lot.batchNM ?? ''}${lot.materialSuffix ?? ''}`
export const lotPlots = ({ declaredSource, plotCodes }: Read<'declaredSource' | 'plotCodes'>) =>
  declaredSource?.plotCodes?.length ? declaredSource.plotCodes : (plotCodes ?? [])

/** "121K", "200–203K". */
export const makeLotCode = (from: number | string, to: number | string = from, suffix = '') =>
  `${from}${String(from) === String(to) ? '' : `–${to}`}${suffix}`

export function capacityOf(type: BaleType | undefined) {
  const perPackage = wholeNumber(type?.balesPerPackage)
  const packages = wholeNumber(type?.packagesPerLot)
  return { perPackage, packages, lot: perPackage * packages, baleWeight: Number(type?.baleWeight) || 0 }
}

export type FillState = 'shipped' | 'full' | 'incomplete' | 'unknown'
/** `capacity`: bales of a lot by its bale type as the catalog has it now; `gone`: all of it has left. */
export function fillOf(lot: FinishedLot, capacity: number, gone: boolean): FillState {
  const bales = lotBales(lot)
  if (gone) return 'shipped'
  if (!capacity || bales === undefined) return 'unknown'
  return bales < capacity ? 'incomplete' : 'full'
}

/** The laboratory's verdict on it says nothing of further bales. */
export const isTestedAsIs = ({ published, sampled }: Read<'published' | 'sampled'>) =>
  !!published || (!!sampled && sampled.until < today())

/**
 * May more bales go into it? Not once some have left: new ones would change where those came from; nor once it is tested, nor
 * into a lot that was bought in, which is another maker's.
 */
export const mayGrow = (lot: FinishedLot, capacity: number) => {
  // Where packing does not count as shipping, only the changes of its containers tell that it is in one.
  const gone = lot.status === 'shipped' || (lot.shippedBales ?? lot.packVersion ?? 0) > 0
  const isClosed = gone || isTestedAsIs(lot)
  const isOwn = !lot.latexStorage && !lot.isRange && lot.origin !== 'external'
  return !lot.deletedAt && isOwn && !isClosed && (lotBales(lot) ?? 0) < capacity
}

/** By year, number and code, as the paper book goes. */
export const bookOrder = (one: FinishedLot, other: FinishedLot) =>
  (lotYear(one) ?? 0) - (lotYear(other) ?? 0) ||
  lotNumber(one) - lotNumber(other) ||
  compareText(lotCode(one), lotCode(other))

/** The grade that the laboratory has given it, where the factory still calls it by another; else ''. */
export function regradedTo(lot: Read<'product' | 'grade' | 'sampled'>): string {
  const inLab = gradeKey(lot.sampled?.grade)
  return inLab === gradeKey(lotGrade(lot)) ? '' : inLab
}

/** In the bin a lot gives its number back, but for one that the laboratory has sampled: another would get its results. */
export const keepsNumber = ({ deletedAt, sampled }: Read<'deletedAt' | 'sampled'>) => !deletedAt || !!sampled

// ---- series

export interface LotSeries {
  factory: string
  year: number
  product?: string
  materialSource?: string
}
export const counterId = ({ factory, year, product, materialSource }: LotSeries) =>
  [factory, product, materialSource, year].filter(Boolean).join('__').replaceAll('/', '_')

/** Has it this grade, or had it this one when it was sampled? */
export const isOfGrade = (lot: Read<'product' | 'grade' | 'sampledAs'>, grade: string | undefined) =>
  [lotGrade(lot), ...(lot.sampledAs ?? [])].some((one) => gradeKey(one) === gradeKey(grade))

/** Without a grade or source all of them count. */
const ofKind = (lot: FinishedLot, { year, product, materialSource }: LotSeries) =>
  keepsNumber(lot) &&
  (!product || lot.product === product || !!lot.sampledAs?.includes(product)) &&
  (!materialSource || lot.materialSource === materialSource) &&
  (lotYear(lot) ?? year) === year

const lastNumber = (lot: FinishedLot) => Math.max(lotNumber(lot), wholeNumber(lot.toBatchNM))

/** Made in this factory, and of this grade still. */
const isOfSeries = (lot: FinishedLot, { factory, product }: LotSeries) =>
  lot.factory === factory && (!product || lot.product === product)

/** A range lot covers its numbers to the last one. */
export const highestNumber = (lots: readonly FinishedLot[], series: LotSeries) =>
  lots.reduce(
    (most, lot) => (isOfSeries(lot, series) && ofKind(lot, series) ? Math.max(most, lastNumber(lot)) : most),
    0,
  )

/** Where so many numbers in a row are free of these lots, at `from` or after it. */
export const firstFree = (taken: readonly FinishedLot[], from: number, count = 1) =>
  [...taken]
    .sort((one, other) => lotNumber(one) - lotNumber(other))
    .reduce(
      (first, lot) => (lotNumber(lot) < first + count && lastNumber(lot) >= first ? lastNumber(lot) + 1 : first),
      from,
    )

/**
 * Numbers that are taken outside the series, which does not go on behind them. Each factory counts for itself; in a store that it
 * shares no two lots of a grade bear one number, nor does another get that of a lot that was sampled under this grade.
 */
export const takenBeside = (lots: readonly FinishedLot[], series: LotSeries) =>
  series.product
    ? lots.filter(
        (lot) => !isOfSeries(lot, series) && storeOf(lot.factory) === storeOf(series.factory) && ofKind(lot, series),
      )
    : []

// ---- warehouses

/** Factories that keep one store together; the company's to confirm. */
const stores: Partial<Record<string, string>> = { A3: 'morith', A4: 'morith' }
export const storeOf = (factory: string | undefined) => stores[factory ?? ''] ?? factory ?? ''
export const factoriesOfStore = (factory: string) => [
  ...new Set([factory, ...Object.keys(stores).filter((code) => storeOf(code) === storeOf(factory))]),
]
