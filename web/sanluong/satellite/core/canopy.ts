// The canopy of the lots on satellite pictures: its classes, their colours, and the pictures to choose from.
import type { LotCanopy, Observation } from '#records/satellite'
import type { MapCategories, MapCategory } from '#sanluong/map/map-layers'
import { addDays } from '#utils/dates'

/** Below it a lot has lost its canopy, or never had one. */
export const BARE_LIMIT = 0.45

const classes = {
  tot: ['#15803d', 'Tán dày'],
  tb: ['#84cc16', 'Tán trung bình'],
  thua: ['#f59e0b', 'Tán thưa'],
  mat_tan: ['#dc2626', 'Mất tán — nghi đã chặt'],
  trong: ['#92400e', 'Đất trống / cây còn nhỏ'],
  chua_du: ['#a78bfa', 'Chưa đủ ảnh'],
  '—': ['#cbd5e1', 'Không có dữ liệu'],
} as const
export type CanopyClass = Exclude<keyof typeof classes, '—'>

const categories = (look: (colour: string) => Partial<MapCategory>): MapCategories =>
  Object.fromEntries(
    Object.entries(classes).map(([key, [color, label]], ord) => [key, { color, label, ord, ...look(color) }]),
  )
export const FILLED_CATEGORIES = categories(() => ({}))
/** The colour goes to the border: a picture below stays visible. */
export const OUTLINED_CATEGORIES = categories((b) => ({ b, w: 2.5, op: 0.04 }))

const median = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)]

/** What the observations, in the order of their days, say about a lot. */
export function judgeCanopy(
  obs: readonly Observation[],
  day: string,
): Omit<LotCanopy, 'ma' | 'soHienTrang' | 'xacMinh'> {
  const between = (from: number, to: number) =>
    obs.filter(({ d }) => d > addDays(day, -from) && d <= addDays(day, -to)).map(({ v }) => v)
  const recent = between(60, 0)
  const reference = median(between(213, 61))
  const last = obs.at(-1)
  if (!last || recent.length < 2) return { trangThai: 'chua_du', ...(last && { hienTai: last.v, anhMoiNhat: last.d }) }
  // One picture alone may show the shadow of a cloud.
  const now = Math.max(...recent.slice(-2))
  const trangThai: CanopyClass =
    now < BARE_LIMIT
      ? (reference ?? 0) >= BARE_LIMIT
        ? 'mat_tan'
        : 'trong'
      : now < 0.58
        ? 'thua'
        : now < 0.7
          ? 'tb'
          : 'tot'
  return { trangThai, hienTai: now, anhMoiNhat: last.d, ...(reference !== undefined && { moc: reference }) }
}

// ---- pictures to choose from

/** An entry of the public catalogue. */
export interface Scene {
  id: string
  properties: { datetime: string; 's2:mgrs_tile'?: string; 'eo:cloud_cover': number }
}
export interface SceneDay {
  date: string
  /** The pictures that make up the land on that day. */
  items: string[]
  cloud: number
}

/** The newest days; of each tile the picture with the fewest clouds. */
export function sceneDays(scenes: readonly Scene[]): SceneDay[] {
  const days = new Map<string, Map<string, Scene>>()
  for (const scene of scenes) {
    const { datetime, 's2:mgrs_tile': tile = scene.id, 'eo:cloud_cover': cloud } = scene.properties
    const date = datetime.slice(0, 10)
    const tiles = days.get(date) ?? new Map<string, Scene>()
    const known = tiles.get(tile)
    if (!known || cloud < known.properties['eo:cloud_cover']) tiles.set(tile, scene)
    days.set(date, tiles)
  }
  return [...days]
    .sort(([a], [b]) => (a < b ? 1 : -1))
    .slice(0, 20)
    .map(([date, tiles]) => {
      const kept = [...tiles.values()]
      const clouds = kept.map(({ properties }) => properties['eo:cloud_cover'])
      return { date, items: kept.map(({ id }) => id), cloud: Math.round(Math.max(...clouds)) }
    })
}

/** The newest clear day, else the newest one. */
export const clearestDay = (days: readonly SceneDay[]) => days.find(({ cloud }) => cloud <= 10) ?? days[0]

// ---- the chart of a lot

const [WIDTH, HEIGHT, MARGIN] = [236, 64, 4]
export const chartSize = { width: WIDTH, height: HEIGHT }

/** Where the last 80 observations stand in the small chart; null: too few for one. */
export function chartPoints(obs: readonly Observation[] = []) {
  const last = obs.slice(-80)
  if (last.length < 2) return null
  const first = Date.parse(last[0]!.d)
  const end = Date.parse(last.at(-1)!.d)
  const span = Math.max(1, (Number.isNaN(end) ? first + 1 : end) - first)
  const x = (day: string) => MARGIN + ((Date.parse(day) - first || 0) / span) * (WIDTH - 2 * MARGIN)
  return last.map(({ d, v }) => ({ d, v, x: x(d), y: chartHeight(v) }))
}
export const chartHeight = (v: number) => HEIGHT - MARGIN - Math.max(0, Math.min(1, v)) * (HEIGHT - 2 * MARGIN)
