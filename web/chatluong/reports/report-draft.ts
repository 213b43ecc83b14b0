// Drafts of quality reports: drawn up from the lots of a production day, built anew, deleted.
import { ask, showConfirm } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import {
  isPublished,
  QUALITY_REPORTS,
  type QualityReport,
  type ReportedLot,
  reportFile,
} from '#records/quality-reports'
import { logWith } from '#chatluong/trash/action-log'
import { type Chosen, lotsOfDay, uncorrectedLots } from '#chatluong/reports/core/report-lots-rules'
import { lotKey } from '#chatluong/terms/core/lot-identity'
import { standardLabels } from '#chatluong/verdicts/core/standards-rules'
import type { SummaryPaper } from '#chatluong/reports/core/summary-paper'
import { factoryFullName } from '#chatluong/frame/organisation'
import { labLots, samples } from '#chatluong/samples/samples'
import { planLoaded } from '#chatluong/sampling/sampling-loaded'
import { sourceName } from '#chatluong/samples/sources'
import { activeStandard } from '#chatluong/verdicts/standards'
import { testedLots } from '#chatluong/verdicts/tested-lots'
import { lotStatus, missingResults } from '#chatluong/verdicts/verdict'
import { removeFile } from '#utils/offline/attachments'
import { daysFrom, thisMoment } from '#utils/dates'
import {
  collection,
  db,
  doc,
  getDocFromServer,
  getDocsFromServer,
  query,
  runTransaction,
  where,
  writeBatch,
} from '#utils/db'
import { isStillDraft, changeReport, loadQualityReports, reportedKey, reportStep, storeFile } from './report-store'
import { reportLots } from './report-lots'
import { lastSignAnchors, exportReportPDF } from './summary-pdf'

/** Older reports are of a period, not of one day. */
type Period = Pick<QualityReport, 'fromDate' | 'toDate'>
/**
 * The part of a report that its PDF needs. A stored report fits as well as a choice with freshly
 * scanned lots, which is why creating and rebuilding share `buildDraftPdf`.
 */
type DraftLots = Chosen & Period & { lotsSnapshot: ReportedLot[] }

/** The PDF of a report from the results as they are now; withdrawn lots are left out. Its signature boxes come along. */
export async function buildDraftPdf(report: DraftLots, approved?: SummaryPaper['approved']) {
  // Daily reports have `sampleDate` and pass that day as both start and end. Older ones have it
  // empty and fall back on their period.
  const { factory, materialSource, sampleDate, fromDate = '', toDate = '', lotsSnapshot } = report
  const there = lotsSnapshot.filter(({ withdrawn }) => !withdrawn)
  // The snapshot only says which lots belong to the report, and the results come from the current
  // lab lots. A lot that is no longer found there drops out without an error; if nothing remains
  // to print, the check below throws.
  const data = reportLots(there.flatMap((lot) => labLots().get(reportedKey(report, lot)) ?? []))
  const pdf = await exportReportPDF({
    data,
    dateFrom: sampleDate || fromDate,
    dateTo: sampleDate || toDate,
    factoryLabel: factory ? factoryFullName(factory) : 'TOÀN CÔNG TY',
    filterText: materialSource && `Nguồn NL: ${sourceName(materialSource)}`,
    approved,
    returnDoc: true,
  })
  if (!pdf) throw new Error('Không dựng được PDF — không có lô nào tra được dữ liệu.')
  // `lastSignAnchors` belongs to `summary-pdf` and is not part of what the export returns. It is
  // taken right after the export, with no await between, so that it goes with this PDF.
  return { file: pdf.output('blob'), signAnchors: lastSignAnchors }
}

const standardNow = () => standardLabels[activeStandard()]

/** The lots of a production day as the server has them: those that can be reported, and those that still wait. */
export async function scanLots(chosen: Chosen) {
  // `lotsOn` works on the samples in memory and does not load anything, so this reading has to be
  // finished first.
  await lotsRead()
  return lotsOn(chosen)
}
async function lotsRead() {
  // An incomplete reading stops everything here. Going on with it could leave lots out of a report
  // or judge them by old results.
  if (!(await planLoaded({ again: true })))
    throw new Error('Chưa đọc được đủ số liệu từ máy chủ. Kiểm tra mạng rồi thử lại.')
}
function lotsOn(chosen: Chosen) {
  const own = samples.filter(({ sampleDate }) => sampleDate === chosen.sampleDate)
  // Only the keys of this day go to `testedLots`, which spares it the other days. The rules in
  // `lotsOfDay` get status and missing results through the callback, so they need no access to the
  // loaded data themselves.
  return lotsOfDay(own, testedLots(new Set(own.map(lotKey))), chosen, (lot) => ({
    status: lotStatus(lot),
    missing: missingResults(lot),
  }))
}

