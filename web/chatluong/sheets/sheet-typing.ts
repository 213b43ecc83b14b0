// What people have typed into the sheets of a day and not saved: known cell by cell, and laid over what is read next.
import type { LabSample } from '#records/laboratory-samples'
import type { EquipmentRun, TestRow } from '#records/laboratory-sheets'
import type { Gathering } from '#chatluong/sheets/core/gathering'
import { besideStored, rowChange, fittingCells, mergeRuns, rowKey, signRow } from '#chatluong/sheets/core/sheet-merge'
import { isPractice, readingsOf } from '#chatluong/sheets/core/typing'
import { computeRow, definitionOf, hasValue, type SheetKind } from '#chatluong/terms/core/indicators'
import { bookTurn } from '#chatluong/samples/samples'
import type { SheetChange } from './sheet-changes'
import { waitingChanges } from './sheet-sending'
import { isEqual } from '#utils/together/merge'

/** What a page has typed into one sheet and not saved. */
export interface Typed {
  rows: { row: TestRow; stored?: TestRow }[]
  runs?: { shown: EquipmentRun[]; now: EquipmentRun[] }
}

interface SheetsOfDay {
  sheets: Gathering
  day: () => string
  /** Those that belong there. */
  samples: () => LabSample[]
  /** Nobody changes the row any more. */
  fixed: (row: TestRow) => boolean
}

