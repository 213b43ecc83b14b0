/*
 * Checks the conversion from plane coordinates to the map, the reading of pasted numbers and
 * tables, and the closing and placing of a ring. Everything runs on plain values without a
 * backend, and most points lie near one probe, so results can be compared with each other.
 */
import { expect, test } from 'vitest'
import { pastedNumber, VN2000 } from './vn2000'

test('a probe falls where it lies on the map, and the zone width counts', () => {
  const { point, trongVung } = VN2000.selfTest()
  expect(point.lat).toBeCloseTo(11.1983, 4)
  expect(point.lng).toBeCloseTo(106.5301, 4)
  expect(trongVung).toBe(true)
  // Zone 6 divides by 0.9996 instead of 0.9999, which moves the point about 370 m north, or 0.0034
  // degrees. Without a zone the factor of zone 3 applies.
  const wide = VN2000.toWgs84(1_238_500, 585_000, 105.75, '6')
  expect(wide.lat - point.lat).toBeCloseTo(0.0034, 3)
  expect(VN2000.toWgs84(1_238_500, 585_000, 105.75)).toEqual(point)
})

test.each([
  ['1238510,45', 1238510.45],
  ['1,238,540.00', 1238540],
  ['1.238.540,25', 1238540.25],
  ['1,238', 1238],
  ['1.238', 1238],
  ['1.5', 1.5],
  ['1e6', null],
  ['+5', null],
  ['12,5,3', null],
  ['', null],
])('the number "%s"', (text, number) => expect(pastedNumber(text)).toBe(number))

test('pasted tables in the forms that survey offices print', () => {
  const read = (text: string, swap?: boolean) => VN2000.parseTable(text, swap)
  const point = { x: 1238500.25, y: 585200.1 }
  expect(read('1 1238500,25 585200,10')).toEqual({ pts: [point], bad: 0 })
  expect(read('1 1238500,25 585200,10', true).pts).toEqual([{ x: 585200.1, y: 1238500.25 }])
  expect(read('M1\t1 238 500\t585 200\r\n\r\n1 238 500,5; 585 200\nĐiểm\n1238500').pts).toEqual([
    { x: 1238500, y: 585200 },
    { x: 1238500.5, y: 585200 },
  ])
  // The word and the lone number count as bad; blank lines do not.
  expect(read('Điểm\n1238500\n\n').bad).toBe(2)
})

test('a ring is closed once, and lies where the lot lies', () => {
  const corners = [
    { x: 1238500, y: 585000 },
    { x: 1238600, y: 585000 },
    { x: 1238600, y: 585100 },
  ]
  const { ring, latlngs } = VN2000.ringToWgs84(corners, 105.75, 3)
  expect(ring).toHaveLength(4)
  expect(VN2000.ringToWgs84([...corners, corners[0]!], 105.75, 3).ring).toEqual(ring)
  const [at] = latlngs
  // Moves the centre due south, so the distance is exactly `km`; the samples fall on both sides of
  // 0.3, 1 and 50.
  const far = (km: number) => VN2000.check([at!], { lat: at!.lat - km / 110.574, lng: at!.lng })?.canhBao
  expect([0.29, 0.99, 49, 51].map(far)).toEqual([
    '',
    expect.stringContaining('Lệch 990 m — '),
    expect.stringContaining('Lệch 49.00 km so với tâm lô'),
    expect.stringContaining('Lệch 51.0 km so với lô trên bản đồ'),
  ])
  expect(VN2000.check([], at)).toBeNull()
})
