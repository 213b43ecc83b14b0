// The farming tasks that the filters leave.
import { taskFilter, nameOf, taskRows } from './calendar'
import type { TaskRow } from './core/tasks'

const inMonth = ({ task }: TaskRow) =>
  !taskFilter.month ||
  (Number(task.tu.slice(5, 7)) <= +taskFilter.month && +taskFilter.month <= Number(task.den.slice(5, 7)))

/** The tasks that the frame's and the list's own filters leave. */
export function taskList(): TaskRow[] {
  const text = taskFilter.text.trim().toUpperCase()
  return taskRows().filter(
    (row) =>
      (!taskFilter.ma || row.task.ma === taskFilter.ma) &&
      inMonth(row) &&
      (!taskFilter.status ||
        row.status === taskFilter.status ||
        (taskFilter.status === 'canlam' && (row.status === 'denhan' || row.status === 'quahan')) ||
        (taskFilter.status === 'nt' && row.status === 'hoanthanh')) &&
      (!text || `${row.plan.loCode} ${nameOf(row)}`.toUpperCase().includes(text)),
  )
}
