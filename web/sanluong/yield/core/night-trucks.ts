// Trucks that the factory accepts after midnight: the weighbridge gives them the next day, their latex is of the day before.
import type { Handover } from '#records/handovers'
import type { HarvestRecord } from '#records/harvest'
import { ruleDates } from '#sanluong/core/constants'
import { newestHandovers, tripOf } from '#sanluong/handovers/core/newest-handovers'
import { vehicleKey, vehicleOf } from '#sanluong/transport/core/wex-vehicle'
import { addDays } from '#utils/dates'
import { kgOf } from './yield-factors'

/**
 * Gives them the day on which the points handed their latex over: where a vehicle has fewer trucks than trips on one day, and
 * more on the next, the first of these are meant. A month keeps what was accepted in it.
 */
export function withOwnDays(harvest: HarvestRecord[], handovers: Handover[]): HarvestRecord[] {
  const trips = new Map<string, Set<number>>()
  for (const one of newestHandovers(handovers)) {
    if (!one.vehicleNo || !(kgOf(one.nuoc) > 0)) continue
    const key = `${one.ngay}|${vehicleKey(one.vehicleNo)}`
    trips.set(key, (trips.get(key) ?? new Set()).add(tripOf(one)))
  }
  // Lump may have a ticket of its own: a trip has one of field latex.
  const tickets = new Map<string, Set<string>>()
  for (const record of harvest) {
    const { importDate, source, soCt, muNuoc } = record
    const { plate } = vehicleOf(record)
    if (source !== 'WEX' || !soCt || !plate || !(kgOf(muNuoc) > 0)) continue
    const key = `${importDate}|${vehicleKey(plate)}`
    tickets.set(key, (tickets.get(key) ?? new Set()).add(soCt))
  }
  /** Trucks without a trip; below 0: trips without a truck. */
  const tooMany = (key: string) => (tickets.get(key)?.size ?? 0) - (trips.get(key)?.size ?? 0)

  const late = new Map<string, string>()
  for (const [key, found] of tickets) {
    const [day, plate] = key.split('|') as [string, string]
    const before = addDays(day, -1)
    if (before < ruleDates.nightTrucks || before.slice(0, 7) !== day.slice(0, 7)) continue
    const count = Math.min(tooMany(key), -tooMany(`${before}|${plate}`))
    const inOrder = [...found].sort((one, other) => one.length - other.length || (one < other ? -1 : 1))
    for (const ticket of inOrder.slice(0, Math.max(0, count))) late.set(`${day}|${ticket}`, before)
  }
  if (!late.size) return harvest
  return harvest.map((record) => {
    const day = record.source === 'WEX' && late.get(`${record.importDate}|${record.soCt}`)
    return day ? { ...record, importDate: day } : record
  })
}
