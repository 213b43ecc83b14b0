// The carbon footprint of a period's products, with an audit trail in which each figure leads back to its source line.
// Quantities are in the line's unit, emissions in kgCO2e, `cfp` in kgCO2e per kg of product. Nothing is rounded.
import { thisMoment } from '#utils/dates'
import { BoPhanBo, type Ratios, type Share } from './allocation'
import { type ByOrigin, loaiCFP, theoNguon } from './carbon-origin'
import { LINE_KINDS, SCOPES, LAYER_NAMES } from './constants'
import { danhDauDongDoiChieu, type DoubleCount } from './double-counting'
import { phamViTuMaEF, ThuVienEF } from './emission-factors'
import type { EngineInput, LineInput, ProductInput } from './input'
import { chuanHoaTrangThai, duocTinh, LINE_STATE_LABELS } from './line-states'
import { bangNhanSanPham } from './product-labels'

export const ENGINE_VERSION = '1.0.0'

/** One for each source line and product that receives a part of it. */
export interface TrailEntry {
  audit_id: string
  id_dong_nguon: LineInput['id']
  lop: LineInput['lop']
  ten_lop: string
  dia_diem: LineInput['dia_diem']
  /**
   * Null when no product receives the line; the entry still stands in the trail, uncounted.
   */
  ma_san_pham: string | null
  nhom: LineInput['nhom']
  ten_vat_tu: LineInput['ten_vat_tu']
  don_vi: LineInput['don_vi']
  loai_dong: string
  so_luong_nguon: LineInput['so_luong']
  ty_le_phan_bo: number
  so_luong_phan_bo: number
  ef_code: LineInput['ef_code']
  ef: number | null
  so_khop_ef: string
  pham_vi: string
  trang_thai: string
  nhan_trang_thai: string
  duoc_tinh: boolean
  /**
   * Null on a counted entry. An uncounted one can have null too, when its only obstacle is an
   * allocated quantity that is no finite number; `excluded` files that under 'KHONG_RO'.
   */
  ly_do_loai: string | null
  phat_thai: number
  evidence_id: string | null
  chung_tu: string | null
  chu_du_lieu: string | null
}

/**
 * `scope1` to `scope3` and `sinh_hoc` are parts of `tong_phat_thai`, not additions to it: each
 * counted entry enters the total and exactly one of the four.
 */
interface Sums {
  tong_phat_thai: number
  scope1: number
  scope2: number
  scope3: number
  sinh_hoc: number
}

export interface ProductFootprint extends Sums {
  ma: string
  ten: ProductInput['ten']
  nhan: string
  san_luong_kg: number
  dia_diem_nguon: string | null
  cfp: number
  /** Per tonne. */
  cfp_tan: number
  theo_lop: Record<string, number>
  theo_nhom: Record<string, number>
  /**
   * This and `so_dong_loai` count trail entries: a line shared by three products counts once in
   * each.
   */
  so_dong_tinh: number
  so_dong_loai: number
  theo_nguon: ByOrigin
}

export interface Ranked {
  ten: string
  phat_thai: number
}

export interface FootprintResult {
  san_pham: ProductFootprint[]
  /**
   * `cfp_binh_quan` is total emission over total mass, not the mean of the products' `cfp`: 600 kg
   * at 2 and 400 kg at 5 give 3200 / 1000 = 3.2, not 3.5.
   */
  tong_hop: Sums & { tong_san_luong_kg: number; cfp_binh_quan: number; theo_nguon: ByOrigin }
  diem_nong: { theo_lop: Ranked[]; theo_nhom: Ranked[]; theo_ef: Ranked[] }
  dong_bi_loai: Record<string, { so_dong: number; so_luong: number }>
  vet_kiem_toan: TrailEntry[]
  phan_bo: { tong_san_luong_kg: number; ty_le: Ratios; tong_ty_le: number }
  chong_trung: DoubleCount[]
  meta: {
    phien_ban_engine: string
    tinh_luc: string
    so_dong_nguon: number
    so_dong_phan_bo: number
    don_vi_cong_bo: string
    ranh_gioi: string | null
    loai_cfp: string
  }
}

