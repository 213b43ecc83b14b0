// What the head of a monitoring sheet and its columns tell, on the screen and on paper.
import type { EnvReading, EnvSheet } from '#records/laboratory-registers'
import {
  effectiveRange,
  showReading,
  prescribedRange,
  quantities,
  firstDayOf,
  writtenUntil,
} from '#chatluong/registers/environment/core/environment-rules'
import { deviceLabel } from '#chatluong/next-steps/next-steps-shared'
import { showDay } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { environmentSheets } from './environment-store'

/** "từ 01/06/2026 đến 31/05/2027" */
export function periodOf(sheet: EnvSheet) {
  // The end depends on the other sheets as well as on this one, hence the whole list. A missing
  // date drops its half of the text, so a sheet with no known end reads only "từ …".
  const [first, last] = [firstDayOf(sheet), writtenUntil(sheet, environmentSheets.rows)]
  return [first && `từ ${showDay(first)}`, last && `đến ${showDay(last)}`].filter(Boolean).join(' ')
}

/**
 * Tells what the sheet copied into ts, not what the area says today. For the instrument, the name
 * stored with the sheet comes first, then the equipment list; an id without a label is told apart
 * from no instrument at all.
 */
export function headOf(sheet: EnvSheet): [name: string, value: string][] {
  const { ts } = sheet
  const pair = (temperature: unknown, humidity: unknown) =>
    `${showReading(temperature)} °C / ${showReading(humidity)} %`
  return [
    ['Khu vực', [ts.tenKhuVuc, ts.moTa].filter(Boolean).join(' — ')],
    ['Người theo dõi', ts.nguoiTheoDoi],
    [
      'Thiết bị đo',
      sheet.tenMay || deviceLabel(ts.thietBiId) || (ts.thietBiId ? 'không còn trong danh mục' : 'chưa chọn'),
    ],
    ['Hiệu lực hiệu chuẩn', showDay(ts.hanHC) || 'chưa biết'],
    ['Quy định', prescribedRange(ts) || 'chưa đặt ngưỡng'],
    ['Giới hạn hiệu dụng', effectiveRange(ts)],
    ['Số hiệu chính', pair(ts.shcNhiet, ts.shcAm)],
    ['Độ KĐBĐ (U)', pair(ts.uNhiet, ts.uAm)],
    ['Thời gian', periodOf(sheet)],
    ['Tần suất', ts.soLanNgay ? `${ts.soLanNgay} lần/ngày` : 'chưa quy định'],
  ]
}

/**
 * The form that the screen and the paper share; each wraps it in its own kind of column.
 */
export interface ValueColumn {
  label: string
  show: (reading: EnvReading) => string
}
/** What was read and what it is corrected, each with as many decimals as the finest value of its column. */
export const valueColumns = ({ dongDo }: EnvSheet): ValueColumn[] =>
  quantities.flatMap(({ key, read, name, unit }) =>
    [read, key].map((field) => {
      // Counted over the whole column so that its figures line up: 25, 25.3 and 25.35 have 0, 1
      // and 2 decimals, so all are shown with 2. A null has no point and counts as 0.
      const decimals = dongDo.reduce((most, one) => Math.max(most, String(one[field]).split('.')[1]?.length ?? 0), 0)
      return {
        label: `${field === read ? 'Đọc' : name} (${unit})`,
        show: (reading) => showNumber(reading[field], decimals),
      }
    }),
  )
