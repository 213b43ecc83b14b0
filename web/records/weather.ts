// The weather that a reception point declares for its lots in the garden diary of the weighing application:
// `cansanluong_thoitiet`, one document for each point and day. Only the weighing application writes them.
import type { StoredDate } from './values'

export const WEATHER = 'cansanluong_thoitiet'

export interface WeatherKind {
  label: string
  ico: string
  color: string
  /** Rises from light to heavy weather. */
  ord: number
}

/** By the keys of the garden diary, from light to heavy. The colours stand out on a satellite picture. */
export const WEATHER_KINDS = {
  nang: { label: 'Nắng ráo', ico: '☀️', color: '#facc15', ord: 1 },
  it_may: { label: 'Ít mây', ico: '🌤️', color: '#fb923c', ord: 2 },
  am_u: { label: 'Âm u', ico: '☁️', color: '#94a3b8', ord: 3 },
  mua_nho: { label: 'Mưa nhỏ', ico: '🌦️', color: '#67e8f9', ord: 4 },
  mua_vua: { label: 'Mưa vừa', ico: '🌧️', color: '#3b82f6', ord: 5 },
  mua_to: { label: 'Mưa to', ico: '🌊', color: '#1e3a8a', ord: 6 },
  dong_loc: { label: 'Dông lốc', ico: '⛈️', color: '#7e22ce', ord: 7 },
} satisfies Record<string, WeatherKind>

/** What the weather did to the tapping of the day; "khong": nothing. */
export const WEATHER_IMPACTS: Record<string, string> = {
  khong: 'Không ảnh hưởng',
  cao_tre: 'Cạo trễ',
  cao_mot_phan: 'Cạo một phần',
  nghi_cao: 'Nghỉ cạo',
  troi_mu: 'Trôi mủ',
}
/** Latex of the day is lost. */
export const SEVERE_IMPACTS: readonly string[] = ['nghi_cao', 'troi_mu']

export interface RainSpell {
  /** Kind of weather. */
  tinh_trang?: string
  /** `HH:MM`; without an end it still rains. */
  tu?: string
  den?: string
}

export interface WeatherDeclaration {
  /** `YYYY-MM-DD` */
  ngay: string
  /** Reception point. */
  idbophan: string
  /** Kind of weather of the whole day. */
  tinh_trang: string
  dot_mua?: RainSpell[]
  /** When it was so, as written: "05:30–07:00". */
  thoi_gian?: string
  anh_huong?: string
  /** Share of the point's trees that were affected, per cent. */
  pct_anh_huong?: number | string
  ghichu?: string
  updatedAt?: StoredDate
}
