// Intakes of a compartment: what a truck brings of each kind, trucks that are typed in, a truck taken out again, and what
// becomes of intakes that two people changed.
import type { BinCategory, Fill, VehicleRef } from '#records/blending'
import { COAGULUM_DRC, DRC_MAX, DRC_MIN, KG_MAX } from '#records/rubber'
import { TOLL_CATEGORIES, SUBTYPE as kinds, type TollKind } from '#records/toll'
import { dryRubber } from '#utils/dry-rubber'
import { readAmount, readNumber, round, showNumber, sum } from '#utils/numbers'
import { normCode } from '#utils/text'
import { plateOfTruck, drcOf } from './tanks'
import type { Truck } from '#eudr/trucks/core/truck-days'
import type { Versions } from '#utils/together/merge'

/** What an intake holds, as people call it. */
export const SUBTYPE: Record<string, string> = { ...kinds, dongchen: 'Đông+Chén' }

const fields = {
  chen: ['muChen', 'qkMuChen'],
  dong: ['muDong', 'qkMuDong'],
  day: ['muDay', 'qkMuDay'],
} as const
export type Weights = Pick<Truck, (typeof fields)[TollKind][number]>

/** Fresh and dry kg of one kind that a truck brought. */
export function kgOfKind(truck: Weights, kind: string) {
  const [fresh, dry] = fields[kind as TollKind] ?? fields.chen
  return { fresh: truck[fresh], dry: truck[dry] }
}

/** What may come into a compartment of this category, the commonest first. */
export const kindsFor = (category: BinCategory | ''): TollKind[] => {
  const kept: readonly string[] = TOLL_CATEGORIES[category || 'dongchen'].kinds
  return (['chen', 'dong', 'day'] as const).filter((kind) => kept.includes(kind))
}

export const sumsOf = (parts: readonly { fresh: number; dry: number }[]) => {
  const fresh = round(sum(parts.map((part) => part.fresh)), 2)
  const dry = round(sum(parts.map((part) => part.dry)), 2)
  return { fresh, dry }
}

// ---- trucks that are typed in

/** As it stands in the fields. */
export interface TypedTruck {
  vehicleNo: string
  freshKg: string
  drc: string
}
export const blankTruck = (): TypedTruck => ({ vehicleNo: '', freshKg: '', drc: '' })

export interface ReadTruck {
  plate: string
  fresh: number
  drc: number
  dry: number
}
/** 0 for what is missing or no number. */
export function readTyped({ vehicleNo, freshKg, drc: percent }: TypedTruck): ReadTruck {
  const fresh = round(readAmount(freshKg) ?? 0, 2)
  const drc = round(readNumber(percent) ?? 0, 2)
  return { plate: vehicleNo.trim(), fresh, drc, dry: dryRubber(fresh, drc) }
}
export const isWhole = ({ plate, fresh, drc }: ReadTruck) => !!plate && fresh > 0 && drc > 0
export const isBlank = ({ vehicleNo, freshKg, drc }: TypedTruck) => !`${vehicleNo}${freshKg}${drc}`.trim()
const [LEAST, MOST] = COAGULUM_DRC.usual
export const isUnusual = ({ drc }: { drc: number }) => drc > 0 && (drc < LEAST || drc > MOST)

const percentText = (drc: number) => String(drc).replace('.', ',')

/** What cannot be right: a missing decimal sign would multiply the dry weight of the whole compartment. */
export function refusalOf(trucks: readonly ReadTruck[]): string {
  for (const { plate, drc, fresh } of trucks) {
    if (drc < DRC_MIN || drc > DRC_MAX)
      return `Xe ${plate}: DRC ${percentText(drc)}% không hợp lệ (phải trong khoảng ${DRC_MIN}–${DRC_MAX}%). Dùng dấu phẩy hay dấu chấm đều được: 66,17`
    if (fresh > KG_MAX)
      return `Xe ${plate}: ${showNumber(fresh)} kg vượt tải thực tế (tối đa ${showNumber(KG_MAX)} kg/xe) — kiểm lại`
  }
  return ''
}

