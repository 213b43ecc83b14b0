// Land titles ("sổ đất"): certificates, allocation decisions, leases, survey drawings, and the garden lots they cover.
import type { Declaration } from './declaration'

export const LAND_TITLES = 'sanluong_so_dat'
/** Folder of the scanned copies. */
export const TITLE_SCANS = 'sanluong/sodat'

export type TitleKind = 'gcn' | 'qdgiao' | 'hdthue' | 'banve' | 'gpkd'

/** A scanned copy. */
export interface TitleFile {
  /** The file's name as it was chosen. */
  ten: string
  url: string
  path: string
  size: number
}

/** A corner in the national plane coordinates: metres north and east. */
export interface PlanePoint {
  x: number
  y: number
}

/**
 * The legal boundary: the corners as the survey extract has them, and the ring on the map that they make. Its points are
 * records, because the store takes no lists of lists.
 */
export interface LegalBoundary {
  he: 'VN-2000'
  /** Central meridian in degrees. */
  ktt: number
  /** Zone width in degrees: 3 or 6. */
  mui: number
  pts: PlanePoint[]
  /** Closed: the first point again at the end. */
  ring: { lat: number; lng: number }[]
}

export interface LandTitle {
  soHieu: string
  /** Older records may have another kind. */
  loai: TitleKind | (string & {})
  /** `YYYY-MM-DD`, or ''. */
  ngayCap: string
  coQuanCap: string
  /** Hectares written on the document. */
  dienTich: number | null
  /** Last day of validity; '' for no end. */
  thoiHan: string
  ghiChu: string
  loCodes: string[]
  /** The same lots by their keys. */
  loKeys: string[]
  files: TitleFile[]
  ranh: LegalBoundary | null
  /** ISO texts. */
  createdAt: string
  createdBy: string
  createdByName: string
  updatedAt: string
  updatedBy: string
  updatedByName: string
  source: 'app-sanluong'
}

/** Leases of land run for 50 to 99 years. */
const MAX_DAYS = 100 * 366

export const LAND_TITLE_FIELDS: Declaration<LandTitle> = {
  name: LAND_TITLES,
  holds: {
    ngayCap: { is: 'day', label: 'Ngày cấp', from: '1900-01-01', ahead: 0 },
    thoiHan: { is: 'day', label: 'Thời hạn', from: '1900-01-01', ahead: MAX_DAYS },
    dienTich: { is: 'number', label: 'Diện tích trên sổ', unit: 'ha', min: 0, max: 20_000, usual: [0.01, 2000] },
  },
  rising: [['ngayCap', 'thoiHan']],
  lists: ['loCodes', 'loKeys'],
  lacking: {
    soHieu: '',
    loai: '',
    ngayCap: '',
    coQuanCap: '',
    thoiHan: '',
    ghiChu: '',
    loCodes: [],
    loKeys: [],
    files: [],
  },
}
