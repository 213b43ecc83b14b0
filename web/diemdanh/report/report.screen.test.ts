/*
 * Gives one person 1001 daily check-ins, one more than is read of their own, and checks that the
 * oldest day is the one left out. Without an order by date, today would be lost, as its key sorts
 * last.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { CHECKINS } from '#records/checkins'
import { addDays, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { myCheckins } from './report'

test('who has been checked in for years still finds today', async () => {
  const day = (back: number) => addDays(today(), -back)
  const entries = Array.from({ length: 1001 }, (_, back) => [
    `${CHECKINS}/${day(back)}-tester`, // the older, the further in front
    { employeeId: 'tester', checkinDate: day(back) },
  ])
  await withBackend(Object.fromEntries(entries))
  // Without a user the reading returns an empty list at once.
  publish({ currentUser: { uid: 'tester', id: 'tester' } })
  const days = (await myCheckins()).map(({ checkinDate }) => checkinDate)
  publish({ currentUser: undefined })
  expect([days.length, days.includes(today()), days.includes(day(1000))]).toEqual([1000, true, false])
})
