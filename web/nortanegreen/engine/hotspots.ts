// Which materials drive a product's footprint, and whether it uses more of them than the company's other products.
import { round } from '#utils/numbers'
import { laNongTruong } from './double-counting'
import { type FootprintResult, groupOf, type TrailEntry } from './footprint'

export const HOTSPOT_LIMITS = {
  /** Smallest share of a product's emission. */
  ty_trong_hotspot: 0.03,
  so_dong_moi_san_pham: 8,
  /** Red from this intensity on, whatever the share. */
  lan_do: 5,
  /** Red together with an intensity of at least `HIGH_RATIO`, otherwise orange. */
  ty_trong_do: 0.2,
  lan_cam: 2,
  ty_trong_cam: 0.1,
  so_chi_so_cuong_do: 12,
}

/** Intensities between these two are usual. */
const HIGH_RATIO = 1.2
const LOW_RATIO = 0.8

export const HOTSPOT_LEVELS = { DO: 'DO', CAM: 'CAM', VANG: 'VANG' } as const
export const HOTSPOT_LEVEL_LABELS = {
  DO: 'ĐỎ – bất thường trọng yếu',
  CAM: 'CAM – cường độ cao / chưa khớp tổng',
  VANG: 'VÀNG – theo dõi',
} as const

export interface Hotspot {
  ma_san_pham: string
  ten_san_pham: string
  /** Names the line in the review register. */
  tieu_de: string
  ten_vat_tu: string
  don_vi: string
  nhom: string
  nong_truong: boolean
  so_dong: number
  so_luong: number
  phat_thai: number
  /** Share of the product's emission, a fraction. */
  ty_trong: number
  /** kgCO2e of this material per kg of the product, and of all products that use it. */
  cuong_do: number
  mat_bang: number | null
  /** The one over the other; null when no other product uses the material. */
  lan_mat_bang: number | null
  muc: keyof typeof HOTSPOT_LEVELS
  nhan_muc: string
  ly_do_muc: string
}

/** One material over all products that use it. */
export interface Intensity {
  tieu_de: string
  don_vi: string
  phat_thai: number
  mat_bang: number
  theo_san_pham: { ma_san_pham: string; cuong_do: number }[]
}

export interface ReviewResult {
  hotspot: Hotspot[]
  chi_so_cuong_do: Intensity[]
}

const fold = (text: string | null | undefined) => (text ?? '').normalize('NFC').trim().toLowerCase()
const khoaVatTu = (entry: Pick<TrailEntry, 'ten_vat_tu' | 'don_vi'>) =>
  `${fold(entry.ten_vat_tu)}|${fold(entry.don_vi)}`
const chia = (a: number, b: number) => (b > 0 ? a / b : 0)

/** Ties a record of the review register to a hotspot. */
export const hotspotKey = (product: string | null | undefined, title: string | null | undefined) =>
  `${product ?? ''}||${fold(title)}`

/** With a point: texts of the review are compared between editions. */
const decimals = (value: number, digits: number) => round(value, digits).toFixed(digits)

export function xepMuc(
  share: number,
  ratio: number | null | undefined,
  thresholds: typeof HOTSPOT_LIMITS = HOTSPOT_LIMITS,
): Pick<Hotspot, 'muc' | 'ly_do_muc'> {
  const times = ratio ?? null
  const reasons: string[] = []
  if (share >= thresholds.ty_trong_cam) reasons.push(`đóng góp ${decimals(share * 100, 1)}% CFP sản phẩm`)
  if (times !== null && times >= HIGH_RATIO) reasons.push(`đậm hơn mặt bằng nội bộ ${decimals(times, 2)} lần`)
  else if (times !== null && times < LOW_RATIO) reasons.push(`nhạt hơn mặt bằng nội bộ ${decimals(times, 2)} lần`)
  const because = (otherwise: string) => reasons.join('; ') || otherwise

  const atLeast = (limit: number) => times !== null && times >= limit
  if (atLeast(thresholds.lan_do) || (share >= thresholds.ty_trong_do && atLeast(HIGH_RATIO)))
    return { muc: 'DO', ly_do_muc: because('vượt ngưỡng bất thường') }
  if (atLeast(thresholds.lan_cam) || share >= thresholds.ty_trong_cam)
    return { muc: 'CAM', ly_do_muc: because('cần đối chiếu nguồn') }
  return { muc: 'VANG', ly_do_muc: because('trong mặt bằng, theo dõi định kỳ') }
}

