// The trolleys of the drying section, with their way through the oven, and those that other records have to give.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { sheetKeys } from '#components/forms/entry-sheet'
import { redraw } from '#components/screens'
import { showTroughs, type TransferTrolley, type TrolleyLoad } from '#sanxuat/crumbing/core/filled-trolleys'
import { heatOf, showDuration } from '#sanxuat/drying/core/oven-run'
import { knownShifts } from '#sanxuat/shifts/shift-plans'
import { minutesOf } from '#utils/dates'
import { notify } from '#utils/notify'
import { changingForm, timeCell } from './drying-inputs'
import {
  crumbedHere,
  type DryingRow,
  isFromOvernight,
  loadOf,
  typedOvenTimes,
  dryingRows,
  setDryingRows,
} from './drying-sheet'
import { chooseShift, hasNextDayPlan, resolveShift, tellRefused } from './drying-shifts'
import { autoFillEntryTimes, autoFillExitTimes, heatCell, ovenSummary } from './oven-times'
import { acceptTransferTrolley, autoPopulateDryingTrolleys, getTransferableTrolleys } from './trolley-transfers'
/** A drying takes some hours: a longer one is a slip of the finger. */
const MAX_MINUTES = 16 * 60

/**
 * Only warns: the times stay as typed, whatever they are.
 */
function validateTrolleyTimeRange(row: DryingRow) {
  const { minutes } = heatOf(row, typedOvenTimes())
  // A trolley that lies overnight may well exceed the limit, so it is not checked.
  if (minutesOf(row.timeIn) === null || minutesOf(row.timeOut) === null || row.overnight || minutes === null) return
  // Exactly 960 minutes still passes and 961 warns. Zero fails the first test on purpose and gets
  // the message that exit and entry are the same.
  if (minutes && minutes <= MAX_MINUTES) return
  notify(
    minutes
      ? `Thùng #${row.trolleyNo}: sấy ${showDuration(minutes)}? Kiểm tra lại giờ vào, giờ ra.`
      : `Thùng #${row.trolleyNo}: giờ ra trùng giờ vào lò.`,
    'warning',
  )
}

/**
 * Runs when a time cell is left. The shift of this row is settled and any refusal told first, then
 * the duration is checked. Only a changed entry moves the trolleys after it; a changed exit
 * concerns this row alone.
 */
function handleDryingTimeBlur(row: DryingRow, direction: 'in' | 'out') {
  tellRefused([resolveShift(row, direction, true)])
  validateTrolleyTimeRange(row)
  if (direction === 'in') autoFillEntryTimes(row)
}

/**
 * Works as a switch. Confirming needs a readable exit time, while taking the confirmation back
 * needs nothing. As long as it stands, the exit cell is read-only and the row cannot be removed.
 */
function confirmTrolleyExit(row: DryingRow) {
  if (!row.exitConfirmed && minutesOf(row.timeOut) === null) return notify('Nhập giờ ra trước khi xác nhận', 'error')
  row.exitConfirmed = !row.exitConfirmed
}

/**
 * Draws one of three things: an empty cell without a time, a button with the name of a known
 * shift, or a list to choose from.
 */
function shiftCell(row: DryingRow, name: 'shiftIn' | 'shiftOut') {
  const shift = row[name]
  const label = `${name === 'shiftIn' ? 'Ca vào' : 'Ca ra'}, thùng ${row.trolleyNo}`
  // Tested first, so that a shift left over from a time since cleared is not shown.
  if (minutesOf(name === 'shiftIn' ? row.timeIn : row.timeOut) === null) return html`<td></td>`
  // `choosing` names the cell that was clicked open, which turns its button into the list. The
  // click changes only the view and does not go through changingForm, so it has to ask for the
  // drawing itself.
  if (shift?.code && row.choosing !== name)
    return html`<td>
      <button
        type="button"
        class="btn btn-sm btn-link px-0 text-nowrap"
        title="Bấm để thay đổi"
        aria-label="${label}: ${shift.name}"
        ?disabled=${row.locked}
        @click=${() => {
          row.choosing = name
          redraw()
        }}
      >
        ${shift.resolved ? html`<span title="Tự động">●</span>` : nothing} ${shift.name}
        ${shift.fromNextDay ? html`<span title="Ca theo lịch ngày kế tiếp">☀</span>` : nothing}
      </button>
    </td>`
  // Also reached when a time is there but no shift was found, so the user can pick one at once
  // without clicking a button first.
  return html`<td>
    <select
      class="form-select form-select-sm"
      aria-label=${label}
      ?disabled=${row.locked}
      @change=${({ target }: Event) => {
        chooseShift(row, name, (target as HTMLSelectElement).value)
        redraw()
      }}
    >
      ${choices(
        knownShifts().map(({ code, name: shown }) => ({ value: code, label: shown })),
        shift?.code ?? '',
        '–',
      )}
    </select>
  </td>`
}

