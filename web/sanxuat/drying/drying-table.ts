// The drying tables of a day: for each line its oven, the temperatures of the burners, and the trolleys on their way through.
import { html, nothing } from 'lit-html'
import { ovenFigures } from '#sanxuat/core/usual-parameters'
import { readingStart, burnersOf } from '#sanxuat/drying/core/oven-log'
import { toolButton } from '#sanxuat/processing/table-tool'
import { repeat } from 'lit-html/directives/repeat.js'
import { dataset } from '#components/fields/dataset'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { DAY_MINUTES } from '#sanxuat/core/clock'
import { dryingDay, enteredBefore } from '#sanxuat/drying/core/drying-days'
import { showTroughs } from '#sanxuat/crumbing/core/filled-trolleys'
import { OLDER_BATCH_CHIP } from '#sanxuat/processing/batch-marks'
import { entryTable } from '#sanxuat/processing/entry-table'
import { openSheets, sheetsKept, sheetsProblem, sheetsRead } from '#sanxuat/processing/day-sheets'
import { coagulationDay, loadPlans, planUnread, rollingLines } from '#sanxuat/processing/shift-windows'
import { processing } from '#sanxuat/processing/processing-state'
import { liveLists } from '#sanxuat/processing/processing-state'
import { mayAt } from '#sanxuat/processing/card-items'
import { saveBar } from '#sanxuat/processing/save-bar'
import { absoluteMinutes, fromAbsoluteMinutes, showDay, showShortDay, timeNow, today } from '#utils/dates'
import { networkIsAway, whenSent } from '#utils/network'
import {
  type DryingBlock,
  crumbedFor,
  dryingDraft,
  dryingBlocks,
  dryingTime,
  type LogRow,
  logRows,
  oddStay,
  ovenPlace,
  ovenTimeFields,
  type DryingTableRow,
  timeLabel,
  typed,
} from './drying-block'
import { lineName, openCrossPicker } from './drying-cross'
import { saveDrying, troubles } from './drying-save'
import { loadMyShift, lockText, shiftUnread, timeChip } from './drying-table-shifts'
import { purgeStrays, straysOf } from './drying-strays'
import {
  addTemperature,
  fillAllTimes,
  calculateTimes,
  fillFromCrumbing,
  refillTrolleys,
  removeTemperature,
  removeTrolley,
} from './drying-steps'

/**
 * A function, so that the right is asked for at each drawing and not once when the module is
 * loaded.
 */
const mayWrite = () => mayAt('say')('edit')

// ---- the oven

const FOLLOWS = 'Chưa nhập: lấy giờ ra của thùng cuối cùng ở dây chuyền khác'

function ovenTable({ line: { id: line }, shown, reckoned, follows }: DryingBlock) {
  const place = ovenPlace(line)
  const readonly = !mayWrite()
  // Minutes and seconds are two cells of the same place, so an interval of 10 minutes 30 seconds
  // is typed as 10 and 30. They differ only in column, label, id and the figures taken from
  // `ovenFigures`.
  const part = (column: 'minutes' | 'seconds', field: string, label: string) =>
    typed().cell(place, column, shown[column], {
      kind: 'number',
      decimals: 0,
      ...ovenFigures[column],
      label: `Chu kỳ ra lò (${label})`,
      id: `${field}_${line}`,
      readonly,
    })
  // One heading for the oven, one for each entry of `ovenTimeFields` and two for the interval; the
  // row below must give its cells in the same order. Only the shutdown can be marked as reckoned
  // or as following another line.
  return entryTable({
    label: `Lò sấy, ${lineName(line)}`,
    columns: ['Lò', ...ovenTimeFields.map(([, , label]) => label), 'Chu kỳ: phút', 'giây'],
    rows: html`<tr>
      <th scope="row" class="k-fix">🔥</th>
      ${ovenTimeFields.map(([field, id, label]) =>
        typed().cell(place, field, shown[field], {
          kind: 'time',
          label,
          id: `${id}_${line}`,
          readonly,
          reckoned: reckoned && field === 'ovenShutdownTime',
          ...(follows && field === 'ovenShutdownTime' && { mark: 'other', hint: FOLLOWS }),
        }),
      )}
      ${part('minutes', 'syInt', 'phút')} ${part('seconds', 'syIntSec', 'giây')}
    </tr>`,
  })
}

