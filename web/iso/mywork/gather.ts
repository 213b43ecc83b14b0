// Everything that waits for the signed-in person, from the page's lists.
import { goToTab } from '#components/page/frame'
import { redraw } from '#components/screens'
import { unsentKey } from '#iso/audits/core/audits'
import { calcNextReview } from '#iso/documents/core/review-day'
import { isDrafter, turnOf } from '#iso/documents/core/workflow'
import { unreadDocs } from '#iso/documents/reading'
import { inRevision } from '#iso/documents/core/revision'
import { labStatus } from '#iso/laboratory/status'
import { getDeptName, getPersonName } from '#iso/names'
import { AFTER, BEFORE } from '#iso/notifications'
import { deadlineOf, isLaboratory, statusOf, turnOfNcr } from '#iso/nonconformities/core/register'
import { openAuditExecute, openDispositionModal, openDocDetail, openLabStatus, openNCRModal } from '#iso/operations'
import {
  allAuditPlans,
  allDepartments,
  allDocs,
  allNCRs,
  allPersonnel,
  allReadAcks,
  allRecords,
  isOwner,
  loaded,
  personOf,
  isIsoAdmin,
} from '#iso/page'
import { STANDARD_LABELS } from '#iso/constants'
import { keptUntil } from '#iso/records/core/retention'
import type { IsoDocument } from '#records/iso-documents'
import { cannotActNote } from '#records/personnel'
import { addDays, showDay, today } from '#utils/dates'
import { deviceText } from '#utils/device-store'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { cachedResultInTurns } from '#utils/lists/reckoned'
import { daysTo, type DueTag, dueTag } from './core/due'

/**
 * One row of the screen. `days` only orders rows and `due` is what is shown; a row without `sort`
 * counts as 0, and one without `days` comes after its equals that have them. `run` is called by
 * the row's button.
 */
export interface WorkItem {
  icon: string
  color: string
  label: string
  code?: string
  title?: string
  meta?: (string | undefined)[]
  due?: DueTag
  days?: number
  /** 0: waits for the person's decision; 1: returned; 2: review due; 3: not sent yet. */
  sort?: number
  btn: string
  run: () => unknown
}
/**
 * The keys are also those of the sections on the tab, and `countOf` adds up every list, so one
 * document can count twice: an overdue one is a row in `act` for its owner and another in `admin`
 * if the owner is an administrator.
 */
export type Work = Record<'act' | 'read' | 'ncr' | 'audit' | 'rec' | 'admin' | 'lab', WorkItem[]>

const [INFO, OK, WARN, BAD, IDLE] = ['info', 'ok', 'warn', 'bad', 'idle'].map((look) => `var(--k-${look})`) as [
  string,
  string,
  string,
  string,
  string,
]
/** Days before its periodic review at which a document's owner hears of it. */
const REVIEW_DAYS = 30

/**
 * Has no entry for `closed`: `ofNonconformities` skips those before it looks up a label here.
 */
const NCR_TASKS = {
  open: 'Phân tích nguyên nhân, lập hành động khắc phục',
  corrective_action: 'Đang khắc phục',
  verifying: 'Chờ xác minh hiệu lực',
}

/** Thousands of documents, at every change of one: that one is another object then. */
const reviews = new WeakMap<IsoDocument, string>()
/**
 * Remembered by object, not by id: a document changed in place would keep its old review day,
 * while a replaced one is reckoned afresh.
 */
function reviewOf(document: IsoDocument) {
  let known = reviews.get(document)
  if (known === undefined)
    reviews.set(document, (known = calcNextReview(document.effectiveDate, document.reviewCycleMonths)))
  return known
}

/** Nobody else would hear of it: the person has left, or has no account. */
const waitsInVain = (uid: string | undefined) => isIsoAdmin() && !!uid && !!cannotActNote(personOf(uid))
/**
 * Gives no `meta` or `run`: whoever spreads it adds them. Spread after other fields, its icon,
 * colour, label and button win.
 */
const IN_VAIN = { icon: '🙋', color: WARN, label: 'Chờ người không còn xử lý được', btn: 'Mở' }

