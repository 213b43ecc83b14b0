// One day's tapping plan beside its weighings, worker by worker.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { fromDeviceNote } from '#components/page/offline-bar'
import { keptOverReload } from '#components/page/place'
import { empty, failure, skeleton } from '#components/screens'
import { searchField } from '#components/fields/search-field'
import { selectField } from '#components/fields/select-field'
import { tiles } from '#components/tables/tiles'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { unroll } from '#components/tables/unroll'
import { today } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { compareText } from '#utils/text'
import { pointName } from '#sanluong/core/names'
import {
  notesOf,
  type PlanCheck,
  type PlanRow,
  type PlanStatus,
  PLAN_STATUSES,
  planStatusName,
} from './core/plan-check'
import { NEWER_WHEN_ONLINE } from './attendance'
import {
  planCheckData,
  planFilter,
  loadCcKh,
  mayShowAllTeams,
  shownRows,
  substitutionsOf,
  planUnits,
} from './plan-state'

/**
 * Draws the filter bar, the tiles, the table of workers and the list of untapped panels for one
 * day. planView reads its state from plan-state: changing the day or pressing the button calls
 * loadCcKh, while status and search merely set planFilter. When data is there, result takes
 * shownRows twice, once with the status filter for the table and once without it for the tiles.
 * The unrolling state is kept at module level, so it outlives a single draw.
 */
const more = unroll()
const outline = 'btn btn-outline-secondary'

/**
 * The export sorts by this as well, so paper and screen agree. Within a reception point the
 * sequence of PLAN_STATUSES decides, then the name; reordering that list reorders both.
 */
export const planOrder = (one: PlanRow, other: PlanRow) =>
  compareText(pointName(one.to), pointName(other.to)) ||
  PLAN_STATUSES.indexOf(one.tt) - PLAN_STATUSES.indexOf(other.tt) ||
  compareText(one.ten, other.ten)

/**
 * While loading, a skeleton takes the place of the result; a problem is shown above it and does
 * not hide data already there. The export module is imported on the click, since it imports
 * planOrder from here. In the status list the labels follow the day in the field, and 'choang' is
 * added by hand because PLAN_STATUSES lacks it as a type of row.
 */
export function planView() {
  const { data, loading, problem, asOf } = planCheckData
  return html`<div class="k-bar align-items-end" role="search">
      <div>
        <label class="form-label" for="ccKhDay">Ngày</label>
        ${dateField(
          keptOverReload({
            id: 'ccKhDay',
            value: planFilter.day,
            change(day) {
              planFilter.day = day
              void loadCcKh()
            },
          }),
        )}
      </div>
      ${planUnits.select('team', { id: 'ccKhDoi', first: mayShowAllTeams() ? 'Mọi đội' : false })}
      ${planUnits.select('point', { id: 'ccKhTo' })}
      ${selectField(
        'ccKhTt',
        'Trạng thái',
        choices(
          [
            ...PLAN_STATUSES.map((value) => ({ value, label: planStatusName(value, planFilter.day, today()) })),
            { value: 'choang', label: 'Cạo choàng' },
          ],
          planFilter.status,
          'Mọi trạng thái',
        ),
        (value) => (planFilter.status = value),
      )}
      ${searchField('ccKhSearch', '🔍 Tên, mã, phần cạo…', planFilter.search, (text) => (planFilter.search = text), 'Tìm kiếm')}
      <button type="button" class=${outline} @click=${loadCcKh}>🔄 Tải</button>
      ${busyButton('📥 Xuất Excel', async () => (await import('./plan-export')).ccExportKh(), {
        look: outline,
        busy: 'Đang xuất…',
      })}
    </div>
    ${problem ? failure(problem, '', () => void loadCcKh()) : nothing} ${fromDeviceNote(asOf, NEWER_WHEN_ONLINE)}
    ${
      loading
        ? html`<section class="card">${skeleton('Đang tải kế hoạch cạo và phiếu cân…')}</section>`
        : data
          ? result(data)
          : nothing
    }`
}