function temperatures(line: string) {
  const rows = logRows(line)
  const readonly = !mayWrite()
  const row = ({ place, stored, from }: LogRow, at: number) => {
    // Names the row for labels and for the button. Without a start time the second row is called
    // `khung 2`, since positions count from 0.
    const name = from || `khung ${at + 1}`
    // A row just added has no stored reading yet, so an empty object takes its place here and in
    // the start time.
    const { b1, b2 } = burnersOf(stored ?? {})
    const burner = (column: 'burner1' | 'burner2', reading: number | null, label: string) =>
      typed().cell(place, column, reading, {
        kind: 'number',
        label: `${label} (°C), ${name}`,
        ...ovenFigures.burner,
        readonly,
      })
    // The first cell carries its place as `data-log`. `addTemperature` finds the field by it,
    // opens the details around it and puts the cursor there, so the attribute and the surrounding
    // element belong together.
    return html`<tr id="sytl_${line}_${at}">
      ${typed().cell(place, 'from', readingStart(stored ?? {}), {
        kind: 'time',
        label: `Từ giờ, ${name}`,
        data: { log: place },
        readonly,
      })}
      ${typed().cell(place, 'to', stored?.to ?? '', { kind: 'time', label: `Đến giờ, ${name}`, readonly })}
      ${burner('burner1', b1, 'Đầu đốt 1')} ${burner('burner2', b2, 'Đầu đốt 2')}
      <td class="text-center">
        ${
          readonly
            ? nothing
            : html`<button
                type="button"
                class="btn btn-sm btn-link"
                aria-label="Bỏ khung ${name}"
                title="Bỏ khung này"
                @click=${() => removeTemperature(place)}
              >
                ×
              </button>`
        }
      </td>
    </tr>`
  }
  // The rows are keyed by their place, not by their position, so when one is removed the others
  // keep their own input fields and the cursor in them.
  return html`<details class="border-bottom" id="syTemp_${line}">
    <summary class="px-3 py-2">
      Khung nhiệt độ (${rows.length})
      ${rows.length ? nothing : html`<span class="text-secondary">— nhập trước khi tính giờ</span>`}
    </summary>
    ${entryTable({
      label: `Nhiệt độ lò, ${lineName(line)}`,
      columns: ['Từ giờ', 'Đến giờ', 'Đầu đốt 1 (°C)', 'Đầu đốt 2 (°C)', ''],
      rows: repeat(rows, ({ place }) => place, row),
      body: `sytlbody_${line}`,
    })}
  </details>`
}

// ---- trolleys

