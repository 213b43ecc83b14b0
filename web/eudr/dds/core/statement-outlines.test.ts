import { expect, test } from 'vitest'
import { hectares, type Outline, outlineParts, type Position, type Ring } from '#utils/map/geo'
import * as planar from './planar'
import { cleanOutline, sidesCross, crossesItself, fileErrors, sixDecimals } from './statement-outlines'

/** Metres east and north of a place in the garden. */
const at = ([x, y]: [number, number]): Position => [
  106.7 + x / (111_320 * Math.cos((11.2 * Math.PI) / 180)),
  11.2 + y / 111_320,
]
const ring = (...corners: [number, number][]): Ring => [...corners, corners[0]!].map(at)
const square = (x: number, y: number, size: number) => ring([x, y], [x + size, y], [x + size, y + size], [x, y + size])
const polygon = (...coordinates: Ring[]): Outline => ({ type: 'Polygon', coordinates })
const bowTie = ring([0, 0], [100, 100], [100, 0], [0, 100])

function clean(outlines: Outline[], tools: typeof planar | undefined = planar) {
  const warnings: string[] = []
  const geometry = cleanOutline(tools, outlines, (warning) => warnings.push(warning)) ?? null
  const properties = { ProductionPlace: 'VA-1', ProducerCountry: 'KH', Area: 1 }
  return { geometry, warnings, errors: fileErrors([{ type: 'Feature', properties, geometry }]) }
}

test('only sides that really cross make a border cross itself', () => {
  const twice = [...bowTie.slice(0, 2), ...bowTie.slice(1)]
  expect([bowTie, twice, ring([0, 0], [9, 9], [9, 0]), square(0, 0, 9)].map(crossesItself)).toEqual([
    true,
    true,
    false,
    false,
  ])
  expect(sidesCross([0, 0], [1, 1], [1, 1], [2, 0])).toBe(false)
  expect(sidesCross([0, 0], [2, 0], [1, 0], [3, 0])).toBe(false)
})

const cases: [name: string, outlines: Outline[], land: number, pieces: number, warnings: string[]][] = [
  ['a square', [polygon(square(0, 0, 100))], 1, 1, []],
  ['a pond', [polygon(square(0, 0, 100), square(30, 30, 40))], 0.84, 1, ['xẻ rãnh giữ nguyên lỗ 0.16 ha']],
  [
    'a pond at the border',
    [polygon(square(0, 0, 100), square(0.005, 30, 40))],
    0.84,
    1,
    ['xẻ rãnh giữ nguyên lỗ 0.16 ha'],
  ],
  ['a slip of the pen', [polygon(square(0, 0, 100), square(30, 30, 5))], 1, 1, []],
  [
    'a crossed border',
    [polygon(bowTie)],
    0.5,
    2,
    ['ranh giới tự cắt, đã nắn thành 2 mảnh hợp lệ', '1 cặp mảnh chạm nhau tại điểm — đã tách 0,3 m'],
  ],
  [
    'pieces that share a corner',
    [polygon(square(0, 0, 100)), polygon(square(100, 100, 50))],
    1.25,
    2,
    ['1 cặp mảnh chạm nhau tại điểm — đã tách 0,3 m'],
  ],
  [
    'pieces that share a side',
    [polygon(square(0, 0, 100)), polygon(square(100, 20, 50))],
    1.25,
    2,
    ['1 cặp mảnh chạm nhau tại điểm — đã tách 0,3 m'],
  ],
  ['a crumb', [polygon(square(0, 0, 100)), polygon(square(200, 0, 0.9))], 1, 1, []],
]
test.each(cases)('%s is declared as the information system takes it', (_, outlines, land, pieces, expected) => {
  const { geometry, warnings, errors } = clean(outlines)
  expect(errors).toEqual([])
  expect(warnings.filter((warning) => !warning.includes('đỉnh trùng'))).toEqual(expected)
  expect(outlineParts(geometry)).toHaveLength(pieces)
  expect(Math.abs(hectares(geometry) - land)).toBeLessThan(0.02)
})

test('without the library holes are filled, crossings stay, and both are said', () => {
  const none = undefined as unknown as typeof planar
  const warnings: string[] = []
  const filled = cleanOutline(none, [polygon(square(0, 0, 100), square(30, 30, 40))], (one) => warnings.push(one))
  cleanOutline(none, [polygon(bowTie)], (one) => warnings.push(one))
  expect(hectares(filled)).toBeCloseTo(1, 1)
  expect(warnings.slice(0, 2)).toEqual([
    'lấp lỗ 0.16 ha (diện tích khai tăng tương ứng)',
    'ranh giới tự cắt, không có thư viện để nắn — cần vẽ lại trên bản đồ',
  ])
})

test('corners that fall together in the sixth decimal become one', () => {
  const warnings: string[] = []
  const corners = [[0.79550399999, 1], [0.795504, 1], [0.9, 1], [0.9, 2], [0.7955040000001, 1.0000000001]] // prettier-ignore
  expect(sixDecimals(corners, (one) => warnings.push(one))).toEqual([[0.795504, 1], [0.9, 1], [0.9, 2], [0.795504, 1]]) // prettier-ignore
  expect(warnings).toEqual(['bỏ 1 đỉnh trùng sau khi chốt 6 số lẻ'])
})

test('the last check names everything that is wrong, in order', () => {
  const geometry = polygon([[0, 0], [1.1234567, 95], [1, 1], [1, 1], [0, 1]], [[0, 0]]) // prettier-ignore
  const properties = { ProductionPlace: '', ProducerCountry: 'KHM', Area: 0 }
  const place = { type: 'Point', coordinates: [1, 1] } as unknown as Outline
  const good = { ProductionPlace: 'VA-1', ProducerCountry: 'KH', Area: 1 }
  const errors = fileErrors([
    { type: 'Feature', properties, geometry },
    { type: 'Feature', properties: good, geometry: place },
  ])
  expect(errors).toEqual([
    ...[
      'thiếu ProductionPlace',
      'ProducerCountry phải là mã ISO 2 chữ',
      'thiếu Area',
      'còn lỗ thủng (vành trong)',
      'vành chưa khép kín',
      '1 tọa độ sai miền hoặc quá 6 số lẻ',
      '1 đỉnh trùng sau khi cắt 6 số lẻ (P04)',
      'vành dưới 4 điểm',
    ].map((error) => `Lô 1 ?: ${error}`),
    'Lô 2 VA-1: kiểu hình không hợp lệ',
  ])
})
