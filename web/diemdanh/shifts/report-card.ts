// The guards' shifts of a day: when each began and ended, how far he went, and what went wrong.
import { html, nothing } from 'lit-html'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { reasonOf } from '#utils/reason'
import { drawNow, empty, failure, redraw, skeleton } from '#components/screens'
import { showToast } from '#components/toast'
import { reading } from '#components/tables/reading'
import { isManager } from '#diemdanh/page'
import type { ShiftReport, ShiftRow } from '#records/guards'
import { addDays, isDay, showDay, timeOf, today } from '#utils/dates'
import { callFunction } from '#utils/server/functions'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'

/**
 * While this is falsy, day() works out yesterday anew at each call. The first load or a change in
 * the date field fixes the day.
 */
let chosen = ''
const day = () => chosen || addDays(today(), -1)

/**
 * The request takes its day from day() when it starts, so whoever wants another day must set
 * chosen before load().
 */
const report = reading('Không tải được báo cáo ca trực.', () =>
  callFunction<ShiftReport>('guardShifts', { date: day() }),
)
/**
 * The default is worked out before the assignment: a call without a date keeps the chosen day, or
 * pins yesterday if there was none.
 */
export function xemBaoCaoCa(date = day()) {
  chosen = date
  return report.load()
}

async function xuatBaoCaoCa() {
  try {
    // The date field changes the day without loading, so the report held may belong to another
    // day. Its own date is compared, and only a mismatch or a missing report costs a new request.
    if (report.data?.date !== day()) await xemBaoCaoCa()
    if (report.problem) throw new Error('Không tải được báo cáo ca trực')
    // This catches a missing report as well as a day without shifts; no file is written for
    // either.
    if (!report.data?.rows.length) return showToast('Không có dữ liệu để xuất', 'info')
    // The sheet code is fetched only when somebody exports. Inside the try, a failed fetch ends in
    // the same message as a failed save.
    const { saveShifts } = await import('./report-sheet')
    await saveShifts(report.data)
  } catch (error) {
    console.error('[ca trực]', error)
    showToast(`Lỗi xuất Excel: ${reasonOf(error)}`, 'error')
  }
}

/** The morning's notice leads here with the day in the address. */
export async function openLinkedReport() {
  const address = new URL(location.href)
  const date = address.searchParams.get('baocao')
  // A missing or malformed day, or a viewer who is no manager, leaves both the address and the
  // chosen day as they were.
  if (!isDay(date) || !isManager()) return
  // The day is taken out of the address so that reloading the page does not open this report
  // again. replaceState keeps the state and adds no step to the history.
  address.searchParams.delete('baocao')
  history.replaceState(history.state, '', address)
  await xemBaoCaoCa(date)
  // The card has to be in the document before it can be looked up, hence the drawing comes before
  // the scrolling. Without a card nothing scrolls.
  drawNow()
  document.getElementById('baoCaoCaCard')?.scrollIntoView({ behavior: 'smooth', block: 'start' })
}

/**
 * The order is tied to [gpsOff, lost, restart, batt] in row: count finds its label by index, and
 * the table head spreads the same list. Change them together.
 */
const counted = ['Tắt GPS', 'Mất tín hiệu', 'App bị đóng', 'Giới hạn pin']
/**
 * Called through map, so the second argument is the index. A zero leaves the cell blank and muted,
 * which makes the real counts stand out.
 */
const count = (value: number, at: number) =>
  html`<td class=${value ? 'k-num' : 'k-num k-off'} data-label=${counted[at]}>
    ${value ? html`<b class="text-danger">${value}</b>` : ''}
  </td>`

/**
 * Metres become kilometres here. A reason given several times in a shift is listed once, in the
 * order of first appearance.
 */
const row = ({ name, dept, first, last, m, gpsOff, lyDo, lost, restart, batt }: ShiftRow) =>
  html`<tr>
    <td><strong>${name}</strong><br /><small class="text-secondary">${dept}</small></td>
    <td>${timeOf(first)} – ${timeOf(last)}</td>
    <td class="k-num k-lead" data-label="km">${showNumber(m / 1000, 1)}</td>
    ${[gpsOff, lost, restart, batt].map(count)}
    <td class="k-wrap">${[...new Set(lyDo)].join('; ')}</td>
  </tr>`

/**
 * Loading and failure are asked about before the data, so a report still held from before is not
 * shown in their place.
 */
function result() {
  if (report.loading) return skeleton('Đang tải báo cáo…')
  if (report.problem)
    return failure('Không tải được báo cáo ca trực.', 'Kiểm tra mạng rồi thử lại.', () => void xemBaoCaoCa())
  if (!report.data)
    return html`<p class="p-3 m-0 text-secondary">
      Chọn ngày rồi bấm <strong>Xem</strong>. Mỗi sáng 6 giờ đội trưởng và lãnh đạo nhận thông báo tóm tắt ca hôm trước.
    </p>`
  const { rows, chuaApp, date } = report.data
  if (!rows.length) return empty(`Không có ca trực nào ngày ${showDay(date)}`, 'Chọn ngày khác.')
  // Head cells 2 to 6, the kilometres and the four counts, are set as numbers; the names, the
  // times and the reasons at 7 are not. A new column shifts these bounds.
  return html`<div class="k-scroll">
      <table class="table table-hover k-table k-stack k-led m-0">
        <thead>
          <tr>
            ${['Bảo vệ', 'Ca', 'km', ...counted, 'Lý do tắt GPS'].map(
              (text, at) => html`<th class=${at > 1 && at < 7 ? 'k-num' : ''}>${text}</th>`,
            )}
          </tr>
        </thead>
        <tbody>
          ${rows.map(row)}
        </tbody>
      </table>
    </div>
    ${chuaApp ? html`<p class="p-3 m-0">📵 ${chuaApp} bảo vệ chưa dùng app ca trực</p>` : nothing}`
}

export const reportCard = () =>
  isManager()
    ? html`<div class="card">
        <div class="card-header k-bar">
          <h2 class="h6 m-0 align-self-center">📋 Báo cáo ca trực</h2>
          ${dateField({
            id: 'bcNgay',
            label: 'Ngày báo cáo',
            value: day(),
            max: today(),
            change: (date) => {
              chosen = date
              redraw()
            },
          })}
          ${busyButton('Xem', () => xemBaoCaoCa(), { busy: 'Đang tải…' })}
          ${busyButton('⬇ Excel', xuatBaoCaoCa, { look: 'btn btn-outline-secondary', busy: 'Đang xuất…' })}
        </div>
        <div id="bcKq">${result()}</div>
      </div>`
    : nothing

publish({ xemBaoCaoCa, xuatBaoCaoCa })
