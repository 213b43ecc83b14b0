// The laboratory's ISO/IEC 17025 system at a glance: what needs attention, and which clause is managed where.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { type Dialog, openDialog } from '#components/dialog'
import { goToTab } from '#components/page/frame'
import { table } from '#components/tables/plain-table'
import { empty, failure, skeleton } from '#components/screens'
import { today } from '#utils/dates'
import { type SheetRows, saveSheets } from '#utils/papers/excel'
import { publish } from '#utils/modules'
import { COVERAGE_LEVELS, addressOf, lab17025CoverageRows, type Place } from './core/coverage'
import { labStatus, isLoading, loadLab17025Status } from './status'

/** For spreadsheets. */
export function lab17025SheetRows() {
  // The app is written behind each label, since a spreadsheet has no links to show where a screen
  // belongs.
  const coverage = lab17025CoverageRows().map(({ clause, title, level, where }) => ({
    'Điều khoản': clause,
    'Yêu cầu': title,
    'Mức phủ': COVERAGE_LEVELS[level].label,
    'Nơi quản lý': where.map(({ label, app }) => `${label} (app ${app})`).join('; '),
  }))
  // Without a reading so far this is empty; the export does not start one or wait for it.
  const status = (labStatus()?.items ?? []).map(({ label, n, sub = '', list = [] }) => ({
    Mục: label,
    'Số lượng': n,
    'Chi tiết': sub,
    'Danh sách': list.join('; '),
  }))
  return { coverage, status }
}

export function exportLab17025Coverage() {
  const { coverage, status } = lab17025SheetRows()
  const sheets: { name: string; rows: SheetRows }[] = [{ name: 'Phu dieu khoan 17025', rows: coverage }]
  // The second sheet is left out when there is nothing to tell, so the file may hold the coverage
  // alone.
  if (status.length) sheets.push({ name: 'Tinh trang PTN', rows: status })
  return saveSheets(sheets, `Phu-dieu-khoan-ISO17025-${today()}.xlsx`)
}

/** High enough for a finger on phones. */
const LINK = 'btn btn-link m-0 px-0 py-md-0 align-baseline text-start text-wrap'
/**
 * The dialog is closed before the tab changes, so that it does not stay open over the new one.
 * Without a dialog the button only changes the tab.
 */
export const placeLink = (place: Place, dialog?: Dialog) =>
  place.app === 'Chất lượng'
    ? html`<a class=${LINK} href=${addressOf(place)}>${place.label} ↗</a>
        <small class="text-secondary">(app Chất lượng)</small>`
    : html`<button
        type="button"
        class=${LINK}
        @click=${() => {
          dialog?.close()
          void goToTab(place.go!)
        }}
      >
        ${place.label}
      </button>`

/**
 * Draws the last reading if there is one, even while a new one runs or after it failed, because
 * status.ts replaces it only on success. The skeleton and the failure are thus for the time before
 * the first good reading.
 */
function state() {
  const status = labStatus()
  if (!status)
    return isLoading()
      ? skeleton()
      : failure('Không tải được tình trạng phòng thí nghiệm.', 'Kiểm tra mạng rồi thử lại.', () => {
          // Forced, so the age of the last reading does not matter; a reading already under way is
          // still shared and not started twice.
          void loadLab17025Status(true)
        })
  // Some registers may have failed while others were read: their errors stand above the items.
  // That nothing needs attention is said only when both lists are empty, as an unread register
  // might hold something.
  const { items, errors } = status
  return html`${
    errors.length
      ? html`<div class="alert alert-warning k-lines"><b>Chưa đọc được:</b> ${errors.join('\n')}</div>`
      : nothing
  }
  ${
    items.length
      ? html`<ul class="list-unstyled d-grid gap-2">
          ${items.map(
            ({ label, n, sub, list = [] }) =>
              html`<li>
                <b>${label}${n ? `: ${n}` : nothing}</b>${sub ? ` · ${sub}` : nothing}${
                  list.length ? html`<div class="text-secondary">${list.join('; ')}</div>` : nothing
                }
              </li>`,
          )}
        </ul>`
      : errors.length
        ? nothing
        : empty('Không có mục nào cần chú ý', nothing, '✅')
  }`
}

export function openLabStatus() {
  // Comes before the dialog opens: the call marks the reading as running at once, so the first
  // drawing shows the skeleton and not the failure. It is not awaited; when the reading ends,
  // status.ts asks for a redraw. A good reading younger than five minutes is used again.
  void loadLab17025Status()
  openDialog({
    id: 'modalLab17025',
    title: '🔬 Phòng thí nghiệm 17025',
    size: 'lg',
    guard: false,
    // A function, so that the state is asked for at each drawing and not frozen at the opening.
    // The table of clauses needs no reading and is there from the start.
    body: (dialog) =>
      html`${state()}
        <h3 class="h6 mt-4">Các điều khoản của ISO/IEC 17025</h3>
        ${table({
          columns: [
            { label: 'Điều khoản', show: ({ clause }) => clause },
            { label: 'Yêu cầu', show: ({ title }) => title, long: true },
            {
              label: 'Mức phủ',
              show: ({ level }) =>
                html`<span class=${COVERAGE_LEVELS[level].look}>${COVERAGE_LEVELS[level].label}</span>`,
            },
            {
              label: 'Nơi quản lý',
              show: ({ where }) => where.map((place) => html`<div>${placeLink(place, dialog)}</div>`),
              long: true,
            },
          ],
          rows: lab17025CoverageRows(),
          stack: true,
        })}`,
    // The export takes what is loaded at the moment of the click, while the second button reads
    // the registers anew whatever their age.
    buttons: () =>
      html`${busyButton('📊 Xuất Excel', exportLab17025Coverage, { look: 'btn btn-outline-secondary' })}
      ${busyButton('↻ Cập nhật', () => loadLab17025Status(true), { busy: 'Đang tải…' })}`,
  })
}

publish({ lab17025SheetRows, exportLab17025Coverage, openLabStatus })
