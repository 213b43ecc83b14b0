// The crumbing table of a line record: which trolley took the rubber of which trough, and when.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { enterField, sheetKeys } from '#components/forms/entry-sheet'
import { drawNow, redraw } from '#components/screens'
import { BOXES_OF_TROLLEY } from '#records/factories'
import type { FilledTrolley, LineRecord } from '#records/line-records'
import {
  typedTrolleys,
  filledTrolleys,
  firstTime,
  nextTrolley,
  rollingStarts,
  takenTrolleys,
  trolleyChoices,
} from '#sanxuat/crumbing/core/filled-trolleys'
import { availableTroughs, recordTroughs, troughChoices, troughsOf } from '#sanxuat/rolling/core/troughs'
import { type StoredStage, registerRows, openedSheet, tickedTroughs } from '#sanxuat/processing/form-rows'
import { setField, fieldText } from '#sanxuat/processing/form-state'
import { compartmentInForm } from '#sanxuat/lines/line-compartment'
import { batches } from '#sanxuat/processing/processing-state'
import { publish } from '#utils/modules'
import { isOffline } from '#utils/documents/when-saved'
import { besideUnread, loadBeside, numberingOfForm, readBeside, recordsBeside } from '#sanxuat/drying/drying-neighbours'
import { changingForm, isWrongTime, textCell, timeCell } from '#sanxuat/drying/drying-inputs'
import { mergesCrumbing } from '#sanxuat/stages'
import { isEqual } from '#utils/together/merge'

/**
 * The fields hold text as it stands in the inputs, with '' for empty. They become numbers only
 * when the rows are collected. `key` ties a row to its table line and to the id of its time field.
 */
interface Row {
  key: number
  trolleyNo: string
  fromBox: string
  toBox: string
  muongNo: string
  xhTime: string
  /** Enter after the last time began it: no trolley until somebody goes on in it. */
  begun?: boolean
  /** As it was stored: kept to the letter while nothing in it is changed. */
  stored?: FilledTrolley
}

/**
 * The one state of this form part: loading fills it, the inputs write straight into its rows, and
 * collecting and checking read it.
 */
const table = {
  rows: [] as Row[],
  /** Troughs that the record no longer takes: their trolleys were left out. */
  dropped: [] as number[],
}
/**
 * Goes on counting across loads, so a row loaded anew never takes over the inputs of an earlier
 * one.
 */
let keys = 0

/**
 * Zero, null and text that is no number all show as an empty cell.
 */
const shown = (value: unknown) => (Number(value) ? String(value) : '')
const rowOf = (trolley: Partial<FilledTrolley>, stored?: FilledTrolley): Row => ({
  key: ++keys,
  trolleyNo: shown(trolley.trolleyNo),
  fromBox: shown(trolley.fromBox),
  toBox: shown(trolley.toBox),
  muongNo: shown(trolley.muongNo),
  xhTime: trolley.xhTime ?? '',
  stored,
})

// ---- where the rubber comes from

/** Rolled and crumbed in one go: coagulum out of a compartment, which the record names. */
const ofCompartment = () => mergesCrumbing()

/** The ticked troughs, else those of the record, else all that coagulated on its day. */
export function troughsHere(): number[] {
  // With an older batch open only its own troughs count, even if it has none. Otherwise the first
  // list that is not empty wins: with troughs 1 and 2 ticked, the record's own list is not looked
  // at.
  const day = fieldText('lineRecordTaodongDate')
  const found = openedSheet.batch
    ? [troughsOf(openedSheet.batch).map(({ muong }) => muong)]
    : [tickedTroughs(), recordTroughs(openedSheet.record), availableTroughs(batches, day).map(({ muong }) => muong)]
  return troughChoices(found.find(({ length }) => length) ?? [])
}

/** Older batches went through the line stages themselves. */
const source = () => (openedSheet.batch ?? openedSheet.record) as Partial<LineRecord> | undefined
const rolled = () => source()?.stageData?.canmu?.params?.canmuChannels ?? []

// ---- rows

