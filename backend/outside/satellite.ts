// Satellite pictures of the gardens: a service that measures how green the lots are, and a public catalogue of pictures to
// look at. The company's own access to both, or a stand-in that invents the sample company's trees.
import { readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import type { GardenMap } from '#records/garden-map'
import type { Observation } from '#records/satellite'
import type { Scene } from '#sanluong/satellite/core/canopy'
import { plantingYearOf, lotKeyOf } from '#sanluong/core/lot-key'
import { daysBetween, daysFrom, showDay } from '#utils/dates'
import { boundingBox, type Outline, outlineParts } from '#utils/map/geo'
import { round } from '#utils/numbers'
import { onlyInSample } from './stand-ins'

export interface WatchedLot {
  code: string
  geometry: Outline
}

/**
 * How green each lot was on the clear days of a period, by lot code. `SATELLITE_ADDRESS` gets the lots as a GeoJSON
 * FeatureCollection with `from` and `to`, from the bearer of `SATELLITE_KEY`, and answers { code: [{ d, v }] }.
 */
export async function greenness(lots: readonly WatchedLot[], from: string, to: string) {
  const { SATELLITE_ADDRESS, SATELLITE_KEY = '' } = process.env
  if (!SATELLITE_ADDRESS) {
    onlyInSample('Dịch vụ ảnh vệ tinh')
    const days = daysFrom(from, to).filter((day) => passes(day) && cloudOn(day) < 40)
    return new Map(lots.map(({ code }) => [code, days.map((d): Observation => ({ d, v: sampleGreen(code, d) }))]))
  }
  const features = lots.map(({ code, geometry }) => ({ type: 'Feature', properties: { code }, geometry }))
  const response = await fetch(SATELLITE_ADDRESS, {
    method: 'POST',
    headers: { authorization: `Bearer ${SATELLITE_KEY}`, 'content-type': 'application/json' },
    body: JSON.stringify({ type: 'FeatureCollection', from, to, features }),
    signal: AbortSignal.timeout(600_000),
  })
  if (!response.ok) throw new Error(`Ảnh vệ tinh: HTTP ${response.status}`)
  return new Map(Object.entries((await response.json()) as Record<string, Observation[]>))
}

/** A search in the catalogue; `SCENES_ADDRESS` is that of its item search. */
export async function findScenes(question: { datetime?: unknown }): Promise<{ features: Scene[] }> {
  const { SCENES_ADDRESS } = process.env
  if (SCENES_ADDRESS) {
    const response = await fetch(SCENES_ADDRESS, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(question),
      signal: AbortSignal.timeout(60_000),
    })
    if (!response.ok) throw new Error(`Kho ảnh: HTTP ${response.status}`)
    return (await response.json()) as { features: Scene[] }
  }
  onlyInSample('Kho ảnh vệ tinh')
  const [from = '', to = ''] = String(question.datetime ?? '')
    .split('/')
    .map((time) => time.slice(0, 10))
  const days = daysBetween(from, to) <= 400 ? daysFrom(from, to) : []
  return {
    features: days
      .filter((day) => passes(day) && cloudOn(day) < 30)
      .map((day) => ({
        id: `MAU_${day}`,
        properties: { datetime: `${day}T03:20:00Z`, 's2:mgrs_tile': 'MAU', 'eo:cloud_cover': cloudOn(day) },
      })),
  }
}

/** The address of a tile of a picture; `SCENES_TILES` holds {item}, {z}, {x} and {y}. Undefined: the stand-in draws it. */
export const tileAddress = (values: Record<'item' | 'z' | 'x' | 'y', string>) =>
  process.env.SCENES_TILES?.replace(/\{(item|z|x|y)\}/g, (_, name: 'item') => encodeURIComponent(values[name]))

// ---- the stand-in: every fifth day the satellite passes, and mostly it sees clouds

const number = (text: string) => {
  let hash = 2166136261
  for (const sign of text) hash = Math.imul(hash ^ sign.codePointAt(0)!, 16777619) >>> 0
  return (Math.imul(hash ^ (hash >>> 15), 0x2c1b3c6d) >>> 8) % 10_000
}
const dayNumber = (day: string) => daysBetween('2020-01-01', day)
const passes = (day: string) => dayNumber(day) % 5 === 0
const cloudOn = (day: string) => round(number(`cloud ${day}`) ** 1.3 / 1600, 1)

/** Trees grow for seven years, stand without leaves in February, and are felled when they are old; a few lots sooner. */
function sampleGreen(code: string, day: string): number {
  const key = lotKeyOf(code)
  const chance = number(key)
  const age = Number(day.slice(0, 4)) - Number(plantingYearOf(code) || 2010) + Number(day.slice(5, 7)) / 12
  const felled = age > 27 && age < 28 ? age - 27 > (chance % 6) / 12 : chance % 25 === 0 && (dayNumber(day) + chance * 7) % 900 < 330 // prettier-ignore
  const winter = Math.exp(-(((((dayNumber(day) + 5) % 365.25) - 45 + (chance % 20)) / 18) ** 2))
  const grown = Math.min(0.84, 0.2 + 0.09 * age) - (chance % 9) / 60
  const green = felled ? 0.2 : grown - (age > 5 ? 0.16 * winter : 0)
  return round(green + ((number(key + day) % 100) - 50) / 2500, 3)
}

let land: { code: string; box: number[]; rings: number[][][] }[] | undefined
const loadLand = () => {
  const file = resolve(import.meta.dirname, '../../web/public/geojson/dorvan_lots.geojson')
  const { features } = JSON.parse(readFileSync(file, 'utf8')) as GardenMap
  return features.map(({ geometry, properties }) => ({
    code: String(properties?.MALO ?? ''),
    box: boundingBox(geometry as Outline) ?? [],
    rings: outlineParts(geometry as Outline).flat(),
  }))
}

/** A tile of the stand-in's picture: the sample company's land as it was that day, and in letters what it is. */
export function sampleTile(day: string, z: number, x: number, y: number): string {
  const size = 256 * 2 ** z
  const place = ([lng = 0, lat = 0]: number[]) => {
    const sine = Math.sin((lat * Math.PI) / 180)
    const down = 0.5 - Math.log((1 + sine) / (1 - sine)) / (4 * Math.PI)
    return [round((lng / 360 + 0.5) * size - x * 256, 1), round(down * size - y * 256, 1)] as const
  }
  const lots = (land ??= loadLand()).flatMap(({ code, box, rings }) => {
    const [[left, bottom], [right, top]] = [place(box.slice(0, 2)), place(box.slice(2))]
    if (right < 0 || left > 256 || bottom < 0 || top > 256) return []
    const green = Math.max(0, Math.min(1, (sampleGreen(code, day) - 0.15) / 0.7))
    const mix = (bare: number, dense: number) => Math.round(bare + (dense - bare) * green)
    const path = rings.map((ring) => `M${ring.map((one) => place(one).join(' ')).join('L')}Z`).join('')
    return [`<path d="${path}" fill="rgb(${mix(196, 34)},${mix(164, 74)},${mix(128, 38)})"/>`]
  })
  return `<svg xmlns="http://www.w3.org/2000/svg" width="256" height="256"><rect width="256" height="256" fill="#7d7350"/>${lots.join('')}
<text x="128" y="134" font-family="sans-serif" font-size="13" font-weight="bold" text-anchor="middle" fill="#fff" fill-opacity=".75">ẢNH MẪU ${showDay(day)}</text></svg>`
}
