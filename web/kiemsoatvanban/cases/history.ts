// Filed cases with their rounds, and all stored analyses; any of them comes back onto the results tab.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { dataTable } from '#components/tables/data-table'
import { busyButton } from '#components/busy-button'
import { type Dialog, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { goToTab } from '#components/page/frame'
import { failure, redraw, skeleton } from '#components/screens'
import { showToast } from '#components/toast'
import { page } from '#kiemsoatvanban/page'
import { displayResults } from '#kiemsoatvanban/results/display'
import { showCustomConfirm } from '#kiemsoatvanban/ui'
import {
  ASSESSMENT_CASES,
  type AssessmentCase,
  DOCUMENT_ANALYSES,
  type Round,
  ROUNDS,
  type StoredAnalysis,
} from '#records/assessments'
import { showDayTime } from '#utils/dates'
import {
  collection,
  db,
  deleteDoc,
  doc,
  getDocFromServer,
  getDocsFromServer,
  runTransaction,
  serverTimestamp,
} from '#utils/db'
import { later } from '#utils/modules'
import { showComparisonBanner } from './banner'
import { mayApproveCase } from './core/approval'
import { titleOf } from './core/round'
import { type AnalysisRow, type CaseRow, NEWEST, readAnalyses, readCases, readRounds, type RoundRow } from './read'
import { offerFiling } from './save'

/**
 * The dynamic import loads that module when the function is first needed, not together with this
 * one.
 */
const { loadRevisionHistory } = later(() => import('#kiemsoatvanban/revisions/history'), 'loadRevisionHistory')

/**
 * Used for the badges in the table, while LOOKS holds the full class names for the dialog. A new
 * status needs an entry in both.
 */
const STATUSES: Record<AssessmentCase['status'], { label: string; cls: string }> = {
  in_progress: { label: 'Đang hoàn thiện', cls: 'info' },
  pending_approval: { label: '⏳ Chờ duyệt', cls: 'warn' },
  approved: { label: '✅ Đạt chuẩn', cls: 'ok' },
}
const LOOKS = { in_progress: 'k-st info', pending_approval: 'k-st warn', approved: 'k-st ok' }

/**
 * The check of me.id comes first because a record without an owner would otherwise match a person
 * without an id: undefined equals undefined.
 */
const mayDelete = (owner: string | undefined) => me.writes && (me.isAdmin || (!!me.id && owner === me.id))
/** What was approved once, only the administrators delete. */
const mayDeleteCase = ({ createdBy, approvedBy }: Pick<AssessmentCase, 'createdBy' | 'approvedBy'>) =>
  mayDelete(createdBy) && (me.isAdmin || !approvedBy)
/**
 * A score of 0 shows as "0/100"; null and undefined show as "--/100".
 */
const points = (score: number | null | undefined) => `${score ?? '--'}/100`

const cases = dataTable<CaseRow>({
  stack: true,
  emptyIcon: '🗂️',
  emptyText: 'Chưa có hồ sơ nào',
  onRowClick: ({ id }) => openCaseDetail(id),
  columns: [
    { key: 'caseName', header: 'Hồ sơ', bold: true, format: (_, row) => titleOf(row) },
    { key: 'status', header: 'Trạng thái', type: 'badge', badgeMap: STATUSES },
    { key: 'latestScore', header: 'Điểm', format: points },
    { key: 'totalRounds', header: 'Số lượt', type: 'number' },
    { key: 'createdByName', header: 'Người lập' },
    { key: 'updatedAt', header: 'Cập nhật', format: showDayTime },
    {
      key: 'id',
      type: 'actions',
      actions: [
        { icon: '📂 Mở', title: 'Xem các lượt đánh giá', onClick: ({ id }) => openCaseDetail(id) },
        {
          icon: '🗑️',
          cls: 'delete',
          title: 'Xóa hồ sơ',
          visible: mayDeleteCase,
          onClick: (row) => deleteCase(row.id, titleOf(row)),
        },
      ],
    },
  ],
})

const analyses = dataTable<AnalysisRow>({
  stack: true,
  emptyIcon: '📋',
  emptyText: 'Chưa có phân tích nào',
  onRowClick: ({ id }) => loadLegacyItem(id),
  columns: [
    { key: 'fileName', header: 'Văn bản', bold: true },
    { key: 'score', header: 'Điểm', format: points },
    { key: 'analyzedByName', header: 'Người phân tích' },
    { key: 'analyzedAt', header: 'Ngày', format: showDayTime },
    {
      key: 'id',
      type: 'actions',
      actions: [
        { icon: '📋 Xem', title: 'Xem lại kết quả', onClick: ({ id }) => loadLegacyItem(id) },
        {
          icon: '🗑️',
          cls: 'delete',
          title: 'Xóa phân tích',
          // A stored analysis has no approval, so unlike a case it depends on its owner alone, or
          // on an administrator.
          visible: ({ analyzedBy }) => mayDelete(analyzedBy),
          onClick: ({ id, fileName }) => deleteLegacyItem(id, fileName),
        },
      ],
    },
  ],
})

/** The newest; older ones when somebody asks for them, as the table's search knows only what was read. */
function newestFirst<Row>(
  list: { load: (read: () => Promise<readonly Row[]>) => Promise<void>; view: () => unknown },
  read: (most: number) => Promise<Row[]>,
) {
  // Both values live in the closure, so cases and analyses each have a limit of their own, which
  // stays raised when the list is loaded again.
  let most = NEWEST
  let areMore = false
  const load = () =>
    list.load(async () => {
      const rows = await read(most)
      // A full read suggests that more exist. If the number of records equals the limit exactly,
      // the button appears once too often; the next read then comes back short and removes it.
      areMore = rows.length === most
      return rows
    })
  const older = () => {
    // Reads everything again from the newest on, with a limit 20 times as high; after two clicks
    // that is 20 × 20 = 400 times NEWEST.
    most *= 20
    return load()
  }
  const look = { look: 'btn btn-outline-secondary mb-3', busy: 'Đang tải…' }
  return { load, view: () => [list.view(), areMore ? busyButton('Xem cũ hơn', older, look) : nothing] }
}
const caseList = newestFirst(cases, readCases)
const analysisList = newestFirst(analyses, readAnalyses)

export const open = () => loadHistory()

/**
 * The revision history is started but not awaited, so a slow load there does not hold up the two
 * lists, which are read side by side.
 */
export async function loadHistory() {
  void loadRevisionHistory()
  await Promise.all([caseList.load(), analysisList.load()])
}

export const view = () =>
  html`<section aria-labelledby="casesTitle">
      <h2 class="h6" id="casesTitle">🗂️ Hồ sơ đánh giá</h2>
      ${caseList.view()}
    </section>
    <section aria-labelledby="analysesTitle">
      <h2 class="h6" id="analysesTitle">📋 Các lần phân tích</h2>
      ${analysisList.view()}
    </section>
    <section id="revisionHistory"></section>`

// ---- one case

interface Opened {
  id: string
  /**
   * Unset until the first read has succeeded; the title and the approval check both allow for
   * that.
   */
  record?: AssessmentCase
  rounds: RoundRow[]
  state: 'loading' | 'failed' | 'ready'
  /**
   * Kept so that loading a round or deleting the case can close the dialog from outside.
   */
  dialog: Dialog
}
/**
 * The case whose dialog is open, or undefined. The closed callback of the dialog clears it.
 */
let opened: Opened | undefined

export async function openCaseDetail(id: string) {
  // For the case already open nothing is reset: the old content stays visible while it is read
  // again. Approval relies on this to refresh the dialog in place.
  if (opened?.id !== id) {
    // The old dialog is closed before the new entry is set, because its closed callback clears
    // opened and would otherwise wipe out the new one.
    opened?.dialog.close()
    const dialog = openDialog({
      id: 'caseDetail',
      size: 'lg',
      guard: false,
      // A getter, since the name of the case is not known until the record has arrived; a plain
      // value would stay at the general title.
      get title() {
        return opened?.record ? `🗂️ ${titleOf(opened.record)}` : '🗂️ Hồ sơ đánh giá'
      },
      body: caseBody,
      closed: () => (opened = undefined),
    })
    opened = { id, rounds: [], state: 'loading', dialog }
  }
  // The answer is written to this object even if another case has been opened meanwhile. A late
  // read thus cannot put its rounds under the wrong heading.
  const mine = opened!
  redraw()
  try {
    // Both are read from the server, not from a local copy, since others may have filed a round or
    // approved in the meantime.
    const [stored, rounds] = await Promise.all([getDocFromServer(doc(db, `${ASSESSMENT_CASES}/${id}`)), readRounds(id)])
    if (!stored.exists()) throw new Error('Hồ sơ không tồn tại')
    Object.assign(mine, { record: stored.data(), rounds, state: 'ready' })
  } catch (error) {
    console.error(error)
    // A record from an earlier read stays in place, but caseBody looks at the state first and
    // offers a retry instead.
    mine.state = 'failed'
  }
  redraw()
}

function caseBody() {
  if (!opened || opened.state === 'loading') return skeleton()
  const { id, record, rounds, state } = opened
  if (state === 'failed' || !record)
    return failure('Không tải được hồ sơ.', 'Kiểm tra mạng rồi thử lại.', () => void openCaseDetail(id))
  const { status, latestScore, createdBy, createdByName, createdAt, approvedAt } = record
  // A status that is in neither table is shown as its raw value in a plain style instead of
  // breaking the dialog.
  return html`<dl class="k-facts mb-3">
      <dt>Trạng thái</dt>
      <dd><span class=${LOOKS[status] ?? 'k-st'}>${STATUSES[status]?.label ?? status}</span></dd>
      <dt>Điểm mới nhất</dt>
      <dd>${points(latestScore)}</dd>
      <dt>Người lập</dt>
      <dd>${createdByName} · ${showDayTime(createdAt)}</dd>
      ${
        status === 'approved'
          ? html`<dt>Duyệt đạt chuẩn</dt>
              <dd>${showDayTime(approvedAt ?? null)}</dd>`
          : nothing
      }
    </dl>
    <div class="k-bar mb-3">
      ${
        status === 'approved'
          ? nothing
          : mayApproveCase(me.may, createdBy === me.id)
            ? busyButton('✅ Đánh dấu đạt chuẩn', () => approveCaseStatus(id), { busy: 'Đang duyệt…' })
            : 'Trưởng đơn vị (không phải người lập) hoặc quản trị viên đánh dấu đạt chuẩn.'
      }
      ${mayDeleteCase(record) ? button('🗑️ Xóa hồ sơ', () => deleteCase(id, titleOf(record))) : nothing}
    </div>
    <ul class="list-group">
      ${rounds.map((round) => roundLine(id, round))}
    </ul>`
}

function roundLine(caseId: string, round: RoundRow) {
  const { roundNumber, score, failCount, warningCount, passCount, analyzedByName, analyzedAt, diff, fileName } = round
  // The type check leaves out both null, an unscored comparison, and a round without a diff. A
  // delta of 20 gives " (+20)", -5 gives " (-5)" and 0 gives " (0)".
  const delta = typeof diff?.scoreDelta === 'number' ? ` (${diff.scoreDelta > 0 ? '+' : ''}${diff.scoreDelta})` : ''
  return html`<li class="list-group-item d-flex flex-wrap gap-2 align-items-center">
    <div class="flex-fill">
      <strong>Lượt ${roundNumber}: ${points(score)}${delta}</strong>
      <div>❌ ${failCount} · ⚠️ ${warningCount} · ✅ ${passCount}</div>
      <small class="text-secondary">${fileName} · ${analyzedByName} · ${showDayTime(analyzedAt)}</small>
    </div>
    ${button('📋 Xem kết quả', () => loadRoundResult(caseId, round.id))}
  </li>`
}

// ---- back onto the results tab

async function bringBack(stored: Pick<StoredAnalysis, 'aiAnalysis' | 'fileName' | 'extractedText'>) {
  // The page gets the analysis and its document before the results are drawn, so both belong
  // together. For a round the text is just the beginning that was kept, at most 3000 characters,
  // and an absent one becomes empty.
  page.currentAnalysis = stored.aiAnalysis
  page.analysedDocument = { fileName: stored.fileName, text: stored.extractedText ?? '' }
  displayResults(stored.aiAnalysis)
  opened?.dialog.close()
  await goToTab('results')
}

/**
 * Takes the opening words first and the error second, so each catch below logs and reports in the
 * same way.
 */
const failed = (what: string) => (error: unknown) => {
  console.error(error)
  showToast(`${what}: ${reasonOf(error)}`, 'error')
}

export async function loadRoundResult(caseId: string, roundId: string) {
  try {
    const stored = await getDocFromServer(doc(db, `${ASSESSMENT_CASES}/${caseId}/${ROUNDS}/${roundId}`))
    const round = stored.data() as Round | undefined
    if (!round) return showToast('Không tìm thấy lượt đánh giá', 'error')
    // Without a stored analysis there is nothing to show, and the page is left exactly as it was,
    // as it is also after a round that was not found.
    if (!round.aiAnalysis) return
    // The round comes from this case, so the page points to it again. The banner is emptied,
    // because it may still compare two other rounds.
    page.currentCaseId = caseId
    showComparisonBanner()
    offerFiling(false)
    // Awaited inside the try, so an error while drawing or changing tabs is reported too.
    await bringBack(round)
  } catch (error) {
    failed('Lỗi')(error)
  }
}

export async function loadLegacyItem(id: string) {
  try {
    const stored = (await getDocFromServer(doc(db, `${DOCUMENT_ANALYSES}/${id}`))).data() as StoredAnalysis | undefined
    if (!stored) return showToast('Không tìm thấy', 'error')
    if (!stored.aiAnalysis) return
    // A stored analysis stands outside any case, so the link to one opened before is cut.
    page.currentCaseId = null
    await bringBack(stored)
  } catch (error) {
    failed('Lỗi')(error)
  }
}

// ---- approval and deletion

/** Only what the person has seen is approved: a round filed meanwhile is shown first. */
export async function approveCaseStatus(id: string) {
  const ref = doc(db, `${ASSESSMENT_CASES}/${id}`)
  // The number of rounds in the open dialog stands for what the person has seen. If the dialog
  // shows another case or has not loaded, it is undefined and the comparison below is skipped.
  const seen = opened?.id === id ? opened.record?.totalRounds : undefined
  try {
    // Check and update share a transaction: if a round is filed between the two, it runs again
    // with the new number instead of approving unseen.
    const approved = await runTransaction(db, async (transaction) => {
      const stored = await transaction.get(ref)
      if (!stored.exists()) throw new Error('Hồ sơ không tồn tại')
      // With 3 rounds seen and 4 stored, this returns false and nothing is written.
      if (seen !== undefined && stored.get('totalRounds') !== seen) return false
      // The time is set by the server, so a wrong clock on the device does not matter.
      transaction.update(ref, { status: 'approved', approvedAt: serverTimestamp(), approvedBy: me.id })
      return true
    })
    if (approved) showToast('Đã đánh dấu đạt chuẩn', 'success')
    else showToast('Hồ sơ vừa có lượt đánh giá mới, hãy xem lại trước khi duyệt', 'warning')
    // Runs after a refusal as well: the dialog then shows the new round and remembers its number,
    // and a second click can approve.
    await openCaseDetail(id)
    void caseList.load()
  } catch (error) {
    failed('Lỗi')(error)
  }
}

export async function deleteCase(id: string, caseName: string) {
  const sure = await showCustomConfirm({
    title: 'Xóa hồ sơ',
    icon: '🗑️',
    message: `Xóa hồ sơ "${caseName}" cùng tất cả các lượt đánh giá?\n\nHành động này không thể hoàn tác.`,
    confirmText: 'Xóa',
    cancelText: 'Hủy',
    danger: true,
  })
  if (!sure) return
  const ref = doc(db, `${ASSESSMENT_CASES}/${id}`)
  try {
    // Deleting a case leaves its rounds behind, so they are listed for deletion one by one. This
    // happens outside the transaction, which on the client reads single records, not collections.
    const rounds = await getDocsFromServer(collection(ref, ROUNDS))
    await runTransaction(db, async (transaction) => {
      // The read has to come before the deletions, as a transaction allows no read after a write.
      // A case already gone counts as 0 rounds.
      const total = ((await transaction.get(ref)).data() as AssessmentCase | undefined)?.totalRounds ?? 0
      const ids = new Set(rounds.docs.map((round) => round.id))
      // Round ids are their numbers as strings. If 1 and 2 were listed but the total is now 3, the
      // 3 is added; the set drops duplicates, and deleting an id that does not exist is no error.
      for (let number = 1; number <= total; number++) ids.add(String(number)) // also one filed this moment
      for (const round of ids) transaction.delete(doc(ref, ROUNDS, round))
      transaction.delete(ref)
    })
    // Otherwise the page would go on pointing to a case that no longer exists.
    if (page.currentCaseId === id) page.currentCaseId = null
    // Closing also clears opened through the callback, so no later redraw shows the deleted case.
    if (opened?.id === id) opened.dialog.close()
    showToast(`Đã xóa hồ sơ "${caseName}"`, 'success')
    await loadHistory()
  } catch (error) {
    failed('Lỗi xóa')(error)
  }
}

/**
 * One record without rounds below it, so a plain deletion is enough and no transaction is needed.
 * Declining the question leaves everything as it is.
 */
export async function deleteLegacyItem(id: string, fileName: string) {
  const sure = await showCustomConfirm({
    title: 'Xóa phân tích',
    icon: '🗑️',
    message: `Xóa kết quả phân tích của "${fileName}"?`,
    confirmText: 'Xóa',
    cancelText: 'Hủy',
    danger: true,
  })
  if (!sure) return
  try {
    await deleteDoc(doc(db, `${DOCUMENT_ANALYSES}/${id}`))
    showToast('Đã xóa', 'success')
    await loadHistory()
  } catch (error) {
    failed('Lỗi xóa')(error)
  }
}
