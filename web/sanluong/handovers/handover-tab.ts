// "Giao xe": what the reception points handed to vehicles on a day. Team leaders read it on their phones, as cards.
import { html, nothing } from 'lit-html'
import { dateField } from '#components/fields/date-field'
import { drawLater } from '#components/tables/behind'
import { busyButton } from '#components/busy-button'
import { uprightScreen } from '#components/page/narrow'
import { fromDeviceNote } from '#components/page/offline-bar'
import { dayInAddress } from '#components/page/place'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { unroll } from '#components/tables/unroll'
import { LOAI, latexNames, shortLatexNames } from '#records/weighings'
import type { HandoverRow } from '#sanluong/handovers/core/handover-day'
import { doiName, toName } from '#sanluong/core/names'
import { hasScope } from '#sanluong/rights'
import { answerCounts, shownAnswer, type ShownAnswer } from './handover-answers'
import { giaoxeExport } from './handover-file'
import { initGiaoxe, loadDay, shownRows, handoverTab, unitFilter } from './handover-state'
import { updatingNotice } from '#sanluong/scoped'
import { safeUrl } from '#utils/html'
import { columnFormat, round, showNumber } from '#utils/numbers'
import { companyTag } from '#utils/settings'

/**
 * A weight that rounds to zero at two decimals is passed on as null, so 0.004 kg is handled as no
 * weight rather than as a zero. `weights` then tests the returned string to decide whether a kind
 * is listed.
 */
const kg = (value: number) => showNumber(round(value, 2) || null)
/**
 * The id stands in where the lookup gives no name. The prefix is cut only at the start, so other
 * names pass unchanged.
 */
const teamName = (row: HandoverRow) => (doiName(row.idphongban) || row.idphongban).replace(/^Đội sản xuất /, '')
const pointName = (row: HandoverRow) => toName(row.idbophan) || row.idbophan

/**
 * Shared by the table and the cards, of which `list` draws one at a time.
 */
const more = unroll()

// ---- parts of a row

const certificates: Record<string, string> = { CS: 'XP', 'PEFC+CS': 'PEFC+XP' }
/**
 * Any mix without an entry in `certificates` reads PEFC on green; only the exact value 'CS' is
 * grey. A new mix therefore needs its entry there.
 */
const certificate = ({ mix }: HandoverRow) =>
  html`<span class="badge ${mix === 'CS' ? 'text-bg-secondary' : 'text-bg-success'}"
    >${certificates[mix] ?? 'PEFC'}</span
  >`

/**
 * A tooltip in the table, but written out on the cards, since a touch screen has no hover.
 */
const NO_MATCH = 'Chưa có nghiệm thu WEX trùng biển số/ngày — chưa qui trả về CN cho xe này'
const match = ({ matched }: HandoverRow) =>
  matched
    ? html`<span class="text-success text-nowrap">✓ khớp</span>`
    : html`<span class="text-danger text-nowrap" title=${NO_MATCH}>✗ chưa</span>`

/**
 * The Record type makes a new look fail the type check until it has its classes here.
 */
const looks: Record<ShownAnswer['look'], string> = {
  quiet: 'text-secondary',
  ok: 'text-success',
  warn: 'k-st warn',
  bad: 'text-danger fw-semibold',
}

/** Behind a valid answer: late, how it was signed, and photos of a difference. */
function marks({ answer }: HandoverRow) {
  // Only an explicit false makes an answer invalid: one without `hieuLuc` keeps its marks.
  if (!answer || handoverTab.unanswered || answer.hieuLuc === false) return nothing
  const { kySo, kyMuon, ketQua, anh = [] } = answer
  // Built before it is known whether there is a digital signature, hence `kySo?.`; an answer
  // signed by PIN never shows it.
  const hint = `Đã ký số${companyTag} — phiếu ${kySo?.maPhieu} (bấm để xem PDF đã ký)`
  // lit-html escapes text but does not check the scheme of a link, so stored addresses go through
  // `safeUrl`. Photos appear only for the result 'lech', even if another answer carries some.
  return html`${kyMuon ? html` <small title="Tài xế ký sau khi nhà máy đã cân xe">muộn</small>` : nothing}
  ${
    kySo
      ? html`<a href=${safeUrl(kySo.url)} target="_blank" rel="noopener" title=${hint} aria-label=${hint}>✍</a>`
      : html`<small class="text-secondary" title="Tài xế ký bằng PIN (dự phòng) — chưa ký số${companyTag}">PIN</small>`
  }
  ${
    ketQua === 'lech'
      ? anh.map(
          ({ url }, at) =>
            html`<a href=${safeUrl(url)} target="_blank" rel="noopener" aria-label="Ảnh ${at + 1} của tài xế">📷</a> `,
        )
      : nothing
  }`
}

