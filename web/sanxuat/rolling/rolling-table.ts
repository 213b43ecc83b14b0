// The rolling table: a column for each line, a row for each trough that waits. A shift types when a trough was begun; the
// shift plan tells the rest.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { button } from '#components/button'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { LOOK_BACK_DAYS } from '#sanxuat/rolling/core/rolling-windows'
import { otherDayText } from './trough-choices'
import { processing } from '#sanxuat/processing/processing-state'
import { loadBatches } from '#sanxuat/batches/batch-list'
import { goToDay } from '#sanxuat/processing/day-in-view'
import { liveLists } from '#sanxuat/processing/processing-state'
import { mayAt } from '#sanxuat/processing/card-items'
import { saveBar } from '#sanxuat/processing/save-bar'
import { showShortDay } from '#utils/dates'
import { whenSent } from '#utils/network'
import { OLDER_BATCH_CHIP, olderBatch, tankName } from '#sanxuat/processing/batch-marks'
import { entryTable, shiftChip, layoutSwitch } from '#sanxuat/processing/entry-table'
import { parameterCard } from '#sanxuat/processing/day-parameters'
import { openSheets, sheetsProblem, sheetsRead, sheetsWhole } from '#sanxuat/processing/day-sheets'
import {
  coagulationDay,
  loadPlans,
  planUnread,
  rollingLines,
  rollingWindowsOf,
} from '#sanxuat/processing/shift-windows'
import { userShift } from '#sanxuat/shifts/shift-plans'
import { machineFields, machineParameters, type RollingRow, rollingRows, typed } from './rolling-rows'
import { sheetTables } from './rolling-by-sheet'
import { saveRolling, troubles } from './rolling-save'
import { CanmuSimulator } from './rolling-simulator'

/**
 * A dash stands in for a day that is missing or can't be shown, so labels and notes have no gap.
 */
const short = (day: string) => showShortDay(day) || '—'
/**
 * A function, so that the right is asked anew at each draw and not fixed when the module loads.
 */
const mayWrite = () => mayAt('canmu')('edit')

// ---- troughs

function chip(row: RollingRow, id: string) {
  const { saved, timeTyped, window, line, time } = row
  const windows = rollingWindowsOf(line, coagulationDay())
  // A saved time that nobody has retyped keeps the shift of its record, even where the plan would
  // now give another one. The crew comes from the record too; the plan fills in if the record has
  // none, by the same shift code.
  if (saved && !timeTyped) {
    const { shift, crew } = saved.record
    return shiftChip({ id, code: shift ?? null, crew: crew || windows?.find(({ code }) => code === shift)?.crew })
  }
  // From here on the shift follows from the time in the field and the plan.
  if (window) return shiftChip({ id, code: window.code, crew: window.crew })
  // A time shorter than four characters, such as 064, is still being typed, so the chip gets
  // neither a shift nor a reason.
  if (time.length < 4) return shiftChip({ id, code: undefined })
  // The reason separates a plan that has shifts, none of which fits the time, from a plan that is
  // empty or not there.
  const reason = windows?.length ? 'Không khớp ca nào theo lịch' : 'Chưa có lịch ca cho mẻ này'
  // A null window means that the search found no shift, and the reason is shown. An undefined one
  // means that this can't be told yet, so the chip stays without a verdict.
  return window === null ? shiftChip({ id, code: null, reason }) : shiftChip({ id, code: undefined })
}

/**
 * `at` is the position among all rows of the line, hidden ones included. Hidden rows are drawn
 * too, so the ids of the others don't shift when a trough is taken by the other line.
 */
function troughRow(row: RollingRow, at: number) {
  const { key, muong, line, coagulated, saved, autoDay, day, double } = row
  const main = coagulationDay()
  const place = `${line}_${at}`
  const readonly = !mayWrite()
  // These two answer different questions: dayTyped compares with the day worked out for the row,
  // `other` with the day in view. If 9 March was worked out and is in view, entering 10 March sets
  // both. If the day worked out is itself not the one in view, the cell is marked although nobody
  // changed it.
  const dayTyped = day !== autoDay
  const other = !!day && day !== processing.date
  return html`<tr ?hidden=${row.hidden}>
    <th scope="row" class="k-fix text-start">${muong} ${coagulated === main ? nothing : olderBatch(coagulated)}</th>
    <td>${tankName(row.batchNo)}</td>
    <td class="text-center">${row.expected || '—'}</td>
    ${typed().cell(key, 'time', saved?.tgBatDau, {
      kind: 'time',
      label: `Giờ bắt đầu cán mương ${muong}, mẻ ${short(coagulated)}`,
      id: `cmbd2_${place}`,
      data: { dc: line, td: coagulated, catd: main, muong },
      mark: double ? 'bad' : undefined,
      hint: double ? `⚠ Mương ${muong} đang cán ở CẢ 2 dây chuyền — 1 mương chỉ cán 1 DC. Xóa giờ ở 1 bên.` : undefined,
      readonly,
    })}
    <td class="text-center">${chip(row, `cmca_${place}`)}</td>
    ${typed().cell(key, 'day', autoDay, {
      kind: 'date',
      label: `Ngày cán mương ${muong}`,
      id: `cmcd_${place}`,
      data: { auto: row.window || saved ? processing.date : '', userset: dayTyped ? 1 : null },
      mark: other ? 'other' : undefined,
      hint: otherDayText(other ? processing.date : '', day),
      readonly,
    })}
  </tr>`
}

