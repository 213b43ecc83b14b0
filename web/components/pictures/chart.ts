// Charts in the house's colours. The drawing library is loaded with the first one.
import type { Chart, ChartConfiguration, ChartDataset, ChartType } from 'chart.js'
import { html, noChange, nothing } from 'lit-html'
import { AsyncDirective } from 'lit-html/async-directive.js'
import { directive, type ElementPart } from 'lit-html/directive.js'
import { afterFrame } from '#utils/page/idle'

/** Any chart: its kind, data, options and plug-ins as chart.js takes them. */
export type ChartConfig = ChartConfiguration<ChartType, unknown[], unknown>

export interface ChartBox {
  /** What the chart shows, in words, for those who cannot see it. */
  label: string
  /** Element id of the canvas. */
  id?: string
  height?: string
  /** Too small to be opened over the whole screen. */
  small?: boolean
}

/** A chart in a view: drawn again only when its figures or options differ. */
export const chart = (config: ChartConfig, { label, id, height = '17rem', small }: ChartBox) =>
  html`<div class="k-chart" style="height:${height}">
    <canvas
      id=${id ?? nothing}
      role="img"
      aria-label=${label}
      data-nofull=${small ? '' : nothing}
      ${drawn(config)}
    ></canvas>
  </div>`

/** Sent by the canvas when a chart was drawn on it. */
export const CHART_DRAWN = 'chart-drawn'

let library: Promise<typeof Chart> | undefined
let drawer: typeof Chart | undefined

/** The chart on this canvas, if there is one. */
export const chartOn = (canvas: HTMLCanvasElement) => drawer?.getChart(canvas)

/** Pixels of a chart on paper; it is drawn twice as fine. */
export type PaperSize = readonly [width: number, height: number]

/**
 * The chart on this canvas as an image for prints, on white: the canvas itself is transparent. '' when there is none.
 * With a size it looks the same from every screen: that of a phone would give large letters and few of them.
 */
export function chartImage(canvas: HTMLCanvasElement | null, size?: PaperSize): string {
  const chart = canvas && chartOn(canvas)
  if (!chart) return ''
  const { devicePixelRatio } = chart.options
  try {
    if (size) {
      chart.options.devicePixelRatio = 2
      chart.resize(...size)
    }
    const copy = document.createElement('canvas')
    const { width, height } = Object.assign(copy, { width: canvas.width, height: canvas.height })
    const paper = copy.getContext('2d')!
    paper.fillStyle = '#fff'
    paper.fillRect(0, 0, width, height)
    paper.drawImage(canvas, 0, 0)
    return copy.toDataURL()
  } catch {
    return ''
  } finally {
    if (size) {
      chart.options.devicePixelRatio = devicePixelRatio
      chart.resize()
    }
  }
}

export function loadCharts() {
  library ??= load().catch((error) => {
    library = undefined
    throw error
  })
  return library
}

async function load() {
  const [{ default: Chart }, { default: annotations }] = await Promise.all([
    import('chart.js/auto'),
    import('chartjs-plugin-annotation'),
  ])
  Chart.register(annotations)
  const look = getComputedStyle(document.body)
  const { defaults } = Chart
  defaults.font.family = look.fontFamily
  defaults.font.size = 14
  defaults.color = look.getPropertyValue('--k-quiet') || '#4a584f'
  defaults.borderColor = look.getPropertyValue('--k-line') || '#d3dcd6'
  defaults.locale = 'vi-VN'
  defaults.maintainAspectRatio = false
  defaults.animation = false
  const { legend } = defaults.plugins
  const plain = legend.labels.generateLabels.bind(legend.labels)
  legend.position = 'bottom'
  // A line is a line in the legend too, and the series stand in their own order.
  Object.assign(legend.labels, { usePointStyle: true, pointStyleWidth: 26 })
  legend.labels.sort = (a, b) => (a.datasetIndex ?? 0) - (b.datasetIndex ?? 0)
  legend.labels.generateLabels = (made) =>
    plain(made).map((item) => {
      const { type, dataset } = made.getDatasetMeta(item.datasetIndex ?? 0)
      const look = dataset?.options as { borderColor: string; borderDash?: number[] } | undefined
      if (type !== 'line' || !look) return { ...item, pointStyle: 'rect' }
      return { ...item, pointStyle: 'line', strokeStyle: look.borderColor, lineWidth: 3, lineDash: look.borderDash }
    })
  for (const kind of ['pie', 'doughnut', 'polarArea'] as const)
    Object.assign(Chart.overrides[kind].plugins.legend.labels, { usePointStyle: false, boxWidth: 20 })
  await warmUp(Chart)
  drawer = Chart
  return Chart
}

