// The guards' shifts of a day: thousands of points, of which the page needs a dozen rows.
import { shiftReport } from '#backend/jobs/guard-shifts'
import { watches } from '#backend/rules/attendance'
import { isDay } from '#utils/dates'
import { callable, FunctionError } from './registry'

callable('guardShifts', ({ data, caller, backend }) => {
  if (!watches({ caller, get: (path) => backend.documents.get(path) }))
    throw new FunctionError('PERMISSION_DENIED', 'Chỉ quản lý được xem báo cáo ca trực.')
  if (!isDay(data.date)) throw new FunctionError('INVALID_ARGUMENT', 'Ngày không hợp lệ.')
  return shiftReport(backend, data.date)
})