/**
 * Adds at most one row for the step the document stands at, then, independently of it, the
 * administrators' row for a turn taken by nobody, and last the rows for a periodic review. `day`
 * and `soon` are ISO dates as texts; `revised` answers whether a revision of the document is under
 * way.
 */
function ofDocument(
  document: IsoDocument,
  work: Work,
  day: string,
  soon: string,
  revised: ReturnType<typeof inRevision>,
) {
  const { id, docCode: code, title, status, pendingFor, currentVersion, revisionOfDocId, returnedFor } = document
  // The fields come last, so a caller can replace the code, title or `run` set here.
  const item = (fields: Pick<WorkItem, 'icon' | 'color' | 'label' | 'btn'> & Partial<WorkItem>): WorkItem => ({
    code,
    title,
    run: () => openDocDetail(id),
    ...fields,
  })
  const revision = revisionOfDocId ? `Bản soát xét lần ${currentVersion}` : ''
  const { act, admin } = work
  if (status === 'review' && pendingFor === me.id) {
    const drafter = `Người soạn: ${getPersonName(document.drafterUid || document.createdBy)}`
    act.push(
      item({ icon: '👀', color: INFO, label: 'Chờ bạn xem xét', meta: [drafter, revision], sort: 0, btn: 'Xem xét' }),
    )
  } else if (status === 'approved' && pendingFor === me.id) {
    const meta = [`Đã xem xét: ${getPersonName(document.reviewerUid)}`, revision]
    act.push(item({ icon: '✅', color: OK, label: 'Chờ bạn phê duyệt', meta, sort: 0, btn: 'Phê duyệt' }))
  } else if (status === 'rejected' && isDrafter(document, me.id)) {
    const meta = [returnedFor ? `Lý do: ${returnedFor}` : '', revision]
    act.push(item({ icon: '↩️', color: BAD, label: 'Bị trả về — sửa rồi gửi lại', meta, sort: 1, btn: 'Sửa' }))
  } else if (status === 'draft' && isDrafter(document, me.id))
    act.push(item({ icon: '📝', color: IDLE, label: 'Nháp chưa gửi xem xét', meta: [revision], sort: 3, btn: 'Mở' }))
  // Stands outside the chain above, since the turn may be that of somebody other than the
  // signed-in person.
  if (waitsInVain(turnOf(document))) admin.push(item({ ...IN_VAIN, meta: [getPersonName(turnOf(document)), revision] }))
  if (status !== 'active' || !(document.owner === me.id || isIsoAdmin())) return
  const review = reviewOf(document)
  // ISO dates sort as texts in the order of days. For 2026-12-31 `soon` is 2027-01-30: a review on
  // 2027-01-10 goes on, one on 2027-02-01 ends here.
  if (review > soon) return // most of thousands: as texts, which need no reckoning
  const days = daysTo(review, day)
  // An empty text sorts before every date and so passes the comparison above; a review from which
  // no number of days can be had ends here.
  if (days === undefined) return
  // A revision under way silences the reminder to the owner, but not the administrators' row
  // below.
  if (document.owner === me.id && !revised.has(id))
    act.push(
      item({
        icon: '🔁',
        color: WARN,
        label: 'Tới hạn soát xét định kỳ',
        meta: [`Lần soát xét hiện tại: ${currentVersion || '—'}`],
        due: dueTag(days, 'Hạn rà lại'),
        days,
        sort: 2,
        btn: 'Mở',
      }),
    )
  // From the day after the review day; on the day itself `days` is 0. The row is written out
  // instead of made by `item`, whose spread would run the getters at once.
  if (isIsoAdmin() && days < 0)
    admin.push({
      icon: '⏰',
      color: BAD,
      label: 'Tài liệu quá hạn soát xét',
      code,
      title,
      // Of thousands the screen shows twenty.
      get meta() {
        return [`Chủ tài liệu: ${getPersonName(document.owner) || '—'}`]
      },
      // The sorting in `gather` reads `days` and not this text, so rows that are never drawn never
      // make it.
      get due() {
        return dueTag(days)
      },
      days,
      btn: 'Mở',
      run: () => openDocDetail(id),
    })
}

