// Daily reports that the system draws up at night: an approver looks at them and publishes them, one or many at a time.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import { showConfirm } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import { placeName } from '#records/factories'
import { isPublished, type QualityReport, type ReportedLot } from '#records/quality-reports'
import { qualityApprovalConfig } from './approval'
import { blockFactories } from '#chatluong/reports/core/auto-reports'
import { isOtherLot, reportedKey, sealOf } from '#chatluong/reports/core/report-lots-rules'
import { labLots } from '#chatluong/samples/samples'
import { standardLabels } from '#chatluong/verdicts/core/standards-rules'
import { activeStandard } from '#chatluong/verdicts/standards'
import { testedLots } from '#chatluong/verdicts/tested-lots'
import { lotStatus } from '#chatluong/verdicts/verdict'
import { showDay, thisMoment } from '#utils/dates'
import { publish } from '#utils/modules'
import { byText } from '#utils/text'
import { reportActions } from './report-detail'
import { buildDraftPdf } from './report-draft'
import { reportPanels } from './report-list'
import { lockPublishedRows } from './report-locks'
import { changesSince, publishIn, refuseChanged, resultsRead } from './report-publication'
import {
  qualityReports,
  changeReport,
  isWaiting,
  loadQualityReports,
  reportsOfDay,
  storeFile,
  withFinalFile,
} from './report-store'

/**
 * Shows the waiting daily reports by day and block, and lets an approver preview or publish them.
 * A report's stored lots are only the starting point: preview and approval both read the results
 * again and judge each lot anew. Approval first shows what has changed since the report was drawn
 * up, then handles the chosen reports one after another, each with its own PDF, stored file and
 * transaction. The panel and the buttons are registered when the module loads, and both lead to
 * the same two functions.
 */
const blocks = [
  ['VA', placeName(blockFactories.VA)],
  ['MO', placeName(blockFactories.MO)],
  ['CTY', 'Toàn công ty'],
] as const

/**
 * The first report of a day has no number in its name; a supplement shows its own. A block that is
 * not in the list gets the general name.
 */
const dailyReportName = ({ khoi, lan }: QualityReport) =>
  `${blocks.find(([block]) => block === khoi)?.[1] ?? 'Báo cáo ngày'}${lan ? ` (bổ sung ${lan})` : ''}`

/** The lots of a report as they stand now: those with a verdict, and those that have lost theirs. */
export function currentReportLots(report: QualityReport) {
  const own = report.lotsSnapshot.filter(({ withdrawn }) => !withdrawn)
  // Verdicts and laboratory samples are looked up by the same key, so the results must have been
  // read before this is called.
  const tested = testedLots(new Set(own.map((lot) => reportedKey(report, lot))))
  const [kept, dropped]: [ReportedLot[], ReportedLot[]] = [[], []]
  for (const item of own) {
    const key = reportedKey(report, item)
    const lot = tested.get(key)
    const sample = labLots().get(key)
    // A verdict alone is not enough: the sample must still exist, not be deleted, and not belong
    // to another lot under the same key. Otherwise the lot counts as pending and is dropped.
    const isThere = sample && !sample.deletedAt && !isOtherLot(item, sample)
    const status = lot && isThere ? lotStatus(lot) : 'pending'
    // A lot that failed its grade ("RH") is kept, since that is a verdict too. The copy gets
    // today's verdict and seal, and the stored snapshot stays as it was.
    if (lot && status !== 'pending') kept.push({ ...item, ketLuan: status, seal: sealOf(lot) })
    else dropped.push(item)
  }
  return { kept, dropped }
}

const NO_LOTS = 'Báo cáo này hiện không còn lô nào đủ kết quả'

