// Corrective actions of the laboratory, as it sees them in the shared register: requests for nonconformities, and repair
// sheets for what an audit only recommends.
import type { Attachment } from './attachments'
import type { Declaration } from './declaration'
import { NCR_FIELDS } from './iso-audits'
import { dueDay, NONCONFORMING_FIELDS, pastDay, type RegisterRecord } from './laboratory-registers'

export type CorrectionKind = 'yhk' | 'suachua'
export type CorrectionStatus = 'open' | 'in_progress' | 'submitted' | 'rejected' | 'accepted' | 'closed'

/** What a signed copy stands for: none of it changes while there is one. */
interface Content {
  /** Sheets of proficiency tests have none: requests. */
  loaiPhieu?: CorrectionKind
  carCode: string
  lanMoPhieu?: string
  createdDate?: string
  boPhan?: string
  /** A key of `CAR_NGUON`. */
  source?: string
  auditRoundId?: string
  clause?: string
  /** Key of an indicator. */
  indicator?: string
  /** The problem … */
  issueDescription?: string
  ngayNeu?: string
  truongBoPhan?: string
  truongNhomCGDG?: string
  /** … its causes … */
  rootCauseAnalysis?: string
  nguoiPhanTich?: string
  ngayPhanTich?: string
  /** … and the measures. */
  bienPhap?: string
  phanCong?: string
  nguoiThucHien?: string
  thoiGianHoanThanh?: string
  daiDienLanhDao?: string
  ngayPheDuyet?: string
  /** Repairs: what came of it, and who confirms. */
  ketQuaThucHien?: string
  xacNhanTruongDonVi?: string
  ngayHoanThanh?: string
  boaResponseDate?: string
  evidence?: string
  tepBangChung?: Attachment[]
}

export interface CorrectiveAction extends RegisterRecord, Content {
  /** Stored as `labStatus`; the register's own `status` follows it. */
  status?: CorrectionStatus
  /** The record from which it was raised. */
  sourceId?: string
  /** The audit finding; its code follows the audit round. */
  findingId?: string
  findingCode?: string
  /** Scans with signatures: with one the sheet is locked. */
  tepDaKy?: Attachment[]
  createdBy?: string | null
  /** Older sheets: measures, and the day of completion. */
  actionsText?: string
  boaReportDate?: string
}

const content: Record<keyof Content, true> = {
  loaiPhieu: true,
  carCode: true,
  lanMoPhieu: true,
  createdDate: true,
  boPhan: true,
  source: true,
  auditRoundId: true,
  clause: true,
  indicator: true,
  issueDescription: true,
  ngayNeu: true,
  truongBoPhan: true,
  truongNhomCGDG: true,
  rootCauseAnalysis: true,
  nguoiPhanTich: true,
  ngayPhanTich: true,
  bienPhap: true,
  phanCong: true,
  nguoiThucHien: true,
  thoiGianHoanThanh: true,
  daiDienLanhDao: true,
  ngayPheDuyet: true,
  ketQuaThucHien: true,
  xacNhanTruongDonVi: true,
  ngayHoanThanh: true,
  boaResponseDate: true,
  evidence: true,
  tepBangChung: true,
}
/** As stored. */
export const signedContent: readonly string[] = [...Object.keys(content), 'labStatus']

const corrections: Declaration<CorrectiveAction>['holds'] = {
  createdDate: pastDay('Ngày lập'),
  ngayNeu: pastDay('Ngày nêu'),
  ngayPhanTich: pastDay('Ngày phân tích'),
  ngayPheDuyet: pastDay('Ngày phê duyệt'),
  ngayHoanThanh: pastDay('Ngày hoàn thành'),
  boaResponseDate: pastDay('Ngày tổ chức công nhận trả lời'),
  thoiGianHoanThanh: dueDay('Hạn hoàn thành', 5),
}
/** With nonconforming work, which lies in the same register. */
export const CORRECTIONS_FIELDS: Declaration = {
  ...NONCONFORMING_FIELDS,
  holds: { ...NONCONFORMING_FIELDS.holds, ...NCR_FIELDS.holds, ...corrections },
}