export function sheetTyping(kind: SheetKind, { sheets, day, samples, fixed }: SheetsOfDay) {
  /** A row as the server has it. */
  const stored = new WeakMap<TestRow, TestRow>()
  const shownRuns = new Map<string, EquipmentRun[]>()
  /** Another tester's value, by sheet, row and field. */
  const disputes = new Map<string, unknown>()

  const placeOf = (indicator: string, row: TestRow, field: string) => `${day()} ${indicator} ${rowKey(row)} ${field}`

  /** The cells of a row that somebody filled in; grade and defaults come by themselves. */
  const typedCells = (indicator: string, row: TestRow) => (fixed(row) ? [] : filledCells(indicator, row))
  function filledCells(indicator: string, row: TestRow) {
    const definition = definitionOf(kind, indicator)!
    const change = rowChange(definition, stored.get(row), row)
    if (!change) return []
    return Object.entries(change.cells).flatMap(([field, { now }]) => {
      const column = definition.columns.find((one) => one.field === field)
      return field === 'grade' || (!stored.has(row) && (!hasValue(now) || now === column?.defaultVal)) ? [] : [field]
    })
  }
  const isTyped = (indicator: string, row: TestRow) => {
    const was = stored.get(row)
    return (!!was && rowKey(was) !== rowKey(row)) || typedCells(indicator, row).length > 0
  }
  const runsChanged = (indicator: string) =>
    !isEqual(sheets[indicator]?.equipAssignments ?? [], shownRuns.get(indicator) ?? [])

  /** The samples of the rows, with the numbers that these had. */
  const owners = new WeakMap<TestRow, { id: string; lot: string }>()
  let book = bookTurn()
  function own() {
    book = bookTurn()
    const ids = new Map(samples().map(({ id, batchPKN }) => [String(batchPKN), id]))
    for (const { rows } of Object.values(sheets))
      for (const row of rows) {
        const [lot, id] = [String(row.lot), ids.get(String(row.lot))]
        if (id) owners.set(row, { id, lot })
      }
  }
  /** Somebody numbers the day anew while another one types: his readings stay with their samples. */
  function followNumbers() {
    if (book === bookTurn()) return
    book = bookTurn()
    const numbers = new Map(samples().map(({ id, batchPKN }) => [id, String(batchPKN)]))
    for (const { rows } of Object.values(sheets))
      for (const row of rows) {
        const owner = owners.get(row)
        const lot = owner && numbers.get(owner.id)
        if (!lot || lot === owner.lot || String(row.lot) !== owner.lot) continue
        owners.set(row, { ...owner, lot })
        row.lot = lot
        if (stored.has(row)) stored.set(row, { ...stored.get(row)!, lot })
      }
  }

  /** Takes what is typed off the page, to lay it on top of the sheets as they are read next. */
  function typedNow() {
    followNumbers()
    const all: Record<string, Typed> = {}
    for (const [indicator, state] of Object.entries(sheets)) {
      const rows = state.rows.filter((row) => isTyped(indicator, row)).map((row) => ({ row, stored: stored.get(row) }))
      const runs = runsChanged(indicator)
        ? { shown: shownRuns.get(indicator) ?? [], now: state.equipAssignments ?? [] }
        : undefined
      if (rows.length || runs) all[indicator] = { rows, runs }
    }
    return all
  }

  function layOver(indicator: string, { rows, runs }: Typed) {
    const state = sheets[indicator]!
    const definition = definitionOf(kind, indicator)!
    for (const typed of rows) {
      const change = rowChange(definition, typed.stored, typed.row)
      if (!change) continue
      const name = change.before ?? change
      const there = name.lot ? state.rows.find((row) => rowKey(row) === rowKey(name)) : undefined
      // A new row stays the one that the page knows; one that was deleted meanwhile begins anew.
      if (!there) state.rows.push(typed.stored ? { ...typed.row } : typed.row)
      else {
        for (const [field, { was, now }] of Object.entries(fittingCells(definition, there, change))) {
          if (!typed.stored && !hasValue(now)) continue
          const value = there[field]
          const isNews = hasValue(value) && ![...was, now].includes(value) && readingsOf(definition).includes(field)
          if (isNews) disputes.set(placeOf(indicator, there, field), value)
          there[field] = now
        }
        Object.assign(there, { lot: change.lot, sampleNo: change.sampleNo })
        computeRow(definition, there)
      }
    }
    if (runs)
      state.equipAssignments = mergeRuns({ shown: runs.shown, mine: runs.now, stored: state.equipAssignments ?? [] })
  }

  /** Cells that wait on this device for the network are part of the sheet. */
  function layWaiting(indicator: string) {
    const state = sheets[indicator]!
    const definition = definitionOf(kind, indicator)!
    const waiting = waitingChanges(kind).filter((change) => change.indicator === indicator)
    if (!waiting.length) return
    const days = new Set(samples().map((one) => one.prepDate || one.sampleDate))
    for (const change of waiting) {
      if (!days.has(change.testDate)) continue
      for (const { before, lot, sampleNo, cells } of change.rows) {
        let row = state.rows.find((one) => rowKey(one) === rowKey(before ?? { lot, sampleNo }))
        if (fixed(row ?? { lot, sampleNo })) continue
        if (!row) state.rows.push((row = { lot, sampleNo }))
        for (const [field, { now }] of Object.entries(cells)) row[field] = now
        if (change.tester?.id) signRow(definition, row, new Set(Object.keys(cells)), change.tester)
        computeRow(definition, row)
      }
    }
  }

  /** The day of the sheet to which a row belongs. */
  function dayOf({ lot }: TestRow) {
    const sample = samples().find((one) => String(one.batchPKN) === String(lot))
    return sample?.prepDate || sample?.sampleDate || day()
  }

  /** What was typed into rows that nobody changes any more, beside what is stored there. */
  const lockedOut = () =>
    Object.entries(sheets).flatMap(([indicator, state]) =>
      state.rows.flatMap((row): SheetChange[] => {
        const definition = definitionOf(kind, indicator)!
        const people = new Set([...readingsOf(definition), 'note']) // the rest comes by itself
        const typed = fixed(row)
          ? filledCells(indicator, row).filter((field) => people.has(field) && !isPractice(row, field))
          : []
        if (!typed.length) return []
        const was = stored.get(row)
        const { cells, ...name } = rowChange(definition, was, row)!
        const own = Object.fromEntries(typed.map((field) => [field, cells[field]!]))
        const testDate = dayOf(row)
        const id = state.docIds?.[testDate]
        return [{ kind, indicator, testDate, id, rows: besideStored([{ ...name, cells: own }], was ? [was] : []) }]
      }),
    )

  return {
    own,
    stored,
    shownRuns,
    disputes,
    placeOf,
    typedCells,
    isTyped,
    runsChanged,
    typedNow,
    layOver,
    layWaiting,
    lockedOut,
  }
}
