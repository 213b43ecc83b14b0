// The one writer of tracking records: one record for each lot, however many devices find its verdict at the same moment,
// and none that a person wrote is changed by the page itself.
import { SAMPLING_TRACKING } from '#records/laboratory'
import type { Tracking } from '#records/laboratory-plan'
import type { SvrSample } from '#records/laboratory-samples'
import {
  trackingId,
  onePerLot,
  isAutomatic,
  lotOfTracking,
  trackedLot,
  type TrackedLot,
} from '#chatluong/sampling/core/sampling-chain'
import { productionYear } from '#chatluong/terms/core/lot-identity'
import { softDeleteBatch } from '#chatluong/trash/trash'
import { thisMoment } from '#utils/dates'
import { collection, db, doc, getDocsFromServer, query, runTransaction, where } from '#utils/db'
import { publish } from '#utils/modules'
import { loadSampTracking, sampTrackingData, trackingList } from './sampling-plan'

const VALUES_PER_QUERY = 30 // values of one `in`

/** The stored records of each number, of every year. Numbers that could not be looked up are missing. */
export type TrackingByNumber = Map<string, Tracking[]>

async function lookUp(numbers: readonly string[]) {
  const { docs } = await getDocsFromServer(query(collection(db, SAMPLING_TRACKING), where('lotPKN', 'in', numbers)))
  return docs.map((one) => ({ ...one.data(), id: one.id }) as Tracking)
}

export async function storedTracking(numbers: readonly unknown[]): Promise<TrackingByNumber> {
  const wanted = [...new Set(numbers.map((one) => String(one ?? '')).filter(Boolean))]
  const stored: TrackingByNumber = new Map()
  for (let at = 0; at < wanted.length; at += VALUES_PER_QUERY) {
    const some = wanted.slice(at, at + VALUES_PER_QUERY)
    try {
      const found = await lookUp(some)
      for (const number of some)
        stored.set(
          number,
          found.filter(({ lotPKN }) => String(lotPKN) === number),
        )
    } catch (error) {
      console.warn('Prefetch tracking error:', (error as Error).message)
    }
  }
  return stored
}

/** What a verdict says. The snapshots of phase and mode follow it; they alone are no reason to write. */
const telling = ['result', 'qualifiesForReductionTrigger', 'archived', 'date', 'sampleDate', 'lotNM'] as const
const says = (record: Tracking, fields: Partial<Tracking>) =>
  telling.every((field) => fields[field] === undefined || record[field] === fields[field])

/** The record of a lot among these; a person's goes first. */
export function trackingOf(records: readonly Tracking[], lot: TrackedLot) {
  const name = trackedLot(lot)
  const own = records.filter((one) => lotOfTracking(one) === name)
  return own.find((one) => !isAutomatic(one) && !one.deletedAt) ?? onePerLot(own)[0]
}

/** Does the page already know a record that says so, or one that is not the page's to change? */
export function isRecorded(lot: TrackedLot, fields: Partial<Tracking>) {
  const record = trackingOf(sampTrackingData, lot)
  return !!record && (!isAutomatic(record) || says(record, fields))
}

export interface Upserted {
  /** `same`: it says so already. `manual`: somebody wrote it by hand. */
  action: 'created' | 'updated' | 'same' | 'manual'
  doc: Tracking
}

/** Needs the network: without one it fails, and the verdict is written the next time it is found. */
export async function upsertSamplingTracking(
  lot: TrackedLot & { year: string },
  fields: Partial<Tracking>,
  { actor = '_auto', precheck }: { actor?: string; precheck?: TrackingByNumber } = {},
): Promise<Upserted> {
  const number = String(lot.lotPKN)
  const known = trackingOf(precheck?.get(number) ?? (await lookUp([number])), lot)
  const id = known?.id ?? trackingId(lot)
  const ref = doc(db, SAMPLING_TRACKING, id)
  const written = await runTransaction(
    db,
    async (transaction): Promise<Upserted> => {
      const stored = (await transaction.get(ref)).data() as Omit<Tracking, 'id'> | undefined
      const old = stored && { ...stored, id }
      if (old && lotOfTracking(old) !== trackedLot(lot)) throw new Error(`Bản ghi ${id} là của lô ${old.lotPKN}`)
      if (old && actor === '_auto' && !isAutomatic(old)) return { action: 'manual', doc: old }
      if (old && says(old, fields)) return { action: 'same', doc: old }
      const now = thisMoment().toISOString()
      const record = {
        ...fields,
        factory: lot.factory,
        grade: lot.grade,
        materialSource: lot.materialSource ?? '',
        lotPKN: number,
        createdBy: actor,
        createdAt: old?.createdAt ?? now,
        updatedAt: now,
      }
      if (old) transaction.update(ref, record)
      else transaction.set(ref, record)
      return { action: old ? 'updated' : 'created', doc: { ...old, ...record, id } }
    },
    { unasked: true },
  )
  trackingList.put(id, written.doc)
  return written
}

const nameOf = (sample: SvrSample) =>
  trackedLot({ ...sample, lotPKN: sample.batchPKN ?? '', year: productionYear(sample) })

/**
 * A sample got another number, year, grade or source: its verdict is written for the lot that it is now. Beside it the old
 * one would count the same lot twice.
 */
export async function forgetVerdictOf(was: SvrSample, is: SvrSample) {
  const name = nameOf(was)
  if (!was.batchPKN || nameOf(is) === name) return
  const old = (await lookUp([was.batchPKN])).filter((one) => isAutomatic(one) && lotOfTracking(one) === name)
  if (!old.length) return
  const ids = old.map(({ id }) => id)
  await softDeleteBatch(SAMPLING_TRACKING, ids, { label: `Theo dõi lấy mẫu — P.KN ${was.batchPKN} đã sửa` })
  await loadSampTracking()
}

publish({ upsertSamplingTracking, _prefetchTrackingByPKN: storedTracking })
