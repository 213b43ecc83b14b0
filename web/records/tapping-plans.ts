// Who taps which panel on a day: `cansanluong_kehoach`, a document for each worker, panel and day. Written by the weighing
// application of the reception points, only read here.

export const TAPPING_PLANS = 'cansanluong_kehoach'

export interface TappingPlan {
  /** `YYYY-MM-DD` */
  ngay: string
  idnhanvien?: string
  /** As the reception point wrote it. */
  ten_nhanvien?: string
  /** Panel, and its session. */
  idvc_phancao?: string
  idphiencao?: string
  /** Team and reception point. */
  idphongban?: string
  idbophan?: string
  /** On leave: 1, "1" or true. */
  nghi_cao?: number | string | boolean | null
  ly_do_nghi?: string
  /** Who taps in the worker's place: a code, or a JSON list of `{ id, name }`. */
  idnhanvien_caochoang?: string
}
