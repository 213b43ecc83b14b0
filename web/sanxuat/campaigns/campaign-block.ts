// The oven of the coagulum line as it stands now: the trolleys of all campaigns, with what was typed over them.
import type { ProcessingLine } from '#records/factories'
import type { DryingStage, DryingTrolley, LineRecord, OvenChange, TemperatureRow } from '#records/line-records'
import type { ShiftEntry } from '#records/shift-schedules'
import { type OvenDay, ovenDayOf, productionDayAt, WARM_UP } from '#sanxuat/campaigns/core/campaign-clock'
import {
  campaignTimes,
  type CampaignTimes,
  entrySecond,
  type OvenSetting,
  ovenSettings,
  settingAt,
} from '#sanxuat/campaigns/core/campaign-oven'
import { type CampaignWindow, campaignWindows, windowDays } from '#sanxuat/campaigns/core/campaign-windows'
import { DAY_MINUTES, dayNumber, dayOfNumber, timeAfter } from '#sanxuat/core/clock'
import { readingStart } from '#sanxuat/drying/core/oven-log'
import { campaignLabel, compartmentKey, dryingTrolleys, mainCampaign } from '#sanxuat/lines/core/line-days'
import { productionShifts } from '#sanxuat/shifts/shift-plans'
import { ovenCapacity, ovenPlace } from '#sanxuat/drying/drying-block'
import { besideEntries, dayEntries } from '#sanxuat/processing/day-entries'
import { daySheets } from '#sanxuat/processing/day-sheets'
import { processing } from '#sanxuat/processing/processing-state'
import { redraw } from '#components/screens'
import { absoluteMinutes, minutesOf, timeNow, today } from '#utils/dates'
import { modules } from '#utils/modules'
import { round } from '#utils/numbers'
import { coagulumLines } from '#sanxuat/stages'

// ---- campaigns

export const campaignLines = (): readonly ProcessingLine[] => coagulumLines()

const byLabel = (one: LineRecord, other: LineRecord) =>
  campaignLabel(one).localeCompare(campaignLabel(other), 'vi', { numeric: true }) || one.id.localeCompare(other.id)

/** Those of a line that the page knows, closed ones too. */
export const campaignsOf = (line: string): LineRecord[] =>
  daySheets()
    .filter(({ productionLine, lineGroup }) => productionLine === line && lineGroup === 'muTap')
    .sort(byLabel)

export const openCampaigns = (line: string) => campaignsOf(line).filter(({ nganClosed }) => !nganClosed)

/** One for each compartment in production. */
export function mainCampaigns(line: string): LineRecord[] {
  const compartments = new Map<string, LineRecord[]>()
  for (const record of openCampaigns(line)) {
    const key = compartmentKey(record)
    compartments.set(key, [...(compartments.get(key) ?? []), record])
  }
  return [...compartments.values()].map((campaigns) => mainCampaign(campaigns)!)
}

// ---- what is typed

/** Exits and entries by trolley, the oven and its changes, the parameters of each campaign. */
export const typed = dayEntries('campaigns', 'Gia công & sấy', {
  typed(place, column) {
    follow(place, column)
    redraw()
  },
})

export const campaignDraft = besideEntries(typed, () => ({
  /** Trolleys by the campaign that they belong to; their numbers follow from the others. */
  added: [] as { place: string; line: string; owner: string; begun: boolean }[],
  removed: new Set<string>(),
  /** The campaign that a trolley was moved to. */
  owners: new Map<string, string>(),
  /** What removed and moved trolleys are in the store: a lot may hold them. */
  leaving: new Map<string, StoredTrolley>(),
  /** Exits that were typed give way to the reckoned ones. */
  anew: new Set<string>(),
  /** Rows of the oven's changes and of its temperatures. */
  rows: [] as { place: string; line: string }[],
  rowsRemoved: new Set<string>(),
}))

export interface StoredTrolley {
  /** Line record. */
  record: string
  date: string
  trolleyNo: number
  /** As the person saw it. */
  timeIn?: string
}

// ---- the oven

/** The shifts of the production day in view; missing until they were read. */
const plans = new Map<string, { shifts: readonly ShiftEntry[]; windows: readonly CampaignWindow[] }>()
const planKey = (line: string) => `${modules.currentFactory}|${line}|${processing.date}`

