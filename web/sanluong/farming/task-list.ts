// The farming tasks that the filters leave.
import { filter, nameOf, rows } from './calendar'
import type { TaskRow } from './core/tasks'

const inMonth = ({ task }: TaskRow) =>
  !filter.month || (Number(task.tu.slice(5, 7)) <= +filter.month && +filter.month <= Number(task.den.slice(5, 7)))

/** The tasks that the frame's and the list's own filters leave. */
export function taskList(): TaskRow[] {
  const text = filter.text.trim().toUpperCase()
  return rows().filter(
    (row) =>
      (!filter.ma || row.task.ma === filter.ma) &&
      inMonth(row) &&
      (!filter.status ||
        row.status === filter.status ||
        (filter.status === 'canlam' && (row.status === 'denhan' || row.status === 'quahan')) ||
        (filter.status === 'nt' && row.status === 'hoanthanh')) &&
      (!text || `${row.plan.loCode} ${nameOf(row)}`.toUpperCase().includes(text)),
  )
}
