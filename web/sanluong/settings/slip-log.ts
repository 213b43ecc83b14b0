// Who changed or deleted which slip at the weighing stations and the purchase stations. Only read here.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { me } from '#utils/me'
import { redraw, typed } from '#components/screens'
import { capped } from '#components/tables/unroll'
import { readerOf } from '#components/tables/reading'
import { PURCHASE_LOG, type PurchaseLogEntry, STATION_LOG, type StationLogEntry } from '#records/stations'
import { filterLog, type LogRow, purchaseRow, stationRow } from '#sanluong/settings/core/station-log'
import { DOIS } from '#sanluong/page'
import { showDay, showDayTime, today } from '#utils/dates'
import { collection, db, getDocsFromServer, limit, query, where } from '#utils/db'
import { publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { keepPresent } from '#utils/page/present'
import { byText, compareText } from '#utils/text'

/** Entries of one reading: those with the earliest days of the slips. */
const MAX_READ = 3000
/**
 * Limit for the table alone; the export and the counts take all the filtered rows.
 */
const MAX_SHOWN = 500
/**
 * Must equal the number of header cells in `view`, as the row with a note spans them all.
 */
const COLUMNS = 9

/**
 * Days and source decide what is read; team, action and person choose among the rows already here.
 * The search text is not kept here but taken from its field. `loading` starts as true, so the
 * first drawing does not claim that there are no entries.
 */
const page = {
  from: '',
  to: '',
  /** "thumua": the purchase stations. */
  source: '',
  team: '',
  action: '',
  by: '',
  rows: [] as LogRow[],
  cut: false,
  loading: true,
  problem: '',
}

const read = readerOf(page)
export async function loadAuditLog() {
  const { from, to, source } = page
  // Without the right or with an empty day there is no query, just a redraw.
  if (!me.sees('garden.manage') || !from || !to) return redraw()
  await read(async () => {
    // The two sources differ in their collection and in how an entry becomes a `LogRow`. From
    // there on both are handled alike.
    const [name, rowOf] =
      source === 'thumua'
        ? [PURCHASE_LOG, (entry: object) => purchaseRow(entry as PurchaseLogEntry)]
        : [STATION_LOG, (entry: object) => stationRow(entry as StationLogEntry)]
    // Both ends are included, so the same day twice reads that one day. Firestore orders a range
    // query by the field of the range, which is why the limit keeps the earliest days of the
    // slips.
    const range = query(collection(db, name), where('ngay', '>=', from), where('ngay', '<=', to), limit(MAX_READ))
    const { docs } = await getDocsFromServer(range)
    // Entries for which there is no row are dropped. The rest is sorted by the time of the edit,
    // newest first, which is another order than the one in which the limit cut.
    const rows = docs
      .map((one) => rowOf(one.data()))
      .filter((row) => row !== null)
      .sort((a, b) => (a.editedAt < b.editedAt ? 1 : a.editedAt > b.editedAt ? -1 : 0))
    // `cut` goes by the entries read, before any were dropped; exactly 3000 counts as cut, since
    // there may be more. A chosen person who is missing from the new rows is cleared, otherwise
    // the filter would hide everything while the select has no such choice.
    return { rows, cut: docs.length === MAX_READ, by: rows.some(({ by }) => by === page.by) ? page.by : '' }
  })
}

keepPresent(page, 'from', today)
keepPresent(page, 'to', today, { read: loadAuditLog })

export function open() {
  // Days already chosen stay when the screen is opened again; an empty one becomes today.
  page.from ||= today()
  page.to ||= today()
  return loadAuditLog()
}

/**
 * The table, the counts and the export all take their rows from here, so the file follows the
 * filters on the screen. While loading, after a failure or without the right there are none, even
 * if older rows are still held in `page`.
 */
const shownRows = () =>
  page.loading || page.problem || !me.sees('garden.manage')
    ? []
    : filterLog(page.rows, { ...page, search: typed('logSearch') })
/** A time that cannot be read is shown as it came. */
const _auditTime = (time: string) => showDayTime(time) || time

export async function auditLogExport() {
  const rows = shownRows()
  if (!rows.length) return notify('Không có dữ liệu để xuất.', 'warning')
  // Loaded at this point, so the spreadsheet code is not fetched when there is nothing to export.
  const { saveSheet } = await import('#utils/papers/excel')
  // Times and days pass through the same functions as in the table, so the file shows them in the
  // same form.
  const sheet = rows.map((row) => ({
    'Thời gian': _auditTime(row.editedAt),
    'Ngày phiếu': showDay(row.ngay),
    'Số phiếu': row.sodangky,
    'Mã CN': row.idnhanvien,
    'Công nhân': row.ten,
    Đội: row.doi,
    'Điểm tiếp nhận': row.to,
    'Thao tác': row.action === 'delete' ? 'Xóa' : 'Sửa',
    'Thay đổi': row.change,
    Người: row.by,
    Máy: row.machine,
  }))
  await saveSheet(sheet, 'NhatKySuaXoa', `Nhat_ky_sua_xoa_${page.from}_${page.to}.xlsx`)
  // The file is saved even if the reading was cut; the warning follows so that it is not taken for
  // complete.
  if (page.cut)
    notify(`Tệp chưa đủ: chỉ đọc được ${MAX_READ} log đầu. Hãy thu hẹp khoảng ngày rồi xuất lại.`, 'warning')
}

const line = (row: LogRow) =>
  html`<tr>
    <td>${_auditTime(row.editedAt)}</td>
    <td data-label="Ngày phiếu">${showDay(row.ngay)}</td>
    <td class="k-lead"><b>${row.sodangky}</b></td>
    <td>${row.idnhanvien} ${row.ten}</td>
    <td>${row.doi}${row.to && ` / ${row.to}`}</td>
    <td>
      <span class=${row.action === 'delete' ? 'k-st bad' : 'k-st warn'}
        >${row.action === 'delete' ? 'Xóa' : 'Sửa'}</span
      >
    </td>
    <td class="k-wrap">
      ${row.action === 'delete' ? html`<span class="text-secondary">phiếu:</span> ` : nothing}${row.change}
    </td>
    <td>${row.by}</td>
    <td class="text-secondary">${row.machine}</td>
  </tr>`

function body(rows: readonly LogRow[]) {
  const hint = page.source === 'thumua' ? ' (app cân thu mua đẩy nhật ký lên mỗi 5 phút, khi máy trạm có mạng)' : ''
  // The order matters: in the first three cases the rows are empty as well, and testing for that
  // first would report that there are no entries.
  const note = !me.sees('garden.manage')
    ? 'Chỉ admin được xem nhật ký.'
    : page.loading
      ? 'Đang tải…'
      : page.problem
        ? `Lỗi tải: ${page.problem}`
        : rows.length
          ? ''
          : `Không có log sửa/xóa trong khoảng này${hint}.`
  return note
    ? html`<tr>
        <td colspan=${COLUMNS} class="k-wrap"><div class="text-center py-3">${note}</div></td>
      </tr>`
    : capped(rows, MAX_SHOWN, COLUMNS, line)
}

/**
 * `id` must be the id of the control inside `content`, as the label points to it.
 */
const field = (id: string, label: string, content: unknown) =>
  html`<div>
    <label class="form-label" for=${id}>${label}</label>
    ${content}
  </div>`

/** Another source is another reading; the others choose among the rows that are here. */
function select(
  id: string,
  label: string,
  key: 'team' | 'source' | 'action' | 'by',
  options: Parameters<typeof choices>[0],
  first?: string,
) {
  const choose = ({ target }: Event) => {
    // Stored before the reading starts, because `loadAuditLog` takes the source from `page`.
    page[key] = (target as HTMLSelectElement).value
    return key === 'source' ? loadAuditLog() : redraw()
  }
  return field(
    id,
    label,
    html`<select class="form-select" id=${id} @change=${choose}>
      ${choices(options, page[key], first)}
    </select>`,
  )
}

const day = (id: string, label: string, key: 'from' | 'to') =>
  field(
    id,
    label,
    dateField({
      id,
      value: page[key],
      // The days are part of the query, so a change needs a new reading and not just a redraw.
      change(value) {
        page[key] = value
        void loadAuditLog()
      },
    }),
  )

export function view() {
  const rows = shownRows()
  // Whatever is not a deletion counts as an edit: 12 rows with 3 deletions read "12 log · 9 sửa ·
  // 3 xóa".
  const gone = rows.filter(({ action }) => action === 'delete').length
  // Taken from all rows read and not from the filtered ones, so choosing one person leaves the
  // others in the select. Doubles and empty names are dropped.
  const people = [...new Set(page.rows.map(({ by }) => by))].filter(Boolean).sort(compareText)
  // Sorted in a copy, since `sort` would reorder the shared DOIS in place.
  const teams = [...DOIS].sort(byText((team) => team.ten_doi))
  return html`<div class="k-bar">
      ${select('logNguon', 'Nguồn', 'source', [
        { value: '', label: 'Trạm cân điểm tiếp nhận' },
        { value: 'thumua', label: 'Trạm cân thu mua' },
      ])}
      ${day('logFrom', 'Ngày phiếu từ', 'from')} ${day('logTo', 'đến', 'to')}
      ${select(
        'logDoi',
        'Đội',
        'team',
        teams.map(({ idphongban, ten_doi }) => ({ value: idphongban, label: ten_doi || idphongban })),
        'Mọi đội',
      )}
      ${select(
        'logAction',
        'Thao tác',
        'action',
        [
          { value: 'edit', label: 'Sửa' },
          { value: 'delete', label: 'Xóa' },
        ],
        'Sửa và xóa',
      )}
      ${select('logUser', 'Người', 'by', people, 'Mọi người')}
      ${field(
        'logSearch',
        'Tìm',
        html`<input
          class="form-control"
          type="search"
          id="logSearch"
          placeholder="🔍 Số phiếu, mã, tên"
          @input=${redraw}
        />`,
      )}
    </div>
    <div class="k-bar align-items-center">
      <span id="logCount" role="status"
        >${rows.length ? `${rows.length} log · ${rows.length - gone} sửa · ${gone} xóa` : nothing}</span
      >
      ${page.cut && rows.length ? html`<span class="text-danger">— chỉ đọc được ${MAX_READ} log đầu, hãy thu hẹp khoảng ngày.</span>` : nothing}
      ${busyButton('📥 Xuất Excel', auditLogExport, { look: 'btn btn-outline-secondary k-push', busy: 'Đang xuất…' })}
    </div>
    <div class="card">
      <div class="k-scroll" style="max-height:70vh">
        <table class="table table-hover k-table k-stack k-led m-0">
          <thead>
            <tr>
              <th>Thời gian</th>
              <th>Ngày phiếu</th>
              <th>Số phiếu</th>
              <th>${page.source === 'thumua' ? 'Xe, khách hàng' : 'Công nhân'}</th>
              <th>Đội / Điểm tiếp nhận</th>
              <th>Thao tác</th>
              <th>Thay đổi</th>
              <th>Người</th>
              <th>Máy</th>
            </tr>
          </thead>
          <tbody id="logRows">
            ${body(rows)}
          </tbody>
        </table>
      </div>
    </div>`
}

publish({ initAuditLog: open, loadAuditLog, renderAuditLog: redraw, auditLogExport })
