// What lies under the lots: pictures from the network, or nothing where there is none.
import type { StyleSpecification } from 'maplibre-gl'
import { settings } from '#utils/settings'

/** Names of lots are drawn with a font of the device: no style needs letters from the network. */
const ground: StyleSpecification['layers'][number] = {
  id: 'ground',
  type: 'background',
  paint: { 'background-color': '#e8eee4' },
}

export const OFFLINE_STYLE: StyleSpecification = { version: 8, sources: {}, layers: [ground] }

export const baseStyles = {
  street: { name: 'Đường phố', tiles: settings.mapTiles.street, credit: '© OpenStreetMap' },
  satellite: { name: 'Vệ tinh', tiles: settings.mapTiles.satellite, credit: '© Esri' },
} as const
export type BaseStyle = keyof typeof baseStyles

/** The address of one tile; `{s}` is one of the servers that share the work. */
export const tileUrl = (base: BaseStyle, z: number, x: number, y: number) =>
  baseStyles[base].tiles
    .replace('{s}', 'abc'[(x + y) % 3]!)
    .replace('{z}', String(z))
    .replace('{x}', String(x))
    .replace('{y}', String(y))

export function mapStyle(base: BaseStyle): StyleSpecification {
  const { tiles, credit: attribution } = baseStyles[base]
  const addresses = tiles.includes('{s}') ? ['a', 'b', 'c'].map((server) => tiles.replace('{s}', server)) : [tiles]
  return {
    version: 8,
    sources: { base: { type: 'raster', tiles: addresses, tileSize: 256, maxzoom: 19, attribution } },
    layers: [ground, { id: 'base', type: 'raster', source: 'base' }],
  }
}