/** Without a trolley: the next free number, unless those of other shifts are unknown. */
function addTrolleyRow(trolley?: Partial<FilledTrolley>) {
  // While the trolleys of the other shifts are unread, a number might be given out twice. The row
  // then starts without one and somebody has to choose it.
  const next = () => (besideUnread() ? null : nextTrolley(recordsBeside(), numberingOfForm(), table.rows))
  table.rows.push(rowOf(trolley ?? { trolleyNo: next() }))
}

/** A trolley was filled when its trough was rolled, unless somebody knows better. */
function updateXepHocTime() {
  // Only empty times are filled. If trough 2 was rolled from 06:40, its row without a time gets
  // 06:40, while one that says 07:10 keeps it. Without any known start nothing changes, not even
  // the first filling time in the form.
  const starts = rollingStarts(rolled())
  if (!starts.size) return
  for (const row of table.rows) row.xhTime ||= starts.get(Number(row.muongNo)) ?? ''
  setField('paramTGXepHoc', firstTime(table.rows.map(({ xhTime }) => xhTime)))
}

/**
 * The trolley number does not count here, because Enter fills it in by itself. As soon as any
 * other cell has text the row is a real one, whatever the flag says.
 */
const isBegun = ({ begun, fromBox, toBox, muongNo, xhTime }: Row) =>
  !!begun && ![fromBox, toBox, muongNo, xhTime].some((text) => text.trim())

/**
 * The rows as they are to be stored, or null when none is left. Rows merely begun by Enter are
 * left out, as are those that `typedTrolleys` makes nothing of.
 */
export function collectTrolleyData(): FilledTrolley[] | null {
  const bin = ofCompartment() ? compartmentInForm() : null
  const entered = table.rows.filter((row) => !isBegun(row))
  const list = entered.flatMap(({ stored, ...row }) => {
    // With a compartment chosen, every trolley is tied to it and its trough is emptied, so a
    // trolley does not name both as its source.
    const [now] = typedTrolleys([{ ...row, ...(bin && { bin: bin.id, binLabel: bin.name, muongNo: '' }) }]) ?? []
    if (!now) return []
    // Both sides go through the same conversion before they are compared. A mere difference in how
    // the stored trolley was written, such as text instead of a number, then does not count as a
    // change.
    return stored && isEqual(now, typedTrolleys([stored])?.[0]) ? stored : now
  })
  return list.length ? list : null
}

/**
 * Replaces all rows with the stored trolleys. If troughs are ticked, a trolley of another trough
 * is left out and its trough goes into `dropped`: with 1 and 2 ticked, a trolley of trough 3
 * leaves [3] there for the warning in the view. A trolley without a trough stays.
 */
function loadTrolleyData(stored: unknown) {
  const ticked = tickedTroughs()
  const list = filledTrolleys(stored)
  const isForeign = ({ muongNo }: FilledTrolley) => !!ticked.length && !!muongNo && !ticked.includes(Number(muongNo))
  table.rows = list.filter((one) => !isForeign(one)).map((one) => rowOf(one, one))
  table.dropped = troughChoices(list.filter(isForeign).map(({ muongNo }) => muongNo))
  if (table.rows.length) updateXepHocTime()
}

/** Numbers that another machine gave away while the form was open. */
async function twice() {
  if (openedSheet.batch) return ''
  // Numbers that this record already stored are its own. Only those added in the form can clash
  // with another sheet.
  const known = new Set(
    filledTrolleys(openedSheet.record?.stageData?.taohat?.params?.trolleys).map((one) => one.trolleyNo),
  )
  const added = table.rows
    .filter((row) => !isBegun(row))
    .map(({ trolleyNo }) => Number(trolleyNo))
    .filter((number) => number && !known.has(number))
  // Without an added number there is nothing to compare, which spares the read.
  if (!added.length) return ''
  // Without a network the store tells it when the sheet arrives.
  await readBeside().catch((error: unknown) => {
    if (!isOffline(error)) throw error
  })
  // Looked up only after the read, so that numbers given away in the meantime are included.
  const taken = takenTrolleys(recordsBeside(), numberingOfForm())
  const lost = [...new Set(added)].filter((number) => taken.has(number))
  return lost.length ? `✕ Thùng ${lost.join(', ')} đã có trong phiếu khác của dây chuyền: chọn số khác.` : ''
}

