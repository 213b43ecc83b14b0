// The vehicles of a team as the reception points wrote them down, beside what the factory accepted of the same vehicle.
import type { Handover } from '#records/handovers'
import type { HarvestRecord } from '#records/harvest'
import { LOAI, type Weighing } from '#records/weighings'
import { newestHandovers } from '#sanluong/handovers/core/newest-handovers'
import { teamsByUnit } from '#sanluong/core/unit-team'
import { vehicleKey, vehicleOfHarvest } from '#sanluong/transport/core/wex-vehicle'
import { withOwnDays } from '#sanluong/yield/core/night-trucks'
import { kgOf } from '#sanluong/yield/core/yield-factors'

export interface VehicleDay {
  ngay: string
  plate: string
  /** Fresh kg of all its trips that day; missing where only the other side knows the vehicle. */
  handed?: number
  accepted?: number
  /** Percent. */
  difference?: number
}

export interface VehicleScope {
  team: string
  /** '' for all points of the team. */
  point: string
  teams: readonly { idphongban: string; ten_doi: string }[]
  /** Of the points where a hand-over may have been corrected. */
  weighings?: readonly Weighing[]
}

const handedKg = (one: Handover) => LOAI.reduce((sum, kind) => sum + kgOf(one[kind]), 0)
const acceptedKg = ({ muNuoc, muChen, muDay, muDong }: Partial<HarvestRecord>) =>
  kgOf(muNuoc) + kgOf(muChen) + kgOf(muDay) + kgOf(muDong)

/** Outside gardens and purchases have vehicles, too: those stay out. In the order of the days. */
export function vehicleDays(
  harvest: readonly Partial<HarvestRecord>[],
  handovers: readonly Handover[],
  { team, point, teams, weighings }: VehicleScope,
): VehicleDay[] {
  const days = new Map<string, VehicleDay>()
  const mine = new Set<string>()
  const add = (ngay: string, plate: string, side: 'handed' | 'accepted', kg: number, own: boolean) => {
    const key = `${ngay}|${vehicleKey(plate)}`
    const day = days.get(key) ?? { ngay, plate: vehicleKey(plate) }
    days.set(key, day)
    day[side] = (day[side] ?? 0) + kg
    if (own) mine.add(key)
  }
  const current = newestHandovers(handovers, weighings)
  // A vehicle may carry latex of other points and teams beside: it is weighed as a whole.
  for (const one of current)
    if (!one.ma_vuon)
      add(
        one.ngay,
        one.vehicleNo ?? '',
        'handed',
        handedKg(one),
        one.idphongban === team && (!point || one.idbophan === point),
      )
  const teamOf = teamsByUnit(teams)
  // What stood in for the weighbridge's tickets counts no more beside them.
  const counted = harvest.filter(({ source, replaced }) => source !== 'WEX_PURCHASE' && !replaced) as HarvestRecord[]
  for (const record of withOwnDays(counted, current)) {
    const { plate, garden } = vehicleOfHarvest(record)
    if (!plate || garden) continue
    // Without its reception points a vehicle belongs to the whole team.
    const own = !point && teamOf(record.donVi ?? '', record.importDate)?.idphongban === team
    add(record.importDate, plate, 'accepted', acceptedKg(record), own)
  }
  return [...days]
    .filter(([key]) => mine.has(key))
    .map(([, day]) => ({
      ...day,
      ...(day.handed && day.accepted !== undefined && { difference: ((day.accepted - day.handed) / day.handed) * 100 }),
    }))
    .sort((a, b) => (a.ngay === b.ngay ? (a.plate < b.plate ? -1 : 1) : a.ngay < b.ngay ? -1 : 1))
}

/** The weighbridge and the scales of the points never agree to the kilo. */
export const WEIGHED_ALIKE = 3
export const isOdd = ({ difference }: VehicleDay) => difference === undefined || Math.abs(difference) > WEIGHED_ALIKE

export const plateOfRecord = (record: HarvestRecord) => vehicleOfHarvest(record).plate
