// From pressed bales to lots: which unfinished lots are filled up, which new ones are begun, which trolley lies in which
// package, and what each trolley weighs. Nothing is read or written here.
import { BOXES_OF_TROLLEY } from '#records/factories'
import type { FinishedLot } from '#records/finished-lots'
import type { LineRecord } from '#records/line-records'
import type { BaleType } from '#records/packaging'
import type { ProductionBatch } from '#records/production-batches'
import { dryRubber } from '#utils/dry-rubber'
import { round } from '#utils/numbers'
import { PACKAGE_LETTERS, wholeNumber } from '#sanxuat/bales/core/bales'
import { bookOrder, capacityOf, lotBales, lotCode, lotPlots, lotYear, mayGrow, storeOf } from './finished-lots'
import { dryingTrolleys, isCampaign } from '#sanxuat/lines/core/line-days'
import { troughsOf } from '#sanxuat/rolling/core/troughs'

export interface PlanRequest {
  baleType: BaleType | undefined
  soBanh: number | string
  factory: string
  product?: string
  materialSource?: string
  productionLine?: string
  /** Nobody knows all gardens of these bales: by itself the plan spoils no lot with them that names its own. */
  untraced?: boolean
  /** "auto", "none", or the id of one unfinished lot. */
  topUpMode?: string
  /** The first number of new lots. */
  firstNumber: number
  suffix?: string
}
export interface PlannedTopUp {
  lot: FinishedLot
  cur: number
  add: number
  newBales: number
}
export interface UnfinishedLot {
  id: string
  code: string
  /** In which it is numbered. */
  year?: number
  cur: number
  dc: string
  wrapTypeId?: string
  wrapTypeName?: string
  palletTypeId?: string
  palletTypeName?: string
}
export interface PlannedLots {
  topUps: PlannedTopUp[]
  /** `year`: the one in which it is numbered. */
  newLots: { nm: string; bales: number; year?: number }[]
  /** Bales of a lot and of a package, packages of a lot, kg of a bale. */
  cap: number
  perPkg: number
  pkgPerLot: number
  bw: number
  total: number
  suffix: string
  incompletesAll?: UnfinishedLot[]
}

export function planLots(lots: readonly FinishedLot[], request: PlanRequest): PlannedLots {
  const { baleType, factory, product, materialSource, productionLine, topUpMode = 'auto', suffix = '' } = request
  const { lot: cap, perPackage: perPkg, packages: pkgPerLot, baleWeight: bw } = capacityOf(baleType)
  const total = Math.max(0, wholeNumber(request.soBanh))
  const plan: PlannedLots = { topUps: [], newLots: [], cap, perPkg, pkgPerLot, bw, total, suffix }
  if (!total) return plan

  const unfinished = lots
    .filter(
      (lot) =>
        mayGrow(lot, cap) &&
        storeOf(lot.factory || factory) === storeOf(factory) &&
        lot.baleTypeId === baleType?.id &&
        (!product || lot.product === product) &&
        (!materialSource || lot.materialSource === materialSource),
    )
    .sort(bookOrder) // the oldest: over New Year the highest numbers are last year's
  plan.incompletesAll = unfinished.map((lot) => ({
    id: lot.id,
    code: lotCode(lot),
    year: lotYear(lot),
    cur: lotBales(lot) ?? 0,
    dc: lot.productionLine ?? '',
    wrapTypeId: lot.wrapTypeId,
    wrapTypeName: lot.wrapTypeName,
    palletTypeId: lot.palletTypeId,
    palletTypeName: lot.palletTypeName,
  }))
  const chosen = unfinished.filter((lot) => {
    if (topUpMode === 'none') return false
    if (topUpMode !== 'auto') return lot.id === topUpMode
    if (request.untraced && lotPlots(lot).length && !lot.tracing?.outside) return false
    return !lot.productionLine || !productionLine || lot.productionLine === productionLine
  })
  let left = total
  for (const lot of chosen) {
    const cur = lotBales(lot) ?? 0
    const add = Math.min(cap - cur, left)
    if (add <= 0) continue
    plan.topUps.push({ lot, cur, add, newBales: cur + add })
    left -= add
  }
  for (let number = Math.max(1, request.firstNumber); left > 0; number++) {
    const bales = cap ? Math.min(cap, left) : left
    plan.newLots.push({ nm: String(number), bales })
    left -= bales
  }
  return plan
}

// ---- which trolley lies where

export interface TrolleyBales {
  /** '' for bales whose trolley is not known. */
  trolleyNo: string | number
  bales: number
  muongNos?: number[]
}
export interface PackedPart {
  letter: string
  trolleyNo: string
  count: number
  muongNos: number[]
}
export const slotOfTopUp = (id: string) => `topup:${id}`
export const slotOfNew = (number: string | number) => `new:${number}`

