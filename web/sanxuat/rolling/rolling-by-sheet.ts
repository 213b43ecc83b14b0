// The same times by sheet: a table for each one that is rolled on the day in view, with the troughs that were chosen for it.
import { html } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { empty } from '#components/screens'
import type { LineRecord } from '#records/line-records'
import { productionDay } from '#sanxuat/lines/core/line-days'
import { byExpectedTime, troughPool } from '#sanxuat/rolling/core/rolling-order'
import { recordTroughs } from '#sanxuat/rolling/core/troughs'
import { recordHead } from '#sanxuat/labels'
import { olderBatch } from '#sanxuat/processing/batch-marks'
import { entryTable } from '#sanxuat/processing/entry-table'
import { daySheets } from '#sanxuat/processing/day-sheets'
import { coagulationDay, shiftInfo } from '#sanxuat/processing/shift-windows'
import { batches, processing } from '#sanxuat/processing/processing-state'
import { mayAt } from '#sanxuat/processing/card-items'
import { type RollingRow, rowKey, typed } from './rolling-rows'

/** The troughs of a sheet in the order in which they are expected. */
function troughsOfSheet(record: LineRecord) {
  // Only the pool knows expected times. A trough of the sheet that is not in it stays in the list,
  // with an empty time and a null `seq`.
  const pool = new Map(troughPool(batches, record.taodongDate || record.date || '').map((one) => [one.muong, one]))
  return recordTroughs(record)
    .map((trough) => ({
      muong: trough,
      tgCanDuKien: pool.get(trough)?.tgCanDuKien ?? '',
      seq: pool.get(trough)?.seq ?? null,
    }))
    .sort(byExpectedTime)
}

/**
 * Joins the sheets of the day with the rows of the line table, so both views edit the same
 * entries: a cell here is stored under the `key` of its row.
 */
export function sheetTables(rows: ReadonlyMap<string, readonly RollingRow[]>) {
  // One flat map is enough, since the key carries line, day of coagulation and trough.
  const byKey = new Map([...rows.values()].flat().map((row) => [row.key, row]))
  const sheets = daySheets().filter(
    (record) => rows.has(record.productionLine ?? '') && productionDay(record) === processing.date,
  )
  if (!sheets.length)
    return empty('Chưa có phiếu cán nào trong ngày.', 'Nhập giờ theo dây chuyền; phiếu được tạo khi lưu.')
  /** The first sheet with a time for a trough has it. */
  const claimed = new Map<string, string>()
  // This pass must end before anything is drawn, because a later sheet can claim a trough that an
  // earlier one also lists. If trough 5 is empty on a sheet of MN1 and has 22:30 on a later one of
  // MN2, the first must hide it.
  const tables = sheets.map((record) => ({
    record,
    troughs: troughsOfSheet(record).flatMap((trough) => {
      const { productionLine: line = '', taodongDate: coagulated = '' } = record
      const row = byKey.get(rowKey({ line, coagulated, muong: trough.muong }))
      // The line is left out on purpose: sheets of different lines that name the same trough of
      // the same day compete for one place.
      const place = `${coagulated}|${trough.muong}`
      // `time` is what the cell holds, typed or stored, so a claim can move while someone types.
      // Blanks alone claim nothing.
      if (row?.time.trim() && !claimed.has(place)) claimed.set(place, record.id)
      // A trough without a row in the line table is dropped from the sheet.
      return row ? [{ ...trough, row, place }] : []
    }),
  }))
  // Rows claimed by another sheet are hidden, not removed, so the index `at` in the cell ids does
  // not shift when a claim moves. A trough that nobody has claimed shows on each sheet that lists
  // it.
  return html`<div class="row g-3">
    ${repeat(
      tables,
      ({ record }) => record.id,
      ({ record, troughs }) => {
        return html`<div class="col-12 col-md-6 col-xl-4">
          <section class="cm-rec card">
            <div class="card-header k-bar align-items-center">
              ${recordHead(record, shiftInfo(record.shift), 'canmu')}
              ${!record.taodongDate || record.taodongDate === coagulationDay() ? '' : olderBatch(record.taodongDate)}
            </div>
            ${
              troughs.length
                ? entryTable({
                    label: `Giờ cán, phiếu ${record.recordCode ?? ''}`,
                    columns: ['Mương', 'TG bắt đầu', 'Dự kiến'],
                    rows: repeat(
                      troughs,
                      ({ muong }) => muong,
                      ({ muong, tgCanDuKien, row, place }, at) =>
                        html`<tr ?hidden=${(claimed.get(place) ?? record.id) !== record.id}>
                          <th scope="row" class="k-fix">Mương ${muong}</th>
                          ${typed().cell(row.key, 'time', row.saved?.tgBatDau, {
                            kind: 'time',
                            label: `Giờ bắt đầu cán mương ${muong}, phiếu ${record.recordCode ?? ''}`,
                            id: `cmbd_${record.id}_${at}`,
                            data: { rid: record.id, muong },
                            mark: row.double ? 'bad' : undefined,
                            readonly: !mayAt('canmu')('edit'),
                          })}
                          <td class="text-center">${tgCanDuKien || '—'}</td>
                        </tr>`,
                    ),
                  })
                : html`<p class="m-3 text-warning-emphasis">Chưa có mương từ Tạo Đông cho phiếu này.</p>`
            }
          </section>
        </div>`
      },
    )}
  </div>`
}