function trolleyRow(line: string, row: DryingTableRow, at: number) {
  const { place, trolleyNo, record, stored, load, carried, from, timeIn, timeOut, minutes, elsewhere } = row
  // `at` is the position in the full list of the block, including rows that are folded away.
  // Unfolding the night's trolleys therefore does not change the ids of the others.
  const id = (field: string) => `${field}_${line}_${at}`
  // For a trolley marked as overnight this is the stored day of entry, otherwise the drying day of
  // its sheet. The chip and the note on the entry show it.
  const own = (stored?.overnight && stored.dateIn) || dryingDay(record)
  const readonly = !mayWrite()
  // Draws either time cell. It reads `exitDay` and `odd`, which are declared further down, so it
  // may be called only from the template at the end. A lock or a text in `shown` makes the cell
  // read-only.
  const time = (column: 'in' | 'out', lock: string, shown: string) => {
    const entry = column === 'in'
    // An entry before the trolley was filled, such as 06:00 with a filling at 06:10, is marked but
    // still accepted. Carried trolleys are not checked.
    const early = entry && !carried && enteredBefore(timeIn, load.filledAt) > 0
    // The cell receives the stored time, while the marks are judged by the times of the row. Only
    // one hint fits: the note about another day's table comes first, then the lock, then the early
    // entry or the odd stay.
    return typed().cell(place, column, (entry ? stored?.timeIn : stored?.timeOut) ?? '', {
      kind: 'time',
      label: timeLabel(column, trolleyNo),
      id: id(entry ? 'syIn' : 'syOut'),
      readonly: readonly || !!lock || !!shown,
      mark: early || (!entry && odd) ? 'other' : undefined,
      hint:
        shown ||
        (lock
          ? lockText(lock)
          : early
            ? `Vào lò trước khi xếp thùng (${load.filledAt})`
            : entry
              ? undefined
              : odd || undefined),
      ...(!entry &&
        !carried &&
        exitDay > processing.date && {
          below: html`<small class="d-block text-center text-secondary">ra ${showShortDay(exitDay)}</small>`,
        }),
    })
  }
  // Stays empty when there is no exit. An empty text is never greater than a date, so the small
  // note with the day of exit does not appear then.
  const exitDay = minutes.exit === null ? '' : fromAbsoluteMinutes(minutes.exit).day
  // An unknown stay counts as 0 in the next check, so a trolley of this day without a usable
  // length of stay is not made read-only by it.
  const stay = dryingTime(row)
  // Its own sheet corrects an exit of the next morning, too; one after two nights would come out a day early.
  const isShown = elsewhere && (carried || (stay ?? 0) >= DAY_MINUTES)
  const odd = oddStay(row)
  // The entry of a carried trolley is always read-only here, and the note says which day's table
  // to use; it also has no button for taking it out. Where the entry is locked by another shift,
  // the button is there but disabled, with the reason in its title.
  return html`<tr
    id=${id('syrow')}
    class=${carried ? 'bg-body-tertiary' : ''}
    ${dataset({
      trolley: trolleyNo,
      rec: record.id,
      carry: carried ? 1 : null,
      carryday: carried ? own : null,
      transferFrom: from?.record,
      transferDCLine: from?.line,
      hiddenOut: elsewhere ? 1 : null,
    })}
  >
    <th scope="row" class="k-fix text-start">
      ${trolleyNo} <small class="d-md-none fw-normal text-secondary">${showTroughs(load.troughs)}</small>
      ${carried ? html`<span class=${OLDER_BATCH_CHIP} title="Vào lò từ ngày ${showDay(own)}">${showShortDay(own)}</span>` : nothing}
      ${from ? html`<span title="Mương cán ở ${lineName(from.line)}">⇄</span>` : nothing}
    </th>
    <td class="d-none d-md-table-cell">${showTroughs(load.troughs)}</td>
    <td class="d-none d-md-table-cell text-center text-secondary">${load.filledAt || '—'}</td>
    ${time('in', row.lockIn, carried ? `Vào lò ngày ${showShortDay(stored?.dateIn ?? own)}: sửa ở bảng ngày đó` : '')}
    <td class="d-none d-md-table-cell text-center">
      ${timeChip({ id: id('syCaIn'), line, time: timeIn, minute: minutes.entry, kind: 'vào' })}
    </td>
    ${time('out', row.lockOut, isShown ? `Ra lò ngày ${showShortDay(exitDay)}: sửa ở bảng ngày đó` : '')}
    <td class="text-center">${timeChip({ id: id('syCa'), line, time: timeOut, minute: minutes.exit, kind: 'ra' })}</td>
    <td class="text-center">
      ${
        carried || readonly
          ? nothing
          : html`<button
              type="button"
              class="btn btn-sm btn-link"
              aria-label="Gỡ thùng ${trolleyNo}"
              title=${row.lockIn ? `Thùng do ca ${row.lockIn} xếp — không xóa được` : 'Gỡ khỏi lò'}
              ?disabled=${!!row.lockIn}
              @click=${() => removeTrolley(row)}
            >
              ×
            </button>`
      }
    </td>
  </tr>`
}

/** Lines whose trolleys of the night before are shown one by one. */
const unfolded = new Set<string>()

