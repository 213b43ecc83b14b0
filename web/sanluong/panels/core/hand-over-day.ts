// From when a panel may change hands, and since when whoever has it does.
import type { AssignmentLine } from '#records/assignments'
import type { Panel } from '#records/panels'
import { addDays, showDay, today, dayOf } from '#utils/dates'
import { isVacant } from './panel-code'

/** Days. */
const PLANNED_AHEAD = 31

interface Objection {
  text: string
  unlikely?: true
}

/** The panel is the new tapper's at once, whatever the day: the ledger must not lag behind it for long. */
export function handOverFault(day: string, now = today()): Objection | undefined {
  if (day > addDays(now, PLANNED_AHEAD)) return { text: 'Ngày đổi: không quá 31 ngày sau hôm nay' }
  if (day <= addDays(now, 1)) return undefined
  return { text: `Đổi từ ${showDay(day)}, nhưng phần cạo đứng tên người mới ngay khi lưu`, unlikely: true }
}

/** Since when whoever has the panel has it, or nobody does. */
export function heldSince(panel: Panel) {
  const [start, day] = [panel.ngay_hieuluc, isVacant(panel) ? panel.freedAt : panel.assignedAt].map(dayOf)
  return day! > start! ? day! : start!
}
/** The days before a hand-over were somebody else's: the ledger would have two tappers on them. */
export function takenLater(panel: Panel, day: string): string {
  const since = heldSince(panel)
  if (isVacant(panel) || day >= since) return ''
  return `${panel.ten_congnhan || panel.idnhanvien} nhận phần cạo này từ ${showDay(since)}`
}

/** For operations without a form. */
export function refuseFarDay(day: string) {
  const fault = handOverFault(day)
  if (fault && !fault.unlikely) throw new Error(fault.text)
}

/** Panels that somebody took over after the day on which he is said to leave: one of the two days may be a slip. */
export const takenAfter = (day: string, lines: readonly AssignmentLine[]) =>
  lines
    .filter(({ trangThai, source, tuNgay }) => {
      const isGuessed = source === 'seed' // from the catalog
      return trangThai === 'active' && !isGuessed && tuNgay > day && tuNgay <= today()
    })
    .map(
      ({ tenNhanVien, idnhanvien, phanCaoId, tuNgay }) =>
        `${tenNhanVien || idnhanvien} nhận phần cạo ${phanCaoId} từ ${showDay(tuNgay)}, sau ngày nghỉ việc.`,
    )
