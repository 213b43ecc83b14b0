// What the form of a line record stores: only what was changed in it, on top of what other machines stored meanwhile.
import { withFields } from '#utils/documents/field-at'
import { BLENDING } from '#records/blending'
import { LINE_RECORDS, type LineRecord, type RolledTrough } from '#records/line-records'
import type { StageParams } from '#records/production-stages'
import { refilledFields } from '#sanxuat/crumbing/core/crumbing-plan'
import { SxPerm } from '#sanxuat/perm'
import { me } from '#utils/me'
import { LineRecordProcessor } from './line-record-processor'
import { timelineEntry } from '#sanxuat/timeline'
import type { CollectedRows, StoredStage, StageRows } from '#sanxuat/processing/form-rows'
import { mineStays } from '#utils/together/both-told'
import { arrayUnion, collection, db, doc } from '#utils/db'
import { merge, isEqual } from '#utils/together/merge'
import { notify } from '#utils/notify'
import { whileThere } from '#utils/offline/outbox'
import { parameterLabel } from '#sanxuat/core/parameters'
import { lateSheet } from '#sanxuat/processing/table-saving'
import { typedEntry } from '#components/forms/held-records'
import { thisMoment } from '#utils/dates'
import { withLateChanges, changesTo, conflictText, laidOver } from './core/late-changes'
import { trolleyFault } from './core/late-trolleys'
import { derivedFields, lateSheets, rowName } from './late-sheets'

export interface StageSheet {
  stage: string
  /** The parameters in the fields of the stage, and of which fields there are. */
  params: StageParams
  fields: readonly string[]
  rows: readonly { rows: StageRows; collected: CollectedRows }[]
  shift: Partial<StoredStage>
}

const isNone = (value: unknown) => value === '' || value === null || value === undefined

type Both = (words: string) => void

/** Places, ends and days follow from what was typed. */
const typedIn = (row: object | undefined) =>
  Object.entries(row ?? {})
    .filter(
      ([name, value]) =>
        !isNone(value) && !/^(idx|tgKetThuc|canDate|muongNos|ngaySanXuat|raLoCa|date.*|.*Abs)$/.test(name),
    )
    .sort(([a], [b]) => (a < b ? -1 : 1))

/**
 * Rows changed or removed here go over the stored ones; all others stay as they are stored. `both` hears where somebody else
 * has entered other values meanwhile.
 */
export function mergeRows(
  opened: unknown,
  mine: unknown,
  stored: unknown,
  keyOf: (row: any) => unknown,
  both?: Both,
): unknown {
  const byKey = (list: unknown) => new Map((Array.isArray(list) ? list : []).map((row) => [String(keyOf(row)), row]))
  const [before, now, theirs] = [byKey(opened), byKey(mine), byKey(stored)]
  if (isEqual([...before], [...theirs])) return mine
  const changed = (key: string) => !isEqual(before.get(key), now.get(key))
  // Two machines may have begun the same row; an empty text where nothing was is no change.
  const withMine = (key: string, row: object) => {
    const old = before.get(key) ?? {}
    const own = Object.entries<unknown>(now.get(key)).map(([name, value]) => [
      name,
      isNone(value) && isNone(old[name]) ? old[name] : value,
    ])
    const versions = { shown: old as object, mine: Object.fromEntries(own), stored: row }
    return merge(versions, {
      both(name, { mine: entered, stored: theirs }) {
        if (!derivedFields.test(name) && typeof theirs !== 'object')
          both?.(conflictText(rowName(row, name), entered, theirs))
      },
    })
  }
  // Taken out here, and corrected elsewhere since: it stays.
  const isAsSeen = (key: string, row: object) => isEqual(typedIn(before.get(key)), typedIn(row))
  const kept = [...theirs].flatMap(([key, row]) => {
    if (!changed(key)) return [row]
    return now.has(key) ? [withMine(key, row)] : isAsSeen(key, row) ? [] : [row]
  })
  return [...kept, ...[...now].filter(([key]) => !theirs.has(key) && changed(key)).map(([, row]) => row)]
}

