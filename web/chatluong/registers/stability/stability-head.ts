// What the head of a control sheet tells, on the screen and on paper.
import { typedNumber } from '#components/fields/number-field'
import type { ControlSheet } from '#records/laboratory-registers'
import { controlLimits, controlUntil, showValue } from '#chatluong/registers/stability/core/stability-rules'
import { deviceLabel } from '#chatluong/next-steps/next-steps-shared'
import { showDay } from '#utils/dates'
import { controlSheetBook } from './stability-store'

/** The device that is checked. */
export const nameOfChecked = ({ tenMay: name, thietBiId }: ControlSheet) => name || deviceLabel(thietBiId)

/** "30/10/2026 – 30/01/2027" */
export const controlPeriod = (sheet: ControlSheet) =>
  [sheet.ngayBatDau, controlUntil(sheet, controlSheetBook.rows)].filter(Boolean).map(showDay).join(' – ')

/**
 * Serves the screen and the printed sheet with the same pairs, in the order shown. The limits come
 * from the sheet's own copy of the sample, so they are those by which its readings are judged,
 * even if the sample has changed since. Mean 50, S 2 and step 1 give "48 – 52" and "46 – 54".
 * Without a mean or a deviation, words or dashes take their place. The standard's stored name goes
 * before a lookup by its id.
 */
export function controlHead(sheet: ControlSheet): [name: string, value: string][] {
  const { ts, tenChuan, nguoiLap } = sheet
  const limits = controlLimits(ts)
  const value = (number: number) => showValue(number, ts)
  return [
    ['Thiết bị', nameOfChecked(sheet)],
    ['Chỉ tiêu', ts.chiTieuTen],
    ['Mẫu kiểm soát', ts.maMau],
    ['Thời gian', controlPeriod(sheet)],
    ['Người lập', nguoiLap],
    ['Mean', limits ? `${value(limits.mean)} ${ts.donVi || ''}` : 'chưa có'],
    ['±SD', limits ? `${value(limits.low)} – ${value(limits.high)}` : '—'],
    ['Min – Max', limits ? `${value(limits.min)} – ${value(limits.max)}` : '—'],
    ['Thiết bị chuẩn', tenChuan || deviceLabel(ts.tbTheoDoiId) || '—'],
    ['Số hiệu chính / U', `${typedNumber(ts.shc || 0)} / ${typedNumber(ts.u || 0)}`],
  ]
}
