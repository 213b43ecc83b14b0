// The guards' shifts of a day: thousands of points, of which the page needs a dozen rows.
import { shiftReport } from '#backend/diemdanh/jobs/guard-shifts'
import { isDay } from '#utils/dates'
import { askerOf, callable, FunctionError, only } from '#backend/functions/registry'

callable(
  'guardShifts',
  only((ask) => ask.sees('attendance.lead:*'), 'Chỉ quản lý được xem báo cáo ca trực.'),
  (call) => {
    if (!isDay(call.data.date)) throw new FunctionError('INVALID_ARGUMENT', 'Ngày không hợp lệ.')
    return shiftReport(call.backend, call.data.date, askerOf(call))
  },
)
