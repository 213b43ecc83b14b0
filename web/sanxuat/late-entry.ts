// What batches and the centrifuge's books were to write while there was no network: the same work is done where it arrives, on
// what is stored by then. No screens in it: other pages send it, too.
import { theirsStays } from '#utils/together/both-told'
import type { TimelineEntry } from '#records/production-stages'
import { db, runTransaction, type Transaction } from '#utils/db'
import { entryOf, type TypedForm } from '#utils/offline/outbox'

export interface Stamps {
  /** ISO time at which it was typed. */
  suaLuc: string
  suaBoi: string
}
export interface Circumstances {
  /** It arrives after a time without a network. */
  late: boolean
  stamps: Stamps
  /** Figures that somebody else has entered since this person saw their cells, in words. */
  both: (said: readonly string[]) => void
}
export interface Work {
  /** Reads, judges and writes; of what has been stored already it changes nothing. */
  store: (transaction: Transaction, args: any, how: Circumstances) => Promise<unknown>
  /** What follows, once it is stored. */
  stored?: (result: any, args: any) => unknown
}
export const workByName = new Map<string, Work>()

export interface LateWork {
  work: string
  args: object
  stamps: Stamps
  /** What this device shows until then: by document, the values by path; null for one that goes. */
  shows: Record<string, Record<string, unknown> | null>
  form?: TypedForm
  /** What others have entered, as this person was told: sent again, it goes over that. */
  told?: string
}

/** Somebody has deleted what this person corrects. */
export class DeletedMeanwhile extends Error {
  constructor(what = 'Dòng này') {
    super(`${what} vừa bị người khác xoá.`)
  }
}

/** Whose file a page may not have yet. All others are the centrifuge's. */
export const BATCH_SAVED = 'loMu'
export const BATCH_MOVED = 'buocLoMu'
const bring = async (work: string) =>
  [BATCH_SAVED, BATCH_MOVED].includes(work)
    ? import('./batches/batch-save')
    : (await import('./lytam/late-books')).ready()

async function arrive({ work, args, stamps }: Omit<LateWork, 'shows'>, entry: Pick<LateWork, 'form' | 'told'>) {
  await bring(work)
  const { store, stored } = workByName.get(work)!
  const both = (said: readonly string[]) => {
    const refusal = theirsStays(said)
    if (!said.length || entry.told === refusal.message) return
    entry.told = refusal.message
    throw refusal
  }
  const storing = runTransaction(db, (transaction) => store(transaction, args, { late: true, stamps, both }))
  const result = await storing.catch((error: unknown) => {
    if (error instanceof DeletedMeanwhile) delete entry.form // nobody can open it again: its text stays in the list
    throw error
  })
  await stored?.(result, args)
}

export const LATE_WORK = 'soLyTam'
export const lateWork = entryOf<LateWork>(LATE_WORK, (entry) => arrive(entry, entry))

/** Devices may hold entries of older builds, which are the arguments alone. */
const older = (kind: string, work: string) =>
  entryOf<{ entry: TimelineEntry; told?: string }>(kind, (args) => {
    const { timestamp = '', userName = '' } = args.entry
    return arrive({ work, args, stamps: { suaLuc: timestamp, suaBoi: userName } }, args)
  })
export const [olderBatches, olderMoves] = [older('lomu', BATCH_SAVED), older('buoclomu', BATCH_MOVED)]
