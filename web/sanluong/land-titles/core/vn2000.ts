// Corners of land parcels in VN-2000, the national plane coordinates, as points on the map; and the tables that people
// paste from survey extracts.
import type { PlanePoint } from '#records/land-titles'
import type { Point, Ring } from '#utils/map/geo'
import { publish } from '#utils/modules'

// One ellipsoid serves both datums.
const A = 6378137
const F = 1 / 298.257223563
const E2 = F * (2 - F)
const FALSE_EASTING = 500_000

const DEGREE = Math.PI / 180
const SECOND = DEGREE / 3600

/** Central meridian and zone width of each province. */
const KTT = [
  { t: 'Bình Dương', d: 105.75, mui: 3 },
  { t: 'Bình Phước', d: 106.25, mui: 3 },
  { t: 'Tây Ninh', d: 105.5, mui: 3 },
  { t: 'Đồng Nai', d: 107.75, mui: 3 },
  { t: 'Đắk Lắk', d: 108.5, mui: 3 },
  { t: 'Đắk Nông', d: 108.5, mui: 3 },
  { t: 'Gia Lai', d: 108.5, mui: 3 },
  { t: 'Kon Tum', d: 107.5, mui: 3 },
  { t: 'TP. Hồ Chí Minh', d: 105.75, mui: 3 },
]

/** From VN-2000 to WGS84: metres, seconds of arc, parts per million. */
const H = {
  dx: -191.90441429,
  dy: -39.30318279,
  dz: -111.45032835,
  rx: -0.00928836,
  ry: 0.01975479,
  rz: -0.00427372,
  s: 0.252906278,
}

const k0 = (zone: unknown) => (Number(zone) === 6 ? 0.9996 : 0.9999)

/** Latitude and longitude in radians, still on the national datum: the inverse transverse Mercator series. */
function fromPlane(x: number, y: number, meridian: number, zone: unknown) {
  const k = k0(zone)
  const e1 = (1 - Math.sqrt(1 - E2)) / (1 + Math.sqrt(1 - E2))
  const mu = x / k / (A * (1 - E2 / 4 - (3 * E2 ** 2) / 64 - (5 * E2 ** 3) / 256))
  const foot =
    mu +
    ((3 * e1) / 2 - (27 * e1 ** 3) / 32) * Math.sin(2 * mu) +
    ((21 * e1 ** 2) / 16 - (55 * e1 ** 4) / 32) * Math.sin(4 * mu) +
    ((151 * e1 ** 3) / 96) * Math.sin(6 * mu) +
    ((1097 * e1 ** 4) / 512) * Math.sin(8 * mu)
  const [sin, cos, tan] = [Math.sin(foot), Math.cos(foot), Math.tan(foot)]
  const second = E2 / (1 - E2)
  const c = second * cos ** 2
  const t = tan ** 2
  const n = A / Math.sqrt(1 - E2 * sin ** 2)
  const r = (A * (1 - E2)) / (1 - E2 * sin ** 2) ** 1.5
  const d = (y - FALSE_EASTING) / (n * k)
  const lat =
    foot -
    ((n * tan) / r) *
      (d ** 2 / 2 -
        ((5 + 3 * t + 10 * c - 4 * c ** 2 - 9 * second) * d ** 4) / 24 +
        ((61 + 90 * t + 298 * c + 45 * t ** 2 - 252 * second - 3 * c ** 2) * d ** 6) / 720)
  const lng =
    meridian * DEGREE +
    (d -
      ((1 + 2 * t + c) * d ** 3) / 6 +
      ((5 - 2 * c + 28 * t - 3 * c ** 2 + 8 * second + 24 * t ** 2) * d ** 5) / 120) /
      cos
  return { lat, lng }
}

/** The point on the ground as the other datum has it. */
function shift({ lat, lng }: { lat: number; lng: number }) {
  const n = A / Math.sqrt(1 - E2 * Math.sin(lat) ** 2)
  const [x, y, z] = [n * Math.cos(lat) * Math.cos(lng), n * Math.cos(lat) * Math.sin(lng), n * (1 - E2) * Math.sin(lat)]
  const [rx, ry, rz] = [H.rx * SECOND, H.ry * SECOND, H.rz * SECOND]
  const m = 1 + H.s * 1e-6
  const [x2, y2, z2] = [
    H.dx + m * (x + rz * y - ry * z),
    H.dy + m * (-rz * x + y + rx * z),
    H.dz + m * (ry * x - rx * y + z),
  ]
  const p = Math.hypot(x2, y2)
  let found = Math.atan2(z2, p * (1 - E2))
  for (let step = 0; step < 6; step++) {
    const normal = A / Math.sqrt(1 - E2 * Math.sin(found) ** 2)
    const height = p / Math.cos(found) - normal
    found = Math.atan2(z2, p * (1 - (E2 * normal) / (normal + height)))
  }
  return { lat: found / DEGREE, lng: Math.atan2(y2, x2) / DEGREE }
}

