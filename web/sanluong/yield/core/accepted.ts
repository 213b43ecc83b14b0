// Dry rubber that the factory accepted from a truck.
import type { HarvestRecord } from '#records/harvest'
import { kgOf, sumKinds, type KgByKind } from './yield-factors'

/** Dry kg of each kind. */
export const acceptedOf = (record: HarvestRecord): KgByKind => ({
  nuoc: kgOf(record.qkMuNuoc),
  chen: kgOf(record.qkMuChen),
  dong: kgOf(record.qkMuDong),
  day: kgOf(record.qkMuDay),
})

/** All dry kg of the truck. */
export const officialOf = (record: HarvestRecord) => kgOf(record.tongQKho) || sumKinds(acceptedOf(record))

/** The total of a record may say more, or less, than its kinds: that part belongs to nobody. */
export function unexplainedOf(record: HarvestRecord) {
  const kg = officialOf(record) - sumKinds(acceptedOf(record))
  return Math.abs(kg) < 1e-6 ? 0 : kg
}
export const UNEXPLAINED = 'tổng quy khô khác tổng các loại mủ'