export const NOT_COMPILER = '⛔ Chỉ TKKL/Admin mới tạo báo cáo được'

/** Draws up a draft and answers its id. The file goes first: there is no report without its PDF. */
export async function createDraft(
  chosen: Chosen & Period,
  eligible: ReportedLot[],
  amended?: Pick<QualityReport, 'id' | 'certNumber'>,
): Promise<string> {
  if (!me.may('quality.compile')) throw new Error(NOT_COMPILER)
  // This makes an id without writing anything. The file needs it for its name before the report
  // exists.
  const place = doc(collection(db, QUALITY_REPORTS))
  // Building comes before any upload or write, so a failure here leaves nothing behind. The
  // original error stays attached as the cause.
  const { file, signAnchors } = await buildDraftPdf({ ...chosen, lotsSnapshot: eligible }).catch((error: unknown) => {
    throw new Error(`Lỗi gen PDF: ${reasonOf(error)}`, { cause: error })
  })
  // Worked out before the `try`, so the `catch` knows which file to remove.
  const path = reportFile(place.id, 'draft')
  // This one step also supplies `createdBy`, `createdByName` and `createdAt`, so those fields
  // match the first entry of the history exactly.
  const created = reportStep(
    'created',
    amended
      ? `TKKL lập bản sửa đổi của phiếu ${amended.certNumber} với ${eligible.length} lô`
      : `TKKL tạo nháp từ ${eligible.length} lô`,
  )
  try {
    // The upload is awaited while this object is being put together, so the batch starts only once
    // the address is known. `amends` and `amendsNumber` are added for amendments alone;
    // `createAmendment` searches by `amends` to find one that already exists.
    const report: Omit<QualityReport, 'id'> = {
      type: 'SVR',
      ...chosen,
      standard: standardNow(),
      status: 'DRAFT',
      createdBy: created.actor,
      createdByName: created.actorName,
      createdAt: created.timestamp,
      lotsSnapshot: eligible,
      signAnchors,
      certNumber: '',
      history: [created],
      draftPdfUrl: await storeFile(place.id, 'draftPdfUrl', file),
      signedPdfUrl: '',
      finalPdfUrl: '',
      ...(amended && { amends: amended.id, amendsNumber: amended.certNumber }),
    }
    // Report and log entry are committed together: either both are there or neither.
    const batch = writeBatch(db)
    batch.set(place, report)
    const metadata = { type: report.type, sampleDate: report.sampleDate, lots: eligible.length }
    logWith(batch, 'create', QUALITY_REPORTS, place.id, { reason: 'TKKL create draft', metadata })
    await batch.commit()
  } catch (error) {
    // The file may have been uploaded although the report was not written. Its removal is not
    // waited for, so the person sees the error at once.
    void removeFile(path)
    throw new Error(`Lỗi tạo báo cáo: ${reasonOf(error)}`, { cause: error })
  }
  return place.id
}

/** What stands in an amendment: the lots of the report that it replaces, withdrawn ones too, by their results now. */
async function lotsOfAmended(report: QualityReport) {
  await lotsRead()
  const { sampleDate, fromDate = '', toDate = '' } = report
  // Older reports cover several days, and their lots have to be looked for on each of them.
  const days = sampleDate ? [sampleDate] : daysFrom(fromDate, toDate)
  // Factory and source are left open on purpose: a lot whose factory was corrected after
  // publishing is still found. Which lots belong to the report is decided by `pkn` alone.
  const all = days.map((day) => lotsOn({ sampleDate: day, factory: '', materialSource: '' }))
  // Say the report has 101, 102 and 103, and its day now holds 101, 102 and 110. Then 110 is left
  // out as foreign, and 103 is in neither list, which `createAmendment` reports as moved or gone.
  const isOwn = ({ pkn }: ReportedLot) => report.lotsSnapshot.some((lot) => lot.pkn === pkn)
  return {
    eligible: all.flatMap(({ eligible }) => eligible.filter(isOwn)),
    skipped: all.flatMap(({ skipped }) => skipped.filter(isOwn)),
  }
}