/**
 * Gives the first thing wrong, or '' when the rows can be saved. The checks of the rows need no
 * network and come first; the comparison with other sheets comes last.
 */
async function problem() {
  for (const { trolleyNo, fromBox, toBox, xhTime } of table.rows) {
    const name = trolleyNo ? `Thùng ${trolleyNo}` : 'Một dòng chưa có thùng'
    if (isWrongTime(xhTime)) return `✕ ${name}: giờ xếp "${xhTime}" chưa đúng.`
    // An empty box is no limit on that side and is not an error; the cell shows "Tất cả" for it.
    const [from, to] = [fromBox, toBox].map((box) => (box.trim() ? Number(box) : null))
    const wrong = [from, to].some(
      (box) => box !== null && !(Number.isInteger(box) && box! >= 1 && box! <= BOXES_OF_TROLLEY),
    )
    // The same box at both ends is allowed: from 3 to 3 is one box, from 4 to 3 is refused.
    if (wrong || (from && to && from > to))
      return `✕ ${name}: hộc từ 1 đến ${BOXES_OF_TROLLEY}, hộc đầu trước hộc cuối.`
  }
  return twice()
}

// ---- the view

function focusLast() {
  // The new row has to be on the page before its time field can be found.
  drawNow()
  const last = document.getElementById(`trolleyXH_${table.rows.at(-1)?.key}`) as HTMLInputElement | null
  if (last) enterField(last)
}

/** The trolley is full: the next one. */
function nextOnEnter(event: KeyboardEvent) {
  // Enter that only confirms a word in an input method must not begin a new trolley.
  if (event.key !== 'Enter' || event.isComposing) return
  // The field is left before the new row is made, so the time just typed is taken in first.
  event.preventDefault()
  ;(event.target as HTMLInputElement).blur()
  addTrolleyRow()
  // Until something is entered in it, this row is neither checked for a double number nor
  // collected, so an Enter after the last trolley does no harm.
  table.rows.at(-1)!.begun = true
  focusLast()
}

/**
 * Draws one row. A row without a number is called by its position, so the third one is "thùng 3"
 * for screen readers.
 */
function line(row: Row, at: number, taken: ReadonlySet<number>, troughs: readonly string[]) {
  const name = `thùng ${row.trolleyNo || at + 1}`
  // Undefined means that the rubber comes from troughs and draws the select. Null means that a
  // compartment is needed but none is chosen, and draws a dash.
  const bin = ofCompartment() ? compartmentInForm() : undefined
  const numbers = trolleyChoices(taken, table.rows, at).map((number) => ({
    value: String(number),
    label: String(number),
  }))
  // Choosing is a decision, so even a row with just a chosen number is collected from then on.
  // Only a new trough can bring a filling time with it.
  const choose = (field: 'trolleyNo' | 'muongNo') => (event: Event) => {
    row[field] = (event.target as HTMLSelectElement).value
    row.begun = false
    if (field === 'muongNo') updateXepHocTime()
    redraw()
  }
  const box = (field: 'fromBox' | 'toBox', label: string) =>
    html`<td>${textCell(row, field, { label: `${label}, ${name}`, placeholder: 'Tất cả' })}</td>`
  return html`<tr>
    <td class="k-name">
      <select class="form-select form-select-sm" aria-label="Thùng sấy" @change=${choose('trolleyNo')}>
        ${choices(numbers, row.trolleyNo, '--')}
      </select>
    </td>
    ${box('fromBox', 'Từ hộc')} ${box('toBox', 'Đến hộc')}
    <td>
      ${
        bin === undefined
          ? html`<select class="form-select form-select-sm" aria-label="Mương, ${name}" @change=${choose('muongNo')}>
              ${choices(
                troughs.map((value) => ({ value, label: `Mương ${value}` })),
                row.muongNo,
                '-- Mương --',
              )}
            </select>`
          : html`<span title="Ngăn lưu trữ đã chọn cho phiếu">${bin?.name ?? '—'}</span>`
      }
    </td>
    <td>
      ${timeCell(row, 'xhTime', {
        id: `trolleyXH_${row.key}`,
        label: `Giờ xếp, ${name}`,
        left: updateXepHocTime,
        keydown: nextOnEnter,
      })}
    </td>
    <td>
      <button
        type="button"
        class="btn btn-sm btn-link"
        data-write
        aria-label="Bỏ ${name}"
        title="Bỏ dòng này"
        @click=${changingForm(() => {
          table.rows = table.rows.filter((one) => one !== row)
        })}
      >
        ×
      </button>
    </td>
  </tr>`
}

