// Batches, line records and ovens: one record goes through the hands of all shifts, so the right is asked for what a write
// changes in it, stage by stage, as the tables and forms of the factory page do.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/services'
import { BLENDING } from '#records/blending'
import { COAGULUM_STORAGE, coagulumStorageId, FROTH_HELD } from '#records/coagulum-storage'
import { isFactory, ovens } from '#records/factories'
import {
  type DryingStage,
  type DryingTrolley,
  LINE_RECORD_HELD,
  LINE_RECORDS,
  type LineRecord,
} from '#records/line-records'
import { OVEN_DAY_HELD, OVEN_DAYS, type OvenDay, ovenDayId } from '#records/oven-days'
import { BALE_TYPES } from '#records/packaging'
import { BATCH_HELD, PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { USUAL_BALE } from '#records/rubber'
import {
  BATCH_STAGES,
  type CountedBy,
  type ExtraBales,
  LINE_STAGES,
  type Stage,
  type StageParams,
  STAGES,
  type TimelineEntry,
} from '#records/production-stages'
import { balesOf, wholeNumber } from '#sanxuat/bales/core/bales'
import { splitKey } from '#sanxuat/bales/core/tank-balance'
import { intoChannel } from '#sanxuat/batches/core/batch-params'
import { impossibleIn } from '#sanxuat/core/parameter-fields'
import { mergedStages } from '#sanxuat/core/stages'
import { laidOver } from '#sanxuat/lines/core/late-changes'
import { beganAt, dryingTrolleys } from '#sanxuat/lines/core/line-days'
import { batchDay } from '#sanxuat/rolling/core/troughs'
import { addDays, today } from '#utils/dates'
import { showNumber, sum } from '#utils/numbers'
import { isFactoryAdmin, isPlaced, mayInFactory, mayOnTabs } from './factory-rights'
import { signs, signsLastChange } from '#backend/rules/authors'
import { dryIn, isSlip } from './balance'
import { hasOwnTank, keepsPackedSheet, keepsPackedTrolleys, keepsRolledBatch, keepsUsedTroughs } from './factory-uses'
import { driesOnce, rollsOnce, rollsOwnBatches, staysAsBinned } from './factory-uses'
import { isSigned } from '#backend/sanluong/rules/garden'
import { isMadeOfItsLatex } from './lot-stock'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { isNameOf } from '#backend/rules/names'
import { changed, staff } from '#backend/rules/people'
import { insist, noted } from '#backend/rules/refusal'

type Action = 'create' | 'edit' | 'delete'

const read = (ask: Ask) => !!staff(ask)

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

/** More than any shift presses from one tank or compartment. */
const MOST_BALES = 5000
/** Stock follows from the counts. */
function countsBales(ask: Ask) {
  const counts = (record: Data | null) => [
    ...Object.values((record?.soBanhByCa ?? {}) as object),
    ...[record?.soBanhThucTe ?? []].flat(),
    ...['hoBanhExtra', 'banhExtra'].flatMap((list) =>
      ((record?.[list] ?? []) as ExtraBales[]).map(({ count }) => count),
    ),
  ]
  const [old, now] = [ask.doc, ask.next].map((record) => Object.keys((record?.soBanhByCa ?? {}) as object)) as [
    string[],
    string[],
  ]
  // A device whose clock runs ahead at midnight counts tomorrow; older counts have the shift alone.
  const fresh = now.filter((key) => !old.includes(key))
  const early = fresh.find((key) => splitKey(key).day > addDays(today(), 1))
  insist(!early, `Chưa tới ca ${early}`)
  // A compartment's bales gather on one of its campaigns, which may be the later one.
  const made = ask.next?.storageCompartment ? '' : batchDay(ask.next ?? {})
  const past = fresh.find((key) => splitKey(key).day && splitKey(key).day < made)
  insist(!past, `Ca ${past}: hồ tạo đông sau ngày này`)
  const known = new Set(counts(ask.doc))
  const isCount = (bales: unknown) => Number.isInteger(bales) && Number(bales) >= 0 && Number(bales) <= MOST_BALES
  return insist(
    counts(ask.next).every((bales) => known.has(bales) || isCount(bales)),
    `Số bành: từ 0 đến ${MOST_BALES}`,
  )
}

type Counts = Pick<LineRecord, 'soBanhByCa' | 'soBanhByCaGhi' | 'banhExtra' | 'storageCompartment'> & {
  hoBanhExtra?: ExtraBales[]
}
/** Who counted bales says so himself, and nobody changes the number beside a colleague's name; a campaign takes over what others of its compartment held. */
function signsCounts(ask: Ask) {
  const [was, is] = [ask.doc, ask.next] as (Counts | null)[]
  const byShift = Object.entries(is?.soBanhByCaGhi ?? {})
  const lines = [...(is?.hoBanhExtra ?? []), ...(is?.banhExtra ?? [])]
  const stood = (record: Counts | null | undefined, one: CountedBy, shift = '') =>
    shift
      ? isDeepStrictEqual(record?.soBanhByCaGhi?.[shift], one) &&
        record?.soBanhByCa?.[shift] === is?.soBanhByCa?.[shift]
      : [...(record?.hoBanhExtra ?? []), ...(record?.banhExtra ?? [])].some((line) => isDeepStrictEqual(line, one))
  const strange = [
    ...byShift.map(([shift, one]) => [one, shift] as const),
    ...lines.map((one) => [one] as const),
  ].filter(([one, shift]) => (one.boi || one.boiId) && !stood(was, one, shift) && !signs(ask, one.boiId, one.boi))
  if (!strange.length) return true
  const compartment = is?.storageCompartment
  const others = compartment ? (ask.earlier(LINE_RECORDS, 'storageCompartment', '==', compartment) as Counts[]) : []
  const held = strange.every(([one, shift]) => others.some((record) => stood(record, one, shift)))
  return insist(held, 'Người ghi số bành không phải là bạn. Tải lại trang rồi ghi lần nữa.')
}

/** The way of the rubber names who entered and who completed a stage, and which shifts handed it over. */
function signsStages(ask: Ask) {
  const isMine = (was: Data, is: Data, id: string, name: string) =>
    (!is[id] || is[id] === was[id] || signs(ask, is[id])) &&
    (!is[name] || is[name] === was[name] || signs(ask, ask.caller?.uid, is[name]))
  const fits = changedEntries(ask).every((stage) => {
    const [was, is] = [ask.doc, ask.next].map((one) => entriesOf(one)[stage] ?? {}) as [Data, Data]
    const [old, now] = [was, is].map((one) => (one.shiftHandovers ?? []) as Data[]) as [Data[], Data[]]
    const added = now.filter((one) => !old.some((same) => isDeepStrictEqual(same, one)))
    return (
      isMine(was, is, 'updatedBy', 'updatedByName') &&
      isMine(was, is, 'completedBy', 'completedByName') &&
      added.every((one) => isMine({}, one, 'userId', 'userName')) &&
      old.every((one) => now.some((same) => isDeepStrictEqual(same, one)))
    )
  })
  return noted(fits, 'a stage in the name of somebody else')
}

/** Trucks are typed in when their papers come, often after the bales are counted: only a digit too many shows here. */
function isNoSlip({ doc, next, get, after }: Ask) {
  const bales = (record: Data | null) => {
    const { hoBanhExtra = [], banhExtra = [], ...batch } = (record ?? {}) as Partial<ProductionBatch & LineRecord>
    return balesOf(batch) + sum([...hoBanhExtra, ...banhExtra].map(({ count }) => wholeNumber(count)))
  }
  const tank = next?.sourceTankId || next?.storageCompartment
  if (!tank || bales(next) <= bales(doc)) return true
  const dry = dryIn(after(`${BLENDING}/${tank as string}`))
  const kg =
    bales(next) * (Number(get(`${BALE_TYPES}/${(next!.baleTypeId as string) || '-'}`)?.baleWeight) || USUAL_BALE)
  const words = `${showNumber(bales(next))} bành, mà hồ / ngăn chỉ có ${showNumber(dry ?? 0, 0)} kg khô: thừa một chữ số?`
  return insist(!isSlip(kg, [dry]), words)
}

/** What a closed tank gave is packed and reckoned with: it is opened before anybody counts anew, and closed in one's own name. */
function isOpen(ask: Ask) {
  const { doc, next, caller } = ask
  const by = next?.hoChotBy
  const isOwn = !by || by === doc?.hoChotBy || by === caller?.email || isNameOf(ask, caller?.uid, by)
  if (!noted(isOwn, 'a tank closed by somebody else')) return false
  if (!doc?.hoChot || !next?.hoChot) return true
  const touched = changed({ doc, next }).some((name) => /^(hoBanhExtra|baleTypeId|soBanh)/.test(name))
  return insist(!touched, 'Hồ đã chốt: mở khóa hồ rồi mới sửa số bành.')
}

type LogEntry = Partial<TimelineEntry> & { byName?: string }
/** The history is only added to, by everybody in his own name. */
function addsToHistory(ask: Ask) {
  const isMine = ({ userId, by, userName, byName }: LogEntry) => signs(ask, userId ?? by, userName ?? byName)
  const fits = ['timeline', 'sayPurgeLog'].every((name) => {
    const [was, is] = [ask.doc, ask.next].map((record) => record?.[name] ?? []) as [LogEntry[], LogEntry[]]
    return isDeepStrictEqual(is.slice(0, was.length), was) && is.slice(was.length).every(isMine)
  })
  return noted(fits, 'the history of somebody else')
}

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
const record = (mayChange: (ask: Ask, field: string) => boolean, keeps: (ask: Ask) => boolean): Rule => ({
  read,
  write(ask) {
    const { doc, next } = ask
    if (!isSigned(ask)) return false
    const isSound = () =>
      staysAsBinned(ask) && isPlaced(ask) && isPossible(ask) && countsBales(ask) && isOpen(ask) && keeps(ask)
    if (isFactoryAdmin(ask)) return isSound()
    if (!next || (doc?.deletedAt && !next.deletedAt)) return false
    const works = (['edit', 'create', 'delete'] as const).some((action) => mayOnTabs(ask, action, 'mes', 'donggoi'))
    return (
      works &&
      changed(ask).every((field) => stamps.has(field) || mayChange(ask, field)) &&
      addsToHistory(ask) &&
      signsCounts(ask) &&
      signsStages(ask) &&
      isSound()
    )
  },
})

// ---- batches

const batch = record(
  (ask, field) => {
    const { doc, next } = ask
    if (field === 'deletedAt' || field === 'deletedBy') return mayAt(ask, [(doc ?? next)!.processStage], 'delete')
    if (counts.has(field)) return mayEnter(ask, 'epbanh')
    if (field === 'stageData') return changedEntries(ask).every((stage) => mayEnter(ask, stage))
    // A deleted line record gives its batches back.
    if (field === 'status' && doc && next!.status === 'taodong_done') return mayAt(ask, STAGES, 'edit', 'delete')
    // Older batches went on to rolling and drying themselves.
    return mayEnter(ask, ...BATCH_STAGES, doc?.processStage)
  },
  (ask) =>
    isNoSlip(ask) &&
    keepsRolledBatch(ask) &&
    insist(ask.next || ask.doc?.deletedAt, 'Chuyển lô chế biến vào thùng rác trước, rồi mới xóa hẳn.') &&
    hasOwnTank(ask) &&
    isMadeOfItsLatex(ask),
)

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

const line = record(
  (ask, field) => {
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
  },
  (ask) =>
    isNoSlip(ask) &&
    rollsOwnBatches(ask) &&
    rollsOnce(ask) &&
    keepsUsedTroughs(ask) &&
    keepsPackedSheet(ask) &&
    keepsPackedTrolleys(ask) &&
    driesOnce(ask),
)

/** Kept beside the records, and never deleted by those who enter them. */
const beside = (stages: readonly Stage[], ...actions: Action[]): Rule => ({
  read,
  write: (ask) => isFactoryAdmin(ask) || (!!ask.next && mayAt(ask, stages, ...actions) && signsLastChange(ask)),
})

const ovenRuns = beside(['say'], 'create', 'edit')
/** Everybody finds the run of an oven by its id: under that of another factory it would keep those who dry there out. */
function isOfOwnOven(ask: Ask) {
  const { factoryId = '', ovenId = '', date = '', coagDate } = (ask.next ?? {}) as Partial<OvenDay>
  const isKept = !ask.next || !changed(ask).some((name) => /^(factoryId|ovenId|date|coagDate)$/.test(name))
  return noted(
    isKept ||
      (ask.id === ovenDayId(ovenId, date, coagDate) &&
        isFactory(factoryId) &&
        ovens[factoryId].some(({ id }) => id === ovenId)),
    'the run of another oven',
  )
}

/** What has gathered of froth came from batches, and goes into batches, in one commit with them. */
function followsBatches({ id, doc, next, get, stored }: Ask) {
  const due = sum(
    stored(PRODUCTION_BATCHES).map((batch) => {
      const before = get(`${PRODUCTION_BATCHES}/${String(batch.id)}`)
      const { factory = '', lineGroup = '' } = (before ?? batch) as Partial<ProductionBatch>
      return coagulumStorageId(factory, lineGroup) === id ? intoChannel(before, batch) : 0
    }),
  )
  const [was, is] = [doc, next].map((channel) => Number(channel?.totalKl) || 0) as [number, number]
  return noted(Math.abs(is - was - due) <= 1, 'froth that no batch has brought or taken')
}
const froth = beside(BATCH_STAGES, 'create', 'edit', 'delete')

export const rules: Rules = {
  [PRODUCTION_BATCHES]: { holds: BATCH_HELD, ...batch },
  [LINE_RECORDS]: { holds: LINE_RECORD_HELD, ...line },
  // A batch brings its froth, also when it is deleted.
  [COAGULUM_STORAGE]: {
    holds: FROTH_HELD,
    ...froth,
    write: (ask) => froth.write(ask) && (isFactoryAdmin(ask) || followsBatches(ask)),
  },
  [OVEN_DAYS]: { holds: OVEN_DAY_HELD, ...ovenRuns, write: (ask) => ovenRuns.write(ask) && isOfOwnOven(ask) },
}
