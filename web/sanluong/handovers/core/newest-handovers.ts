// Hand-overs to trucks of which later corrections leave only the newest.
import type { Handover } from '#records/handovers'
import { LOAI, type Weighing } from '#records/weighings'
import { readNumber } from '#utils/numbers'
import { normCode } from '#utils/text'

/** Trip of the vehicle that day. */
export const tripNumber = ({ tripNo }: Pick<Handover, 'tripNo'>) => Number(tripNo) || 1

type Versioned = Pick<Handover, 'version' | 'updatedAt'>
const versionOf = (item: Versioned) => Number(item.version) || 0
const changeOf = (item: Versioned) => String(item.updatedAt ?? '')
export const isNewerVersion = (one: Versioned, other: Versioned) =>
  versionOf(one) === versionOf(other) ? changeOf(one) > changeOf(other) : versionOf(one) > versionOf(other)

/**
 * The latex itself, whatever vehicle or trip stands beside it: no point hands over the same tenths of a kilogram of several
 * kinds twice a day. '' for a single kind, whose weight may be a round one.
 */
export function loadKey(item: Handover) {
  const kg = LOAI.map((kind) => Number(item[kind]) || 0)
  if (kg.filter((one) => one > 0).length < 2) return ''
  return [item.ngay, originOf(item), ...kg].join('|')
}

/** A point belongs to one team, whichever a document names. It may hand over latex of an outside garden beside its own. */
const originOf = ({ idbophan, idphongban, ma_vuon }: Handover | Weighing) =>
  `${idbophan || idphongban}|${normCode(ma_vuon)}`

/** One trip of a vehicle, however its points write the plate. */
export const vehicleTripKey = (one: Handover) => [one.ngay, normCode(one.vehicleNo), tripNumber(one)].join('|')

/** What a point hands to a trip: the same in each of its corrections. */
export const handoverKey = (one: Handover) => `${vehicleTripKey(one)}|${originOf(one)}`

/**
 * A correction at the station leaves the old document: of those with the same key the newest counts. If that one was
 * deleted, the hand-over is gone, whatever older documents say. Where the vehicle or trip was corrected the old document
 * has another key; its latex would be on two trucks. Where the kilograms were corrected with it, only the weighings of
 * these days can tell.
 */
export function newestHandovers<Item extends Handover>(handovers: Iterable<Item>, weighings: readonly Weighing[] = []) {
  const newest = new Map<string, Item>()
  for (const item of handovers) {
    const key = handoverKey(item)
    const known = newest.get(key)
    if (!known || isNewerVersion(item, known)) newest.set(key, item)
  }
  const current = [...newest.values()].filter(({ deleted }) => !deleted)
  const versions = new Map<string, number>()
  for (const item of current) {
    const load = loadKey(item)
    if (load) versions.set(load, Math.max(versions.get(load) ?? 0, versionOf(item)))
  }
  const left = current.filter((item) => versionOf(item) >= (versions.get(loadKey(item)) ?? 0))
  const corrected = weighings.length ? tooMuch(left, weighings) : undefined
  return corrected?.size ? left.filter((item) => !corrected.has(item)) : left
}

/** The hand-overs of a point and day among which one may be left from a correction of another: their versions differ. */
export function perhapsCorrected<Item extends Handover>(current: readonly Item[]): Map<string, Item[]> {
  const days = new Map<string, Item[]>()
  for (const item of current) {
    const key = `${item.ngay}|${originOf(item)}`
    const known = days.get(key)
    if (known) known.push(item)
    else days.set(key, [item])
  }
  for (const [key, items] of days) if (items.every((item) => versionOf(item) === versionOf(items[0]!))) days.delete(key)
  return days
}

/** The weighings that `newestHandovers` needs, where they are at hand by day: none of most days. */
export function weighingsFor(handovers: Iterable<Handover>, ofDay: (day: string) => readonly Weighing[]): Weighing[] {
  const unsure = perhapsCorrected(newestHandovers(handovers))
  return [...new Set([...unsure.values()].map(([one]) => one!.ngay))].flatMap(ofDay)
}

/** The scales of a point and what it writes on its hand-overs agree better than that. */
const TOLERATED_SHARE = 0.03

/** What was left behind is the one older hand-over without which the point gave away just what it had weighed. */
function tooMuch<Item extends Handover>(current: readonly Item[], weighings: readonly Weighing[]) {
  const found = new Set<Item>()
  const days = perhapsCorrected(current)
  if (!days.size) return found
  const weighed = new Map([...days.keys()].map((key) => [key, LOAI.map(() => 0)]))
  for (const one of weighings) {
    const sums = one.deleted ? undefined : weighed.get(`${one.ngay}|${originOf(one)}`)
    if (sums) LOAI.forEach((kind, at) => (sums[at]! += readNumber(one[kind]) ?? 0))
  }
  for (const [key, items] of days) {
    const newest = Math.max(...items.map(versionOf))
    const isLeft = (item: Item) =>
      LOAI.every((kind, at) => {
        const own = readNumber(item[kind]) ?? 0
        const scales = weighed.get(key)![at]!
        const given = items.reduce((sum, one) => sum + (readNumber(one[kind]) ?? 0), 0)
        const agrees = (kg: number) => Math.abs(kg - scales) <= scales * TOLERATED_SHARE
        return !own || (scales > 0 && agrees(given - own) && !agrees(given))
      }) && LOAI.some((kind) => (readNumber(item[kind]) ?? 0) > 0)
    const left = items.filter((item) => versionOf(item) < newest && isLeft(item))
    if (left.length === 1) found.add(left[0]!)
  }
  return found
}
