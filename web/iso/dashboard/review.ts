// The management review: a year's figures as a panel, as a sheet, and within the pack for the certification audit.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { redraw } from '#components/screens'
import { type Tile, tiles } from '#components/tables/tiles'
import { RESULTS } from '#iso/audits/core/audits'
import { STANDARD_LABELS, STATUS_LABELS, TYPE_LABELS } from '#iso/constants'
import { allShares } from '#iso/documents/reading'
import { lab17025SheetRows } from '#iso/laboratory/status-dialog'
import { labStatus } from '#iso/laboratory/status'
import { getActiveDocs, getDeptName, getDocLevel, getDocStandards, getPersonName, hasOwner } from '#iso/names'
import { deadlineOf, isLaboratory, statusOf } from '#iso/nonconformities/core/register'
import { EFFECTIVENESS, NCR_SEVERITY, NCR_STATUS_LABELS } from '#iso/nonconformities/labels'
import {
  allAuditPlans,
  allDocs,
  allNCRs,
  allPersonnel,
  allReadAcks,
  allRecords,
  allVersions,
  docOf,
  loaded,
  readAcks,
  seesAllRecords,
} from '#iso/page'
import { recordStatus } from '#iso/records/core/retention'
import type { AuditPlan } from '#records/iso-audits'
import { showDay, today, thisYear } from '#utils/dates'
import type { PlainSheet } from '#utils/papers/excel'
import { publish } from '#utils/modules'
import { keepPresent } from '#utils/page/present'
import { cachedResultInTurns } from '#utils/lists/reckoned'
import { byText } from '#utils/text'
import {
  reviewRows,
  countReview,
  type FigureGroup,
  GROUPS,
  READERS,
  reviewFigures,
  type ReviewFigures,
  type ReviewSources,
} from './core/figures'
import { mayReport, saveReport } from './exports'

/**
 * The one year that the panel, its cached figures and both workbooks share. The arrows in the
 * panel change it, so an export covers whichever year is on screen at that moment.
 */
const shown = { year: thisYear() }
keepPresent(shown, 'year', thisYear, { read: redraw })

function sources(): ReviewSources {
  // Taken once for each set of sources, so that readPercent only looks up a document and does not
  // reckon all shares again for each one.
  const shareOf = allShares()
  return {
    docs: allDocs,
    plans: allAuditPlans,
    ncrs: allNCRs,
    records: allRecords,
    // Both a document without a share and a share without a percent become null, which keeps them
    // apart from a real 0%.
    readPercent: (doc) => shareOf(doc)?.percent ?? null,
    hasOwner,
  }
}
/**
 * Counts directly from the lists as they stand, without the cache that feeds the panel.
 */
const computeMgmtReviewStats = (year: string | number) => reviewFigures(year, sources(), today())

// ---- the panel

/** The review inputs of ISO 9001 that the groups answer. */
const CLAUSES: Record<string, string> = {
  'Kiểm soát tài liệu': '§7.5',
  'Đánh giá nội bộ': '§9.2, §9.3.2 c)',
  'Sự không phù hợp': '§10.2, §9.3.2 c)',
  'Hồ sơ': '§7.5.3',
}
/** The lists that a group counts. */
const COUNTED: Record<string, Parameters<typeof loaded.has>[0][]> = {
  'Kiểm soát tài liệu': ['docs', 'acks'],
  'Đánh giá nội bộ': ['plans'],
  'Sự không phù hợp': ['ncrs'],
  'Hồ sơ': ['records'],
}
/** Only here: the sheet does not have them. */
const FURTHER: Record<string, FigureGroup['figures']> = {
  'Kiểm soát tài liệu': [
    ['Quá hạn soát xét định kỳ', 'docReviewOverdue'],
    ['Chưa có người chủ trì', 'docNoOwner'],
  ],
}
/**
 * Figures that call for action when they are above zero. Each name must match a figure name in
 * GROUPS or FURTHER, otherwise its tile keeps the ordinary colour.
 */
const LATE = [
  'docReviewOverdue',
  'auditOverdue',
  'auditMajor',
  'ncrOpenMajor',
  'ncrOverdue',
  'ncrNotEffective',
  'recExpired',
]

