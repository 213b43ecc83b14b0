// "Quy hoạch SDĐ": filters, five views of the roadmap, and the way in for a new workbook.
import './planning.css'
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { partInAddress } from '#components/page/place'
import { empty, failure, skeleton } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { filterSelect } from '#components/fields/select-field'
import { viewSwitch } from '#components/tables/view-switch'
import type { PlanningLink } from '#records/planning'
import { onQhImportFile } from '#sanluong/tracking-workbooks'
import { me } from '#utils/me'
import { showNumber, sum } from '#utils/numbers'
import { compareText } from '#utils/text'
import { filterLinks, KEPT_ONLY, lotOfLink, type PlanningFilter } from './core/planning-groups'
import { type PlanningView, roadmap, SanluongQuyHoach, planningChoice } from './planning'
import { teamName } from './planning-charts'
import { reviewCards } from './planning-review'
import { byLot, projectTable, teamTable, yearTable } from './planning-tables'
import { SanluongQhImport } from './planning-import'

/**
 * Key, label and drawing function of each view. The switch takes its entries from here, the
 * address its allowed keys, and `body` the function, so a new view needs only a line here and its
 * key in PlanningView.
 */
const VIEWS: readonly (readonly [PlanningView, string, (rows: readonly PlanningLink[]) => unknown])[] = [
  ['duan', '🏗️ Theo dự án', projectTable],
  ['nam', '📅 Theo năm bàn giao', yearTable],
  ['doi', '👥 Theo đội', teamTable],
  ['lo', '🌳 Theo lô', byLot],
  ['rasoat', '🔎 Rà soát', reviewCards],
]

// Runs once, when the module loads: a view named in the address wins, otherwise the current choice
// stays.
planningChoice.view =
  partInAddress({
    of: 'quyhoach',
    keys: VIEWS.map(([key]) => key),
    read: () => planningChoice.view,
    open: (key) => SanluongQuyHoach.setView(key),
  }) ?? planningChoice.view

/**
 * Takes the distinct values from the whole roadmap, not from the filtered rows, so choosing a team
 * does not empty the other lists. Missing and empty values are dropped.
 */
const found = (valueOf: (link: PlanningLink) => string | undefined) =>
  [...new Set(roadmap.links.map(valueOf))].filter((one): one is string => !!one)

/**
 * `field` ties the list to one key of the shared filter: the current value is read from it, and a
 * change is written straight back.
 */
function select(id: string, field: keyof PlanningFilter, label: string, options: Parameters<typeof choices>[0]) {
  return filterSelect(
    id,
    label,
    choices(options, planningChoice.filter[field], label),
    (value) => (planningChoice.filter[field] = value),
  )
}

function filters() {
  // Kept parts and parts without a year give empty text, which `found` drops. Sorting as text is
  // right for years of four digits.
  const years = found(({ laConLai, namBanGiao }) => (!laConLai && namBanGiao ? String(namBanGiao) : '')).sort()
  return html`${select('qhNam', 'nam', 'Mọi năm bàn giao', [
    ...years.map((year) => ({ value: year, label: `Bàn giao ${year}` })),
    { value: KEPT_ONLY, label: '🌳 Cao su giữ lại' },
  ])}
  ${select('qhNhom', 'nhom', 'Mọi nhóm dự án', found(({ nhom }) => nhom).sort(compareText))}
  ${select(
    'qhDoi',
    'doi',
    'Mọi đội',
    found(({ doi }) => doi)
      .sort()
      .map((code) => ({ value: code, label: teamName(code) })),
  )}
  ${filterSearch('qhTim', 'Tìm lô hoặc dự án', '🔍 Mã lô, dự án…', undefined, (value) => (planningChoice.filter.tim = value))}`
}

/**
 * An area that is missing or not a number counts as 0; a single NaN would spoil the whole sum.
 */
const area = (rows: readonly PlanningLink[]) => sum(rows.map(({ dienTich }) => Number(dienTich) || 0))

/**
 * Lots and parts differ: a lot cut for two projects is one lot and two parts. A side whose area is
 * 0 is not mentioned.
 */
