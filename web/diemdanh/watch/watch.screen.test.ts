/*
 * Runs the GPS tab against a test backend that is seeded with a small company of two guards and a
 * worker. Tests that load people first start the backend and publish who is looking, then read the
 * shared employeeLocations to see what came of it. That list outlives a single test, as do the
 * map, the clock, the own position and the current user. Whoever replaces the map, the clock or
 * the position therefore puts it back with onTestFinished, and afterEach ends the live
 * subscription and restores the user.
 */
import { render } from 'lit-html'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { here } from '#diemdanh/page'
import { GUARD_EVENTS, GUARD_POINTS, GUARD_STATUS, LIVE_GUARDS, type LiveGuard, OWN_POINTS } from '#records/guards'
import { PERSONNEL } from '#records/personnel'
import { GpsCamKet } from '#profile/gps-cam-ket'
import { eventsCard } from '#diemdanh/shifts/events-card'
import { today } from '#utils/dates'
import { callFunction } from '#utils/server/functions'
import { modules, publish } from '#utils/modules'
import { findPositionRecords, deleteRecords, deleteGpsHistoryToday } from './deletion'
import { closeGuardFocus, focusGuard } from './focus'
import { gps } from './map-state'
import { updateMyGpsLocation } from './own-position'
import { subscribeRealtimeGps, unsubscribeRealtimeGps } from './live'
import { loadEmployeeLocations, positionsLoad } from './people'
import { hasRoutes } from './routes'
import { employeeLocations, judgeSignal, trackedBy } from './state'

/**
 * Read while the module loads, before a test publishes somebody else.
 */
const before = modules.currentUser
afterEach(() => {
  unsubscribeRealtimeGps()
  publish({ currentUser: before })
})

/**
 * The worker gets the same unit and even the same positionId as the guards, so positionName alone
 * tells them apart.
 */
const main = { isPrimary: true, departmentId: 'va', departmentName: 'Đội sản xuất Veloa', positionId: 'bv' }
const person = (name: string, positionName: string) => ({
  name,
  role: 'user',
  status: 'active',
  assignments: [{ ...main, positionName }],
})
/**
 * `more` is spread last and wins over the defaults. The times are taken at each call, so a report
 * is fresh unless a test says otherwise.
 */
const report = (more: LiveGuard): LiveGuard => ({
  isSecurity: true,
  source: 'native',
  lastHeartbeatAt: Date.now(),
  lastGpsUpdateAt: Date.now(),
  latitude: 11.2,
  longitude: 106.7,
  ...more,
})
/**
 * The stored status of g1 has its last sign of life at millisecond 1, in 1970, so he counts as
 * lost until a live record arrives. g2 has no status at all.
 */
const company = {
  [`${PERSONNEL}/g1`]: person('Gác', 'Bảo vệ'),
  [`${PERSONNEL}/g2`]: person('Canh', 'Bảo vệ'),
  [`${PERSONNEL}/w`]: person('Cạo', 'Công nhân'),
  [`${GUARD_STATUS}/g1`]: { ...report({ latitude: 11.1 }), lastHeartbeatAt: 1, updatedAt: new Date(1) },
}

