// An unfinished lot takes more bales, and with them the origin of what they were made of.
import { gradeKey } from '#records/factories'
import type { FinishedLot, PackedTrolley, TopUp } from '#records/finished-lots'
import { instantOf, thisMoment } from '#utils/dates'
import { round } from '#utils/numbers'
import { wholeNumber } from '#sanxuat/bales/core/bales'
import { lotBales, lotDay, lotGrade, lotPlots, lotWeight } from './finished-lots'

/** What an undone top-up gives back. Counts, weight and trolleys are always there. */
const undone = [
  'totalBales',
  'totalWeight',
  'hoBanh',
  'sourceLineRecordIds',
  'packedTrolleys',
  'declaredSource',
  'blendingRefs',
  'coc',
  'receptionDate',
  'materialType',
  'productionDate',
  'packDate',
] as const satisfies readonly (keyof FinishedLot)[]

/** Kilograms that it held before tanks that it names filled it up: lots from before the system was used, and older ones, name none. */
export const heldBefore = ({ topUps = [] }: Pick<FinishedLot, 'topUps'>) =>
  Math.max(0, ...topUps.map(({ prev }) => (prev?.blendingRefs?.length ? 0 : lotWeight(prev ?? {}))))

export const joined = <Item>(...lists: (readonly Item[] | undefined)[]) => [
  ...new Set(lists.flatMap((list) => list ?? [])),
]

export interface AddedBales {
  bales: number
  /** Kilograms of one; 0: the lot's weight stays. */
  baleWeight: number
  /** Production day. */
  day: string
  by: string
  blendingRefs: readonly string[]
  plotCodes: readonly string[]
  coc?: 'PEFC' | 'CS' | '' | null
  receptionDate?: string
}

export function filledUp(lot: FinishedLot, added: AddedBales) {
  const { bales, baleWeight, day, by } = added
  const total = (lotBales(lot) ?? 0) + bales
  const weight = round(baleWeight ? total * baleWeight : lotWeight(lot), 2)
  const last = lotDay(lot) > day ? lotDay(lot) : day
  const [old = '', fresh = ''] = [lot.receptionDate, added.receptionDate]
  const received = old && fresh ? (old < fresh ? old : fresh) : old || fresh
  const prev = {
    ...Object.fromEntries(undone.flatMap((name) => (lot[name] === undefined ? [] : [[name, lot[name]]]))),
    totalBales: lotBales(lot) ?? 0,
    totalWeight: lotWeight(lot),
    packedTrolleys: lot.packedTrolleys ?? [],
  }
  const topUp: TopUp = { addBales: bales, prev, at: thisMoment().toISOString(), by }
  return {
    totalBales: total,
    soBanh: total,
    totalWeight: weight,
    weightKg: weight,
    blendingRefs: joined(lot.blendingRefs, added.blendingRefs),
    declaredSource: { ...lot.declaredSource, plotCodes: joined(lotPlots(lot), added.plotCodes) },
    // A claim holds only while all of the lot carries it.
    coc: (lot.coc || null) === (added.coc || null) ? lot.coc || null : lot.coc && added.coc ? ('CS' as const) : null,
    receptionDate: received,
    productionDate: last,
    packDate: last,
    topUps: [...(lot.topUps ?? []), topUp],
    updatedBy: by,
  }
}

/** The same entry, as far as a record tells: nobody has filled up or undone the lot meanwhile. */
export const sameTopUps = (one: readonly TopUp[] = [], other: readonly TopUp[] = []) => {
  const [last, next] = [one.at(-1), other.at(-1)]
  return (
    one.length === other.length &&
    last?.at === next?.at &&
    last?.addBales === next?.addBales &&
    last?.prev?.totalBales === next?.prev?.totalBales
  )
}

/** The lot as it was before its last top-up. */
export function takenBack(lot: FinishedLot) {
  const prev: Partial<FinishedLot> = lot.topUps?.at(-1)?.prev ?? {}
  const bales = wholeNumber(prev.totalBales)
  const weight = Number(prev.totalWeight) || 0
  return {
    totalBales: bales,
    soBanh: bales,
    totalWeight: weight,
    weightKg: weight,
    hoBanh: prev.hoBanh ?? {},
    sourceLineRecordIds: prev.sourceLineRecordIds ?? [],
    // Else the trolleys would count as packed for ever; older entries do not know them.
    ...(prev.packedTrolleys && { packedTrolleys: prev.packedTrolleys }),
    declaredSource: prev.declaredSource ?? {},
    blendingRefs: prev.blendingRefs ?? [],
    coc: prev.coc || null,
    receptionDate: prev.receptionDate ?? '',
    materialType: prev.materialType ?? '',
    productionDate: prev.productionDate || lot.productionDate || '',
    packDate: prev.packDate || lot.packDate || '',
    topUps: lot.topUps?.slice(0, -1) ?? [],
  }
}

/** Numbers of the trolleys that only the last top-up brought. */
export function trolleysTakenBack({ packedTrolleys = [], topUps }: FinishedLot): string[] {
  const kept = topUps?.at(-1)?.prev?.packedTrolleys
  const numbers = new Set(kept?.map(({ trolleyNo }) => String(trolleyNo)))
  return kept ? joined(packedTrolleys.map(({ trolleyNo }) => String(trolleyNo))).filter((one) => !numbers.has(one)) : []
}

// ---- lots that come back from the bin

const trolleyKey = ({ recId, trolleyNo, date = '' }: PackedTrolley) => [recId, trolleyNo, date].join('|')

const isNewer = ({ createdAt }: FinishedLot, since: number) => (instantOf(createdAt)?.getTime() ?? 0) > since
const hasGrown = (lot: FinishedLot, since: number) =>
  isNewer(lot, since) || !!lot.topUps?.some(({ at }) => Date.parse(at ?? '') > since)

/** The trolleys of a compartment go into lots whole: no other press takes one that is packed. */
const isWhole = ({ hoBanh = {}, blendingRefs = [] }: FinishedLot) => blendingRefs.some((id) => hoBanh[id])

/**
 * Live lots that hold what a deleted one had: its trolleys were packed again, or a tank would have given more bales than it
 * has. `balesOfTank`: what a tank gave of the lot's grade; a tank without a count says nothing.
 */
export function takenBy(
  lot: FinishedLot,
  lots: readonly FinishedLot[],
  balesOfTank: Record<string, number | undefined>,
): FinishedLot[] {
  const live = lots.filter((one) => !one.deletedAt && one.id !== lot.id)
  const since = instantOf(lot.deletedAt)?.getTime() ?? Infinity
  const packed = new Map(lot.packedTrolleys?.map((trolley) => [trolleyKey(trolley), trolley.packedAt]))
  const isPackedAgain = (trolley: PackedTrolley) =>
    packed.has(trolleyKey(trolley)) && packed.get(trolleyKey(trolley)) !== trolley.packedAt
  const found = isWhole(lot) ? live.filter((one) => one.packedTrolleys?.some(isPackedAgain)) : []
  for (const [tank, mine] of Object.entries(lot.hoBanh ?? {})) {
    const others = live.filter((one) => one.hoBanh?.[tank] && gradeKey(lotGrade(one)) === gradeKey(lotGrade(lot)))
    const held = others.reduce((sum, { hoBanh }) => sum + hoBanh![tank]!, 0)
    if (held + mine <= (balesOfTank[tank] ?? Infinity)) continue
    // Those that have grown since then took its bales; lots from before there were such notes are all named.
    const grown = others.filter((one) => hasGrown(one, since))
    found.push(...(grown.length ? grown : others))
  }
  return joined(found)
}
