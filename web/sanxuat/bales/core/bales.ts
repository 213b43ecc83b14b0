// Bales: how many a tank or compartment gave, what is still free, how they fall into packages and come out of trolleys.
import type { LineRecord } from '#records/line-records'
import type { ProductionBatch } from '#records/production-batches'
import type { BaleCounts, CountedBy, ExtraBales } from '#records/production-stages'
import { USUAL_BALE } from '#records/rubber'
import { mainCampaign } from '#sanxuat/lines/core/line-days'

/** A lot has at most eight packages. */
export const PACKAGE_LETTERS = 'ABCDEFGH'

export const usualBaleType = <Type extends { baleWeight?: unknown }>(types: readonly Type[]): Type | undefined =>
  types.find(({ baleWeight }) => Number(baleWeight) === USUAL_BALE) ?? types[0]

/** The whole number at the beginning of what is stored or typed; 0 for none. */
export const wholeNumber = (value: unknown) => Number.parseInt(String(value ?? ''), 10) || 0

/** Counts by shift go before the total of the tank as soon as there is one. */
export function balesOf(batch: Pick<ProductionBatch, 'soBanhByCa' | 'soBanhThucTe'> | null | undefined): number {
  const counts = Object.values(batch?.soBanhByCa ?? {}).map((count) => Number.parseInt(String(count), 10))
  const readable = counts.filter((count) => !Number.isNaN(count))
  return readable.length ? readable.reduce((total, count) => total + count, 0) : wholeNumber(batch?.soBanhThucTe)
}

export interface LotRow {
  hoId: string
  banh?: number | string | null
}

/** Bales that a tank still has for the row that is edited: what the other rows leave of it. */
export function balesLeft(
  group: { hos?: readonly { id: string; remain: number }[] } | null | undefined,
  rows: readonly LotRow[],
  tank: string,
  edited: number,
) {
  const remain = group?.hos?.find(({ id }) => id === tank)?.remain ?? 0
  const taken = rows.reduce(
    (sum, { hoId, banh }, at) => sum + (hoId === tank && at !== edited ? wholeNumber(banh) : 0),
    0,
  )
  return Math.max(0, remain - taken)
}

export interface PackageShare {
  letter: string
  count: number
  /** The added bales reach the end of the package. */
  full: boolean
}

/** Into which packages of a lot the bales fall that come after `present` others. */
export function packageShares(present: number, added: number, perPackage: number, packages: number): PackageShare[] {
  return PACKAGE_LETTERS.slice(0, packages)
    .split('')
    .map((letter, at) => {
      const end = (at + 1) * perPackage
      const count = Math.min(present + added, end) - Math.max(present, at * perPackage)
      return { letter, count, full: present + added >= end }
    })
    .filter(({ count }) => count > 0)
}

export interface ChosenTrolley {
  trolleyNo: number | string
  muongNos?: number[]
  /** Dry rubber in the trolley, kg. */
  dryKg?: number | null
}

/** A bale total over trolleys by their dry weight; what rounding leaves over goes round from the first one. */
export function balesByTrolley(trolleys: readonly ChosenTrolley[] | null | undefined, total: number) {
  const weight = (trolleys ?? []).reduce((sum, { dryKg }) => sum + (dryKg || 0), 0) || 1
  const shares = (trolleys ?? []).map(({ trolleyNo, muongNos = [], dryKg }) => ({
    trolleyNo,
    muongNos,
    bales: Math.floor((total * (dryKg || 0)) / weight),
  }))
  let missing = total - shares.reduce((sum, { bales }) => sum + bales, 0)
  for (let at = 0; shares.length && missing > 0; at++, missing--) shares[at % shares.length]!.bales++
  return shares
}

export interface CompartmentBales<Campaign = LineRecord> {
  main: Campaign | undefined
  /** Counts by day and shift, and who counted them. */
  ca: BaleCounts
  ghi: Record<string, CountedBy>
  extra: ExtraBales[]
  /** Bale type; '' for none. */
  bt: string
}

/** The bales of a compartment from all its campaigns; what the main one says goes before the others. */
export function compartmentBales<Campaign extends LineRecord>(
  campaigns: readonly Campaign[],
): CompartmentBales<Campaign> {
  const main = mainCampaign(campaigns)
  const bales: CompartmentBales<Campaign> = { main, ca: {}, ghi: {}, extra: [], bt: '' }
  if (!main) return bales
  const others = campaigns.filter((campaign) => campaign !== main)
  for (const { soBanhByCa, soBanhByCaGhi, banhExtra } of [...others, main]) {
    Object.assign(bales.ca, soBanhByCa)
    Object.assign(bales.ghi, soBanhByCaGhi)
    bales.extra.push(...(banhExtra ?? []))
  }
  bales.bt = main.baleTypeId || others.find(({ baleTypeId }) => baleTypeId)?.baleTypeId || ''
  return bales
}

/** How a compartment's bales are to be packed; `extras` are bales of another grade. */
export interface PackSettings {
  banh?: number | string | null
  grade?: string
  bt?: string
  topUp?: string
  startNum?: string | null
  extras?: readonly {
    grade?: string
    bt?: string
    src?: string
    banh?: number | string | null
    topUp?: string
    startNum?: string | null
  }[]
}

export interface PackLine {
  grade: string
  /** Bale type. */
  bt: string
  /** Material source; '' for the compartment's own. */
  src: string
  banh: number
  /** "auto", "none" or the lot that is filled up first. */
  topUp: string
  /** First number of the new lots. */
  startNum: string | null
  /** A line of `extras`. */
  phu: boolean
}

/** The main line, then the extra ones; also those without bales. */
export function allPackLines(settings: PackSettings, product = ''): PackLine[] {
  const line = (one: PackSettings & { src?: string }, phu: boolean): PackLine => ({
    grade: one.grade || (phu ? '' : product),
    bt: one.bt || settings.bt || '',
    src: (phu && one.src) || '',
    banh: wholeNumber(one.banh),
    topUp: one.topUp || 'auto',
    startNum: one.startNum || null,
    phu,
  })
  return [line(settings, false), ...(settings.extras ?? []).map((one) => line(one, true))]
}

export const packLines = (settings: PackSettings, product = '') =>
  allPackLines(settings, product).filter(({ banh }) => banh > 0)
