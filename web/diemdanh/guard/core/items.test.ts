/*
 * Checks the pure functions behind the checklist and the shift card with plain objects and a fixed
 * `now`, so no telephone or clock is involved.
 */
import { expect, test } from 'vitest'
import { buildItems, onDuty, stateLine, wayText } from './items'

/**
 * The smallest device that passes; each case below spoils or adds one field.
 */
const ready = {
  locationEnabled: true,
  fineLocation: true,
  backgroundLocation: true,
  batteryUnrestricted: true,
  notifications: true,
}
const now = Date.parse('2026-12-23T08:00:00Z')
/**
 * The fix is three minutes old, past the two-minute limit, so the line says that a signal is being
 * sought.
 */
const on = { shiftActive: true, running: true, lastFixAt: now - 180_000 }

test('a telephone is ready when every item is; only some makers ask for the start by itself', () => {
  const open = (device: object) => buildItems({ ...ready, ...device }).flatMap(({ key, ok }) => (ok ? [] : [key]))
  expect([
    open({}),
    open({ locationEnabled: false }),
    open({ backgroundRestricted: true }),
    open({ needsAutostart: true }),
  ]).toEqual([[], ['gps'], ['battery'], ['autostart']])
})

test('the card of the shift', () => {
  // A start 5 ms ahead of `now` gives 0 minutes, not a negative time.
  expect([onDuty(now - 65 * 60_000, now), onDuty(now + 5, now), wayText(1534), wayText(850)]).toEqual([
    '1 giờ 05',
    '0 phút',
    '1,5 km',
    '850 m',
  ])
  // Lost network with points kept is no fault: `bad` stays false.
  expect(stateLine({ ...on, lastUploadError: 'x', pendingPoints: 12 }, now)).toEqual({
    text: 'Đang tìm tín hiệu GPS… · Mất mạng · lưu tạm 12 điểm',
    bad: false,
  })
  expect(stateLine({ ...on, permissionOk: false }, now).bad).toBe(true)
})