/**
 * This and the next constant stand in `ly_do_loai` beside line states and the factor library's
 * reasons. All become keys of `dong_bi_loai`, so a new reason must differ from them.
 */
export const NO_RECEIVING_PRODUCT = 'KHONG_CO_SAN_PHAM_NHAN_PHAN_BO'
export const REFERENCE_LINE = 'DONG_THAM_CHIEU'

/** How texts name a line's material: "Urê (kg)". */
export const lineName = (line: Pick<LineInput, 'ten_vat_tu' | 'don_vi'>) =>
  `${line.ten_vat_tu ?? ''} (${line.don_vi ?? ''})`

/**
 * An empty group falls back like a missing one. Product sums, ranking and hotspots share this
 * function, so that their group names match.
 */
export const groupOf = (entry: Pick<TrailEntry, 'nhom'>) => entry.nhom || 'Khác'

/**
 * Product sums, rankings and exclusions are all derived from the one trail, and the period's
 * totals from the product sums, so that a reader can follow them back. `data` belongs to the
 * caller, hence the copy before sorting.
 */
export function tinhCFP(data: EngineInput): FootprintResult {
  const period = data.du_an
  const products = [...data.san_pham].sort((one, other) => (one.thu_tu ?? 0) - (other.thu_tu ?? 0))
  const allocator = new BoPhanBo(products)
  // The trail has to be built from the lines returned here, not from `data.dong_lci`, or the marks
  // set against double counting would not reach it.
  const { dong_lci: lines, canh_bao: chong_trung } = danhDauDongDoiChieu(
    data.dong_lci,
    products,
    period?.pham_vi_chong_trung,
  )
  const trail = auditTrail(lines, new ThuVienEF(data.he_so ?? []), allocator)
  const assessed = !!period?.dluc_da_danh_gia
  // A declared 0 is shared out as 0, while anything but a number reaches the products as null.
  // With 100 declared, a ratio of 0.6 gives 60, and a product without a ratio gets 0.
  const landUse = period?.dluc_kgco2e
  const sums = productSums(trail, products)
  const totals = totalsOf(sums)
  const ty_le = allocator.heSoToanHe

  return {
    san_pham: sums.map((sum) => ({
      ...sum,
      // Land-use change is declared for the period; each product takes its part by mass.
      theo_nguon: theoNguon(sum, {
        dluc_da_danh_gia: assessed,
        dluc_kgco2e: typeof landUse === 'number' ? landUse * (ty_le[sum.ma] ?? 0) : null,
      }),
    })),
    tong_hop: { ...totals, theo_nguon: theoNguon(totals, { dluc_da_danh_gia: assessed, dluc_kgco2e: landUse }) },
    diem_nong: {
      theo_lop: ranking(trail, (entry) => entry.ten_lop),
      theo_nhom: ranking(trail, groupOf),
      theo_ef: ranking(trail, (entry) => entry.ef_code ?? ''),
    },
    dong_bi_loai: excluded(trail),
    vet_kiem_toan: trail,
    phan_bo: { tong_san_luong_kg: allocator.tongSanLuong, ty_le, tong_ty_le: allocator.kiemTraTongTyLe() },
    chong_trung,
    meta: {
      phien_ban_engine: ENGINE_VERSION,
      tinh_luc: thisMoment().toISOString(),
      so_dong_nguon: lines.length,
      so_dong_phan_bo: trail.length,
      don_vi_cong_bo: period?.don_vi_cong_bo || '1 kg sản phẩm',
      ranh_gioi: period?.ranh_gioi ?? null,
      loai_cfp: loaiCFP(period?.ranh_gioi),
    },
  }
}

/**
 * Each line yields one entry per share, or a single one without product, so the trail is never
 * shorter than the list of lines and keeps its order.
 */
