// How procurement pages read and write numbers: points part thousands, a comma the decimals.
import { readShown, round } from '#utils/numbers'

/** A stored number; 0 for what is none: fields ask `readShown`, and take nothing that they cannot read. */
export const asNumber = (value: unknown): number => readShown(value) ?? 0

/** "8%" → 8; null for an empty value. */
export const percentOf = (value: unknown): number | null =>
  value === '' || value == null ? null : asNumber(typeof value === 'number' ? value : String(value).replace('%', ''))

/** Whole dong. */
export const lamTron = (value: number) => round(value)

let format: Intl.NumberFormat | undefined
/** 1234567.5 → "1.234.567,5"; `asNumber` reads it back. */
export function dinhDangSo(value: unknown) {
  format ??= new Intl.NumberFormat('vi-VN', { maximumFractionDigits: 6 }) // takes a phone longer than all else at the start
  return format.format(asNumber(value) || 0)
}
