// Where the trolleys of a drying oven stand at a moment. Nobody writes places down: an oven is a tunnel that its trolleys
// leave in the order in which they entered, so that places follow from the times on the sheets. Minutes are absolute.
//
//   const runs = ovenRuns('2026-03-10', records, { ovens, lines })  // each oven with the trolleys of that day
//   placesAt(runs[0]!, minute)                                      // → { slots, waiting, exited }
import type { Oven, ProcessingLine } from '#records/factories'
import type { DryingTrolley, LineRecord } from '#records/line-records'
import { absoluteMinutes, addDays, minutesOf } from '#utils/dates'
import { DAY_MINUTES, dayNumber } from '#sanxuat/core/clock'
import { dryingTrolleys, productionDay, toldElsewhere } from '#sanxuat/lines/core/line-days'

/** Where the company's list of ovens and the sheets say nothing: trolleys inside, places before the entry, minutes. */
const DEFAULT_CAPACITY = 24
const DEFAULT_WAITING = 4
const DEFAULT_INTERVAL = 12
/** A first entry at or after this minute belongs to a shift that began on the evening before. */
const NOON = 720

export interface TunnelTrolley extends Pick<DryingTrolley, 'trolleyNo' | 'timeIn' | 'timeOut' | 'date'> {
  recordId: string
  muongNos: number[]
  /** The day on which its latex coagulated. */
  taodongDate: string
  entryAbs: number
  /** Null: it stays in the oven. */
  exitAbs: number | null
  /** When it was filled. */
  xhAbs: number | null
}

export interface OvenRun {
  oven: Oven
  capacity: number
  /** Places before the entry. */
  waiting: number
  /** Minutes between two trolleys that leave. */
  exitInterval: number
  trolleys: TunnelTrolley[]
  /** The day of its newest latex: a trolley with older latex stayed over night. */
  newestLatex: string
}

const midnightOf = (day: string) => dayNumber(day) * DAY_MINUTES
/** From one time of the day to the next time that the clock shows the other. */
const onward = (from: number, to: number) => (to - from + DAY_MINUTES) % DAY_MINUTES

// ---- trolleys of the sheets

interface Dried {
  record: LineRecord
  trolley: DryingTrolley
}

/** In the order in which they enter, which is that of their numbers; one that stands on two sheets comes once. */
function inOrder(records: readonly LineRecord[]): Dried[] {
  const found = new Map<string, Dried>()
  for (const record of records)
    for (const trolley of dryingTrolleys(record)) {
      const { trolleyNo, timeIn, muongNos = [] } = trolley
      const key = `${trolleyNo}|${timeIn}|${muongNos.join(',')}`
      if (trolleyNo && timeIn && !found.has(key)) found.set(key, { record, trolley })
    }
  const number = ({ trolley }: Dried) => Number.parseInt(String(trolley.trolleyNo), 10) || 0
  return [...found.values()].sort((a, b) => number(a) - number(b))
}

function placed({ record, trolley }: Dried, entryAbs: number, exitAbs: number | null): TunnelTrolley {
  const [entry, filled] = [minutesOf(trolley.timeIn), minutesOf(trolley.xhTime)]
  return {
    trolleyNo: trolley.trolleyNo,
    timeIn: trolley.timeIn,
    timeOut: trolley.timeOut,
    date: trolley.date,
    recordId: record.id,
    muongNos: trolley.muongNos ?? [],
    taodongDate: record.taodongDate ?? '',
    entryAbs,
    exitAbs,
    xhAbs: entry === null || filled === null ? null : entryAbs - onward(filled, entry),
  }
}

interface Stay {
  trolley: TunnelTrolley
  /** The sheet names the days of its times. Older ones don't, and that of a night in the cold oven is only a guess. */
  dated: boolean
}

/** Without days a shift begins on `day`, or on the evening before, and goes on over midnight. */
function stays(list: readonly Dried[], day: string): Stay[] {
  const first = minutesOf(list[0]?.trolley.timeIn)
  let midnight = midnightOf(day) - (first !== null && first >= NOON ? DAY_MINUTES : 0)
  let before = 0
  return list.flatMap((dried) => {
    const { timeIn = '', timeOut = '', dateIn = '', dateOut = '', overnight } = dried.trolley
    const [entry, exit] = [minutesOf(timeIn), minutesOf(timeOut)]
    if (entry === null) return []
    if (entry < before) midnight += DAY_MINUTES
    before = entry
    const known = absoluteMinutes(dateIn, timeIn)
    const entryAbs = known ?? midnight + entry
    const left = known === null ? null : absoluteMinutes(dateOut, timeOut)
    const exitAbs = exit === null ? null : left !== null && left >= entryAbs ? left : entryAbs + onward(entry, exit)
    return { trolley: placed(dried, entryAbs, exitAbs), dated: known !== null && !overnight }
  })
}

