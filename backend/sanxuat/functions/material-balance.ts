// The factory's material balance, reckoned anew for the days that somebody looks at.
import { keepBalanceDays } from '#backend/sanxuat/jobs/material-balance'
import { MOST_BALANCE_DAYS } from '#records/balance-days'
import { factories } from '#records/factories'
import { daysBetween, isDay } from '#utils/dates'
import { callable, FunctionError, staffOnly, sentText } from '#backend/functions/registry'

callable('refreshCanDoi', staffOnly, async (call) => {
  const [factory, from, to] = ['factory', 'from', 'to'].map((name) => sentText(call.data[name])) as [
    string,
    string,
    string,
  ]
  // hasOwn keeps out names that plain objects inherit, such as toString. The order of the two days
  // is compared as text, which works because a day begins with its year and ends with its day of
  // the month.
  if (!Object.hasOwn(factories, factory) || !isDay(from) || !isDay(to) || to < from)
    throw new FunctionError('INVALID_ARGUMENT', 'Nhà máy hoặc khoảng ngày không hợp lệ.')
  // Both ends count: 1 to 3 March are 3 days, and a day by itself is 1.
  const days = daysBetween(from, to) + 1
  if (days > MOST_BALANCE_DAYS)
    throw new FunctionError('INVALID_ARGUMENT', `Mỗi lần tính nhiều nhất ${MOST_BALANCE_DAYS} ngày.`)
  await keepBalanceDays(call.backend, factory, from, to)
  return { days }
})