async function qrAutoXemPdf(id: string) {
  const report = qualityReports.find((one) => one.id === id)
  if (!report) return
  // Browsers let only the press itself open a window.
  const page = window.open('', '_blank')
  try {
    await resultsRead()
    const { kept } = currentReportLots(report)
    // The window is already open at this point, so it is closed again before the message;
    // otherwise an empty page would stay behind.
    if (!kept.length) {
      page?.close()
      return showToast(NO_LOTS, 'warning')
    }
    const { file } = await buildDraftPdf({ ...report, materialSource: '', lotsSnapshot: kept })
    const address = URL.createObjectURL(file)
    // `page` is null when the browser has blocked the window.
    if (page) page.location.href = address
    else showToast('Trình duyệt chặn cửa sổ mới. Cho phép cửa sổ bật lên rồi thử lại.', 'warning')
    // The new window loads the address on its own time, so it is freed only after a minute. Freed
    // at once, the PDF might not open.
    setTimeout(() => URL.revokeObjectURL(address), 60_000)
  } catch (error) {
    page?.close()
    showToast(`Lỗi dựng PDF: ${reasonOf(error)}`, 'error')
  }
}

/** Lots in the published reports of that day: also one that was withdrawn to be corrected comes back with their amendment. */
async function reportedElsewhere({ id, sampleDate }: QualityReport) {
  // The report itself is left out, or its own lots could count as reported elsewhere.
  const others = (await reportsOfDay(sampleDate)).filter((one) => one.id !== id)
  return new Set(others.filter(isPublished).flatMap(({ lotsSnapshot }) => lotsSnapshot.map(({ pkn }) => pkn)))
}

/** By the standard of today, which its PDF will name. */
const changesNow = (report: QualityReport) => changesSince(report, activeStandard())

/**
 * Publishes the lots that have a verdict now, with their PDF; the others wait for a supplement. `agreed`: what has changed
 * since the report was drawn up, as the approver has read it.
 */
async function approveDailyReport(report: QualityReport, agreed = changesNow(report)) {
  // Compares the list that the approver confirmed with the one that holds now, including its
  // order. Any difference stops this report before a file is stored. Without `agreed` both sides
  // are computed here and are equal.
  if (changesNow(report).join() !== agreed.join())
    throw new Error(`Báo cáo ngày ${showDay(report.sampleDate)} vừa có lô thay đổi: xem lại rồi duyệt lần nữa.`)
  const { kept: judged, dropped } = currentReportLots(report)
  if (!judged.length) throw new Error(NO_LOTS)
  const elsewhere = await reportedElsewhere(report)
  // A lot belongs to one published report of its day, so those already published are taken out
  // here. If none is left, the approval stops instead of publishing an empty report.
  const kept = judged.filter(({ pkn }) => !elsewhere.has(pkn))
  if (!kept.length)
    throw new Error(
      `Các lô ngày ${showDay(report.sampleDate)} đã thuộc phiếu công bố khác. Trả lại báo cáo này để bỏ nó.`,
    )
  const approved = { by: me.name, at: thisMoment().toISOString() }
  // Drawn from `kept`, the same lots that the record receives below, so that the PDF and the
  // published data agree.
  const { file, signAnchors } = await buildDraftPdf({ ...report, lotsSnapshot: kept }, approved)
  const standard = standardLabels[activeStandard()] // which the PDF names
  // The file is stored before the record changes, because the record must carry its address.
  const finalPdfUrl = await storeFile(report.id, 'finalPdfUrl', file)
  // With 10 lots, 2 of them without a verdict and 1 published elsewhere, `judged` has 8 and `kept`
  // 7: the note tells of 7 published, 2 left behind and 1 taken out.
  const note = [
    `Duyệt và công bố báo cáo ngày với ${kept.length} lô`,
    ...(dropped.length ? [`để lại ${dropped.length} lô chưa đủ kết quả`] : []),
    ...(kept.length < judged.length ? [`bỏ ${judged.length - kept.length} lô thuộc phiếu công bố khác`] : []),
  ].join(', ')
  await withFinalFile(report.id, () =>
    changeReport(report.id, { action: 'auto_approve', note }, async (stored, transaction) => {
      // Checked again on the stored record, since somebody else may have decided on the report
      // while the PDF was drawn. An error here ends the change.
      if (!isWaiting(stored)) throw new Error('Báo cáo không còn chờ duyệt')
      const next = { lotsSnapshot: kept, signAnchors, finalPdfUrl, standard }
      // Looks at the record as it would be after the change, and must come before `publishIn`.
      refuseChanged({ ...stored, ...next }, 'Duyệt lại báo cáo này.')
      // What `publishIn` returns is spread last, so its fields win over those of `next`.
      return { ...next, ...(await publishIn(transaction, { ...stored, ...next })) }
    }),
  )
}

