// The test sheets of one day on the page, for block rubber or for latex: read, filled in, saved. What somebody typed
// stays through every reading of the day, and while another day is looked at.
import { redraw } from '#components/screens'
import type { LabSample } from '#records/laboratory-samples'
import type { Reading, TestRow, TestSheet } from '#records/laboratory-sheets'
import { me } from '#utils/me'
import { onChanged } from '#utils/news'
import { reasonsForChanges, takeReasons } from '#chatluong/trash/trash-reasons'
import { type DateKind, emptyGathering, type Gathering, samplesOf } from '#chatluong/sheets/core/gathering'
import { definitionOf, indicatorsOf, type SheetKind } from '#chatluong/terms/core/indicators'
import { rowChange, mergeRows, type RowChange, rowKey } from '#chatluong/sheets/core/sheet-merge'
import { reasonOf } from '#utils/reason'
import type { SheetChange } from './sheet-changes'
import { saveSheets } from './sheet-sending'
import { daysWith, gatherDay, readSheets, samplesFor, sheetLists } from './sheets'
import { keepSheets } from './sheet-kept'
import type { SavedDay } from './sheet-saved'
import { sheetTyping, type Typed } from './sheet-typing'
import { isEqual } from '#utils/together/merge'

export interface DayOptions {
  /** Adds the rows that the samples ask for. */
  fill?: (indicator: string) => void
  /** The sheets are on the page, anew. */
  taken?: () => void
  /** Somebody is typing: what changed elsewhere waits until the cell is left. */
  busy?: () => boolean
  /** The sample of a row that belongs to another day: it is saved there. */
  elsewhere?: (row: TestRow) => LabSample | undefined
  /** Nobody changes the row any more: what was typed there is not saved. */
  fixed?: (row: TestRow) => boolean
  /** Takes what was typed into such rows before they were. The sheet doesn't go on showing it. */
  refused?: (changes: SheetChange[]) => void
}

/** The sheets on the page, for whoever prints them. */
export const openSheets: Partial<Record<SheetKind, Gathering>> = {}

/** They say of a row what was measured, and are no cells. */
const marks = new Set(['generated', 'measured'])
const passing = new Set(['status', 'updatedAt', '_syncAt'])

const copy = <Value>(value: Value) => JSON.parse(JSON.stringify(value)) as Value

