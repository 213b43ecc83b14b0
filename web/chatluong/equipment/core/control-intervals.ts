// The longest intervals between two calibrations and two internal checks that ARL 05 v5.25, part 3, allows for each type
// of equipment. To be confirmed against the issue in force whenever the accreditation body publishes a new one.
import type { LabDevice } from '#records/laboratory-devices'
import { unaccented } from '#utils/text'
import { controlPlanOf } from './control-plan'

export interface ControlInterval {
  ten: string
  /** In the device's name, without accents. The first row that fits is the device's. */
  mau: RegExp
  /** Months between calibrations or verifications. */
  hc?: number
  /** Months between internal checks. */
  kt?: number
  ghi?: string
  /** Only cites a rule: there is no interval to compare. */
  ngoai?: boolean
}

export const INTERVALS_SOURCE = 'ARL 05 v5.25 Phần 3'

export const CONTROL_INTERVALS: readonly ControlInterval[] = [
  { ten: 'Quả cân chuẩn', mau: /\bqua can\b/, hc: 36, ghi: 'thép không gỉ / Ni-Cr; hợp kim khác 12 tháng' },
  { ten: 'Cân', mau: /^(may )?can\b(?! mau)/, hc: 12, kt: 6, ghi: 'kiểm tra độ lặp lại' },
  { ten: 'Nhiệt ẩm kế', mau: /\b(nhiet am|am) ke\b/, hc: 12 },
  { ten: 'Nhiệt kế chuẩn', mau: /\bnhiet ke\b.*\bchuan\b/, hc: 60, kt: 6, ghi: 'kiểm tra điểm băng' },
  { ten: 'Nhiệt kế', mau: /\bnhiet ke\b/, hc: 12, kt: 6, ghi: 'kiểm tra điểm băng hoặc so với nhiệt kế chuẩn' },
  { ten: 'Tủ sấy, tủ ấm, lò nung', mau: /\b(tu say|tu am|lo nung)\b/, hc: 36, kt: 12, ghi: 'phân bố nhiệt độ' },
  { ten: 'Bể điều nhiệt', mau: /\b(be dieu nhiet|be on nhiet)\b/, hc: 36, kt: 12, ghi: 'phân bố nhiệt độ' },
  { ten: 'Máy đo pH', mau: /\bph\b/, ngoai: true, ghi: 'chuẩn bằng dung dịch đệm trước mỗi lần dùng' },
  { ten: 'Pipet tự động, bộ phân phối', mau: /\b(micropipet\w*|pipet\w* tu dong|dispenser)\b/, hc: 12, kt: 3 },
  { ten: 'Dụng cụ thủy tinh đo thể tích', mau: /\b(buret\w*|pipet\w*|binh dinh muc)\b/, hc: 60 },
  { ten: 'Đồng hồ bấm giây', mau: /\b(dong ho bam giay|bam gio)\b/, hc: 12 },
]

/** The row of a device, by its name. */
export function arlLoai(name: string | undefined): ControlInterval | undefined {
  const text = unaccented(name)
  return CONTROL_INTERVALS.find(({ mau }) => mau.test(text))
}

/** What is wrong with the intervals of a device's plan; undefined for a type without a row. */
export function arlSoSanh(device: LabDevice): { dong: ControlInterval; loi: string[] } | undefined {
  const dong = arlLoai(device.name)
  if (!dong) return undefined
  const { hc, kt, ngoai } = dong
  const problems: string[] = []
  if (ngoai) return { dong, loi: problems }
  const plan = controlPlanOf(device)
  const [calibration, verification, check] = (['hieuchuan', 'kiemdinh', 'kiemtra'] as const).map((work) => {
    const months = plan[work]?.chuKy ?? 0
    return months > 0 ? months : Infinity
  })
  const outside = Math.min(calibration!, verification!)
  if (hc && outside === Infinity) problems.push(`chưa khai chu kỳ hiệu chuẩn / kiểm định (tối đa ${hc} tháng)`)
  else if (hc && outside > hc) problems.push(`chu kỳ hiệu chuẩn / kiểm định ${outside} tháng > tối đa ${hc} tháng`)
  if (kt && check === Infinity) problems.push(`chưa khai kiểm tra nội bộ định kỳ (tối đa ${kt} tháng)`)
  else if (kt && check! > kt) problems.push(`chu kỳ kiểm tra ${check} tháng > tối đa ${kt} tháng`)
  return { dong, loi: problems }
}