/**
 * The one way to publish from this module, for a single report, a whole day or all. The right is
 * checked here too, because the function can be called without the buttons that are hidden from
 * others.
 */
async function qrAutoDuyet(ids: string | readonly string[]) {
  if (!me.may('quality.approve')) return showToast('⛔ Chỉ lãnh đạo phòng (TPKN) hoặc quản trị mới duyệt', 'error')
  // Takes one id or many; repeated ids count once.
  const chosen = new Set([ids].flat())
  // Reports that no longer wait are passed over silently. `filter` makes a new array, so sorting
  // leaves the shared list in its order.
  const reports = qualityReports
    .filter((one) => isWaiting(one) && chosen.has(one.id))
    .sort(byText(({ sampleDate, lan = 0 }) => `${sampleDate} ${lan}`)) // their numbers run with the days
  if (!reports.length) return
  // At most 8 reports are named: of 11, the question lists 8 and says that there are 3 more.
  const named = reports.slice(0, 8).map((one) => `• ${dailyReportName(one)} — ngày SX ${showDay(one.sampleDate)}`)
  const more = reports.length - named.length
  // Counts the lots as drawn up; fewer may be published once they are judged anew.
  const count = reports.reduce((sum, { lotsSnapshot }) => sum + lotsSnapshot.length, 0)
  try {
    await resultsRead()
  } catch (error) {
    return showToast(reasonOf(error), 'error')
  }
  // Keyed by the report objects themselves, which the loop below uses again. The lists are kept so
  // that each approval can be held against what the question showed.
  const changes = new Map(reports.map((one) => [one, changesNow(one)]))
  const changed = [...changes.values()].flat()
  const question = [
    `Duyệt và CÔNG BỐ ${reports.length} báo cáo (${count} lô)?\n`,
    ...named,
    ...(more ? [`• … và ${more} báo cáo khác`] : []),
    ...(changed.length ? [`\n⚠️ Khác với lúc lập báo cáo (${changed.length}):`] : []),
    ...changed.slice(0, 12).map((one) => `• ${one}`),
    ...(changed.length > 12 ? [`• … và ${changed.length - 12} thay đổi khác`] : []),
    '\nKết quả sẽ hiện trên mã QR lô hàng (khách hàng xem được).',
  ].join('\n')
  if (!(await showConfirm(question))) return
  // The question may have stood open for long, so the results are read once more. Only then can
  // `approveDailyReport` notice a lot that changed in the meantime.
  try {
    await resultsRead()
  } catch (error) {
    return showToast(reasonOf(error), 'error')
  }
  const failed: string[] = []
  // One at a time, because the order decides the numbers; running them together would lose it. A
  // report that fails leaves its reason in `failed`, and the next one still gets its turn.
  for (const [at, report] of reports.entries()) {
    showToast(`Đang duyệt ${at + 1}/${reports.length}…`, 'info')
    await approveDailyReport(report, changes.get(report)).catch((error: unknown) => failed.push(reasonOf(error)))
  }
  const done = reports.length - failed.length
  // A count of 0 is falsy and its part drops out. Of several failures only the first reason is
  // shown.
  const said = [
    done && `✅ Đã duyệt + công bố ${done} báo cáo`,
    failed.length && `⚠ ${failed.length} báo cáo lỗi: ${failed[0]}`,
  ]
  showToast(said.filter(Boolean).join(' · '), failed.length ? 'warning' : 'success')
  // Also after failures, since other reports of the same run may have been published.
  await Promise.all([loadQualityReports(), lockPublishedRows(true)])
}

// ---- the panel

const link = (label: string, press: () => unknown) =>
  html`<button type="button" class="btn btn-link btn-sm px-0 py-md-0 align-baseline" @click=${press}>${label}</button>`

/**
 * A day need not have a report of each block, hence the dash. The number of failed lots comes from
 * the stored snapshot, not from a new judgement.
 */
