// Minutes of the supervision party about work that a team did on a lot. They stand among the visits to lots
// (`records/lot-visits`) and have their fields; `loai` says which kind they are.
import type { DiaryPosition, FertiliserAmounts } from './fertiliser'
import type { LotVisit } from './lot-visits'

interface Minutes extends LotVisit {
  id: string
  /** Of the fertiliser programme; of farm work the year of the day. */
  nam: number
  idphongban: string
  idbophan: string
  gps: DiaryPosition | null
  /** Members of the party, as typed. */
  thanhVien: string
  /** Remarks; `noiDung` is a summary with these behind it. */
  ghiChu: string
}

/** What the team's own diary says of the same application. */
export type DiaryVerdict = 'khop' | 'lech' | 'khacngay' | 'chuaghi'

export interface FertiliserMinutes extends Minutes {
  loai: 'bonphan'
  /** Code of the team, as plans have it. */
  doi: string
  lan: 1 | 2
  /** Bags of each kind that were counted. */
  bao: FertiliserAmounts
  /** Hectares seen; 0: not said. */
  dtBon: number
  cocau: string
  pp: string
  /** At the moment of saving, none while the diary could not be read. Screens reckon it anew. */
  doiChieu?: DiaryVerdict
}

export type WorkKind = 'benh' | 'ganmcm' | 'mcm' | 'kkmo' | 'co' | 'tia' | 'chay' | 'gaydo' | 'khac'
/** What was entered, by the fields of the kind; empty and reckoned ones are missing. */
export type WorkValues = Record<string, number | string>

export interface WorkMinutes extends Minutes {
  loai: 'nongvu'
  loaiNV: WorkKind
  /** `YYYY-MM` */
  thang: string
  /** Name of the team. */
  doi: string
  /** The lot as the catalog had it at the last save. */
  tenLo: string
  namTrong: string
  giong: string
  dtLo: number
  loaiVuon: string
  so: WorkValues
}