/**
 * The rows are keyed, so an input stays with its trough when the list grows, as when older troughs
 * join after the sheets are read. Without the key, focus and half-typed text could end up in
 * another trough's row.
 */
function lineBlock({ id, name }: { id: string; name?: string }, rows: readonly RollingRow[]) {
  const main = coagulationDay()
  const done = rows.filter(({ saved }) => saved).length
  // Hidden rows are left out of the total. Five rows with one hidden and two saved read "đã cán
  // 2/4 mương".
  const open = rows.filter(({ hidden }) => !hidden).length
  return html`<section class="cm-rec card" data-dc=${id} data-td=${main} data-catd=${main}>
    <div class="card-header k-bar align-items-center">
      <b>${name ?? id}</b>
      <span class="k-push text-secondary">đã cán ${done}/${open} mương</span>
    </div>
    ${entryTable({
      label: `Giờ cán, ${name ?? id}`,
      columns: ['Mương', 'Hồ', 'Dự kiến', 'Bắt đầu cán', 'Ca', 'Ngày cán'],
      rows: repeat(rows, ({ key }) => key, troughRow),
    })}
  </section>`
}

/**
 * Saving is offered as ready only when sheetsWhole holds, since an emptied field means that a
 * stored time is to be removed. The reading note also goes away on a problem, because view then
 * shows the notice from `unread` instead.
 */
function barBelow() {
  const { count, wrong } = typed()
  return saveBar({
    hint: html`Bảng gồm mương của mẻ <b>${short(coagulationDay())}</b> + mương <b>mẻ cũ chưa cán</b> (lùi
      ${LOOK_BACK_DAYS} ngày, chip <span class=${OLDER_BATCH_CHIP}>⚠ ngày mẻ</span>). Nhập giờ bắt đầu cán từng mương;
      app tự suy CA + <b>Ngày cán</b> theo lịch <b>ngày ${short(processing.date)}</b> rồi tách phiếu riêng cho mỗi
      (ngày, ca). Mương ĐỂ LẠI cán ngày sau → cứ để trống, mai mở ô Ngày hôm sau sẽ thấy nó ở đây; hoặc đổi ô
      <b>Ngày cán</b> (ô cam) nếu muốn ghi trước. Thông số áp cho CẢ 2 DC.`,
    typed,
    troubles: troubles(),
    changes: count,
    wrong,
    reading: sheetsRead() || sheetsProblem() ? '' : 'Đang đọc phiếu cán…',
    ready: sheetsWhole(),
    label: '💾 Lưu & tách phiếu theo ca',
    action: 'saveCanmuInlineAll',
    save: saveRolling,
  })
}

/**
 * For the case that sheetsProblem reports something. If the sheets are whole all the same, they
 * come from the last reading on this device and entry goes on. Otherwise empty fields may hide
 * stored times, so the user is told not to type and gets a button that runs open again.
 */
const unread = () =>
  sheetsWhole()
    ? html`<p class="alert alert-light border m-0" role="status">
        📴 Phiếu cán theo lần đọc gần nhất trên máy này. Vẫn nhập được: giờ đã lưu sẽ được gửi ${whenSent()}.
      </p>`
    : html`<div class="alert alert-danger k-bar align-items-center m-0 fw-bold" role="alert">
        <span class="flex-fill" style="flex-basis:24rem"
          >⚠ Không nạp được phiếu cùng mẻ (${sheetsProblem()}) — giờ cán của mương ĐÃ CÁN SANG NGÀY KHÁC có thể hiện
          TRỐNG. ĐỪNG nhập/xóa lúc này (ô trống = xóa); kiểm tra mạng rồi tải lại.</span
        >
        <button type="button" class="btn btn-outline-danger" data-again @click=${() => void open()}>↻ Thử lại</button>
      </div>`

