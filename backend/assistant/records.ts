// What the server keeps for the AI assistant. Pages read none of it: they ask the server's functions.
import type { Answer, Level, ReportTemplate, TemplateDefinition, WorkItem } from '#utils/assistant/protocol'
import type { Declaration } from '#records/declaration'
import type { StoredDate } from '#records/values'
import { completeRecord } from '#utils/documents/complete'
import { instantOf, today } from '#utils/dates'

/** One document per question. */
export const ASSISTANT_LOG = 'hoiAINhatKy'
/** What the scans found: one document per kind and unit. */
export const ASSISTANT_WORK = 'hoiAIViec'
export const ASSISTANT_TERMS = 'hoiAITuDien'
export const ASSISTANT_TEMPLATES = 'hoiAIMau'
/** Who may use it, chosen by position. */
export const ASSISTANT_RIGHTS = 'hoiAICauHinh/quyen'

export interface LoggedQuestion {
  uid: string
  ten: string
  chucVu: string
  app: string
  at: Date
  /** Vietnam's day. */
  ngay: string
  /** Both empty once the person has erased them. */
  hoi: string
  traLoi: string
  lk?: Answer['lk']
  congCu: { ten: string; thamSo: Record<string, unknown> }[]
  vnd: number
  ms: number
  loi?: string
  danhGia?: 'tot' | 'chua_dung'
  /** Not answered well: why, whether the server has found it by itself, and what is missing. */
  lyDo?: string
  tuDo?: boolean
  can?: string
  daXuLy?: boolean
  xuLyBoi?: string
  xuLyLuc?: StoredDate
  ghiChuXuLy?: string
}

const questions: Declaration<LoggedQuestion> = {
  name: ASSISTANT_LOG,
  holds: {},
  lacking: { ten: '', chucVu: '', app: '', hoi: '', traLoi: '', congCu: [], vnd: 0, ms: 0 },
}
/** An older entry with what it lacks. */
export const questionOf = (stored: LoggedQuestion): LoggedQuestion => ({
  ...completeRecord(questions, stored),
  at: instantOf(stored.at) ?? new Date(stored.ngay),
})

export interface AssistantRights {
  /** By position id. */
  chucVu: Record<string, Level>
  capNhatLuc: StoredDate
  capNhatBoi: string
}

export interface StoredTerm {
  tu: string
  giaiThich: string
  boi: string
  luc: StoredDate
}

/** Days are counted when it is shown. */
export interface StoredWork extends Omit<WorkItem, 'id' | 'suaDuoc' | 'soNgay'> {
  /** The team that has to correct the data, by its code, or the factory. */
  maDonVi: string
  /** The day of its newest wrong record. */
  denNgay?: string
}

const work: Declaration<StoredWork> = {
  name: ASSISTANT_WORK,
  holds: {},
  lacking: { trangThai: 'mo', tieuDe: '', donVi: '', maDonVi: '', so: 0, chiTiet: [] },
}
/** An older item with what it lacks. */
export const workOf = (stored: StoredWork): StoredWork => ({
  ...completeRecord(work, stored),
  moTu: stored.moTu || today(),
})

export interface StoredTemplate {
  ten: string
  nhomTheo: ReportTemplate['nhomTheo']
  dinhNghia: TemplateDefinition
  tenTep: string
  base64: string
  uid: string
  /** The department that shares it; empty: its owner alone. */
  phong: string
  tenPhong: string
  luc: StoredDate
}
