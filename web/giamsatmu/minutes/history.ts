// The tab "ls": the supervision of a month, its log as a workbook, and the reception points that nobody has visited for longest.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { showAlert } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { goToTab } from '#components/page/frame'
import { keptOverReload } from '#components/page/place'
import { table } from '#components/tables/plain-table'
import { failure, redraw, skeleton } from '#components/screens'
import { readerOf } from '#components/tables/reading'
import { pointLabel } from '#utils/map/reception-points'
import { doiName, showFigure, figureTile, figureTiles, toNameHT, TOS } from '#giamsatmu/page'
import { SUPERVISION_MINUTES, type SupervisionMinutes } from '#records/supervision-minutes'
import { daysBetween, showDay, thisMonth, today } from '#utils/dates'
import { collection, db } from '#utils/db'
import { BaoCaoExcel } from '#utils/papers/excel-report'
import { readMany, readNewest, readWhole } from '#utils/lists/whole-collection'
import { BB_KHOI } from './core/blocks'
import { bbTrangThai, blockOf } from './core/rights'
import type { Listed } from './list'
import { stateTag } from './state-tag'

/**
 * Shared by the loaders and the drawing functions below. `month` is the one asked for and
 * `shownMonth` the one that `rows` belong to; they differ while another month is being read.
 * `rows` undefined means not read yet, an empty list means a month without minutes. The visits
 * have their own error, so either half of the tab can fail alone.
 */
const state = {
  month: '',
  shownMonth: '',
  loading: false,
  problem: '',
  rows: undefined as Listed[] | undefined,
  visits: undefined as Visit[] | undefined,
  visitsError: '',
}
/**
 * Worked out at each call, so a page left open into the next month gets the new one.
 */
export const lsThangMacDinh = () => thisMonth()

const read = readerOf(state)
/**
 * Runs when the tab opens, when the month changes and when a failed reading is tried again. The
 * month is read first and the visits after it.
 */
export async function lsLoad() {
  // Writes the default back into the state, because the date field and the export read the month
  // from there.
  const month = (state.month ||= lsThangMacDinh())
  // A reading that was overtaken by a later one stops here and leaves the visits to that one.
  const isNewest = await read(async () => {
    // Days are compared as text, so "-31" serves as the upper end of every month: "2024-02-29"
    // sorts before "2024-02-31", and "2024-03-01" after it.
    const found = await readMany<SupervisionMinutes>(collection(db, SUPERVISION_MINUTES), [
      ['ngay', '>=', `${month}-01`],
      ['ngay', '<=', `${month}-31`],
    ])
    // The id is set after the data, so the document's own id wins over a field of that name. The
    // newest day comes first.
    const rows = found.map(({ id, data }) => ({ ...data, id })).sort((a, b) => (a.ngay < b.ngay ? 1 : -1))
    // Handed over together, so the rows and the month they are labelled with change at once.
    return { rows, shownMonth: month }
  })
  if (isNewest) await readVisits()
}

/**
 * The name stored with the minutes comes first and keeps an old record as it was written; the
 * present name serves records without one.
 */
const pointOf = ({ toTen, diemGiao }: Listed) => (toTen ? pointLabel(toTen) : toNameHT(diemGiao))
/**
 * A block counts as entered once it has the time of a save; one that was never saved comes back as
 * {} and does not count.
 */
const entered = (one: Listed) => Object.keys(BB_KHOI).filter((block) => blockOf(one, block)._luc).length
/**
 * Counts entries by person and role, so somebody who signed in two roles counts twice.
 */
const signed = ({ chuKy }: Listed) => Object.keys(chuKy ?? {}).length
const members = ({ thanhVien }: Listed) => thanhVien ?? []

// ---- points that were left out for longest

interface Visit {
  point: string
  team: string
  /**
   * The day as "YYYY-MM-DD", or '' for a point without any minutes; the table tests this and not
   * the number of days.
   */
  last: string
  /**
   * NEVER_DAYS where `last` is empty.
   */
  days: number
}
/**
 * Large enough to sort points without a visit before any real gap. It serves only the sorting: the
 * table shows a dash instead.
 */
const NEVER_DAYS = 9999
/**
 * Fewer records than this means that all were read, and a point missing among them has none. At
 * the limit older ones may exist, and the missing points are asked for one by one.
 */
const MAX_READ = 1000
/**
 * The note under the table spells this number out in its text, so both have to change together.
 */
const MAX_SHOWN = 20

/**
 * Finds the last visit of each point over all months, in two steps: one reading of the newest
 * minutes, then single questions for points that it did not contain. The chosen month plays no
 * part.
 */
