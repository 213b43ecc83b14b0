// Gardens that outsiders tap: their trucks leave the company's figures and are credited to the garden's own lots.
import type { Handover } from '#records/handovers'
import type { HarvestRecord } from '#records/harvest'
import { GARDENS_FIELDS, type OutsideGarden } from '#records/outside-gardens'
import { LOAI, type Loai, type Weighing } from '#records/weighings'
import { completeRecord } from '#utils/documents/complete'
import { normCode } from '#utils/text'
import { acceptedOf, UNEXPLAINED, unexplainedOf } from './accepted'
import { inRegisterOrder } from '#sanluong/outside/core/outside-codes'
import { kgOf, zeroKg, sumKinds, type KgByKind, type FieldRules } from './yield-factors'
import { NOT_GARDENS, vehicleOfHarvest } from '#sanluong/transport/core/wex-vehicle'

export interface KnownGarden {
  key: string
  /** Code as it is written. */
  code: string
  lots: string[]
  team: string
}
/** Gardens by every code that leads to them, as `normCode` writes it. */
export type GardenLookup = ReadonlyMap<string, KnownGarden>

/** Stopped gardens stay: what was tapped there still belongs to their lots. */
export function gardenLookup(gardens: { id: string; data: Partial<OutsideGarden> }[]): GardenLookup {
  const lookup = new Map<string, KnownGarden>()
  const register = gardens.map(({ id, data }) => {
    const { ma = id, ...rest } = completeRecord<OutsideGarden>(GARDENS_FIELDS, data)
    return { ...rest, ma: String(ma || id).trim() }
  })
  for (const { ma: code, lo, idphongban = '', maWexKhac } of register.sort(inRegisterOrder)) {
    const garden = { key: normCode(code), code, lots: [...lo], team: idphongban }
    if (!garden.key || NOT_GARDENS.has(garden.key)) continue
    for (const key of [garden.key, ...maWexKhac.map(normCode)]) {
      if (!key || NOT_GARDENS.has(key)) continue
      // Another name never takes a garden's own code, and stays with the first garden that claims it.
      if (key === garden.key || !lookup.has(key)) lookup.set(key, garden)
    }
  }
  return lookup
}

const isOutside = ({ nguon, idnhanvien }: Weighing) => nguon === 'vuonngoai' || /^VN_/i.test(idnhanvien ?? '')
const isPurchase = ({ nguon }: Weighing) => nguon === 'thumua'

export interface OutsidePart {
  weighings: Weighing[]
  harvest: HarvestRecord[]
}

/** Parts the company's own records from those of outside gardens; purchases belong to neither. */
export function splitOutside(weighings: Weighing[], harvest: HarvestRecord[], handovers: Handover[]) {
  const isGardenTruck = new Set(harvest.filter((record) => vehicleOfHarvest(record).garden))
  const outside: OutsidePart = { weighings: weighings.filter(isOutside), harvest: [...isGardenTruck] }
  return {
    weighings: weighings.filter((one) => !isOutside(one) && !isPurchase(one)),
    harvest: harvest.filter((record) => !isGardenTruck.has(record)),
    handovers: handovers.filter((one) => !one.ma_vuon),
    outside,
  }
}

/** One key for a garden, however the station and the weighbridge write it. */
const gardenKey = (code: string, gardens: GardenLookup) => gardens.get(code)?.key ?? code
export const gardenOfWeighing = ({ ma_vuon, idnhanvien }: Weighing, gardens: GardenLookup) =>
  gardenKey(normCode(ma_vuon || (idnhanvien ?? '').replace(/^VN_/i, '')), gardens)
export const gardenOfTruck = (record: HarvestRecord, gardens: GardenLookup) =>
  gardenKey(vehicleOfHarvest(record).garden, gardens)

interface Weighed {
  dry: KgByKind
  fresh: KgByKind
}

export interface OutsideGiven {
  /** Called for each share that a lot gets. */
  give: (lot: string, kind: Loai, kg: number, record: HarvestRecord, team: string) => void
  /** Called for what no lot can get. */
  leave: (record: HarvestRecord, kind: Loai | '', kg: number, reason: string, team: string) => void
}

export function allocateOutside(
  { weighings, harvest }: OutsidePart,
  gardens: GardenLookup,
  areaOf: (lot: string) => number,
  { fieldQkByLoai }: FieldRules,
  { give, leave }: OutsideGiven,
) {
  const days = new Map<string, { team: string; lots: Map<string, Weighed> }>()
  for (const weighing of weighings) {
    const lot = weighing.idvc_danhmuc_lo?.trim()
    const garden = gardenOfWeighing(weighing, gardens)
    if (!lot || !garden) continue
    const key = `${weighing.ngay}|${garden}`
    const day = days.get(key) ?? { team: weighing.idphongban ?? '', lots: new Map<string, Weighed>() }
    const weighed = day.lots.get(lot) ?? { dry: zeroKg(), fresh: zeroKg() }
    const dry = fieldQkByLoai(weighing)
    for (const kind of LOAI) {
      weighed.dry[kind] += dry[kind]
      weighed.fresh[kind] += kgOf(weighing[kind])
    }
    day.lots.set(lot, weighed)
    days.set(key, day)
  }

  for (const record of harvest) {
    const accepted = acceptedOf(record)
    const garden = gardenOfTruck(record, gardens)
    const known = gardens.get(garden)
    const day = days.get(`${record.importDate}|${garden}`)
    const team = day?.team || known?.team || '' // a garden may have gone on to another team since
    for (const kind of LOAI) {
      if (!accepted[kind]) continue
      const weights = day
        ? firstPositive(day.lots, [
            ({ dry }) => dry[kind],
            ({ fresh }) => fresh[kind],
            ({ dry }) => sumKinds(dry),
            ({ fresh }) => sumKinds(fresh),
          ])
        : (known?.lots ?? []).map((lot) => [lot, areaOf(lot)] as const).filter(([, area]) => area > 0)
      const total = weights.reduce((sum, [, weight]) => sum + weight, 0)
      for (const [lot, weight] of weights) give(lot, kind, (accepted[kind] * weight) / total, record, team)
      if (!weights.length) leave(record, kind, accepted[kind], whyNot(!!day, !!known), team)
    }
    if (unexplainedOf(record)) leave(record, '', unexplainedOf(record), UNEXPLAINED, team)
  }
}

const whyNot = (weighed: boolean, known: boolean) => {
  if (weighed) return 'phiếu con không có kg'
  return known
    ? 'không có phiếu con, lô trong danh mục chưa có diện tích'
    : 'không có phiếu con và chưa khai danh mục vườn'
}

/** The weights of the first measure that any lot has. */
function firstPositive(lots: Map<string, Weighed>, measures: ((weighed: Weighed) => number)[]) {
  for (const measure of measures) {
    const weights = [...lots].map(([lot, weighed]) => [lot, measure(weighed)] as const).filter(([, kg]) => kg > 0)
    if (weights.length) return weights
  }
  return []
}