export function phanTichRaSoat(
  result: Pick<FootprintResult, 'san_pham' | 'vet_kiem_toan'>,
  options: Partial<typeof HOTSPOT_LIMITS> = {},
): ReviewResult {
  const thresholds = { ...HOTSPOT_LIMITS, ...options }
  const products = new Map(result.san_pham.map((product) => [product.ma, product]))
  const materials = usedMaterials(result.vet_kiem_toan, products)
  const severity = { DO: 0, CAM: 1, VANG: 2 }
  const hotspots: Hotspot[] = []
  const intensities: Intensity[] = []

  for (const uses of materials.values()) {
    const [first] = uses
    if (!first) continue
    const emission = uses.reduce((sum, use) => sum + use.phat_thai, 0)
    const mat_bang = chia(
      emission,
      uses.reduce((sum, use) => sum + products.get(use.ma_san_pham)!.san_luong_kg, 0),
    )
    const withIntensity = uses.map((use) => ({
      ...use,
      cuong_do: chia(use.phat_thai, products.get(use.ma_san_pham)!.san_luong_kg),
    }))
    intensities.push({
      tieu_de: first.tieu_de,
      don_vi: first.don_vi,
      phat_thai: emission,
      mat_bang,
      theo_san_pham: withIntensity.map(({ ma_san_pham, cuong_do }) => ({ ma_san_pham, cuong_do })),
    })
    const comparable = uses.length > 1 && mat_bang > 0
    for (const use of withIntensity) {
      const share = chia(use.phat_thai, products.get(use.ma_san_pham)!.tong_phat_thai)
      if (share < thresholds.ty_trong_hotspot) continue
      const lan_mat_bang = comparable ? use.cuong_do / mat_bang : null
      const level = xepMuc(share, lan_mat_bang, thresholds)
      hotspots.push({
        ...use,
        ty_trong: share,
        mat_bang: comparable ? mat_bang : null,
        lan_mat_bang,
        ...level,
        nhan_muc: HOTSPOT_LEVEL_LABELS[level.muc],
      })
    }
  }

  return {
    // Abnormal ones first, so that the limit per product never drops them.
    hotspot: result.san_pham.flatMap(({ ma }) =>
      hotspots
        .filter((hotspot) => hotspot.ma_san_pham === ma)
        .sort((one, other) => severity[one.muc] - severity[other.muc] || other.ty_trong - one.ty_trong)
        .slice(0, thresholds.so_dong_moi_san_pham),
    ),
    chi_so_cuong_do: intensities
      .sort((one, other) => other.phat_thai - one.phat_thai)
      .slice(0, thresholds.so_chi_so_cuong_do),
  }
}

type Use = Omit<Hotspot, 'ty_trong' | 'cuong_do' | 'mat_bang' | 'lan_mat_bang' | 'muc' | 'nhan_muc' | 'ly_do_muc'>

/** By material, farm and factory apart: what each product uses of it. */
function usedMaterials(trail: readonly TrailEntry[], products: ReadonlyMap<string, { nhan: string }>) {
  const materials = new Map<string, Map<string, Use>>()
  for (const entry of trail) {
    const product = entry.ma_san_pham === null ? undefined : products.get(entry.ma_san_pham)
    if (!product || !entry.duoc_tinh || !entry.phat_thai) continue
    const farm = laNongTruong(entry.lop)
    const key = `${farm ? 'NT' : 'NM'}|${khoaVatTu(entry)}`
    const uses = materials.get(key) ?? new Map<string, Use>()
    materials.set(key, uses)
    const ten_vat_tu = entry.ten_vat_tu?.trim() ?? ''
    const don_vi = entry.don_vi?.trim() ?? ''
    const use = uses.get(entry.ma_san_pham!) ?? {
      ma_san_pham: entry.ma_san_pham!,
      ten_san_pham: product.nhan,
      tieu_de: `${ten_vat_tu} (${don_vi}) – ${farm ? 'nông trường' : 'nhà máy'}`,
      ten_vat_tu,
      don_vi,
      nhom: groupOf(entry),
      nong_truong: farm,
      so_dong: 0,
      so_luong: 0,
      phat_thai: 0,
    }
    use.so_dong++
    use.so_luong += entry.so_luong_phan_bo
    use.phat_thai += entry.phat_thai
    uses.set(entry.ma_san_pham!, use)
  }
  return new Map([...materials].map(([key, uses]) => [key, [...uses.values()]]))
}
