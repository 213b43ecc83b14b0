// The register of nonconformities and corrective actions that the laboratory shares with the management system. A record
// of the laboratory keeps its own fields there; those below are made of them at every save, for the others to read.
export const ISO_NCRS = 'isoNCRs'

export type SharedStatus = 'open' | 'corrective_action' | 'verifying' | 'closed'
export const SHARED_STATUSES: Record<SharedStatus, string> = {
  open: 'Mới ghi nhận',
  corrective_action: 'Đang khắc phục',
  verifying: 'Chờ xác minh',
  closed: 'Đã đóng',
}
export interface SharedFields {
  domain: 'lab17025'
  labKind: 'car' | 'nonconforming'
  standard: '17025'
  /** By it others name the record. */
  ncrCode: string
  description: string
  status: SharedStatus
  severity: 'major' | 'minor'
  clause?: string
  immediateAction?: string
  /** Of corrective actions; `labStatus` is the state that the laboratory gave them. */
  labStatus?: string
  rootCause?: string
  correctiveAction?: string
  dueDate?: string
  verifyNote?: string
  /** Account of who carries them out. */
  assigneeUid?: string
}

/** Older registers of the laboratory: their records move into the shared one when they are read. */
export const OLDER_CORRECTIONS = 'qlclCorrectiveActions'
export const OLDER_NONCONFORMING = 'qlclNonconforming'
const older: readonly unknown[] = [OLDER_CORRECTIONS, OLDER_NONCONFORMING]
/** The path of the record in an older register that says `migratedFrom`. */
export const movedFrom = (id: string, from: unknown) => (older.includes(from) ? `${String(from)}/${id}` : undefined)
/** What is noted on a record that has moved. */
export interface Moved {
  migratedToIsoNCRs?: boolean
  migratedAt?: string
  deletedFromIsoNCRs?: boolean
}
