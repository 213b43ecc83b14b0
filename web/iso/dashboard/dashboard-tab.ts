// The state of the management system at a glance, and its reports.
import { goToTab } from '#components/page/frame'
import { openLabStatus } from '#iso/laboratory/status-dialog'
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { drawLater } from '#components/tables/behind'
import { busyButton } from '#components/busy-button'
import { onPaper } from '#components/print/paper'
import { table } from '#components/tables/plain-table'
import { drawNow, empty, redraw, skeleton } from '#components/screens'
import { showToast } from '#components/toast'
import { tiles } from '#components/tables/tiles'
import { STANDARD_LABELS, STANDARDS } from '#iso/constants'
import { getActiveDocs, getDeptName, getDocStandards, getPersonName } from '#iso/names'
import { openNcrs } from '#iso/nonconformities/core/register'
import { openDocDetail } from '#iso/operations'
import { allDocs, allNCRs, allRecords, docOf, failed, isOwner, loaded } from '#iso/page'
import { lostLists } from '#iso/lost-lists'
import { recordStatusBadge } from '#iso/records/badge'
import type { IsoDocument } from '#records/iso-documents'
import type { IsoRecord } from '#records/iso-records'
import { instantOf, showDay, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { cachedResult } from '#utils/lists/reckoned'
import { coverage, type CoverageRow } from './core/coverage'
import { heatmap, shadeOf, SHADES } from './core/heatmap'
import { exportComplianceReport, exportCoverageMatrix, exportDispositionSchedule } from './exports'
import { renderMgmtReviewPanel } from './review'

/** Records in the table: the newest. */
const MAX_SHOWN = 10

/** Opens the documents in force, of one standard. */
export async function filterByStandardFromDashboard(code: string) {
  // The filter belongs to the other tab, so that tab must be open and drawn before the filter can
  // be looked up.
  await goToTab('active')
  drawNow()
  const select = document.querySelector<HTMLSelectElement>('#filterStdScope')
  // Without the filter the tab is open all the same, and the message says no more than that.
  if (!select) return showToast('Đã chuyển sang Tài liệu hiệu lực', 'info')
  select.value = code
  // Setting a value from code fires no event, so the change is announced by hand. It bubbles, so a
  // listener further up hears it too.
  select.dispatchEvent(new Event('change', { bubbles: true }))
}

/**
 * Makes a click handler for a tab; the promise is dropped on purpose, as nothing waits for it.
 */
const go = (tab: string) => () => void goToTab(tab)

/**
 * The counts over the documents, kept with allDocs as their source so that a redraw need not go
 * through the list again. There is no further key, as nothing here depends on the day.
 */
const counted = cachedResult(
  [allDocs],
  () => [],
  () => {
    const active = getActiveDocs()
    const standards = new Map<string, number>()
    // The Set counts a document once for a standard it names twice. A document under two standards
    // counts for both, so the tiles together can exceed the number in force.
    for (const doc of active)
      for (const code of new Set(getDocStandards(doc))) standards.set(code, (standards.get(code) ?? 0) + 1)
    // Taken from the whole list, since documents in review or approved but not yet in force are
    // not among the active ones.
    const waiting = allDocs.filter(({ status }) => status === 'review' || status === 'approved').length
    return { active: active.length, waiting, standards }
  },
)

/**
 * Two rows of tiles: the overall counts, each leading to its tab, and the documents in force for
 * each known standard, leading to the filtered list.
 */
function counters() {
  const { active, waiting, standards } = counted()
  // Records whose disposal awaits approval, as the tile says, and not those whose time has merely
  // run out.
  const expired = allRecords.filter(({ status }) => status === 'pending_disposal').length
  /** Before its list has come a figure is not known. */
  const known = (name: 'docs' | 'records' | 'ncrs', figure: number) => (loaded.has(name) ? figure : null)
  // A standard without documents still gets its tile, with 0 once the documents are loaded. Codes
  // outside STANDARDS are counted above but have no tile.
  return html`${tiles(
    [
      { label: 'Tài liệu hiệu lực', value: known('docs', active), onClick: go('active') },
      { label: 'Chờ xem xét, phê duyệt', value: known('docs', waiting), onClick: go('workflow') },
      { label: 'Hồ sơ', value: known('records', allRecords.length), onClick: go('records') },
      { label: 'Hồ sơ chờ duyệt thanh lý', value: known('records', expired), onClick: go('records') },
      { label: 'Sự không phù hợp đang mở', value: known('ncrs', openNcrs(allNCRs).length), onClick: go('audit') },
    ],
    'Tổng quan',
  )}
  ${tiles(
    STANDARDS.map((code) => ({
      label: STANDARD_LABELS[code],
      value: known('docs', standards.get(code) ?? 0),
      unit: 'tài liệu',
      colour: 'var(--k-idle)',
      onClick: () => void filterByStandardFromDashboard(code),
    })),
    'Tài liệu hiệu lực theo tiêu chuẩn',
  )}`
}

// ---- clauses

/** The field of a document's form in which its clauses are entered. */
const CLAUSES_FIELD = 'Điều khoản ISO áp dụng'

/** Links in one row: a clause may have hundreds of documents. */
const FIRST_LINKS = 12
/**
 * The clauses whose links are shown in full. It lives outside the drawing, so a redraw does not
 * fold them again; nothing takes a clause out.
 */
const unfolded = new Set<string>()

/**
 * A document without a code is shown by its title.
 */
const documentLink = ({ id, docCode, title }: IsoDocument) =>
  html`<button type="button" class="btn btn-link p-0 me-2" title=${title ?? nothing} @click=${() => openDocDetail(id)}>
    ${docCode || title}
  </button>`

function documentLinks({ clause, docs }: CoverageRow) {
  // How many links stay hidden. On paper nobody can press the button, so nothing is held back
  // there.
  const rest = onPaper.matches || unfolded.has(clause) ? 0 : docs.length - FIRST_LINKS
  // With 13 documents one would be hidden, and the button would take the place of that single
  // link, so all 13 are shown. With 15 there are 12 links and a button for the other 3.
  if (rest <= 1) return docs.map(documentLink)
  const unfold = () => {
    unfolded.add(clause)
    // Adding to the set changes nothing on the screen by itself.
    redraw()
  }
  return html`${docs.slice(0, FIRST_LINKS).map(documentLink)}${button(html`… và ${rest} tài liệu nữa`, unfold, {
    look: 'btn btn-link p-0 fw-bold',
  })}`
}

/**
 * Kept apart from the drawing, because unfolding a row redraws the table and the coverage is the
 * same as before.
 */
const covering = cachedResult(
  [allDocs],
  () => [],
  () => coverage(getActiveDocs()),
)

function renderCoverageMatrix() {
  const { rows, covered, untagged } = covering()
  // Clauses outside the list have rows but are not required, so they count neither here nor in
  // covered, and the two figures can be compared.
  const all = rows.filter(({ required }) => required).length
  const complete = covered === all
  const none = html`<span class="text-danger">chưa có tài liệu nào gắn điều khoản này</span>`
  // If no document names a clause, every listed row is red. That says nothing about the documents
  // themselves, so this case has its own text, which asks for the clauses to be entered first.
  return html`<div class="alert ${complete ? 'alert-success' : 'alert-warning'} m-3">
      ${
        untagged
          ? html`⚠️ <b>Chưa tài liệu nào gắn điều khoản ISO</b> — không đánh giá được mức phủ. Sửa tài liệu → ô
              "${CLAUSES_FIELD}" (vd 7.5.1, 9.2). Các dòng đỏ dưới đây là <b>chưa gắn</b>, chưa chắc là thiếu tài liệu.`
          : html`${complete ? '✅' : '⚠️'} Phủ <b>${covered}/${all}</b> điều khoản ISO 9001 có yêu cầu thông tin dạng
              văn bản.${complete ? nothing : ' Dòng đỏ = chưa tài liệu nào gắn điều khoản đó.'}`
      }
    </div>
    ${table({
      columns: [
        {
          label: 'Điều khoản',
          show: ({ clause, name, docs }) =>
            html`<b class=${docs.length ? nothing : 'text-danger'}>Điều khoản ${clause}</b>
              ${name ? html`<small class="d-block text-secondary">${name}</small>` : nothing}`,
          long: true,
        },
        {
          label: 'Số tài liệu',
          show: ({ docs }) =>
            html`<span class="badge ${docs.length ? 'text-bg-success' : 'text-bg-danger'}">${docs.length}</span>`,
          number: true,
        },
        {
          label: 'Tài liệu phủ',
          show: (row) => (row.docs.length ? documentLinks(row) : none),
          long: true,
        },
      ],
      rows,
      rowClass: ({ docs }) => (docs.length ? nothing : 'table-danger'),
      height: '60vh',
      stack: true,
    })}`
}

// ---- records

const WEEKDAYS = ['T2', 'T3', 'T4', 'T5', 'T6', 'T7', 'CN']
const square = (colour: string) =>
  html`<i class="d-inline-block rounded-1 border" style="width:14px;height:14px;background:${colour}"></i>`

/**
 * The day is a key here, because the blocks end today: on a page left open overnight the same
 * records belong in other squares.
 */
const heat = cachedResult(
  [allRecords],
  () => [today()],
  () => heatmap(allRecords),
)

function renderRecordsHeatmap() {
  // Records already at hand are drawn even before loading is finished. A failed list leaves the
  // card empty, since lostLists speaks of it at the top of the tab.
  if (!loaded.has('records') && !allRecords.length) return failed.has('records') ? nothing : skeleton()
  const { blocks, max, known } = heat()
  // The grid has one column for the weekday and twelve for the blocks, a number that must agree
  // with WEEKS of the heatmap. It fills row by row, one weekday across all blocks, so WEEKDAYS has
  // to begin with Monday like the days of a block. To a screen reader the whole is one picture
  // with one label.
  return html`<div class="p-3 d-grid gap-2">
    <div
      class="d-grid gap-1"
      style="grid-template-columns:auto repeat(12,minmax(0,1fr));max-width:34rem"
      role="img"
      aria-label="Số hồ sơ lập mỗi ngày trong 12 tuần, nhiều nhất ${known ? max : 0}"
    >
      <span></span>${blocks.map(({ head }) => html`<small class="text-secondary text-nowrap">${head}</small>`)}
      ${WEEKDAYS.map(
        (label, row) =>
          html`<small class="text-secondary pe-1">${label}</small>${blocks.map(({ days }) => {
              const { day, count } = days[row]!
              return html`<span
                class="rounded-1 border"
                style="height:20px;background:${shadeOf(count, max)}"
                title="${day}: ${count} hồ sơ"
              ></span>`
            })}`,
      )}
    </div>
    <small class="text-secondary">Ít ${SHADES.map(square)} Nhiều · Tối đa: ${known ? max : 0} hồ sơ/ngày</small>
  </div>`
}

function recordRow(record: IsoRecord) {
  // The document may not be found; the row then shows a dash and a click leads to the records tab
  // instead.
  const parent = docOf(record.documentId)
  const open = () => (parent ? openDocDetail(parent.id) : goToTab('records'))
  // The whole row takes the click. The button has no handler of its own: it gives the keyboard
  // something to reach, and its click rises to the row.
  return html`<tr style="cursor:pointer" @click=${open}>
    <td><button type="button" class="btn btn-link p-0 fw-bold">${record.recordCode || record.id}</button></td>
    <td class="k-wrap">${record.title}</td>
    <td class="k-wrap">
      ${parent ? `${parent.docCode} — ${(parent.title ?? '').slice(0, 40)}` : html`<span class="text-secondary">—</span>`}
    </td>
    <td>${getDeptName(record.department) || '—'}</td>
    <td>${recordStatusBadge(record)}</td>
    <td>${getPersonName(record.createdBy) || '—'}</td>
    <td>${showDay(record.createdAt)}</td>
    <td>${showDay(record.expiryDate) || html`<span class="text-secondary">—</span>`}</td>
  </tr>`
}

/**
 * The instant is worked out once for each record and not at every comparison. map makes a new
 * array, so sorting leaves the order of allRecords alone. A record without a creation time counts
 * as 0 and goes to the end.
 */
const newest = cachedResult(
  [allRecords],
  () => [],
  () =>
    allRecords
      .map((record) => ({ record, at: instantOf(record.createdAt)?.getTime() ?? 0 }))
      .sort((a, b) => b.at - a.at)
      .slice(0, MAX_SHOWN),
)

function newestRecords() {
  if (!loaded.has('records') && !allRecords.length) return failed.has('records') ? nothing : skeleton()
  // Reached with an empty list only when the records are loaded, so it does mean that there are
  // none.
  if (!allRecords.length) return empty('Chưa có hồ sơ nào', nothing, '🗂️')
  // The headings stand in the order of the cells in recordRow; a column added or moved there must
  // be changed here too.
  const heads = ['Mã hồ sơ', 'Tên', 'Tài liệu chủ', 'Phòng ban', 'Trạng thái', 'Người tạo', 'Ngày tạo', 'Lưu đến']
  return html`<div class="k-scroll">
    <table class="table table-hover k-table tbl k-stack">
      <thead>
        <tr>
          ${heads.map((head) => html`<th>${head}</th>`)}
        </tr>
      </thead>
      <tbody>
        ${newest().map(({ record }) => recordRow(record))}
      </tbody>
    </table>
  </div>`
}

// ---- the tab

const report = (label: string, run: () => unknown) =>
  busyButton(label, run, { look: 'btn btn-outline-secondary', busy: 'Đang xuất…' })
/**
 * The frame shared by the cards of this tab. Without an id the attribute is left off.
 */
const card = (title: string, buttons: unknown, content: unknown, id?: string) =>
  html`<section class="card">
    <div class="card-header k-bar align-items-center">
      <h2 class="h6 m-0">${title}</h2>
      <div class="k-push d-flex flex-wrap gap-2">${buttons}</div>
    </div>
    <div id=${id ?? nothing}>${content}</div>
  </section>`

/**
 * Draws the tab from whatever lists have come so far. The documents decide whether there is a tab
 * at all; records and nonconformities that are still on their way show as unknown figures or
 * placeholders.
 */
export function view() {
  // Failure is asked before loading, so that a list that failed does not show the placeholder of
  // one still to come.
  if (failed.has('docs') && !allDocs.length) return lostLists()
  if (!loaded.has('docs') && !allDocs.length) return skeleton()
  // The message on lost lists and the tiles are drawn directly. The cards below are handed over as
  // functions, so that drawLater decides when their larger work is done.
  return html`<div class="d-grid gap-3">
    ${lostLists()} ${counters()} ${drawLater(newestCard)}
    ${drawLater(() => card('📅 Hồ sơ lập trong 12 tuần', nothing, renderRecordsHeatmap(), 'recordsHeatmap'))}
    ${drawLater(renderMgmtReviewPanel)} ${drawLater(clauses)}
  </div>`
}
const newestCard = () =>
  card('🗂️ Hồ sơ mới nhất', report('📥 Kế hoạch thanh lý 6 tháng', exportDispositionSchedule), html`${newestRecords()}`)
/**
 * The matrix waits until the documents are loaded or have failed, though the tab itself may
 * already show some of them: a half-filled list would paint clauses red that are covered. The
 * report on reading and the laboratory button are for owners.
 */
const clauses = () =>
  card(
    '🧭 Mức phủ điều khoản ISO 9001',
    [
      report('📥 Xuất mức phủ', exportCoverageMatrix),
      isOwner() ? report('📥 Tỷ lệ đã đọc', exportComplianceReport) : nothing,
      isOwner() ? button('🔬 Phòng thí nghiệm 17025', () => openLabStatus()) : nothing,
    ],
    loaded.has('docs') || failed.has('docs') ? renderCoverageMatrix() : skeleton(),
    'coverageMatrix',
  )

// Offers these functions by name outside this module's exports; renderDashboard is simply the
// general redraw.
publish({
  renderDashboard: redraw,
  filterByStandardFromDashboard,
  exportCoverageMatrix,
  exportComplianceReport,
  exportDispositionSchedule,
})
