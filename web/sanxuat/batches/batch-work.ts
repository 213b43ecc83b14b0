// What the form of a batch changes: only that, on top of what is stored at that moment, together with the froth that the
// batch gives to its line group; and its way from stage to stage.
import { withFields } from '#utils/documents/field-at'
import { BLENDING, type BlendingTank } from '#records/blending'
import { PRODUCTION_BATCHES, type ProductionBatch, type Trough } from '#records/production-batches'
import type { StageEntry, StageParams, TimelineEntry } from '#records/production-stages'
import { parameterLabel } from '#sanxuat/core/parameters'
import type { Circumstances } from '#sanxuat/late-entry'
import { conflictText, valueText } from '#sanxuat/lines/core/late-changes'
import { troughRanges } from '#sanxuat/rolling/core/troughs'
import { arrayUnion, collection, db, deleteField, doc, serverTimestamp, Timestamp, type Transaction } from '#utils/db'
import { merge, isEqual } from '#utils/together/merge'
import { batchParams, frothIn, frothOf } from './core/batch-params'
import { sharedBeside } from './core/shared-latex'
import { accumulate } from './froth'

export interface SheetOfStage {
  stage: string
  /** All parameters that the form has for the stage, as they are now. */
  params: StageParams
  /** Those with which it was opened. */
  opened: StageParams
  /** What stands beside the parameters: when it was done, and rows of the stage. */
  beside: Partial<StageEntry> & Record<string, unknown>
}

/** Plain values: it may wait on the device. */
export interface BatchWork {
  /** '' for a new batch. */
  id: string
  /** Of a new one that comes out of no tank. */
  newId?: string
  /** The fields of a new batch, or those that were changed; the day as a text. */
  head: Partial<ProductionBatch>
  sheet: SheetOfStage
  /** Who saved, and when: by it a batch tells whether this has arrived before. */
  entry: TimelineEntry
}

/** In words, what was entered; lists are left out. */
export const enteredInWords = ({ params }: SheetOfStage) =>
  Object.entries(params).flatMap(([key, value]) =>
    typeof value === 'object' ? [] : `${parameterLabel(key)}: ${valueText(value)}`,
  )
export const changedParams = ({ params, opened }: SheetOfStage) =>
  Object.keys({ ...opened, ...params }).filter((key) => !isEqual(params[key], opened[key]))

/** Two people measure the troughs of one batch: each keeps what the other one entered. `said`: where both entered the same. */
function mergedParams(sheet: SheetOfStage, stored: StageParams | undefined, said: string[]): StageParams {
  const { params, opened } = sheet
  const merged: StageParams = { ...stored }
  for (const key of changedParams(sheet)) {
    const both = (path: string, { mine, stored: theirs }: { mine: unknown; stored: unknown }) => {
      const [trough, name] = path.split('.')
      const label = key !== 'channels' ? parameterLabel(key) : name === 'ph' ? `pH mương ${trough}` : ''
      if (label) said.push(conflictText(label, mine, theirs))
    }
    const versions = { shown: opened[key], mine: params[key], stored: merged[key] }
    const next = stored ? merge(versions, { key: ({ muong }: Trough) => muong, both }) : params[key]
    if (next === undefined) delete merged[key]
    else merged[key] = next
  }
  const numbers = (troughs: unknown) => (troughs as Trough[] | undefined)?.map(({ muong }) => Number(muong)) ?? []
  const [mine, shown] = [params, opened].map(({ channels }) => numbers(channels)) as [number[], number[]]
  // The others share its latex by now, also when a colleague has measured in it meanwhile.
  const isGone = ({ muong }: Trough) => shown.includes(Number(muong)) && !mine.includes(Number(muong))
  const gone = numbers(((merged.channels ?? []) as Trough[]).filter(isGone))
  if (gone.length) {
    merged.channels = (merged.channels as Trough[]).filter((trough) => !isGone(trough))
    said.push(`mương ${gone.join(', ')} (bạn đã bỏ)`)
  }
  if (merged.channels && !isEqual(numbers(merged.channels), mine))
    merged.muongRanges = troughRanges(numbers(merged.channels))
  if (!stored || !merged.channels) return merged
  const isMine = !isEqual(params.channels, opened.channels)
  return sharedBeside(merged, frothIn(isMine ? params : stored))
}

/** By path, for a stored batch; the whole record of a new one. */
function fieldsOf(stored: ProductionBatch | undefined, { head, sheet, entry }: BatchWork, said: string[] = []) {
  const { stage, beside } = sheet
  const params = mergedParams(sheet, stored && batchParams(stored, stage), said)
  const saved = {
    params,
    updatedAt: entry.timestamp,
    updatedBy: entry.userId ?? null,
    updatedByName: entry.userName,
    ...beside,
  }
  if (!stored)
    return {
      outputWeight: 0,
      notes: '',
      ...head,
      processStage: stage,
      status: 'processing',
      techParams: params,
      stageData: { [stage]: saved },
    }
  return {
    ...head,
    ...Object.fromEntries(Object.entries(saved).map(([key, value]) => [`stageData.${stage}.${key}`, value])),
    // A correction of an earlier stage does not bring the batch back to it.
    ...(stored.processStage === stage && { techParams: params }),
  }
}