function answer(row: HandoverRow) {
  const { text, hint, look } = shownAnswer(row, handoverTab.unanswered)
  return html`<span class=${looks[look]} title=${hint}>${text}</span> ${marks(row)}`
}

// ---- totals

function summary(rows: readonly HandoverRow[]) {
  // When the answers could not be read, the rows were built from an empty list of confirmations. A
  // count would then pass off unread as not received.
  if (handoverTab.unanswered) return nothing
  const { received, different } = answerCounts(rows)
  return html`nhận
  ${received}/${rows.length}${different ? html` · <span class="text-danger">lệch ${different}</span>` : nothing}`
}
/**
 * Counts the rows it is given, which are the filtered ones: 12 shown with 9 matched gives "12 xe ·
 * khớp WEX 9/12".
 */
const matched = (rows: readonly HandoverRow[]) =>
  `${rows.length} xe · khớp WEX ${rows.filter((row) => row.matched).length}/${rows.length}`
/**
 * Adds the unrounded weights and rounds once at the end, so three rows of 0.004 kg total 0.01 and
 * not zero.
 */
const total = (rows: readonly HandoverRow[], kind: (typeof LOAI)[number]) =>
  kg(rows.reduce((sum, row) => sum + row.kg[kind], 0))

// ---- at the desk

type Column = (typeof LOAI)[number] | 'tsc'
/**
 * Each format is made from the values of its whole column, so this needs all rows before the first
 * line is drawn. Rounding first keeps float residue such as 0.30000000000000004 out of it.
 */
const columns = (rows: readonly HandoverRow[]) =>
  Object.fromEntries([
    ...LOAI.map((kind) => [kind, columnFormat(rows.map((row) => round(row.kg[kind], 2)))]),
    ['tsc', columnFormat(rows.map(({ tsc }) => tsc))],
  ]) as Record<Column, (value: unknown) => string>

/**
 * `shown` must come from the same rows as the line. A zero weight or TSC is passed as null, as in
 * `kg`.
 */
const line = (row: HandoverRow, at: number, shown: ReturnType<typeof columns>) =>
  html`<tr>
    <td>${at + 1}</td>
    <td><strong>${row.code}</strong></td>
    <td>${row.plate}</td>
    <td>${teamName(row)}</td>
    <td>${pointName(row)}${row.garden ? html` <small class="text-secondary">vườn ${row.garden}</small>` : nothing}</td>
    <td class="k-num">${row.trip}</td>
    ${LOAI.map((kind) => html`<td class="k-num">${shown[kind](row.kg[kind] || null)}</td>`)}
    <td class="k-num">${shown.tsc(row.tsc || null)}</td>
    <td>${certificate(row)}</td>
    <td>${match(row)}</td>
    <td>${answer(row)}</td>
  </tr>`

function table(rows: readonly HandoverRow[]) {
  // Made once here and not in `line`, which would go through all rows again for each row.
  const shown = columns(rows)
  // Six columns stand before the kinds of latex and four after them, hence `LOAI.length + 10` for
  // `more`, and in the footer a span of 6, a span of 3 and the cell of the summary. A new column
  // changes these together with the head and `line`.
  return html`<div class="card">
    <div class="k-scroll" style="max-height:75vh">
      <table class="table table-hover k-table k-tight">
        <thead>
          <tr>
            <th>#</th>
            <th>Ký hiệu</th>
            <th>Biển số</th>
            <th>Đội</th>
            <th>Điểm tiếp nhận</th>
            <th class="k-num">Chuyến</th>
            ${LOAI.map((kind) => html`<th class="k-num">${shortLatexNames[kind]} (kg)</th>`)}
            <th class="k-num">TSC (%)</th>
            <th>Chứng chỉ</th>
            <th>WEX</th>
            <th>Tài xế nhận</th>
          </tr>
        </thead>
        <tbody id="gxRows">
          ${more(rows, LOAI.length + 10, (row, at) => line(row, at, shown), 'xe')}
        </tbody>
        <tfoot>
          <tr>
            <td colspan="6">TỔNG (${matched(rows)})</td>
            ${LOAI.map((kind) => html`<td class="k-num">${total(rows, kind)}</td>`)}
            <td colspan="3"></td>
            <td>${summary(rows)}</td>
          </tr>
        </tfoot>
      </table>
    </div>
  </div>`
}

// ---- on a phone

const weights = (of: (kind: (typeof LOAI)[number]) => string) =>
  LOAI.filter((kind) => of(kind)).map(
    (kind) => html`<span class="text-nowrap">${latexNames[kind]} <strong>${of(kind)}</strong> kg</span> `,
  )

/**
 * Holds what `line` shows except the position and the team, and prints the hint of the answer that
 * the table keeps in a tooltip.
 */
