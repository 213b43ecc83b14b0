// Whose results are these? The laboratory numbers its lots from 1 again each production year, so a lot is its number
// with that year: "2026/57". A row of a test sheet has only the number; the day of its sheet tells the year.
import type { LabSample } from '#records/laboratory-samples'
import { isDay } from '#utils/dates'

export type Numbered = Pick<LabSample, 'batchPKN' | 'sampleDate' | 'prepDate' | 'deletedAt'>

/** "2026/57" */
export type LotKey = string

/** The year whose numbers the lot belongs to: that of its production. Some older samples have their day as 24/12/2023. */
export const productionYear = ({ sampleDate, prepDate }: Numbered) => {
  const day = String(sampleDate || prepDate || '')
  return /^\d{4}/.test(day) ? day.slice(0, 4) : (/\d{4}/.exec(day)?.[0] ?? '')
}
const madeOn = (sample: Numbered) => (isDay(sample.sampleDate) ? sample.sampleDate : productionYear(sample))
export const lotKey = (sample: Numbered): LotKey => `${productionYear(sample)}/${sample.batchPKN ?? ''}`
/** The number as people read it. */
export const lotNumber = (key: LotKey) => key.slice(key.indexOf('/') + 1)
/** Names for lots that stand together: over New Year two may have the same number, these get their year: "57/2026". */
export const lotNames = (keys: readonly LotKey[]) => {
  const numbers = keys.map(lotNumber)
  const isTwice = (number: string) => numbers.indexOf(number) !== numbers.lastIndexOf(number)
  return keys.map((key, at) =>
    isTwice(numbers[at]!) && key.includes('/') ? `${numbers[at]}/${key.slice(0, 4)}` : numbers[at]!,
  )
}

/** Lots with the same number are a year apart; a sheet lies days from its lot. */
const MAX_APART_MS = 183 * 86_400_000

/** The rows of a year ask for the same few hundred days; ms. */
const times = new Map<string, number>()
function timeOf(day: string) {
  let known = times.get(day)
  if (known === undefined) times.set(day, (known = Date.parse(day)))
  return known
}

/** `at`: of the sample's preparation; `time`: of the day. */
function distance(sample: Numbered, at: number, day: string, time: number) {
  if (sample.prepDate === day) {
    // Of two that were prepared on this day it is the younger one; one of last year has the rows only if nobody else has.
    const made = Math.abs(timeOf(sample.sampleDate || day) - time) || 0
    return made > MAX_APART_MS ? MAX_APART_MS : made / (2 * MAX_APART_MS)
  }
  if (sample.sampleDate === day) return 1
  const apart = Math.abs(at - time)
  return apart <= MAX_APART_MS ? apart : Infinity
}

export class LotBook<Sample extends Numbered> {
  /** Most numbers have one sample: thousands of lists for them would take longer to make than the rest of the book. */
  private readonly byNumber = new Map<string, Sample | Sample[]>()
  /** The samples of a number, and when they were prepared: ten years of rows ask for it a million times. */
  private readonly asked = new Map<string, { same: Sample[]; prepared: number[] }>()
  /** The highest number of each year. */
  private readonly highest = new Map<string, number>()
  /** Rows of one lot stand together on a sheet. */
  private last: { day: string; lot: unknown; sample?: Sample; key?: LotKey } = { day: '', lot: undefined }

  /** Hidden samples belong to it: their rows are still theirs. */
  constructor(samples: Iterable<Sample> = []) {
    for (const sample of samples) this.add(sample)
  }
  /** Only while the book is being made: it remembers its answers. */
  add(sample: Sample) {
    const number = String(sample.batchPKN ?? '')
    if (!number) return
    const year = sample.sampleDate?.slice(0, 4) ?? ''
    this.highest.set(year, Math.max(Number.parseInt(number, 10) || 0, this.highest.get(year) ?? 0))
    const same = this.byNumber.get(number)
    if (!same) return void this.byNumber.set(number, sample)
    const all = Array.isArray(same) ? same : [same]
    if (all !== same) this.byNumber.set(number, all)
    // Living ones first.
    const hidden = sample.deletedAt ? -1 : all.findIndex(({ deletedAt }) => deletedAt)
    all.splice(hidden < 0 ? all.length : hidden, 0, sample)
  }
  private numbered(number: string): Sample[] {
    const same = this.byNumber.get(number) ?? []
    return Array.isArray(same) ? same : [same]
  }

  /** The one that follows in this production year. Numbers of hidden samples stay taken. */
  nextNumber = (year: number | string) => (this.highest.get(String(year)) ?? 0) + 1

  /** All samples of a lot: older books hold some twice. The living ones come first. */
  all(key: LotKey): Sample[] {
    return this.numbered(lotNumber(key)).filter((sample) => lotKey(sample) === key)
  }
  get = (key: LotKey): Sample | undefined => this.all(key)[0]

  /** The lot to which a row belongs that names this number on the sheet of this day. */
  ofRow(testDate: string, lot: unknown): Sample | undefined {
    if (!testDate) return undefined
    if (this.last.day === testDate && this.last.lot === lot) return this.last.sample
    const number = String(lot ?? '')
    let asked = this.asked.get(number)
    if (!asked) {
      const all = this.numbered(number)
      asked = { same: all, prepared: all.map(({ prepDate, sampleDate }) => timeOf(prepDate || sampleDate || '')) }
      this.asked.set(number, asked)
    }
    const { same, prepared } = asked
    const time = timeOf(testDate)
    let nearest: Sample | undefined
    let least = Infinity
    for (let at = 0; at < same.length; at++) {
      const apart = distance(same[at]!, prepared[at]!, testDate, time)
      if (apart < least) [nearest, least] = [same[at], apart]
    }
    this.last = { day: testDate, lot, sample: nearest }
    return nearest
  }

  /** The same as a key. Rows whose sample is gone count in the year of their sheet. */
  keyOfRow(testDate: string, lot: unknown): LotKey {
    const sample = this.ofRow(testDate, lot)
    if (!sample) return `${(testDate || '').slice(0, 4)}/${String(lot ?? '')}`
    return (this.last.key ??= lotKey(sample))
  }

  /** For a number that comes without a year: its latest lot. What was said on a day (`by`) is about a lot made until then. */
  latest(number: unknown, by = ''): Sample | undefined {
    const living = this.numbered(String(number ?? '')).filter(({ deletedAt }) => !deletedAt)
    const known = by ? living.filter((sample) => madeOn(sample) <= by) : living
    return (known.length ? known : living).reduce<Sample | undefined>(
      (latest, one) => (latest && productionYear(latest) >= productionYear(one) ? latest : one),
      undefined,
    )
  }
}