function count(rows: readonly PlanningLink[]) {
  const taken = area(rows.filter(({ laConLai }) => !laConLai))
  const kept = area(rows.filter(({ laConLai }) => laConLai))
  return html`<b>${showNumber(new Set(rows.map(lotOfLink)).size, 0)}</b> lô ·
    <b>${showNumber(rows.length, 0)}</b> phần${
      taken ? html` · <span class="text-danger">thu hồi ${showNumber(taken, 2)} ha</span>` : nothing
    }${kept ? html` · <span class="text-success">giữ lại ${showNumber(kept, 2)} ha</span>` : nothing}`
}

/**
 * The button opens the file dialog by pressing the hidden input, which it finds as its next
 * sibling element. Putting another element between the two would break it.
 */
const importButtons = () =>
  html`${busyButton('📄 Tải mẫu Excel', () => SanluongQhImport.template(), {
      look: 'btn btn-outline-secondary',
      busy: 'Đang tạo…',
    })}
    ${button(
      '📥 Nhập lộ trình từ Excel',
      ({ target }: Event) => ((target as HTMLElement).nextElementSibling as HTMLInputElement).click(),
      { id: 'qhImpBtn' },
    )}<input
      type="file"
      accept=".xlsx,.xls"
      hidden
      aria-label="File lộ trình quy hoạch"
      @change=${({ target }: Event) => onQhImportFile(target as HTMLInputElement)}
    />`

/**
 * The order matters: before anything is loaded, a problem shows the failure and its absence a
 * skeleton; only a loaded roadmap can be called empty.
 */
function body(rows: readonly PlanningLink[]) {
  if (!roadmap.loaded)
    return roadmap.problem
      ? failure('Không tải được lộ trình quy hoạch.', 'Kiểm tra mạng rồi thử lại.', () => {
          // Cleared first, so that the skeleton takes the place of the failure while the new
          // attempt runs.
          roadmap.problem = ''
          // The rejection is dropped here because this view shows failures from roadmap.problem,
          // not from the promise.
          SanluongQuyHoach.load().catch(() => {})
        })
      : html`<div class="card">${skeleton()}</div>`
  if (!roadmap.links.length)
    return empty(
      'Chưa có dữ liệu quy hoạch.',
      html`<span>Bấm <b>📥 Nhập lộ trình từ Excel</b> để nạp file lộ trình của phòng Kỹ thuật.</span>`,
      '📐',
    )
  // The `!` relies on planningChoice.view being a key of VIEWS; another value would throw here.
  return VIEWS.find(([key]) => key === planningChoice.view)![2](rows)
}

export const open = () => SanluongQuyHoach.open()

export function view() {
  // Filtered once for both the count and the body, so their figures agree. Whether the filters and
  // the export button appear depends on the whole roadmap, so a filter that matches nothing can
  // still be undone.
  const rows = filterLinks(SanluongQuyHoach.getLinks(), planningChoice.filter)
  return html`<div class="k-bar mb-2">
      ${viewSwitch('Cách xem lộ trình', VIEWS, planningChoice.view, (key) => SanluongQuyHoach.setView(key))}
      <span class="k-push d-flex flex-wrap gap-2">
        ${
          roadmap.links.length
            ? busyButton('📊 Xuất Excel', () => SanluongQuyHoach.exportXlsx(), { look: 'btn btn-outline-secondary' })
            : nothing
        }
        ${me.may('garden.manage') ? importButtons() : nothing}
      </span>
    </div>
    ${roadmap.links.length ? html`<div class="k-bar align-items-center mb-2">${filters()}<span id="qhCount" role="status">${count(rows)}</span></div>` : nothing}
    ${
      roadmap.loaded && roadmap.problem
        ? html`<p class="alert alert-warning py-2">
            Không tải lại được lộ trình (${roadmap.problem}). Dưới đây là bản đã tải trước đó.
          </p>`
        : nothing
    }
    <div id="qhBody">${body(rows)}</div>`
}