export function sheetDay(
  kind: SheetKind,
  { fill, taken, busy = () => false, elsewhere, fixed = () => false, refused = () => {} }: DayOptions = {},
) {
  /** By indicator. The object stays; its sheets are others after each reading. */
  const sheets: Gathering = (openSheets[kind] = emptyGathering(kind))
  let by: DateKind = 'prepDate'
  let date = ''
  let loading = false
  let problem = ''
  let whole = false
  let saving = false
  /** Something has changed elsewhere that the page does not show yet. */
  let behind = false
  /** Readings of the day in their order: an answer that comes late does not bring back what was before. */
  let asked = 0
  let answered = 0
  /** What the page took from the sample book. */
  let book = ''
  /** The days whose sheets it took. */
  let days = ''
  /** How often the rows were given to the page, or what counts as saved has changed. */
  let turn = 0
  /** What the server had, by day. */
  const known = new Map<string, TestSheet[]>()
  const parked = new Map<string, Record<string, Typed>>()
  /** Rows that somebody has added by a button: one too many, or with another's lot, goes again. */
  const added = new WeakSet<TestRow>()
  const samplesHere = () => samplesOf(kind, samplesFor(kind), by, date)
  const typing = sheetTyping(kind, { sheets, day: () => date, samples: samplesHere, fixed })
  const { stored, shownRuns, disputes, placeOf, typedCells, isTyped, runsChanged, typedNow, lockedOut } = typing

  const keyNow = () => `${by} ${date}`
  const held = () => saving || busy()
  /** Rows follow the samples of the day; how far these are follows from the rows. */
  const bookNow = () =>
    JSON.stringify(samplesHere(), (field, value: unknown) => (passing.has(field) ? undefined : value))

  const daysNow = () => daysWith(kind, by, date).join()

  function take(read: readonly TestSheet[], typed: Record<string, Typed>) {
    refused(lockedOut())
    const isBlank = (indicator: string, row: TestRow) =>
      added.has(row) && !stored.has(row) && !isTyped(indicator, row) && !fixed(row)
    const blank = new Map(
      Object.entries(sheets).map(([indicator, { rows }]) => [indicator, rows.filter((row) => isBlank(indicator, row))]),
    )
    Object.assign(sheets, gatherDay(kind, by, date, read))
    for (const [indicator, state] of Object.entries(sheets)) {
      typing.layWaiting(indicator)
      for (const row of state.rows) stored.set(row, { ...row })
      shownRuns.set(indicator, copy(state.equipAssignments ?? []))
      fill?.(indicator)
      if (typed[indicator]) typing.layOver(indicator, typed[indicator])
      const there = new Set(state.rows.map(rowKey))
      for (const row of blank.get(indicator) ?? []) if (!row.lot || !there.has(rowKey(row))) state.rows.push(row)
    }
    typing.own()
    turn++
    taken?.()
    redraw()
  }

  /** Rows to save by the day of the sheet to which they belong. */
  function changesOf(indicator: string, unknown: Set<string>, moved: Map<TestRow, string>) {
    const state = sheets[indicator]!
    const definition = definitionOf(kind, indicator)!
    const samples = new Map(samplesHere().map((one) => [String(one.batchPKN), one]))
    const changes = new Map<string, SheetChange>()
    const rowsOf = (testDate: string) => {
      const change = changes.get(testDate) ?? { kind, indicator, testDate, id: state.docIds?.[testDate], rows: [] }
      changes.set(testDate, change)
      return change.rows
    }
    for (const row of state.rows) {
      if (fixed(row)) continue
      const was = stored.get(row)
      const change = rowChange(definition, was, row)
      if (!change) continue
      const here = samples.get(String(row.lot))
      const sample = here ?? elsewhere?.(row)
      if (!sample) {
        if (isTyped(indicator, row)) unknown.add(String(row.lot || '(trống)'))
        continue
      }
      const target = sample.prepDate || sample.sampleDate!
      if (!here) moved.set(row, target)
      const days = (was && state.daysOf?.[rowKey(was)]) ?? []
      rowsOf(target).push(!was || days.includes(target) || !days.length ? change : wholeRow(indicator, row))
      for (const day of days) if (day !== target) rowsOf(day).push(change) // the older copy must not contradict
    }
    if (runsChanged(indicator)) {
      const runs = state.equipAssignments ?? []
      const was = state.storedRuns ?? []
      const days = new Set([...samples.values()].map((one) => one.prepDate || one.sampleDate!))
      for (const day of days) {
        const mine = (lot: string) => {
          const sample = samples.get(String(lot))
          return !sample || (sample.prepDate || sample.sampleDate) === day
        }
        rowsOf(day)
        const now = runs.filter(
          (run) => was.some((old) => isEqual(old, run)) || !run.lots?.length || run.lots.some(mine),
        )
        changes.get(day)!.runs = { was, now }
      }
    }
    return [...changes.values()]
  }
  const wholeRow = (indicator: string, row: TestRow): RowChange =>
    rowChange(definitionOf(kind, indicator)!, undefined, row)!

  /** Two rows with one number would become one. */
  function twice(indicator: string) {
    const seen = new Set<string>()
    return sheets[indicator]!.rows.find((row) => {
      const key = rowKey(row)
      return !!row.lot && (seen.has(key) || !seen.add(key))
    })
  }

  const { takeKept, tellKept } = keepSheets(
    kind,
    () => {
      const typed = typedNow()
      return [...parked, ...(Object.keys(typed).length ? [[keyNow(), typed] as const] : [])]
    },
    (key, typed) => {
      if (!parked.has(key)) parked.set(key, typed)
    },
  )

  /** Cells that are not saved. */
  const unsaved = (indicator: string) =>
    (sheets[indicator]?.rows ?? []).reduce((count, row) => {
      const cells = typedCells(indicator, row)
      return count + (cells.filter((field) => !marks.has(field)).length || Number(cells.length > 0))
    }, 0) + Number(runsChanged(indicator))

  const day = {
    kind,
    sheets,
    added,
    get date() {
      return date
    },
    get by() {
      return by
    },
    get turn() {
      return turn
    },
    /** The day is being read for the first time. */
    get loading() {
      return loading
    },
    /** What is shown is what the server has, not the device's part of it. */
    get whole() {
      return whole
    },
    /** Why the last reading failed. */
    get problem() {
      return problem
    },

    /** Shows a day: from memory at once where it was seen before, then as the server has it. The latest call counts. */
    async open(nextBy: DateKind, next: string) {
      takeKept()
      if (`${nextBy} ${next}` !== keyNow()) {
        const typed = typedNow()
        refused(lockedOut())
        if (Object.keys(typed).length) parked.set(keyNow(), typed)
        by = nextBy
        date = next
        Object.assign(sheets, emptyGathering(kind))
        shownRuns.clear()
        loading = false
        whole = false
        if (known.has(keyNow())) take(known.get(keyNow())!, leave())
      }
      await day.refresh()
    },

    /** Reads the day again. Under somebody's hands nothing changes, unless it shows what is not stored (`atOnce`). */
    async refresh(atOnce = false) {
      if (!date) return
      const key = keyNow()
      if (known.has(key) && (atOnce ? saving : held())) return void (behind = true)
      if (!known.has(key)) {
        loading = true
        redraw()
      }
      const own = ++asked
      behind = false
      book = bookNow()
      days = daysNow()
      try {
        const { sheets: read, whole: all } = await readSheets(kind, by, date)
        if (key !== keyNow()) return void known.set(key, read)
        if (own < answered) return
        answered = own
        const first = !known.has(key)
        whole = all
        problem = ''
        known.set(key, read)
        loading = false
        if (first || !(atOnce ? saving : held())) take(read, { ...leave(), ...typedNow() })
        else behind = true
      } catch (error) {
        if (key !== keyNow() || own < answered) return
        const first = !known.has(key)
        console.error(`Load ${kind} sheets error:`, error)
        problem = reasonOf(error)
        loading = whole = false
        // What the device knows of the day, and the rows that the samples ask for.
        if (first) await sheetLists[kind].showCopy()
        if (first) take(sheetLists[kind].rows, { ...leave(), ...typedNow() })
      }
      tellKept()
      redraw()
    },

    /** Reads the day again where the sample book says something else of it than it did. */
    async follow() {
      if (known.has(keyNow()) && (bookNow() !== book || daysNow() !== days)) await day.refresh()
    },

    /** A day was written outside its screen: it is read again, at once or at its next opening. */
    forget(changed: string, atOnce = false) {
      for (const [key, read] of known)
        if (key.endsWith(changed) || read.some(({ testDate }) => testDate === changed))
          if (key !== keyNow()) known.delete(key)
          else void day.refresh(atOnce)
    },

    /** Rows that nobody changes any more show what is stored. */
    release() {
      if (lockedOut().length) take(known.get(keyNow()) ?? sheetLists[kind].rows, typedNow())
    },

    unsaved,
    /** Names of the indicators whose cells are not saved. */
    unsavedSheets: () =>
      indicatorsOf(kind).flatMap((indicator) => (unsaved(indicator) ? definitionOf(kind, indicator)!.label : [])),
    typedCells,
    isStored: (row: TestRow) => stored.has(row),
    /** The rows as they are stored, without what is typed. */
    storedRows: (indicator: string) => (sheets[indicator]?.rows ?? []).flatMap((row) => stored.get(row) ?? []),
    /** Anywhere, also on days that were left. */
    anyUnsaved: () => parked.size > 0 || Object.keys(typedNow()).length > 0,
    /** What another tester has typed into the cell; undefined: nothing in between. */
    disputed: (indicator: string, row: TestRow, field: string) => disputes.get(placeOf(indicator, row, field)),

    /** Throws what people read when it is refused; all that was typed stays. `because`: see `reasonsForChanges`. */
    async save(indicator: string, because?: string): Promise<SavedDay> {
      const key = keyNow()
      const double = twice(indicator)
      if (double)
        throw new Error(`Lô ${double.lot} có hai dòng cùng mẫu số ${double.sampleNo ?? '(trống)'}. Sửa số mẫu rồi lưu.`)
      const unknown = new Set<string>()
      const moved = new Map<TestRow, string>()
      const typed = typedNow()[indicator]
      const changes = changesOf(indicator, unknown, moved)
      if (!typed || !changes.length) return { idle: !typed, disputed: 0, unknown: [...unknown], moved: [] }
      for (const change of changes) change.tester = { id: me.id, name: me.name }
      const sent = sheets[indicator]!.rows.map((row) => [row, { ...row }] as const)
      const definition = definitionOf(kind, indicator)!
      const write = async () => {
        for (const { id, testDate, rows } of changes) {
          const next = (old: readonly TestRow[]) => mergeRows(definition, old, rows).rows
          const there = sheetLists[kind].byId(id ?? '')?.rows
          if (!(await reasonsForChanges(sheetLists[kind].name, id, indicator, testDate, next, there, because)))
            return undefined
        }
        for (const change of changes) change.reasons = takeReasons(change.id)
        return saveSheets(changes)
      }
      saving = true
      const saved = await write().finally(() => {
        saving = false
        setTimeout(catchUp)
      })
      if (!saved) return { abandoned: true, disputed: 0, unknown: [], moved: [] }
      const { sheets: now, conflicts, offline } = saved
      if (key === keyNow())
        for (const row of typed.rows)
          for (const f of Object.keys(row.row)) disputes.delete(placeOf(indicator, row.row, f))
      for (const { lot, sampleNo, field, theirs } of conflicts)
        disputes.set(placeOf(indicator, { lot, sampleNo }, field), theirs)
      const left = sent.flatMap(([row, was]) =>
        moved.has(row) && isEqual(row, was) && !conflicts.some((one) => rowKey(one) === rowKey(row)) ? [row] : [],
      )
      sheets[indicator]!.rows = sheets[indicator]!.rows.filter((row) => !left.includes(row))
      const stays = (row: TestRow) =>
        unknown.has(String(row.lot || '(trống)')) || conflicts.some((one) => rowKey(one) === rowKey(row))
      for (const [row, was] of sent) if (!stays(row)) stored.set(row, was)
      if (offline) {
        shownRuns.set(indicator, copy(sheets[indicator]!.equipAssignments ?? []))
        turn++
      } else {
        const ids = new Set(now.map(({ id }) => id))
        const read = [...(known.get(key) ?? []).filter(({ id }) => !ids.has(id)), ...now]
        known.set(key, read)
        if (key === keyNow()) {
          behind ||= asked > answered // a reading on its way may be from before
          answered = ++asked
          take(read, typedNow())
        }
      }
      redraw()
      return {
        offline,
        disputed: conflicts.length,
        theirs: conflicts.map(
          ({ lot, sampleNo, theirs }) =>
            `lô ${lot}, mẫu ${sampleNo ?? ''}: ${String((theirs as Reading) ?? '(trống)').replace('.', ',')}`,
        ),
        unknown: [...unknown],
        moved: left.map((row) => ({ lot: String(row.lot), day: moved.get(row)! })),
      }
    },
  }

  onChanged('sheets', ({ kind: changed, days, atOnce, typed }) => {
    if (changed === kind && !(typed && saving)) for (const one of new Set(days)) if (one) day.forget(one, atOnce)
  })

  /** Readings of the day's samples have come to the sheet of another one. */
  const readMore = () => void (known.has(keyNow()) && daysNow() !== days && day.refresh())
  onChanged('sheetsRead', (read) => read === kind && readMore())
  onChanged('sheets', (written) => written.kind === kind && !saving && readMore())

  onChanged('samples', () => {
    if (known.has(keyNow()) && bookNow() !== book) void day.refresh()
  })
  /** Who has left the cell, or saved, sees what changed meanwhile. */
  function catchUp() {
    if (behind && !held()) void day.refresh()
  }
  document.addEventListener('focusout', () => setTimeout(catchUp, 300))

  /** What was typed on this day before another one was looked at. */
  function leave() {
    const typed = parked.get(keyNow()) ?? {}
    parked.delete(keyNow())
    return typed
  }
  return day
}
export type SheetDay = ReturnType<typeof sheetDay>
