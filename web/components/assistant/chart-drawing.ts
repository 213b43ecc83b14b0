// The drawing of a chart, as the parts of an SVG: on the screen and in the image that people send on.
import { escapeHtml } from '#utils/html'
import { round } from '#utils/numbers'
import { type ChartData, shortNumber, axisScale } from './chart-spec'

/**
 * `parts` is markup without the `svg` element around it; width and height are in the units of its
 * coordinates.
 */
export interface Drawing {
  width: number
  height: number
  parts: string
}

const INK = '#1d2a23'
const QUIET = '#5b6b62'
const LINE = '#d5ddd8'
const WIDTH = 340
const BAR_GAP = 2 // between the bars of one label

const at = (value: number) => round(value, 2)
/**
 * The content is escaped because labels come from data; `more` goes in as it is and must be ready
 * markup.
 */
const words = (x: number, y: number, content: string, size: number, more = '') =>
  `<text x="${at(x)}" y="${at(y)}" font-size="${size}" fill="${INK}"${more}>${escapeHtml(content)}</text>`
const line = (x1: number, y1: number, x2: number, y2: number, more = '') =>
  `<line x1="${at(x1)}" y1="${at(y1)}" x2="${at(x2)}" y2="${at(y2)}" stroke="${LINE}"${more}/>`
/**
 * `most` counts the ellipsis too: "abcdef" cut to 4 gives "abc…".
 */
const cut = (label: string, most: number) => (label.length > most ? `${label.slice(0, most - 1)}…` : label)

/** Upright from `base` to `end`, round at its end. */
function upright(x: number, width: number, base: number, end: number, colour: string) {
  const height = Math.abs(base - end)
  // A bar of zero or nearly no height is left out.
  if (height <= 0.5) return ''
  // The sign turns the rounding with the bar, as y grows downwards. From base 184 up to 100, r is
  // 4 and the curve starts at 104; down to 200, r is -4 and it starts at 196.
  const r = Math.min(4, width / 2, height) * Math.sign(base - end)
  const [side, right] = [Math.abs(r), x + width]
  const path = `M${at(x)} ${at(base)}V${at(end + r)}Q${at(x)} ${at(end)} ${at(x + side)} ${at(end)}H${at(right - side)}Q${at(right)} ${at(end)} ${at(right)} ${at(end + r)}V${at(base)}Z`
  return `<path d="${path}" fill="${colour}"/>`
}

/** Lying from `x` to the right, round at its end. */
function lying(x: number, y: number, length: number, thick: number, colour: string) {
  if (thick <= 0.5) return ''
  // Half the length at most, or the corner of a very short bar would start left of `x`.
  const r = Math.min(4, length / 2, thick)
  const [end, low] = [x + length, y + thick]
  const path = `M${at(x)} ${at(y)}H${at(end - r)}Q${at(end)} ${at(y)} ${at(end)} ${at(y + r)}V${at(low - r)}Q${at(end)} ${at(low)} ${at(end - r)} ${at(low)}H${at(x)}Z`
  return `<path d="${path}" fill="${colour}"/>`
}

/** A ranking: one row for each label. */
function veNgang({ labels, series }: ChartData, onScreen: boolean): Drawing {
  // Room on the left for the names, on the right for the figure behind the longest bar.
  const [left, right, top] = [124, 46, 6]
  const many = series.length
  // The height grows with the data: five labels of one series take 6 + 5 × 26 + 6 = 142.
  const row = many === 1 ? 26 : 16 + 11 * many
  const height = top + labels.length * row + 6
  // Missing values count as 0, and `|| 1` gives the scale a span when no value is above zero.
  const { hi } = axisScale(
    0,
    Math.max(0, ...series.flatMap(({ values }) => values.map((value) => value ?? 0))) || 1,
    false,
  )
  // One series gets min(18, 20) = 18; two get (38 - 6 - 2) / 2 = 15 each.
  const thick = Math.min(18, (row - 6 - BAR_GAP * (many - 1)) / many)
  const rows = labels.map((label, j) => {
    const middle = top + row * (j + 0.5)
    // Centres the group in its row: with two series the first row's middle is 25, so the bars
    // start at 25 - 16 = 9 and at 26.
    const first = middle - (thick * many + BAR_GAP * (many - 1)) / 2
    const bars = series.map(({ values, colour }, nth) => {
      // Without a bar there is no figure either, but the place stays empty, since `y` depends on
      // `nth` alone.
      const value = values[j] ?? 0
      if (value <= 0) return ''
      const [y, length] = [first + nth * (thick + BAR_GAP), (value / hi) * (WIDTH - left - right)]
      const figure = words(left + length + 5, y + thick / 2 + 4, shortNumber(value), 11.5, ' font-weight="600"')
      return lying(left, y, length, thick, colour) + figure
    })
    const name = label.length > 19 ? `${label.slice(0, 18)}…` : label
    // Last in its row, so that it lies over the bars and takes the pointer across the full width;
    // `data-j` tells which label was hit.
    const hit = onScreen
      ? `<rect class="bd-bat" data-j="${j}" x="0" y="${top + row * j}" width="${WIDTH}" height="${row}" fill="transparent"/>`
      : ''
    return words(left - 8, middle + 4, name, 12, ' text-anchor="end"') + bars.join('') + hit
  })
  return { width: WIDTH, height, parts: line(left, top, left, height - 6) + rows.join('') }
}