const isIn = ({ timeline = [] }: ProductionBatch, { entry }: Pick<BatchWork, 'entry'>) =>
  timeline.some(({ timestamp, userId }) => timestamp === entry.timestamp && userId === entry.userId)

/** A truck may have gone out of the tank while its batch was written down, or waited for the network. */
async function asTankHolds(transaction: Transaction, fields: ProductionBatch) {
  const { sourceTankId, inputWeight } = fields
  const tank = sourceTankId ? await transaction.get(doc(db, BLENDING, sourceTankId)) : undefined
  const { totalWeight } = (tank?.data() ?? {}) as Partial<BlendingTank>
  return { ...fields, inputWeight: inputWeight && (totalWeight || inputWeight) }
}

export async function writeBatch(transaction: Transaction, work: BatchWork, { both }: Pick<Circumstances, 'both'>) {
  const { id, head, sheet, entry } = work
  const place = id ? doc(db, PRODUCTION_BATCHES, id) : await freePlace(transaction, work)
  const stored = (await transaction.get(place)).data() as ProductionBatch | undefined
  if (id && (!stored || stored.deletedAt)) throw new Error('Lô đã bị xóa trên máy khác.')
  if (stored && isIn(stored, work)) return // it has arrived before
  const said: string[] = []
  const entered = fieldsOf(stored, work, said)
  const fields = stored ? entered : await asTankHolds(transaction, entered as ProductionBatch)
  both(said)
  const by = { id: entry.userId }
  const coagulates = sheet.stage === 'taodong'
  const { factory, lineGroup } = stored ?? head
  const params = (stored ? withFields(stored, fields) : (fields as ProductionBatch)).stageData?.taodong?.params
  const gathered = coagulates ? frothIn(params) - frothOf(stored ?? {}) : 0
  const writeFroth = await accumulate(transaction, factory, lineGroup, gathered, by)

  // A day is kept as its midnight in UTC, which is the same day in Vietnam.
  const date = head.date && { date: Timestamp.fromMillis(Date.parse(head.date as string)) }
  const stamps = { ...date, updatedAt: serverTimestamp(), updatedBy: entry.userId ?? null }
  if (stored)
    transaction.update(place, {
      ...fields,
      ...(coagulates && stored.frothLeft && { frothLeft: deleteField() }),
      timeline: arrayUnion(entry),
      ...stamps,
    })
  else
    transaction.set(place, {
      ...fields,
      timeline: [entry],
      ...stamps,
      createdAt: serverTimestamp(),
      createdBy: stamps.updatedBy,
    })
  writeFroth()
}

const taken = ({ batchNo }: ProductionBatch) => new Error(`Hồ này đã có lô ${batchNo} (tạo trên máy khác).`)
const ofTank = (tank: string) => `ho-${tank}`

/** The batch of a tank has an id made of it, so that two machines cannot both store one; batches in the bin keep theirs. */
async function freePlace(transaction: Transaction, work: BatchWork) {
  const tank = work.head.sourceTankId
  const batches = collection(db, PRODUCTION_BATCHES)
  if (!tank) return work.newId ? doc(batches, work.newId) : doc(batches)
  for (let place = 1; ; place++) {
    const ref = doc(db, PRODUCTION_BATCHES, place === 1 ? ofTank(tank) : `${ofTank(tank)}-${place}`)
    const before = (await transaction.get(ref)).data() as ProductionBatch | undefined
    if (!before || isIn(before, work)) return ref
    if (!before.deletedAt) throw taken(before)
  }
}

// ---- from stage to stage

/** Plain values, too. */
export interface BatchMove {
  id: string
  /** As the page showed it. */
  from: Pick<ProductionBatch, 'processStage' | 'status'>
  to: Partial<BatchMove['from']>
  /** The stage that is done with it. */
  done?: string
  entry: TimelineEntry
}

const movedTo = ({ to, done, entry }: BatchMove, completedAt: unknown) => ({
  ...to,
  ...(done && {
    [`stageData.${done}.completedAt`]: completedAt,
    [`stageData.${done}.completedBy`]: entry.userId ?? null,
    [`stageData.${done}.completedByName`]: entry.userName,
  }),
})

/** Moves the batch unless somebody else did so since the page read it. */
export async function moveBatch(transaction: Transaction, move: BatchMove, { late }: Pick<Circumstances, 'late'>) {
  const ref = doc(db, PRODUCTION_BATCHES, move.id)
  const stored = (await transaction.get(ref)).data() as ProductionBatch | undefined
  if (!stored || stored.deletedAt) throw new Error('Lô đã bị xóa trên máy khác.')
  if (isIn(stored, move)) return
  if (stored.processStage !== move.from.processStage || stored.status !== move.from.status)
    throw new Error('Lô đã được chuyển bước trên máy khác. Tải lại rồi thử lại.')
  const timeline = arrayUnion(move.entry)
  const completedAt = late ? new Date(move.entry.timestamp!) : serverTimestamp()
  transaction.update(ref, { ...movedTo(move, completedAt), timeline, updatedAt: serverTimestamp() })
}
