// What the footprint engine computes on: one period's data, with names and codes in place of record ids.
import type {
  BoundaryModule,
  CarbonEnterprise,
  CarbonEvidence,
  CarbonPeriod,
  CarbonSite,
  EmissionFactor,
  InventoryFigures,
  ProcessStage,
  QualityScore,
  ReviewRecord,
} from '#records/carbon'

export interface ProductInput {
  id?: number
  ma: string
  ten?: string | null
  /** Dry finished product of the period. */
  san_luong_kg?: number | null
  /** Name of the site that makes it. */
  dia_diem_nguon?: string | null
  ky_du_lieu?: string | null
  ghi_chu?: string | null
  thu_tu?: number | null
}

export interface LineInput extends InventoryFigures {
  id?: string | number
  /** Name of the line's site. */
  dia_diem?: string | null
  /** Names of the sites that share the line; none: its own. */
  dia_diem_nhan_phan_bo?: string[] | null
  /** The one product that takes the whole line. */
  ma_san_pham?: string | null
}

export interface EngineInput {
  du_an?: Partial<CarbonPeriod> | null
  san_pham: ProductInput[]
  dong_lci: LineInput[]
  he_so?: EmissionFactor[] | null
  cham_chat_luong?: QualityScore[] | null
  // What follows is read by the checks only.
  doanh_nghiep?: CarbonEnterprise | null
  dia_diem?: CarbonSite[]
  mo_dun_ranh_gioi?: BoundaryModule[]
  ban_do_qua_trinh?: ProcessStage[]
  bang_chung?: CarbonEvidence[]
  tep_dinh_kem?: unknown[]
  ra_soat?: ReviewRecord[]
  he_so_dan_xuat?: unknown[]
}
