// Land-use planning: which part of which lot goes to which project. Both collections are filled from the roadmap
// workbook: `sanluong_quyhoach` holds the projects, `sanluong_quyhoach_lo` a link for each lot and project.
import type { Declaration } from './declaration'

export const PLANNING_PROJECTS = 'sanluong_quyhoach'
export const PLANNING_LINKS = 'sanluong_quyhoach_lo'

export interface PlanningProject {
  ten: string
  /** Purpose of use. */
  nhom: string
  namBanGiao: number | null
  /** Import that wrote it. */
  nguon?: string
  updatedAt?: string
  updatedBy?: string
}

export interface PlanningLink {
  /** As the workbook writes it; the planting year may be missing. */
  maLo: string
  loKey?: string
  tenLo?: string
  /** Prefix of the team. */
  doi?: string
  duAn?: string
  duAnId?: string
  /** Purpose of use. */
  nhom?: string
  /** Handover year: the latest one of the workbook's cell, and the cell as written, "2030-2032". */
  namBanGiao?: number | null
  namBanGiaoRaw?: string
  /** Hectares that the project takes, and from how many pieces they are added up. */
  dienTich: number
  soManh?: number
  /** The part of the lot that stays rubber. */
  laConLai?: boolean
  namTrong?: number | string
  giong?: string
  hangDat?: string
  xa?: string
  huyen?: string
  xaMoi?: string
  /** Import that wrote it. */
  nguon?: string
  /** ISO text. */
  updatedAt?: string
  updatedBy?: string
}

export const PLANNING_LINK_FIELDS: Declaration<PlanningLink> = {
  name: PLANNING_LINKS,
  holds: {
    dienTich: { is: 'number', label: 'Diện tích', unit: 'ha', min: 0, max: 300 },
    namBanGiao: { is: 'year', label: 'Năm bàn giao', from: 1990, ahead: 60 },
  },
}