function sayUncorrected(amended: QualityReport | undefined, eligible: readonly ReportedLot[]) {
  // Without a replaced report there is nothing to compare. The empty text that results is what the
  // callers test before they show a warning.
  const same = amended ? uncorrectedLots(amended, eligible) : []
  return same.length ? `⚠️ Lô ${same.join(', ')} đã rút để sửa nhưng kết quả CHƯA đổi.` : ''
}

/** A new report, which replaces the published one as soon as it is published itself. Answers its id. */
export async function createAmendment(id: string): Promise<string | undefined> {
  const report = await stored(id)
  // The report is read from the server, as the one on screen may have been replaced in the
  // meantime.
  if (!report || !isPublished(report)) throw new Error('Phiếu này không còn là bản đang công bố')
  // A published report gets one amendment at a time. If there is one already, the message names
  // who made it, so that work continues there.
  const { docs } = await getDocsFromServer(query(collection(db, QUALITY_REPORTS), where('amends', '==', id)))
  if (docs.length) {
    const { createdByName } = docs[0]!.data() as QualityReport
    throw new Error(`${createdByName} đã lập bản sửa đổi của phiếu này. Mở bản đó trong danh sách để làm tiếp.`)
  }
  const { eligible, skipped } = await lotsOfAmended(report)
  if (!eligible.length) throw new Error('Không có lô nào đủ kết quả để lập bản sửa đổi')
  const left = skipped.length
    ? `\n\n⚠️ Lô ${skipped.map(({ pkn }) => pkn).join(', ')} chưa đủ kết quả nên KHÔNG có trong bản sửa đổi.`
    : ''
  const known = new Set([...eligible, ...skipped].map(({ pkn }) => pkn))
  // Lots of the old report that the scan found neither complete nor waiting. They get a sentence
  // of their own, because waiting for results would not bring them back.
  const moved = report.lotsSnapshot.flatMap(({ pkn }) => (known.has(pkn) ? [] : pkn))
  const gone = moved.length
    ? `\n\n⚠️ Lô ${moved.join(', ')} nay thuộc ngày sản xuất khác hoặc không còn trong sổ nên KHÔNG có trong bản sửa đổi.`
    : ''
  const same = sayUncorrected(report, eligible)
  const alone = me.may('quality.approve') ? ' Bạn lập thì người khác phải ký duyệt.' : ''
  const question = `Lập bản sửa đổi của phiếu ${report.certNumber} với ${eligible.length} lô, theo kết quả hiện tại?

Bản sửa đổi cũng ký hai lần. Phiếu cũ còn hiệu lực tới khi bản sửa đổi được công bố.${alone}${left}${gone}${same && `\n\n${same}`}`
  if (!(await showConfirm(question))) return undefined
  const { sampleDate, fromDate, toDate, factory, materialSource } = report
  // For a daily report the two keys are left out altogether. Passed on as undefined they would end
  // up in the stored document, and Firestore refuses undefined values by default.
  const period = sampleDate ? {} : { fromDate, toDate }
  return createDraft({ sampleDate, factory, materialSource, ...period }, eligible, report)
}

async function stored(id: string): Promise<QualityReport | undefined> {
  const snapshot = await getDocFromServer(doc(db, QUALITY_REPORTS, id))
  // The id is not taken from the stored data but from the place of the document, and coming last
  // it wins over a field of the same name.
  return snapshot.exists() ? ({ ...snapshot.data(), id } as QualityReport) : undefined
}

const ONLY_DRAFTS = 'Chỉ tạo lại được PDF của phiếu NHÁP'

/** Nobody signs a report whose PDF is just being replaced. */
const rebuilt = new Set<string>()
export const isRebuilt = ({ id }: Pick<QualityReport, 'id'>) => rebuilt.has(id)

