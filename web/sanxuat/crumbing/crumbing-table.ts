// The crumbing table: for each line the troughs that were rolled on the day in view, and how many trolleys each one filled.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { MOST_FROM_TROUGH } from '#sanxuat/crumbing/core/crumbing-plan'
import { olderBatch, tankName } from '#sanxuat/processing/batch-marks'
import { entryTable, layoutSwitch } from '#sanxuat/processing/entry-table'
import { parameterCard } from '#sanxuat/processing/day-parameters'
import { openSheets, sheetsProblem, sheetsRead, sheetsWhole } from '#sanxuat/processing/day-sheets'
import { coagulationDay, loadPlans, rollingLines } from '#sanxuat/processing/shift-windows'
import { processing } from '#sanxuat/processing/processing-state'
import { liveLists } from '#sanxuat/processing/processing-state'
import { mayAt } from '#sanxuat/processing/card-items'
import { saveBar } from '#sanxuat/processing/save-bar'
import { showDay } from '#utils/dates'
import { whenSent } from '#utils/network'
import { rowChip } from './crumbing-chip'
import { countProblem, crumbFields, crumbingRows, crumbParameters, type CrumbingRow, typed } from './crumbing-rows'
import { saveCrumbing, troubles } from './crumbing-save'
import { trolleyChanges, trolleyTable } from './crumbing-trolleys'

/**
 * Asked anew at each drawing instead of once when the module loads, so the cells and the save bar
 * go by what holds at that moment.
 */
const mayWrite = () => mayAt('taohat')('edit')
const MAX_NAMED = 25

/** "12–14, 20" */
function showNumbers(numbers: readonly number[]) {
  // Each run is a pair of first and last number. Duplicates go and the rest is sorted first,
  // because a run can only grow by a number exactly one above its end: 14, 12, 20, 13, 12 becomes
  // the runs 12 to 14 and 20 to 20. An empty list gives an empty text.
  const runs: [number, number][] = []
  for (const number of [...new Set(numbers)].sort((a, b) => a - b)) {
    const last = runs.at(-1)
    // The pair is changed in place, so the run already held in the list grows with it.
    if (last && number === last[1] + 1) last[1] = number
    else runs.push([number, number])
  }
  return runs.map(([from, to]) => (from === to ? `${from}` : `${from}–${to}`)).join(', ')
}

/**
 * `at` is the position within the line's table and serves only for the element ids. Typed values
 * hang on `place`, so they do not depend on the order of the rows. A count of 0 is shown as an
 * empty cell, and a wrong count takes precedence over a missing one in both mark and hint.
 */
function troughRow(row: CrumbingRow, at: number) {
  const { place, line, muong, coagulated, batchNo, start, trolleys, count, missing, countTyped } = row
  const wrong = countProblem(row)
  // Trolleys without a number are left out, so that no empty entry gets into the runs.
  const numbers = trolleys.flatMap(({ trolleyNo }) => trolleyNo || [])
  return html`<tr>
    <th scope="row" class="k-fix text-start">
      ${muong} ${coagulated === coagulationDay() ? nothing : olderBatch(coagulated)}
    </th>
    <td>${tankName(batchNo)}</td>
    <td class="text-center">${start || '—'}</td>
    <td class="text-center">${rowChip(row, `thRowCa_${line}_${at}`)}</td>
    ${typed().cell(place, 'thung', count || null, {
      kind: 'number',
      decimals: 0,
      label: `Số thùng, mương ${muong}`,
      id: `thNum_${line}_${at}`,
      data: { muong },
      mark: wrong ? 'bad' : missing ? 'other' : undefined,
      hint: wrong ? `Từ 0 đến ${MOST_FROM_TROUGH} thùng` : missing ? 'Mương đã cán, CHƯA nhập số thùng' : undefined,
      readonly: !mayWrite(),
    })}
    <td class="text-secondary">
      ${
        missing
          ? html`<span class="text-warning-emphasis" title="Mương đã cán, CHƯA nhập số thùng">chưa nhập</span>`
          : countTyped
            ? html`<small>cấp số khi lưu</small>`
            : showNumbers(numbers)
      }
    </td>
  </tr>`
}

/**
 * The warning stays in the page and is only hidden while no count is missing. With 30 missing
 * troughs out of 40 it says 30/40, names the first 25 and ends in an ellipsis.
 */
function missingCounts(line: string, rows: readonly CrumbingRow[]) {
  const missing = rows.filter((row) => row.missing)
  const named = missing.slice(0, MAX_NAMED).map(({ muong }) => `M${muong}`)
  return html`<div
    id="thMissWarn_${line}"
    class="card-body py-2 bg-warning-subtle text-warning-emphasis"
    role="status"
    ?hidden=${!missing.length}
  >
    ${`⚠ ${missing.length}/${rows.length} mương ĐÃ CÁN nhưng CHƯA nhập số thùng: ${named.join(', ')}${missing.length > MAX_NAMED ? '…' : ''}`}
    <br /><small>Chưa nhập thì mương không sinh thùng ở bước Sấy — quy khô hồ và bành dự kiến sẽ thiếu.</small>
  </div>`
}

