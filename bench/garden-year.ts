// Years of garden work behind the sample company: its last weeks again and again, each time further back, and the plans
// and conditions of each year.
import type { Backend } from '#backend/services'
import { WEX_TICKETS } from '#backend/outside/wex'
import { FARMING_PLANS } from '#records/farming-calendar'
import { FERTILISER_DIARY, FERTILISER_PLANS } from '#records/fertiliser'
import { STIMULANTS, TAPPING_DIARY } from '#records/field-diary'
import { DRIVER_CONFIRMATIONS, HANDOVERS } from '#records/handovers'
import { HARVEST } from '#records/harvest'
import { LOT_CONDITIONS } from '#records/lot-conditions'
import { GARDEN_VISITS } from '#records/lot-visits'
import { STATION_LOG } from '#records/stations'
import { TAPPING_PLANS } from '#records/tapping-plans'
import { WEATHER } from '#records/weather'
import { WEIGHINGS } from '#records/weighings'
import { POINT_DAYS, WORKER_DAYS } from '#records/yield-tables'
import { addDays, today } from '#utils/dates'
import { earlier, earlierText } from './factory-year'

const YEAR = 365
const TOGETHER = 1000

/** The collections with the days that are copied, and the field that names the day. Panels are tapped every fourth day. */
const byDay = [
  [HANDOVERS, 56, 'ngay'],
  [DRIVER_CONFIRMATIONS, 56, 'ngay'],
  [HARVEST, 56, 'importDate'],
  [WEX_TICKETS, 56, 'importDate'],
  [POINT_DAYS, 56, 'ngay'],
  [WEATHER, 8, 'ngay'],
  [TAPPING_DIARY, 8, 'ngay'],
  [STIMULANTS, 8, 'ngay'],
  [STATION_LOG, 8, 'ngay'],
] as const
/** Some 1,200 a day: no screen reads more than a year of them. */
const byWorker = [
  [WEIGHINGS, 56, 'ngay'],
  [WORKER_DAYS, 56, 'ngay'],
  [TAPPING_PLANS, 28, 'ngay'],
] as const
const byYear = [FARMING_PLANS, FERTILISER_PLANS, FERTILISER_DIARY, LOT_CONDITIONS, GARDEN_VISITS] as const

type Fields = Record<string, unknown>

/** Tickets are numbered by the day, as 261224003. */
const ticket = (number: string, back: number) =>
  number.replace(/(\d\d)(\d\d)(\d\d)(?=\d{3}$)/, (_, year, month, day) =>
    addDays(`20${year}-${month}-${day}`, -back).slice(2).replaceAll('-', ''),
  )

export function addGardenYears({ documents }: Backend, years = 1) {
  const counts: Record<string, number> = {}
  function copy(collection: string, first: readonly { id: string; data: Fields }[], back: number) {
    const copies = first.map(({ id, data }) => {
      const there = ticket(earlierText(id, back), back)
      const before = earlier(data, back) as Fields
      if (typeof data.soCt === 'string') before.soCt = ticket(data.soCt, back)
      if (data.month) before.month = String(before.importDate).slice(0, 7)
      return { set: `${collection}/${there === id ? `${id}-${back}` : there}`, data: before }
    })
    for (let from = 0; from < copies.length; from += TOGETHER) documents.commit(copies.slice(from, from + TOGETHER))
    counts[collection] = documents.count(collection)
  }

  for (const [collections, most] of [[byDay, years] as const, [byWorker, Math.min(years, 1)] as const])
    for (const [collection, span, field] of collections) {
      const from = addDays(today(), -span)
      const stretch = documents
        .list<Fields>(collection)
        .filter(({ data }) => String(data[field]) >= from && String(data[field]) < today())
      for (let back = span; back + span <= most * YEAR; back += span) copy(collection, stretch, back)
    }

  for (const collection of byYear) {
    const first = documents.list<Fields>(collection)
    for (let ago = 1; ago <= years; ago++) {
      // Their names begin with the year, or have a day in them.
      const named = first.map(({ id, data }) => {
        const own = id.replace(/^20\d\d(?=__)/, (year) => String(Number(year) - ago))
        return { id: own, data: { ...data, ...(typeof data.nam === 'number' && { nam: data.nam - ago }) } }
      })
      copy(collection, named, ago * YEAR)
    }
  }
  return counts
}
