// The year's figures for the management review, and how they stand in its sheet.
import { reviewDaysLeft } from '#iso/documents/core/review-day'
import { isNcrOverdue, openNcrs } from '#iso/nonconformities/core/register'
import { recordStatus } from '#iso/records/core/retention'
import type { AuditPlan, Nonconformity, Result } from '#records/iso-audits'
import type { IsoDocument } from '#records/iso-documents'
import type { IsoRecord } from '#records/iso-records'
import { dayOf, type StoredDate } from '#utils/dates'
import { rightNow } from '#utils/server/server-clock'

/**
 * What the review is reckoned from. The two functions are handed in, so the counting itself needs
 * to know nothing about readers or personnel.
 */
export interface ReviewSources {
  docs: readonly IsoDocument[]
  plans: readonly AuditPlan[]
  ncrs: readonly Nonconformity[]
  records: readonly IsoRecord[]
  /** The share of a document's readers who have confirmed it; null where that is not known or nobody must. */
  readPercent: (doc: IsoDocument) => number | null
  /** Somebody who can look after it, not one who has left. */
  hasOwner: (doc: IsoDocument) => boolean
}

/** '' for none. */
const yearOf = (value: StoredDate) =>
  (typeof value === 'object' && value ? dayOf(value) : String(value ?? '')).slice(0, 4)

const count = <Row>(rows: readonly Row[], test: (row: Row) => unknown) => rows.filter(test).length

/** So many rows are looked at before the page may answer the person's hand. */
const BATCH_SIZE = 50

/** The figures step by step. */
export function* countReview(wanted: string | number, sources: ReviewSources, day: string) {
  // Each yield is a bare pause without a value; the figures come as the return value of the last
  // step. A caller can therefore let the page breathe between steps or run straight through, as
  // reviewFigures does.
  const { docs, ncrs, records, readPercent, hasOwner } = sources
  // Years are compared as text, so 2026 and "2026" give the same figures.
  const year = String(wanted)
  // A Date is first turned into its day, so 20:00 UTC on 31 December 2025 belongs to 2026. A value
  // without a date gives '' and fits no year.
  const within = (value: StoredDate) => yearOf(value) === year
  const active = docs.filter(({ status }) => status === 'active')
  const read: number[] = []
  let docReviewOverdue = 0
  for (const [at, doc] of active.entries()) {
    // Pauses before rows 0, 50, 100 and so on.
    if (at % BATCH_SIZE === 0) yield
    const share = readPercent(doc)
    // Unknown shares stay out of the average, while a share of 0 counts: 100, 50 and null give 75.
    if (share !== null) read.push(share)
    // A document without a reckoned review day counts as 0 days left and so is not overdue, nor is
    // one due today.
    if ((reviewDaysLeft(doc, day) ?? 0) < 0) docReviewOverdue++
  }
  yield
  // Drafts and documents under review are not active, so docInWorkflow has to look through all
  // documents. Of these figures just docIssuedYear depends on the year; the others tell the
  // present state. Without a single known share readAvg is null and not 0, which would read as
  // nobody having read anything.
  const documents = {
    docActive: active.length,
    docIssuedYear: count(active, ({ effectiveDate }) => within(effectiveDate)),
    docInWorkflow: count(docs, ({ status = '' }) => ['draft', 'review', 'approved', 'rejected'].includes(status)),
    docReviewOverdue,
    docNoOwner: count(active, (one) => !hasOwner(one)),
    readAvg: read.length ? Math.round(read.reduce((sum, share) => sum + share, 0) / read.length) : null,
  }
  yield
  // The planned day is kept as text that begins with the year, so the beginning decides. Plans
  // without a day drop out here, and the comparison with today below can rely on there being one.
  const plans = sources.plans.filter(({ plannedDate }) => String(plannedDate ?? '').startsWith(year))
  // The answers of the year's plans in one list, whether the audit is completed or not; a plan
  // without a checklist adds none.
  const answers = plans.flatMap(({ checklist = [] }) => checklist)
  const answered = (result: Result) => count(answers, ({ status }) => status === result)
  // Days written as year, month, day sort as text in the order of time, so "2026-03-09" is before
  // "2026-03-10". The day itself is not overdue.
  const audits = {
    auditPlanned: plans.length,
    auditDone: count(plans, ({ status }) => status === 'completed'),
    auditOverdue: count(
      plans,
      ({ status, plannedDate }) => status !== 'completed' && String(plannedDate).slice(0, 10) < day,
    ),
    auditPass: answered('pass'),
    auditMinor: answered('minor'),
    auditMajor: answered('major'),
  }
  yield
  // Open ones of whatever year: a nonconformity from 2024 still burdens the review of 2026.
  const open = openNcrs(ncrs)
  // The day of verification decides the year of closing, and without one the last change stands in
  // for it. ncrNotEffective looks at the whole list, regardless of year and status.
  const nonconformities = {
    ncrOpenedYear: count(ncrs, ({ createdAt }) => within(createdAt)),
    ncrClosedYear: count(
      ncrs,
      ({ status, verifiedAt, updatedAt }) => status === 'closed' && within(verifiedAt || updatedAt),
    ),
    ncrOpen: open.length,
    ncrOpenMajor: count(open, ({ severity = '' }) => ['major', 'critical'].includes(severity)),
    ncrOverdue: count(open, (ncr) => isNcrOverdue(ncr, day)),
    ncrNotEffective: count(ncrs, ({ effectiveness }) => effectiveness === 'not_effective'),
  }
  // How many records are in each reckoned state, which depends on the moment and not just on the
  // stored status.
  const states = new Map<string, number>()
  // Taken once before the loop, so that the pauses cannot measure records against different
  // moments.
  const now = rightNow()
  let recDisposedYear = 0
  // The walk over the records pauses, and the list may change meanwhile. With a copy the walk and
  // recTotal speak of the same rows.
  const all = [...records]
  for (const [at, record] of all.entries()) {
    if (at % BATCH_SIZE === 0) yield
    const state = recordStatus(record, now)
    states.set(state, (states.get(state) ?? 0) + 1)
    // Asks the stored status and not the reckoned state, together with the day of disposal.
    if (record.status === 'disposed' && within(record.disposedAt)) recDisposedYear++
  }
  return {
    year,
    ...documents,
    ...audits,
    ...nonconformities,
    recTotal: all.length,
    recExpired: states.get('expired') ?? 0,
    recPendingDisposal: states.get('pending_disposal') ?? 0,
    recDisposedYear,
  }
}
/**
 * The same count in one go, for callers that need the figures at once. It takes the arguments of
 * countReview and drops its pauses.
 */
