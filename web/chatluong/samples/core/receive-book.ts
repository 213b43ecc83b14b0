// The receive book of block rubber: made of the sample book, a line for each day and factory.
import type { SampleDelivery, SvrSample } from '#records/laboratory-samples'
import { productionNumber } from '#chatluong/sampling/core/quantity-rules'
import { runsOf } from '#utils/lists/groups'

export interface ReceivedRange {
  grade: string
  suffix: string
  /** Production numbers. */
  from: string
  to: string
}

export interface ReceiveLine {
  /** "2026-10-14|A1" */
  id: string
  receiveDate: string
  factory: string
  gradeRows: ReceivedRange[]
  totalLots: number
  deliveredBy: string
  receiveBy: string
  note: string
}

type OfDay = Pick<SampleDelivery, 'receiveDate' | 'factory'>
export const deliveryKey = ({ receiveDate, factory }: OfDay) => `${receiveDate}|${factory}`

/** The oldest first. Of two that began a day's record at the same time each may know what the other one does not. */
export const joinDeliveries = (ofDay: readonly Partial<SampleDelivery>[]): Partial<SampleDelivery> =>
  Object.assign({}, ...ofDay.map((one) => Object.fromEntries(Object.entries(one).filter(([, value]) => value))))

/** Undefined for what does not belong in the book. */
const dayReceived = ({ deletedAt, type, prepDate, sampleDate, factory }: SvrSample) =>
  deletedAt || (type && type !== 'SVR') || !factory ? undefined : prepDate || sampleDate || undefined

export function factoriesReceived(samples: Iterable<SvrSample>) {
  const found = new Set<string>()
  for (const sample of samples) if (!found.has(sample.factory!) && dayReceived(sample)) found.add(sample.factory!)
  return [...found].sort()
}

export interface Received {
  factory?: string
  from?: string
  to?: string
}

/** Only the lines that are asked for: ten years have ten thousand. */
export function receiveBook(
  samples: Iterable<SvrSample>,
  deliveries: Iterable<SampleDelivery>,
  { factory, from, to }: Received = {},
): ReceiveLine[] {
  const days = new Map<string, SvrSample[]>()
  for (const sample of samples) {
    if (factory && sample.factory !== factory) continue
    const day = dayReceived(sample)
    if (!day || (from && day < from) || (to && day > to)) continue
    const key = deliveryKey({ receiveDate: day, factory: sample.factory! })
    const same = days.get(key)
    if (same) same.push(sample)
    else days.set(key, [sample])
  }
  const known = new Map<string, Partial<SampleDelivery>>()
  for (const one of deliveries) known.set(deliveryKey(one), joinDeliveries([known.get(deliveryKey(one)) ?? {}, one]))
  const lines = [...days].map(([id, all]): ReceiveLine => {
    const numbers = new Map<string, { grade: string; suffix: string; all: number[] }>()
    for (const { grade = '', materialSuffix: suffix = '', batchNM } of all) {
      const number = productionNumber(batchNM)
      const key = `${grade}|${suffix}`
      if (!numbers.has(key)) numbers.set(key, { grade, suffix, all: [] })
      if (number) numbers.get(key)!.all.push(number)
    }
    const gradeRows = [...numbers.values()].flatMap(({ grade, suffix, all: own }) =>
      runsOf(own).map(([from, to]) => ({ grade, suffix, from: String(from), to: String(to) })),
    )
    const { deliveredBy = '', receiveBy = '', note = '' } = known.get(id) ?? {}
    return {
      id,
      receiveDate: id.slice(0, id.indexOf('|')),
      factory: all[0]!.factory!,
      gradeRows,
      totalLots: gradeRows.reduce((sum, { from, to }) => sum + Number(to) - Number(from) + 1, 0),
      deliveredBy,
      receiveBy,
      note,
    }
  })
  return lines.sort((one, other) => other.receiveDate.localeCompare(one.receiveDate))
}

/** Of all lines, without making them. */
export function lotsReceived(samples: Iterable<SvrSample>) {
  let all = 0
  for (const sample of samples) if (dayReceived(sample) && productionNumber(sample.batchNM)) all++
  return all
}
