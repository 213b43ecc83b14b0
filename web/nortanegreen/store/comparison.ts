// Two saved runs side by side: products, groups and totals.
import type { CarbonPeriod, SavedRun } from '#records/carbon'
import type { RunResult } from '#nortanegreen/engine/run'

/**
 * Asks only for the fields that the comparison reads, so a run fits without the rest of its
 * result. Time and person may come under either pair of names.
 */
export type ComparedRun = Pick<SavedRun, 'id' | 'phien_ban_engine' | 'ket_luan_qa' | 'so_dong_nguon' | 'ghi_chu'> &
  Pick<SavedRun, 'cfp_binh_quan' | 'tong_phat_thai' | 'tong_san_luong'> &
  Partial<Pick<SavedRun, 'tinh_luc' | 'nguoi_tinh'>> & {
    du_an_id: number
    /** Names of other editions. */
    luc?: string
    nguoi?: string | null
    ket_qua: {
      san_pham: Pick<RunResult['san_pham'][number], 'ma' | 'cfp' | 'san_luong_kg' | 'tong_phat_thai'>[]
      diem_nong: { theo_nhom: { ten: string; phat_thai: number }[] }
    }
  }

/**
 * A fraction, not a percentage: from 2 to 3 it is 1 / 2 = 0.5. Null where there is no difference
 * or the start is null or 0, as a division would then give Infinity or NaN.
 */
const share = (difference: number | null, from: number | null) =>
  difference === null || !from ? null : difference / from
/**
 * Where two items share a key, the later one replaces the earlier.
 */
const byKey = <Item>(items: readonly Item[], key: (item: Item) => string) =>
  new Map(items.map((item) => [key(item), item]))

export const tomTat = (run: ComparedRun, period: CarbonPeriod | null) => ({
  id: run.id,
  du_an_id: run.du_an_id,
  tinh_luc: run.tinh_luc ?? run.luc ?? null,
  nguoi_tinh: run.nguoi_tinh ?? run.nguoi ?? null,
  phien_ban_engine: run.phien_ban_engine,
  ket_luan_qa: run.ket_luan_qa,
  so_dong_nguon: run.so_dong_nguon,
  ghi_chu: run.ghi_chu,
  du_an: period,
})

/** `b` against `a`, the earlier one. */
export function soSanhKetQua(
  a: ComparedRun | null | undefined,
  b: ComparedRun | null | undefined,
  periodOf?: (id: number) => CarbonPeriod | null | undefined,
) {
  if (!a || !b) throw new Error('Không tìm thấy lần tính cần so sánh')
  const [productsA, productsB] = [a, b].map((run) => byKey(run.ket_qua.san_pham, ({ ma }) => ma)) as [
    Map<string, ComparedRun['ket_qua']['san_pham'][number]>,
    Map<string, ComparedRun['ket_qua']['san_pham'][number]>,
  ]
  // The set joins the codes of both runs without duplicates: those of `a` in their order, then
  // those that only `b` has.
  const san_pham = [...new Set([...productsA.keys(), ...productsB.keys()])].map((code) => {
    const [one, other] = [productsA.get(code), productsB.get(code)]
    // A product missing on one side gets null here, not a difference from 0; `chi_co_o` then names
    // the side that has it.
    const lech = one && other ? other.cfp - one.cfp : null
    return {
      ma: code,
      cfp_a: one?.cfp ?? null,
      cfp_b: other?.cfp ?? null,
      lech,
      lech_pct: share(lech, one?.cfp ?? null),
      san_luong_a: one?.san_luong_kg ?? null,
      san_luong_b: other?.san_luong_kg ?? null,
      phat_thai_a: one?.tong_phat_thai ?? null,
      phat_thai_b: other?.tong_phat_thai ?? null,
      chi_co_o: !one ? ('B' as const) : !other ? ('A' as const) : null,
    }
  })

  const [groupsA, groupsB] = [a, b].map(
    (run) => new Map(run.ket_qua.diem_nong.theo_nhom.map(({ ten, phat_thai }) => [ten, phat_thai])),
  ) as [Map<string, number>, Map<string, number>]
  const nhom = [...new Set([...groupsA.keys(), ...groupsB.keys()])].map((name) => {
    // Unlike a product, a group missing on one side counts as 0 there: 3 against nothing gives -3
    // and a share of -1, nothing against 2 gives 2 and no share.
    const [one, other] = [groupsA.get(name) ?? 0, groupsB.get(name) ?? 0]
    return { ten: name, a: one, b: other, lech: other - one, lech_pct: share(other - one, one) }
  })
  // Sorted by the size of the change in either direction, so -3 comes before 2.
  nhom.sort((one, other) => Math.abs(other.lech) - Math.abs(one.lech))

  const lech = b.cfp_binh_quan - a.cfp_binh_quan
  return {
    a: tomTat(a, periodOf?.(a.du_an_id) ?? null),
    b: tomTat(b, periodOf?.(b.du_an_id) ?? null),
    san_pham,
    nhom,
    tong_hop: {
      cfp_a: a.cfp_binh_quan,
      cfp_b: b.cfp_binh_quan,
      lech,
      lech_pct: share(lech, a.cfp_binh_quan),
      phat_thai_a: a.tong_phat_thai,
      phat_thai_b: b.tong_phat_thai,
      san_luong_a: a.tong_san_luong,
      san_luong_b: b.tong_san_luong,
    },
  }
}
export type RunComparison = ReturnType<typeof soSanhKetQua>
