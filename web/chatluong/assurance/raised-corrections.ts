// The corrective actions that evaluations and proficiency tests have led to.
import type { CorrectiveAction } from '#records/corrective-actions'
import { corrections } from './assurance-books'

/** By its id, else by the record from which it was raised. */
export function timCAR(id: string | undefined, source: 'PL4' | 'PT', sourceId: string | undefined, indicator?: string) {
  const all = corrections.rows
  return (
    (id && all.find((one) => one.id === id)) ||
    all.find(
      (one) =>
        !!sourceId &&
        one.source === source &&
        one.sourceId === sourceId &&
        (indicator === undefined || one.indicator === indicator),
    )
  )
}

const states: Record<string, string> = {
  open: 'đang mở',
  in_progress: 'đang khắc phục',
  rejected: 'bị trả lại',
  submitted: 'chờ xác nhận',
  accepted: 'đã đóng',
  closed: 'đã đóng',
}

/** "HĐKP-2026-007/QLCL (đang mở)" */
export function moTaCAR(one: CorrectiveAction) {
  const { carCode, ncrCode, id, status } = one as CorrectiveAction & { ncrCode?: string }
  return `${carCode || ncrCode || id} (${states[status ?? 'open'] ?? status})`
}