/** What had left before the day began counts for it, but is in nobody's way. */
function nightRow(line: string, left: readonly DryingTableRow[]) {
  // Without such trolleys there is no folding row at all.
  if (!left.length) return nothing
  const toggle = () => {
    // `delete` tells whether the line was in the set, so one statement folds an open line and
    // unfolds a closed one. The set lives in the module, so the choice outlasts a new drawing.
    if (!unfolded.delete(line)) unfolded.add(line)
    redraw()
  }
  // Spans the eight columns named in `lineBlock`; the number has to change with them.
  return html`<tr>
    <td colspan="8" class="bg-body-tertiary">
      <button type="button" class="btn btn-sm btn-link" aria-expanded=${unfolded.has(line)} @click=${toggle}>
        ${unfolded.has(line) ? '▾' : '▸'} ${left.length} thùng của ngày trước đã ra trong ca đêm, bành tính cho ngày này
      </button>
    </td>
  </tr>`
}

function lineBlock(block: DryingBlock) {
  const { line, rows, sheets } = block
  // Rows that are both carried and already gone elsewhere. They stay in `rows` and count in the
  // header, and only their display depends on the folding.
  const left = rows.filter(({ carried, elsewhere }) => carried && elsewhere)
  const { id } = line
  const { trolleys, troughs, more } = crumbedFor(id)
  // Exits are also reckoned ahead.
  const now = absoluteMinutes(today(), timeNow())!
  // An exit counts as done only once its minute has passed: at 10:00 a trolley reckoned for 10:30
  // is still inside. An exit time whose minute is unknown counts as done.
  const out = rows.filter(({ timeOut, minutes }) => timeOut && (minutes.exit ?? 0) <= now).length
  // Oven, temperatures and buttons need at least one sheet of the line. The trolley table needs
  // only rows, and a hidden row returns nothing without leaving the list, so the positions after
  // it stay the same. The yellow bar appears only for those who may write and only while crumbing
  // has trolleys that are missing here.
  return html`<section
    class="card sy-block"
    ${dataset({ gkey: id, dc: id, recs: sheets.map((sheet) => sheet.id).join(','), anchor: coagulationDay() })}
  >
    <div class="card-header k-bar align-items-center">
      <b>${line.name ?? id}</b>
      <span class="k-push text-secondary">${rows.length} thùng · đã ra ${out}</span>
    </div>
    ${sheets.length ? html`${ovenTable(block)} ${temperatures(id)}` : nothing}
    ${
      mayWrite() && sheets.length
        ? html`<div class="card-body py-2 k-bar align-items-center" data-write>
            ${toolButton('_syAddTempRow', '+ Khung nhiệt', () => addTemperature(id))}
            ${toolButton('_syAutoAll', '⚡ Cấp số + tính giờ', () => fillAllTimes(id), 'Lấy thùng từ Băm tinh, tính giờ vào và giờ ra theo chu kỳ')}
            ${toolButton('_syCalcExit', 'Tính giờ còn thiếu', () => calculateTimes(id))}
            ${toolButton('_syRePopulateB5', '↺ Cấp lại', () => refillTrolleys(id), 'Gỡ thùng chưa có giờ và lấy lại từ Băm tinh')}
            ${toolButton('_syOpenCrossPicker', '⇄ Lấy mương DC khác', () => openCrossPicker(id))}
            ${straysOf(sheets).length ? toolButton('_syPurgeStray', '🧹 Xóa thùng lạc ngày', () => purgeStrays(id)) : nothing}
          </div>`
        : nothing
    }
    ${
      more > 0 && mayWrite()
        ? html`<div
            class="card-body py-2 k-bar align-items-center bg-warning-subtle text-warning-emphasis"
            role="status"
          >
            Băm tinh có ${trolleys} thùng / ${troughs} mương, bảng này còn thiếu ${more}.
            ${toolButton('_syPopulateB5', `Lấy thêm ${more} thùng`, () => fillFromCrumbing(id))}
          </div>`
        : nothing
    }
    ${
      rows.length
        ? entryTable({
            label: `Thùng sấy, ${line.name ?? id}`,
            columns: ['Thùng', 'Mương', 'Xếp', 'Vào lò', 'Ca', 'Ra lò', 'Ca', ''],
            rows: html`${nightRow(id, left)}
            ${repeat(
              rows,
              ({ place }) => place,
              (row, at) => (left.includes(row) && !unfolded.has(id) ? nothing : trolleyRow(id, row, at)),
            )}`,
            deskOnly: [1, 2, 4],
            body: `sybody_${id}`,
          })
        : html`<p class="m-3 text-secondary">
            Chưa có thùng nào cho lò này ngày ${showDay(processing.date)}. Nhập số thùng ở bước Băm tinh trước.
          </p>`
    }
  </section>`
}

