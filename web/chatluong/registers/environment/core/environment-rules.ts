// Temperature and humidity of the laboratory's rooms: what a reading says once it is corrected, and whether it lies
// within the limits. These are the prescribed range, narrowed at both ends by the instrument's uncertainty.
import type { EnvArea, EnvConditions, EnvReading, EnvSheet } from '#records/laboratory-registers'
import { lastDay, showDay, today } from '#utils/dates'
import { mean, readNumber, round, showNumber } from '#utils/numbers'
import { readingsInOrder } from '#chatluong/frame/core/readings'

/** When in the day a reading is taken. The codes sort as the day goes; narrow places show the last word. */
export const MT_BUOI: Record<string, string> = { 1: 'Đầu giờ sáng', 2: 'Đầu giờ chiều', 3: 'Đầu ca tối' }

/** "sáng" */
export const slotOf = ({ buoi }: Pick<EnvReading, 'buoi'>) => MT_BUOI[buoi]?.split(' ').at(-1) ?? ''

export const quantities = [
  {
    key: 'nhietDo',
    read: 'nhietDoDo',
    name: 'Nhiệt độ',
    unit: '°C',
    min: 'tMin',
    max: 'tMax',
    correction: 'shcNhiet',
    u: 'uNhiet',
  },
  {
    key: 'doAm',
    read: 'doAmDo',
    name: 'Độ ẩm',
    unit: '%',
    min: 'hMin',
    max: 'hMax',
    correction: 'shcAm',
    u: 'uAm',
  },
] as const
export type Quantity = (typeof quantities)[number]

type Conditions = Partial<EnvConditions>
const certified = ['shcNhiet', 'shcAm', 'uNhiet', 'uAm'] as const
export type Corrections = Record<(typeof certified)[number], number>

/** A reading may carry the set by which it was taken: then nothing of the area's counts. */
export function correctionsOf(area?: Conditions | null, reading?: Conditions | null): Corrections {
  const own = certified.some((field) => readNumber(reading?.[field]) !== null)
  const source = own ? reading : area
  return Object.fromEntries(certified.map((field) => [field, readNumber(source?.[field]) ?? 0])) as Corrections
}

export type AreaLimits = Corrections & Record<Quantity['min' | 'max'], number | null>

export function areaLimits(area?: Conditions | null, reading?: Conditions | null): AreaLimits {
  const set = correctionsOf(area, reading)
  const moved = (bound: unknown, by: number) => {
    const number = readNumber(bound)
    return number === null ? null : number + by
  }
  const bounds = quantities.flatMap(({ min, max, u }) => [
    [min, moved(area?.[min], set[u])],
    [max, moved(area?.[max], -set[u])],
  ])
  return { ...set, ...Object.fromEntries(bounds) } as AreaLimits
}

/** 27.1 + 0.3 is a trifle more than 27.4 for a computer. */
const ROUNDING = 1e-9
/** A value on a limit lies within. */
export const isBelow = (value: number, min: number | null) => min !== null && value < min - ROUNDING
export const isAbove = (value: number, max: number | null) => max !== null && value > max + ROUNDING

/** What the instrument showed, corrected. */
export function correctedReading(read: number | null, { correction }: Quantity, area: Conditions) {
  return read === null ? null : round(read + correctionsOf(area)[correction], 4)
}

/** How computed figures are shown. */
export const showReading = (value: unknown) => showNumber(round(readNumber(value) ?? 0, 2))

/** Why a reading is out of limits; empty when it is within them. */
export function violations(reading: Partial<EnvReading>, area: Conditions | undefined): string[] {
  const limits = areaLimits(area, reading)
  return quantities.flatMap(({ key, name, unit, min, max }) => {
    const value = readNumber(reading[key])
    if (value === null) return []
    const reason = (sign: string, limit: number | null) =>
      `${name} ${showReading(value)}${unit} ${sign} ${showReading(limit)}${unit}`
    return [
      ...(isBelow(value, limits[min]) ? [reason('<', limits[min])] : []),
      ...(isAbove(value, limits[max]) ? [reason('>', limits[max])] : []),
    ]
  })
}

