// What of a finished lot has left the warehouse: everything that stands in a container, whatever the container's status,
// and what was shipped by hand. Nothing is read or written here.
import type { Container, LotEntry } from '#records/containers'
import type { FinishedLot, Shipment } from '#records/finished-lots'
import { baleWeightOfLot, lotBales, lotWeight } from '#sanxuat/lots/core/finished-lots'
import { round, showNumber } from '#utils/numbers'

export type ShippedLot = Pick<
  FinishedLot,
  | 'id'
  | 'totalBales'
  | 'soBanh'
  | 'totalWeight'
  | 'weightKg'
  | 'baleWeight'
  | 'shipments'
  | 'shippedBales'
  | 'shippedWeight'
  | 'eudrShippedBales'
  | 'eudrShippedWeight'
  | 'shippedNMs'
>
type FindLot = (id: string) => ShippedLot | undefined

export const unitsOf = (lot: ShippedLot | undefined) => Math.round(Number((lot && lotBales(lot)) ?? 0)) || 0

/** Kilograms of a bale: what its type says, and never more than its lot was weighed. Of latex a unit is a kilogram. */
export function unitWeight(lot: FinishedLot): number {
  if (lot.latexStorage) return 1
  const weighed = Number(lotWeight(lot)) / unitsOf(lot)
  return weighed > 0 ? Math.min(baleWeightOfLot(lot), weighed) : baleWeightOfLot(lot)
}
const weightOf = (lot: ShippedLot | undefined) => (lot ? Number(lotWeight(lot)) || 0 : 0)

/** Older containers name whole lots. */
export function linesOf(
  { lotEntries, lotIds }: Pick<Container, 'lotEntries' | 'lotIds'>,
  lotById: FindLot,
): LotEntry[] {
  if (lotEntries?.length) return lotEntries
  return (lotIds ?? []).map((lotId) => {
    const lot = lotById(lotId)
    return { lotId, bales: unitsOf(lot), weight: weightOf(lot) }
  })
}

export const byHand = ({ shipments }: Pick<ShippedLot, 'shipments'>): Shipment[] =>
  (shipments ?? []).filter((one) => one && one.src !== 'eudr')

export interface Shipped {
  /** In containers, units and kilograms. */
  ct: number
  ctKg: number
  /** By hand. */
  tay: number
  tayKg: number
  /** Codes of the containers. */
  ma: string[]
}

export function shippedOf(lot: ShippedLot | undefined, containers: readonly Container[]): Shipped {
  const sum: Shipped = { ct: 0, ctKg: 0, tay: 0, tayKg: 0, ma: [] }
  if (!lot) return sum
  for (const container of containers)
    for (const { lotId, bales, weight } of linesOf(container, (id) => (id === lot.id ? lot : undefined))) {
      if (lotId !== lot.id || !(bales > 0 || weight > 0)) continue
      sum.ct += Math.round(Number(bales) || 0)
      sum.ctKg += Number(weight) || 0
      const { containerCode: code, status } = container
      const name = code && (status === 'shipped' ? code : `${code} (đang gom)`)
      if (name && !sum.ma.includes(name)) sum.ma.push(name)
    }
  for (const { bales, weight } of byHand(lot)) {
    sum.tay += Math.round(Number(bales) || 0)
    sum.tayKg += Number(weight) || 0
  }
  return { ...sum, ctKg: round(sum.ctKg, 2), tayKg: round(sum.tayKg, 2) }
}

/** Units of each lot in containers. */
export function unitsInContainers(containers: readonly Container[], lotById: FindLot, except?: string) {
  const sums = new Map<string, number>()
  for (const container of containers)
    if (container.id !== except)
      for (const { lotId, bales } of linesOf(container, lotById))
        sums.set(lotId, (sums.get(lotId) ?? 0) + Math.round(Number(bales) || 0))
  return sums
}

/** Units that were shipped by hand; older lots have sums alone. */
export function unitsByHand(lot: ShippedLot): number {
  const bale = Number(lot.baleWeight) || 0
  const fromWeight = (weight: number) => (weight > 0 ? Math.round(bale ? weight / bale : weight) : 0)
  const sum = (of: (one: Shipment) => unknown) => entries.reduce((total, one) => total + (Number(of(one)) || 0), 0)
  const entries = byHand(lot)
  // Less than nothing would be more than there is.
  if (entries.length)
    return Math.max(0, Math.round(sum(({ bales }) => bales))) || fromWeight(sum(({ weight }) => weight))
  const bales = (lot.shippedBales ?? 0) - (lot.eudrShippedBales ?? 0)
  return bales > 0 ? Math.round(bales) : fromWeight((lot.shippedWeight ?? 0) - (lot.eudrShippedWeight ?? 0))
}

/** The shipment fields of a lot, made anew from all containers; what was shipped by hand stays. */
export function shipmentFields(lot: ShippedLot, containers: readonly Container[]) {
  const fromContainers = containers.flatMap((container): Shipment[] =>
    linesOf(container, (id) => (id === lot.id ? lot : undefined))
      .filter(({ lotId, bales, weight }) => lotId === lot.id && (bales > 0 || weight > 0))
      .map(({ bales, weight }) => ({
        src: 'eudr',
        containerId: container.id,
        containerCode: container.containerCode ?? '',
        orderCode: container.orderCode ?? '',
        customer: container.destination ?? '',
        bales: Math.round(Number(bales) || 0),
        weight: round(Number(weight) || 0, 2),
        date: container.date ?? '',
        segments: '',
      })),
  )
  const sum = (of: 'bales' | 'weight') => fromContainers.reduce((total, one) => total + Number(one[of]), 0)
  const [bales, weight] = [sum('bales'), round(sum('weight'), 2)]
  return {
    shipments: [...byHand(lot), ...fromContainers],
    eudrShippedBales: bales,
    eudrShippedWeight: weight,
    shippedBales: unitsByHand(lot) + bales,
    shippedWeight: round(weightByHand(lot) + weight, 2),
  }
}

function weightByHand(lot: ShippedLot) {
  const entries = byHand(lot)
  if (entries.length) return entries.reduce((total, { weight }) => total + (Number(weight) || 0), 0)
  return Math.max(0, (lot.shippedWeight ?? 0) - (lot.eudrShippedWeight ?? 0))
}

/** Warns whoever packs a lot of which some was shipped by hand. */
export function handShipping(lot: ShippedLot | undefined) {
  if (!lot) return { any: false, label: '', weight: 0 }
  const weight = weightByHand(lot)
  const numbers = Array.isArray(lot.shippedNMs) ? lot.shippedNMs.length : 0
  if (weight <= 0.5 && !numbers) return { any: false, label: '', weight: 0 }
  const parts = [numbers && `${numbers} số lô`, weight > 0 && `${showNumber(Math.round(weight))} kg`].filter(Boolean)
  return { any: true, label: parts.join(', ') || 'đã xuất', weight }
}
