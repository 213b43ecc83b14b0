// What an AI reads on the scan of a land title, and how it becomes fields of the form.
import type { PlanePoint } from '#records/land-titles'
import { isDay } from '#utils/dates'

/** A value, the text on the paper that it was read from, and how sure the reader is, 0 to 1. */
export interface ReadValue<Value = string> {
  v?: Value | null
  src?: string
  tin?: number | null
}

export interface TitleReading {
  soHieu?: ReadValue
  ngayCap?: ReadValue
  coQuanCap?: ReadValue
  /** `YYYY-MM-DD`, or words for a title without an end. */
  thoiHan?: ReadValue
  /** Square metres. */
  dienTichM2?: ReadValue<number>
  soThua?: ReadValue
  toBanDo?: ReadValue
  mucDichSuDung?: ReadValue
  nguoiSuDung?: ReadValue
  diaChi?: ReadValue
  /** Degrees. */
  kinhTuyenTruc?: ReadValue<number>
  muiChieu?: ReadValue<number>
  loai?: string
  ghiChu?: string
  toaDo?: PlanePoint[]
}

/** What has no field of its own goes into the notes, under these names. */
export const NOTED_FIELDS = {
  soThua: 'Thửa đất số',
  toBanDo: 'Tờ bản đồ số',
  mucDichSuDung: 'Mục đích sử dụng',
  nguoiSuDung: 'Người sử dụng đất',
  diaChi: 'Địa chỉ',
} as const

const has = (value: unknown) => value !== undefined && value !== null && String(value).trim() !== ''

/** Hectares to four decimals; null for what is no area. */
export function hectaresOf(read: ReadValue<number> | undefined) {
  if (!has(read?.v)) return null
  return Math.round(Number(read!.v)) / 10_000 || null
}

export function notesOf(reading: TitleReading) {
  const { thoiHan, ghiChu } = reading
  const named = (Object.keys(NOTED_FIELDS) as (keyof typeof NOTED_FIELDS)[])
    .filter((name) => has(reading[name]?.v))
    .map((name) => `${NOTED_FIELDS[name]}: ${reading[name]!.v}`)
  if (has(thoiHan?.v) && !isDay(thoiHan!.v)) named.push(`Thời hạn: ${thoiHan!.v}`)
  if (has(ghiChu)) named.push(ghiChu!)
  return named.join(' · ')
}

/** How far the area on the paper is from that of the lots, in percent, and whether that is too far. */
export function deviation(paper: number, lots: number) {
  const percent = (Math.abs(paper - lots) / lots) * 100
  return { percent, far: percent > 5 }
}

/** The texts for the form, each with its reading; what the paper does not say stays as it is. */
export function fieldsRead(reading: TitleReading) {
  const fields: {
    field: 'soHieu' | 'ngayCap' | 'coQuanCap' | 'thoiHan'
    label: string
    value: string
    read: ReadValue
  }[] = []
  const labels = { soHieu: 'Số hiệu', ngayCap: 'Ngày cấp', coQuanCap: 'Cơ quan cấp', thoiHan: 'Thời hạn' } as const
  for (const field of ['soHieu', 'ngayCap', 'coQuanCap', 'thoiHan'] as const) {
    const read = reading[field]
    if (!has(read?.v)) continue
    const value = String(read!.v).trim()
    if ((field === 'ngayCap' || field === 'thoiHan') && !isDay(value)) continue // a date field would drop it
    fields.push({ field, label: labels[field], value, read: read! })
  }
  return fields
}
