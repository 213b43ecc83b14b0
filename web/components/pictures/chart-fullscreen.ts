// On phones a tap on a chart opens it over the whole screen. A page with charts imports this file, nothing more; a canvas
// with `data-nofull` stays as it is.
import { CHART_DRAWN, chartOn, type ChartConfig } from './chart'
import { openChartZoom } from './chart-zoom'

const isPhone = () => matchMedia('(pointer: coarse)').matches && Math.min(innerWidth, innerHeight) <= 600

function opens(target: EventTarget | null): target is HTMLCanvasElement {
  if (!(target instanceof HTMLCanvasElement) || target.closest('.k-zoom')) return false
  return target.dataset.nofull === undefined && isPhone() && !!chartOn(target)
}

/** Of the badge, in pixels. */
const BADGE_WIDTH = 34

/** A title so long that the badge would cover its end is drawn below it. */
function makeRoom(canvas: HTMLCanvasElement) {
  const title = chartOn(canvas)!.options.plugins?.title
  const pen = canvas.getContext('2d')
  if (!pen) return
  let width = 0
  if (title?.display && title.position !== 'bottom') {
    const {
      weight = 'bold',
      size = 14,
      family,
    } = (title.font ?? {}) as { weight?: string; size?: number; family?: string }
    pen.save()
    pen.font = `${weight} ${size}px ${family ?? getComputedStyle(canvas).fontFamily}`
    width = Math.max(...[title.text ?? ''].flat().map((line) => pen.measureText(line ?? '').width))
    pen.restore()
  }
  const long = width > canvas.clientWidth - 2 * BADGE_WIDTH
  Object.assign(canvas.parentElement!.style, {
    paddingTop: long ? '1.75rem' : '',
    boxSizing: long ? 'content-box' : '',
  })
}

function mark(canvas: EventTarget | null) {
  if (!opens(canvas)) return
  makeRoom(canvas)
  if (canvas.dataset.bdfOk) return
  const box = canvas.parentElement!
  canvas.dataset.bdfOk = '1'
  canvas.style.cursor = 'pointer'
  if (getComputedStyle(box).position === 'static') box.style.position = 'relative'
  const badge = document.createElement('span')
  badge.className = 'k-full'
  // Where the sign stood before its font came, some browsers keep showing an empty box.
  const sign = () => void (badge.textContent = '⛶')
  if (document.fonts) document.fonts.load('1em Signs', '⛶').then(sign, sign)
  else sign()
  badge.ariaHidden = 'true'
  box.append(badge)
}

/** The chart's own title, or else the heading that stands nearest above it. */
function titleOf(canvas: HTMLCanvasElement): string {
  const title = chartOn(canvas)!.options.plugins?.title
  const own = title?.display && title.text ? [title.text].flat().join(' ') : ''
  let box = canvas.parentElement
  for (let level = 0; !own && box && level < 4; level++, box = box.parentElement) {
    const heading = box.querySelector('h2, h3, h4, .dd-chart-t')?.textContent?.replace(/\s+/g, ' ').trim()
    if (heading) return heading
  }
  return own || 'Biểu đồ'
}

document.addEventListener(CHART_DRAWN, ({ target }) => mark(target))
document.querySelectorAll('canvas').forEach(mark)

document.addEventListener('click', ({ target }) => {
  if (!opens(target)) return
  const { type, data, options, plugins } = chartOn(target)!.config as ChartConfig & { type?: string }
  const share = (chart: unknown) => Object.assign(globalThis, { _bdfChart: chart })
  openChartZoom({
    title: titleOf(target),
    config: { type, data, options, plugins } as ChartConfig,
    opened: share,
    closed: () => share(undefined),
  })
})