/**
 * The mark for a night in the oven is shown even when no duration can be worked out, next to the
 * dash.
 */
function heat(row: DryingRow) {
  const cell = heatCell(row)
  const night = row.overnight
    ? html`<span class="k-st warn" title="Qua ngày — thùng nằm lại trong lò qua ngày">QN</span>`
    : nothing
  if (!cell) return html`<td>— ${night}</td>`
  return html`<td title=${cell.title}>
    <b>${cell.duration}</b> ${cell.mark ? html`<span class="text-warning-emphasis">${cell.mark}</span>` : nothing}
    ${night}
    ${
      cell.temperatures
        ? html`<small class=${cell.overheated ? 'ms-1 text-danger fw-semibold' : 'ms-1 text-secondary'}
            >${cell.overheated ? '⚠ ' : ''}${cell.temperatures}</small
          >`
        : nothing
    }
  </td>`
}

/** Within half a day before it was filled: no trolley can do that. */
function entersTooEarly(timeIn: string, filledAt: string) {
  // The difference is taken around the clock. Filled at 06:00 and entered at 05:50 gives 350 - 360
  // + 1440 = 1430, more than 720 and so too early. Filled at 23:30 and entered at 00:15 gives 15 -
  // 1410 + 1440 = 45, an ordinary entry after midnight. With either time missing there is no
  // warning.
  const [entry, filled] = [minutesOf(timeIn), minutesOf(filledAt)]
  return entry !== null && filled !== null && (entry - filled + 1440) % 1440 > 720
}

function trolley(row: DryingRow, crumbed: ReadonlyMap<number, TrolleyLoad>) {
  const { trolleyNo, key, exitConfirmed, locked, from } = row
  const load = loadOf(row, crumbed)
  // An overnight trolley is left out, since its times may lie on different days and the comparison
  // knows only the clock.
  const early = !row.overnight && entersTooEarly(row.timeIn, load.filledAt)
  const entry = timeCell(row, 'timeIn', {
    id: `dryIn_${key}`,
    label: `Giờ vào lò, thùng ${trolleyNo}`,
    readonly: locked,
    look: early ? 'param-warning' : '',
    left: () => handleDryingTimeBlur(row, 'in'),
  })
  // A refused exit outranks a confirmed one, so the red look is not hidden by the confirmation.
  const exit = timeCell(row, 'timeOut', {
    id: `dryOut_${key}`,
    label: `Giờ ra lò, thùng ${trolleyNo}`,
    readonly: exitConfirmed || locked,
    look: row.refused ? 'is-invalid' : exitConfirmed ? 'param-ok' : '',
    left: () => handleDryingTimeBlur(row, 'out'),
  })
  // Rows of another shift are hidden, not left out: they stay among the drying rows and still
  // count wherever those are read. The inputs take their ids from the key of the row, which keeps
  // them apart from one another.
  return html`<tr
    ?hidden=${!!row.ofOtherShift}
    class=${row.overnight ? 'table-warning' : nothing}
    data-trolley=${trolleyNo}
  >
    <td class="k-name" title="Số thùng cố định (theo Băm Tinh)">
      <b>#${trolleyNo}</b> ${row.shiftLabel ? html`<small class="text-secondary">${row.shiftLabel}</small>` : nothing}
    </td>
    <td>
      ${showTroughs(load.troughs) || '—'}
      ${from ? html`<small class="text-primary text-nowrap">(←${from.fromDCLine})</small>` : nothing}
    </td>
    <td>${load.filledAt || '—'}</td>
    <td title=${early ? `Vào lò trước giờ xếp thùng (${load.filledAt})` : nothing}>${entry}</td>
    ${shiftCell(row, 'shiftIn')}
    <td>
      <div class="d-flex gap-1">
        ${exit}
        <button
          type="button"
          data-write
          class=${exitConfirmed ? 'btn btn-sm btn-outline-secondary active' : 'btn btn-sm btn-outline-secondary'}
          title="Xác nhận đã ra lò"
          aria-label="Xác nhận đã ra lò, thùng ${trolleyNo}"
          aria-pressed=${exitConfirmed}
          ?disabled=${locked}
          @click=${changingForm(() => confirmTrolleyExit(row))}
        >
          ✓
        </button>
      </div>
    </td>
    ${shiftCell(row, 'shiftOut')} ${heat(row)}
    <td class="text-nowrap">
      <button
        type="button"
        data-write
        class=${row.overnight ? 'btn btn-sm btn-outline-secondary active' : 'btn btn-sm btn-outline-secondary'}
        title="Thùng nằm lại trong lò qua ngày"
        aria-label="Nằm lại qua ngày, thùng ${trolleyNo}"
        aria-pressed=${row.overnight}
        ?disabled=${locked}
        @click=${changingForm(() => setOvernight(row, !row.overnight))}
      >
        QN
      </button>
      <button
        type="button"
        data-write
        class="btn btn-sm btn-link"
        title="Bỏ thùng khỏi bảng"
        aria-label="Bỏ thùng ${trolleyNo} khỏi bảng"
        ?disabled=${locked || exitConfirmed}
        @click=${changingForm(() => setDryingRows(dryingRows().filter((one) => one !== row)))}
      >
        ×
      </button>
    </td>
  </tr>`
}

