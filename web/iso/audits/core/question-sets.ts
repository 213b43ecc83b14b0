// The questions of internal audits by standard: those that come with the system, and what the company has made of them.
import { STANDARDS } from '#iso/constants'
import type { Question } from '#records/iso-audits'
import { isEqual } from '#utils/together/merge'

/**
 * Questions by standard, in the order in which they are asked. A plan's answers point to its
 * questions by position, but in the plan's own copy, so changing a set does not shift audits that
 * already exist.
 */
export type QuestionSets = Record<string, Question[]>

/**
 * Lets the table below be written as short pairs; the names inside the tuple type are only labels
 * for the reader.
 */
const set = (...rows: [clause: string, question: string][]) => rows.map(([clause, question]) => ({ clause, question }))
/**
 * The fallback for a standard without questions of the company's own. An own list replaces the
 * built-in one as a whole, and the two are not mixed: one own question for 9001 hides all ten
 * here. A standard found in neither place gives an empty list.
 */
const AUDIT_CHECKLISTS: QuestionSets = {
  '9001': set(
    ['4.1', 'Đã xác định các vấn đề nội bộ và bên ngoài của tổ chức chưa?'],
    ['5.1', 'Lãnh đạo có cam kết bằng chính sách, mục tiêu và chỉ tiêu không?'],
    ['6.1', 'Đã nhận diện rủi ro, cơ hội và có kế hoạch xử lý chưa?'],
    ['7.1.5', 'Thiết bị đo có được hiệu chuẩn và liên kết tới chuẩn quốc gia không?'],
    ['7.2', 'Nhân viên có đủ năng lực qua đào tạo, và có lưu hồ sơ không?'],
    ['7.5.2', 'Tài liệu mới có được xem xét và phê duyệt trước khi ban hành không?'],
    ['7.5.3', 'Tài liệu có được kiểm soát phân phối, truy cập, phiên bản và lưu trữ không?'],
    ['8.4', 'Nhà cung cấp có được đánh giá và phê duyệt trước khi mua không?'],
    ['9.1', 'Có chỉ số theo dõi quá trình và sản phẩm không?'],
    ['10.2', 'Các sự không phù hợp lần trước có được đóng theo đúng thủ tục không?'],
  ),
  '14001': set(
    ['6.1.2', 'Đã xác định các khía cạnh môi trường có ý nghĩa chưa?'],
    ['8.1', 'Có kiểm soát vận hành các hoạt động tác động đến môi trường không?'],
    ['8.2', 'Có sẵn sàng ứng phó tình huống khẩn cấp không?'],
    ['9.1.2', 'Có đánh giá định kỳ việc tuân thủ pháp luật không?'],
  ),
  '50001': set(
    ['6.3', 'Đã xác định các chỉ số hiệu quả năng lượng chưa?'],
    ['7.5', 'Tài liệu của hệ thống quản lý năng lượng có được kiểm soát không?'],
    ['8.2', 'Thiết kế và mua sắm có xét đến hiệu quả năng lượng không?'],
    ['9.1', 'Có đo lường và theo dõi việc sử dụng năng lượng không?'],
  ),
  '17025': set(
    ['6.4', 'Thiết bị thử nghiệm có được hiệu chuẩn và bảo trì không?'],
    ['6.5', 'Phép đo có được liên kết chuẩn tới chuẩn quốc gia không?'],
    ['7.2', 'Phương pháp thử có được phê duyệt và xác nhận giá trị sử dụng không?'],
    ['7.5', 'Hồ sơ kỹ thuật có được lưu và truy xuất được không?'],
    ['7.7', 'Có đảm bảo giá trị sử dụng của kết quả bằng thử lặp và biểu đồ kiểm soát không?'],
    ['7.8', 'Báo cáo thử nghiệm có đầy đủ thông tin không?'],
  ),
  PEFC: set(
    ['CoC.4.1', 'Nguyên liệu đầu vào có chứng nhận có được kiểm soát không?'],
    ['CoC.5', 'Có hạch toán nguyên liệu (tách riêng hoặc theo tỷ lệ phần trăm) không?'],
    ['CoC.7', 'Công bố khi bán hàng có khớp với chứng chỉ không?'],
  ),
}

/** A copy of a standard's questions. */
export const questionsOf = (own: QuestionSets | undefined, standard: string): Question[] =>
  (own?.[standard]?.length ? own[standard] : (AUDIT_CHECKLISTS[standard] ?? [])).map(({ clause, question }) => ({
    clause: clause || '',
    question: question || '',
  }))
/**
 * Goes by STANDARDS and not by the keys of the sets, so each standard gets an entry, if need be an
 * empty one, and own sets under any other key are left out.
 */
export const allQuestions = (own: QuestionSets | undefined): QuestionSets =>
  Object.fromEntries(STANDARDS.map((standard) => [standard, questionsOf(own, standard)]))

/** Without blanks around the texts, and without rows that ask nothing. */
export const tidied = (sets: QuestionSets): QuestionSets =>
  Object.fromEntries(
    Object.entries(sets).map(([standard, rows]) => [
      standard,
      rows
        .map(({ clause, question }) => ({ clause: clause.trim(), question: question.trim() }))
        .filter(({ question }) => question),
    ]),
  )

/** What this person changed, over what is stored now; the standards that somebody else has changed as well. */
export function mergedSets(shown: QuestionSets, own: QuestionSets, stored: QuestionSets) {
  // Only keys present in `own` are looked at, so a standard missing there counts as unchanged, not
  // as deleted.
  const changed = Object.keys(own).filter((standard) => !isEqual(own[standard], shown[standard]))
  // A standard is merged as a whole, not question by question. With b shown as 1, stored as 2 and
  // changed here to 3, `sets` holds 3 and `clashes` names b, so a caller must look at the clashes
  // before storing. If both made the same change there is no clash.
  return {
    sets: { ...stored, ...Object.fromEntries(changed.map((standard) => [standard, own[standard]!])) },
    clashes: changed.filter((one) => !isEqual(stored[one], shown[one]) && !isEqual(stored[one], own[one])),
  }
}
