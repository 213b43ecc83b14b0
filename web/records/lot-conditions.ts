// What an inventory counted in a lot at its closing day: `sanluong_lo_hientrang`, one document for each lot and day. The
// inventory workbook and the lot dossier write into the same documents, each its own fields. Times are ISO texts.
import type { Declaration } from './declaration'

export const LOT_CONDITIONS = 'sanluong_lo_hientrang'

export interface LotCondition {
  /** Lot code, and the key by which all reads select. */
  loCode: string
  loKey: string
  /** Closing day, and its year. */
  asOf: string
  nam: number
  /** Trees: tapped, not yet tapped, of group 1 and 2 (other unit prices); their total. */
  slcc?: number
  slchuac?: number
  slk1?: number
  slk2?: number
  caykk?: number
  /** Hectares. */
  dienTich?: number
  kcTrong?: string
  hangDat?: string
  /** The year in which tapping began. */
  namCao?: number | null
  loaiVuon?: string
  cheDoCao?: string
  nhomVuon?: string
  ghiChu?: string
  /** The inventory workbook wrote it. */
  nguon?: 'kkvc'
  /** Entered in the dossier. */
  source?: string
  createdAt?: string
  createdBy?: string
  createdByName?: string
  updatedAt?: string
  updatedBy?: string
  updatedByName?: string
}

const trees = (label: string) =>
  ({ is: 'number', label, unit: 'cây', min: 0, max: 200_000, whole: true, texts: true }) as const

export const LOT_CONDITION_FIELDS: Declaration<LotCondition> = {
  name: LOT_CONDITIONS,
  holds: {
    asOf: { is: 'day', label: 'Ngày chốt kiểm kê', from: '1990-01-01', ahead: 31 },
    slcc: trees('Số lượng cây cạo'),
    slchuac: trees('Số lượng cây chưa cạo'),
    slk1: trees('Vườn cây nhóm 1'),
    slk2: trees('Vườn cây nhóm 2'),
    caykk: trees('Cây kiểm kê (tổng)'),
    dienTich: { is: 'number', label: 'Diện tích', unit: 'ha', min: 0, max: 300, usual: [0.1, 60], texts: true },
    namCao: { is: 'year', label: 'Năm cạo', from: 1900, ahead: 15, texts: true },
  },
}