function auditTrail(lines: readonly LineInput[], library: ThuVienEF, allocator: BoPhanBo): TrailEntry[] {
  const trail: TrailEntry[] = []
  for (const line of lines) {
    const state = chuanHoaTrangThai(line.trang_thai)
    const factor = library.tra(line.ef_code, line.don_vi)
    const loai_dong = line.loai_dong || LINE_KINDS.PHAT_THAI
    // The first obstacle wins: reference line, then state, then factor. A line marked CHECK with
    // an unknown factor is thus excluded as 'KIEM_TRA', and a reference line that is also cut off
    // as 'DONG_THAM_CHIEU'.
    const reason = loai_dong === LINE_KINDS.THAM_CHIEU ? REFERENCE_LINE : duocTinh(state) ? factor.ly_do : state
    const shares: (Share | null)[] = allocator.chia(line)
    // Without the null in place of a share, a line that nobody receives would vanish from trail
    // and exclusions.
    for (const share of shares.length ? shares : [null]) {
      // Once this is true, `phat_thai` below takes `factor.gia_tri` as present, so `library.tra`
      // has to give a `ly_do` whenever it has no value. The finite test keeps one broken quantity
      // from turning every sum it enters into NaN.
      const counted = !reason && !!share && Number.isFinite(share.so_luong)
      // `audit_id` is the position in this run's trail, from AUD-00001 on; a line added further up
      // shifts the later numbers.
      trail.push({
        audit_id: `AUD-${String(trail.length + 1).padStart(5, '0')}`,
        id_dong_nguon: line.id,
        lop: line.lop,
        ten_lop: LAYER_NAMES[line.lop ?? ''] ?? line.lop ?? '',
        dia_diem: line.dia_diem,
        ma_san_pham: share?.ma_san_pham ?? null,
        nhom: line.nhom,
        ten_vat_tu: line.ten_vat_tu,
        don_vi: line.don_vi,
        loai_dong,
        so_luong_nguon: line.so_luong,
        ty_le_phan_bo: share?.ty_le ?? 0,
        so_luong_phan_bo: share?.so_luong ?? 0,
        ef_code: line.ef_code,
        ef: factor.gia_tri,
        so_khop_ef: factor.so_khop,
        pham_vi: line.scope || phamViTuMaEF(line.ef_code),
        trang_thai: state,
        nhan_trang_thai: LINE_STATE_LABELS[state] ?? state,
        duoc_tinh: counted,
        ly_do_loai: reason ?? (share ? null : NO_RECEIVING_PRODUCT),
        phat_thai: counted ? share.so_luong * factor.gia_tri! : 0,
        evidence_id: line.evidence_id ?? null,
        chung_tu: line.chung_tu ?? null,
        chu_du_lieu: line.chu_du_lieu ?? null,
      })
    }
  }
  return trail
}

/**
 * Any other label falls to `scope3`, so that no counted emission is missing from the breakdown of
 * the total.
 */
const scopeField = (label: string) =>
  label === SCOPES.SCOPE1
    ? 'scope1'
    : label === SCOPES.SCOPE2
      ? 'scope2'
      : label === SCOPES.SINH_HOC
        ? 'sinh_hoc'
        : 'scope3'

const addTo = (sums: Map<string, number>, key: string, amount: number) => sums.set(key, (sums.get(key) ?? 0) + amount)

