// Tables of the stages that are saved without a network arrive hours later. They bring along what they were made from, so
// that only their changes go over what others entered meanwhile.
//
//   const late = changesTo(record, data)       // on the device: the values that `data` changes, and what stood there
//   laidOver(stored, arrived(stored, late))    // when they arrive: the fields as they are to be
import type { DryingTrolley, FilledTrolley, LineRecord, RolledTrough, TemperatureRow } from '#records/line-records'
import { countsOf } from '#sanxuat/crumbing/core/crumbing-plan'
import { readingStart } from '#sanxuat/drying/core/oven-log'
import { rollingsInOrder } from '#sanxuat/rolling/core/rolling-plan'
import { fieldAt, withFields } from '#utils/documents/field-at'
import { keyedRows } from '#utils/together/merge'
import { showNumber } from '#utils/numbers'

type Members = Record<string, unknown>

const isNone = (value: unknown) => value === undefined || value === null || value === ''
const isMembers = (value: unknown): value is Members =>
  !!value && typeof value === 'object' && !Array.isArray(value) && !(value instanceof Date)
/** Members come in any order. */
const inOneOrder = (value: Members) => Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)))
const textOf = (value: unknown) => JSON.stringify(value, (_, one: unknown) => (isMembers(one) ? inOneOrder(one) : one))
const same = (one: unknown, other: unknown) => (isNone(one) && isNone(other)) || textOf(one) === textOf(other)

/** Rows of these lists are known by a number of their own; of all others by what they hold. */
const keys: Record<string, (row: any) => unknown> = {
  canmuChannels: ({ muong }: RolledTrough) => muong,
  muongThung: ({ muong }: RolledTrough) => muong,
  trolleys: ({ trolleyNo, muongNo, fromBox, toBox }: FilledTrolley) =>
    [Number(trolleyNo), Number(muongNo), fromBox || '', toBox || ''].join(),
  trolleyDrying: ({ trolleyNo, date }: DryingTrolley) => (date ? `${date} ${trolleyNo}` : Number(trolleyNo)),
  tempLog: (row: TemperatureRow) => [row.date, readingStart(row)].join(),
  linkedBatches: ({ batchId }: { batchId: string }) => batchId,
}

/** The place of a trough and the end of its rolling follow from the rows beside it. */
const typed = (row: unknown) => (isMembers(row) ? { ...row, idx: null, tgKetThuc: null } : row)

/** Which one stays of a value that two have changed, each in another way. */
export type Choose = (mine: unknown, stored: unknown, name: string, row?: Members) => unknown

/** What somebody made of a value since `before`, on top of what is stored now. */
function merged(name: string, before: unknown, mine: unknown, stored: unknown, choose: Choose, row?: Members): unknown {
  if (same(mine, before)) return stored
  if (same(stored, before) || same(stored, mine)) return mine
  if (name === 'currentStage') return stored // others have moved the sheet on
  if (Array.isArray(mine) && Array.isArray(stored)) {
    const [old, now, theirs] = keyedRows({ shown: before, mine, stored }, keys[name])
    return [...new Set([...theirs.keys(), ...now.keys()])].flatMap((key) => {
      if (now.has(key) && theirs.has(key))
        return [merged('', old.get(key), now.get(key), theirs.get(key), choose, now.get(key) as Members)]
      // One took it out: it stays if the other one has changed it since.
      const row = now.get(key) ?? theirs.get(key)
      return old.has(key) && same(typed(old.get(key)), typed(row)) ? [] : [row]
    })
  }
  if (!isMembers(mine) || !isMembers(stored)) return choose(mine, stored, name, row)
  const old = isMembers(before) ? before : {}
  const names = new Set([...Object.keys(stored), ...Object.keys(mine)])
  return Object.fromEntries(
    [...names].flatMap((one) => {
      const value = merged(one, old[one], mine[one], stored[one], choose, row)
      return value === undefined ? [] : [[one, value]]
    }),
  )
}

export interface LateChanges {
  /** By path: "stageData.say.tempLog". */
  fields: Record<string, unknown>
  madeFrom: NonNullable<LineRecord['madeFrom']>
}

/** Value by value: whole stages hold times of the store's own, which the device cannot keep. */
export function changesTo(record: object | undefined, data: object): LateChanges {
  const late: LateChanges = { fields: {}, madeFrom: [] }
  const note = (field: string, before: unknown, mine: unknown) => {
    if (isMembers(mine) && (isMembers(before) || isNone(before)))
      for (const name of new Set([...Object.keys(before ?? {}), ...Object.keys(mine)]))
        note(`${field}.${name}`, (before as Members | undefined)?.[name], mine[name])
    else if (!same(before, mine)) {
      late.fields[field] = mine ?? undefined
      late.madeFrom.push({ field, before: before ?? null })
    }
  }
  for (const [field, mine] of Object.entries(data)) note(field, fieldAt(record, field), mine)
  return late
}

