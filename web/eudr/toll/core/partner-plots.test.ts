/*
 * Checks how a partner's map file becomes plots, with small squares built by `ring`, `feature` and
 * `field` in place of real files. The first tests turn features into plots and look at codes,
 * years, areas and the screening verdict. The test of codes feeds the result of one `withCodes`
 * call into the next ones as the stored map, so its later expectations rest on the first. The last
 * one runs a very long border through the search for company land and limits its time.
 */
import type { Geometry } from 'geojson'
import { expect, test } from 'vitest'
import { shapesOf } from '#eudr/plots/core/screening'
import type { GardenFeature } from '#records/garden-map'
import { type PartnerFeature, plotsIn, plotsOf, withCodes } from './partner-plots'
import { newPlaces, onCompanyLand } from './plot-places'

/** A closed ring; `side` in thousandths of a degree. */
const ring = (side = 1, lng = 106.7, lat = 11.75) =>
  [
    [0, 0],
    [side, 0],
    [side, side],
    [0, side],
    [0, 0],
  ].map(([x, y]) => [lng + x! / 1000, lat + y! / 1000])
const feature = (properties: Record<string, unknown> | null, geometry: Geometry | null = null): PartnerFeature => ({
  type: 'Feature',
  properties,
  geometry,
})
const field = (lng = 106.7): Geometry => ({ type: 'Polygon', coordinates: [ring(1, lng)] })

test('codes, years and areas come from the file, else they are made', () => {
  const features = [
    feature(null),
    feature({ MALO: '', code: 'X1', NAMTRONG: 2011, DIENTICH: '2,5' }),
    feature({ DIENTICH: 0 }, field()),
    feature({}, { type: 'Polygon', coordinates: [ring(2).slice(0, -1), ring(1)] }), // some programs do not close them
    feature({}, { type: 'MultiPolygon', coordinates: [[ring(1)], [ring(1, 106.8)]] }),
    feature({ dien_tich: 3.4 }, { type: 'LineString', coordinates: ring() }),
  ]
  // The prefix counts before the partner's code and is put in capitals, hence AB and not TP.
  const partner = { id: 'p', plotPrefix: 'ab', code: 'TP', defaultPlantYear: '2012' }
  const plots = plotsOf(features, partner)
  // A square of 0.001 degrees is here about 109 by 110.6 m, or 1.21 ha. The ring of twice the side
  // has 4.82 ha, less the hole of 1.21: 3.62 after rounding. Two squares give 2.41. The written
  // area 0 counts as none, so the outline is measured.
  expect(plots.map(({ code, year, area }) => [code, year, area])).toEqual([
    ['AB-001', '2012', 0],
    ['X1', 2011, 2.5],
    ['AB-003', '2012', 1.21],
    ['AB-004', '2012', 3.62],
    ['AB-005', '2012', 2.41],
    ['AB-006', '2012', 3.4],
  ])
  const gate = feature({ name: 'Cổng' }, { type: 'Point', coordinates: [106.7, 11.75] })
  // The line counts as a plot because its file states an area; the gate has neither outline nor
  // area. The null is in neither count.
  expect(plotsIn([...features, null, gate])).toEqual({ plots: features, others: 1 })
  // Three digits are the least, not the most: the thousandth plot gets four.
  expect(plotsOf(Array<PartnerFeature>(1000).fill(feature(null)), { id: 'p' })[999]!.code).toBe('GC-1000')
})

test('a verdict holds for the outline that was screened', () => {
  const shape = shapesOf([{ id: 'GC-001', geometry: field() as never }]).get('GC-001')!
  // The plot is GC-001 with either geometry, so only the outline can make the verdict fall away.
  const risk = (geometry: Geometry) =>
    plotsOf([feature(null, geometry)], { id: 'p' }, { 'GC-001': { risk: 'low', shape } })[0]!.whispRisk
  expect([risk(field()), risk(field(106.9))]).toEqual(['low', ''])
})

test('a new file gives no plot the code of another one', () => {
  // The fields lie 0.1 degrees apart, beyond the 0.02 within which a plot may pass for a redrawn
  // one.
  const [a, b, c, d] = [106.1, 106.2, 106.3, 106.4].map((lng) => feature(null, field(lng)))
  const codes = (features: PartnerFeature[]) => features.map(({ properties }) => properties!.MALO)
  const first = withCodes([a!, b!, c!], { prefix: 'GC', stored: [], used: [] })
  // In the next file d comes first, but GC-001 belongs to a. Counting goes on after the file's 3
  // features: GC-004 is used, so d gets GC-005.
  expect(codes(first)).toEqual(['GC-001', 'GC-002', 'GC-003'])
  // GC-004 was there once: receipts still name it.
  expect(codes(withCodes([d!, c!, a!], { prefix: 'GC', stored: first, used: ['GC-004'] }))).toEqual([
    'GC-005',
    'GC-003',
    'GC-001',
  ])
  // The boundary of one was measured anew, another one was split.
  const box = (lng: number, width: number): Geometry => {
    const [west, east] = [lng, lng + width]
    return { type: 'Polygon', coordinates: [[[west, 11.75], [east, 11.75], [east, 11.751], [west, 11.751], [west, 11.75]]] } // prettier-ignore
  }
  // The first box is a moved by a tenth of its width, so it keeps GC-001. Each half of c has 0.5
  // of its area, below the 0.7 needed. The third place finds GC-003 taken and counts on from 4 to
  // GC-005; the fourth finds its own GC-004 free.
  const next = [feature(null, box(106.1001, 0.001)), b!, feature(null, box(106.3, 0.0005)), feature(null, box(106.3005, 0.0005))] // prettier-ignore
  expect(codes(withCodes(next, { prefix: 'GC', stored: first, used: [] }))).toEqual([
    'GC-001',
    'GC-002',
    'GC-005',
    'GC-004',
  ])
})

test('a plot with a border of thousands of corners, bent around its middle, keeps nobody waiting', () => {
  const corners = 20_000
  const at = (radius: number, part: number) => {
    const angle = part * 1.9 * Math.PI
    return [106 + radius * Math.cos(angle), 11 + radius * Math.sin(angle)]
  }
  const side = Array.from({ length: corners }, (_, n) => n / corners)
  // Out along one arc and back along another slightly nearer the centre: a thin, almost closed
  // band of 40 000 corners.
  const border = [...side.map((part) => at(0.02, part)), ...side.map((part) => at(0.0199, 1 - part))]
  // A square from 105 to 107 east and 10 to 12 north, which holds the whole band.
  const lot = [105, 107, 107, 105, 105].map((lng, n) => [lng, n < 2 || n === 4 ? 10 : 12])
  const [bent, garden] = [border, lot].map((ring, n) => ({
    type: 'Feature',
    properties: { code: `L${n}` },
    geometry: { type: 'Polygon', coordinates: [ring] },
  })) as unknown as [PartnerFeature, GardenFeature]
  const start = performance.now()
  expect(onCompanyLand(newPlaces([bent], [], 'HT'), [garden])).toEqual([{ code: 'L0', lot: 'L1' }])
  expect(performance.now() - start).toBeLessThan(10_000) // each corner against each other: minutes
})
