// The colours of the lots: categories by colour mode, the look of a lot, the rows of the legend.
import type { PathOptions } from 'leaflet'
import { lotKeyOf } from '#sanluong/core/lot-key'
import type { MapCategories, MapCategory } from './map-layers'
import type { Plot } from '#records/plots'

/**
 * Comes in two kinds. With `rows` the scheme is closed: an answer it doesn't know counts under
 * `rest`. Without them it is a theme, where an unknown answer keeps its own key and only borrows
 * the look of `rest`.
 */
export interface ColourScheme {
  title: string
  categories: MapCategories
  /** The category of lots without a value. */
  rest: string
  /** Legend rows in their order, shown also without lots. Without them the legend follows the lots. */
  rows?: readonly string[]
}

/**
 * `color` fills the lot and `b` draws its border, unless a state of the lot takes the border over.
 */
const green = { color: '#22a35a', b: '#0d5c2f' }
const orange = { color: '#f59e0b', b: '#92400e' }
const red = { color: '#e03131', b: '#7f1d1d' }
const purple = { color: '#9c5fd6', b: '#5b21b6' }
const pale = { color: '#d5c6ea', b: '#7c5fa8' }

/**
 * `satisfies` checks the schemes and still keeps their names known to the compiler, so that a
 * misspelt scheme fails to compile.
 */
export const COLOUR_SCHEMES = {
  status: {
    title: 'Trạng thái lô',
    rest: 'unknown',
    rows: ['active', 'ktcb', 'unknown'],
    categories: {
      active: { ...green, label: 'Kinh doanh (đang cạo)' },
      ktcb: { ...orange, label: 'KTCB / chưa cạo' },
      pending: { ...purple, label: 'Chờ xác nhận' },
      unknown: { ...pale, label: 'Chưa khớp danh mục' },
    },
  },
  nangsuat: {
    title: 'Năng suất (kg quy khô/ha)',
    rest: 'none',
    rows: ['high', 'mid', 'low', 'none'],
    categories: {
      high: { ...green, label: '50 lô cao nhất' },
      mid: { ...orange, label: 'Trung bình' },
      low: { ...red, label: '50 lô thấp nhất' },
      none: { ...pale, label: 'Chưa có sản lượng' },
    },
  },
  alert: {
    title: 'Cảnh báo xử lý',
    rest: 'none',
    rows: ['overdue', 'inprogress', 'new', 'none'],
    categories: {
      overdue: { ...red, label: 'Quá hạn' },
      inprogress: { ...orange, label: 'Đang xử lý' },
      new: { ...purple, label: 'Mới báo' },
      none: { ...green, label: 'Không có cảnh báo' },
    },
  },
} satisfies Record<string, ColourScheme>

/**
 * The last resort where a scheme has no category for its `rest` either.
 */
const NO_DATA = { color: '#cbd5e1', label: 'Không có dữ liệu' }

export interface LotStyle extends MapCategory {
  key: string
  b: string
}

/** A theme counts a lot under its own key, also when that has no category. */
export function lotStyle({ categories, rest, rows }: ColourScheme, answer: string | undefined): LotStyle {
  // An empty answer counts as unknown, and so does a name that is merely inherited by the object.
  const known = answer && Object.hasOwn(categories, answer)
  const key = answer && (known || !rows) ? answer : rest
  const category: MapCategory = categories[known ? answer : rest] ?? NO_DATA
  // Without a border colour of its own a category gets a white one, nearly transparent where `mo`
  // is set.
  return { ...category, key, b: category.b ?? (category.mo ? 'rgba(255,255,255,0.16)' : '#ffffff') }
}

export interface LotState {
  selected: boolean
  alerted: boolean
  /** Undefined: no lots are highlighted. */
  highlighted: boolean | undefined
}

export const SELECTED_LOOK = { color: '#2563eb', weight: 4, fillOpacity: 0.82 }
export const HOVERED_LOOK = { weight: 3, fillOpacity: 0.78 }

/**
 * Border colour and weight go to the first that applies: highlighted, alerted, selected, then the
 * category. The fill opacity follows another order: any highlight on the map decides it before the
 * choice does, and an alert has no say. So a lot both alerted and selected has a red border of 3
 * and a fill of 0.82. The dashes tell of an alert in each case, and the fill colour remains that
 * of the category.
 */
export function pathLook({ color, b, w, mo, op }: LotStyle, { selected, alerted, highlighted }: LotState): PathOptions {
  return {
    color: highlighted ? '#1d4ed8' : alerted ? '#dc2626' : selected ? SELECTED_LOOK.color : b,
    weight: highlighted ? 3.5 : alerted ? 3 : selected ? SELECTED_LOOK.weight : (w ?? (mo ? 0.8 : 1.6)),
    dashArray: alerted ? '5 4' : '',
    fillColor: color,
    fillOpacity:
      highlighted !== undefined
        ? highlighted
          ? 0.85
          : 0.08
        : selected
          ? SELECTED_LOOK.fillOpacity
          : (op ?? (mo ? 0.08 : 0.62)),
  }
}

/** Lots by category; the first piece of a lot decides. */
export function countLots(pieces: Iterable<readonly [Plot, key: string]>) {
  const counts = new Map<string, number>()
  const seen = new Set<string>()
  for (const [{ loCode, code }, key] of pieces) {
    const lot = lotKeyOf(loCode || code)
    // Pieces without a lot key can't be told to belong together, so they are never skipped, though
    // the empty key lands in `seen` too.
    if (lot && seen.has(lot)) continue
    seen.add(lot)
    counts.set(key, (counts.get(key) ?? 0) + 1)
  }
  return counts
}

export interface LegendRow {
  color: string
  b: string
  label: string
  count: number
}

/**
 * The keys of `counts` have to be those that lotStyle gives, since the numbers are looked up by
 * category key.
 */
export function legendRows({ categories, rows }: ColourScheme, counts: ReadonlyMap<string, number>): LegendRow[] {
  // Each key in `rows` needs a category, or taking it apart throws.
  if (rows)
    return rows.map((key) => {
      const { color, label, b = '#ffffff' } = categories[key]!
      return { color, b, label, count: counts.get(key) ?? 0 }
    })
  const byLabel = new Map<string, LegendRow & { ord: number }>()
  for (const [key, { color, label, ord = Infinity }] of Object.entries(categories)) {
    const row = byLabel.get(label) ?? { color, b: '#ffffff', label, count: 0, ord }
    // Categories with the same label add up; the row keeps the colour of the first and takes the
    // lowest `ord` among them.
    row.count += counts.get(key) ?? 0
    row.ord = Math.min(row.ord, ord)
    byLabel.set(label, row)
  }
  // Any other label has index -1 and so sorts before these, which have 0 and 1.
  const last = ['Khác', 'Không có dữ liệu']
  const order = (a: number, b: number) => (a === b ? 0 : a - b) // also for two without a place
  return [...byLabel.values()]
    .filter(({ count }) => count)
    .sort((a, b) => last.indexOf(a.label) - last.indexOf(b.label) || order(a.ord, b.ord) || b.count - a.count)
    .map(({ color, b, label, count }) => ({ color, b, label, count }))
}
