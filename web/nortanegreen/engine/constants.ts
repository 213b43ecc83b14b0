// Vocabulary of the footprint engine: layers, kinds and states of inventory lines, scopes, thresholds.

export const LAYERS = {
  NT_VAT_TU: 'NT_VAT_TU',
  NT_HOAT_DONG: 'NT_HOAT_DONG',
  NM_NGUON: 'NM_NGUON',
  NM_DUNG_CHUNG: 'NM_DUNG_CHUNG',
} as const

export const LAYER_NAMES: Record<string, string> = {
  NT_VAT_TU: 'Nông trường – vật tư',
  NT_HOAT_DONG: 'Nông trường – hoạt động',
  NM_NGUON: 'Nhà máy',
  NM_DUNG_CHUNG: 'Nhà máy – dùng chung',
}

/** A reference line needs no factor and is never added. */
export const LINE_KINDS = { PHAT_THAI: 'PHAT_THAI', THAM_CHIEU: 'THAM_CHIEU' } as const

/** By what a line's quantity is shared out: mass of all products, mass of the receiving sites' products, one product. */
export const ALLOCATION_RULES = {
  KHOI_LUONG: 'KHOI_LUONG',
  KHOI_LUONG_THEO_DIA_DIEM: 'KHOI_LUONG_THEO_DIA_DIEM',
  TRUC_TIEP: 'TRUC_TIEP',
} as const

export const SCOPES = {
  SCOPE1: 'Scope 1',
  SCOPE2: 'Scope 2',
  SCOPE3: 'Scope 3',
  SINH_HOC: 'Scope 1/biogenic',
} as const

export const LINE_STATES = {
  OK: 'OK',
  KHONG_CONG: 'KHONG_CONG',
  CAT_BO: 'CAT_BO',
  CHO_EF: 'CHO_EF',
  KIEM_TRA: 'KIEM_TRA',
  BAO_CAO_RIENG: 'BAO_CAO_RIENG',
} as const

export type LineState = keyof typeof LINE_STATES

export const LIMITS = {
  /** kgCO2e */
  SAI_LECH_TUYET_DOI: 1e-4,
  SAI_LECH_TUONG_DOI: 0.02,
  BAT_DINH_TOI_DA: 0.05,
  /** The largest share that may be cut off. */
  LOAI_TRU_TOI_DA: 0.05,
  LECH_EF: 1e-6,
} as const

/** Categories of factors that record an output, a parameter or a scenario, and emit nothing. */
export const EMITS_NOTHING: ReadonlySet<string> = new Set(['Logic', 'Tham số', 'Kịch bản'])