/** The record as it would be if nobody else had written. */
export const withLateChanges = (stored: LineRecord, { fields, madeFrom }: LateChanges): LineRecord => ({
  ...withFields(stored, fields),
  madeFrom,
})

/** What arrives was entered before the stage was last stored. */
function isOlder(stored: LineRecord, arrived: LineRecord, field: string) {
  const [, stage = ''] = field.split('.')
  const [now, then] = [stored, arrived].map((record) => fieldAt(record, `stageData.${stage}.updatedAt`))
  return typeof now === 'string' && typeof then === 'string' && then < now
}

/** By path. Empty when nobody else has written these fields. As a rule the last entry of a value stays. */
export function laidOver(stored: LineRecord, next: LineRecord, choose?: Choose): Record<string, unknown> {
  const changes = Object.fromEntries(
    (next.madeFrom ?? []).flatMap(({ field, before }) => {
      const [mine, theirs] = [fieldAt(next, field), fieldAt(stored, field)]
      const last: Choose = (own, other) => (isOlder(stored, next, field) ? other : own)
      return same(before, theirs) || same(mine, theirs)
        ? []
        : [[field, merged(field.split('.').at(-1)!, before, mine, theirs, choose ?? last)]]
    }),
  )
  return withFollowUps(withOneCount(changes, stored, next), next)
}

const [ROLLED, FILLED, COUNTS] = [
  'canmu.params.canmuChannels',
  'taohat.params.trolleys',
  'taohat.params.muongThung',
].map((path) => `stageData.${path}`) as [string, string, string]

/**
 * Two have typed how many trolleys the troughs fill, each in another way: of each trough those trolleys stay whose number
 * stays. Of two that fit, those of whoever is right about more troughs: his numbers follow each other.
 */
function withOneCount(changes: Record<string, unknown>, stored: LineRecord, next: LineRecord) {
  const [all, counts] = [changes[FILLED], changes[COUNTS]] as [FilledTrolley[]?, Count[]?]
  if (!Array.isArray(all) || !Array.isArray(counts)) return changes
  const isOf = (count: Count) => (one: FilledTrolley) => Number(one.muongNo) === Number(count.muong)
  const fits = (rows: readonly FilledTrolley[]) => (count: Count) => rows.filter(isOf(count)).length === count.soThung
  const right = (rows: readonly FilledTrolley[]) => counts.filter(fits(rows)).length
  const typed = [stored, next].map((one) => (fieldAt(one, FILLED) ?? []) as FilledTrolley[])
  typed.sort((one, other) => right(other) - right(one))
  let rows = all
  for (const count of counts) {
    const kept = fits(all)(count) ? undefined : typed.find((one) => fits(one)(count))
    if (kept) rows = [...rows.filter((one) => !isOf(count)(one)), ...kept.filter(isOf(count))]
  }
  return { ...changes, [FILLED]: [...rows].sort((a, b) => Number(a.trolleyNo) - Number(b.trolleyNo)) }
}
type Count = { muong: number; soThung: number }

/** What is told by the rows as they are now. */
function withFollowUps(changes: Record<string, unknown>, next: LineRecord) {
  const all = { ...changes }
  const holder = (path: string) => Object.keys(changes).find((field) => `${path}.`.startsWith(`${field}.`))
  const now = withFields(next, changes)
  const set = (path: string, value: unknown) => {
    const field = holder(path) ?? path
    all[field] = field === path ? value : withFields(all[field] as object, { [path.slice(field.length + 1)]: value })
  }
  const numbers = [...(now.muongNumbers ?? [])].sort((a, b) => a - b)
  if (changes.muongNumbers) all.muongNumbers = numbers
  if (changes.linkedBatches)
    all.linkedBatches = now.linkedBatches?.map((link) => ({ ...link, muongs: [...link.muongs].sort((a, b) => a - b) }))
  const rolled = fieldAt(now, ROLLED) as (RolledTrough & { muong: number })[] | undefined
  if (rolled && holder(ROLLED)) set(ROLLED, rollingsInOrder(rolled, numbers, next.shift ?? ''))
  const filled = fieldAt(now, FILLED) as FilledTrolley[] | undefined
  if (filled && holder(FILLED)) set(COUNTS, countsOf(filled))
  for (const [field, value] of Object.entries(changes))
    if (field.endsWith('.trolleyDrying') && Array.isArray(value))
      all[field] = [...(value as DryingTrolley[])].sort(byNumber)
  return all
}
const byNumber = (one: DryingTrolley, other: DryingTrolley) =>
  (one.date ?? '').localeCompare(other.date ?? '') || Number(one.trolleyNo) - Number(other.trolleyNo)

export const valueText = (value: unknown) => (typeof value === 'number' ? showNumber(value) : String(value ?? 'trống'))
/** A value that two have entered, each in another way. */
export const conflictText = (name: string, mine: unknown, theirs: unknown) =>
  `${name}: ${valueText(theirs)} (bạn nhập ${valueText(mine)})`