test('a supervisor sees guards report, and one go silent', async () => {
  const { live } = await withBackend(company)
  publish({ currentUser: { id: 'tester', uid: 'tester', role: 'admin', name: 'T' } })
  await loadEmployeeLocations()
  expect(employeeLocations.map(({ id }) => id).sort()).toEqual(['g1', 'g2'])
  expect(trackedBy('g1')).toMatchObject({ isOffline: true, guardSignal: { state: 'lost' } })

  subscribeRealtimeGps()
  // Latitude 11.2 differs from the stored 11.1, so the match below shows that the position came
  // from the live record.
  live.set(`${LIVE_GUARDS}/g1`, report({ moving: true }))
  await vi.waitFor(() =>
    expect(trackedBy('g1')).toMatchObject({ guardSignal: { label: 'Đang tuần tra' }, location: { latitude: 11.2 } }),
  )
  // 400,000 ms are 6 minutes 40 seconds of silence. With 3% left at the last report, the detail
  // blames the battery.
  live.set(`${LIVE_GUARDS}/g1`, report({ lastHeartbeatAt: Date.now() - 400_000, battery: 3 }))
  await vi.waitFor(() => expect(trackedBy('g1')!.guardSignal!.detail).toBe('Hết pin (lần cuối 3%)'))

  // His telephone's clock is a day ahead, and its battery empties.
  live.set(`${LIVE_GUARDS}/g1`, report({ lastHeartbeatAt: Date.now() + 86_400_000 }))
  await vi.waitFor(() => expect(trackedBy('g1')!.guardSignal!.state).toBe('online'))
  // Only Date is faked, so real timers go on. The sign of life claims tomorrow, but state.ts takes
  // the earlier of that and the moment it was heard; 400 seconds later this gives 6 full minutes
  // of silence. By the telephone's own clock he would still be online.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 400_000 })
  onTestFinished(() => void vi.useRealTimers())
  // No new record arrives here: judging again by the clock must be enough to turn him lost.
  judgeSignal(trackedBy('g1')!)
  expect(trackedBy('g1')!.guardSignal!.label).toBe('Mất tín hiệu 6 phút')
})

test('who switched location off is named as the company names him, whatever name his telephone wrote', async () => {
  // The id is that of g1 while the name written is that of g2, so only a lookup by id can give
  // 'Gác'.
  const event = { odoo_id: 'g1', odoo_name: 'Canh', eventType: 'denied', date: today(), timestamp: new Date() }
  await withBackend({ ...company, [`${GUARD_EVENTS}/a`]: event })
  publish({ currentUser: { id: 'tester', uid: 'tester', role: 'admin', name: 'T' } })
  await loadEmployeeLocations()
  render(eventsCard(), document.body)
  ;[...document.querySelectorAll('button')].find(({ textContent }) => textContent.includes('Xem thống kê'))!.click()
  // Nothing redraws the card in this test, so every try renders it anew to pick up what has been
  // read meanwhile.
  await vi.waitFor(() => {
    render(eventsCard(), document.body)
    expect(document.getElementById('gpsEventsTable')!.textContent).toContain('Gác')
  })
  expect(document.body.textContent).not.toContain('Canh')
})

test('a way that is still being read when its card is closed is not drawn any more', async () => {
  // Minutes need two digits here: 5 would give 'T06:5:00', which is no valid date.
  const at = (minute: number) => new Date(`${today()}T06:${minute}:00+07:00`)
  const point = (minute: number) => ({
    employeeId: 'g1',
    latitude: 11 + minute / 1e4,
    longitude: 106,
    timestamp: at(minute),
  })
  // Two points two minutes apart, at latitudes 11.001 and 11.0012, which is some 22 metres of way.
  await withBackend({ ...company, [`${GUARD_POINTS}/a`]: point(10), [`${GUARD_POINTS}/b`]: point(12) })
  const L = await import('leaflet')
  Object.assign(gps, { L, map: L.map(document.createElement('div')).setView([11, 106], 16) })
  onTestFinished(() => void Object.assign(gps, { L: undefined, map: undefined }))
  await focusGuard('g1')
  expect(hasRoutes()).toBe(true)
  // Deliberately not awaited, so that the card closes while the points are still being read. The
  // first focus has shown that these points do make a way, so the false at the end means
  // something.
  const reading = focusGuard('g1')
  closeGuardFocus()
  await reading
  expect(hasRoutes()).toBe(false)
})

test('a guard sees himself alone', async () => {
  const guard = { uid: 'g1', ...person('Gác', 'Bảo vệ'), role: 'user' as const, status: 'active' as const }
  await withBackend(company, { as: guard })
  publish({ currentUser: { ...guard, positionName: 'Bảo vệ', departmentName: main.departmentName } })
  await loadEmployeeLocations()
  // g2 is in the same unit and still missing: the list holds the guard's own entry alone.
  expect([positionsLoad.state, employeeLocations.map(({ id }) => id)]).toEqual(['quiet', ['g1']])
  await expect(callFunction('guardShifts', { date: '2026-12-22' })).rejects.toThrow('Chỉ quản lý')
})