/** What was typed into a table that held `shown`, on top of what it holds by now. */
export function typedOver(
  table: StageRows,
  shown: CollectedRows,
  mine: CollectedRows,
  now: CollectedRows,
  both: Both,
): CollectedRows {
  const over = (before: Record<string, unknown> = {}, typed: Record<string, unknown> = {}, here: object = {}) =>
    Object.fromEntries(
      Object.entries({ ...here, ...typed }).map(([name, value]) => {
        const [theirs, keyOf] = [(here as Record<string, unknown>)[name], table.shared?.[name]]
        if (!(name in typed) || isEqual(value, before[name])) return [name, theirs]
        return [name, keyOf ? mergeRows(before[name], value, theirs, keyOf, both) : value]
      }),
    )
  const [{ params: was, ...old }, { params, ...beside }, { params: stored, ...rest }] = [shown, mine, now]
  return { ...over(old, beside, rest), params: over(was, params, stored) }
}

/** The changes of one value each, against the entry with which the stage was opened. */
function changesOf(
  { params, fields, rows, shift }: StageSheet,
  opened: StoredStage | undefined,
  stored: StoredStage | undefined,
  both: Both,
) {
  const nowParams: StageParams = Object.fromEntries(fields.map((id) => [id, params[id]]))
  const beside: Record<string, unknown> = { ...shift }
  const keys: Record<string, (row: any) => unknown> = {}
  const tidy: Record<string, (rows: any) => unknown> = {}
  for (const { rows: table, collected } of rows) {
    const { params: more, ...entry } = collected
    Object.assign(nowParams, more)
    Object.assign(beside, entry)
    Object.assign(keys, table.shared)
    Object.assign(tidy, table.merged)
  }
  const merged: StageParams = { ...stored?.params }
  const changed: string[] = []
  const change = (key: string, now: unknown, before: unknown, theirs: unknown, write: (value: unknown) => void) => {
    if (isEqual(now, before)) return
    changed.push(key)
    const rows = keys[key] ? mergeRows(before, now, theirs, keys[key]!, both) : now
    if (fields.includes(key) && !isEqual(theirs, before) && !isEqual(theirs, now))
      both(conflictText(parameterLabel(key), now, theirs))
    write(rows !== now && tidy[key] ? tidy[key]!(rows) : rows)
  }
  for (const [key, now] of Object.entries(nowParams))
    change(key, now, opened?.params?.[key], merged[key], (value) => {
      if (value === undefined || value === null) delete merged[key]
      else merged[key] = value
    })
  const entry: Record<string, unknown> = {}
  for (const [key, now] of Object.entries(beside))
    change(key, now, opened?.[key], stored?.[key], (value) => (entry[key] = value ?? null))
  return { entry: { ...entry, params: merged }, changed }
}

/** The entry as the form shows it after it was stored: others' changes are not in its fields, and the next save keeps them. */
export function shownEntry({ params, fields, rows, shift }: StageSheet, stored: StoredStage | undefined): StoredStage {
  const shown: StoredStage = { ...stored, ...shift, params: { ...stored?.params } }
  for (const id of fields) shown.params![id] = params[id]
  for (const { collected } of rows) {
    const { params: more, ...beside } = collected
    Object.assign(shown.params!, more)
    Object.assign(shown, beside)
  }
  // The tables go on changing their rows.
  return JSON.parse(JSON.stringify(shown)) as StoredStage
}

/** Another machine may have given the record a trough since the form was opened. */
function troughsOver(stored: LineRecord | undefined, opened: LineRecord | undefined, head: Partial<LineRecord>) {
  const { muongNumbers, linkedBatches } = head
  if (!stored || !opened || !muongNumbers) return {}
  return laidOver(
    stored,
    withLateChanges(stored, changesTo(opened, { muongNumbers, ...(linkedBatches && { linkedBatches }) })),
  )
}