function* ofRecords({ rec, admin }: Work, day: string) {
  // Walks a copy: the list may change while the generator is paused, which would shift the
  // positions under the loop.
  for (const [at, record] of [...allRecords].entries()) {
    // Pauses at 0, 50, 100 and so on, thus also once before the first row.
    if (at % BATCH_SIZE === 0) yield
    const { id, status, recordCode: code, title, filledBy, createdBy, dispositionReason } = record
    if (status === 'disposed') continue
    if (status === 'pending_disposal') {
      if (isIsoAdmin())
        admin.push({
          icon: '📋',
          color: WARN,
          label: 'Đề xuất thanh lý chờ duyệt',
          code,
          title,
          meta: [dispositionReason ?? ''],
          btn: 'Duyệt',
          run: () => openDispositionModal(id, 'approve'),
        })
      // A record proposed for disposal is no longer announced to who filled it in, whether or not
      // the reader is an administrator.
      continue
    }
    if (filledBy !== me.id && createdBy !== me.id) continue
    const days = daysTo(keptUntil(record), day)
    // Both ends belong to the window: a record `BEFORE` days ahead or `AFTER` days past its end is
    // still shown, one day further is not.
    if (days === undefined || days > BEFORE || days < -AFTER) continue
    rec.push({
      icon: '🗂️',
      color: days < 0 ? BAD : WARN,
      label: days < 0 ? 'Hồ sơ đã hết hạn lưu — đề xuất thanh lý' : 'Hồ sơ sắp hết hạn lưu',
      code,
      title,
      due: dueTag(days, 'Hết hạn lưu'),
      days,
      btn: 'Xem',
      run: () => goToTab('records'),
    })
  }
}

function ofNonconformities({ ncr, admin }: Work, day: string) {
  for (const one of allNCRs) {
    const status = statusOf(one)
    if (status === 'closed') continue
    const days = daysTo(deadlineOf(one), day)
    // Shared by the administrators' row and the person's own, which both add their look, label and
    // button.
    const item = {
      code: one.ncrCode,
      title: (one.description ?? '').split('\n')[0],
      due: dueTag(days, status === 'verifying' ? 'Hạn kiểm lại' : undefined),
      days,
      run: () => openNCRModal(one.id),
    }
    const turn = turnOfNcr(one)
    // The laboratory's are left out of the administrators' list only; the person whose turn it is
    // still gets them below.
    if (!isLaboratory(one) && waitsInVain(turn)) admin.push({ ...item, ...IN_VAIN, meta: [getPersonName(turn)] })
    // Without an id nothing is anybody's: otherwise an empty id could equal the empty turn of a
    // nonconformity without an assignee.
    if (!me.id || turn !== me.id) continue
    ncr.push({
      ...item,
      icon: '⚠️',
      color: one.severity === 'major' ? BAD : WARN,
      label: NCR_TASKS[status],
      meta: [one.clause && `Điều khoản ${one.clause}`],
      btn: 'Mở',
    })
  }
}

/**
 * Also read for the key of `myWork`, so both must agree on which plans are the person's.
 */
const myAudits = () =>
  allAuditPlans.filter(({ status, auditorUid }) => status !== 'completed' && !!me.id && auditorUid === me.id)
/**
 * Looks on this device, under a key of person and plan: answers left on another device are not
 * noticed.
 */
const holdsAnswers = ({ id }: { id: string }) => !!deviceText(unsentKey(me.id, id))

function ofAudits({ audit, admin }: Work, day: string) {
  for (const { name, status, auditorUid, plannedDate } of allAuditPlans)
    if (status !== 'completed' && waitsInVain(auditorUid))
      admin.push({
        ...IN_VAIN,
        title: name,
        meta: [getPersonName(auditorUid), `Ngày ${showDay(plannedDate)}`],
        run: () => goToTab('audit'),
      })
  for (const plan of myAudits()) {
    const { id, name, status, plannedDate, standard = '', department } = plan
    const days = daysTo(plannedDate, day)
    // Unsent answers outrank the plan's status, in colour as well as in label.
    const unsent = holdsAnswers(plan)
    audit.push({
      icon: '🔍',
      color: unsent ? BAD : INFO,
      label: unsent
        ? 'Còn câu trả lời chưa gửi từ máy này — mở để gửi'
        : status === 'in_progress'
          ? 'Đang đánh giá, chưa hoàn tất'
          : 'Đánh giá nội bộ theo kế hoạch',
      title: name,
      meta: [STANDARD_LABELS[standard] ?? standard, getDeptName(department), `Ngày ${showDay(plannedDate)}`],
      due: dueTag(days, 'Ngày đánh giá'),
      days,
      btn: 'Thực hiện',
      run: () => openAuditExecute(id),
    })
  }
}