function cell(report: QualityReport | undefined) {
  if (!report) return '—'
  const { id, lan, lotsSnapshot } = report
  const failed = lotsSnapshot.filter(({ ketLuan }) => ketLuan === 'RH').length
  return html`<b>${lotsSnapshot.length}</b>
    lô${failed ? html` · <span class="text-danger">${failed} rớt hạng</span>` : nothing}${lan ? ` (bổ sung ${lan})` : ''}
    ${link('Xem PDF', () => qrAutoXemPdf(id))}${me.may('quality.approve') ? html` · ${link('Duyệt', () => qrAutoDuyet(id))}` : nothing}`
}

function dailyReportsPanel() {
  const waiting = qualityReports.filter(isWaiting)
  if (!waiting.length)
    return html`<section class="card card-body text-secondary" id="qrAutoPanel">
      Không có báo cáo ngày nào chờ duyệt. Báo cáo được app tự lập từ ngày sản xuất
      ${showDay(qualityApprovalConfig.autoFrom)} khi lô có đủ kết quả (đã xếp hạng như bảng Tổng hợp).
    </section>`
  // Each day once, newest first; the dates sort correctly as text because they are written year
  // first.
  const days = [...new Set(waiting.map(({ sampleDate }) => sampleDate))].sort().reverse()
  const small = { look: 'btn btn-outline-primary btn-sm', busy: 'Đang duyệt…' }
  const approve = (label: string, reports: readonly QualityReport[]) =>
    busyButton(label, () => qrAutoDuyet(reports.map(({ id }) => id)), small)
  // A day takes as many rows as its fullest block has reports. With a report and a supplement in
  // VA, one in MO and none in CTY that is 2 rows: the day and its button span both, and the second
  // row repeats the day only for narrow screens, where the cells are stacked.
  return html`<section class="card" id="qrAutoPanel">
    <div class="k-bar align-items-center p-2">
      <h2 class="h6 m-0">Báo cáo ngày chờ duyệt</h2>
      <span class="text-secondary"
        >${waiting.length} báo cáo · ${days.length} ngày sản xuất · app tự lập khi lô có đủ kết quả</span
      >
      ${me.may('quality.approve') && waiting.length > 1 ? html`<span class="k-push">${approve(`Duyệt tất cả (${waiting.length})`, waiting)}</span>` : nothing}
    </div>
    <div class="k-scroll" style="max-height:20rem">
      <table class="table k-table k-stack mb-0">
        <thead>
          <tr>
            <th>Ngày SX</th>
            ${blocks.map(([, name]) => html`<th>${name}</th>`)}
            <th></th>
          </tr>
        </thead>
        <tbody>
          ${days.map((day) => {
            const own = waiting.filter(({ sampleDate }) => sampleDate === day)
            const columns = blocks.map(([block]) => own.filter(({ khoi }) => khoi === block))
            const rows = Math.max(1, ...columns.map(({ length }) => length))
            return Array.from(
              { length: rows },
              (_, at) =>
                html`<tr>
                  ${at ? html`<td class="d-lg-none d-print-none">${showDay(day)}</td>` : html`<td rowspan=${rows}><b>${showDay(day)}</b></td>`}
                  ${columns.map((reports, place) => html`<td class=${reports[at] ? 'k-whole' : 'k-off'} data-label=${blocks[place]![1]}>${cell(reports[at])}</td>`)}
                  ${at ? nothing : html`<td rowspan=${rows}>${me.may('quality.approve') ? approve('Duyệt cả ngày', own) : nothing}</td>`}
                </tr>`,
            )
          })}
        </tbody>
      </table>
    </div>
  </section>`
}
// The function itself is handed over, not its result, so each call shows the reports that wait at
// that moment.
reportPanels.push(dailyReportsPanel)
reportActions.push((report) =>
  isWaiting(report)
    ? html`${button('Xem PDF', () => qrAutoXemPdf(report.id))}
      ${me.may('quality.approve') ? busyButton('Duyệt và công bố', () => qrAutoDuyet(report.id), { busy: 'Đang duyệt…' }) : nothing}`
    : nothing,
)

// `currentReportLots` is published under another name than its own, so renaming it here must leave
// that key alone.
publish({ qrAutoDuyet, qrAutoXemPdf, _qrAutoLotHienTai: currentReportLots })