/** The question about trucks that are possible, but rare; '' when there is none. */
export function doubtOf(trucks: readonly ReadTruck[], correcting: boolean): string {
  const rare = trucks.filter(isUnusual)
  if (!rare.length) return ''
  const list = rare.map(({ plate, drc }) => `${plate}: ${percentText(drc)}%`).join(', ')
  return `⚠ ${rare.length} xe có DRC ngoài dải thường gặp 25–75% (${list}).\n\n${correcting ? 'Vẫn lưu đợt nhập?' : 'Vẫn thêm vào ngăn?'}`
}

/**
 * Typed trucks as they are stored. Each trip of a plate on a day has a number of its own, else the compartment would take
 * two trips for one. `others`: the compartment's other intakes.
 */
export function typedRefs(trucks: readonly ReadTruck[], ngay: string, others: readonly Fill[]) {
  const taken = new Set(
    others
      .filter(({ date }) => date === ngay)
      .flatMap(({ vehicleRefs = [] }) =>
        vehicleRefs.map((ref) => `${normCode(plateOfTruck(ref))}|${Number(ref.tripNo) || 1}`),
      ),
  )
  const refs = trucks.map(({ plate, fresh, drc, dry }): VehicleRef => {
    let tripNo = 1
    while (taken.has(`${normCode(plate)}|${tripNo}`)) tripNo++
    taken.add(`${normCode(plate)}|${tripNo}`)
    return { vehicleNo: plate.toUpperCase(), tripNo, ngay, freshKg: fresh, drc, dryKg: dry, manual: true }
  })
  const { fresh, dry } = sumsOf(trucks)
  return { refs, fresh, dry, drc: drcOf(fresh, dry, 2) }
}

// ---- a truck leaves its intake

/** `kg`: what it brought; unknown: the intake keeps its weights. */
export function withoutTruck(fill: Fill, ref: VehicleRef, kg?: { fresh: number; dry: number }): Fill {
  const vehicleRefs = (fill.vehicleRefs ?? []).filter((one) => one !== ref)
  if (!kg) return { ...fill, vehicleRefs }
  // Taken off, never added up anew: trucks whose records are gone would weigh nothing.
  const freshKg = Math.max(0, round((Number(fill.freshKg) || 0) - kg.fresh, 2))
  const dryKg = Math.max(0, round((Number(fill.dryKg) || 0) - kg.dry, 2))
  return { ...fill, vehicleRefs, freshKg, dryKg, drc: drcOf(freshKg, dryKg, 2) }
}

// ---- two people, one compartment

/** An intake in the open form, with the stored one that it was made of. */
export interface FillEntry {
  fill: Fill
  was?: Fill
}

/** The same for equal contents, in whatever order their fields came. */
export const contentOf = (value: unknown): string =>
  JSON.stringify(value, (_, part: unknown) =>
    part && typeof part === 'object' && !Array.isArray(part)
      ? Object.fromEntries(Object.entries(part).sort(([a], [b]) => (a < b ? -1 : 1)))
      : part,
  ) ?? ''

/**
 * The intakes to store when somebody else saved the compartment meanwhile: what they added, changed or removed stands.
 * `lost`: changes of this form that gave way.
 */
type FillVersions = Omit<Versions<readonly Fill[]>, 'mine'> & { mine: readonly FillEntry[] }
export function mergeFills({ shown, mine, stored }: FillVersions) {
  const rest = stored.map((fill) => ({ fill, content: contentOf(fill) }))
  const take = (fill: Fill) => {
    const at = rest.findIndex(({ content }) => content === contentOf(fill))
    return at < 0 ? undefined : rest.splice(at, 1)[0]!.fill
  }
  const kept: Fill[] = []
  const added: Fill[] = []
  const lost: Fill[] = []
  for (const { fill, was } of mine) {
    if (!was) {
      take(fill) // it is stored already: only the answer to an earlier attempt was lost
      added.push(fill)
    } else if (take(was)) kept.push(fill)
    else if (fill !== was) lost.push(fill)
  }
  for (const fill of shown) if (!mine.some(({ was }) => was === fill)) take(fill) // removed in this form
  const theirs = rest.map(({ fill }) => fill)
  return { fills: [...kept, ...theirs, ...added], added, theirs, lost }
}