/**
 * The first chart also prepares the library's own code, on phones for a fifth of a second. With small ones that nobody sees
 * that is done in steps, and the page answers between them.
 */
async function warmUp(Chart: typeof import('chart.js').Chart) {
  const data = { labels: ['1', '2'], datasets: [{ label: '1', data: [1, 2] }] }
  const step = () => new Promise((done) => setTimeout(done))
  await step()
  new Intl.NumberFormat(Chart.defaults.locale).format(1.5)
  const none = { datasets: [] }
  for (const [type, drawn] of [
    ['doughnut', none],
    ['doughnut', data],
    ['line', none],
    ['line', data],
    ['bar', none],
    ['bar', data],
    ['bar', data],
  ] as const) {
    await step()
    const plugins = type === 'bar' && drawn === data ? {} : { legend: { display: false } }
    const scales = type === 'line' ? { x: { display: false }, y: { display: false } } : {}
    new Chart(document.createElement('canvas'), {
      type,
      data: drawn,
      options: { responsive: false, plugins, scales },
    }).destroy()
  }
}

let turns = Promise.resolve()
/**
 * Each chart has a task of its own: those of a tab together would hold the page up. Behind a frame it measures its box
 * without the whole page being laid out for that.
 */
const ownTurn = () =>
  (turns = turns.then(
    () =>
      new Promise<void>((done) => {
        afterFrame(done)
        setTimeout(done, 100) // a page that nobody sees has no frames
      }),
  ))

/** Draws on a canvas of the page, in the place of the chart that was there. */
export async function drawChart(canvas: HTMLCanvasElement | string, config: ChartConfig): Promise<Chart | undefined> {
  const Chart = await loadCharts()
  await ownTurn()
  const place = typeof canvas === 'string' ? document.getElementById(canvas) : canvas
  if (!place?.isConnected) return
  Chart.getChart(place as HTMLCanvasElement)?.destroy()
  const chart = new Chart(place as HTMLCanvasElement, painted(config) as ChartConfiguration)
  place.dispatchEvent(new Event(CHART_DRAWN, { bubbles: true }))
  return chart
}

const round = new Set(['pie', 'doughnut', 'polarArea'])
/** Data of charts that were drawn: drawn again elsewhere, the same chart shares them. */
const finished = new WeakSet<object>()

/** Series without a colour of their own take the house's, in their order. */
function painted(config: ChartConfig): ChartConfig {
  if (finished.has(config.data)) return config
  const look = getComputedStyle(document.body)
  const colours = ['--k-c1', '--k-c2', '--k-c3', '--k-c4', '--k-c5', '--k-c6'].map((name) =>
    look.getPropertyValue(name),
  )
  const datasets = config.data.datasets.map((series, at) => {
    const colour = colours[at % 6]
    const pieces = round.has(series.type ?? ('type' in config ? config.type : ''))
    const line = series.borderColor ?? colour
    const own = pieces
      ? { backgroundColor: series.data.map((_, piece) => colours[piece % 6]) }
      : {
          backgroundColor: series.type === 'line' ? line : colour,
          borderColor: colour,
          order: series.type === 'line' ? 0 : 1,
        }
    return { ...own, ...series } as ChartDataset<ChartType, unknown[]>
  })
  const data = { ...config.data, datasets }
  finished.add(data)
  return { ...config, data }
}

class Drawn extends AsyncDirective {
  private canvas: HTMLCanvasElement | undefined
  private config: ChartConfig | undefined
  private text = ''

  render(_config: ChartConfig) {
    return noChange
  }

  override update({ element }: ElementPart, [config]: [ChartConfig]) {
    const text = JSON.stringify([config.data, 'type' in config && config.type, config.options])
    this.canvas = element as HTMLCanvasElement
    this.config = config
    if (text === this.text) return noChange
    this.text = text
    queueMicrotask(() => void this.draw())
    return noChange
  }

  private async draw() {
    const box = this.canvas!.parentElement
    try {
      await loadCharts()
      if (this.isConnected) await drawChart(this.canvas!, this.config!) // the latest, not the one that began to load
      box?.removeAttribute('data-failed')
    } catch (error) {
      console.error(error)
      this.text = '' // the next redraw tries again
      box?.setAttribute('data-failed', '✕ Không vẽ được biểu đồ. Kiểm tra mạng.')
    }
  }

  override disconnected() {
    this.text = ''
    void library?.then((Chart) => Chart.getChart(this.canvas!)?.destroy())
  }

  override reconnected() {
    void this.draw()
  }
}
const drawn = directive(Drawn)