/** Bars that stand side by side, or lines. */
function veDoc({ kind, labels: names, series }: ChartData, onScreen: boolean): Drawing {
  const [left, right, top, bottom, height] = [44, 8, 14, 26, 210]
  const isLine = kind === 'duong'
  const values = series.flatMap((one) => one.values.filter((value) => value !== null))
  // With no values at all, `Math.min` and `Math.max` would give infinities.
  const [least, most] = values.length ? [Math.min(...values), Math.max(...values)] : [0, 0]
  const { lo, hi, ticks } = axisScale(least, most, isLine)
  const floor = height - bottom
  const slot = (WIDTH - left - right) / names.length
  const centre = (j: number) => left + slot * (j + 0.5)
  // Turns a value into a y: `lo` lands on the floor at 184, `hi` at 14, halfway between them 99.
  // The two must differ.
  const level = (value: number) => floor - ((value - lo) / (hi - lo)) * (floor - top)

  const axis = ticks.map(
    (tick) =>
      line(left, level(tick), WIDTH - right, level(tick)) +
      words(left - 5, level(tick) + 4, shortNumber(tick), 11, ` text-anchor="end" style="fill:${QUIET}"`),
  )
  // Only as many labels as stand side by side.
  const longest = Math.max(...names.map(({ length }) => length))
  // Twelve labels have slots of 24. With names of 10 letters, (6 × 6.6 + 4) / 24 = 1.8, so every
  // second label shows, and each has room for 7 characters.
  const every = Math.max(1, Math.ceil((Math.min(longest, 6) * 6.6 + 4) / slot))
  const room = Math.max(2, Math.floor((slot * every - 2) / 6.2))
  const labels = names.map((label, j) =>
    j % every ? '' : words(centre(j), height - 8, cut(label, room), 12, ' text-anchor="middle"'),
  )

  const width = Math.min(34, (slot * 0.78 - BAR_GAP * (series.length - 1)) / series.length)
  // There the gaps alone exceed the slot of 4.8 and `width` turns negative; instead the bars share
  // nine tenths of the slot, 0.54 each.
  const gap = width > 1 ? BAR_GAP : 0 // eight series of sixty labels have no room between them
  const wide = width > 1 ? width : (slot * 0.9) / series.length
  const first = (j: number) => centre(j) - (wide * series.length + gap * (series.length - 1)) / 2
  const bars = () =>
    series.flatMap((one, nth) =>
      one.values.map((value, j) =>
        value === null ? '' : upright(first(j) + nth * (wide + gap), wide, level(0), level(value), one.colour),
      ),
    )
  const lines = () =>
    series.map((one) => {
      // A missing value lifts the pen: 3, null, 5, 6 gives M, nothing, M, L, so the line has a gap
      // there instead of a drop to zero.
      let pen = 'M'
      let path = ''
      for (const [j, value] of one.values.entries()) {
        if (value !== null) path += `${pen}${at(centre(j))} ${at(level(value))}`
        pen = value === null ? 'M' : 'L'
      }
      // A value between two gaps has no line to either side; its dot alone shows it.
      const dots = one.values.map((value, j) =>
        value === null
          ? ''
          : `<circle cx="${at(centre(j))}" cy="${at(level(value))}" r="${names.length > 20 ? 1.5 : 2.5}" fill="${one.colour}"/>`,
      )
      return `<path d="${path}" fill="none" stroke="${one.colour}" stroke-width="2" stroke-linejoin="round"/>${dots.join('')}`
    })
  // Values stand over the bars where each has the room.
  const widest = Math.max(0, ...values.map((value) => shortNumber(value).length)) * 6.6
  // At 6.6 a character, a figure of four needs more than 26.4, so twelve labels with slots of 24
  // show none.
  const figures =
    series.length === 1 && slot > widest
      ? series[0]!.values.map((value, j) =>
          value === null
            ? ''
            : words(
                centre(j),
                level(Math.max(value, lo)) - 5,
                shortNumber(value),
                11.5,
                ' text-anchor="middle" font-weight="600"',
              ),
        )
      : []
  // The dashed line starts hidden at x 0; `data-x` holds the centre of each column, where it can
  // be put.
  const hits = onScreen
    ? [
        `<line class="bd-vach" x1="0" x2="0" y1="${top}" y2="${floor}" stroke="${QUIET}" stroke-dasharray="3 3" visibility="hidden"/>`,
        ...names.map(
          (_, j) =>
            `<rect class="bd-bat" data-j="${j}" data-x="${at(centre(j))}" x="${at(left + slot * j)}" y="0" width="${at(slot)}" height="${height}" fill="transparent"/>`,
        ),
      ]
    : []
  // Later parts are painted over earlier ones: the grid lies beneath the data, the hit areas on
  // top.
  const parts = [...axis, ...(isLine ? lines() : bars()), ...figures, ...labels, ...hits].join('')
  return { width: WIDTH, height, parts }
}

/**
 * Every kind but 'cot_ngang' is drawn upright, as lines for 'duong' and as bars otherwise. Unless
 * `onScreen` is set, the hit areas stay out.
 */
export const drawChart = (chart: ChartData, onScreen = false) =>
  (chart.kind === 'cot_ngang' ? veNgang : veDoc)(chart, onScreen)
