/*
 * Plays the browser's location service to a guard's page and checks what reaches the history, the
 * status and the live record. The stubbed watchPosition hands its callbacks to the tests, which
 * then report positions and errors themselves. The first two tests share the module state of guard
 * and sharing, so the second starts from the last point of the first. The last test stands apart
 * and concerns only the playing of media that keeps the screen on.
 */
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { sharing, stopPace, updateAppStatus } from '#diemdanh/network'
import { GUARD_EVENTS, GUARD_POINTS, GUARD_STATUS, LIVE_GUARDS } from '#records/guards'
import { modules, publish } from '#utils/modules'
import { enableNoSleep } from './awake'
import { checkGpsHealth } from './denial'
import { startSecurityGpsSharing, stopSecurityGpsSharing } from './sharing'
import { guard } from './state'

let found: PositionCallback
let failed: PositionErrorCallback
const fix = (latitude: number) => found({ coords: { latitude, longitude: 106, accuracy: 5 } } as GeolocationPosition)
const before = modules.currentUser

beforeAll(() => {
  // Returns 1 as the watch id, which stopSecurityGpsSharing later passes to clearWatch.
  const watchPosition = (good: PositionCallback, bad: PositionErrorCallback) => ((found = good), (failed = bad), 1)
  const geolocation = { watchPosition, clearWatch() {}, getCurrentPosition() {} }
  Object.defineProperty(navigator, 'geolocation', { value: geolocation, configurable: true })
  publish({ currentUser: { uid: 'g', id: 'g', name: 'Gác', role: 'user', positionName: 'Bảo vệ' } })
})
// guard and sharing are single objects of their modules, so what the tests set there would
// otherwise outlive them.
afterAll(() => {
  stopSecurityGpsSharing()
  stopPace()
  sharing.noSleepEnabled = false
  Object.assign(guard, { webViTriDongY: false, lastRecorded: null, securityGpsDenied: false })
  publish({ currentUser: before })
  Reflect.deleteProperty(navigator, 'geolocation')
})

const person = {
  uid: 'g',
  role: 'user' as const,
  assignments: [{ isPrimary: true, departmentId: '', departmentName: '', positionId: 'bv', positionName: 'Bảo vệ' }],
}

const agreement = {
  'positionCommitments/g/records/a': { luaChon: 'agree', phienBan: '2026-10-28', luc: '2026-11-01T00:00:00.000Z' },
}

test('who agreed is recorded when he moves; a refusal is told once, and that it ended', async () => {
  const { documents, live } = await withBackend(agreement, { as: person })
  startSecurityGpsSharing()
  expect(sharing.share).toBeUndefined() // nobody has agreed
  guard.webViTriDongY = true
  startSecurityGpsSharing()
  // A step of 0.00001 degrees of latitude is about 1.1 m, one of 0.001 about 111 m. The first fix
  // is a point because none came before it, the second is too near to count, the third is far
  // enough: two points.
  for (const latitude of [11, 11.00001, 11.001]) fix(latitude)
  await vi.waitFor(() => expect(documents.list(GUARD_POINTS)).toHaveLength(2))
  await vi.waitFor(() =>
    expect(documents.get(`${GUARD_STATUS}/g`)).toMatchObject({ latitude: 11.001, isSecurity: true }),
  )
  expect(live.get(`${LIVE_GUARDS}/g`)).toMatchObject({ odoo_id: 'g', gpsStatus: 'active' })

  // Sorted by name, so the comparisons do not depend on the order in which the documents are
  // listed. The second 'enabled' below therefore stands before 'gps_off', though it came after it.
  const events = () =>
    documents
      .list<{ eventType: string }>(GUARD_EVENTS)
      .map(({ data }) => data.eventType)
      .sort()
  const error = (code: number) => failed({ code, message: '' } as GeolocationPositionError)
  error(3) // under trees
  error(1)
  error(1)
  await vi.waitFor(() => expect(events()).toEqual(['denied']))
  expect(guard.securityGpsDenied).toBe(true)
  // The same place as the last point: what matters here is that a position arrives at all, which
  // ends the refusal.
  fix(11.001)
  await vi.waitFor(() => expect(events()).toEqual(['denied', 'enabled']))
  await updateAppStatus('background')
  expect(documents.get(`${GUARD_STATUS}/g`)).toMatchObject({ gpsStatus: 'active', appStatus: 'background' })

  // No fix for minutes: the guard is told, but he refused nothing.
  const layer = () => document.getElementById('gpsDenialOverlay')?.style.display
  navigator.geolocation.getCurrentPosition = (_good, bad) => bad?.({ code: 3 } as GeolocationPositionError)
  // Two failed checks must not yet show the layer; after four it is there, with a single 'gps_off'
  // event.
  await checkGpsHealth()
  await checkGpsHealth()
  expect(layer()).toBeUndefined()
  await checkGpsHealth()
  await checkGpsHealth()
  await vi.waitFor(() => expect(events()).toEqual(['denied', 'enabled', 'gps_off']))
  expect(layer()).toBe('grid')
  fix(11.002)
  expect(layer()).toBe('none')
  await vi.waitFor(() => expect(events()).toEqual(['denied', 'enabled', 'enabled', 'gps_off']))
})

test('the shift of a guard who sits at his gate lasts until he leaves', async () => {
  const { documents } = await withBackend(agreement, { as: person })
  onTestFinished(() => void vi.useRealTimers())
  guard.webViTriDongY = true
  startSecurityGpsSharing()
  // An hour ahead, so that the last point of the test before is older than the 15 minutes after
  // which standing still makes a new one.
  const evening = Date.now() + 3_600_000
  // Minute 0 makes a point, 5 and 10 fall within 15 minutes of it, 20 makes the second, 25 is only
  // 5 minutes later, and 40 makes the third.
  for (const minutes of [0, 5, 10, 20, 25, 40]) {
    // Only Date is faked: the timers stay real, or the waiting below would not advance.
    vi.useFakeTimers({ toFake: ['Date'], now: evening + minutes * 60_000 })
    fix(11.1)
  }
  await vi.waitFor(() => expect(documents.list(GUARD_POINTS)).toHaveLength(3))
})

test('the sound that keeps a telephone awake begins at the first touch where the browser allows none before', async () => {
  let isTouched = false
  const plays: string[] = []
  vi.spyOn(HTMLMediaElement.prototype, 'play').mockImplementation(function (this: HTMLMediaElement) {
    if (this instanceof HTMLAudioElement && !isTouched) return Promise.reject(new Error('NotAllowedError'))
    plays.push(this.tagName)
    return Promise.resolve()
  })
  onTestFinished(() => void vi.restoreAllMocks())
  await enableNoSleep()
  expect(plays).toEqual(['VIDEO'])
  isTouched = true
  document.body.click()
  // Checked right after the click with nothing awaited, so the sound has to be started within the
  // click's own handler.
  expect(plays).toEqual(['VIDEO', 'AUDIO'])
})
