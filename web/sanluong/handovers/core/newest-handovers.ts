// Hand-overs to trucks of which later corrections leave only the newest.
import type { Handover } from '#records/handovers'
import { LOAI } from '#records/weighings'
import { normCode } from '#utils/text'

/** Trip of the vehicle that day. */
export const tripOf = ({ tripNo }: Pick<Handover, 'tripNo'>) => Number(tripNo) || 1

type Versioned = Pick<Handover, 'version' | 'updatedAt'>
const versionOf = (item: Versioned) => Number(item.version) || 0
const changeOf = (item: Versioned) => String(item.updatedAt ?? '')
export const isNewer = (one: Versioned, other: Versioned) =>
  versionOf(one) === versionOf(other) ? changeOf(one) > changeOf(other) : versionOf(one) > versionOf(other)

/**
 * The latex itself, whatever vehicle or trip stands beside it: no point hands over the same tenths of a kilogram of several
 * kinds twice a day. '' for a single kind, whose weight may be a round one.
 */
export function loadOf(item: Handover) {
  const kg = LOAI.map((kind) => Number(item[kind]) || 0)
  if (kg.filter((one) => one > 0).length < 2) return ''
  return [item.ngay, originOf(item), ...kg].join('|')
}

/** A point belongs to one team, whichever a document names. It may hand over latex of an outside garden beside its own. */
const originOf = ({ idbophan, idphongban, ma_vuon }: Handover) => `${idbophan || idphongban}|${normCode(ma_vuon)}`

/** One trip of a vehicle, however its points write the plate. */
export const vehicleTripKey = (one: Handover) => [one.ngay, normCode(one.vehicleNo), tripOf(one)].join('|')

/** What a point hands to a trip: the same in each of its corrections. */
export const handoverKey = (one: Handover) => `${vehicleTripKey(one)}|${originOf(one)}`

/**
 * A correction at the station leaves the old document: of those with the same key the newest counts. If that one was
 * deleted, the hand-over is gone, whatever older documents say. Where the vehicle or trip was corrected the old document
 * has another key; its latex would be on two trucks.
 */
export function newestHandovers<Item extends Handover>(handovers: Iterable<Item>) {
  const newest = new Map<string, Item>()
  for (const item of handovers) {
    const key = handoverKey(item)
    const known = newest.get(key)
    if (!known || isNewer(item, known)) newest.set(key, item)
  }
  const current = [...newest.values()].filter(({ deleted }) => !deleted)
  const versions = new Map<string, number>()
  for (const item of current) {
    const load = loadOf(item)
    if (load) versions.set(load, Math.max(versions.get(load) ?? 0, versionOf(item)))
  }
  return current.filter((item) => versionOf(item) >= (versions.get(loadOf(item)) ?? 0))
}
