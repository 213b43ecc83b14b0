// What the saves of the entry tables have in common: the sheets as they are stored at that moment, the stage of a sheet, and
// what a save had to leave undone.
import { drawNow, redraw } from '#components/screens'
import { LINE_RECORDS, type LineRecord } from '#records/line-records'
import type { ProductionBatch } from '#records/production-batches'
import type { LineStage, StageParams } from '#records/production-stages'
import { mineStays } from '#utils/together/both-told'
import { changesTo, conflictText } from '#sanxuat/lines/core/late-changes'
import type { LateSheet } from '#sanxuat/lines/late-sheets'
import { LineRecordProcessor } from '#sanxuat/lines/line-record-processor'
import { thisMoment } from '#utils/dates'
import { collection, db, doc, listChanges } from '#utils/db'
import { me } from '#utils/me'
import { type MessageType, notify } from '#utils/notify'
import { whileThere } from '#utils/offline/outbox'
import { type DayEntries, type EntrySheet, holdSheets } from './day-entries'
import { daySheets, putSheets, takeOthers } from './day-sheets'

/** The stage of a sheet with these parameters over the stored ones; null takes one away. */
export function stageWith(record: LineRecord | undefined, stage: LineStage, changes: StageParams) {
  const stored = record?.stageData?.[stage]
  const params: StageParams = { ...stored?.params, ...changes }
  for (const [key, value] of Object.entries(changes)) if (value === null) delete params[key]
  const updatedAt = thisMoment().toISOString()
  return { ...stored, params, updatedAt, updatedBy: me.id || null, updatedByName: me.name }
}

/** What the last save of a day left undone stands beside its button; the message only points there. */
export function saveReport(typed: DayEntries) {
  const left = new WeakMap<EntrySheet, readonly string[]>()
  const troubles = () => left.get(typed()) ?? []
  return {
    troubles,
    leave: (what: readonly string[]) => void left.set(typed(), what),
    say: (message: string, type: MessageType) => {
      const partly = message ? 'warning' : 'error' // saving again would only repeat what is done
      if (troubles().length) notify(`${message || 'Chưa lưu được.'} Xem ghi chú cạnh nút lưu.`, partly)
      else notify(message, type)
      redraw()
    },
  }
}

/** What is to be written, for `holdSheets`; without a `record` a new one. */
export function lateSheet(id: string, data: Record<string, any>, record?: object, collection?: string): LateSheet {
  const { timeline, ...fields } = data
  const history = Array.isArray(timeline) ? timeline : (listChanges.get(timeline)?.added ?? [])
  const { recordCode, batchNo } = { ...data, ...record } as Partial<LineRecord & ProductionBatch>
  return { collection, id, name: recordCode || batchNo || id, isNew: !record, history, ...changesTo(record, fields) }
}

/** One sentence, where somebody else has stored other values since this person typed, and none else. `open`: rows left out. */
export function enteredByBoth(typed: DayEntries, open?: Pick<ReadonlySet<string>, 'has'>): string[] {
  drawNow() // the cells tell what is stored by now
  const both = typed().enteredByBoth(open)
  const said = both.map(({ label, text, stored }) => conflictText(label, text || null, stored || null))
  return said.length ? [mineStays(said)] : []
}

export interface SheetWrite {
  data: Record<string, unknown>
  /** Of a new sheet: the same on every machine, so that two that begin one at the same moment make one. */
  newId?: string
  /** Of a stored one. */
  id?: string
}

/** The list brings what a transaction wrote a moment later: until then the cells keep what was typed. */
export async function whenListed(ids: readonly string[], stage: LineStage, since: string) {
  const isBack = (id: string) =>
    daySheets().some((record) => record.id === id && (record.stageData?.[stage]?.updatedAt ?? '') >= since)
  for (let tries = 40; tries && !ids.every(isBack); tries--) {
    await new Promise((done) => setTimeout(done, 50))
    takeOthers() // together with what others stored it may wait like theirs
  }
}

/**
 * Stores what `plan` makes of the day's sheets, all of it or nothing. It is asked for it when they are as the server has
 * them: what another machine saved a second ago stays. `done` is false while the changes wait on the device. `both`: where
 * somebody else entered the same since this person typed it.
 */
export async function storeSheets<Plan extends { writes: readonly SheetWrite[] }>(
  typed: DayEntries,
  stage: LineStage,
  concerned: (record: LineRecord) => boolean,
  plan: () => Plan,
): Promise<{ plan: Plan; done: boolean; both?: readonly string[] }> {
  let both: readonly string[] = []
  let now = plan()
  if (!now.writes.length) return { plan: now, done: true }
  const since = thisMoment().toISOString()
  const freshId = () => doc(collection(db, LINE_RECORDS)).id
  const written = await whileThere(async (transaction) => {
    const read = async (id: string): Promise<[string, LineRecord | undefined]> => {
      const data = (await transaction.get(doc(db, LINE_RECORDS, id))).data()
      return [id, data && ({ ...data, id } as LineRecord)]
    }
    const known = daySheets().filter(concerned)
    putSheets(await Promise.all(known.map(({ id }) => read(id))))
    both = enteredByBoth(typed)
    now = plan()
    const begun = () => now.writes.flatMap(({ newId }) => newId ?? [])
    const twins = new Map(await Promise.all(begun().map(read)))
    if ([...twins.values()].some((twin) => twin && !twin.deletedAt)) {
      putSheets([...twins])
      now = plan()
    }
    // A sheet in the bin keeps its id.
    const idOf = ({ newId }: SheetWrite) => (newId && twins.has(newId) && !twins.get(newId) ? newId : freshId())
    const ids = now.writes.map((one) => one.id ?? idOf(one))
    for (const [at, { data, id }] of now.writes.entries())
      await LineRecordProcessor.saveRecord(data, id, me.record, { transaction, id: ids[at]! })
    return ids
  })
  if (written) {
    await whenListed(written.result, stage, since)
    return { plan: now, done: true, both }
  }
  now = plan()
  const known = new Map(daySheets().map((record) => [record.id, record]))
  const late = now.writes.map(({ id, newId, data }) => lateSheet(id ?? newId ?? freshId(), data, known.get(id ?? '')))
  return { plan: now, done: await holdSheets(typed, late) }
}
