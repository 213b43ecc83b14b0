// The guards' shifts of a day: thousands of points, of which the page needs a dozen rows.
import { shiftReport } from '#backend/jobs/guard-shifts'
import { isDay } from '#utils/dates'
import { viewerOf } from '#backend/rules/attendance'
import { isShiftSeenBy } from '#diemdanh/shifts/core/shifts'
import { asker, callable, FunctionError, only } from './registry'

callable(
  'guardShifts',
  only((ask) => ask.sees('attendance.lead:*'), 'Chỉ quản lý được xem báo cáo ca trực.'),
  async (call) => {
    if (!isDay(call.data.date)) throw new FunctionError('INVALID_ARGUMENT', 'Ngày không hợp lệ.')
    const report = await shiftReport(call.backend, call.data.date)
    const viewer = viewerOf({ ...asker(call), may: asker(call).sees })
    return { ...report, rows: report.rows.filter((row) => isShiftSeenBy(viewer, row)) }
  },
)
