// What an inventory counted in a lot at its closing day: `sanluong_lo_hientrang`, one document for each lot and day. The
// inventory workbook and the lot dossier write into the same documents, each its own fields. Times are ISO texts.

export const CONDITIONS = 'sanluong_lo_hientrang'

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
