// What may lie behind a day out of control: the point that differs most, the weather, stimulants of the days before.
import type { StimulantApplication } from '#records/field-diary'
import { WEATHER_IMPACTS, WEATHER_KINDS, type WeatherDeclaration } from '#records/weather'
import type { PointDay } from '#records/yield-tables'
import { addDays } from '#utils/dates'
import type { DayEntry } from './days'

export interface Causes {
  day: DayEntry
  /** The reception points that make up most of the difference, in dry kg. */
  points: { point: string; kg: number }[]
  /** The heaviest weather that was declared, how many points had rain, and what it did to the tapping. */
  weather: string
  wet: number
  impacts: string[]
  /** Lots stimulated on the day or the three days before. */
  stimulated: string[]
}

/** Stimulants show in the latex of the following tappings. */
const STIMULATED_DAYS = 3
const kindOf = (key: string) => WEATHER_KINDS[key as keyof typeof WEATHER_KINDS]

export function causes(
  out: readonly DayEntry[],
  rows: readonly Partial<PointDay>[],
  weather: readonly Partial<WeatherDeclaration>[],
  stimulants: readonly Partial<StimulantApplication>[],
  ofScope: (point: string) => boolean,
): Causes[] {
  const told = weather.filter(({ idbophan = '' }) => ofScope(idbophan))
  const applied = stimulants.filter(({ idbophan = '' }) => ofScope(idbophan))
  return out.map((day) => {
    const points = rows
      .filter(({ ngay }) => ngay === day.ngay)
      .map(({ toId = '', dk_qk = 0, qt_qk = 0 }) => ({ point: toId, kg: qt_qk - dk_qk }))
      .sort((a, b) => Math.abs(b.kg) - Math.abs(a.kg))
      .slice(0, 3)
    // A point may have declared twice: the last one counts, as on the garden map.
    const ofDay = told.filter(({ ngay }) => ngay === day.ngay)
    const declared = [...new Map(ofDay.map((one) => [one.idbophan, one])).values()]
    const kinds = declared.flatMap(({ tinh_trang = '' }) => kindOf(tinh_trang) ?? [])
    const heaviest = [...kinds].sort((a, b) => b.ord - a.ord)[0]
    const impacts = declared.flatMap(({ anh_huong = '' }) =>
      anh_huong && anh_huong !== 'khong' ? [WEATHER_IMPACTS[anh_huong] ?? anh_huong] : [],
    )
    const since = addDays(day.ngay, -STIMULATED_DAYS)
    const lots = applied.flatMap(({ ngay = '', idvc_danhmuc_lo = '' }) =>
      ngay >= since && ngay <= day.ngay && idvc_danhmuc_lo ? [idvc_danhmuc_lo] : [],
    )
    return {
      day,
      points,
      weather: heaviest ? `${heaviest.ico} ${heaviest.label}` : '',
      wet: kinds.filter(({ ord }) => ord >= WEATHER_KINDS.mua_nho.ord).length,
      impacts: [...new Set(impacts)],
      stimulated: [...new Set(lots)],
    }
  })
}