async function readVisits() {
  // Clears the message of an earlier failure; visits that were already worked out stay on the
  // screen meanwhile.
  state.visitsError = ''
  try {
    const all = collection(db, SUPERVISION_MINUTES)
    const newest = await readNewest<Pick<SupervisionMinutes, 'diemGiao' | 'ngay'>>(all, 'ngay', MAX_READ, ['diemGiao'])
    const last = new Map<string, string>()
    // Records come newest first, so the first one seen for a point is its last visit and later
    // ones must not overwrite it.
    for (const { data } of newest) if (!last.has(data.diemGiao)) last.set(data.diemGiao, data.ngay)
    // Those of a year: a point that was left out for longer was supervised all the same.
    const others = newest.length < MAX_READ ? [] : TOS.filter(({ idbophan }) => !last.has(idbophan))
    // One record is enough: sorted by day downwards, the first is the last visit.
    const order = { orderBy: [{ field: { fieldPath: 'ngay' }, direction: 'DESCENDING' }], limit: 1 }
    // One question after another, each for a single point. A point without an answer stays out of
    // the map and counts as never visited.
    for (const { idbophan } of others)
      for (const { data } of await readWhole(all, [['diemGiao', '==', idbophan]], order))
        last.set(idbophan, (data as unknown as SupervisionMinutes).ngay)
    // Built from the present list of points, so one without minutes still gets a row, while
    // minutes of a point no longer listed give none.
    state.visits = TOS.map(({ idbophan, idphongban }) => {
      const day = last.get(idbophan) ?? ''
      const team = doiName[idphongban] || idphongban
      return { point: toNameHT(idbophan), team, last: day, days: day ? daysBetween(day, today()) : NEVER_DAYS }
    }).sort((a, b) => b.days - a.days)
  } catch (error) {
    // Kept apart from the month's problem, so the table of the month stays usable.
    state.visitsError = reasonOf(error)
  }
  // The visits are written to the state outside the reader, so they need a drawing of their own,
  // after success and failure alike.
  redraw()
}

/**
 * Both limits belong to the milder side: 14 days is still good, 15 to 30 warn, and from 31 on it
 * is bad.
 */
const colour = (days: number) => (days > 30 ? 'var(--k-bad)' : days > 14 ? 'var(--k-warn)' : 'var(--k-ok)')

export function lsBoQuen() {
  const { visits, visitsError } = state
  // Comes before the visits, so a failed reading hides older figures instead of passing them off
  // as current.
  if (visitsError) return html`<p class="card-body m-0">Không tính được: ${visitsError}</p>`
  if (!visits) return state.loading ? nothing : skeleton()
  // Cut after sorting, so the longest gaps are the ones shown. The number of points never visited
  // is counted over all points, not over the rows on the screen.
  return html`${table({
      columns: [
        { label: 'Điểm tiếp nhận', show: ({ point }) => point },
        { label: 'Đội', show: ({ team }) => team },
        {
          label: 'Lần giám sát gần nhất',
          show: ({ last }) => (last ? showDay(last) : html`<strong class="text-danger">chưa lần nào</strong>`),
        },
        {
          label: 'Đã bao nhiêu ngày',
          show: ({ last, days }) => (last ? html`<strong style="color:${colour(days)}">${days}</strong>` : '—'),
          number: true,
        },
      ],
      rows: visits.slice(0, MAX_SHOWN),
      stack: true,
    })}
    <p class="card-body m-0">
      Xếp lâu nhất lên đầu · ${visits.filter(({ last }) => !last).length} điểm chưa được giám sát lần nào · chỉ hiện 20
      điểm đầu.
    </p>`
}

// ---- the month

export function lsRender() {
  const { rows = [] } = state
  // Goes by the worked-out state: minutes stored as awaiting signatures count as completed once
  // all have signed.
  const count = (wanted: string) => showFigure(rows.filter((one) => bbTrangThai(one) === wanted).length)
  // Drafts have no tile of their own, so completed and awaiting may add up to less than the total.
  // Points are counted once, however often they were visited.
  return html`${figureTiles([
      figureTile(showFigure(rows.length), 'Biên bản trong tháng'),
      figureTile(count('hoanThanh'), 'Hoàn thành'),
      figureTile(count('choKy'), 'Chờ ký'),
      figureTile(
        showFigure(new Set(rows.map(({ diemGiao }) => diemGiao)).size),
        'Điểm đã giám sát',
        '',
        `trên ${TOS.length} điểm`,
      ),
    ])}
    <section class="card mt-3">
      ${table({
        columns: [
          {
            label: 'Ngày',
            show: (one) =>
              button(showDay(one.ngay), () => goToTab('bb', one.id), {
                look: 'btn btn-link p-0',
                title: 'Mở biên bản',
              }),
          },
          { label: 'Tổ giám sát', show: (one) => one.toGiamSatTen },
          { label: 'Tổ trưởng', show: (one) => one.toTruongTen },
          { label: 'Đội SX', show: (one) => one.doiTen },
          { label: 'Điểm tiếp nhận', show: pointOf, long: true },
          { label: 'Trạng thái', show: (one) => stateTag(bbTrangThai(one)) },
          { label: 'Thành viên', show: (one) => members(one).length, number: true },
          { label: 'Đã ký', show: signed, number: true },
          { label: 'Mục đã nhập', show: (one) => `${entered(one)}/${Object.keys(BB_KHOI).length}`, number: true },
        ],
        rows,
        none: html`<p class="card-body m-0">Tháng này chưa có biên bản giám sát.</p>`,
        stack: true,
      })}
    </section>`
}