const side = (bound: unknown) => showNumber(bound) || '—'
/** "25–29"; a missing side shows a dash. */
export const showSpan = (min: unknown, max: unknown, dash = '–') => `${side(min)}${dash}${side(max)}`
/** Is anything prescribed for it? */
export const isLimited = (area: Conditions, { min, max }: Quantity) =>
  readNumber(area[min]) !== null || readNumber(area[max]) !== null

/** "Nhiệt độ 25,3–28,7°C · Độ ẩm 57–73%" */
export function effectiveRange(area: Conditions) {
  const limits = areaLimits(area)
  const parts = quantities
    .filter((one) => isLimited(area, one))
    .map(({ name, unit, min, max }) => `${name} ${showSpan(limits[min], limits[max])}${unit}`)
  return parts.join(' · ') || 'chưa đặt ngưỡng'
}

/** "25–29°C · 55–75%"; '' without any. */
export const prescribedRange = (area: Conditions) =>
  quantities
    .filter((one) => isLimited(area, one))
    .map(({ unit, min, max }) => showSpan(area[min], area[max]) + unit)
    .join(' · ')

// ---- sheets

/** "MT-20260601-PHNGCN": a label, no key. */
export const sheetCode = (day: string, area: string) =>
  `MT-${day.replaceAll('-', '')}-${area.replace(/\W/g, '').slice(0, 10).toUpperCase()}`

export const watcherOf = (area: Partial<EnvArea> | undefined) => area?.nguoiTheoDoi || 'Kiểm nghiệm viên'

/** What a sheet keeps of its area: what is changed there later never changes the sheet's verdicts. */
export function copyOfArea(area: EnvArea, hanHC: string, keeper = ''): EnvSheet['ts'] {
  const { id = '', ten, moTa, thietBiId } = area
  return {
    khuVucId: id,
    tenKhuVuc: ten || '',
    moTa: moTa || '',
    // Older areas have numbers as text.
    tMin: readNumber(area.tMin),
    tMax: readNumber(area.tMax),
    hMin: readNumber(area.hMin),
    hMax: readNumber(area.hMax),
    ...correctionsOf(area),
    soLanNgay: readNumber(area.soLanNgay) || null,
    nguoiTheoDoi: keeper.trim() || watcherOf(area),
    thietBiId: thietBiId || '',
    hanHC,
  }
}

export const firstDayOf = ({ ngayBatDau, ky }: EnvSheet) => ngayBatDau || (ky ? `${ky}-01` : '')
/** The sheet's last day: that of the instrument's calibration, of an older sheet that of its month. '' when not known. */
export const lastDayOf = ({ ts, ky }: EnvSheet) => ts.hanHC || (ky ? lastDay(ky) : '')
export const hasEnded = (sheet: EnvSheet, today: string) => !!lastDayOf(sheet) && lastDayOf(sheet) < today

/**
 * The sheet by the day on which its instrument is due now: the certificate may have been corrected since it began, or gone to
 * the device that it was for. A later day is that of a new calibration, and of the next sheet.
 */
export const dueBy = (sheet: EnvSheet, due = ''): EnvSheet =>
  due && due < (sheet.ts.hanHC || '') ? { ...sheet, ts: { ...sheet.ts, hanHC: due } } : sheet

const conditionsOf = (ts: EnvSheet['ts']) => JSON.stringify([ts.thietBiId || '', ts.hanHC || '', areaLimits(ts)])
/**
 * Is the room measured by another instrument by now, or one that was calibrated anew, or judged by other limits? An open sheet
 * keeps those with which it began, so that a new one takes its place. `now`: what that one copies.
 */
export const isOutdated = ({ ts }: EnvSheet, now: EnvSheet['ts']) => conditionsOf(ts) !== conditionsOf(now)

/** Has a later sheet of its room taken its place? */
export const isFollowed = (sheet: EnvSheet, sheets: readonly EnvSheet[]) =>
  sheets.some((other) => other.ts.khuVucId === sheet.ts.khuVucId && begunAt(other) > begunAt(sheet))
export const begunAt = (sheet: EnvSheet) => `${firstDayOf(sheet)} ${sheet.createdAt ?? ''}`

