/*
 * Runs the report and the reading of stations against a test backend with a few stored documents.
 * One test follows the notice about changed limits through `loadReport`, the other what
 * `loadReadings` leaves out.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { LIMITS_CHANGED, LIMITS_STAY } from '#moitruong/config/log'
import { loadReadings } from '#moitruong/page'
import { addDays, today } from '#utils/dates'
import { loadReport, report } from './report-tab'

test('a report says when some of its days were measured under other limits', async () => {
  const day = addDays(today(), -3)
  // Neither entry may raise the notice: the first lies before the period, the second is of today
  // but ends in `LIMITS_STAY`.
  const { documents } = await withBackend({
    [`envReadings/A_${day}`]: { tag: 'A', date: day, points: [{ t: '10:00', COD: 80 }] },
    'envConfig/auditLog': {
      entries: [
        { ts: Date.now() - 30 * 86_400_000, action: LIMITS_CHANGED },
        { ts: Date.now(), action: LIMITS_CHANGED, detail: `pre-alarm=80% · ${LIMITS_STAY}` },
      ],
    },
  })
  await loadReport()
  expect(report).toMatchObject({ limits: '', rows: [{ cells: { COD: { exceed: 1 } } }] })
  // The same day with a change that did touch the limits. The log is read at each load, so a
  // second `loadReport` sees it.
  documents.set('envConfig/auditLog', { entries: [{ ts: Date.now(), action: LIMITS_CHANGED }] })
  await loadReport()
  expect(report.limits).toContain('không theo ngưỡng lúc đo')
})

test('what a station dates ahead is no reading yet', async () => {
  const [day, next] = [today(), addDays(today(), 1)]
  await withBackend({
    [`envReadings/A_${day}`]: { tag: 'A', date: day, points: [{ t: '00:00', COD: 50 }] },
    [`envReadings/A_${next}`]: { tag: 'A', date: next, points: [{ t: '23:00', COD: 80 }] },
  })
  // The range includes tomorrow, so its document is read; its point is dropped by its time.
  const points = (await loadReadings(day, next)).flatMap((one) => one.points)
  expect(points).toEqual([{ t: '00:00', COD: 50 }])
})
