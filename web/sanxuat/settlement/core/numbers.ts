// Numbers and names as the settlement reads them: in all its cells a point before three digits parts thousands.
import { round } from '#utils/numbers'

export function so(value: unknown): number | null {
  if (typeof value === 'number') return Number.isFinite(value) ? value : null
  let text = String(value ?? '').replace(/\s/g, '')
  if (!text) return null
  if (text.includes(',') && text.includes('.'))
    text =
      text.lastIndexOf(',') > text.lastIndexOf('.')
        ? text.replaceAll('.', '').replace(',', '.')
        : text.replaceAll(',', '')
  else if (text.includes(',')) text = text.replace(',', '.')
  else if (/^-?\d{1,3}(\.\d{3})+$/.test(text)) text = text.replaceAll('.', '')
  const number = Number.parseFloat(text)
  return Number.isFinite(number) ? number : null
}

const shown = new Map<number, Intl.NumberFormat>()
/** "1.234,5": at most so many decimals, without zeros at the end. */
export function fmt(value: number | null | undefined, decimals = 3): string {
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
