// How many trolleys a shift filled from each trough, as numbered trolleys on the sheets that rolled the troughs. A trolley
// keeps its number through drying, pressing and packing, and what the oven has seen of it is never dropped.
//
//   const troughs = crumbedTroughs(records, windowsOf)     // records: a line's, that count for one day
//   const typed = new Map([[troughs[0].key, withCount(troughs[0], 3)]])
//   planCrumbing(troughs, records, typed)                  // → the sheets as they are to be written
import type { DryingTrolley, FilledTrolley, LineRecord, RolledTrough } from '#records/line-records'
import { filledTrolleys, firstTime } from './filled-trolleys'
import { dryingTrolleys } from '#sanxuat/lines/core/line-days'
import { rolledTroughs, rollingStates } from '#sanxuat/rolling/core/rolling-order'
import type { RollingWindow } from '#sanxuat/rolling/core/rolling-windows'
import { troughChoices, troughOf } from '#sanxuat/rolling/core/troughs'
import { isEqual } from '#utils/together/merge'

/** More were never filled from one trough: a slip of the finger. */
export const MOST_FROM_TROUGH = 40

/** Two batches may each have a trough 3. */
const troughKey = (coagulated: string, trough: number) => `${coagulated}|${trough}`

/** Its times stand on a sheet of the oven. */
const hasEntered = ({ timeIn, timeOut }: DryingTrolley) => !!timeIn || !!timeOut
const numberOf = ({ trolleyNo }: { trolleyNo?: unknown }) => Number(trolleyNo) || 0
const isWhole = ({ fromBox, toBox }: FilledTrolley) => !fromBox && !toBox

export interface CrumbedTrolley extends FilledTrolley {
  /** The sheet on which it stands. */
  on: string
  entered: boolean
}

export interface CrumbedTrough {
  key: string
  coagulated: string
  muong: number
  /** That which holds its rolling: the trolleys belong there. */
  sheet: LineRecord
  /** Of rolling; '' where a sheet only names its troughs. */
  start: string
  absolute: number | null
  /** By number. */
  trolleys: CrumbedTrolley[]
  /** Older sheets tell only how many there are. */
  count: number
  /** Taken into the ovens of other lines, under numbers of those. */
  elsewhere: number
}

/** In the order of rolling. `others`: sheets of other lines, whose ovens may have taken trolleys over. */
export function crumbedTroughs(
  records: readonly LineRecord[],
  windowsOf: (record: LineRecord) => readonly RollingWindow[] | null | undefined,
  others: readonly LineRecord[] = [],
): CrumbedTrough[] {
  const live = records.filter(({ deletedAt }) => !deletedAt)
  const found = [...new Set(live.map(({ taodongDate = '' }) => taodongDate))].flatMap((coagulated) => {
    const sheets = live.filter((record) => (record.taodongDate ?? '') === coagulated)
    const troughs = new Map<number, Pick<CrumbedTrough, 'sheet' | 'start' | 'absolute'>>()
    for (const [trough, { recordId, tgBatDau, absolute }] of rollingStates(sheets, windowsOf))
      troughs.set(trough, { sheet: sheets.find(({ id }) => id === recordId)!, start: tgBatDau, absolute })
    for (const sheet of sheets)
      if (!rolledTroughs(sheet).length)
        for (const trough of troughChoices(sheet.muongNumbers ?? []))
          if (!troughs.has(trough)) troughs.set(trough, { sheet, start: '', absolute: null })
    return [...troughs].map(([trough, rolled]): CrumbedTrough => {
      // Its own sheet first: what another one repeats is the same trolley.
      const places = [rolled.sheet, ...sheets.filter((sheet) => sheet !== rolled.sheet)]
      const trolleys = trolleysOf(places, trough)
      const counted = places.flatMap(({ stageData }) => stageData?.taohat?.params?.muongThung ?? [])
      const count = trolleys.listed || Number(counted.find((one) => Number(one.muong) === trough)?.soThung) || 0
      const elsewhere = others
        .flatMap(dryingTrolleys)
        .filter(
          ({ transferred, fromRecordId, muongNos }) =>
            transferred && fromRecordId === rolled.sheet.id && muongNos?.map(Number).includes(trough),
        ).length
      return {
        key: troughKey(coagulated, trough),
        coagulated,
        muong: trough,
        ...rolled,
        trolleys: trolleys.list,
        count,
        elsewhere,
      }
    })
  })
  return found.sort(
    (a, b) =>
      (a.absolute ?? Infinity) - (b.absolute ?? Infinity) ||
      a.coagulated.localeCompare(b.coagulated) ||
      a.muong - b.muong,
  )
}

