/*
 * Checks that plotAlerts finds an alert stored under a lot's former code.
 */
import { expect, test, vi } from 'vitest'
import { type Alert, SanluongAlerts } from '#sanluong/alerts/alerts'
import { LOS, refill } from '#sanluong/page'
import { plotAlerts } from './plot-alerts'

test('the open alerts of a lot stay with it when its code is corrected', () => {
  const alerts = [{ id: 'storm', lotId: 'VA2.32004' }] as Alert[]
  vi.spyOn(SanluongAlerts, 'getActive').mockReturnValue(alerts)
  const found = (code: string) => plotAlerts({ loCode: code, code, id: code })
  expect(found('VA2.32004')).toEqual(alerts)
  // The catalog now knows the lot by its new code and lists the old one in `maCu`; the alert
  // itself is unchanged.
  refill(LOS, [{ id: 'VA2.32005', idvc_danhmuc_lo: 'VA2.32005', maCu: ['VA2.32004'] }])
  expect(found('VA2.32005')).toEqual(alerts)
  refill(LOS, [])
})