const stateWords: Record<string, string> = { nhap: 'Bản nháp', choKy: 'Chờ ký', hoanThanh: 'Hoàn thành' }
/**
 * "2024-05" becomes "05/2024"; text of another form is returned unchanged.
 */
const showMonth = (month: string) => month.replace(/^(\d{4})-(\d\d)$/, '$2/$1')

/**
 * Writes out the rows already on the screen without reading again.
 */
export async function lsExport() {
  // Rows alone are not enough: a reported problem stops the export even if some are there.
  if (state.problem || !state.rows) return showAlert('Chưa tải được dữ liệu tháng này.')
  // Sorted on a copy, because sort works in place and the screen needs its newest-first order. The
  // log runs from the oldest day, and minutes of one day keep their order among themselves.
  const rows = [...state.rows].sort((a, b) => (a.ngay < b.ngay ? -1 : a.ngay > b.ngay ? 1 : 0))
  if (!rows.length) return showAlert('Chưa có dữ liệu tháng này.')
  // The values of each row have to follow the columns in number and order, eleven of each, as
  // nothing but the position joins them. File name and subtitle use the month that was loaded,
  // which may not be the one just picked.
  await BaoCaoExcel.xuat({
    tenTep: `Cong_tac_giam_sat_${state.shownMonth}.xlsx`,
    sheet: 'Cong tac giam sat',
    huong: 'ngang',
    tieuDe: 'SỔ THEO DÕI CÔNG TÁC GIÁM SÁT KHAI THÁC MỦ',
    phuDe: `Tháng ${showMonth(state.shownMonth)} · ${rows.length} biên bản`,
    cot: [
      { ten: 'STT', rong: 5, kieu: 'stt' },
      { ten: 'Ngày', rong: 10, kieu: 'ma' },
      { ten: 'Tổ giám sát', rong: 14, kieu: 'chu' },
      { ten: 'Tổ trưởng', rong: 16, kieu: 'chu' },
      { ten: 'Đội SX', rong: 12, kieu: 'chu' },
      { ten: 'Điểm tiếp nhận', rong: 20, kieu: 'chu' },
      { ten: 'Trạng thái', rong: 11, kieu: 'ma' },
      { ten: 'Thành viên', rong: 8, kieu: 'so', nhom: 'SỐ LƯỢNG' },
      { ten: 'Đã ký', rong: 7, kieu: 'so', nhom: 'SỐ LƯỢNG' },
      { ten: 'Mục đã nhập', rong: 8, kieu: 'so', nhom: 'SỐ LƯỢNG' },
      { ten: 'Danh sách thành viên', rong: 30, kieu: 'chu' },
    ],
    dong: rows.map((one, at) => [
      at + 1,
      showDay(one.ngay),
      one.toGiamSatTen,
      one.toTruongTen,
      one.doiTen,
      pointOf(one),
      stateWords[one.trangThai ?? 'nhap'] ?? '',
      members(one).length,
      signed(one),
      entered(one),
      members(one)
        .map(({ ten }) => ten)
        .join(', '),
    ]),
  })
}

export const open = lsLoad
/**
 * A problem hides the month's rows, if there are any, and offers to read again. The section on
 * neglected points stands outside that choice. An emptied month field falls back to the present
 * month.
 */
export const view = () =>
  html`<div class="k-bar align-items-end">
      <div>
        <label class="form-label" for="lsThang">Tháng</label>
        ${dateField(
          keptOverReload({
            id: 'lsThang',
            month: true,
            value: state.month,
            change(month) {
              state.month = month || lsThangMacDinh()
              void lsLoad()
            },
          }),
        )}
      </div>
      <span class="k-push"
        >${busyButton('📥 Xuất Excel', lsExport, { look: 'btn btn-outline-secondary', busy: 'Đang xuất…' })}</span
      >
    </div>
    <div id="lsBody">
      ${
        state.problem
          ? failure('Không tải được lịch sử giám sát.', state.problem, lsLoad)
          : state.rows
            ? lsRender()
            : html`<p>Đang tải…</p>`
      }
    </div>
    <section class="card">
      <h2 class="card-header h5 m-0">Điểm tiếp nhận lâu chưa được giám sát</h2>
      <div id="lsBoQuen">${lsBoQuen()}</div>
    </section>`
