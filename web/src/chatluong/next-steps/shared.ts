// What the step lists of several registers share.
import type { FollowedRecord } from '#records/next-steps'
import { type Step, tickNote } from '#src/chatluong/core/next-steps'
import { _tbTim, nameOfDevice } from '#src/chatluong/equipment'

/** "CB-03 — Cân phân tích"; '' for a device that is not in the register. */
export const tenMay = (id: string | undefined) => nameOfDevice(_tbTim(id) ?? {})

/**
 * One duty for several records of a register, confirmed on any of them: `{ ma, ten, ...lamChung(ma, sheet, sheets) }`.
 * It stays a step to confirm until some record has its tick.
 */
export function lamChung<Row extends FollowedRecord & { maPhieu?: string }>(
  ma: string,
  row: Row,
  rows: readonly Row[],
): Pick<Step<Row>, 'tay' | 'kiem'> {
  const other = row.buocTiep?.[ma] ? undefined : rows.find(({ id, buocTiep }) => id !== row.id && buocTiep?.[ma])
  if (!other) return { tay: true }
  return { kiem: () => ({ tt: 'xong', ghi: tickNote(other.buocTiep![ma]!, `Đã xác nhận ở phiếu ${other.maPhieu}: `) }) }
}