function trolleysOf(sheets: readonly LineRecord[], trough: number) {
  const known = new Set<string>()
  const once = (trolley: FilledTrolley) => {
    const place = `${numberOf(trolley)}|${trolley.fromBox || ''}|${trolley.toBox || ''}`
    return !numberOf(trolley) || (!known.has(place) && !!known.add(place))
  }
  const placed = (sheet: LineRecord, trolley: FilledTrolley): CrumbedTrolley => ({
    ...trolley,
    on: sheet.id,
    entered: dryingTrolleys(sheet).some(
      (one) => !one.transferred && numberOf(one) === numberOf(trolley) && hasEntered(one),
    ),
  })
  const listed = sheets.flatMap((sheet) =>
    filledTrolleys(sheet.stageData?.taohat?.params?.trolleys)
      .filter((trolley) => Number(trolley.muongNo) === trough && once(trolley))
      .map((trolley) => placed(sheet, trolley)),
  )
  // Where only their number was entered, the oven may have named them already.
  const named = listed.length
    ? listed
    : sheets.flatMap((sheet) =>
        dryingTrolleys(sheet)
          .filter(({ transferred, muongNos }) => !transferred && muongNos?.map(Number).includes(trough))
          .map(({ trolleyNo, xhTime }) => placed(sheet, { trolleyNo, muongNo: trough, ...(xhTime && { xhTime }) }))
          .filter(once),
      )
  return { list: named.sort((a, b) => numberOf(a) - numberOf(b)), listed: listed.length }
}

/** A trolley as it is wanted: null for the next free number. */
export type WantedTrolley = Pick<FilledTrolley, 'trolleyNo' | 'fromBox' | 'toBox' | 'xhTime'> & Partial<CrumbedTrolley>

/** So many trolleys, filled when the trough was rolled. The last ones go, but none that an oven has: then it is null. */
export function withCount(trough: CrumbedTrough, count: number): WantedTrolley[] | null {
  const { trolleys, start, elsewhere } = trough
  const entered = trolleys.filter((trolley) => trolley.entered).length + elsewhere
  if (count < entered) return null
  let spare = trolleys.length - count
  const kept = trolleys
    .reduceRight<CrumbedTrolley[]>((list, trolley) => {
      if (!trolley.entered && spare > 0) spare--
      else list.push(trolley)
      return list
    }, [])
    .reverse()
  const added = Array.from({ length: Math.max(0, count - kept.length) }, () => ({ trolleyNo: null }))
  return [...kept, ...added].map((trolley) => (start ? { ...trolley, xhTime: start } : trolley))
}

/**
 * After a corrected start of rolling: the trolleys that were said to be filled at the old one go with it. Undefined when none
 * changes.
 */
export function refilled(record: LineRecord, rolled: readonly RolledTrough[]): FilledTrolley[] | undefined {
  const startsOf = (list: readonly RolledTrough[]) => new Map(list.map((one, at) => [troughOf(one, at), one.tgBatDau]))
  const [before, after] = [startsOf(rolledTroughs(record)), startsOf(rolled)]
  const trolleys = filledTrolleys(record.stageData?.taohat?.params?.trolleys)
  const next = trolleys.map((trolley) => {
    const [was, is] = [before, after].map((starts) => starts.get(Number(trolley.muongNo)))
    return was && is && was !== is && trolley.xhTime === was ? { ...trolley, xhTime: is } : trolley
  })
  return next.some((trolley, at) => trolley !== trolleys[at]) ? next : undefined
}

