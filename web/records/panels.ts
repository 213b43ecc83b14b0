// Tapping panels: `cansanluong_phancao`, one document for each period of a panel. The weighing stations read them.
// Periods of one code never overlap. Days are `YYYY-MM-DD`, times ISO texts.
import type { Declaration } from './declaration'
import type { StoredDate } from './values'

export interface Panel {
  /** Panel code "VA10.12022_D01", secondary "VA10.12022_PD01"; without it the document's id. */
  idvc_phancao: string
  ten_phan?: string
  /** Lot code. */
  idvc_danhmuc_lo?: string
  /** Team. */
  idphongban?: string
  /** Reception point. */
  idbophan?: string
  /** Tapping session, A to D. */
  idphiencao?: string
  /** "Phần chính" or "Phần phụ", in older records other wordings. */
  nhom?: string
  /** Its number within lot and session. */
  stt_phancao?: number | null
  /** Who taps it; nobody while it is unassigned. */
  idnhanvien?: string
  ten_congnhan?: string
  /** It waits for a tapper. */
  trongChoPhan?: boolean
  /** Hectares, and tapped trees. */
  dien_tich?: number | null
  so_cay_cao?: number | null
  /** First and last day of the period; null while it is open. Older records hold times. */
  ngay_hieuluc?: StoredDate
  ngay_hethieuluc?: StoredDate
  /** Why an import closed the period, and the reason of a stop. */
  ketThucLyDo?: 'moi' | 'doi_cong_nhan' | 'chuyen_to' | 'doi_thong_tin' | 'ngung'
  ngung_lydo?: string
  /** In the trash. */
  la_archived?: boolean
  archivedAt?: string
  archivedBy?: string
  archiveReason?: string
  restoredAt?: string
  restoredBy?: string
  /** The end that the last reopening took away. */
  reopenedFromHet?: string
  reopenedAt?: string
  reopenedBy?: string
  /** Days on which a transfer, or a worker's leaving, freed it, and a transfer gave it to somebody. */
  freedAt?: string
  freedReason?: string
  assignedAt?: string
  createdAt?: string
  createdBy?: string
  /** Compared as text when an import is undone. */
  updatedAt?: string
  updatedBy?: string
  source?: string
  /** Imports that wrote, created, changed, closed or archived the record, and what it was before, to undo them. */
  importId?: string
  createdByImport?: string
  editedByImport?: string
  prevSnapJson?: string
  closedByImport?: string
  closedPrevHet?: string | null
  archivedByImport?: string
  /** Values that the closing or archiving import wrote over. */
  prevFields?: Partial<Panel>
}

/** What says whose a panel is on a day. */
export const PLACE_FIELDS = [
  'idvc_phancao',
  'idphongban',
  'idbophan',
  'idphiencao',
  'ngay_hieuluc',
  'ngay_hethieuluc',
  'la_archived',
] as const satisfies readonly (keyof Panel)[]
export type PanelPlace = Pick<Panel, (typeof PLACE_FIELDS)[number]>

export const PANEL_FIELDS: Declaration<Panel> = {
  name: 'cansanluong_phancao',
  holds: {
    dien_tich: { is: 'number', label: 'Diện tích', unit: 'ha', min: 0, max: 60, usual: [0.1, 5] },
    so_cay_cao: { is: 'number', label: 'Số cây cạo', unit: 'cây', min: 0, max: 20_000, usual: [50, 2500], whole: true },
    ngay_hieuluc: { is: 'day', label: 'Ngày hiệu lực', from: '2000-01-01', ahead: 731, usual: 366 },
    ngay_hethieuluc: { is: 'day', label: 'Ngày hết hiệu lực', from: '2000-01-01', ahead: 731 },
  },
  rising: [['ngay_hieuluc', 'ngay_hethieuluc']],
  texts: [
    'idvc_phancao',
    'ten_phan',
    'idvc_danhmuc_lo',
    'idphongban',
    'idbophan',
    'idphiencao',
    'nhom',
    'idnhanvien',
    'ten_congnhan',
    'ngung_lydo',
    'archiveReason',
    'updatedAt',
  ],
}
