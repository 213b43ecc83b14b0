// Publishing quality reports: a report gets its number. By it the server shows buyers the results of its lots, behind the codes
// on their labels, and closes the rows of these lots.
import { nothing } from 'lit-html'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import { askReason, showConfirm } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { isPublished, QUALITY_REPORTS, type QualityReport, REPORT_NUMBERS } from '#records/quality-reports'
import type { Standard } from '#records/laboratory-standards'
import { actor, logWith } from '#chatluong/trash/action-log'
import { lotChange, numberOfReport, reportedKey, SIGN_ANEW } from '#chatluong/reports/core/report-lots-rules'
import { standardLabels } from '#chatluong/verdicts/core/standards-rules'
import { labLots, sampleList } from '#chatluong/samples/samples'
import { planLoaded } from '#chatluong/sampling/sampling-loaded'
import { sheetLists } from '#chatluong/sheets/sheets'
import { testedLots } from '#chatluong/verdicts/tested-lots'
import { lotStatus } from '#chatluong/verdicts/verdict'
import { collection, db, doc, getDocsFromServer, query, type Transaction, where } from '#utils/db'
import { callFunction } from '#utils/server/functions'
import { thisMoment, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { openQReportDetail, reportActions, reportedLotActions } from './report-detail'
import { reportButtons } from './report-list'
import { isLotPublished, lockPublishedRows } from './report-locks'
import { changeReport, loadQualityReports, reportStep } from './report-store'

/** What is published and signed rests on the results as the server has them now. */
export async function resultsRead() {
  // The plan is read anew first, and only when that succeeds are the sample list and the SVR
  // sheets asked for problems. Any one of the three stops the caller, so nothing is judged on
  // half-read lists.
  const whole = (await planLoaded({ again: true })) && [sampleList, sheetLists.SVR].every(({ problem }) => !problem)
  if (!whole) throw new Error('Chưa đọc được đủ số liệu từ máy chủ. Kiểm tra mạng rồi thử lại.')
}

/**
 * Only the label of TCVN3769 leads to that standard; a report with another label, or with none, is
 * judged by TCCS112.
 */
const standardIn = ({ standard }: QualityReport): Standard =>
  standard === standardLabels.TCVN3769 ? 'TCVN3769' : 'TCCS112'

/** Fails where a number belongs to another lot now, or its lot has other results or another verdict, than in the PDF that people sign. */
export function refuseChanged(report: QualityReport, next = SIGN_ANEW) {
  // An approved report has no way back: other limits do not keep it from being published.
  const standard = report.status === 'APPROVED' ? undefined : standardIn(report)
  // All changes are gathered before it fails, so one message names every lot concerned. `next` is
  // the closing sentence of that message, for callers whose advice differs from signing anew.
  const changes = changesSince(report, standard)
  if (changes.length) throw new Error(`Có lô đã đổi sau khi dựng PDF: ${changes.join('; ')}. ${next}`)
}

/**
 * What has become of a report's lots since it was drawn up, a line for each. Without a standard verdicts and results are left out:
 * the rows of an approved report are closed.
 */
export function changesSince(report: QualityReport, standard?: Standard): string[] {
  // Withdrawn lots stay in the snapshot but no longer speak for the report: their results may
  // change without stopping it.
  const own = report.lotsSnapshot.filter(({ withdrawn }) => !withdrawn)
  // The results are gathered once for all the lots together, then looked up by key below.
  const tested = testedLots(new Set(own.map((item) => reportedKey(report, item))))
  return own.flatMap((item) => {
    const key = reportedKey(report, item)
    const [sample, lot] = [labLots().get(key), tested.get(key)]
    const status = standard && lot && lotStatus(lot, standard)
    // A lot without changes adds no line, because flatMap drops the empty list. An empty answer
    // therefore means that everything still stands.
    return lotChange(standard ? item : { ...item, seal: '' }, sample, lot, status) ?? []
  })
}

// ---- publishing

/** The published report whose place an amendment takes. Fails when another amendment was faster. */
export async function amendedBy(transaction: Transaction, { amends, amendsNumber }: QualityReport) {
  // Most callers need no special case: a report that amends nothing answers undefined without a
  // read.
  if (!amends) return undefined
  const place = doc(db, QUALITY_REPORTS, amends)
  // Read through the transaction, so Firestore runs it again if the old report changes before the
  // commit. Of two amendments racing for one place, the slower then finds it superseded and fails
  // here.
  const old = (await transaction.get(place)).data() as QualityReport | undefined
  if (!old || !isPublished(old))
    throw new Error(`Phiếu ${amendsNumber} không còn là bản đang công bố: không thay được.`)
  return { place, old }
}

/** What publication writes beside the report; answers what changes in the report itself. */
export async function publishIn(transaction: Transaction, report: QualityReport): Promise<Partial<QualityReport>> {
  const year = today().slice(0, 4)
  const numbers = doc(db, REPORT_NUMBERS, year)
  // Each year has its own counter document. With `last` at 41 the report gets 42; where the
  // document is still missing, Number(undefined) is NaN, which becomes 0, and the year's first
  // report gets 1.
  const last = Number((await transaction.get(numbers)).data()?.last) || 0
  // This read must stay above the writes below: a Firestore transaction refuses reads after its
  // first write.
  const { place, old } = (await amendedBy(transaction, report)) ?? {}

  const certNumber = numberOfReport(last + 1, year)
  // Nothing of this is written here: the object goes back to `changeReport` through the callback
  // in `publishReport`. An amendment becomes AMENDED instead of PUBLISHED, and the query further
  // down counts both as published.
  const changes: Partial<QualityReport> = {
    status: old ? 'AMENDED' : 'PUBLISHED',
    certNumber,
    publishedAt: thisMoment().toISOString(),
  }
  // The counter rises in the same transaction that hands out the number. Two publications at once
  // cannot share a number, and one that fails uses none up.
  transaction.set(numbers, { last: last + 1 })
  if (place && old) {
    const note = `Được thay bằng bản sửa đổi ${certNumber}`
    // The step is added to the history as this transaction read it, so a step that a colleague
    // added just before is kept.
    const history = [...old.history, reportStep('superseded', note)]
    transaction.update(place, { status: 'SUPERSEDED', amendedBy: report.id, history })
    logWith(transaction, 'superseded', QUALITY_REPORTS, report.amends, { reason: note })
  }
  return changes
}

/**
 * Used by the button below and, straight after approval, by `qrApprove`. The results are read
 * before the transaction starts, since `refuseChanged` compares against the lists held in memory.
 */
export async function publishReport(id: string) {
  if (!me.may('quality.approve')) throw new Error('⛔ Chỉ lãnh đạo phòng (TPKN) hoặc quản trị mới công bố')
  await resultsRead()
  const { certNumber } = await changeReport(
    id,
    { action: 'publish', note: 'Công bố báo cáo' },
    (stored, transaction) => {
      // Checked on the stored report, not on the one on the screen: when two people press the
      // button, the second finds it published and takes no second number.
      if (stored.status !== 'APPROVED') throw new Error('Chỉ công bố được phiếu đã duyệt')
      refuseChanged(stored)
      return publishIn(transaction, stored)
    },
  )
  showToast(`📢 Đã công bố báo cáo ${certNumber}`, 'success')
  // `true` passes over the set of published lots already held, which does not yet know the lots of
  // this report.
  await Promise.all([loadQualityReports(), lockPublishedRows(true)])
}

/** Has the server store the results of a published report's lots once more; answers whether that went well. */
async function publishResultsAgain(id: string, report: QualityReport): Promise<boolean> {
  // A report without lots has nothing to send and counts as done, so it does not appear among the
  // failures.
  if (!report.lotsSnapshot.length) return true
  try {
    const count = await callFunction<number>('publishLotResults', { id })
    console.info('[qualityLotResults] đã công bố', count, report.certNumber || id)
    return true
  } catch (error) {
    // A failure becomes an answer instead of an error, so that one bad report does not end the run
    // over the others.
    console.warn('[qualityLotResults] ghi kết quả công bố lỗi:', (error as Error).message)
    return false
  }
}

/** What the button reads while it works. */
let running = ''
/**
 * `running` is also the lock: while it holds text the button is disabled and a second run returns
 * at once. Saying the empty text opens both again.
 */
const say = (text: string) => {
  running = text
  redraw()
}

async function qlrBackfillPublished() {
  const question = `Đẩy kết quả của TẤT CẢ phiếu đã công bố ra mã QR lô hàng?

Dữ liệu này KHÁCH HÀNG QUÉT MÃ SẼ XEM ĐƯỢC (chỉ tiêu, giới hạn, kết luận, số hiệu phiếu).
Bấm nhiều lần vô hại — ghi đè bản cũ.`
  if (!me.may('quality.compile') || running || !(await showConfirm(question))) return
  say('⏳ Đang chạy...')
  try {
    // Asked of the server itself, not of the local cache, which might lack reports just published
    // by others. Offline this fails and ends in the message below.
    const { docs } = await getDocsFromServer(
      query(collection(db, QUALITY_REPORTS), where('status', 'in', ['PUBLISHED', 'AMENDED'])),
    )
    const reports = docs.map((one) => ({ ...one.data(), id: one.id }) as QualityReport)
    if (!reports.length) return showToast('Chưa có phiếu nào đã công bố', 'warning')
    // Where two reports hold a lot, the later one says what it is.
    reports.sort((one, other) => ((one.publishedAt ?? '') < (other.publishedAt ?? '') ? -1 : 1))
    const failed: string[] = []
    // One at a time, each awaited: the order sorted above counts only if an earlier report is
    // written before a later one.
    for (const [at, report] of reports.entries()) {
      say(`⏳ ${at + 1}/${reports.length}...`)
      if (!(await publishResultsAgain(report.id, report))) failed.push(report.certNumber || report.id)
    }
    // Must name a report just as the loop did when it failed, by its number or else by its id, or
    // failed ones would be counted as done.
    const done = reports.filter((one) => !failed.includes(one.certNumber || one.id))
    const count = done.reduce((sum, { lotsSnapshot }) => sum + lotsSnapshot.length, 0)
    if (done.length) showToast(`✅ Đã đẩy kết quả của ${done.length} phiếu (${count} lô) ra mã QR`, 'success')
    if (failed.length) showToast(`⚠ ${failed.length} phiếu chưa đẩy được: ${failed.join(', ')}`, 'error')
  } catch (error) {
    showToast(`Lỗi chạy bù: ${reasonOf(error)}`, 'error')
  } finally {
    // Runs on every way out, also after the early return for no reports, so the button cannot stay
    // disabled.
    say('')
  }
}

// ---- withdrawing a lot

async function qrWithdrawLot(id: string, pkn: string) {
  if (!me.may('quality.approve')) return showToast('⛔ Chỉ TPKN hoặc admin được rút lô khỏi phiếu đã công bố', 'error')
  const text = `• Lô sẽ mở khoá để sửa lại kết quả.
• Bản PDF đã ký GIỮ NGUYÊN — phiếu sẽ bị đánh dấu cần phát hành bản sửa đổi.
• Kết quả của lô này cũng bị gỡ khỏi mã QR lô hàng.`
  const reason = await askReason(`Rút lô P.KN ${pkn} khỏi phiếu đã công bố.`, {
    text,
    label: 'Lý do rút',
    yes: 'Rút lô',
    danger: true,
  })
  if (reason === null) return
  // Both are set inside the callback and read after it: `key` to ask whether the lot is still
  // locked, `isHeld` to choose between a warning and an error.
  let key = ''
  let isHeld = true
  try {
    const step = { action: 'withdraw_lot', note: `Rút lô P.KN ${pkn} — ${reason}`, reason, metadata: { pkn } }
    await changeReport(id, step, (stored) => {
      if (!isPublished(stored)) throw new Error('Phiếu này không còn là bản đang công bố')
      // Compared as text, so 57 and "57" are the same lot. An entry that is already withdrawn does
      // not count as held.
      isHeld = stored.lotsSnapshot.some((lot) => String(lot.pkn) === String(pkn) && !lot.withdrawn)
      if (!isHeld) throw new Error('Lô này không có trong phiếu (hoặc đã rút rồi)')
      key = reportedKey(stored, { pkn })
      const { id: withdrawnBy, name: withdrawnByName } = actor()
      const now = thisMoment().toISOString()
      const marks = { withdrawn: true, withdrawnAt: now, withdrawnBy, withdrawnByName, withdrawnReason: reason }
      // The lot is marked, not removed, so the report still shows what was signed. Entries
      // withdrawn earlier under the same number keep their own reason and date.
      const lotsSnapshot = stored.lotsSnapshot.map((lot) =>
        String(lot.pkn) === String(pkn) && !lot.withdrawn ? { ...lot, ...marks } : lot,
      )
      return { lotsSnapshot, needsAmendment: true, updatedAt: now }
    })
  } catch (error) {
    return isHeld ? showToast(`Lỗi rút lô: ${reasonOf(error)}`, 'error') : showToast(reasonOf(error), 'warning')
  }
  // Both must be finished before the next check: `isLotPublished` looks in the set that this
  // reload fills.
  await Promise.all([lockPublishedRows(true), loadQualityReports()])
  if (isLotPublished(key))
    showToast(`Đã rút lô ${pkn}, nhưng lô còn nằm trong một phiếu đã công bố khác nên vẫn bị khoá.`, 'warning')
  else showToast(`✅ Đã rút lô ${pkn} — nay sửa được. Nhớ phát hành bản sửa đổi sau khi sửa xong.`, 'success')
  await openQReportDetail(id)
}

// ---- their buttons

reportActions.push((report) =>
  report.status === 'APPROVED' && me.may('quality.approve')
    ? busyButton('📢 Công bố', () => publishReport(report.id), { busy: 'Đang công bố…' })
    : nothing,
)
reportedLotActions.push((report, lot) =>
  isPublished(report) && !lot.withdrawn && me.may('quality.approve')
    ? button('Rút lô khỏi phiếu', () => qrWithdrawLot(report.id, lot.pkn), {
        look: 'btn btn-outline-danger btn-sm text-nowrap',
      })
    : nothing,
)
// A function, not a finished button, so each drawing reads `running` afresh and shows the
// progress.
reportButtons.push(() =>
  button(running || '🧪 Công bố lại kết quả ra QR', () => void qlrBackfillPublished(), { disabled: !!running }),
)

publish({ qlrBackfillPublished, qrWithdrawLot, _qlrPublishForReport: publishResultsAgain })