/** The same by its places in the sheet, with the hour of the first trolley where that was reckoned from them. */
export function refilledFields(record: LineRecord, rolled: readonly RolledTrough[]): Record<string, unknown> {
  const trolleys = refilled(record, rolled)
  if (!trolleys) return {}
  const { trolleys: before, paramTGXepHoc } = record.stageData!.taohat!.params!
  const first = (list: readonly FilledTrolley[]) => firstTime(list.map(({ xhTime }) => xhTime))
  return {
    'stageData.taohat.params.trolleys': trolleys,
    ...(paramTGXepHoc &&
      paramTGXepHoc === first(filledTrolleys(before)) && { 'stageData.taohat.params.paramTGXepHoc': first(trolleys) }),
  }
}

export interface CrumbedSheet {
  record: LineRecord
  trolleys: FilledTrolley[]
  muongThung: { muong: number; soThung: number }[]
  /** Only where it changes. */
  drying?: DryingTrolley[]
  /** Troughs whose trolleys went to the sheet that rolled them. */
  removed: number[]
}

interface Draft extends CrumbedSheet {
  changed: boolean
  dry: readonly DryingTrolley[]
}

const sorted = (list: readonly FilledTrolley[]) =>
  [...list].sort((a, b) => numberOf(a) - numberOf(b) || Number(a.muongNo) - Number(b.muongNo))

/**
 * The sheets that change. `typed`: what is wanted for a trough; all others keep what they have. Trolleys are numbered anew each
 * production day.
 */
export function planCrumbing(
  troughs: readonly CrumbedTrough[],
  records: readonly LineRecord[],
  typed: ReadonlyMap<string, readonly WantedTrolley[]>,
): CrumbedSheet[] {
  const filled = numbered(troughs, records, typed)
  const drafts = records.map((record): Draft => {
    const stored = filledTrolleys(record.stageData?.taohat?.params?.trolleys)
    const known = new Set(troughs.filter(({ coagulated }) => coagulated === (record.taodongDate ?? '')).map(muongOf))
    const own = troughs.filter(({ sheet }) => sheet.id === record.id)
    const others = stored.filter(({ muongNo }) => !known.has(Number(muongNo)))
    const trolleys = sorted([...others, ...own.flatMap(({ key }) => filled.get(key)!)])
    const removed = troughChoices(stored.map(({ muongNo }) => muongNo)).filter(
      (troughNo) => known.has(troughNo) && !own.some((trough) => trough.muong === troughNo),
    )
    const muongThung = countsOf(trolleys)
    const counted = record.stageData?.taohat?.params?.muongThung
    const changed = !isEqual(trolleys, sorted(stored)) || (!!counted && !isEqual(muongThung, countsOf([], counted)))
    return { record, trolleys, muongThung, removed, changed, dry: dryingTrolleys(record) }
  })
  followInOven(drafts)
  return drafts.flatMap(({ dry, changed, ...sheet }) => {
    const drying = !isEqual(dry, dryingTrolleys(sheet.record))
    return changed || drying ? [{ ...sheet, ...(drying && { drying: [...dry] }) }] : []
  })
}

const muongOf = ({ muong }: CrumbedTrough) => muong

/** Ascending by trough; a trolley counts once for each trough that it holds. */
export function countsOf(
  trolleys: readonly FilledTrolley[],
  stored: readonly { muong: number; soThung: number }[] = [],
) {
  const counts = new Map(stored.map(({ muong, soThung }) => [Number(muong), Number(soThung) || 0]))
  for (const { muongNo } of trolleys) {
    const trough = Number(muongNo)
    if (trough) counts.set(trough, (counts.get(trough) ?? 0) + 1)
  }
  return [...counts]
    .filter(([, count]) => count > 0)
    .sort(([a], [b]) => a - b)
    .map(([muong, soThung]) => ({ muong, soThung }))
}

/**
 * The trolleys of every trough with their numbers. Trolleys enter the oven by number, so a new one comes after those of the
 * troughs that were rolled before it.
 */