export const planOf = (line: string) => plans.get(planKey(line))?.shifts
export const campaignWindowsOf = (line: string) => plans.get(planKey(line))?.windows ?? []

/** The night shift works for tomorrow: a time that it typed for today would lie in the evening before. '' while it is day. */
export function tomorrowAt({ id }: ProcessingLine) {
  if (processing.date !== today()) return ''
  const day = dayOfNumber(productionDayAt(campaignWindowsOf(id), absoluteMinutes(processing.date, timeNow())!))
  return day > processing.date ? day : ''
}

let reading: Promise<unknown> = Promise.resolve()
/** Fails when a plan cannot be read. */
export const loadPlans = () => (reading = Promise.all(campaignLines().map(({ id }) => loadPlan(id))))
/** Until then an hour of the evening before counts as today's. Settles also where they cannot be read. */
export const plansAnswered = () => reading.catch(() => {})

async function loadPlan(line: string) {
  const [key, day] = [planKey(line), processing.date]
  const days = windowDays(day).map(async (one) => [one, await productionShifts(line, one)] as const)
  const around = new Map(await Promise.all(days))
  plans.set(key, { shifts: around.get(day)!, windows: campaignWindows(around) })
}

/**
 * All open campaigns hold the figures of their oven. A new one has none yet: then those of the last closed one hold.
 */
function stagesWithOven(line: string): DryingStage[] {
  const latest = campaignsOf(line)
    .filter(({ stageData }) => stageData?.say)
    .sort((one, other) => (other.stageData!.say!.updatedAt ?? '').localeCompare(one.stageData!.say!.updatedAt ?? ''))
  const open = latest.filter(({ nganClosed }) => !nganClosed)
  return (open.length ? open : latest.slice(0, 1)).map(({ stageData }) => stageData!.say!)
}

export const ovenTimeFields = [
  ['ovenStartTime', 'syStart', 'Mở lò'],
  ['ovenReadyTime', 'syReady', 'Đạt nhiệt'],
  ['productionEndTime', 'syProdEnd', 'Hết sản xuất'],
  ['ovenShutdownTime', 'syShut', 'Tắt lò'],
] as const satisfies readonly (readonly [keyof OvenDay, string, string])[]

export interface CampaignOven extends OvenDay {
  minutes: number | null
  seconds: number | null
  trolleys: number | null
}

/** As the cells show it while nothing is typed: stored, else by the shifts of the day. */
export function shownOven(line: ProcessingLine): CampaignOven {
  const stages = stagesWithOven(line.id)
  const ofDay = stages.map(({ ovenDays }) => ovenDays?.[processing.date]).find(Boolean)
  // Older campaigns have one set of times for all days.
  const stored = ofDay ?? stages.find(({ ovenDays, ovenStartTime }) => !ovenDays && ovenStartTime)
  const planned = ovenDayOf(planOf(line.id) ?? [])
  const time = (name: keyof OvenDay) => stored?.[name] || planned?.[name] || ''
  const interval = stages.map(({ exitInterval }) => Number(exitInterval)).find((minutes) => minutes > 0)
  const cycle = interval === undefined ? null : Math.round(interval * 60)
  return {
    ovenStartTime: time('ovenStartTime'),
    ovenReadyTime: time('ovenReadyTime'),
    productionEndTime: time('productionEndTime'),
    ovenShutdownTime: time('ovenShutdownTime'),
    minutes: cycle === null ? null : Math.floor(cycle / 60),
    seconds: cycle === null ? null : cycle % 60,
    trolleys: stages.map(({ ovenTrolleys }) => Number(ovenTrolleys)).find((places) => places > 0) ?? ovenCapacity(line),
  }
}

export function ovenNow(line: ProcessingLine): CampaignOven {
  const shown = shownOven(line)
  return Object.fromEntries(
    Object.entries(shown).map(([name, value]) => [name, typed().value(ovenPlace(line.id), name, value)]),
  ) as unknown as CampaignOven
}

const baseOf = ({ minutes, seconds, trolleys }: CampaignOven) => ({
  cycle: Math.max(0, (minutes ?? 0) * 60 + (seconds ?? 0)),
  trolleys: Math.max(0, Math.trunc(trolleys ?? 0)),
})
/** Minutes, also a fraction; null for none. */
export const cycleMinutes = (oven: CampaignOven) => round(baseOf(oven).cycle / 60, 4) || null

