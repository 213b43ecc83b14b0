// From fresh to dry latex: `cansanluong_heso_drc`, and two documents of `cansanluong_config`. Stations download them.
import type { Declaration } from './declaration'
import type { Loai } from './weighings'

/** How much of a latex kind is dry rubber, for a range of days. The periods of a team and kind never overlap. */
export interface DrcFactor {
  loai_mu: Exclude<Loai, 'nuoc'>
  /** Team; empty: for all teams without a factor of their own. */
  idphongban?: string
  /** Percent. */
  heso_drc: number
  /** First and last day `YYYY-MM-DD`, both included; null while it is open. */
  ngay_hieuluc?: string
  ngay_hethieuluc?: string | null
  /** False or 0: switched off, whatever its days. */
  active?: boolean | number
  updatedAt?: string
  updatedBy?: string
  /** "app-sanluong", or "machine_…" from a weighing station. */
  source?: string
}

export const DRC_FACTOR_FIELDS: Declaration<DrcFactor> = {
  name: 'cansanluong_heso_drc',
  holds: {
    loai_mu: { is: 'choice', label: 'Loại mủ', of: ['chen', 'dong', 'day'] },
    heso_drc: { is: 'number', label: 'Hệ số DRC', unit: '%', min: 0, max: 100, usual: [20, 90] },
    ngay_hieuluc: { is: 'day', label: 'Ngày hiệu lực', from: '2000-01-01', ahead: 366, usual: 31 },
  },
}

/** `heso_tsc_drc`: DRC of field latex = its TSC × `value`. */
export interface TscFactor {
  value?: number
  updatedAt?: string
  updatedBy?: string
}
export const DEFAULT_TSC_FACTOR = 0.9

/** `thung`: the buckets in which latex is weighed; `items` is a list of `Bucket` as JSON text. */
export interface Buckets {
  items?: string
  updatedAt?: string
  updatedBy?: string
}
export interface Bucket {
  code: string
  name: string
  /** Tare weight in kg. */
  khoiluong: number
}
export const DEFAULT_BUCKETS: readonly Bucket[] = [
  { code: 'TL', name: 'Thùng lớn', khoiluong: 5 },
  { code: 'TN', name: 'Thùng nhỏ', khoiluong: 2.5 },
]
