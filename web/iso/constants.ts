// What the company may change in its management system: standards, kinds of documents, names and colours.
import type { DocumentStatus } from '#records/iso-documents'

export const STANDARDS = ['9001', '14001', '50001', '17025', 'PEFC']
export const STANDARD_LABELS: Record<string, string> = {
  '9001': 'ISO 9001',
  '14001': 'ISO 14001',
  '50001': 'ISO 50001',
  '17025': 'ISO 17025',
  PEFC: 'PEFC',
}

/** The place of each kind in the pyramid of documents; records are level 4. */
export const TYPE_LEVEL: Record<string, number> = {
  manual: 1,
  policy: 1,
  mr_procedure: 1,
  dept_procedure: 2,
  regulation: 2,
  workinstruction: 3,
  standard: 3,
}
export const TYPE_LABELS: Record<string, string> = {
  manual: 'Sổ tay chất lượng',
  policy: 'Chính sách',
  mr_procedure: 'Thủ tục của đại diện lãnh đạo',
  dept_procedure: 'Thủ tục phòng ban',
  regulation: 'Quy định',
  workinstruction: 'Hướng dẫn công việc',
  standard: 'Tiêu chuẩn cơ sở',
}
export const DOC_TYPE_PREFIX: Record<string, string> = {
  manual: 'STCL',
  policy: 'CS',
  mr_procedure: 'TT',
  dept_procedure: 'TT',
  regulation: 'QĐ',
  workinstruction: 'HD',
  standard: 'TCCS',
}
/** Folders that are made from the first letters of the codes; other letters name theirs themselves. */
export const FOLDER_PREFIX_NAMES: Record<string, string> = {
  DM: 'Danh mục',
  KH: 'Kế hoạch',
  TT: 'Thủ tục',
  QT: 'Quy trình',
  QĐ: 'Quy định',
  HD: 'Hướng dẫn',
  CS: 'Chính sách',
  STCL: 'Sổ tay chất lượng',
  TCCS: 'Tiêu chuẩn cơ sở',
  BM: 'Biểu mẫu',
}
export const LEVEL_LABELS: Record<number, string> = {
  1: 'Cấp 1 · Sổ tay, chính sách',
  2: 'Cấp 2 · Thủ tục',
  3: 'Cấp 3 · Hướng dẫn',
  4: 'Cấp 4 · Biểu mẫu, hồ sơ',
}

export const ATTACHMENT_TYPES: Record<string, string> = {
  form: 'Biểu mẫu',
  diagram: 'Lưu đồ',
  checklist: 'Danh mục kiểm tra',
  guideline: 'Hướng dẫn',
}

export const STATUS_LABELS: Record<DocumentStatus, string> = {
  draft: 'Bản nháp',
  review: 'Chờ xem xét',
  approved: 'Chờ phê duyệt',
  rejected: 'Bị trả về',
  active: 'Hiệu lực',
  merged: 'Đã nhập vào bản gốc',
  expired: 'Hết hiệu lực',
  obsolete: 'Hết hiệu lực',
  pending_upload: 'Chờ upload file',
}
export const STATUS_LOOKS: Record<DocumentStatus, string> = {
  draft: 'k-st',
  review: 'k-st warn',
  approved: 'k-st warn',
  rejected: 'k-st bad',
  active: 'k-st ok',
  merged: 'k-st',
  expired: 'k-st',
  obsolete: 'k-st',
  pending_upload: 'k-st info',
}

/** The events in a document's history. */
export const STEP_LABELS: Record<string, string> = {
  create_draft: 'Tạo nháp',
  create_active: 'Tạo & ban hành',
  create: 'Tạo mới',
  update: 'Sửa tài liệu',
  submit_review: 'Gửi xem xét',
  review_pass: 'Ký xác nhận xem xét',
  review_reject: 'Trả về xem xét',
  approve: 'Phê duyệt & ban hành',
  final_reject: 'Phê duyệt từ chối',
  take_back: 'Rút lại',
  hand_over: 'Chuyển người khác',
  new_version: 'Soát xét mới',
  revision_started: 'Khởi tạo soát xét',
  revision_merged: 'Ban hành lần soát xét mới',
  historical_import: 'Nhập bản lịch sử',
  mark_expired: 'Hết hiệu lực',
  delete: 'Xoá tài liệu',
  revoke_signature: 'Thu hồi chữ ký',
  cascade_revoke: 'Cascade revoke',
  reassign_dept: 'Đổi phòng ban / chủ tài liệu',
  reassign_owner: 'Đổi người chủ trì',
  move_folder: 'Chuyển thư mục',
  restore: 'Phục hồi từ sao lưu',
}

/** Months between periodic reviews that the editor proposes. */
export const REVIEW_MONTHS = 24

/** Viewers outside the company, for office files on the hosted store that are not confidential. */
export const OFFICE_VIEWERS = {
  google: 'https://docs.google.com/viewer',
  microsoft: 'https://view.officeapps.live.com/op/embed.aspx',
}

/** How long a record is kept when nobody says otherwise. */
export const RETENTION_YEARS = 5

/** The kinds of records. */
export const RECORD_TYPES: Record<string, string> = {
  form: 'Biểu mẫu',
  log: 'Sổ theo dõi',
  report: 'Báo cáo',
  minutes: 'Biên bản',
  certificate: 'Chứng chỉ, kết quả thử nghiệm',
  other: 'Khác',
}

/** What happened to a record. */
export const RECORD_STEP_LABELS: Record<string, string> = {
  create: '📄 Tạo hồ sơ',
  disposition_request: '📋 Đề xuất thanh lý',
  disposition_approved: '✅ Phê duyệt thanh lý — file đã xoá',
  disposition_cancelled: '↩ Hủy đề xuất thanh lý',
  download: '⤓ Tải file',
  update_metadata: '✏️ Sửa metadata',
}
/** Colours of the theme, for the line on which these stand. */
export const RECORD_STEP_COLOURS: Record<string, string> = {
  disposition_request: 'var(--k-warn)',
  disposition_approved: 'var(--k-bad)',
  disposition_cancelled: 'var(--k-idle)',
  download: 'var(--k-info)',
  update_metadata: 'var(--k-c3)',
}