export function reviewFigures(...of: Parameters<typeof countReview>) {
  const steps = countReview(...of)
  for (;;) {
    const { done, value } = steps.next()
    // The pauses come with done false; the value of the last step is the finished set of figures.
    if (done) return value
  }
}
export type ReviewFigures = ReturnType<typeof reviewFigures>
/**
 * The year is left out because it heads a column and is not a figure of its own. A label that
 * points to a figure countReview does not return fails to compile.
 */
type Name = Exclude<keyof ReviewFigures, 'year'>

/**
 * One section of the sheet; its figures become rows in the order given here.
 */
export interface FigureGroup {
  title: string
  figures: [label: string, name: Name][]
  /** A 0 that only means that nothing has been entered yet is said: the sheet goes to the assessors as it is. */
  note: (figures: ReviewFigures) => string
}
/**
 * The order of the groups and of their figures is the order of the rows. A figure not named here,
 * such as docNoOwner, is counted but gets no row from reviewRows.
 */
export const GROUPS: readonly FigureGroup[] = [
  {
    title: 'Kiểm soát tài liệu',
    figures: [
      ['Tài liệu đang hiệu lực', 'docActive'],
      ['Ban hành / soát xét trong năm', 'docIssuedYear'],
      ['Đang soạn / chờ duyệt', 'docInWorkflow'],
      ['Tỷ lệ đã đọc trung bình (%)', 'readAvg'],
    ],
    // Nothing to say for the group; reviewRows adds the remark on readers to the average itself.
    note: () => '',
  },
  {
    title: 'Đánh giá nội bộ',
    figures: [
      ['Buổi đánh giá theo kế hoạch', 'auditPlanned'],
      ['Buổi đã hoàn tất', 'auditDone'],
      ['Buổi quá hạn chưa làm', 'auditOverdue'],
      ['Câu đạt', 'auditPass'],
      ['Phát hiện không phù hợp nhỏ', 'auditMinor'],
      ['Phát hiện không phù hợp lớn', 'auditMajor'],
    ],
    note: ({ auditPlanned }) =>
      auditPlanned ? '' : 'Năm chưa có buổi đánh giá nội bộ nào theo kế hoạch — số 0 là chưa có dữ liệu',
  },
  {
    title: 'Sự không phù hợp',
    figures: [
      ['Ghi nhận trong năm', 'ncrOpenedYear'],
      ['Đóng trong năm', 'ncrClosedYear'],
      ['Đang mở', 'ncrOpen'],
      ['Đang mở mức lớn / nghiêm trọng', 'ncrOpenMajor'],
      ['Quá hạn xử lý', 'ncrOverdue'],
      ['Khắc phục chưa hiệu lực', 'ncrNotEffective'],
    ],
    // One nonconformity opened or closed in the year, or still open from earlier, is enough to
    // drop the note.
    note: ({ ncrOpenedYear, ncrClosedYear, ncrOpen }) =>
      ncrOpenedYear + ncrClosedYear + ncrOpen
        ? ''
        : 'Chưa ghi nhận sự không phù hợp nào — cần nêu căn cứ nếu thật sự không có',
  },
  {
    title: 'Hồ sơ',
    figures: [
      ['Hồ sơ đang quản lý', 'recTotal'],
      ['Hết hạn lưu chưa thanh lý', 'recExpired'],
      ['Chờ duyệt thanh lý', 'recPendingDisposal'],
      ['Đã thanh lý trong năm', 'recDisposedYear'],
    ],
    note: ({ recTotal }) => (recTotal ? '' : 'Chưa có hồ sơ nào trong app — số 0 là chưa nhập'),
  },
]

/** Others could not confirm: the personnel list has many without an account. */
export const READERS = 'Tính trên những người có tài khoản và đang làm việc'

/**
 * One object for each figure, with the column headings as keys; the year is part of its heading,
 * as in "Năm 2026". The note of a group repeats on each of its rows, except that a known average
 * of readers says whom it was reckoned from.
 */
export const reviewRows = (figures: ReviewFigures) =>
  GROUPS.flatMap((group) =>
    group.figures.map(([label, name]) => ({
      Nhóm: group.title,
      'Chỉ tiêu': label,
      [`Năm ${figures.year}`]: figures[name],
      'Ghi chú': name === 'readAvg' && figures.readAvg !== null ? READERS : group.note(figures),
    })),
  )