/** Takes the lots and results as they are now. */
export async function qrRegenDraftPdf(id: string) {
  // Marked before the first await, so the report counts as being rebuilt from the click on, also
  // while the question is open. The `finally` takes the mark away on every way out, early returns
  // included.
  rebuilt.add(id)
  redraw()
  try {
    if (!me.may('quality.compile')) throw new Error(NOT_COMPILER)
    const report = await stored(id)
    if (!report) return showToast('Không tìm thấy phiếu', 'error')
    if (!isStillDraft(report)) return showToast(ONLY_DRAFTS, 'warning')
    const question =
      'Quét lại lô và dựng lại PDF cho phiếu nháp này?\n\nDanh sách lô và bản PDF sẽ được thay bằng dữ liệu MỚI NHẤT.'
    if (!(await showConfirm(question))) return
    const { sampleDate, factory, materialSource } = report
    // An amendment takes its lots from the report it replaces, not from everything that the day
    // holds. If that report can no longer be read, the day is scanned as for an ordinary draft.
    const amended = report.amends ? await stored(report.amends) : undefined
    const { eligible } = amended
      ? await lotsOfAmended(amended)
      : await scanLots({ sampleDate, factory, materialSource })
    // Up to here nothing has been stored, so the old lots and the old PDF stay as they are.
    if (!eligible.length) return showToast('Không có lô đủ điều kiện cho ngày SX này', 'warning')
    const { file, signAnchors } = await buildDraftPdf({ ...report, lotsSnapshot: eligible })
    // Taken before the upload is awaited. Were the active standard changed during the upload, the
    // report would otherwise name another one than its PDF.
    const standard = standardNow() // which the PDF names
    const draftPdfUrl = await storeFile(id, 'draftPdfUrl', file)
    const note = `Dựng lại PDF nháp — ${eligible.length} lô`
    await changeReport(id, { action: 'regen_draft', note }, (now) => {
      // Asked again on the report as it is at the time of the change: during the question, the
      // building and the upload it may have been signed or handed in.
      if (!isStillDraft(now)) throw new Error(ONLY_DRAFTS)
      // Address, lots, signature boxes and standard describe one and the same PDF, so they are
      // replaced in a single change.
      return { draftPdfUrl, lotsSnapshot: eligible, signAnchors, standard, updatedAt: thisMoment().toISOString() }
    })
    showToast(`✅ Đã dựng lại PDF (${eligible.length} lô)`, 'success')
    const same = sayUncorrected(amended, eligible)
    if (same) showToast(same, 'warning')
    await loadQualityReports()
  } catch (error) {
    showToast(`Lỗi dựng lại PDF: ${reasonOf(error)}`, 'error')
  } finally {
    rebuilt.delete(id)
    redraw()
  }
}

/**
 * Answers the reason against deleting, or an empty text when it is allowed. `qrDeleteDraft` asks
 * it twice, before the question and again inside the transaction. A missing report is refused
 * first, which is why the code after each check may take the report as given.
 */
const refusal = (report: QualityReport | undefined) =>
  !report
    ? 'Không tìm thấy phiếu'
    : !isStillDraft(report)
      ? '⛔ Chỉ xoá được phiếu NHÁP. Phiếu đã công bố phải phát hành bản sửa đổi.'
      : me.isAdmin
        ? ''
        : '⛔ Chỉ admin được xoá phiếu'

/** For good, with its files. Answers whether the report is gone. */
export async function qrDeleteDraft(id: string): Promise<boolean> {
  try {
    const report = await stored(id)
    const refused = refusal(report)
    if (refused) {
      showToast(refused, 'error')
      return false
    }
    const text = `• ${report!.lotsSnapshot.length} lô trong nháp\n• Tệp PDF nháp cũng bị xoá\n\nKhông hoàn tác được.`
    if (!(await ask({ title: 'XOÁ HẲN phiếu nháp này?', text, yes: 'Xoá phiếu', no: 'Giữ lại', danger: true })))
      return false
    await runTransaction(db, async (transaction) => {
      const place = doc(db, QUALITY_REPORTS, id)
      // The state may have changed while the question was open, so it is read once more. Firestore
      // wants the reads of a transaction before its writes.
      const now = (await transaction.get(place)).data() as QualityReport | undefined
      const changed = refusal(now)
      // Throwing ends the transaction without a write, and the `catch` below shows the reason.
      if (changed) throw new Error(changed)
      const metadata = { status: now!.status, lots: now!.lotsSnapshot.length }
      transaction.delete(place)
      logWith(transaction, 'delete', QUALITY_REPORTS, id, { reason: 'Xoá phiếu nháp', metadata })
    })
  } catch (error) {
    showToast(`Lỗi xoá: ${reasonOf(error)}`, 'error')
    return false
  }
  // The files go only after the deletion has succeeded; the other way round, a failure would leave
  // a report without its PDFs. All three names are tried, whichever of them exist, and nobody
  // waits for it.
  for (const name of ['draft', 'signed-1', 'final'] as const) void removeFile(reportFile(id, name))
  showToast('🗑️ Đã xoá phiếu nháp', 'success')
  await loadQualityReports()
  redraw()
  return true
}
