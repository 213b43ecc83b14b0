/*
 * Checks the trip log, the order of stops and the return to a kept destination on small hand-made
 * data. The log and ordering functions work on what they are given, while the last two tests also
 * fill the shared `places` and `page`. Those two set the shared field back at the end, so that
 * nothing leaks into a test that runs later.
 */
import { expect, test } from 'vitest'
import { page } from '#danduong/page'
import type { Lot } from '#danduong/routing/route'
import { places } from '#danduong/search/place-store'
import { isGoneFromMap, latestPlaces, lotOfPlace, metresByDay, sumsOf, type TripRecord } from './log'
import { nearestFirst } from './stop-order'

const trip = (name: string, at: string, metres: number, lotId = name): TripRecord => ({
  place: { name, center: [11, 106], lotId } as TripRecord['place'],
  at: Date.parse(at),
  minutes: 5,
  metres,
  arrived: true,
})
/**
 * 17:30 UTC is 00:30 of the next day at UTC+7. The two tapped places share the lotId 'custom' and
 * differ only in name.
 */
const records = [
  trip('VA-1', '2026-12-22T17:30:00Z', 900), // the 23rd in Vietnam
  trip('11.2, 106.7', '2026-12-22T10:00:00Z', 100, 'custom'),
  trip('11.3, 106.7', '2026-12-22T09:00:00Z', 50, 'custom'),
  trip('VA-1', '2026-12-01T09:00:00Z', 400),
]

test('trips add up by the days of Vietnam; each destination is listed once, tapped places by themselves', () => {
  expect(sumsOf(records)).toEqual({ count: 4, metres: 1450, minutes: 20 })
  // The week ends on the given day, so it starts on the 17th. The 400 m of 1 December count in the
  // sums above but fall outside it.
  const days = metresByDay(records, '2026-12-23')
  expect([days[0]!.day, ...days.slice(-2).map(({ metres }) => metres)]).toEqual(['2026-12-17', 150, 900])
  expect(latestPlaces(records).map(({ place }) => place.name)).toEqual(['VA-1', '11.2, 106.7', '11.3, 106.7'])
})

test('stops are put in order from one to the nearest next', () => {
  const stop = (name: string, lat: number) => ({ name, center: [lat, 106] }) as Lot
  // The start is longitude first, while a stop's `center` is latitude first.
  const order = nearestFirst([stop('far', 11.9), stop('near', 11.1), stop('middle', 11.4)], [106, 11])
  expect(order.map(({ name }) => name)).toEqual(['near', 'middle', 'far'])
})

test('a favourite reception point leads to where it lies now', () => {
  const kept = { name: 'Điểm tiếp nhận 3', center: [11, 106], lotId: 'diemgiao-V.3#0', kind: 'diemgiao' } as const
  const place = { ...kept, center: [11, 106] as [number, number], _navTarget: [106, 11] as [number, number] }
  expect(lotOfPlace(place).center).toEqual([11, 106]) // as long as nothing is known
  const now = { id: 'V.3#0', idbophan: 'V.3', ten: '', tenTo: 'Tổ SX 3_Veloa', doi: 'VA', nhieu: false }
  // The kept lotId is the point's id behind the prefix 'diemgiao-', and its new position replaces
  // the stored one.
  places._diemGiao = [{ ...now, lat: 11.2, lng: 106.7 }]
  expect(lotOfPlace(place)).toMatchObject({ center: [11.2, 106.7], _navTarget: [106.7, 11.2] })
  places._diemGiao = []
})

test('who goes again to a lot that was felled since hears that the map does not have it any more', () => {
  const place = { name: 'VA-1', center: [11, 106] as [number, number], lotId: 'VA12010' }
  expect(isGoneFromMap(place), 'before the map is read').toBe(false)
  const lot = {
    type: 'Feature',
    geometry: {
      type: 'Polygon',
      coordinates: [
        [
          [106, 11],
          [106.1, 11],
          [106, 11.1],
          [106, 11],
        ],
      ],
    },
  } as const
  page.geoJsonData = { type: 'FeatureCollection', features: [{ ...lot, properties: { MALO: 'VA-1-2010' } }] } as never
  // The lotId VA12010 matches the MALO VA-1-2010 despite the hyphens. A tapped place has no lot
  // that could vanish.
  expect([place, { ...place, lotId: 'VA22010' }, { ...place, lotId: 'custom' }].map(isGoneFromMap)).toEqual([
    false,
    true,
    false,
  ])
  page.geoJsonData = undefined
})
