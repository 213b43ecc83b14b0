/*
 * Checks that the team outlines follow a lot's change of team. A stub stands in for the drawn map
 * and keeps the groups put on it in a set, from which the test counts the lines.
 */
import L from 'leaflet'
import { expect, test, vi } from 'vitest'
import { EudrPlots } from '#eudr/plots/plots'
import type { Plot } from '#records/plots'
import { loadJoiner } from './joined-outlines'
import { changed } from '#utils/news'

const shown = new Set<unknown>()
vi.mock('./map-lots', () => ({
  drawing: 1,
  theMap: () => ({ L, map: { getPane: () => ({}) } }),
  whenDrawn: () => {},
  putAbove: (group: unknown) => shown.add(group),
  takeOff: (group: unknown) => shown.delete(group),
}))
const { setDoiOutlines } = await import('./map-outlines')

test('a lot that another team gets moves into its outline', async () => {
  await loadJoiner()
  const lot = (x: number, team: string) => {
    const ring = [x, x + 1, x + 1, x, x].map((lng, corner) => [lng, Number(corner > 1 && corner < 4)] as const)
    return { team, geometry: { type: 'Polygon', coordinates: [ring] } } as unknown as Plot
  }
  // The squares lie apart, so no two of them can merge into one outline.
  const lots = [lot(0, 'Jalvo'), lot(5, 'Jalvo'), lot(9, 'Veloa')]
  vi.spyOn(EudrPlots, 'getPlots').mockReturnValue(lots)
  const outlines = () => {
    const lines = ([...shown] as L.FeatureGroup[]).flatMap((group) => group.getLayers())
    return lines.flatMap((line) => (line instanceof L.Polyline ? [line.getLatLngs().length] : []))
  }
  setDoiOutlines(true)
  // Jalvo has two separate areas and Veloa one, and the pair occurs twice among the layers; after
  // the change the numbers swap.
  expect(outlines()).toEqual([2, 1, 2, 1])
  lots[1]!.team = 'Veloa'
  changed('gardenLots')
  expect(outlines()).toEqual([1, 2, 1, 2])
})
