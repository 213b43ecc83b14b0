// How procurement pages read and write numbers: points part thousands, a comma the decimals.
import { round } from '#utils/numbers'

/** A typed or stored number; 0 for what is none. "1.500" is 1500, but "1.5" is 1.5. */
export function so(value: unknown): number {
  if (value === '' || value == null) return 0
  if (typeof value === 'number') return Number.isFinite(value) ? value : 0
  const text = String(value).replace(/\s/g, '')
  const plain = /^-?\d{1,3}(\.\d{3})+(,\d+)?$/.test(text) ? text.replaceAll('.', '') : text
  const number = plain.replace(',', '.')
  return /^[+-]?(\d+\.?\d*|\.\d+)$/.test(number) ? Number(number) : 0
}

/** "8%" → 8; null for an empty value. */
export const pct = (value: unknown): number | null =>
  value === '' || value == null ? null : so(typeof value === 'number' ? value : String(value).replace('%', ''))

/** Whole dong. */
export const lamTron = (value: number) => round(value)

const format = new Intl.NumberFormat('vi-VN', { maximumFractionDigits: 6 })
/** 1234567.5 → "1.234.567,5"; `so` reads it back. */
export const dinhDangSo = (value: unknown) => format.format(so(value) || 0)
