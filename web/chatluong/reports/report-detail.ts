// One quality report: what it holds, its files, what happened to it, and what can be done next.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { type Dialog, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { table } from '#components/tables/plain-table'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import {
  isPublished,
  QUALITY_REPORTS,
  type QualityReport,
  type ReportedLot,
  type ReportStep,
} from '#records/quality-reports'
import { publicStatusTexts } from '#chatluong/reports/core/public-results'
import { factoryFullName } from '#chatluong/frame/organisation'
import { sourceName } from '#chatluong/samples/sources'
import { showDayTime } from '#utils/dates'
import { db, doc, getDoc } from '#utils/db'
import { safeUrl } from '#utils/html'
import { createAmendment, qrDeleteDraft, qrRegenDraftPdf } from './report-draft'
import { hasLots, isToAmend, statusBadge } from './report-labels'
import { qualityReports, isStillDraft, isWaiting, loadQualityReports, showPeriod } from './report-store'

/** Buttons for the next steps of a report; each says by itself for which states and people it is there. */
export const reportActions: ((report: QualityReport) => unknown)[] = []
/** The same for one of its lots. */
export const reportedLotActions: ((report: QualityReport, lot: ReportedLot) => unknown)[] = []

/**
 * At most one report dialog is tracked here. `read` holds a report that was fetched by its id
 * because the loaded list lacks it, and it stays undefined for listed reports.
 */
let shown: { id: string; dialog: Dialog; read?: QualityReport } | undefined

/** Shows the report, or what the list has of it now, when it is open already. */
export async function openQReportDetail(id: string) {
  // Only a dialog of another report is closed. The check of `shown` further down relies on
  // `closed` having cleared it by then, so that what is left there means this same report.
  if (shown?.id !== id) shown?.dialog.close()
  // The list holds only what the filters of the tab loaded, so a report outside them is read by
  // its id. A missing report or a failed reading ends in a toast, and no dialog is opened for it.
  const listed = qualityReports.some((report) => report.id === id)
  let read: QualityReport | undefined
  if (!listed) {
    try {
      const snapshot = await getDoc(doc(db, QUALITY_REPORTS, id))
      if (!snapshot.exists()) return showToast('Không tìm thấy phiếu', 'error')
      read = { ...snapshot.data(), id } as QualityReport
    } catch (error) {
      return showToast(`Không mở được báo cáo: ${reasonOf(error)}`, 'error')
    }
  }
  // The report is already on screen, so a second dialog is not needed. Swapping the copy and
  // redrawing is enough, because title, body and buttons ask `report()` anew.
  if (shown) {
    shown.read = read
    return redraw()
  }
  // The list is empty after a failed reading.
  let last = qualityReports.find((one) => one.id === id) ?? read!
  // Looked up again for every drawing: first the list, then the copy read by id, then the last one
  // seen. That last step keeps the dialog drawable when a reload drops the report from the list,
  // for instance after it was deleted or the filters changed.
  const report = () => (last = qualityReports.find((one) => one.id === id) ?? shown?.read ?? last)
  const dialog = openDialog({
    // A getter, since the title can change while the dialog is open: a draft has an empty
    // `certNumber` and goes by its production day until it gets a number.
    get title() {
      return report().certNumber ? `Báo cáo ${report().certNumber}` : `Báo cáo ngày ${showPeriod(report())}`
    },
    size: 'xl',
    guard: false,
    body: () => body(report()),
    buttons: () => actions(report()),
    closed: () => (shown = undefined),
  })
  // Set only now because it needs the dialog itself. If something is drawn before this line,
  // `report()` finds no `shown` and falls back on `last`.
  shown = { id, dialog, read }
}
const closeReport = () => shown?.dialog.close()

const actions = (report: QualityReport) => {
  const button = { look: 'btn btn-outline-secondary', busy: 'Đang làm…' }
  // Deleting is for administrators, while rebuilding and amending need the right to compile. The
  // dialog closes only when `qrDeleteDraft` answers true, so a refusal or a declined question
  // leaves the report open. Actions registered from elsewhere come last and check their own
  // conditions.
  return html`${
    isStillDraft(report) && me.isAdmin
      ? busyButton('🗑️ Xoá nháp', async () => (await qrDeleteDraft(report.id)) && closeReport(), {
          ...button,
          look: 'btn btn-outline-danger',
        })
      : nothing
  }
  ${
    isStillDraft(report) && me.may('quality.compile')
      ? busyButton('🔄 Dựng lại PDF', () => qrRegenDraftPdf(report.id), button)
      : nothing
  }
  ${isToAmend(report) && me.may('quality.compile') ? busyButton('✏️ Lập bản sửa đổi', () => amend(report), button) : nothing}
  ${reportActions.map((action) => action(report))}`
}

/**
 * No id means that the question was declined, and nothing has changed. Other refusals of
 * `createAmendment` arrive as exceptions, which are not caught here.
 */
async function amend({ id }: QualityReport) {
  const created = await createAmendment(id)
  if (!created) return
  showToast('✓ Đã lập bản sửa đổi: xem PDF rồi ký.', 'success')
  await loadQualityReports()
  // Opening the amendment closes the dialog of the report it replaces, as the ids differ. If the
  // filters keep the new report out of the reloaded list, it is read by its id.
  await openQReportDetail(created)
}

