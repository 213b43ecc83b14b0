// Garden lots: `cansanluong_lo`. The document's id is the lot code (with "_" for "/"), but not in all older records.

import type { Declaration } from './declaration'

export interface Lot {
  /** Lot code: prefix of the team, name and planting year, "VA10.12022". Compare codes through `lotKeyOf`. */
  idvc_danhmuc_lo: string
  /** Codes that it had before. */
  maCu?: string[]
  /** The lot's number within its team: "10.1". */
  ten_lo?: string
  /** Team. */
  idphongban?: string
  /** Reception point. */
  idbophan?: string
  /** Certificate of the latex. */
  chung_chi?: 'PEFC' | 'CS'
  /** Planting year; `nam_trong` in older records. */
  namTrong?: number | string | null
  nam_trong?: number | string | null
  /** Hectares. */
  dienTich?: number | null
  /** Clone. */
  giong?: string
  namThu?: number | null
  /** Years: tapping planned to begin, begun, downward tapping, final tapping. */
  namDKMoCao?: number | null
  namCaoThucTe?: number | null
  namCaoUp?: number | null
  namCaoTanThu?: number | null
  phuongPhapTrong?: string
  cheDoCao?: string
  loaiDat?: string
  hangDat?: string
  /** "KD": in tapping; "TL": to be cut down; "KTCB": not tapped yet. */
  loaiVuon?: string
  nhomVuon?: string
  loaiHinhCaoSu?: string
  /** Spacing as written: "6,5x3". */
  kcTrong?: string
  /** Trees per hectare. */
  matDoHo?: number | null
  huongTrong?: string
  moHinh?: string
  /** Tapped trees, from the inventory. */
  slcc?: number | null
  /** Longitude and latitude of the centre, WGS84. */
  kinhDo?: number | null
  viDo?: number | null
  ghiChu?: string
  /** Land-use planning: mark and detail. */
  qhbc?: string
  qhbcChiTiet?: string
  createdAt?: string
  createdBy?: string
  updatedAt?: string
  updatedBy?: string
  /** Last writer: lot form, rebuilding from the map, reception points from the map, inventory import. */
  source?: string
}

/** Days for which work of before may still arrive. */
export const LATE_DAYS = 31
/** By lot code: the teams and reception points that had the lot lately, each with its last day. */
export const FORMER_PLACES = 'cansanluong_lo_cu'
export interface FormerPlaces {
  noi: { idphongban: string; idbophan: string; den: string }[]
  /** What it was when it left the catalog: felled lots do. */
  lo?: Lot
}

const year = (label: string, ahead: number) => ({ is: 'year', label, from: 1900, ahead }) as const

export const LOT_FIELDS: Declaration<Lot> = {
  name: 'cansanluong_lo',
  holds: {
    idvc_danhmuc_lo: { is: 'code', label: 'Mã lô' },
    idphongban: { is: 'reference', label: 'Đội', to: 'cansanluong_doi' },
    idbophan: { is: 'reference', label: 'Điểm tiếp nhận', to: 'cansanluong_to' },
    chung_chi: { is: 'choice', label: 'Chứng chỉ', of: ['PEFC', 'CS'] },
    dienTich: { is: 'number', label: 'Diện tích', unit: 'ha', min: 0, max: 300, usual: [0.1, 60] },
    namTrong: { ...year('Năm trồng', 1), texts: true },
    namDKMoCao: year('Năm dự kiến mở cạo', 15),
    namCaoThucTe: year('Năm mở cạo thực tế', 0),
    namCaoUp: year('Năm bắt đầu cạo úp', 30),
    namCaoTanThu: year('Năm bắt đầu cạo tận thu', 30),
    namThu: { is: 'number', label: 'Năm thứ', min: 0, max: 60, whole: true },
    matDoHo: { is: 'number', label: 'Mật độ', unit: 'cây/ha', min: 0, max: 2000, usual: [200, 800] },
    slcc: { is: 'number', label: 'Số cây cạo', unit: 'cây', min: 0, max: 200_000, whole: true },
    kinhDo: { is: 'number', label: 'Kinh độ tâm lô', min: 102, max: 110 },
    viDo: { is: 'number', label: 'Vĩ độ tâm lô', min: 8, max: 24 },
  },
  rising: [
    ['namTrong', 'namDKMoCao'],
    ['namTrong', 'namCaoThucTe'],
    ['namCaoThucTe', 'namCaoUp'],
    ['namCaoThucTe', 'namCaoTanThu'],
  ],
}
