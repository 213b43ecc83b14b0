// The company's scale for the skill of tappers: faults with their points, depths, shaving, grades.

/** The notice on which the scale rests. */
export const NOTICE = '1325/TB-CSDV'
/** Trees of a sheet. */
export const KT_CAY = 10

export const KT_MIENG_TEN: Record<string, string> = {
  ngua_ns: 'Ngửa nguyên sinh',
  ngua_ts: 'Ngửa tái sinh',
  up_ks: 'Úp có kiểm soát',
  up_tm: 'Úp tận thu',
}
export const RHYTHMS = ['d3', 'd4', 'd5'] as const
export const PANELS = [1, 2, 3, 4, 5, 6] as const

export const isFaceDown = (cut: string) => cut.startsWith('up')

type Column = 'ngua' | 'up'
export interface Fault {
  code: string
  /** A detail stands in parentheses. */
  label: string
  /** Deduction for each tree. */
  points: Record<Column, number>
  /** Follows from the readings: nobody ticks it. */
  computed?: true
}

const fault = (code: string, label: string, ngua: number, up = ngua, computed?: true): Fault => ({
  code,
  label,
  points: { ngua, up },
  ...(computed && { computed }),
})
export const KT_LOI: readonly Fault[] = [
  fault('sat', 'Cạo sát (quá sâu, dễ phạm)', 2, 2, true),
  fault('canNhe', 'Cạn nhẹ (nông hơn mức đúng)', 0.5, 0.5, true),
  fault('canNang', 'Cạn nặng (bỏ sót mạch mủ)', 1, 1, true),
  fault('pham', 'Phạm cây (chạm gỗ)', 3),
  fault('mong', 'Mỏng dăm (dưới mức hao dăm thấp nhất)', 0.5),
  fault('dayNhe', 'Dày dăm nhẹ (vượt mức hao dăm cao nhất)', 0.5, 1),
  fault('dayNang', 'Dày dăm nặng (vượt xa mức hao dăm)', 1, 2),
  fault('doDoc', 'Sai độ dốc (miệng cạo lệch quá 2°)', 1),
  fault('luonSong', 'Lượn sóng (miệng cạo không phẳng)', 0.5),
  fault('vuotRanh', 'Vượt ranh (tiền hoặc hậu)', 1),
  fault('lechHau', 'Không vuông hậu (tiền, hậu bị lẹm)', 0.5),
  fault('veSinh', 'Vệ sinh kém (chén, kiềng, máng)', 0.5),
]
export const KT_LOI_MAP: ReadonlyMap<string, Fault> = new Map(KT_LOI.map((one) => [one.code, one]))

export const ktCol = (cut: string): Column => (isFaceDown(cut) ? 'up' : 'ngua')
export const ktDiem = (code: string, cut: string) => KT_LOI_MAP.get(code)?.points[ktCol(cut)] ?? 0
export const shortLabel = (code: string) => (KT_LOI_MAP.get(code)?.label ?? code).split('(')[0]!.trim()

/** Depths in mm, by tapping age. */
export const KT_SAU = {
  '12': { dungMin: 1.1, dungMax: 1.5, nheMin: 1.6, nheMax: 1.9 },
  '3': { dungMin: 1, dungMax: 1.3, nheMin: 1.4, nheMax: 1.7 },
} as const

export interface Shaving {
  /** Mm of one cut; 0: no lower bound. */
  min: number
  max: number
  /** Above it the shaving is heavily thick. */
  nangTu: number
  /** The most bark that may be consumed, in words. */
  hv: string
}

/** By panel: the first, the second and third, the fourth, all further ones. */
const byPanel = <Value>(panel: number, values: readonly [Value, Value, Value, Value]) =>
  values[panel === 1 ? 0 : panel <= 3 ? 1 : panel === 4 ? 2 : 3]

export function ktHaoDam(cut: string, rhythm: string, panel: number): Shaving {
  const d3 = rhythm === 'd3'
  const b = Math.trunc(panel) || 1
  if (cut === 'ngua_ns')
    return d3
      ? {
          min: 1.1,
          max: byPanel(b, [1.3, 1.4, 1.5, 1.6]),
          nangTu: 2,
          hv: `${byPanel(b, [18, 18, 19, 20])} cm/năm`,
        }
      : {
          min: 1.2,
          max: byPanel(b, [1.4, 1.5, 1.6, 1.7]),
          nangTu: 2.2,
          hv: `${byPanel(b, [15, 14, 15, 16])} cm/năm`,
        }
  if (cut === 'ngua_ts') return { min: 1.2, max: 1.6, nangTu: 2.2, hv: '—' }
  if (cut === 'up_ks')
    return d3
      ? { min: 0, max: 2, nangTu: 2.5, hv: '3,2 cm/tháng' }
      : { min: 0, max: 2.2, nangTu: 2.8, hv: '2,7 cm/tháng' }
  return d3 ? { min: 0, max: 3, nangTu: 3.5, hv: '4,5 cm/tháng' } : { min: 0, max: 3.5, nangTu: 4, hv: '4,0 cm/tháng' }
}

/** The most points of each grade. */
const grades: Record<Column, readonly (readonly [most: number, grade: string])[]> = {
  ngua: [
    [4, 'Xuất sắc'],
    [8, 'Giỏi'],
    [12, 'Khá'],
    [18, 'Trung bình'],
  ],
  up: [
    [5, 'Xuất sắc'],
    [10, 'Giỏi'],
    [15, 'Khá'],
    [22, 'Trung bình'],
  ],
}
export const ktXepLoai = (points: number, cut: string) =>
  grades[ktCol(cut)].find(([most]) => points <= most)?.[1] ?? 'Kém'
