// What the form of a batch changes: only that, on top of what is stored at that moment, together with the froth that the
// batch gives to its line group. Without a line it waits on the device, and the lists show it as stored. No screens in it:
// other pages send it, too.
import { PRODUCTION_BATCHES, type ProductionBatch, type Trough } from '#records/production-batches'
import type { StageEntry, StageParams, TimelineEntry } from '#records/production-stages'
import { parameterLabel } from '#sanxuat/core/parameters'
import { inWords, put, say, theirsStays } from '#sanxuat/lines/core/late-changes'
import { troughRanges } from '#sanxuat/rolling/core/troughs'
import {
  arrayUnion,
  collection,
  db,
  deleteField,
  doc,
  getDocsFromServer,
  query,
  runTransaction,
  serverTimestamp,
  Timestamp,
  type Transaction,
  where,
} from '#utils/db'
import { showWaiting } from '#utils/live-list'
import { merge } from '#utils/merge'
import { onChanged } from '#utils/news'
import { entryOf, type TypedForm, waiting } from '#utils/outbox'
import { batchParams, frothIn, frothOf } from './core/batch-params'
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
  /** The fields of a new batch, or those that were changed; the day as a text. */
  head: Partial<ProductionBatch>
  sheet: SheetOfStage
  /** Who saved, and when: by it a batch tells whether this has arrived before. */
  entry: TimelineEntry
  form?: TypedForm
}

const differs = (one: unknown, other: unknown) => JSON.stringify(one ?? null) !== JSON.stringify(other ?? null)
/** In words, what was entered; lists are left out. */
export const saysOf = ({ params }: SheetOfStage) =>
  Object.entries(params).flatMap(([key, value]) =>
    typeof value === 'object' ? [] : `${parameterLabel(key)}: ${say(value)}`,
  )
export const changedParams = ({ params, opened }: SheetOfStage) =>
  Object.keys({ ...opened, ...params }).filter((key) => differs(params[key], opened[key]))