const files = (report: QualityReport) => {
  const { draftPdfUrl, signedPdfUrl, finalPdfUrl } = report
  const all = [
    [draftPdfUrl, '📄 Bản nháp'],
    // What was sent back has to be signed anew.
    [isStillDraft(report) ? '' : signedPdfUrl, '✍️ Bản ký lần 1'],
    [finalPdfUrl, '📢 Bản chính thức'],
  ] as const
  // An empty address means that there is no such file. A fresh draft, with only `draftPdfUrl`
  // filled, therefore shows one link.
  const there = all.filter(([address]) => address)
  return there.length
    ? there.map(
        ([address, label]) =>
          html`<a class="btn btn-outline-secondary btn-sm" target="_blank" rel="noopener" href=${safeUrl(address)}
            >${label}</a
          >`,
      )
    : isWaiting(report)
      ? 'Tệp PDF được lưu khi duyệt. Trước đó, "Xem PDF" dựng bản theo kết quả hiện tại.'
      : 'Chưa có tệp PDF'
}

function body(report: QualityReport) {
  const { status, needsAmendment, rejectReason, rejectedByName, lotsSnapshot, history } = report
  // Rows that apply to some reports only are spread in as a list of one or none, which keeps their
  // place in the order.
  const facts: [string, unknown][] = [
    ['Trạng thái', statusBadge(status)],
    ['Số báo cáo', report.certNumber || '—'],
    ...(report.amends ? ([['Thay cho phiếu', report.amendsNumber]] as [string, unknown][]) : []),
    ['Ngày sản xuất', showPeriod(report)],
    ['Nhà máy', factoryFullName(report.factory) || 'Toàn công ty'],
    ['Nguồn nguyên liệu', sourceName(report.materialSource) || 'Tất cả nguồn'],
    ['Tiêu chuẩn', report.standard],
    ['Người lập', `${report.createdByName} · ${showDayTime(report.createdAt)}`],
    ...(report.publishedAt ? ([['Công bố lúc', showDayTime(report.publishedAt)]] as [string, unknown][]) : []),
  ]
  // `hasLots` picks the wording and also decides in `isToAmend` whether the amend button is there,
  // so text and button agree: when all lots were withdrawn and have left the day, the text says no
  // amendment is needed and the button is missing. The history is copied before it is reversed,
  // newest step first, because `reverse` would turn round the stored array itself.
  return html`${
      needsAmendment && isPublished(report)
        ? html`<p class="alert alert-warning">
            ⚠️
            ${
              hasLots(report)
                ? 'Có lô đã bị thu hồi sau khi công bố: cần phát hành bản sửa đổi.'
                : 'Mọi lô của phiếu đã bị thu hồi và không còn trong ngày này: phiếu không còn công bố lô nào, không cần bản sửa đổi.'
            }
          </p>`
        : nothing
    }
    ${
      status === 'REJECTED' && rejectReason
        ? html`<p class="alert alert-danger"><b>${rejectedByName} trả lại:</b> ${rejectReason}</p>`
        : nothing
    }
    <dl class="row g-2 mb-2">
      ${facts.map(
        ([label, value]) =>
          html`<div class="col-6 col-lg-3">
            <dt class="text-secondary fw-normal">${label}</dt>
            <dd class="m-0">${value}</dd>
          </div>`,
      )}
    </dl>
    <p class="d-flex flex-wrap gap-2">${files(report)}</p>
    <h3 class="h6">Các lô (${lotsSnapshot.length})</h3>
    ${lotTable(report)}
    <h3 class="h6 mt-3">Lịch sử</h3>
    <ol class="list-unstyled mb-0">
      ${[...history].reverse().map(step)}
    </ol>`
}

const step = ({ timestamp, actorName, note }: ReportStep) =>
  html`<li><span class="text-secondary">${showDayTime(timestamp)}</span> · <b>${actorName}</b> · ${note}</li>`

const verdictLooks = { A: 'k-st ok', B: 'k-st warn', RH: 'k-st bad' }

/**
 * Rows are ordered by the number in `pkn`, so "9" comes before "10", which a comparison of text
 * would turn round. The sort works on a copy and leaves the snapshot as it was stored.
 */
function lotTable(report: QualityReport) {
  const withActions = reportedLotActions.length > 0
  // The verdict column appears as soon as one lot has a verdict. Without any, the entry in
  // `columns` is false instead of a column.
  const judged = report.lotsSnapshot.some(({ ketLuan }) => ketLuan)
  return table({
    columns: [
      { label: 'P.KN', show: (lot) => html`<b>${lot.pkn}</b>` },
      { label: 'Lô NM', show: (lot) => lot.nm },
      { label: 'Hạng', show: (lot) => lot.grade, phone: 'bare' },
      !!judged && {
        label: 'Kết luận',
        phone: 'first',
        // A lot without a verdict keeps an empty cell, and neither lookup is made with a missing
        // key.
        show: (lot) =>
          lot.ketLuan && html`<span class=${verdictLooks[lot.ketLuan]}>${publicStatusTexts[lot.ketLuan]}</span>`,
      },
      { label: 'Nhà máy', show: (lot) => factoryFullName(lot.factory), phone: 'bare' },
      {
        label: 'Chỉ tiêu',
        // For a withdrawn lot the reason, the person and the time take the place of its required
        // tests. The lot stays in the table, as it remains part of the snapshot.
        show: (lot) =>
          lot.withdrawn
            ? html`<span class="k-st bad">Đã thu hồi</span> ${lot.withdrawnReason}
                <small>(${lot.withdrawnByName}, ${showDayTime(lot.withdrawnAt)})</small>`
            : lot.required.join(', '),
        long: true,
      },
      !!withActions && { label: '', end: true, show: (lot) => reportedLotActions.map((action) => action(report, lot)) },
    ],
    rows: [...report.lotsSnapshot].sort((one, other) => Number(one.pkn) - Number(other.pkn)),
    rowClass: (lot) => (lot.withdrawn ? 'text-secondary' : ''),
    stack: true,
    height: '22rem',
  })
}
