// Years of production behind the sample company: its last two weeks again and again, each time further back.
import type { Backend } from '#backend/services'
import { BLENDING } from '#records/blending'
import { FINISHED_LOTS } from '#records/finished-lots'
import { SAMPLES, SAMPLING_TRACKING, TESTS_SVR } from '#records/laboratory'
import { LINE_RECORDS } from '#records/line-records'
import { PRODUCTION_BATCHES } from '#records/production-batches'
import { SHIFT_SCHEDULES } from '#records/shift-schedules'
import { addDays, showDay, today } from '#utils/dates'

const YEAR = 365
/** The sample has whole days up to the day before yesterday. */
const LAST = 2

/** The collections with the days that the sample company has of them, and the field that names the day. */
const copied = [
  [BLENDING, 14, 'date'],
  [PRODUCTION_BATCHES, 14, 'date'],
  [LINE_RECORDS, 14, 'date'],
  [SHIFT_SCHEDULES, 14, 'date'],
  [FINISHED_LOTS, 112, 'productionDate'],
  [SAMPLES, 112, 'prepDate'],
  [TESTS_SVR, 112, 'testDate'],
  [SAMPLING_TRACKING, 112, 'date'],
] as const

/** A stored value as it was so many days before; days also stand in codes, as 20261208 and 08/12/26. */
export function earlier(value: unknown, days: number, name = ''): unknown {
  if (value instanceof Date) return new Date(+value - days * 86_400_000)
  if (typeof value === 'number')
    return name.endsWith('Abs') ? value - days * 1440 : name.endsWith('AtMs') ? value - days * 86_400_000 : value
  if (typeof value === 'string') return earlierText(value, days)
  if (Array.isArray(value)) return value.map((one) => earlier(one, days))
  if (value && typeof value === 'object')
    return Object.fromEntries(
      Object.entries(value).map(([key, one]) => [earlierText(key, days), earlier(one, days, key)]),
    )
  return value
}
export const earlierText = (text: string, days: number) =>
  text
    .replace(/20\d\d-\d\d-\d\d/g, (day) => addDays(day, -days))
    .replace(/20\d{6}/g, (day) => addDays(day.replace(/(....)(..)(..)/, '$1-$2-$3'), -days).replaceAll('-', ''))
    .replace(/(\d\d)\/(\d\d)\/(\d\d)$/, (_, day, month, year) =>
      showDay(addDays(`20${year}-${month}-${day}`, -days)).replace('/20', '/'),
    )

/** Lots are counted by the year: four stretches further back their numbers come again, as they do each year. */
const moreBy = (stretches: number) => 1000 * (stretches % 4)
const numbers = ['batchNM', 'batchPKN', 'lotNM', 'lotPKN', 'lot']
function renumbered(data: Record<string, unknown>, more: number): Record<string, unknown> {
  const number = (value: unknown) => String(Number.parseInt(String(value), 10) + more)
  const rows = data.rows as Record<string, unknown>[] | undefined
  return {
    ...Object.fromEntries(
      Object.entries(data).map(([key, value]) => [key, value && numbers.includes(key) ? number(value) : value]),
    ),
    ...(rows && { rows: rows.map((row) => renumbered(row, more)) }),
  }
}

const dayOf = (value: unknown) => (value instanceof Date ? value.toISOString() : String(value ?? '')).slice(0, 10)

export function addYears({ documents }: Backend, years = 1) {
  const counts: Record<string, number> = {}
  for (const [collection, span, field] of copied) {
    const to = addDays(today(), -LAST)
    const from = addDays(to, -span)
    const stretch = documents
      .list<Record<string, unknown>>(collection)
      .filter(({ data }) => dayOf(data[field]) > from && dayOf(data[field]) <= to)
    for (let back = span; back + span <= years * YEAR; back += span)
      documents.commit(
        stretch.map(({ id, data }) => {
          const there = earlierText(id, back)
          const before = earlier(data, back) as Record<string, unknown>
          const more = moreBy(back / span)
          const copy = span === 112 ? renumbered(before, more) : before
          if (collection === BLENDING && data.materialType === 'coagulum')
            Object.assign(copy, { status: 'done', binCycle: 1 + back / span }) // used up, and filled again
          if (collection === FINISHED_LOTS) {
            const number = String(Number.parseInt(String(data.batchNM), 10) + more)
            const year = Number(dayOf(copy.productionDate).slice(0, 4))
            Object.assign(copy, { batchNM: number, code: number, lotCode: number, year })
          }
          return { set: `${collection}/${there === id ? `${id}-${back}` : there}`, data: copy }
        }),
      )
    counts[collection] = documents.count(collection)
  }
  return counts
}
