// The longest intervals between two calibrations and two internal checks that ARL 05 v5.25, part 3, allows for each type
// of equipment. To be confirmed against the issue in force whenever the accreditation body publishes a new one.
import type { LabDevice } from '#records/laboratory-devices'
import { unaccented } from '#utils/text'
import { controlPlanOf } from './control-plan'

export interface ControlInterval {
  equipment: string
  /** In the device's name, without accents. The first row that fits is the device's. */
  pattern: RegExp
  /** Months between calibrations or verifications. */
  calibration?: number
  /** Months between internal checks. */
  check?: number
  note?: string
  /** Only cites a rule: there is no interval to compare. */
  onlyRule?: boolean
}

export const INTERVALS_SOURCE = 'ARL 05 v5.25 Phần 3'

export const CONTROL_INTERVALS: readonly ControlInterval[] = [
  {
    equipment: 'Quả cân chuẩn',
    pattern: /\bqua can\b/,
    calibration: 36,
    note: 'thép không gỉ / Ni-Cr; hợp kim khác 12 tháng',
  },
  { equipment: 'Cân', pattern: /^(may )?can\b(?! mau)/, calibration: 12, check: 6, note: 'kiểm tra độ lặp lại' },
  { equipment: 'Nhiệt ẩm kế', pattern: /\b(nhiet am|am) ke\b/, calibration: 12 },
  {
    equipment: 'Nhiệt kế chuẩn',
    pattern: /\bnhiet ke\b.*\bchuan\b/,
    calibration: 60,
    check: 6,
    note: 'kiểm tra điểm băng',
  },
  {
    equipment: 'Nhiệt kế',
    pattern: /\bnhiet ke\b/,
    calibration: 12,
    check: 6,
    note: 'kiểm tra điểm băng hoặc so với nhiệt kế chuẩn',
  },
  {
    equipment: 'Tủ sấy, tủ ấm, lò nung',
    pattern: /\b(tu say|tu am|lo nung)\b/,
    calibration: 36,
    check: 12,
    note: 'phân bố nhiệt độ',
  },
  {
    equipment: 'Bể điều nhiệt',
    pattern: /\b(be dieu nhiet|be on nhiet)\b/,
    calibration: 36,
    check: 12,
    note: 'phân bố nhiệt độ',
  },
  { equipment: 'Máy đo pH', pattern: /\bph\b/, onlyRule: true, note: 'chuẩn bằng dung dịch đệm trước mỗi lần dùng' },
  {
    equipment: 'Pipet tự động, bộ phân phối',
    pattern: /\b(micropipet\w*|pipet\w* tu dong|dispenser)\b/,
    calibration: 12,
    check: 3,
  },
  { equipment: 'Dụng cụ thủy tinh đo thể tích', pattern: /\b(buret\w*|pipet\w*|binh dinh muc)\b/, calibration: 60 },
  { equipment: 'Đồng hồ bấm giây', pattern: /\b(dong ho bam giay|bam gio)\b/, calibration: 12 },
]

/** The row of a device, by its name. */
export function intervalOf(name: string | undefined): ControlInterval | undefined {
  const text = unaccented(name)
  return CONTROL_INTERVALS.find(({ pattern }) => pattern.test(text))
}

/** What is wrong with the intervals of a device's plan; undefined for a type without a row. */
export function comparedIntervals(device: LabDevice): { interval: ControlInterval; problems: string[] } | undefined {
  const interval = intervalOf(device.name)
  if (!interval) return undefined
  const { calibration: maxCalibration, check: maxCheck, onlyRule } = interval
  const problems: string[] = []
  if (onlyRule) return { interval, problems }
  const plan = controlPlanOf(device)
  const [calibration, verification, check] = (['hieuchuan', 'kiemdinh', 'kiemtra'] as const).map((work) => {
    const months = plan[work]?.chuKy ?? 0
    return months > 0 ? months : Infinity
  })
  const outside = Math.min(calibration!, verification!)
  if (maxCalibration && outside === Infinity)
    problems.push(`chưa khai chu kỳ hiệu chuẩn / kiểm định (tối đa ${maxCalibration} tháng)`)
  else if (maxCalibration && outside > maxCalibration)
    problems.push(`chu kỳ hiệu chuẩn / kiểm định ${outside} tháng > tối đa ${maxCalibration} tháng`)
  if (maxCheck && check === Infinity) problems.push(`chưa khai kiểm tra nội bộ định kỳ (tối đa ${maxCheck} tháng)`)
  else if (maxCheck && check! > maxCheck) problems.push(`chu kỳ kiểm tra ${check} tháng > tối đa ${maxCheck} tháng`)
  return { interval, problems }
}
