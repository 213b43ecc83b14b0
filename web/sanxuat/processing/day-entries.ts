// What shifts have typed into the entry tables, by factory and day, until the server has it: it outlives a reload, is sent
// later where there was no network, and comes back into its cells where the server refuses it.
//
//   const typed = dayEntries('rolling', 'Cán kéo')
//   const draft = besideEntries(typed, () => ({ removed: new Set<string>() }))
//   await holdSheets(typed, sheets)     // without a network; `typed().saved(…)` then, as after any save
import { entrySheet, type SheetOptions } from '#components/forms/entry-sheet'
import { keptForm } from '#components/forms/field-form'
import { redraw } from '#components/screens'
import { LINE_RECORDS, type LineRecord } from '#records/line-records'
import { LATE_SHEETS, type LateSheet, type LateSheets, lateSheets, withLate } from '#sanxuat/lines/late-sheets'
import { maskEntry } from '#sanxuat/time-masks'
import { newCode } from '#utils/codes'
import { showDay } from '#utils/dates'
import { deviceText } from '#utils/device-store'
import { showWaiting } from '#utils/lists/live-list'
import { networkIsAway } from '#utils/network'
import { me } from '#utils/me'
import { modules } from '#utils/modules'
import { onChanged } from '#utils/news'
import {
  dropEntry,
  readWaiting,
  addToEntry,
  SOMETHING_WAITS,
  waitingEntries,
  type WaitingEntry,
} from '#utils/offline/outbox'
import { processing } from './processing-state'
import { formOpen, takeWaiting } from './stage-in-view'

export type EntrySheet = ReturnType<typeof entrySheet>

/** Of the cells of a row that nobody has stored yet; no other one has it, also after a reload. */
export const newPlace = <Kind extends string>(kind: Kind) => `${kind}|${newCode()}` as const

/** Lists, sets and maps. */
type Beside = Record<string, unknown>

export interface DayEntries {
  (): EntrySheet
  /** Of the table. */
  key: string
  title: string
  /** Factory and day in view. */
  day: () => string
  beside?: (sheet: EntrySheet) => Beside
}

const sizeOf = (value: unknown) =>
  Array.isArray(value) ? value.length : value instanceof Set || value instanceof Map ? value.size : 0
const holds = (state: Beside | undefined) => Object.values(state ?? {}).some(sizeOf)
/** What came into being since stays. */
function join(state: Beside, before: Beside) {
  for (const [name, old] of Object.entries(before)) {
    const now = state[name]
    if (Array.isArray(now)) now.unshift(...(old as unknown[]))
    else if (now instanceof Set) for (const one of old as Set<unknown>) now.add(one)
    else if (now instanceof Map)
      for (const [key, one] of old as Map<unknown, unknown>) if (!now.has(key)) now.set(key, one)
  }
}

interface Day {
  sheet: EntrySheet
  keep: () => void
  /** Cells that came back, by the entry that was refused. */
  back: Map<number, LateSheets['cells']>
}
const tables: { typed: DayEntries; days: Map<string, Day> }[] = []
const dayOf = new WeakMap<EntrySheet, Day>()

/** What was typed for another day or factory waits there until somebody comes back to it. */
export function dayEntries(
  key: string,
  title: string,
  options: SheetOptions = { typed: () => redraw(), timeMask: maskEntry },
): DayEntries {
  const days = new Map<string, Day>()
  const begin = (name: string) => {
    const sheet: EntrySheet = entrySheet({ ...options, changed: () => day.keep() })
    const beside = () => typed.beside?.(sheet)
    const kept = keptForm<{ cells: LateSheets['cells']; beside?: Beside }>({
      name: `sanxuat/${key}/${name}`,
      read: () => ({ cells: sheet.cells(), beside: beside() }),
      restore(state) {
        sheet.takeBack(state.cells)
        if (state.beside) join(beside() ?? {}, state.beside)
      },
    })
    const day: Day = {
      sheet,
      back: new Map(),
      keep() {
        if (sheet.count || holds(beside())) kept.keepSoon()
        else kept.drop()
        for (const entry of refusedOf(typed, name))
          if (day.back.has(entry.id) && isSettled(sheetsOf(entry), sheet, holds(beside()))) void dropEntry(entry)
      },
    }
    days.set(name, day)
    dayOf.set(sheet, day)
    void kept.takeBack(() => sheet.count > 0).then(() => comeBack(typed, name, day))
    return day
  }
  const typed: DayEntries = Object.assign(() => (days.get(typed.day()) ?? begin(typed.day())).sheet, {
    key,
    title,
    day: () => `${modules.currentFactory}|${processing.date}`,
  })
  tables.push({ typed, days })
  return typed
}

/** What belongs to the typing of a day but is no cell: rows that were added or taken out. */
export function besideEntries<State extends object>(typed: DayEntries, make: () => State) {
  const states = new WeakMap<EntrySheet, State>()
  const kept = new WeakSet<State>()
  const stateOf = (sheet: EntrySheet) => {
    const state = states.get(sheet) ?? make()
    states.set(sheet, state)
    return state
  }
  typed.beside = stateOf as (sheet: EntrySheet) => Beside
  return (sheet = typed()): State => {
    const state = stateOf(sheet)
    const isHeld = holds(state as Beside)
    if (isHeld || kept.has(state)) dayOf.get(sheet)?.keep()
    if (isHeld) kept.add(state)
    else kept.delete(state)
    return state
  }
}

// ---- without a network

