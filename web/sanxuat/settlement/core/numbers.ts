// Numbers and names as the settlement reads them: in all its cells a point before three digits parts thousands.
import { readShown, round } from '#utils/numbers'

/** Workbooks write the unit behind some of them. */
export const readFigure = (value: unknown): number | null =>
  readShown(typeof value === 'string' ? value.replace(/\s*(kg|lít|lit|tấn)\.?\s*$/i, '') : value)

const shown = new Map<number, Intl.NumberFormat>()
/** "1.234,5": at most so many decimals, without zeros at the end. */
export function figureText(value: number | null | undefined, decimals = 3): string {
  if (value == null || !Number.isFinite(value)) return ''
  let format = shown.get(decimals)
  if (!format) shown.set(decimals, (format = new Intl.NumberFormat('vi-VN', { maximumFractionDigits: decimals })))
  return format.format(round(value, decimals) || 0)
}

/** Lower case without accents, but đ stays: "QUẢN ĐỐC" → "quan đoc". */
export const foldKeepingD = (text: unknown) =>
  String(text ?? '')
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .replace(/\s+/g, ' ')
    .trim()