/**
 * Of the production day before: what had not left when the day began. Trolleys without days are those that lay in the oven
 * over night; the first of them comes out on this day, however long nobody worked.
 */
function carried(records: readonly Dried[], previous: string, day: string, capacity: number): TunnelTrolley[] {
  const all = stays(records, previous)
  const last = new Set(all.slice(-capacity))
  const isBlock = (stay: Stay) => !stay.dated && last.has(stay)
  const first = all.find((stay) => isBlock(stay) && stay.trolley.exitAbs !== null)?.trolley.exitAbs
  const days = first == null ? 0 : Math.max(0, dayNumber(day) - Math.floor(first / DAY_MINUTES))
  const later = (minute: number | null) => (minute === null ? null : minute + days * DAY_MINUTES)
  return all.flatMap((stay) => {
    const { trolley } = stay
    if (isBlock(stay)) {
      const moved = { entryAbs: later(trolley.entryAbs)!, exitAbs: later(trolley.exitAbs), xhAbs: later(trolley.xhAbs) }
      return { ...trolley, ...moved }
    }
    if (!stay.dated) return []
    return (trolley.exitAbs === null ? last.has(stay) : trolley.exitAbs >= midnightOf(day)) ? trolley : []
  })
}

/** The coagulum line dries in campaigns of many days; each entry has its own. Those that left before `day` are gone. */
function ofCampaigns(records: readonly LineRecord[], day: string): TunnelTrolley[] {
  const whole = (minute: unknown) => (minute == null ? null : Math.trunc(Number(minute)) || null)
  return records
    .flatMap((record) =>
      dryingTrolleys(record).flatMap((trolley) => {
        const { trolleyNo, date, timeIn = '', timeOut, xhTime = '' } = trolley
        if (!trolleyNo || !date) return []
        const entryAbs = whole(trolley.entryAbs) ?? absoluteMinutes(date, timeIn)
        if (entryAbs === null) return []
        const [entry, exit] = [minutesOf(timeIn), minutesOf(timeOut)]
        const counted = entry === null || exit === null ? null : entryAbs + onward(entry, exit)
        const stay = placed({ record, trolley }, entryAbs, whole(trolley.exitAbs) ?? counted)
        return { ...stay, xhAbs: absoluteMinutes(date, xhTime) }
      }),
    )
    .filter(({ exitAbs }) => exitAbs === null || exitAbs >= midnightOf(day))
    .sort((a, b) => a.entryAbs - b.entryAbs)
}

// ---- ovens

/** As the last of the sheets says, else as the stays tell: in so many intervals a trolley passes the oven. */
function intervalOf(records: readonly LineRecord[], trolleys: readonly TunnelTrolley[], capacity: number): number {
  const written = records.map(({ stageData }) => Number(stageData?.say?.exitInterval)).filter((minutes) => minutes > 0)
  if (written.length) return written.at(-1)!
  const lengths = trolleys
    .map(({ entryAbs, exitAbs }) => (exitAbs === null ? 0 : exitAbs - entryAbs))
    .filter((minutes) => minutes > 0)
    .sort((a, b) => a - b)
  return lengths.length ? lengths[lengths.length >> 1]! / capacity : DEFAULT_INTERVAL
}

const newestOf = (trolleys: readonly TunnelTrolley[]) =>
  trolleys.reduce((newest, { taodongDate }) => (taodongDate > newest ? taodongDate : newest), '')

export interface OvensHere {
  ovens: readonly Oven[]
  lines: readonly ProcessingLine[]
}

