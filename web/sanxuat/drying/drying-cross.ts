// Troughs that were rolled on another line and dry in this line's oven: "⇄".
import { html } from 'lit-html'
import { openDialog } from '#components/dialog'
import { numberField } from '#components/fields/number-field'
import { redraw } from '#components/screens'
import { crossOffers, sheetsOfTable } from '#sanxuat/drying/core/drying-days'
import { newPlace } from '#sanxuat/processing/day-entries'
import { daySheets } from '#sanxuat/processing/day-sheets'
import { coagulationDay, rollingLines } from '#sanxuat/processing/shift-windows'
import { olderBatch } from '#sanxuat/processing/batch-marks'
import { processing } from '#sanxuat/processing/processing-state'
import { notify } from '#utils/notify'
import { dryingDraft, givenNumbers } from './drying-block'

/**
 * A line that `rollingLines` does not list is shown by its id, so messages and rows have some name
 * to print.
 */
export const lineName = (id: string) => rollingLines().find((line) => line.id === id)?.name ?? id

/** What is still to be had; trolleys that were taken here and not saved yet are no longer offered. */
function offersFor(line: string) {
  const { cross } = dryingDraft()
  return crossOffers(daySheets(), line, processing.date).flatMap((offer) => {
    // Counts the draft rows of every line, not only of the one asked for, because a trolley can be
    // had once. With 5 remaining and 2 taken, 3 are offered; with 5 taken the trough drops out of
    // the list.
    const taken = cross.filter(({ from, muong }) => from.id === offer.record.id && muong === offer.muong).length
    return offer.remaining > taken ? [{ ...offer, remaining: offer.remaining - taken }] : []
  })
}

export function openCrossPicker(line: string) {
  // Without a sheet of that day the line has nothing to store the trolleys on, so the dialog does
  // not open.
  if (!sheetsOfTable(daySheets(), line, processing.date).length)
    return notify(`${lineName(line)} chưa có phiếu của ngày này: tạo phiếu trước rồi lấy thùng.`, 'info')
  const offers = offersFor(line)
  if (!offers.length) return notify('Không có mương DC khác còn thùng chưa vào lò', 'info')
  // Runs parallel to `offers`: the field of row `at` writes `wanted[at]`, and `take` reads both by
  // the same index. Both are made once, before the dialog opens, so neither may be sorted or
  // filtered afterwards.
  const wanted = offers.map(() => 0)
  openDialog({
    id: 'syCrossOverlay',
    title: `⇄ Lấy mương từ DC khác vào lò ${lineName(line)}`,
    leaveOutside: true,
    guard: false,
    body: () =>
      html`<p class="text-secondary">
          Nhập số thùng lấy từ mỗi mương (cán ở DC khác). Cấp số theo lò này, đánh dấu ⇄, vẫn tính về đúng hồ.
        </p>
        <table class="table table-sm k-table m-0">
          <thead>
            <tr>
              <th>Mương (DC cán)</th>
              <th class="k-num">Còn</th>
              <th style="width:7rem">Lấy</th>
            </tr>
          </thead>
          <tbody>
            ${offers.map(
              ({ muong, line: other, rolled, remaining, coagulated }, at) =>
                html`<tr>
                  <td>
                    <b>M${muong}</b> ${coagulated === coagulationDay() ? '' : olderBatch(coagulated)} ${lineName(other)}
                    ${rolled ? html`<small class="text-secondary">cán ${rolled}</small>` : ''}
                  </td>
                  <td class="k-num">${remaining}</td>
                  <td>
                    ${numberField({
                      label: `Số thùng lấy từ mương ${muong}`,
                      value: 0,
                      decimals: 0,
                      change: (value) => void (wanted[at] = value ?? 0),
                    })}
                  </td>
                </tr>`,
            )}
          </tbody>
        </table>`,
    save: { label: 'Lấy vào lò', run: () => take(line, offers, wanted) },
  })
}

function take(line: string, offers: ReturnType<typeof offersFor>, wanted: readonly number[]) {
  // Numbering goes on after the highest number given on this line, from 1 where there is none.
  // After 12, asking for 2 of one trough and 1 of another gives 13, 14 and 15. The upper bound is
  // `remaining`, fractions are cut off, and zero or less takes nothing.
  let next = Math.max(0, ...givenNumbers(line)) + 1
  let count = 0
  for (const [at, { muong, remaining, record, rolled }] of offers.entries())
    for (let left = Math.min(Math.trunc(wanted[at]!), remaining); left > 0; left--) {
      // Goes into the draft only, one row for each trolley. `saveDrying` stores it later, and the
      // number may still change then: see `renumbered`.
      dryingDraft().cross.push({ place: newPlace('cross'), line, trolleyNo: next++, muong, from: record, rolled })
      count++
    }
  redraw()
  if (count) notify(`Lấy ${count} thùng từ DC khác vào lò (⇄) — nhớ nhập giờ + Lưu Sấy`, 'success')
  else notify('Chưa chọn thùng nào', 'info')
}