function barBelow() {
  const { count, wrong } = typed()
  const { cross, removed, logRemoved } = dryingDraft()
  // Typed cells and changes to the list are added up: two times typed and one trolley removed give
  // 3. Added temperature rows are not in the sum themselves; they count through the cells typed in
  // them.
  const changes = count + cross.length + removed.size + logRemoved.size
  // The reading note disappears as soon as the sheets are read or their reading has failed.
  // Whether saving is possible is a separate question, answered by `sheetsKept`, so it may still
  // work after a failed reading.
  return saveBar({
    hint: 'Thùng còn trong lò từ các ngày trước có chip ngày màu vàng. Ngày và ca của bành theo ca lúc thùng ra lò.',
    typed,
    troubles: troubles(),
    changes,
    unit: 'thay đổi',
    wrong,
    reading: sheetsRead() || sheetsProblem() ? '' : 'Đang đọc phiếu…',
    ready: sheetsKept(),
    label: '💾 Lưu Sấy',
    action: 'saveSayInlineAll',
    save: saveDrying,
  })
}

/** Also with an empty table: its last trolley was taken out and that is to be saved, or crumbing has some to fill in again. */
const hasWork = ({ line, rows }: DryingBlock) => !!rows.length || !!crumbedFor(line.id).trolleys

export function view() {
  // Without rolling lines or a date there is no table to speak of, so not even a placeholder is
  // drawn.
  if (!rollingLines().length || !processing.date) return nothing
  // A placeholder promises that something is coming. It is therefore left out when the list has
  // ended or the network is away.
  if (!liveLists.records?.loaded) return liveLists.records?.live === false || networkIsAway() ? nothing : skeleton()
  // A failed reading passes this point on purpose: the table is then drawn from what is known,
  // with the failure above it.
  if (!sheetsRead() && !sheetsProblem()) return skeleton()
  // Built only after the checks above, when the records are loaded.
  const blocks = dryingBlocks()
  // The three notices are independent of each other and of the table, so several can stand above
  // it at once. The first two read everything again through `open`, the last only the person's
  // shift. The table and its save bar also stay while the draft holds removed trolleys, otherwise
  // the removal could not be saved.
  return html`<div class="d-grid gap-3">
    ${
      sheetsProblem()
        ? failure(
            `Không nạp được phiếu các ngày trước (${sheetsProblem()}).`,
            `Thùng qua đêm có thể chưa hiện ở đây; ${sheetsKept() ? `giờ nhập sẽ được gửi ${whenSent()}` : 'chưa lưu được'}.`,
            () => void open(),
          )
        : nothing
    }
    ${
      planUnread()
        ? failure('Chưa đọc được lịch ca.', 'Giờ vào và giờ ra chưa biết thuộc ca nào.', () => void open())
        : nothing
    }
    ${
      shiftUnread()
        ? failure('Chưa đọc được ca của bạn.', 'Giờ mà các ca đã ghi tạm khóa.', () => void loadMyShift())
        : nothing
    }
    ${
      blocks.some(hasWork) || dryingDraft().removed.size
        ? html`<div class="row g-3">
              ${blocks.map((block) => html`<div class="col-12 col-xl-6">${lineBlock(block)}</div>`)}
            </div>
            ${mayWrite() ? barBelow() : nothing}`
        : empty(`Chưa có thùng nào vào lò ngày ${showDay(processing.date)}.`, 'Nhập số thùng ở bước Băm tinh trước.')
    }
  </div>`
}

/** Reads the sheets, the shift plans and the person's own shift; the table can be seen meanwhile. */
export async function open() {
  // Without a coagulation day nothing is read and the screen is left as it is.
  if (!coagulationDay()) return
  // The three readings run side by side. `loadMyShift` catches its own failure and redraws by
  // itself, so a missing shift does not hold up the others; the redraw below waits until all three
  // are done.
  await Promise.all([openSheets(), loadPlans(), loadMyShift()])
  redraw()
}
