// Internal audits of the sample company: one that is done, one that has begun, one that is due, and what they have found.
import { allQuestions } from '#iso/audits/core/question-sets'
import { type AuditItem, type AuditPlan, ISO_AUDIT_PLANS, type NcrStep, type Nonconformity } from '#records/iso-audits'
import { ISO_NCRS } from '#records/shared-register'
import { addDays, today } from '#utils/dates'
import type { SampleRecords } from '#backend/seed/index'

/**
 * Read once when the module loads and looked up by standard; each plan spreads the questions into
 * new objects, so its answers do not write into this shared set.
 */
const questions = allQuestions(undefined)

export function sample(): SampleRecords {
  // Every date counts in days from the day of seeding, so the audits stay done, begun and due
  // whenever the sample is made.
  const now = today()
  const day = (from: number) => addDays(now, from)
  const time = (from: number) => new Date(`${day(from)}T02:00:00Z`)
  const records: SampleRecords = {}

  // Answers meet questions by position: a question without one keeps its blank status, and an
  // answer beyond the last question is dropped. The fields are spread last and replace the
  // defaults. A plan in the future gets today as its update: from 20 gives min(20, 0) = 0.
  const plan = (id: string, from: number, fields: Partial<AuditPlan>, answers: Partial<AuditItem>[] = []) => {
    const { standard = '9001' } = fields
    records[`${ISO_AUDIT_PLANS}/${id}`] = {
      standard,
      plannedDate: day(from),
      scope: '',
      status: 'planned',
      checklist: questions[standard]!.map((one, at) => ({
        ...one,
        status: '',
        evidence: '',
        note: '',
        ...answers[at],
      })),
      createdAt: time(-90),
      createdBy: 'admin',
      updatedAt: time(Math.min(from, 0)),
      ...fields,
    }
  }
  const pass = (evidence = ''): Partial<AuditItem> => ({ status: 'pass', evidence })
  // Shared by the checklist answer and the nonconformity raised from it, so that both show the
  // same evidence. It has to stay at index 6 of the list below, which sourceItemIdx names.
  const labels: Partial<AuditItem> = { status: 'minor', evidence: 'Hai bản in quy trình cũ còn ở quầy văn thư.' }
  plan(
    'danhgia-hc',
    -45,
    {
      name: 'Đánh giá nội bộ Phòng Hành chính',
      department: 'hanh-chinh',
      auditorUid: 'kiemnghiem',
      scope: 'Văn thư, đào tạo, mua sắm',
      status: 'completed',
      conclusion: 'Hệ thống được duy trì; còn một điểm về phân phối tài liệu.',
      completedAt: time(-45),
      completedBy: 'kiemnghiem',
    },
    [pass(), pass(), pass(), { status: 'na' }, pass('Sổ đào tạo năm'), pass(), labels, pass(), pass(), pass()],
  )
  // The empty object holds the place of the third question, still unanswered, so that the major
  // finding lands on the fourth.
  plan(
    'danhgia-nm',
    -1,
    {
      name: 'Đánh giá nội bộ Khối chế biến',
      department: 'nha-may',
      auditorUid: 'kiemnghiem',
      scope: 'Tiếp nhận, sơ chế, kho thành phẩm',
      status: 'in_progress',
    },
    [pass(), pass(), {}, { status: 'major', evidence: 'Cân bàn số 2 quá hạn kiểm định 3 tháng.' }],
  )
  plan('danhgia-kt', 20, {
    name: 'Đánh giá môi trường Phòng Kỹ thuật',
    standard: '14001',
    department: 'ky-thuat',
    auditorUid: 'vanphong',
  })

  const year = now.slice(0, 4)
  const step = (from: number, action: string, by: string, note = ''): NcrStep => ({
    at: time(from).toISOString(),
    action,
    by,
    note,
  })
  // Both deadlines run from the day of the finding: one from -45 was due 15 days ago and is to be
  // verified in 15 days.
  const ncr = (id: string, from: number, fields: Partial<Nonconformity>) => {
    records[`${ISO_NCRS}/${id}`] = {
      status: 'open',
      severity: 'minor',
      effectiveness: '',
      dueDate: day(from + 30),
      verifyDueDate: day(from + 60),
      createdAt: time(from),
      createdBy: 'kiemnghiem',
      updatedAt: time(from),
      ...fields,
    }
  }
  // The id joins the plan and the item index, and repeats sourcePlanId and sourceItemIdx; change
  // them together.
  ncr('danhgia-hc_6', -45, {
    ncrCode: `NCR-${year}-001`,
    status: 'corrective_action',
    clause: '7.5.3',
    description: 'Bản in quy trình hết hiệu lực còn được dùng ở quầy văn thư.',
    evidence: labels.evidence,
    immediateAction: 'Thu hồi và hủy hai bản in.',
    assigneeUid: 'vanphong',
    rootCause: 'Danh sách nơi nhận bản in không được cập nhật khi soát xét.',
    sourcePlanId: 'danhgia-hc',
    sourceItemIdx: 6,
    history: [step(-45, 'create', 'kiemnghiem'), step(-40, 'start', 'vanphong')],
  })
  // Comes from a customer's complaint, so it names no source plan or item.
  ncr('khieunai-baobi', -12, {
    ncrCode: `NCR-${year}-002`,
    severity: 'major',
    clause: '8.7',
    description: 'Khách hàng báo 12 bành SVR 10 rách bao khi dỡ container.',
    createdBy: 'vanphong',
    history: [step(-12, 'create', 'vanphong')],
  })
  return records
}