function result(data: PlanCheck) {
  // Sorting in place is harmless here, because the filter in shownRows has made a new array.
  const rows = shownRows().sort(planOrder)
  // The empty text overrides the chosen status, which would otherwise be the default; point and
  // search still apply. So choosing 'nghi' shortens the table but leaves all the tiles as they
  // were.
  const all = shownRows('')
  const count = (status: PlanStatus) => all.filter(({ tt }) => tt === status).length
  // The label is worked out from the loaded day and today, because the wording of a status can
  // depend on both.
  const tile = (status: PlanStatus, colour?: string) => ({
    label: planStatusName(status, data.ngay, today()),
    value: count(status),
    decimals: 0,
    colour,
  })
  // The substitution tile counts pairs for the whole loaded day, so point and search do not change
  // it, unlike the tiles beside it. The empty table has two messages: one when the day has rows
  // but the filters drop them, the other when the day has none.
  return html`${tiles([
      { label: 'Công nhân', value: all.length, decimals: 0 },
      tile('dacan'),
      tile('chuacan', '#c77700'),
      tile('nghi', '#a61b14'),
      tile('ngoaikh', '#2f6fb7'),
      { label: 'Cạo choàng', value: data.choang.length, decimals: 0, unit: 'cặp' },
    ])}
    <section class="card">
      ${
        rows.length
          ? table({ columns: columns(data), rows, more, rest: 'CN' })
          : empty(
              data.rows.length ? 'Không có công nhân nào khớp bộ lọc.' : 'Ngày này chưa có kế hoạch cạo và phiếu cân.',
            )
      }
    </section>
    <section class="card">
      <div class="card-body">
        <h2 class="h6">Phần cạo bỏ trống trong ngày (${data.bo.length})</h2>
        ${
          data.bo.length
            ? html`<div class="d-flex flex-wrap gap-2">
                ${data.bo.map(({ pc, ten }) => html`<span class="border rounded px-2">${pc} (${ten})</span>`)}
              </div>`
            : 'không có'
        }
      </div>
    </section>`
}

/**
 * Typed as a full Record, so a new PlanStatus does not compile until it has a look here.
 */
const looks: Record<PlanStatus, string> = {
  dacan: 'k-st ok',
  chuacan: 'k-st warn',
  nghi: 'k-st bad',
  ngoaikh: 'k-st info',
}
/**
 * Gives one block for each text, and an empty text for an empty list, so the cell holds no stray
 * element.
 */
const lines = (all: readonly string[]) => (all.length ? all.map((one) => html`<div>${one}</div>`) : '')
const tsc = ({ nuoc, nt }: PlanRow) => (nt ? showNumber(nt / nuoc, 1) : '')

/**
 * A function of data, because the status label needs the loaded day and the notes need the whole
 * check. Zero counts and weights are handed to showNumber as null, not as 0.
 */
const columns = (data: PlanCheck): PlainColumn<PlanRow>[] => [
  { label: 'Mã NV', phone: 'bare', show: ({ id }) => id },
  { label: 'Họ và tên', phone: 'name', show: ({ ten }) => ten },
  { label: 'Điểm tiếp nhận', phone: 'bare', show: ({ to }) => pointName(to) },
  {
    label: 'Phần cạo theo kế hoạch',
    phone: 'bare',
    // A panel with a session reads 'P1 (S2)', one without reads 'P1'; the export builds the same
    // text.
    show: ({ pcs }) => lines(pcs.map(({ ma, phien }) => (phien ? `${ma} (${phien})` : ma))),
  },
  {
    label: 'Trạng thái',
    phone: 'first',
    // Uses the day of the loaded data and not the day in the field, which may already have changed
    // while these rows are still shown.
    show: ({ tt }) => html`<span class=${looks[tt]}>${planStatusName(tt, data.ngay, today())}</span>`,
  },
  { label: 'Cạo thay cho', long: true, show: (row) => lines(substitutionsOf(row).cho) },
  { label: 'Được cạo thay bởi', long: true, show: (row) => lines(substitutionsOf(row).boi) },
  { label: 'Số phiếu', number: true, phone: 'none', show: ({ phieu }) => showNumber(phieu || null, 0) },
  { label: 'Nước (kg)', number: true, show: ({ nuoc }) => showNumber(nuoc || null, 1) },
  { label: 'TSC %', number: true, show: tsc },
  { label: 'Tạp (kg)', number: true, show: ({ tap }) => showNumber(tap || null, 1) },
  { label: 'Ghi chú', long: true, phone: 'bare', show: (row) => lines(notesOf(row, data)) },
]
