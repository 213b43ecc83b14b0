// The table of a test sheet, for every indicator by its definition: a row for each sample, a column for each reading. A
// filled cell changes its own row; the others are not drawn again.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { guard } from 'lit-html/directives/guard.js'
import { keyed } from 'lit-html/directives/keyed.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { inParts } from '#components/tables/behind'
import { choices, suggestions } from '#components/choices'
import { askOnce } from '#components/dialog'
import { enterField, sheetKeys } from '#components/forms/entry-sheet'
import { drawNow, redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { unlessTyped } from '#components/fields/unless-typed'
import type { SvrIndicator } from '#records/laboratory-samples'
import type { Reading, TestRow } from '#records/laboratory-sheets'
import { readNumber, round } from '#utils/numbers'
import { SAMPLE_GRADE_OPTIONS } from '#chatluong/terms/core/constants'
import {
  definitionOf,
  hasValue,
  type IndicatorDefinition,
  type SheetColumn,
  stepDecimals,
} from '#chatluong/terms/core/indicators'
import { rowKey } from '#chatluong/sheets/core/sheet-merge'
import {
  fillCell,
  fillShared,
  newRow,
  nextSampleNo,
  isWithinLimits,
  sharedColumns,
  type Specs,
} from '#chatluong/sheets/core/typing'
import { cellFault, resultShown, rowFaults } from '#chatluong/sheets/core/possible'
import { fmtHalfUp } from './round'
import { resultDecimals } from '#chatluong/verdicts/core/evaluate'
import { getLatexSpecs } from '#chatluong/verdicts/standards'
import type { SheetDay } from './sheet-day'

export interface GridOptions {
  day: SheetDay
  /** Rows that are shown; all by default. */
  shows?: (row: TestRow) => boolean
  /** The sample of the row: where the book has it, nobody types lot and grade. */
  sampleOf: (row: TestRow) => { grade?: string } | undefined
  /** Offered where somebody types a lot. */
  lots?: () => readonly string[]
  specs: (grade: string) => Specs | undefined
  /** Another answer means that the limits have changed. */
  limits?: () => unknown
  /** What the Mooney instrument of the lot tells apart. */
  stepOf?: (lot: string) => number
  /** A cell was filled in. */
  filled?: (indicator: string) => void
  readOnly?: () => boolean
  /** Why nobody changes this row; undefined where people may. */
  fixed?: (row: TestRow) => string | undefined
}

/** Lines of a message that people still read. */
const MAX_LINES = 6
const UNREAD = 'Không đọc được số này'
/** Cells that people fill with numbers. */
const READINGS = 'input[inputmode]:not([readonly], [tabindex="-1"])'
const comma = (text: string) => text.replace('.', ',')
const decimalsOf = ({ step }: SheetColumn) => (step === undefined ? 2 : Math.max(1, stepDecimals(step)))

/** The lot stays in sight beside the readings; phones have no room for its grade, and name the sample with it: 647/2. */
const looks: Record<string, string> = { lot: 'k-fix fw-bold', grade: 'd-none d-lg-table-cell' }

/** Cells that come in one frame: a whole sheet holds a phone up for a quarter of a second. */
const CELLS_PER_FRAME = 40
/** Somebody goes on at a cell that may be in any of them. */
let wantsAll = false

/** Who chooses a sheet by keyboard goes on at its first empty cell: the buttons above would take twenty presses of Tab. */
export function enterSheet(body: string) {
  wantsAll = true
  drawNow()
  wantsAll = false
  const cells = [...document.querySelectorAll<HTMLInputElement>(`#${body} ${READINGS}`)]
  const cell = cells.find(({ value }) => !value) ?? cells[0]
  if (cell) enterField(cell)
}

export function sheetGrid(options: GridOptions) {
  const { day } = options
  const { kind, sheets } = day
  /** How often a row has changed: only then it is drawn again. */
  const versions = new WeakMap<TestRow, number>()
  let all = 0
  /** By these the table knows its rows again, also after their number was changed. */
  const names = new WeakMap<TestRow, string>()
  /** Typed texts that are no number, or none that can be, by row. They stay in their cells until they are mended. */
  const misread = new WeakMap<TestRow, Map<string, { text: string; why: string }>>()

  /** The sheet on the page. */
  let drawn = { indicator: '', body: '' }

  const changed = (row: TestRow) => versions.set(row, (versions.get(row) ?? 0) + 1)
  const isFixed = (row: TestRow) => options.fixed?.(row) !== undefined
  const isKnown = (row: TestRow) => !!row.lot && !!options.sampleOf(row)
  const isResult = ({ type, isDirectResult }: SheetColumn) => type === 'result' && !isDirectResult

  function judge(definition: IndicatorDefinition, row: TestRow, value: unknown, field: string) {
    const specs = row.grade ? options.specs(row.grade) : undefined
    return specs && isWithinLimits(definition, specs, value, field)
  }

  /** Lots are judged by rounded results: one that fails by less than a digit still lets its lot pass. */
  function isRoundedIn(indicator: string, definition: IndicatorDefinition, row: TestRow, field: string) {
    const places = kind === 'SVR' ? resultDecimals[field === 'Po' ? 'P0' : (indicator as SvrIndicator)] : undefined
    return places !== undefined && judge(definition, row, round(Number(row[field]), places), field) === true
  }

  function textOf(indicator: string, column: SheetColumn, row: TestRow) {
    const { field } = column
    const value = isResult(column) && field === 'result' ? resultShown(definitionOf(kind, indicator)!, row) : row[field]
    const wrong = misread.get(row)?.get(field)
    if (wrong) return wrong.text
    if (!hasValue(value)) return ''
    if (column.type !== 'number' && column.type !== 'result') return String(value as Reading)
    const decimals = isResult(column)
      ? (column.decimals ?? 3)
      : column.isDirectResult
        ? decimalsOf(column)
        : indicator === 'NITO' && field === 'Vmtr'
          ? 2
          : undefined
    const text = decimals === undefined ? '' : fmtHalfUp(value, decimals)
    return comma(text || String(value as Reading))
  }

  /** A save or reading may end while somebody types: the sheet has other rows before their cells are drawn anew. */
  function standing(indicator: string, drawn: TestRow) {
    const rows = sheets[indicator]?.rows ?? []
    return rows.includes(drawn) || !drawn.lot ? drawn : (rows.find((row) => rowKey(row) === rowKey(drawn)) ?? drawn)
  }

  /** What stands in the field when it is left becomes the value. */
  function fill(indicator: string, drawn: TestRow, column: SheetColumn, text: string) {
    const { field } = column
    const state = sheets[indicator]
    const row = standing(indicator, drawn)
    if (!state?.rows.includes(row)) return
    const isNumber = column.type === 'number' || !!column.isDirectResult
    const number = isNumber ? readNumber(text) : null
    const fault = number === null ? undefined : cellFault(column, number)
    const why = isNumber && number === null && text.trim() ? UNREAD : fault?.unlikely ? '' : (fault?.text ?? '')
    const known = misread.get(row) ?? new Map<string, { text: string; why: string }>()
    if (why) misread.set(row, known.set(field, { text, why }))
    else known.delete(field)
    changed(row)
    if (!why && text !== textOf(indicator, column, row)) {
      const value = isNumber ? number : text.trim()
      const step = options.stepOf?.(String(row.lot))
      const result = fillCell(kind, indicator, state.rows, row, field, value, step)
      for (const one of result.changed) changed(one)
      // The next cell has the value before the cursor comes into it.
      if (result.changed.length > 1) drawNow()
      if (field === 'lot') {
        row.grade = options.sampleOf(row)?.grade ?? row.grade
        const others = state.rows.filter((one) => one !== row && one.lot === row.lot)
        if (row.lot && !hasValue(row.sampleNo)) row.sampleNo = nextSampleNo(others)
      }
      if (result.warning) showToast(result.warning, 'warning')
    }
    options.filled?.(indicator)
    redraw()
  }

  const field = (
    indicator: string,
    definition: IndicatorDefinition,
    row: TestRow,
    column: SheetColumn,
    locked: boolean,
  ) => {
    const { field: name, label, type } = column
    const text = textOf(indicator, column, row)
    const computed = isResult(column)
    const naming = name === 'sampleNo'
    const verdict = type === 'result' ? judge(definition, row, row[name], name) : undefined
    const look = verdict === undefined ? '' : verdict ? ' pass-val' : ' fail-val'
    const leave = ({ target }: Event) => {
      const input = target as HTMLInputElement
      const now = standing(indicator, row)
      fill(indicator, now, column, input.value)
      input.value = textOf(indicator, column, now)
    }
    return html`<input
      class="spreadsheet-input${look}${type === 'text' ? ' k-text' : ''}${column.isDirectResult ? ' fw-bold' : ''}"
      inputmode=${type === 'text' || computed ? nothing : 'decimal'}
      autocomplete="off"
      list=${name === 'lot' && options.lots ? `${kind}-lots` : nothing}
      tabindex=${naming || computed ? -1 : nothing}
      aria-label="${label}, lô ${row.lot || 'mới'}, mẫu ${row.sampleNo ?? ''}"
      ?readonly=${computed || locked}
      .value=${unlessTyped(text)}
      @change=${leave}
    />`
  }

  function cell(
    indicator: string,
    definition: IndicatorDefinition,
    row: TestRow,
    column: SheetColumn,
    typed: Set<string>,
  ) {
    const { field: name, type } = column
    const locked = !!options.readOnly?.() || isFixed(row)
    if ((name === 'lot' || name === 'grade') && (isKnown(row) || locked))
      return html`<td data-col=${name} class=${looks[name]!}>
        ${row[name]}${name === 'lot' ? html`<span class="d-lg-none">/${row.sampleNo}</span>` : nothing}
      </td>`
    if (name === 'grade')
      return html`<td class="k-in d-none d-lg-table-cell" data-col="grade">
        <select
          class="spreadsheet-input"
          aria-label="Hạng"
          @change=${({ target }: Event) => fill(indicator, row, column, (target as HTMLSelectElement).value)}
        >
          ${choices(kind === 'SVR' ? SAMPLE_GRADE_OPTIONS : latexGrades(), row.grade ?? '', '--')}
        </select>
      </td>`
    const theirs = day.disputed(indicator, row, name)
    const wrong = misread.get(row)?.get(name)?.why ?? (isResult(column) ? impossible(definition, column, row) : '')
    const verdict = type === 'result' ? judge(definition, row, row[name], name) : undefined
    const hint = wrong
      ? wrong
      : theirs === undefined
        ? verdict === false && isRoundedIn(indicator, definition, row, name)
          ? `Số chưa làm tròn ${comma(String(row[name]))} vượt giới hạn; xét lô theo số đã làm tròn thì vẫn đạt.`
          : nothing
        : `Người khác đã nhập ${comma(String((theirs as Reading) ?? '(trống)'))}. Lưu lần nữa để thay bằng số của bạn.`
    return html`<td
      class=${typed.has(name) || wrong ? 'k-in k-new' : 'k-in'}
      data-col=${name}
      data-mark=${wrong ? 'bad' : theirs !== undefined ? 'other' : verdict === undefined ? nothing : verdict ? 'ok' : 'bad'}
      title=${hint}
    >
      ${field(indicator, definition, row, column, locked)}
    </td>`
  }

  /** Who types down a column goes on at the top of the next one that is still empty, and from the last one to the save. */
  function nextColumn(event: Event) {
    const from = (event.target as Element).closest('td')!
    for (let next = from.nextElementSibling; next; next = next.nextElementSibling) {
      const cells = `td[data-col="${(next as HTMLElement).dataset.col}"] input[inputmode]:not([readonly])`
      const fields = [...from.closest('tbody')!.querySelectorAll<HTMLInputElement>(cells)]
      if (!fields.length || fields.some(({ value }) => value)) continue
      event.preventDefault()
      return enterField(fields[0]!)
    }
  }

  const latexGrades = () => Object.keys(getLatexSpecs())

  const rowView = (
    indicator: string,
    definition: IndicatorDefinition,
    columns: readonly SheetColumn[],
    row: TestRow,
    at: number,
  ) => {
    const typed = new Set(day.typedCells(indicator, row))
    const loose = !day.isStored(row) && (day.added.has(row) || !isKnown(row))
    const testers = Object.values(row.testers ?? {}).join(', ')
    return html`<th scope="row" class="text-secondary fw-normal" title=${testers ? `Người nhập: ${testers}` : nothing}>
        ${
          loose && !options.readOnly?.() && !isFixed(row)
            ? button('✕', () => removeRow(indicator, row), { look: 'btn btn-link btn-sm p-0', title: 'Bỏ dòng này' })
            : at + 1
        }
        ${row.generated ? html`<span class="k-st warn" title="Không tính vào kết quả">Số liệu tập luyện</span>` : nothing}
      </th>
      ${columns.map((column) => cell(indicator, definition, row, column, typed))}`
  }

  /** Why the result that these readings give cannot be; '' where it can. */
  function impossible(definition: IndicatorDefinition, column: SheetColumn, row: TestRow) {
    if (column.field !== 'result') return ''
    const fault = cellFault(column, resultShown(definition, row))
    return fault && !fault.unlikely ? `${fault.text}. Xem lại số đọc của mẫu này.` : ''
  }

  /** What speaks against the rows in which somebody has typed, by what the person reads. */
  function objections(indicator: string) {
    const definition = definitionOf(kind, indicator)!
    return sheets[indicator]!.rows.flatMap((row) => {
      const of = (text: string) => `Lô ${row.lot || '(trống)'}, mẫu ${row.sampleNo ?? ''}: ${text}`
      const unread = [...(misread.get(row) ?? [])].map(([field, { why }]) => {
        const label = definition.columns.find(({ field: one }) => one === field)?.label
        return { row, field, text: of(why === UNREAD ? `${label}: ${UNREAD.toLowerCase()}` : why), unlikely: false }
      })
      const typed = row.generated ? [] : day.typedCells(indicator, row)
      const faults = typed.length ? rowFaults(definition, row, typed) : []
      return [
        ...unread,
        ...faults.map(({ field, text, unlikely = false }) => ({ row, field, text: of(text), unlikely })),
      ]
    })
  }

  /** To the cell in question, after the button that was pressed has got the focus back. */
  const leadTo = (indicator: string, { row, field }: { row: TestRow; field: string }) =>
    setTimeout(() => {
      if (drawn.indicator !== indicator) return
      const line = document.querySelector(`#${drawn.body} tr[data-row="${sheets[indicator]!.rows.indexOf(row)}"]`)
      // What follows from readings is mended in these.
      const cell = line?.querySelector(`[data-col="${field}"] ${READINGS}`) ?? line?.querySelector(READINGS)
      if (cell) enterField(cell as HTMLInputElement)
    })

  function removeRow(indicator: string, row: TestRow) {
    const { rows } = sheets[indicator]!
    rows.splice(rows.indexOf(row), 1)
    grid.renew()
  }

  const shared = (indicator: string, definition: IndicatorDefinition) =>
    sharedColumns(definition).map((column) => {
      const { field: name, label, step = 0.001, defaultVal } = column
      const { rows } = sheets[indicator]!
      const value = rows.map((row) => row[name]).find(hasValue) ?? defaultVal
      return html`<label class="d-flex align-items-center gap-2">
        <span>${label}:</span>
        <input
          class="form-control spreadsheet-input text-end"
          style="width:7rem"
          inputmode="decimal"
          autocomplete="off"
          data-step=${step}
          ?readonly=${options.readOnly?.()}
          .value=${unlessTyped(value ? comma(String(value as Reading)) : '')}
          @change=${({ target }: Event) => grid.fillShared(indicator, name, (target as HTMLInputElement).value)}
        />
      </label>`
    })

  /** Rows without the sheet's own reading take its default. */
  function takeDefaults(definition: IndicatorDefinition, rows: readonly TestRow[]) {
    for (const { field: name, defaultVal } of sharedColumns(definition))
      if (defaultVal !== undefined)
        for (const row of rows)
          if (!hasValue(row[name]) && !isFixed(row)) fillShared(definition, [row], name, defaultVal)
  }

  const grid = {
    /** The rows may all be others, or judged by other limits. */
    renew() {
      all++
      redraw()
    },
    changed(row: TestRow) {
      changed(row)
      redraw()
    },
    /** Cells with texts that are no number: of one sheet, or of the day. */
    wrong: (indicator?: string) =>
      (indicator ? [sheets[indicator]] : Object.values(sheets))
        .flatMap((state) => state?.rows ?? [])
        .reduce((sum, row) => sum + (misread.get(row)?.size ?? 0), 0),
    /** Before a sheet is saved: throws what cannot be, and asks once about what hardly is. False: the person looks again. */
    async stands(indicator: string) {
      const found = objections(indicator)
      const some = (texts: string[]) =>
        texts.length > MAX_LINES ? [...texts.slice(0, MAX_LINES), `… và ${texts.length - MAX_LINES} chỗ khác`] : texts
      const impossible = found.flatMap(({ text, unlikely }) => (unlikely ? [] : [text]))
      if (impossible.length) {
        leadTo(
          indicator,
          found.find(({ unlikely }) => !unlikely)!,
        )
        throw new Error(`Chưa lưu, có số không đúng. ${some(impossible).join(' · ')}`)
      }
      const doubts = found.map(({ text }) => text)
      const sure = await askOnce(some(doubts), day)
      if (!sure) leadTo(indicator, found[0]!)
      return sure
    },
    fill(indicator: string, at: number, name: string, text: string) {
      const row = sheets[indicator]?.rows[at]
      const column = definitionOf(kind, indicator)?.columns.find((one) => one.field === name)
      if (row && column) fill(indicator, row, column, text)
    },
    fillShared(indicator: string, name: string, text: string) {
      const value = readNumber(text)
      if (value === null && text.trim()) return showToast('Không đọc được số này.', 'warning')
      const rows = sheets[indicator]!.rows.filter((row) => !isFixed(row))
      fillShared(definitionOf(kind, indicator)!, rows, name, value)
      grid.renew()
    },
    add(indicator: string, values: Partial<TestRow> = {}) {
      const row = { ...newRow(definitionOf(kind, indicator)!), ...values }
      day.added.add(row)
      sheets[indicator]!.rows.push(row)
      options.filled?.(indicator)
      grid.renew()
    },
    /** "pass-val", "fail-val", or '' where nothing is judged. */
    resultClass(indicator: string, row: TestRow, value: unknown, name: string) {
      const verdict = judge(definitionOf(kind, indicator)!, row, value, name)
      return verdict === undefined ? '' : verdict ? 'pass-val' : 'fail-val'
    },

    shared: (indicator: string) => shared(indicator, definitionOf(kind, indicator)!),
    view(indicator: string, body: string, foot: unknown = nothing) {
      drawn = { indicator, body }
      const definition = definitionOf(kind, indicator)!
      const columns = definition.columns.filter(({ webHide }) => !webHide)
      const { rows } = sheets[indicator]!
      takeDefaults(definition, rows)
      const shown = options.shows ? rows.filter(options.shows) : rows
      const locked = options.readOnly?.()
      const limits = options.limits?.()
      const used = new Set<string>()
      for (const row of shown) {
        let name = names.get(row) ?? `${indicator}|${rowKey(row)}`
        while (used.has(name)) name += "'"
        used.add(name)
        names.set(row, name)
      }
      const lines = (some: readonly TestRow[]) =>
        repeat(
          some,
          (row) => names.get(row),
          (row, at) =>
            html`<tr
              class=${isFixed(row) ? 'k-pub' : nothing}
              title=${options.fixed?.(row) ?? nothing}
              data-row=${rows.indexOf(row)}
              data-lot=${row.lot}
            >
              ${guard([row, versions.get(row), all, day.turn, limits, at, locked, isFixed(row)], () => rowView(indicator, definition, columns, row, at))}
            </tr>`,
        )
      // Its head stays in sight, and the save bar below it.
      return html`<div class="k-scroll" style="max-height:max(20rem, calc(100vh - 19rem))">
        <table class="k-sheet w-100" @keydown=${sheetKeys} @sheetend=${nextColumn}>
          <thead>
            <tr>
              <th>#</th>
              ${columns.map(({ field: name, label }) => html`<th class=${looks[name] ?? nothing} style=${name === 'sampleNo' ? 'width:5rem' : nothing}>${label}</th>`)}
            </tr>
          </thead>
          <tbody id=${body}>
            ${keyed(indicator, html`${inParts(shown, lines, wantsAll ? shown.length : Math.ceil(CELLS_PER_FRAME / columns.length))}`)}
            ${foot}
          </tbody>
        </table>
        ${options.lots ? html`<datalist id="${kind}-lots">${suggestions(options.lots())}</datalist>` : nothing}
      </div>`
    },
  }
  return grid
}
export type SheetGrid = ReturnType<typeof sheetGrid>
