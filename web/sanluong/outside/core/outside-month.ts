// The month of the outside gardens: what was weighed in the garden, handed to trucks and accepted by the factory.
import type { Handover } from '#records/handovers'
import type { HarvestRecord } from '#records/harvest'
import type { Weighing } from '#records/weighings'
import { daysFrom, lastDay } from '#utils/dates'
import { round } from '#utils/numbers'
import { byText, normCode } from '#utils/text'
import { officialOf } from '#sanluong/yield/core/accepted'
import { newestHandovers } from '#sanluong/handovers/core/newest-handovers'
import type { RegisteredGarden } from './outside-codes'
import { NOT_GARDENS, vehicleOfHarvest } from '#sanluong/transport/core/wex-vehicle'
import { kgOf } from '#sanluong/yield/core/yield-factors'
import { gardenLookup } from '#sanluong/yield/core/yield-outside'

export interface GardenKg {
  /** Fresh kg weighed in the garden, handed to trucks and received by the factory; its dry kg. */
  vuon: number
  giao: number
  tuoi: number
  kho: number
}
export interface GardenDay extends GardenKg {
  ngay: string
  ma: string
  /** Vehicle texts of the weighbridge. */
  xe: string[]
}
export interface GardenMonth extends GardenKg {
  ma: string
  ten: string
  /** Does the register know the code? */
  declared: boolean
  days: GardenDay[]
}

export interface DayRecords {
  ngay: string
  weighings: readonly Weighing[]
  handovers: readonly Handover[]
  harvest: readonly HarvestRecord[]
}

/** The days of a month up to today. */
export const daysUntil = (month: string, today: string) =>
  month > today.slice(0, 7) ? [] : daysFrom(`${month}-01`, month === today.slice(0, 7) ? today : lastDay(month))

const fresh = ({ nuoc, chen, dong, day }: Weighing | Handover) => kgOf(nuoc) + kgOf(chen) + kgOf(dong) + kgOf(day)
const none = (): GardenKg => ({ vuon: 0, giao: 0, tuoi: 0, kho: 0 })
export function totalGardenKg(all: Iterable<GardenKg>) {
  const sum = none()
  for (const { vuon, giao, tuoi, kho } of all) {
    sum.vuon += vuon
    sum.giao += giao
    sum.tuoi += tuoi
    sum.kho += kho
  }
  return sum
}

/** The gardens of a month by code, each with the days that have figures. */
export function gardenMonths(records: readonly DayRecords[], gardens: readonly RegisteredGarden[]): GardenMonth[] {
  const lookup = gardenLookup(gardens.map((data) => ({ id: data.ma, data })))
  const lines = new Map<string, GardenDay>()
  function add(day: string, code: string, kg: Partial<GardenKg>, vehicle = '') {
    const key = normCode(code)
    if (!key || NOT_GARDENS.has(key)) return
    const itsCode = lookup.get(key)?.code ?? key
    const line = lines.get(`${itsCode}|${day}`) ?? { ngay: day, ma: itsCode, xe: [], ...none() }
    lines.set(`${itsCode}|${day}`, line)
    for (const [name, value] of Object.entries(kg)) line[name as keyof GardenKg] += value
    if (vehicle) line.xe.push(vehicle)
  }

  for (const { ngay, weighings, handovers, harvest } of records) {
    for (const weighing of weighings)
      if (!weighing.deleted)
        add(ngay, weighing.ma_vuon || (weighing.idnhanvien ?? '').replace(/^VN_/i, ''), { vuon: fresh(weighing) })
    for (const handover of newestHandovers(handovers, weighings))
      if (fresh(handover) > 0) add(ngay, handover.ma_vuon ?? '', { giao: fresh(handover) })
    for (const record of harvest) {
      const tuoi = kgOf(record.muNuoc) + kgOf(record.muChen) + kgOf(record.muDong) + kgOf(record.muDay)
      add(ngay, vehicleOfHarvest(record).garden, { tuoi, kho: officialOf(record) }, record.soXe)
    }
  }

  const byCode = new Map<string, GardenDay[]>()
  for (const line of lines.values()) byCode.set(line.ma, [...(byCode.get(line.ma) ?? []), line])
  return [...byCode]
    .map(([ma, days]): GardenMonth => {
      const garden = gardens.find((one) => one.ma === ma)
      days.sort((a, b) => (a.ngay < b.ngay ? -1 : 1))
      return { ma, ten: garden?.ten ?? '', declared: !!garden, days, ...totalGardenKg(days) }
    })
    .sort(byText((group) => group.ma))
}

/** Percent by which the factory's fresh weight differs from what was handed over; null without both. */
export const weightDifference = ({ tuoi, giao }: GardenKg) =>
  tuoi > 0 && giao > 0 ? round(((tuoi - giao) * 100) / giao, 6) : null
export const judgeDifference = (percent: number) =>
  Math.abs(percent) <= 5 ? 'good' : Math.abs(percent) <= 10 ? 'doubtful' : 'bad'
