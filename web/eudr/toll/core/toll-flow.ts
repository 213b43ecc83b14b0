// How much a partner's receipts still hold, which of them a truck takes from, and what becomes of it on the way to the factory.
import {
  TOLL_CATEGORIES,
  type CompanyVehicle,
  type TollAllocation,
  type TollCategory,
  type TollOutput,
  type TollReceipt,
  type TollShipment,
  type TollTransshipment,
} from '#records/toll'
import { dryRubber } from '#utils/dry-rubber'
import { round, showNumber, sum } from '#utils/numbers'
import { codeKey } from '#utils/text'

/** Kilograms below this are none. */
const ROUNDING_KG = 0.0001

/** What shipments have taken from each receipt. `except`: the shipment that is being changed. */
export function takenKg(receipts: readonly TollReceipt[], shipments: readonly TollShipment[], except?: string) {
  const fresh = new Map(receipts.map(({ id, freshKg }) => [id, freshKg]))
  const taken = new Map<string, number>()
  for (const { id, allocations, receiptRefs } of shipments) {
    if (id === except) continue
    const whole = () => (receiptRefs ?? []).map((receiptId) => ({ receiptId, kg: fresh.get(receiptId) ?? 0 }))
    for (const { receiptId, kg } of allocations?.length ? allocations : whole())
      taken.set(receiptId, (taken.get(receiptId) ?? 0) + kg)
  }
  return taken
}

export interface StockRow {
  receipt: TollReceipt
  left: number
}

export interface Stock {
  /** Those of the partner, newest day first, and within a day in the order of weighing. */
  receipts: readonly TollReceipt[]
  shipments: readonly TollShipment[]
  category: TollCategory
  /** Empty: all reception points. */
  pointId?: string
  except?: string
  /** The day on which the truck leaves: one that is entered late carries nothing that came after it. */
  until?: string
}

/** The receipts from which a truck may take, oldest day first. */
export function stockRows({ receipts, shipments, category, pointId, except, until }: Stock): StockRow[] {
  const taken = takenKg(receipts, shipments, except)
  const kinds: readonly string[] = TOLL_CATEGORIES[category]?.kinds ?? []
  return receipts
    .filter((one) => kinds.includes(one.subtype) && (!pointId || one.receptionPointId === pointId))
    .filter(({ ngay }) => !until || !ngay || ngay <= until)
    .sort((a, b) => ((a.ngay ?? '') < (b.ngay ?? '') ? -1 : Number((a.ngay ?? '') > (b.ngay ?? ''))))
    .map((receipt) => ({ receipt, left: round((receipt.freshKg || 0) - (taken.get(receipt.id) ?? 0), 2) }))
}

/** First in, first out. `short`: what the stock does not give. */
export function allocateStock(rows: readonly StockRow[], kg: number): { entries: TollAllocation[]; short: number } {
  const entries: TollAllocation[] = []
  let need = kg
  for (const { receipt, left } of rows) {
    if (need <= ROUNDING_KG) break
    const take = Math.min(left, need)
    if (take <= ROUNDING_KG) continue
    entries.push({ receiptId: receipt.id, ngay: receipt.ngay, kg: round(take, 2) })
    need -= take
  }
  return { entries, short: Math.max(0, round(need, 2)) }
}

export const totalKg = (entries: readonly TollAllocation[]) => round(sum(entries.map(({ kg }) => kg)), 2)

const unique = <Value>(values: readonly Value[]) => [...new Set(values)]

/** The plots of the records with these ids, each once. */
export const plotsOf = (ids: readonly string[], records: readonly { id: string; plotCodes?: string[] }[]) => {
  const byId = new Map(records.map((one) => [one.id, one.plotCodes ?? []]))
  return unique(ids.flatMap((id) => byId.get(id) ?? []))
}

/** Dry weight; null while weight or DRC is missing. */
export const dryKgOf = (kg: number | null | undefined, drc: number | null | undefined) =>
  kg == null || drc == null ? null : dryRubber(kg, drc)

const number = (value: unknown) => (value == null || value === '' ? null : Number(value))

export const isAccepted = ({ weighedKg }: TollOutput) => number(weighedKg) !== null

/** Rubber loses water on the way, and gains nothing: beyond this share of its load it is doubted. */
const MAX_SHARE = 1.1
/** '': it fits, or nobody knows what was loaded, kg. */
export function beyondLoad(outputs: readonly TollOutput[], loaded: number) {
  const weighed = sum(outputs.map(({ weighedKg }) => number(weighedKg) ?? 0))
  return loaded && weighed > loaded * MAX_SHARE
    ? `Các xe của chuyến này cân được ${showNumber(weighed)} kg, mà chỉ bốc ${showNumber(loaded)} kg.`
    : ''
}

export function companyVehicles(
  { id, ngay, category, inputShipmentIds, outputs, plotCodes }: TollTransshipment,
  shipments: readonly TollShipment[],
): CompanyVehicle[] {
  const byId = new Map(shipments.map((one) => [one.id, one]))
  const receiptRefs = unique(inputShipmentIds.flatMap((input) => byId.get(input)?.receiptRefs ?? []))
  const loadedFrom = unique(inputShipmentIds.flatMap((input) => byId.get(input)?.vehicleNo ?? []))
  return outputs.map((output, outIndex) => {
    const [weighedKg, drc] = [number(output.weighedKg), number(output.drc)]
    return {
      id: `${id}#${outIndex}`,
      vehicleNo: output.vehicleNo,
      loadedFrom,
      ngay,
      category,
      weighedKg,
      drc,
      dryKg: dryKgOf(weighedKg, drc),
      accepted: weighedKg !== null,
      freshKg: weighedKg ?? 0,
      plotCodes: [...plotCodes],
      receiptRefs: [...receiptRefs],
      transshipId: id,
      outIndex,
      isVehicle: true,
    }
  })
}

/**
 * The vehicles to the company after a change of their numbers. The factory's compartments name a vehicle by its position: one
 * that was accepted stays where it is; a plate that was typed wrongly may be corrected.
 */
export function changedOutputs(typed: readonly string[], stored: readonly TollOutput[] = []): TollOutput[] {
  const numbers = typed.map(codeKey).filter(Boolean)
  const moved = stored.find((output, at) => {
    const plate = codeKey(output.vehicleNo)
    return isAccepted(output) && numbers[at] !== plate && (!numbers[at] || numbers.includes(plate))
  })
  if (moved) throw new Error(`Xe ${moved.vehicleNo} đã được nhà máy nghiệm thu: giữ nguyên thứ tự của xe này`)
  return numbers.map((vehicleNo, at) => {
    const output = stored[at]
    return output && (isAccepted(output) || output.vehicleNo === vehicleNo) ? { ...output, vehicleNo } : { vehicleNo }
  })
}