/**
 * The numbers taken on other sheets are gathered once for each drawing and handed to every row,
 * which offers its choices from them.
 */
function view() {
  const taken = takenTrolleys(recordsBeside(), numberingOfForm())
  // Troughs already set in a row stay among the choices even when the form no longer offers them.
  // Without them the select could not show the row's value.
  const chosen = table.rows.map(({ muongNo }) => muongNo).filter(Boolean)
  const troughs = troughChoices([...troughsHere(), ...chosen]).map(String)
  const origin = ofCompartment() ? 'Ngăn' : 'Mương'
  return html`<section class="d-grid gap-2" id="trolleyMapping">
    <h3 class="h6 m-0">Phân bổ Thùng Sấy → ${origin} (số thùng đánh liên tục theo ngày)</h3>
    ${
      table.dropped.length
        ? html`<div class="alert alert-warning py-2 m-0">
            Không lấy lại thùng của mương ${table.dropped.join(', ')}: mương không còn trong phiếu này. Lưu phiếu sẽ bỏ
            các thùng đó.
          </div>`
        : nothing
    }
    ${
      besideUnread()
        ? html`<div class="alert alert-warning py-2 m-0">
            Chưa đọc được thùng của các ca khác: số thùng mới phải tự chọn.
            <button type="button" class="btn btn-link p-0" data-again @click=${loadBeside}>↻ Thử lại</button>
          </div>`
        : nothing
    }
    ${
      table.rows.length
        ? html`<div class="k-scroll">
            <table class="table table-sm k-table k-edit m-0 w-auto" id="trolleyTable" @keydown=${sheetKeys}>
              <thead>
                <tr>
                  <th class="k-name" style="width:6rem">Thùng</th>
                  <th style="width:6rem">Từ hộc</th>
                  <th style="width:6rem">Đến hộc</th>
                  <th style="width:10rem;min-width:7rem">${ofCompartment() ? 'Ngăn lưu trữ' : 'Mương'}</th>
                  <th style="width:6rem">Giờ xếp</th>
                  <th></th>
                </tr>
              </thead>
              <tbody>
                ${repeat(
                  table.rows,
                  ({ key }) => key,
                  (row, at) => line(row, at, taken, troughs),
                )}
              </tbody>
            </table>
          </div>`
        : nothing
    }
    <div>
      ${button(
        '+ Thêm thùng',
        changingForm(() => {
          addTrolleyRow()
          focusLast()
        }),
        { id: 'btnAddTrolley', writes: true },
      )}
      <span class="form-text">Enter ở ô giờ xếp: thùng kế tiếp.</span>
    </div>
  </section>`
}

// Hooks the table into the form of the crumbing stage. `shared` makes a text of each trolley from
// its number, first box and trough, so trolley 4 from box 1 with trough 2 gives "4,1,2".
registerRows('taohat', {
  view,
  // The record's own trolleys are put in the table first; reading the neighbouring sheets may take
  // a while and must not hold them back.
  async load(entry: StoredStage | undefined) {
    loadTrolleyData(entry?.params?.trolleys)
    await loadBeside()
  },
  check: problem,
  collect: () => ({ params: { trolleys: collectTrolleyData() } }),
  shared: { trolleys: ({ trolleyNo, fromBox, muongNo }: FilledTrolley) => [trolleyNo, fromBox, muongNo].join() },
})

// Makes these functions reachable through the shared modules for code that does not import this
// one.
publish({ addTrolleyRow, collectTrolleyData, loadTrolleyData, updateXepHocTime })