/**
 * One choice for all lines. It lives in the module, so it outlasts a redraw but not a reload of
 * the page.
 */
let layout: 'trough' | 'trolley' = 'trough'

/**
 * Both layouts are drawn from the same rows. In the trough layout the rows are keyed, so a field
 * stays with its trough when others come or go above it.
 */
function lineBlock({ id, name = id }: { id: string; name?: string }, rows: readonly CrumbingRow[]) {
  // A trough without a count adds nothing to the total, though it is among the troughs counted
  // beside it.
  const total = rows.reduce((sum, { now }) => sum + (now ?? 0), 0)
  return html`<section class="cm-rec card" data-dc=${id} data-td=${processing.date}>
    <div class="card-header k-bar align-items-center">
      <b>${name}</b>
      <span class="k-push text-secondary">${rows.length} mương · ${total} thùng</span>
    </div>
    ${
      rows.length
        ? layout === 'trolley'
          ? trolleyTable(id, name, rows)
          : html`${missingCounts(id, rows)}
            ${entryTable({
              label: `Số thùng, ${name}`,
              columns: ['Mương', 'Hồ', 'Cán', 'Ca', 'Số thùng', 'Thùng số'],
              rows: repeat(rows, ({ key }) => key, troughRow),
            })}`
        : html`<p class="m-3 text-secondary">Chưa có mương nào được cán ngày ${showDay(processing.date)}.</p>`
    }
  </section>`
}

/**
 * The callback writes the module's variable, which each line block reads when it is next drawn.
 */
const layouts = () =>
  layoutSwitch('Cách nhập', { trough: 'Theo mương', trolley: 'Từng thùng' }, layout, (next) => (layout = next))

/**
 * While the sheets are neither read nor failed, the bar says that they are being read. Whether
 * saving is ready is a separate question, answered by `sheetsWhole`: after a failed read it can
 * still be true.
 */
function barBelow() {
  const { count, wrong } = typed()
  // Added and removed trolleys are kept beside the typed cells, in the draft of the trolley table.
  // Without this sum the bar would be told of typed cells alone.
  const changes = count + trolleyChanges()
  return saveBar({
    hint: 'Nhập số thùng của từng mương đã cán. Khi lưu, mỗi thùng được cấp một số và giữ số đó qua sấy, ép và đóng gói.',
    typed,
    troubles: troubles(),
    changes,
    wrong,
    reading: sheetsRead() || sheetsProblem() ? '' : 'Đang đọc phiếu cán…',
    ready: sheetsWhole(),
    label: '💾 Lưu Băm tinh',
    action: 'saveTaohatInlineAll',
    save: saveCrumbing,
  })
}

/**
 * The order of the checks matters: first whether there is a line and a day at all, then whether
 * the records are loaded, and only then are rows made. A problem with the sheets does not stop the
 * table; it is shown above it with a way to try again.
 */
export function view() {
  const lines = rollingLines()
  if (!lines.length || !processing.date) return nothing
  // Only a `live` that is exactly false draws nothing. A list that is not there yet gives
  // undefined and so the skeleton.
  if (!liveLists.records?.loaded) return liveLists.records?.live === false ? nothing : skeleton()
  // Made once per drawing, for both the question whether there is any trough and the blocks
  // themselves.
  const blocks = lines.map((line) => ({ line, rows: crumbingRows(line.id) }))
  return html`<div class="d-grid gap-3">
    ${
      sheetsProblem()
        ? failure(
            `Không nạp được phiếu cùng mẻ (${sheetsProblem()}).`,
            `Đang dùng số liệu trên máy; ${sheetsWhole() ? `số thùng đã lưu sẽ được gửi ${whenSent()}` : 'chưa lưu được'}.`,
            () => void open(),
          )
        : nothing
    }
    ${
      blocks.some(({ rows }) => rows.length)
        ? html`${parameterCard({
              title: 'Thông Số Băm Tinh',
              stage: 'taohat',
              fields: crumbFields,
              typed: typed(),
              stored: crumbParameters(),
              lines: lines.length,
            })}
            ${layouts()}
            <div class="row g-3">
              ${blocks.map(({ line, rows }) => html`<div class="col-12 col-xl">${lineBlock(line, rows)}</div>`)}
            </div>
            ${mayWrite() ? barBelow() : nothing}`
        : sheetsWhole()
          ? empty(`Chưa có mương nào được cán ngày ${showDay(processing.date)}.`, 'Nhập giờ cán ở bước Cán trước.')
          : skeleton()
    }
  </div>`
}

/** Reads the sheets and the shift plans; the table can be seen meanwhile. */
export async function open() {
  // Without a day there is nothing to read, and the view is left as it is.
  if (!coagulationDay()) return
  // Both are read at the same time, and the redraw waits for the slower one.
  await Promise.all([openSheets(), loadPlans()])
  redraw()
}