/** How a save does not fit what stands in the sheet; '' when it does. */
function faultOf(stored: LineRecord, { timeline: _history, ...fields }: Record<string, unknown>) {
  const next = withFields(stored, fields)
  const left = (stored.muongNumbers ?? []).filter((trough) => !next.muongNumbers?.includes(trough))
  const rolled = next.stageData?.canmu?.params?.canmuChannels ?? []
  const [gone] = rolled.filter(({ muong, tgBatDau }) => tgBatDau && left.includes(Number(muong)))
  if (gone) return `Máy khác vừa nhập giờ cán của mương ${gone.muong}, mà bạn bỏ mương này. Mở lại phiếu để xem.`
  return trolleyFault(changesTo(stored, fields), stored, next, [])
}

/** A new record has its id before it is stored: a second try stores the same one. */
export const newRecordId = () => doc(collection(db, LINE_RECORDS)).id

/**
 * `head`: the fields of a new record, or those that were changed. `compartment`: what the record takes with it. False while it
 * waits on the device; what the records share of the oven's day then follows from theirs.
 */
export async function storeLineRecord(
  id: string,
  opened: LineRecord | undefined,
  head: Partial<LineRecord>,
  stages: readonly StageSheet[],
  together: readonly NonNullable<StageRows['together']>[] = [],
  compartment = '',
): Promise<boolean> {
  const user = me.record
  const ref = doc(db, LINE_RECORDS, id)
  const updatedAt = thisMoment().toISOString()
  const entryOf = (record: LineRecord | undefined, stage: string) =>
    (record?.stageData as Record<string, StoredStage> | undefined)?.[stage]
  const dataOver = (stored: LineRecord | undefined, both: Both) => {
    const written = stages.map((one) => {
      const { entry, changed } = changesOf(one, entryOf(opened, one.stage), entryOf(stored, one.stage), both)
      const by = { updatedBy: user?.id ?? null, updatedByName: me.name }
      return { stage: one.stage, changed, entry: { ...entry, updatedAt, ...by } }
    })
    const [main] = stages
    const changedParams = written.flatMap(({ changed }) => changed)
    // By its time the record tells whether this has arrived.
    const history = {
      ...timelineEntry(stored ? 'stage_saved' : 'record_created', main?.stage, { changedParams }),
      timestamp: updatedAt,
    }
    const stageData = stored
      ? Object.fromEntries(
          written.flatMap(({ stage, entry }) =>
            Object.entries(entry).map(([key, value]) => [`stageData.${stage}.${key}`, value]),
          ),
        )
      : { stageData: Object.fromEntries(written.map(({ stage, entry }) => [stage, entry])) }
    const rolled = written.find(({ stage }) => stage === 'canmu')?.entry.params.canmuChannels as
      | RolledTrough[]
      | undefined
    const crumbs =
      stored && rolled && !written.some(({ stage }) => stage === 'taohat') && SxPerm.can('mes', 'edit', 'taohat')
    return {
      ...head,
      ...troughsOver(stored, opened, head),
      ...stageData,
      ...(crumbs && refilledFields(stored, rolled)),
      timeline: stored ? arrayUnion(history) : [history],
    }
  }
  let said: string[] = []
  const there = await whileThere(async (transaction) => {
    said = []
    const stored = (await transaction.get(ref)).data() as LineRecord | undefined
    if (opened && (!stored || stored.deletedAt)) throw new Error('Phiếu đã bị xóa trên máy khác.')
    const finish = await Promise.all(together.map((write) => write(transaction, id)))
    const data = dataOver(stored, (words) => said.push(words))
    const fault = stored && opened && faultOf(stored, data)
    // What did not fit when the form was opened is for other checks to judge.
    if (
      fault &&
      fault !==
        faultOf(
          opened,
          dataOver(opened, () => {}),
        )
    )
      throw new Error(fault)
    await LineRecordProcessor.saveRecord(data, stored ? id : null, user, { transaction, id })
    for (const write of finish) write()
  })
  if (there) {
    if (said.length) notify(mineStays(said), 'warning')
    return true
  }
  const { form, how } = typedEntry()
  const sheets = [
    lateSheet(
      id,
      dataOver(opened, () => {}),
      opened,
    ),
  ]
  if (compartment) sheets.push(lateSheet(compartment, { status: 'processing' }, { status: 'full' }, BLENDING))
  return lateSheets.save({ table: '', day: '', cells: [], by: user?.id ?? null, sheets, form }, how)
}
