// Trucks that the factory accepts after midnight: the weighbridge gives them the next day, their latex is of the day before.
import type { Handover } from '#records/handovers'
import type { HarvestRecord } from '#records/harvest'
import { ruleDates } from '#sanluong/core/constants'
import { newestHandovers, tripNumber } from '#sanluong/handovers/core/newest-handovers'
import { vehicleKey, vehicleOfHarvest } from '#sanluong/transport/core/wex-vehicle'
import { addDays } from '#utils/dates'
import { sum } from '#utils/numbers'
import { normCode } from '#utils/text'
import { kgOf } from './yield-factors'

/**
 * Gives them the day on which the points handed their latex over: where a vehicle has fewer trucks than trips on one day, and
 * more on the next, the first of these are meant. Points may number the trips of a vehicle wrongly: the kilograms of both days
 * must fit better for it. So does the last night of a month: on the 1st others tap, or nobody.
 */
export function withOwnDays(harvest: HarvestRecord[], handovers: Handover[]): HarvestRecord[] {
  // Latex of an outside garden has a ticket of its own, also on the same trip.
  const keyOf = (day: string, plate: unknown, garden: unknown) => `${day}|${vehicleKey(plate)}|${normCode(garden)}`
  const trips = new Map<string, Set<number>>()
  /** Kg of field latex by the same keys: handed over, less what the factory has accepted. */
  const missing = new Map<string, number>()
  const add = (key: string, kg: number) => missing.set(key, (missing.get(key) ?? 0) + kg)
  for (const one of newestHandovers(handovers)) {
    if (!one.vehicleNo || !(kgOf(one.nuoc) > 0)) continue
    const key = keyOf(one.ngay, one.vehicleNo, one.ma_vuon)
    trips.set(key, (trips.get(key) ?? new Set()).add(tripNumber(one)))
    add(key, kgOf(one.nuoc))
  }
  // Lump may have a ticket of its own: a trip has one of field latex.
  const tickets = new Map<string, Map<string, number>>()
  for (const record of harvest) {
    const { importDate, source, soCt, muNuoc } = record
    const { plate, garden } = vehicleOfHarvest(record)
    if (source !== 'WEX' || !soCt || !plate || !(kgOf(muNuoc) > 0)) continue
    const key = keyOf(importDate, plate, garden)
    const known = tickets.get(key) ?? new Map<string, number>()
    tickets.set(key, known.set(soCt, (known.get(soCt) ?? 0) + kgOf(muNuoc)))
    add(key, -kgOf(muNuoc))
  }
  const fitsBetter = (key: string, kg: number) => {
    const lacks = missing.get(key) ?? 0
    return Math.abs(lacks - kg) < Math.abs(lacks)
  }
  /** Trucks without a trip; below 0: trips without a truck. */
  const tooMany = (key: string) => (tickets.get(key)?.size ?? 0) - (trips.get(key)?.size ?? 0)

  const late = new Map<string, string>()
  for (const [key, found] of tickets) {
    const day = key.slice(0, 10)
    const before = addDays(day, -1)
    if (before < ruleDates.nightTrucks) continue
    const keyBefore = key.replace(day, before)
    const count = Math.min(tooMany(key), -tooMany(keyBefore))
    const inOrder = [...found.keys()].sort((one, other) => one.length - other.length || (one < other ? -1 : 1))
    const first = inOrder.slice(0, Math.max(0, count))
    const kg = sum(first.map((ticket) => found.get(ticket)!))
    if (fitsBetter(keyBefore, kg) && fitsBetter(key, -kg))
      for (const ticket of first) late.set(`${day}|${ticket}`, before)
  }
  if (!late.size) return harvest
  return harvest.map((record) => {
    const day = record.source === 'WEX' && late.get(`${record.importDate}|${record.soCt}`)
    return day ? { ...record, importDate: day } : record
  })
}