const card = (row: HandoverRow) => {
  const { text, hint, look } = shownAnswer(row, handoverTab.unanswered)
  return html`<article class="card">
    <div class="card-body d-grid gap-1 p-3">
      <div class="d-flex justify-content-between gap-2">
        <strong class="text-break">${row.code}</strong> ${match(row)}
      </div>
      <div>
        🚛 ${row.plate} · chuyến ${row.trip} · ${pointName(row)}${row.garden ? ` · vườn ${row.garden}` : ''}
        ${certificate(row)}
      </div>
      <div class="d-flex flex-wrap column-gap-3">
        ${weights((kind) => kg(row.kg[kind]))}
        ${row.tsc ? html`<span class="text-nowrap">TSC <strong>${showNumber(row.tsc)}</strong>%</span>` : nothing}
      </div>
      <div class="border-top pt-1">Tài xế: <span class=${looks[look]}>${text}</span> ${marks(row)} <br />${hint}</div>
      ${row.matched ? nothing : html`<div class="text-secondary">${NO_MATCH}</div>`}
    </div>
  </article>`
}

/**
 * The totals go over the full list handed in, independent of what `more` draws, and leave out
 * kinds that come to nothing.
 */
const cards = (rows: readonly HandoverRow[]) =>
  html`<section class="card bg-light" aria-label="Tổng">
      <div class="card-body p-3 d-flex flex-wrap column-gap-3">
        <strong>TỔNG</strong> ${weights((kind) => total(rows, kind))}
        <span class="w-100">Tài xế ${summary(rows)}</span>
      </div>
    </section>
    ${more(rows, 0, card, 'xe')}`

// ---- the tab

function count(rows: readonly HandoverRow[]) {
  // For an empty list the message in `list` says enough.
  if (!rows.length) return nothing
  // Each row carries how many older duplicates were folded into it: rows with 0, 2 and 1 give 3.
  const merged = rows.reduce((sum, { older }) => sum + older, 0)
  const hint = `Firestore còn ${merged} doc mồ côi cùng ngày/xe/chuyến/điểm tiếp nhận (do zid Oze sửa biển số/chuyến/số thứ tự mà không xóa doc cũ). Đã lấy bản mới nhất.`
  return html`${matched(rows)}${merged ? html`<span title=${hint}> · ⚠ đã gộp ${merged} phiếu trùng</span>` : nothing}`
}

/**
 * The rows serve only the count. Typing in the search merely redraws: `shownRows` reads the field
 * by its id 'gxSearch', so both must keep the same id. A cleared date is ignored, as there is no
 * day to read.
 */
const bar = (rows: readonly HandoverRow[]) =>
  html`<div class="k-bar" role="search">
      ${unitFilter.select('team', { id: 'gxDoi' })} ${unitFilter.select('point', { id: 'gxDiem' })}
      <div>
        <label class="form-label" for="gxNgay">Ngày</label>
        ${dateField({ id: 'gxNgay', value: handoverTab.day, change: (day) => day && void loadDay(day) })}
      </div>
      <div>
        <label class="form-label" for="gxSearch">Tìm</label>
        <input class="form-control" type="search" id="gxSearch" placeholder="🔍 Biển số, ký hiệu" @input=${redraw} />
      </div>
      ${busyButton('📥 Xuất Excel', giaoxeExport, { look: 'btn btn-outline-secondary', busy: 'Đang xuất…' })}
    </div>
    <div id="gxCount" role="status">${count(rows)}</div>`

function list(rows: readonly HandoverRow[]) {
  // `read` tells whether the day has been read at all, while the parameter `rows` is what the
  // filters left. Mixing them up would show an endless skeleton for a day without hand-overs.
  const { problem, loading, rows: read } = handoverTab
  if (problem && !read) return failure(problem, '', () => void loadDay())
  if (!read) return html`<div class="card">${skeleton()}</div>`
  // A failed read brings no rows, so those of the last read stay and the failure stands above
  // them. They are of the same day, because `loadDay` clears them when the day changes.
  return html`${problem ? failure(problem, 'Số liệu bên dưới là của lần tải trước.', () => void loadDay()) : nothing}
  ${loading ? updatingNotice : nothing} ${fromDeviceNote(handoverTab.asOf, 'Có mạng sẽ tự tải số mới.')}
  ${rows.length ? (uprightScreen.matches ? cards(rows) : table(rows)) : empty('Chưa giao xe nào ngày này.', nothing, '🚛')}`
}

export function view() {
  if (!hasScope())
    return empty('🔒 Bạn chưa được phân đội/điểm tiếp nhận. Liên hệ admin để được cấp quyền.', nothing, '')
  // Filtered once for both parts, so the count in the bar agrees with the list.
  const rows = shownRows()
  return html`${bar(rows)} ${drawLater(() => list(rows))}`
}

export { prepare } from './handover-state'

// Runs when the module loads. `initGiaoxe` fills in today only where the day is still empty, so a
// day from the address survives the opening.
handoverTab.day = dayInAddress('giaoxe', () => handoverTab.day, loadDay) || handoverTab.day

export const open = initGiaoxe
