// Saving a batch from its form: only what was changed there, on top of what is stored at that moment, together with the
// froth that the batch gives to its line group.
import { PRODUCTION_BATCHES, type ProductionBatch, type Trough } from '#records/production-batches'
import type { StageEntry, StageParams } from '#records/production-stages'
import { troughRanges } from '#sanxuat/rolling/core/troughs'
import { timelineEntry } from '#sanxuat/timeline'
import { batchParams } from '#sanxuat/processing/stage-parameters'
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
  type Transaction,
  where,
} from '#utils/db'
import { mergedRows } from '#utils/merged-members'
import { userName } from '#utils/current-user'
import { modules } from '#utils/modules'
import { accumulate } from './accumulation'

export interface SheetOfStage {
  stage: string
  /** All parameters that the form has for the stage, as they are now. */
  params: StageParams
  /** Those with which it was opened. */
  opened: StageParams
  /** What stands beside the parameters: when it was done, and rows of the stage. */
  beside: Partial<StageEntry> & Record<string, unknown>
}

const differs = (one: unknown, other: unknown) => JSON.stringify(one ?? null) !== JSON.stringify(other ?? null)
/** Two people measure the troughs of one batch: each keeps what the other one entered. */
function joinTroughs(opened: StageParams, mine: StageParams, stored: StageParams | undefined): StageParams {
  const [before, now, theirs] = [opened, mine, stored].map((params) => params?.channels as Trough[] | undefined)
  if (!now || !theirs || !differs(before, theirs)) return {}
  const channels = mergedRows(before ?? [], now, theirs, ({ muong }) => String(muong))
  if (channels.length === now.length) return { channels }
  return { channels, muongRanges: troughRanges(channels.map(({ muong }) => Number(muong))) }
}

const froth = (params: StageParams | undefined) => Number(params?.paramKLBotDayHo) || 0
/** What of a stored batch lies in the accumulation channel, kg. */
export const frothOf = ({ frothLeft, stageData }: Partial<ProductionBatch>) =>
  frothLeft ? 0 : froth(stageData?.taodong?.params)

/** Gives the batch's id. `head`: the fields of a new batch, or those that were changed. */
export async function storeBatch(id: string, head: Partial<ProductionBatch>, sheet: SheetOfStage): Promise<string> {
  const user = modules.currentUser
  const by = user?.id ?? null
  const { stage, params, opened, beside } = sheet
  const changed = Object.keys({ ...opened, ...params }).filter((key) => differs(params[key], opened[key]))
  await refuseTakenTank(head.sourceTankId, id)
  const all = collection(db, PRODUCTION_BATCHES)
  let ref = id ? doc(all, id) : doc(all)

  await runTransaction(db, async (transaction) => {
    if (!id && head.sourceTankId) ref = await freePlace(transaction, head.sourceTankId)
    const stored = id ? ((await transaction.get(ref)).data() as ProductionBatch | undefined) : undefined
    if (id && (!stored || stored.deletedAt)) throw new Error('Lô đã bị xóa trên máy khác.')
    const before = stored ? batchParams(stored, stage) : undefined
    const merged: StageParams = { ...before }
    for (const key of changed)
      if (params[key] === undefined) delete merged[key]
      else merged[key] = params[key]
    if (changed.includes('channels')) Object.assign(merged, joinTroughs(opened, params, before))

    const { factory, lineGroup } = stored ?? head
    const gathered = stage === 'taodong' ? froth(merged) - frothOf(stored ?? {}) : 0
    const writeFroth = await accumulate(transaction, factory, lineGroup, gathered, user)

    const saved = {
      params: merged,
      updatedAt: new Date().toISOString(),
      updatedBy: by,
      updatedByName: userName(),
      ...beside,
    }
    const stamps = { updatedAt: serverTimestamp(), updatedBy: by }
    if (!stored)
      transaction.set(ref, {
        outputWeight: 0,
        notes: '',
        ...head,
        processStage: stage,
        status: 'processing',
        techParams: merged,
        stageData: { [stage]: saved },
        timeline: [timelineEntry('batch_created', stage)],
        ...stamps,
        createdAt: serverTimestamp(),
        createdBy: by,
      })
    else
      transaction.update(ref, {
        ...head,
        ...Object.fromEntries(Object.entries(saved).map(([key, value]) => [`stageData.${stage}.${key}`, value])),
        // A correction of an earlier stage does not bring the batch back to it.
        ...(stored.processStage === stage && { techParams: merged }),
        ...(stage === 'taodong' && stored.frothLeft && { frothLeft: deleteField() }),
        timeline: arrayUnion(timelineEntry('stage_saved', stage, { changedParams: changed })),
        ...stamps,
      })
    writeFroth()
  })
  return ref.id
}

const taken = ({ batchNo }: ProductionBatch) => new Error(`Hồ này đã có lô ${batchNo} (tạo trên máy khác).`)

/** The batch of a tank has an id made of it, so that two machines cannot both store one; batches in the bin keep theirs. */
async function freePlace(transaction: Transaction, tank: string) {
  for (let place = 1; ; place++) {
    const ref = doc(db, PRODUCTION_BATCHES, place === 1 ? `ho-${tank}` : `ho-${tank}-${place}`)
    const before = (await transaction.get(ref)).data() as ProductionBatch | undefined
    if (!before) return ref
    if (!before.deletedAt) throw taken(before)
  }
}

/** One tank makes one batch: another machine may have been faster, also with a batch whose id says nothing of its tank. */
export async function refuseTakenTank(tank: string | null | undefined, batch: string) {
  if (!tank) return
  const { docs } = await getDocsFromServer(query(collection(db, PRODUCTION_BATCHES), where('sourceTankId', '==', tank)))
  const other = docs
    .filter(({ id }) => id !== batch)
    .map((one) => one.data() as ProductionBatch)
    .find(({ deletedAt }) => !deletedAt)
  if (other) throw taken(other)
}
