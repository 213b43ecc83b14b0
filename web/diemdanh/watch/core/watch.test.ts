/*
 * Checks who is visible to a viewer, how a guard's state is put together from live and stored
 * data, and how zones, marker groups, counters and alerts follow from it. One sample guard is
 * spread and altered throughout, so each case shows just the field that matters. Clocks and age
 * checks are handed in where the age of a position decides, and distances are set right at the
 * limits.
 */
import { expect, test } from 'vitest'
import { searchable } from '#diemdanh/place/core/lots'
import type { LiveGuard } from '#records/guards'
import { alertsOf, getSecurityWarningStatus, guardCounts } from './alerts'
import { isSeenBy, newsOf, type Person, trackedOf } from './entries'
import { groupsOf, hottest } from './groups'
import { lotZones, zoneAt } from './zones'

const guard: Person = {
  id: 'g',
  name: 'Gác',
  department: 'doi-va',
  position: 'bv',
  departmentName: 'Đội sản xuất Veloa',
  positionName: 'Bảo vệ',
  phone: '',
  isSecurity: true,
}

// The fourth and fifth rows differ in isSecurity alone: the name in the position counts for a
// guard and for nobody else. The second row matches by department id although the names differ,
// and a viewer without a department sees nobody here.
test.each([
  [{ departmentName: 'Đội sản xuất Veloa' }, {}, true],
  [{ departmentName: 'Phòng Kỹ thuật', department: 'doi-va' }, {}, true],
  [{ departmentName: 'Đội sản xuất Sarvel' }, {}, false],
  [{ departmentName: 'Đội sản xuất Sarvel' }, { positionName: 'Bảo vệ Sarvel' }, true],
  [{ departmentName: 'Đội sản xuất Sarvel' }, { positionName: 'Bảo vệ Sarvel', isSecurity: false }, false],
  [{ departmentName: 'Phòng' }, {}, false],
  [{}, {}, false],
])('%o sees %o: %s', (viewer, person, seen) => {
  expect(isSeenBy({ seesAll: false, ...viewer }, { ...guard, ...person })).toBe(seen)
})

test('a sign of life goes before the age of the position, which decides for everybody else', () => {
  const now = Date.parse('2026-12-23T08:00:00Z')
  const isOld = (time: unknown) => now - Number(time) > 300_000
  // The heartbeat is fresh while the position dates from time 1, so the guard must be online and
  // still keep that old timestamp.
  const live: LiveGuard = { source: 'native', lastHeartbeatAt: now, latitude: 11, longitude: 106, lastGpsUpdateAt: 1 }
  const status = { latitude: 12, longitude: 106, updatedAt: now - 400_000 }
  expect(trackedOf(guard, { live, status, isOld, now })).toMatchObject({
    isOffline: false,
    location: { latitude: 11, timestamp: 1 },
  })
  expect(trackedOf(guard, { status, isOld, now })).toMatchObject({ isOffline: true, location: { latitude: 12 } })
  expect(trackedOf({ ...guard, isSecurity: false }, { status, isOld, now })).toMatchObject({ location: null })
  // Text in place of a number must give no location at all, not a marker at a broken place.
  const odd = { ...status, latitude: 'không rõ' as unknown as number }
  expect(trackedOf(guard, { status: odd, isOld, now })).toMatchObject({ location: null })
  const shared: LiveGuard = { gpsStatus: 'active', latitude: 11, longitude: 106 }
  expect(trackedOf(guard, { live: shared, status: { gpsStatus: 'denied' }, isOld, now }).isGpsDenied).toBe(true)
})

// Null means there is nothing to take over. The same heartbeat is no news unless the state has
// changed, as in the third row, where the cached battery must survive the merge. The last row has
// a later heartbeat but no native source, and is refused.
test.each<[LiveGuard, LiveGuard | undefined, object | null]>([
  [{ source: 'native' }, undefined, { source: 'native' }],
  [{ source: 'native', lastHeartbeatAt: 2 }, { lastHeartbeatAt: 2 }, null],
  [
    { source: 'native', lastHeartbeatAt: 2, trackingState: 'lost', lostReason: 'Hết pin' },
    { lastHeartbeatAt: 2, battery: 4 },
    { lostReason: 'Hết pin', battery: 4 },
  ],
  [{ lastHeartbeatAt: 9, latitude: 1 }, { lastHeartbeatAt: 2 }, null],
])('document %o beside %o', (document, cached, news) => {
  if (news) expect(newsOf(document, cached)).toMatchObject(news)
  else expect(newsOf(document, cached)).toBeNull()
})

