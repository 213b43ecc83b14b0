// What the excluded lines would have emitted: those cut off after an assessment, and those still to be reviewed.
import { LINE_STATES } from './constants'
import { COUNTED_IN_DETAIL, DETAILED_ELSEWHERE } from './double-counting'
import { FACTOR_PROBLEMS } from './emission-factors'
import { REFERENCE_LINE, groupOf, lineName, type TrailEntry } from './footprint'

export interface CutOff {
  /** Fractions of the total emission. */
  cat_bo: number
  can_ra_soat: number
  /**
   * The three materials with the largest estimates among those to review, largest first.
   */
  top_can_ra_soat: { ten: string; phat_thai_uoc_tinh: number; ty_le: number }[]
}

/**
 * Lines left out for these reasons get no estimate and enter neither share. A reason that is in
 * neither this set nor `TO_REVIEW` ends up in `cat_bo`.
 */
const NOT_ESTIMATED = new Set<string | null>([
  LINE_STATES.KHONG_CONG,
  COUNTED_IN_DETAIL,
  DETAILED_ELSEWHERE,
  FACTOR_PROBLEMS.DONG_GHI_NHAN,
  REFERENCE_LINE,
])
const TO_REVIEW = new Set<string | null>([
  LINE_STATES.KIEM_TRA,
  FACTOR_PROBLEMS.LECH_DON_VI,
  FACTOR_PROBLEMS.TRUNG_MA_EF_DON_VI,
])

/** What the excluded lines would have emitted, at the mean intensity of counted ones of their group and unit. */
export function tyLeCatBo(result: {
  vet_kiem_toan: readonly TrailEntry[]
  tong_hop: { tong_phat_thai: number }
}): CutOff {
  // Quantities can only be averaged within one unit, so kg and lít of the same group are kept
  // apart.
  const keyOf = (entry: TrailEntry) => `${groupOf(entry)}|${entry.don_vi ?? ''}`
  const known = new Map<string, { emission: number; quantity: number }>()
  // Dropping shares without a positive quantity keeps `sums.quantity` above zero for the division
  // below.
  const shared = result.vet_kiem_toan.filter((entry) => entry.so_luong_phan_bo > 0)
  for (const entry of shared) {
    if (!entry.duoc_tinh) continue
    const sums = known.get(keyOf(entry)) ?? { emission: 0, quantity: 0 }
    sums.emission += entry.phat_thai
    sums.quantity += entry.so_luong_phan_bo
    known.set(keyOf(entry), sums)
  }

  let cut = 0
  let review = 0
  const materials = new Map<string, number>()
  for (const entry of shared) {
    const sums = known.get(keyOf(entry))
    // Where no counted line of the same group and unit emits anything, there is no intensity to
    // borrow, and the line adds nothing.
    if (entry.duoc_tinh || NOT_ESTIMATED.has(entry.ly_do_loai) || !sums?.emission) continue
    // If counted lines book 30 kgCO2e for 10 kg, an excluded share of 5 kg is put at 5 * 30 / 10 =
    // 15.
    const estimate = (entry.so_luong_phan_bo * sums.emission) / sums.quantity
    if (TO_REVIEW.has(entry.ly_do_loai)) {
      review += estimate
      const name = lineName(entry)
      materials.set(name, (materials.get(name) ?? 0) + estimate)
    } else cut += estimate
  }

  // A total of 0 becomes 1, so that the shares stay finite.
  const total = result.tong_hop.tong_phat_thai || 1
  return {
    cat_bo: cut / total,
    can_ra_soat: review / total,
    top_can_ra_soat: [...materials]
      .sort(([, one], [, other]) => other - one)
      .slice(0, 3)
      .map(([ten, phat_thai_uoc_tinh]) => ({ ten, phat_thai_uoc_tinh, ty_le: phat_thai_uoc_tinh / total })),
  }
}