const waitingSheets = () => waitingEntries.filter(({ kind }) => kind === LATE_SHEETS)
const sheetsOf = (entry: WaitingEntry) => entry.data as LateSheets

/** Without those that nobody can read. */
function goodCells(sheet: EntrySheet): LateSheets['cells'] {
  const good = sheet.changes()
  return sheet.cells().flatMap(([row, all]) => {
    const open = all.filter(([column]) => column in (good.get(row) ?? {}))
    return open.length ? [[row, open]] : []
  })
}

/** On the device, and sent when the network is back. False while it waits. `cells`: what comes back when it is refused. */
export function holdSheets(
  typed: DayEntries,
  sheets: readonly LateSheet[],
  cells = goodCells(typed()),
): Promise<boolean> {
  const [factory, day = ''] = typed.day().split('|')
  const beside = typed.beside?.(typed())
  return lateSheets.save(
    { table: typed.key, day: typed.day(), cells, beside, by: me.id || null, sheets },
    {
      title: `${typed.title} ngày ${showDay(day)}, nhà máy ${factory}`,
      says: cells.flatMap(([, row]) => row.map(([, { label, text }]) => `${String(label)}: ${String(text)}`)),
      place: location.pathname + location.search,
    },
  )
}

type Lay = (stored?: LineRecord) => LineRecord | undefined
const lays = new Map<number, Map<string, Lay>>()
/** The same row as long as the stored one is the same: tables know their rows by it. */
function laysOf(entry: WaitingEntry) {
  const known = lays.get(entry.id)
  if (known) return known
  const made = new Map(
    sheetsOf(entry).sheets.map((sheet) => {
      const rows = new WeakMap<object, LineRecord>()
      const lay: Lay = (stored) => {
        if (!stored && !sheet.isNew) return undefined // a list of other days
        const of = stored ?? sheet
        const row = rows.get(of) ?? withLate(stored, sheet)
        rows.set(of, row)
        return row
      }
      return [`${sheet.collection ?? LINE_RECORDS}/${sheet.id}`, lay] as const
    }),
  )
  lays.set(entry.id, made)
  return made
}

/** The lists show what waits as stored, one entry upon the other. */
function show() {
  const all = new Map<string, Lay>()
  for (const entry of waitingSheets())
    if (!entry.problem)
      for (const [path, lay] of laysOf(entry)) {
        const before = all.get(path)
        all.set(path, before ? (stored) => lay(before(stored)) : lay)
      }
  showWaiting(LATE_SHEETS, all)
}

// ---- refused

const refusedOf = ({ key }: DayEntries, day: string) =>
  waitingSheets().filter((entry) => entry.problem && sheetsOf(entry).table === key && sheetsOf(entry).day === day)

/**
 * Cells whose row another machine took away: nobody can empty them, and once told they go. Those of a refused entry stay with
 * it, until the person has decided about it.
 */
export function giveUpGone(typed: DayEntries, places: readonly string[]) {
  if (networkIsAway()) return // the device may have an older list
  const back = new Set(refusedOf(typed, typed.day()).flatMap((entry) => sheetsOf(entry).cells.map(([row]) => row)))
  for (const place of places) if (!back.has(place)) typed().dropRow(place)
}

/** Why cells of the day in view have come back. */
export const refusedCells = (typed: DayEntries) =>
  [...new Set(refusedOf(typed, typed.day()).map(({ problem }) => problem))].map(
    (problem) => `Số nhập khi mất mạng chưa được lưu: ${problem}`,
  )

/** Corrected and stored, or emptied on purpose. */
function isSettled({ cells, beside }: LateSheets, sheet: EntrySheet, isOpen: boolean) {
  if (!cells.length) return holds(beside as Beside) && !isOpen
  const open = new Map(sheet.cells().map(([row, all]) => [row, new Map(all)]))
  return cells.every(([row, all]) => all.every(([column]) => !open.get(row)?.has(column)))
}

async function comeBack(typed: DayEntries, name: string, day: Day) {
  const refused = refusedOf(typed, name)
  for (const [id, cells] of day.back)
    if (!refused.some((entry) => entry.id === id)) {
      day.back.delete(id) // sent again, or given up
      day.sheet.giveUp(cells)
    }
  // Of a cell that was saved twice the last entry stands in the table.
  for (const entry of [...refused].reverse()) {
    const { cells, beside, isBack } = sheetsOf(entry)
    if (day.back.has(entry.id)) continue
    day.back.set(entry.id, cells)
    if (isBack) continue // what was kept of the table has them
    // Of what others stored the person has been told.
    day.sheet.takeBack(
      cells.map(([row, all]) => [row, all.map(([column, { seen: _seen, ...edit }]) => [column, edit])]),
    )
    if (beside && typed.beside) join(typed.beside(day.sheet), beside as Beside)
    day.keep()
    await addToEntry(entry, { isBack: true })
  }
  redraw()
}

/** The lists bring what has arrived a moment later, ms. */
const DELAY_MS = 2000
onChanged('outbox', ({ arrived, refused }) => {
  if (arrived) setTimeout(show, DELAY_MS)
  else show()
  // Part of it has arrived, and the person reads what others entered: the table shows both.
  if (refused) setTimeout(() => formOpen() || takeWaiting(), DELAY_MS)
  for (const { typed, days } of tables) for (const [name, day] of days) void comeBack(typed, name, day)
})
if (deviceText(SOMETHING_WAITS)) void readWaiting()