test('lots of the own farm are work zones; their border belongs to them', () => {
  const square = (name: string, farm: string) => ({
    type: 'Feature' as const,
    geometry: { type: 'Polygon' as const, coordinates: [[[106, 11]]] },
    properties: { MALO: name, Nongtruong: farm },
  })
  const lots = searchable([square('S1', 'Sarvel'), ...Array.from({ length: 60 }, () => square('', 'Veloa'))])
  const zones = lotZones(lots, { departmentName: 'Đội sx Veloa', seesAll: false })
  expect([zones.length, zones[59]!.id, zones[0]!.name]).toEqual([60, 'geojson_59', 'Lô 1'])
  expect(lotZones(lots, { seesAll: false })).toEqual([])
  expect(lotZones(lots, { seesAll: true })[0]!.name).toBe('S1')
  const metres = (count: number) => ({ lat: 11 + count / 111_195.08, lng: 106 })
  // Both distances round to 200, yet one place is inside and the other outside: the border is
  // judged on the unrounded metres.
  expect(zoneAt(zones, metres(199.9))).toMatchObject({ inZone: true, distance: 200 })
  expect(zoneAt(zones, metres(200.4))).toMatchObject({ inZone: false, distance: 200 })
  // At 410 m the lots' middle is nearer than the office's, 490 m away. By borders the lots are 210
  // m off while the office reaches 10 m beyond the place, so the office wins.
  const office = { ...zones[0]!, name: 'Văn phòng', latitude: metres(900).lat, radius: 500 }
  expect(zoneAt([...zones, office], metres(410))).toMatchObject({ inZone: true, zoneName: 'Văn phòng' })
  expect(zoneAt(zones, { lat: 0, lng: 106 })).toEqual({ inZone: false, zoneName: 'Không xác định' })
})

test('markers closer than 44 pixels to the first one are a group in its most urgent colour', () => {
  const at = (x: number, color: string) => ({ at: { x, y: 0 }, color })
  // 43 joins the marker at 0; 44 is not below the limit and opens a group, although it lies one
  // pixel from 43. Its two colours are equally urgent, so the first one stays.
  const groups = groupsOf([at(0, '#94a3b8'), at(43, '#dc2626'), at(44, '#16a34a'), at(87, '#2563eb')])
  expect(groups.map((group) => group.map((one) => one.at.x))).toEqual([
    [0, 43],
    [44, 87],
  ])
  expect(groups.map(hottest)).toEqual(['#dc2626', '#16a34a'])
})

test('who counts as what, and who gives an alert', () => {
  const isOld = () => false
  const now = Date.now()
  const of = (live: LiveGuard | null, more = {}) =>
    Object.assign(trackedOf(guard, { live: live && { source: 'native', lastHeartbeatAt: now, ...live }, isOld }), more)
  const here = { latitude: 11, longitude: 106 }
  const ended = of({ trackingState: 'offduty', ...here })
  const denied = of({ gpsIssue: 'off', ...here })
  const far = of(here, { farmDistance: 1001 })
  const near = of(here, { farmDistance: 1000 })
  const nowhere = of({})
  const lost = of({ lastHeartbeatAt: 1, ...here })
  const everybody = [near, ended, far, denied, nowhere, lost]
  // These add up to seven for six people: the counters overlap, and a person can stand in more
  // than one.
  expect(guardCounts(everybody)).toEqual({ online: 3, offline: 1, warning: 2, denied: 1 })
  expect([far, near, nowhere].map((one) => getSecurityWarningStatus(one)!.message)).toEqual([
    'Cần chú ý (1001m)',
    'Trong khu vực',
    'Cần xác nhận',
  ])
  expect(alertsOf(everybody, 500).map(({ severity }) => severity)).toEqual(['critical', 'critical', 'warning'])
  // Other staff are measured against the distance handed in, and exactly 500 m gives no alert yet.
  const worker = { isSecurity: false, guardSignal: null, zoneStatus: { inZone: false, zoneName: '' } }
  expect(alertsOf([of(here, { ...worker, distance: 501 }), of(here, { ...worker, distance: 500 })], 500)).toHaveLength(
    1,
  )
})
