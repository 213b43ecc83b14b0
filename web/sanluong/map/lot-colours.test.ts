/*
 * Checks the way from a lot's answer to its look and to the legend. lotStyle turns an answer into
 * a category, pathLook turns that and the state of the lot into path options, and countLots gives
 * the numbers that legendRows puts beside the labels. The cases are mostly those at the edge:
 * answers without a category, labels used twice, pieces without a code.
 */
import { expect, test } from 'vitest'
import type { MapCategories } from './map-layers'
import type { Plot } from '#records/plots'
import { countLots, legendRows, pathLook, COLOUR_SCHEMES, lotStyle, type LotState } from './lot-colours'

const theme = (categories: MapCategories) => ({ title: 'Giống', rest: '—', categories })
const labels = (categories: MapCategories, counts: Record<string, number>) =>
  legendRows(theme(categories), new Map(Object.entries(counts))).map(({ label, count }) => `${label} ${count}`)

test('legend: categories of one label are one row, empty ones drop, what says little comes last', () => {
  const named = (label: string, ord?: number) => ({ color: '#111111', label, ord })
  const clones = {
    '—': named('Không có dữ liệu'),
    x1: named('Khác'),
    x2: named('Khác'),
    a: named('GT 1'),
    b: named('PB 255'),
  }
  // The two categories named "Khác" add up to 45, RRIV has no lots, and "unheard" has no category
  // to be a row of. The 90 lots without data stay last in spite of their number.
  expect(labels({ ...clones, c: named('RRIV') }, { '—': 90, x1: 40, x2: 5, a: 3, b: 7, unheard: 8 })).toEqual([
    'PB 255 7',
    'GT 1 3',
    'Khác 45',
    'Không có dữ liệu 90',
  ])
  const years = {
    b: named('2012', 2012),
    a: named('2005', 2005),
    none: named('không rõ'),
    '—': named('Không có dữ liệu'),
  }
  // The place `ord` goes before the count, and a label without one follows those that have it.
  expect(labels(years, { a: 1, b: 9, none: 99, '—': 1 })).toEqual([
    '2005 1',
    '2012 9',
    'không rõ 99',
    'Không có dữ liệu 1',
  ])
  const tiers = legendRows(COLOUR_SCHEMES.nangsuat, new Map([['low', 2]]))
  expect(tiers.map(({ count }) => count)).toEqual([0, 0, 2, 0])
})

test('a lot of several pieces counts once, pieces without any code each for themselves', () => {
  const piece = (loCode: string, code: string, key: string) => [{ loCode, code } as Plot, key] as const
  // The first two codes give the same lot key, so the second piece adds nothing to "b".
  const pieces = [piece('VA1.12010', '', 'a'), piece('', 'VA-1_1-2010', 'b'), piece('', '', 'b'), piece('', '', 'b')]
  expect([...countLots(pieces)]).toEqual([
    ['a', 1],
    ['b', 2],
  ])
})

test('answers without a category', () => {
  // Every plain object inherits "constructor", which must not pass for a category.
  expect(lotStyle(COLOUR_SCHEMES.alert, 'constructor').key).toBe('none')
  expect(lotStyle(theme({}), '2031')).toMatchObject({ key: '2031', color: '#cbd5e1', label: 'Không có dữ liệu' })
})

test('look of a lot: a found lot stands out over its alert, an alert over the choice', () => {
  const plain = lotStyle(COLOUR_SCHEMES.status, 'active')
  const look = (state: Partial<LotState>, style = plain) =>
    pathLook(style, { selected: false, alerted: false, highlighted: undefined, ...state })
  expect(look({ alerted: true, highlighted: true })).toMatchObject({ color: '#1d4ed8', weight: 3.5, dashArray: '5 4' })
  expect(look({ alerted: true, selected: true })).toMatchObject({ color: '#dc2626', weight: 3 })
  // With a highlight on the map, a lot outside it is faded even when it is selected.
  expect(look({ highlighted: false, selected: true }).fillOpacity).toBe(0.08)
  expect(look({}, { ...plain, mo: true }).fillOpacity).toBeLessThan(0.2)
  expect(look({}, { ...plain, mo: true, op: 0.5 }).fillOpacity).toBe(0.5)
})