/** Without figures while they are being counted. */
function groupView(group: FigureGroup, figures?: ReviewFigures) {
  // The title is also the key into CLAUSES, COUNTED and FURTHER. A group renamed in GROUPS has to
  // be renamed there too: FURTHER falls back to nothing, but a title absent from COUNTED throws as
  // soon as figures arrive.
  const { title, note } = group
  const all = [...group.figures, ...(FURTHER[title] ?? [])].map(([label, name]): Tile => {
    const value = figures?.[name]
    // Only readAvg has a unit and a note of its own, and it swaps its label for a longer one. For
    // the other figures the array holds just the label, so unit and note stay undefined. This
    // inner note hides the group's note inside the callback alone.
    const [text, unit, note] = name === 'readAvg' ? ['Tỷ lệ đã đọc trung bình', '%', READERS] : [label]
    // Zero is tested first, so a late figure alarms only when there is something to count: 3 in
    // docReviewOverdue gives the bad colour, while 0 gives the idle one, as does a figure not
    // counted yet.
    const colour = !value ? 'var(--k-idle)' : LATE.includes(name) ? 'var(--k-bad)' : 'var(--k-info)'
    return { label: text, value, unit, note, colour }
  })
  // Figures alone are not enough, because they can be counted while a list is still empty for want
  // of loading. The group counts as read only when each list it draws on has arrived, and the
  // warning note is held back until then as well.
  const read = !!figures && COUNTED[title]!.every((name) => loaded.has(name))
  return html`<div class="d-grid gap-2">
    <h3 class="h6 m-0">${title} <small class="text-secondary fw-normal">${CLAUSES[title]}</small></h3>
    ${read && note(figures) ? html`<div class="alert alert-warning py-2 m-0">⚠️ ${note(figures)}</div>` : nothing}
    ${tiles(all, title, { read })}
  </div>`
}

/**
 * The panel is redrawn often, so its figures are kept between draws. The first argument names the
 * lists they are counted from, and the second what else they depend on: the year, the day, and
 * whether the read confirmations are full. Anything new that sources() reads belongs in one of the
 * two, or the panel could go on showing old numbers.
 */
const ofYear = cachedResultInTurns(
  [allDocs, allAuditPlans, allNCRs, allRecords, allReadAcks, allPersonnel],
  () => [shown.year, today(), readAcks.full],
  () => countReview(shown.year, sources(), today()),
  redraw,
)

export function renderMgmtReviewPanel() {
  const latest = ofYear()
  // The figures carry their year as text while shown.year is a number, hence the conversion.
  // Without this comparison the numbers of 2024 could stand under the heading 2025 until the new
  // count is done; now the tiles go without values for that while.
  const figures = latest?.year === String(shown.year) ? latest : undefined // those of the year before stay until then
  // Calling turn while drawing only makes the handler. The year moves on the click, and the redraw
  // then asks ofYear for the new one.
  const turn = (by: number) => () => {
    shown.year += by
    redraw()
  }
  const look = 'btn btn-outline-secondary'
  return html`<section class="card">
    <div class="card-header k-bar align-items-center">
      <h2 class="h6 m-0">🏛️ Số liệu xem xét của lãnh đạo</h2>
      <div class="btn-group" role="group" aria-label="Năm">
        <button type="button" class=${look} aria-label="Năm trước" @click=${turn(-1)}>‹</button>
        <span class="btn btn-outline-secondary disabled text-body"><b>${shown.year}</b></span>
        <button type="button" class=${look} aria-label="Năm sau" @click=${turn(1)}>›</button>
      </div>
      <div class="k-push d-flex flex-wrap gap-2">
        ${busyButton('📥 Xuất số liệu', exportMgmtReview, { look, busy: 'Đang xuất…' })}
        ${busyButton('📦 Bộ hồ sơ chứng nhận', exportCertificationPack, { look, busy: 'Đang xuất…' })}
      </div>
    </div>
    <div class="card-body d-grid gap-4">
      ${GROUPS.map((group) => groupView(group, figures))}
      ${seesAllRecords() ? nothing : html`<small class="text-secondary">Không tính hồ sơ mật của người khác.</small>`}
    </div>
  </section>`
}

