/*
 * Follows a guard's points from the device's queue to the history, with the store replaced by an
 * array in memory while sendWaiting stays the real one. The first test records without a network,
 * has the server refuse the points because of an ended shift, and sees them accepted after the
 * next position. The second reads points from a fake NativeGps and checks the times they get in
 * the queue. Both use the same array, so the second empties it first.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { here } from '#diemdanh/page'
import { GUARD_POINTS, LIVE_GUARDS } from '#records/guards'
import { modules, publish } from '#utils/modules'
import { changed } from '#utils/news'
import { compareClocks } from '#utils/server/server-clock'
import { sendWaiting } from '#utils/offline/upload-queue'
import './callbacks'
import { startSecurityGpsSharing, stopSecurityGpsSharing, syncGpsQueue } from './sharing'
import { guard } from './state'

const kept: { id: number; documentId: string }[] = []
// Vitest lifts this call above the imports. The factory may name kept only because it is read
// inside functions that run later.
vi.mock(import('#diemdanh/offline/store'), async (original) => {
  const queue = {
    name: 'kept',
    // A copy, so that removing entries while going through the result skips none.
    all: async () => [...kept],
    count: async () => kept.length,
    // An id that is not found gives -1, which >>> 0 turns into 4294967295: splice then removes
    // nothing, where -1 would take the last entry.
    remove: async ({ id }: { id: number }) => void kept.splice(kept.findIndex((one) => one.id === id) >>> 0, 1),
    // push returns the new length, which equals the id just given, so the caller gets the id by
    // which sendNow removes the point.
    add: async (item: object) => kept.push({ ...item, id: kept.length + 1 } as (typeof kept)[number]),
    send: (send: never, how: object) => sendWaiting(queue, send, how),
  }
  return {
    ...(await original()),
    offlineDB: {} as never,
    initOfflineDB: async () => {},
    // Whatever name is asked for, the answer is this one queue, so all that is kept offline is
    // counted in kept.
    waiting: () => queue as never,
  }
})

test('who ended his last shift on another telephone and begins this one without a network loses no point of it', async () => {
  const { documents, live } = await withBackend(
    {
      'positionCommitments/g/records/a': { luaChon: 'agree', phienBan: '2026-10-28', luc: '2026-11-01T00:00:00.000Z' },
    },
    { as: { uid: 'g', role: 'user', assignments: [{ isPrimary: true, positionName: 'Bảo vệ' } as never] } },
  )
  const ended = { isSecurity: true, source: 'native', trackingState: 'offduty', offDutyAt: Date.now() - 3_600_000 }
  live.set(`${LIVE_GUARDS}/g`, ended)
  const before = modules.currentUser
  publish({ currentUser: { uid: 'g', id: 'g', name: 'Gác', role: 'user', positionName: 'Bảo vệ' } })
  let found!: PositionCallback
  const geolocation = { watchPosition: (good: PositionCallback) => ((found = good), 1), clearWatch() {} }
  Object.defineProperty(navigator, 'geolocation', { value: geolocation, configurable: true })
  onTestFinished(() => {
    stopSecurityGpsSharing()
    Object.assign(guard, { webViTriDongY: false, lastRecorded: null })
    here.position = null
    publish({ currentUser: before })
    Reflect.deleteProperty(navigator, 'geolocation')
  })
  vi.spyOn(console, 'warn').mockReturnValue() // the SDK tells of each refusal
  const line = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  const fix = (latitude: number) => found({ coords: { latitude, longitude: 106, accuracy: 5 } } as GeolocationPosition)

  guard.webViTriDongY = true
  startSecurityGpsSharing()
  // About 111 m apart, so both are points; without a network they go no further than the queue.
  for (const latitude of [11.2, 11.201]) fix(latitude)
  await vi.waitFor(() => expect(kept).toHaveLength(2))
  line.mockReturnValue(true)
  // The live record still says 'offduty', so both points are refused and must stay in the queue.
  await syncGpsQueue()
  expect(kept).toHaveLength(2)

  const timers = vi.spyOn(globalThis, 'setTimeout')
  // The refusal cleared guard.lastRecorded, so even an unchanged place makes a point. Its sending
  // first replaces the whole live record, 'offduty' included, and only then writes the point.
  fix(11.201) // he has stopped
  await vi.waitFor(() => expect(documents.list(GUARD_POINTS)).toHaveLength(1))
  expect(timers.mock.calls.map(([run]) => run)).toContain(syncGpsQueue)
  // Called by hand instead of waiting 30 seconds for the timer found above. The two kept points
  // join the one already there: three.
  await syncGpsQueue()
  expect(documents.list(GUARD_POINTS)).toHaveLength(3)
  // Who watches reads his way anew.
  await vi.waitFor(() => expect(live.get(`${LIVE_GUARDS}/g`)).toHaveProperty('offlineSyncAt'))
  expect(kept).toEqual([])
})

test('what the application recorded on a telephone that is a year behind gets the time at which it was', async () => {
  const YEAR = 365 * 86_400_000
  vi.setSystemTime(Date.now()) // it stands still: the page looks at it twice
  kept.splice(0)
  // Without a network the point stays in kept, where its time can be read.
  vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  const ago = (minutes: number) => Date.now() - minutes * 60_000
  const place = { employeeId: 'g', employeeName: 'Gác', latitude: 11, longitude: 106, accuracy: 5 }
  const points = [{ ...place, timestamp: ago(90) }]
  const before = modules.NativeGps
  publish({
    NativeGps: { getStoredPoints: async () => ({ count: 1, points }), clearStoredPoints: async () => {} } as never,
  })
  onTestFinished(() => {
    vi.useRealTimers()
    // The clock difference is module state, too, and would shift the times of later tests.
    compareClocks(0)
    publish({ NativeGps: before })
  })
  compareClocks(YEAR)
  changed('guardAwake')
  await vi.waitFor(() => expect(kept).toHaveLength(1))
  expect(kept[0]).toHaveProperty('timestamp', new Date(points[0]!.timestamp + YEAR).toISOString())

  // By the satellites it had the right time.
  kept.splice(0)
  // Changes the very object that getStoredPoints returns. This time is already right, so adding
  // the year again would put it a year ahead.
  points[0]!.timestamp = ago(90) + YEAR
  changed('guardAwake')
  await vi.waitFor(() => expect(kept).toHaveLength(1))
  expect(kept[0]).toHaveProperty('timestamp', new Date(points[0]!.timestamp).toISOString())
})