// ---- rows beside the trolleys: changes of the oven, temperatures

export interface ListRow<Stored> {
  place: string
  stored?: Stored
  now: Stored
}

function listRows<Stored extends object>(
  line: string,
  kind: 'change' | 'log',
  stored: readonly Stored[],
  columns: readonly (keyof Stored & string)[],
  keyOf: (row: Stored) => string,
): ListRow<Stored>[] {
  const { rows, rowsRemoved } = campaignDraft()
  const known = new Map<string, Stored>()
  for (const row of stored) if (!known.has(keyOf(row))) known.set(keyOf(row), row)
  const all = [
    ...[...known]
      .sort(([one], [other]) => (one < other ? -1 : 1))
      .map(([key, row]) => ({ place: `${kind}|${line}|${key}`, stored: row })),
    ...rows.filter((row) => row.line === line && row.place.startsWith(`new${kind}|`)),
  ] as { place: string; stored?: Stored }[]
  return all
    .filter(({ place }) => !rowsRemoved.has(place))
    .map(({ place, stored: before }) => ({
      place,
      stored: before,
      now: {
        ...before,
        ...Object.fromEntries(columns.map((name) => [name, typed().value(place, name, before?.[name] ?? null)])),
      } as Stored,
    }))
}

const storedChanges = (line: string) => stagesWithOven(line).flatMap(({ ovenChanges }) => ovenChanges ?? [])

export const changeRows = (line: string) =>
  listRows<OvenChange>(
    line,
    'change',
    storedChanges(line),
    ['date', 'time', 'intMin', 'intSec', 'cap'],
    ({ date = '', time = '' }) => `${date} ${time}`,
  )

export const logRows = (line: string) =>
  listRows<TemperatureRow>(
    line,
    'log',
    stagesWithOven(line).flatMap(({ tempLog }) => tempLog ?? []),
    ['date', 'from', 'to', 'burner1', 'burner2'],
    (row) => `${row.date ?? ''} ${readingStart(row)}`,
  )

/** Temperatures of the production day in view; older campaigns did not name their day. */
export const isOfDay = (line: string, { now: { date, from } }: ListRow<TemperatureRow>) => {
  const minute = absoluteMinutes(date ?? '', from ?? '')
  return (
    !date ||
    date === processing.date ||
    (minute !== null && productionDayAt(campaignWindowsOf(line), minute) === dayNumber(processing.date))
  )
}

export const settingsOf = (line: ProcessingLine): OvenSetting[] =>
  ovenSettings(
    baseOf(ovenNow(line)),
    changeRows(line.id).map(({ now }) => now),
  )

/** What else changes with a cell, while it is typed. */
function follow(place: string, column: string) {
  const [kind, id = ''] = place.split('|')
  const value = (name: string) => typed().value(place, name, null)
  if (kind === 'oven') {
    const line = campaignLines().find((one) => one.id === id)
    const time = String(value(column) ?? '')
    const beside = { ovenReadyTime: 'ovenStartTime', productionEndTime: 'ovenShutdownTime' } as const
    const other = beside[column as keyof typeof beside]
    if (!line || !other || time.length < 5 || minutesOf(time) === null) return
    const minutes = column === 'ovenReadyTime' ? -WARM_UP : WARM_UP
    typed().put(place, other, timeAfter(time, minutes), shownOven(line)[other], { kind: 'time' })
  }
  // A change begins with what held until then.
  if (kind !== 'newchange' || (column !== 'time' && column !== 'date')) return
  const line = campaignLines().find((one) => one.id === campaignDraft().rows.find((row) => row.place === place)?.line)
  const minute = absoluteMinutes(String(value('date') ?? ''), String(value('time') ?? ''))
  if (!line || minute === null || String(value('time')).length < 5) return
  const others = changeRows(line.id).filter((row) => row.place !== place)
  const before = settingAt(
    ovenSettings(
      baseOf(ovenNow(line)),
      others.map(({ now }) => now),
    ),
    minute * 60 - 1,
  )
  const put = (name: string, number: number) => typed().put(place, name, number, null, { kind: 'number', decimals: 0 })
  if (value('cap') === null && before.trolleys) put('cap', before.trolleys)
  if (value('intMin') === null && value('intSec') === null && before.cycle) {
    put('intMin', Math.floor(before.cycle / 60))
    put('intSec', before.cycle % 60)
  }
}

// ---- trolleys

