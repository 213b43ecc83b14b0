// How far a product's footprint moves when one group of materials emits more or less.
import type { FootprintResult } from './footprint'

export interface SensitivityOptions {
  /** By how much each driver is moved, a fraction. */
  bien_dong?: number
}

const DEFAULT_CHANGE = 0.1
/** The change of the footprint from which a driver's influence is middling, and high. */
const MIDDLING_CHANGE = 0.01
const HIGH_CHANGE = 0.03

/**
 * Each limit belongs to the higher band. Moved by a tenth, a group with 40% of the emissions
 * shifts the footprint by 0.04 and is CAO, one with 20% by 0.02 and is TRUNG BÌNH, one with 5% by
 * 0.005 and is THẤP.
 */
const impact = (change: number) => (change >= HIGH_CHANGE ? 'CAO' : change >= MIDDLING_CHANGE ? 'TRUNG BÌNH' : 'THẤP')

export interface Scenario {
  ma_san_pham: string
  tac_nhan: string
  /** kgCO2e per kg of the product. */
  dong_gop_cfp: number
  ty_trong: number
  cfp_co_so: number
  cfp_tang: number
  cfp_giam: number
  bien_dong_tuong_doi: number
  nhan: string
}

export interface SensitivityResult {
  bien_dong: number
  so_kich_ban: number
  theo_san_pham: {
    ma: string
    cfp_co_so: number
    tac_nhan_lon_nhat: string | null
    bien_dong_lon_nhat: number
    nhan: string
    so_kich_ban: number
  }[]
  kich_ban: Scenario[]
}

export function phanTichDoNhay(
  result: Pick<FootprintResult, 'san_pham'>,
  { bien_dong = DEFAULT_CHANGE }: SensitivityOptions = {},
): SensitivityResult {
  const byProduct = result.san_pham.map((product) => {
    const { ma, cfp, tong_phat_thai, san_luong_kg } = product
    // Groups at exactly zero would add scenarios that change nothing; negative ones stay in.
    const scenarios = Object.entries(product.theo_nhom)
      .filter(([, emission]) => emission !== 0)
      .map(([tac_nhan, emission]): Scenario => {
        // Without a yield the contribution is 0, so cfp_tang and cfp_giam both equal cfp instead
        // of becoming infinite.
        const dong_gop_cfp = san_luong_kg > 0 ? emission / san_luong_kg : 0
        const ty_trong = tong_phat_thai > 0 ? emission / tong_phat_thai : 0
        // A group of 50 in a total of 200 has the share 0.25, so moving it by 0.1 changes the
        // footprint by 0.025 of itself. The sign is dropped so that a negative group is ranked by
        // its size.
        const change = Math.abs(ty_trong * bien_dong)
        return {
          ma_san_pham: ma,
          tac_nhan,
          dong_gop_cfp,
          ty_trong,
          cfp_co_so: cfp,
          cfp_tang: cfp + dong_gop_cfp * bien_dong,
          cfp_giam: cfp - dong_gop_cfp * bien_dong,
          bien_dong_tuong_doi: change,
          nhan: impact(change),
        }
      })
      .sort((one, other) => other.bien_dong_tuong_doi - one.bien_dong_tuong_doi)
    return { ma, cfp, scenarios }
  })
  // Products keep the order of the result, with the strongest group first inside each one;
  // scenarios[0] below relies on that. A product without groups ends with null, 0 and THẤP.
  const kich_ban = byProduct.flatMap((product) => product.scenarios)
  return {
    bien_dong,
    so_kich_ban: kich_ban.length,
    theo_san_pham: byProduct.map(({ ma, cfp, scenarios }) => ({
      ma,
      cfp_co_so: cfp,
      tac_nhan_lon_nhat: scenarios[0]?.tac_nhan ?? null,
      bien_dong_lon_nhat: scenarios[0]?.bien_dong_tuong_doi ?? 0,
      nhan: impact(scenarios[0]?.bien_dong_tuong_doi ?? 0),
      so_kich_ban: scenarios.length,
    })),
    kich_ban,
  }
}
