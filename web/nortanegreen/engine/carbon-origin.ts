// Under which name a result may be shown, and its parts by the carbon's origin.

/** What ends at the factory's gate is a partial footprint, whatever the study calls itself. */
export function loaiCFP(boundary: string | null | undefined): string {
  const text = (boundary ?? '')
    .normalize('NFC')
    .toLowerCase()
    .replace(/[\s‐-―-]+/g, ' ')
  if (/gate to gate|cổng đến cổng/.test(text)) return 'CFP từng phần – từ cổng đến cổng (gate-to-gate)'
  if (/to gate|cổng/.test(text)) return 'CFP từng phần – từ nguồn đến cổng nhà máy (cradle-to-gate)'
  if (/to grave|(toàn bộ|trọn) vòng đời|thải bỏ/.test(text)) return 'CFP của sản phẩm (cradle-to-grave)'
  return 'CFP từng phần'
}

/** Direct land-use change of the period or, for one product, that product's part of it. */
export interface LandUseChange {
  dluc_da_danh_gia: boolean
  dluc_kgco2e?: number | null
}

/** kgCO2e. */
export interface ByOrigin {
  hoa_thach: number
  sinh_hoc: number
  /** Reported beside the footprint and never inside its total; null when it wasn't assessed or has no amount. */
  bien_doi_dat: number | null
  dluc_da_danh_gia: boolean
}

export const theoNguon = (
  sums: { scope1: number; scope2: number; scope3: number; sinh_hoc: number },
  { dluc_da_danh_gia, dluc_kgco2e }: LandUseChange,
): ByOrigin => ({
  hoa_thach: sums.scope1 + sums.scope2 + sums.scope3,
  sinh_hoc: sums.sinh_hoc,
  bien_doi_dat: dluc_da_danh_gia && Number.isFinite(dluc_kgco2e) ? dluc_kgco2e! : null,
  dluc_da_danh_gia,
})
