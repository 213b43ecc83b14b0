// The list of minutes, the newest first, read a page at a time.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { me } from '#utils/me'
import { narrow } from '#components/page/narrow'
import { empty, redraw, skeleton } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { readerOf } from '#components/tables/reading'
import { pointLabel } from '#utils/map/reception-points'
import { doiName, toNameHT } from '#giamsatmu/page'
import { teamsByName } from '#giamsatmu/who-was-where'
import { SUPERVISION_MINUTES, type SupervisionMinutes } from '#records/supervision-minutes'
import {
  collection,
  db,
  getDocsFromCache,
  getDocsFromServer,
  limit,
  orderBy,
  query,
  type QueryConstraint,
  type QueryDocumentSnapshot,
  startAfter,
  where,
} from '#utils/db'
import { showDay } from '#utils/dates'
import { isOffline } from '#utils/documents/when-saved'
import { bbDanhSachKy, bbTrangThai, signatureOf } from './core/rights'
import { bbMo, panes, pointChoices } from './minutes'
import { stateTag } from './state-tag'

/**
 * The id is not among the stored fields; `read` adds it from the document, after the data, so it
 * wins over a field of that name.
 */
export interface Listed extends SupervisionMinutes {
  id: string
}

const PAGE_SIZE = 30
/**
 * An empty string means no limit. The controls show these values and `conditions` reads them, so a
 * change takes effect only with a new read, which changeFilter starts.
 */
const filter = { team: '', point: '', from: '', to: '', mine: false }
/**
 * `rows` is undefined until a first read has succeeded, which is different from an empty array,
 * meaning that nothing matches. bbVeList relies on this difference.
 */
const list = {
  rows: undefined as Listed[] | undefined,
  stale: true,
  loading: false,
  problem: '',
  /** Only what this device has read before. */
  kept: false,
  page: 0,
  isLast: true,
  /** The last one of each page that has been read. */
  ends: [] as QueryDocumentSnapshot[],
}

/**
 * Firestore wants a range and the first ordering on the same field, so a date limit switches the
 * order from time of creation to `ngay`. Team "A" with a starting day gives doiId == "A", ngay >=
 * that day, newest `ngay` first. Documents without the field ordered by are left out of the
 * result.
 */
function conditions(): QueryConstraint[] {
  const { team, point, from, to, mine } = filter
  return [
    ...(mine ? [where('thanhVienUids', 'array-contains', me.id)] : []),
    ...(team ? [where('doiId', '==', team)] : []),
    ...(point ? [where('diemGiao', '==', point)] : []),
    ...(from ? [where('ngay', '>=', from)] : []),
    ...(to ? [where('ngay', '<=', to)] : []),
    orderBy(from || to ? 'ngay' : 'createdAtMs', 'desc'),
  ]
}

/**
 * The reading below returns the new fields together instead of setting them one by one.
 */
const intoList = readerOf(list)
function read(page: number) {
  list.stale = true // until it has come
  // Page 2 starts after the last row of page 1, so a page can be read only when the one before it
  // has been. The buttons keep to this by moving one step at a time.
  const after = page ? [startAfter(list.ends[page - 1])] : []
  // One row more than a page holds is asked for; it is never shown and only tells whether an older
  // page exists.
  const wanted = query(collection(db, SUPERVISION_MINUTES), ...conditions(), ...after, limit(PAGE_SIZE + 1))
  return intoList(async () => {
    let kept = false
    const { docs } = await getDocsFromServer(wanted).catch(async (error: unknown) => {
      // The cache stands in only for the first page and only when the device is offline. Later
      // pages and other errors, such as a refused read, are reported as they are.
      const here = isOffline(error) && !page ? await getDocsFromCache(wanted) : undefined
      // An empty cache does not prove that there are no minutes, so the original error is thrown
      // instead of showing an empty list.
      if (!here?.size) throw error
      kept = true
      return here
    })
    const shown = docs.slice(0, PAGE_SIZE)
    const rows = shown.map((one) => ({ ...(one.data() as SupervisionMinutes), id: one.id }))
    // The ends of later pages are dropped, as this read may have moved them: with ends a, b, c,
    // reading page 1 leaves a and its new end. An empty page adds none.
    const ends = [...list.ends.slice(0, page), ...shown.slice(-1)]
    // 31 documents mean that an older page exists; 30 or fewer mean that this is the last. Rows
    // from the cache count as the last page and stay stale, so opening the list again asks the
    // server.
    return { rows, page, ends, kept, stale: kept, isLast: kept || docs.length <= PAGE_SIZE }
  })
}