/** `records`: live ones of the factory around the day, see `poolDays`. */
export function ovenRuns(day: string, records: readonly LineRecord[], { ovens, lines }: OvensHere): OvenRun[] {
  return ovens.map((oven) => {
    const capacity = oven.capacity || DEFAULT_CAPACITY
    const served = lines.filter(({ ovenId }) => ovenId === oven.id)
    const own = records.filter(({ productionLine, stageData }) => {
      if (!stageData?.say) return false
      if (stageData.say.ovenId) return stageData.say.ovenId === oven.id
      // Older sheets of a factory with one oven name neither it nor a line.
      return productionLine && served.length ? served.some(({ id }) => id === productionLine) : ovens.length === 1
    })
    const run = { oven, capacity, waiting: oven.waitingSlots ?? DEFAULT_WAITING }
    const workOf = (one: string) => own.filter((record) => one && productionDay(record) === one)
    if (served.some(({ lineGroup }) => lineGroup === 'muTap')) {
      const trolleys = ofCampaigns(own, day)
      return { ...run, trolleys, newestLatex: newestOf(trolleys), exitInterval: intervalOf(own, trolleys, capacity) }
    }
    const previous = own.map(productionDay).reduce((latest, one) => (one < day && one > latest ? one : latest), '')
    const [today, before, next] = [workOf(day), workOf(previous), addDays(day, 1)]
    const isTold = toldElsewhere([...before, ...today])
    const dried = (sheets: readonly LineRecord[]) =>
      inOrder(sheets).filter(({ record, trolley }) => !isTold(record, trolley))
    const trolleys = [
      ...carried(dried(before), previous, day, capacity),
      ...stays(dried(today), day).map(({ trolley }) => trolley),
    ]
    // The work of the next day may begin on this evening.
    const evening = stays(inOrder(workOf(next)), next).flatMap(({ trolley, dated }) => (dated ? trolley : []))
    const exitInterval = intervalOf([...before, ...today], trolleys, capacity)
    return { ...run, trolleys: [...trolleys, ...evening], newestLatex: newestOf(trolleys), exitInterval }
  })
}

/** The first and last date of the sheets that may hold trolleys of a day. A campaign keeps the date of its first one. */
export const poolDays = (coagulum: boolean) => (coagulum ? { before: 60, after: 2 } : { before: 6, after: 2 })

// ---- a moment

export interface Placed {
  trolley: TunnelTrolley
  /** Longer inside than a trolley needs for the whole way. */
  overdue: boolean
}
export interface Places {
  /** From the entry door to the exit door. */
  slots: (Placed | undefined)[]
  /** Soonest first. */
  waiting: TunnelTrolley[]
  exited: number
}

export function placesAt({ capacity, waiting, exitInterval, trolleys }: OvenRun, minute: number): Places {
  const lead = Math.max(1, waiting * (exitInterval || DEFAULT_INTERVAL))
  const waitsFrom = ({ entryAbs, xhAbs }: TunnelTrolley) =>
    xhAbs !== null && xhAbs < entryAbs && xhAbs >= entryAbs - 3 * lead ? xhAbs : entryAbs - lead
  const inside = trolleys
    .filter(({ entryAbs, exitAbs }) => entryAbs <= minute && (exitAbs === null || minute < exitAbs))
    .sort((a, b) => b.entryAbs - a.entryAbs)
    .slice(0, capacity)
  /** Whole intervals since its entry: so many places it has moved on, if others pushed. */
  const moved = ({ entryAbs }: TunnelTrolley) =>
    exitInterval > 0 ? Math.floor((minute - entryAbs) / exitInterval) : capacity
  const first = Math.max(0, Math.min(capacity - inside.length, ...inside.map((trolley, at) => moved(trolley) - at)))
  const slots: Places['slots'] = Array.from({ length: capacity })
  for (const [at, trolley] of inside.entries())
    slots[first + at] = { trolley, overdue: exitInterval > 0 && minute - trolley.entryAbs >= capacity * exitInterval }
  return {
    slots,
    waiting: trolleys
      .filter((trolley) => minute < trolley.entryAbs && minute >= waitsFrom(trolley))
      .sort((a, b) => a.entryAbs - b.entryAbs)
      .slice(0, waiting),
    exited: trolleys.filter(({ entryAbs, exitAbs }) => entryAbs <= minute && exitAbs !== null && exitAbs <= minute)
      .length,
  }
}

/** The minute of the day in the middle of what the ovens did on it; null when they did nothing. */
export function middleOfWork(runs: readonly OvenRun[], day: string): number | null {
  const [from, to] = [midnightOf(day), midnightOf(day) + DAY_MINUTES]
  const parts = runs.flatMap(({ capacity, exitInterval, trolleys }) =>
    trolleys.flatMap(({ entryAbs, exitAbs }) => {
      const [start, end] = [Math.max(entryAbs, from), Math.min(exitAbs ?? entryAbs + capacity * exitInterval, to)]
      return end > start ? { start, end } : []
    }),
  )
  if (!parts.length) return null
  const start = Math.min(...parts.map((part) => part.start))
  const end = Math.max(...parts.map((part) => part.end))
  return Math.min(DAY_MINUTES - 1, Math.round((start + end) / 2 - from))
}
