// A few rules that most companies have, to begin with: each is to be replaced by the company's own text.
import type { InternalDocument } from '#records/internal-documents'

/**
 * Fills in what the samples have in common, so that each one has the fields of the form. The two
 * lists are created anew at each call and are not shared between samples.
 */
const rule = (type: string, number: string, title: string, department: string, fullText: string): InternalDocument => ({
  type,
  number,
  title,
  department,
  fullText,
  scope: 'company',
  issuedBy: 'Tổng giám đốc',
  approvedBy: '',
  issuedDate: '',
  effectiveDate: '',
  expiryDate: '',
  version: '1',
  status: 'active',
  summary: '',
  keywords: '',
  referencedLaws: [],
  relatedInternalDocs: [],
})

/**
 * The articles of a text are separated by line feeds within one string. In the first sample the
 * spread has to come before `referencedLaws`: the later property wins, and in the other order the
 * empty list from rule() would replace the law.
 */
export const SAMPLE_DOCUMENTS: readonly InternalDocument[] = [
  {
    ...rule(
      'noiquy',
      'NQ-LD-01',
      'Nội quy lao động',
      'Phòng Nhân sự',
      'Điều 1. Người lao động làm việc không quá 8 giờ một ngày và 48 giờ một tuần.\n' +
        'Điều 2. Làm thêm giờ phải được người lao động đồng ý và trưởng đơn vị duyệt trước.',
    ),
    referencedLaws: [{ number: '45/2019/QH14', title: 'Bộ luật Lao động' }],
  },
  rule(
    'quyche',
    'QC-VB-01',
    'Quy chế soạn thảo và ban hành văn bản',
    'Phòng Hành chính',
    'Điều 1. Văn bản trình ký phải ghi rõ căn cứ pháp lý còn hiệu lực.\n' +
      'Điều 2. Đơn vị soạn thảo lấy ý kiến các đơn vị liên quan trước khi trình.',
  ),
  rule(
    'quytrinh',
    'QT-GN-01',
    'Quy trình giao nhận mủ nước',
    'Phòng Kỹ thuật',
    'Điều 1. Mủ nước được cân và lấy mẫu tại điểm giao nhận, có mặt bên giao và bên nhận.\n' +
      'Điều 2. Kết quả cân và hàm lượng cao su khô được ghi vào phiếu ngay trong ngày.',
  ),
]
