// Tables of the stages that are saved without a network arrive hours later, as whole lists. They bring along what they were
// made from, so that the server lays only their changes over what others entered meanwhile.
//
//   withOrigin(data, record)      // on the device: the fields to write, with what stood there
//   laidOver(stored, arrived)     // on the server: the fields as they are to be
import type { DryingTrolley, FilledTrolley, LineRecord, RolledTrough, TemperatureRow } from '#records/line-records'
import type { StageEntry } from '#records/production-stages'
import { countsOf } from '#sanxuat/crumbing/core/crumbing-plan'
import { inOrder } from '#sanxuat/rolling/core/rolling-plan'

type Members = Record<string, unknown>

const isNone = (value: unknown) => value === undefined || value === null || value === ''
const isMembers = (value: unknown): value is Members =>
  !!value && typeof value === 'object' && !Array.isArray(value) && !(value instanceof Date)
/** Members come in any order. */
const inOneOrder = (value: Members) => Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)))
const textOf = (value: unknown) => JSON.stringify(value, (_, one: unknown) => (isMembers(one) ? inOneOrder(one) : one))
const same = (one: unknown, other: unknown) => (isNone(one) && isNone(other)) || textOf(one) === textOf(other)

const at = (record: object, field: string) =>
  field.split('.').reduce<unknown>((value, name) => (isMembers(value) ? value[name] : undefined), record)

/** Rows of these lists are known by a number of their own; of all others by everything in them. */
const keys: Record<string, (row: any) => unknown> = {
  canmuChannels: ({ muong }: RolledTrough) => muong,
  muongThung: ({ muong }: RolledTrough) => muong,
  trolleys: ({ trolleyNo, muongNo, fromBox, toBox }: FilledTrolley) =>
    [Number(trolleyNo), Number(muongNo), fromBox || '', toBox || ''].join(),
  trolleyDrying: ({ trolleyNo }: DryingTrolley) => Number(trolleyNo),
  tempLog: ({ date, from, time }: TemperatureRow) => [date, from ?? time].join(),
  linkedBatches: ({ batchId }: { batchId: string }) => batchId,
}

/** What somebody made of a value since `before`, on top of what is stored now. Of a cell that both changed the last entry stays. */
function merged(name: string, before: unknown, mine: unknown, stored: unknown, isOlder: boolean): unknown {
  if (same(mine, before)) return stored
  if (same(stored, before)) return mine
  if (name === 'currentStage') return stored // others have moved the sheet on
  if (Array.isArray(mine) && Array.isArray(stored)) {
    const keyOf = keys[name] ?? ((row: unknown) => row)
    const byKey = (list: unknown) =>
      new Map((Array.isArray(list) ? list : []).map((row): [string, unknown] => [textOf(keyOf(row)), row]))
    const [old, now, theirs] = [byKey(before), byKey(mine), byKey(stored)]
    return [...new Set([...theirs.keys(), ...now.keys()])].flatMap((key) => {
      if (now.has(key) && theirs.has(key)) return [merged('', old.get(key), now.get(key), theirs.get(key), isOlder)]
      // One took it out: it stays if the other one has changed it since.
      const row = now.get(key) ?? theirs.get(key)
      return old.has(key) && same(old.get(key), row) ? [] : [row]
    })
  }
  if (!isMembers(mine) || !isMembers(stored)) return isOlder ? stored : mine
  const old = isMembers(before) ? before : {}
  const names = new Set([...Object.keys(stored), ...Object.keys(mine)])
  return Object.fromEntries(
    [...names].flatMap((one) => {
      const value = merged(one, old[one], mine[one], stored[one], isOlder)
      return value === undefined ? [] : [[one, value]]
    }),
  )
}

export const withOrigin = <Data extends object>(data: Data, record: LineRecord): Data => ({
  ...data,
  madeFrom: Object.entries(data).flatMap(([field, value]) =>
    field !== 'timeline' && (field === 'currentStage' || typeof value === 'object')
      ? { field, before: at(record, field) ?? null }
      : [],
  ),
})

/** What arrives was entered before the stage was last stored. */
function isOlder(stored: LineRecord, arrived: LineRecord, field: string) {
  const [, stage = ''] = field.split('.')
  const [now, then] = [stored, arrived].map((record) => at(record, `stageData.${stage}.updatedAt`))
  return typeof now === 'string' && typeof then === 'string' && then < now
}

/** By path. Empty when nobody else has written these fields. */
export function laidOver(stored: LineRecord, arrived: LineRecord): Record<string, unknown> {
  const changes = Object.fromEntries(
    (arrived.madeFrom ?? []).flatMap(({ field, before }) => {
      const [mine, theirs] = [at(arrived, field), at(stored, field)]
      const name = field.split('.').at(-1)!
      return same(before, theirs) || same(mine, theirs)
        ? []
        : [[field, merged(name, before, mine, theirs, isOlder(stored, arrived, field))]]
    }),
  )
  return { ...changes, ...followUps(changes, arrived) }
}

/** What is told by the rows as they are now. */
function followUps(changes: Record<string, unknown>, { muongNumbers = [], shift = '' }: LineRecord) {
  const next: Record<string, unknown> = {}
  const numbers = [...((changes.muongNumbers as number[] | undefined) ?? muongNumbers)].sort((a, b) => a - b)
  if (changes.muongNumbers) next.muongNumbers = numbers
  const { 'stageData.canmu': canmu, 'stageData.taohat': taohat } = changes as Record<string, StageEntry | undefined>
  const rolled = canmu?.params?.canmuChannels as (RolledTrough & { muong: number })[] | undefined
  if (rolled)
    next['stageData.canmu'] = { ...canmu, params: { ...canmu!.params, canmuChannels: inOrder(rolled, numbers, shift) } }
  const filled = taohat?.params?.trolleys as FilledTrolley[] | undefined
  if (filled?.length)
    next['stageData.taohat'] = { ...taohat, params: { ...taohat!.params, muongThung: countsOf(filled) } }
  for (const [field, value] of Object.entries(changes))
    if (field.endsWith('.trolleyDrying') && Array.isArray(value))
      next[field] = [...(value as DryingTrolley[])].sort((a, b) => Number(a.trolleyNo) - Number(b.trolleyNo))
  return next
}
