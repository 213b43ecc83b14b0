// Litres, signs and short dates as the fuel page writes them.
import { round, showNumber } from '#utils/numbers'
import { showDay, showShortDay, type StoredDate, timeOf } from '#utils/dates'

/** Litres without their unit, with as many decimals as they have, two at most. */
export const fmtL = (litres: number | null | undefined) => showNumber(round(litres ?? 0, 2))

/** The sign always stands there: "+50", "-12,5"; nothing for zero. */
export function coDau(value: number, decimals?: number) {
  const shown = decimals === undefined ? fmtL(Math.abs(value)) : showNumber(Math.abs(value), decimals)
  return value ? `${value < 0 ? '-' : '+'}${shown}` : shown
}

/** `DD/MM/YY` */
export const shortYearDay = (day: StoredDate) => showDay(day).replace(/\d\d(\d\d)$/, '$1')

/** `HH:MM DD/MM` */
export const gioPhutNgay = (at: StoredDate) => `${timeOf(at)} ${showShortDay(at)}`.trim()

/** "1.234,5 lít" */
export const fmtLit = (litres: number) => `${showNumber(litres, 1)} lít`
/** "1.250.000 đ" */
export const fmtTien = (amount: number) => `${showNumber(amount, 0)} đ`

/** Money in few letters, without its unit: "850.000", "12,5 triệu", "1,24 tỷ". */
export function fmtTienGon(amount: number) {
  const size = Math.abs(amount)
  if (size >= 1e9) return `${showNumber(amount / 1e9, 2)} tỷ`
  return size >= 1e6 ? `${showNumber(amount / 1e6, 1)} triệu` : showNumber(amount, 0)
}
