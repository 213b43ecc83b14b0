// Batches, line records and ovens: one record goes through the hands of all shifts, so the right is asked for what a write
// changes in it, stage by stage, as the tables and forms of the factory page do.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/services'
import { BLENDING } from '#records/blending'
import { COAGULUM_STORAGE, FROTH_FIELDS } from '#records/coagulum-storage'
import {
  type DryingStage,
  type DryingTrolley,
  LINE_RECORD_FIELDS,
  LINE_RECORDS,
  type LineRecord,
  type ShiftHandover,
} from '#records/line-records'
import { OVEN_DAY_FIELDS, OVEN_DAYS } from '#records/oven-days'
import { BALE_TYPES } from '#records/packaging'
import { BATCH_FIELDS, PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { USUAL_BALE } from '#records/rubber'
import { BATCH_STAGES, LINE_STAGES, type Stage, type StageParams, STAGES } from '#records/production-stages'
import { balesOf, wholeNumber } from '#sanxuat/bales/core/bales'
import { impossibleIn } from '#sanxuat/core/parameter-fields'
import { mergedStages } from '#sanxuat/core/stages'
import { laidOver } from '#sanxuat/lines/core/late-changes'
import { beganAt, dryingTrolleys } from '#sanxuat/lines/core/line-days'
import { showNumber, sum } from '#utils/numbers'
import { isFactoryAdmin, isPlaced, mayInFactory, mayOnTabs } from './factory-rights'
import { newEntries } from '#backend/rules/added'
import { signsLastChange } from '#backend/rules/authors'
import { dryIn } from './balance'
import { hasOwnTank, keepsPackedSheet, keepsPackedTrolleys, keepsRolledBatch, keepsUsedTroughs } from './factory-uses'
import { rollsOnce, staysAsBinned } from './factory-uses'
import { isSigned } from '#backend/sanluong/rules/garden'
import { isSlip } from '#sanxuat/core/surplus'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { changed, colleagues } from '#backend/rules/people'
import { holdsAll, insist } from '#backend/rules/refusal'

type Action = 'create' | 'edit' | 'delete'

const mayAt = (ask: Ask, stages: readonly unknown[], ...actions: Action[]) =>
  actions.some((action) => stages.some((stage) => !!stage && mayInFactory(ask, 'mes', action, String(stage))))

/** A new record is made with either right: tables make the sheets that they need. */
const mayEnter = (ask: Ask, ...stages: unknown[]) =>
  ask.doc ? mayAt(ask, stages, 'edit') : mayAt(ask, stages, 'edit', 'create')

const counts = new Set(
  'soBanhByCa soBanhByCaGhi soBanhThucTe soBanhManualCleared hoBanhExtra banhExtra baleTypeId hoChot hoChotAt hoChotBy'.split(
    ' ',
  ),
)
const ofDrying = new Set(['nganClosed', 'nganClosedAt', 'nganMoLaiAt', 'sayPurgeLog'])
/** They come with every change. */
const stamps = new Set(['updatedAt', 'updatedBy', 'timeline', 'madeFrom'])

const entriesOf = (record: Data | null) => (record?.stageData ?? {}) as Record<string, Data | undefined>
const changedEntries = ({ doc, next }: Ask) => changed({ doc: entriesOf(doc), next: entriesOf(next) })

/** Who entered, counted, completed and handed over, wherever the record says so. */
const ACCOUNTS = /^(userId|updatedBy|completedBy|boiId|by)$/
const accountsIn = (value: unknown): unknown[] =>
  value && typeof value === 'object'
    ? Object.entries(value).flatMap(([name, one]) => (ACCOUNTS.test(name) ? (one ?? []) : accountsIn(one)))
    : []
/** Each says so himself. A campaign takes over the counts of others of its compartment. */
function signsHimself(ask: Ask) {
  const { doc, next, caller, earlier } = ask
  const compartment = next?.storageCompartment
  const known = [doc, ...(compartment ? earlier(LINE_RECORDS, 'storageCompartment', '==', compartment) : [])]
  return newEntries(accountsIn(known), accountsIn(next)).every((id) => id === caller?.uid)
}

const handoversIn = (record: Data | null) =>
  Object.values(entriesOf(record)).flatMap((entry) => (entry?.shiftHandovers ?? []) as ShiftHandover[])
/** The history is only added to, and so is what shifts have handed over; what comes late is laid over that. */
const keepsHistory = ({ doc, next }: Ask) =>
  (!next || !!next.madeFrom || !newEntries(handoversIn(next), handoversIn(doc)).length) &&
  ['timeline', 'sayPurgeLog'].every((name) => {
    const [was, is] = [doc, next].map((one) => (one?.[name] ?? []) as unknown[]) as [unknown[], unknown[]]
    return !next || isDeepStrictEqual(is.slice(0, was.length), was)
  })

type Counts = Partial<ProductionBatch & LineRecord>
const extrasIn = ({ hoBanhExtra = [], banhExtra = [] }: Counts) =>
  [...hoBanhExtra, ...banhExtra].map(({ count }) => count)
/** More than any shift presses from one tank or compartment. */
const MOST_BALES = 5000
/** Trucks are typed in when their papers come, often after the bales are counted: only a digit too many shows here. */
function countsBales({ doc, next, get, after }: Ask) {
  const [was, is] = [doc ?? {}, next ?? {}] as [Counts, Counts]
  const counts = (one: Counts) => [...Object.values(one.soBanhByCa ?? {}), one.soBanhThucTe || 0, ...extrasIn(one)]
  const isCount = (one: unknown) => Number.isInteger(one) && Number(one) >= 0 && Number(one) <= MOST_BALES
  const known = counts(was)
  insist(
    counts(is).every((one) => known.includes(one) || isCount(one)),
    `Số bành: từ 0 đến ${MOST_BALES}`,
  )
  const bales = (one: Counts) => balesOf(one) + sum(extrasIn(one).map(wholeNumber))
  const tank = is.sourceTankId || is.storageCompartment
  if (!tank || bales(is) <= bales(was)) return true
  const dry = dryIn(after(`${BLENDING}/${tank}`))
  const kg = bales(is) * (Number(get(`${BALE_TYPES}/${is.baleTypeId || '-'}`)?.baleWeight) || USUAL_BALE)
  const words = `${showNumber(bales(is))} bành, mà hồ / ngăn chỉ có ${showNumber(dry ?? 0, 0)} kg khô: thừa một chữ số?`
  return insist(!isSlip(kg, [dry]), words)
}

/** What a closed tank gave is packed and reckoned with. */
const isOpen = ({ doc, next }: Ask) =>
  insist(
    !doc?.hoChot ||
      !next?.hoChot ||
      !changed({ doc, next }).some((name) => /^(hoBanhExtra|baleTypeId|soBanh)/.test(name)),
    'Hồ đã chốt: mở khóa hồ rồi mới sửa số bành.',
  )

/** The forms judge the same values. */
function isPossible(ask: Ask) {
  const { doc, next } = ask
  const entries = (next ? changedEntries(ask) : []).map((stage) =>
    [next, doc].map((one) => {
      const { params, trolleyDrying } = entriesOf(one)[stage] ?? {}
      return { ...(params as StageParams), ...(!!trolleyDrying && { trolleyDrying }) }
    }),
  )
  // Older batches have nothing else: who reads the others reads these, too.
  entries.push([next, doc].map((one) => (one?.techParams ?? {}) as StageParams))
  for (const [is, was] of entries) {
    const fault = impossibleIn(is, was)
    insist(!fault, `Không thể có: ${fault}`)
  }
  return true
}

/** Out of the bin and away for good: an administrator's. */
const mayWrite = (mayChange: (ask: Ask, field: string) => boolean) => (ask: Ask) =>
  isFactoryAdmin(ask) ||
  (!!ask.next &&
    !(ask.doc?.deletedAt && !ask.next.deletedAt) &&
    (['edit', 'create', 'delete'] as const).some((action) => mayOnTabs(ask, action, 'mes', 'donggoi')) &&
    changed(ask).every((field) => stamps.has(field) || mayChange(ask, field)))

/** Why a batch or a sheet is refused. */
const ofBoth = {
  'it is of a factory': isPlaced,
  'everybody signs for himself, and adds to its history': (ask: Ask) =>
    isSigned(ask) && (isFactoryAdmin(ask) || (signsHimself(ask) && keepsHistory(ask))),
  'what lies in the bin stays as it was': staysAsBinned,
  'its figures are possible': isPossible,
  'it counts no bales with a digit too many': countsBales,
  'a closed tank is opened before bales are counted anew': isOpen,
}

// ---- batches

const keepsBatch = holdsAll<Ask<ProductionBatch>>({
  'whoever works at its stages writes it': mayWrite((ask, field) => {
    const { doc, next } = ask
    if (field === 'deletedAt' || field === 'deletedBy') return mayAt(ask, [(doc ?? next)!.processStage], 'delete')
    if (counts.has(field)) return mayEnter(ask, 'epbanh')
    if (field === 'stageData') return changedEntries(ask).every((stage) => mayEnter(ask, stage))
    // A deleted line record gives its batches back.
    if (field === 'status' && doc && next!.status === 'taodong_done') return mayAt(ask, STAGES, 'edit', 'delete')
    // Older batches went on to rolling and drying themselves.
    return mayEnter(ask, ...BATCH_STAGES, doc?.processStage)
  }),
  ...ofBoth,
  'what is rolled or packed of it stays': keepsRolledBatch,
  'a tank makes one batch': hasOwnTank,
})

// ---- line records

/** What a factory does in one go is entered at one stage. */
function enteredAt(ask: Ask, stage: string): Stage[] {
  const { factory, product, linkedBatches } = (ask.doc ?? ask.next) as unknown as LineRecord
  const made = () => linkedBatches?.map(({ batchId }) => ask.get(`${PRODUCTION_BATCHES}/${batchId}`)?.product)
  if (stage === 'baogoi') return ['epbanh']
  if (stage !== 'taohat' && stage !== 'canmu') return []
  const merged = mergedStages(factory, String(product || made()?.find(Boolean) || ''))
  return [...(merged.mechanical ? (['say'] as const) : []), ...(merged.crumbing ? (['canmu'] as const) : [])]
}

const withoutTrolleys = (entry: Data | undefined) => ({
  ...entry,
  trolleyDrying: null,
  params: { ...(entry?.params as Data | undefined), trolleyDrying: null },
})
/** Trolleys that have been in the oven, without what they were filled with. */
const seenByOven = (entry: Data | null | undefined) =>
  dryingTrolleys({ stageData: { say: entry as DryingStage } })
    .filter(({ timeIn, timeOut }) => timeIn || timeOut)
    .map(({ muongNos: _troughs, xhTime: _filled, ...trolley }) => trolley)
const lacking = (list: readonly object[], other: readonly object[]) =>
  list.filter((one) => !other.some((same) => isDeepStrictEqual(one, same)))

/**
 * Crumbing fills the oven's list of trolleys, and empties it. What the oven has seen of one stays as it is; it may only go
 * with its troughs to another sheet of the same latex.
 */
function followsCrumbing(ask: Ask) {
  const [before, arrived] = [ask.doc, ask.next].map((one) => entriesOf(one).say)
  const [stored, next] = [ask.doc, ask.next] as unknown as [LineRecord | null, LineRecord]
  // What comes late is laid over the oven's list.
  const late = stored && next.madeFrom ? laidOver(stored, next)['stageData.say.trolleyDrying'] : undefined
  const after = late ? { ...arrived, trolleyDrying: late } : arrived
  if (!isDeepStrictEqual(withoutTrolleys(before), withoutTrolleys(after))) return false
  const [old, now] = [seenByOven(before), seenByOven(after)]
  const [gone, come] = [lacking(old, now), lacking(now, old)]
  if (!gone.length && !come.length) return true
  const others = ask.earlier(LINE_RECORDS, 'taodongDate', '==', ask.next!.taodongDate).filter(({ id }) => id !== ask.id)
  const elsewhere = (records: readonly (Data | null)[]): DryingTrolley[] =>
    records.flatMap((one) => seenByOven(entriesOf(one).say))
  return (
    !lacking(come, elsewhere(others)).length &&
    !lacking(gone, elsewhere(others.map(({ id }) => ask.after(`${LINE_RECORDS}/${String(id)}`)))).length
  )
}

const completion = new Set(['completedAt', 'completedBy', 'completedByName'])

function mayChangeStage(ask: Ask, stage: string) {
  if (mayEnter(ask, stage, ...enteredAt(ask, stage))) return true
  const [doc, next] = [entriesOf(ask.doc)[stage] ?? {}, entriesOf(ask.next)[stage] ?? {}]
  // A record may be completed from any stage, and then is so at the last one.
  if (changed({ doc, next }).every((field) => completion.has(field))) return mayEnter(ask, ask.doc?.currentStage)
  return stage === 'say' && mayEnter(ask, 'taohat') && followsCrumbing(ask)
}

/** Of which line, shift and day a sheet is, says the stage that began it; which troughs it takes, rolling, too. */
const head = new Set(['productionLine', 'lineGroup', 'shift', 'date', 'shiftStartDate', 'taodongDate', 'recordCode'])
const troughs = new Set(['muongNumbers', 'linkedBatches'])

const keepsSheet = holdsAll<Ask<LineRecord>>({
  'whoever works at its stages writes it': mayWrite((ask, field) => {
    const { doc, next } = ask
    if (field === 'deletedAt' || field === 'deletedBy') return mayAt(ask, LINE_STAGES, 'delete')
    if (counts.has(field)) return mayEnter(ask, 'epbanh')
    if (ofDrying.has(field)) return mayEnter(ask, 'say')
    if (field === 'stageData') return changedEntries(ask).every((stage) => mayChangeStage(ask, stage))
    // Whoever enters the first figures of a stage brings the record there.
    if (field === 'currentStage' || field === 'status') return mayEnter(ask, doc?.currentStage, next!.currentStage)
    const begun = beganAt(doc as LineRecord | null)
    if (begun && head.has(field)) return mayEnter(ask, begun, ...enteredAt(ask, begun))
    if (doc && troughs.has(field)) return mayEnter(ask, 'canmu', begun, ...enteredAt(ask, 'canmu'))
    return mayEnter(ask, ...LINE_STAGES)
  }),
  ...ofBoth,
  'a trough is rolled once, and stays where it was worked': (ask) => rollsOnce(ask) && keepsUsedTroughs(ask),
  'a trolley that lots name stays': keepsPackedTrolleys,
  'what lots are packed from stays': keepsPackedSheet,
})

/** Kept beside the records, and never deleted by those who enter them. */
const beside = (stages: readonly Stage[], ...actions: Action[]): Rule => ({
  read: colleagues,
  write: (ask) => isFactoryAdmin(ask) || (!!ask.next && mayAt(ask, stages, ...actions) && signsLastChange(ask)),
})

export const rules: Rules = {
  [PRODUCTION_BATCHES]: { holds: BATCH_FIELDS, read: colleagues, write: keepsBatch },
  [LINE_RECORDS]: { holds: LINE_RECORD_FIELDS, read: colleagues, write: keepsSheet },
  // A batch brings its froth, also when it is deleted.
  [COAGULUM_STORAGE]: { holds: FROTH_FIELDS, ...beside(BATCH_STAGES, 'create', 'edit', 'delete') },
  [OVEN_DAYS]: { holds: OVEN_DAY_FIELDS, ...beside(['say'], 'create', 'edit') },
}
