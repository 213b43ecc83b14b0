// How sure the footprint is: the factors' uncertainties, propagated by root-sum-square.
import type { EmissionFactor } from '#records/carbon'
import { LIMITS } from './constants'
import { chuanHoaMa, ThuVienEF } from './emission-factors'
import type { FootprintResult } from './footprint'

export interface UncertaintyOptions {
  /** Largest accepted value, a fraction. */
  nguong?: number
  /** For factors that declare none, in per cent. */
  mac_dinh_pct?: number
}

const DEFAULT_PCT = 20

export interface UncertaintySource {
  khoa: string
  phat_thai: number
  ty_trong: number
  bat_dinh_pct: number
  sai_so: number
  dong_gop_sai_so: number
}

export interface UncertaintyResult {
  /** The published value: every line for itself. */
  bat_dinh_doc_lap: number
  /** The cautious one: lines with one factor are wrong together. */
  bat_dinh_tuong_quan: number
  nguong: number
  dat: boolean
  mac_dinh_pct: number
  theo_san_pham: { ma: string; cfp: number; bat_dinh: number; cfp_can_duoi: number; cfp_can_tren: number }[]
  nhom: UncertaintySource[]
}

/**
 * Errors of 3 and 4 give 5, and no errors at all give 0.
 */
const rootSumSquare = (errors: Iterable<number>) => Math.sqrt([...errors].reduce((sum, error) => sum + error ** 2, 0))
/**
 * A whole of zero or less gives 0, which keeps NaN and infinity out of the result.
 */
const fraction = (part: number, whole: number) => (whole > 0 ? part / whole : 0)

/**
 * One pass over the audit trail collects the same errors three ways: per product for its own band,
 * per source line for the independent value, per factor for the correlated one.
 */
export function danhGiaBatDinh(
  result: Pick<FootprintResult, 'san_pham' | 'vet_kiem_toan' | 'tong_hop'>,
  factors: readonly EmissionFactor[] | null | undefined,
  { nguong = LIMITS.BAT_DINH_TOI_DA, mac_dinh_pct = DEFAULT_PCT }: UncertaintyOptions = {},
): UncertaintyResult {
  const library = new ThuVienEF(factors ?? [])
  // Every product gets its list up front, so one without entries still has an empty list when its
  // band is computed below.
  const productErrors = new Map<string, number[]>(result.san_pham.map((product) => [product.ma, []]))
  // The parts of one line come from one measurement: they are one term.
  const byLine = new Map<unknown, number>()
  const byFactor = new Map<string, { khoa: string; phat_thai: number; sai_so: number; pct: number }>()

  for (const entry of result.vet_kiem_toan) {
    const errors = entry.ma_san_pham === null ? undefined : productErrors.get(entry.ma_san_pham)
    // Skipped here, an entry is missing from all three groupings, so they cover the same set.
    if (!errors || !entry.duoc_tinh) continue
    // The default serves both a factor that is not found and one that declares no uncertainty.
    const pct = library.tim(entry.ef_code, entry.don_vi)?.bat_dinh_pct ?? mac_dinh_pct
    const error = (Math.abs(entry.phat_thai) * pct) / 100
    errors.push(error)
    // Parts of one line add up plainly: 3 and 4 count as 7, not 5. An entry without a source line
    // stands alone under its audit id.
    const line = entry.id_dong_nguon ?? entry.audit_id
    byLine.set(line, (byLine.get(line) ?? 0) + error)
    const code = chuanHoaMa(entry.ef_code)
    // The first entry of a code fixes the khoa and pct shown for the whole group; later ones add
    // to the sums.
    const source = byFactor.get(code) ?? { khoa: entry.ef_code ?? '', phat_thai: 0, sai_so: 0, pct }
    source.phat_thai += entry.phat_thai
    source.sai_so += error
    byFactor.set(code, source)
  }

  const total = result.tong_hop.tong_phat_thai
  const sources = [...byFactor.values()]
  // Errors add up within a factor and are squared between factors. Two lines of 3 and 4 on one
  // factor give 7 here, but 5 in the independent value.
  const correlated = rootSumSquare(sources.map((source) => source.sai_so))
  const bat_dinh_doc_lap = fraction(rootSumSquare(byLine.values()), total)
  return {
    bat_dinh_doc_lap,
    bat_dinh_tuong_quan: fraction(correlated, total),
    nguong,
    dat: bat_dinh_doc_lap <= nguong,
    mac_dinh_pct,
    theo_san_pham: result.san_pham.map(({ ma, cfp, tong_phat_thai }) => {
      // With a cfp of 2 and a bat_dinh of 0.1 the band runs from 1.8 to 2.2.
      const bat_dinh = fraction(rootSumSquare(productErrors.get(ma)!), tong_phat_thai)
      return { ma, cfp, bat_dinh, cfp_can_duoi: cfp * (1 - bat_dinh), cfp_can_tren: cfp * (1 + bat_dinh) }
    }),
    nhom: sources
      .sort((one, other) => other.phat_thai - one.phat_thai)
      .map(({ khoa, phat_thai, sai_so, pct }) => ({
        khoa,
        phat_thai,
        ty_trong: fraction(phat_thai, total),
        bat_dinh_pct: pct,
        sai_so,
        dong_gop_sai_so: fraction(sai_so ** 2, correlated ** 2),
      })),
  }
}