/** Until when it was written: one that gave way to another instrument ended with its last reading. */
export function writtenUntil(sheet: EnvSheet, sheets: readonly EnvSheet[]) {
  if (!isFollowed(sheet, sheets)) return lastDayOf(sheet)
  return sheet.dongDo.reduce((last, { ngay }) => (ngay > last ? ngay : last), firstDayOf(sheet))
}

/** Readings are ordered by it. */
export const momentOf = ({ ngay, buoi }: EnvReading) => `${ngay ?? ''} ${buoi ?? ''}`

export interface JudgedReading {
  d: EnvReading
  /** Its place in the order of time. */
  i: number
  vp: string[]
}
export const judgedReadings = ({ dongDo, ts }: EnvSheet): JudgedReading[] =>
  readingsInOrder(dongDo, momentOf).map((d, i) => ({ d, i, vp: violations(d, ts) }))

export interface ShortDay {
  ngay: string
  co: number
  can: number
}
/** The last day first. Nobody records on which days the laboratory works, so days without any reading do not count. */
export function shortDays({ dongDo, ts }: EnvSheet): ShortDay[] {
  const can = readNumber(ts.soLanNgay) ?? 0
  const counts = new Map<string, number>()
  for (const { ngay } of dongDo) if (ngay) counts.set(ngay, (counts.get(ngay) ?? 0) + 1)
  return [...counts]
    .filter(([, co]) => co < can)
    .sort(([a], [b]) => (a < b ? 1 : -1))
    .map(([ngay, co]) => ({ ngay, co, can }))
}

/** Why a reading cannot go on the sheet. */
export function refusalOf(
  sheet: EnvSheet,
  reading: EnvReading,
): [message: string, kind: 'warning' | 'error'] | undefined {
  const { ngay, buoi, nhietDoDo, doAmDo, xuLy } = reading
  const day = showDay(ngay)
  const { hanHC } = sheet.ts
  if (nhietDoDo === null && doAmDo === null) return ['Nhập ít nhất nhiệt độ hoặc độ ẩm', 'warning']
  if (!ngay) return ['Chọn ngày', 'warning']
  if (ngay > today()) return [`Ngày ${day} chưa tới — chỉ ghi số đã đọc`, 'warning']
  if (hanHC && ngay > hanHC)
    return [
      `Ngày ${day} đã quá hiệu lực hiệu chuẩn của nhiệt ẩm kế (${showDay(hanHC)}) — số liệu này không dùng để kết luận được`,
      'error',
    ]
  if (ngay < firstDayOf(sheet))
    return [`Ngày ${day} trước ngày bắt đầu theo dõi (${showDay(firstDayOf(sheet))})`, 'warning']
  if (sheet.dongDo.some((other) => other.ngay === ngay && other.buoi === buoi))
    return [`Đã có ghi nhận cho ${day} — ${MT_BUOI[buoi] ?? buoi}. Xóa dòng cũ nếu muốn ghi lại.`, 'warning']
  if (!xuLy && violations(reading, sheet.ts).length) return ['Ngoài ngưỡng thì phải ghi đã xử lý thế nào', 'warning']
}

export interface Summary extends Pick<Quantity, 'name' | 'unit'> {
  count: number
  mean: number
  low: number
  high: number
  outside: number
  /** From the value nearest to a limit; only where both limits are given. */
  margin: number | null
}
/** A quantity that nobody has read has none. */
export const summaries = (readings: readonly EnvReading[], limits: AreaLimits): Summary[] =>
  quantities.flatMap(({ key, name, unit, min: lower, max: upper }) => {
    const values = readings.map((reading) => readNumber(reading[key])).filter((value) => value !== null)
    if (!values.length) return []
    const [min, max] = [limits[lower], limits[upper]]
    const [low, high] = [Math.min(...values), Math.max(...values)]
    const outside = values.filter((value) => isBelow(value, min) || isAbove(value, max)).length
    const margin = min === null || max === null ? null : Math.min(low - min, max - high)
    return { name, unit, count: values.length, mean: mean(values)!, low, high, outside, margin }
  })