export interface CampaignRow extends CampaignTimes {
  /** Of its cells. */
  place: string
  trolleyNo: number
  /** Production day of its entry. */
  date: string
  /** Where it is stored; undefined for a new one. */
  record?: LineRecord
  stored?: DryingTrolley
  owner: LineRecord | undefined
  timeIn: string
  /** Of a closed campaign. */
  carried: boolean
  /** The keyboard began this row, and nobody typed in it yet: no trolley. */
  blank: boolean
  /** It left before the day in view, or belongs to a later one. */
  fold: 'left' | 'later' | ''
}

/** What left so long before the day in view pushes nobody on it, days. */
const LONG_GONE = 3

interface Stored {
  record: LineRecord
  stored: DryingTrolley
  date: string
  trolleyNo: number
}

function storedTrolleys(line: string): Stored[] {
  const since = (dayNumber(processing.date) - LONG_GONE) * DAY_MINUTES
  return campaignsOf(line).flatMap((record) =>
    dryingTrolleys(record)
      .filter(({ exitAbs }) => !record.nganClosed || !exitAbs || exitAbs >= since)
      .map((stored) => ({
        record,
        stored,
        date: stored.date || record.shiftStartDate || record.date || '',
        trolleyNo: Number(stored.trolleyNo) || 0,
      })),
  )
}

/** All that matter for the day in view, in the order in which they entered; new ones follow. */
export function trolleyRows(line: ProcessingLine): CampaignRow[] {
  const { added, removed, owners, anew } = campaignDraft()
  const campaigns = campaignsOf(line.id)
  const open = campaigns.filter(({ nganClosed }) => !nganClosed)
  const windows = campaignWindowsOf(line.id)
  const before = storedTrolleys(line.id)
  const known = new Map<string, number>()
  const stored = before
    .map((trolley) => {
      // Two machines without a network may both have stored a trolley.
      const name = `${trolley.date}|${trolley.trolleyNo}`
      const times = known.get(name) ?? 0
      known.set(name, times + 1)
      const place = `thung|${line.id}|${name}${times ? `|${times}` : ''}`
      const { record, stored: entry } = trolley
      const owner = campaigns.find(({ id }) => id === owners.get(place)) ?? record
      return { ...trolley, place, owner, at: entrySecond(windows, trolley.date, entry.timeIn, entry) ?? Infinity }
    })
    .filter(({ place }) => !removed.has(place))
    .sort((one, other) => one.at - other.at || one.trolleyNo - other.trolleyNo || 0)
  const highest = Math.max(0, ...stored.flatMap(({ date, trolleyNo }) => (date === processing.date ? trolleyNo : [])))
  const fresh = added
    .filter((one) => one.line === line.id && (open.length || !one.begun))
    .map(({ place, owner, begun }, at) => ({
      place,
      begun,
      date: processing.date,
      trolleyNo: highest + at + 1,
      owner: open.find(({ id }) => id === (owners.get(place) ?? owner)) ?? open[0],
      record: undefined,
      stored: undefined,
    }))
  const rows = [...stored, ...fresh].map((row) => {
    const text = (column: string) => typed().value(row.place, column, undefined) as string | undefined
    const [timeIn, typedOut] = [text('in') ?? row.stored?.timeIn ?? '', text('out')]
    return { ...row, timeIn, typedOut, blank: 'begun' in row && row.begun && !timeIn.trim() && !typedOut?.trim() }
  })
  const times = campaignTimes(rows, {
    windows,
    day: processing.date,
    settings: settingsOf(line),
    before: { trolleys: before, settings: ovenSettings(baseOf(shownOven(line)), storedChanges(line.id)) },
    anew: anew.has(line.id),
    now: absoluteMinutes(today(), timeNow())!,
  })
  const inView = dayNumber(processing.date)
  return rows.flatMap((row, at): CampaignRow[] => {
    const { place, trolleyNo, date, record, stored: entry, owner, timeIn, blank } = row
    const { exit } = times[at]!
    const left = exit !== null && productionDayAt(windows, exit) < inView
    const carried = !!record?.nganClosed
    if (carried && left && row.typedOut === undefined) return []
    const fold = left ? 'left' : date > processing.date ? 'later' : ''
    return [{ ...times[at]!, place, trolleyNo, date, record, stored: entry, owner, timeIn, carried, blank, fold }]
  })
}