/** Reads the list anew; while the form is in front, it only notes that the list is old. */
export async function bbList() {
  // Reading again starts at the first page. The mark set here is what makes bbSub read once the
  // list is opened.
  if (panes.shown === 'lap') list.stale = true
  else await read(0)
}

export async function bbSub(pane: string) {
  panes.shown = pane === 'ds' ? 'ds' : 'lap'
  // Drawn before the read, so the pane changes at once and does not wait for the network.
  redraw()
  // A list that is still fresh is not read again, and the person comes back to the page he had
  // left.
  if (panes.shown === 'ds' && (list.stale || !list.rows)) await bbList()
}

// ---- filters

const changeFilter = (change: Partial<typeof filter>) => {
  Object.assign(filter, change)
  // Back to the first page, because the stored ends belong to the query with the former filters.
  return read(0)
}
/**
 * The choice of points depends on the team, so a point chosen earlier is cleared; it might not
 * belong to the new team and would then leave the list empty.
 */
export const bbLocDoiDoi = (team: string) => changeFilter({ team, point: '' })
/**
 * Without an argument it changes no filter and simply reads the first page again.
 */
export const bbLocDoi2 = (change: Partial<typeof filter> = {}) => changeFilter(change)
/** Minutes of groups to which the person belongs. */
export const bbLocCuaToi = (mine = !filter.mine) => changeFilter({ mine })
/**
 * `mine` is left as it is: the checkbox is not among what this button clears.
 */
export const bbLocXoa = () => changeFilter({ team: '', point: '', from: '', to: '' })
/**
 * Anything below the first page is taken as the first: -1 gives 0.
 */
export const bbTrang = (page: number) => read(Math.max(0, page))

/**
 * One control serves both ends of the range, with `key` naming the filter that it shows and
 * changes.
 */
const day = (id: string, label: string, key: 'from' | 'to') =>
  html`<div>
    <label class="form-label" for=${id}>${label}</label>
    ${dateField({ id, value: filter[key], change: (value) => void bbLocDoi2({ [key]: value }) })}
  </div>`

/**
 * Teams and points are offered as of the starting day of the filter, so choosing another day can
 * change both lists.
 */
const filters = () =>
  html`<div class="k-bar align-items-end">
    ${selectField(
      'bbLocDoi',
      'Đội',
      choices(
        teamsByName(filter.from).map(({ idphongban, ten_doi }) => ({ value: idphongban, label: ten_doi })),
        filter.team,
        'Tất cả đội',
      ),
      bbLocDoiDoi,
    )}
    ${selectField(
      'bbLocTo',
      'Điểm tiếp nhận',
      choices(
        pointChoices(filter.team, filter.from),
        filter.point,
        `Tất cả điểm tiếp nhận${filter.team ? ' của đội' : ''}`,
      ),
      (value) => bbLocDoi2({ point: value }),
    )}
    ${day('bbLocTu', 'Từ ngày', 'from')} ${day('bbLocDen', 'Đến ngày', 'to')}
    <label class="chk m-0">
      <input
        class="form-check-input"
        type="checkbox"
        id="bbLocToi"
        .checked=${filter.mine}
        @change=${({ target }: Event) => bbLocCuaToi((target as HTMLInputElement).checked)}
      />Biên bản của tôi
    </label>
    <button type="button" class="btn btn-outline-secondary" @click=${bbLocXoa}>Xóa lọc</button>
  </div>`

// ---- the list

const placeOf = ({ doiId, doiTen, toTen, diemGiao, toId }: Listed) =>
  [doiTen || doiName[doiId] || doiId, toTen ? pointLabel(toTen) : toNameHT(diemGiao || toId)]
    .filter(Boolean)
    .join(' – ')
/**
 * Counts the rows that are to sign and those of them with a signature: two signed out of three
 * gives "2/3". A signature that belongs to none of these rows is not counted.
 */
const signedOf = (one: Listed) => {
  const rows = bbDanhSachKy(one)
  return `${rows.filter((row) => signatureOf(one, row)).length}/${rows.length}`
}