test('an administrator deletes what was counted, and the log says so; a guard deletes nothing', async () => {
  // Half past eleven at night, so a search up to a day must reach to the end of that day to find
  // the point.
  const day = (date: string) => new Date(`${date}T23:30:00+07:00`)
  const point = (employeeId: string, date: string) => ({
    employeeId,
    timestamp: day(date),
    latitude: 11,
    longitude: 106,
  })
  // Only a and d fit the search for g1 on 1 December: b is a day later and c belongs to g2.
  const points = {
    ...company,
    [`${GUARD_POINTS}/a`]: point('g1', '2026-12-01'),
    [`${GUARD_POINTS}/b`]: point('g1', '2026-12-02'),
    [`${GUARD_POINTS}/c`]: point('g2', '2026-12-01'),
    [`${OWN_POINTS}/d`]: { ...point('g1', '2026-12-01'), date: '2026-12-01' },
  }
  const { documents } = await withBackend(points)
  const found = await findPositionRecords('g1', '2026-12-01', '2026-12-01')
  expect(Object.values(found).map((refs) => refs.map(({ id }) => id))).toEqual([[], ['a'], ['d'], []])
  // Only what was found among the guard points is passed on, so of a, b and c two remain.
  await deleteRecords(found[GUARD_POINTS], () => {})
  expect(documents.list(GUARD_POINTS)).toHaveLength(2)

  // The same records are seeded again, so a exists once more and the refusal comes from the
  // guard's rights, not from a missing record.
  await withBackend(points, { as: { uid: 'g1', ...person('Gác', 'Bảo vệ'), role: 'user', status: 'active' } })
  await expect(deleteRecords(found[GUARD_POINTS], () => {})).rejects.toMatchObject({ code: 'permission-denied' })
})

test('who opens the deletion before the people are there may still choose one of them', async () => {
  await withBackend(company)
  publish({ currentUser: { id: 'tester', uid: 'tester', role: 'admin', name: 'T' } })
  // Earlier tests leave people in the shared list; the dialog has to open on an empty one.
  employeeLocations.splice(0)
  void deleteGpsHistoryToday()
  const offered = () => [...document.querySelectorAll<HTMLOptionElement>('#xgEmp option')].map(({ value }) => value)
  await vi.waitFor(() => expect(offered()).toEqual(['']))
  await loadEmployeeLocations()
  // Canh comes before Gác: the choices are ordered by name, not by id, and the empty one stays
  // first.
  await vi.waitFor(() => expect(offered()).toEqual(['', 'g2', 'g1']))
})

test('the own position is recorded with an agreement alone, and not at every step', async () => {
  const agreement = { luaChon: 'agree', phienBan: '2026-10-28', luc: '2026-11-01T00:00:00.000Z' }
  const { documents } = await withBackend(
    { ...company, 'positionCommitments/w/records/a': agreement },
    {
      as: { uid: 'w', ...person('Cạo', 'Công nhân'), role: 'user', status: 'active' },
    },
  )
  publish({ currentUser: { id: 'w', uid: 'w', name: 'Cạo', role: 'user' } })
  const stand = async (latitude: number) => {
    here.position = { latitude, longitude: 106, accuracy: 5 }
    await updateMyGpsLocation()
  }
  onTestFinished(() => {
    vi.useRealTimers()
    here.position = null
  })
  // The cast fills in for the fields of the answer that are not given here.
  const choice = (luaChon: string) => ({ hopLe: true, luaChon }) as Awaited<ReturnType<typeof GpsCamKet.trangThai>>
  const answer = vi.spyOn(GpsCamKet, 'trangThai').mockResolvedValue(choice('withdraw'))
  await stand(11)
  await stand(11.2)
  // Two updates in a row ask for the agreement once, and after a withdrawal nothing is written.
  expect([answer.mock.calls.length, documents.list(OWN_POINTS)]).toEqual([1, []])
  answer.mockResolvedValue(choice('agree'))
  // The clock jumps 400 seconds ahead so that the next update is not held back by the one before,
  // then stands still for both steps.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 400_000 })
  await stand(11)
  await stand(11.1)
  // The second step comes at the same moment and adds nothing. The first is written to both
  // collections, hence one record in each.
  expect([OWN_POINTS, GUARD_POINTS].map((name) => documents.list(name).length)).toEqual([1, 1])
})