/**
 * The flag is set before the shift is resolved, because resolveShift is handed the row and must
 * find its new state. Without an exit time there is no shift of the exit to settle.
 */
function setOvernight(row: DryingRow, overnight: boolean) {
  row.overnight = overnight
  if (row.timeOut) resolveShift(row, 'out')
}

function overnightSummary() {
  const nights = dryingRows().filter(({ overnight }) => overnight)
  // Left out as well when the sheet itself was taken over from overnight.
  if (!nights.length || isFromOvernight()) return nothing
  // Trolleys 3 and 7 give "2 thùng (T3, T7)". The end of the line depends on whether the next day
  // has a plan, since the shifts of their exits are taken from it.
  return html`<p class="m-0" id="overnightSummary">
    <b>⚠ Qua ngày:</b> ${nights.length} thùng (${nights.map(({ trolleyNo }) => `T${trolleyNo}`).join(', ')}) —
    ${
      hasNextDayPlan()
        ? 'ca ra theo lịch ngày kế tiếp'
        : html`<span class="text-danger">chưa có lịch ngày kế tiếp, vui lòng tạo lịch ca</span>`
    }
  </p>`
}

/**
 * The loads from crumbing are fetched once for each drawing and handed to every row. Lines are
 * keyed by row, so removing one does not shift what is being typed in another.
 */
export function trolleyTable() {
  const crumbed = crumbedHere()
  return html`<div class="k-bar">
      ${button('Lấy thùng từ Băm tinh', changingForm(autoPopulateDryingTrolleys), { id: 'btnFillTrolleys', writes: true })}
      ${button('Tính giờ ra lò', changingForm(autoFillExitTimes), {
        id: 'btnExitTimes',
        disabled: !dryingRows().length,
        writes: true,
      })}
    </div>
    ${
      dryingRows().length
        ? html`<div class="k-scroll">
            <table class="table table-sm k-table k-edit m-0" id="dryingTrolleyTable" @keydown=${sheetKeys}>
              <thead>
                <tr>
                  <th class="k-name">Thùng</th>
                  <th>Mương</th>
                  <th>Giờ xếp</th>
                  <th style="width:5.5rem">Vào lò</th>
                  <th>Ca vào</th>
                  <th style="width:8rem">Ra lò</th>
                  <th>Ca ra</th>
                  <th>Chịu nhiệt</th>
                  <th></th>
                </tr>
              </thead>
              <tbody>
                ${repeat(
                  dryingRows(),
                  ({ key }) => key,
                  (row) => trolley(row, crumbed),
                )}
              </tbody>
            </table>
          </div>`
        : html`<p class="text-secondary m-0">
            Chưa có thùng nào. Lấy thùng từ Băm tinh, hoặc nhận thùng từ phiếu khác.
          </p>`
    }
    <div id="ovenSummary">
      ${overnightSummary()}
      <p class="text-secondary m-0">${ovenSummary().join(' · ')}</p>
    </div>`
}

/**
 * A trolley is accepted by its number together with its record, as the number alone need not be
 * unique across records. Troughs 1 and 2 read "M1,M2": the first M stands before the join, the
 * others come from the separator.
 */
const chip = ({ trolleyNo, fromDCLine, fromRecordId, muongs }: TransferTrolley) =>
  html`<span class="border rounded px-2 py-1 d-inline-flex align-items-center gap-1"
    ><b>#${trolleyNo}</b> từ ${fromDCLine}${muongs.length ? ` · M${muongs.join(',M')}` : ''}
    <button
      type="button"
      class="btn btn-sm btn-link p-0"
      data-write
      aria-label="Nhận thùng ${trolleyNo} từ ${fromDCLine}"
      @click=${changingForm(() => acceptTransferTrolley(trolleyNo, fromRecordId))}
    >
      Nhận
    </button></span
  >`

/**
 * The offers are asked for anew at each drawing. The section stays in place when there are none
 * and says so.
 */
export function transferList() {
  const offered = getTransferableTrolleys()
  return html`<div class="d-flex flex-wrap gap-1 align-items-center" id="transferSection">
    <span class="form-label m-0">Thùng từ phiếu khác</span>
    ${offered.length ? offered.map(chip) : html`<span class="text-secondary">Không có thùng từ DC khác</span>`}
  </div>`
}