function productSums(trail: readonly TrailEntry[], products: readonly ProductInput[]) {
  const labels = bangNhanSanPham(products)
  const sums = products.map((product) => ({
    ma: product.ma,
    ten: product.ten,
    nhan: labels.get(product.ma) || product.ten || '',
    san_luong_kg: product.san_luong_kg ?? 0,
    dia_diem_nguon: product.dia_diem_nguon ?? null,
    tong_phat_thai: 0,
    scope1: 0,
    scope2: 0,
    scope3: 0,
    sinh_hoc: 0,
    layers: new Map<string, number>(),
    groups: new Map<string, number>(),
    so_dong_tinh: 0,
    so_dong_loai: 0,
  }))
  // Codes must be unique here: of two products with one code the map keeps the later row, which
  // then takes all their entries.
  const byCode = new Map(sums.map((sum) => [sum.ma, sum]))
  for (const entry of trail) {
    const sum = byCode.get(entry.ma_san_pham ?? '')
    // The null test keeps lines without a receiving product from matching some product through the
    // fallback key of the lookup.
    if (!sum || entry.ma_san_pham === null) continue
    if (!entry.duoc_tinh) {
      sum.so_dong_loai++
      continue
    }
    sum.so_dong_tinh++
    sum.tong_phat_thai += entry.phat_thai
    sum[scopeField(entry.pham_vi)] += entry.phat_thai
    addTo(sum.layers, entry.ten_lop, entry.phat_thai)
    addTo(sum.groups, groupOf(entry), entry.phat_thai)
  }
  return sums.map(
    ({ layers, groups, so_dong_tinh, so_dong_loai, ma, ten, nhan, san_luong_kg, dia_diem_nguon, ...sum }) => {
      const cfp = san_luong_kg > 0 ? sum.tong_phat_thai / san_luong_kg : 0
      return {
        ma,
        ten,
        nhan,
        san_luong_kg,
        dia_diem_nguon,
        tong_phat_thai: sum.tong_phat_thai,
        cfp,
        cfp_tan: cfp * 1000,
        scope1: sum.scope1,
        scope2: sum.scope2,
        scope3: sum.scope3,
        sinh_hoc: sum.sinh_hoc,
        theo_lop: Object.fromEntries(layers),
        theo_nhom: Object.fromEntries(groups),
        so_dong_tinh,
        so_dong_loai,
      }
    },
  )
}

/**
 * Adds up product rows, not trail entries, so the period's total equals that of the products
 * shown. An empty list gives 0 throughout.
 */
function totalsOf(products: readonly (Sums & { san_luong_kg: number })[]) {
  const add = (value: (product: Sums & { san_luong_kg: number }) => number) =>
    products.reduce((sum, product) => sum + value(product), 0)
  const tong_phat_thai = add((product) => product.tong_phat_thai)
  const tong_san_luong_kg = add((product) => product.san_luong_kg)
  return {
    tong_phat_thai,
    tong_san_luong_kg,
    scope1: add((product) => product.scope1),
    scope2: add((product) => product.scope2),
    scope3: add((product) => product.scope3),
    sinh_hoc: add((product) => product.sinh_hoc),
    cfp_binh_quan: tong_san_luong_kg > 0 ? tong_phat_thai / tong_san_luong_kg : 0,
  }
}

/** Largest first; equal ones keep the order of the trail. */
function ranking(trail: readonly TrailEntry[], nameOf: (entry: TrailEntry) => string): Ranked[] {
  const sums = new Map<string, number>()
  for (const entry of trail) if (entry.duoc_tinh) addTo(sums, nameOf(entry), entry.phat_thai)
  return [...sums].map(([ten, phat_thai]) => ({ ten, phat_thai })).sort((one, other) => other.phat_thai - one.phat_thai)
}

/**
 * A cut-off line shared by two products adds 2 to `so_dong`. One without a receiving product adds
 * 1, but nothing to `so_luong`, as no quantity was allocated.
 */
function excluded(trail: readonly TrailEntry[]) {
  const byReason = new Map<string, { so_dong: number; so_luong: number }>()
  for (const entry of trail) {
    if (entry.duoc_tinh) continue
    const reason = entry.ly_do_loai ?? 'KHONG_RO'
    const sum = byReason.get(reason) ?? { so_dong: 0, so_luong: 0 }
    sum.so_dong++
    sum.so_luong += entry.so_luong_phan_bo
    byReason.set(reason, sum)
  }
  return Object.fromEntries(byReason)
}
