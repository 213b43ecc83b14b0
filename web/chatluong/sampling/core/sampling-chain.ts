// The quality history of a combination (factory, grade, material source) within a season, and what follows from it: the
// phase of the sampling plan and the inspection mode. Nothing is read here.
import type { InspectionMode, Tracking } from '#records/laboratory-plan'
import type { SvrSample } from '#records/laboratory-samples'
import { type LotKey, lotKey } from '#chatluong/terms/core/lot-identity'

export interface Combination {
  factory: string
  grade: string
  source: string
}

export interface ChainEntry {
  key: LotKey
  lotPKN: string
  lotNM: string
  /** Production day. */
  day: string
  result: 'A' | 'NA' | 'pending'
  qualifies: boolean
  /** Of the tracking record; missing for a lot that has none yet. */
  id?: string
}

const number = (lot: string) => Number.parseInt(lot, 10) || 0
const stamp = ({ updatedAt, createdAt }: Tracking) => String(updatedAt ?? createdAt ?? '')

/** The id under which the automatic writers keep a lot's record. A letter with an accent becomes an underscore, too. */
export function trackingId({ factory, grade, materialSource, lotPKN, year }: TrackedLot): string {
  if (!factory || !grade || lotPKN === undefined || lotPKN === null)
    throw new Error('_buildTrackingId: combo phải có factory, grade, lotPKN')
  const plain = (text: string) => text.replace(/[^A-Za-z0-9]/g, '_')
  // Numbers begin again each year; lots from before that was known have ids without it.
  const lot = year ? `${year}_${lotPKN}` : String(lotPKN)
  return `auto_${plain(factory)}_${plain(grade)}_${plain(materialSource || 'none')}_${lot}`
}
export interface TrackedLot {
  factory?: string
  grade?: string
  materialSource?: string
  lotPKN: string | number
  /** Its production year. */
  year?: string
}
const _isCanonicalSampTrackingId = (id: string) => /^auto_\w+_\d+$/.test(id)

const yearOf = ({ sampleDate, date }: Tracking) => (sampleDate || date || '').slice(0, 4)
export const keyOfTracking = (record: Tracking): LotKey => `${yearOf(record)}/${record.lotPKN ?? ''}`
/** Names a lot of a combination: records with the same name are about the same lot. */
export const trackedLot = ({ factory = '', grade = '', materialSource = '', lotPKN, year }: TrackedLot) =>
  [factory, grade, materialSource, `${year ?? ''}/${lotPKN}`].join('|')
export const lotOfTracking = (record: Tracking) =>
  trackedLot({ ...record, lotPKN: record.lotPKN ?? '', year: yearOf(record) })
/** Written by the page itself, from results; the others are people's. */
export const isAutomatic = ({ createdBy }: Tracking) => createdBy === '_auto'

/** One record for each lot: the one under the canonical id, else the latest. Hidden ones still count toward the phase. */
export function onePerLot(records: readonly Tracking[]): Tracking[] {
  const kept = new Map<string, Tracking>()
  for (const record of records) {
    const key = lotOfTracking(record)
    const old = kept.get(key)
    const rank = (one: Tracking) => Number(!one.deletedAt) * 2 + Number(_isCanonicalSampTrackingId(one.id))
    if (!old || rank(record) > rank(old) || (rank(record) === rank(old) && stamp(record) > stamp(old)))
      kept.set(key, record)
  }
  return [...kept.values()]
}

export interface Window {
  from: string
  to: string
  /** Only what lies before this lot. */
  before?: LotKey
}

export interface ChainSource {
  records: readonly Tracking[]
  samples: readonly SvrSample[]
  isInternal: (grade: string | undefined) => boolean
  /** Has each indicator of the lot as many results as the first phase asks for? */
  isFullyTested: (key: LotKey) => boolean
}

