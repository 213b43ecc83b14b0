// Values written on a chart: at the ends of its lines, where they never lie over each other, and over stacked bars.
import type { Chart, Plugin } from 'chart.js'

const TEXT = '#33413a'
const FONT = '600 11px system-ui, sans-serif'
/** Pixels between two labels. */
const LABEL_GAP_PX = 14

/** From top to bottom, each pushed down until it has room. */
function spreadLabels<Label extends { y: number }>(labels: readonly Label[]): Label[] {
  // Sorts a copy, as the list is read-only. Going from the top down lets one pass settle all gaps.
  const sorted = [...labels].sort((a, b) => a.y - b.y)
  let last = -Infinity
  return sorted.map((label) => {
    // Starting from -Infinity leaves the topmost label where it is. Heights of 100, 105 and 130
    // become 100, 114 and 130.
    last = Math.max(label.y, last + LABEL_GAP_PX)
    return { ...label, y: last }
  })
}

/**
 * The pen is the chart's own, so font, colours and alignment set in `draw` are undone afterwards
 * and don't leak into what the chart draws next.
 */
function write(chart: Chart, draw: (pen: CanvasRenderingContext2D) => void) {
  const pen = chart.ctx
  pen.save()
  pen.font = FONT
  pen.textBaseline = 'middle'
  draw(pen)
  pen.restore()
}

export const endLabels = (format: (value: number) => string): Plugin => ({
  id: 'endLabels',
  afterDatasetsDraw(chart) {
    // All labels are gathered before one is drawn, since spreading them needs every height.
    const labels = chart.data.datasets.flatMap((dataset, index) => {
      const meta = chart.getDatasetMeta(index)
      const values = dataset.data as (number | null)[]
      const at = lastOf(values)
      const point = meta.data[at]
      // A line of nothing but nulls gives -1 from `lastOf`, hence no point and no label.
      if (!chart.isDatasetVisible(index) || !point) return []
      const name = (dataset as { bpTen?: string }).bpTen
      const text = [name, format(values[at]!)].filter(Boolean).join(' ')
      return [{ x: Math.min(point.x, chart.chartArea.right) - 4, y: point.y - 10, text }]
    })
    write(chart, (pen) => {
      pen.textAlign = 'right'
      for (const { x, y, text } of spreadLabels(labels)) {
        // Six more than the text leaves 3 pixels of white on both sides: text of 40 gives a box
        // from x - 43 to x + 3.
        const width = pen.measureText(text).width + 6
        pen.fillStyle = 'rgba(255, 255, 255, 0.85)'
        pen.fillRect(x - width + 3, y - LABEL_GAP_PX / 2, width, LABEL_GAP_PX)
        pen.fillStyle = TEXT
        pen.fillText(text, x, y)
      }
    })
  },
})

export const stackTotals = (format: (value: number) => string): Plugin => ({
  id: 'stackTotals',
  afterDatasetsDraw(chart) {
    const shown = chart.data.datasets.map((_, index) => index).filter((index) => chart.isDatasetVisible(index))
    write(chart, (pen) => {
      pen.textAlign = 'center'
      pen.fillStyle = TEXT
      for (const [at] of (chart.data.labels ?? []).entries()) {
        // Hidden datasets are left out, and gaps count as 0, so the total is that of the bars in
        // view.
        const total = shown.reduce((sum, index) => sum + (Number(chart.data.datasets[index]!.data[at]) || 0), 0)
        const bars = shown.flatMap((index) => chart.getDatasetMeta(index).data[at] ?? [])
        const [first] = bars as unknown as { x: number; y: number; width: number }[]
        const text = format(total)
        // Text may be up to 18 pixels wider than its bar; beyond that the total is dropped, as is
        // one of 0.
        if (!total || !first || pen.measureText(text).width > first.width + 18) continue
        // Canvas heights grow downwards: the smallest y is the top of the stack, whichever dataset
        // it belongs to.
        pen.fillText(text, first.x, Math.min(...bars.map(({ y }) => y)) - 8)
      }
    })
  },
})
const lastOf = (values: readonly (number | null)[]) => {
  for (let at = values.length - 1; at >= 0; at--) if (values[at] !== null) return at
  return -1
}
