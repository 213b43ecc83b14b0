// Storage compartments: their numbers and cycles, what they are called, and what is suspicious about them.
import type { BinCategory, Fill, Tank } from '#records/blending'
import { TOLL_CATEGORIES } from '#records/toll'
import { yearIfOlder } from '#utils/dates'
import { plateOfTruck, keyOfRef } from './tanks'

/** What a compartment holds; empty: coagulum in general. */
export const categoryNames: Record<BinCategory | '', string> = {
  '': '🟤 Mủ tạp',
  dongchen: TOLL_CATEGORIES.dongchen.label,
  dong: TOLL_CATEGORIES.dong.label,
  chen: TOLL_CATEGORIES.chen.label,
  day: TOLL_CATEGORIES.day.label,
}

/** In January those of last year still stand beside the new ones. */
export const binLabel = ({ binNumber, binCycle, binYear }: Pick<Tank, 'binNumber' | 'binCycle' | 'binYear'>) =>
  `Ngăn ${binNumber ?? '?'} · Lần ${binCycle || 1}${yearIfOlder(binYear)}`

/** Two records with one key are booked as one filling, and both count in the balance. */
export const binKey = ({ binNumber, binCycle, binYear }: Pick<Tank, 'binNumber' | 'binCycle' | 'binYear'>) =>
  [binNumber, binCycle || 1, binYear ?? ''].join('|')

/** The vehicles that filled it, each once. */
export const platesOf = ({ vehicleRefs = [] }: Tank) =>
  [...new Set(vehicleRefs.map(plateOfTruck).filter(Boolean))].sort()

export const tripsOf = ({ vehicleRefs = [] }: Tank) => new Set(vehicleRefs.map(keyOfRef)).size

/** The compartments that need a look, the most harmful first. */
export function auditBins(bins: readonly Tank[]) {
  const byKey = new Map<string, Tank[]>()
  for (const bin of bins) byKey.set(binKey(bin), [...(byKey.get(binKey(bin)) ?? []), bin])
  const fresh = ({ totalWeight }: Tank) => Number(totalWeight) || 0
  return {
    /** Booked twice: their weight counts twice. */
    dup: [...byKey.values()].filter(({ length }) => length > 1),
    /** Without dry weight they vanish from the balance. */
    khoZero: bins.filter((bin) => fresh(bin) > 0 && !(Number(bin.inputDryKg) > 0)),
    /** Nothing in them: made in error, or opened today. */
    rong: bins.filter((bin) => !bin.fills?.length && !(fresh(bin) > 0)),
  }
}

/**
 * The next use of this compartment in this year: after the highest one, since one in the middle may have been deleted.
 * Old records without a year count as this year's.
 */
export function nextCycle(bins: readonly Tank[], { id, number, year }: { id: string; number: string; year: number }) {
  const used = bins
    .filter((bin) => bin.materialType === 'coagulum' && bin.id !== id && String(bin.binNumber) === number)
    .filter(({ binYear }) => !binYear || Number(binYear) === year)
    .map(({ binCycle }) => Number(binCycle) || 1)
  return Math.max(0, ...used) + 1
}

/** Scrap lies alone. */
export const breaksCategory = (fills: readonly Fill[], category: string) =>
  fills.some(({ subtype }) => (subtype === 'day') !== (category === 'day'))
