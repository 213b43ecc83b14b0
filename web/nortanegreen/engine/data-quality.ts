// Scores of the data behind the footprint, from 1 to 5: given by people, otherwise derived from the factors' sources.
import type { EmissionFactor, QualityCriterion, QualityScore } from '#records/carbon'
import { ThuVienEF } from './emission-factors'
import { type FootprintResult, groupOf, type TrailEntry } from './footprint'

export const CRITERIA: { ma: QualityCriterion; nhan: string }[] = [
  { ma: 'thoi_gian', nhan: 'Thời gian' },
  { ma: 'dia_ly', nhan: 'Địa lý' },
  { ma: 'cong_nghe', nhan: 'Công nghệ' },
  { ma: 'day_du', nhan: 'Đầy đủ' },
  { ma: 'tin_cay', nhan: 'Tin cậy' },
]

const BEST_TIER = 5
const WORST_TIER = 1
/** By the beginning of `cap_dqi`: authorities, governments, commercial databases, the company's own papers. */
const TIERS: [string, number][] = [
  ['A1', 5],
  ['A', 4],
  ['B', 3],
  ['C', 2],
]
/**
 * The first matching start wins, so A1 must stay ahead of A in `TIERS`: "a1" gives 5, "A2" gives
 * 4. A missing, empty or unknown tier gets the worst score.
 */
const tierScore = (tier: string | null | undefined) => {
  const text = (tier ?? '').trim().toUpperCase()
  return TIERS.find(([start]) => text.startsWith(start))?.[1] ?? WORST_TIER
}

/** What makes a data set: lines of one group, one layer or one site. */
const SETS = {
  nhom: groupOf,
  lop: (entry: TrailEntry) => entry.ten_lop,
  // An empty site falls under "Khác" just like a missing one.
  dia_diem: (entry: TrailEntry) => entry.dia_diem || 'Khác',
}

export interface QualityOptions {
  khoa_bo?: keyof typeof SETS
}

export type DataSet = Record<QualityCriterion, number> & {
  bo_du_lieu: string
  so_dong: number
  phat_thai: number
  ty_trong: number
  diem_trung_binh: number
  nguon_cham: string
  nhan_xet: string | null
}

export interface QualityResult {
  diem_trung_binh: number
  diem_don_gian: number
  /**
   * The weighted score as a fraction of the best one: 3.5 of 5 is 0.7.
   */
  ty_le_dat: number
  ket_luan: string
  theo_tieu_chi: { nhan: string; diem: number }[]
  bo_du_lieu: DataSet[]
}

/**
 * A score of 0 is what `mean` gives for an empty list, so it stands for no data sets.
 */
const conclusion = (score: number) =>
  !score
    ? 'Chưa có dữ liệu'
    : score >= 4
      ? 'Chất lượng tốt'
      : score >= 3
        ? 'Đạt yêu cầu, nên cải thiện'
        : 'Cần cải thiện trước thẩm tra'

export function danhGiaChatLuong(
  result: Pick<FootprintResult, 'vet_kiem_toan'>,
  factors: readonly EmissionFactor[] | null | undefined,
  manual: readonly QualityScore[] | null | undefined,
  khoa_bo: QualityOptions['khoa_bo'] = 'nhom',
): QualityResult {
  const library = new ThuVienEF(factors ?? [])
  // Scores given by people are found by the name of the data set, so they apply only under the
  // grouping that yields that name. Of two with the same name the later one wins.
  const byHand = new Map((manual ?? []).map((score) => [score.bo_du_lieu, score]))
  const sets = new Map<string, { lines: Set<unknown>; phat_thai: number; lowest: number }>()
  for (const entry of result.vet_kiem_toan) {
    if (!entry.duoc_tinh) continue
    const name = SETS[khoa_bo](entry)
    const set = sets.get(name) ?? { lines: new Set(), phat_thai: 0, lowest: BEST_TIER }
    // A source line shared among several products has several entries in the trail. The set counts
    // it once by its source id; an entry without one counts by its own audit id.
    set.lines.add(entry.id_dong_nguon ?? entry.audit_id)
    set.phat_thai += entry.phat_thai
    // The weakest source decides for the whole set: tiers A and C together give 2. A factor that
    // the library lacks counts as the worst tier.
    set.lowest = Math.min(set.lowest, tierScore(library.tim(entry.ef_code, entry.don_vi)?.cap_dqi))
    sets.set(name, set)
  }

  const total = [...sets.values()].reduce((sum, set) => sum + set.phat_thai, 0)
  const bo_du_lieu = [...sets]
    .map(([name, { lines, phat_thai, lowest }]): DataSet => {
      const given = byHand.get(name)
      // Each criterion falls back on its own when the given score is missing, 0 or no number. With
      // 4 for `thoi_gian` alone and a lowest tier of 2, the scores are 4, 2, 2, 2, 2 and their
      // mean is 2.4.
      const scores = Object.fromEntries(CRITERIA.map(({ ma }) => [ma, Number(given?.[ma]) || lowest])) as Record<
        QualityCriterion,
        number
      >
      return {
        bo_du_lieu: name,
        so_dong: lines.size,
        phat_thai,
        ty_trong: total > 0 ? phat_thai / total : 0,
        ...scores,
        diem_trung_binh: mean(Object.values(scores)),
        nguon_cham: given ? 'Thủ công' : 'Suy từ DQI',
        nhan_xet: given?.nhan_xet ?? null,
      }
    })
    .sort((one, other) => other.phat_thai - one.phat_thai)

  // Without any emission all data sets weigh the same.
  const weighted = (score: (set: DataSet) => number) =>
    total > 0 ? bo_du_lieu.reduce((sum, set) => sum + score(set) * set.ty_trong, 0) : mean(bo_du_lieu.map(score))
  // Sets emitting 30 and 10 with scores 4 and 2 give 0.75 * 4 + 0.25 * 2 = 3.5, while the plain
  // mean in `diem_don_gian` is 3.
  const diem_trung_binh = weighted((set) => set.diem_trung_binh)
  return {
    diem_trung_binh,
    diem_don_gian: mean(bo_du_lieu.map((set) => set.diem_trung_binh)),
    ty_le_dat: diem_trung_binh / BEST_TIER,
    ket_luan: conclusion(diem_trung_binh),
    theo_tieu_chi: CRITERIA.map(({ ma, nhan }) => ({ nhan, diem: weighted((set) => set[ma]) })),
    bo_du_lieu,
  }
}

const mean = (values: readonly number[]) =>
  values.length ? values.reduce((sum, value) => sum + value, 0) / values.length : 0
