// What the laboratory should hear when the quality of a combination has turned. It is advice: quantities change only
// through the quantity table.
import type { InspectionMode, Tracking } from '#records/laboratory-plan'
import type { MessageType } from '#utils/notify'

export type Advice = readonly [text: string, type: MessageType]

function ofMode(now: InspectionMode, before: InspectionMode): Advice | undefined {
  if (now === before) return undefined
  if (now === 'tight')
    return ['🔴 Thống kê: chất lượng đang ở mức Ngặt (2/5 lô không đạt) → cân nhắc tăng số mẫu trong bảng', 'error']
  if (now === 'reduced')
    return ['✅ Thống kê: đủ điều kiện giảm mẫu (10 lô A liên tiếp) → cân nhắc giảm số mẫu trong bảng', 'warning']
  return before === 'reduced'
    ? ['⚠️ Thống kê: có lô không đạt khi đang lấy mẫu giảm → cân nhắc tăng số mẫu trong bảng', 'warning']
    : ['✅ Thống kê: chất lượng đã ổn định trở lại (5 lô A liên tiếp)', 'warning']
}

function ofRun(bad: number, mode: InspectionMode): Advice | undefined {
  if (bad >= 5 && mode === 'tight')
    return ['⛔ NGƯNG KIỂM TRA! 5 lô NA liên tiếp ở KT Ngặt → Yêu cầu cải tiến quy trình trước khi tiếp tục!', 'error']
  if (bad >= 3)
    return [`🔴 ${bad} lô NA liên tiếp! Kiểm tra: nguồn NL, quy trình SX, thiết bị, điều kiện bảo quản`, 'error']
  if (bad >= 2) return [`⚠️ ${bad} lô NA liên tiếp. Cần theo dõi chặt chẽ nguồn NL và quy trình`, 'warning']
  return undefined
}

/** `records`: those of the combination since the beginning of the year, hidden ones too. The last advice weighs most. */
export function switchingAdvice(mode: InspectionMode, records: readonly Tracking[]): Advice[] {
  const sorted = [...records].sort(
    (one, other) =>
      (one.date ?? '').localeCompare(other.date ?? '') || (Number(one.lotPKN) || 0) - (Number(other.lotPKN) || 0),
  )
  const before = sorted.at(-2)?.mode ?? 'normal'
  const good = [...sorted].reverse().findIndex(({ result }) => result !== 'NA')
  const bad = good < 0 ? sorted.length : good
  return [ofMode(mode, before), ofRun(bad, mode)].filter((one) => one !== undefined)
}