/** In the order in which the trolleys were pressed; a lot that is filled up goes on where its last bale lies. */
export function packInOrder(
  plan: Pick<PlannedLots, 'topUps' | 'newLots' | 'perPkg' | 'cap'>,
  trolleys: readonly TrolleyBales[],
): Map<string, PackedPart[]> {
  const perPackage = plan.perPkg || plan.cap || 1
  const slots = [
    ...plan.topUps.map(({ lot, cur, add }) => ({ key: slotOfTopUp(lot.id), at: cur, end: cur + add })),
    ...plan.newLots.map(({ nm, bales }) => ({ key: slotOfNew(nm), at: 0, end: bales })),
  ]
  const packed = new Map<string, PackedPart[]>(slots.map(({ key }) => [key, []]))
  let place = 0
  for (const { trolleyNo, bales, muongNos = [] } of trolleys) {
    let left = bales
    while (left > 0 && place < slots.length) {
      const slot = slots[place]!
      if (slot.at >= slot.end) {
        place++
        continue
      }
      const box = Math.floor(slot.at / perPackage)
      const count = Math.min(left, slot.end - slot.at, (box + 1) * perPackage - slot.at)
      const letter = PACKAGE_LETTERS[box] ?? `K${box + 1}`
      if (trolleyNo !== '') packed.get(slot.key)!.push({ letter, trolleyNo: String(trolleyNo), count, muongNos })
      slot.at += count
      left -= count
    }
  }
  return packed
}

export interface PackageCell {
  trolleyNo: string
  muongNos: number[]
  /** Bales by the letter of the package. */
  [letter: string]: string | number | number[]
}

/** What a package label tells of its trolleys: one row a trolley, its bales under the letters of the packages. */
export function packageCells(
  parts: readonly PackedPart[],
  troughsOfTrolley: Record<string, number[]> = {},
): PackageCell[] {
  const cells = new Map<string, PackageCell>()
  for (const { letter, trolleyNo, count, muongNos } of parts) {
    const cell: PackageCell = cells.get(trolleyNo) ?? {
      trolleyNo,
      muongNos: muongNos.length ? muongNos : (troughsOfTrolley[trolleyNo] ?? []),
    }
    cell[letter] = (Number(cell[letter]) || 0) + count
    cells.set(trolleyNo, cell)
  }
  const plain = (cell: PackageCell) => (/^\d+$/.test(cell.trolleyNo) ? Number(cell.trolleyNo) : Infinity)
  return [...cells.values()].sort((one, other) => (plain(one) === plain(other) ? 0 : plain(one) - plain(other)))
}

/** A lot's day: the last one on which its trolleys left the oven; `whole` when one of them does not say. */
export function slotDay(parts: readonly PackedPart[], dayOf: Record<string, string | undefined>, whole: string) {
  const days = parts.map(({ trolleyNo }) => dayOf[trolleyNo])
  return days.length && days.every(Boolean) ? days.reduce((last, day) => (day! > last! ? day : last))! : whole
}

// ---- dry weights

export interface TrolleyWeight {
  trolleyNo: string
  dryKg: number
  muongNos: number[]
}

export function dryWeights(
  record: LineRecord,
  batches: readonly ProductionBatch[],
  recordById: (id: string) => LineRecord | undefined,
): TrolleyWeight[] {
  const trolleys = dryingTrolleys(record).filter(({ trolleyNo }) => `${trolleyNo ?? ''}` !== '')
  if (isCampaign(record)) {
    const { paramKLHoc, trolleys: filled = [] } = record.stageData?.taohat?.params ?? {}
    const perBox = Number(paramKLHoc) || 0
    const drc = Number(record.storageInfo?.drc) || 0
    return trolleys.map(({ trolleyNo }) => {
      const { fromBox, toBox } = filled.find((one) => String(one.trolleyNo) === String(trolleyNo)) ?? {}
      // The campaign sheet fills whole trolleys.
      const boxes =
        !fromBox && !toBox ? BOXES_OF_TROLLEY : fromBox && toBox && toBox >= fromBox ? toBox - fromBox + 1 : 0
      const wet = boxes * perBox
      return { trolleyNo: String(trolleyNo), dryKg: drc > 0 ? dryRubber(wet, drc) : round(wet, 2), muongNos: [] }
    })
  }
  const weights = new Map<number, number>()
  const take = (from: LineRecord | undefined) => {
    for (const { batchId, muongs = [] } of from?.linkedBatches ?? []) {
      const batch = batches.find(({ id }) => id === batchId)
      for (const { muong, klKho } of batch ? troughsOf(batch) : [])
        if (muongs.includes(muong)) weights.set(muong, klKho ?? 0)
    }
  }
  take(record)
  for (const { transferred, fromRecordId } of trolleys) if (transferred && fromRecordId) take(recordById(fromRecordId))
  const shared = new Map<number, number>()
  for (const { muongNos = [] } of trolleys)
    for (const trough of new Set(muongNos)) shared.set(trough, (shared.get(trough) ?? 0) + 1)
  return trolleys.map(({ trolleyNo, muongNos = [] }) => {
    const own = [...new Set(muongNos)]
    const dry = own.reduce((sum, trough) => sum + (weights.get(trough) ?? 0) / shared.get(trough)!, 0)
    return { trolleyNo: String(trolleyNo), dryKg: round(dry, 2), muongNos }
  })
}

/** The grade of a sheet, from the last stage that has one. */
export function gradeOf({ stageData = {} }: Pick<LineRecord, 'stageData'>): string {
  for (const stage of ['baogoi', 'epbanh', 'taohat', 'canmu'] as const) {
    const params = stageData[stage]?.params as Record<string, unknown> | undefined
    const grade = params?.paramPhanHang || params?.paramCapHang
    if (grade) return String(grade)
  }
  return ''
}