/** Two people measure the troughs of one batch: each keeps what the other one entered. `said`: where both entered the same. */
function mergedParams(sheet: SheetOfStage, stored: StageParams | undefined, said: string[]): StageParams {
  const { params, opened } = sheet
  const merged: StageParams = { ...stored }
  for (const key of changedParams(sheet)) {
    const both = (path: string, { mine, stored: theirs }: { mine: unknown; stored: unknown }) => {
      const [trough, name] = path.split('.')
      const label = key !== 'channels' ? parameterLabel(key) : name === 'ph' ? `pH mương ${trough}` : ''
      if (label) said.push(inWords(label, mine, theirs))
    }
    const versions = { shown: opened[key], mine: params[key], stored: merged[key] }
    if (params[key] === undefined) delete merged[key]
    else merged[key] = stored ? merge(versions, { key: ({ muong }: Trough) => muong, both }) : params[key]
  }
  const channels = merged.channels as Trough[] | undefined
  if (channels && channels.length !== (params.channels as Trough[] | undefined)?.length)
    merged.muongRanges = troughRanges(channels.map(({ muong }) => Number(muong)))
  return merged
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

/** Gives the batch's id. `both` hears where somebody else has entered other values since the form was opened. */
export async function writeBatch(transaction: Transaction, work: BatchWork, both: (said: string[]) => void) {
  const { id, head, sheet, entry } = work
  await refuseTakenTank(head.sourceTankId, id, (other) => isIn(other, work))
  const place = id ? doc(db, PRODUCTION_BATCHES, id) : await freePlace(transaction, work)
  const stored = (await transaction.get(place)).data() as ProductionBatch | undefined
  if (id && (!stored || stored.deletedAt)) throw new Error('Lô đã bị xóa trên máy khác.')
  if (stored && isIn(stored, work)) return place.id // it has arrived before
  const said: string[] = []
  const fields = fieldsOf(stored, work, said)
  both(said)
  const by = { id: entry.userId }
  const coagulates = sheet.stage === 'taodong'
  const { factory, lineGroup } = stored ?? head
  const params = (stored ? put(stored, fields) : (fields as ProductionBatch)).stageData?.taodong?.params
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
  return place.id
}

const taken = ({ batchNo }: ProductionBatch) => new Error(`Hồ này đã có lô ${batchNo} (tạo trên máy khác).`)
const ofTank = (tank: string) => `ho-${tank}`

/** The batch of a tank has an id made of it, so that two machines cannot both store one; batches in the bin keep theirs. */
async function freePlace(transaction: Transaction, work: BatchWork) {
  const tank = work.head.sourceTankId
  if (!tank) return doc(collection(db, PRODUCTION_BATCHES))
  for (let place = 1; ; place++) {
    const ref = doc(db, PRODUCTION_BATCHES, place === 1 ? ofTank(tank) : `${ofTank(tank)}-${place}`)
    const before = (await transaction.get(ref)).data() as ProductionBatch | undefined
    if (!before || isIn(before, work)) return ref
    if (!before.deletedAt) throw taken(before)
  }
}

/** One tank makes one batch: another machine may have been faster, also with a batch whose id says nothing of its tank. */
export async function refuseTakenTank(
  tank: string | null | undefined,
  batch: string,
  isOwn: (other: ProductionBatch) => boolean = () => false,
) {
  if (!tank) return
  const { docs } = await getDocsFromServer(query(collection(db, PRODUCTION_BATCHES), where('sourceTankId', '==', tank)))
  const other = docs
    .filter(({ id }) => id !== batch)
    .map((one) => one.data() as ProductionBatch)
    .find((one) => !one.deletedAt && !isOwn(one))
  if (other) throw taken(other)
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
export async function moveBatch(transaction: Transaction, move: BatchMove, completedAt: unknown = serverTimestamp()) {
  const ref = doc(db, PRODUCTION_BATCHES, move.id)
  const stored = (await transaction.get(ref)).data() as ProductionBatch | undefined
  if (!stored || stored.deletedAt) throw new Error('Lô đã bị xóa trên máy khác.')
  if (isIn(stored, move)) return
  if (stored.processStage !== move.from.processStage || stored.status !== move.from.status)
    throw new Error('Lô đã được chuyển bước trên máy khác. Tải lại rồi thử lại.')
  const timeline = arrayUnion(move.entry)
  transaction.update(ref, { ...movedTo(move, completedAt), timeline, updatedAt: serverTimestamp() })
}

// ---- without a line

const LATE_BATCHES = 'lomu'
export const lateBatches = entryOf<BatchWork>(LATE_BATCHES, (work) =>
  runTransaction(db, (transaction) =>
    writeBatch(transaction, work, (said) => {
      if (said.length) throw theirsStays(said)
    }),
  ),
)

const LATE_MOVES = 'buoclomu'
const timeOf = ({ entry }: BatchMove) => new Date(entry.timestamp!)
export const lateMoves = entryOf<BatchMove>(LATE_MOVES, (move) =>
  runTransaction(db, (transaction) => moveBatch(transaction, move, timeOf(move))),
)

function show() {
  const lays = new Map<string, (stored?: ProductionBatch) => ProductionBatch | undefined>()
  for (const { kind, problem, data } of waiting) {
    if (problem || (kind !== LATE_BATCHES && kind !== LATE_MOVES)) continue
    const work = data as BatchWork | BatchMove
    const id = work.id || ofTank((work as BatchWork).head.sourceTankId ?? '')
    const path = `${PRODUCTION_BATCHES}/${id}`
    const before = lays.get(path) ?? ((stored) => stored)
    lays.set(path, (stored) => {
      const batch = before(stored)
      if (!batch && work.id) return undefined // a list of another factory
      const fields = 'sheet' in work ? fieldsOf(batch, work) : movedTo(work, timeOf(work))
      return { ...put(batch ?? ({} as ProductionBatch), fields), id }
    })
  }
  showWaiting(LATE_BATCHES, lays)
}
onChanged('outbox', show)
show()