function numbered(
  troughs: readonly CrumbedTrough[],
  records: readonly LineRecord[],
  typed: ReadonlyMap<string, readonly WantedTrolley[]>,
) {
  const wanted = new Map(
    troughs.map((trough): [string, readonly WantedTrolley[]] => {
      const { key, trolleys, count } = trough
      // Trolleys that were only counted get their numbers now.
      const now = typed.get(key) ?? (count > trolleys.length ? withCount(trough, count) : null)
      return [key, now ?? trolleys]
    }),
  )
  /** Whole trolleys by number: two machines may have given one number at the same time. */
  const owner = new Map<number, string>()
  const all = troughs.flatMap(({ key, sheet }) => wanted.get(key)!.map((trolley) => ({ trolley, sheet: sheet.id })))
  for (const first of [true, false])
    for (const { trolley, sheet } of all)
      if (!!trolley.entered === first && isWhole(trolley) && numberOf(trolley) && !owner.has(numberOf(trolley)))
        owner.set(numberOf(trolley), sheet)
  const used = new Set([
    ...all.map(({ trolley }) => numberOf(trolley)),
    ...records.flatMap((record) => [
      ...dryingTrolleys(record)
        .filter((trolley) => trolley.transferred || hasEntered(trolley))
        .map(numberOf),
      ...filledTrolleys(record.stageData?.taohat?.params?.trolleys)
        .filter(({ muongNo }) => !Number(muongNo))
        .map(numberOf),
    ]),
  ])
  let last = 0
  return new Map(
    troughs.map(({ key, muong, sheet }) => {
      const list = wanted.get(key)!.map(({ on: _on, entered, ...trolley }): FilledTrolley => {
        let number = numberOf(trolley)
        if (number && !entered && isWhole(trolley) && owner.get(number) !== sheet.id) number = 0
        if (!number) {
          number = last + 1
          while (used.has(number)) number++
          used.add(number)
        }
        last = Math.max(last, number)
        return { ...trolley, trolleyNo: number, muongNo: Number(trolley.muongNo) === muong ? trolley.muongNo : muong }
      })
      return [key, list]
    }),
  )
}

/** The lists of the oven follow: a trolley carries what it was filled with, and goes with its troughs to their sheet. */
function followInOven(drafts: readonly Draft[]) {
  const holds = ({ trolleys }: Draft, number: number) => trolleys.some((trolley) => numberOf(trolley) === number)
  const coming = new Map<Draft, DryingTrolley[]>()
  const changed = drafts.filter((draft) => draft.changed)
  for (const draft of changed)
    draft.dry = draft.dry.filter((trolley) => {
      const number = numberOf(trolley)
      if (trolley.transferred || (number && holds(draft, number))) return true
      const home = drafts.find(
        (other) =>
          other !== draft &&
          other.record.taodongDate === draft.record.taodongDate &&
          draft.removed.some((trough) => trolley.muongNos?.map(Number).includes(trough)) &&
          holds(other, number) &&
          !dryingTrolleys(other.record).some((one) => numberOf(one) === number),
      )
      if (home) coming.set(home, [...(coming.get(home) ?? []), trolley])
      return !home && hasEntered(trolley)
    })
  for (const [draft, trolleys] of coming)
    draft.dry = [...draft.dry, ...trolleys].sort((a, b) => numberOf(a) - numberOf(b))
  for (const draft of changed)
    draft.dry = draft.dry.map((trolley) => {
      const number = numberOf(trolley)
      if (trolley.transferred || !holds(draft, number)) return trolley
      // The last trolley of one shift may have been filled up by the next.
      const parts = drafts
        .filter((other) => other === draft || other.record.taodongDate === draft.record.taodongDate)
        .flatMap((other) => other.trolleys.filter((one) => other === draft || !isWhole(one)))
        .filter((one) => numberOf(one) === number)
      const muongNos = troughChoices(parts.map(({ muongNo }) => muongNo))
      const xhTime = firstTime(parts.map((one) => one.xhTime)) || trolley.xhTime || ''
      return isEqual(muongNos, trolley.muongNos ?? []) && xhTime === (trolley.xhTime ?? '')
        ? trolley
        : { ...trolley, muongNos, xhTime }
    })
}