// ---- workbooks

const LISTS = ['docs', 'people', 'acks', 'plans', 'ncrs', 'records'] as const
/**
 * A function and not a value, so each workbook counts afresh for the year shown when its button is
 * pressed.
 */
const summary = () => reviewRows(computeMgmtReviewStats(shown.year))

async function exportMgmtReview() {
  // Every list behind the summary has to be known first, since a list not yet loaded would be
  // written out as zeros that look like real results.
  if (!mayReport(...LISTS)) return
  await saveReport([{ name: 'Tong hop 9.3', rows: summary() }], `Dau-vao-xem-xet-lanh-dao-${shown.year}.xlsx`)
}

const planStates = { planned: 'Theo kế hoạch', in_progress: 'Đang đánh giá', completed: 'Hoàn tất' }
/**
 * Spread into the rows of both audit sheets, so that a plan and its checklist answers begin with
 * the same three columns and can be matched by them.
 */
const ofPlan = ({ name, plannedDate, department }: AuditPlan) => ({
  'Buổi đánh giá': name,
  Ngày: showDay(plannedDate),
  'Phòng ban': getDeptName(department),
})

/** Documents, revisions and records as they are now; audits and the summary of the year that is shown. */
function certificationSheets(): PlainSheet[] {
  // The year is matched as the beginning of the date text: for 2025, 2025-03-10 stays and
  // 2024-12-30 goes. A plan without a date falls back to empty text and is left out. Because
  // filter makes a new array, the sort does not reorder the shared list of plans.
  const plans = allAuditPlans
    .filter(({ plannedDate = '' }) => plannedDate.startsWith(String(shown.year)))
    .sort(byText(({ plannedDate }) => plannedDate))
  // The coverage rows are used either way, but the status rows only once labStatus() gives
  // something. Until then that sheet carries the single row of unread, which tells the reader how
  // to load the status, instead of figures that were never fetched.
  const { coverage, status } = lab17025SheetRows()
  const unread = [{ Mục: 'Chưa tải tình trạng phòng thí nghiệm: mở "🔬 Phòng thí nghiệm 17025" rồi xuất lại' }]
  // The order here is the order of the list passed to saveReport. Audit plans and their answers
  // come from the year's selection above, whereas nonconformities and records are listed whole,
  // whatever year is shown.
  const sheets: PlainSheet[] = [
    { name: `Tong hop ${shown.year}`, rows: summary() },
    {
      name: 'Tai lieu hieu luc',
      rows: getActiveDocs()
        .sort(byText(({ docCode }) => docCode))
        .map((doc) => ({
          Mã: doc.docCode,
          Tên: doc.title,
          Cấp: getDocLevel(doc) || '',
          Loại: TYPE_LABELS[doc.type ?? ''] ?? doc.type,
          'Tiêu chuẩn': getDocStandards(doc)
            .map((code) => STANDARD_LABELS[code] ?? code)
            .join(', '),
          'Điều khoản ISO': doc.isoClauses?.join(', '),
          'Phòng ban': getDeptName(doc.department),
          'Chủ tài liệu': getPersonName(doc.owner),
          'Lần soát xét': doc.currentVersion,
          'Ngày hiệu lực': showDay(doc.effectiveDate),
          'Người phê duyệt': getPersonName(doc.approvedBy),
        })),
    },
    {
      name: 'Lich su soat xet',
      rows: allVersions
        .filter(({ isSignatureBackup }) => !isSignatureBackup)
        .sort(byText(({ docCode, version }) => `${docCode} ${version}`))
        .map((version) => ({
          Mã: version.docCode,
          Tên: version.title,
          'Lần soát xét': version.version,
          'Hiệu lực từ': showDay(version.effectiveFrom),
          'Hiệu lực đến': showDay(version.effectiveTo),
          'Nội dung thay đổi': version.changeNote,
          'Tài liệu hiện nay': STATUS_LABELS[docOf(version.parentDocId)?.status ?? 'expired'],
        })),
    },
    {
      name: 'Chuong trinh danh gia',
      rows: plans.map((plan) => ({
        ...ofPlan(plan),
        'Tiêu chuẩn': STANDARD_LABELS[plan.standard ?? ''] ?? plan.standard,
        'Phạm vi': plan.scope,
        'Người đánh giá': getPersonName(plan.auditorUid),
        'Trạng thái': planStates[plan.status ?? 'planned'],
        'Kết luận': plan.conclusion,
      })),
    },
    {
      name: 'Ket qua danh gia',
      rows: plans.flatMap((plan) =>
        (plan.checklist ?? []).map(({ clause, question, status: result, evidence, note }) => ({
          ...ofPlan(plan),
          'Điều khoản': clause,
          'Câu hỏi': question,
          'Kết quả': result ? RESULTS[result] : 'Chưa đánh giá',
          'Bằng chứng': evidence,
          'Ghi chú': note,
        })),
      ),
    },
    {
      name: 'Su khong phu hop',
      rows: allNCRs.map((ncr) => ({
        Mã: ncr.ncrCode,
        'Ghi nhận': showDay(ncr.createdAt),
        Nguồn: isLaboratory(ncr)
          ? 'Phòng thí nghiệm 17025'
          : ncr.sourcePlanId
            ? 'Đánh giá nội bộ'
            : 'Ghi nhận trực tiếp',
        'Mức độ': NCR_SEVERITY[ncr.severity ?? '']?.name ?? ncr.severity,
        'Điều khoản': ncr.clause,
        'Mô tả': ncr.description,
        'Nguyên nhân gốc': ncr.rootCause,
        'Hành động khắc phục': ncr.correctiveAction,
        'Người phụ trách': getPersonName(ncr.assigneeUid),
        Hạn: showDay(deadlineOf(ncr)),
        'Trạng thái': NCR_STATUS_LABELS[statusOf(ncr)],
        'Hiệu lực của khắc phục': EFFECTIVENESS[ncr.effectiveness ?? ''],
        'Người kết luận': getPersonName(ncr.verifiedBy),
        'Ngày kết luận': showDay(ncr.verifiedAtStr),
      })),
    },
    {
      name: 'Ho so',
      rows: allRecords.map((record) => ({
        Mã: record.recordCode,
        Tên: record.title,
        'Tài liệu chủ': docOf(record.documentId)?.docCode,
        'Phụ lục': record.attachmentCode,
        'Phòng ban': getDeptName(record.department),
        'Người lập': getPersonName(record.filledBy || record.createdBy),
        'Ngày lập': showDay(record.createdAt),
        'Lưu đến': showDay(record.expiryDate),
        'Trạng thái': recordStates[recordStatus(record)],
      })),
    },
    { name: 'Phu dieu khoan 17025', rows: coverage },
    { name: 'Tinh trang PTN', rows: labStatus() ? status : unread },
  ]
  // A sheet without rows gets one line saying that there is no data, so that an empty list is
  // stated in the pack and not left to be taken for an omission. That line is an array of cells,
  // unlike the other rows, because it has no column names.
  return sheets.map((sheet) => (sheet.rows.length ? sheet : { ...sheet, rows: [['Chưa có dữ liệu']] }))
}
/**
 * Stands below the function that reads it, which works because certificationSheets runs only after
 * the whole module has been evaluated. Calling it while the module loads would throw.
 */
const recordStates = {
  active: 'Hiệu lực',
  warn: 'Sắp hết hạn lưu',
  expired: 'Hết hạn lưu',
  pending_disposal: 'Chờ duyệt thanh lý',
  disposed: 'Đã thanh lý',
}

async function exportCertificationPack() {
  // The pack needs one list more than the plain export, as its revision history is built from the
  // archived versions.
  if (mayReport(...LISTS, 'versions')) await saveReport(certificationSheets(), `Bo-ho-so-chung-nhan-${shown.year}.xlsx`)
}

publish({ computeMgmtReviewStats, exportMgmtReview, exportCertificationPack })