/** Documents to confirm; "read all" confirms exactly these. */
const _mwUnreadIds: string[] = []

/** So many rows are looked at before the page may answer the person's hand. */
const BATCH_SIZE = 50

/**
 * Each `yield` is a point where the caller may pause; the finished work is the return value, so no
 * half-filled lists are handed out. Only documents and records are cut into batches, the other
 * lists run through in one go.
 */
function* gather(day: string): Generator<void, Work> {
  const work: Work = { act: [], read: [], ncr: [], audit: [], rec: [], admin: [], lab: [] }
  // Reckoned once for all documents, rather than searched for again at each of them.
  const revised = inRevision(allDocs)
  const soon = addDays(day, REVIEW_DAYS)
  for (const [at, document] of [...allDocs].entries()) {
    if (at % BATCH_SIZE === 0) yield
    ofDocument(document, work, day, soon, revised)
  }
  yield
  const unread = unreadDocs()
  // Emptied and refilled in place: the array itself is published, and a new one would leave its
  // readers with the old ids.
  _mwUnreadIds.splice(0, Infinity, ...unread.map(({ id }) => id))
  work.read = unread.map(({ id, docCode: code, title, currentVersion, effectiveDate }) => ({
    icon: '📖',
    color: INFO,
    label: 'Cần đọc và xác nhận',
    code,
    title,
    get meta() {
      return [`Lần soát xét ${currentVersion || 0}`, `Hiệu lực ${showDay(effectiveDate)}`]
    },
    btn: 'Đọc',
    run: () => openDocDetail(id),
  }))
  yield* ofRecords(work, day)
  ofNonconformities(work, day)
  ofAudits(work, day)
  // Gives no rows until the laboratory's status is there; `labStatus()` in the key of `myWork`
  // makes the list be reckoned again then.
  if (isOwner())
    work.lab = (labStatus()?.items ?? []).map(({ label, n, sub, list = [] }) => ({
      icon: '🔬',
      color: WARN,
      label,
      title: n ? `${n} mục` : '',
      meta: [sub, list.slice(0, 5).join(', ') + (list.length > 5 ? '…' : '')],
      btn: 'Xem',
      run: () => openLabStatus(),
    }))
  // Two rows without `days` give Infinity minus Infinity, which is NaN; the final 0 makes that a
  // tie, and the stable sort leaves them as they were added.
  for (const items of Object.values(work))
    items.sort((a, b) => (a.sort ?? 0) - (b.sort ?? 0) || (a.days ?? Infinity) - (b.days ?? Infinity) || 0)
  return work
}

/**
 * Runs through all pauses without waiting, for callers who need the answer at once; with long
 * lists it holds up the page, which `myWork` avoids.
 */
export function gatherMyWork(day = today()): Work {
  const steps = gather(day)
  for (;;) {
    const { done, value } = steps.next()
    if (done) return value
  }
}

/** The same, reckoned once for the screen and the figure on its tab. Unknown while thousands of rows are still looked through. */
export const myWork = cachedResultInTurns(
  [allDocs, allReadAcks, allRecords, allNCRs, allAuditPlans, allPersonnel, allDepartments],
  () => {
    const who = [me.record, isIsoAdmin(), isOwner(), !me.writes]
    // Whatever alters the rows without altering one of the lists above has to be in this key, or
    // old rows would stay: the date after midnight, the person's rights, a list that has arrived,
    // answers kept on the device.
    return [today(), ...who, loaded.size, labStatus(), ...myAudits().map(holdsAnswers)]
  },
  () => gather(today()),
  redraw,
)
/**
 * Gives 0 for unknown work as well as for none; a caller has to look at `work` itself to tell them
 * apart.
 */
export const countOf = (work: Work | undefined) =>
  Object.values(work ?? {}).reduce((sum, { length }) => sum + length, 0)

publish({ gatherMyWork, _mwUnreadIds })