/** On a phone each of them is one button. */
const card = (one: Listed) =>
  html`<button type="button" class="list-group-item list-group-item-action" @click=${() => bbMo(one.id)}>
    <span class="d-flex flex-wrap align-items-center gap-2">
      <strong>${showDay(one.ngay)}</strong> ${stateTag(bbTrangThai(one))} <span>ký ${signedOf(one)}</span>
    </span>
    ${placeOf(one)}<br /><small class="text-secondary">${one.maBienBan || one.id} · ${one.toTruongTen}</small>
  </button>`

const line = (one: Listed) =>
  html`<tr>
    <td>${showDay(one.ngay)}</td>
    <td>${button(one.maBienBan || one.id, () => bbMo(one.id), { look: 'btn btn-link p-0 text-start' })}</td>
    <td class="k-wrap">${placeOf(one)}</td>
    <td>${stateTag(bbTrangThai(one))}</td>
    <td class="text-center">${signedOf(one)}</td>
    <td>${one.toGiamSatTen}</td>
    <td>${one.toTruongTen}</td>
  </tr>`

/** The rows under the filters of the moment. */
export function bbVeList() {
  const { rows, problem, loading, page, isLast } = list
  // Before the first success an error goes before the loading sign, and with neither the body
  // stays empty. Once rows are there, an error is shown above them and they remain readable.
  if (!rows)
    return html`<div class="card-body">
      ${problem ? html`<span class="text-danger">Lỗi tải: ${problem}</span>` : loading ? skeleton('⏳ Đang tải danh sách biên bản…') : nothing}
    </div>`
  // Both buttons are off during a read, so a page is not asked for before the end of the one
  // before it is known.
  const step = (label: string, to: number, off: boolean) =>
    button(label, () => bbTrang(to), { look: 'btn btn-sm btn-outline-secondary', disabled: off || loading })
  return html`${problem ? html`<p class="card-body text-danger m-0">Lỗi tải: ${problem}</p>` : nothing}
  ${list.kept ? html`<p class="card-body m-0">📴 Không có mạng: chỉ có những biên bản đã xem trên máy này.</p>` : nothing}
  ${
    rows.length && narrow.matches
      ? html`<div class="list-group list-group-flush">${rows.map(card)}</div>`
      : rows.length
        ? html`<div class="k-scroll">
            <table class="table table-hover k-table m-0">
              <thead>
                <tr>
                  <th>Ngày</th>
                  <th>Mã biên bản</th>
                  <th>Đội – điểm tiếp nhận</th>
                  <th>Trạng thái</th>
                  <th class="text-center">Đã ký</th>
                  <th>Tổ giám sát</th>
                  <th>Tổ trưởng</th>
                </tr>
              </thead>
              <tbody>
                ${rows.map(line)}
              </tbody>
            </table>
          </div>`
        : empty('Không có biên bản nào', html`<span>Đổi bộ lọc, hoặc lập biên bản mới.</span>`)
  }
  ${
    page || !isLast
      ? html`<div class="card-footer k-bar align-items-center">
          ${step('← Mới hơn', page - 1, !page)} <span>Trang ${page + 1}</span>
          ${step('Cũ hơn →', page + 1, isLast)}
        </div>`
      : nothing
  }`
}

/**
 * The small note appears only while older rows are being replaced; during the first read bbVeList
 * shows its skeleton instead.
 */
export const minutesList = () =>
  html`${filters()}
    <section class="card">
      <h2 class="card-header h5 m-0">
        Danh sách biên bản
        ${list.loading && list.rows ? html`<small class="text-secondary">Đang cập nhật…</small>` : nothing}
      </h2>
      ${bbVeList()}
    </section>`

/** The two parts of the tab. */
export const subBar = () => {
  // The pressed look and `aria-pressed` both come from `panes.shown`, which bbSub sets before it
  // redraws, so they cannot differ.
  const one = (id: string, pane: typeof panes.shown, label: string) =>
    html`<button
      type="button"
      class=${panes.shown === pane ? 'btn btn-primary active' : 'btn btn-outline-secondary'}
      id=${id}
      aria-pressed=${panes.shown === pane}
      @click=${() => bbSub(pane)}
    >
      ${label}
    </button>`
  return html`<div class="no-print">
    <div class="btn-group">${one('bbSubLap', 'lap', '📝 Lập biên bản')} ${one('bbSubDs', 'ds', '📋 Danh sách')}</div>
  </div>`
}