const ofCombination = (
  { factory, grade, source }: Combination,
  one: { factory?: string; grade?: string; materialSource?: string },
) => (one.factory ?? '') === factory && (one.grade ?? '') === grade && (one.materialSource ?? '') === source

export function chainOf(combination: Combination, { from, to, before }: Window, source: ChainSource): ChainEntry[] {
  const excluded = before ? number(before.slice(before.indexOf('/') + 1)) : 0
  const isInside = (day: string, lot: string) =>
    !!day && day >= from && (before ? day < to || (day === to && number(lot) < excluded) : day <= to)
  const samples = source.samples.filter((sample) => ofCombination(combination, sample))
  const sampleDays = new Map(samples.map((sample) => [lotKey(sample), sample.sampleDate ?? '']))
  const tracked = source.records.flatMap((record): ChainEntry[] => {
    if (record.archived || !ofCombination(combination, record)) return []
    const key = keyOfTracking(record)
    const [lotPKN, day] = [String(record.lotPKN ?? ''), record.sampleDate || sampleDays.get(key) || record.date || '']
    if (!isInside(day, lotPKN)) return []
    const result = record.result === 'A' ? 'A' : 'NA'
    const qualifies = result === 'A' && source.isFullyTested(key)
    return [{ key, lotPKN, lotNM: record.lotNM ?? '', day, result, qualifies, id: record.id }]
  })
  const known = new Set(tracked.map(({ key }) => key))
  const waiting = source.isInternal(combination.grade)
    ? []
    : samples.flatMap((sample): ChainEntry[] => {
        const [key, lotPKN, day] = [lotKey(sample), String(sample.batchPKN ?? ''), sample.sampleDate ?? '']
        if (sample.deletedAt || !lotPKN || known.has(key) || !isInside(day, lotPKN)) return []
        known.add(key)
        return [{ key, lotPKN, lotNM: sample.batchNM ?? '', day, result: 'pending', qualifies: false }]
      })
  return [...tracked, ...waiting].sort(
    (one, other) =>
      (one.day < other.day ? -1 : one.day > other.day ? 1 : 0) || number(one.lotPKN) - number(other.lotPKN),
  )
}

/** So many good lots in a row earn fewer samples. */
export const NEEDED_RUN = 10

export function longestRun(chain: readonly ChainEntry[]) {
  let [run, longest] = [0, 0]
  for (const { qualifies } of chain) {
    run = qualifies ? run + 1 : 0
    longest = Math.max(longest, run)
  }
  return longest
}
/** Once reached, phase 2 holds to the end of the season. */
export const phaseOf = (chain: readonly ChainEntry[]): 1 | 2 => (longestRun(chain) >= NEEDED_RUN ? 2 : 1)

export function modeOf(chain: readonly ChainEntry[]): InspectionMode {
  let phase = 1
  let mode: InspectionMode = 'normal'
  let run = 0
  for (const [at, { result, qualifies }] of chain.entries()) {
    run = qualifies ? run + 1 : 0
    if (phase === 2) {
      if (mode === 'reduced' && result === 'NA') mode = 'normal'
      continue
    }
    if (run >= NEEDED_RUN) {
      phase = 2
      mode = 'reduced'
      continue
    }
    const last = chain.slice(Math.max(0, at - 4), at + 1)
    if (mode === 'normal' && last.filter((one) => one.result === 'NA').length >= 2) mode = 'tight'
    else if (mode === 'tight' && last.length === 5 && last.every((one) => one.result === 'A')) mode = 'normal'
  }
  return mode
}

/** First day of the season that a day lies in; a factory without seasons begins anew each year. */
export function seasonStart(seasons: readonly { factory: string; startDate: string }[], factory: string, day: string) {
  const begun = seasons.flatMap((one) =>
    one.factory === factory && one.startDate && one.startDate <= day ? one.startDate : [],
  )
  return begun.reduce((latest, one) => (one > latest ? one : latest), '') || `${day.slice(0, 4)}-01-01`
}