/**
 * The button leads to the day of coagulation and not to the day in view, because the windows are
 * looked up by that day.
 */
const noPlan = (names: readonly string[]) =>
  html`<div class="alert alert-warning k-bar align-items-center m-0" role="status">
    <span class="flex-fill" style="flex-basis:24rem"
      >${names.join(', ')}: chưa có lịch ca cho mẻ ${short(coagulationDay())}, nên giờ cán chưa lưu được.</span
    >
    ${button(`Mở ngày ${short(coagulationDay())} để lập lịch ca`, () => goToDay(coagulationDay()))}
  </div>`

// ---- the whole

let layout: 'line' | 'sheet' = 'line'
/**
 * The choice is kept in the module: it outlives redraws and a change of day, but not a reload of
 * the page.
 */
const layouts = () =>
  layoutSwitch('Cách xem', { line: 'Theo dây chuyền', sheet: 'Theo phiếu' }, layout, (next) => (layout = next))

/**
 * The checks go from the outside in: lines and day, then batches, then rows. Sheets and plans may
 * still be missing when the table appears; notices above it tell of their problems.
 */
export function view() {
  const lines = rollingLines()
  if (!lines.length || !processing.date) return nothing
  // Just `live === false` counts as a failure. While the list doesn't exist yet the comparison is
  // with undefined, and the skeleton is shown.
  if (!liveLists.batches?.loaded)
    return liveLists.batches?.live === false
      ? failure('Không tải được lô sản xuất.', 'Kiểm tra mạng rồi thử lại.', () => void loadBatches())
      : skeleton()
  const rows = rollingRows()
  // Hidden rows count as well, so the table stays even if a line has nothing visible.
  const any = [...rows.values()].some(({ length }) => length)
  // An empty list means that the plan was read and has no shifts. Windows not known yet give
  // undefined here, so the warning doesn't flash up during loading.
  const without = lines.filter(({ id }) => rollingWindowsOf(id, coagulationDay())?.length === 0)
  // canmuSimCard is left empty on purpose: open has it filled from outside the template, and later
  // draws don't touch its content as it has no binding. With no rows, the skeleton stays until the
  // sheets are read or have failed, since they may still bring older troughs.
  return html`<div class="d-grid gap-3">
    <div id="canmuSimCard"></div>
    ${sheetsProblem() ? unread() : nothing}
    ${
      planUnread()
        ? failure('Chưa đọc được lịch ca.', 'Giờ cán chưa có ca thì chưa lưu được.', () => void open())
        : nothing
    }
    ${without.length && mayWrite() ? noPlan(without.map(({ id, name }) => name ?? id)) : nothing}
    ${
      any
        ? html`${parameterCard({
            title: 'Thông Số Cán Kéo / Cán Mủ',
            badge: 'Mục 6.5',
            stage: 'canmu',
            fields: machineFields,
            typed: typed(),
            stored: machineParameters(),
            lines: lines.length,
          })}
          ${layouts()}
          ${
            layout === 'sheet'
              ? sheetTables(rows)
              : html`<div class="row g-3">
                  ${lines.map((line) => html`<div class="col-12 col-xl">${lineBlock(line, rows.get(line.id) ?? [])}</div>`)}
                </div>`
          }
          ${mayWrite() ? barBelow() : nothing}`
        : !sheetsRead() && !sheetsProblem()
          ? skeleton()
          : empty(
              `Chưa có mương nào chờ cán ngày ${short(processing.date)}.`,
              html`<span>Mương của mẻ ${short(coagulationDay())} hiện ở đây sau khi hoàn tất bước Tạo Đông.</span>`,
            )
    }
  </div>`
}

/** Reads the shift plans and the sheets; the table can be seen meanwhile. */
export async function open() {
  // Without a day of coagulation there is nothing to look up. The retry buttons call this function
  // again, so it has to bear being run repeatedly.
  if (!coagulationDay()) return
  // Without the person's shift, the hour before the first shift is that one's.
  await Promise.all([openSheets(), loadPlans(), userShift().catch(() => null)])
  // Drawn before the simulator is started, which needs its element on the page. Starting it inside
  // a promise step turns even a direct throw into a rejection, so its failure ends as a console
  // warning and leaves the table working.
  redraw()
  void Promise.resolve()
    .then(() => CanmuSimulator.render('canmuSimCard'))
    .catch((error: Error) => console.warn('CanmuSimulator:', error.message))
}