const seven = (degrees: number) => Math.round(degrees * 1e7) / 1e7

/**
 * A number of a pasted table: the grouping marks are told by their form, never by guessing, so "1,238" is 1238 and
 * "1238510,45" has a decimal comma. Null for what is no number.
 */
export function pastedNumber(text: unknown): number | null {
  let bare = String(text ?? '').replace(/[\s\u00a0]/g, '')
  if (/^-?\d{1,3}(,\d{3})+(\.\d+)?$/.test(bare)) bare = bare.replace(/,/g, '')
  else if (/^-?\d{1,3}(\.\d{3})+(,\d+)?$/.test(bare)) bare = bare.replace(/\./g, '').replace(',', '.')
  else bare = bare.replace(',', '.')
  return /^-?\d+(\.\d+)?$/.test(bare) ? Number(bare) : null
}

/** Numbers up to this are no coordinates: point numbers, lengths of sides. */
const LEAST_COORDINATE = 1000

export const VN2000 = {
  provinces: () => KTT.map((one) => ({ ...one })),
  params: () => ({ ...H }),
  /** For every later conversion on this page. */
  setParams: (changed?: Partial<typeof H>) => void Object.assign(H, changed),
  k0,
  /** `x` is metres north, `y` metres east, as cadastral tables have them. */
  toWgs84(x: unknown, y: unknown, meridian: unknown, zone?: unknown): Point {
    const { lat, lng } = shift(fromPlane(Number(x), Number(y), Number(meridian), zone))
    return { lat: seven(lat), lng: seven(lng) }
  },
  /** The closed ring for the map, and its corners. */
  ringToWgs84(pts: readonly PlanePoint[] | undefined, meridian: unknown, zone?: unknown) {
    const latlngs = (pts ?? []).map(({ x, y }) => VN2000.toWgs84(x, y, meridian, zone))
    const ring: Ring = latlngs.map(({ lat, lng }) => [lng, lat])
    const [first, last] = [ring[0], ring.at(-1)]
    if (first && (first[0] !== last![0] || first[1] !== last![1])) ring.push([...first])
    return { ring, latlngs }
  },
  /** One corner a line, its last two coordinates; `swap` when the east one stands first. `bad` counts the other lines. */
  parseTable(text: string | undefined, swap?: boolean) {
    const pts: PlanePoint[] = []
    let bad = 0
    for (const line of (text ?? '').split(/\r?\n/)) {
      if (!line.trim()) continue
      const joined = line.replace(/(\d)[ \u00a0](?=\d{3}(?!\d))/g, '$1') // "1 238 500"
      const cells = joined.split(/[\t;|]/.test(joined) ? /[\t;|]+/ : /\s+/)
      const numbers = cells
        .map(pastedNumber)
        .filter((one): one is number => one !== null && Math.abs(one) > LEAST_COORDINATE)
      const [a, b] = numbers.slice(-2)
      if (a === undefined || b === undefined) bad++
      else pts.push(swap ? { x: b, y: a } : { x: a, y: b })
    }
    return { pts, bad }
  },
  /** How far the boundary lies from the lot on the map, with a warning where that is too far. */
  check(latlngs: readonly Point[] | undefined, center: Point | null | undefined) {
    if (!latlngs?.length || !center) return null
    const mean = (part: 'lat' | 'lng') => latlngs.reduce((total, one) => total + one[part], 0) / latlngs.length
    const [lat, lng] = [mean('lat'), mean('lng')]
    const km = Math.hypot((lat - center.lat) * 110.574, (lng - center.lng) * 111.32 * Math.cos(lat * DEGREE))
    return { km, canhBao: warning(km) }
  },
  /** Finds swapped axes, a wrong meridian or a missing shift of the datum; no replacement for surveyed points. */
  selfTest() {
    const point = VN2000.toWgs84(1_238_500, 585_000, 105.75, 3)
    const { lat, lng } = point
    return { point, trongVung: lat > 10.5 && lat < 12.5 && lng > 106 && lng < 107.5 }
  },
}

function warning(km: number) {
  if (km > 50)
    return `Lệch ${km.toFixed(1)} km so với lô trên bản đồ — gần như chắc chắn SAI kinh tuyến trục, hoặc bảng toạ độ bị nhầm X↔Y.`
  if (km > 1) return `Lệch ${km.toFixed(2)} km so với tâm lô — kiểm lại kinh tuyến trục và thứ tự cột X/Y.`
  if (km > 0.3)
    return `Lệch ${Math.round(km * 1000)} m — có thể do chưa đúng bộ 7 tham số, hoặc ranh pháp lý vốn khác ranh canh tác.`
  return ''
}

publish({ VN2000 })
