// An unfinished lot takes more bales, and with them the origin of what they were made of.
import type { FinishedLot, TopUp } from '#records/finished-lots'
import { round } from '#utils/numbers'
import { lotBales, lotDay, lotPlots, lotWeight } from './finished-lots'

/** What an undone top-up gives back. */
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

export const together = <Item>(...lists: (readonly Item[] | undefined)[]) => [
  ...new Set(lists.flatMap((list) => list ?? [])),
]

export interface Added {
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

export function filledUp(lot: FinishedLot, added: Added) {
  const { bales, baleWeight, day, by } = added
  const total = (lotBales(lot) ?? 0) + bales
  const weight = round(baleWeight ? total * baleWeight : lotWeight(lot), 2)
  const last = lotDay(lot) > day ? lotDay(lot) : day
  const [old = '', fresh = ''] = [lot.receptionDate, added.receptionDate]
  const received = old && fresh ? (old < fresh ? old : fresh) : old || fresh
  const prev = Object.fromEntries(undone.flatMap((name) => (lot[name] === undefined ? [] : [[name, lot[name]]])))
  const topUp: TopUp = { addBales: bales, prev, at: new Date().toISOString(), by }
  return {
    totalBales: total,
    soBanh: total,
    totalWeight: weight,
    weightKg: weight,
    blendingRefs: together(lot.blendingRefs, added.blendingRefs),
    declaredSource: { ...lot.declaredSource, plotCodes: together(lotPlots(lot), added.plotCodes) },
    // A claim holds only while all of the lot carries it.
    coc: (lot.coc || null) === (added.coc || null) ? lot.coc || null : lot.coc && added.coc ? ('CS' as const) : null,
    receptionDate: received,
    productionDate: last,
    packDate: last,
    topUps: [...(lot.topUps ?? []), topUp],
    updatedBy: by,
  }
}
