// From a blending tank to its batch: the batch's code, which tanks are free, and where their latex came from.
import type { MaterialSource } from '#records/material-sources'
import type { ProductionBatch } from '#records/production-batches'
import { showDay } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { batchDay } from '#sanxuat/rolling/core/troughs'

/** Products that are made of the latex of a tank. */
export const tankProducts: readonly string[] = [
  'SVR3L',
  'SVR5',
  'SVRCV40',
  'SVRCV50',
  'SVRCV60',
  'SVRL',
  'LatexHA',
  'LatexLA',
]

/** What is known of a tank's DRC. */
export const drcText = (drc: number) => (drc ? `DRC ${showNumber(drc, 1)}%` : 'chưa đủ DRC của các xe')

const two = (number: number) => String(number).padStart(2, '0')

/** "H03/02_05/03/26": tank, its run on that day, day. A batch without a tank yet: "H00/01_…". */
export const batchCode = (day: string, tankNo = 0, run = 1) =>
  `H${two(tankNo)}/${two(run)}_${showDay(day).replace(/\/\d\d(\d\d)$/, '/$1')}`

/** Of a tank's code, "H3/2-05/03/26" → 2; null for a code without one. */
export const runOfTankCode = (tankCode: string | undefined) => Number(/\/\s*(\d+)/.exec(tankCode ?? '')?.[1]) || null

/** Tanks that no live batch of the day has taken, and the chosen one. */
export function freeTanks<Tank extends { id: string; batchCode: string }>(
  tanks: readonly Tank[],
  batches: readonly ProductionBatch[],
  { day, batch, chosen }: { day: string; batch?: string; chosen?: string },
): Tank[] {
  const taken = new Set<string>()
  for (const one of batches) {
    if (one.id === batch || one.deletedAt || batchDay(one) !== day) continue
    // A company tank and a purchase tank may share a code: it counts only for batches that know no id.
    taken.add(one.sourceTankId ? `id ${one.sourceTankId}` : `code ${one.sourceTankCode ?? ''}`)
  }
  return tanks.filter(
    ({ id, batchCode: code }) => id === chosen || (!taken.has(`id ${id}`) && !(code && taken.has(`code ${code}`))),
  )
}

// ---- material sources

/** What tanks named before there was a list of sources. */
const older: Record<string, { label: string; words: readonly string[] }> = {
  company: {
    label: 'Công ty',
    words: ['công ty', 'cong ty', 'congty', 'cty', 'dorvan', 'nông trường', 'nong truong', 'company'],
  },
  purchase: { label: 'Thu mua', words: ['thu mua', 'thumua', 'mua', 'tm', 'purchase'] },
  toll: { label: 'Gia công', words: ['gia công', 'gia cong', 'giacong', 'gc', 'toll', 'gia cô'] },
}

/** The material source of a tank; '' when somebody has to choose it. */
export function sourceOfTank(sources: readonly MaterialSource[], sourceType: string | undefined): string {
  if (!sourceType) return ''
  if (sources.some(({ id }) => id === sourceType)) return sourceType
  const words = Object.hasOwn(older, sourceType) ? older[sourceType]!.words : []
  const named = sources.find(({ id, name }) =>
    words.some((word) => (name ?? '').toLowerCase().includes(word) || id.toLowerCase().includes(word)),
  )
  return (named ?? (sourceType === 'company' ? sources.find(({ suffix }) => !suffix) : undefined))?.id ?? ''
}

export interface SourceBadge {
  label: string
  kind: '' | 'purchase' | 'toll' | 'company'
}

export function sourceBadge(
  sources: readonly MaterialSource[],
  tank: { sourceType?: string } | null | undefined,
): SourceBadge {
  if (!tank) return { label: '', kind: '' }
  const type = tank.sourceType ?? ''
  const source = sources.find(({ id }) => id === (sourceOfTank(sources, type) || type))
  const label =
    source?.name || source?.id || (Object.hasOwn(older, type) ? older[type]!.label : undefined) || type || '—'
  const text = label.toLowerCase()
  if (/thu mua|thumua/.test(text)) return { label, kind: 'purchase' }
  return { label, kind: /gia c|giac|toll/.test(text) ? 'toll' : 'company' }
}

/** Dry rubber in percent of the total solids, as a factor. */
export interface TscFactors {
  default?: unknown
  /** By material source. */
  bySource?: Record<string, unknown>
}
export const USUAL_TSC_FACTOR = 0.882

export function tscFactor(factors: TscFactors, source?: string | null): number {
  const counts = (value: unknown) => {
    const factor = Number(value)
    return Number.isFinite(factor) && factor > 0 ? factor : null
  }
  return (source && counts(factors.bySource?.[source])) || counts(factors.default) || USUAL_TSC_FACTOR
}
